/// What moves an arm: the forces its joints need, the inertia they feel, and the energy in it.

import { frames, type Robot } from './robot';
import { composed, cross, dot, IDENTITY, moved, plus, product, scaled, transposed, turned, type Transform, type Vec } from './spatial';

export interface Wrench {
  force: Vec; // at the link's origin, in world axes
  torque: Vec;
}

export interface DynamicsOptions {
  gravity?: Vec;
  base?: Transform;
  damping?: boolean; // whether the joints' damping counts
  wrenches?: Readonly<Record<string, Wrench>>; // from outside, by link
}

const GRAVITY: Vec = [0, 0, -9.81];
const ZERO: Vec = [0, 0, 0];

/// The joint forces that give the accelerations `qdd`, by the recursion of Newton and Euler in world axes.
export function inverseDynamics(
  robot: Robot, q: readonly number[], qd: readonly number[], qdd: readonly number[],
  { gravity = GRAVITY, base = IDENTITY, damping = true, wrenches = {} }: DynamicsOptions = {},
): number[] {
  interface Motion {
    pose: Transform;
    w: Vec; // turning, its change, and the acceleration of the link's origin
    dw: Vec;
    a: Vec;
  }
  const still: Motion = { pose: base, w: ZERO, dw: ZERO, a: scaled(gravity, -1) }; // a base that falls upwards feels like gravity
  const motions = new Map<string, Motion>();
  const steps = frames(robot, q).map(({ joint, index, R, p }) => {
    const parent = motions.get(joint.parent) ?? still;
    const pose = composed(parent.pose, { R, p });
    const z = turned(product(parent.pose.R, joint.origin.R), joint.axis);
    const [v, dv] = index < 0 ? [0, 0] : [qd[index], qdd[index]];
    const arm = turned(parent.pose.R, p);
    let { w, dw } = parent;
    let a = plus(parent.a, plus(cross(dw, arm), cross(w, cross(w, arm))));
    if (joint.type === 'prismatic') a = plus(a, plus(scaled(z, dv), scaled(cross(w, z), 2 * v)));
    else {
      dw = plus(dw, plus(scaled(z, dv), cross(w, scaled(z, v))));
      w = plus(w, scaled(z, v));
    }
    motions.set(joint.child, { pose, w, dw, a });
    return { joint, index, z, arm };
  });

  // from the tips back: what each link needs, together with all it carries
  const loads = new Map<string, Wrench>();
  const tau = new Array<number>(robot.dof).fill(0);
  for (const { joint, index, z, arm } of steps.toReversed()) {
    const { pose, w, dw, a } = motions.get(joint.child)!;
    const { mass, com, inertia } = robot.links.get(joint.child)!;
    const c = turned(pose.R, com);
    const world = product(product(pose.R, inertia), transposed(pose.R));
    const force = scaled(plus(a, plus(cross(dw, c), cross(w, cross(w, c)))), mass);
    const torque = plus(plus(turned(world, dw), cross(w, turned(world, w))), cross(c, force));
    const carried = loads.get(joint.child) ?? { force: ZERO, torque: ZERO };
    const outside = wrenches[joint.child] ?? { force: ZERO, torque: ZERO };
    const f = plus(plus(force, carried.force), scaled(outside.force, -1));
    const n = plus(plus(torque, carried.torque), scaled(outside.torque, -1));
    if (index >= 0) tau[index] = dot(joint.type === 'prismatic' ? f : n, z) + (damping ? joint.damping * qd[index] : 0);
    const below = loads.get(joint.parent) ?? { force: ZERO, torque: ZERO };
    loads.set(joint.parent, { force: plus(below.force, f), torque: plus(below.torque, plus(n, cross(arm, f))) });
  }
  return tau;
}

/// The inertia that the joints feel: column j is what accelerating coordinate j alone takes.
export function massMatrix(robot: Robot, q: readonly number[], opts: Pick<DynamicsOptions, 'base'> = {}): number[][] {
  const still = new Array<number>(robot.dof).fill(0);
  const columns = still.map((_, j) => inverseDynamics(robot, q, still, still.map((__, i) => Number(i === j)), { ...opts, gravity: ZERO, damping: false }));
  return columns.map((_, i) => columns.map((column) => column[i]));
}

export interface Energy {
  kinetic: number; // J
  potential: number;
  total: number;
}

export function energy(
  robot: Robot, q: readonly number[], qd: readonly number[], { gravity = GRAVITY, base = IDENTITY }: Pick<DynamicsOptions, 'gravity' | 'base'> = {},
): Energy {
  const kinetic = massMatrix(robot, q).reduce((sum, row, i) => sum + 0.5 * qd[i] * row.reduce((total, value, j) => total + value * qd[j], 0), 0);
  let potential = 0;
  for (const [id, pose] of robot.fk(q, base)) {
    const { mass, com } = robot.links.get(id)!;
    if (mass) potential -= mass * dot(gravity, moved(pose, com));
  }
  return { kinetic, potential, total: kinetic + potential };
}
