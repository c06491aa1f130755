/// Short circuits by the impedance matrix of the buses: a voltage source at the fault, everything else at rest.

import { add, cinvert, div, magnitude, mul, polar, scale, zeros, type Complex, type ComplexMatrix } from './complex';
import { msg } from './messages';
import { branchY, indexOf, type PowerSystem } from './power';
import { problem, type Problem } from './problem';

/**
 * `fault` reads only the diagonal: entry k,k is the impedance seen from bus k into the network.
 * `Z0` is missing when no x0 is given or when its matrix has no inverse.
 */
export interface Zbus {
  idx: Map<string, number>;
  Z1: ComplexMatrix | null; // null: a bus has no source
  Z0?: ComplexMatrix;
  noGround0: string[]; // buses from which no earth-fault current flows
}

export type FaultType = '3ph' | 'll' | 'lg' | 'llg';

/**
 * Tied to a lone bus, it makes Z0 about j1e9, so an 'lg' fault there gives some 3e-9 per unit
 * instead of a singular matrix.
 */
const HUGE = 1e9; // per unit: no way to earth

export function buildZbus(sys: PowerSystem): Zbus {
  const idx = indexOf(sys);
  const n = sys.buses.length;
  const machines = sys.machines ?? [];
  const Y1 = zeros(n);
  // Adds instead of setting, because several branches and machines can meet at one bus.
  const put = (Y: ComplexMatrix, i: number, j: number, y: Complex) => (Y[i][j] = add(Y[i][j], y));
  for (const branch of sys.branches) {
    const [i, j] = [idx.get(branch.from)!, idx.get(branch.to)!];
    // charging and taps hardly matter here, and the standard leaves them out
    const [ff, ft, tf, tt] = branchY({ ...branch, b: 0, tap: 1, shift: 0 });
    put(Y1, i, i, ff);
    put(Y1, i, j, ft);
    put(Y1, j, i, tf);
    put(Y1, j, j, tt);
  }
  // Sources are shorted, so a machine is an impedance to earth: x = 0.1 adds −j10. The branch
  // entries of a row cancel out, so a group of buses without a machine leaves the matrix singular
  // and `Z1` null.
  for (const { bus, r = 0, x } of machines) put(Y1, idx.get(bus)!, idx.get(bus)!, div([1, 0], [r, x]));
  const result: Zbus = { idx, Z1: cinvert(Y1), noGround0: [] };
  // Without any zero-sequence data `Z0` stays away, and `fault` refuses 'lg' and 'llg' but still
  // works out '3ph' and 'll'.
  if (![...sys.branches, ...machines].some(({ x0 }) => x0 !== undefined)) return result;

  const Y0 = zeros(n);
  const joined = sys.buses.map((_, i) => i);
  // Finds the group of a bus and shortens the path on the way. Only branches that pass zero
  // sequence from end to end merge groups.
  const root = (i: number): number => (joined[i] === i ? i : (joined[i] = root(joined[i])));
  const earthed = new Set<number>();
  const toEarth = (i: number, y: Complex) => {
    put(Y0, i, i, y);
    earthed.add(i);
  };
  for (const { from, to, r0 = 0, x0, ground } of sys.branches) {
    // Such a branch is an open gap for the zero sequence.
    if (x0 === undefined || ground === 'none') continue;
    const y = div([1, 0], [r0, x0]);
    const [i, j] = [idx.get(from)!, idx.get(to)!];
    // The impedance goes to earth at one end, and the groups of the two ends stay apart.
    if (ground) toEarth(ground === 'from' ? i : j, y);
    else {
      put(Y0, i, i, y);
      put(Y0, j, j, y);
      put(Y0, i, j, scale(y, -1));
      put(Y0, j, i, scale(y, -1));
      joined[root(i)] = root(j);
    }
  }
  for (const { bus, x0 } of machines) if (x0 !== undefined) toEarth(idx.get(bus)!, [0, -1 / x0]);
  // Has to wait until all branches and machines are in, since a later merge would change the
  // roots.
  const reached = new Set([...earthed].map(root));
  sys.buses.forEach(({ id }, i) => {
    if (reached.has(root(i))) return;
    result.noGround0.push(id);
    // Gives a group without earth a faint path, as its rows would otherwise sum to 0 and leave the
    // whole matrix without an inverse.
    put(Y0, i, i, [0, -1 / HUGE]);
  });
  result.Z0 = cinvert(Y0) ?? undefined;
  return result;
}

interface FaultSpec {
  type: FaultType;
  at: string;
  c?: number;
  zf?: Complex | number;
}

export interface Fault {
  ok: boolean;
  problems: Problem[];
  Ik: number | null; // A
  Ik_pu: number;
  ip: number | null; // A
}

/// The largest phase current; for faults to earth with one line the current to earth.
export function fault(sys: PowerSystem, zb: Zbus, { type, at, c = 1, zf = 0 }: FaultSpec): Fault {
  const no = (code: string, key: string, fills = {}): Fault => ({ ok: false, problems: [problem(code, msg(key, fills), [{ kind: 'bus', id: at }])], Ik: null, Ik_pu: 0, ip: null });
  // The checks run from bus to source to type. Missing `Z0` is looked at only further down, so it
  // never stops '3ph' or 'll'.
  const k = zb.idx.get(at);
  if (k === undefined) return no('fault.bus', 'wjnet.nobus', { id: at });
  if (!zb.Z1) return no('fault.source', 'wjnet.singular', { id: at });
  if (!['3ph', 'll', 'lg', 'llg'].includes(type)) return no('fault.type', 'wjnet.type', { type });
  const Z1 = zb.Z1[k][k];
  const Z0 = zb.Z0?.[k][k];
  // A plain number counts as resistance, in per unit.
  const Zf: Complex = typeof zf === 'number' ? [zf, 0] : zf;
  let pu: number;
  if (type === '3ph') pu = c / magnitude(add(Z1, Zf));
  else if (type === 'll') pu = (Math.sqrt(3) * c) / magnitude(add(scale(Z1, 2), Zf));
  else if (!Z0) return no('fault.zero', 'wjnet.zero');
  else if (type === 'lg') pu = (3 * c) / magnitude(add(add(scale(Z1, 2), Z0), scale(Zf, 3)));
  else {
    // negative and zero sequence lie side by side behind the positive one
    const zero = add(Z0, scale(Zf, 3));
    // `Z1` also serves as the negative-sequence impedance. With Z1 = j0.3 and zero = j0.7 the pair
    // in parallel is j0.21, so I1 is 1 / 0.51 = 1.96; it splits into 1.37 for I2 and 0.59 for I0,
    // both reversed.
    const both = add(Z1, zero);
    const I1 = div([c, 0], add(Z1, div(mul(Z1, zero), both)));
    const I2 = scale(mul(I1, div(zero, both)), -1);
    const I0 = scale(mul(I1, div(Z1, both)), -1);
    const a = polar(1, (2 * Math.PI) / 3);
    const a2 = polar(1, (-2 * Math.PI) / 3);
    // The two faulted phases can differ once resistance comes in, so the larger one counts.
    pu = Math.max(magnitude(add(I0, add(mul(a2, I1), mul(a, I2)))), magnitude(add(I0, add(mul(a, I1), mul(a2, I2)))));
  }
  const { kV } = sys.buses[k];
  // On 10 MVA and 10 kV, 3.33 per unit is 1925 A. Without a `kV` the result is still ok, with only
  // `Ik_pu` filled.
  const Ik = kV ? (pu * sys.MVA * 1000) / (Math.sqrt(3) * kV) : null;
  return { ok: true, problems: [], Ik, Ik_pu: pu, ip: Ik === null ? null : peak(Ik, Z1[0], Z1[1]).ip };
}

/// The highest moment of the current. In meshed networks the factor is raised and then limited (method B).
export function peak(I: number, R: number, X: number, { meshed = false, low = false } = {}): { kappa: number; ip: number } {
  // Runs from 2 without resistance down to 1.02 when R prevails. The floor under X keeps 0 / 0
  // from turning into NaN.
  const plain = 1.02 + 0.98 * Math.exp((-3 * R) / Math.max(X, 1e-300));
  // For R/X = 0.1 the plain factor is 1.75; raised by 1.15 it would be 2.01 and is held at 2, or
  // at 1.8 in low voltage.
  const kappa = meshed ? Math.min(1.15 * plain, low ? 1.8 : 2) : plain;
  return { kappa, ip: kappa * Math.SQRT2 * I };
}

/// The steady current that heats as much in `Tk` seconds: √(m + n) times the first one.
export function thermal(I: number, kappa: number, Tk: number, f: number, n = 1): { m: number; Ith: number } {
  const decay = Math.log(kappa - 1);
  // At kappa = 2 the logarithm is 0 and the fraction 0 / 0; 2 is its limit there. Kappa has to be
  // above 1 for the logarithm to exist.
  const m = Math.abs(decay) < 1e-9 ? 2 : (Math.exp(4 * f * Tk * decay) - 1) / (2 * f * Tk * decay);
  return { m, Ith: I * Math.sqrt(m + n) };
}

/**
 * Adds the factors for peak and heating to what `fault` finds. `f` is not read from `sys`, so a
 * network at 60 Hz needs it passed.
 */
export function iecFault(sys: PowerSystem, zb: Zbus, { type = '3ph', at, c = 1.1, zf = 0, meshed = false, Tk = 1, f = 50 }: Partial<FaultSpec> & { at: string; meshed?: boolean; Tk?: number; f?: number }) {
  const found = fault(sys, zb, { type, at, c, zf });
  if (!found.ok) return found;
  const k = zb.idx.get(at)!;
  const [R, X] = zb.Z1![k][k];
  const { kV } = sys.buses[k];
  const I = found.Ik === null ? null : found.Ik / 1000;
  // Kappa and m don't depend on the current, so without a `kV` the per-unit value merely fills its
  // place, and the results in kA are set to null below.
  const { kappa, ip } = peak(I ?? found.Ik_pu, R, X, { meshed, low: kV !== undefined && kV <= 1 });
  const { m, Ith } = thermal(I ?? found.Ik_pu, kappa, Tk, f, 1);
  return {
    ...found,
    Ik2: I, ip: I === null ? null : ip, ipPu: kappa * Math.SQRT2 * found.Ik_pu, kappa,
    Ib: I, IkSteady: I, // far from generators nothing decays
    Ith: I === null ? null : Ith, m,
    Sk: I === null || !kV ? null : Math.sqrt(3) * kV * I,
    rx: X > 0 ? R / X : Infinity, Zk: [R, X] as Complex, zk: magnitude([R, X]), far: true,
  };
}

export interface FaultRow {
  bus: string;
  type: FaultType;
  Ik: number | null;
  ip: number | null;
  pu: number;
}

/// Every bus in turn, against what its gear breaks (`kA`) and stands (`peakKA`).
export function faultStudy(sys: PowerSystem, { types = ['3ph', 'lg'], c = 1, ratings = {} }: { types?: FaultType[]; c?: number; ratings?: Record<string, { kA: number; peakKA?: number }> } = {}) {
  const zb = buildZbus(sys);
  const rows: FaultRow[] = [];
  const problems: Problem[] = [];
  for (const { id } of sys.buses) {
    const about = [{ kind: 'bus', id }];
    for (const type of types) {
      const { ok, problems: why, Ik, ip, Ik_pu: pu } = fault(sys, zb, { type, at: id, c });
      if (!ok) {
        // 'lg' is among the default types, so a system without zero-sequence data skips it
        // quietly. Other failures are reported.
        if (type !== 'lg' || zb.Z0) problems.push(...why);
        continue;
      }
      rows.push({ bus: id, type, Ik, ip, pu });
      // `hasOwn` keeps a bus id such as "constructor" from finding something inherited.
      const rating = Object.hasOwn(ratings, id) ? ratings[id] : null;
      if (!rating || Ik === null) continue;
      if (Ik / 1000 > rating.kA) {
        // Below 1000 A the message speaks in amperes, so 320 A doesn't shrink to 0.3 kA.
        const amount = Ik >= 1000 ? `${(Ik / 1000).toFixed(1)} kA` : `${Ik.toFixed(0)} A`;
        problems.push(problem('duty.break', msg('wjnet.sc.dutybreak', { id, amount, type, rating: rating.kA }), about, { req: { op: '<=', value: rating.kA * 1000, unit: 'A' }, found: { value: Ik, unit: 'A' } }));
      }
      if (rating.peakKA && ip !== null && ip / 1000 > rating.peakKA) problems.push(problem('duty.peak', msg('wjnet.sc.dutypeak', { id, peak: (ip / 1000).toFixed(1), rating: rating.peakKA }), about));
    }
  }
  return { rows, problems, noGround0: zb.noGround0 };
}

