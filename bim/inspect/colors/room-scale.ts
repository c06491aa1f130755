/// Rooms coloured by a number: their area, their height, or any other number that they have.

import type { Field, PropertyIndex } from '../../model/index/property-index';
import { rangeEnds } from './by-value';
import { colorsOf, type Legend, type LegendRow } from './legend';
import { NONE_COLOR, RANGES, type Theme } from './palette';

export interface ScaleOptions {
  theme?: Theme;
  steps?: number;
  show?(value: number): string; // with its unit
}

/// A legend of equal steps over numbers by element key. Those without a number stand last.
export function scaleBy(values: ReadonlyMap<number, number | undefined>, { theme = 'light', steps = 5, show = String }: ScaleOptions = {}): Legend {
  const numbers = [...values.values()].filter((value): value is number => Number.isFinite(value));
  const ends = !numbers.length ? [] : new Set(numbers).size > 1 ? rangeEnds(numbers, steps) : [numbers[0], numbers[0]];
  const colors = RANGES[theme];
  const rows = ends.slice(1).map((to, at): LegendRow => {
    const from = ends[at];
    return { label: from === to ? show(from) : `${show(from)} – ${show(to)}`, value: from, from, to, color: colors[Math.round((at * (colors.length - 1)) / Math.max(1, ends.length - 2))], keys: [], count: 0 };
  });
  const none: LegendRow = { label: '', value: '', color: NONE_COLOR[theme], keys: [], count: 0, none: true };
  for (const [key, value] of values) {
    // a step holds its lower end, the last one both
    const row = value !== undefined && Number.isFinite(value) ? (rows.find(({ from = 0, to = 0 }) => value >= from && value < to) ?? rows.at(-1)!) : none;
    row.keys.push(key);
    row.count++;
  }
  const legend = [...rows, ...(none.count ? [none] : [])];
  return { kind: 'scale', legend, colorOf: colorsOf(legend) };
}

/// The rooms of a model, by line number.
export const roomsOf = ({ table }: PropertyIndex): number[] => [...table.current()].flatMap(([id, row]) => (row.space ? [id] : []));

/// The fields in which some room has a number. What the application keeps for itself is none.
export function roomFields(index: PropertyIndex): Field[] {
  const found = new Map<string, Field>();
  const rows = index.table.current();
  const known = new Map(index.fields.map((field) => [field.id, field]));
  for (const id of roomsOf(index)) {
    for (const { layout, values } of rows.get(id)!.sets) {
      layout.fields.forEach((field, at) => {
        const named = known.get(field.id);
        if (typeof values[at] === 'number' && named && !/^Orvane_/.test(named.group ?? '')) found.set(field.id, named);
      });
    }
  }
  return [...found.values()];
}
