/// Welds and bolts against sums done by hand and the figures of the design guides.

import { expect, test } from 'vitest';
import { steelSection } from '../../../bim/structure/analysis/frame-sections';
import { findSection } from '../../../bim/structure/steel/sections';
import { cleanDesign, FIX, RELEASES, solveFrame, type FrameModel } from '../index';
import { boltClass } from './bolt-sizes';
import { anchorShear, boltBearing, boltShear, filletCapacity, finPlateWeld } from './bolts';
import { checkJoints } from './joints';
import { cleanWeldSettings, detailing, groupProps, lineForces, segmentMaterial, type WeldSegment } from './welds';

/**
 * Nothing is given but the code, so the partial factors are the defaults; the figures below rest
 * on gammaM2 = 1.25.
 */
const na = cleanDesign({ code: 'en' }).na.steel;
const line = (y1: number, z1: number, y2: number, z2: number, more: Partial<WeldSegment> = {}): WeldSegment => ({ kind: 'fillet', size: 8, t: 0, y1, z1, y2, z2, ...more });
const turned = (degrees: number) => [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)];

test('a straight weld carries a moment along itself, however it lies', () => {
  expect(groupProps([line(0, 0, 100, 0)])).toMatchObject({ L: 100, yc: 50, Iy: 0, Iz: 100 ** 3 / 12 });
  // One straight line has Iy · Iz − Iyz² = 0 at every angle, so the usual formula for skew bending
  // would divide by zero. The angle of 130° also turns the sign of Iyz.
  for (const angle of [0, 45, 90, 130]) {
    const [c, s] = turned(angle);
    const group = groupProps([line(0, 0, 100 * c, 100 * s)]);
    const M = 1e6; // about the axis square to the weld, and none about the weld itself
    // The moment vector (s, −c) is square to the weld's direction (c, s), so its size stays M at
    // each angle and both ends must show the same force per length.
    const { at } = lineForces(group, { Fx: 0, Fy: 0, Fz: 0, Mx: 0, My: s * M, Mz: -c * M });
    // 10⁶ · 50 / (100³ / 12)
    expect([at(0, 0).qx, at(100 * c, 100 * s).qx].map((q) => Math.round(Math.abs(q)))).toEqual([600, 600]);
  }
});

test('a pair of welds shares what bends, pushes and twists it', () => {
  const group = groupProps([line(-50, 50, 50, 50), line(-50, -50, 50, -50)]);
  expect(group.Iyz).toBeCloseTo(0);
  // Expected at the corner: 2000 / 200 + 100 = 110 N/mm along x, and 400 / 200 + 7.5 = 9.5 N/mm
  // along z, the 7.5 coming from the twist.
  const { at } = lineForces(group, { Fx: 2000, Fy: 0, Fz: 400, Mx: 1e5, My: 1e6, Mz: 0 });
  // Iy = 2 · 100 · 50²; Ip = Iy + 2 · 100³ / 12
  expect(at(50, 50).qx).toBeCloseTo(10 + (1e6 * 50) / 5e5, 6);
  expect(at(50, 50).qz).toBeCloseTo(2 + (1e5 * 50) / (5e5 + 1e6 / 6), 6);
});

test('the weaker of two steels counts, and welds that are too thin or thick are told', () => {
  const en = cleanWeldSettings({ code: 'en', grade: 'S355' });
  // Each value is taken from its unfavourable side: the strengths are those of S235, while betaW =
  // 0.9 belongs to S355.
  expect(segmentMaterial(line(0, 0, 100, 0, { grade: 'S355', grade2: 'S235' }), en)).toMatchObject({ fu: 360, fy: 235, betaW: 0.9 });
  // A given fu replaces that one value; fy still comes from the grade in the settings.
  expect(segmentMaterial(line(0, 0, 100, 0, { fu: 510 }), en)).toMatchObject({ fu: 510, fy: 355 });
  expect(segmentMaterial(line(0, 0, 9, 0, { grade: 'A36' }), en)).toEqual({ error: 'no-grade' });
  const aisc = cleanWeldSettings({ fexx: 150 });
  // An unusable electrode strength falls back to 483 instead of being clamped, and a missing code
  // becomes AISC here, whereas cleanDesign turns it into 'none'.
  expect([aisc.code, aisc.fexx]).toEqual(['asce-aisc', 483]);
  const codes = (segment: WeldSegment, settings = en) => detailing(segment, settings).map(({ code, need }) => [code, need]);
  // An 8 mm plate edge allows a leg 2 mm less than its thickness; the 5 mm plate below allows its
  // full thickness.
  expect(codes(line(0, 0, 100, 0, { t: 8 }), aisc)).toEqual([['max-leg', 6]]);
  expect(codes(line(0, 0, 100, 0, { size: 6, t: 5 }), aisc)).toEqual([['max-leg', 5]]);
  expect(codes(line(0, 0, 25, 0, { size: 6 }))).toEqual([['min-length', 30]]);
  // A leg of 4 mm has a throat of 4 / √2 = 2.83 mm, just under the 3 mm needed.
  expect(codes(line(0, 0, 100, 0, { size: 4 }))).toEqual([['min-throat', 3]]);
});

test('bolts and anchors', () => {
  expect([boltClass('8.8')?.alphaV, boltClass(' 10.9 ')?.alphaV, boltClass('7.7')]).toEqual([0.6, 0.5, null]);
  // 0.6 · 800 · 245 / 1.25.
  expect(boltShear({ cls: '8.8', A: 245 }, na).FvRd).toBe(94_080);
  const bearing = boltBearing({ d: 20, d0: 22, t: 10, fu: 360, fub: 800, e1: 40, p1: 70, e2: 30 }, na);
  // The end distance governs: 40 / (3 · 22) = 0.606, against 0.811 from the pitch. k1 is 2.8 · 30
  // / 22 − 1.7.
  expect([bearing.alphaB, bearing.k1]).toEqual([0.606, expect.closeTo(2.118, 3)]);
  expect(bearing.FbRd).toBeCloseTo(73_932, -2);
  // With e2 = 10 the formula for k1 turns negative, and the resistance must stop at zero.
  expect(boltBearing({ d: 20, d0: 22, t: 10, fu: 360, fub: 800, e2: 10 }, na).FbRd).toBe(0);
  const anchors = anchorShear({ cls: '4.6', As: 245, n: 4, NcEd: 100_000 }, na);
  // Friction of 0.2 · 100,000 N plus four anchors at the smaller value, F2: 20,000 + 4 · 28,851 ≈
  // 135,400 N.
  expect([anchors.alphaBc, anchors.F1, Math.round(anchors.F2), Math.round(anchors.FvRd / 100) * 100]).toEqual([expect.closeTo(0.368), 47_040, 28_851, 135_400]);
  expect(anchorShear({ cls: '4.6', As: 245, n: 4, NcEd: -1 }, na).Ff).toBe(0);
});

test('welds of plates', () => {
  expect(filletCapacity({ a: 5, L: 100 }, na)).toMatchObject({ fvwd: expect.closeTo(207.8, 1), FwRd: expect.closeTo(103_923, -1) });
  // Two fillets have W = 2 · 5 · 200² / 6 = 66,667 mm³, so 5e6 gives 75 N/mm²; across the throat
  // that splits into 75 / √2 each way.
  expect(finPlateWeld({ a: 5, L: 200, VEd: 1e5, MEd: 5e6 }, na)).toMatchObject({ sigW: 75, tauPar: 50, sigPerp: expect.closeTo(53.03, 2), vonMises: expect.closeTo(136.9, 1), limitEq: 360 });
});

const section = (name: string) => ({ id: name, ...steelSection(findSection(name)!) });

test('a portal: its beam is welded or hangs on bolts, its feet are anchored', () => {
  // Both columns are drawn upwards from their supports, so their feet are at end i. Their heads
  // bring no joints of their own, because the beam ends there.
  const portal = (hinged: boolean): FrameModel => ({
    name: '', nodes: [[0, 0], [0, 4000], [6000, 4000], [6000, 0]].map(([x, z], k) => ({ id: `n${k}`, x, y: 0, z })),
    members: [['l', 0, 1, 'HEB200'], ['b', 1, 2, 'IPE300'], ['r', 3, 2, 'HEB200']].map(([id, i, j, name]) => ({
      id: String(id), i: `n${i}`, j: `n${j}`, section: String(name), material: 'steel', from: { ref: String(id) }, ...(hinged && id === 'b' ? { rel: { i: RELEASES.pinned, j: RELEASES.pinned } } : {}),
    })),
    sections: ['HEB200', 'IPE300'].map(section), materials: [{ id: 'steel', E: 210_000, G: 81_000, rho: 7850 }],
    supports: ['n0', 'n3'].map((node) => ({ node, fix: FIX.fixed })),
    cases: [{ id: 'D', name: '', kind: 'dead', selfWeight: 0, loads: [{ type: 'udl', member: 'b', dir: 'Z', w: -30 }] }],
    combos: [{ id: 'C', name: '', factors: [{ case: 'D', f: 1 }] }],
  });
  const joints = (hinged: boolean) => {
    const model = portal(hinged);
    const answer = checkJoints(model, solveFrame(model), cleanDesign({ code: 'en', grade: 'S235' }));
    if (!answer.ok) throw new Error(answer.error);
    return answer.joints;
  };
  const rigid = joints(false);
  expect(rigid.map(({ ref, end, kind }) => [ref, end, kind])).toEqual([['l', 'i', 'foot'], ['b', 'i', 'welded'], ['b', 'j', 'welded'], ['r', 'i', 'foot']]);
  expect(rigid.every(({ ratio }) => ratio > 0 && ratio <= 1)).toBe(true);
  expect(rigid[0].ratio).toBeCloseTo(rigid[3].ratio, 6);
  // 90 kN on bolts of 94 kN, of which bearing in a web of 7.1 mm leaves less
  const [, fin] = joints(true);
  expect(fin).toMatchObject({ kind: 'fin', bolts: { d: 20, cls: '8.8' } });
  // Half of 30 N/mm over 6000 mm.
  const V = 90_000;
  const n = fin.bolts!.n;
  // Three hole diameters, 66 mm, rounded up to the next 5; the edge distance of 45 is two of them,
  // rounded likewise.
  const pitch = 70;
  const spread = Array.from({ length: n }, (_, k) => ((k - (n - 1) / 2) * pitch) ** 2).reduce((a, b) => a + b);
  const FRd = boltBearing({ d: 20, d0: 22, t: 7.1, fu: 360, fub: 800, e1: 45, p1: pitch, e2: 45 }, na).FbRd;
  // Two bolts would be overloaded, so three are expected: 30 kN down and 38.6 kN sideways on the
  // outer one, against about 69.7 kN in bearing, a ratio near 0.70.
  expect(fin.ratio).toBeCloseTo(Math.hypot(V / n, (V * 60 * ((n - 1) / 2) * pitch) / spread) / FRd, 2);
});
