/// Places on wall faces: where something sits that is fixed to a wall.

import type { Point } from '../../base/plane';
import { facesAt } from './taper';
import type { WallPlan } from './wall';
import { wallGeom } from './wall-geometry';

export interface HostWall extends WallPlan {
  guid: string;
}

export interface WallSpot {
  wall: string; // GlobalId
  side: 1 | -1; // 1 for the face on the left of the wall's direction
  offset: number; // mm along its axis from its start
  dist: number; // mm from the pointer to that face
  at: Point; // on the face
  angle: number; // radians, the way out of the wall
}

export const REACH = 600; // mm

/// The place on a wall's face at a distance along it, as near as the wall is long.
export function spotOn(wall: HostWall, offset: number, side: 1 | -1): Pick<WallSpot, 'offset' | 'at' | 'angle'> {
  const g = wallGeom(wall);
  const s = Math.min(Math.max(offset, 0), g.L);
  const [x, y] = g.normal(s);
  return { offset: s, at: g.at(s, faceAt(wall, s, side)), angle: Math.atan2(y * side, x * side) };
}

const faceAt = (wall: HostWall, s: number, side: 1 | -1): number => facesAt(wall, s)[side > 0 ? 'yl' : 'yr'];

/// The nearest wall face within reach of a plan point, or null.
export function wallSpot(walls: readonly HostWall[], p: Point, reach = REACH): WallSpot | null {
  let best: WallSpot | null = null;
  for (const wall of walls) {
    const g = wallGeom(wall);
    if (g.L < 1) continue;
    const { s, off } = g.param(p);
    if (s < -wall.t || s > g.L + wall.t) continue;
    const side = off >= 0 ? 1 : -1;
    const dist = Math.abs(off - faceAt(wall, s, side));
    if (dist > reach || (best && dist >= best.dist)) continue;
    best = { wall: wall.guid, side, dist, ...spotOn(wall, s, side) };
  }
  return best;
}
