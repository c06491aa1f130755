/// The faces of walls that an elevation or a section looks at.

import { dot, left, sub, unit, type Point } from '../../base/plane';
import type { ViewFrame } from '../views/drawings/view-frame';
import type { Side, Wall } from '../walls/wall';

const SLANT = 0.1; // how much of a wall's length must be seen

/// A wall's face as a view shows it: x of the view for a station, and the height of its foot.
export interface Seen {
  wall: Wall;
  face: Side;
  xa: number;
  run: number; // mm of the view for 1 mm of the wall; below 0 where it runs against the view
  y0: number;
  depthAt(s: number): number;
}

/// The faces of straight walls that a view looks at, in no order.
export function facesSeen({ right, dir, o, base, line, depth }: ViewFrame, walls: readonly Wall[], elevationOf: (storey: number) => number): Seen[] {
  const from = line ? dot(o, dir) : -Infinity;
  const to = line && depth ? from + depth : Infinity;
  return walls.flatMap((wall): Seen[] => {
    const u = wall.bulge ? null : unit(sub(wall.b, wall.a));
    const run = u ? dot(u, right) : 0;
    if (!u || Math.abs(run) < SLANT) return [];
    const depthAt = (s: number) => dot(wall.a, dir) + s * dot(u, dir);
    if (![0, wall.len].some((s) => depthAt(s) >= from && depthAt(s) <= to)) return [];
    return [{ wall, face: dot(left(u), dir) < 0 ? 'left' : 'right', xa: dot(wall.a, right), run, y0: elevationOf(wall.storey) - base + wall.baseOffset, depthAt }];
  });
}

/// The face in front at a place of the view, with that place on it.
export function faceAt(seen: readonly Seen[], [x, y]: Point): { face: Seen; s: number; v: number } | null {
  const hits = seen.flatMap((face) => {
    const { wall, xa, run, y0 } = face;
    const [s, v] = [(x - xa) / run, y - y0];
    return s >= -wall.t && s <= wall.len + wall.t && v >= -1 && v <= wall.height + 1 ? [{ face, s, v }] : [];
  });
  return hits.sort((p, q) => p.face.depthAt(p.s) - q.face.depthAt(q.s))[0] ?? null;
}

export const onView = ({ xa, run, y0 }: Seen, [s, v]: Point): Point => [xa + s * run, y0 + v];
