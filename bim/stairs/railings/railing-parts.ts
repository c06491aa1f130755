/// What a railing is made of along a line that is walked on: a post at every point, a rail over each piece, and
/// balusters so close between the posts that nobody fits through. Lengths are mm.

import { add, distance, left, mul, sub, unit, type Point } from '../../../base/plane';
import type { Point3 } from '../../write/writer';

export interface RailSizes {
  height: number; // of the rail's top above the walking line
  baluster: number; // wide
  gap: number; // the widest that stays clear
  post: number; // wide
  rail: number; // wide and deep
}
export const RAIL_DEFAULTS: Readonly<RailSizes> = { height: 1000, baluster: 16, gap: 100, post: 40, rail: 40 };
export const LEAST_HEIGHT = 300;

export interface RailingParts extends Omit<RailSizes, 'gap'> {
  rails: [Point3, Point3][]; // along the rail's top
  posts: Point3[]; // on the walking line
  balusters: Point3[];
  length: number; // of the pieces, in space
}

export function railingParts(path: readonly Point3[], options: Partial<RailSizes> = {}): RailingParts {
  const { gap, ...sizes } = { ...RAIL_DEFAULTS, ...options };
  const points = path.filter((p, i) => !i || far(p, path[i - 1]) > 1);
  const parts: RailingParts = { ...sizes, rails: [], posts: [], balusters: [], length: 0 };
  if (points.length < 2) return parts;
  parts.posts = points;
  for (const [i, b] of points.slice(1).entries()) {
    const a = points[i];
    const long = far(a, b);
    parts.length += Math.hypot(long, b[2] - a[2]);
    parts.rails.push([lifted(a, sizes.height), lifted(b, sizes.height)]);
    const clear = long - sizes.post;
    const count = Math.max(0, Math.ceil((clear - gap) / (gap + sizes.baluster) - 1e-9));
    const free = (clear - count * sizes.baluster) / (count + 1);
    for (let k = 1; k <= count; k++) {
      const t = (sizes.post / 2 + k * free + (k - 0.5) * sizes.baluster) / long;
      parts.balusters.push([a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t, a[2] + (b[2] - a[2]) * t]);
    }
  }
  return parts;
}

const far = (a: Point3, b: Point3): number => distance([a[0], a[1]], [b[0], b[1]]);
const lifted = ([x, y, z]: Point3, by: number): Point3 => [x, y, z + by];

/// A band round a path, for picking it and for its outline.
export function bandOf(path: readonly Point[], half: number): Point[] {
  const sides = path.map((p, i) => {
    const n = mul(left(unit(sub(path[Math.min(i + 1, path.length - 1)], path[Math.max(i - 1, 0)])) ?? [1, 0]), half);
    return [add(p, n), sub(p, n)];
  });
  return [...sides.map(([l]) => l), ...sides.map(([, r]) => r).reverse()];
}
