/// Runs a diagram in floating point. Discrete blocks change at their sample times; between those and the output
/// times the continuous states are integrated with steps as small as the error asks for.

import { msg } from '../messages';
import { problem, type Problem } from '../problem';
import { compile, type CompiledBlock } from './compile';
import type { Diagram } from './diagram';
import { BLOCKS, CAPS } from './table';

/// What comes in at each input block: a value for all steps, or one for each. A missing one is 0.
export type Inputs = Readonly<Record<string, number | readonly number[]>>;

export interface Simulation {
  ok: boolean;
  t: number[];
  signals: Record<string, number[]>; // each block's value at each time; a sink's is what it receives
  problems: Problem[];
}

export function inputAt(inputs: Inputs, id: string, step: number): number | undefined {
  const given = Object.hasOwn(inputs, id) ? inputs[id] : undefined;
  return typeof given === 'number' ? given : given?.[step];
}

export function simulate(d: Diagram, { tEnd, dt, inputs = {} }: { tEnd: number; dt: number; inputs?: Inputs }): Simulation {
  const { ok, problems, blocks } = compile(d);
  const result: Simulation = { ok: false, t: [], signals: {}, problems };
  const fail = (code: string, fills: Record<string, unknown> = {}) => {
    problems.push(problem(code, 'error', msg(`blockdiagram.m.simulate.${code}`, fills), [{ kind: 'model', id: 'all' }]));
    return result;
  };
  if (!ok) return result;
  const count = Math.round(tEnd / dt) + 1;
  if (!(dt > 0 && tEnd >= 0 && count <= CAPS.steps)) return fail('time', { max: CAPS.steps });

  const run = new Run(blocks);
  const records = blocks.map(() => new Array<number>(count));
  for (let step = 0; step < count; step++) {
    const t = step * dt;
    if (!run.moveTo(t)) return fail('diverged', { t });
    blocks.forEach(({ id, type }, i) => {
      if (type === 'input') run.values[i] = inputAt(inputs, id, step) ?? 0;
    });
    run.sample(t);
    run.values.forEach((value, i) => (records[i][step] = value));
  }
  result.t = Array.from({ length: count }, (_, step) => step * dt);
  result.signals = Object.fromEntries(blocks.map(({ id }, i) => [id, records[i]]));
  return { ...result, ok: true };
}

const NEAR = 1e-9; // of a sample time: moments closer than this are the same
const TOLERANCE = 1e-9;
const MOST_STEPS = 100_000; // between two moments

class Run {
  readonly values: Float64Array;
  readonly #inputs: Float64Array[];
  readonly #memory: Float64Array[]; // of discrete blocks
  readonly #samples: Float64Array; // how many times each discrete block has been due
  readonly #places: number[]; // of each continuous block's states in `#x`
  #x: Float64Array;
  #t = 0;
  #h = Infinity;

  constructor(readonly blocks: readonly CompiledBlock[]) {
    this.values = new Float64Array(blocks.length);
    this.#inputs = blocks.map(({ inputs }) => new Float64Array(inputs.length));
    this.#memory = blocks.map(({ disc }) => {
      const memory = new Float64Array(disc?.a.length ?? 0);
      if (disc) memory[0] = disc.initial;
      return memory;
    });
    this.#samples = new Float64Array(blocks.length);
    let size = 0;
    this.#places = blocks.map(({ cont }) => (size += cont?.a.length ?? 0) - (cont?.a.length ?? 0));
    this.#x = new Float64Array(size);
    blocks.forEach(({ cont }, i) => cont && this.#x.fill(cont.initial, this.#places[i], this.#places[i] + cont.a.length));
  }

  /// Integrates up to a time, with a stop at each sample time on the way; false when the states leave all bounds.
  moveTo(end: number): boolean {
    for (;;) {
      let next = end;
      this.blocks.forEach(({ disc }, i) => {
        if (disc && this.#samples[i] * disc.Ts < next - NEAR * disc.Ts) next = this.#samples[i] * disc.Ts;
      });
      if (!this.#integrate(next)) return false;
      if (next === end) return true;
      this.sample(next);
    }
  }

  /// Works out every block at a time, then lets the discrete ones that are due step on.
  sample(t: number): void {
    const due = this.blocks.map(({ disc }, i) => disc !== undefined && this.#samples[i] * disc.Ts <= t + NEAR * disc.Ts);
    this.#evaluate(t, this.#x, due);
    this.blocks.forEach(({ disc }, i) => {
      if (!disc || !due[i]) return;
      this.#samples[i]++;
      const { a, b } = disc;
      const [memory, u, y] = [this.#memory[i], this.#input(i)[0], this.values[i]];
      for (let k = 1; k < a.length; k++) memory[k - 1] = b[k] * u + (k < a.length - 1 ? memory[k] : 0) - a[k] * y;
    });
  }

  #input(i: number): Float64Array {
    const own = this.#inputs[i];
    this.blocks[i].inputs.forEach((source, port) => (own[port] = source < 0 ? 0 : this.values[source]));
    return own;
  }

  #evaluate(t: number, x: Float64Array, due: readonly boolean[] | null): void {
    this.blocks.forEach(({ type, params, disc, cont }, i) => {
      const { value, group } = BLOCKS[type];
      if (disc) {
        const back = disc.a.length > 1 ? this.#memory[i][0] : 0;
        if (due?.[i]) this.values[i] = disc.b[0] === 0 ? back : disc.b[0] * this.#input(i)[0] + back;
      } else if (cont) {
        const sum = cont.c.reduce((total, c, k) => total + c * x[this.#places[i] + k], 0);
        this.values[i] = cont.d === 0 ? sum : sum + cont.d * this.#input(i)[0];
      } else if (group === 'sink') this.values[i] = this.#input(i)[0];
      else if (value) this.values[i] = value(params, this.#input(i), t);
    });
  }

  #slope(t: number, x: Float64Array): Float64Array {
    this.#evaluate(t, x, null);
    const slope = new Float64Array(x.length);
    this.blocks.forEach(({ cont }, i) => {
      if (!cont?.a.length) return;
      const [from, last] = [this.#places[i], this.#places[i] + cont.a.length - 1];
      for (let k = from; k < last; k++) slope[k] = x[k + 1];
      slope[last] = cont.a.reduce((total, a, k) => total + a * x[from + k], this.#input(i)[0]);
    });
    return slope;
  }

  /// The method of Dormand and Prince (1980), of order 5 with an estimate of order 4.
  #integrate(end: number): boolean {
    if (!this.#x.length) {
      this.#t = end;
      return true;
    }
    for (let steps = 0; this.#t < end; steps++) {
      if (steps > MOST_STEPS) return false;
      const left = end - this.#t;
      const h = this.#h >= left * (1 - 1e-9) ? left : this.#h;
      const slopes: Float64Array[] = [];
      for (const [c, weights] of STAGES) {
        slopes.push(this.#slope(this.#t + c * h, this.#x.map((value, i) => value + h * weighted(weights, slopes, i))));
      }
      const next = this.#x.map((value, i) => value + h * weighted(FIFTH, slopes, i));
      slopes.push(this.#slope(this.#t + h, next));
      const error = next.reduce((most, value, i) => {
        const off = Math.abs(h * weighted(ERROR, slopes, i)) / (TOLERANCE * (1e-3 + Math.max(Math.abs(value), Math.abs(this.#x[i]))));
        return off > most || Number.isNaN(off) ? off : most;
      }, 0);
      if (!Number.isFinite(error) && h < 1e-12 * Math.max(1, Math.abs(this.#t))) return false;
      if (error <= 1) {
        this.#x = next;
        this.#t = h === left ? end : this.#t + h;
      }
      this.#h = h * (Number.isFinite(error) ? Math.min(5, Math.max(0.2, 0.9 * Math.max(error, 1e-10) ** -0.2)) : 0.1);
    }
    return this.#x.every(Number.isFinite);
  }
}

const STAGES: readonly (readonly [at: number, weights: readonly number[]])[] = [
  [0, []],
  [1 / 5, [1 / 5]],
  [3 / 10, [3 / 40, 9 / 40]],
  [4 / 5, [44 / 45, -56 / 15, 32 / 9]],
  [8 / 9, [19372 / 6561, -25360 / 2187, 64448 / 6561, -212 / 729]],
  [1, [9017 / 3168, -355 / 33, 46732 / 5247, 49 / 176, -5103 / 18656]],
];
const FIFTH = [35 / 384, 0, 500 / 1113, 125 / 192, -2187 / 6784, 11 / 84];
const ERROR = [71 / 57600, 0, -71 / 16695, 71 / 1920, -17253 / 339200, 22 / 525, -1 / 40];

const weighted = (weights: readonly number[], slopes: readonly Float64Array[], i: number) =>
  weights.reduce((total, weight, k) => total + weight * slopes[k][i], 0);
