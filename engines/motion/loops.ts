/// Planar mechanisms of rigid bodies that pins and sliders join: in how many ways they move, how they stand at given
/// driver values, and what kind a four-bar linkage is.

import { msg } from './messages';
import { problem, type Problem } from './problem';
import { singularValues, solve } from './spatial';

export type Point = readonly [number, number];

/// Where a body stands: the place of its own origin, and its angle.
export interface Pose {
  x: number;
  y: number;
  theta: number;
}

/// A point of `a` lies on a point of `b`, or `b` slides along a direction of `a` at a fixed angle `rel`.
export type PlanarJoint = { a: string; b: string; pa: Point; pb: Point } & ({ type: 'revolute' } | { type: 'prismatic'; dir: Point; rel?: number });

/// Sets a body's angle, the angle between a joint's bodies, or how far a slider is out.
export type Driver = { value: number } & ({ type: 'angle'; body: string } | { type: 'relangle'; joint: number } | { type: 'slide'; joint: number });

export interface Mechanism {
  ground?: string; // the name of the body that stands still; "ground" when left out
  bodies: Readonly<Record<string, Pose>>; // the moving ones, each about where it starts
  joints: readonly PlanarJoint[];
  drivers?: readonly Driver[];
}

/// A mechanism with its bodies as places in the coordinate list; −1 is the ground.
export interface Prepared {
  names: string[];
  start: number[]; // x, y and θ of each body
  joints: (PlanarJoint & { i: number; j: number })[];
  drivers: (Driver & { i: number })[];
}

const plain = (code: string, key: string, fills: Record<string, unknown> = {}, severity: 'error' | 'warning' = 'error') =>
  problem(code, severity, msg(`wjmotion.loops.${key}`, fills));

const isPoint = (point: unknown): point is Point => Array.isArray(point) && point.length === 2 && point.every(Number.isFinite);

function prepare({ ground = 'ground', bodies, joints, drivers = [] }: Mechanism): { prepared: Prepared; problems: Problem[] } {
  const problems: Problem[] = [];
  const names = Object.keys(bodies).filter((name) => name !== ground);
  const place = (name: string, where: string) => {
    const i = name === ground ? -1 : names.indexOf(name);
    if (i < 0 && name !== ground) problems.push(plain('body', 'body', { where, name }));
    return i;
  };
  const start = names.flatMap((name) => {
    const { x, y, theta } = bodies[name];
    if (![x, y, theta].every(Number.isFinite)) problems.push(plain('start', 'start', { name }));
    return [x, y, theta];
  });
  const joined = joints.map((joint, n) => {
    const known = joint.type === 'revolute' || (joint.type === 'prismatic' && isPoint(joint.dir) && Math.hypot(...joint.dir) > 0 && Number.isFinite(joint.rel ?? 0));
    if (!known || !isPoint(joint.pa) || !isPoint(joint.pb)) problems.push(plain('joint', 'joint', { n: n + 1 }));
    return { ...joint, i: place(joint.a, `Joint ${n + 1}`), j: place(joint.b, `Joint ${n + 1}`) };
  });
  const driven = drivers.map((driver, n) => {
    const drives = driver.type === 'angle' || joints[driver.joint]?.type === (driver.type === 'relangle' ? 'revolute' : 'prismatic');
    if (!drives || !Number.isFinite(driver.value)) problems.push(plain('driver', 'driver', { n: n + 1 }));
    return { ...driver, i: driver.type === 'angle' ? place(driver.body, `Driver ${n + 1}`) : -1 };
  });
  return { prepared: { names, start, joints: joined, drivers: driven }, problems };
}

// ------------------------------------------------------------------------------------------------

const angleOf = (q: readonly number[], body: number) => (body < 0 ? 0 : q[3 * body + 2]);

function turned([x, y]: Point, angle: number): Point {
  const [c, s] = [Math.cos(angle), Math.sin(angle)];
  return [c * x - s * y, s * x + c * y];
}

function pointOf(q: readonly number[], body: number, point: Point): Point {
  if (body < 0) return point;
  const [x, y] = turned(point, q[3 * body + 2]);
  return [q[3 * body] + x, q[3 * body + 1] + y];
}

/// By how much every joint, and then every driver, is off.
function residuals({ joints, drivers }: Prepared, q: readonly number[]): number[] {
  const ends = joints.map(({ i, j, pa, pb }) => {
    const [a, b] = [pointOf(q, i, pa), pointOf(q, j, pb)];
    return [b[0] - a[0], b[1] - a[1]] as const;
  });
  const along = (n: number) => {
    const joint = joints[n];
    const [x, y] = joint.type === 'prismatic' ? turned(joint.dir, angleOf(q, joint.i)) : [1, 0];
    const length = Math.hypot(x, y);
    return { out: (ends[n][0] * x + ends[n][1] * y) / length, aside: (ends[n][0] * y - ends[n][1] * x) / length };
  };
  return [
    ...joints.flatMap((joint, n) => {
      if (joint.type === 'revolute') return [-ends[n][0], -ends[n][1]];
      const angle = angleOf(q, joint.j) - angleOf(q, joint.i) - (joint.rel ?? 0);
      return [Math.atan2(Math.sin(angle), Math.cos(angle)), along(n).aside];
    }),
    ...drivers.map((driver) => {
      if (driver.type === 'angle') return angleOf(q, driver.i) - driver.value;
      if (driver.type !== 'relangle') return along(driver.joint).out - driver.value;
      return angleOf(q, joints[driver.joint].j) - angleOf(q, joints[driver.joint].i) - driver.value;
    }),
  ];
}

/// How each equation changes with each coordinate, by central differences.
function jacobianOf(prepared: Prepared, q: readonly number[]): number[][] {
  const columns = q.map((value, k) => {
    const h = 1e-7 * Math.max(1, Math.abs(value));
    const [above, below] = [h, -h].map((step) => residuals(prepared, q.with(k, value + step)));
    return above.map((f, row) => (f - below[row]) / (2 * h));
  });
  return residuals(prepared, q).map((_, row) => columns.map((column) => column[row]));
}

/// The nearest coordinates at which all equations hold, as far as there are any: least squares with a damping that
/// fades as it succeeds (K. Levenberg, D. Marquardt).
function assembled(prepared: Prepared, start: readonly number[]): { q: number[]; residual: number; iterations: number } {
  let q = [...start];
  let f = residuals(prepared, q);
  let damping = 1e-4;
  let iterations = 0;
  for (; iterations < 200 && Math.hypot(...f) > 1e-13 && damping < 1e8; iterations++) {
    const J = jacobianOf(prepared, q);
    const A = q.map((_, i) => q.map((__, j) => J.reduce((sum, row) => sum + row[i] * row[j], Number(i === j) * damping)));
    const step = solve(A, q.map((_, i) => -J.reduce((sum, row, k) => sum + row[i] * f[k], 0)));
    const next = step && q.map((value, i) => value + step[i]);
    const left = next && residuals(prepared, next);
    if (left && Math.hypot(...left) < Math.hypot(...f)) {
      [q, f] = [next, left];
      damping = Math.max(damping / 10, 1e-13);
    } else damping *= 10;
  }
  return { q, residual: Math.hypot(...f), iterations };
}

const SOLVED = 1e-8;

export interface Mobility {
  ok: true;
  unknowns: number;
  equations: number; // of the joints
  rank: number;
  dof: number; // in how many ways it moves
  gruebler: number; // the same by counting alone
  overconstrained: boolean;
  sigma: number[]; // singular values, the largest first
  problems: Problem[];
}

export function mobility(model: Mechanism): Mobility | { ok: false; problems: Problem[] } {
  const { prepared, problems } = prepare(model);
  return problems.length ? { ok: false, problems } : mobilityOf(prepared);
}

function mobilityOf(given: Prepared): Mobility {
  const prepared = { ...given, drivers: [] };
  const rankAt = (q: readonly number[]) => {
    const sigma = singularValues(jacobianOf(prepared, q));
    return { sigma, rank: sigma.filter((value) => value > 1e-7 * Math.max(1, sigma[0] ?? 0)).length };
  };
  // a mechanism drawn stretched out seems to move in one way more, so a pose beside it is looked at too
  const size = Math.max(1e-9, ...prepared.joints.flatMap(({ pa, pb }) => [...pa, ...pb].map(Math.abs)));
  const fit = assembled(prepared, prepared.start);
  const here = fit.residual <= SOLVED ? fit.q : prepared.start;
  const aside = assembled(prepared, here.map((value, k) => value + 0.05 * (k % 3 === 2 ? 1 : size) * Math.sin(2.4 * k + 1)));
  const found = [here, ...(aside.residual <= SOLVED ? [aside.q] : [])].map(rankAt);
  const { sigma, rank } = found.reduce((best, each) => (each.rank > best.rank ? each : best));
  const unknowns = prepared.start.length;
  const gruebler = unknowns - 2 * prepared.joints.length;
  const dof = unknowns - rank;
  return { ok: true, unknowns, equations: 2 * prepared.joints.length, rank, dof, gruebler, overconstrained: dof > gruebler, sigma, problems: [] };
}

export interface SolvedPose {
  ok: boolean;
  q: Record<string, Pose>; // of each body
  residual: number;
  iterations: number;
  sigmaMin: number; // smallest to largest singular value; near 0 at a dead point
  problems: Problem[];
  coordinates: number[];
  jacobian: number[][];
  prepared: Prepared | null;
}

/// How a mechanism stands at its drivers' values, from where it starts.
export function solvePose(model: Mechanism, { start }: { start?: readonly number[] } = {}): SolvedPose {
  const { prepared, problems } = prepare(model);
  const none = { ok: false, residual: NaN, iterations: 0, sigmaMin: NaN, jacobian: [] };
  if (problems.length) return { ...none, q: {}, problems, coordinates: [], prepared: null };
  const named = (q: readonly number[]) => Object.fromEntries(prepared.names.map((name, i) => [name, { x: q[3 * i], y: q[3 * i + 1], theta: q[3 * i + 2] }]));
  const from = start?.length === prepared.start.length ? start : prepared.start;
  const { dof } = mobilityOf(prepared);
  const drivers = prepared.drivers.length;
  if (drivers !== dof) {
    return { ...none, q: named(from), problems: [plain('drivers', 'drivers.count', { drivers, dof })], coordinates: [...from], prepared };
  }
  const { q, residual, iterations } = assembled(prepared, from);
  const jacobian = jacobianOf(prepared, q);
  const sigma = singularValues(jacobian);
  const sigmaMin = sigma.length ? sigma[sigma.length - 1] / sigma[0] : 1;
  const ok = residual <= SOLVED;
  if (!ok) problems.push(plain('no-solution', 'nosolution', { residual: Number(residual.toPrecision(3)) }));
  else if (sigmaMin < 1e-6) problems.push(plain('singular', 'singular', {}, 'warning'));
  return { ok, q: named(q), residual, iterations, sigmaMin, problems, coordinates: q, jacobian, prepared };
}

// ------------------------------------------------------------------------------------------------

export interface Grashof {
  s: number; // shortest and longest length
  l: number;
  grashof: boolean; // some link can turn all the way round
  change: boolean;
  kind: string;
}

export function grashofClass(ground: number, crank: number, coupler: number, rocker: number): Grashof {
  const [s, p, q, l] = [ground, crank, coupler, rocker].sort((a, b) => a - b);
  const grashof = s + l <= p + q + 1e-12;
  const change = Math.abs(s + l - (p + q)) < 1e-12;
  const kind = !grashof ? 'triple' : change ? 'change' : ground === s ? 'dcrank' : crank === s || rocker === s ? 'crankrocker' : 'drocker';
  return { s, l, grashof, change, kind: msg(`wjmotion.loops.kind.${kind}`) };
}

/// The angle at which the coupler pushes the rocker, from 0 (it can't) to π/2 (all goes into turning it).
export function transmissionAngle(
  q: Readonly<Record<string, Pose>>, { coupler = 'coupler', rocker = 'rocker' }: { coupler?: string; rocker?: string } = {},
): number {
  let mu = Math.abs(q[coupler].theta - q[rocker].theta) % (2 * Math.PI);
  if (mu > Math.PI) mu = 2 * Math.PI - mu;
  return mu > Math.PI / 2 ? Math.PI - mu : mu;
}
