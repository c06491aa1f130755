/// The systems that pipes and ducts belong to, what may go into them, and how each is called and drawn. Files name
/// them by IFC's own words for distribution systems.

import { t } from '../../../shell/texts/i18n';

export type RunKind = 'pipe' | 'duct';

export interface SystemKind {
  type: string; // IFC distribution system type
  mat: string; // of new pipes
  drain?: boolean; // runs by its fall
  color: readonly [r: number, g: number, b: number]; // 0 to 255
  pen: string; // style token in the plan
}

export const PIPE_SYSTEMS: Record<string, SystemKind> = {
  cw: { type: 'DOMESTICCOLDWATER', mat: 'copper', color: [58, 122, 201], pen: 'layer-blue' },
  hw: { type: 'DOMESTICHOTWATER', mat: 'copper', color: [204, 74, 62], pen: 'layer-red' },
  hwr: { type: 'DOMESTICHOTWATER', mat: 'copper', color: [214, 120, 96], pen: 'layer-orange' },
  hhw: { type: 'HEATING', mat: 'steel', color: [196, 92, 40], pen: 'layer-magenta' },
  chw: { type: 'CHILLEDWATER', mat: 'steel', color: [52, 148, 178], pen: 'layer-cyan' },
  cond: { type: 'CONDENSERWATER', mat: 'steel', color: [70, 150, 130], pen: 'layer-green' },
  gas: { type: 'GAS', mat: 'steel', color: [206, 172, 52], pen: 'layer-ochre' },
  san: { type: 'WASTEWATER', mat: 'pvc', drain: true, color: [130, 98, 72], pen: 'layer-green' },
  storm: { type: 'STORMWATER', mat: 'pvc', drain: true, color: [84, 120, 132], pen: 'layer-cyan' },
  vent: { type: 'VENT', mat: 'pvc', color: [130, 150, 110], pen: 'layer-green' },
  fire: { type: 'FIREPROTECTION', mat: 'steel', color: [186, 44, 48], pen: 'layer-red' },
  refl: { type: 'REFRIGERATION', mat: 'acr', color: [92, 120, 190], pen: 'layer-violet' },
  refg: { type: 'REFRIGERATION', mat: 'acr', color: [150, 96, 176], pen: 'layer-magenta' },
};

export const DUCT_SYSTEMS: Record<string, SystemKind> = {
  supply: { type: 'AIRCONDITIONING', mat: '', color: [86, 138, 190], pen: 'layer-blue' },
  return: { type: 'VENTILATION', mat: '', color: [176, 138, 92], pen: 'layer-ochre' },
  exhaust: { type: 'EXHAUST', mat: '', color: [140, 128, 158], pen: 'layer-violet' },
  outside: { type: 'VENTILATION', mat: '', color: [96, 164, 140], pen: 'layer-green' },
};

/// Trays and conduits are duct runs of these systems.
export const CARRIERS: Record<string, SystemKind> = {
  tray: { type: 'ELECTRICAL', mat: '', color: [150, 152, 158], pen: 'ink-3' },
  conduit: { type: 'ELECTRICAL', mat: 'emt', color: [120, 124, 132], pen: 'ink-3' },
};

/// The usual pipe of each system where a plumbing standard has its own.
export const SYSTEM_MATERIALS: Record<string, Record<string, string>> = {
  us: Object.fromEntries(Object.entries(PIPE_SYSTEMS).map(([key, { mat }]) => [key, mat])),
  br: { cw: 'pvc-sold', san: 'pvc-esg', storm: 'pvc-esg', vent: 'pvc-esg' },
};

export const DEFAULT_CLASS: Record<string, string> = { steel: '40', pvc: '40', copper: 'L', pex: 'SDR9', 'pvc-sold': 'PN750', 'pvc-esg': 'SN', acr: 'ACR' };

export const isCarrier = (system: string): boolean => Object.hasOwn(CARRIERS, system);

export function systemKind(kind: RunKind, system: string): SystemKind | null {
  const table = kind === 'pipe' ? PIPE_SYSTEMS : isCarrier(system) ? CARRIERS : DUCT_SYSTEMS;
  return Object.hasOwn(table, system) ? table[system] : null;
}

export const systemKey = (kind: RunKind, system: string): string => `${kind}:${system}`;

/// What the systems browser gives systems in place of their own name and colour.
export const SYSTEM_LOOK = new Map<string, { name?: string; color?: string }>();

export const systemLabel = (kind: RunKind, system: string): string =>
  SYSTEM_LOOK.get(systemKey(kind, system))?.name || (systemKind(kind, system) ? t(`mep.sys.${kind}.${system}`) : system);

/// Systems whose pipes go over into one another.
const TOGETHER = [['san', 'vent'], ['hw', 'hwr']];

/// Whether runs of two systems may be joined.
export const joins = (a: { kind: RunKind; system: string }, b: { kind: RunKind; system: string }): boolean =>
  a.kind === b.kind && (a.system === b.system || (a.kind === 'pipe' && TOGETHER.some((all) => all.includes(a.system) && all.includes(b.system))));
