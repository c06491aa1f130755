/// The work plane that the drawing tools use, and how plan points, rays and lines of the plan lead to planes.

import { distance, type Point } from '../../../base/plane';
import { dot, frame, fromPlane, isUpright, makeFrame, mul, add, sub, toPlane, unit, cross, type Frame, type Vector } from '../../../base/plane-frame';
import { apply, type Matrix } from '../../ifc/geometry/math';
import type { Level } from '../../model/levels';
import type { RefPlane, WorkPlane } from './plane-records';

/// Until somebody sets another one: the floor of the level shown.
export const levelPlane = ({ guid, name, elevation }: Pick<Level, 'guid' | 'name' | 'elevation'>): WorkPlane => ({
  kind: 'level', ref: guid, label: name, frame: frame([0, 0, elevation], [0, 0, 1]),
});

/// The upright plane through a line of the plan, at the height of its storey. `storey` is the storey's place.
export function planeOnLine(storey: Matrix, a: Point, b: Point): Frame | null {
  const [p, q] = [a, b].map(([x, y]): Vector => apply(storey, x, y, 0));
  const x = distance([p[0], p[1]], [q[0], q[1]]) < 1 ? null : unit(sub(q, p));
  return x && makeFrame(p, cross(x, [0, 0, 1]), x);
}

/// Where a ray meets a plane, as a point of the plane; nothing behind the eye or beside the plane.
export function onRay(F: Frame, o: Vector, d: Vector): Point | null {
  const slope = dot(d, F.n);
  const t = Math.abs(slope) < 1e-9 ? -1 : dot(sub(F.o, o), F.n) / slope;
  if (t <= 0) return null;
  const [u, v] = toPlane(F, add(o, mul(d, t)));
  return [u, v];
}

/// The point of a plane that lies above or below a point of the plan; none on an upright plane.
export function underPlan(F: Frame, storey: Matrix, [x, y]: Point): Point | null {
  if (isUpright(F)) return null;
  const [px, py] = apply(storey, x, y, 0);
  const far = 1e7;
  return onRay(F, [px, py, far], [0, 0, -1]);
}

/// The trace of a reference plane in plan.
export const traceOf = ({ frame: F, length }: Pick<RefPlane, 'frame' | 'length'>): [Vector, Vector] => [F.o, fromPlane(F, length, 0)];
