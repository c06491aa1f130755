/// Positions: the places that the views of a sheet stand in, kept under a name, so that a set of sheets has its views in
/// the same places.

import type { Sheet, SheetPosition } from '../views/records/sheets';
import { round } from './arrange';
import type { ComposedSheet } from './compose';

export interface Applied {
  moves: { i: number; dx: number; dy: number }[];
  skipped: number; // views that are locked, or for which there is no place
  off: boolean; // a view would stand beside the paper
}

/// The places of a sheet's views, in their order.
export const slotsOf = ({ views }: Pick<Sheet, 'views'>): SheetPosition['slots'] => views.map(({ x, y, ratio }) => ({ x, y, ratio }));

/// The first view goes to the first place, and so on. `only` moves one view, to one of the places.
export function applyPosition({ slots }: Pick<SheetPosition, 'slots'>, { views }: Pick<Sheet, 'views'>, composed: Pick<ComposedSheet, 'views' | 'w' | 'h'>, only?: { i: number; slot: number }): Applied {
  const applied: Applied = { moves: [], skipped: 0, off: false };
  const wanted = only ? composed.views.filter(({ i }) => i === only.i) : composed.views;
  wanted.forEach(({ i, x, y, box }, at) => {
    const slot = slots[only?.slot ?? at];
    if (!slot || views[i].locked) return void applied.skipped++;
    const [dx, dy] = [round(slot.x - x, 100), round(slot.y - y, 100)];
    if (dx || dy) applied.moves.push({ i, dx, dy });
    applied.off ||= box[0] + dx < 0 || box[1] + dy < 0 || box[2] + dx > composed.w || box[3] + dy > composed.h;
  });
  return applied;
}
