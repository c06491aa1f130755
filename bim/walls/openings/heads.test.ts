import { describe, expect, test } from 'vitest';
import { polygonArea } from '../../../base/plane';
import type { Head, Wall } from '../wall';
import { arcBetween, headArea, headOutline, headPath, headProblem, headSpanAt, headWidthAt, lintelSchedule, revealLength } from './heads';

describe('whether a head fits', () => {
  // The order of the checks decides which reason is given: a rise of 500 is over half of 900, but
  // within half of 1200, where the height of 400 stops it. An arch without a rise gets NaN, which
  // counts as too small.
  test.each<[Head | null, number, number, string | null]>([
    [null, 900, 2100, null],
    [{ kind: 'flat' }, 900, 10, null],
    [{ kind: 'arch', rise: 500 }, 900, 400, 'wshape.err.rise'],
    [{ kind: 'arch', rise: 500 }, 1200, 400, 'wshape.err.risehigh'],
    [{ kind: 'arch', rise: 1 }, 1200, 400, 'wshape.err.risesmall'],
    [{ kind: 'arch' }, 1200, 400, 'wshape.err.risesmall'],
    [{ kind: 'halfround' }, 1000, 400, 'wshape.err.halfround'],
    [{ kind: 'halfround' }, 1000, 500, null],
    [{ kind: 'rounded', radius: 450 }, 900, 2100, null],
    [{ kind: 'rounded', radius: 451 }, 900, 2100, 'wshape.err.radius'],
    [{ kind: 'rounded', radius: 1 }, 900, 2100, 'wshape.err.radiussmall'],
    [{ kind: 'circle' }, 800, 800.4, null],
    [{ kind: 'circle' }, 800, 801, 'wshape.err.circle'],
  ])('%o in %i by %i: %s', (head, w, h, problem) => expect(headProblem(head, w, h)).toBe(problem));
});

// The tight cases matter most: a half round of 1000 by 500 has no upright sides, and a radius of
// 450 in a width of 900 leaves no straight top.
test.each<[Head | null, number, number]>([
  [null, 900, 2100],
  [{ kind: 'arch', rise: 200 }, 900, 2100],
  [{ kind: 'halfround' }, 1000, 1500],
  [{ kind: 'halfround' }, 1000, 500],
  [{ kind: 'rounded', radius: 150 }, 900, 2100],
  [{ kind: 'rounded', radius: 450 }, 900, 2100],
  [{ kind: 'circle' }, 800, 800],
])('the outline of %o has the head\'s area, length, spans and widths', (head, w, h) => {
  const outline = headOutline(head?.kind ?? 'flat', w, h, head ?? {}, 0.005);
  expect(polygonArea(outline) / headArea(head, w, h)).toBeCloseTo(1, 4);
  const length = outline.reduce((sum, [x, y], i) => sum + Math.hypot(outline[(i + 1) % outline.length][0] - x, outline[(i + 1) % outline.length][1] - y), 0);
  // The outline includes the sill and the reveal does not, so the width is taken off, except for a
  // circle, which has no sill.
  expect((length - (head?.kind === 'circle' ? 0 : w)) / revealLength(head, w, h)).toBeCloseTo(1, 4);
  // Each strip is measured at its middle, which lies strictly inside the opening, so that the span
  // is not null.
  const sum = (size: number, span: (at: number) => [number, number] | null) =>
    Array.from({ length: 2000 }, (_, i) => span(((i + 0.5) * size) / 2000) as [number, number]).reduce((total, [lo, hi]) => total + ((hi - lo) * size) / 2000, 0);
  expect(sum(w, (x) => headSpanAt(head, w, h, x)) / headArea(head, w, h)).toBeCloseTo(1, 3);
  expect(sum(h, (y) => headWidthAt(head, w, h, y)) / headArea(head, w, h)).toBeCloseTo(1, 3);
});

test('figures worked out by hand', () => {
  // The springing line lies at height 0, so two of the four points fall together with the corners
  // and are dropped.
  expect(headPath({ kind: 'halfround' }, 1000, 500)).toHaveLength(2);
  expect(headArea({ kind: 'halfround' }, 1000, 1500)).toBeCloseTo(1e6 + (Math.PI * 500 ** 2) / 2, 3);
  expect(revealLength({ kind: 'halfround' }, 1000, 1500)).toBeCloseTo(2000 + Math.PI * 500, 6);
  expect(headSpanAt({ kind: 'arch', rise: 200 }, 900, 2100, 450)).toEqual([0, expect.closeTo(2100, 6)]);
  expect([headSpanAt(null, 900, 2100, 900.1), headWidthAt(null, 900, 2100, -0.1)]).toEqual([null, null]);
  // A bulge of 1 is a half circle. Steps of a quarter of pi cut it into 4 pieces with 3 points
  // between them; coarser steps still leave 2 pieces and the crown.
  expect([Math.PI / 4, Math.PI / 2, 9].map((step) => arcBetween([0, 0], [10, 0], 1, step).length)).toEqual([3, 1, 1]);
});

test('the lintel schedule', () => {
  const hole = { width: 900, head: null, lintel: { height: 120, bearing: 150, material: '', guid: '' } };
  const wall = (holes: unknown[]) => ({ id: 7, storey: 1, holes }) as unknown as Wall;
  const tools = { fmtLen: String, t: (key: string, values?: object) => (values ? `${key} ${JSON.stringify(values)}` : key) };
  const levels = [{ id: 1, name: 'Ground' }];
  // The hole without a lintel gives no row. The other is 900 + 2 * 150 = 1200 long.
  const schedule = lintelSchedule([wall([{ ...hole, lintel: null }, hole])], levels, tools);
  expect(schedule).toMatchObject({ rows: [['Ground', 'wshape.head.flat', '900', '1200', '120', '150', '']], ids: [[7]] });
  expect(schedule?.total[0]).toBe('model.sch.count {"n":1}');
  expect(lintelSchedule([wall([])], levels, tools)).toBeNull();
});
