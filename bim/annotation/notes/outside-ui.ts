/// Dimensions the outside of the level shown with one click.

import type { DrawKit } from '../../plan/draw/kit';
import { readWallDimensions, saveWallDimensions, type ReadDimension } from '../../walls/dimensions';
import type { Operation } from '../../write/operation';
import { together } from '../../write/together';
import { outsideRows } from './opening-chains';
import { readPlanAnnos, savePlanAnnos, type AnnoSpec, type PlanAnno } from './plan-annos';
import { planContext } from './plan-context';

/**
 * The nearest row stands here. A side that gets a new chain of openings has its lengths one step
 * further out, at 1000 + 700 = 1700 mm.
 */
const FIRST = 1000; // mm from the building
const APART = 700;

export function dimensionOutside({ S, pv, level, annoKey, writer, commit, status, t }: DrawKit): void {
  const outlines = S.loops?.outlines ?? [];
  if (!level || !outlines.length) return status(t('walls.dim.auto.none'), true);
  const w = writer();
  // Only readable dimensions of this view and storey count as existing; outsideRows may move
  // automatic ones among them outward, so one from another view must not get in.
  const existing = readWallDimensions(w).filter((each): each is ReadDimension => each.issue === undefined && each.view === annoKey && each.storey === level.id);
  const drawn = readPlanAnnos(w).filter((each): each is Extract<PlanAnno, AnnoSpec> => !each.issue && each.view === annoKey);
  // Grid ends that carry a bubble, passed on as `marks`; a grid that doesn't say which ends counts
  // as having both.
  const marks = pv.scene.grids.flatMap(({ a, b, bubbles = 'both' }) => [...(bubbles === 'both' || bubbles === 'start' ? [a] : []), ...(bubbles === 'both' || bubbles === 'end' ? [b] : [])]);
  const { chains, specs, known } = outsideRows(planContext(w, level.id, S.data ?? undefined), { outlines, view: annoKey, level: level.guid, existing, near: FIRST, apart: APART, marks }, drawn);
  // Wall dimensions and chains are separate operations joined into one commit, and a part with
  // nothing to write is left out.
  const parts = [...(specs.length ? [saveWallDimensions(specs) as Operation] : []), ...(chains.length ? [savePlanAnnos(chains) as Operation] : [])];
  // Nothing to write means either that all is drawn already or that nothing could be measured;
  // `known` tells the two apart.
  if (!parts.length) return status(t(known ? 'walls.dim.auto.known' : 'walls.dim.auto.none'), !known);
  if (commit(together(parts), { label: t('walls.dim.auto'), verb: t('model.verb.drew') })) status(t('walls.dim.auto.done', { n: specs.length + chains.length }));
}
