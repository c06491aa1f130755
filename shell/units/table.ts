/// The suite's one list of units, in the order in which they are offered.

import { t } from '../texts/i18n';

export type UnitKind = 'length' | 'area' | 'volume' | 'angle';

export interface Unit {
  id: string;
  kind: UnitKind;
  mark: string;
}

const MARKS: Record<UnitKind, Record<string, string>> = {
  length: { mm: 'mm', cm: 'cm', m: 'm', km: 'km', in: 'in', ft: 'ft', 'ft-in': 'ft-in', yd: 'yd', mi: 'mi' },
  area: { mm2: 'mm²', cm2: 'cm²', m2: 'm²', ha: 'ha', km2: 'km²', in2: 'in²', ft2: 'ft²', yd2: 'yd²', acre: 'ac' },
  volume: { cm3: 'cm³', l: 'l', m3: 'm³', in3: 'in³', ft3: 'ft³', yd3: 'yd³', gal: 'gal' },
  angle: { deg: '°', dms: '° ′ ″', rad: 'rad', gon: 'gon' },
};

export const UNIT_KINDS = Object.keys(MARKS) as UnitKind[];

const UNITS = new Map<string, Unit>(
  UNIT_KINDS.flatMap((kind) => Object.entries(MARKS[kind]).map(([id, mark]) => [id, { id, kind, mark }])),
);

export function unit(id: string): Unit | undefined {
  return UNITS.get(id);
}

export function unitsOf(kind: string): Unit[] {
  return [...UNITS.values()].filter((entry) => entry.kind === kind);
}

/// "Millimetres"; an id that the table doesn't know is its own name.
export function unitName(id: string): string {
  return UNITS.has(id) ? t(`unit.${id}`) : id;
}

/// "Millimetres (mm)", for a choice list.
export function optionText(id: string): string {
  const mark = UNITS.get(id)?.mark;
  return mark ? `${unitName(id)} (${mark})` : unitName(id);
}
