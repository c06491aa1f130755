/// How a view's lines are drawn: by a hand, more or less strongly, or ruled when nothing says so. It is kept with
/// the view's pens, whose other fields stay as they are.

import type { ModelWriter } from '../../write/writer';
import { finite, readRows, recordOf, within, writeRows } from '../../write/rows';

export interface Hand {
  hand: string;
  strength: number; // 0 to 1
}

export const VIEWPENS_PSET = 'Orvane_ViewPens';
const FORMAT = 'orvane-viewpens';

export function normHand(value: unknown): Hand | null {
  const { hand, strength } = recordOf(value);
  if (typeof hand !== 'string' || !/^[a-z][a-z-]{0,29}$/.test(hand) || hand === 'ruled') return null;
  return { hand, strength: within(finite(strength, 0.6), 0, 1) };
}

export function setHandIn(w: ModelWriter, key: string, hand: Hand | null): void {
  const { hand: _, ...row } = readRows(w, VIEWPENS_PSET).get(key) ?? { format: FORMAT, pens: [] };
  const empty = !hand && !(Array.isArray(row.pens) && row.pens.length);
  writeRows(w, VIEWPENS_PSET, [[key, empty ? null : { ...row, ...(hand && { hand }) }]]);
}

/// The pens and the hand of a view, as they are stored.
export const copyPens = (w: ModelWriter, from: string, to: string): boolean => {
  const row = readRows(w, VIEWPENS_PSET).get(from);
  if (row) writeRows(w, VIEWPENS_PSET, [[to, row]]);
  return !!row;
};

export function dropPens(w: ModelWriter, keys: Iterable<string>): void {
  const rows = readRows(w, VIEWPENS_PSET);
  writeRows(w, VIEWPENS_PSET, [...keys].filter((key) => rows.has(key)).map((key) => [key, null]));
}
