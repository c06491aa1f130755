/// Whether generators stay in step through a fault: each machine is a constant voltage behind its transient reactance,
/// loads are admittances, and the network shrinks to the machines alone.

import { add, argument, cinvert, conjugate, div, magnitude, mul, polar, scale, sub, type Complex, type ComplexMatrix } from './complex';
import { msg } from './messages';
import { buildYbus, indexOf, type LoadFlow, type PowerSystem } from './power';
import { problem, type Problem } from './problem';

/**
 * Builds the admittance matrix with the loads folded in, leaving out the branches named in `skip`.
 * `idx` gives each bus id its row. The caller's `sys` stays as it was, as the branch list is
 * filtered into a copy.
 */
export function networkY(sys: PowerSystem, lf: LoadFlow, skip: ReadonlySet<string> = new Set()): { Y: ComplexMatrix; idx: Map<string, number> } {
  const { G, B, idx } = buildYbus({ ...sys, branches: sys.branches.filter(({ id }) => !skip.has(id)) });
  const Y = G.map((row, i) => row.map((g, j): Complex => [g, B[i][j]]));
  sys.buses.forEach(({ id, Pd = 0, Qd = 0 }, i) => {
    // A load becomes the admittance that draws the same power at the voltage of the load flow,
    // conj(S)/V²: 0.9 at V = 0.95 gives about 0.997. From then on its power falls with the square
    // of the voltage.
    if (Pd || Qd) Y[i][i] = add(Y[i][i], scale([Pd, -Qd], 1 / lf.buses[id].V ** 2));
  });
  return { Y, idx };
}

interface Inner {
  k: number; // index of its bus
  y: Complex; // between its inner voltage and the bus
}

/// The matrix between the machines' inner voltages. A solid fault (no `zf`) takes its bus away.
export function reduce(Y: readonly (readonly Complex[])[], mach: readonly Inner[], faultBus = -1, zf?: Complex): ComplexMatrix | null {
  // The diagonal is changed below, and the caller reduces the same `Y` both with and without the
  // fault, so the rows are copied.
  const whole = Y.map((row) => [...row]);
  for (const { k, y } of mach) whole[k][k] = add(whole[k][k], y);
  if (faultBus >= 0 && zf) whole[faultBus][faultBus] = add(whole[faultBus][faultBus], div([1, 0], zf));
  // A solid fault holds its bus at zero volts, so its row and column drop out. With `zf` the bus
  // stays and only gains a shunt.
  const left = whole.flatMap((_, i) => (i === faultBus && !zf ? [] : [i]));
  const inverse = cinvert(left.map((i) => left.map((j) => whole[i][j])));
  if (!inverse) return null;
  // Taking a bus away shifts those after it: with bus 1 of three gone, bus 2 sits at place 1 of
  // the inverse.
  const place = new Map(left.map((bus, at) => [bus, at]));
  return mach.map((a, i) =>
    mach.map((b, j): Complex => {
      const own: Complex = i === j ? a.y : [0, 0];
      const [p, q] = [place.get(a.k), place.get(b.k)];
      // A machine on the solidly faulted bus has no place in the inverse. It sees only its own
      // reactance to zero volts, so it delivers no real power and takes no part with the others.
      return p === undefined || q === undefined ? own : sub(own, mul(mul(a.y, inverse[p][q]), b.y));
    }),
  );
}

export interface FaultCase {
  bus: string;
  trip?: string[]; // branches that open with the fault
  zf?: Complex;
  tEnd?: number; // s after the clearing
  /**
   * Upper limit of the step in seconds; each stage shortens it to end exactly on time.
   */
  dt?: number;
}

export type StabilityRun = { ok: false; problems: Problem[] } | { ok: true; stable: boolean; t: number[]; angles: number[][] }; // radians, by machine

const OUT = Math.PI; // between two machines

export function transientStability(sys: PowerSystem, lf: LoadFlow, { bus, trip = [], zf, tEnd = 3, dt = 0.002, clear }: FaultCase & { clear: number }): StabilityRun {
  const idx = indexOf(sys);
  const at = idx.get(bus);
  if (at === undefined) return { ok: false, problems: [problem('stability.bus', msg('wjnet.nobus', { id: bus }))] };
  const machines = (sys.machines ?? []).filter(({ H }) => H !== undefined && H > 0);
  if (!machines.length || !lf.ok) return { ok: false, problems: lf.ok ? [problem('stability.machine', msg('wjnet.nomachine'))] : lf.problems };
  const speed = 2 * Math.PI * (sys.f ?? 50);
  // Finds the constant voltage behind the reactance from the load flow; `x` serves where `xd1` is
  // not given.
  const inner = machines.map(({ bus: own, x, xd1 = x }) => {
    const { V, angle, P, Q } = lf.buses[own];
    const { Pd = 0, Qd = 0 } = sys.buses[idx.get(own)!];
    const volts = polar(V, angle);
    const shared = machines.filter((each) => each.bus === own).length;
    // Adding the bus's load to its net injection gives what its machines generate, split equally:
    // P = 0.4 with Pd = 0.2 and two machines is 0.3 each.
    const current = conjugate(div(scale([P + Pd, Q + Qd], 1 / shared), volts));
    return { k: idx.get(own)!, y: div([1, 0], [0, xd1]), E: add(volts, mul([0, xd1], current)) };
  });
  const before = networkY(sys, lf).Y;
  // Before, during and after the fault. Branches in `trip` still conduct during the fault and open
  // only at the clearing.
  const stages = [reduce(before, inner), reduce(before, inner, at, zf), reduce(networkY(sys, lf, new Set(trip)).Y, inner)];
  if (stages.some((each) => !each)) return { ok: false, problems: [problem('stability.network', msg('wjnet.singular', { id: bus }))] };
  const size = inner.map(({ E }) => magnitude(E));
  const powers = (Y: ComplexMatrix, angle: readonly number[]) =>
    size.map((E, i) => size.reduce((sum, F, j) => sum + E * F * (Y[i][j][0] * Math.cos(angle[i] - angle[j]) + Y[i][j][1] * Math.sin(angle[i] - angle[j])), 0));
  let angle = inner.map(({ E }) => argument(E));
  let slip = inner.map(() => 0);
  // The electrical power before the fault stands for the mechanical power, held constant, so the
  // machines start in balance.
  const given = powers(stages[0]!, angle);
  const t = [0];
  const angles = [angle];
  // Swing equation, in rad/s²: at 50 Hz, H = 5 and a surplus of 0.1 give 314.16 · 0.1 / 10 ≈ 3.14.
  // An infinite H keeps its angle.
  const push = (Y: ComplexMatrix, a: readonly number[]) => powers(Y, a).map((P, i) => (machines[i].H === Infinity ? 0 : (speed * (given[i] - P)) / (2 * machines[i].H!)));
  const move = (from: readonly number[], by: readonly number[], much: number) => from.map((each, i) => each + by[i] * much);
  /// One step of Runge and Kutta.
  const step = (Y: ComplexMatrix, h: number) => {
    const a1 = push(Y, angle);
    const s2 = move(slip, a1, h / 2);
    const a2 = push(Y, move(angle, slip, h / 2));
    const s3 = move(slip, a2, h / 2);
    const a3 = push(Y, move(angle, s2, h / 2));
    const s4 = move(slip, a3, h);
    const a4 = push(Y, move(angle, s3, h));
    // The angle must move before `slip` is replaced, as its first slope is the old slip. Both
    // lines make new arrays, so those already in `angles` keep their values.
    angle = angle.map((each, i) => each + (h / 6) * (slip[i] + 2 * s2[i] + 2 * s3[i] + s4[i]));
    slip = slip.map((each, i) => each + (h / 6) * (a1[i] + 2 * a2[i] + 2 * a3[i] + a4[i]));
    t.push(t[t.length - 1] + h);
    angles.push(angle);
  };
  for (const [Y, long] of [[stages[1]!, clear], [stages[2]!, tEnd]] as const) {
    // The small amount taken off keeps a rounding error from adding a step. A clearing time of 0
    // gives no steps, and the run goes straight to the network after the fault.
    const steps = Math.ceil(long / dt - 1e-9);
    for (let i = 0; i < steps; i++) {
      step(Y, long / steps);
      // The spread over all machines counts, not the angle itself; a single machine therefore has
      // a spread of 0.
      if (Math.max(...angle) - Math.min(...angle) > OUT) return { ok: true, stable: false, t, angles };
    }
  }
  return { ok: true, stable: true, t, angles };
}

export type Clearing = { ok: false; problems: Problem[] } | { ok: true; cct: number | null; stableAt: number | null; unstableAt: number | null };

/// The longest fault that the machines survive; null when they survive every one that was tried.
export function criticalClearingTime(sys: PowerSystem, lf: LoadFlow, opts: FaultCase, { lo = 0, hi = 2, tol = 1e-3 } = {}): Clearing {
  const run = (clear: number) => transientStability(sys, lf, { ...opts, clear });
  const first = run(lo);
  if (!first.ok) return first;
  if (!first.stable) return { ok: true, cct: 0, stableAt: null, unstableAt: lo };
  const last = run(hi);
  if (last.ok && last.stable) return { ok: true, cct: null, stableAt: hi, unstableAt: null };
  let [a, b] = [lo, hi];
  // `a` is a time that was survived and `b` one that was not. The default range of 2 s takes 11
  // halvings to come under 1e-3. This relies on longer faults being no easier to survive.
  while (b - a > tol) {
    const middle = (a + b) / 2;
    const each = run(middle);
    if (each.ok && each.stable) a = middle;
    else b = middle;
  }
  // The survived end is reported, so the answer lies on the short side by at most `tol`.
  return { ok: true, cct: a, stableAt: a, unstableAt: b };
}
