/// The take-off of a model: what there is of each type, with a component that prices it, as the suite's take-off
/// application reads it. Areas and lengths are those that the elements state, measured by the project's method.

import { lumberList } from '../framing/lumber-list';
import { quantity } from '../write/quantities';
import type { ModelWriter } from '../write/writer';
import { matchRow } from '../quantities/measured/match';
import type { PriceRow, Unit } from './prices';

const FORMAT = 'orvane-takeoff';
const SQUARE_FOOT = 0.09290304; // m²
const FOOT = 0.3048; // m

export type Basis = 'm2' | 'ft2' | 'm' | 'ft' | 'item';

export interface TakeoffComponent {
  id: string;
  name: string;
  unit: 'm²' | 'SF' | 'm' | 'LF' | 'EA';
  formula: string; // over the item's measures: A its area, L its length, N how many there are
  waste: number; // these three in ten-thousandths
  mat: number;
  lab: number;
}

export interface TakeoffItem {
  key: string;
  name: string;
  category: string;
  measures: { A?: number; L?: number; N: number }; // m² and m, or square feet and feet
  components: TakeoffComponent[];
}

export interface Takeoff {
  format: typeof FORMAT;
  version: 1;
  app: string;
  project: string;
  made: string; // ISO time
  unit: 'm' | 'ft';
  method: string; // by which areas are measured
  currency: string;
  items: TakeoffItem[];
}

const UNITS = { m2: 'm²', ft2: 'SF', m: 'm', ft: 'LF', item: 'EA' } as const;
const FORMULAS: Record<Basis, readonly [metric: string, imperial: string]> = {
  m2: ['A', `A * ${SQUARE_FOOT}`], ft2: [`A / ${SQUARE_FOOT}`, 'A'], m: ['L', `L * ${FOOT}`], ft: [`L / ${FOOT}`, 'L'], item: ['N', 'N'],
};

export interface Rate {
  basis: Basis;
  amount: number; // money for one
  labour?: number;
  waste?: number; // a fraction
}

/// What prices an item. Without a rate, it is priced by what it is measured in.
export function typeDataComponent({ name, rate, by = 'area' }: { name: string; rate?: Rate; by?: 'area' | 'length' | 'count' }, itemUnit: 'm' | 'ft', id: string): TakeoffComponent {
  const metric = itemUnit === 'm';
  const usual: Basis = by === 'count' ? 'item' : by === 'length' ? (metric ? 'm' : 'ft') : metric ? 'm2' : 'ft2';
  const basis = rate?.basis ?? usual;
  const money = (value = 0) => Math.round(value * 10_000);
  return { id, name: name.slice(0, 200), unit: UNITS[basis], formula: FORMULAS[basis][metric ? 0 : 1], waste: money(rate?.waste), mat: money(rate?.amount), lab: money(rate?.labour) };
}

const BASES: Partial<Record<Unit, Basis>> = { m2: 'm2', sf: 'ft2', m: 'm', lf: 'ft', item: 'item' };

/// The kinds of elements in the order in which they are listed, and the names of what they state.
const KINDS: readonly { category: string; classes: readonly string[]; set?: string; area?: string; length?: string }[] = [
  { category: 'walls', classes: ['IFCWALL', 'IFCWALLSTANDARDCASE', 'IFCWALLELEMENTEDCASE'], set: 'Qto_WallBaseQuantities', area: 'NetSideArea', length: 'Length' },
  { category: 'floors', classes: ['IFCSLAB', 'IFCSLABSTANDARDCASE'], set: 'Qto_SlabBaseQuantities', area: 'NetArea' },
  { category: 'roofs', classes: ['IFCROOF'], set: 'Qto_RoofBaseQuantities', area: 'NetArea' },
  { category: 'coverings', classes: ['IFCCOVERING'], set: 'Qto_CoveringBaseQuantities', area: 'NetArea' },
  { category: 'doors', classes: ['IFCDOOR', 'IFCDOORSTANDARDCASE'] },
  { category: 'windows', classes: ['IFCWINDOW', 'IFCWINDOWSTANDARDCASE'] },
  { category: 'columns', classes: ['IFCCOLUMN', 'IFCCOLUMNSTANDARDCASE'], set: 'Qto_ColumnBaseQuantities', length: 'Length' },
  { category: 'beams', classes: ['IFCBEAM', 'IFCBEAMSTANDARDCASE'], set: 'Qto_BeamBaseQuantities', length: 'Length' },
  { category: 'rooms', classes: ['IFCSPACE'], set: 'Qto_SpaceBaseQuantities', area: 'NetFloorArea' },
];

export interface TypeQuantities {
  category: string;
  name: string; // of the type, or of the elements without one
  cls: string;
  area: number; // mm²
  length: number; // mm
  count: number;
}

/// What the model has of each type. Members of frames stand in the lumber list.
export function modelQuantities(w: ModelWriter): TypeQuantities[] {
  const found = new Map<string, TypeQuantities>();
  const { read } = w;
  const framed = new Set(lumberList(w, { metric: true }).rows.flatMap(({ ids }) => ids));
  const nameOf = (id: number) => read.str(read.a(id, 'Name')) ?? '';
  for (const { category, classes, set, area, length } of KINDS) {
    const stated = (id: number, name: string | undefined, kind: 'area' | 'length') =>
      (name && set && (quantity(w, id, set, name, kind) ?? quantity(w, id, 'BaseQuantities', name, kind))) || 0;
    for (const id of classes.flatMap((cls) => (w.file.schema.has(cls) ? w.index.ofType(cls) : []))) {
      if (framed.has(id)) continue;
      const type = w.typeOf(id);
      const name = (category === 'rooms' ? read.str(read.a(id, 'LongName')) : type === null ? '' : nameOf(type)) || nameOf(id) || category;
      const key = `${category} ${name}`;
      const row = found.get(key) ?? { category, name, cls: classes[0], area: 0, length: 0, count: 0 };
      found.set(key, row);
      row.area += stated(id, area, 'area');
      row.length += stated(id, length, 'length');
      row.count++;
    }
  }
  return [...found.values()];
}

export interface TakeoffContext {
  project: string;
  metric: boolean;
  made: Date;
  method: string;
  currency: string;
  prices: readonly PriceRow[];
}

export function buildTakeoff(w: ModelWriter, { project, metric, made, method, currency, prices }: TakeoffContext): Takeoff {
  const unit = metric ? 'm' : 'ft';
  const round = (value: number) => Math.round(value * 1000) / 1000;
  const [long, wide] = metric ? [1000, 1e6] : [FOOT * 1000, SQUARE_FOOT * 1e6];
  const rateOf = (name: string, cls: string): Rate | undefined => {
    const row = matchRow(prices, { name, cls });
    const basis = row && BASES[row.unit];
    return basis ? { basis, amount: row.mat, labour: row.lab, waste: row.waste } : undefined;
  };
  const items = modelQuantities(w).map(({ category, name, cls, area, length, count }, i): TakeoffItem => ({
    key: `${category}-${i + 1}`, name, category,
    measures: { ...(area > 0 && { A: round(area / wide) }), ...(length > 0 && { L: round(length / long) }), N: count },
    components: [typeDataComponent({ name, rate: rateOf(name, cls), by: area > 0 ? 'area' : length > 0 ? 'length' : 'count' }, unit, `c${i + 1}`)],
  }));
  const lumber = lumberList(w, { metric }).rows.map(({ label, stock, count }, i): TakeoffItem => {
    const name = `${label} × ${round(stock / long)} ${unit}`;
    return { key: `lumber-${i + 1}`, name, category: 'lumber', measures: { L: round((stock * count) / long), N: count }, components: [typeDataComponent({ name, rate: rateOf(label, 'IFCMEMBER'), by: 'count' }, unit, `l${i + 1}`)] };
  });
  return { format: FORMAT, version: 1, app: 'Halvyn', project, made: made.toISOString(), unit, method, currency, items: [...items, ...lumber] };
}
