/// Contour lines: where the triangles cross each level. A corner that lies on a level counts as above it, so every line
/// runs through the surface without a gap.

import { chain, type Keyed, type Point } from './plan';
import type { Surface } from './surface';

export interface Contour {
  z: number;
  pts: Point[];
  closed: boolean;
}

const MOST = 2000; // levels

/// The multiples of an interval within some heights; fewer where they would be too many.
export function contourLevels(low: number, high: number, interval: number): number[] {
  if (!(interval > 0) || !Number.isFinite(high - low)) return [];
  const step = interval * Math.max(1, Math.ceil((high - low) / interval / MOST));
  const first = Math.ceil(low / step);
  return Array.from({ length: Math.max(0, Math.floor(high / step) - first + 1) }, (_, i) => (first + i) * step);
}

export function contours(surface: Surface, levels: readonly number[]): Contour[] {
  const { X, Y, Z, tris, ox, oy } = surface;
  const found: (readonly [Keyed, Keyed])[][] = levels.map(() => []);
  const cut = (a: number, b: number, level: number): Keyed => {
    const [p, q] = a < b ? [a, b] : [b, a]; // the same point from both sides
    const t = (level - Z[p]) / (Z[q] - Z[p]);
    return { x: X[p] + (X[q] - X[p]) * t + ox, y: Y[p] + (Y[q] - Y[p]) * t + oy, k: surface.edgeKey(a, b) };
  };
  for (let at = 0; at < tris.length; at += 3) {
    const [a, b, c] = [tris[at], tris[at + 1], tris[at + 2]];
    const [low, high] = [Math.min(Z[a], Z[b], Z[c]), Math.max(Z[a], Z[b], Z[c])];
    for (let i = firstAbove(levels, low); i < levels.length && levels[i] <= high; i++) {
      const level = levels[i];
      const ends = ([[a, b], [b, c], [c, a]] as const).filter(([p, q]) => Z[p] >= level !== Z[q] >= level).map(([p, q]) => cut(p, q, level));
      if (ends.length === 2) found[i].push([ends[0], ends[1]]);
    }
  }
  return found.flatMap((segs, i) => chain(segs).map(({ pts, closed }) => ({ z: levels[i], closed, pts: pts.map(({ x, y }): Point => [x, y]) })));
}

function firstAbove(levels: readonly number[], z: number): number {
  let [from, to] = [0, levels.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if (levels[middle] > z) to = middle;
    else from = middle + 1;
  }
  return from;
}
