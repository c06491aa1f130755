/// The solids of a railing. Posts and balusters of one size share a section; rails run on to the outer tip of their
/// corners, so that neighbours close them.

import { boxOf, type Point, type Polygon } from '../../../base/plane';
import type { ModelWriter, Point3 } from '../../write/writer';
import type { RailingParts } from './railing-parts';

/// A rail's section, x to the left of its way and y up.
export interface RailSection {
  poly: Polygon;
  holes?: readonly Polygon[];
}

/// `foot` tells where something under the rail stands, where that isn't the walking line itself.
export function railingSolids(w: ModelWriter, all: readonly RailingParts[], { section, foot = ([, , z]) => z }: { section?: RailSection | null; foot?: (p: Point3) => number } = {}): number[] {
  const solids: number[] = [];
  const posts: { at: Point3; low: number; top: number; way: Point; size: number }[] = [];
  for (const parts of all) {
    const { rails, height, baluster, post, rail } = parts;
    if (!rails.length) continue;
    const shape = section ? aboutTop(section) : { poly: square(rail, -rail / 2), holes: [] };
    const box = boxOf(shape.poly);
    const half = (box.x1 - box.x0) / 2;
    const deep = box.y1 - box.y0;
    const profile = w.profileVoids(shape.poly, shape.holes);
    const ways = rails.map(([a, b]) => toward(a, b));
    rails.forEach(([a, b], i) => {
      const d = ways[i];
      const plan = Math.hypot(d[0], d[1]);
      const [before, after] = [ways[i - 1], ways[i + 1]].map((other) => (other ? half * halfTurn(d, other) : 0));
      const from: Point3 = [a[0] - d[0] * before, a[1] - d[1] * before, a[2] - d[2] * before];
      solids.push(w.extrudeAt(profile, w.axisFrame(from, d, [-d[1] / plan, d[0] / plan, 0]), length(a, b) + before + after));
    });
    const wayAt = (i: number): Point => {
      const [x, y] = ways[Math.min(i, ways.length - 1)];
      const plan = Math.hypot(x, y);
      return [x / plan, y / plan];
    };
    parts.posts.forEach((at, i) => {
      const one = { at, low: foot(at), top: at[2] + height - deep / 2, way: wayAt(i), size: post };
      // where two rails end at one place, one post carries both
      const there = posts.find((each) => Math.hypot(each.at[0] - at[0], each.at[1] - at[1]) < post / 2);
      if (there) Object.assign(there, { low: Math.min(there.low, one.low), top: Math.max(there.top, one.top) });
      else posts.push(one);
    });
    if (!parts.balusters.length) continue;
    const bar = w.profile(square(baluster));
    for (const at of parts.balusters) {
      const piece = rails.findIndex(([a, b]) => between(at, a, b));
      solids.push(upright(w, bar, at, foot(at), at[2] + height - deep / 2, wayAt(Math.max(0, piece))));
    }
  }
  const sizes = new Map<number, number>();
  for (const { at, low, top, way, size } of posts) {
    if (!sizes.has(size)) sizes.set(size, w.profile(square(size)));
    solids.push(upright(w, sizes.get(size)!, at, low, top, way));
  }
  return solids;
}

const upright = (w: ModelWriter, profile: number, [x, y]: Point3, low: number, top: number, [c, s]: Point): number =>
  w.extrudeAt(profile, w.axisFrame([x, y, low], [0, 0, 1], [c, s, 0]), top - low);

const square = (size: number, y = 0): Point[] => ([[-1, -1], [1, -1], [1, 1], [-1, 1]] as const).map(([i, j]) => [(i * size) / 2, y + (j * size) / 2]);

/// A drawn section hangs by the middle of its top, so that the railing is as high as it says.
function aboutTop({ poly, holes = [] }: RailSection): Required<RailSection> {
  const { x0, x1, y1 } = boxOf([...poly]);
  const put = (ring: Polygon): Point[] => ring.map(([x, y]) => [x - (x0 + x1) / 2, y - y1]);
  return { poly: put(poly), holes: holes.map(put) };
}

const length = (a: Point3, b: Point3): number => Math.hypot(b[0] - a[0], b[1] - a[1], b[2] - a[2]);

function toward(a: Point3, b: Point3): Point3 {
  const long = length(a, b);
  return [(b[0] - a[0]) / long, (b[1] - a[1]) / long, (b[2] - a[2]) / long];
}

/// The tangent of half the angle between two directions; very sharp corners are held back.
function halfTurn(d: Point3, e: Point3): number {
  const turn = Math.acos(Math.min(1, Math.max(-1, d[0] * e[0] + d[1] * e[1] + d[2] * e[2])));
  return Math.min(2, Math.tan(turn / 2));
}

function between([x, y]: Point3, a: Point3, b: Point3): boolean {
  const [dx, dy] = [b[0] - a[0], b[1] - a[1]];
  const t = ((x - a[0]) * dx + (y - a[1]) * dy) / (dx * dx + dy * dy);
  return t >= 0 && t <= 1 && Math.abs((x - a[0]) * dy - (y - a[1]) * dx) < Math.hypot(dx, dy);
}
