/// Earthquakes against closed answers of one mass on a spring, and the drifts of storeys.

import { expect, test } from 'vitest';
import { responseSpectrum, shaking, swung } from './dynamics';
import { FIX, modal, storiesOf, type FrameModel } from './index';
import { asceSpectrum, ccqc, combine, directional, G_MM, parseGroundMotion, resample, spectrumFn, syntheticMotion } from './spectrum';
import { driftRows, driftVector, floorMotion } from './stories';

test('a mass on a spring under ground motion', () => {
  // A frequency of 2π rad/s gives a period of 1 s, so at 0.01 s a step sample 50 is half a swing
  // and sample 100 a whole one.
  const [w, dt] = [2 * Math.PI, 0.01];
  // a sudden, lasting push moves it twice as far as a slow one
  const pushed = swung(new Float64Array(101).fill(1), dt, w, 0, 1);
  // Without damping the answer is -(1 - cos wt) / w²: cos is -1 at half a period, hence twice the
  // slow 1 / w², and 1 after a whole period, where the mass is back at rest.
  expect(pushed[50]).toBeCloseTo(-2 / w ** 2, 9);
  expect(pushed[100]).toBeCloseTo(0, 9);
  // shaken at its own frequency it ends at 1 / 2ξ of the slow one
  const shaken = swung(syntheticMotion('sine', { f: 1, cycles: 60, dt }).a, dt, w, 0.05, 1);
  // Sample 5000 is 50 s in. By then the starting swing has shrunk by exp(-0.05 · 2π · 50), about
  // 1.5e-7, so only the steady part is left, and 1 / (2 · 0.05) = 10.
  expect(Math.max(...shaken.subarray(5000)) * w ** 2).toBeCloseTo(10, 1);
});

test('spectra, combinations and records', () => {
  // The rows come unsorted, with a NaN and a negative period that have to be dropped. Between the
  // two good rows the line is straight, so 0.75 s gives 0.4 g. Outside them the nearest row holds:
  // 0.6 at 0 s, 0.2 at 3 s.
  const Sa = spectrumFn({ rows: [[1, 0.2], [0.5, 0.6], [NaN, 9], [-1, 9]], unit: 'g' })!;
  expect([Sa(0), Sa(0.75), Sa(3), Sa(NaN)].map((value) => value / G_MM)).toEqual([0.6, expect.closeTo(0.4), 0.2, 0.6]);
  expect(spectrumFn({ rows: [[NaN, 1]] })).toBeUndefined();
  expect(spectrumFn({ rows: asceSpectrum(1, 0.6) })!(1.2) / G_MM).toBeCloseTo(0.5, 2);
  // Modes of one frequency swing together, so their signs count and 3 - 4 leaves 1. The ten
  // percent rule adds the product of close modes by magnitude: √(9 + 16 + 2 · 12) = 7, where plain
  // srss gives 5.
  expect([ccqc(1, 0.05), combine([3, -4], [1, 1]), combine([3, 4], [1, 10], { method: 'srss' }), combine([3, -4], [1, 1.05], { method: 'tenpct' }), combine([3, -4], [1, 9], { method: 'abs' })]).toEqual([expect.closeTo(1), expect.closeTo(1), 5, 7, 7]);
  expect([directional([[1], [1]])![0], directional([[1], [1]], 'percent', 0.4)![0], directional([[1], [1]], 'srss')![0]]).toEqual([1.3, 1.4, Math.SQRT2]);
  // Halving the step puts a mean between each two samples, and a tail of 0.01 s adds two samples
  // of still ground.
  expect(Array.from(resample({ dt: 0.01, a: [2, 4, 8] }, 0.005, { tail: 0.01 }).a)).toEqual([2, 3, 4, 6, 8, 0, 0].map((value) => expect.closeTo(value)));
  expect(syntheticMotion('sine', { f: 2 }).a.length).toBe(1001);
  expect(syntheticMotion('pulse-rect').a[100]).toBe(0);
  expect(parseGroundMotion('PEER RECORD\nNPTS= 4, DT= .005 SEC\n 0.1 0.2\n 0.3 0.4\n')).toMatchObject({ ok: true, n: 4, motion: { dt: 0.005, a: [0.1, 0.2, 0.3, 0.4] } });
  // Unevenly spaced records keep their own times, because no single step could stand for them.
  expect(parseGroundMotion('0 1\n0.1 2\n0.3 3')).toMatchObject({ ok: true, motion: { t: [0, 0.1, 0.3] } });
  expect(parseGroundMotion('nothing')).toEqual({ ok: false, error: 'empty' });
});

/**
 * A tower 6 m square with storeys of 3 m. Every corner above the ground carries 50 kN, so a storey
 * weighs 200 kN, and self weight is off to keep that figure exact. The beams are 10,000 times as
 * stiff in bending as the columns, so the floor corners hardly turn and the closed formulas for
 * columns held at both ends apply.
 */
const model = (storeys: number): FrameModel => {
  const id = (x: number, y: number, z: number) => `${x}${y}${z}`;
  const corners = [[0, 0], [1, 0], [1, 1], [0, 1]];
  const heavy = corners.flatMap(([x, y]) => Array.from({ length: storeys }, (_, z) => ({ type: 'node' as const, node: id(x, y, z + 1), F: [0, 0, -50e3, 0, 0, 0] })));
  return {
    name: '', nodes: corners.flatMap(([x, y]) => Array.from({ length: storeys + 1 }, (_, z) => ({ id: id(x, y, z), x: 6000 * x, y: 6000 * y, z: 3000 * z }))),
    members: Array.from({ length: storeys }, (_, z) => z).flatMap((z) => corners.flatMap(([x, y], k) => {
      // The remainder closes the ring, so the fourth beam runs back to the first corner.
      const [p, q] = corners[(k + 1) % 4];
      return [{ id: `c${x}${y}${z}`, i: id(x, y, z), j: id(x, y, z + 1), section: 'c', material: 's' }, { id: `b${k}${z}`, i: id(x, y, z + 1), j: id(p, q, z + 1), section: 'b', material: 's' }];
    })),
    sections: [{ id: 'c', name: '', A: 1e4, Iy: 1e8, Iz: 1e8, J: 1e8 }, { id: 'b', name: '', A: 1e5, Iy: 1e12, Iz: 1e12, J: 1e11 }], materials: [{ id: 's', E: 210_000, G: 81_000, rho: 1 }],
    supports: corners.map(([x, y]) => ({ node: id(x, y, 0), fix: FIX.fixed })), cases: [{ id: 'D', name: '', kind: 'dead', selfWeight: 0, loads: heavy }], combos: [],
  };
};

const floorsOf = ({ nodes }: FrameModel, storeys: number) => Array.from({ length: storeys }, (_, k) => ({ id: `F${k}`, name: `F${k}`, z: 3000 * (k + 1), nodes: nodes.filter(({ z }) => z === 3000 * (k + 1)).map(({ id }) => id) }));

test('a storey of stiff beams answers as one mass', () => {
  const frame = model(1);
  const modes = modal(frame, { n: 6, masses: [{ case: 'D', f: 1 }] });
  if (!modes.ok) throw new Error(modes.error.message);
  const stories = storiesOf(frame, floorsOf(frame, 1), 0);
  // four columns held at both ends: 12 EI / h³ each; 200 kN of weight
  const k = (4 * 12 * 210_000 * 1e8) / 3000 ** 3;
  // The weight divided by g in mm/s² is the mass that goes with N and mm: 37,333 N/mm on 20.4 t
  // gives about 42.8 rad/s, a period near 0.15 s.
  const w = Math.sqrt(k / (200e3 / G_MM));
  const found = responseSpectrum(frame, modes, stories, { spectrum: () => 0.3 * G_MM, dirs: [0], method: 'srss' });
  // With one mass the whole weight takes part, so the base shear is 0.3 of 200 kN, which is 60 kN.
  expect(found.shear[0] / (0.3 * 200e3)).toBeCloseTo(1, 2);
  expect(found.stories[0].dx / ((0.3 * G_MM) / w ** 2)).toBeCloseTo(1, 1);
  // each column carries a quarter
  const columns = frame.members.flatMap(({ section }, at) => (section === 'c' ? [Math.hypot(found.ends[12 * at + 1], found.ends[12 * at + 2])] : []));
  // The two shears of a column are joined by hypot, so the check holds whichever way its own axes
  // point.
  for (const V of columns) expect(V / (0.3 * 50e3)).toBeCloseTo(1, 1);
  // The floor of 120 kN is twice the 60 kN found, so the direction is scaled by 2.
  expect(responseSpectrum(frame, modes, stories, { spectrum: () => 0.3 * G_MM, dirs: [0], least: 120e3 })).toMatchObject({ shear: [expect.closeTo(120e3, 0)], raised: [expect.closeTo(2, 1)] });

  const run = shaking(frame, modes, stories, { motion: syntheticMotion('pulse-rect', { dur: 3, amp: 0.1 }), unit: 'g', axis: 0, xi: 0.001, tail: 0 });
  // The generator yields its progress and hands over the result only with the last step, so it is
  // run by hand: a for-of loop would drop the returned value.
  let step = run.next();
  while (!step.done) step = run.next();
  // a sudden, lasting push: twice the slow answer
  expect(step.value.stories[0].dx / ((2 * 0.1 * G_MM) / w ** 2)).toBeCloseTo(1, 1);
  // The first peak comes after half a period, about 0.07 s, well inside the push of 3 s, and
  // damping of 0.001 takes next to nothing off it.
  expect(Math.max(...step.value.shear.map(Math.abs)) / (2 * 0.1 * 200e3)).toBeCloseTo(1, 1);
});

test('storeys drift against the one below', () => {
  const frame = model(2);
  const stories = storiesOf(frame, floorsOf(frame, 2), 0);
  // Only movements along x are set, by height: 0 at the ground, 10 mm at the first floor and 25 mm
  // at the second.
  const u = Float64Array.from({ length: 6 * frame.nodes.length }, (_, dof) => (dof % 6 ? 0 : [0, 10, 25][frame.nodes[Math.floor(dof / 6)].z / 3000]));
  const drift = driftVector(frame, stories, u);
  // The vector holds a pair of x and y for each corner of each storey. The upper storey shows 25 -
  // 10 = 15, its movement against the floor below and not against the ground.
  expect(drift).toEqual([...Array(4).fill([10, 0]), ...Array(4).fill([15, 0])].flat());
  expect(driftRows(stories, drift)).toMatchObject([{ dx: 10, ratioX: 1 / 300 }, { dx: 15, ratioX: 0.005, dy: 0, nodeY: null }]);
  // A rigid movement of each floor: 1 and 2 mm along x and y, and a turn of 0.001 about the middle
  // at (3000, 3000). The corner at (0, 0) therefore moves by 1 + 3 = 4 and 2 - 3 = -1, and the
  // floor's motion has to come back out of such corners.
  const turned = u.map((_, dof) => {
    const { x, y } = frame.nodes[Math.floor(dof / 6)];
    return [1 - (y - 3000) * 0.001, 2 + (x - 3000) * 0.001, 0, 0, 0, 0.001][dof % 6];
  });
  expect(floorMotion(frame, stories[0], turned)).toEqual([1, 2, 0.001].map((value) => expect.closeTo(value, 9)));
});
