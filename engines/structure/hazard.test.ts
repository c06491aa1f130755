/// Wind, shaken ground and water against sums done by hand.

import { expect, test } from 'vitest';
import { floodRun, frameBuilding, frameFloors, groundMotion, quakeRun, shearBuilding, solveInverse, staticSway, windRun } from './hazard';
import { FIX, type FrameModel } from './index';

test('wind on a storey at ten metres', () => {
  const run = windRun({ V10: 30, storeys: [{ z: 10, h: 3, width: 20 }] });
  // The force is q · G · (cpWind + cpLee) · width · h = 562.5 · 1.2 · 1.3 · 20 · 3 = 52,650 N, and
  // it acts 10 m above the ground.
  expect(run).toMatchObject({ ok: true, base: { shear: expect.closeTo(52_650, 6), moment: expect.closeTo(526_500, 5) }, storeys: [{ V: 30, q: 562.5 }] });
  const low = windRun({ V10: 30, storeys: [{ z: 2, h: 3, width: 20 }] });
  // Below 5 m the speed stays that of 5 m, but the lever arm is still the storey's own 2 m.
  expect(low.ok && low.base.moment / low.base.shear).toBeCloseTo(2, 9);
  expect(windRun({ V10: 0, storeys: [] })).toEqual({ ok: false, reason: 'nowind' });
});

test('a stack of floors on springs', () => {
  expect(shearBuilding([1000], [4e6])).toMatchObject({ ok: true, modes: [{ omega: expect.closeTo(Math.sqrt(4000), 9), shape: [1], gamma: 1, effMass: 1000 }] });
  expect(shearBuilding([1000, 0], [1, 1])).toEqual({ ok: false, reason: 'badbuilding' });
  const two = shearBuilding([1, 1], [1, 1]);
  if (!two.ok) throw new Error();
  // ω² = (3 ∓ √5) / 2
  expect(two.modes.map(({ omega }) => omega ** 2)).toEqual([(3 - Math.sqrt(5)) / 2, (3 + Math.sqrt(5)) / 2].map((value) => expect.closeTo(value, 9)));
  // The effective masses of all modes add up to the whole mass, here 1 + 1.
  expect(two.modes.reduce((sum, { effMass }) => sum + effMass, 0)).toBeCloseTo(2, 9);
  // The lower spring carries both forces and the upper one its own, so they stretch by 2 and 1.
  expect(staticSway(two, [1, 1]).drift).toEqual([2, 1].map((value) => expect.closeTo(value, 9)));
  expect(solveInverse([[1, 2], [2, 4]])).toBeNull();
});

test('shaken ground, and a mass that follows it', () => {
  const ricker = groundMotion();
  // 20 s in steps of 0.01 s make 2000 steps and one more sample for the start. The pulse peaks at
  // 1.5 / f = 1 s, which is sample 100.
  expect([ricker.length, Math.max(...ricker.map(Math.abs)), ricker.indexOf(2)]).toEqual([2001, 2, 100]);
  const noise = groundMotion({ kind: 'noise', pga: 3 });
  // The envelope of the noise is zero at the start, and the scaling brings the largest value to
  // pga.
  expect([noise[0], Math.max(...noise.map(Math.abs))]).toEqual([expect.closeTo(0, 12), expect.closeTo(3, 12)]);
  expect(groundMotion({ kind: 'noise', pga: 3 })).toEqual(noise);
  const one = shearBuilding([1000], [1000 * (2 * Math.PI) ** 2]);
  // The period is 1 s. Without damping, a constant acceleration that sets in at once swings the
  // mass to twice its static shift of 1 / ω², reached after half a period, well within these 2 s.
  const run = one.ok && quakeRun(one, new Float64Array(201).fill(1), 0.01, 0);
  expect(run && run.peak.u[0]).toBeCloseTo(2 / (2 * Math.PI) ** 2, 4);
});

test('the storeys of a frame', () => {
  const node = (id: string, x: number, z: number) => ({ id, x, y: 0, z });
  // 3000 and 3100 lie within the tolerance of 150 mm and merge at their mean. Node d is alone on
  // its level, so it gives a note and no floor.
  expect(frameFloors({ nodes: [node('a', 0, 0), node('b', 0, 3000), node('c', 5000, 3100), node('d', 0, 6000)] })).toEqual({ base: 0, floors: [{ z: 3050, nodes: [1, 2] }], notes: [{ key: 'hazard.lone', z: 6000 }] });
  const frame: FrameModel = {
    name: '', nodes: [node('a', 0, 0), node('b', 0, 3000), node('c', 6000, 3000), node('d', 6000, 0)],
    members: [['l', 'a', 'b', 's'], ['b', 'b', 'c', 'stiff'], ['r', 'd', 'c', 's']].map(([id, i, j, section]) => ({ id, i, j, section, material: 'm' })),
    sections: [{ id: 's', name: '', A: 1e4, Iy: 1e8, Iz: 1e8, J: 1e6 }, { id: 'stiff', name: '', A: 1e6, Iy: 1e13, Iz: 1e13, J: 1e13 }], materials: [{ id: 'm', E: 210_000, G: 81_000, rho: 7850 }],
    supports: ['a', 'd'].map((id) => ({ node: id, fix: FIX.fixed })), cases: [], combos: [],
  };
  // The very stiff beam keeps the column heads from turning, as the formula supposes.
  const found = frameBuilding(frame);
  // two columns held at both ends: 2 · 12 EI / h³ in N/m
  expect(found.ok && found.k[0] / ((2 * 12 * 210_000 * 1e8 * 1000) / 3000 ** 3)).toBeCloseTo(1, 2);
});

test('water comes in through the outer door, then into the next room, and never above the flood', () => {
  const run = floodRun({
    rooms: [{ name: 'hall', floor: 0, area: 10 }, { name: 'living', floor: 0, area: 20 }, { name: 'upstairs', floor: 3, area: 30 }],
    doors: [{ rooms: [-1, 0], sill: 0, width: 1 }, { rooms: [0, 1], sill: 0, width: 1 }, { rooms: [0, 2], sill: 3, width: 1 }], peak: 0.5, rise: 2, hold: 24, fall: 12,
  });
  // The stairs door has its sill at 3 m, far over the peak of 0.5 m, so no water passes it.
  const [hall, living, upstairs] = run.rooms;
  expect([hall.maxDepth, living.maxDepth, upstairs.maxDepth]).toEqual([expect.closeTo(0.5, 2), expect.closeTo(0.5, 1), 0]);
  expect(hall.maxDepth).toBeLessThanOrEqual(0.5 + 1e-6);
  expect([hall.wetAfter! < living.wetAfter!, upstairs.wetAfter]).toEqual([true, null]);
});
