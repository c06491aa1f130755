/// Measuring between points of the plan.

import { distance, turned, type Point } from '../../../base/plane';

export interface MeasureLeg {
  a: Point;
  b: Point;
  len: number;
  dx: number;
  dy: number;
}

/// The point that is level with or upright above `a` on the page, whichever is nearer to `p`.
export function orthoTo(a: Point, p: Point, turn = 0): Point {
  const angle = (turn * Math.PI) / 180;
  const [from, to] = [turned(a, angle), turned(p, angle)];
  const level = Math.abs(to[0] - from[0]) >= Math.abs(to[1] - from[1]);
  return turned(level ? [to[0], from[1]] : [from[0], to[1]], -angle);
}

export function measureLegs(points: readonly Point[]): { legs: MeasureLeg[]; total: number } {
  const legs = points.slice(1).map((b, i): MeasureLeg => {
    const a = points[i];
    return { a, b, len: distance(a, b), dx: b[0] - a[0], dy: b[1] - a[1] };
  });
  return { legs, total: legs.reduce((sum, { len }) => sum + len, 0) };
}
