/*
 * Checks the circuit engine from its number parser up to whole decks. Small cases are compared
 * with values that can be worked out by hand, such as dividers, a ringing loop and a transformer.
 * Larger ones go through `readDeck` and `runDeck` and are held against simulator figures, the
 * transients by way of the shared helper `at`. One test steps a circuit by hand, where the order
 * of expanding, indexing, solving and accepting matters.
 */
import { expect, test } from 'vitest';
import { Circuit, parseValue, readDeck, runDeck, waveAt, type Transient, type Wave } from '../index';

// Letter case does not count in suffixes, so 1MHz is a thousandth and 1F a femto, while mega has
// to be written meg. Unit letters after the suffix are ignored, yet the Ω in 10kΩ makes the whole
// text NaN.
test.each([
  ['10k', 1e4], ['10 kOhm', 1e4], ['2.2u', 2.2e-6], ['4.7µF', 4.7e-6], ['4.7\u03bcF', 4.7e-6], ['1meg', 1e6], ['1MHz', 1e-3], ['1F', 1e-15], ['1mil', 25.4e-6], ['1e-3', 1e-3],
  ['.5', 0.5], [' -3.3 V ', -3.3], ['1e3k', 1e6], ['', NaN], ['word', NaN], ['10kΩ', NaN], ['1.2.3', NaN],
])('"%s" is read as %f', (text, value) => {
  expect(parseValue(text)).toBe(value);
});

// An undefined time asks for the value at rest; for the sine that is its offset 1, not the dc of
// 9. At 0.015 the sine is 5 ms past its delay, a quarter of its 20 ms period, hence 1 + 2 = 3. A
// pulse without width stays up until its period of 4 ends, so 4.5 is halfway up the next edge. Of
// two points at time 2 the later one counts.
test.each<[string, Wave, [number | undefined, number][]]>([
  ['nothing', {}, [[undefined, 0], [5, 0]]],
  ['a sine', { dc: 9, sin: { off: 1, amp: 2, freq: 50, delay: 0.01 } }, [[undefined, 1], [0.005, 1], [0.015, 3]]],
  ['a pulse without edges or period', { pulse: { v1: 1, v2: 5, td: 1, pw: 2 } }, [[undefined, 1], [1, 1], [1.1, 5], [3.1, 1], [99, 1]]],
  ['a pulse without width', { pulse: { v1: 0, v2: 5, tr: 1, per: 4 } }, [[0.5, 2.5], [3.9, 5], [4.5, 2.5]]],
  ['points', { pwl: [[1, 2], [2, 4], [2, 8], [3, 8]] }, [[undefined, 2], [0, 2], [1.5, 3], [2, 8], [9, 8]]],
])('%s over time', (_, wave, points) => {
  for (const [t, value] of points) expect(waveAt(wave, t)).toBeCloseTo(value, 9);
});

test('what cannot be built is refused', () => {
  const c = new Circuit().R('R1', 'a', '0', 1).L('L1', 'a', '0', 1).L('L2', 'b', '0', 4);
  expect(() => c.add('R1', 'R', ['a', 'b'])).toThrow('duplicate element name R1');
  expect(() => c.add('X', 'X' as 'R', ['a', 'b'])).toThrow('unknown element kind X');
  expect(() => c.add('D1', 'D', ['a', 'b', 'c'])).toThrow('D1: D needs 2 nodes');
  expect(() => c.K('L1', 'L1', 0.5)).toThrow();
  expect(() => c.K('L1', 'L2', 1)).toThrow();
  // `add` throws before it stores anything, so index 2 is still L2 after the refused calls. The
  // mutual inductance is 0.5 · √(1 · 4) = 1.
  expect(c.K('L1', 'L2', 0.5).elements[2].p.mutual).toEqual([{ with: 'L1', m: 1 }]);
});

test('a series resistance becomes a resistor on an inner node', () => {
  const c = new Circuit().D('D1', 'a', '0', { rs: 0 }).D('D2', 'a', '0', { rs: 5 });
  expect(c._expand().map(({ name, nodes }) => [name, ...nodes])).toEqual([['D1', 'a', '0'], ['D2', 'a', 'D2#k'], ['D2#rk', 'D2#k', '0']]);
});

test('a sweep keeps what was solved and puts the source back', () => {
  const c = new Circuit().V('V1', 'a', '0', { dc: 7 }).R('R1', 'a', 'b', 1000).R('R2', 'b', '0', 1000);
  // 2 V across 2 kΩ drive 1 mA and leave 1 V at b. The current is counted through the source from
  // its first node to its second, so a source that delivers power shows a negative one.
  expect(c.dc('V1', [2, 4])).toMatchObject({ ok: true, v: { b: [1, 2] }, i: { V1: [-0.001, -0.002] } });
  expect(c.op().v.a).toBe(7);
  expect(c.dc('V2', [1])).toMatchObject({ ok: false, problems: [{ code: 'circuit.no-source', message: 'No source named V2.' }] });
  // NaN fails from the last point and again from zero, which ends the sweep: the two solved points
  // stay and 4 is not tried.
  const broken = c.dc('V1', [1, 2, NaN, 4]);
  expect([broken.ok, broken.v.b, broken.problems[0].code]).toEqual([false, [0.5, 1], 'circuit.no-convergence']);
});

test('a node without a way to ground is reported, one behind a capacitor is not', () => {
  // Nothing ties the pair b and c to ground, so their common level is undetermined and the matrix
  // singular.
  const lost = new Circuit().V('V1', 'a', '0', { dc: 1 }).R('R1', 'b', 'c', 1e3).R('R2', 'b', 'c', 3e3).I('I1', 'b', 'c', { dc: 1 });
  expect(lost.op()).toMatchObject({ ok: false, problems: [{ code: 'circuit.singular' }] });
  const coupled = new Circuit().V('V1', 'a', '0', { dc: 1 }).C('C1', 'a', 'b', 1e-6).C('C2', 'b', '0', 1e-6);
  expect(coupled.op()).toMatchObject({ ok: true, v: { a: 1 } });
});

test('an inductor and a capacitor ring at their frequency and lose nothing that the resistor does not take', () => {
  const c = new Circuit().add('C1', 'C', ['a', '0'], { value: 1e-6, ic: 1 }).L('L1', 'a', 'b', 1e-3).R('R1', 'b', '0', 2);
  const { v, t } = c.tran({ tstop: 1e-3, tstep: 2e-6, uic: true });
  // Damping is R / 2L = 1000 per second, and ω² = 1/LC − α² = 1e9 − 1e6. The formula below starts
  // at 1 V with no current, as the elements do with `ic: 1` on the capacitor and none on the
  // inductor.
  const [alpha, omega] = [1000, Math.sqrt(1e9 - 1e6)];
  for (let k = 0; k < t.length; k += 50) {
    const exact = Math.exp(-alpha * t[k]) * (Math.cos(omega * t[k]) + (alpha / omega) * Math.sin(omega * t[k]));
    expect(Math.abs(v.a[k] - exact)).toBeLessThan(0.004);
  }
});

test('coupled inductors hand on voltage by their turns', () => {
  // The turns ratio is √(0.4 / 0.1) = 2, and the coupling of 0.999 makes it the 1.998 below; a
  // load of 1 MΩ draws too little to disturb it.
  const c = new Circuit().V('V1', 'p', '0', { sin: { amp: 10, freq: 1000 } }).L('L1', 'p', '0', 0.1).L('L2', 's', '0', 0.4).R('R1', 's', '0', 1e6).K('L1', 'L2', 0.999);
  const { v } = c.tran({ tstop: 2e-3, tstep: 1e-5 });
  for (let k = 10; k < 200; k += 13) expect(v.s[k]).toBeCloseTo(1.998 * v.p[k], 1);
});

/// Node voltages that ngspice 39.3 gives for the same deck, with a step limit of a hundredth of the sample time.
const at = (deck: string, samples: Record<string, [k: number, v: number][]>) => {
  const { circuit, analyses, problems } = readDeck(deck);
  expect(problems).toEqual([]);
  const { ok, v } = runDeck({ circuit, analyses })[0].result as Transient;
  expect(ok).toBe(true);
  // k is a sample's number, not a time. Errors are measured against the node's largest listed
  // value, since several expected values are 0 and cannot be divided by.
  for (const [node, points] of Object.entries(samples)) {
    const peak = Math.max(...points.map(([, value]) => Math.abs(value)));
    for (const [k, value] of points) expect(Math.abs(v[node][k] - value) / peak, `${node} at ${k}`).toBeLessThan(0.005);
  }
};

const RECTIFIER = `Half-wave rectifier with an RC filter
Vin in 0 SIN(0 10 50)
D1 in out DX
C1 out 0 100u
R1 out 0 1k
R2 out f 100
C2 f 0 10u
.model DX D(Is=2.52n N=1.752 RS=0.568 BV=100 CJO=4p TT=20n VJ=0.75 M=0.333)
.tran 0.1m 100m
.end`;

const AMPLIFIER = `Common emitter
Vcc vcc 0 12
Vs in 0 DC 0 AC 1
C1 in b 10u
R1 vcc b 47k
R2 b 0 10k
RC vcc c 4.7k
RE e 0 1k
CE e 0 100u
Q1 c b e QN
C2 c out 10u
RL out 0 10k
.model QN NPN(Is=14.34f VAF=74.03 BF=255.9 NE=1.307 ISE=14.34f IKF=.2847 BR=6.092 NC=2 ISC=0 RC=1 CJC=7.306p MJC=.3416 VJC=.75
+ CJE=22.01p MJE=.377 VJE=.75 TR=46.91n TF=411.1p RB=10)
.ac dec 1 10 10meg`;
/**
 * Real and imaginary parts at 10 Hz, 1 kHz, 100 kHz and 10 MHz: the deck gives one point per
 * decade and the test reads every second one.
 */
const AMPLIFIED = [[0.430657, -18.13796], [-158.1175, -13.84117], [-159.2902, 1.794863], [-63.92249, 80.33765]];

test('a diode rectifier with an RC filter', () => {
  at(RECTIFIER, {
    out: [[20, 4.875141], [45, 9.045524], [60, 9.169701], [100, 8.808743], [250, 9.242229], [333, 8.580792], [460, 9.191269], [900, 8.842635]],
    f: [[20, 2.571395], [45, 7.680094], [60, 8.866446], [100, 8.884752], [250, 8.700653], [333, 8.659371], [460, 9.038303], [900, 8.920791]],
  });
});

test('a multivibrator keeps time through its fast edges', () => {
  const deck = `Multivibrator with an output stage
Vcc vcc 0 PWL(0 0 1u 5)
R1 vcc c1 1k
R2 vcc b2 47k
R3 vcc b1 50k
R4 vcc c2 1k
C1 c1 b2 10n
C2 c2 b1 10n
Q1 c1 b1 0 QN
Q2 c2 b2 0 QN
Q3 o c1 vcc QP
R5 o 0 2.2k
.model QN NPN(Is=1e-15 BF=100 CJE=10p CJC=5p TF=0.4n)
.model QP PNP(Is=1e-15 BF=80 VAF=50 CJE=10p CJC=5p TF=0.4n)
.tran 2u 2m`;
  // While Q2 conducts and c2 is low, C2 holds b1 below ground until R3 has charged it up and Q1
  // takes over. Q3 conducts when c1 is low, so o is high while c2 is.
  at(deck, {
    c2: [[25, 0.124527], [100, 0.125802], [300, 0.123981], [700, 4.979869], [1000, 0.125656]],
    b1: [[25, 0.583912], [100, -2.70225], [300, -3.154628], [500, -3.651905], [700, 0.772005], [1000, -1.483427]],
    o: [[100, 0], [700, 4.977854], [850, 0]],
  });
});

test('an inverter of two field-effect transistors', () => {
  const deck = `Inverter
Vdd vdd 0 5
Vin in 0 PULSE(0 5 10n 1n 1n 40n 100n)
M1 out in 0 0 NM W=10u L=1u
M2 out in vdd vdd PM W=20u L=1u
CL out 0 0.1p
.model NM NMOS(VTO=0.7 KP=110u GAMMA=0.4 LAMBDA=0.04 PHI=0.7)
.model PM PMOS(VTO=-0.7 KP=50u GAMMA=0.57 LAMBDA=0.05 PHI=0.8)
.tran 0.5n 200n`;
  // Samples are 0.5 ns apart: 21 falls halfway up the input's rising edge at 10.5 ns, 103 halfway
  // down the falling one at 10 + 1 + 40 + 0.5 = 51.5 ns, and 222 lies in the second period.
  at(deck, { out: [[10, 5], [21, 4.10699], [22, 0], [50, 0], [103, 0.785646], [104, 4.999949], [150, 5], [222, 0]] });
});

test('a Zener diode through all its regions', () => {
  const { circuit, analyses } = readDeck(`Zener
V1 in 0 12
R1 in z 470
D1 0 z DZ
RL z 0 10k
.model DZ D(Is=1e-14 BV=5.1 IBV=5m RS=2)
.dc v1 -3 15 3`);
  const [{ result }] = runDeck({ circuit, analyses });
  // The sweep runs from -3 V to 15 V in steps of 3. At -3 V the diode conducts forwards, at 3 V it
  // blocks and leaves the divider's 3 · 10 / 10.47 = 2.865 V, and from 6 V on it breaks down and
  // holds z near 5.1 V.
  const expected = [-0.705376, 0, 2.86533, 5.071256, 5.12672, 5.154818, 5.17711]; // ngspice 39.3 with reltol 1e-7
  (result.v.z as number[]).forEach((v, k) => expect(Math.abs(v - expected[k])).toBeLessThan(1e-5));
});

test('transistors at rest, and an amplifier over frequency', () => {
  const rest = readDeck(`At rest
V1 in 0 12
R1 in b 100k
RC in c 1k
Q1 c b 0 QN
M1 d g 0 0 NM W=100u L=2u
RD in d 1k
R2 in g 10k
R3 g 0 5k
.model QN NPN(Is=14.34f VAF=74.03 BF=255.9 NE=1.307 ISE=14.34f IKF=.2847 BR=6.092 RC=1 RB=10)
.model NM NMOS(VTO=1 KP=50u GAMMA=0.5 LAMBDA=0.02 PHI=0.65 RD=5 RS=5)`).circuit.op();
  for (const [node, v] of [['b', 0.712883], ['c', 0.112589], ['d', 2.055374]] as const) expect(rest.v[node]).toBeCloseTo(v, 3);

  const { circuit, analyses } = readDeck(AMPLIFIER);
  const [{ result }] = runDeck({ circuit, analyses });
  AMPLIFIED.forEach(([re, im], k) => {
    const [a, b] = (result.v.out as [number, number][])[2 * k];
    expect(Math.hypot(a - re, b - im) / Math.hypot(re, im)).toBeLessThan(0.001);
  });
});

test('a circuit can be stepped by hand from its operating point', () => {
  const { circuit } = readDeck(RECTIFIER.replace('SIN(0', 'SIN(3'));
  const whole = circuit.tran({ tstop: 0.02, tstep: 1e-4 });
  const rest = circuit.op();
  // The expanded list has to be in place before `_index` is called, because `rest.x` was solved
  // with D1's inner node and both must number the same unknowns.
  circuit._els = circuit._expand();
  const index = circuit._index();
  let { x } = rest;
  const h = 2e-5;
  for (let step = 1; step <= 1000; step++) {
    const context = { t: step * h, h, trap: step > 1, src: 1, gmin: circuit.opts.gmin, state: rest.state };
    // what a caller does to go back after a step that fails
    const kept = [...rest.state].map(([name, past]) => [name, { ...past }] as const);
    // This solve at a foreign time writes limited junction voltages into the histories although
    // nothing is accepted. Putting the copies back undoes that; a shallow copy is enough for `vj`,
    // as the devices replace that array and do not write into it.
    circuit._newton(index, x, { ...context, t: 0.005 });
    for (const [name, past] of kept) rest.state.set(name, past);
    const point = circuit._newton(index, x, context);
    expect(point.ok).toBe(true);
    circuit._accept(index, point.x, context);
    x = point.x;
  }
  // Node numbers start at 1, positions in the solution at 0. C2 lies between f and ground, so its
  // stored voltage has to agree as well.
  expect(x[index.map.get('f')! - 1]).toBeCloseTo(whole.v.f.at(-1)!, 2);
  expect(rest.state.get('C2')!.v).toBeCloseTo(whole.v.f.at(-1)!, 2);
});

test('an amplifier of ten transistors, over seven decades', () => {
  const { circuit, analyses } = readDeck(`Discrete operational amplifier
VP vp 0 15
VN vn 0 -15
VS in 0 DC 0 AC 1
Q1 c1 fb e1 QP
Q2 c2 in e1 QP
Q3 c1 c1 vn QN
Q4 c2 c1 vn QN
Q5 e1 b5 vp QP
Q6 b5 b5 vp QP
R6 b5 vn 30k
Q7 d1 c2 vn QN
CM d1 c2 30p
Q8 d3 b5 vp QP
D1 d3 d2 DX
D2 d2 d1 DX
Q9 vp d3 o1 QN
Q10 vn d1 o2 QP
RO1 o1 out 10
RO2 o2 out 10
RL out 0 1k
RF out fb 10k
RG fb 0 1k
.model QN NPN(IS=1e-15 BF=200 VAF=100 CJE=5p CJC=2p TF=0.3n RB=50)
.model QP PNP(IS=1e-15 BF=100 VAF=50 CJE=5p CJC=2p TF=1n RB=50)
.model DX D(IS=1e-15 RS=5)
.op
.ac dec 1 1k 100meg`);
  // Results come in the order of the deck's analyses. Feedback of 10k over 1k sets a gain of 11,
  // which the 1 kHz value shows. With one point per decade from there, rows 0, 3, 4 and 5 are the
  // frequencies listed below.
  const [rest, response] = runDeck({ circuit, analyses });
  expect(rest.result.v.out).toBeCloseTo(-0.0466982, 5);
  // ngspice 39.3 at 1 kHz, 1 MHz, 10 MHz and 100 MHz
  for (const [row, re, im] of [[0, 11.00049, -0.001086901], [3, 11.01244, -1.098605], [4, -1.454855, -12.66018], [5, -0.1246278, 0.05967126]]) {
    const [a, b] = (response.result.v.out as [number, number][])[row];
    expect(Math.hypot(a - re, b - im) / Math.hypot(re, im)).toBeLessThan(1e-4);
  }
});
