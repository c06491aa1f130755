/// Outlines of floors that a person draws or builds from walls: what is wrong with one, how it is simplified,
/// and where the lines it is built from meet.

import {
  along, cross, distance, dot, meetLines, mix, polygonArea, segmentDistance, sub, unit, type Point, type Polygon,
} from '../../../base/plane';
import { overlapArea, polyProblem } from './space-geometry';

/// The smallest outline that a floor may be reshaped to, unless it was smaller and grows.
export const MIN_EDIT_AREA = 10_000; // mm²
const EPS = 0.5; // mm

/// What `polyProblem` finds, in words for the person.
export const POLY_KEYS = { few: 'model.err.fl.corners', cross: 'model.err.fl.shape', small: 'model.err.fl.small' } as const;

type Hole = Polygon | { points: Polygon };

/// Why an outline is not usable for a floor, as a text key, or null.
export function outlineProblem(next: Polygon, prev: Polygon | null = null, holes: readonly Hole[] = []): string | null {
  if (next.length < 3) return 'model.err.fl.corners';
  if (next.some((p, i) => !(distance(p, next[(i + 1) % next.length]) >= 1))) return 'model.err.fl.shape';
  const problem = polyProblem(next);
  if (problem) return POLY_KEYS[problem];
  const area = Math.abs(polygonArea(next));
  if (area < MIN_EDIT_AREA && !(prev && area >= Math.abs(polygonArea(prev)))) return 'model.err.fl.small';
  return holes.every((hole) => liesInside('points' in hole ? hole.points : hole, next)) ? null : 'model.err.fl.hole';
}

/// Whether an outline lies wholly inside another. It may touch the edge.
export const liesInside = (inner: Polygon, outer: Polygon): boolean => Math.abs(polygonArea(inner)) - overlapArea(inner, outer) < 1;

/// Leaves out the corners that deviate no more than `tol` from a straighter outline (Douglas and Peucker's way,
/// between the first corner and the one farthest from it).
export function simplify(points: Polygon, tol: number): Point[] {
  if (points.length <= 3 || !(tol > 0)) return [...points];
  const far = farthest(points, (p) => distance(p, points[0])).at;
  const ring = [...points, points[0]];
  const kept = new Set([0, far]);
  const chain = (from: number, to: number): void => {
    const { at, value } = farthest(ring.slice(from + 1, to), (p) => segmentDistance(p, ring[from], ring[to]));
    if (!(value > tol)) return;
    const corner = from + 1 + at;
    kept.add(corner);
    chain(from, corner);
    chain(corner, to);
  };
  chain(0, far);
  chain(far, points.length);
  return kept.size < 3 ? [...points] : points.filter((_, i) => kept.has(i));
}

function farthest(points: Polygon, measure: (p: Point) => number): { at: number; value: number } {
  let [at, value] = [0, -1];
  points.forEach((p, i) => {
    const own = measure(p);
    if (own > value) [at, value] = [i, own];
  });
  return { at, value };
}

export interface Edge {
  a: Point;
  b: Point;
  t?: number; // thickness of the wall it was taken from
}

export type Joint = { x: Point } | { error: { kind: 'parallel' | 'far'; edges: [number, number]; at: Point } };

/// The corner where an edge meets the next one. `i` and `j` are their numbers for the message.
export function joint(e: Edge, g: Edge, i: number, j: number): Joint {
  const x = meetLines(e.a, sub(e.b, e.a), g.a, sub(g.b, g.a));
  if (!x) return { error: { kind: 'parallel', edges: [i, j], at: mix(e.b, g.a, 0.5) } };
  const reach = Math.max(1, e.t ?? 0, g.t ?? 0) + EPS;
  return beyond(x, e) > reach || beyond(x, g) > reach ? { error: { kind: 'far', edges: [i, j], at: x } } : { x };
}

function beyond(x: Point, { a, b }: Edge): number {
  const u = unit(sub(b, a)) ?? [1, 0];
  const s = dot(sub(x, a), u);
  return Math.max(-s, s - distance(a, b));
}

/// The stretch of a–b that the segment c–d covers where both lie on one line.
export function overlapOf(a: Point, b: Point, c: Point, d: Point): [Point, Point] | null {
  const u = unit(sub(b, a));
  if (!u || Math.max(Math.abs(cross(u, sub(c, a))), Math.abs(cross(u, sub(d, a)))) > EPS) return null;
  const length = distance(a, b);
  const [from, to] = [dot(sub(c, a), u), dot(sub(d, a), u)].sort((p, q) => p - q).map((s) => Math.min(length, Math.max(0, s)));
  return to - from > EPS ? [along(a, u, from), along(a, u, to)] : null;
}

