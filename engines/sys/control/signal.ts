/// Sampled signals: their spectrum, and filters to change it. Frequencies are in Hz, with `fs` samples a second;
/// filters are coefficients in powers of z⁻¹.

import { fourier } from './fourier';
import { complexRoot, minus, over, plus, polyFromRoots, size, times, type Complex } from './polynomial';

/// Windows that are sums of cosines: w = a₀ − a₁·cos + a₂·cos 2 − …
const COSINES: Readonly<Record<string, readonly number[]>> = {
  hann: [0.5, 0.5],
  hamming: [0.54, 0.46],
  blackman: [0.42, 0.5, 0.08],
  'blackman-harris': [0.35875, 0.48829, 0.14128, 0.01168],
  nuttall: [0.3635819, 0.4891775, 0.1365995, 0.0106411],
  'flat-top': [0.21557895, 0.41663158, 0.277263158, 0.083578947, 0.006947368],
};

export const WINDOWS: readonly string[] = ['rectangular', ...Object.keys(COSINES), 'bartlett', 'kaiser'];

/// The modified Bessel function of the first kind and order 0, by its power series.
function besselI0(x: number): number {
  let sum = 1;
  for (let k = 1, term = 1; term > sum * 1e-17; k++) sum += term *= (x / (2 * k)) ** 2;
  return sum;
}

/// The weights of a window; `periodic` ones suit a spectrum, the others a filter. An unknown name gives all ones.
export function window(name: string, N: number, { periodic = false, beta = 8.6 }: { periodic?: boolean; beta?: number } = {}): number[] {
  if (N === 1) return [1];
  const last = periodic ? N : N - 1;
  const cosines = Object.hasOwn(COSINES, name) ? COSINES[name] : null;
  const centre = besselI0(beta);
  return Array.from({ length: N }, (_, n) => {
    const r = (2 * n) / last - 1; // from −1 to 1
    if (cosines) return cosines.reduce((sum, a, k) => sum + (k % 2 ? -a : a) * Math.cos((2 * Math.PI * k * n) / last), 0);
    if (name === 'bartlett') return 1 - Math.abs(r);
    return name === 'kaiser' ? besselI0(beta * Math.sqrt(Math.max(0, 1 - r * r))) / centre : 1;
  });
}

export interface SignalSpectrum {
  f: number[];
  amp: number[]; // the peak of the sine in each bin
  db: number[];
  psd: number[]; // units² / Hz
  df: number;
  window: string;
  coherentGain: number;
  enbw: number; // equivalent noise bandwidth, in bins
}

/// The one-sided spectrum of real samples.
export function spectrum(x: ArrayLike<number>, fs: number, { window: name = 'hann', beta = 8.6 }: { window?: string; beta?: number } = {}): SignalSpectrum {
  const N = x.length;
  const weights = window(name, N, { periodic: true, beta });
  const total = weights.reduce((sum, w) => sum + w, 0);
  const squares = weights.reduce((sum, w) => sum + w * w, 0);
  const { re, im } = fourier(Float64Array.from(weights, (w, i) => w * x[i]), new Float64Array(N));
  const bins = Array.from({ length: N ? Math.floor(N / 2) + 1 : 0 }, (_, k) => k);
  const sides = (k: number) => (k === 0 || 2 * k === N ? 1 : 2);
  const amp = bins.map((k) => (sides(k) * Math.hypot(re[k], im[k])) / total);
  return {
    f: bins.map((k) => (k * fs) / N),
    amp,
    db: amp.map(decibel),
    psd: bins.map((k) => (sides(k) * (re[k] ** 2 + im[k] ** 2)) / (fs * squares)),
    df: fs / N,
    window: name,
    coherentGain: total / N,
    enbw: (N * squares) / total ** 2,
  };
}

const decibel = (gain: number) => 20 * Math.log10(Math.max(gain, 1e-300));

export interface FrequencyResponse {
  f: number[];
  mag: number[];
  db: number[];
  phase: number[]; // radians, as it falls between −π and π
}

function responseAt(b: readonly number[], a: readonly number[], w: number): Complex {
  const value = (list: readonly number[]) => list.reduce<Complex>((sum, c, k) => [sum[0] + c * Math.cos(w * k), sum[1] - c * Math.sin(w * k)], [0, 0]);
  return over(value(b), value(a));
}

/// The response at `n` frequencies from 0 to fs/2, or at the given ones.
export function freqz(b: readonly number[], a: readonly number[], n: number | readonly number[] = 512, fs = 1): FrequencyResponse {
  const f = typeof n === 'number' ? Array.from({ length: Math.max(n, 0) }, (_, i) => (i ? (i * fs) / (2 * (n - 1)) : 0)) : [...n];
  const responses = f.map((each) => responseAt(b, a, (2 * Math.PI * each) / fs));
  const mag = responses.map(size);
  return { f, mag, db: mag.map(decibel), phase: responses.map(([re, im]) => Math.atan2(im, re)) };
}

/// The filtered samples, from rest (transposed direct form II).
export function filter(b: readonly number[], a: readonly number[], x: ArrayLike<number>): number[] {
  const length = Math.max(a.length, b.length);
  const [top, bottom] = [b, a].map((list) => Array.from({ length }, (_, k) => (list[k] ?? 0) / a[0]));
  const state = new Float64Array(length);
  return Array.from(x, (input) => {
    const y = top[0] * input + state[0];
    for (let k = 1; k < length; k++) state[k - 1] = top[k] * input + state[k] - bottom[k] * y;
    return y;
  });
}

// ------------------------------------------------------------------------------------------------

export type FilterType = 'lowpass' | 'highpass' | 'bandpass' | 'bandstop';

export interface FilterDesign {
  ok: boolean;
  problems: ('taps' | 'odd' | 'frequency' | 'order')[];
  b: number[];
  a: number[];
}

/// The edges of the pass or stop band lie in order between 0 and fs/2.
function edgesFit(type: FilterType, fs: number, f1: number, f2: number): boolean {
  const band = type === 'bandpass' || type === 'bandstop';
  return f1 > 0 && f1 < fs / 2 && (!band || (f2 > f1 && f2 < fs / 2));
}

export interface FirOptions {
  type?: FilterType;
  taps?: number;
  fs?: number;
  f1?: number;
  f2?: number; // the upper edge of a band
  window?: string;
  beta?: number;
}

export type FirDesign = FilterDesign & { taps?: number; type?: FilterType; fs?: number };

/// A filter without feedback: the ideal response, cut off by a window.
export function firDesign({ type = 'lowpass', taps = 51, fs = 1, f1 = NaN, f2 = NaN, window: name = 'hamming', beta = 8.6 }: FirOptions): FirDesign {
  const problems: FilterDesign['problems'] = [];
  let N = Math.round(taps);
  if (!(N >= 3)) {
    problems.push('taps');
    N = 3;
  }
  if ((type === 'highpass' || type === 'bandstop') && N % 2 === 0) {
    problems.push('odd'); // with an even number the response at fs/2 would be 0
    N++;
  }
  if (!edgesFit(type, fs, f1, f2)) return { ok: false, problems: [...problems, 'frequency'], b: [1], a: [1] };

  const middle = (N - 1) / 2;
  const low = (f: number, n: number) => {
    const x = (2 * f * (n - middle)) / fs;
    return ((2 * f) / fs) * (x === 0 ? 1 : Math.sin(Math.PI * x) / (Math.PI * x));
  };
  const ideal: Record<FilterType, (n: number) => number> = {
    lowpass: (n) => low(f1, n),
    highpass: (n) => Number(n === middle) - low(f1, n),
    bandpass: (n) => low(f2, n) - low(f1, n),
    bandstop: (n) => Number(n === middle) - (low(f2, n) - low(f1, n)),
  };
  const b = window(name, N, { beta }).map((w, n) => w * ideal[type](n));
  const reference = { lowpass: 0, bandstop: 0, highpass: fs / 2, bandpass: (f1 + f2) / 2 }[type];
  const gain = size(responseAt(b, [1], (2 * Math.PI * reference) / fs));
  return { ok: true, problems, b: b.map((value) => value / gain), a: [1], taps: N, type, fs };
}

export interface Prototype {
  poles: Complex[];
  eps: number; // ripple factor
  gainRef: number; // gain at frequency 0
}

/// An analog low-pass with its edge at 1 rad/s: "chebyshev1", else Butterworth.
export function prototype(family: string, N: number, rippleDb = 1): Prototype {
  const angles = Array.from({ length: N }, (_, k) => (Math.PI * (2 * k + 1)) / (2 * N));
  if (family !== 'chebyshev1') return { poles: angles.map((at) => [-Math.sin(at), Math.cos(at)]), eps: 1, gainRef: 1 };
  const eps = Math.sqrt(10 ** (rippleDb / 10) - 1);
  const mu = Math.asinh(1 / eps) / N;
  return {
    poles: angles.map((at) => [-Math.sinh(mu) * Math.sin(at), Math.cosh(mu) * Math.cos(at)]),
    eps,
    gainRef: N % 2 ? 1 : 1 / Math.sqrt(1 + eps * eps),
  };
}

export interface IirOptions {
  family?: 'butterworth' | 'chebyshev1';
  order?: number; // of the prototype; a band filter has twice as many poles
  type?: FilterType;
  fs?: number;
  f1?: number;
  f2?: number;
  rippleDb?: number;
}

/// A filter with feedback: the prototype's poles moved to the wanted band and, by the bilinear transform, into z.
export function iirDesign({ family = 'butterworth', order = 4, type = 'lowpass', fs = 1, f1 = NaN, f2 = NaN, rippleDb = 1 }: IirOptions): FilterDesign {
  const refused = (problem: 'order' | 'frequency'): FilterDesign => ({ ok: false, problems: [problem], b: [1], a: [1] });
  if (!Number.isInteger(order) || order < 1 || order > 20) return refused('order');
  if (!edgesFit(type, fs, f1, f2)) return refused('frequency');

  const { poles, gainRef } = prototype(family, order, rippleDb);
  const warped = (f: number) => Math.tan((Math.PI * f) / fs); // with s = (z − 1) / (z + 1)
  const [w1, w2] = [warped(f1), warped(f2)];
  const centre = w1 * w2; // squared
  const inverse = (p: Complex) => over([1, 0], p);
  const scaled = (p: Complex, by: number): Complex => [p[0] * by, p[1] * by];
  /// Both solutions of s² − p·s + centre = 0, where a pole of a band comes to lie.
  const split = (p: Complex): Complex[] => {
    const root = complexRoot(minus(times(p, p), [4 * centre, 0]));
    return [scaled(plus(p, root), 0.5), scaled(minus(p, root), 0.5)];
  };
  const moved = {
    lowpass: () => poles.map((p) => scaled(p, w1)),
    highpass: () => poles.map((p) => scaled(inverse(p), w1)),
    bandpass: () => poles.flatMap((p) => split(scaled(p, w2 - w1))),
    bandstop: () => poles.flatMap((p) => split(scaled(inverse(p), w2 - w1))),
  }[type]();
  const toZ = (s: Complex): Complex => over(plus([1, 0], s), minus([1, 0], s));
  const notch = toZ([0, Math.sqrt(centre)]);
  const zeros: Record<FilterType, Complex[]> = { lowpass: [[-1, 0]], highpass: [[1, 0]], bandpass: [[1, 0], [-1, 0]], bandstop: [notch, [notch[0], -notch[1]]] };

  const a = polyFromRoots(moved.map(toZ));
  const b = polyFromRoots(poles.flatMap(() => zeros[type]));
  const reference = { lowpass: 0, bandstop: 0, highpass: Math.PI, bandpass: 2 * Math.atan(Math.sqrt(centre)) }[type];
  const gain = gainRef / size(responseAt(b, a, reference));
  return { ok: true, problems: [], b: b.map((value) => value * gain), a };
}
