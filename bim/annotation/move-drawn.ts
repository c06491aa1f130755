/// Moving what is drawn on views: items, notes and dimensions together, as one change.

import { add, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { DRAFT_PSET, readDrafting, reshapeIn } from './drafting/items';
import { markFrame } from './marks/marks';
import { freeAnno, moveAnno, readPlanAnnos, rewriteIn, slideAnno, type PlanAnno } from './notes/plan-annos';
import { planContext, type PlanContext } from './notes/plan-context';

/// A motion that keeps shapes alike: `angle` turns a direction in degrees, `size` is the factor of lengths.
export interface DrawnMotion {
  pt(p: Point): Point;
  angle?(degrees: number): number;
  size?: number;
  flip?: boolean;
}

/// Gives the line ids of what was moved. Dragged alone, a dimension that follows walls only stands elsewhere beside
/// them; moved with the building, it follows them anyway.
export function moveDrawnIn(w: ModelWriter, chosen: (one: { id: number; guid: string }) => boolean, motion: (storey: number | null) => DrawnMotion, alone = false): number[] {
  const items = readDrafting(w).filter(chosen);
  for (const item of items) {
    const { pt, angle, size, flip } = motion(item.storey);
    reshapeIn(w, item, pt, angle, size, flip);
  }
  const all = readPlanAnnos(w).flatMap((anno) => (anno.issue ? [] : [anno]));
  const annos = all.filter(chosen);
  const contexts = new Map<number | null, PlanContext>();
  const contextOf = (storey: number) => contexts.get(storey) ?? contexts.set(storey, planContext(w, storey)).get(storey)!;
  // a copy doesn't go on measuring what its original measures
  const others = alone ? new Set<string>() : new Set(all.filter((anno) => !chosen(anno)).map(heldBy));
  for (const anno of annos) {
    const own = motion(anno.storey);
    const context = anno.storey === null ? null : contextOf(anno.storey);
    if (alone && context) rewriteIn(w, anno, slideAnno(anno, own, context, markFrame(anno.ref, context)));
    else {
      const free = others.has(heldBy(anno)) ? freeAnno(anno, context ?? undefined) : null;
      rewriteIn(w, anno, moveAnno({ ...anno, ...free }, own));
    }
  }
  return [...items, ...annos].map(({ id }) => id);
}

const heldBy = ({ kind, refs = [], ref, offset }: Exclude<PlanAnno, { issue: string }>): string => JSON.stringify([kind, refs, ref, offset]);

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
    const ids = moveDrawnIn(w, ({ guid }) => wanted.has(guid), () => ({ pt: (p) => add(p, [dx, dy]) }), true);
    return ids.length ? { id: ids[0], ids } : refuse('model.err.gone');
  });
