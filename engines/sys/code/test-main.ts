/// A program that tries generated code on a target without files: its inputs stand in the text, and what should come
/// out too where it is given. Everything is written out in full, so a few hundred steps are enough.

import { lit } from './literal';
import type { Generated } from './module';
import type { SilKind, SilStep } from './sil';

/// The text of "NAME_test.c". With `expected` it says "ok" or names the first step that differs, else it prints every step.
export function testMain(kind: SilKind, gen: Generated, steps: readonly SilStep[], expected: readonly (readonly number[])[] | null = null): string {
  const { name, inputs, outputs } = gen;
  const number = (value: number) => (Number.isNaN(value) ? 'NAN' : Number.isFinite(value) ? lit(value) : value > 0 ? 'HUGE_VAL' : '(-HUGE_VAL)');
  const table = (type: string, title: string, width: number, rows: readonly (readonly string[])[]) =>
    [`static const ${type} ${title}[${rows.length}][${Math.max(width, 1)}] = {`, ...rows.map((row) => `  {${row.join(', ') || '0'}},`), '};', ''];
  const values = steps.map((step) => inputs.map((input) => number(Number(step[input] ?? 0))));
  const chart = kind === 'chart';
  return [
    `#include "${name}.h"`,
    '#include <math.h>',
    '#include <stdio.h>',
    '',
    ...table('double', 'inputs', inputs.length, values),
    ...(chart ? table(`${name}_event`, 'events', 1, steps.map(({ event }) => [event ? `${name}_on_${event}` : `${name}_no_event`])) : []),
    ...(expected ? table('double', 'expected', outputs.length, expected.map((row) => row.map(number))) : []),
    'int main(void) {',
    `  ${name}_state state;`,
    `  double out[${outputs.length}];`,
    `  ${name}_init(&state);`,
    `  for (int step = 0; step < ${steps.length}; step++) {`,
    `    ${name}_run(&state, ${chart ? 'events[step][0], ' : ''}inputs[step], out);`,
    `    for (int k = 0; k < ${outputs.length}; k++) {`,
    ...(expected
      ? [
          '      const double want = expected[step][k];',
          '      if (out[k] == want || fabs(out[k] - want) <= 1e-9 * fmax(1.0, fabs(want))) continue;',
          '      printf("step %d, output %d: %.17g in place of %.17g\\n", step, k, out[k], want);',
          '      return 1;',
        ]
      : ['      printf(k ? ",%.17g" : "%.17g", out[k]);']),
    '    }',
    ...(expected ? [] : ['    putchar(\'\\n\');']),
    '  }',
    ...(expected ? ['  puts("ok");'] : []),
    '  return 0;',
    '}',
    '',
  ].join('\n');
}
