/// Earthquakes on a frame through its modes: the largest answers to a design spectrum, and the answer to a ground motion
/// in time. What modes above the counted ones would add is left out.

import type { ModalAnswer } from './modes';
import { combineArrays, directional, inMm, resample, type AccelerationUnit, type Combination, type Motion } from './spectrum';
import { driftRows, driftVector, floorMotion, type DriftRow, type Story } from './stories';
import type { FrameModel } from './model';

type Modes = Extract<ModalAnswer, { ok: true }>;
export type Axis = 0 | 1;

interface Shared {
  w: number[];
  gamma: number[][];
  ends: Float64Array[];
  drift: number[][];
  motion: [number, number, number][][]; // of each mode and storey
}

function shared(model: Pick<FrameModel, 'nodes'>, { swings }: Modes, stories: readonly Story[]): Shared {
  return {
    w: swings.map(({ omega }) => omega), gamma: swings.map(({ gamma }) => [...gamma]), ends: swings.map(({ ends }) => ends),
    drift: swings.map(({ u }) => driftVector(model, stories, u)), motion: swings.map(({ u }) => stories.map((story) => floorMotion(model, story, u))),
  };
}

export interface SpectrumResult {
  ends: Float64Array; // largest, twelve for each member
  stories: DriftRow[];
  shear: number[]; // N, along each direction
  raised: number[]; // by how much each direction was scaled up
}

export interface SpectrumOptions {
  spectrum: (T: number) => number; // mm/s²
  dirs: readonly Axis[];
  xi?: number;
  method?: Combination;
  rule?: 'srss' | 'percent';
  factor?: number;
  least?: number; // N: the base shear that each direction has at least
}

export function responseSpectrum(model: Pick<FrameModel, 'nodes'>, modes: Modes, stories: readonly Story[], { spectrum, dirs, xi = 0.05, method = 'cqc', rule = 'percent', factor = 0.3, least = 0 }: SpectrumOptions): SpectrumResult {
  const { w, gamma, ends, drift } = shared(model, modes, stories);
  const sum = { ends: [] as Float64Array[], drift: [] as Float64Array[], shear: [] as number[], raised: [] as number[] };
  for (const axis of dirs) {
    const Sa = w.map((omega) => spectrum((2 * Math.PI) / omega));
    const move = w.map((omega, i) => (gamma[i][axis] * Sa[i]) / omega ** 2);
    const times = (arrays: readonly ArrayLike<number>[]) => combineArrays(arrays.map((each, i) => Float64Array.from(each, (value) => value * move[i])), w, { method, xi });
    const shear = combineArrays(w.map((_, i) => [gamma[i][axis] ** 2 * Sa[i]]), w, { method, xi })[0];
    const by = shear > 0 ? Math.max(1, least / shear) : 1;
    sum.shear.push(shear * by);
    sum.raised.push(by);
    sum.ends.push(times(ends).map((value) => value * by));
    sum.drift.push(times(drift).map((value) => value * by));
  }
  return { ends: directional(sum.ends, rule, factor) ?? new Float64Array(), stories: driftRows(stories, directional(sum.drift, rule, factor) ?? []), shear: sum.shear, raised: sum.raised };
}

export interface ShakeOptions {
  motion: Motion;
  unit: AccelerationUnit;
  axis: Axis;
  scale?: number;
  xi?: number;
  h?: number; // s; 0: by the fastest mode
  tail?: number; // s that it swings on
}

export interface ShakeResult {
  dt: number;
  n: number;
  roof: Float64Array; // mm against the ground
  shear: Float64Array; // N
  ends: Float64Array; // largest magnitudes
  stories: DriftRow[]; // largest drifts, not all at one time
}

const MOST_STEPS = 100_000;

/// Each mode swings by itself; between two samples the ground's acceleration is taken as straight, which is exact.
export function* shaking(model: Pick<FrameModel, 'nodes'>, modes: Modes, stories: readonly Story[], { motion, unit, axis, scale = 1, xi = 0.05, h = 0, tail = 2 }: ShakeOptions): Generator<number, ShakeResult> {
  const { w, gamma, ends, drift, motion: moves } = shared(model, modes, stories);
  const fastest = (2 * Math.PI) / Math.max(...w, 1);
  const long = motion.t ? motion.t[motion.t.length - 1] : motion.dt * (motion.a.length - 1);
  const dt = Math.max(h || Math.min(motion.dt, fastest / 10), (long + tail) / MOST_STEPS);
  const { a, n } = resample(motion, dt, { tail });
  const ground = Float64Array.from(a, (value) => value * scale * inMm(unit));
  const q = w.map((omega, i) => swung(ground, dt, omega, xi, gamma[i][axis]));
  yield 0.2;
  const series = (by: readonly number[]) => Float64Array.from({ length: n }, (_, step) => by.reduce((sum, each, i) => sum + each * q[i][step], 0));
  const largest = new Float64Array(ends[0]?.length ?? 0);
  const worst = new Float64Array(drift[0]?.length ?? 0);
  const now = { ends: new Float64Array(largest.length), drift: new Float64Array(worst.length) };
  for (let step = 0; step < n; step++) {
    for (const [into, from, most] of [[now.ends, ends, largest], [now.drift, drift, worst]] as const) {
      into.fill(0);
      from.forEach((each, i) => {
        const by = q[i][step];
        for (let at = 0; at < into.length; at++) into[at] += by * each[at];
      });
      for (let at = 0; at < into.length; at++) most[at] = Math.max(most[at], Math.abs(into[at]));
    }
    if (step % 500 === 499) yield 0.2 + (0.8 * step) / n;
  }
  const top = stories.length - 1;
  return { dt, n, roof: series(moves.map((each) => each[top]?.[axis] ?? 0)), shear: series(w.map((omega, i) => gamma[i][axis] * omega ** 2)), ends: largest, stories: driftRows(stories, worst) };
}

/// One mode under a ground acceleration (Nigam and Jennings).
export function swung(a: ArrayLike<number>, dt: number, w: number, xi: number, gamma: number): Float64Array {
  const out = new Float64Array(a.length);
  const wd = w * Math.sqrt(1 - xi * xi);
  const [e, c, s] = [Math.exp(-xi * w * dt), Math.cos(wd * dt), Math.sin(wd * dt)];
  let [u, v] = [0, 0];
  for (let at = 0; at + 1 < a.length; at++) {
    const [p, q] = [-gamma * a[at], -gamma * a[at + 1]];
    const slope = (q - p) / dt;
    // the part that follows the load, straight in time
    const [k1, k0] = [slope / w ** 2, p / w ** 2 - (2 * xi * slope) / w ** 3];
    const A = u - k0;
    const B = (v - k1 + xi * w * A) / wd;
    u = e * (A * c + B * s) + k0 + k1 * dt;
    v = e * ((B * wd - xi * w * A) * c - (A * wd + xi * w * B) * s) + k1;
    out[at + 1] = u;
  }
  return out;
}
