/// The room that room acoustics traces sound in: an outline without short jogs and nearly straight corners, cut into
/// convex pieces, whose edges still know the walls that they stand for. Any length unit will do; the default
/// tolerance is for metres.

import { anticlockwise, cross, distance, inPolygon, isConvex, mix, nearestOn, polygonArea, segmentDistance, segmentsCross, sub, unit, withoutRepeats, type Point, type Polygon } from '../../base/plane';
import { triangulate } from '../ifc/geometry/faces/triangulate';

const TOLERANCE = 0.05;
const SAME = 1e-6;

export interface SimplifiedOutline {
  poly: Point[];
  removedArea: number;
  dropped: number; // corners
}

/// Takes away the corner nearest to the line through its neighbours, again and again, as long as one lies within
/// the tolerance and the outline doesn't cross itself without it.
export function simplifyOutline(ring: Polygon, tolerance = TOLERANCE): SimplifiedOutline {
  let poly = withoutRepeats(ring.map(([x, y]): Point => [Number(x), Number(y)]), SAME);
  const area = Math.abs(polygonArea(poly));
  const limit = Math.max(tolerance, 1e-7);
  let dropped = 0;
  while (poly.length > 3) {
    const offs = poly.map((p, i) => ({ i, off: offLine(p, poly.at(i - 1)!, poly[(i + 1) % poly.length]) }));
    const next = offs.filter(({ off }) => off <= limit).sort((a, b) => a.off - b.off || a.i - b.i).find(({ i }) => clear(poly, i));
    if (!next) break;
    poly = poly.toSpliced(next.i, 1);
    dropped++;
  }
  return { poly: anticlockwise(poly), removedArea: Math.abs(Math.abs(polygonArea(poly)) - area), dropped };
}

function offLine(p: Point, a: Point, b: Point): number {
  const u = unit(sub(b, a));
  return u ? Math.abs(cross(u, sub(p, a))) : distance(p, a);
}

/// Whether the outline may go straight past a corner: no other edge crosses the way, and no corner lies on it.
function clear(poly: Polygon, i: number): boolean {
  const n = poly.length;
  const [a, b] = [poly[(i + n - 1) % n], poly[(i + 1) % n]];
  const others = Array.from({ length: n - 3 }, (_, k) => poly[(i + 2 + k) % n]);
  return others.every((p, k) => segmentDistance(p, a, b) > SAME && (k === others.length - 1 || !segmentsCross(a, b, p, others[k + 1])));
}

/// The outline without corners on the line through their neighbours. Tracers take a face's plane from its first three.
export function clean2(ring: Polygon): Point[] {
  const poly = [...ring];
  for (let i = 0; i < poly.length && poly.length > 3; i++) {
    const [a, b, c] = [poly.at(i - 1)!, poly[i], poly[(i + 1) % poly.length]];
    if (Math.abs(cross(sub(b, a), sub(c, a))) >= 1e-12) continue;
    poly.splice(i, 1);
    i = -1;
  }
  return poly;
}

/// Convex polygons that cover an outline exactly: its triangles, joined as long as they stay convex.
export function convexPieces(ring: Polygon): Point[][] {
  const corners = triangulate(ring.map(([x, y]) => [x, y, 0]));
  const pieces = Array.from({ length: corners.length / 3 }, (_, i) => corners.slice(3 * i, 3 * i + 3));
  while (joinTwo(ring, pieces));
  return pieces.map((piece) => clean2(piece.map((corner) => ring[corner])));
}

function joinTwo(ring: Polygon, pieces: number[][]): boolean {
  for (const [i, first] of pieces.entries()) {
    for (let j = i + 1; j < pieces.length; j++) {
      const second = pieces[j];
      for (const [at, u] of first.entries()) {
        const v = first[(at + 1) % first.length];
        const back = second.findIndex((corner, k) => corner === v && second[(k + 1) % second.length] === u);
        if (back < 0) continue;
        const from = (list: readonly number[], start: number, length: number) => Array.from({ length }, (_, k) => list[(start + k) % list.length]);
        const joined = [...from(first, at + 1, first.length), ...from(second, back + 2, second.length - 2)];
        if (!isConvex(clean2(joined.map((corner) => ring[corner])))) continue;
        pieces[i] = joined;
        pieces.splice(j, 1);
        return true;
      }
    }
  }
  return false;
}

export interface EdgePiece<K> {
  t0: number; // along the new edge, from 0 to 1
  t1: number;
  key: K | null;
}

/// What of the old outline lies along the new edge from `a` to `b`.
export function edgePieces<K>(a: Point, b: Point, ring: Polygon, keys: readonly K[], tolerance = TOLERANCE): EdgePiece<K>[] {
  const long = distance(a, b);
  const runs = ring.flatMap((p, i): EdgePiece<K>[] => {
    const ends = [p, ring[(i + 1) % ring.length]].map((end) => ({ end, t: nearestOn(end, a, b) }));
    if (ends.some(({ end, t }) => distance(end, mix(a, b, t)) > tolerance + SAME)) return [];
    const [t0, t1] = ends.map(({ t }) => t).sort((x, y) => x - y);
    return (t1 - t0) * long < SAME ? [] : [{ t0, t1, key: keys[i] ?? null }];
  });
  if (!runs.length) return [{ t0: 0, t1: 1, key: null }];
  runs.sort((x, y) => x.t0 - y.t0);
  runs[0].t0 = 0;
  runs.at(-1)!.t1 = 1;
  for (const [i, run] of runs.slice(1).entries()) runs[i].t1 = run.t0 = (runs[i].t1 + run.t0) / 2;
  const pieces: EdgePiece<K>[] = [];
  for (const run of runs) {
    if (run.t1 - run.t0 <= 1e-9) continue;
    const before = pieces.at(-1);
    if (before && String(before.key) === String(run.key)) before.t1 = run.t1;
    else pieces.push(run);
  }
  return pieces;
}

export interface RoomShape {
  poly?: Point[];
  z0: number; // of the floor
  z1: number; // of the ceiling
}

export function insideRoom({ poly, z0, z1 }: RoomShape, point: readonly number[], margin = 0): boolean {
  if (!poly?.length || !Array.isArray(point)) return false;
  const [x, y, z] = point;
  if (!(z >= z0 + margin && z <= z1 - margin) || !inPolygon(poly, [x, y])) return false;
  return poly.every((a, i) => segmentDistance([x, y], a, poly[(i + 1) % poly.length]) >= margin);
}

export interface AcousticOpening {
  key: string; // of the edge that it is in
  position: number; // along that edge, to its near side
  width: number;
  height: number;
  sill: number;
}

export interface AcousticInput {
  outline: Polygon;
  height: number;
  floor: string; // finishes
  ceiling: string;
  edges: readonly { key: string; finish: string }[]; // of the outline, in its order
  openings: readonly AcousticOpening[];
}

export interface AcousticRoom extends RoomShape {
  poly: Point[];
  pieces: Point[][]; // of the floor and the ceiling
  walls: { a: Point; b: Point; key: string | null; finish: string }[];
  floor: string;
  ceiling: string;
  openings: readonly AcousticOpening[];
  scatter: number; // share of sound that surfaces scatter
  removedArea: number;
}

export function roomModel({ outline, height, floor, ceiling, edges, openings }: AcousticInput, { tol = TOLERANCE, scatter = 0.1 }: { tol?: number; scatter?: number } = {}): AcousticRoom {
  const { poly, removedArea } = simplifyOutline(outline, tol);
  const finishes = new Map(edges.map(({ key, finish }) => [key, finish]));
  const keys = edges.map(({ key }) => key);
  const walls = poly.flatMap((a, i) => {
    const b = poly[(i + 1) % poly.length];
    return edgePieces(a, b, outline, keys, tol).map(({ t0, t1, key }) => ({ a: mix(a, b, t0), b: mix(a, b, t1), key, finish: finishes.get(key ?? '') ?? '' }));
  });
  return { poly, z0: 0, z1: height, pieces: convexPieces(poly), walls, floor, ceiling, openings, scatter, removedArea };
}
