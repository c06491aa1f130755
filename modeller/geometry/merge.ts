/// Brings the geometry of one definition into another: for a group that is taken apart and for what is pasted. Lines and
/// faces join what lies there, as if they had been drawn.

import { Refusal } from '../../base/refusal';
import { inPolygon, type Point } from '../../base/plane';
import { newCurve } from './curves';
import { type Def, drawEdge, eAdd, type Face, fAdd, frame, nid, newell, type Plane, planeFrom, pointOf, samePlane, to2, vAdd } from './def';
import { movedPaint } from './paint';
import { refill } from './regions';
import type { Item } from './selection';
import { apply, det3, dot, EPS, invert, length, type Matrix, mmul, unit, type Vec3 } from './vec';

interface Arriving {
  face: Face;
  points: Vec3[][]; // outer loop first, seen from the front counter-clockwise
  n: Vec3;
}

/// A curve's new id, with the points that it was clicked through.
function ownCurve(target: Def, source: Def, curve: string, m: Matrix): string {
  // Only the part of the old id before the first colon goes into the new one. The spline's points
  // are moved into a new list, so the source keeps its own.
  const own = newCurve(target, curve.split(':')[0]);
  const spline = source.splines.get(curve);
  if (spline) target.splines.set(own, { ...spline, pts: spline.pts.map((p) => apply(m, p)) });
  return own;
}

/// Gives what arrived. `paint` is for faces without a colour of their own.
export function copyInto(target: Def, source: Def, m: Matrix, paint?: string): Item[] {
  // Without contact there is nothing to split or join, so the copy is direct and the limit on
  // edges below doesn't apply to it. The limit is checked before the first line is drawn.
  if (apart(target, source, m)) return layDown(target, source, m, paint);
  if (source.edges.size > MOST) throw new Refusal('m3d.model.too_much_to_join');
  // One new id for each curve of the source, made at its first edge, so that the edges of a curve
  // still belong together in the target.
  const curves = new Map<string, string>();
  const made = new Set<number>();
  for (const { a, b, soft, hidden, curve } of source.edges.values()) {
    if (curve && !curves.has(curve)) curves.set(curve, ownCurve(target, source, curve, m));
    // Only edges that drawEdge reports in `fresh` take over the flags and the curve. Edges that it
    // merely returns count as made but keep their own look.
    const fresh = new Set<number>();
    for (const id of drawEdge(target, apply(m, pointOf(source, a)), apply(m, pointOf(source, b)), fresh)) made.add(id);
    for (const id of fresh) {
      const edge = target.edges.get(id);
      if (!edge) continue;
      if (soft) edge.soft = true;
      if (hidden) edge.hidden = true;
      if (curve) edge.curve = curves.get(curve);
    }
  }
  // A negative determinant means that the matrix mirrors, which turns the direction of each loop
  // around. Reversing the loops keeps the outer one counter-clockwise as seen from the front.
  const mirrored = det3(m) < 0;
  const inverse = invert(m);
  const arriving = [...source.faces.values()].flatMap((face): Arriving[] => {
    const points = face.loops.map((loop) => loop.map((v) => apply(m, pointOf(source, v)))).map((loop) => (mirrored ? loop.reverse() : loop));
    const n = newell(points[0]);
    // A loop that encloses practically no area, for example when the matrix flattens it, has no
    // usable normal and so no plane. Its face is dropped, while its edges have already been drawn.
    return length(n) > 1e-18 ? [{ face, points, n: unit(n) }] : [];
  });
  // Each plane is listed once, so that faces lying in the same plane are filled together in one
  // call of refill.
  const planes: Plane[] = [];
  for (const { n, points } of arriving) {
    const plane = planeFrom(n, points[0][0]);
    if (!planes.some((each) => samePlane(each, plane))) planes.push(plane);
  }
  const faces = new Set<number>();
  for (const plane of planes) {
    const axes = frame(plane.n);
    const here = arriving.filter(({ n, points }) => samePlane(plane, planeFrom(n, points[0][0]))).map((each) => ({ ...each, polys: each.points.map((loop) => loop.map((p) => to2(axes, p))) }));
    // Even-odd rule: a point inside the outer loop alone is in 1 loop and covered; inside a hole
    // as well it is in 2, and not covered.
    const covers = ({ polys }: { polys: Point[][] }, p: Point) => polys.filter((poly) => inPolygon(poly, p)).length % 2 === 1;
    // A region that already has an owner keeps it and its side, even where an arriving face covers
    // it too. Otherwise the first arriving face over the sample point lends its look, and a region
    // under none gets null.
    const ids = refill(target, plane, (region, owner) => {
      const found = here.find((each) => covers(each, region.sample));
      if (owner) return { side: owner.side };
      // The plane may have been listed from a face that looks the other way, so the side comes
      // from comparing the two normals.
      return found ? { side: dot(found.n, plane.n) > 0 ? 1 : -1, like: { ...found.face, color: movedPaint(found.face.color, inverse) ?? paint }, id: 'new' } : null;
    });
    for (const id of ids) faces.add(id);
  }
  // An id may have left the target since it was noted, as later steps go on changing edges and
  // faces; only those still there are given. The sets keep an id from appearing twice.
  return [...[...made].filter((id) => target.edges.has(id)).map((id): Item => ({ t: 'e', id })), ...[...faces].filter((id) => target.faces.has(id)).map((id): Item => ({ t: 'f', id })), ...placements(target, source, m)];
}

const MOST = 8000; // edges that are joined with others in a few seconds

/// Whether nothing of the target lies where the source arrives.
function apart(target: Def, source: Def, m: Matrix): boolean {
  // Compares the boxes around the vertices, the source's widened by EPS, so that mere touching
  // counts as contact. A target ending at x = 2 is apart from a source starting at 5, but not from
  // one starting at 2. If either has no vertices, its infinite bounds make the two apart.
  const [min, max] = [[Infinity, Infinity, Infinity], [-Infinity, -Infinity, -Infinity]];
  for (const v of source.verts.values()) {
    apply(m, v).forEach((value, i) => {
      min[i] = Math.min(min[i], value - EPS);
      max[i] = Math.max(max[i], value + EPS);
    });
  }
  const [low, high] = [[Infinity, Infinity, Infinity], [-Infinity, -Infinity, -Infinity]];
  for (const v of target.verts.values()) {
    v.forEach((value, i) => {
      low[i] = Math.min(low[i], value);
      high[i] = Math.max(high[i], value);
    });
  }
  // A gap along a single axis is enough.
  return [0, 1, 2].some((i) => low[i] > max[i] || high[i] < min[i]);
}

/// Copies what has nothing to join.
function layDown(target: Def, source: Def, m: Matrix, paint?: string): Item[] {
  // Leads from each vertex id of the source to its id in the target; edges and faces below are
  // translated through it, so it has to be complete first.
  const corners = new Map([...source.verts].map(([v, p]) => [v, vAdd(target, apply(m, p))]));
  const curves = new Map<string, string>();
  const mirrored = det3(m) < 0;
  const inverse = invert(m);
  const made: Item[] = [];
  for (const { a, b, soft, hidden, curve } of source.edges.values()) {
    if (curve && !curves.has(curve)) curves.set(curve, ownCurve(target, source, curve, m));
    const id = eAdd(target, corners.get(a)!, corners.get(b)!, soft, curve && curves.get(curve), hidden);
    if (id !== null) made.push({ t: 'e', id });
  }
  for (const { loops, color, hidden } of source.faces.values()) {
    // These loops are new arrays, so reversing them in place leaves the source's faces as they
    // were.
    const own = loops.map((loop) => loop.map((v) => corners.get(v)!));
    made.push({ t: 'f', id: fAdd(target, mirrored ? own.map((loop) => loop.reverse()) : own, movedPaint(color, inverse) ?? paint, hidden) });
  }
  return [...made, ...placements(target, source, m)];
}

/**
 * Nested groups are not taken apart: each placement gets a new id and the combined matrix, and
 * still refers to the same definition.
 */
const placements = (target: Def, source: Def, m: Matrix): Item[] =>
  [...source.insts.values()].map((inst) => {
    const id = nid(target);
    target.insts.set(id, { ...inst, m: mmul(m, inst.m) });
    return { t: 'i', id };
  });

/// Takes a group apart where it stands.
export function explode(holder: Def, iid: number, defOf: (id: string) => Def | undefined): Item[] {
  // An unknown placement or definition gives an empty list and leaves the holder unchanged. The
  // placement's colour goes along as paint for faces that have none of their own.
  const inst = holder.insts.get(iid);
  const source = inst && defOf(inst.def);
  if (!source) return [];
  holder.insts.delete(iid);
  return copyInto(holder, source, inst.m, inst.color);
}
