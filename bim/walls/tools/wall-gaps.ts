/// How far a wall stands from the nearest parallel ones on both sides, from face to face.

import { along, cross, distance, dot, left, mul, sub, unit, type Point } from '../../../base/plane';
import type { Wall } from '../wall';

export interface WallGap {
  a: Point; // on the wall's own face
  b: Point; // on the other one's
  mm: number;
  way: 1 | -1; // to the wall's left, or to its right
  slide: [Point, Point]; // by how much it can be moved along the wall, back and on
}

const PARALLEL = 1e-3;
const LEAST_FACING = 300; // mm that two walls must face each other
const PLACE = 0.3; // of the stretch that they face each other, so that the figure keeps clear of room names

export function wallGaps(wall: Wall, walls: readonly Wall[]): WallGap[] {
  const u = wall.bulge ? null : unit(sub(wall.b, wall.a));
  if (!u) return [];
  const n = left(u);
  const length = distance(wall.a, wall.b);
  const best = new Map<1 | -1, WallGap>();
  for (const other of walls) {
    const v = other === wall || other.guid === wall.guid || other.bulge ? null : unit(sub(other.b, other.a));
    if (!v || Math.abs(cross(u, v)) > PARALLEL) continue;
    const ends = [dot(sub(other.a, wall.a), u), dot(sub(other.b, wall.a), u)];
    const [from, to] = [Math.max(0, Math.min(...ends)), Math.min(length, Math.max(...ends))];
    const off = dot(sub(other.a, wall.a), n);
    const mm = Math.abs(off) - (wall.t + other.t) / 2;
    const way = off > 0 ? 1 : -1;
    if (to - from < LEAST_FACING || mm < 1 || mm >= (best.get(way)?.mm ?? Infinity)) continue;
    const facing = to - from;
    const a = along(along(wall.a, u, from + facing * PLACE), n, (way * wall.t) / 2);
    const slide: WallGap['slide'] = [mul(u, -facing * PLACE), mul(u, facing * (1 - PLACE))];
    best.set(way, { a, b: along(a, n, way * mm), mm, way, slide });
  }
  return [...best.values()];
}
