/// How much of a wall's faces can be seen between the walls that it meets.

import type { Point } from '../../../base/plane';
import type { Side, Wall } from '../wall';
import { wallMap } from '../wall-geometry';

const ON_FACE = 0.5; // mm

/// The stretch of one face as two distances from the wall's start. Without an outline it is the whole length.
export function faceEnds(wall: Pick<Wall, 'a' | 'b' | 'bulge' | 't' | 'len'>, outline: readonly Point[] | undefined, face: Side): [number, number] {
  const { toL } = wallMap(wall);
  const y = face === 'right' ? -wall.t / 2 : wall.t / 2;
  const stations = (outline ?? []).map(toL).flatMap(([s, off]) => (Math.abs(off - y) < ON_FACE ? [s] : []));
  return stations.length < 2 ? [0, wall.len] : [Math.min(...stations), Math.max(...stations)];
}

/// The stretch that is free on both faces, where openings can stand.
export function clearEnds(wall: Wall, outline: readonly Point[] | undefined): [number, number] {
  const [l, r] = [faceEnds(wall, outline, 'left'), faceEnds(wall, outline, 'right')];
  return [Math.max(0, l[0], r[0]), Math.min(wall.len, l[1], r[1])];
}
