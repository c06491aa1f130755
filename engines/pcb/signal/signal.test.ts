/*
 * Works upward through the impedance code: first the rows of a stackup, then the closed formulas
 * against known values, then the field solver against those formulas, and last whole calls of
 * `impedance` and `widthFor` on example stackups. The solver tests build their cross-sections
 * directly with `flat`, so a fault in the stackup code can't show up in them. A formula is thus
 * checked before it serves as the yardstick for the field.
 */
import { expect, test } from 'vitest';
import { gradedAxis, traceSection, traceSectionRefined, type Section } from './field';
import { ETA0, microstrip, stripline, striplineThick } from './formulas';
import { impedance, widthFor } from './impedance';
import { cleanStackup, exampleStackup } from './stackup';

test('the example stackup shares out the thickness', () => {
  const rows = (copper: number) => exampleStackup(copper, 1.6).layers.map(({ name, thickness }) => `${name} ${thickness}`);
  // Four coppers of 0.035 leave 1.46 mm for three dielectrics, so each is 0.4867 after rounding.
  // The masks come on top of the 1.6 mm.
  expect(rows(4)).toEqual([
    'Top mask 0.02', 'F.Cu 0.035', 'Dielectric 1 0.4867', 'In1.Cu 0.035', 'Dielectric 2 0.4867', 'In2.Cu 0.035', 'Dielectric 3 0.4867', 'B.Cu 0.035', 'Bottom mask 0.02',
  ]);
  expect(rows(1)).toEqual(['Top mask 0.02', 'F.Cu 0.035', 'Core 1.565']);
  expect([2, 6].map((copper) => exampleStackup(copper).layers[2].thickness)).toEqual([1.53, 0.278]);
});

test('rows of a stackup that no field can use are dropped', () => {
  const row = (more: object) => ({ type: 'dielectric', thickness: 0.1, er: 4, ...more });
  const { stackup, problems } = cleanStackup({ layers: [row({}), row({ thickness: '0.1' }), row({ er: 0.5 }), 7, row({ tand: 2 })] });
  // The fifth row keeps its place in the input as its number, though three rows before it are
  // gone. Its impossible loss tangent becomes 0 and doesn't cost it the row.
  expect(stackup.layers.map(({ name, tand }) => [name, tand])).toEqual([['dielectric 1', 0], ['dielectric 5', 0]]);
  expect(problems).toEqual([{ code: 'stackup.row', row: 2 }, { code: 'stackup.er', row: 3 }, { code: 'stackup.row', row: 4 }, { code: 'stackup.nocopper' }]);
});

test('closed formulas meet known lines', () => {
  // Cohn's approximation for wide strips: z0 √er = 94.15 / (w/b + 2 ln 2 / π), within 0.2 % here
  expect(stripline(1, 1, 4).z0).toBeCloseTo(94.18 / (1 + (2 * Math.LN2) / Math.PI) / 2, 1);
  // 50 ohms on alumina of er 9.8 need a width of very nearly the height
  expect(microstrip(0.97, 1, 9.8).z0).toBeCloseTo(50, 0);
  expect(microstrip(0, 1, 4).z0).toBeNaN();
  expect(striplineThick(0.5, 1, 1e-6, 4).z0).toBeCloseTo(stripline(0.5, 1, 4).z0, 0);
});

/**
 * A single track is given as its right half, from the mirror line at x = 0, so `x1` is half the
 * width. For a pair, `x0` is half the gap.
 */
const flat = (x0: number, x1: number, planes: number[], er: number, pair = false): Section => ({
  trace: { x0, x1, y0: 0, y1: 0.001 }, pair, slabs: [{ x0: 0, x1: Infinity, y0: -10, y1: 0, er }], planes: planes.map((y) => ({ y })),
});

test('the field agrees with exact and published lines', () => {
  // The upper plane is at 0.501 because the track is 0.001 thick: that leaves 0.5 on both sides,
  // and 1.001 between the planes.
  const between = traceSectionRefined({ ...flat(0, 0.5, [-0.5, 0.501], 1), slabs: [] });
  expect(between.single!.z0).toBeCloseTo(stripline(1, 1.001, 1).z0, 0);
  const over = traceSectionRefined(flat(0, 0.3, [-0.635], 9.8)).single!;
  const { z0, eeff } = microstrip(0.6, 0.635, 9.8, 0.001);
  expect(Math.abs(over.z0 / z0 - 1)).toBeLessThan(0.002);
  expect(Math.abs(over.eeff / eeff - 1)).toBeLessThan(0.005);
});

test('a pair far apart is two single tracks, a close one couples', () => {
  const single = traceSection(flat(0, 0.5, [-0.5], 4)).single!.z0;
  // Half the gap is 10, twenty times the height over the plane, so coupling has all but gone and
  // half of `zdiff` must meet the single track.
  const far = traceSection(flat(10, 11, [-0.5], 4, true));
  expect(far.zdiff! / 2 / single).toBeCloseTo(1, 2);
  const close = traceSection(flat(0.05, 1.05, [-0.5], 4, true));
  expect(close.odd!.z0).toBeLessThan(0.9 * single);
  expect(close.even!.z0).toBeGreaterThan(1.05 * single);
  expect(close.zcommon).toBeCloseTo(close.even!.z0 / 2, 9);
});

test('a graded axis keeps its breaks and grows away from the hot line', () => {
  // The break at 1 is given twice, and the smallest cell is checked below so that the repeat can't
  // leave a cell of no width.
  const axis = gradedAxis([0, 1, 1, 20], [1], 0.1);
  expect([axis[0], axis.at(-1), axis.includes(1)]).toEqual([0, 20, true]);
  const cells = axis.slice(1).map((x, i) => x - axis[i]);
  expect(Math.min(...cells)).toBeGreaterThan(0.08);
  // Only growth is bounded, as the cells may shrink faster on the way towards the hot line.
  cells.slice(1).forEach((cell, i) => expect(cell / cells[i]).toBeLessThan(1.3));
});

test('a width is found for an impedance', () => {
  const stackup = exampleStackup(4);
  const found = widthFor(stackup, 'F.Cu', 50);
  expect(found.ok && found.result.ok && Math.abs(found.result.solver.z0 - 50)).toBeLessThan(0.5);
  // Both dielectrics next to In1.Cu are equally thick, so the track does lie in the middle as the
  // formula supposes.
  const inner = impedance(stackup, 'In1.Cu', { w: 0.3 });
  expect(inner.ok && Math.abs(inner.solver.z0 / inner.formula!.z0 - 1)).toBeLessThan(0.01);
  const pair = widthFor(stackup, 'B.Cu', 100, { s: 0.2 });
  expect(pair.ok && pair.result.ok && Math.abs(pair.result.solver.zdiff - 100)).toBeLessThan(1.5);
  const out = widthFor(stackup, 'F.Cu', 500);
  expect(out).toMatchObject({ ok: false, code: 'impedance.range', lo: 0.05, hi: 5 });
  expect(ETA0).toBeCloseTo(376.73, 2);
});

// Each case passes the checks that come before its own in `impedance`; the last one has a valid
// track but no second copper layer to act as a plane.
test.each([
  [2, 'F.Cu', { w: 0 }, 'width'],
  [2, 'F.Cu', { w: 0.2, s: -1 }, 'gap'],
  [2, 'In1.Cu', { w: 0.2 }, 'layer'],
  [1, 'F.Cu', { w: 0.2 }, 'plane'],
])('%i layers, %s with %o has no impedance', (copper, layer, options, code) => {
  expect(impedance(exampleStackup(copper), layer, options)).toEqual({ ok: false, code: `impedance.${code}` });
});
