/*
 * Compares the field code with closed forms and reference values. The antenna tests share one
 * wavelength and its frequency, so wire lengths and radii read as fractions of a wave, and
 * `dipole` builds their standard subject. The later tests pass small wire paths or meshes to the
 * magnetic and electrostatic functions. Many of them compare a ratio with 1, because toBeCloseTo
 * checks an absolute difference and raw SI values such as capacitances are far below its
 * tolerance.
 */
import { expect, test } from 'vitest';
import { agmKE, annulusMesh, Antenna, biotSavart, circleLoop, electrostatic2d, EPS0, gridMesh, maxwellForce, MU0, mutualInductance, segDist, type Vec } from '../index';

const WAVE = 3; // metres
/**
 * The speed of light over the wavelength, about 99.93 MHz for 3 m. Deriving it keeps the half-wave
 * arms right if WAVE changes.
 */
const FREQ = 299792458 / WAVE;

/**
 * The radius is a fraction of the wavelength, not metres. Each arm reaches a quarter wave from the
 * feed at the origin.
 */
const dipole = (radius: number, segments = 40) =>
  new Antenna({ wires: [{ a: [0, 0, -WAVE / 4], b: [0, 0, WAVE / 4], segments }], radius: radius * WAVE, freq: FREQ, feed: [0, 0, 0] });

test('a thin half-wave dipole has a directivity of 1.64 and radiates what it is fed', () => {
  const { Dmax, balance, dirMax } = dipole(1e-6).pattern();
  expect(Dmax).toBeCloseTo(1.64, 2);
  expect(balance).toBeCloseTo(1, 4);
  // A wire along z radiates most strongly broadside, at a polar angle of π/2; one digit allows
  // 0.05 rad.
  expect(dirMax[0]).toBeCloseTo(Math.PI / 2, 1);
});

test('the thinner the wire, the nearer its impedance to 73.1 + 42.5j ohms', () => {
  const off = [1e-3, 1e-4, 1e-6, 1e-8].map((radius) => {
    const [re, im] = dipole(radius).impedance;
    return Math.hypot(re - 73.13, im - 42.54);
  });
  // The list equals its copy sorted downwards only if the distance does not grow at any step to a
  // thinner wire.
  expect(off).toEqual([...off].sort((a, b) => b - a));
  expect(off[3]).toBeLessThan(3);
});

test('a monopole on the ground is half of a dipole', () => {
  // Twenty segments on a quarter wave are as long as the dipole's forty on a half wave, which lets
  // the halved impedance agree to six digits.
  const mono = new Antenna({ wires: [{ a: [0, 0, 0], b: [0, 0, WAVE / 4], segments: 20 }], radius: 1e-4 * WAVE, freq: FREQ, feed: [0, 0, 0], ground: 'perfect' });
  const whole = dipole(1e-4);
  mono.impedance.forEach((value, i) => expect(value).toBeCloseTo(whole.impedance[i] / 2, 6));
  const { Dmax, balance } = mono.pattern();
  // Peak intensity is unchanged but only the upper half-space takes power, so the directivity
  // doubles.
  expect([Dmax / whole.pattern().Dmax, balance]).toEqual([expect.closeTo(2, 2), expect.closeTo(1, 4)]);
});

test('joined wires share their current', () => {
  const build = (wires: { a: Vec; b: Vec }[]) => new Antenna({ wires, radius: 1e-4 * WAVE, freq: FREQ, feed: [0, 0, 0] });
  const tip = WAVE / 4;
  const bent = build([{ a: [0, 0, 0], b: [tip, 0, 0] }, { a: [0, tip, 0], b: [0, 0, 0] }]);
  expect(bent.pattern().balance).toBeCloseTo(1, 3);
  expect(bent.impedance[0]).toBeLessThan(60);
  // a loop of a wavelength around, fed in the middle of a side: some 110 to 130 ohms in the textbooks
  const side = WAVE * 0.27;
  // The lower side is centred on the origin, which puts the feed in its middle. The perimeter is 4
  // · 0.27 = 1.08 wavelengths.
  const corners: Vec[] = [[-side / 2, 0, 0], [side / 2, 0, 0], [side / 2, 0, side], [-side / 2, 0, side]];
  const loop = build(corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })));
  expect(loop.pattern().balance).toBeCloseTo(1, 3);
  expect(loop.impedance[0]).toBeGreaterThan(100);
  expect(loop.impedance[0]).toBeLessThan(150);
  expect(() => build([{ a: [0, 0, 0], b: [0, 0, 0] }])).toThrow('wires');
  expect(() => build([{ a: [9, 0, 0], b: [9, 0, 1] }])).toThrow('feed');
});

// The cases are parallel segments, crossing ones, lines that would meet only beyond an end (so the
// end at x = 1 counts), and a second segment shrunk to a point.
test.each<[Vec, Vec, Vec, Vec, number]>([
  [[0, 0, 0], [1, 0, 0], [0, 2, 0], [1, 2, 0], 2],
  [[0, 0, 0], [1, 0, 0], [0.5, -1, 0], [0.5, 1, 0], 0],
  [[0, 0, 0], [1, 0, 0], [3, 1, 0], [3, -1, 0], 2],
  [[0, 0, 0], [1, 0, 0], [0.5, 0, 3], [0.5, 0, 3], 3],
])('segments %o–%o and %o–%o are %f apart', (a, b, c, d, distance) => {
  expect(segDist(a, b, c, d)).toBeCloseTo(distance, 12);
});

// ------------------------------------------------------------------------------------------------

test('fields of a loop, on its axis and off the wire', () => {
  // The normal has length 5 on purpose: scaled to 1 it becomes (0, 0.6, 0.8), the direction
  // expected of the field.
  const loop = circleLoop([1, 2, 3], 0.1, [0, 3, 4], 5);
  const [x, y, z] = biotSavart(loop, [1, 2, 3]);
  const centre = (MU0 * 5) / 0.2;
  // Three digits leave room for the polygon, whose 128 sides give about 0.02 % more field at the
  // centre than a true circle.
  expect([x / centre, y / centre, z / centre]).toEqual([expect.closeTo(0, 9), expect.closeTo(0.6, 3), expect.closeTo(0.8, 3)]);
  // The point lies on the line of the first piece and the second piece has no length. Both must be
  // skipped, or NaN would reach the sum.
  const wire = [{ a: [0, 0, 0] as Vec, b: [1, 0, 0] as Vec, I: 1 }, { a: [5, 5, 5] as Vec, b: [5, 5, 5] as Vec, I: 1 }];
  expect(biotSavart(wire, [2, 0, 0])).toEqual([0, 0, 0]);
});

test('two loops on one axis couple as Maxwell worked out', () => {
  const [r1, r2, d] = [0.1, 0.07, 0.05];
  const k = Math.sqrt((4 * r1 * r2) / ((r1 + r2) ** 2 + d * d));
  const { K, E } = agmKE(k);
  const exact = MU0 * Math.sqrt(r1 * r2) * ((2 / k - k) * K - (2 / k) * E);
  expect(mutualInductance(circleLoop([0, 0, 0], r1, [0, 0, 1], 1), circleLoop([0, 0, d], r2, [0, 0, 1], 1)) / exact).toBeCloseTo(1, 3);
  expect(agmKE(0)).toEqual({ K: Math.PI / 2, E: Math.PI / 2 });
  expect(agmKE(Math.SQRT1_2).K).toBeCloseTo(1.8540746773, 9); // Abramowitz and Stegun, table 17.1
});

test('the capacitance of a coaxial line', () => {
  const mesh = annulusMesh(1, 3, 24, 48, 1.3);
  // Nodes on the outer rim get 0 V and those on the inner one 2 V; the margins of 0.001 absorb
  // rounding, and nodes between them stay free.
  const fixed = Object.fromEntries(mesh.nodes.flatMap(([x, y], i) => (Math.hypot(x, y) > 2.999 ? [[i, 0]] : Math.hypot(x, y) < 1.001 ? [[i, 2]] : [])));
  const solved = electrostatic2d(mesh, { fixed });
  if (!solved.ok) throw new Error('no field');
  // Energy is C·V²/2, so at 2 V the capacitance is 2 · energy / 4.
  expect((2 * solved.energy) / 4 / ((2 * Math.PI * EPS0) / Math.log(3))).toBeCloseTo(1, 2);
  expect(electrostatic2d(mesh, { fixed: {} })).toMatchObject({ ok: false, problems: [{ code: 'field.not-fixed' }] });
});

test('meshes count their nodes, and charge bends the potential', () => {
  expect([gridMesh(0, 1, 0, 1, 1, 1), annulusMesh(0, 1, 1, 6)].map(({ nodes, tris }) => [nodes.length, tris.length])).toEqual([[4, 2], [7, 6]]);
  const mesh = gridMesh(0, 1, 0, 0.1, 20, 2);
  const fixed = Object.fromEntries(mesh.nodes.flatMap(([x], i) => (x === 0 || x === 1 ? [[i, 0]] : [])));
  // With ε = 1 and ρ = 8 the potential is 4x(1 − x), which peaks at 1. Node 10 is the middle of
  // the 21 nodes in the bottom row, at x = 0.5.
  const solved = electrostatic2d(mesh, { eps: 1, rho: 8, fixed });
  expect(solved.ok && solved.V[10]).toBeCloseTo(1, 6);
});

test('a field of 1 T pulls a pole face with 1 / 2μ0', () => {
  const mesh = gridMesh(0, 1, 0, 1, 4, 4);
  const centre = (t: number) => mesh.tris[t].reduce((sum, node) => sum + mesh.nodes[node][1], 0) / 3;
  const inside = new Set(mesh.tris.flatMap((_, t) => (centre(t) < 0.5 ? [t] : [])));
  const [fx, fy] = maxwellForce(mesh, mesh.tris.map(() => [0, 1]), inside);
  expect([fx, fy * 2 * MU0]).toEqual([expect.closeTo(0, 6), expect.closeTo(1, 9)]);
  // With all triangles inside, no edge separates inside from outside, so the force is exactly
  // zero.
  expect(maxwellForce(mesh, mesh.tris.map(() => [0, 1]), new Set(mesh.tris.keys()))).toEqual([0, 0]);
});
