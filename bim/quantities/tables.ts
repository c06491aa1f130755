/// Tables over the property index: chosen fields of every element, quantities added up in groups, and their
/// text for spreadsheets. Numbers are in the file's own units.

import { type Cell, csvText } from '../../base/csv';
import type { Field, IndexValue, PropertyIndex } from '../model/index/property-index';

export interface ElementTable {
  columns: string[]; // field ids
  rows: { key: number; values: IndexValue[] }[];
}

export interface TotalsRow {
  values: IndexValue[]; // one per field that is grouped by
  count: number; // elements
  sums: number[]; // one per summed field
  counted: number[]; // elements that had a value
  keys: number[];
}

export interface GroupedTotals {
  groupBy: string[];
  sum: string[];
  rows: TotalsRow[];
  total: Omit<TotalsRow, 'values' | 'keys'>;
}

export const MAX_GROUP = 3; // fields to group by

export function elementRows(index: PropertyIndex, { keys, columns = ['cls', 'name'] }: { keys?: Iterable<number>; columns?: string[] } = {}): ElementTable {
  const ids = keys ? [...new Set([...keys].map((key) => key - index.keyBase))].filter((id) => index.has(id)) : index.ids;
  const values = columns.map((field) => index.values(field));
  const rows = ids.map((id) => ({ key: index.keyBase + id, values: values.map((column) => column.get(id) ?? '') }));
  return { columns: [...columns], rows: rows.sort((a, b) => compareRows(a.values, b.values) || a.key - b.key) };
}

export function tableCsv({ columns, rows }: ElementTable, label: (field: string) => string = (field) => field): string {
  return csvText([columns.map(label), ...rows.map(({ values }) => values)]);
}

const collator = new Intl.Collator(undefined, { numeric: true });

/// Numbers before texts, and nothing last.
export function compareValues(a: IndexValue, b: IndexValue): number {
  if (a === b) return 0;
  if (a === '' || b === '') return a === '' ? 1 : -1;
  if (typeof a === 'number') return typeof b === 'number' ? a - b : -1;
  return typeof b === 'number' ? 1 : collator.compare(a, b) || (a < b ? -1 : 1);
}

function compareRows(a: readonly IndexValue[], b: readonly IndexValue[]): number {
  for (const [at, value] of a.entries()) {
    const order = compareValues(value, b[at]);
    if (order) return order;
  }
  return 0;
}

// ---- totals

/// The fields that can be added up.
export function quantityFields(index: PropertyIndex): Field[] {
  return index.fields.filter(({ kind }) => kind !== undefined && kind !== 'text');
}

export interface TotalsOptions {
  groupBy: readonly string[];
  sum: readonly string[];
  keys?: Iterable<number>; // the elements counted; all when absent
}

export function totals(index: PropertyIndex, { groupBy, sum, keys }: TotalsOptions): GroupedTotals {
  const fields = groupBy.slice(0, MAX_GROUP);
  const grouping = fields.map((field) => index.values(field));
  const summed = sum.map((field) => index.values(field));
  const empty = () => ({ count: 0, sums: sum.map(() => 0), counted: sum.map(() => 0) });
  const total = empty();
  const groups = new Map<string, TotalsRow>();
  const ids = keys ? new Set([...keys].map((key) => key - index.keyBase).filter((id) => index.has(id))) : index.ids;
  for (const id of ids) {
    const values = grouping.map((column) => column.get(id) ?? '');
    const name = JSON.stringify(values);
    let group = groups.get(name);
    if (!group) groups.set(name, (group = { values, keys: [], ...empty() }));
    group.keys.push(index.keyBase + id);
    const numbers = summed.map((column) => column.get(id));
    for (const row of [group, total]) {
      row.count++;
      for (const [at, value] of numbers.entries()) {
        if (typeof value !== 'number') continue;
        row.sums[at] += value;
        row.counted[at]++;
      }
    }
  }
  for (const row of [...groups.values(), total]) row.sums = row.sums.map(tidy);
  return { groupBy: fields, sum: [...sum], rows: [...groups.values()].sort((a, b) => compareRows(a.values, b.values)), total };
}

/// Without the dust that adding decimals leaves behind.
const tidy = (sum: number): number => Number(sum.toPrecision(13));

export interface TotalsWords {
  label?: (field: string) => string;
  countLabel?: string;
  totalLabel?: string;
  leftOut?: (heading: string) => string;
}

/// Where some elements lack a value, a column beside the sum says how many.
export function totalsCsv(
  { groupBy, sum, rows, total }: GroupedTotals,
  { label = (field) => field, countLabel = 'Count', totalLabel = 'Total', leftOut = (heading) => `${heading} (left out)` }: TotalsWords = {},
): string {
  const gap = sum.map((_, at) => total.counted[at] < total.count);
  const cells = ({ count, sums, counted }: GroupedTotals['total']): Cell[] => [count, ...sums.flatMap((value, at) => (gap[at] ? [value, count - counted[at]] : [value]))];
  const heads = sum.map(label).flatMap((heading, at) => (gap[at] ? [heading, leftOut(heading)] : [heading]));
  const last = [totalLabel, ...groupBy.slice(1).map(() => ''), ...cells(total)];
  // without groups there is only the total, and its name needs a column
  if (!groupBy.length) return csvText([['', countLabel, ...heads], last]);
  return csvText([[...groupBy.map(label), countLabel, ...heads], ...rows.map((row) => [...row.values, ...cells(row)]), last]);
}

// ---- rooms

const ROOM_AREAS = /^(Net ?Floor ?Area|Gross ?Floor ?Area|(Net ?)?Area)$/i;

/// The rooms of a model with their storeys and the area that the file states for them. The index must hold spaces.
export function spaceSchedule(index: PropertyIndex): ElementTable {
  const rooms = [...index.values('cls')].flatMap(([id, cls]) => (cls === 'IfcSpace' ? [id] : []));
  const stated = (field: Field) => rooms.filter((id) => index.value(field.id, id) !== undefined).length;
  const areas = index.fields.filter(({ kind, label }) => kind === 'area' || (kind === 'number' && ROOM_AREAS.test(label)));
  const best = areas.map((field) => ({ field, stated: stated(field), named: ROOM_AREAS.test(field.label) })).sort((a, b) => Number(b.named) - Number(a.named) || b.stated - a.stated)[0];
  const columns = ['storey', 'name', 'objtype', ...(best?.stated ? [best.field.id] : [])];
  return elementRows(index, { keys: rooms.map((id) => index.keyBase + id), columns });
}
