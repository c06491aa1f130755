/// How elements look, kept so that they can be drawn where they are to go, also after they are gone.

import type { Point } from '../../../base/plane';
import type { HalvynContext } from '../../core/state';
import type { DrawKit } from '../../plan/draw/kit';
import { wholeOf } from '../../model/moving/placed';
import { boxOfGhost, ghostsIn, type Ghost } from './ghosts';
import { edgesOf, type PlanEdges } from './ghosts-3d-ui';
import { planPoint, planSpace } from '../../plan/plan-space';

/**
 * Gathers what is needed to draw elements later, even once they are gone: plan outlines, 3D edges
 * and one box round both. looksOf widens the ids to whole elements first, then joins the 3D bounds
 * and the outline boxes. Where the plan gives no outline, that box becomes the ghost; with no
 * corner at all it is null.
 */
export interface Looks {
  ghosts: Ghost[]; // in the plan of their storey
  edges: PlanEdges[];
  box: { x0: number; y0: number; x1: number; y1: number } | null;
}

export function looksOf({ ST, cur }: HalvynContext, { writer, kb, pv, S }: DrawKit, ids: readonly number[], storey: number): Looks {
  const keys = new Set(wholeOf(writer(), ids).map((id) => kb + id));
  const space = planSpace(ST.viewer, cur()!, storey);
  // The plan's scene holds only the level shown, so another storey gives no outlines.
  const ghosts = S.level === storey ? [...ghostsIn(pv.scene, keys).values()] : [];
  const bounds = ST.viewer.keyBounds(keys);
  // Eight corners are led into the plan, because a plan turned against the viewer's axes needs
  // more than min and max.
  const corners: Point[] = bounds && space ? cornersOf(bounds).map((corner) => planPoint(space, corner)) : [];
  for (const { x0, y0, x1, y1 } of ghosts.flatMap((ghost) => boxOfGhost(ghost) ?? [])) corners.push([x0, y0], [x1, y1]);
  const [xs, ys] = [corners.map(([x]) => x), corners.map(([, y]) => y)];
  const box = corners.length ? { x0: Math.min(...xs), y0: Math.min(...ys), x1: Math.max(...xs), y1: Math.max(...ys) } : null;
  // elements that the plan doesn't show go as their box
  if (!ghosts.length && box) ghosts.push(boxGhost(box));
  return { ghosts, edges: space ? edgesOf(ST.viewer, keys, space) : [], box };
}

export const boxGhost = ({ x0, y0, x1, y1 }: NonNullable<Looks['box']>): Ghost => ({ segs: [[x0, y0, x1, y0, x1, y0, x1, y1, x1, y1, x0, y1, x0, y1, x0, y0]], arcs: [] });

type Box3 = { min: readonly number[]; max: readonly number[] };
/**
 * The bits of i choose between max and min on each axis: i = 5, binary 101, takes max, min, max.
 */
const cornersOf = ({ min, max }: Box3) => [0, 1, 2, 3, 4, 5, 6, 7].map((i) => [0, 1, 2].map((axis) => ((i >> axis) & 1 ? max[axis] : min[axis])));
