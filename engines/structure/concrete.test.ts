/// Concrete members against values worked out by hand.

import { expect, test } from 'vitest';
import { checkFrame, cleanDesign, FIX, RELEASES, solveFrame, type FrameModel } from './index';
import { beamFlexure, interaction, magnify, momentAt, pmRatio } from './concrete';
import { curvature, shearStrength } from './concrete-en';
import { aciPunching, enPunching } from './punching';
import { barsFor, designSlabs, woodArmer } from './slab-design';

test('a beam with one layer of bars bends as a = As·fy / 0.85·fc·b says, and too much steel is told', () => {
  // One layer only, so the closed formula for a applies and the bisection in beamFlexure can be
  // held against it.
  const beam = (As: number) => beamFlexure({ b: 300, h: 500, fc: 28, fy: 420, layers: [{ d: 440, As }] });
  const few = beam(1500);
  // a = 88.2 mm, so the neutral axis lies at 88.2 / 0.85 = 104 mm and the bars at 440 mm yield
  // well before the concrete is crushed.
  const a = (1500 * 420) / (0.85 * 28 * 300);
  expect(few).toMatchObject({ ok: true, tensionControlled: true, phi: 0.9 });
  expect(few.ok && few.Mn / (1500 * 420 * (440 - a / 2))).toBeCloseTo(1, 6);
  // At fc = 28 the term 1.4 / fy governs, as 0.25 · √28 is 1.32. That makes 440 mm².
  expect(few.ok && few.AsMin).toBeCloseTo((1.4 / 420) * 300 * 440, 6);
  // With 5000 mm² the neutral axis drops to about 281 mm and the steel reaches a strain of 0.0017,
  // short of yielding at 0.0021. Equilibrium still exists, so ok stays true.
  expect(beam(5000)).toMatchObject({ ok: true, tensionControlled: false });
});

test('a column is used by what lies on its outline whole, and by nothing not at all', () => {
  const D = interaction({ b: 400, h: 400, fc: 28, fy: 420, layers: [{ d: 60, As: 1500 }, { d: 340, As: 1500 }] });
  // The last point of the outline: all 3000 mm² yielding in tension, with φ = 0.9.
  const tension = -0.9 * 3000 * 420;
  expect([pmRatio(D, 0, 0), pmRatio(D, D.phiPnMax, 0), pmRatio(D, tension, 0)]).toEqual([0, expect.closeTo(1, 9), expect.closeTo(1, 6)]);
  // A round trip: the moment read off the outline at P must lie on the outline again. It covers
  // tension, plain bending and pressure.
  for (const P of [-500e3, 0, 800e3]) expect(pmRatio(D, P, momentAt(D, P))).toBeCloseTo(1, 3);
  // One per cent beyond either end of the outline no moment is left.
  expect([momentAt(D, 1.01 * D.phiPnMax), momentAt(D, 1.01 * tension)]).toEqual([0, 0]);
});

test('slender columns bend more', () => {
  const column = { Pu: 2e6, dim: 400, Ig: 400 ** 4 / 12, kL: 6000, fc: 30, sways: false };
  // The middle is the mean of the ends, so no load between them is seen and Cm = 0.6 + 0.4 · 2/3 =
  // 0.867. The load takes 0.708 of 0.75 · Pc, and 0.867 / 0.292 = 2.97.
  const { delta, least } = magnify({ ...column, Ms: [100e6, 125e6, 150e6] });
  expect([delta.toFixed(2), least]).toEqual(['2.97', 54e6]);
  // Opposite end moments would give a small Cm in a braced column; swaying sets it to 1, so delta
  // is 1 / 0.292 = 3.4.
  expect(magnify({ ...column, sways: true, Ms: [-100e6, 0, 100e6] }).delta).toBeGreaterThan(3);
  // The load is beyond 0.75 · Pc here, which must come out as Infinity and not as a negative
  // factor.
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
  // Calling it with n = 0 leaves the forms empty, so the section has no bars on record at all.
  const check = (n: number, code = 'asce-aisc') => {
    const found = checkFrame(model, solveFrame(model), cleanDesign({ code, concrete: { forms: n ? { '300 x 500': { bottom: { n, d: 20 }, top: { n: 2, d: 12 }, tie: { legs: 2, d: 10, s: 150 } } } : {} } }));
    if (!found.ok) throw new Error(found.error);
    return found.members[0];
  };
  // 40 N/mm over 6 m gives 180 kNm.
  const [M, d] = [(40 * 6000 ** 2) / 8, 440];
  const As = 5 * Math.PI * 100;
  const section = check(5).rows.find((row) => row.check === 'section')!;
  // By hand the five bars hold about 234 kNm, a ratio of 0.77. The formula leaves out the two top
  // bars, so agreement within 0.05 is enough.
  expect(section.ratio / (M / (0.9 * As * 420 * (d - (As * 420) / (2 * 0.85 * 28 * b))))).toBeCloseTo(1, 1);
  // Two bars hold about 100 kNm against 180, so that beam must fail.
  expect([check(5).util! < 1, check(2).util! > 1, check(2).rows[0].clause]).toEqual([true, true, 'ACI 318 22.4']);
  expect(check(0).why).toBe('rc-bars');
  // EN 1992: fcd = 0.85 · 30 / 1.5 and fyd = 500 / 1.15
  const european = check(5, 'en').rows.find((row) => row.check === 'section')!;
  expect(european.clause).toBe('EN 1992-1-1 6.1');
  expect(european.ratio / (M / ((As * 500) / 1.15) / (d - (As * 500) / 1.15 / (2 * 17 * b)))).toBeCloseTo(1, 1);
});

test('a slender column to EN 1992 bends by its nominal curvature', () => {
  // Swaying fixes C at 0.7, so the end moments passed below don't alter the slenderness limit.
  const column = { N: 500e3, dim: 400, d: 340, Ac: 160_000, omega: 0.3, fc: 30, fcd: 17, fyd: 500 / 1.15, l0: 6000, sways: true };
  // 434.8 / 200 000 / (0.45 · 340) · 6000² / 10 = 51.2 mm; λ = 52, β = 0.154, Kφ = 1.23
  expect(curvature({ ...column, Ms: [0, 10e6] }).M2 / 1e6).toBeCloseTo(31.5, 1);
  // At 2500 mm λ is 21.7, under the limit of 25.1, and nothing is added.
  expect(curvature({ ...column, l0: 2500, Ms: [0, 10e6] })).toEqual({ M2: 0, middle: 0 });
});

test('shear to EN 1992 with and without stirrups', () => {
  // The steel is five bars of 20 mm; no axial pull, so the full concrete stress counts. Results
  // are in kN.
  const strength = (legs: number) => shearStrength(300, 440, 1571, 0, { fc: 30, fy: 500 }, { legs, d: 8, s: 150 }, 150_000) / 1000;
  expect(strength(0)).toBeCloseTo(87.3, 0); // 0.12 · 1.674 · ∛35.7 · 300 · 440
  // At cot 2.5 the struts would hold about 368 kN, so the ties govern at the flattest angle.
  expect(strength(2)).toBeCloseTo(288.4, 0); // 100.5 / 150 · 396 · 434.8 · 2.5
});

test('twisting moments ask for bars in both directions', () => {
  expect(woodArmer(10, 5, 3)).toEqual({ bottomX: 13, bottomY: 8, topX: 0, topY: 0 });
  // With moments of opposite sign each face needs bars in one direction: 10 + 3² / 5 = 11.8 below
  // and 5 + 3² / 10 = 5.9 above.
  expect(woodArmer(10, -5, 3)).toEqual({ bottomX: 11.8, bottomY: 0, topX: 0, topY: 5.9 });
  expect(barsFor(30_000, 160, { fc: 30, fy: 500 }, 'en')).toBeCloseTo(0.447, 3); // 30 / (0.1543 · 434.8)
  // Even a stress block over the whole depth holds 17 · 160² / 2 = 217 600 N·mm per mm, so no
  // amount of bars is enough.
  expect(barsFor(400_000, 160, { fc: 30, fy: 500 }, 'en')).toBe(Infinity);
});

test('a slab over one span needs the bars of a strip as wide', () => {
  const [n, L] = [16, 4000];
  const id = (x: number, y: number) => `${x} ${y}`;
  // A strip of 16 by 2 plates, each 250 mm square, held along its two short ends. One end alone is
  // held lengthwise, so the strip can't strain against its supports. All plates share one ref and
  // are designed as one slab.
  const model: FrameModel = {
    name: '', nodes: Array.from({ length: 3 * (n + 1) }, (_, k) => ({ id: id(k % (n + 1), Math.floor(k / (n + 1))), x: ((k % (n + 1)) * L) / n, y: 250 * Math.floor(k / (n + 1)), z: 0 })),
    members: [], sections: [], materials: [{ id: 'concrete', E: 33_000, G: 16_500, rho: 2500 }],
    plates: Array.from({ length: 2 * n }, (_, k) => { const [x, y] = [k % n, Math.floor(k / n)]; return { id: `p${k}`, nodes: [id(x, y), id(x + 1, y), id(x + 1, y + 1), id(x, y + 1)] as const, t: 200, material: 'concrete', from: { ref: 'slab' } }; }),
    supports: [0, n].flatMap((x) => [0, 1, 2].map((y) => ({ node: id(x, y), fix: [x === 0, true, true, false, false, true] as const }))),
    cases: [{ id: 'L', name: '', kind: 'live', selfWeight: 0, loads: Array.from({ length: 2 * n }, (_, k) => ({ type: 'area' as const, plate: `p${k}`, dir: 'Z' as const, p: -0.015 })) }], combos: [{ id: 'C', name: '', factors: [{ case: 'L', f: 1 }] }],
  };
  const design = cleanDesign({ code: 'en' });
  const found = designSlabs(model, solveFrame(model), design, design.slab);
  if (!found.ok) throw new Error(found.error);
  const [{ layers, ref, util }] = found.slabs;
  // 15 kN/m² over 4 m gives 30 kNm per metre of width.
  expect([ref, layers.bottomX.m / 1000]).toEqual(['slab', expect.closeTo((15 * 4 ** 2) / 8, 0)]);
  // d = 200 − 25 − 6; 30 kNm over 0.9 d · fyd
  expect(layers.bottomX.need / (30e6 / (0.966 * 169 * 434.8))).toBeCloseTo(1, 1);
  // 565.5 mm² per metre is what bars of 12 mm at 200 mm provide; the need of about 423 uses three
  // quarters of it.
  expect(util).toBeCloseTo(layers.bottomX.need / 565.5, 2);
});

test('columns punch through a slab', () => {
  // The two codes measure different perimeters: 4 · 300 + 4π · 200 = 3713 mm at twice the depth
  // for EN, and 4 · (300 + 200) = 2000 mm at half the depth for ACI.
  const push = { V: 500e3, b: 300, h: 300, part: 1, d: 200, rho: 0.01 };
  // 1.15 · 500 / (3.713 · 0.2) kN/m² against 0.12 · 2 · ∛30
  expect(enPunching(push, { fc: 30, fy: 500 })).toBeCloseTo(0.7743 / 0.7457, 2);
  // 1.15 · 500 000 / (2000 · 200) against 0.75 · 0.33 · √28, thinner than 250 mm
  expect(aciPunching(push, { fc: 28, lambda: 1 })).toBeCloseTo(1.4375 / (0.75 * 0.33 * Math.sqrt(28)), 2);
});

test('a flat slab on one column in its middle is told where it is punched, with the whole of what the column takes', () => {
  // Eight plates each way put a node at (4, 4), the exact middle, where the column's head joins
  // the slab.
  const n = 8;
  const id = (x: number, y: number) => `${x} ${y}`;
  const nodes = Array.from({ length: (n + 1) ** 2 }, (_, k) => ({ id: id(k % (n + 1), Math.floor(k / (n + 1))), x: 1000 * (k % (n + 1)), y: 1000 * Math.floor(k / (n + 1)), z: 3000 }));
  // Nodes on the rim are supported, so the column carries a part of the load and not all of it.
  const edge = nodes.filter(({ x, y }) => x === 0 || y === 0 || x === 8000 || y === 8000);
  const model: FrameModel = {
    name: '', nodes: [...nodes, { id: 'foot', x: 4000, y: 4000, z: 0 }],
    members: [{ id: 'c', i: 'foot', j: id(4, 4), section: 's', material: 'concrete', from: { ref: 'column' } }], sections: [{ id: 's', name: '', A: 9e4, Iy: 6.75e8, Iz: 6.75e8, J: 1.1e9 }], materials: [{ id: 'concrete', E: 33_000, G: 13_750, rho: 2500 }],
    plates: Array.from({ length: n * n }, (_, k) => { const [x, y] = [k % n, Math.floor(k / n)]; return { id: `p${k}`, nodes: [id(x, y), id(x + 1, y), id(x + 1, y + 1), id(x, y + 1)] as const, t: 240, material: 'concrete', from: { ref: 'slab' } }; }),
    supports: [{ node: 'foot', fix: FIX.fixed }, ...edge.map((node) => ({ node: node.id, fix: [true, true, true, false, false, true] as const }))],
    cases: [{ id: 'L', name: '', kind: 'live', selfWeight: 0, loads: Array.from({ length: n * n }, (_, k) => ({ type: 'area' as const, plate: `p${k}`, dir: 'Z' as const, p: -0.012 })) }], combos: [{ id: 'C', name: '', factors: [{ case: 'L', f: 1 }] }],
  };
  const design = cleanDesign({ code: 'en' });
  const sol = solveFrame(model);
  const found = designSlabs(model, sol, design, design.slab);
  if (!found.ok || !sol.ok) throw new Error();
  // The foot is listed after the 81 nodes of the slab, with six freedoms to a node, so its
  // reactions start at 486. The third is the vertical one.
  const foot = 6 * (nodes.length);
  expect(found.slabs[0].punch).toMatchObject({ column: 'column', V: expect.closeTo(sol.results['combo:C'].reactions[foot + 2], 0) });
  // Guards against both sides of the comparison being nearly zero; the whole load is 12 kN/m² on
  // 64 m², or 768 kN.
  expect(found.slabs[0].punch!.V).toBeGreaterThan(100e3);
});
