/// Plane helpers of the ground: crossings of segments, clipping, hulls, and contour pieces joined into lines. An
/// engine stands alone, so it has its own few of them.

import { orient2d } from 'robust-predicates';

export type Point = [x: number, y: number];
export type Corner = [x: number, y: number, z: number];

/// Positive when c lies to the left of a→b, exactly.
export const turn = (ax: number, ay: number, bx: number, by: number, cx: number, cy: number): number =>
  -orient2d(ax, ay, bx, by, cx, cy); // the package has its y axis pointing down

const ENDS = 1e-9;

/// Where two segments cross, as shares of their lengths. Touching at an end is no crossing.
export function segHit(ax: number, ay: number, bx: number, by: number, cx: number, cy: number, dx: number, dy: number): { t: number; u: number } | null {
  const [rx, ry, sx, sy] = [bx - ax, by - ay, dx - cx, dy - cy];
  const den = rx * sy - ry * sx;
  if (Math.abs(den) < 1e-12) return null;
  const t = ((cx - ax) * sy - (cy - ay) * sx) / den;
  const u = ((cx - ax) * ry - (cy - ay) * rx) / den;
  return t <= ENDS || t >= 1 - ENDS || u <= ENDS || u >= 1 - ENDS ? null : { t, u };
}

/// The part of a polygon in space above a level (sign 1) or below it (sign -1).
export function clipZ(poly: readonly Corner[], level: number, sign: 1 | -1): Corner[] {
  const out: Corner[] = [];
  poly.forEach((p, i) => {
    const q = poly[(i + 1) % poly.length];
    const [fp, fq] = [sign * (p[2] - level), sign * (q[2] - level)];
    if (fp >= 0) out.push(p);
    if (fp >= 0 === fq >= 0) return;
    const t = fp / (fp - fq);
    out.push([p[0] + (q[0] - p[0]) * t, p[1] + (q[1] - p[1]) * t, level]); // exactly, so that neighbours share it
  });
  return out;
}

export interface Keyed {
  x: number;
  y: number;
  k: number; // of the triangle edge on which it lies
}

export interface Polyline {
  pts: Keyed[];
  closed: boolean; // its last point then has the first one's key
}

/// Joins two-point pieces that meet at the same keys: the open lines first, then the closed ones.
export function chain(segs: readonly (readonly [Keyed, Keyed])[]): Polyline[] {
  const at = new Map<number, number[]>();
  segs.forEach(([a, b], i) => {
    for (const { k } of [a, b]) {
      const list = at.get(k);
      if (list) list.push(i);
      else at.set(k, [i]);
    }
  });
  const used = new Uint8Array(segs.length);
  const follow = (from: number, key: number): Keyed[] => {
    const pts: Keyed[] = [];
    for (let [i, k] = [from, key]; ; ) {
      used[i] = 1;
      const [a, b] = segs[i];
      const end = a.k === k ? b : a;
      pts.push(end);
      k = end.k;
      const next = at.get(k)!.find((each) => !used[each]);
      if (next === undefined) return pts;
      i = next;
    }
  };
  const lines: Polyline[] = [];
  for (const [k, [i, ...others]] of at) {
    if (others.length || used[i]) continue;
    const [a, b] = segs[i];
    lines.push({ pts: [a.k === k ? a : b, ...follow(i, k)], closed: false });
  }
  segs.forEach(([a], i) => {
    if (!used[i]) lines.push({ pts: [a, ...follow(i, a.k)], closed: true });
  });
  return lines;
}

const cross = (o: Point, a: Point, b: Point) => (a[0] - o[0]) * (b[1] - o[1]) - (a[1] - o[1]) * (b[0] - o[0]);

/// The hull's corners, anticlockwise from the leftmost, without points on its edges.
export function convexHull(points: readonly Point[]): Point[] {
  const sorted = [...points].sort((a, b) => a[0] - b[0] || a[1] - b[1]);
  if (sorted.length < 3) return sorted;
  const half = (list: readonly Point[]) => {
    const out: Point[] = [];
    for (const p of list) {
      while (out.length > 1 && cross(out[out.length - 2], out[out.length - 1], p) <= 0) out.pop();
      out.push(p);
    }
    out.pop();
    return out;
  };
  return [...half(sorted), ...half(sorted.reverse())];
}

/// The part of a polygon inside a convex one that runs anticlockwise.
export function clipConvex(subject: readonly Point[], clip: readonly Point[]): Point[] {
  let work = [...subject];
  for (let i = 0; i < clip.length && work.length; i++) {
    const [a, b] = [clip[i], clip[(i + 1) % clip.length]];
    const e: Point = [b[0] - a[0], b[1] - a[1]];
    const inside = (p: Point) => cross(a, b, p) >= -1e-9;
    const next: Point[] = [];
    work.forEach((p, at) => {
      const q = work[(at + 1) % work.length];
      if (inside(p)) next.push(p);
      if (inside(p) === inside(q)) return;
      const d: Point = [q[0] - p[0], q[1] - p[1]];
      const t = ((a[0] - p[0]) * e[1] - (a[1] - p[1]) * e[0]) / (d[0] * e[1] - d[1] * e[0]);
      next.push([p[0] + d[0] * t, p[1] + d[1] * t]);
    });
    work = next;
  }
  return work.filter((p, i) => {
    const q = work[(i + 1) % work.length];
    return Math.abs(p[0] - q[0]) > 1e-9 || Math.abs(p[1] - q[1]) > 1e-9;
  });
}

export function inside(polygon: readonly Point[], x: number, y: number): boolean {
  let within = false;
  for (let i = 0, j = polygon.length - 1; i < polygon.length; j = i++) {
    const [p, q] = [polygon[i], polygon[j]];
    if (p[1] > y !== q[1] > y && x < ((q[0] - p[0]) * (y - p[1])) / (q[1] - p[1]) + p[0]) within = !within;
  }
  return within;
}

/// The point of a polygon's border that is nearest to another.
export function nearestOn(polygon: readonly Point[], x: number, y: number): Point {
  let least = Infinity;
  let found: Point = [x, y];
  for (let i = 0, j = polygon.length - 1; i < polygon.length; j = i++) {
    const [a, b] = [polygon[j], polygon[i]];
    const [dx, dy] = [b[0] - a[0], b[1] - a[1]];
    const long = dx * dx + dy * dy;
    const t = long ? Math.min(1, Math.max(0, ((x - a[0]) * dx + (y - a[1]) * dy) / long)) : 0;
    const [px, py] = [a[0] + dx * t, a[1] + dy * t];
    const off = (px - x) ** 2 + (py - y) ** 2;
    if (off < least) [least, found] = [off, [px, py]];
  }
  return found;
}

/// How far a point lies outside a polygon; 0 inside.
export function distanceTo(polygon: readonly Point[], x: number, y: number): number {
  if (inside(polygon, x, y)) return 0;
  const [px, py] = nearestOn(polygon, x, y);
  return Math.sqrt((px - x) ** 2 + (py - y) ** 2);
}
