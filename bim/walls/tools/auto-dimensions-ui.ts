/// Dimensions the outside of the level shown with one click.

import type { DrawKit } from '../../plan/draw/kit';
import { planAutoDimensions } from '../auto-dimensions';
import { readWallDimensions, saveWallDimensions, type ReadDimension } from '../dimensions';

/**
 * Gathers the outlines, the walls, the ends of grid lines that carry bubbles and the dimensions
 * already drawn, has planAutoDimensions work out what is still to be added, and saves that in one
 * commit. Both early exits tell the user by a status text.
 */
const FIRST = 1000; // mm from the building
const APART = 700;

export function dimensionOutside({ S, pv, level, wallsHere, annoKey, writer, commit, status, t }: DrawKit): void {
  const outlines = S.loops?.outlines ?? [];
  if (!level || !outlines.length) return status(t('walls.dim.auto.none'), true);
  // A dimension with an issue, or from another view or storey, does not count as existing.
  const existing = readWallDimensions(writer()).filter((each): each is ReadDimension => each.issue === undefined && each.view === annoKey && each.storey === level.id);
  // A grid line without a bubbles value counts as having both, so it gives two marks.
  const marks = pv.scene.grids.flatMap(({ a, b, bubbles = 'both' }) => [...(bubbles === 'both' || bubbles === 'start' ? [a] : []), ...(bubbles === 'both' || bubbles === 'end' ? [b] : [])]);
  const { specs, known } = planAutoDimensions({ walls: wallsHere, outlines, view: annoKey, level: level.guid, existing, near: FIRST, apart: APART, marks });
  if (!specs.length) return status(t(known ? 'walls.dim.auto.known' : 'walls.dim.auto.none'), !known);
  if (commit(saveWallDimensions(specs), { label: t('walls.dim.auto'), verb: t('model.verb.drew') })) status(t('walls.dim.auto.done', { n: specs.length }));
}
