/// Plastic moments and the collapse of a portal, against sums done by hand.

import { expect, test } from 'vitest';
import { steelSection } from '../../bim/structure/analysis/frame-sections';
import { findSection } from '../../bim/structure/steel/sections';
import { rectBiaxial, rectsFor, rectsMoment } from './hinge';
import { cleanDesign, FIX, type FrameModel } from './index';
import { pushing } from './push';

test('plastic moments of rectangles, alone, under axial force and bent both ways', () => {
  const [b, h, fy] = [100, 200, 235];
  const rects = rectsFor({ kind: 'rect', b, h }, 'strong')!;
  const Mp = (fy * b * h * h) / 4;
  expect(rectsMoment(rects, fy, 0) / Mp).toBeCloseTo(1, 9);
  expect(rectsMoment(rects, fy, -(fy * b * h) / 2) / Mp).toBeCloseTo(0.75, 9);
  expect(rectBiaxial(b, h, fy, Math.PI / 2, 0)).toEqual({ N: expect.closeTo(0, 3), My: expect.closeTo(Mp, 0), Mz: expect.closeTo(0, 3) });
  expect(rectsFor({ kind: 'I', d: 300, bf: 150, tw: 7, tf: 10, r: 15 }, 'weak')!.map((each) => each.h)).toEqual([150, 150, 7]);
  expect(rectsFor({ kind: 'CHS', D: 100, t: 5, hot: true }, 'strong')).toBeUndefined();
});

test('a portal with a strong beam gives way when both columns yield at both ends', () => {
  const section = (name: string) => ({ id: name, ...steelSection(findSection(name)!) });
  const h = 4000;
  const model: FrameModel = {
    name: '', nodes: [[0, 0], [0, h], [5000, h], [5000, 0]].map(([x, z], k) => ({ id: `n${k}`, x, y: 0, z })),
    members: [['l', 0, 1, 'IPE200'], ['b', 1, 2, 'IPE600'], ['r', 3, 2, 'IPE200']].map(([id, i, j, name]) => ({ id: String(id), i: `n${i}`, j: `n${j}`, section: String(name), material: 'steel' })),
    sections: ['IPE200', 'IPE600'].map(section), materials: [{ id: 'steel', E: 210_000, G: 81_000, rho: 7850 }],
    supports: ['n0', 'n3'].map((node) => ({ node, fix: FIX.fixed })),
    cases: [{ id: 'D', name: '', kind: 'dead', selfWeight: 0, loads: ['n1', 'n2'].map((node) => ({ type: 'node', node, F: [0, 0, -1000, 0, 0, 0] })) }], combos: [],
  };
  const design = cleanDesign({ code: 'en', grade: 'S235' });
  const run = pushing(model, { axis: 0, masses: [{ case: 'D', f: 1 }], design });
  let step = run.next();
  while (!step.done) step = run.next();
  const found = step.value;
  if (!found.ok) throw new Error(found.error.message);
  const { d, bf, tf, tw } = section('IPE200').shape as { d: number; bf: number; tf: number; tw: number };
  const Mp = 235 * (bf * tf * (d - tf) + (tw * (d - 2 * tf) ** 2) / 4);
  expect(found).toMatchObject({ ended: 'mechanism', elastic: 0 });
  expect(new Set(found.hinges.map(({ member, end }) => member + end))).toEqual(new Set(['li', 'lj', 'ri', 'rj']));
  expect(found.points.at(-1)!.V / ((4 * Mp) / h)).toBeCloseTo(1, 2);
});
