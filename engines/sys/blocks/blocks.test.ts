/*
 * Builds small diagrams and follows them through editing, compiling, simulation, fixed-point
 * comparison and C generation. Most diagrams come from chain, whose blocks are named b1, b2 and so
 * on in order, and the expectations rely on those names. Simulated signals are held against closed
 * formulas, while faulty diagrams are judged by their problem codes. Editing calls change the
 * diagram in place and throw when they refuse, whereas compiling and running report problems in
 * their result.
 */
import { expect, test } from 'vitest';
import { addBlock, compareToFloat, compile, connect, dtfCoefficients, generateC, kindOf, lit, simulate, type Diagram } from '../index';

const empty = (): Diagram => ({ blocks: [], wires: [] });

/// Blocks in a row, each feeding the next.
function chain(...blocks: [type: string, params?: Record<string, number | string | number[]>][]): Diagram {
  const d = empty();
  blocks.forEach(([type, params]) => addBlock(d, type, params));
  // The port is left out, so each wire goes to the first input; further inputs need a connect of
  // their own.
  for (let i = 1; i < blocks.length; i++) connect(d, d.blocks[i - 1].id, d.blocks[i].id);
  return d;
}

test('blocks get a free name and a place', () => {
  const d = empty();
  expect([addBlock(d, 'gain'), d.blocks[0]]).toEqual(['b1', { id: 'b1', type: 'gain', params: { k: 1 }, pos: [40, 40] }]);
  // Text that reads as a number becomes one and anything else becomes 0, hence the place [7, 0].
  addBlock(d, 'gain', { k: 3 }, ['7', 'x'], 'b3');
  expect(d.blocks[1]).toMatchObject({ params: { k: 3 }, pos: [7, 0] });
  // b2 is still free here, but the name given next is b4, past the b3 chosen by hand.
  expect(addBlock(d, 'sum')).toBe('b4');
});

// The type 'constructor' is a name every plain object inherits, so looking it up without care
// would find something.
test.each<[string, (d: Diagram) => unknown, string]>([
  ['an unknown type', (d) => addBlock(d, 'constructor'), 'There is no block of the type "constructor".'],
  ['a name of 32 signs', (d) => addBlock(d, 'gain', {}, null, 'a'.repeat(32)), 'is taken, or no name'],
  ['a name that begins with a digit', (d) => addBlock(d, 'gain', {}, null, '1a'), 'is taken, or no name'],
  ['a name twice', (d) => addBlock(d, 'gain', {}, null, 'b1'), 'is taken, or no name'],
  ['a wire to nowhere', (d) => connect(d, 'b1', 'b9'), 'two blocks'],
  ['a wire from a sink', (d) => connect(d, 'b2', 'b1'), 'b2 has no output.'],
  ['a wire into a source', (d) => connect(d, 'b1', 'b1', 0), 'b1 has no input 1.'],
])('%s is refused and changes nothing', (_, edit, words) => {
  const d = chain(['constant'], ['output']);
  // Edits work on the diagram itself, so only a deep copy can show that a refused one left nothing
  // behind.
  const before = structuredClone(d);
  expect(() => edit(d)).toThrow(words);
  expect(d).toEqual(before);
});

test('an input has one wire', () => {
  const d = chain(['constant'], ['output']);
  // The new constant is b3, and its wire replaces the one from b1 at the same port.
  connect(d, addBlock(d, 'constant'), 'b2');
  expect(d.wires).toEqual([{ from: 'b3', to: 'b2', port: 0 }]);
});

test('coefficients, timing and C literals', () => {
  // Everything is divided by the leading 2 of the denominator: [0, 1] becomes [0, 0.5] and [2, 4]
  // becomes [1, 2].
  expect(dtfCoefficients([0, 1], [2, 4])).toEqual({ ok: true, b: [0, 0.5], a: [1, 2] });
  expect([dtfCoefficients([1, 2, 3], [1, 1]), dtfCoefficients([1], [0, 0])]).toEqual([{ ok: false, why: 'improper' }, { ok: false, why: 'zero' }]);
  // Rates come out once each and in rising order, however the blocks are drawn.
  expect(kindOf(chain(['delay', { Ts: 0.2 }], ['delay', { Ts: 0.1 }], ['zoh', { Ts: 0.2 }], ['tf']))).toEqual({ continuous: true, discrete: true, rates: [0.1, 0.2] });
  // Whole numbers get a decimal point so that C doesn't take them for integers, and negative ones
  // get brackets so that a minus in front can't form "--".
  expect([3, -2, -0.5, 0.1, -0, 1e21, 1e-7].map(lit)).toEqual(['3.0', '(-2.0)', '(-0.5)', '0.1', '(-0.0)', '1e+21', '1e-7']);
  expect(() => lit(NaN)).toThrow();
});

test.each<[string, Diagram, (t: number) => number]>([
  ['a lag of second order', chain(['constant', { value: 2 }], ['tf', { num: [4], den: [1, 2, 4] }], ['output']),
    (t) => 2 * (1 - Math.exp(-t) * (Math.cos(Math.sqrt(3) * t) + Math.sin(Math.sqrt(3) * t) / Math.sqrt(3)))],
  ['a step after a while', chain(['step', { time: 0.505 }], ['integrator', { initial: 3 }], ['output']), (t) => 3 + Math.max(0, t - 0.505)],
  ['a fast lag', chain(['constant'], ['tf', { num: [1], den: [1e-3, 1] }], ['output']), (t) => 1 - Math.exp(-1000 * t)],
  ['a sampled integral', chain(['ramp'], ['dintegrator', { Ts: 0.03 }], ['output']), (t) => {
    // By time t there have been n steps, and the ramp's earlier samples add up to Ts² · n(n − 1) /
    // 2; for n = 3 that is 0.0027. The 1e-9 keeps rounding from losing a step at exact multiples
    // of 0.03.
    const n = Math.floor(t / 0.03 + 1e-9);
    return (0.03 ** 2 * n * (n - 1)) / 2;
  }],
])('%s runs as the formula says', (_, d, formula) => {
  const { ok, t, signals } = simulate(d, { tEnd: 2, dt: 0.01 });
  // Each chain ends in b3. A NaN in the signal would make the maximum NaN and fail the comparison
  // below.
  const worst = t.reduce((most, at, i) => Math.max(most, Math.abs(signals.b3[i] - formula(at))), 0);
  expect([ok, t.length, worst < 1e-6]).toEqual([true, 201, true]);
});

test('a loop closes over a block that looks back, and not without one', () => {
  const d = chain(['sum', { signs: '+-' }], ['integrator'], ['output']);
  connect(d, addBlock(d, 'constant', { value: 5 }), 'b1', 0);
  // The integrator's output returns with a minus sign, so y' = 5 − y, which gives 5 · (1 − e^−t)
  // from a start at 0.
  connect(d, 'b2', 'b1', 1);
  const { signals, t } = simulate(d, { tEnd: 1, dt: 0.5 });
  expect(signals.b2.map((y, i) => y - 5 * (1 - Math.exp(-t[i])))).toEqual([0, 0, 0].map((zero) => expect.closeTo(zero, 7)));
  // A gain needs its input at once, so the same wiring now waits for itself. Its missing k comes
  // from the defaults when compiling.
  d.blocks[1].type = 'gain';
  expect(compile(d).problems.map(({ code, about }) => [code, about.map(({ id }) => id).sort()])).toEqual([['loop', ['b1', 'b2']]]);
});

test('what cannot run says so', () => {
  const codes = (d: Diagram, tEnd = 1) => simulate(d, { tEnd, dt: 0.1 }).problems.map(({ code }) => code);
  // Every faulty block is reported, not just the first. The gain's open input isn't listed,
  // because errors end compiling before that warning.
  expect(codes(chain(['gain', { k: NaN }], ['delay', { Ts: 0 }], ['dtf', { num: [1, 1], den: [1] }]))).toEqual(['param', 'time', 'improper']);
  expect(codes(chain(['gain'], ['output']), Infinity)).toEqual(['open', 'time']);
  // Entries that are no records are skipped, and null parameters leave the defaults. An open input
  // is only a warning, so the result is still ok.
  expect(compile({ blocks: [null, 5, { id: 'a', type: 'gain', params: null }], wires: null } as never)).toMatchObject({ ok: true, problems: [{ code: 'open' }] });
  const forged = chain(['constant'], ['output']);
  // Set directly, since addBlock would refuse such a name. Without its wires, only the id is left
  // to report.
  forged.blocks[0].id = 'x; system("ls"); int y';
  forged.wires = [];
  expect(generateC(forged, { name: 'ctl' }).problems.map(({ code }) => code)).toEqual(['id']);
  const burst = chain(['product'], ['integrator', { initial: 1 }], ['output']); // x' = x² has no value at 1 s
  connect(burst, 'b2', 'b1', 0);
  connect(burst, 'b2', 'b1', 1);
  // The run goes to 2 s, past the moment at which the solution 1 / (1 − t) breaks down.
  expect(codes(burst, 2)).toEqual(['diverged']);
});

test('fixed point stays near floating point, and says what it needs', () => {
  const d = chain(['input'], ['dtf', { Ts: 0.1, num: [0.5], den: [1, -0.5] }], ['output']);
  const formats = Object.fromEntries(d.blocks.map(({ id }) => [id, { W: 16, F: 10 }]));
  const inputs = { b1: Array.from({ length: 200 }, (_, i) => Math.sin(i / 9)) };
  const { ok, maxError, ulp } = compareToFloat(d, formats, { inputs });
  // An error above zero shows that rounding really took place; less than three steps of 2^−10
  // shows that it doesn't build up in the feedback.
  expect([ok, maxError > 0, maxError < 3 * 2 ** -10, ulp]).toEqual([true, true, true, { b3: 2 ** -10 }]);
  const faults = (other: Diagram, f = formats) => compareToFloat(other, f).problems.map(({ code, about }) => [code, ...about.map(({ id }) => id)]);
  expect(faults(chain(['input'], ['math'], ['output']))).toEqual([['block', 'b2']]);
  // Blocks without a format are gathered in one problem.
  expect(faults(d, { b2: { W: 16, F: 3 } })).toEqual([['format', 'b1', 'b3']]);
  // 0.25 is 256 steps of 2^−10, so it is held exactly.
  expect(compareToFloat(chain(['constant', { value: 0.25 }], ['output']), formats, { steps: 3 })).toMatchObject({ ok: true, maxError: 0 });
});
