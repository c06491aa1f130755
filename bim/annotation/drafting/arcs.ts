/// Arcs of drafting items. Angles are degrees, counter-clockwise from the plan's +x axis, and an arc always runs
/// counter-clockwise from `a0` to `a1`.

import { along, angleOf, cross, direction, distance, left, mix, sub, unit, type Point } from '../../../base/plane';

export interface DraftArc {
  c: Point;
  r: number; // mm
  a0: number;
  a1: number;
}

const CHORD = 0.1; // mm that a chord may lie off the circle
const WIDEST = Math.PI / 12;
const FINEST = 0.005; // radians
const STRAIGHT = 1e-9;
const DEGREES = 180 / Math.PI;

/// The points by which an arc is drawn.
export function arcPoints(c: Point, r: number, a0: number, a1: number): Point[] {
  const sweep = Math.max(0, a1 - a0) / DEGREES;
  // a chord over the angle s lies r·(1 − cos(s / 2)) off the circle
  const exact = 2 * Math.acos(1 - CHORD / Math.max(r, 2 * CHORD));
  const step = Math.max(FINEST, Math.min(WIDEST, exact || WIDEST));
  const n = Math.max(2, Math.ceil(sweep / step));
  return Array.from({ length: n + 1 }, (_, i) => along(c, direction(a0 / DEGREES + (sweep * i) / n), r));
}

/// The arc from one point through another to a third; null when they lie in a line.
export function arcThrough(p: Point, q: Point, s: Point): DraftArc | null {
  const [u, v] = [sub(q, p), sub(s, p)];
  const twice = 2 * cross(u, v);
  if (!(Math.abs(twice) >= STRAIGHT)) return null;
  const [uu, vv] = [u[0] * u[0] + u[1] * u[1], v[0] * v[0] + v[1] * v[1]];
  const c: Point = [p[0] + (v[1] * uu - u[1] * vv) / twice, p[1] + (u[0] * vv - v[0] * uu) / twice];
  const at = (point: Point) => angleOf(sub(point, c)) * DEGREES;
  const turn = (from: number, to: number) => (((to - from) % 360) + 360) % 360;
  const [ap, aq, as] = [at(p), at(q), at(s)];
  const ahead = turn(ap, aq) < turn(ap, as);
  const [from, to] = ahead ? [ap, as] : [as, ap];
  return { c, r: distance(c, p), a0: from, a1: from + (turn(from, to) || 360) };
}

/// The smaller arc of a radius from one point to another, bulging towards `side`; null when they lie too far apart.
export function arcFromRadius(p: Point, s: Point, r: number, side: Point): DraftArc | null {
  const u = unit(sub(s, p));
  const length = distance(p, s);
  const h2 = r * r - (length * length) / 4;
  if (!u || !(length > 0) || !(r > 0) || h2 < -STRAIGHT) return null;
  const way = cross(u, sub(side, p)) < 0 ? -1 : 1;
  return arcThrough(p, along(mix(p, s, 0.5), left(u), way * (r - Math.sqrt(Math.max(0, h2)))), s);
}
