/// The steel checks against published sections, tables and worked examples.

import { expect, test } from 'vitest';
import { steelSection } from '../../../bim/structure/analysis/frame-sections';
import { findSection } from '../../../bim/structure/steel/sections';
import { checkFrame, cleanDesign, FIX, generateCombos, RELEASES, solveFrame, utilRamp, type FrameModel, type SectionShape } from '../index';
import { asce7Combos, comboScaled } from '../combos';
import * as aisc from './aisc';
import * as en from './en';
import * as hollow from './hollow';

/**
 * The name becomes the section's id as well, so that a model's members can refer to it. The `!`
 * only quiets the compiler: a name that the catalogue lacks isn't caught here.
 */
const section = (name: string) => ({ id: name, ...steelSection(findSection(name)!) });
const shapeI = (name: string) => section(name).shape as Extract<SectionShape, { kind: 'I' }>;
const euro = (name: string) => en.props(shapeI(name), section(name));
const american = (name: string) => aisc.props(shapeI(name), section(name));
/**
 * In N and mm, the units of the checks. A force divided by kip is in kips, and a moment in N·mm
 * divided by kip and by foot is in kip-feet.
 */
const [kip, foot] = [4448.22, 304.8];
const inch = 25.4;
/**
 * Built from inches rather than looked up, so each value needs the power of its dimension: lengths
 * once, the area squared, the inertias to the fourth. Iy is the strong axis here, 1530 against
 * 548.
 */
const column = aisc.props(
  { kind: 'I', d: 14.7 * inch, bf: 14.7 * inch, tw: 0.645 * inch, tf: 1.03 * inch, r: 0.6 * inch },
  { A: 38.8 * inch ** 2, Iy: 1530 * inch ** 4, Iz: 548 * inch ** 4, J: 12.3 * inch ** 4 },
); // W14x132
/**
 * Stresses in N/mm²: 50 ksi comes to about 344.7.
 */
const [ksi, E, G] = [6.894757, 29_000 * 6.894757, 11_200 * 6.894757];

// Each row gives its value as a function, so that it is worked out inside its own test and an
// exception fails that row alone. The error is relative: 0.01 allows 1 % either way, and NaN
// fails, too. The CHS row borrows the properties of an RHS, so its Zx can only agree if it comes
// from D and t: (168.3³ − 152.3³) / 6 = 205.7e3.
test.each([
  // ArcelorMittal, Sections and Merchant Bars: cm³ and cm² of IPE300 and HEB200
  ['IPE300 Wpl,y', () => euro('IPE300').Wply, 628.4e3, 0.002], ['IPE300 Wpl,z', () => euro('IPE300').Wplz, 125.2e3, 0.002], ['IPE300 Avz', () => euro('IPE300').Avz, 2568, 0.002],
  ['HEB200 Wpl,y', () => euro('HEB200').Wply, 642.5e3, 0.003], ['HEB200 Iw', () => euro('HEB200').Iw, 171.1e9, 0.01],
  // reduction factors at a slenderness of 1, as design tables to EN 1993-1-1 print them
  ...([['a0', 0.7253], ['a', 0.6656], ['b', 0.597], ['c', 0.5399], ['d', 0.4671]] as const).map(([curve, chi]) => [`χ on curve ${curve}`, () => en.chiOf(1, en.ALPHA[curve]), chi, 1e-3] as const),
  // AISC Design Examples, V14: E.1A, F.1-1A, F.1-2A and G.1A, in kips and feet
  ['W14x132, 30 ft high', () => aisc.compression(column, 50 * ksi, E, G, 30 * foot, 30 * foot, 30 * foot).phiPn / kip, 893, 0.01],
  ['W18x50, held everywhere', () => aisc.flexureMajor(american('W18x50'), 50 * ksi, E, 0, 1).phiMn / kip / foot, 379, 0.01],
  ['W18x50, held at thirds of 35 ft', () => aisc.flexureMajor(american('W18x50'), 50 * ksi, E, 11.7 * foot, 1.01).phiMn / kip / foot, 305, 0.01],
  ['W24x62 in shear', () => aisc.shearMajor(american('W24x62'), 50 * ksi, E).phiVn / kip, 306, 0.01],
  ['RHS 200 × 100 × 8 Zx', () => hollow.props({ kind: 'RHS', h: 200, b: 100, t: 8, ro: 16, hot: true }, section('RHS200x100x8')).Zx, 272.8e3, 0.001],
  ['CHS 168.3 × 8 Zx', () => hollow.props({ kind: 'CHS', D: 168.3, t: 8, hot: true }, section('RHS200x100x8')).Zx, 205.7e3, 0.001],
] as const)('%s', (_, got, published, error) => expect(Math.abs(got() / published - 1)).toBeLessThan(error));

test('an IPE300 in S355 is slender when wholly pressed, and not under the little thrust of a beam', () => {
  const p = euro('IPE300');
  expect(en.classify(p, 355)).toMatchObject({ bending: 1, compression: 4 });
  // The shares are of the yield force A · 355. As the thrust grows, more of the web is pressed, so
  // the class may only get worse: 10 % leaves it at 1, 30 % makes it 3, and the full force gives
  // the 4 of pure compression.
  expect([0, 0.1, 0.3, 1].map((part) => en.classUnder(p, 355, part * p.A * 355))).toEqual([1, 1, 3, 4]);
});

test('what a moment diagram is worth', () => {
  const x = [0, 1, 2, 3, 4];
  // Runs straight from a at the first point to b at the last.
  const line = (a: number, b: number) => x.map((at) => a + ((b - a) * at) / 4);
  // Adds a parabola that is nothing at the ends and `sag` in the middle: arch(-1, -1, 1.5) has −1
  // at both ends and −1 + 1.5 = 0.5 at midspan.
  const arch = (a: number, b: number, sag: number) => x.map((at) => a + ((b - a) * at) / 4 + sag * (1 - ((at - 2) / 2) ** 2));
  // For straight diagrams with end ratio ψ this is 1 / (1.33 − 0.33 ψ): ψ = 0 gives 0.752, ψ = −1
  // gives 1 / 1.66 = 0.602.
  expect([[1, 0], [1, -1], [1, 1]].map(([a, b]) => en.kc(x, line(a, b), false).toFixed(3))).toEqual(['0.752', '0.602', '1.000']);
  // 0.6 + 0.4 ψ, but not less than 0.4: ψ = −1 would give 0.2 and is raised.
  expect([[1, 0], [1, -1], [1, 1]].map(([a, b]) => en.cm(x, line(a, b), false))).toEqual([0.6, 0.4, 1]);
  expect([arch(-1, -1, 1.5), arch(-1, 0, 1.5), arch(0, 0, 1)].map((M) => en.kc(x, M, false))).toEqual([0.9, 0.91, 0.94]);
  // The same five points gave 0.94 above; the last argument alone makes the difference.
  expect(en.kc(x, arch(0, 0, 1), true)).toBe(0.86);
});

test('settings are cleaned field by field', () => {
  // Entries fall out singly: `a` loses its ky of 20 but keeps lb, `b` has nothing left after its
  // ky of 0 and goes, and `c` isn't an object. A992 is no grade under 'en', so S355 takes its
  // place, and 'Rolled' with a capital isn't accepted as a method.
  const { overrides, grade, na: { steel } } = cleanDesign({ code: 'en', grade: 'A992', overrides: { a: { ky: 20, lb: 3000 }, b: { ky: 0 }, c: 1 }, na: { steel: { ltbMethod: 'Rolled', lamLT0: 0.5, beta: 0.7 } } });
  expect([overrides, grade, steel.ltbMethod, steel.lamLT0, steel.beta]).toEqual([{ a: { lb: 3000 } }, 'S355', 'general', 0.4, 0.75]);
  // The grade depends on the code: S355 is emptied once the unknown code has become 'none'.
  expect(cleanDesign({ code: 'x', grade: 'S355', deflLimit: 1 })).toMatchObject({ code: 'none', grade: '', deflLimit: 360 });
});

test('colours of a utilisation', () => {
  // A null has a grey of its own, so a member without a result can't pass for one that is hardly
  // used. The value at 0.25 is rounded before it is compared.
  expect([utilRamp(1), utilRamp(2), utilRamp(null), utilRamp(0.25)[0].toFixed(3)]).toEqual([[0.9, 0.35, 0.1], [0.8, 0.05, 0.1], [0.55, 0.55, 0.55], '0.225']);
});

/// A simple beam of 6 m under 10 and 15 kN/m.
const beam = (name: string): FrameModel => ({
  name: '', nodes: [{ id: 'a', x: 0, y: 0, z: 0 }, { id: 'b', x: 6000, y: 0, z: 0 }],
  members: [{ id: 'm', i: 'a', j: 'b', section: name, material: 'steel', rel: { i: RELEASES.pinned, j: RELEASES.pinned } }],
  sections: [section(name)], materials: [{ id: 'steel', E: 210_000, G: 81_000, rho: 7850 }],
  supports: ['a', 'b'].map((node) => ({ node, fix: FIX.fixed })),
  cases: [{ id: 'D', name: '', kind: 'dead', selfWeight: 0, loads: [{ type: 'udl', member: 'm', dir: 'Z', w: -10 }] }, { id: 'L', name: '', kind: 'live', selfWeight: 0, loads: [{ type: 'udl', member: 'm', dir: 'Z', w: -15 }] }],
  combos: generateCombos('en', [{ id: 'D', name: '', kind: 'dead' }, { id: 'L', name: '', kind: 'live' }]).combos,
});

test('a beam is checked by hand', () => {
  const model = beam('IPE360');
  const checked = checkFrame(model, solveFrame(model), cleanDesign({ code: 'en', grade: 'S355', lbRatio: 0.01 }));
  if (!checked.ok) throw new Error(checked.error);
  const [{ rows, util }] = checked.members;
  // 13.5 + 22.5 = 36 N/mm over 6 m give 162e6 N·mm, and a ratio of about 0.45.
  const M = ((1.35 * 10 + 1.5 * 15) * 6000 ** 2) / 8;
  expect(rows.find(({ check }) => check === 'bending-y')?.ratio).toBeCloseTo(M / (1019e3 * 355), 2); // Wpl of the tables
  // Deflection takes the loads without factors, 10 + 15 = 25 N/mm: about 12.3 mm against 6000 /
  // 360 = 16.7, or 0.74. That, not bending, lifts `util` over 0.7 below.
  const w = (5 * 25 * 6000 ** 4) / (384 * 210_000 * 16_270e4);
  expect(rows.find(({ check }) => check === 'deflection')?.ratio).toBeCloseTo((w * 360) / 6000, 2);
  expect([util! > 0.7, checked.counts]).toEqual([true, { checked: 1, failed: 0, notChecked: 0 }]);
});

test('an undersized beam fails with its clause, and one without a strength at all counts as failed, too', () => {
  const model = beam('IPE200');
  const checked = checkFrame(model, solveFrame(model), cleanDesign({ code: 'en' }));
  if (!checked.ok) throw new Error(checked.error);
  expect(checked.counts.failed).toBe(1);
  // Reads the first row without searching, so the order of the rows matters here: the governing
  // check has to lead.
  expect(checked.members[0].rows[0]).toMatchObject({ clause: 'EN 1993-1-1 6.3.2.2', check: 'ltb' });
  // 1000 N/mm along the axis make 6 MN, 3 MN to each held end. That is far beyond the yield force
  // of an IPE200, so no strength is left for a ratio to be taken against. The combination is
  // replaced, too, as the old ones also name the case L, which is gone.
  const torn = { ...model, cases: [{ ...model.cases[0], loads: [{ type: 'udl' as const, member: 'm', dir: 'X' as const, w: 1000 }] }], combos: [{ id: 'C', name: '', factors: [{ case: 'D', f: 1 }] }] };
  const worst = checkFrame(torn, solveFrame(torn), cleanDesign({ code: 'en' }));
  // 999 stands for a ratio without bound, so that it still sorts and counts as a number. Should
  // the check itself fail, `false` is compared and the test fails.
  expect(worst.ok && worst.members[0].util).toBe(999);
});

test('combinations to EN 1990', () => {
  const cases = [['D', 'dead'], ['L', 'live'], ['S', 'snow'], ['W1', 'wind'], ['W2', 'wind'], ['T', 'other']].map(([id, kind]) => ({ id, name: id, kind }));
  const { combos, warnings } = generateCombos('en', cases);
  const names = combos.filter(({ limit }) => limit === 'uls').map(({ name }) => name);
  // The leading action has the full 1.5 and comes first after D; the others are reduced: 1.5 · 0.7
  // = 1.05 for L, 1.5 · 0.5 = 0.75 for S, 1.5 · 0.6 = 0.9 for wind. The last name has D at 1, for
  // wind that the dead load resists.
  for (const wanted of ['1.35 D', '1.35 D + 1.5 L + 0.75 S + 0.9 W1', '1.35 D + 1.5 W2 + 1.05 L + 0.75 S', 'D + 1.5 W1']) expect(names).toContain(wanted);
  // Two wind cases exclude each other, so no name may hold both.
  expect(names.filter((name) => /W1.*W2/.test(name))).toEqual([]);
  expect([warnings, new Set(names).size]).toEqual([['other-skipped'], names.length]);
  expect(combos.filter(({ limit }) => limit === 'sls').map(({ name }) => name)).toContain('D + L + 0.5 S + 0.6 W1');
  // The pair of expressions splits what 6.10 joins: 1.35 D goes with the reduced 1.05 L, and 1.35
  // · 0.85 = 1.1475 D with the full 1.5 L. The comparison fixes the order as well.
  expect(generateCombos('en', cases.slice(0, 2), { eq: '6.10ab' }).combos.map(({ name }) => name)).toEqual(['1.35 D', '1.35 D + 1.05 L', '1.1475 D + 1.5 L', 'D + L']);
});

test('combinations to ASCE 7', () => {
  const cases = [['D', 'dead'], ['L', 'live'], ['W', 'wind'], ['E', 'seismic']].map(([id, kind]) => ({ id, name: id, kind }));
  const names = asce7Combos(cases, { method: 'lrfd', SDS: 1 }).combos.map(({ name }) => name);
  // SDS moves the factor of D by 0.2 · SDS in seismic combinations: 1.2 + 0.2 = 1.4, and 0.9 − 0.2
  // = 0.7 when E is subtracted. Names leave out a factor of 1 and use a true minus sign, not a
  // hyphen.
  for (const wanted of ['1.4 D', '1.2 D + 1.6 L', '1.2 D + W + L', '0.9 D + W', '1.4 D + E + L', '0.7 D − E']) expect(names).toContain(wanted);
  expect(asce7Combos(cases, { method: 'asd' }).warnings).toEqual(['no-sds']);
  const model = { combos: [{ id: 'a', name: '', factors: [{ case: 'D', f: 1.35 }, { case: 'L', f: 1.5 }] }, { id: 'b', name: '', factors: [] }] };
  // Only the combination asked for remains, under its own id, with each factor doubled.
  expect(comboScaled(model, 'a', 2).combos).toEqual([{ id: 'a', name: '', factors: [{ case: 'D', f: 2.7 }, { case: 'L', f: 3 }] }]);
});

test('columns buckle over twice their length in first order, unless the frame is braced, they are hinged or have a length of their own', () => {
  // Without `pinned` this is a cantilever with a free top. With it, the top is held sideways but
  // left free along Z, so that the load still goes through the column and not into the support.
  // The name hides the W14x132 above.
  const column = (pinned = false): FrameModel => ({
    name: '', nodes: [{ id: 'a', x: 0, y: 0, z: 0 }, { id: 'b', x: 0, y: 0, z: 4000 }],
    members: [{ id: 'm', i: 'a', j: 'b', section: 'HEB200', material: 'steel', ...(pinned ? { rel: { i: RELEASES.pinned, j: RELEASES.pinned } } : {}) }],
    sections: [section('HEB200')], materials: [{ id: 'steel', E: 210_000, G: 81_000, rho: 7850 }],
    supports: [{ node: 'a', fix: FIX.fixed }, ...(pinned ? [{ node: 'b', fix: [true, true, false, true, true, true] as const }] : [])],
    cases: [{ id: 'D', name: '', kind: 'dead', selfWeight: 0, loads: [{ type: 'node', node: 'b', F: [0, 0, -300_000, 0, 0, 0] }] }],
    combos: [{ id: 'C', name: '', factors: [{ case: 'D', f: 1 }] }],
  });
  const buckling = (design: object, { pinned = false, secondOrder = false } = {}) => {
    const model = column(pinned);
    const checked = checkFrame(model, solveFrame(model, { secondOrder }), cleanDesign({ code: 'en', ...design }));
    if (!checked.ok) throw new Error(checked.error);
    return checked.members[0].rows.find(({ check }) => check === 'buckling')!.ratio;
  };
  // The expected ratio, straight from the strength formula: k stretches the buckling lengths about
  // both axes, while the third length stays at 4000.
  const over = (k: number) => 300_000 / en.buckling(euro('HEB200'), 355, 210_000, 81_000, 4000 * k, 4000 * k, 4000, cleanDesign({}).na.steel).NbRd;
  // Makes sure that the length really counts for this column; otherwise the comparisons below
  // would hold for a wrong factor, too.
  expect(over(2) / over(1)).toBeGreaterThan(2);
  expect(buckling({})).toBeCloseTo(over(2), 6);
  expect(buckling({ sway: 2.5 })).toBeCloseTo(over(2.5), 6);
  // Four separate ways back to the plain length: a sway factor of 1, factors of the member's own,
  // hinged ends, and a second-order analysis, which has the sway in its forces already.
  for (const ratio of [buckling({ sway: 1 }), buckling({ overrides: { m: { ky: 1, kz: 1 } } }), buckling({}, { pinned: true }), buckling({}, { secondOrder: true })]) expect(ratio).toBeCloseTo(over(1), 4);
});

test('channels and angles are checked by their elastic strength', () => {
  // Inertia over the distance to the outermost fibre is the elastic modulus, so `ey` and `ez` are
  // tested along with the inertias.
  const [upn, angle] = ['UPN200', 'EA100x100x10'].map(section);
  // the tables of the mills: 191 cm³ and 27 cm³
  expect([upn.Iy / upn.open!.ey / 191e3, upn.Iz / upn.open!.ez / 27e3].every((part) => Math.abs(part - 1) < 0.04)).toBe(true);
  // Holds the angle as well, though no member uses it yet: the tie below only switches the
  // member's section id.
  const model: FrameModel = {
    name: '', nodes: [{ id: 'a', x: 0, y: 0, z: 0 }, { id: 'b', x: 3000, y: 0, z: 0 }], members: [{ id: 'm', i: 'a', j: 'b', section: upn.id, material: 'steel', rel: { i: RELEASES.pinned, j: RELEASES.pinned } }],
    sections: [upn, angle], materials: [{ id: 'steel', E: 210_000, G: 81_000, rho: 7850 }], supports: ['a', 'b'].map((node) => ({ node, fix: FIX.fixed })),
    cases: [{ id: 'L', name: '', kind: 'live', selfWeight: 0, loads: [{ type: 'udl', member: 'm', dir: 'Z', w: -10 }] }], combos: [{ id: 'C', name: '', factors: [{ case: 'L', f: 1 }] }],
  };
  const check = (code: string, grade: string) => {
    const found = checkFrame(model, solveFrame(model), cleanDesign({ code, grade }));
    if (!found.ok) throw new Error(found.error);
    return found.members[0].rows;
  };
  const M = (10 * 3000 ** 2) / 8;
  expect(check('en', 'S235').find((row) => row.check === 'section')!.ratio / (M / (191e3 * 235))).toBeCloseTo(1, 1);
  // Only a lower bound: buckling may push the governing ratio above plain yielding, 11.25e6 / (0.9
  // · 191e3 · 250) = 0.26, but nothing should bring it clearly below.
  expect(check('asce-aisc', 'A36')[0].ratio / (M / (0.9 * 191e3 * 250))).toBeGreaterThan(0.98);
  // a tie of 100 × 10 holds 1920 mm² · 235
  const tie = { ...model, members: [{ ...model.members[0], section: angle.id }], supports: [{ node: 'a', fix: FIX.fixed }, { node: 'b', fix: [false, true, true, true, true, true] as const }], cases: [{ ...model.cases[0], loads: [{ type: 'node' as const, node: 'b', F: [225.6e3, 0, 0, 0, 0, 0] }] }] };
  const tied = checkFrame(tie, solveFrame(tie), cleanDesign({ code: 'en', grade: 'S235' }));
  expect(tied.ok && tied.members[0].rows.find((row) => row.check === 'tension')!.ratio).toBeCloseTo(0.5, 1);
});

test('one of two crossing braces takes the force of both, and doesn’t buckle', () => {
  const upn = section('UPN80');
  const model = (tie: boolean): FrameModel => ({
    name: '', nodes: [{ id: 'a', x: 0, y: 0, z: 0 }, { id: 'b', x: 5000, y: 0, z: 0 }], members: [{ id: 'm', i: 'a', j: 'b', section: upn.id, material: 'steel', ...(tie ? { tie } : {}) }],
    sections: [upn], materials: [{ id: 'steel', E: 210_000, G: 81_000, rho: 7850 }], supports: [{ node: 'a', fix: FIX.fixed }, { node: 'b', fix: [false, true, true, true, true, true] }],
    cases: [{ id: 'W', name: '', kind: 'wind', selfWeight: 0, loads: [{ type: 'node', node: 'b', F: [-30e3, 0, 0, 0, 0, 0] }] }], combos: [{ id: 'C', name: '', factors: [{ case: 'W', f: 1 }] }],
  });
  const util = (tie: boolean) => {
    const found = checkFrame(model(tie), solveFrame(model(tie)), cleanDesign({ code: 'en', grade: 'S235' }));
    // NaN is neither above 1 nor close to anything, so a check that fails can't pass for a result.
    return found.ok ? found.members[0].util! : NaN;
  };
  // The same 30 kN of thrust is too much for the plain member, but with `tie` it is set in full
  // against the yield force of the whole area, with no reduction for buckling.
  expect([util(false) > 1, util(true)]).toEqual([true, expect.closeTo(30e3 / (upn.A * 235), 3)]);
});
