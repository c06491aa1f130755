/// C code for a discrete diagram in double precision. Its arithmetic follows the simulator's term by term, so both
/// give the same figures.

import { compile, type CompiledBlock } from '../blocks/compile';
import type { Diagram } from '../blocks/diagram';
import { BLOCKS } from '../blocks/table';
import { lit } from './literal';
import { cgenProblem, moduleFiles, refused, type Generated } from './module';
import { isCName, isCodeName } from './names';

export interface CodeOptions {
  name: string; // a C identifier, for files and functions
  Ts?: number; // s between steps; as the fastest block has it, when left out
}

/**
 * Emits each step in two halves: `step` computes all the outputs from the old state, then `after`
 * moves the state on. A delay may therefore store a value that is computed later in the same step.
 * Nothing is emitted until the name, the compiled diagram, the ports and the rates have passed.
 */
export function generateC(d: Diagram, { name, Ts: given }: CodeOptions): Generated {
  if (!isCodeName(name)) return refused('', [cgenProblem('name', [], { name: String(name) })]);
  const { ok, blocks, problems } = compile(d);
  if (!ok) return refused(name, problems);
  // The added 1 only counts when no block is discrete; without it the minimum would be Infinity.
  const Ts = given ?? Math.min(...blocks.map(({ disc }) => disc?.Ts ?? Infinity), ...(blocks.some(({ disc }) => disc) ? [] : [1]));
  const every = (block: CompiledBlock) => (block.disc ? block.disc.Ts / Ts : 1); // steps between its samples
  const faults = portFaults(blocks);
  for (const block of blocks) {
    // A block's sample time must be a whole multiple of Ts, within a relative 1e-9: 0.03 over 0.01
    // passes as 3, while 0.025 gives 2.5 and is refused. The negated test also catches NaN.
    const steps = every(block);
    if (block.cont) faults.push(cgenProblem('continuous', [block.id], { id: block.id }));
    else if (!(steps >= 1 - 1e-9 && Math.abs(steps - Math.round(steps)) < 1e-9 * steps)) faults.push(cgenProblem('rates', [block.id], { id: block.id, Ts }));
  }
  if (faults.length) return refused(name, [...problems, ...faults]);

  // Steps are counted and time is worked out as count times Ts, so rounding does not pile up as it
  // would by adding Ts each time.
  const state = ['double step'];
  const init = ['s->step = 0.0;'];
  const step: string[] = [];
  const after: string[] = [];
  const value = (source: number) => (source < 0 ? '0.0' : `v_${blocks[source].id}`);
  // Declared only when a block depends on time, as an unused constant would bring a compiler
  // warning.
  if (blocks.some(({ type }) => ['step', 'ramp', 'sine'].includes(type))) step.push(`const double t = s->step * ${lit(Ts)};`);
  for (const block of blocks) {
    const { id, type, params, inputs, disc } = block;
    const u = inputs.map(value);
    const { text } = BLOCKS[type];
    if (type === 'input') step.push(`const double v_${id} = in->${id};`);
    else if (type === 'output') step.push(`out->${id} = ${u[0]};`);
    else if (text) step.push(`const double v_${id} = ${text(params, u)};`);
    else if (disc) {
      // A difference equation with one stored value per delay: v = b0·u + z0, then z[k] = b[k+1]·u
      // + z[k+1] - a[k+1]·v. Nothing divides by a[0], so it has to be 1 already. With b0 = 0 the
      // input is left out of the output line, which lets a loop close through this block.
      const { a, b } = disc;
      const last = a.length - 1; // values kept from step to step
      const now = [...(b[0] ? [`${lit(b[0])} * ${u[0]}`] : []), ...(last ? [`s->z_${id}[0]`] : [])].join(' + ') || '0.0';
      if (last) {
        state.push(`double z_${id}[${last}]`);
        for (let k = 0; k < last; k++) init.push(`s->z_${id}[${k}] = ${lit(k ? 0 : disc.initial)};`);
      }
      // Rising k matters, because z[k] needs the old z[k+1]. For a = [1, -0.5], b = [0, 1] and z0
      // = 0, an input of 2 gives v = 0 and z0 = 2; the same input again gives v = 2 and z0 = 3.
      const moves = Array.from({ length: last }, (_, k) =>
        `s->z_${id}[${k}] = ${lit(b[k + 1])} * ${u[0]} + ${k + 1 < last ? `s->z_${id}[${k + 1}]` : '0.0'} - ${lit(a[k + 1])} * v_${id};`);
      const rate = Math.round(every(block));
      if (rate === 1) {
        step.push(`const double v_${id} = ${now};`);
        after.push(...moves);
      } else {
        // A slower block holds its output in `y_` and samples only when `wait_` is 0. At rate 3
        // the counter is set to 3 and lowered to 2 in the same step, then goes to 1 and 0, so
        // samples fall on steps 0, 3 and 6. It is reloaded before it is lowered, so the unsigned
        // count never passes below zero.
        state.push(`double y_${id}`, `uint32_t wait_${id}`);
        init.push(`s->y_${id} = 0.0;`, `s->wait_${id} = 0;`);
        step.push(`if (s->wait_${id} == 0) s->y_${id} = ${now};`, `const double v_${id} = s->y_${id};`);
        after.push(`if (s->wait_${id} == 0) {`, ...moves.map((line) => `  ${line}`), `  s->wait_${id} = ${rate};`, '}', `s->wait_${id}--;`);
      }
    }
  }
  // A scope emits no code, so feeding one does not count as use. Blocks with stored values are
  // exempt below because their state update reads `v_`.
  const used = new Set(blocks.flatMap(({ type, inputs }) => (type === 'scope' ? [] : inputs)));
  for (const [i, { id, type, disc }] of blocks.entries()) {
    if (!used.has(i) && !['output', 'scope'].includes(type) && !(disc && disc.a.length > 1)) step.push(`(void)v_${id};`);
  }
  const [inputs, outputs] = portsOf(d.blocks);
  return {
    ok: true, name, inputs, outputs, problems,
    files: moduleFiles({
      name,
      about: `${name}: one step every ${Ts} s.`,
      includes: ['math.h'],
      inputs: inputs.map((id) => `double ${id}`),
      outputs: outputs.map((id) => `double ${id}`),
      state, init, helpers: [],
      step: [...step, ...after, 's->step += 1.0;'],
      run: [...inputs.map((id, k) => `i.${id} = in[${k}];`), `${name}_step(s, &i, &o);`, ...outputs.map((id, k) => `out[${k}] = o.${id};`)],
    }),
  };
}

/**
 * The little that port lookup needs, so that diagram blocks and both kinds of compiled block fit.
 */
interface Port {
  id: string;
  type: string;
}

export const portsOf = (blocks: readonly Port[]): [inputs: string[], outputs: string[]] => [idsOf(blocks, 'input'), idsOf(blocks, 'output')];

const idsOf = (blocks: readonly Port[], type: string) => blocks.filter((block) => block.type === type).map(({ id }) => id);

/// Inputs and outputs become names in C, and code without an output would do nothing.
export function portFaults(blocks: readonly Port[]) {
  const [inputs, outputs] = portsOf(blocks);
  return [
    ...[...inputs, ...outputs].filter((id) => !isCName(id)).map((id) => cgenProblem('port', [id], { id })),
    ...(outputs.length ? [] : [cgenProblem('output', [])]),
  ];
}
