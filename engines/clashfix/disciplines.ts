/// Who may change what. The order is that in which they are asked: what is moved cheaply comes first.

import type { FixElement, Op } from './model';

export interface Discipline {
  id: string;
  tools: readonly Op[];
  checks: readonly Check[];
  owns: RegExp; // class names
}

export type Check = 'slope' | 'joined' | 'bearing';

export const DISCIPLINES: readonly Discipline[] = [
  { id: 'electrical', tools: ['shift', 'crossover'], checks: ['joined'], owns: /^Ifc(Cable|Electric|Light|Lamp|Outlet|Switching|Junction|Communications|Audio|Alarm|Sensor|ProtectiveDevice)/ },
  { id: 'plumbing', tools: ['shift', 'crossover'], checks: ['joined', 'slope'], owns: /^Ifc(Pipe|Valve|Pump|Tank|Sanitary|WasteTerminal|FireSuppression|StackTerminal|Interceptor)/ },
  { id: 'ventilation', tools: ['shift', 'crossover', 'resize'], checks: ['joined'], owns: /^Ifc(Duct|Air|Fan|Damper|Flow|Distribution|Energy|Coil|Chiller|Boiler|SpaceHeater|UnitaryEquipment|Filter)/ },
  { id: 'architecture', tools: ['shift', 'move_wall', 'opening'], checks: ['bearing'], owns: /^Ifc(?!Beam|Column|Footing|Pile|Member|Slab|Plate)/ },
  { id: 'structure', tools: ['shift', 'move_column', 'opening'], checks: ['bearing'], owns: /^Ifc/ },
];

export const ownerOf = ({ kind }: Pick<FixElement, 'kind'>): string => DISCIPLINES.find(({ owns }) => owns.test(kind))?.id ?? 'architecture';

export const isWall = ({ kind }: Pick<FixElement, 'kind'>): boolean => /^IfcWall/.test(kind);
export const isColumn = ({ kind }: Pick<FixElement, 'kind'>): boolean => /^IfcColumn/.test(kind);
/// What services may go through.
export const takesOpening = ({ kind }: Pick<FixElement, 'kind'>): boolean => /^Ifc(Wall|Slab|Covering|Roof|Plate)/.test(kind);
export const isService = (element: Pick<FixElement, 'kind'>): boolean => ['electrical', 'plumbing', 'ventilation'].includes(ownerOf(element));

export interface Limits {
  tolerance: number; // mm; what is no deeper is no clash
  gap: number; // mm kept between the two afterwards
  tools: Record<Op, number>; // the most that each may do, mm
}

const DEFAULTS: Limits = { tolerance: 10, gap: 25, tools: { shift: 600, crossover: 1000, resize: 400, move_column: 300, move_wall: 300, opening: 1200 } };

export function mergeLimits(given: { tolerance?: number; gap?: number; tools?: Partial<Record<Op, number>> } = {}): Limits {
  return { tolerance: given.tolerance ?? DEFAULTS.tolerance, gap: given.gap ?? DEFAULTS.gap, tools: { ...DEFAULTS.tools, ...given.tools } };
}

/// What a change weighs against another: points, not money.
export const COSTS = { added: 0.02, moved: 0.01, fitting: 15, resize: 20, opening: 30, move_column: 150, move_wall: 100, shift: 5, crossover: 5 };
export type Costs = typeof COSTS;
