/*
 * Checks the functions for wall shapes on plain numbers, without a model. Texts go through the
 * parser and back, profile lines are read and checked, and a straight or curved wall is crossed by
 * rectangles, clipped and cut. The straight wall runs along x from the origin, so a station equals
 * x and an offset from its axis equals y, and the expected values can be worked out by hand.
 */
import { describe, expect, test } from 'vitest';
import { polygonArea, type Point } from '../../base/plane';
import { Refusal } from '../../base/refusal';
import { checkProfile, clipLocal, clipS, cutOutline, formatShape, hasShape, lineBreaks, parseShape, planar, profileAt } from './shape';
import type { WallPlan } from './wall';
import { wallGeom } from './wall-geometry';

describe('the text of a shape', () => {
  // The long text fails part by part: a line of one point, two angles of zero, and a number for a
  // name. An angle must stay below 60, so 60 itself is dropped, and so is a list of three.
  test.each(['', '{}', 'not json', '[1]', 'null', '{"profile":{"top":[[0,1]]},"slant":[0,0],"attachTop":7}', '{"slant":[60]}', '{"slant":[5,5,5]}'])(
    '%s is no shape',
    (text) => {
      expect(hasShape(parseShape(text))).toBe(false);
      expect(formatShape(parseShape(text))).toBe('');
    },
  );

  test('what fits is kept, in one order', () => {
    // One height that is no number drops the whole top line, while the bottom line stays. Unknown
    // keys are left out.
    const text = '{"attachBase":"B","slant":[5,-5],"profile":{"bottom":[[0,0],[9,1]],"top":[[0,"x"],[9,1]]},"other":1}';
    expect(formatShape(parseShape(text))).toBe('{"profile":{"bottom":[[0,0],[9,1]]},"slant":[5,-5],"attachBase":"B"}');
  });
});

describe('profile lines', () => {
  test('heights run between the points and stay level beyond them', () => {
    const line: [number, number][] = [[0, 1000], [1000, 3000], [1000, 2000], [2000, 2000]];
    // At the step, 1000 still reads 3000, and just past it 2000. Halfway up the slope, 500 gives
    // 1000 + 2000 / 2 = 2000.
    expect([-5, 0, 500, 1000, 1000.001, 3000].map((s) => profileAt(line, s))).toEqual([1000, 1000, 2000, 3000, 2000, 2000]);
    expect(profileAt([], 5)).toBeNull();
  });

  test.each<[string, [number, number][], boolean]>([
    ['within 1 mm of the ends', [[-1, 0], [4001, 5]], true],
    ['beyond', [[-1.01, 0], [4000, 5]], false],
    ['with a vertical step', [[0, 0], [500, 5], [500, 9]], false],
    ['of one point', [[0, 0]], false],
  ])('a line %s', (_, line, good) => {
    const check = () => checkProfile(line, 4000);
    if (good) check();
    else expect(check).toThrow(Refusal);
  });
});

const WALL: WallPlan & { height: number } = { a: [0, 0], b: [4000, 0], t: 200, height: 3000 };
const rect = (x0: number, y0: number, x1: number, y1: number): Point[] => [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];

describe('breaks and cuts', () => {
  test('a straight wall meets the two edges across it on both faces and its axis', () => {
    // Two edges across three lines give six stations. The edges along the wall are parallel to it
    // and give none.
    expect(lineBreaks(WALL, [rect(1000, -500, 3000, 500)]).sort((a, b) => a - b)).toEqual([1000, 1000, 1000, 3000, 3000, 3000]);
  });

  test('a curved wall finds the stations where an edge crosses it', () => {
    const curved = { ...WALL, bulge: 0.4 };
    // The edge at x = 2000 is long enough to cross the full circles twice. Crossings off the
    // wall's own arc must not count, which leaves one for each face and one for the axis.
    const breaks = lineBreaks(curved, [rect(2000, -9000, 9000, 9000)]);
    expect(breaks).toHaveLength(3);
    for (const s of breaks) expect(s).toBeCloseTo(wallGeom(curved).L / 2, 6); // the middle of the chord is that of the arc
  });

  test('cutting between stations', () => {
    expect(polygonArea(clipS(rect(0, -100, 4000, 100), [0, 0], [1, 0], 500, 1500))).toBe(200 * 1000);
    const cut = clipLocal([[0, 0], [10, 0], [10, 9], [0, 3]], 1 / 3, 7);
    // Exact equality holds because a crossing takes the limit itself as its station. One worked
    // out by interpolation could be off by rounding.
    expect(new Set(cut.map(([s]) => s))).toEqual(new Set([1 / 3, 7]));
  });

  test('planes', () => {
    expect(planar([[0, 0, 0], [9, 0, 3], [9, 9, 3], [0, 9, 0]])).toBe(true);
    // The last point is about 0.019 off the plane, over the limit of 0.01. In the next case the
    // first three points lie in line and span no plane.
    expect(planar([[0, 0, 0], [9, 0, 3], [9, 9, 3], [0, 9, 0.02]])).toBe(false);
    expect(planar([[0, 0, 0], [1, 0, 0], [2, 0, 0], [0, 9, 0]])).toBe(false);
  });

  test.each<[string, { cut: number; height?: number }, number]>([
    ['at its base', { cut: 0 }, 100],
    ['at a metre', { cut: 1000 }, 1100],
    ['above its top', { cut: 1000, height: 400 }, 500],
  ])('a wall leaning by 45 degrees, cut %s', (_, { cut, height = 3000 }, y) => {
    const outline = cutOutline({ ...WALL, height }, rect(0, -100, 4000, 100), { slant: [45, 0], cut });
    // Corner 3 is on the left face, which moves by tan 45 = 1 for each millimetre of height: 100 +
    // 1000 at a metre, but 100 + 400 when the wall ends at 400.
    expect(outline[3][1]).toBeCloseTo(y, 6);
    expect(outline[0]).toEqual([0, -100]);
  });
});
