/// Regions of the plan, cut into strips between whose edges no two lines cross. In a strip every region is a row of
/// intervals, so that regions are subtracted and measured by comparing numbers.

import type { Point } from '../../../base/plane';

export type Shape = readonly (readonly Point[])[]; // its rings

export interface Edge {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
  lo: number; // smaller y
  hi: number;
  shape: number; // index of its shape
}

export interface Interval {
  a: number;
  b: number;
  ea: Edge; // that bound it
  eb: Edge;
}

export function edgesOf(shapes: readonly Shape[]): Edge[] {
  const edges = shapes.flatMap((rings, shape) =>
    rings.filter((ring) => ring.length >= 3).flatMap((ring) =>
      ring.map(([x0, y0], at): Edge => {
        const [x1, y1] = ring[(at + 1) % ring.length];
        return { x0, y0, x1, y1, lo: Math.min(y0, y1), hi: Math.max(y0, y1), shape };
      }),
    ),
  );
  return edges.sort((a, b) => a.lo - b.lo);
}

const PARALLEL = 1e-12;
const SAME = 1e-7;

/// The y values at which a strip must end, rising.
export function stops(edges: readonly Edge[]): number[] {
  const all = edges.flatMap(({ lo, hi }) => [lo, hi]);
  edges.forEach((edge, at) => {
    const [dx, dy] = [edge.x1 - edge.x0, edge.y1 - edge.y0];
    for (let other = at + 1; other < edges.length && edges[other].lo <= edge.hi; other++) {
      const { x0, y0, x1, y1 } = edges[other];
      const [ex, ey] = [x1 - x0, y1 - y0];
      const cross = dx * ey - dy * ex;
      if (Math.abs(cross) <= PARALLEL * Math.hypot(dx, dy) * Math.hypot(ex, ey)) continue;
      const [ox, oy] = [x0 - edge.x0, y0 - edge.y0];
      const [s, t] = [(ox * ey - oy * ex) / cross, (ox * dy - oy * dx) / cross];
      if (s > 0 && s < 1 && t > 0 && t < 1) all.push(edge.y0 + s * dy);
    }
  });
  all.sort((a, b) => a - b);
  return all.filter((y, at) => !at || y - all[at - 1] > SAME);
}

/// What the cuts leave of some intervals. The cuts come sorted by their start and may overlap.
export function subtract(intervals: readonly Interval[], cuts: readonly Interval[]): Interval[] {
  return intervals.flatMap(({ a, b, ea, eb }) => {
    const left: Interval[] = [];
    let [start, edge] = [a, ea];
    for (const cut of cuts) {
      if (cut.b <= start) continue;
      if (cut.a >= b) break;
      if (cut.a > start) left.push({ a: start, b: cut.a, ea: edge, eb: cut.ea });
      [start, edge] = [cut.b, cut.eb];
      if (start >= b) break;
    }
    if (start < b) left.push({ a: start, b, ea: edge, eb });
    return left;
  });
}

/// The intervals of one shape at a height, where no two edges cross nearby.
function intervalsAt(edges: readonly Edge[], shape: number, y: number): Interval[] {
  const met = edges
    .filter((edge) => edge.shape === shape && edge.lo < y && edge.hi > y)
    .map((edge) => ({ edge, x: edge.x0 + ((y - edge.y0) / (edge.y1 - edge.y0)) * (edge.x1 - edge.x0) }))
    .sort((p, q) => p.x - q.x);
  return met.flatMap(({ x, edge }, at) => (at % 2 || !met[at + 1] ? [] : [{ a: x, b: met[at + 1].x, ea: edge, eb: met[at + 1].edge }]));
}

/// The area that two shapes have in common, in the square of their unit.
export function sharedArea(one: Shape, other: Shape): number {
  const edges = edgesOf([one, other]);
  const ends = stops(edges);
  const length = (intervals: readonly Interval[]) => intervals.reduce((sum, { a, b }) => sum + b - a, 0);
  let area = 0;
  for (let at = 0; at + 1 < ends.length; at++) {
    const middle = (ends[at] + ends[at + 1]) / 2; // a strip is as wide there as on average
    const first = intervalsAt(edges, 0, middle);
    area += (length(first) - length(subtract(first, intervalsAt(edges, 1, middle)))) * (ends[at + 1] - ends[at]);
  }
  return area;
}
