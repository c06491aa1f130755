/*
 * Checks the digital blocks and bench parts, partly by calling them directly and mostly inside
 * small simulated circuits. Blocks sense node voltages or currents and answer by changing their
 * own sources and resistors, so the expectations look at solved voltages, block state or the
 * values of the elements added. An operating point exercises settling, a transient run exercises
 * stepping. Bench parts go through one helper that wires their pins to nodes of the same name.
 */
import { expect, test } from 'vitest';
import { Circuit, digital, labparts } from '../index';

const { Display, Driver, Gate, LOGIC, NEXT, Reader, Sequential, counter } = digital;
const reader = (node: string) => new Reader(node, 0.8, 2);

test('between the thresholds a reader keeps its bit, or goes by the middle when it has none', () => {
  const input = reader('a');
  // Order matters, since one reader carries its bit along. With the middle at 1.4 V, 1.5 V first
  // leaves the initial 0, then reads 1 when fresh; 1.3 V keeps that 1, and 0.8 V clears it because
  // the threshold itself counts as low.
  expect([input.sample(() => 1.5), input.sample(() => 1.5, true), input.sample(() => 1.3), input.sample(() => 0.8)]).toEqual([0, 1, 1, 0]);
});

test('gates settle in chains and latches', () => {
  const c = new Circuit().V('V1', 'a', '0', { dc: 5 }).V('V2', 'b', '0', { dc: 0 });
  const gate = (name: string, inputs: string[], output: string, logic: keyof typeof LOGIC, parity: 0 | 1 = 0) =>
    c.addBlock(new Gate(name, inputs.map(reader), new Driver(c, name, output), LOGIC[logic], parity)).R(`${name}.load`, output, '0', 1e6);
  gate('U1', ['a', 'b'], 'x', 'nand');
  gate('U2', ['x'], 'y', 'not');
  gate('U3', ['a', 'q'], 'p', 'nor');
  // Cross-coupled with U3, so it takes the other parity: from the seventh pass on the two gates
  // move in alternate passes and cannot chase each other.
  gate('U4', ['b', 'p'], 'q', 'nor', 1);
  const { ok, v, problems } = c.op();
  expect([ok, problems]).toEqual([true, []]);
  for (const [node, volts] of [['x', 5], ['y', 0], ['p', 0], ['q', 5]] as const) expect(v[node]).toBeCloseTo(volts, 2);
});

test('a counter counts rising edges, shows its state, and a high reset holds it', () => {
  const c = new Circuit().V('CLK', 'clk', '0', { pulse: { v1: 0, v2: 5, td: 1e-6, tr: 1e-8, tf: 1e-8, pw: 5e-7, per: 1e-6 } });
  // High from 6.7 to about 8.3 µs, which covers the clock edges at 7 and 8 µs; counting resumes at
  // 9 µs.
  c.V('RST', 'rst', '0', { pulse: { v1: 0, v2: 5, td: 6.7e-6, tr: 1e-8, tf: 1e-8, pw: 1.6e-6 } });
  const drives = ['q0', 'q1', 'q2'].map((node, i) => new Driver(c, `U1.${i}`, node));
  for (const node of ['q0', 'q1', 'q2']) c.R(`R${node}`, node, '0', 1e5);
  const display = new Display('DS1', ['q0', 'q1', 'q2'].map(reader));
  c.addBlock(new Sequential('U1', { clk: reader('clk'), rst: reader('rst'), drives, next: counter(5) })).addBlock(display);
  const { v, t } = c.tran({ tstop: 12e-6, tstep: 1e-7 });
  const count = (time: number) => {
    // Takes the first solved point after the asked time, so that time must lie before the end of
    // the run.
    const k = t.findIndex((each) => each > time);
    return ['q0', 'q1', 'q2'].reduce((sum, node, i) => sum + (v[node][k] > 2.5 ? 2 ** i : 0), 0);
  };
  expect([0.9e-6, 1.4e-6, 3.4e-6, 4.4e-6, 5.4e-6, 6.4e-6, 7.4e-6, 8.4e-6, 9.4e-6].map(count)).toEqual([0, 1, 3, 4, 0, 1, 0, 0, 1]);
  // Edges at 9, 10 and 11 µs leave 3; the one starting at 12 µs has not risen yet.
  expect(display.state()).toEqual({ value: 3, segments: 'abcdg' });
});

test.each([['d', 1, [0], 0], ['t', 1, [1], 0], ['jk', 0, [1, 0], 1], ['jk', 1, [1, 1], 0], ['jk', 1, [0, 0], 1]] as const)(
  'a %s flip-flop goes from %i with %o to %i', (kind, q, bits, next) => expect(NEXT[kind](q, bits)).toBe(next));

// ------------------------------------------------------------------------------------------------

const lab = (type: string, values: Record<string, number>, c = new Circuit()) => {
  // Return pins go to ground; the others become nodes named after the pin, which the surrounding
  // circuit uses.
  labparts.build[type](c, 'U1', (pin) => (pin === 'gnd' || pin === 'c2' || pin === 'p2' || pin === 's2' ? '0' : pin), values);
  return c;
};

test('a fuse blows after i2t / I², and not at rest', () => {
  // R2 keeps a path for the 10 A once the fuse is open. Melting takes 0.5 / 10² = 5 ms.
  const c = lab('FUSE', { rcold: 0.01, ropen: 1e9, i2t: 0.5 }, new Circuit().I('I1', '0', 'a', { dc: 10 }).R('R1', 'b', '0', 1).R('R2', 'a', '0', 1e5));
  expect([c.op().ok, c.blocks[0].state()]).toEqual([true, { blown: false, i2t: 0, at: null }]);
  c.tran({ tstop: 0.01, tstep: 1e-5 });
  expect(Math.abs((c.blocks[0].state() as { at: number }).at - 0.005)).toBeLessThan(1.01e-5); // one step
});

test('a relay pulls in and drops out at its shares of the nominal current', () => {
  const values = { rcoil: 100, lcoil: 1e-6, ron: 0.1, roff: 1e9, pull: 0.7, drop: 0.3, vnom: 12 };
  // The coil voltage ramps up in one second and down in the next, so 0.7 of nominal is reached at
  // 0.7 s and 0.3 at 1.7 s.
  const c = lab('RELAY', values, new Circuit().V('V1', 'c1', '0', { pwl: [[0, 0], [1, 12], [2, 0]] }).V('V2', 'com', '0', { dc: 5 }).R('R1', 'no', '0', 1e3).R('R2', 'nc', '0', 1e3));
  const { v, t } = c.tran({ tstop: 2, tstep: 0.001 });
  const on = t.filter((_, k) => v.no[k] > 2.5);
  expect([on[0], on.at(-1)!]).toEqual([expect.closeTo(0.7, 2), expect.closeTo(1.7, 2)]);
  expect(() => lab('RELAY', { ...values, drop: 0.7 })).toThrow('drop-out must be below pull-in');
});

test('a clock is high for its duty at half height', () => {
  const wave = lab('CLOCK', { freq: 1000, duty: 0.5, tr: 1e-6, vlow: 0, vhigh: 5, rout: 50 }).elements[0].p.wave!;
  expect(wave.pulse!.pw).toBeCloseTo(499e-6, 12);
  expect(() => lab('CLOCK', { freq: 1000, duty: 0.5, tr: 600e-6, vlow: 0, vhigh: 5, rout: 50 })).toThrow('fit');
});

test('a transformer has the square of its turns, and a winding resistance only where one is typed', () => {
  const c = lab('XFMR', { l1: 0.1, n: 2, k: 0.99, rsec: 3 });
  // The secondary is 0.1 · 2² = 0.4 H. Its resistor precedes it because the winding's node is
  // worked out before the inductor is added.
  expect(c.elements.map(({ name, p }) => [name, p.value])).toEqual([['U1.l1', 0.1], ['U1.rs', 3], ['U1.l2', 0.4]]);
  expect(() => lab('XFMR', { l1: 0.1, n: 2, k: 1 })).toThrow('coupling');
});

test('a timer runs free at the frequency of its data sheet', () => {
  const c = new Circuit().V('V1', 'vcc', '0', { dc: 9 }).R('RA', 'vcc', 'dis', 1e3).R('RB', 'dis', 'cap', 10e3).C('CT', 'cap', '0', 1e-7).R('RL', 'out', '0', 1e4);
  labparts.build.TIMER(c, 'U1', (pin) => ({ gnd: '0', trig: 'cap', thr: 'cap', rst: 'vcc' })[pin] ?? pin, { rdiv: 5e3, rin: 1e9, rrst: 1e5, rdis: 0.01 });
  const { v, t } = c.tran({ tstop: 0.02, tstep: 2e-6 });
  const rises = t.filter((_, k) => k > 0 && v.out[k - 1] < 4 && v.out[k] > 4);
  // Counting from the second rise leaves out the start; `length - 2` periods remain. Each lasts
  // 0.693 · (RA + 2 RB) · CT, about 1.455 ms.
  expect((rises.at(-1)! - rises[1]) / (rises.length - 2)).toBeCloseTo(0.693 * 21e3 * 1e-7, 5);
});
