/*
 * Checks the control and signal functions against results known in closed form, such as exact
 * phases, pole positions and window values. Most tests build a system with tf or a filter with
 * firDesign or iirDesign, pass it through one more function and compare numbers within a
 * tolerance. Others pin down edge cases: refused input, designs that report what they changed, and
 * figures that are NaN. The tests share no state, only the helper for approximate lists, so they
 * can run in any order.
 */
import { expect, test } from 'vitest';
import {
  acker, autoRange, bode, c2d, expm, filter, firDesign, freqz, iirDesign, matInv, polyFromRoots, prototype, rank, spectrum, stepInfo, tf, tf2ss, window,
  type FilterType, type TransferFunction,
} from '../index';

/**
 * Lets toEqual compare whole lists with rounding allowed; the length must still match exactly.
 */
const close = (values: readonly number[], digits = 10) => values.map((value) => expect.closeTo(value, digits));

test('an integrator lags by 90° everywhere, and a dead time adds its own lag', () => {
  const { w, phaseDeg } = bode(tf(1, [1, 0]));
  // The only root is 0, which autoRange leaves out as a corner, so its default range of 0.01 to
  // 100 applies.
  expect([w[0], w.at(-1), w.length]).toEqual([0.01, 100, 400]);
  expect(new Set(phaseDeg)).toEqual(new Set([-90]));

  // one second of delay turns the phase by whole turns between two points of the grid
  const late = bode(tf(1000, [1, 1000], 0, 1));
  // Holds without multiples of 360° because bode unwraps the lag alone and subtracts w · delay
  // afterwards.
  late.w.forEach((each, i) => expect(late.phaseDeg[i]).toBeCloseTo((-(each + Math.atan(each / 1000)) * 180) / Math.PI, 6));
});

test.each<[string, TransferFunction, number, number]>([
  ['a negative gain', tf(-1, [1, 1]), -180, -270],
  ['three lags', tf(1, [1, 3, 3, 1]), 0, -270],
  ['two integrators and a lead', tf([1, 1], [1, 0, 0]), -180, -90],
  ['a sampled integrator', tf(0.1, [1, -1], 0.1), -90, -180],
])('the phase of %s runs on without a jump', (_, system, first, last) => {
  const { phaseDeg } = bode(system);
  // With a corner at 1 rad/s the grid ends a factor of 30 away, where one lag is still atan(1/30)
  // ≈ 1.9° off its limit. Three lags make 5.7°, hence the bound of 6.
  expect([phaseDeg[0] - first, phaseDeg.at(-1)! - last].map(Math.abs).every((off) => off < 6)).toBe(true);
  // A missed unwrapping would show as a step of about 360°.
  expect(phaseDeg.every((phase, i) => !i || Math.abs(phase - phaseDeg[i - 1]) < 90)).toBe(true);
});

test('frequencies reach from the slowest to the fastest root, or to half the sample rate', () => {
  const range = autoRange(tf([1, 2], polyFromRoots([-0.3, -40, [-5, 5], [-5, -5]])));
  // The smallest root size is 0.3 and the largest 40, so the range is 0.3 / 30 to 40 · 30.
  expect([range.wMin, range.wMax]).toEqual(close([0.01, 1200], 6));
  expect(autoRange(tf(1, [1, -0.5], 0.01)).wMax).toBe(Math.PI / 0.01);
});

test('state space and pole placement', () => {
  const { A, B, C, D } = tf2ss(tf(1, [1, 3, 2]));
  expect([A, B, C, D]).toEqual([[[0, 1], [-2, -3]], [[0], [1]], [[1, 0]], [[0]]]);
  // The wanted polynomial is s² + 11s + 30 and the system's is s² + 3s + 2, so in this canonical
  // form K is [30 − 2, 11 − 3].
  expect(acker(A, B, [-5, -6])).toEqual({ ok: true, K: close([28, 8]), poly: [1, 11, 30] });
  expect(acker(A, B, [-5])).toEqual({ ok: false, why: 'count' });
  // With A the identity, A·B equals B; the two columns of the reachability matrix coincide and its
  // rank is 1.
  expect(acker([[1, 0], [0, 1]], [[1], [1]], [-5, -6])).toEqual({ ok: false, why: 'uncontrollable' });
  expect([rank([[1, 2, 3], [2, 4, 6], [0, 0, 1e-12]]), matInv([[1, 2], [2, 4]])]).toEqual([1, null]);
  // The exponential of this skew matrix is a rotation by 3 radians.
  expect(expm([[0, -3], [3, 0]])[0]).toEqual(close([Math.cos(3), -Math.sin(3)]));
});

// In the bilinear case c = 2 / 0.2 = 10, so 1/s becomes (z + 1) / (10z − 10), and dividing by the
// leading 10 gives 0.1, 0.1 over 1, −1.
test.each<[string, TransferFunction, Parameters<typeof c2d>, number[], number[]]>([
  ['held, a lag', tf(1, [1, 1]), [tf(1, [1, 1]), 0.1], [1 - Math.exp(-0.1)], [1, -Math.exp(-0.1)]],
  // T²/2 · (z + 1) / (z − 1)²
  ['held, two integrators', tf(1, [1, 0, 0]), [tf(1, [1, 0, 0]), 0.2], [0.02, 0.02], [1, -2, 1]],
  ['bilinear, an integrator', tf(1, [1, 0]), [tf(1, [1, 0]), 0.2, 'tustin'], [0.1, 0.1], [1, -1]],
])('sampled: %s', (_, __, call, num, den) => {
  expect(c2d(...call)).toEqual({ num: close(num), den: close(den), Ts: call[1], delay: 0 });
});

// The bilinear transform bends the frequency axis: without prewarping, 50 rad/s would act like 100
// · tan(0.5) ≈ 54.6. The lag's corner is at 50, hence the −45°.
test('a prewarped filter is exact at its frequency', () => {
  const lag = tf(1, [1 / 50, 1]);
  const [analog, digital] = [lag, c2d(lag, 0.02, 'tustin', 50)].map((system) => bode(system, { w: [50] }));
  expect(digital.mag[0]).toBeCloseTo(analog.mag[0], 12);
  expect(digital.phaseDeg[0]).toBeCloseTo(-45, 10);
});

// Each call is wrapped in a function, so that it throws inside expect and not while the table is
// built.
test.each([
  [() => tf(1, [0, 0]), /denominator/],
  [() => tf(1, [NaN, 1]), /numbers/],
  [() => tf2ss(tf([1, 0, 0], [1, 1])), /degree/],
  [() => c2d(tf(1, [1, 1], 0.1), 0.1), /already/],
  [() => c2d(tf(1, [1, 1], 0, 1), 0.1), /dead time/],
])('misuse %# is refused in words', (work, words) => expect(work).toThrow(words));

test('a step response is measured', () => {
  // ζ = 0.5, ω = 1: the overshoot is e^(−πζ/√(1−ζ²)) after π/√(1−ζ²) seconds
  const t = Array.from({ length: 20001 }, (_, i) => i / 1000);
  const damped = Math.sqrt(0.75);
  const y = t.map((at) => 1 - Math.exp(-at / 2) * (Math.cos(damped * at) + (0.5 / damped) * Math.sin(damped * at)));
  const { overshoot, peakTime, riseTime, settlingTime } = stepInfo(t, y, { final: 1 });
  expect([overshoot, peakTime]).toEqual([expect.closeTo(100 * Math.exp((-Math.PI * 0.5) / damped), 4), expect.closeTo(Math.PI / damped, 3)]);
  expect([riseTime, settlingTime]).toEqual([expect.closeTo(1.64, 2), expect.closeTo(8.08, 2)]);
  // A response that never leaves the band settles at 0, while one whose last sample is outside has
  // no settling time and gives NaN.
  expect(stepInfo([0, 1, 2], [1, 1, 1]).settlingTime).toBe(0);
  expect(stepInfo([0, 1, 2], [0, 1, 2], { final: 1 }).settlingTime).toBe(NaN);
  // For a negative final value the peak is the lowest sample: (−3 + 2) / −2 is 50 %.
  expect(stepInfo([0, 1, 2], [0, -1, -3], { final: -2 })).toMatchObject({ peak: -3, overshoot: 50 });
});

// ------------------------------------------------------------------------------------------------

test('windows', () => {
  expect([window('hann', 1), window('kaiser', 1), window('none', 3)]).toEqual([[1], [1], [1, 1, 1]]);
  expect(window('bartlett', 5)).toEqual([0, 0.5, 1, 0.5, 0]);
  // A periodic window of 4 is the symmetric one of 5 without its last sample.
  expect(window('hann', 4, { periodic: true })).toEqual(close([0, 0.5, 1, 0.5]));
  const kaiser = window('kaiser', 5, { beta: 2 });
  expect([kaiser[2], kaiser[0], kaiser[4]]).toEqual(close([1, 1 / 2.2795853023360673, 1 / 2.2795853023360673])); // I₀(2), Abramowitz and Stegun
});

// Seven whole cycles fit in N samples, so the sine falls exactly on bin 7. The lengths include a
// power of two, a prime and composite numbers.
test.each([64, 60, 61, 1000])('a sine shows its amplitude in %d samples, and the power stays', (N) => {
  const x = Array.from({ length: N }, (_, n) => 0.5 + 3 * Math.sin((2 * Math.PI * 7 * n) / N + 1));
  const { amp, f, psd, df } = spectrum(x, 100);
  expect([amp[7], f[7]]).toEqual(close([3, 700 / N]));
  expect(spectrum(x, 100, { window: 'rectangular' }).amp.slice(0, 8)).toEqual(close([0.5, 0, 0, 0, 0, 0, 0, 3]));
  const power = spectrum(x, 100, { window: 'none' }).psd.reduce((sum, each) => sum + each * df, 0);
  // The constant gives 0.5² and the sine 3² / 2.
  expect(power).toBeCloseTo(0.25 + 4.5, 10);
  expect(psd.length).toBe(Math.floor(N / 2) + 1);
});

test.each<[FilterType, { f1: number; f2?: number }, [f: number, gain: number][]]>([
  ['lowpass', { f1: 10 }, [[0, 1], [30, 0]]],
  ['highpass', { f1: 30 }, [[50, 1], [10, 0]]],
  ['bandpass', { f1: 15, f2: 25 }, [[20, 1], [5, 0], [40, 0]]],
  ['bandstop', { f1: 15, f2: 25 }, [[0, 1], [20, 0], [45, 1]]],
])('a %s filter passes its band', (type, edges, points) => {
  const filters = [firDesign({ type, fs: 100, taps: 101, ...edges }), iirDesign({ type, fs: 100, order: 6, ...edges })];
  for (const { ok, b, a } of filters) {
    expect(ok).toBe(true);
    // The points lie well away from the edges, where both kinds of filter have settled to their
    // gain.
    for (const [f, gain] of points) expect(Math.abs(freqz(b, a, [f], 100).mag[0] - gain)).toBeLessThan(0.006);
  }
  // the edges of a Butterworth filter lie at half the power
  expect(freqz(filters[1].b, filters[1].a, Object.values(edges), 100).mag).toEqual(close(Object.values(edges).map(() => Math.SQRT1_2), 6));
});

test('a Chebyshev filter ripples as far as asked', () => {
  const { b, a } = iirDesign({ family: 'chebyshev1', order: 4, rippleDb: 1, fs: 100, f1: 10 });
  const { db } = freqz(b, a, Array.from({ length: 101 }, (_, i) => i / 10), 100);
  // A Chebyshev filter of even order starts at the bottom of its ripple, so 0 Hz is at −1 dB, as
  // is the edge at 10 Hz. The peak is checked loosely because the grid may miss it.
  expect([db[0], Math.max(...db), db[100]]).toEqual([expect.closeTo(-1, 9), expect.closeTo(0, 2), expect.closeTo(-1, 9)]);
  expect(prototype('butterworth', 1).poles).toEqual([close([-1, 0])]);
});

test('designs say what they changed or refused', () => {
  const shown = ({ problems, b, ok }: ReturnType<typeof firDesign>) => [ok, b.length, ...problems];
  expect(shown(firDesign({ taps: 2, f1: 0.1 }))).toEqual([true, 3, 'taps']);
  // A symmetric filter with an even number of taps has no gain at half the sample rate, which a
  // highpass needs, so 50 becomes 51.
  expect(shown(firDesign({ taps: 50, type: 'highpass', f1: 0.1 }))).toEqual([true, 51, 'odd']);
  expect(shown(firDesign({ taps: NaN, f1: 0.5 }))).toEqual([false, 1, 'taps', 'frequency']);
  expect(iirDesign({ order: 0, f1: 0.1 }).problems).toEqual(['order']);
});

test('filtering starts from rest', () => {
  expect(filter([1], [1, -0.5], [1, 0, 0])).toEqual([1, 0.5, 0.25]);
  // Coefficients are divided by a[0] = 2, leaving y[n] = x[n] + x[n − 1] with 0 before the first
  // sample.
  expect(filter([2, 2], [2], [1, 2, 3])).toEqual([1, 3, 5]);
  // A number in place of a list asks for that many frequencies from 0 to half the sample rate.
  expect(freqz([1], [1], 2, 10).f).toEqual([0, 5]);
});
