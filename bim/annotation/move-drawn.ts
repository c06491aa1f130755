/// Moving what is drawn on views: items, notes and dimensions together, as one change.

import { add, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { DRAFT_PSET, readDrafting, reshapeIn } from './drafting/items';
import { moveAnno, readPlanAnnos, rewriteIn } from './notes/plan-annos';

/// A motion that keeps shapes alike: `angle` turns a direction in degrees, `size` is the factor of lengths.
export interface DrawnMotion {
  pt(p: Point): Point;
  angle?(degrees: number): number;
  size?: number;
  flip?: boolean;
}

/// Gives the line ids of what was moved.
export function moveDrawnIn(w: ModelWriter, chosen: (one: { id: number; guid: string }) => boolean, motion: (storey: number | null) => DrawnMotion): number[] {
  const items = readDrafting(w).filter(chosen);
  for (const item of items) {
    const { pt, angle, size, flip } = motion(item.storey);
    reshapeIn(w, item, pt, angle, size, flip);
  }
  const annos = readPlanAnnos(w).flatMap((anno) => (anno.issue || !chosen(anno) ? [] : [anno]));
  for (const anno of annos) {
    const { pt, size, flip } = motion(anno.storey);
    rewriteIn(w, anno, moveAnno(anno, pt, size, flip));
  }
  return [...items, ...annos].map(({ id }) => id);
}

/// Gives what is drawn to another view.
export function showInView(w: ModelWriter, ids: readonly number[], view: string): void {
  const moved = new Set(ids);
  for (const item of readDrafting(w)) if (moved.has(item.id) && item.view !== view) w.upsertPset(item.id, DRAFT_PSET, [['View', 'IFCLABEL', view]]);
  for (const anno of readPlanAnnos(w)) if (moved.has(anno.id) && !anno.issue && anno.view !== view) rewriteIn(w, anno, { ...anno, view });
}

export const moveDrawn = (guids: readonly string[], dx: number, dy: number) =>
  op((w) => {
    if (!Number.isFinite(dx) || !Number.isFinite(dy)) refuse('model.err.length');
    const wanted = new Set(guids);
    const ids = moveDrawnIn(w, ({ guid }) => wanted.has(guid), () => ({ pt: (p) => add(p, [dx, dy]) }));
    return ids.length ? { id: ids[0], ids } : refuse('model.err.gone');
  });
