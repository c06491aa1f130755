/// From where a link should be to the coordinates that bring it there.

import { msg } from './messages';
import { problem, type Problem } from './problem';
import type { Robot } from './robot';
import { IDENTITY, minus, moved, product, rotvec, solve, transposed, type Rotation, type Transform, type Vec } from './spatial';

/// A place, an orientation, or both.
export interface Target {
  p?: Vec;
  R?: Rotation;
}

/// What is missing to the target, in world axes: the way, then the rotation vector.
export function poseError(robot: Robot, q: readonly number[], link: string, target: Target, local: Vec = [0, 0, 0], base: Transform = IDENTITY): number[] {
  const pose = robot.pose(q, link, base);
  return [...(target.p ? minus(target.p, moved(pose, local)) : []), ...(target.R ? rotvec(product(target.R, transposed(pose.R))) : [])];
}

/// Both ways a planar arm of two links reaches a point; none when it is too far or too near.
export function ikPlanar2(l1: number, l2: number, x: number, y: number): { q1: number; q2: number }[] {
  const c2 = (x * x + y * y - l1 * l1 - l2 * l2) / (2 * l1 * l2);
  if (c2 > 1 + 1e-12 || c2 < -1 - 1e-12) return [];
  return [1, -1].map((side) => {
    const q2 = side * Math.acos(Math.min(1, Math.max(-1, c2)));
    return { q1: Math.atan2(y, x) - Math.atan2(l2 * Math.sin(q2), l1 + l2 * Math.cos(q2)), q2: q2 + 0 };
  });
}

export interface Reached {
  ok: boolean;
  q: number[]; // the best that was found
  error: number; // length of what is missing
  iterations: number;
  problems: Problem[];
}

export interface IkOptions {
  start?: readonly number[]; // as near to 0 as the limits allow, when left out
  local?: Vec;
  base?: Transform;
  tolerance?: number;
  iterations?: number;
}

/// The coordinates that bring a link to a target, within their limits: damped least squares from the start.
export function solveIk(robot: Robot, link: string, target: Target, options: IkOptions = {}): Reached {
  const { local, base, tolerance = 1e-8, iterations: most = 200 } = options;
  const { limits } = robot;
  const kept = (q: readonly number[]) => q.map((value, i) => Math.min(Math.max(value, limits[i].lower), limits[i].upper));
  const missing = (q: readonly number[]) => poseError(robot, q, link, target, local, base);
  const rows = [...(target.p ? [0, 1, 2] : []), ...(target.R ? [3, 4, 5] : [])];

  let q = kept(options.start ?? limits.map(() => 0));
  let e = missing(q);
  let damping = 1e-3;
  let iterations = 0;
  for (; iterations < most && Math.hypot(...e) > tolerance && damping < 1e9; iterations++) {
    const full = robot.jacobian(q, link, local, base);
    const J = rows.map((row) => full[row]);
    const pull = q.map((_, i) => J.reduce((sum, row, k) => sum + row[i] * e[k], 0));
    // a coordinate that stands at its limit and is pushed against it takes no part
    const free = q.map((value, i) => !(pull[i] > 0 ? value >= limits[i].upper : value <= limits[i].lower));
    const A = q.map((_, i) => q.map((__, j) => {
      const own = i === j ? (free[i] ? damping : 1) : 0;
      return free[i] && free[j] ? J.reduce((sum, row) => sum + row[i] * row[j], own) : own;
    }));
    const step = solve(A, pull.map((value, i) => (free[i] ? value : 0)));
    const next = step && kept(q.map((value, i) => value + step[i]));
    const left = next && missing(next);
    if (left && Math.hypot(...left) < Math.hypot(...e)) {
      [q, e] = [next, left];
      damping = Math.max(damping / 5, 1e-12);
    } else damping *= 4;
  }
  const error = Math.hypot(...e);
  if (error <= tolerance) return { ok: true, q, error, iterations, problems: [] };
  const text = msg('wjmotion.robot.unreached', { link, error: error.toPrecision(3) });
  return { ok: false, q, error, iterations, problems: [problem('unreached', 'error', text, [{ id: link }], { found: error, req: tolerance })] };
}
