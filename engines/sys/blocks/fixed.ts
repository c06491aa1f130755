/// Runs a diagram in fixed point, bit for bit as the generated C code does. Each block has a number format of its
/// own. What a block adds up has eight bits more than its result, which is rounded once and kept within its range.

import { msg } from '../messages';
import { problem, type Problem } from '../problem';
import { compile, type CompiledBlock } from './compile';
import type { Diagram } from './diagram';
import { inputAt, simulate, type Inputs } from './simulate';
import { signsOf } from './table';

/// Signed numbers of `W` bits, `F` of them behind the point.
export interface Format {
  W: number;
  F: number;
}
export type Formats = Readonly<Record<string, Format>>;
export type Rounding = 'nearest' | 'floor';

/// One product: a whole factor times a value, which has `shift` more fraction bits than the sum.
export interface Term {
  q: bigint;
  of: 'input' | 'u' | 'y'; // the input at a port, or the block's own inputs and outputs of before, the newest first
  at: number;
  shift: number;
}

export interface FixedBlock {
  id: string;
  type: string;
  inputs: number[];
  format: Format;
  limits: readonly [low: bigint, high: bigint];
  terms: Term[];
  steps: number[]; // of a product: how much each multiplication has to be shifted
  value: bigint; // of a constant
  u: bigint[]; // what a discrete block begins with
  y: bigint[];
}

const TYPES = new Set(['input', 'constant', 'gain', 'sum', 'product', 'saturation', 'delay', 'zoh', 'dintegrator', 'dtf', 'dpid', 'output', 'scope']);

export const GUARD = 8;
export const MOST_BITS = 54; // of a term, so that no sum of them leaves 64 bits
const MOST = 2n ** BigInt(MOST_BITS);

/// A diagram with every figure as a whole number, or why it has none.
export function fixedBlocks(d: Diagram, f: Formats): { ok: boolean; blocks: FixedBlock[]; problems: Problem[] } {
  const { ok, blocks, problems } = compile(d);
  if (!ok) return { ok, blocks: [], problems };
  const faults: Problem[] = [];
  const report = (code: string, key: string, list: readonly CompiledBlock[]) => {
    if (!list.length) return;
    const text = msg(`blockdiagram.m.fixed.${key}`, { id: list[0].id, type: list[0].type });
    faults.push(problem(code, 'error', text, list.map(({ id }) => ({ kind: 'block', id }))));
  };
  for (const block of blocks) if (!TYPES.has(block.type)) report('block', 'the_block_type_has_no', [block]);
  report('format', 'some_blocks_have_no_format', blocks.filter(({ id }) => !Object.hasOwn(f, id)));
  report('bits', 'bits', blocks.filter(({ id }) => Object.hasOwn(f, id) && !isFormat(f[id])));
  report('rates', 'rates', new Set(blocks.flatMap(({ disc }) => disc?.Ts ?? [])).size > 1 ? blocks.filter(({ disc }) => disc) : []);
  if (faults.length) return { ok: false, blocks: [], problems: [...problems, ...faults] };

  const made = blocks.map((block) => fixedBlock(block, f[block.id], block.inputs.map((source) => (source < 0 ? { W: 2, F: 0 } : f[blocks[source].id]))));
  report('factor', 'factor', blocks.filter((_, i) => !made[i]));
  return faults.length ? { ok: false, blocks: [], problems: [...problems, ...faults] } : { ok: true, blocks: made.filter((block) => block !== null), problems };
}

const isFormat = ({ W, F }: Format) => Number.isInteger(W) && W >= 2 && W <= 32 && Number.isInteger(F) && F >= 0 && F < 32;

function fixedBlock({ id, type, params: p, inputs, disc }: CompiledBlock, format: Format, from: readonly Format[]): FixedBlock | null {
  const whole = (value: number, own = format) => quantise(value, own, 'nearest');
  const terms: (Term | null)[] = [];
  const add = (factor: number, of: Term['of'], at: number, { F }: Format) => {
    if (factor === 0) return;
    const bits = Math.min(38, Math.floor(30 - Math.log2(Math.abs(factor)))); // as exact as 31 bits are
    terms.push(bits < 0 ? null : { q: BigInt(Math.round(factor * 2 ** bits)), of, at, shift: bits + F - format.F - GUARD });
  };
  const initial = disc?.initial ?? 0;
  let [u, y]: bigint[][] = [[], []];
  if (disc) {
    disc.b.forEach((factor, k) => add(factor, k ? 'u' : 'input', k ? k - 1 : 0, from[0]));
    disc.a.forEach((factor, k) => k && add(-factor, 'y', k - 1, format));
    u = disc.b.slice(1).map(() => (type === 'delay' ? whole(initial, from[0]) : 0n));
    y = disc.a.slice(1).map(() => whole(initial));
  } else if (type === 'gain') add(p.k as number, 'input', 0, from[0]);
  else if (type === 'sum') signsOf(p).forEach((sign, port) => add(sign === '-' ? -1 : 1, 'input', port, from[port]));
  else if (type !== 'product') inputs.forEach((_, port) => add(1, 'input', port, from[port]));
  const sound = terms.filter((term) => term !== null);
  if (sound.length < terms.length) return null;
  return {
    id, type, inputs, format, terms: sound, u, y,
    limits: type === 'saturation' ? [whole(p.lower as number), whole(p.upper as number)] : rangeOf(format),
    // the first value is only brought to the result's bits, each further one multiplied with what there is
    steps: type === 'product' ? from.map(({ F }, port) => F - GUARD - (port ? 0 : format.F)) : [],
    value: type === 'constant' ? whole(p.value as number) : 0n,
  };
}

export const rangeOf = ({ W }: Format): readonly [bigint, bigint] => [-(2n ** BigInt(W - 1)), 2n ** BigInt(W - 1) - 1n];

/// A real value in the steps of a format. What is no number counts as 0.
export function quantise(value: number, format: Format, rounding: Rounding): bigint {
  if (Number.isNaN(value)) return 0n;
  const [low, high] = rangeOf(format);
  const scaled = Math.floor(value * 2 ** format.F + (rounding === 'nearest' ? 0.5 : 0));
  return scaled <= Number(low) ? low : scaled >= Number(high) ? high : BigInt(scaled);
}

/// Shifts round down, to the left when the shift is below 0.
function move(value: bigint, shift: number): bigint {
  const moved = value >> BigInt(shift);
  return moved > MOST ? MOST : moved < -MOST ? -MOST : moved;
}

export interface FixedRun {
  ok: boolean;
  out: Record<string, { block: string; values: number[] }>; // by output
  problems: Problem[];
}

export interface FixedOptions {
  steps?: number;
  inputs?: Inputs;
  rounding?: Rounding;
}

export function simulateFixed(d: Diagram, f: Formats, { steps = 200, inputs = {}, rounding = 'nearest' }: FixedOptions = {}): FixedRun {
  const { ok, blocks, problems } = fixedBlocks(d, f);
  if (!ok) return { ok, out: {}, problems };
  const half = rounding === 'nearest' ? 2n ** BigInt(GUARD - 1) : 0n;
  const finish = (sum: bigint, [low, high]: FixedBlock['limits']) => {
    const value = (sum + half) >> BigInt(GUARD);
    return value < low ? low : value > high ? high : value;
  };
  const values = blocks.map(() => 0n);
  const past = blocks.map(({ u, y }) => ({ u: [...u], y: [...y] }));
  const out: FixedRun['out'] = {};
  for (const { id, type } of blocks) if (type === 'output') out[id] = { block: id, values: [] };

  for (let step = 0; step < steps; step++) {
    blocks.forEach(({ id, type, inputs: sources, format, limits, terms, steps: shifts, value }, i) => {
      const input = (port: number) => (sources[port] < 0 ? 0n : values[sources[port]]);
      if (type === 'input') values[i] = quantise(inputAt(inputs, id, step) ?? NaN, format, rounding);
      else if (type === 'constant') values[i] = value;
      else if (type === 'product') {
        values[i] = shifts.reduce((product, shift, port) => finish(move(port ? product * input(port) : input(0), shift), limits), 0n);
      } else {
        const sum = terms.reduce((total, { q, of, at, shift }) => total + move(q * (of === 'input' ? input(at) : past[i][of][at]), shift), 0n);
        values[i] = finish(sum, limits);
      }
      if (type === 'output') out[id].values.push(Number(values[i]) * 2 ** -format.F);
    });
    blocks.forEach(({ inputs: sources }, i) => {
      const { u, y } = past[i];
      if (!u.length) return;
      u.unshift(sources[0] < 0 ? 0n : values[sources[0]]);
      u.pop();
      y.unshift(values[i]);
      y.pop();
    });
  }
  return { ok, out, problems };
}

export interface Deviation {
  ok: boolean;
  maxError: number;
  byOutput: Record<string, number>;
  ulp: Record<string, number>; // one step of each output's format
  problems: Problem[];
}

/// How far fixed point strays from floating point.
export function compareToFloat(d: Diagram, f: Formats, options: FixedOptions = {}): Deviation {
  const { steps = 200, inputs = {} } = options;
  const fixed = simulateFixed(d, f, { ...options, steps, inputs });
  const refused = (problems: Problem[]): Deviation => ({ ok: false, maxError: NaN, byOutput: {}, ulp: {}, problems });
  if (!fixed.ok) return refused(fixed.problems);
  const Ts = compile(d).blocks.find(({ disc }) => disc)?.disc?.Ts ?? 1;
  const real = simulate(d, { tEnd: Ts * (steps - 1), dt: Ts, inputs });
  if (!real.ok) return refused(real.problems);
  const outputs = Object.entries(fixed.out);
  const byOutput = Object.fromEntries(outputs.map(([name, { block, values }]) =>
    [name, values.reduce((most, value, step) => Math.max(most, Math.abs(value - real.signals[block][step])), 0)]));
  return {
    ok: true,
    maxError: Math.max(0, ...Object.values(byOutput)),
    byOutput,
    ulp: Object.fromEntries(outputs.map(([name, { block }]) => [name, 2 ** -f[block].F])),
    problems: fixed.problems,
  };
}
