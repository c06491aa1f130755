/// The blocks of a diagram. A static block gives its value from its inputs and the time; what it computes here and
/// what it says in C stand side by side, since the two must agree. Dynamic blocks are in `dynamics.ts`.

import { lit } from '../code/literal';

/**
 * Lists hold the coefficients of `num` and `den`. `dynamics.ts` reads them as descending powers,
 * so [1, -0.5] is z − 0.5.
 */
export type Param = number | string | readonly number[];
export type Params = Readonly<Record<string, Param>>;

export interface BlockType {
  group: 'source' | 'math' | 'continuous' | 'discrete' | 'sink'; // a sink has no output
  memory?: 'cont' | 'disc'; // a discrete block has its sample time in `Ts` of its parameters
  /**
   * `addBlock` spreads the given parameters over these, so a new block has a value for each name.
   * The type of each default also tells `fits` what may replace it.
   */
  params: Params; // as a new block has them
  inputs: number | ((params: Params) => number);
  choices?: Readonly<Record<string, readonly string[]>>; // the words a parameter takes
  /**
   * Left out where the value comes from elsewhere: `simulate` sets an `input` itself, a sink takes
   * over its first input, and a block with `memory` is worked out from its difference equation or
   * states.
   */
  value?: (p: Params, u: ArrayLike<number>, t: number) => number;
  text?: (p: Params, u: readonly string[]) => string; // with the time as "t"
}

/**
 * These casts check nothing at run time, so the parameter must already have the right type, which
 * is what `fits` tests.
 */
const n = (param: Param) => param as number;
const c = (param: Param) => lit(param as number);
const list = (param: Param) => param as readonly number[];

/**
 * The keys double as the choices of `fn`. A text pastes its operand in as it stands, so `square`
 * needs a name or a bracketed operand: "a + b" would turn into a + b * a + b.
 */
const FUNCTIONS: Readonly<Record<string, [value: (u: number) => number, text: (u: string) => string]>> = {
  sin: [Math.sin, (u) => `sin(${u})`],
  cos: [Math.cos, (u) => `cos(${u})`],
  exp: [Math.exp, (u) => `exp(${u})`],
  sqrt: [Math.sqrt, (u) => `sqrt(${u})`],
  square: [(u) => u * u, (u) => `${u} * ${u}`],
  sign: [(u) => Number(u > 0) - Number(u < 0), (u) => `(double)((${u} > 0.0) - (${u} < 0.0))`],
};

/**
 * The keys are pasted into the C text as operators, so each must also be a valid one in C.
 */
const COMPARISONS: Readonly<Record<string, (a: number, b: number) => boolean>> = {
  '<': (a, b) => a < b,
  '<=': (a, b) => a <= b,
  '>': (a, b) => a > b,
  '>=': (a, b) => a >= b,
  '==': (a, b) => a === b,
  '!=': (a, b) => a !== b,
};

export const BLOCKS: Readonly<Record<string, BlockType>> = {
  input: { group: 'source', params: {}, inputs: 0 },
  constant: { group: 'source', params: { value: 1 }, inputs: 0, value: (p) => n(p.value), text: (p) => c(p.value) },
  step: {
    group: 'source', params: { time: 1, before: 0, after: 1 }, inputs: 0,
    // The moment t = time already counts as after the step, here and in the C text.
    value: (p, _, t) => (t < n(p.time) ? n(p.before) : n(p.after)),
    text: (p) => `(t < ${c(p.time)} ? ${c(p.before)} : ${c(p.after)})`,
  },
  ramp: {
    group: 'source', params: { slope: 1, start: 0 }, inputs: 0,
    // With slope 2 and start 1, t = 3 gives 2 · (3 − 1) = 4.
    value: (p, _, t) => (t < n(p.start) ? 0 : n(p.slope) * (t - n(p.start))),
    text: (p) => `(t < ${c(p.start)} ? 0.0 : ${c(p.slope)} * (t - ${c(p.start)}))`,
  },
  sine: {
    group: 'source', params: { amp: 1, freq: 1, phase: 0, bias: 0 }, inputs: 0, // freq in Hz
    value: (p, _, t) => n(p.bias) + n(p.amp) * Math.sin(2 * Math.PI * n(p.freq) * t + n(p.phase)),
    // The angular frequency is multiplied out beforehand, in the same order as in `value`, so that
    // rounding doesn't set the two apart.
    text: (p) => `${c(p.bias)} + ${c(p.amp)} * sin(${lit(2 * Math.PI * n(p.freq))} * t + ${c(p.phase)})`,
  },

  gain: { group: 'math', params: { k: 1 }, inputs: 1, value: (p, u) => n(p.k) * u[0], text: (p, u) => `${c(p.k)} * ${u[0]}` },
  sum: {
    group: 'math', params: { signs: '+-' }, inputs: (p) => signsOf(p).length,
    // The total starts from 0 as the text starts from 0.0, which also gives a leading minus
    // something to subtract from: "-+" becomes 0.0 - a + b.
    value: (p, u) => signsOf(p).reduce((total, sign, i) => (sign === '-' ? total - u[i] : total + u[i]), 0),
    text: (p, u) => ['0.0', ...signsOf(p).flatMap((sign, i) => [sign, u[i]])].join(' '),
  },
  product: {
    group: 'math', params: { inputs: 2 }, inputs: (p) => Math.min(Math.max(Math.floor(n(p.inputs)) || 1, 1), MOST_INPUTS),
    value: (_, u) => Array.from(u).reduce((total, value) => total * value, 1),
    text: (_, u) => ['1.0', ...u].join(' * '),
  },
  divide: { group: 'math', params: {}, inputs: 2, value: (_, u) => u[0] / u[1], text: (_, u) => `${u[0]} / ${u[1]}` },
  abs: { group: 'math', params: {}, inputs: 1, value: (_, u) => Math.abs(u[0]), text: (_, u) => `fabs(${u[0]})` },
  math: {
    group: 'math', params: { fn: 'sin' }, inputs: 1, choices: { fn: Object.keys(FUNCTIONS) },
    value: (p, u) => FUNCTIONS[p.fn as string][0](u[0]),
    text: (p, u) => FUNCTIONS[p.fn as string][1](u[0]),
  },
  saturation: {
    group: 'math', params: { lower: -1, upper: 1 }, inputs: 1,
    value: (p, u) => (u[0] < n(p.lower) ? n(p.lower) : u[0] > n(p.upper) ? n(p.upper) : u[0]),
    text: (p, u) => `(${u[0]} < ${c(p.lower)} ? ${c(p.lower)} : ${u[0]} > ${c(p.upper)} ? ${c(p.upper)} : ${u[0]})`,
  },
  deadzone: {
    group: 'math', params: { lower: -1, upper: 1 }, inputs: 1,
    // With limits −1 and 1, an input of 3 gives 2, −1.5 gives −0.5 and 0.4 gives 0, so the output
    // has no jump at either limit.
    value: (p, u) => (u[0] < n(p.lower) ? u[0] - n(p.lower) : u[0] > n(p.upper) ? u[0] - n(p.upper) : 0),
    text: (p, u) => `(${u[0]} < ${c(p.lower)} ? ${u[0]} - ${c(p.lower)} : ${u[0]} > ${c(p.upper)} ? ${u[0]} - ${c(p.upper)} : 0.0)`,
  },
  compare: {
    group: 'math', params: { op: '>' }, inputs: 2, choices: { op: Object.keys(COMPARISONS) },
    value: (p, u) => Number(COMPARISONS[p.op as string](u[0], u[1])),
    text: (p, u) => `(${u[0]} ${p.op} ${u[1]} ? 1.0 : 0.0)`,
  },
  // the first input while the second is above the threshold, else the third
  switch: {
    group: 'math', params: { threshold: 0.5 }, inputs: 3,
    // A second input equal to the threshold, or one that is NaN, selects the third input.
    value: (p, u) => (u[1] > n(p.threshold) ? u[0] : u[2]),
    text: (p, u) => `(${u[1]} > ${c(p.threshold)} ? ${u[0]} : ${u[2]})`,
  },

  integrator: { group: 'continuous', memory: 'cont', params: { initial: 0 }, inputs: 1 },
  tf: { group: 'continuous', memory: 'cont', params: { num: [1], den: [1, 1] }, inputs: 1 },
  pid: { group: 'continuous', memory: 'cont', params: { kp: 1, ki: 0, kd: 0, N: 100 }, inputs: 1 }, // N rad/s smooth the derivative

  delay: { group: 'discrete', memory: 'disc', params: { Ts: 0.1, initial: 0 }, inputs: 1 },
  zoh: { group: 'discrete', memory: 'disc', params: { Ts: 0.1 }, inputs: 1 },
  dintegrator: { group: 'discrete', memory: 'disc', params: { Ts: 0.1, initial: 0 }, inputs: 1 },
  dtf: { group: 'discrete', memory: 'disc', params: { Ts: 0.1, num: [0.5], den: [1, -0.5] }, inputs: 1 },
  dpid: { group: 'discrete', memory: 'disc', params: { Ts: 0.1, kp: 1, ki: 0, kd: 0, N: 10 }, inputs: 1 },

  output: { group: 'sink', params: {}, inputs: 1 },
  scope: { group: 'sink', params: {}, inputs: 1 },
};

/**
 * `steps` counts recorded moments including t = 0, so tEnd = 1 with dt = 0.1 takes 11.
 */
export const CAPS = { blocks: 500, steps: 1_000_000 } as const;

/**
 * Also bounds the input count of a product, where 0 becomes 1, 2.7 becomes 2 and 40 becomes 32,
 * and in `fits` the length of words and lists.
 */
const MOST_INPUTS = 32;
/// The signs of a sum, one for each input.
export const signsOf = (p: Params) => [...String(p.signs)].filter((sign) => sign === '+' || sign === '-').slice(0, MOST_INPUTS);

/**
 * Only own keys count, so an inherited name such as "toString" gives null and not a function.
 */
export const typeOfBlock = (type: unknown): BlockType | null => (typeof type === 'string' && Object.hasOwn(BLOCKS, type) ? BLOCKS[type] : null);

/**
 * The count follows the parameters at the time of the call: a sum with signs "+-" has two inputs,
 * with "+-+" three.
 */
export function inputsOf(type: BlockType, params: Params): number {
  return typeof type.inputs === 'number' ? type.inputs : type.inputs(params);
}

/// Whether a parameter can stand in a block of this type.
export function fits(type: BlockType, name: string, value: Param | undefined): boolean {
  const usual = type.params[name];
  // Choices come first, because their defaults are strings too and the test for strings would let
  // through words that `FUNCTIONS` or `COMPARISONS` can't look up.
  if (type.choices?.[name]) return type.choices[name].includes(value as string);
  // Only finiteness is tested, not the range: a `Ts` of 0 fits here and is turned down later by
  // `discreteOf`.
  if (typeof usual === 'number') return typeof value === 'number' && Number.isFinite(value);
  if (typeof usual === 'string') return typeof value === 'string' && value.length <= MOST_INPUTS;
  return Array.isArray(value) && value.length > 0 && value.length <= MOST_INPUTS && list(value).every(Number.isFinite);
}
