/// Smooth shapes as what walls can be: straight pieces and arcs. Paths of them are fitted to curves, tidied and
/// offset here. Lengths are millimetres in plan.

import { arcOf, endTangents, type Arc, type Segment } from '../../base/arcs';
import { add, along, angleOf, cross, distance, dot, left, mul, segmentDistance, sub, turned, unit, wholeTurn, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';

export type { Segment } from '../../base/arcs';

export interface Path {
  points: Point[];
  bulges: number[]; // one for each segment, which leaves the point of the same place
  closed: boolean; // the last segment then returns to the first point
  smooth?: boolean; // offset as a whole rather than piece by piece
}

/// The smallest side, radius, offset or arc length that is accepted.
export const MIN = 1; // mm

export function pathOf(segs: readonly Segment[], closed: boolean): Path {
  const points = segs.map(({ a }) => a);
  return { points: closed || !segs.length ? points : [...points, segs[segs.length - 1].b], bulges: segs.map(({ bulge }) => bulge), closed };
}

export function segsIn({ points, bulges, closed }: Path): Segment[] {
  const count = closed ? points.length : points.length - 1;
  return Array.from({ length: Math.max(0, count) }, (_, i) => ({ a: points[i], b: points[(i + 1) % points.length], bulge: bulges[i] ?? 0 }));
}

export const arc = (a: Point, b: Point, bulge: number): Arc | null => arcOf(a, b, bulge);

export function segDist(p: Point, { a, b, bulge }: Segment): number {
  const round = arcOf(a, b, bulge);
  if (!round) return segmentDistance(p, a, b);
  const { C, R, a0, sg, theta } = round;
  const beside = wholeTurn(sg * (angleOf(sub(p, C)) - a0)) <= Math.abs(theta);
  return beside ? Math.abs(distance(p, C) - R) : Math.min(distance(p, a), distance(p, b));
}

/// Two arcs that lead from one point and direction to another and meet tangentially, or null.
export function biarc(p0: Point, t0: Point, p1: Point, t1: Point): [Segment, Segment] | null {
  const v = sub(p1, p0);
  const t = add(t0, t1);
  const k = 2 * (1 - dot(t0, t1));
  let d: number;
  if (k < 1e-10) {
    const q = dot(v, t1);
    if (q <= 1e-9) return null;
    d = dot(v, v) / (4 * q);
  } else d = (-dot(v, t) + Math.sqrt(dot(v, t) ** 2 + k * dot(v, v))) / k;
  if (!(d > 0) || !Number.isFinite(d)) return null;
  const j = mul(add(add(p0, p1), mul(sub(t0, t1), d)), 0.5);
  // a tangent makes half the arc's angle with the chord, and the bulge is the tangent of a quarter of it
  const bulge = (from: Point, to: Point) => Math.tan(Math.atan2(cross(from, to), dot(from, to)) / 2);
  return [
    { a: p0, b: j, bulge: bulge(t0, sub(j, p0)) },
    { a: j, b: p1, bulge: bulge(sub(p1, j), t1) },
  ];
}

/// The same shape with fewer pieces: neighbours on one line or one circle become one, and scraps go.
export function tidy(segs: readonly Segment[], closed: boolean): Segment[] {
  const kept: Segment[] = [];
  for (const seg of segs) {
    const last = kept[kept.length - 1];
    const joined = last && joinedSegment(last, seg);
    if (joined) kept[kept.length - 1] = joined;
    else if (last && (arcOf(seg.a, seg.b, seg.bulge)?.len ?? distance(seg.a, seg.b)) < 1) last.b = seg.b;
    else kept.push({ ...seg });
  }
  if (closed && kept.length > 2) {
    const joined = joinedSegment(kept[kept.length - 1], kept[0]);
    if (joined) {
      kept[0] = joined;
      kept.pop();
    }
  }
  return kept;
}

function joinedSegment(s: Segment, next: Segment): Segment | null {
  const [one, other] = [arcOf(s.a, s.b, s.bulge), arcOf(next.a, next.b, next.bulge)];
  if (!one && !other) {
    const [d, e] = [unit(sub(s.b, s.a)), unit(sub(next.b, next.a))];
    return d && e && Math.abs(cross(d, e)) < 1e-9 && dot(d, e) > 0 ? { a: s.a, b: next.b, bulge: 0 } : null;
  }
  if (!one || !other || one.sg !== other.sg || distance(one.C, other.C) > 0.05 || Math.abs(one.R - other.R) > 0.05) return null;
  const theta = one.theta + other.theta;
  return Math.abs(theta) <= Math.PI + 1e-6 ? { a: s.a, b: next.b, bulge: Math.tan(theta / 4) } : null;
}

/// Arcs that stay within the tolerance of a curve, which is given by its points and directions from 0 to 1.
function fit(curve: (u: number) => { p: Point; t: Point }, tol: number, from = 0, to = 1, depth = 0): Segment[] {
  const [start, end] = [curve(from), curve(to)];
  const pair = biarc(start.p, start.t, end.p, end.t);
  const near = (u: number) => pair !== null && Math.min(...pair.map((seg) => segDist(curve(u).p, seg))) <= tol;
  const between = Array.from({ length: 7 }, (_, i) => from + ((to - from) * (i + 1)) / 8);
  if (pair && (depth > 12 || between.every(near))) return pair;
  if (depth > 12) return [{ a: start.p, b: end.p, bulge: 0 }];
  const middle = (from + to) / 2;
  return [...fit(curve, tol, from, middle, depth + 1), ...fit(curve, tol, middle, to, depth + 1)];
}

/// An ellipse as a closed chain of arcs that runs anticlockwise. A circle is two half circles.
export function ellipseArcs(centre: Point, a: number, b: number, turn = 0, { tol = 10 } = {}): Path {
  if (!(a >= MIN && b >= MIN)) refuse('walls.err.small');
  const point = (f: number) => ({ p: [a * Math.cos(f), b * Math.sin(f)] as Point, t: unit([-a * Math.sin(f), b * Math.cos(f)]) ?? ([0, 1] as Point) });
  const quarter: Segment[] =
    Math.abs(a - b) < 1e-6 ? [{ a: [a, 0], b: [0, b], bulge: Math.tan(Math.PI / 8) }] : fit((u) => point((u * Math.PI) / 2), tol);
  // mirroring turns an arc's sense round, and walking it backwards turns it round again
  const mirrored = (x: number, y: number) => {
    const flip = ([px, py]: Point): Point => [px * x, py * y];
    const segs = quarter.map((seg) => ({ a: flip(seg.a), b: flip(seg.b), bulge: seg.bulge }));
    return x * y > 0 ? segs : segs.reverse().map((seg) => ({ a: seg.b, b: seg.a, bulge: seg.bulge }));
  };
  const whole = tidy([...quarter, ...mirrored(-1, 1), ...mirrored(-1, -1), ...mirrored(1, -1)], true);
  const place = (p: Point) => add(centre, turned(p, turn));
  return pathOf(whole.map((seg) => ({ a: place(seg.a), b: place(seg.b), bulge: seg.bulge })), true);
}

/// A smooth path moved to its left. Its arcs stay concentric.
export function offsetSmooth(path: Path, d: number): Path {
  if (!d) return path;
  const segs = segsIn(path).map((seg) => {
    const round = arcOf(seg.a, seg.b, seg.bulge);
    if (round && round.R - round.sg * d <= 0) refuse('walls.err.curvetight', { r: round.R });
    const [start, end] = endTangents(seg);
    return { a: along(seg.a, left(start), d), b: along(seg.b, left(end), d), bulge: seg.bulge };
  });
  return { ...path, ...pathOf(segs, path.closed) };
}

