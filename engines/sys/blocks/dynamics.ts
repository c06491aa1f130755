/// Dynamic blocks, all brought to one of two forms: a difference equation in powers of z⁻¹, or a chain of integrators.

import { tf2ss } from '../control/control';
import { product } from '../control/polynomial';
import type { Params } from './table';

export type Coefficients = { ok: true; b: number[]; a: number[] } | { ok: false; why: 'zero' | 'improper' };

/// The coefficients in powers of z⁻¹, with a[0] = 1, of a fraction in descending powers of z.
export function dtfCoefficients(num: readonly number[], den: readonly number[]): Coefficients {
  const bare = (poly: readonly number[]) => {
    const first = poly.findIndex((value) => value !== 0);
    return first < 0 ? [0] : poly.slice(first);
  };
  const [top, bottom] = [bare(num), bare(den)];
  if (bottom[0] === 0) return { ok: false, why: 'zero' };
  if (top.length > bottom.length) return { ok: false, why: 'improper' };
  const padded = [...new Array<number>(bottom.length - top.length).fill(0), ...top];
  return { ok: true, b: padded.map((value) => value / bottom[0]), a: bottom.map((value) => value / bottom[0]) };
}

export interface Discrete {
  Ts: number;
  b: number[];
  a: number[];
  initial: number; // the first output, of a block that only looks back
}

export interface Continuous {
  a: number[]; // the last state changes by the input and a·x, each other one by the next
  c: number[]; // output = c·x + d·input
  d: number;
  initial: number; // of every state
}

type Why = 'zero' | 'improper' | 'time';

/// The form of a discrete block, or why it has none.
export function discreteOf(type: string, p: Params): Discrete | Why {
  const { Ts, initial = 0, kp, ki, kd, N } = p as Record<string, number>;
  if (!(Ts > 0)) return 'time';
  const fraction = (): [readonly number[], readonly number[]] => {
    switch (type) {
      case 'delay': return [[1], [1, 0]];
      case 'zoh': return [[1], [1]];
      case 'dintegrator': return [[Ts], [1, -1]];
      case 'dpid': return pidOf(kp, ki * Ts, kd / Ts, N * Ts, [1, -1]);
      default: return [p.num as number[], p.den as number[]];
    }
  };
  const found = dtfCoefficients(...fraction());
  return found.ok ? { Ts, b: found.b, a: found.a, initial } : found.why;
}

/// The form of a continuous block, or why it has none.
export function continuousOf(type: string, p: Params): Continuous | Why {
  if (type === 'integrator') return { a: [0], c: [1], d: 0, initial: p.initial as number };
  const { kp, ki, kd, N } = p as Record<string, number>;
  const found = dtfCoefficients(...(type === 'pid' ? pidOf(kp, ki, kd, N, [1, 0]) : ([p.num, p.den] as [number[], number[]])));
  if (!found.ok) return found.why;
  const { A, C, D } = tf2ss({ num: found.b, den: found.a, Ts: 0, delay: 0 });
  return { a: A.at(-1) ?? [], c: C[0], d: D[0][0], initial: 0 };
}

/// kp + ki/x + kd·N·x/(x + N) as one fraction, x being the derivative: s, or z − 1 with the sample time in the factors.
function pidOf(kp: number, ki: number, kd: number, N: number, x: readonly number[]): [number[], number[]] {
  const smooth = [1, x[1] + N]; // x + N
  const terms = [product(product(x, smooth), [kp]), [0, ...product(smooth, [ki])], product(product(x, x), [kd * N])];
  return [terms[0].map((value, i) => value + terms[1][i] + terms[2][i]), product(x, smooth)];
}
