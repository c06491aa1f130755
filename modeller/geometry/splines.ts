/// Smooth curves through points that a person clicked. The curve is a row of straight edges; the points stay beside it, so
/// that it can be bent again.

import { Refusal } from '../../base/refusal';
import { curveEdges, curveInfo, type CurveInfo, newCurve } from './curves';
import { type Def, drawEdge, eRemove, faceNormal, key, onPlane, planeFrom, pointOf, removeLooseVerts } from './def';
import { candidatePlanes, reface } from './regions';
import { add, distance, EPS, scale, sub, type Vec3 } from './vec';

/**
 * Kept in `def.splines` under the name that the curve's edges carry. The points are places in the
 * model, so whatever moves the edges must move them too.
 */
export interface Spline {
  pts: Vec3[];
  closed: boolean;
  segs: number; // edges from one point to the next
}

export const SPLINE_SEGS = 8;

/// A centripetal Catmull–Rom curve through points (Barry and Goldman's pyramid).
export function smoothPts(points: readonly Vec3[], closed = false, segs = SPLINE_SEGS): Vec3[] {
  const n = points.length;
  // Two points stay a straight line: `segs` and `closed` have no effect here. The points are
  // copied, so that a caller may change the result.
  if (n < 3) return points.map((p) => [...p]);
  const at = (i: number): Vec3 => {
    if (closed) return points[(i + n) % n];
    // An open end has no neighbour outside, so one is mirrored over it: before (0, 0, 0) and (2,
    // 1, 0) comes (-2, -1, 0).
    if (i < 0) return sub(scale(points[0], 2), points[1]);
    return i < n ? points[i] : sub(scale(points[n - 1], 2), points[n - 2]);
  };
  const found: Vec3[] = [];
  for (let i = 0; i < (closed ? n : n - 1); i++) {
    const p = [-1, 0, 1, 2].map((k) => at(i + k));
    const knots = [0];
    // Knots lie apart by the root of the distance: distances 4, 9 and 4 give 0, 2, 5, 7. The least
    // step keeps points that coincide from causing a division by zero.
    for (let k = 0; k < 3; k++) knots.push(knots[k] + Math.max(1e-9, Math.sqrt(distance(p[k], p[k + 1]))));
    for (let k = 0; k < segs; k++) {
      // `t` starts on the second of the four points and stops short of the third, with which the
      // next span starts.
      const t = knots[1] + ((knots[2] - knots[1]) * k) / segs;
      let row = p;
      for (let level = 1; level <= 3; level++) {
        row = row.slice(1).map((q, j) => {
          // Each level blends neighbours: four points become three, two and one. The last level
          // runs over the middle span only, so at `k` = 0 the result is the second point itself.
          const [from, to] = level === 3 ? [knots[1], knots[2]] : [knots[j], knots[j + level]];
          return add(scale(row[j], (to - t) / (to - from)), q, (t - from) / (to - from));
        });
      }
      found.push(row[0]);
    }
  }
  return closed ? found : [...found, [...points[n - 1]]];
}

function draw(def: Def, { pts, closed, segs }: Spline, curve: string, fresh?: Set<number>): number[] {
  const points = smoothPts(pts, closed, segs);
  // An id that is gone from `def.edges` once all is drawn is dropped, for the next line reads each
  // edge unchecked.
  const ids = (closed ? [...points, points[0]] : points).slice(1).flatMap((q, i) => drawEdge(def, points[i], q, fresh)).filter((id) => def.edges.has(id));
  for (const id of ids) def.edges.get(id)!.curve = curve;
  def.splines.set(curve, { pts: pts.map((p) => [...p]), closed, segs });
  return ids;
}

export function addSpline(def: Def, pts: readonly Vec3[], { closed = false, segs = SPLINE_SEGS, hint }: { closed?: boolean; segs?: number; hint?: Vec3 } = {}): string {
  if (pts.length < 2) throw new Refusal('m3d.model.a_curve_needs_two_points_or');
  const curve = newCurve(def, 'curve');
  const fresh = new Set<number>();
  // Closing two points would only run back over the same line. `draw` fills `fresh`, so it has to
  // come before `reface`.
  const ids = draw(def, { pts: [...pts], closed: closed && pts.length > 2, segs }, curve, fresh);
  for (const plane of candidatePlanes(def, ids)) reface(def, plane, { newEdges: fresh, hint });
  return curve;
}

/// Whether a curve can be bent: not while a face hangs on it.
export function splineRefusal(def: Def, curve: string): string | null {
  if (!def.splines.has(curve)) return 'm3d.model.this_curve_can_no_longer_be';
  const sides = new Set([...def.faces.values()].flatMap(({ loops }) => loops.flatMap((loop) => loop.map((v, i) => key(v, loop[(i + 1) % loop.length])))));
  const holds = curveEdges(def, curve).some((id) => sides.has(key(def.edges.get(id)!.a, def.edges.get(id)!.b)));
  return holds ? 'm3d.model.this_curve_bounds_a_face_erase' : null;
}

export function editSpline(def: Def, curve: string, pts: readonly Vec3[], more: Partial<Pick<Spline, 'closed' | 'segs'>> = {}): string {
  // All checks come before the first edge goes, so a refused edit changes nothing.
  if (pts.length < 2) throw new Refusal('m3d.model.a_curve_needs_two_points_or');
  const why = splineRefusal(def, curve);
  if (why) throw new Refusal(why);
  // read before its points go
  const { closed, segs } = { ...def.splines.get(curve)!, ...more };
  // The old edges and their loose corners go first; the new ones are drawn under the same name,
  // which replaces the stored points.
  for (const id of curveEdges(def, curve)) eRemove(def, id);
  removeLooseVerts(def);
  draw(def, { pts: [...pts], closed, segs }, curve);
  return curve;
}

/// Gives a circle, a polygon or an arc another radius about its centre. Faces must stay flat.
export function setCurveRadius(def: Def, curve: string, r: number): CurveInfo {
  const info = curveInfo(def, curve);
  if (!info) throw new Refusal('m3d.model.only_arcs_circles_and_polygons_have');
  // Written this way round, the condition refuses NaN too.
  if (!(r > EPS)) throw new Refusal('m3d.model.type_a_radius_above_zero');
  const verts = new Set(curveEdges(def, curve).flatMap((id) => [def.edges.get(id)!.a, def.edges.get(id)!.b]));
  const before = new Map([...verts].map((v) => [v, pointOf(def, v)]));
  // From radius 1 to 0.5 about (0, 0, 2), the corner (1, 0, 2) goes to (0.5, 0, 2).
  for (const [v, p] of before) def.verts.set(v, add(info.center, sub(p, info.center), r / info.radius));
  for (const face of def.faces.values()) {
    if (!face.loops.some((loop) => loop.some((v) => verts.has(v)))) continue;
    const plane = planeFrom(faceNormal(def, face), pointOf(def, face.loops[0][0]));
    if (face.loops.every((loop) => loop.every((v) => onPlane(plane, pointOf(def, v))))) continue;
    // Flatness can only be judged after the move, so the old places are put back before the
    // refusal.
    for (const [v, p] of before) def.verts.set(v, p);
    throw new Refusal('m3d.model.this_curve_bounds_a_face_that');
  }
  return curveInfo(def, curve)!;
}
