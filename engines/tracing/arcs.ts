/// Arcs that were drawn as short lines: the swings of doors, and what else is round. Their lines are told apart, so that
/// none is taken for a piece of wall.

import { cross, distance, dot, sub, type Point } from './plane';

export interface Arc {
  c: Point;
  r: number;
  ends: readonly [Point, Point];
  sweep: number; // radians, 0 to 2π
}

const LEAST_LINES = 4;
const SHARPEST = 0.7; // radians between two lines of an arc
const ROUND = 0.03; // of its radius that a point may be off

/// `segs` has four numbers for each line. `used` tells by line whether it belongs to an arc.
export function findArcs(segs: readonly number[], tol: number): { arcs: Arc[]; used: Uint8Array } {
  const count = segs.length >> 2;
  const used = new Uint8Array(count);
  const start = (i: number): Point => [segs[i * 4], segs[i * 4 + 1]];
  const end = (i: number): Point => [segs[i * 4 + 2], segs[i * 4 + 3]];
  const short = (i: number) => {
    const length = distance(start(i), end(i));
    return length > tol / 4 && length < 700;
  };
  // ends by the cell that they lie in; those of several cells may share a list
  const lists = new Int32Array(2 ** Math.ceil(Math.log2(count * 4 + 2))).fill(-1);
  const later = new Int32Array(count * 2);
  const listOf = ([x, y]: Point, dx = 0, dy = 0) => (Math.imul(Math.round(x / tol) + dx, 73_856_093) ^ Math.imul(Math.round(y / tol) + dy, 19_349_663)) & (lists.length - 1);
  for (let i = count - 1; i >= 0; i--) {
    if (!short(i)) continue;
    for (const [which, p] of [[i * 2, start(i)], [i * 2 + 1, end(i)]] as const) {
      const at = listOf(p);
      later[which] = lists[at];
      lists[at] = which;
    }
  }
  /// The line that goes on from p in the same bend, and its far end.
  const next = (p: Point, along: Point, bend: number, own: ReadonlySet<number>): { i: number; to: Point; turn: number } | null => {
    for (let dx = -1; dx <= 1; dx++) {
      for (let dy = -1; dy <= 1; dy++) {
        for (let at = lists[listOf(p, dx, dy)]; at >= 0; at = later[at]) {
          const i = at >> 1;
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

function through(given: readonly Point[], tol: number): Arc | null {
  // a line that an arc runs into smoothly, as into a jamb, is none of it
  const within = given.slice(1, -1);
  const inner = given.length > 5 ? circleOf(within) : null;
  const away = (p: Point) => Math.abs(distance(p, inner!.c) - inner!.r);
  // a drawn arc is exact, a scanned one is as good as its other points
  const slack = inner && Math.min(0.01 * inner.r + tol / 4, Math.max(tol / 4, ...within.map((p) => 3 * away(p))));
  const off = (p: Point) => slack !== null && away(p) > slack;
  const points = given.slice(off(given[0]) ? 1 : 0, off(given.at(-1)!) ? -1 : undefined);
  const circle = circleOf(points);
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

/// The circle that lies best among the middles of a run of lines, long ones counting more (I. Kåsa, 1976). The ends of a
/// scanned arc are drawn into what they touch.
function circleOf(points: readonly Point[]): { c: Point; r: number } | null {
  const [ox, oy] = points[points.length >> 1];
  const m = [0, 0, 0, 0, 0, 0, 0, 0, 0]; // weight, x, y, xx, xy, yy, xz, yz, z, with z = x² + y²
  for (let i = 0; i < points.length; i++) {
    const [x, y] = [points[i][0] - ox, points[i][1] - oy];
    const weight = (i ? distance(points[i - 1], points[i]) : 0) + (i + 1 < points.length ? distance(points[i], points[i + 1]) : 0);
    const end = i === 0 || i === points.length - 1 ? 0.25 : 1;
    const z = x * x + y * y;
    [1, x, y, x * x, x * y, y * y, x * z, y * z, z].forEach((value, k) => (m[k] += value * weight * end));
  }
  const [n, x, y, xx, xy, yy, xz, yz, z] = m;
  const [a, b, d] = [xx - (x * x) / n, xy - (x * y) / n, yy - (y * y) / n];
  const [e, f] = [(xz - (x * z) / n) / 2, (yz - (y * z) / n) / 2];
  const det = a * d - b * b;
  if (!(Math.abs(det) > 1e-9 * (a + d) ** 2)) return null;
  const [cx, cy] = [(e * d - f * b) / det, (a * f - b * e) / det];
  return { c: [cx + ox, cy + oy], r: Math.sqrt(Math.max(0, cx * cx + cy * cy + (z - 2 * cx * x - 2 * cy * y) / n)) };
}
