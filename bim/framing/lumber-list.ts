/// The cut list of a model's frames: how many pieces of each size, and the lengths that they are cut from.

import { ownSet, inUse } from '../write/own-sets';
import type { ModelWriter } from '../write/writer';
import { readFraming } from './framings';
import { LUMBER_PSET } from './framings';
import { boardFeet, LUMBER, SIZES, stockLength } from './lumber';
import { parseSize } from './pieces';

export interface LumberRow {
  size: string;
  label: string;
  stock: number; // mm
  count: number; // a built-up piece counts each of its plies
  bf: number; // board feet
  ids: number[]; // the elements
}

/// A size as lists show it: metric projects read it in millimetres.
export const sizeLabel = (size: string, metric: boolean): string => (metric ? (LUMBER[size]?.metric ?? size) : size);

export interface LumberList {
  rows: LumberRow[];
  pieces: number;
  bf: number;
}

export function lumberList(w: ModelWriter, { guids, metric }: { guids?: readonly string[]; metric: boolean }): LumberList {
  const rows = new Map<string, LumberRow>();
  const framings = inUse(w, LUMBER_PSET) ? readFraming(w).filter(({ guid }) => !guids || guids.includes(guid)) : [];
  for (const id of framings.flatMap(({ parts }) => parts)) {
    const set = ownSet(w, id, LUMBER_PSET);
    if (!set) continue;
    const { size, plies } = parseSize(set.text('Size'));
    const stock = stockLength(set.length('Length', 0), metric);
    const key = `${size} ${stock}`;
    const row = rows.get(key) ?? { size, label: sizeLabel(size, metric), stock, count: 0, bf: 0, ids: [] };
    rows.set(key, row);
    row.count += plies;
    row.bf += plies * boardFeet(size, stock);
    row.ids.push(id);
  }
  // what the table doesn't know, such as I-joists, comes after it
  const place = ({ size }: LumberRow) => (SIZES.includes(size) ? SIZES.indexOf(size) : SIZES.length);
  const sorted = [...rows.values()].sort((a, b) => place(a) - place(b) || (a.size < b.size ? -1 : a.size > b.size ? 1 : a.stock - b.stock));
  const sum = (key: 'count' | 'bf') => sorted.reduce((total, row) => total + row[key], 0);
  return { rows: sorted, pieces: sum('count'), bf: sum('bf') };
}
