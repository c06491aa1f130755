/*
 * Checks converters, rectifiers and their helpers against hand formulas. The circuit tests build a
 * stage or wire up a Converter, let it run well past its start and judge only what follows `from`,
 * so the transient does not count. The others cover gate edges, the matrix exponential, device
 * tables and the control loop. The last test ties two routes together by comparing the averaged
 * model's gain with the slope found by switched simulation.
 */
import { expect, test } from 'vitest';
import { averaged, boost, buck, buckBoost, compensator, Converter, expm1, gateAt, nextGateEdge, parseTable, rectifier, tableAt, typeIII } from '../index';

test('a 100 kHz buck stage settles at half its 12 V less the drops and stays there for 2,000 periods', () => {
  const converter = buck({ vin: 12, l: 100e-6, c: 47e-6, r: 3, f: 1e5, duty: 0.5, ron: 0.01, vf: 0.4, rl: 0.05 });
  const { ok, v, t, mean } = converter.simulate({ tstop: 0.02, dt: 1e-5, from: 0.003 });
  // 17 ms in steps of 10 µs are 1,700 steps, and the first sample makes 1,701.
  expect([ok, t.length]).toEqual([true, 1701]);
  // duty · vin = iout · (r + rl + ron) + (1 − duty) · vf
  const expected = (3 * (6 - 0.2)) / (3 + 0.05 + 0.01);
  // That is 17.4 / 3.06, about 5.686 V.
  expect(mean.out).toBeCloseTo(expected, 3);
  // A step equals one switching period, so samples fall at the same phase and their spread shows
  // drift, not ripple.
  expect(Math.max(...v.out) - Math.min(...v.out)).toBeLessThan(0.002);
});

test('the ripple is that of the textbook', () => {
  // Here the step is a hundredth of a period, fine enough to catch the peaks over the last ten
  // periods.
  const { x, v } = buck({ vin: 12, l: 100e-6, c: 47e-6, r: 3, f: 1e5, duty: 0.5, ron: 1e-6 }).simulate({ tstop: 6e-3, dt: 1e-7, from: 5.9e-3 });
  const swing = (list: number[]) => Math.max(...list) - Math.min(...list);
  // (12 − 6) · 0.5 / (L·f) gives 0.3 A; divided by 8·C·f this leaves about 8 mV on the output.
  const ripple = (6 * 0.5) / (100e-6 * 1e5);
  expect(swing(x.L1)).toBeCloseTo(ripple, 2);
  expect(swing(v.out) / (ripple / (8 * 47e-6 * 1e5))).toBeCloseTo(1, 1);
});

// The ideal ratios are 1 / (1 − duty) = 2 and −duty / (1 − duty) = −1.
test.each([
  ['boost', 24, boost],
  ['buck-boost', -12, buckBoost],
])('a %s stage at half duty turns 12 V into %i V', (_, expected, build) => {
  const { mean } = build({ vin: 12, l: 200e-6, c: 100e-6, r: 20, f: 1e5, duty: 0.5, ron: 1e-5 }).simulate({ tstop: 0.05, dt: 1e-4, from: 0.045 });
  expect(mean.out).toBeCloseTo(expected, 1);
});

test('with a light load the current stops, and the output rises as the textbook says', () => {
  const { mean, dev } = buck({ vin: 12, l: 10e-6, c: 47e-6, r: 100, f: 1e5, duty: 0.3, ron: 1e-5 }).simulate({ tstop: 0.04, dt: 1e-7, from: 0.0399 });
  // k = 0.02 is far below 1 − duty = 0.7, so the current stops in each period. The formula gives
  // about 10.1 V, where continuous conduction would give 3.6 V.
  const k = (2 * 10e-6 * 1e5) / 100;
  expect(mean.out).toBeCloseTo((12 * 2) / (1 + Math.sqrt(1 + (4 * k) / 0.3 ** 2)), 2);
  expect(Math.min(...dev.D1.i)).toBeGreaterThan(-2e-5);
});

test('rectifiers give the mean of their half waves, and a capacitor holds the peak', () => {
  const mean = (values: object) => rectifier({ vm: 100, f: 50, r: 100, ron: 1e-4, ...values }).simulate({ tstop: 0.2, dt: 1e-3, from: 0.1 }).mean;
  // A half wave averages 100 / π, about 31.8 V; without `kind` the next line expects twice that, a
  // full wave.
  expect(mean({ kind: 'half' }).p).toBeCloseTo(100 / Math.PI, 1);
  expect(mean({}).p).toBeCloseTo(200 / Math.PI, 1);
  expect(mean({ l: 1, c: 1e-4 }).out).toBeCloseTo(200 / Math.PI, 0);
  // Two diode drops of 1 V leave a peak of 98 V. About 1 A drawn for up to 10 ms from 10 mF sags
  // it by less than 1 V, so the mean stays above 97.
  const held = mean({ c: 0.01, vf: 1 }).p;
  expect(held).toBeGreaterThan(97);
  expect(held).toBeLessThan(98);
});

test('what cannot run says why', () => {
  const codes = (converter: Converter) => converter.simulate({ tstop: 1, dt: 0.1 }).problems.map(({ code }) => code);
  // One run has to report all three problems, in this order, instead of stopping at the first.
  expect(codes(new Converter().R('R1', 'a', 'b', 0).SW('S1', 'a', 'b', { gate: { period: 0, duty: 0.5 } }))).toEqual(['power.bad-value', 'power.bad-gate', 'power.no-ground']);
  // Two ideal sources hold the same node at 5 V and 6 V, which no current can reconcile.
  expect(codes(new Converter().V('V1', 'a', '0', 5).V('V2', 'a', '0', 6))).toEqual(['power.no-solution']);
});

test('a three-phase rectifier with its chokes in a star, and a capacitor across a source', () => {
  // C0 sits directly across an ideal source, so its voltage is dictated and cannot be an
  // independent state.
  const converter = new Converter().V('V1', 'x', '0', 5).C('C0', 'x', '0', 1e-6).C('C1', 'p', '0', 1e-3).R('R1', 'p', '0', 50);
  ['a', 'b', 'c'].forEach((phase, i) => {
    // The star point n is not tied to ground; current returns through the diodes alone.
    converter.V(`V${phase}`, `s${phase}`, 'n', { sin: { amp: 325, freq: 50, phase: -120 * i } }).L(`L${phase}`, `s${phase}`, phase, 1e-3);
    converter.D(`D${phase}1`, phase, 'p').D(`D${phase}2`, '0', phase);
  });
  const { ok, mean } = converter.simulate({ tstop: 0.4, dt: 1e-3, from: 0.3 });
  // 3√3/π · 325 V, less 3ωL/π · I for the chokes
  expect([ok, mean.x]).toEqual([true, expect.closeTo(5, 6)]);
  // The chokes act like 0.3 ohms in series with the 50 ohm load, so the ideal 537.5 V drops by the
  // factor 1.006 to about 534.3 V.
  expect(mean.p / ((325 * 3 * Math.sqrt(3)) / Math.PI / (1 + (3 * 2 * Math.PI * 50 * 1e-3) / Math.PI / 50))).toBeCloseTo(1, 2);
});

test('a pulse train is read at and between its edges', () => {
  const gate = { period: 10, duty: 0.5 };
  // An edge belongs to the state it starts: off at 5, on again at 10. Time -1 falls at 9 within
  // the period before, hence off.
  expect([0, 4.9, 5, 9.9, 10, -1].map((t) => gateAt(gate, t))).toEqual([true, true, false, false, true, false]);
  expect(gateAt({ ...gate, invert: true }, 5)).toBe(true);
  // The next edge is strictly later than the time given, so asking at 5 yields 10. Returning 5
  // would keep a stepping caller in place.
  expect([0, 5, 7].map((t) => nextGateEdge(gate, t))).toEqual([5, 10, 10]);
  expect([nextGateEdge({ period: 10, duty: 1 }, 0), nextGateEdge({ period: 0, duty: 0.5 }, 0), nextGateEdge(true, 0)]).toEqual([null, null, null]);
  // Listed times flip the state one after another from on0: on, off from 1, on again from 2, with
  // no edge after that.
  const listed = { times: [1, 2], on0: true };
  expect([0, 1, 2].map((t) => [gateAt(listed, t), nextGateEdge(listed, t)])).toEqual([[true, 1], [false, 2], [true, null]]);
});

test('the exponential less one stays exact for small matrices and large', () => {
  const one = (x: number) => expm1([[x]])[0][0];
  // The tolerance is relative, so 0 must come back as exactly 0. At 1e-10, plain exp(x) − 1 would
  // lose about ten digits.
  for (const x of [0, 1e-10, -0.3, 3, -50]) expect(Math.abs(one(x) - Math.expm1(x))).toBeLessThanOrEqual(4e-15 * Math.abs(Math.expm1(x)));
  // The exponential is a quarter turn, [[0, -1], [1, 0]]; taking off the identity gives the
  // expected matrix.
  const turn = expm1([[0, -Math.PI / 2], [Math.PI / 2, 0]]);
  expect(turn.map((row) => row.map((value) => Math.round(value * 1e12) / 1e12))).toEqual([[-1, -1], [1, -1]]);
  expect(() => one(Infinity)).toThrow('expm: the matrix is not finite');
});

test('device tables come back by temperature, and say what does not fit', () => {
  // Rows and points are out of order on purpose, and semicolons and line breaks both separate
  // rows. The result must be sorted by temperature and current.
  const { table, problems } = parseTable('125: 0 0, 10 1.5, 20 2.4\n25: 20 2, 0 0, x, 10 1; 150: 0 0;; hot: 1 1; 200:');
  expect(table).toEqual({ temps: [25, 125], i: [0, 10, 20], rows: [[0, 1, 2], [0, 1.5, 2.4]] });
  expect(problems).toEqual(['The row at 150 °C has other currents than the first row.', '"hot: 1 1" is not a row: it begins with a temperature and a colon.', 'The row at 200 °C has no points.']);
  expect(parseTable(' ')).toEqual({ table: null, problems: ['The table is empty.'] });
  // At 5 A the rows give 0.5 and 0.75, and 75 °C lies midway: 0.625. Above 125 °C the last row
  // holds, while beyond 20 A its last slope of 0.09 continues to 2.4 + 0.9 = 3.3.
  expect([tableAt(table!, 75, 5), tableAt(table!, 200, 30)]).toEqual([0.625, expect.closeTo(3.3, 9)]);
});

test('a compensator closes the loop at its crossover, with phase to spare', () => {
  const model = averaged('buck', { vin: 12, l: 100e-6, c: 47e-6, r: 3, duty: 0.5 });
  // For a complex pair the distance from the origin is 1 / √(LC), whatever the load.
  expect(Math.hypot(...model.poles[0])).toBeCloseTo(1 / Math.sqrt(100e-6 * 47e-6), 6);
  const design = typeIII(model, { fc: 1e4, vm: 2, hf: 0.5 });
  expect([design.zeros[0], design.poles[0]]).toEqual([expect.closeTo((0.35 * 14586.5) / (2 * Math.PI), 0), 8e4]);
  const [[a, b], [c, d]] = [model.response(1e4), compensator(design)(1e4)];
  // 0.25 is hf / vm = 0.5 / 2, the factor typeIII includes when it sets k.
  const loop = [(a * c - b * d) * 0.25, (a * d + b * c) * 0.25];
  expect(Math.hypot(...loop)).toBeCloseTo(1, 9);
  // The phase margin is the loop's phase plus 180 degrees.
  expect((Math.atan2(loop[1], loop[0]) * 180) / Math.PI + 180).toBeGreaterThan(45);
});

test('the averaged boost stage answers a step of the duty as the switched one does', () => {
  const values = { vin: 12, l: 50e-6, c: 100e-6, r: 10, f: 2e5, ron: 1e-6 };
  const out = (duty: number) => boost({ ...values, duty }).simulate({ tstop: 0.03, dt: 1e-3, from: 0.025 }).mean.out;
  const [slope] = averaged('boost', { ...values, duty: 0.4 }).response(0);
  // The slope between duties 0.39 and 0.41 is set against the model's 12 / 0.6², about 33.3 V per
  // unit of duty.
  expect((out(0.41) - out(0.39)) / 0.02 / slope).toBeCloseTo(1, 2);
});
