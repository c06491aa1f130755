/// Arcs that were drawn as short lines: the swings of doors, and what else is round. Their lines are told apart, so that
/// none is taken for a piece of wall.

import { cross, distance, dot, sub, type Point } from './plane';

export interface Arc {
  c: Point;
  r: number;
  ends: readonly [Point, Point];
  sweep: number; // radians, 0 to 2π
}

const ROW = 2 ** 26; // cells, more than any drawing is high
const LEAST_LINES = 4;
const SHARPEST = 0.7; // radians between two lines of an arc
const ROUND = 0.03; // of its radius that a point may be off

/// `segs` has four numbers for each line. `used` tells by line whether it belongs to an arc.
export function findArcs(segs: readonly number[], tol: number): { arcs: Arc[]; used: Uint8Array } {
  const count = segs.length >> 2;
  const used = new Uint8Array(count);
  const start = (i: number): Point => [segs[i * 4], segs[i * 4 + 1]];
  const end = (i: number): Point => [segs[i * 4 + 2], segs[i * 4 + 3]];
  const key = ([x, y]: Point, dx = 0, dy = 0) => (Math.round(x / tol) + dx) * ROW + Math.round(y / tol) + dy;
  const ends = new Map<number, number[]>();
  const short = (i: number) => {
    const length = distance(start(i), end(i));
    return length > tol / 4 && length < 700;
  };
  for (let i = 0; i < count; i++) {
    if (!short(i)) continue;
    for (const p of [start(i), end(i)]) {
      const at = key(p);
      const list = ends.get(at);
      if (list) list.push(i);
      else ends.set(at, [i]);
    }
  }
  /// The line that goes on from p in the same bend, and its far end.
  const next = (p: Point, along: Point, bend: number, own: ReadonlySet<number>): { i: number; to: Point; turn: number } | null => {
    for (let dx = -1; dx <= 1; dx++) {
      for (let dy = -1; dy <= 1; dy++) {
        for (const i of ends.get(key(p, dx, dy)) ?? []) {
          if (used[i] || own.has(i)) continue;
          const [a, b] = [start(i), end(i)];
          const to = distance(a, p) <= distance(b, p) ? b : a;
          if (distance(to === b ? a : b, p) > tol) continue;
          const ahead = sub(to, p);
          const turn = Math.atan2(cross(along, ahead), dot(along, ahead));
          const ratio = Math.hypot(...ahead) / Math.hypot(...along);
          if (Math.abs(turn) < 0.01 || Math.abs(turn) > SHARPEST || ratio < 0.3 || ratio > 3) continue;
          if (bend && (Math.sign(turn) !== Math.sign(bend) || Math.abs(turn) > 3 * Math.abs(bend) + 0.05)) continue;
          return { i, to, turn };
        }
      }
    }
    return null;
  };

  const arcs: Arc[] = [];
  for (let i = 0; i < count; i++) {
    if (used[i] || !short(i)) continue;
    const own = new Set([i]);
    const points = [start(i), end(i)];
    let bend = 0;
    const grow = (forward: boolean) => {
      for (;;) {
        const [p, before] = forward ? [points.at(-1)!, points.at(-2)!] : [points[0], points[1]];
        // seen from the other end, the bend is the other way round
        const found = next(p, sub(p, before), forward ? bend : -bend, own);
        if (!found) return;
        own.add(found.i);
        bend ||= forward ? found.turn : -found.turn;
        if (forward) points.push(found.to);
        else points.unshift(found.to);
        if (distance(points[0], points.at(-1)!) < tol) return; // all the way round
      }
    };
    grow(true);
    grow(false);
    if (own.size < LEAST_LINES) continue;
    const arc = through(points, tol);
    if (!arc) continue;
    arcs.push(arc);
    for (const each of own) used[each] = 1;
  }
  return { arcs, used };
}

function through(points: readonly Point[], tol: number): Arc | null {
  const closed = distance(points[0], points.at(-1)!) < tol;
  const at = (part: number) => points[Math.round((points.length - 1) * part)];
  const circle = closed ? circle3(points[0], at(1 / 3), at(2 / 3)) : circle3(points[0], at(0.5), points.at(-1)!);
  if (!circle) return null;
  const { c, r } = circle;
  if (points.some((p) => Math.abs(distance(p, c) - r) > ROUND * r + tol)) return null;
  let sweep = 0;
  for (let i = 1; i < points.length; i++) {
    const [u, v] = [sub(points[i - 1], c), sub(points[i], c)];
    sweep += Math.abs(Math.atan2(cross(u, v), dot(u, v)));
  }
  return { c, r, ends: [points[0], points.at(-1)!], sweep: Math.min(sweep, 2 * Math.PI) };
}

/// The circle through three points; null when they lie on a line.
export function circle3(p: Point, q: Point, r: Point): { c: Point; r: number } | null {
  const d = 2 * (p[0] * (q[1] - r[1]) + q[0] * (r[1] - p[1]) + r[0] * (p[1] - q[1]));
  if (Math.abs(d) < 1e-9) return null;
  const [pp, qq, rr] = [dot(p, p), dot(q, q), dot(r, r)];
  const c: Point = [(pp * (q[1] - r[1]) + qq * (r[1] - p[1]) + rr * (p[1] - q[1])) / d, (pp * (r[0] - q[0]) + qq * (p[0] - r[0]) + rr * (q[0] - p[0])) / d];
  return { c, r: distance(c, p) };
}
