/// Colouring by the values of one field: a colour for each of the commonest values, or for ranges when the
/// field holds numbers. As a scheme it can be kept in a file and laid over another model.

import type { Field, IndexValue } from '../../model/index/property-index';
import type { ElementIndex } from '../index/entry-index';
import { colorsOf, type Legend, type LegendRow } from './legend';
import { type LookScheme, readLookScheme } from './looks';
import { CATEGORICAL, cleanColor, NONE_COLOR, OTHER_COLOR, RANGES, type Theme } from './palette';

/**
 * `kind` decides which list counts: `ranges` for a field of numbers, `values` for single values.
 * `fill` takes a missing list as empty. `other` colours what fits no row, `none` the elements that
 * have no value.
 */
export interface ValueScheme {
  format: string;
  version: 1;
  field: { id: string; label: string; group: string; kind: string };
  kind: 'category' | 'range';
  ranges?: { from: number; to: number; color: string }[];
  values?: { value: IndexValue; color: string }[];
  other: string;
  none: string;
}

export const VALUE_FORMAT = 'halvyn-value-scheme';
const MOST_ROWS = 500; // of a scheme from a file

export interface ByValueOptions {
  theme?: Theme;
  order?: readonly string[]; // values that have an order of their own, such as storeys
}

/**
 * Ranges are made only when the field holds nothing but numbers, and more different ones than
 * there are colours; fewer numbers get a row each, as words do. A field without any values gives a
 * category legend with no rows of values.
 */
export function colorByValue(index: ElementIndex, field: string, { theme = 'light', order = [] }: ByValueOptions = {}): Legend {
  const elements = elementsByValue(index, field);
  const numbers = [...elements.keys()].filter((value) => typeof value === 'number');
  // the first three are kept for what is removed, added and changed
  const colors = [...CATEGORICAL[theme].slice(3), ...CATEGORICAL[theme].slice(0, 3)];
  const rest = { other: OTHER_COLOR[theme], none: NONE_COLOR[theme] };
  if (numbers.length === elements.size && numbers.length > colors.length) {
    const ends = rangeEnds(numbers, RANGES[theme].length);
    // The ends are one more than the ranges: 0, 10, 20 become 0–10 and 10–20. Neighbours share an
    // end, so no number falls between them.
    const ranges = ends.slice(1).map((to, at) => ({ from: ends[at], to, color: RANGES[theme][at] }));
    return fill(index, elements, { kind: 'range', ranges, ...rest });
  }
  // The values with the most elements get the colours; on equal counts the one met first stays
  // ahead, since the sort is stable. Values cut off here have no row, so `fill` gathers them under
  // the colour for others.
  const common = [...elements].sort((a, b) => b[1].length - a[1].length).slice(0, colors.length).map(([value]) => value);
  const place = (value: IndexValue) => (order.includes(String(value)) ? order.indexOf(String(value)) : order.length);
  // Values not in `order` get its length as their place and so come after the listed ones, sorted
  // by text with digits read as numbers: "Level 2" before "Level 10". Colours are dealt out
  // afterwards and follow this order, not the counts.
  common.sort((a, b) => place(a) - place(b) || collator.compare(String(a), String(b)));
  return fill(index, elements, { kind: 'category', values: common.map((value, at) => ({ value, color: colors[at] })), ...rest });
}

const collator = new Intl.Collator(undefined, { numeric: true });

export function schemeOf({ kind, legend }: Legend, { id, label, group = '', kind: type = 'text' }: Field): ValueScheme {
  const rows = legend.filter((row) => !row.none && !row.other && !row.outside);
  const common = {
    format: VALUE_FORMAT,
    version: 1 as const,
    field: { id, label: label ?? '', group, kind: type },
    kind: kind === 'range' ? kind : ('category' as const),
  };
  // `fill` leaves these two rows out when they are empty, so the legend may not know their
  // colours; the light theme's then stand in.
  const rest = {
    other: legend.find((row) => row.other || row.outside)?.color ?? OTHER_COLOR.light,
    none: legend.find((row) => row.none)?.color ?? NONE_COLOR.light,
  };
  if (kind === 'range') return { ...common, ranges: rows.map(({ from = 0, to = 0, color }) => ({ from, to, color })), ...rest };
  return { ...common, values: rows.map(({ value, label: shown, color }) => ({ value: value ?? shown, color })), ...rest };
}

export function applyScheme(index: ElementIndex, scheme: ValueScheme): Legend {
  const missing = !index.fields.some(({ id }) => id === scheme.field.id);
  return { ...fill(index, elementsByValue(index, scheme.field.id), scheme), scheme: true, missing };
}

/**
 * Elements are noted by key, which is the index's `keyBase` plus the id: base 1000 and id 7 give
 * 1007. `fill` compares them with `index.keys`, so both must count alike.
 */
function elementsByValue(index: ElementIndex, field: string): Map<IndexValue, number[]> {
  const found = new Map<IndexValue, number[]>();
  for (const [id, value] of index.values(field)) {
    const keys = found.get(value);
    if (keys) keys.push(index.keyBase + id);
    else found.set(value, [index.keyBase + id]);
  }
  return found;
}

/// Sorts the elements into the rows. What fits none goes into a row of its own, as does what has no value.
function fill(index: ElementIndex, elements: Map<IndexValue, number[]>, scheme: Pick<ValueScheme, 'kind' | 'ranges' | 'values' | 'other' | 'none'>): Legend {
  const { kind, ranges = [], values = [] } = scheme;
  const row = (label: string, value: IndexValue, color: string, more: Partial<LegendRow> = {}): LegendRow => ({ label, value, color, keys: [], count: 0, ...more });
  const rows = kind === 'range' ? ranges.map(({ from, to, color }) => row(`${shown(from)} – ${shown(to)}`, from, color, { from, to })) : values.map(({ value, color }) => row(String(value), value, color));
  const rest = row('', '', scheme.other, kind === 'range' ? { outside: true } : { other: true });
  const none = row('', '', scheme.none, { none: true });
  // Values are matched as text, so 2 and "2" share a row although `elementsByValue` keeps them
  // apart. If a scheme names a value twice, the later row takes the elements and the earlier stays
  // at 0.
  const exact = new Map(kind === 'range' ? [] : rows.map((each) => [String(each.value), each]));
  const last = rows.at(-1);
  const rowOf = (value: IndexValue) => {
    if (kind !== 'range') return exact.get(String(value));
    if (typeof value !== 'number') return undefined;
    // a range holds its lower end; the last one holds both
    return rows.find(({ from = 0, to = 0 }) => value >= from && value < to) ?? (last && value === last.to ? last : undefined);
  };
  // Counts different values, not elements: forty elements with the same unknown value add 1.
  let unmatched = 0;
  const valued = new Set<number>();
  for (const [value, keys] of elements) {
    const found = rowOf(value);
    if (!found) unmatched++;
    for (const key of keys) {
      (found ?? rest).keys.push(key);
      // Elements in the rest row are marked too, so that the row for no value gets just those that
      // `elements` doesn't hold.
      valued.add(key);
    }
  }
  for (const key of index.keys) if (!valued.has(key)) none.keys.push(key);
  // Rows of the scheme stay even with a count of 0; only the two extra rows vanish when empty.
  const legend = [...rows, ...[rest, none].filter(({ keys }) => keys.length)];
  for (const each of legend) each.count = each.keys.length;
  return { kind, legend, colorOf: colorsOf(legend), missing: false, unmatched };
}

const shown = (value: number) => String(Number(value.toPrecision(6)));

/// Round numbers that part a span into about so many ranges.
export function rangeEnds(numbers: readonly number[], count: number): number[] {
  let low = Infinity;
  let high = -Infinity;
  for (const value of numbers) {
    low = Math.min(low, value);
    high = Math.max(high, value);
  }
  // Needs at least two different numbers, as a span of 0 has no logarithm to take a step from.
  // `colorByValue` comes here only with more different numbers than colours.
  const rough = (high - low) / count;
  const power = 10 ** Math.floor(Math.log10(rough));
  // Takes the smallest round step that needs no more than `count` ranges. For 3 to 47 in 5 ranges
  // the rough width is 8.8 and the power 1; step 5 would need 10 ranges, step 10 needs 5, so the
  // ends are 0, 10, 20, 30, 40, 50.
  const step = [1, 2, 2.5, 5, 10].map((each) => each * power).find((each) => Math.ceil(high / each) - Math.floor(low / each) <= count) ?? 20 * power;
  const first = Math.floor(low / step);
  const last = Math.max(first + 1, Math.ceil(high / step));
  // Twelve digits remove the noise of binary fractions: 3 × 0.1 becomes 0.3 instead of
  // 0.30000000000000004.
  return Array.from({ length: last - first + 1 }, (_, at) => Number(((first + at) * step).toPrecision(12)));
}

export type ReadScheme = { ok: true; scheme: LookScheme | ValueScheme } | { ok: false; error: string };

/// Reads the text of a scheme file, a look's or one of values, whatever it holds.
export function readScheme(text: string): ReadScheme {
  let given: Record<string, unknown> | null;
  try {
    given = JSON.parse(text) as Record<string, unknown> | null;
  } catch {
    return { ok: false, error: 'json' };
  }
  if (typeof given !== 'object' || given === null) return { ok: false, error: 'json' };
  if ('look' in given) return readLookScheme(given);
  const field = given.field as Record<string, unknown> | null | undefined;
  if (typeof field?.id !== 'string' || !field.id) return { ok: false, error: 'field' };
  const list = (value: unknown) => (Array.isArray(value) ? (value.slice(0, MOST_ROWS) as (Record<string, unknown> | null)[]) : []);
  const word = (value: unknown) => (typeof value === 'string' ? value : '');
  // A row with a bad colour or bad ends is dropped, not the whole file. Ends that are missing turn
  // into NaN, which fails `from < to`, as do empty and reversed ranges.
  const ranges = list(given.ranges).flatMap((row) => {
    const color = cleanColor(row?.color);
    const [from, to] = [row?.from, row?.to].map(Number);
    return color && from < to ? [{ from, to, color }] : [];
  });
  const values = list(given.values).flatMap((row) => {
    const color = cleanColor(row?.color);
    const value = row?.value;
    return color && (typeof value === 'string' || typeof value === 'number') ? [{ value, color }] : [];
  });
  const kind = given.kind === 'range' ? 'range' : 'category';
  // Only the list that belongs to `kind` must have rows; any kind other than "range" is read as a
  // category.
  if (!(kind === 'range' ? ranges : values).length) return { ok: false, error: 'rows' };
  const scheme: ValueScheme = {
    format: VALUE_FORMAT,
    version: 1,
    field: { id: field.id, label: word(field.label), group: word(field.group), kind: word(field.kind) || 'text' },
    kind,
    ...(kind === 'range' ? { ranges } : { values }),
    other: cleanColor(given.other) ?? OTHER_COLOR.light,
    none: cleanColor(given.none) ?? NONE_COLOR.light,
  };
  return { ok: true, scheme };
}
