/// The turn and tilt marks of windows, which elevations show on their panes.

import { along, distance, left, sub, unit, type Point } from '../../../base/plane';
import { tiltTurnMarks } from '../../walls/openings/kinds';
import type { Opening, Wall } from '../../walls/wall';

export type Point3 = [x: number, y: number, z: number];
export type Marks = Map<number, [Point3, Point3][]>; // by the window's element key, in the storey's axes

const FRAME = 114.3; // mm, its depth
const APART = 4; // mm in front of the glass and behind it, so that one of both is seen from either side

export function elevationMarks(walls: readonly (Wall & { key?: number })[], openings: readonly Opening[]): Marks {
  const marks: Marks = new Map();
  for (const { id, wall: host, typeKey, offset, sill, width, height, face, hand } of openings) {
    const wall = walls.find((each) => each.id === host);
    if (typeKey !== 'win-tiltturn' || !wall || wall.bulge || !(wall.t > 0)) continue;
    const u = distance(wall.a, wall.b) ? unit(sub(wall.b, wall.a)) : ([1, 0] as Point);
    if (!u) continue;
    const glass = (wall.t / 2 - Math.min(FRAME, wall.t) / 2) * (face === 'right' ? -1 : 1);
    const at = (x: number, z: number, off: number): Point3 => [...along(along(wall.a, u, offset + x), left(u), glass + off), sill + z];
    const lines = tiltTurnMarks({ width, height, hand }).flatMap(([x0, z0, x1, z1]) =>
      [APART, -APART].map((off): [Point3, Point3] => [at(x0, z0, off), at(x1, z1, off)]),
    );
    marks.set((wall.key === undefined ? 0 : wall.key - wall.id) + id, lines);
  }
  return marks;
}
