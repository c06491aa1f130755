/// Generated C is built by `make` with the machine's own compiler, run, and held against the engine's results.

import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import {
  addBlock, checkC, compareSil, connect, generateC, generateChartC, generateFixedC, parseSilOutput, runChart, silFiles, silInputsCsv, silSteps, simulate,
  simulateFixed, testMain, type Chart, type Diagram, type Formats, type Generated, type SilKind, type SilStep,
} from '../index';

/**
 * A tool that is not installed gives a null status here and no exception, so the tests that build
 * C are skipped and the others still run.
 */
const compiler = ['make', 'cc'].every((tool) => spawnSync(tool, ['--version']).status === 0);
const built = test.runIf(compiler);

/// Where the compiler can, it also watches the run for what C leaves undefined, and warnings count as errors.
const strict = '-std=c99 -O2 -Wall -Wextra -Werror -ffp-contract=off -fsanitize=undefined -fno-sanitize-recover';
/**
 * Compiles an empty program from standard input with all the strict flags. It fails when gcc is
 * absent or lacks the sanitizer, and the tests then go on with the default compiler and flags.
 * Among the flags, -ffp-contract=off matters for the figures: a fused multiply-add rounds once
 * where the engine rounds twice.
 */
const watches = spawnSync('gcc', [...strict.split(' '), '-x', 'c', '-o', '/dev/null', '-'], { input: 'int main(void) { return 0; }' }).status === 0;
const env = watches ? { ...process.env, CC: 'gcc', CFLAGS: strict } : process.env;

/// Does what a host does: writes the folder, runs its steps in order, and reads what the last one printed.
function runFolder(kind: SilKind, gen: Generated, steps: readonly SilStep[]): number[][] {
  // Without this a refused diagram would show up as a puzzling build error; now the test fails
  // with the generator's own words.
  if (!gen.ok) throw new Error(gen.problems.map(({ text }) => text).join('\n'));
  const folder = mkdtempSync(join(tmpdir(), 'sil-'));
  try {
    const files = { ...silFiles(kind, gen), 'inputs.csv': silInputsCsv(kind, gen, steps) };
    for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text);
    // Has to exist before the steps run, since the output that is read back lies in it and writing
    // a file does not create its folder.
    mkdirSync(join(folder, 'out'));
    for (const { tool, args, stdout } of silSteps()) {
      const run = spawnSync(tool, args, { cwd: folder, encoding: 'utf8', env });
      // Also true when the tool could not start or was killed by a signal, as the status is null
      // then. A sanitizer finding ends the program with a failure and so lands here too.
      if (run.status !== 0) throw new Error(run.stderr);
      if (stdout) writeFileSync(join(folder, stdout), run.stdout);
    }
    return parseSilOutput(readFileSync(join(folder, 'out/sil.csv'), 'utf8'));
  } finally {
    // Runs after a failure as well, so no folder stays behind; the results have been read by then.
    rmSync(folder, { recursive: true });
  }
}

/**
 * A repeatable signal without random numbers: the sine's phase grows with the square of i, so slow
 * and fast changes both occur, and the factor in front swings between 1/e and e. Values stay
 * within e times the scale, about 54 for a scale of 20.
 */
const wave = (n: number, scale: number) => Array.from({ length: n }, (_, i) => scale * Math.sin(i * i * 0.37) * Math.exp(Math.cos(i)));
/**
 * Turns columns into rows: { u: [1, 2], v: [3, 4] } becomes [{ u: 1, v: 3 }, { u: 2, v: 4 }]. The
 * first list sets the number of steps, so the others must be at least as long.
 */
const stepsOf = (inputs: Record<string, number[]>): SilStep[] =>
  Object.values(inputs)[0].map((_, i) => Object.fromEntries(Object.entries(inputs).map(([name, values]) => [name, values[i]])));

/**
 * Wires are written as from>to:port, separated by white space, with port 0 when none is given. All
 * blocks are added before the first wire, so the order in which they are listed does not restrict
 * the wiring. It does set the order of inputs and outputs in the rows.
 */
function diagram(blocks: Record<string, [type: string, params?: Record<string, number | string | number[]>]>, wires: string): Diagram {
  const d: Diagram = { blocks: [], wires: [] };
  for (const [id, [type, params]] of Object.entries(blocks)) addBlock(d, type, params, null, id);
  for (const wire of wires.split(/\s+/)) {
    const [from, to, port] = wire.split(/[>:]/);
    connect(d, from, to, Number(port ?? 0));
  }
  return d;
}

// The 0.03 s delay among 0.01 s blocks brings in the code that holds a value between samples, and
// `unused` the code for a value nobody reads.
built('a diagram in double precision', () => {
  const d = diagram({
    set: ['input'], load: ['input'], error: ['sum', { signs: '+-' }], control: ['dpid', { Ts: 0.01, kp: 2, ki: 3, kd: 0.05, N: 40 }], limit: ['saturation', { lower: -5, upper: 5 }],
    plant: ['dtf', { Ts: 0.01, num: [0.02, 0.01], den: [1, -1.7, 0.72] }], slow: ['delay', { Ts: 0.03, initial: 1 }], wobble: ['sine', { amp: 0.1, freq: 7, phase: 0.4, bias: 1e-7 }],
    shape: ['math', { fn: 'sign' }], both: ['sum', { signs: '+-++' }], y: ['output'], slowly: ['output'], late: ['step', { time: 0.5 }], unused: ['gain', { k: -0.5 }],
  }, 'set>error:0 plant>error:1 error>control control>limit limit>plant plant>both:0 load>both:1 wobble>both:2 late>both:3 both>y error>shape shape>slow slow>slowly set>unused');
  const inputs = { set: wave(200, 2), load: wave(200, -0.3) };
  // From 0 to 1.99 in steps of 0.01 makes 200 samples, one for each input row.
  const { ok, signals } = simulate(d, { tEnd: 1.99, dt: 0.01, inputs });
  const rows = runFolder('float', generateC(d, { name: 'loop' }), stepsOf(inputs));
  // Columns stand in the order in which the outputs appear in the diagram: y, then slowly.
  const expected = signals.y.map((y, i) => [y, signals.slowly[i]]);
  expect([ok, compareSil(rows, expected)]).toEqual([true, { ok: true, count: 200, worst: expect.objectContaining({ err: expect.closeTo(0, 12) }), problems: [] }]);
});

built.each(['nearest', 'floor'] as const)('a diagram in fixed point, rounding to %s, bit for bit', (rounding) => {
  const d = diagram({
    u: ['input'], v: ['input'], k: ['gain', { k: -1.7 }], s: ['sum', { signs: '+-+' }], p: ['product', { inputs: 3 }], c: ['constant', { value: 0.3 }],
    filter: ['dtf', { Ts: 0.1, num: [0.2, 0.1, 0.05], den: [1, -1.2, 0.4] }], sum: ['dintegrator', { Ts: 0.1, initial: 2 }], old: ['delay', { Ts: 0.1, initial: -1 }],
    lim: ['saturation', { lower: -3, upper: 2.5 }], y: ['output'], z: ['output'], w: ['output'],
  }, 'u>k k>s:0 v>s:1 c>s:2 s>filter filter>lim lim>y u>p:0 v>p:1 s>p:2 p>old old>z v>sum sum>w');
  // also formats in which values run over, fall short and are shifted far both ways
  const formats: Formats = {
    u: { W: 16, F: 10 }, v: { W: 32, F: 31 }, k: { W: 18, F: 9 }, s: { W: 32, F: 20 }, p: { W: 32, F: 31 }, c: { W: 8, F: 6 }, filter: { W: 24, F: 16 }, sum: { W: 12, F: 5 },
    old: { W: 32, F: 28 }, lim: { W: 16, F: 12 }, y: { W: 32, F: 31 }, z: { W: 9, F: 3 }, w: { W: 32, F: 24 },
  };
  // `u` has 16 bits with 10 behind the point and so ends just below 32, while this wave may go up
  // to about 54. `lim` lets 2.5 through, yet `y` with 31 bits behind the point ends just below 1.
  const inputs = { u: wave(200, 20), v: wave(200, 0.6) };
  const { ok, out } = simulateFixed(d, formats, { steps: 200, inputs, rounding });
  const rows = runFolder('fixed', generateFixedC(d, formats, { name: 'whole_loop', rounding }), stepsOf(inputs));
  // Compared without a tolerance. Scaling a 32-bit whole number by a power of two is exact in a
  // double, so any difference comes from the arithmetic itself.
  expect([ok, rows]).toEqual([true, out.y.values.map((y, i) => [y, out.z.values[i], out.w.values[i]])]);
});

// The expressions seek the edges of 32-bit numbers: `count` starts one below the largest, `n % 7`
// is zero for n = 0 and n = -7 and then serves as a divisor, and `n - n` always does so as zero.
// Where the sanitizer is on, an overflow left to plain C would stop the program.
built('a statechart', () => {
  const chart: Chart = {
    format: 'wj-chart', name: 'press', events: ['start', 'stop'],
    vars: [
      { name: 'force', type: 'real', kind: 'input' }, { name: 'guard', type: 'bool', kind: 'input' }, { name: 'n', type: 'int', kind: 'input' },
      { name: 'count', type: 'int', kind: 'output', init: 2147483646 }, { name: 'big', type: 'int', kind: 'output' }, { name: 'ratio', type: 'real', kind: 'output' },
      { name: 'open', type: 'bool', kind: 'output', init: true }, { name: 'spare', type: 'int' },
    ],
    states: [
      { name: 'idle', initial: true, entry: 'open = true', during: 'big = (n + 2147483647) * (n - 5) * (n * n) / (n % 7); spare -= n * n' },
      { name: 'work', entry: 'open = !guard', exit: 'count += 2147483647; ratio = (abs(ratio) + 1) / (n - n)' },
      { name: 'down', parent: 'work', initial: true, during: 'ratio = force / n; count += 1; big = 2147483647 + 1; big /= -1' },
      { name: 'up', parent: 'work', entry: 'ratio = abs(min(force, n)) * 0.5', during: 'big = force * 1e9; spare = (guard + 2147483647) / 2; big -= spare' },
    ],
    transitions: [
      { from: 'idle', to: 'work', event: 'start', guard: 'guard || n > 3 && force != 0', action: 'count = -7 / 2 % 3 - 2147483647' },
      { from: 'down', to: 'up', guard: 'force > 1.5' },
      { from: 'up', to: 'down', guard: 'max(n, -n) * 1 < 3 ? true : !guard' },
      { from: 'work', to: 'idle', event: 'stop', action: 'big = -(-2147483647 - 1) - n' },
    ],
  };
  // As 5 and 6 share no factor, `n` takes all six values in every six steps: 0, 12, -2147483648,
  // 2147483647, 3, -7. Start comes at steps 2, 13, 24 and so on, stop at 16, 33, 50; where both
  // fall together, as at step 101, start wins.
  const steps = wave(300, 2).map((force, i) => ({
    force, guard: i % 3 > 0, n: [0, -7, 3, 2147483647, -2147483648, 12][(i * 5) % 6], event: i % 11 === 2 ? 'start' : i % 17 === 16 ? 'stop' : null,
  }));
  const run = runChart(chart, steps);
  const rows = runFolder('chart', generateChartC(chart), steps);
  // Three different states must turn up, otherwise a chart that never left `idle` could agree
  // without showing much.
  expect([run.problems, new Set(run.steps.map(({ state }) => state)).size]).toEqual([[], 3]);
  const compared = compareSil(rows, run.rows);
  expect(compared).toEqual({ ok: true, count: 300, worst: expect.objectContaining({ err: 0 }), problems: [] });
});

built('a test program says whether the code does as it should', () => {
  const d = diagram({ u: ['input'], z: ['delay', { initial: 3 }], y: ['output'] }, 'u>z z>y');
  const gen = generateC(d, { name: 'late' });
  // The delay puts out 3, then 1.5, then -2. What the third step takes in would only appear in a
  // fourth, so the empty record there cannot change the result.
  const steps = [{ u: 1.5 }, { u: -2 }, {}];
  // Compiler messages are joined with what the program prints, so a mere warning breaks the
  // comparison below although warnings do not stop this build.
  const says = (expected: number[][] | null) => {
    const folder = mkdtempSync(join(tmpdir(), 'sil-'));
    for (const [name, text] of Object.entries({ ...gen.files, 'main.c': testMain('float', gen, steps, expected) })) writeFileSync(join(folder, name), text);
    const { stderr } = spawnSync('cc', ['-std=c99', '-Wall', '-Wextra', '-o', 'tried', 'late.c', 'main.c', '-lm'], { cwd: folder, encoding: 'utf8' });
    const { stdout } = spawnSync(join(folder, 'tried'), { encoding: 'utf8' });
    rmSync(folder, { recursive: true });
    return stderr + stdout;
  };
  // Without expected values the program prints its outputs; with them it says ok or names the
  // first step and output that differ, counted from 0.
  expect([says(null), says([[3], [1.5], [-2]]), says([[3], [1], [-2]])]).toEqual(['3\n1.5\n-2\n', 'ok\n', 'step 1, output 0: 1.5 in place of 1\n']);
});

// The decoys must not count: `goto` in a comment, `if` and `&&` in a text, `?` in a macro that
// runs over two lines. What remains in `twist` is one if, one && and one ?, so its complexity is 1
// + 3 = 4. `later` has no body and is no function here, while `plain` is found behind its `*`.
test('code is looked through for what makes it hard to trust', () => {
  const { functions, problems } = checkC(`#include <x.h> // if (
    #define TWICE(x) \\
      (x ? 2 : 1)
    static size_t twist(int32_t a) { /* goto */
      char *text = "if ? \\" &&";
      if (a && *text) { goto end; }
      end: return twist(a ? a : 1) + (size_t)malloc(3);
    }
    int32_t later(void);
    my_type_t *plain(void) { return 0; }`);
  expect(functions).toEqual([{ name: 'twist', line: 4, lines: 5, complexity: 4 }, { name: 'plain', line: 10, lines: 1, complexity: 1 }]);
  expect(problems.map(({ code, from, severity }) => `${code} ${from} ${severity}`)).toEqual(['code.type 5 info', 'code.goto 6 error', 'code.recursion 7 error', 'code.heap 7 error']);
  const d = diagram({ u: ['input'], z: ['delay'], y: ['output'] }, 'u>z z>y');
  const formats = Object.fromEntries(d.blocks.map(({ id }) => [id, { W: 16, F: 8 }]));
  const own = [generateC(d, { name: 'late' }), generateFixedC(d, formats, { name: 'whole' })].map(({ name, files }) => checkC(files[`${name}.c`]));
  // The generated files have to pass the same check. Both hold the init, step and run functions;
  // fixed point adds `move`, `finish` and `whole`, which makes six.
  expect(own.map((each) => [each.functions.length, each.problems])).toEqual([[3, []], [6, []]]);
});

test('the folder, its inputs and the comparison', () => {
  const gen = { ok: true, name: 'ctl', files: { 'ctl.c': 'code' }, inputs: ['a', 'b'] };
  const files = silFiles('float', gen);
  expect(files['ctl.c']).toBe('code');
  expect(files.Makefile.split('\n').slice(4, 9)).toEqual(['sil: ctl.c sil_main.c ctl.h', '\t$(CC) $(CFLAGS) -o sil ctl.c sil_main.c -lm', '', 'run: sil', '\t@./sil inputs.csv']);
  // The name ends up in file names and in a makefile whose lines go to a shell, so blanks, shell
  // signs, C keywords and the name of the folder's own main file must all be refused.
  for (const name of ['x; rm -rf', 'a b', 'int', '$(shell)', 'sil_main', '']) expect(() => silFiles('float', { ...gen, name })).toThrow('target_no_code');
  expect(() => silFiles('plc' as SilKind, gen)).toThrow('target_no_code');
  // Columns follow `inputs`, and only a chart gets one for the event, with "-" for none. A missing
  // value is written as 0, but as NaN for fixed point, where `whole` in the generated C turns it
  // into 0.
  expect((['float', 'fixed', 'chart'] as const).map((kind) => silInputsCsv(kind, gen, [{ a: 0.1, event: 'go' }, { a: 1, b: 2 }]))).toEqual(['0.1,0\n1,2\n', '0.1,NaN\n1,2\n', 'go,0.1,0\n-,1,2\n']);
  // Windows line ends and empty lines are passed over; a blank cell reads as 0 and a word as NaN.
  expect(parseSilOutput('1,2.5\r\n\n ,x\n')).toEqual([[1, 2.5], [0, NaN]].slice(0, 2));
  expect(compareSil([[1], [2]], [[1], [2]])).toMatchObject({ ok: true, count: 2, worst: { err: 0 } });
  expect(compareSil([[1]], [[1], [2]]).problems).toEqual([{ code: 'target.count', got: 1, want: 2 }]);
  expect(compareSil([[1], [2, 3]], [[1], [2]]).problems).toEqual([{ code: 'target.columns', step: 1 }]);
  // The error is relative to the size of the value: 1e-8 off at 1000 counts as 1e-11.
  expect(compareSil([[1000 + 1e-8]], [[1000]]).worst!.err).toBeCloseTo(1e-11, 13);
  // Two NaN do not count as equal, so code that yields NaN fails even when the engine does the
  // same.
  expect(compareSil([[NaN]], [[NaN]]).ok).toBe(false);
});
