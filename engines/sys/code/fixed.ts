/// C code for a discrete diagram in whole numbers, bit for bit as `simulateFixed` works it out.

import type { Diagram } from '../blocks/diagram';
import { fixedBlocks, GUARD, MOST_BITS, type FixedBlock, type Formats, type Rounding } from '../blocks/fixed';
import { portFaults, portsOf } from './float';
import { lit } from './literal';
import { cgenProblem, moduleFiles, refused, type Generated } from './module';
import { isCodeName } from './names';

/// No negative number is shifted: what that gives is up to the compiler.
const helpers = (half: number) => `static int64_t move(int64_t value, int32_t shift) {
  const int64_t most = (int64_t)1 << ${MOST_BITS};
  if (shift >= 0) value = value < 0 ? ~(~value >> shift) : value >> shift;
  else if (value > most >> -shift) return most;
  else if (value < -(most >> -shift)) return -most;
  else value *= (int64_t)1 << -shift;
  return value > most ? most : value < -most ? -most : value;
}

static int32_t finish(int64_t sum, int64_t low, int64_t high) {
  sum += ${half ? 2 ** (GUARD - 1) : 0};
  sum = sum < 0 ? ~(~sum >> ${GUARD}) : sum >> ${GUARD};
  return (int32_t)(sum < low ? low : sum > high ? high : sum);
}
`.split('\n');

/**
 * Builds the C that turns a real input into whole steps: NaN becomes 0, and the limits are applied
 * while the value is still a double, because casting one outside the range of int32_t is undefined
 * in C. With half at 0.5 ties go upwards: 2.5 steps become 3 and -2.5 become -2.
 */
const fromReal = (half: number) => `static int32_t whole(double value, double steps, double low, double high) {
  if (value != value) return 0;
  value = floor(value * steps + ${lit(half)});
  return (int32_t)(value < low ? low : value > high ? high : value);
}
`.split('\n');

export function generateFixedC(d: Diagram, f: Formats, { name, rounding = 'nearest' }: { name: string; rounding?: Rounding }): Generated {
  if (!isCodeName(name)) return refused('', [cgenProblem('name', [], { name: String(name) })]);
  const { ok, blocks, problems } = fixedBlocks(d, f);
  const faults = ok ? portFaults(blocks) : [];
  if (!ok || faults.length) return refused(name, [...problems, ...faults]);
  const half = rounding === 'nearest' ? 0.5 : 0;

  const state: string[] = [];
  const init: string[] = [];
  const step: string[] = [];
  const after: string[] = [];
  // An input with no wire, missing or negative, reads as 0. An index points into `blocks`, not
  // into the diagram's own list.
  const value = (source = -1) => (source < 0 ? '0' : `v_${blocks[source].id}`);
  for (const { id, type, inputs, terms, limits, steps, value: constant, u, y } of blocks) {
    const range = limits.map(big).join(', ');
    const source = (of: 'input' | 'u' | 'y', at: number) => (of === 'input' ? value(inputs[at]) : `s->${of}_${id}[${at}]`);
    // Each term is multiplied in 64 bits, since `big` writes an LL constant, and moved to a common
    // scale that still carries the guard bits. `finish` then rounds and limits the whole sum just
    // once.
    const sum = terms.map(({ q, of, at, shift }) => `move(${big(q)} * ${source(of, at)}, ${shift})`).join(' + ') || '0';
    const target = type === 'output' ? `out->${id}` : `const int32_t v_${id}`;
    if (type === 'input') step.push(`${target} = in->${id};`);
    else if (type === 'constant') step.push(`${target} = ${small(constant)};`);
    else if (type === 'product') {
      // Nests from the left: for two ports it gives finish(move((int64_t)finish(move(a, s0), …) *
      // b, s1), …). Every partial product is back in 32 bits before the next factor, so no
      // multiplication exceeds 2^62. Port order matters, as each stage rounds.
      const product = steps.reduce((so, shift, port) => `finish(move(${port ? `(int64_t)${so} * ` : ''}${value(inputs[port])}, ${shift}), ${range})`, '');
      step.push(`${target} = ${product};`);
    } else if (type !== 'scope') step.push(`${target} = finish(${sum}, ${range});`);
    // Blocks that look back keep earlier inputs in `u` and earlier outputs in `y`, newest at index
    // 0; an empty list needs no state.
    for (const [list, start, next] of [['u', u, value(inputs[0])], ['y', y, `v_${id}`]] as const) {
      if (!start.length) continue;
      state.push(`int32_t ${list}_${id}[${start.length}]`);
      start.forEach((begin, k) => init.push(`s->${list}_${id}[${k}] = ${small(begin)};`));
      // Moves from the oldest place down, as going up would copy the newest value into every
      // place. These lines run after all of `step`, so every block has read the old values by
      // then.
      for (let k = start.length - 1; k >= 0; k--) after.push(`s->${list}_${id}[${k}] = ${k ? `s->${list}_${id}[${k - 1}]` : next};`);
    }
  }
  const used = new Set(blocks.flatMap(({ type, inputs }) => (type === 'scope' ? [] : inputs)));
  blocks.forEach(({ id, type, u }, i) => {
    if (!used.has(i) && !u.length && type !== 'output' && type !== 'scope') step.push(`(void)v_${id};`);
  });

  // Ports follow the diagram's order, which fixes the places in the lists `in` and `out`, whatever
  // order the blocks are computed in.
  const [inputs, outputs] = portsOf(d.blocks);
  const port = (id: string) => blocks.find((block) => block.id === id)!;
  const field = ({ id, format }: FixedBlock) => `int32_t ${id} /* ${format.W} bits, ${format.F} behind the point */`;
  return {
    ok: true, name, inputs, outputs, problems,
    files: moduleFiles({
      name,
      about: `${name}: fixed point, one step for each call.`,
      includes: inputs.length ? ['math.h'] : [],
      inputs: inputs.map((id) => field(port(id))),
      outputs: outputs.map((id) => field(port(id))),
      state, init: state.length ? init : ['(void)s;'],
      helpers: [...helpers(half), ...(inputs.length ? fromReal(half) : [])],
      step: [...(state.length ? [] : ['(void)s;']), ...step, ...after],
      run: [
        ...inputs.map((id, k) => {
          // With W = 16 and F = 10 the scale is 1024 and the limits are -32768 and 32767, so 1.5
          // becomes 1536 and 40 is held at 32767.
          const { format: { F, W } } = port(id);
          return `i.${id} = whole(in[${k}], ${lit(2 ** F)}, ${lit(-(2 ** (W - 1)))}, ${lit(2 ** (W - 1) - 1)});`;
        }),
        `${name}_step(s, &i, &o);`,
        ...outputs.map((id, k) => `out[${k}] = o.${id} * ${lit(2 ** -port(id).format.F)};`),
      ],
    }),
  };
}

const big = (value: bigint) => (value < 0n ? `(${value}LL)` : `${value}LL`);
/**
 * C reads -2147483648 as a minus before a number too large for a 32-bit int, so the lowest value
 * is written as a difference.
 */
const small = (value: bigint) => (value === -(2n ** 31n) ? '(-2147483647 - 1)' : String(value));
