/// Counts and stated quantities of a file's infrastructure by class, and the quantities file that the
/// take-off application opens.

import type { InfraReading, Quantity } from './read43';

export interface SummaryRow {
  group: string;
  cls: string;
  predefined: string;
  count: number;
  length: number; // m
  area: number; // m²
  volume: number; // m³
  counted: Record<Summed, number>; // how many elements stated each
}

type Summed = 'length' | 'area' | 'volume';

/// The names that stand for an element's own length, area or volume, the best first. Others of the same
/// kind, such as a width or the area of a cross section, say something else.
const PREFERRED: [Summed, string[]][] = [
  ['length', ['Length', 'NetLength', 'GrossLength']],
  [
    'area',
    ['NetArea', 'Area', 'GrossArea', 'NetSideArea', 'GrossSideArea', 'NetFootprintArea', 'GrossFootprintArea', 'NetSurfaceArea', 'GrossSurfaceArea', 'OuterSurfaceArea', 'SurfaceArea'],
  ],
  ['volume', ['NetVolume', 'Volume', 'CompactedVolume', 'UndisturbedVolume', 'GrossVolume', 'LooseVolume']],
];

const round = (v: number): number => Math.round(v * 1000) / 1000;
const byText = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0);

function stated(quantities: Map<string, Quantity>, kind: Summed, names: string[]): number | undefined {
  for (const name of names) {
    for (const [key, quantity] of quantities) if (quantity.kind === kind && key.endsWith(`.${name}`)) return quantity.value;
  }
  return undefined;
}

/// One row per class and predefined type.
export function summary(reading: Pick<InfraReading, 'elements'>): SummaryRow[] {
  const rows = new Map<string, SummaryRow>();
  for (const { group, cls, predefined, quantities } of reading.elements) {
    const key = `${cls}|${predefined}`;
    let row = rows.get(key);
    if (!row) {
      row = { group, cls, predefined, count: 0, length: 0, area: 0, volume: 0, counted: { length: 0, area: 0, volume: 0 } };
      rows.set(key, row);
    }
    row.count++;
    for (const [kind, names] of PREFERRED) {
      const value = stated(quantities, kind, names);
      if (value === undefined) continue;
      row[kind] += value;
      row.counted[kind]++;
    }
  }
  return [...rows.values()]
    .map((row) => ({ ...row, length: round(row.length), area: round(row.area), volume: round(row.volume) }))
    .sort((a, b) => byText(a.group, b.group) || byText(a.cls, b.cls) || byText(a.predefined, b.predefined));
}

export interface QuantityItem {
  key: string;
  name: string;
  unit: string;
  qty: number;
  note: string;
}

export interface QuantitiesFile {
  format: 'orvane-quantities';
  version: 1;
  app: string;
  project: string;
  made: string; // "2026-01-31T09:15:00Z"
  items: QuantityItem[];
}

const slug = (text: string): string => text.toLowerCase().replace(/[^a-z0-9]+/g, '-').replace(/^-|-$/g, '');

/// "IfcEarthworksFill" reads "Earthworks fill".
function words(cls: string): string {
  const text = cls.replace(/^Ifc/, '').replace(/([a-z0-9])([A-Z])/g, '$1 $2');
  return text.charAt(0) + text.slice(1).toLowerCase();
}

/// The file as a record ready to be written as JSON.
export function quantitiesFile(reading: Pick<InfraReading, 'elements'>, options: { project?: string; app?: string; made?: Date } = {}): QuantitiesFile {
  const items: QuantityItem[] = [];
  for (const row of summary(reading)) {
    const { cls, predefined, count } = row;
    const key = `ifc43:${slug(cls.replace(/^Ifc/, ''))}${predefined ? `:${slug(predefined)}` : ''}`;
    const kind = predefined && predefined !== 'NOTDEFINED' ? ` (${predefined.toLowerCase().replaceAll('_', ' ')})` : '';
    const name = words(cls) + kind;
    items.push({ key: `${key}:count`, name: `${name}: count`, unit: 'EA', qty: count, note: `${count} element(s) in the IFC file.` });
    for (const [of, unit] of [['length', 'm'], ['area', 'm²'], ['volume', 'm³']] as const) {
      const counted = row.counted[of];
      if (!counted) continue;
      const note =
        counted === count
          ? `Stated by all ${count} element(s).`
          : `${count - counted} of ${count} element(s) state no ${of} and add nothing.`;
      items.push({ key: `${key}:${of}`, name: `${name}: ${of}`, unit, qty: row[of], note });
    }
  }
  return {
    format: 'orvane-quantities',
    version: 1,
    app: options.app ?? 'Halvyn',
    project: String(options.project ?? '').slice(0, 200),
    made: (options.made ?? new Date()).toISOString().replace(/\.\d+Z$/, 'Z'),
    items,
  };
}
