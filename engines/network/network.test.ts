/*
 * Checks the solvers through the index against results found another way: closed formulas, hand
 * calculation, values published with a test case, or laws that a solution has to satisfy. Flows
 * come from `findLoops` and then `hardyCross`, faults from `buildZbus` and then `fault`, and the
 * stability study starts from a finished load flow. The two tests of faults share `radial` and
 * neither writes to it, so the order of the tests doesn't matter.
 */
import { expect, test } from 'vitest';
import { buildZbus, cinvert, coordinate, criticalClearingTime, fault, faultStudy, findLoops, generatorZ, hardyCross, iecFault, ieee14, loadFlow, mu, relayTime, thermal, transformerZ, type PowerSystem } from './index';

test('two pipes side by side share a flow by the roots of their losses', () => {
  // k 1 and 4 with the square law: the second takes half of the first
  const net = { kind: 'turbulent' as const, links: [{ id: 'a', from: 'in', to: 'out', k: 1 }, { id: 'b', from: 'in', to: 'out', k: 4 }] };
  // What is fed in is negative, what is drawn positive, and the two cancel. Equal losses, Qa² = 4
  // · Qb², with Qa + Qb = 3 give 2 and 1.
  const { loops, Q0 } = findLoops(net, { in: -3, out: 3 });
  const { Q, ok } = hardyCross(net, loops, Q0);
  expect(ok).toBe(true);
  expect(Q.a).toBeCloseTo(2, 8);
  expect(Q.b).toBeCloseTo(1, 8);
});

test('in a net of two loops every loop closes and every node gets what it takes', () => {
  const links = [['1', 'a', 'b', 2], ['2', 'b', 'c', 5], ['3', 'a', 'd', 3], ['4', 'd', 'c', 1], ['5', 'b', 'd', 4]].map(([id, from, to, k]) => ({ id, from, to, k }) as { id: string; from: string; to: string; k: number });
  const { loops, Q0 } = findLoops({ kind: 'turbulent', links }, { a: -10, b: 2, c: 5, d: 3 });
  const { Q } = hardyCross({ kind: 'turbulent', links }, loops, Q0);
  // Five pipes less four nodes plus one leaves two independent loops.
  expect(loops).toHaveLength(2);
  // Q · |Q| keeps the sign, so a flow against the pipe's from-to direction counts as a negative
  // loss.
  const loss = (id: number) => links[id - 1].k * Q[id] * Math.abs(Q[id]);
  // From a to d, the way over b must lose as much as pipe 3 does directly.
  expect(loss(1) + loss(5)).toBeCloseTo(loss(3), 6);
  expect(loss(5) + loss(4)).toBeCloseTo(loss(2), 6);
  expect(Q[1] + Q[3]).toBeCloseTo(10, 9);
  expect(Q[1] - Q[2] - Q[5]).toBeCloseTo(2, 9);
});

test('the 14-bus case ends at the voltages that were published with it', () => {
  const { ok, buses, loss } = loadFlow(ieee14());
  expect(ok).toBe(true);
  // These are buses of type 0 only, since a slack or pv bus would just give back the voltage it
  // holds. The numbers repeat the final V and angle columns, which `readCdf` doesn't use.
  const published = [[4, 1.019, -10.33], [5, 1.02, -8.78], [9, 1.056, -14.94], [12, 1.055, -15.07], [14, 1.036, -16.04]];
  for (const [id, V, angle] of published) {
    expect(Math.abs(buses[id].V - V)).toBeLessThan(0.0025);
    expect(Math.abs((buses[id].angle * 180) / Math.PI - angle)).toBeLessThan(0.05);
  }
  expect(loss * 100).toBeCloseTo(13.39, 1); // MW
});

test('impedances and factors of IEC 60909-0, worked out by hand', () => {
  // 6 % of 0.4² / 0.63 Ω is 15.24 mΩ and 1 % is R = 2.54; √(15.24² − 2.54²) leaves X = 15.025.
  const small = transformerZ({ Ur: 0.4, Sr: 0.63, uk: 6, ur: 1 });
  expect(small.plain.map((each) => each * 1000)).toEqual([expect.closeTo(2.54, 2), expect.closeTo(15.025, 2)]);
  expect(small.KT).toBeCloseTo(1.0092, 4);
  // Here R follows from the losses: 0.0065 · 0.4² / 0.63² is 2.62 mΩ.
  expect(transformerZ({ Ur: 0.4, Sr: 0.63, uk: 6, Pk: 0.0065 }).plain[0] * 1000).toBeCloseTo(2.62, 2);
  // X is 0.2 · 10.5² / 100 = 0.2205 Ω and R a twentieth of it; KG is 10 / 10.5 · 1.1 / (1 + 0.2 ·
  // 0.6).
  expect(generatorZ({ Un: 10, Ur: 10.5, Sr: 100, xd2: 0.2 })).toMatchObject({ KG: expect.closeTo(0.9354, 4), plain: [expect.closeTo(0.011025, 6), expect.closeTo(0.2205, 6)] });
  // A delay of 0.075 s lies halfway between 0.05 and 0.1 s, and so does its factor: between 0.824
  // and 0.765.
  for (const [ratio, delay, factor] of [[2, 0.1, 1], [5, 0.1, 0.765], [5, 0.075, 0.795], [5, 0.3, 0.701]]) expect(mu(ratio, delay)).toBeCloseTo(factor, 3);
});

/// A source of 0.1, a line of 0.2 and a transformer with its star point earthed.
const radial: PowerSystem = {
  MVA: 10,
  buses: [{ id: 'grid', kV: 10 }, { id: 'end', kV: 10 }],
  branches: [{ id: 'line', from: 'grid', to: 'end', r: 0, x: 0.2, x0: 0.6 }],
  machines: [{ id: 'net', bus: 'grid', x: 0.1, x0: 0.1 }],
};

test('faults at the end of a line by their sequence networks', () => {
  const zb = buildZbus(radial);
  // About 577 A is 1 per unit. At 'end' Z1 is 0.1 + 0.2 = 0.3 and Z0 is 0.1 + 0.6 = 0.7, which
  // make up the divisors below.
  const base = 10_000 / (Math.sqrt(3) * 10); // A
  expect(fault(radial, zb, { type: '3ph', at: 'end' }).Ik).toBeCloseTo(base / 0.3, 6);
  expect(fault(radial, zb, { type: 'lg', at: 'end' }).Ik).toBeCloseTo((base * 3) / (0.3 + 0.3 + 0.7), 6);
  expect(fault(radial, zb, { type: 'll', at: 'end' }).Ik).toBeCloseTo((base * Math.sqrt(3)) / 0.6, 6);
  // without resistance the current swings to twice its size
  expect(iecFault(radial, zb, { at: 'end' })).toMatchObject({ kappa: expect.closeTo(2, 9), ip: expect.closeTo((2 * Math.SQRT2 * 1.1 * base) / 300, 6) });
  // 0.8^200 is practically 0 after 1 s, so m shrinks to this one fraction, about 0.045.
  expect(thermal(10, 1.8, 1, 50).m).toBeCloseTo(1 / (100 * -Math.log(0.8)), 6);
});

test('a fault study names what the gear can’t break, and leaves out what has no data', () => {
  const rated = faultStudy(radial, { types: ['3ph'], ratings: { grid: { kA: 5 }, end: { kA: 1.9, peakKA: 4 } } });
  // The limits are compared before rounding: 1.92 kA is above 1.9 though the message shows 1.9.
  // The peak is 2 · √2 · 1.92 = 5.4 kA; 'grid' has no peak rating to exceed.
  expect(rated.problems.map(({ code, message }) => [code, /[\d.]+ kA/.exec(message)![0]])).toEqual([['duty.break', '5.8 kA'], ['duty.break', '1.9 kA'], ['duty.peak', '5.4 kA']]);
  // With no x0 left there is no Z0, so 'lg' drops out of the default types without a problem and
  // each bus keeps its '3ph' row.
  const plain = { ...radial, branches: radial.branches.map(({ x0: _, ...each }) => each), machines: [{ id: 'net', bus: 'grid', x: 0.1 }] };
  expect(faultStudy(plain)).toMatchObject({ rows: [{ type: '3ph' }, { type: '3ph' }], problems: [] });
});

test('the longest fault follows from equal areas', () => {
  // a machine at a stiff network: no power flows in the fault, and the same line is there afterwards
  const sys: PowerSystem = {
    MVA: 100, f: 50,
    buses: [{ id: 'net', kind: 'slack', V: 1 }, { id: 'gen', kind: 'pv', V: 1, Pg: 0.8 }],
    branches: [{ id: 'line', from: 'gen', to: 'net', r: 0, x: 0.3 }],
    machines: [{ id: 'G', bus: 'gen', x: 0.2, H: 4 }, { id: 'N', bus: 'net', x: 1e-6, H: Infinity }],
  };
  const lf = loadFlow(sys);
  const found = criticalClearingTime(sys, lf, { bus: 'gen' });
  // E behind 0.2, from the flow over 0.3 with both ends at 1
  const angle = Math.asin(0.8 * 0.3);
  const Q = (1 - Math.cos(angle)) / 0.3;
  const E = Math.hypot(1 + 0.2 * Q, 0.2 * 0.8);
  const start = angle + Math.atan2(0.2 * 0.8, 1 + 0.2 * Q);
  expect((E / 0.5) * Math.sin(start)).toBeCloseTo(0.8, 9);
  // Equal areas with no power passed during the fault; from a start of 0.40 rad the limit is about
  // 1.58 rad.
  const last = Math.acos((Math.PI - 2 * start) * Math.sin(start) - Math.cos(start));
  // With no power going out, the rotor accelerates evenly, so the time follows from the angle
  // gained: about 0.275 s.
  const time = Math.sqrt((4 * 4 * (last - start)) / (2 * Math.PI * 50 * 0.8));
  expect(found).toMatchObject({ ok: true, cct: expect.closeTo(time, 2) });
});

test('a matrix without an inverse is told by its own size', () => {
  expect(cinvert([[[1e-9, 0], [2e-9, 0]], [[2e-9, 0], [4e-9, 0]]])).toBeNull();
  expect(cinvert([[[0, 1], [1, 0]], [[1, 0], [0, 0]]])).toEqual([[[0, 0], [1, 0]], [[1, 0], [0, -1]]].map((row) => row.map(([re, im]) => [expect.closeTo(re), expect.closeTo(im)])));
});

test('devices open one after another up to a current', () => {
  const quick = { slow: (amps: number) => (amps > 50 ? 0.1 : Infinity), fast: () => 0.01 };
  const relay = { slow: (amps: number) => relayTime('EI', amps / 100, 0.1), fast: (amps: number) => relayTime('EI', amps / 100, 0.1) };
  // 0.1 · 80 / (m² − 1) = 0.1 at m = 9
  expect(coordinate(quick, relay, { from: 60, upTo: 5000 })).toEqual({ verdict: 'partial', limitA: expect.closeTo(900, -0.5) });
  // At 800 A the relay needs 0.1 · 80 / 63 = 0.127 s, still later than 0.1 s.
  expect(coordinate(quick, relay, { from: 60, upTo: 800 })).toEqual({ verdict: 'full' });
  // The other way round, the lower device takes 6.4 s at 150 A against 0.01 s above it, so the
  // first step already fails.
  expect(coordinate(relay, quick, { from: 150, upTo: 800 })).toEqual({ verdict: 'none' });
});
