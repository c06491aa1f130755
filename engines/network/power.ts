/// AC power systems in per unit: the admittance matrix, the load flow by Newton's method, and what a feeder loses.

import { add, conjugate, div, polar, type Complex } from './complex';
import { msg } from './messages';
import { problem, type Problem } from './problem';

export interface Bus {
  id: string;
  kV?: number;
  kind?: 'slack' | 'pv' | 'pq';
  V?: number; // held by a slack or pv bus
  Pd?: number; // load
  Qd?: number;
  Pg?: number; // generation
  Gs?: number; // shunt to earth
  Bs?: number;
}

export interface Branch {
  id: string;
  from: string;
  to: string;
  r: number;
  x: number;
  b?: number; // line charging, of the whole line
  tap?: number; // turns ratio at the "from" end
  shift?: number; // degrees
  /// Zero sequence. `ground` says at which end a transformer gives it a way to earth; it then passes nothing on.
  r0?: number;
  x0?: number;
  ground?: 'from' | 'to' | 'none';
}

export interface Machine {
  id: string;
  bus: string;
  r?: number;
  x: number; // subtransient
  x0?: number; // with its neutral earthed
  xd1?: number; // transient, for the stability study
  H?: number; // s on the system's base; Infinity for a network that nothing moves
}

export interface PowerSystem {
  MVA: number;
  f?: number; // Hz
  buses: Bus[];
  branches: Branch[];
  machines?: Machine[];
}

export const indexOf = ({ buses }: PowerSystem): Map<string, number> => new Map(buses.map(({ id }, at) => [id, at]));

/// What a branch adds to the matrix: from-from, from-to, to-from, to-to.
export function branchY({ r, x, b = 0, tap = 1, shift = 0 }: Branch): [Complex, Complex, Complex, Complex] {
  const series = div([1, 0], [r, x]);
  const ratio = polar(tap, (shift * Math.PI) / 180);
  const own = add(series, [0, b / 2]);
  const minus: Complex = [-series[0], -series[1]];
  return [div(own, [tap * tap, 0]), div(minus, conjugate(ratio)), div(minus, ratio), own];
}

export function buildYbus(sys: PowerSystem): { G: number[][]; B: number[][]; idx: Map<string, number>; branches: Map<string, [Complex, Complex, Complex, Complex]> } {
  const idx = indexOf(sys);
  const matrix = () => sys.buses.map(() => new Array<number>(sys.buses.length).fill(0));
  const G = matrix();
  const B = matrix();
  const put = (i: number, j: number, [g, b]: Complex) => {
    G[i][j] += g;
    B[i][j] += b;
  };
  sys.buses.forEach(({ Gs = 0, Bs = 0 }, i) => put(i, i, [Gs, Bs]));
  const branches = new Map(sys.branches.map((branch) => {
    const four = branchY(branch);
    const [i, j] = [idx.get(branch.from)!, idx.get(branch.to)!];
    put(i, i, four[0]);
    put(i, j, four[1]);
    put(j, i, four[2]);
    put(j, j, four[3]);
    return [branch.id, four];
  }));
  return { G, B, idx, branches };
}

export interface LoadFlow {
  ok: boolean;
  problems: Problem[];
  iterations: number;
  buses: Record<string, { V: number; angle: number; P: number; Q: number }>; // radians; what the bus puts into the network
  loss: number;
}

/// Buses without a voltage of their own give what their load takes; the slack bus gives the rest.
export function loadFlow(sys: PowerSystem, { tol = 1e-9, maxIter = 30 } = {}): LoadFlow {
  const failed = (why: Problem): LoadFlow => ({ ok: false, problems: [why], iterations: 0, buses: {}, loss: 0 });
  const { buses } = sys;
  const slack = buses.findIndex(({ kind }) => kind === 'slack');
  if (slack < 0) return failed(problem('flow.slack', msg('wjnet.noslack')));
  const { G, B } = buildYbus(sys);
  const V = buses.map(({ V: held = 1, kind }) => (kind === 'slack' || kind === 'pv' ? held : 1));
  const angle = buses.map(() => 0);
  const angles = buses.flatMap((_, i) => (i === slack ? [] : [i]));
  const volts = buses.flatMap(({ kind }, i) => (kind === 'slack' || kind === 'pv' ? [] : [i]));
  const power = () => {
    const P = buses.map(() => 0);
    const Q = buses.map(() => 0);
    for (let i = 0; i < V.length; i++) {
      for (let j = 0; j < V.length; j++) {
        if (!G[i][j] && !B[i][j]) continue;
        const [cos, sin] = [Math.cos(angle[i] - angle[j]), Math.sin(angle[i] - angle[j])];
        P[i] += V[i] * V[j] * (G[i][j] * cos + B[i][j] * sin);
        Q[i] += V[i] * V[j] * (G[i][j] * sin - B[i][j] * cos);
      }
    }
    return { P, Q };
  };
  for (let step = 0; step <= maxIter; step++) {
    const { P, Q } = power();
    const wrong = [...angles.map((i) => (buses[i].Pg ?? 0) - (buses[i].Pd ?? 0) - P[i]), ...volts.map((i) => -(buses[i].Qd ?? 0) - Q[i])];
    if (Math.max(0, ...wrong.map(Math.abs)) < tol) {
      return {
        ok: true, problems: [], iterations: step,
        buses: Object.fromEntries(buses.map(({ id }, i) => [id, { V: V[i], angle: angle[i], P: P[i], Q: Q[i] }])),
        loss: P.reduce((sum, each) => sum + each, 0),
      };
    }
    if (!wrong.every(Number.isFinite)) break;
    const derive = (of: 'P' | 'Q', i: number, by: 'angle' | 'V', j: number): number => {
      const [cos, sin] = [Math.cos(angle[i] - angle[j]), Math.sin(angle[i] - angle[j])];
      const forP = G[i][j] * sin - B[i][j] * cos;
      const forQ = G[i][j] * cos + B[i][j] * sin;
      if (i !== j) return of === 'P' ? (by === 'angle' ? V[i] * V[j] * forP : V[i] * forQ) : by === 'angle' ? -V[i] * V[j] * forQ : V[i] * forP;
      if (of === 'P') return by === 'angle' ? -Q[i] - B[i][i] * V[i] ** 2 : P[i] / V[i] + G[i][i] * V[i];
      return by === 'angle' ? P[i] - G[i][i] * V[i] ** 2 : Q[i] / V[i] - B[i][i] * V[i];
    };
    const unknowns = [...angles.map((i) => ['angle', i] as const), ...volts.map((i) => ['V', i] as const)];
    const rows = [...angles.map((i) => ['P', i] as const), ...volts.map((i) => ['Q', i] as const)];
    const change = solveLinear(rows.map(([of, i]) => unknowns.map(([by, j]) => derive(of, i, by, j))), wrong);
    if (!change) break;
    unknowns.forEach(([of, i], at) => ((of === 'V' ? V : angle)[i] += change[at]));
  }
  return failed(problem('flow.converge', msg('wjnet.noconverge', { n: maxIter })));
}

/// Null when the system is singular, judged against its own size.
export function solveLinear(A: readonly (readonly number[])[], b: readonly number[]): number[] | null {
  const n = b.length;
  const rows = A.map((row, i) => [...row, b[i]]);
  const threshold = Math.max(1e-300, ...A.map((row) => Math.max(...row.map(Math.abs)))) * 1e-14;
  for (let at = 0; at < n; at++) {
    let pivot = at;
    for (let i = at + 1; i < n; i++) if (Math.abs(rows[i][at]) > Math.abs(rows[pivot][at])) pivot = i;
    if (!(Math.abs(rows[pivot][at]) > threshold)) return null;
    [rows[at], rows[pivot]] = [rows[pivot], rows[at]];
    for (let i = at + 1; i < n; i++) {
      const factor = rows[i][at] / rows[at][at];
      if (factor) for (let j = at; j <= n; j++) rows[i][j] -= factor * rows[at][j];
    }
  }
  const x = new Array<number>(n).fill(0);
  for (let i = n - 1; i >= 0; i--) {
    let rest = rows[i][n];
    for (let j = i + 1; j < n; j++) rest -= rows[i][j] * x[j];
    x[i] = rest / rows[i][i];
  }
  return x;
}

/// The impedance that is 1 per unit, in ohms.
export const zBase = (kV: number, MVA: number): number => kV ** 2 / MVA;
export const ohmToPu = (z: number, kV: number, MVA: number): number => z / zBase(kV, MVA);
export const puToOhm = (z: number, kV: number, MVA: number): number => z * zBase(kV, MVA);

/// Of a three-phase feeder, between its lines.
export function voltageDrop({ R, X, I, pf, kV }: { R: number; X: number; I: number; pf: number; kV?: number }): { approx: number; percent: number | null } {
  const approx = Math.sqrt(3) * I * (R * pf + X * Math.sin(Math.acos(pf)));
  return { approx, percent: kV ? (100 * approx) / (kV * 1000) : null };
}

