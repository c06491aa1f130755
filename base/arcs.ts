/// Arcs in plan, written as a straight chord and a bulge: the tangent of a quarter of the arc's angle, positive
/// when the arc runs anticlockwise, so that its centre lies to the left of the chord and it bows out to the
/// right. A bulge of 0 is the chord itself, 1 a half circle.

import { along, angleOf, cross, direction, distance, left, mix, sub, TAU, unit, wholeTurn, type Point } from './plane';

/// A corner of a closed outline with the bulge of the edge to the next corner.
export type PathPoint = [x: number, y: number, bulge?: number];

export interface Segment {
  a: Point;
  b: Point;
  bulge: number;
}

export interface Arc {
  C: Point; // centre
  R: number;
  theta: number; // signed angle from a to b, radians
  sg: 1 | -1; // its sign
  a0: number; // the angle of a seen from the centre
  len: number; // along the arc
  chord: number;
  mid: Point;
}

/// The greatest angle of one piece when an arc is drawn as a polygon.
export const ARC_STEP = Math.PI / 36;
/// The largest bulge of a wall that can still be measured: three quarters of a circle, with room for rounding.
export const BULGE_MAX = Math.tan((3 * Math.PI) / 8) + 1e-6;

const STRAIGHT = 1e-9; // of a bulge, and of a chord's length

/// The arc over a chord, or null when it is straight.
export function arcOf(a: Point, b: Point, bulge: unknown): Arc | null {
  const k = typeof bulge === 'number' ? bulge : 0;
  const chord = distance(a, b);
  if (!(Math.abs(k) > STRAIGHT) || !(chord >= STRAIGHT)) return null;
  const theta = 4 * Math.atan(k);
  const sg = theta < 0 ? -1 : 1;
  const n = left(unit(sub(b, a)) ?? [1, 0]);
  // the rise h = k·c / 2 gives R = ((c/2)² + h²) / 2|h|
  const R = (chord * (1 + k * k)) / (4 * Math.abs(k));
  const mid = along(mix(a, b, 0.5), n, (-k * chord) / 2);
  const C = along(mid, n, R * sg);
  return { C, R, theta, sg, a0: angleOf(sub(a, C)), len: R * Math.abs(theta), chord, mid };
}

export const pointOfArc = ({ C, R }: Pick<Arc, 'C' | 'R'>, angle: number): Point => along(C, direction(angle), R);

/// The bulge of the arc from a through p to b; 0 when the three lie on one line.
export function bulgeThrough(a: Point, p: Point, b: Point): number {
  const [u, v] = [sub(p, a), sub(b, a)];
  const d = 2 * cross(u, v);
  const [uu, vv] = [u[0] ** 2 + u[1] ** 2, v[0] ** 2 + v[1] ** 2];
  if (Math.abs(d) < 1e-9 * (vv + 1)) return 0;
  const C: Point = [a[0] + (v[1] * uu - u[1] * vv) / d, a[1] + (u[0] * vv - v[0] * uu) / d];
  const from = angleOf(sub(a, C));
  const whole = wholeTurn(angleOf(sub(b, C)) - from);
  const passes = wholeTurn(angleOf(sub(p, C)) - from) < whole;
  return Math.tan((passes ? whole : whole - TAU) / 4);
}

/// The points that cut an arc into equal pieces of at most `step` radians, without its ends.
export function arcPoints(a: Point, b: Point, bulge: number | undefined, step = ARC_STEP): Point[] {
  const arc = arcOf(a, b, bulge);
  if (!arc) return [];
  const n = Math.max(1, Math.ceil(Math.abs(arc.theta) / step - 1e-9));
  return Array.from({ length: n - 1 }, (_, i) => pointOfArc(arc, arc.a0 + (arc.theta * (i + 1)) / n));
}

export const arcMid = (a: Point, b: Point, bulge: number | undefined): Point => arcOf(a, b, bulge)?.mid ?? mix(a, b, 0.5);
export const arcLength = (a: Point, b: Point, bulge: number | undefined): number => arcOf(a, b, bulge)?.len ?? distance(a, b);
/// How far the arc stands off its chord, positive to the right of a→b.
export const arcHeight = (a: Point, b: Point, bulge: number | undefined): number => ((bulge ?? 0) * distance(a, b)) / 2;
export const bulgeFromHeight = (a: Point, b: Point, height: number): number => (2 * height) / (distance(a, b) || Infinity);

/// A closed outline with its curved edges as polygons.
export function flatPoly(points: readonly PathPoint[], step = ARC_STEP): Point[] {
  return points.flatMap(([x, y, bulge], i) => {
    const [nx, ny] = points[(i + 1) % points.length];
    return [[x, y] as Point, ...arcPoints([x, y], [nx, ny], bulge, step)];
  });
}

/// The direction in which a segment leaves its start and arrives at its end.
export function endTangents({ a, b, bulge }: Segment): [start: Point, end: Point] {
  const chord = unit(sub(b, a)) ?? [1, 0];
  const half = 2 * Math.atan(bulge);
  const turn = (by: number): Point => [chord[0] * Math.cos(by) - chord[1] * Math.sin(by), chord[0] * Math.sin(by) + chord[1] * Math.cos(by)];
  return half ? [turn(-half), turn(half)] : [chord, chord];
}
