/// Software in the loop: a folder that builds generated code with the person's own compiler and runs it on a table of
/// inputs, and the comparison of what comes out with the engine's own results.

import type { Generated } from './module';
import { isCodeName } from './names';

/**
 * One list serves both the type and the check at run time in silFiles. The kind matters twice:
 * "chart" puts an event first in each line, and "fixed" sends a missing value as NaN instead of 0.
 */
export const SIL_KINDS = ['float', 'fixed', 'chart'] as const;
export type SilKind = (typeof SIL_KINDS)[number];

/// The values of one step by input; a chart's step may have an `event` too.
export type SilStep = Readonly<Record<string, number | boolean | string | null | undefined>>;

type Code = Pick<Generated, 'ok' | 'name' | 'files' | 'inputs'>;

/**
 * The name is checked before it goes into C identifiers, file names and the Makefile, where a
 * stray character would change their meaning. The harness and Makefile are spread last, so they
 * win over generated files of the same name.
 */
export function silFiles(kind: SilKind, gen: Code | null | undefined): Record<string, string> {
  if (!SIL_KINDS.includes(kind) || !gen?.ok || !isCodeName(gen.name)) throw new Error('target_no_code');
  const { name } = gen;
  const makefile = [
    `# Software in the loop for ${name}: made by Orvane. \`make run\` builds with your own C compiler and prints one line per step (and nothing else).`,
    'CC ?= cc',
    'CFLAGS ?= -std=c99 -O2 -Wall -Wextra -ffp-contract=off',
    '',
    `sil: ${name}.c sil_main.c ${name}.h`,
    `\t$(CC) $(CFLAGS) -o sil ${name}.c sil_main.c -lm`,
    '',
    'run: sil',
    '\t@./sil inputs.csv',
    '',
    '.PHONY: run',
    '',
  ];
  return { ...gen.files, 'sil_main.c': silMain(name, kind === 'chart'), Makefile: makefile.join('\n') };
}

/**
 * Both arrays have one spare element, since C allows no array of length 0. A cell starting with
 * "t" is 1; strtod finds no number in "false", gives 0 and stays put, and strcspn then skips to
 * the comma. out - out is 0 for finite values only; the others are spelled the way JavaScript's
 * Number reads them, and 17 digits bring a double back exactly.
 */
const silMain = (name: string, chart: boolean) => `/* Feeds ${name} the lines of a table and prints what comes out, one line for each step. */
#include "${name}.h"
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

int main(int argc, char **argv) {
  static char line[65536];
  ${name}_state state;
  double in[${name}_inputs + 1];
  double out[${name}_outputs + 1];
  FILE *table = argc > 1 ? fopen(argv[1], "r") : NULL;
  if (!table) {
    fprintf(stderr, "The table of inputs can't be read.\\n");
    return 2;
  }
  ${name}_init(&state);
  while (fgets(line, sizeof line, table)) {
    char *at = line;
    int i;
${chart ? `    const size_t length = strcspn(at, ",\\r\\n");
    const char end = at[length];
    at[length] = '\\0';
    const ${name}_event event = ${name}_event_named(at);
    at += length + (end == ',');
` : ''}    for (i = 0; i < ${name}_inputs; i++) {
      in[i] = *at == 't' ? 1.0 : strtod(at, &at);
      at += strcspn(at, ",");
      if (*at == ',') at++;
    }
    ${name}_run(&state, ${chart ? 'event, ' : ''}in, out);
    for (i = 0; i < ${name}_outputs; i++) {
      if (i) putchar(',');
      if (out[i] - out[i] == 0) printf("%.17g", out[i]);
      else fputs(out[i] > 0 ? "Infinity" : out[i] < 0 ? "-Infinity" : "NaN", stdout);
    }
    putchar('\\n');
  }
  return fclose(table);
}
`;

/**
 * Writes no header, because the C program takes the first line as a step. Cells follow the order
 * of gen.inputs: a chart step { event: 'go', x: true } with inputs x and y gives "go,true,0".
 */
export function silInputsCsv(kind: SilKind, gen: Pick<Generated, 'inputs'>, steps: readonly SilStep[]): string {
  const cell = (value: SilStep[string]) => {
    if (kind === 'chart') return String(value ?? 0);
    return String(value === undefined || value === null ? (kind === 'fixed' ? NaN : 0) : Number(value));
  };
  // The dash holds the event's place when there is none, or the first input would be read as an
  // event.
  return steps.map((step) => `${[...(kind === 'chart' ? [step.event || '-'] : []), ...gen.inputs.map((name) => cell(step[name]))].join(',')}\n`).join('');
}

export interface SilRun {
  tool: string;
  args: string[];
  label: string;
  stdout?: string; // the file that keeps what the step prints
}

/// What to run in the folder, in order.
export function silSteps(): SilRun[] {
  // Building on its own leaves `make run` nothing to compile, so the file it fills holds the
  // program's rows without the compiler command.
  return [
    { tool: 'make', args: ['sil'], label: 'build' },
    { tool: 'make', args: ['run'], label: 'run', stdout: 'out/sil.csv' },
  ];
}

/**
 * Blank lines are dropped, so the newline at the end adds no row; "1,NaN" becomes [1, NaN].
 */
export function parseSilOutput(text: string): number[][] {
  return text.split(/\r?\n/).filter((line) => line.trim()).map((line) => line.split(',').map(Number));
}

export interface SilProblem {
  code: 'target.count' | 'target.columns';
  got?: number;
  want?: number;
  step?: number;
}

export interface SilComparison {
  ok: boolean;
  count: number; // rows compared
  worst: { err: number; step: number; column: number; got: number; want: number } | null;
  problems: SilProblem[];
}

/**
 * The error is relative for wanted values above 1 in size and absolute below: 200.5 for 200 gives
 * 0.0025, 0.3 for 0.1 gives 0.2. Equal infinities give 0, and a finite value against one that
 * isn't gives Infinity, which fails under any finite tolerance.
 */
export function compareSil(rows: readonly (readonly number[])[], expected: readonly (readonly number[])[], { tol = 1e-9 }: { tol?: number } = {}): SilComparison {
  // A wrong number of rows is noted, yet the rows both sides have are still compared, so worst
  // stays informative.
  const problems: SilProblem[] = rows.length === expected.length ? [] : [{ code: 'target.count', got: rows.length, want: expected.length }];
  let worst: SilComparison['worst'] = null;
  let count = 0;
  for (; count < Math.min(rows.length, expected.length); count++) {
    const [row, wanted] = [rows[count], expected[count]];
    if (row.length !== wanted.length) {
      // Leaves before count goes up, so count excludes this row.
      problems.push({ code: 'target.columns', step: count });
      break;
    }
    for (const [column, got] of row.entries()) {
      const want = wanted[column];
      const err = Number.isFinite(got) && Number.isFinite(want) ? Math.abs(got - want) / Math.max(1, Math.abs(want)) : got === want ? 0 : Infinity;
      if (!worst || err > worst.err) worst = { err, step: count, column, got, want };
    }
  }
  return { ok: !problems.length && (worst?.err ?? 0) <= tol, count, worst, problems };
}
