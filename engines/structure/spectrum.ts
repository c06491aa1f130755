/// Design spectra, ground motions, and how the answers of many modes make one.

export const G_MM = 9806.65; // mm/s²
export type AccelerationUnit = 'g' | 'ms2' | 'mms2';
export const inMm = (unit: AccelerationUnit): number => (unit === 'g' ? G_MM : unit === 'mms2' ? 1 : 1000);

/// Sa(T) in mm/s², straight between the rows. Nothing when no row can be used.
export function spectrumFn({ rows, unit = 'g' }: { rows: readonly (readonly [T: number, Sa: number])[]; unit?: AccelerationUnit }): ((T: number) => number) | undefined {
  // Rows with a negative or non-finite number are dropped and the rest put in order of period,
  // because the search below takes the first row at or beyond T.
  const used = rows.filter(([T, Sa]) => Number.isFinite(T) && Number.isFinite(Sa) && T >= 0 && Sa >= 0).sort((a, b) => a[0] - b[0]);
  if (!used.length) return undefined;
  const by = inMm(unit);
  return (T) => {
    // Below the first row its value holds. The test is turned round so that a T that is NaN ends
    // here too and not in the search.
    if (!(T > used[0][0])) return by * used[0][1];
    const at = used.findIndex(([to]) => T <= to);
    if (at < 0) return by * used[used.length - 1][1];
    const [[t0, s0], [t1, s1]] = [used[at - 1], used[at]];
    // With rows (0, 0.4) and (0.2, 1), T = 0.1 lies halfway and gives 0.7 before the unit is
    // applied. Beyond the last row its value holds, as it does before the first.
    return by * (s0 + (t1 > t0 ? (T - t0) / (t1 - t0) : 1) * (s1 - s0));
  };
}

/// ASCE 7, 11.4.6, in g.
export function asceSpectrum(SDS: number, SD1: number, by = 1, TL = 8): [number, number][] {
  const Ts = SD1 / SDS;
  // The curve SD1 / T is sampled at growing steps, since straight lines between the points must
  // follow it closely where it bends most. Points at or past TL are left to the next branch, so
  // the periods stay ascending.
  const falling = [1, 1.15, 1.35, 1.6, 2, 2.5, 3.2, 4, 5, 6.5, 8, 10].map((f) => f * Ts).filter((T) => T < TL);
  // With SDS = 1, SD1 = 0.6 and TL = 8, the plateau runs from 0.12 to 0.6 s; Sa is 0.075 at 8 s
  // and, falling with the square, 0.01875 at 16 s.
  return [[0, 0.4 * SDS], [0.2 * Ts, SDS], ...falling.map((T): [number, number] => [T, SD1 / T]), ...[1, 1.25, 1.6, 2].map((f): [number, number] => [f * TL, (SD1 * TL) / (f * TL) ** 2])].map(([T, Sa]) => [T, Sa * by]);
}

/// How much two modes swing together (Der Kiureghian), from the ratio of their frequencies.
export const ccqc = (r: number, xi: number): number => (8 * xi * xi * (1 + r) * r ** 1.5) / ((1 - r * r) ** 2 + 4 * xi * xi * r * (1 + r) ** 2);

export const COMBINATIONS = ['cqc', 'srss', 'tenpct', 'abs'] as const;
export type Combination = (typeof COMBINATIONS)[number];
interface Combining {
  method?: Combination;
  xi?: number;
}

export const combine = (values: readonly number[], w: readonly number[], options: Combining = {}): number => combineArrays(values.map((value) => [value]), w, options)[0];

/**
 * `V` holds one array per mode, `w` the frequencies in the same order. The first array sets the
 * length of the answer, so the others must reach as far; no modes give an empty array.
 */
export function combineArrays(V: readonly ArrayLike<number>[], w: readonly number[], { method = 'cqc', xi = 0.05 }: Combining = {}): Float64Array {
  const out = new Float64Array(V[0]?.length ?? 0);
  const pairs = V.flatMap((_, i) => V.slice(i + 1).flatMap((__, k) => {
    const j = i + 1 + k;
    // Only pairs that count are kept, worked out once for all places. For 'srss' and 'abs' none
    // remain. 'tenpct' measures against the lower frequency: 10 and 11 are still a pair.
    const by = method === 'cqc' ? ccqc(w[j] / w[i], xi) : method === 'tenpct' && Math.abs(w[j] - w[i]) <= 0.1 * Math.min(w[i], w[j]) ? 1 : 0;
    // Doubled, as each pair is listed once but stands in the sum as i, j and as j, i.
    return by ? [{ i, j, by: 2 * by }] : [];
  }));
  for (let at = 0; at < out.length; at++) {
    let sum = 0;
    if (method === 'abs') for (const v of V) sum += Math.abs(v[at]);
    else {
      for (const v of V) sum += v[at] * v[at];
      // Signs matter for 'cqc' and not for 'tenpct'. Modes of 3 and -4 at frequencies 10 and 11
      // give 5 by 'srss', 7 by 'tenpct' and about 3.5 by 'cqc' with 5 % damping.
      for (const { i, j, by } of pairs) sum += by * (method === 'tenpct' ? Math.abs(V[i][at] * V[j][at]) : V[i][at] * V[j][at]);
      // Modes that cancel can leave a sum a hair below zero by rounding, whose root would be NaN.
      sum = Math.sqrt(Math.max(0, sum));
    }
    out[at] = sum;
  }
  return out;
}

/// Directions together: the worst of each with a part of the others, or by squares.
export function directional(R: readonly ArrayLike<number>[], rule: 'srss' | 'percent' = 'percent', factor = 0.3): Float64Array | undefined {
  if (!R.length) return undefined;
  return Float64Array.from({ length: R[0].length }, (_, at) => {
    const all = R.map((each) => each[at]);
    if (rule === 'srss') return Math.hypot(...all);
    const sum = all.reduce((a, b) => a + b, 0);
    // Each direction leads once. 10, 5 and 2 with 0.3 give 12.1, 8.6 and 6.5, so 12.1. No absolute
    // value is taken, so magnitudes should come in.
    return Math.max(...all.map((each) => each + factor * (sum - each)));
  });
}

/**
 * Where `t` is given, `resample` goes by it and leaves `dt` aside.
 */
export interface Motion {
  dt: number; // s
  a: ArrayLike<number>;
  t?: readonly number[]; // its own times, where they are uneven
}

export function resample({ dt, a, t }: Motion, h: number, { tail = 0 } = {}): Motion & { n: number } {
  const last = a.length - 1;
  const T = t ? t[last] : last * dt;
  // The small addition keeps the last sample when a whole quotient comes out just short: 0.3 / 0.1
  // is 2.9999999999999996. The 1 counts the sample at time 0.
  const n = Math.floor((T + tail) / h + 1e-9) + 1;
  let lo = 0;
  const out = Float64Array.from({ length: n }, (_, i) => {
    const x = i * h;
    // At the end itself the last value is kept, within rounding; in the tail after it the ground
    // is at rest.
    if (x >= T) return x - T < 1e-9 * Math.max(T, 1) ? a[last] : 0;
    if (t) {
      // `lo` only moves forward, which works because x grows from sample to sample. It stops one
      // short of the last so that `lo + 1` exists.
      while (lo < last - 1 && t[lo + 1] <= x) lo++;
      return a[lo] + ((a[lo + 1] - a[lo]) * (x - t[lo])) / (t[lo + 1] - t[lo] || 1);
    }
    const k = Math.min(last - 1, Math.floor(x / dt));
    return a[k] + (a[k + 1] - a[k]) * (x / dt - k);
  });
  return { dt: h, a: out, n };
}

export const SHAKES = ['sine', 'pulse-half-sine', 'pulse-rect'] as const;
export type Shake = (typeof SHAKES)[number];

export function syntheticMotion(kind: Shake, { amp = 1, f = 1, cycles = 10, dur = 0.5, dt = 0.005 } = {}): Motion {
  const whole = kind === 'sine' ? Math.max(1, cycles) / f : dur;
  const n = Math.round(whole / dt) + 1;
  // The rectangular pulse ends on a zero, so that it comes down within its last step.
  const at = (i: number) => (kind === 'sine' ? Math.sin(2 * Math.PI * f * i * dt) : kind === 'pulse-half-sine' ? Math.sin((Math.PI * i * dt) / dur) : i < n - 1 ? 1 : 0);
  return { dt, a: Float64Array.from({ length: n }, (_, i) => amp * at(i)) };
}

export const MOST_SAMPLES = 200_000;

/// A record as text: accelerations in rows, with the step in its head as PEER writes it or given; or times beside them.
export function parseGroundMotion(text: string, { dt = 0.01 } = {}): { ok: true; motion: Motion; n: number } | { ok: false; error: 'empty' | 'long' | 'times' } {
  const step = /\bDT\s*=\s*([\d.]+(?:e[-+]?\d+)?)/i.exec(text)?.[1];
  const rows = text.split(/\r?\n/).flatMap((line) => {
    const words = line.trim().split(/[\s,;]+/).filter(Boolean);
    const numbers = words.map(Number);
    return numbers.length && numbers.every(Number.isFinite) ? [numbers] : [];
  });
  if (!rows.length) return { ok: false, error: 'empty' };
  // Two columns count as times and values only if no step was found in the text and the first
  // column rises from row to row. Otherwise all numbers are read on, row after row, as
  // accelerations.
  const paired = !step && rows.length > 2 && rows.every((row) => row.length === 2) && rows.every(([t], at) => !at || t > rows[at - 1][0]);
  const a = paired ? rows.map(([, value]) => value) : rows.flat();
  if (a.length < 2) return { ok: false, error: 'empty' };
  if (a.length > MOST_SAMPLES) return { ok: false, error: 'long' };
  if (!paired) return { ok: true, motion: { dt: step ? Number(step) : dt, a }, n: a.length };
  const t = rows.map(([time]) => time - rows[0][0]);
  const even = t[1];
  // The slack grows with the count, as a rounded first step adds up: at a step of 0.01 s, sample
  // 100 may be off by 0.001 s.
  const uniform = t.every((time, at) => Math.abs(time - at * even) <= 1e-3 * even * Math.max(1, at));
  return { ok: true, motion: uniform ? { dt: even, a } : { dt: t[t.length - 1] / (t.length - 1), a, t }, n: a.length };
}
