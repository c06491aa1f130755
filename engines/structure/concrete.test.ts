/// Concrete members against values worked out by hand.

import { expect, test } from 'vitest';
import { checkFrame, cleanDesign, FIX, RELEASES, solveFrame, type FrameModel } from './index';
import { beamFlexure, interaction, magnify, momentAt, pmRatio } from './concrete';

test('a beam with one layer of bars bends as a = As·fy / 0.85·fc·b says, and too much steel is told', () => {
  const beam = (As: number) => beamFlexure({ b: 300, h: 500, fc: 28, fy: 420, layers: [{ d: 440, As }] });
  const few = beam(1500);
  const a = (1500 * 420) / (0.85 * 28 * 300);
  expect(few).toMatchObject({ ok: true, tensionControlled: true, phi: 0.9 });
  expect(few.ok && few.Mn / (1500 * 420 * (440 - a / 2))).toBeCloseTo(1, 6);
  expect(few.ok && few.AsMin).toBeCloseTo((1.4 / 420) * 300 * 440, 6);
  expect(beam(5000)).toMatchObject({ ok: true, tensionControlled: false });
});

test('a column is used by what lies on its outline whole, and by nothing not at all', () => {
  const D = interaction({ b: 400, h: 400, fc: 28, fy: 420, layers: [{ d: 60, As: 1500 }, { d: 340, As: 1500 }] });
  const tension = -0.9 * 3000 * 420;
  expect([pmRatio(D, 0, 0), pmRatio(D, D.phiPnMax, 0), pmRatio(D, tension, 0)]).toEqual([0, expect.closeTo(1, 9), expect.closeTo(1, 6)]);
  for (const P of [-500e3, 0, 800e3]) expect(pmRatio(D, P, momentAt(D, P))).toBeCloseTo(1, 3);
  expect([momentAt(D, 1.01 * D.phiPnMax), momentAt(D, 1.01 * tension)]).toEqual([0, 0]);
});

test('slender columns bend more', () => {
  const column = { Pu: 2e6, dim: 400, Ig: 400 ** 4 / 12, kL: 6000, fc: 30, sways: false };
  const { delta, least } = magnify({ ...column, Ms: [100e6, 125e6, 150e6] });
  expect([delta.toFixed(2), least]).toEqual(['2.97', 54e6]);
  expect(magnify({ ...column, sways: true, Ms: [-100e6, 0, 100e6] }).delta).toBeGreaterThan(3);
  expect(magnify({ ...column, kL: 20_000, Ms: [0, 0, 0] }).delta).toBe(Infinity);
});

test('a concrete beam in a frame is checked with its bars, fails with half of them, and is left out without', () => {
  const [b, h] = [300, 500];
  const model: FrameModel = {
    name: '', nodes: [{ id: 'a', x: 0, y: 0, z: 0 }, { id: 'b', x: 6000, y: 0, z: 0 }],
    members: [{ id: 'm', i: 'a', j: 'b', section: 's', material: 'concrete', rel: { i: RELEASES.pinned, j: RELEASES.pinned } }],
    sections: [{ id: 's', name: '300 x 500', A: b * h, Iy: (b * h ** 3) / 12, Iz: (h * b ** 3) / 12, J: 1e9 }],
    materials: [{ id: 'concrete', E: 33_000, G: 13_750, rho: 2500 }], supports: ['a', 'b'].map((node) => ({ node, fix: FIX.fixed })),
    cases: [{ id: 'L', name: '', kind: 'live', selfWeight: 0, loads: [{ type: 'udl', member: 'm', dir: 'Z', w: -40 }] }], combos: [{ id: 'C', name: '', factors: [{ case: 'L', f: 1 }] }],
  };
  const check = (n: number, code = 'asce-aisc') => {
    const found = checkFrame(model, solveFrame(model), cleanDesign({ code, concrete: { forms: n ? { '300 x 500': { bottom: { n, d: 20 }, top: { n: 2, d: 12 }, tie: { legs: 2, d: 10, s: 150 } } } : {} } }));
    if (!found.ok) throw new Error(found.error);
    return found.members[0];
  };
  const [M, d] = [(40 * 6000 ** 2) / 8, 440];
  const As = 5 * Math.PI * 100;
  const section = check(5).rows.find((row) => row.check === 'section')!;
  expect(section.ratio / (M / (0.9 * As * 420 * (d - (As * 420) / (2 * 0.85 * 28 * b))))).toBeCloseTo(1, 1);
  expect([check(5).util! < 1, check(2).util! > 1, check(2).rows[0].clause]).toEqual([true, true, 'ACI 318 22.4']);
  expect([check(0).why, check(5, 'en').why]).toEqual(['rc-bars', 'rc-code']);
});
