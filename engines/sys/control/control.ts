/// Linear control design for systems with one input and one output: frequency response, state space, pole placement,
/// discretisation, and what a step response tells.

import { msg } from '../messages';
import { expm, identity, matInv, multiply, rank, scaled, sum, type Matrix } from './matrix';
import { over, polyFromRoots, product, rootsOf, size, valueAt, type Complex } from './polynomial';

export interface TransferFunction {
  num: number[]; // the highest power first
  den: number[];
  Ts: number; // sample time in s; 0 for a continuous system
  delay: number; // dead time, s
}

export interface StateSpace {
  A: Matrix; // n × n
  B: Matrix; // n × 1
  C: Matrix; // 1 × n
  D: Matrix; // 1 × 1
  Ts: number;
}

function refuse(key: string): never {
  throw new Error(msg(`blockdiagram.m.control.${key}`));
}

/// A transfer function in s, or in z when it has a sample time.
export function tf(num: number | readonly number[], den: number | readonly number[], Ts = 0, delay = 0): TransferFunction {
  const [top, bottom] = [num, den].map((given) => [given].flat().map(Number));
  if (![...top, ...bottom].every(Number.isFinite) || !bottom.some(Boolean)) refuse('tf_the_denominator_is_zero');
  return { num: leading(top), den: leading(bottom), Ts: Ts > 0 ? Ts : 0, delay: delay > 0 ? delay : 0 };
}

/// Without zeros in front; the last coefficient stays.
function leading(poly: readonly number[]): number[] {
  const first = poly.findIndex((c) => c !== 0);
  return first < 0 ? [0] : poly.slice(first);
}

/// The angular frequencies between which the system does something worth plotting.
export function autoRange({ num, den, Ts, delay }: TransferFunction): { wMin: number; wMax: number } {
  const corners = [...rootsOf(den), ...rootsOf(num)]
    .map((root) => (Ts ? (Math.abs(Math.log(Math.max(size(root), 1e-12))) + Math.abs(Math.atan2(root[1], root[0]))) / Ts : size(root)))
    .filter((w) => w > 1e-9 && w < Infinity);
  let wMin = corners.length ? Math.min(...corners) / 30 : 0.01;
  let wMax = corners.length ? Math.max(...corners) * 30 : 100;
  if (delay) wMax = Math.max(wMax, 20 / delay);
  if (Ts) {
    wMax = Math.PI / Ts;
    wMin = Math.min(wMin, wMax / 1000);
  }
  return { wMin, wMax };
}

export interface Bode {
  w: number[]; // rad/s
  mag: number[];
  magDb: number[];
  phaseDeg: number[]; // without jumps
}

export interface BodeOptions {
  wMin?: number;
  wMax?: number;
  n?: number;
  w?: readonly number[]; // in place of the computed frequencies
}

export function bode(system: TransferFunction, options: BodeOptions = {}): Bode {
  const { num, den, Ts, delay } = system;
  const w = options.w ? [...options.w] : frequencies(system, options);
  const mag: number[] = [];
  const phaseDeg: number[] = [];
  // the phase is followed without the dead time, which may turn it by any amount from one frequency to the next
  let last = phaseAtRest(system);
  for (const each of w) {
    const at: Complex = Ts ? [Math.cos(each * Ts), Math.sin(each * Ts)] : [0, each];
    const response = over(valueAt(num, at), valueAt(den, at));
    const phase = (Math.atan2(response[1], response[0]) * 180) / Math.PI;
    if (Number.isFinite(phase)) last = phase + 360 * Math.round((last - phase) / 360);
    mag.push(size(response));
    phaseDeg.push(last - (each * delay * 180) / Math.PI);
  }
  return { w, mag, magDb: mag.map((gain) => 20 * Math.log10(gain)), phaseDeg };
}

function frequencies(system: TransferFunction, { wMin, wMax, n = 400 }: BodeOptions): number[] {
  const range = autoRange(system);
  const [from, to] = [wMin || range.wMin, wMax || range.wMax];
  return Array.from({ length: n }, (_, i) => (i === n - 1 ? to : from * (to / from) ** (i / (n - 1))));
}

/// The phase in degrees towards frequency 0: a quarter turn back for each integrator, half a turn for a negative gain.
function phaseAtRest({ num, den, Ts }: TransferFunction): number {
  const at = Ts ? 1 : 0;
  const [top, bottom] = [num, den].map((poly) => withoutRoots(poly, at));
  const gain = valueAt(top.poly, [at, 0])[0] / valueAt(bottom.poly, [at, 0])[0];
  return -90 * (bottom.count - top.count) - (gain < 0 ? 180 : 0);
}

function withoutRoots(given: readonly number[], at: number): { poly: readonly number[]; count: number } {
  const least = 1e-12 * Math.max(...given.map(Math.abs));
  let poly = given;
  let count = 0;
  while (poly.length > 1) {
    let carry = 0;
    const divided = poly.map((c) => (carry = carry * at + c)); // synthetic division, whose last entry is the value at the root
    if (Math.abs(divided[divided.length - 1]) > least) break;
    poly = divided.slice(0, -1);
    count++;
  }
  return { poly, count };
}

/// The system in controllable canonical form.
export function tf2ss({ num, den, Ts }: TransferFunction): StateSpace {
  if (num.length > den.length) refuse('tf2ss_the_numerator_has_a');
  const n = den.length - 1;
  const a = den.map((c) => c / den[0]);
  const b = [...new Array<number>(den.length - num.length).fill(0), ...num].map((c) => c / den[0]);
  return {
    A: Array.from({ length: n }, (_, i) => Array.from({ length: n }, (__, j) => (i === n - 1 ? 0 - a[n - j] : Number(j === i + 1)))),
    B: Array.from({ length: n }, (_, i) => [Number(i === n - 1)]),
    C: [Array.from({ length: n }, (_, j) => b[n - j] - a[n - j] * b[0])],
    D: [[b[0]]],
    Ts,
  };
}

/// Back to a transfer function, by the recursion of Faddeev and LeVerrier.
function ss2tf({ A, B, C, D, Ts }: StateSpace): TransferFunction {
  const den = [1];
  const num = [D[0][0]];
  let m = identity(A.length);
  for (let k = 1; k <= A.length; k++) {
    const next = multiply(A, m);
    den.push(-next.reduce((trace, row, i) => trace + row[i], 0) / k);
    num.push(multiply(multiply(C, m), B)[0][0] + D[0][0] * den[k]);
    m = sum(next, scaled(identity(A.length), den[k]));
  }
  return tf(num, den, Ts);
}

export type Placed = { ok: true; K: number[]; poly: number[] } | { ok: false; why: 'count' | 'uncontrollable' };

/// The feedback u = −K·x that gives a system the desired poles, by Ackermann's formula.
export function acker(A: Matrix, B: Matrix, desired: readonly (number | Complex)[]): Placed {
  const n = A.length;
  if (desired.length !== n) return { ok: false, why: 'count' };
  const poly = polyFromRoots(desired);
  const columns: Matrix[] = [];
  for (let column = B; columns.length < n; column = multiply(A, column)) columns.push(column);
  const reach = A.map((_, i) => columns.map((column) => column[i][0]));
  const inverse = matInv(reach);
  if (!inverse || rank(reach) < n) return { ok: false, why: 'uncontrollable' };
  let phi = identity(n);
  for (let k = 1; k <= n; k++) phi = sum(multiply(phi, A), scaled(identity(n), poly[k]));
  return { ok: true, K: multiply([inverse[n - 1]], phi)[0], poly };
}

/// The same system seen at sample times, its input held in between.
export function c2dSs({ A, B, C, D }: StateSpace, Ts: number): StateSpace {
  const n = A.length;
  const held = expm([...A.map((row, i) => [...row, B[i][0]].map((value) => value * Ts)), new Array<number>(n + 1).fill(0)]);
  const copy = (matrix: Matrix) => matrix.map((row) => row.slice());
  return { A: held.slice(0, n).map((row) => row.slice(0, n)), B: held.slice(0, n).map((row) => [row[n]]), C: copy(C), D: copy(D), Ts };
}

/// A continuous system as a sampled one: "zoh" holds its input, anything else is the bilinear transform, which is
/// exact at the angular frequency `prewarp`.
export function c2d(system: TransferFunction, Ts: number, method = 'zoh', prewarp = 0): TransferFunction {
  if (system.Ts) refuse('c2d_the_system_is_already');
  if (system.delay) refuse('c2d_a_delay_is_not');
  if (method === 'zoh') return ss2tf(c2dSs(tf2ss(system), Ts));
  const c = prewarp > 0 ? prewarp / Math.tan((prewarp * Ts) / 2) : 2 / Ts;
  const n = Math.max(system.num.length, system.den.length) - 1;
  const power = (base: readonly number[], k: number) => Array.from({ length: k }, () => base).reduce<number[]>(product, [1]);
  const moved = (poly: readonly number[]) => {
    const result = new Array<number>(n + 1).fill(0);
    poly.forEach((p, i) => {
      const k = poly.length - 1 - i;
      product(power([1, -1], k), power([1, 1], n - k)).forEach((value, j) => (result[j] += p * c ** k * value));
    });
    return result;
  };
  const [num, den] = [moved(system.num), moved(system.den)];
  return tf(num.map((value) => value / den[0]), den.map((value) => value / den[0]), Ts);
}

export interface StepInfo {
  final: number;
  riseTime: number; // from 10 % to 90 % of the final value
  peak: number;
  peakTime: number;
  overshoot: number; // percent
  settlingTime: number;
}

/// The figures of a sampled step response; NaN where it has none.
export function stepInfo(t: readonly number[], y: readonly number[], { final = y.at(-1) ?? NaN, band = 0.02 }: { final?: number; band?: number } = {}): StepInfo {
  const crossing = (level: number) => {
    const i = y.findIndex((value, at) => at > 0 && value !== y[at - 1] && (y[at - 1] - level) * (value - level) <= 0);
    return i < 0 ? NaN : t[i - 1] + ((t[i] - t[i - 1]) * (level - y[i - 1])) / (y[i] - y[i - 1]);
  };
  const sign = final < 0 ? -1 : 1;
  const top = y.reduce((best, value, i) => (value * sign > y[best] * sign ? i : best), 0);
  const outside = y.findLastIndex((value) => Math.abs(value - final) > band * Math.abs(final));
  return {
    final,
    riseTime: crossing(0.9 * final) - crossing(0.1 * final),
    peak: y[top],
    peakTime: t[top],
    overshoot: final === 0 ? NaN : Math.max(0, ((y[top] - final) / final) * 100),
    settlingTime: outside < 0 ? 0 : (t[outside + 1] ?? NaN),
  };
}
