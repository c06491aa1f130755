/*
 * Tests planar linkages against geometry that can be checked by hand. Each mechanism is built as
 * bodies, joints and drivers; mobility counts its freedoms, and solvePose moves it from its drawn
 * start to the drivers' values. Four-bar, parallel-crank and slider linkages cover the regular
 * cases, while stretched poses and faulty models cover the edges. Angles are in radians, and
 * ground is the body that stands still.
 */
import { expect, test } from 'vitest';
import { grashofClass, MESSAGES, mobility, solvePose, transmissionAngle, type Driver, type Mechanism, type PlanarJoint } from './index';

/**
 * The points pa and pb are each in their own body's axes.
 */
const pin = (a: string, b: string, pa: [number, number], pb: [number, number]): PlanarJoint => ({ type: 'revolute', a, b, pa, pb });

/// Ground 4, crank 2, coupler 5, rocker 4, each body with its origin at the pin it begins with.
function fourBar(drivers: Driver[], crank = 1): Mechanism {
  return {
    bodies: { crank: { x: 0, y: 0, theta: crank }, coupler: { x: 2 * Math.cos(crank), y: 2 * Math.sin(crank), theta: 0.3 }, rocker: { x: 4, y: 0, theta: 1.5 } },
    joints: [pin('ground', 'crank', [0, 0], [0, 0]), pin('crank', 'coupler', [2, 0], [0, 0]), pin('coupler', 'rocker', [5, 0], [4, 0]), pin('ground', 'rocker', [4, 0], [0, 0])],
    drivers,
  };
}
const angle = (value: number, body = 'crank'): Driver => ({ type: 'angle', body, value });

test('a four-bar linkage follows its crank', () => {
  // Three bodies give 9 unknowns and four pins 8 equations, which leaves one way to move.
  expect(mobility(fourBar([]))).toMatchObject({ ok: true, unknowns: 9, equations: 8, rank: 8, dof: 1, gruebler: 1, overconstrained: false });
  const { ok, q, residual, problems } = solvePose(fourBar([angle(Math.PI / 2)]));
  expect([ok, problems, residual < 1e-8]).toEqual([true, [], true]);
  // the pin between coupler and rocker lies 5 from the crank's end and 4 from the ground's other pin
  const x = 4 + 4 * Math.cos(q.rocker.theta);
  const y = 4 * Math.sin(q.rocker.theta);
  expect([Math.hypot(x, y - 2), x - 5 * Math.cos(q.coupler.theta), y - 5 * Math.sin(q.coupler.theta)]).toEqual([5, 0, 2].map((value) => expect.closeTo(value, 7)));
  // by the cosine rule in the triangle of coupler, rocker and the diagonal of √20
  expect(transmissionAngle(q)).toBeCloseTo(Math.acos((25 + 16 - 20) / 40), 7);
});

// Two drivers are refused because the linkage has one freedom. With the rocker at 3 its end lies
// about 0.57 from the crank's pin, so the crank's end is at most 2.57 away from it and the coupler
// of 5 can't fit.
test.each<[string, Mechanism, string]>([
  ['two drivers', fourBar([angle(1), angle(1, 'rocker')]), 'drivers'],
  ['an angle out of reach', fourBar([angle(3, 'rocker')]), 'no-solution'],
  ['an unknown body', fourBar([angle(1, 'gone')]), 'body'],
  ['a slider without direction', { ...fourBar([]), joints: [{ type: 'prismatic', a: 'ground', b: 'crank', pa: [0, 0], pb: [0, 0], dir: [0, 0] }] }, 'joint'],
])('%s is reported', (_, mechanism, code) => {
  const { ok, problems, coordinates } = solvePose(mechanism);
  // Even a failed solve must give finite coordinates; where the model itself is refused the list
  // is empty, which passes as well.
  expect([ok, problems.map((problem) => problem.code), coordinates.every(Number.isFinite)]).toEqual([false, [code], true]);
});

test('a linkage drawn stretched out still moves in one way', () => {
  // crank and coupler lie in one line: 2 + 5 reaches the far pin at 7, the rocker the same from 4 with length 3
  const flat: Mechanism = {
    bodies: { crank: { x: 0, y: 0, theta: 0 }, coupler: { x: 2, y: 0, theta: 0 }, rocker: { x: 4, y: 0, theta: 0 } },
    joints: [pin('ground', 'crank', [0, 0], [0, 0]), pin('crank', 'coupler', [2, 0], [0, 0]), pin('coupler', 'rocker', [5, 0], [3, 0]), pin('ground', 'rocker', [4, 0], [0, 0])],
    drivers: [angle(0.5)],
  };
  // In the drawn pose the equations lose a rank, which would look like a second freedom.
  // mobilityOf also looks at a pose slightly aside and keeps the higher rank.
  expect(mobility(flat)).toMatchObject({ dof: 1, overconstrained: false });
  expect(solvePose(flat)).toMatchObject({ ok: true, problems: [] });
});

test('a third parallel crank is one constraint too many, and moves all the same', () => {
  const crank = (x: number) => ({ x, y: 0, theta: 1 });
  // The same distances serve as ground pins and as points on the bar, so the cranks stay parallel
  // and the bar level.
  const links = [0, 2, 5];
  const parallel: Mechanism = {
    bodies: { a: crank(0), b: crank(2), c: crank(5), bar: { x: Math.cos(1), y: Math.sin(1), theta: 0 } },
    joints: ['a', 'b', 'c'].flatMap((name, i) => [pin('ground', name, [links[i], 0], [0, 0]), pin(name, 'bar', [1, 0], [links[i], 0])]),
    drivers: [angle(1.4, 'b')],
  };
  // Four bodies give 12 unknowns and six pins 12 equations, so counting alone finds no freedom;
  // one equation repeats the others, the rank is 11, and one freedom is left.
  expect(mobility(parallel)).toMatchObject({ gruebler: 0, dof: 1, overconstrained: true });
  // One driver is accepted here because solvePose compares the drivers with dof, not with
  // gruebler.
  const { ok, q } = solvePose(parallel);
  expect([ok, q.a.theta, q.bar.theta]).toEqual([true, expect.closeTo(1.4, 7), expect.closeTo(0, 7)]);
});

test('a crank drives a slider, or is driven by it up to the dead point', () => {
  // Crank 1, rod 3. The direction has length 2 on purpose: residuals divides by it, so a slide
  // value is still a true distance.
  const slider = (driver: Driver): Mechanism => ({
    bodies: { crank: { x: 0, y: 0, theta: 0.5 }, rod: { x: 0.9, y: 0.5, theta: -0.2 }, piston: { x: 4, y: 0, theta: 0 } },
    joints: [pin('ground', 'crank', [0, 0], [0, 0]), pin('crank', 'rod', [1, 0], [0, 0]), pin('rod', 'piston', [3, 0], [0, 0]), { type: 'prismatic', a: 'ground', b: 'piston', pa: [0, 0], pb: [0, 0], dir: [2, 0] }],
    drivers: [driver],
  });
  const turned = solvePose(slider(angle(1)));
  // The crank's end is at cos 1 across and sin 1 up; the rod covers the rest by Pythagoras.
  expect([turned.ok, turned.q.piston.x]).toEqual([true, expect.closeTo(Math.cos(1) + Math.sqrt(9 - Math.sin(1) ** 2), 7)]);
  // A driver names its joint by index from 0, so 3 is the slider.
  const pushed = solvePose(slider({ type: 'slide', joint: 3, value: 3.5 }));
  // Cosine rule with sides 1, 3.5 and 3: the divisor 7 is 2 · 1 · 3.5.
  expect(Math.cos(pushed.q.crank.theta)).toBeCloseTo((3.5 ** 2 + 1 - 9) / 7, 7);
  expect(solvePose(slider({ type: 'relangle', joint: 1, value: -1 })).q).toMatchObject({ rod: { theta: expect.any(Number) } });
  // At 4 = 1 + 3 crank and rod are in line. The pose fits exactly, so it is ok, but the slider
  // can't tell which way the crank will turn; that gives a warning, not an error.
  const dead = solvePose({ ...slider({ type: 'slide', joint: 3, value: 4 }), bodies: { crank: { x: 0, y: 0, theta: 0 }, rod: { x: 1, y: 0, theta: 0 }, piston: { x: 4, y: 0, theta: 0 } } });
  expect([dead.ok, dead.problems.map(({ code, severity }) => `${code} ${severity}`)]).toEqual([true, ['singular warning']]);
});

// Lengths are ground, crank, coupler, rocker. The shortest link decides the first three kinds; 1 +
// 4 = 2 + 3 is the change case, and 1 + 4 > 2 + 2 lets no link turn fully.
test.each([
  [[2, 4, 5, 4], 'dcrank'],
  [[4, 2, 5, 4], 'crankrocker'],
  [[4, 4, 2, 5], 'drocker'],
  [[1, 2, 3, 4], 'change'],
  [[1, 2, 2, 4], 'triple'],
])('lengths %o make a %s', (lengths, kind) => {
  const [ground, crank, coupler, rocker] = lengths;
  // The kind comes back as message text, so the expected value is looked up by its key.
  expect(grashofClass(ground, crank, coupler, rocker).kind).toBe(MESSAGES[`wjmotion.loops.kind.${kind}`]);
});

test('the transmission angle stays between 0 and 90°', () => {
  const between = (degrees: number) => transmissionAngle({ coupler: { x: 0, y: 0, theta: 0.2 }, rocker: { x: 0, y: 0, theta: 0.2 + (degrees * Math.PI) / 180 } });
  // 350° is the same as 10° the other way round; −100° counts as 100° and folds back to 80°.
  expect([90, 170, 350, -100].map((degrees) => (between(degrees) * 180) / Math.PI)).toEqual([90, 10, 10, 80].map((value) => expect.closeTo(value, 8)));
});
