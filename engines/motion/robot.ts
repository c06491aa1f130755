/// Robot arms as trees of links and joints. Lengths in metres, angles in radians, masses in kilograms.

import { msg } from './messages';
import { problem, type Problem } from './problem';
import { axisAngle, composed, cross, IDENTITY, minus, moved, plus, product, singularValues, turned, unit, type Rotation, type Transform, type Vec } from './spatial';

export interface Mesh {
  mesh: string; // a file
  scale: Vec;
}

/// A box by its three sides, a cylinder along z by its radius and height, a sphere by its radius.
export interface Solid {
  solid: 'box' | 'cylinder' | 'sphere';
  size: readonly number[];
}

export type Shape = (Mesh | Solid) & { origin: Transform };

export interface Link {
  mass: number;
  com: Vec; // centre of mass, in the link's frame
  inertia: readonly number[]; // 3 × 3 about the centre of mass, in the link's axes
  visuals?: readonly Shape[];
  collisions?: readonly Shape[];
  [more: string]: unknown;
}

export interface Limit {
  lower: number;
  upper: number;
}

export interface Joint {
  name: string;
  type: 'revolute' | 'continuous' | 'prismatic' | 'fixed';
  parent: string;
  child: string;
  axis: Vec; // of length 1, in the joint's frame
  origin: Transform; // from the parent link to the joint at zero motion
  damping: number;
  offset: number; // added to the joint's coordinate
  limit?: Partial<Limit>;
}

export type JointGiven = Partial<Joint> & Pick<Joint, 'name' | 'parent' | 'child'>;

export interface RobotGiven {
  name?: string;
  links?: Readonly<Record<string, Partial<Link>>>;
  joints?: readonly JointGiven[];
}

const LINK: Link = { mass: 0, com: [0, 0, 0], inertia: [0, 0, 0, 0, 0, 0, 0, 0, 0] };
const JOINT = { type: 'revolute', axis: [0, 0, 1], origin: IDENTITY, damping: 0, offset: 0 } as const;
const TYPES: readonly string[] = ['revolute', 'continuous', 'prismatic', 'fixed'];

const given = <T extends object>(fields: T): Partial<T> =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Partial<T>;

export class Robot {
  readonly name: string;
  readonly links = new Map<string, Link>();
  readonly joints: readonly Joint[];
  readonly problems: Problem[] = [];
  readonly names: readonly string[]; // of the movable joints, as their coordinates follow each other
  readonly index: ReadonlyMap<string, number>;
  readonly order: readonly Joint[]; // each after the joint that moves its parent link
  readonly root: string;
  readonly #above = new Map<string, Joint>(); // by the link it moves

  constructor({ name = 'robot', links = {}, joints = [] }: RobotGiven = {}) {
    this.name = name;
    for (const [id, link] of Object.entries(links)) this.links.set(id, { ...LINK, ...given(link) });
    this.joints = this.#sound(joints.map((joint) => ({ ...JOINT, ...given(joint) }) as Joint)).map((joint) => ({ ...joint, axis: unit(joint.axis) }));
    for (const { parent, child } of this.joints) {
      for (const id of [parent, child]) if (!this.links.has(id)) this.links.set(id, { ...LINK });
    }
    for (const joint of this.joints) this.#above.set(joint.child, joint);
    const roots = [...this.links.keys()].filter((id) => !this.#above.has(id));
    this.root = roots[0] ?? '';
    if (roots.length > 1) this.#report('roots', roots.slice(1));
    this.order = this.#inOrder(roots);
    this.names = this.joints.filter(isMovable).map((joint) => joint.name);
    this.index = new Map(this.names.map((id, i) => [id, i]));
  }

  get dof(): number {
    return this.names.length;
  }

  /// The joints that fit into a tree; each other one is reported.
  #sound(joints: readonly Joint[]): Joint[] {
    const names = new Set<string>();
    const above = new Map<string, string>();
    return joints.filter(({ name, type, parent, child, axis }) => {
      let at: string | undefined = parent; // up from the parent, the child must not come
      while (at !== undefined && at !== child) at = above.get(at);
      const faults = {
        twice: names.has(name), type: !TYPES.includes(type), axis: !(Math.hypot(...axis) > 0), parents: above.has(child), loop: at === child,
      };
      const fault = Object.entries(faults).find(([, found]) => found)?.[0];
      if (fault) this.#report(fault, [name], { type, link: child });
      else {
        names.add(name);
        above.set(child, parent);
      }
      return !fault;
    });
  }

  #report(code: string, ids: readonly string[], fills: Record<string, unknown> = {}): void {
    this.problems.push(problem(code, 'error', msg(`wjmotion.robot.${code}`, { name: ids.join(', '), ...fills }), ids.map((id) => ({ id }))));
  }

  #inOrder(roots: readonly string[]): Joint[] {
    const below = new Map<string, Joint[]>();
    for (const joint of this.joints) below.set(joint.parent, [...(below.get(joint.parent) ?? []), joint]);
    const order = roots.flatMap((root) => below.get(root) ?? []);
    for (const { child } of order) order.push(...(below.get(child) ?? []));
    return order;
  }

  /// The world transform of every link.
  fk(q: readonly number[], base: Transform = IDENTITY): Map<string, Transform> {
    const poses = new Map([...this.links.keys()].filter((id) => !this.#above.has(id)).map((id) => [id, base]));
    for (const { joint, R, p } of frames(this, q)) poses.set(joint.child, composed(poses.get(joint.parent)!, { R, p }));
    return poses;
  }

  /// Throws when there is no such link, as a mistake in the program.
  pose(q: readonly number[], link: string, base: Transform = IDENTITY): Transform {
    const found = this.fk(q, base).get(link);
    if (!found) throw new Error(msg('wjmotion.robot.nolink', { name: link }));
    return found;
  }

  /// The joints from the root to a link.
  path(link: string): Joint[] {
    const path: Joint[] = [];
    for (let joint = this.#above.get(link); joint; joint = this.#above.get(joint.parent)) path.unshift(joint);
    return path;
  }

  get limits(): Limit[] {
    return this.joints.filter(isMovable).map(({ type, limit }) =>
      type === 'continuous' ? { lower: -Infinity, upper: Infinity } : { lower: limit?.lower ?? -Infinity, upper: limit?.upper ?? Infinity });
  }

  /// How fast a point of a link moves with each coordinate: three rows for its velocity, three for the link's turning.
  jacobian(q: readonly number[], link: string, local: Vec = [0, 0, 0], base: Transform = IDENTITY): number[][] {
    const poses = this.fk(q, base);
    const point = moved(poses.get(link) ?? this.pose(q, link, base), local);
    const J = Array.from({ length: 6 }, () => new Array<number>(this.dof).fill(0));
    for (const joint of this.path(link).filter(isMovable)) {
      const column = this.index.get(joint.name)!;
      const z = turned(product(poses.get(joint.parent)!.R, joint.origin.R), joint.axis);
      const slides = joint.type === 'prismatic';
      const linear = slides ? z : cross(z, minus(point, poses.get(joint.child)!.p));
      linear.forEach((value, row) => (J[row][column] = value));
      if (!slides) z.forEach((value, row) => (J[row + 3][column] = value));
    }
    return J;
  }

  /// Coordinates beyond their limits, and a link that can't move every way it could elsewhere.
  checkConfig(q: readonly number[], link?: string | null, { singularBelow = 1e-3 }: { singularBelow?: number } = {}): Problem[] {
    const problems = this.limits.flatMap((limit, i) => {
      const { lower, upper } = limit;
      if (q[i] >= lower - 1e-9 && q[i] <= upper + 1e-9) return [];
      const name = this.names[i];
      return [problem('limit', 'warning', msg('wjmotion.robot.limit', { name, value: q[i].toFixed(4), lower, upper }), [{ id: name }], { found: q[i], req: limit })];
    });
    if (!link || !this.links.has(link) || this.dof < 1 || this.dof > 6) return problems;
    const spread = (at: readonly number[]) => singularValues(this.jacobian(at, link).slice(0, this.dof >= 6 ? 6 : 3));
    // an arm in a plane never leaves it, which makes no pose of it singular: what counts is how many ways it has elsewhere
    const ways = Math.max(...[0, 1, 2].map((n) => spread(this.#anywhere(n)).filter((value, _, [most]) => value > 1e-6 * most).length));
    const least = spread(q)[ways - 1] ?? Infinity;
    if (least < singularBelow) {
      const text = msg('wjmotion.robot.singular', { link, value: least.toExponential(2) });
      problems.push(problem('singular', 'warning', text, [{ id: link }], { found: least, req: singularBelow }));
    }
    return problems;
  }

  /// Coordinates without any pattern, within their limits.
  #anywhere(n: number): number[] {
    return this.limits.map(({ lower, upper }, i) => {
      const share = ((i + 1) * 0.6180339887 + (n + 1) * 0.7548776662) % 1;
      const [from, to] = [Math.max(lower, Math.min(-2, upper - 4)), Math.min(upper, Math.max(2, lower + 4))];
      return from + share * (to - from);
    });
  }
}

const isMovable = ({ type }: Joint) => type !== 'fixed';

export interface Frame {
  joint: Joint;
  index: number; // of its coordinate, −1 without one
  R: Rotation; // with `p`, from the parent link to the child link
  p: Vec;
}

/// Each joint's transform at a configuration, in tree order.
export function frames(robot: Robot, q: readonly number[]): Frame[] {
  return robot.order.map((joint) => {
    const { type, axis, origin, offset } = joint;
    const index = robot.index.get(joint.name) ?? -1;
    const value = index < 0 ? 0 : q[index] + offset;
    if (type === 'fixed') return { joint, index, ...origin };
    if (type === 'prismatic') return { joint, index, R: origin.R, p: plus(origin.p, turned(origin.R, [axis[0] * value, axis[1] * value, axis[2] * value])) };
    return { joint, index, R: product(origin.R, axisAngle(axis, value)), p: origin.p };
  });
}

// ------------------------------------------------------------------------------------------------

/// A row after Denavit and Hartenberg. The coordinate is added to `theta`, or to `d` of a prismatic row.
export interface DhRow {
  a?: number;
  alpha?: number;
  d?: number;
  theta?: number;
  type?: 'revolute' | 'prismatic' | 'fixed';
  limit?: Partial<Limit>;
  mass?: number;
  com?: Vec;
  inertia?: readonly number[];
  damping?: number;
}

/// An arm of links "link1", "link2" … on "base", moved by "joint1", "joint2" …
export function robotFromDH(rows: readonly DhRow[], { convention = 'standard', name }: { convention?: 'standard' | 'modified'; name?: string } = {}): Robot {
  const aboutX = (angle: number, x: number): Transform => ({ R: axisAngle([1, 0, 0], angle), p: [x, 0, 0] });
  const aboutZ = (angle: number, z: number): Transform => ({ R: axisAngle([0, 0, 1], angle), p: [0, 0, z] });
  const joints: JointGiven[] = [];
  const links: Record<string, Partial<Link>> = { base: {} };
  rows.forEach(({ a = 0, alpha = 0, d = 0, theta = 0, type = 'revolute', limit, mass, com, inertia, damping }, i) => {
    const [parent, child] = [i ? `link${i}` : 'base', `link${i + 1}`];
    const slides = type === 'prismatic';
    // what doesn't move about or along z: it commutes with the part that does
    const still = type === 'fixed' ? aboutZ(theta, d) : slides ? aboutZ(theta, 0) : aboutZ(0, d);
    const moving = { name: `joint${i + 1}`, type, limit, damping, offset: type === 'fixed' ? 0 : slides ? d : theta };
    if (convention === 'modified') joints.push({ ...moving, parent, child, origin: composed(aboutX(alpha, a), still) });
    else {
      // here the link's own length and twist come after the motion, which takes a fixed joint more
      const between = `${child}_start`;
      links[between] = {};
      joints.push({ ...moving, parent, child: between, origin: still });
      joints.push({ name: `joint${i + 1}_end`, type: 'fixed', parent: between, child, origin: aboutX(alpha, a) });
    }
    links[child] = { mass, com, inertia };
  });
  return new Robot({ name, links, joints });
}
