/// What every piece of generated C code has around it: a header and a source file, with a state that starts with
/// `NAME_init` and moves on with `NAME_step`. `NAME_run` does a step with its values as lists, for those who feed tables.

import { msg } from '../messages';
import { problem, type Problem } from '../problem';

export interface Generated {
  ok: boolean;
  name: string;
  files: Record<string, string>;
  inputs: string[];
  outputs: string[];
  problems: Problem[];
}

export function cgenProblem(code: string, blocks: readonly string[], vars: Readonly<Record<string, unknown>> = {}, kind = 'block'): Problem {
  return problem(`cgen.${code}`, 'error', msg(`blockdiagram.m.cgen.${code}`, vars), blocks.map((id) => ({ kind, id })), { vars });
}

export const refused = (name: string, problems: Problem[]): Generated => ({ ok: false, name, files: {}, inputs: [], outputs: [], problems });

export interface Module {
  name: string;
  about: string; // one line
  includes: readonly string[];
  inputs: readonly string[]; // C declarations of the fields, without semicolons
  outputs: readonly string[];
  state: readonly string[];
  types?: readonly string[]; // declarations that the header needs before the records
  more?: readonly string[]; // and after them
  event?: boolean; // a step also takes an event
  helpers: readonly string[]; // static functions
  init: readonly string[]; // statements
  step: readonly string[];
  run: readonly string[]; // from the lists `in` and `out` to the records `i` and `o` around the step
}

export function moduleFiles(m: Module): Record<string, string> {
  const { name } = m;
  const event = m.event ? `${name}_event event, ` : '';
  const record = (fields: readonly string[], type: string) =>
    ['typedef struct {', ...(fields.length ? fields : ['char none']).map((field) => `  ${field};`), `} ${name}_${type};`, ''];
  const signatures = {
    init: `void ${name}_init(${name}_state *s)`,
    step: `void ${name}_step(${name}_state *s, ${event}const ${name}_in *in, ${name}_out *out)`,
    run: `void ${name}_run(${name}_state *s, ${event}const double *in, double *out)`,
  };
  const body = (signature: string, statements: readonly string[]) => [`${signature} {`, ...statements.map((line) => (line ? `  ${line}` : '')), '}', ''];
  const header = [
    `/* ${m.about} */`,
    `#ifndef INCLUDED_${name}`,
    `#define INCLUDED_${name}`,
    '',
    '#include <stdbool.h>',
    '#include <stdint.h>',
    '',
    ...(m.types ?? []),
    ...record(m.inputs, 'in'),
    ...record(m.outputs, 'out'),
    ...record(m.state, 'state'),
    `enum { ${name}_inputs = ${m.inputs.length}, ${name}_outputs = ${m.outputs.length} };`,
    '',
    `${signatures.init};`,
    `${signatures.step};`,
    '',
    '/* The same step with all inputs and outputs as lists, in the order of the records. */',
    `${signatures.run};`,
    ...(m.more ?? []),
    '',
    '#endif',
    '',
  ];
  const source = [
    `#include "${name}.h"`,
    ...m.includes.map((file) => `#include <${file}>`),
    '',
    ...m.helpers,
    ...body(signatures.init, m.init),
    ...body(signatures.step, [...(m.inputs.length ? [] : ['(void)in;']), ...m.step]),
    ...body(signatures.run, [
      `${name}_in i = {0};`,
      `${name}_out o = {0};`,
      ...(m.inputs.length ? [] : ['(void)in;']),
      ...m.run,
    ]),
  ];
  return { [`${name}.c`]: source.join('\n'), [`${name}.h`]: header.join('\n') };
}
