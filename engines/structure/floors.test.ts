/// Storeys with their weights, earthquakes, winds and drifts.

import { expect, test } from 'vitest';
import { driftCheck, elf, FIX, floorWeights, solveFrame, spread, storyDrifts, suggestFloors, type FrameModel } from './index';
import { cuFactor, seismicCs } from './seismic';
import { peakPressure, velocityPressure, windStories } from './wind';

/// Two storeys of 3 m on four columns, 6 m by 4 m.
const corners = [[0, 0], [6000, 0], [6000, 4000], [0, 4000]] as const;
/**
 * Nodes are listed level by level, so the roof has places 8 to 11, in the order of the corners.
 * Beams run round levels 1 and 2, and columns rise from levels 0 and 1. Beam b10 is 6 m long and
 * carries 10 N/mm, 60 kN in all.
 */
const tower = (): FrameModel => ({
  name: '',
  nodes: [0, 1, 2].flatMap((level) => corners.map(([x, y], k) => ({ id: `${level}${k}`, x, y, z: 3000 * level }))),
  members: [0, 1, 2].flatMap((level) => corners.flatMap((_, k) => [
    ...(level ? [{ id: `b${level}${k}`, i: `${level}${k}`, j: `${level}${(k + 1) % 4}`, section: 's', material: 'm' }] : []),
    ...(level < 2 ? [{ id: `c${level}${k}`, i: `${level}${k}`, j: `${level + 1}${k}`, section: 's', material: 'm' }] : []),
  ])),
  sections: [{ id: 's', name: '', A: 1e4, Iy: 1e8, Iz: 1e8, J: 1e8 }], materials: [{ id: 'm', E: 210_000, G: 81_000, rho: 7850 }],
  supports: corners.map((_, k) => ({ node: `0${k}`, fix: FIX.fixed })),
  cases: [{ id: 'D', name: '', kind: 'dead', selfWeight: 1, loads: [{ type: 'udl', member: 'b10', dir: 'Z', w: -10 }] }], combos: [],
});

test('floors carry the weight of their storeys, and the rest goes into the ground', () => {
  const model = tower();
  const floors = suggestFloors(model);
  expect(floors.map(({ id, z, nodes }) => [id, z, nodes.length])).toEqual([['F1', 3000, 4], ['F2', 6000, 4]]);
  const { floors: weights, ground } = floorWeights(model, floors, [{ case: 'D', f: 1 }])!;
  // The weight of one metre of member, about 770 N: area in mm² by density in kg/mm³ by g, over
  // 1000 mm.
  const metre = 1e4 * 7850e-9 * 9.80665 * 1000; // N
  // Each floor has 20 m of beams. The first takes half of the columns below and above it, 4 · 3 m,
  // so 32 m. The roof takes 4 · 1.5 m, so 26 m, and the lowest 6 m go straight into the ground.
  for (const [value, wanted] of [[weights[0], metre * 32 + 60_000], [weights[1], metre * 26], [ground, metre * 6]]) expect(value / wanted).toBeCloseTo(1, 6);
});

test('forces on rigid floors reach the ground whole, twist the building when they lie to one side, and move its storeys', () => {
  const model = tower();
  const floors = suggestFloors(model);
  const top = model.nodes.slice(8);
  const solved = (off: number) => {
    // At 200 mm off the middle the corners at y = 0 get 2250 N each and those at y = 4000 get 2750
    // N: a quarter of the force, less or more a tenth, as 200 · 2000 / 2000² = 0.1.
    const solution = solveFrame({ ...model, diaphragms: floors, cases: [{ id: 'E', name: '', kind: 'seismic', selfWeight: 0, loads: spread(top, () => 1, 'X', 10_000, { off }) }] });
    if (!solution.ok) throw new Error(solution.error.message);
    const set = solution.results['case:E'];
    // The ux of the roof corners at y = 0 and y = 4000, which differ only when the floor turns.
    return { drifts: storyDrifts(model, floors, solution.prep, set), reacted: set.reacted[0], ends: [set.u[6 * 8], set.u[6 * 11]] };
  };
  const [straight, beside] = [solved(0), solved(200)];
  expect([straight.reacted, beside.reacted].map(Math.round)).toEqual([-10_000, -10_000]);
  expect(straight.ends[0]).toBeCloseTo(straight.ends[1], 9);
  expect(beside.ends[1]).toBeGreaterThan(beside.ends[0]);
  // The ground stands still and nothing twists, so the two storey drifts add up to the movement of
  // the roof.
  expect(straight.drifts[0].maxX.value + straight.drifts[1].maxX.value).toBeCloseTo(straight.ends[0], 9);
  expect(beside.drifts[1].maxX.value).toBeGreaterThan(straight.drifts[1].maxX.value);
});

test('earthquake forces to ASCE 7 sum to Cs · W', () => {
  // 0.05 and 0.6 lie beyond the ends of the table, where its end values hold. 0.125 and 0.25 fall
  // between rows.
  expect([0.05, 0.125, 0.25, 0.35, 0.6].map((SD1) => Number(cuFactor(SD1).toFixed(4)))).toEqual([1.7, 1.65, 1.45, 1.4, 1.4]);
  const site = { SDS: 1, SD1: 0.6, R: 8 };
  // 1 / 8 = 0.125 is cut down to 0.6 / (1 · 8) = 0.075, which is still above the least value of
  // 0.044.
  expect(seismicCs({ ...site, T: 1 })).toMatchObject({ raw: 0.125, max: 0.075, min: 0.044, Cs: 0.075, eq: '12.8-3' });
  // At 10 s the upper limit falls below the least values, so these govern: 0.044, or 0.5 · 0.75 /
  // 8 = 0.047 where S1 is high.
  expect([seismicCs({ ...site, T: 10 }).eq, seismicCs({ ...site, T: 10, S1: 0.75 }).eq]).toEqual(['12.8-5', '12.8-6']);
  const { V, W, Cs, levels } = elf({ ...site, levels: [{ id: 'b', z: 6000, w: 100 }, { id: 'a', z: 3000, w: 100 }] });
  // The levels go in with the upper one first and come back from the lowest up. Equal weights at 3
  // and 6 m share the force as 1 to 2.
  expect(levels.map(({ id, Cvx }) => [id, Number(Cvx.toFixed(4))])).toEqual([['a', 0.3333], ['b', 0.6667]]);
  // The shear under the lowest level is the whole base shear, and the forces of the levels add up
  // to it.
  expect([V, levels[0].Vx, levels[0].Fx + levels[1].Fx].map((value) => value / (Cs * W))).toEqual([1, 1, 1].map((one) => expect.closeTo(one, 9)));
  const drift = { id: '', name: '', h: 3000, maxX: { value: -10, node: 'n' }, maxY: { value: 0, node: 'n' } };
  // The sign of the drift doesn't matter: 10 · 5.5 = 55 mm, against 0.02 · 3000 = 60 mm allowed.
  expect(driftCheck([drift], { Cd: 5.5 })[0]).toMatchObject({ elastic: 10, design: 55, allowed: 60 });
});

test('wind pressures are those of the codes, and floors take the whole wall but the lowest half storey', () => {
  expect(peakPressure(25, 'II', 10) / (0.5 * 1.25 * 25 ** 2)).toBeCloseTo(2.35, 1); // ce of EN 1991-1-4, figure 4.2
  expect(velocityPressure(50, 'C', 10) / (0.613 * 0.85 * 50 ** 2)).toBeCloseTo(1, 1); // Kz of ASCE 7, table 26.10-1
  const wind = { code: 'en', speed: 25, ground: 'II', floors: [3000, 6000], top: 6000, width: 10_000, depth: 6000 } as const;
  const [low, high] = windStories(wind);
  // The first floor takes the wall from 1.5 to 4.5 m and the roof from 4.5 to 6 m. The wall is
  // lower than it is wide, so one pressure acts over its height, and the forces stand as 3 to 1.5.
  expect(low / high).toBeCloseTo(2, 9);
  // 4.5 m of wall, 10 m wide: the lowest 1.5 m load no floor.
  expect(low + high).toBeCloseTo(0.85 * 1.3 * peakPressure(25, 'II', 6) * 4.5 * 10, 6);
});
