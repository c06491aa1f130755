/*
 * Checks the geometry behind drawn walls: shapes made from picked points, arcs fitted to curves,
 * and wall axes derived from a drawn face. A path holds points and one bulge per side, the tangent
 * of a quarter of the arc's turn, positive when anticlockwise; many tests therefore turn bulges
 * back into degrees with 4 · atan. Paths are split by `segsIn` into segments, which are compared
 * by their ends, centres or distance from a point. Refusals are compared by their key. The tests
 * share only fixed input and small helpers, so their order doesn't matter.
 */
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { writeFileSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { arcMid, arcOf, type Segment } from '../../base/arcs';
import { distance, polygonArea, type Point } from '../../base/plane';
import { randomFrom } from '../../base/random';
import { Refusal } from '../../base/refusal';
import { biarc, ellipseArcs, offsetSmooth, pathOf, segDist, segsIn, tidy, type Path } from './curve-fit';
import { arcByCentre, arcThrough, centreOf, centreSegs, offsetPath, pathArea, polygon, rotatedRectangle, tangentArc } from './draw';

/**
 * The `|| 0` turns -0 into 0, because toEqual holds the two to be different.
 */
const round = (value: number) => Math.round(value * 100) / 100 || 0;
const rounded = (points: readonly Point[]) => points.map(([x, y]) => [round(x), round(y)]);
/**
 * Returns what the work gives when nothing is thrown, so an expected refusal that doesn't come
 * fails the comparison. Errors of other kinds come back whole and don't pass for a key.
 */
const key = (work: () => unknown): unknown => {
  try {
    return work();
  } catch (error) {
    return error instanceof Refusal ? error.key : error;
  }
};
const line = (...points: Point[]): Path => ({ points, bulges: points.slice(1).map(() => 0), closed: false });

describe('shapes', () => {
  test('a rectangle runs anticlockwise on either side of its first side', () => {
    // The third point gives only the depth and the side: its 30 along the first side has no effect
    // on the corners.
    expect(rotatedRectangle([0, 0], [100, 0], [30, 50]).points).toEqual([[0, 0], [100, 0], [100, 50], [0, 50]]);
    // Below the first side the corners start on the far edge, which keeps the loop anticlockwise.
    expect(rotatedRectangle([0, 0], [100, 0], [30, -50]).points).toEqual([[0, -50], [100, -50], [100, 0], [0, 0]]);
  });

  test('polygons', () => {
    const round6 = polygon([0, 0], [0, -100], 6, { fit: 'circumscribed' }).points;
    // Circumscribed means that the given point is the middle of a side, so the corners lie further
    // out, at 100 / cos 30° = 115.47.
    expect(distance([0, 0], round6[0])).toBeCloseTo(115.47, 2);
    expect(rounded([[(round6[0][0] + round6[1][0]) / 2, (round6[0][1] + round6[1][1]) / 2]])).toEqual([[0, -100]]);
    const level = polygon([0, 0], [12, 99], 4, { level: true }).points;
    expect(level[0][1]).toBeCloseTo(level[1][1], 9);
    expect(level[0][0]).toBeLessThan(level[1][0]);
  });

  test('arcs about a centre take the shorter way unless told otherwise', () => {
    const at = (degrees: number): Point => [500 * Math.cos((degrees * Math.PI) / 180), 500 * Math.sin((degrees * Math.PI) / 180)];
    const turn = (path: Path) => round((segsIn(path).reduce((sum, { bulge }) => sum + 4 * Math.atan(bulge), 0) * 180) / Math.PI);
    // From 0 to 200 degrees the shorter way is clockwise, 360 - 200 = 160, hence the minus. The
    // flag in the next line forces anticlockwise.
    expect(turn(arcByCentre([0, 0], at(0), at(200)))).toBe(-160);
    expect(turn(arcByCentre([0, 0], at(0), at(200), true))).toBe(200);
    // through a place far off, the arc is nearly a whole circle: too much for one wall
    expect([arcThrough(at(10), at(-10), at(180)).points.length, turn(arcThrough(at(10), at(-10), at(180)))]).toEqual([3, 340]);
    // The end point gives only a direction. [9, 0] lies in that of the start, so the arc closes to
    // a full circle, held as two points with an arc each.
    const whole = arcByCentre([0, 0], at(0), [9, 0]);
    expect([whole.closed, whole.points.length, turn(whole), turn(arcByCentre([0, 0], at(0), [9, 0], false))]).toEqual([true, 2, 360, -360]);
  });

  test('a whole circle is one wherever it lies', () => {
    // The seed is fixed, so each run tries the same 5000 circles.
    const random = randomFrom(1);
    for (let i = 0; i < 5000; i++) {
      const c: Point = [random() * 1e5, random() * 1e5];
      const d: Point = [random() - 0.5, random() - 0.5];
      // Start and end lie in one direction from the centre, 3000 and 700 times `d` away. Far from
      // the origin rounding can make their angles differ slightly, which must not turn the circle
      // into a sliver of an arc.
      const path = arcByCentre(c, [c[0] + d[0] * 3000, c[1] + d[1] * 3000], [c[0] + d[0] * 700, c[1] + d[1] * 700]);
      expect(path.closed).toBe(true);
    }
  });

  test('tangent arcs', () => {
    const at = (degrees: number): Point => [1000 * Math.cos((degrees * Math.PI) / 180), 1000 * Math.sin((degrees * Math.PI) / 180)];
    const long = segsIn(tangentArc([0, 0], [1, 0], at(150)));
    // An arc turns by twice the angle between its tangent and its chord: 150 degrees give 300,
    // split into two halves that share one centre. At 135 degrees the 270 still fit one arc, with
    // bulge tan 67.5° = 2.41.
    expect(long.map(({ bulge }) => round(4 * Math.atan(bulge) * (180 / Math.PI)))).toEqual([150, 150]);
    expect(distance(long[1].b, at(150))).toBeLessThan(1e-6);
    const [a, b] = long.map((seg) => arcOf(seg.a, seg.b, seg.bulge)!.C);
    expect(distance(a, b)).toBeLessThan(1e-6);
    expect(segsIn(tangentArc([0, 0], [1, 0], at(135))).map(({ bulge }) => round(bulge))).toEqual([2.41]);
  });

  // Each case is wrapped in a function, so its refusal is thrown inside the test and not while the
  // table is built.
  test.each<[string, () => unknown]>([
    ['walls.err.small', () => rotatedRectangle([0, 0], [0.5, 0], [0, 9])],
    ['walls.err.small', () => rotatedRectangle([0, 0], [50, 0], [20, 0.5])],
    ['walls.err.sides', () => polygon([0, 0], [9, 0], 65)],
    ['walls.err.sides', () => polygon([0, 0], [9, 0], 4.5)],
    ['walls.err.small', () => arcByCentre([0, 0], [9, 0], [0, 0])],
    ['walls.err.tangent', () => tangentArc([0, 0], [1, 0], [-50, 0])],
    ['walls.err.small', () => ellipseArcs([0, 0], 100, Number.NaN)],
  ])('%s', (expected, work) => expect(key(work)).toBe(expected));
});

describe('arcs fitted to curves', () => {
  test('the distance from an arc is to the arc, not to its circle', () => {
    // Bulge 1 is a half circle, here below its chord about [1000, 0]. The point [1000, 50] is 950
    // from the full circle, but that part isn't in the arc, so the nearest place is an end,
    // 1001.25 away.
    const half: Segment = { a: [0, 0], b: [2000, 0], bulge: 1 };
    expect([segDist([1000, -1100], half), segDist([1000, 50], half), segDist([-30, 40], half)].map(round)).toEqual([100, 1001.25, 50]);
  });

  test('two arcs between directions', () => {
    expect(biarc([0, 0], [1, 0], [2000, 0], [1, 0])).toEqual([{ a: [0, 0], b: [1000, 0], bulge: 0 }, { a: [1000, 0], b: [2000, 0], bulge: 0 }]);
    const quarter = biarc([0, 0], [1, 0], [1000, 1000], [0, 1])!;
    // A quarter circle of radius 1000 is met halfway, at 1000 · sin 45° and 1000 - 1000 · cos 45°.
    // Each arc turns 45 degrees, so its bulge is tan(π / 16).
    expect(rounded([quarter[0].b])).toEqual([[707.11, 292.89]]);
    expect(quarter.map(({ bulge }) => bulge)).toEqual([expect.closeTo(Math.tan(Math.PI / 16), 12), expect.closeTo(Math.tan(Math.PI / 16), 12)]);
    // An end straight behind the start, to be reached in the same direction, has no such pair of
    // arcs.
    expect(biarc([0, 0], [1, 0], [-5, 0], [1, 0])).toBeNull();
  });

  test('tidying', () => {
    const count = (segs: Segment[], closed = false) => tidy(segs, closed).map(({ bulge }) => round(4 * Math.atan(bulge) * (180 / Math.PI)));
    expect(count(segsIn(line([0, 0], [10, 0], [30, 0], [70, 0])))).toEqual([0]);
    const quarter = Math.tan(Math.PI / 8);
    const quarters: Segment[] = [[1, 0], [0, 1], [-1, 0], [0, -1]].map(([x, y]) => ({ a: [x * 500, y * 500], b: [-y * 500, x * 500], bulge: quarter }));
    // Arcs of one circle are joined up to a half circle and no further: three quarters give 180
    // and 90, and a closed circle gives two halves.
    expect([count(quarters.slice(0, 2)), count(quarters.slice(0, 3)), count(quarters, true)]).toEqual([[180], [180, 90], [180, 180]]);
    // Between the two arcs lies a piece of half a millimetre, which must vanish without taking a
    // neighbour with it.
    const scrap: Segment[] = [quarters[0], { a: [0, 500], b: [-0.5, 500], bulge: 0 }, { a: [-0.5, 500], b: [-900, 700], bulge: -0.3 }];
    expect(count(scrap)).toHaveLength(2);
  });

  // A circle needs exactly two arcs. For real ellipses the number is left open by null, and only
  // area and distance are tested.
  test.each([[1000, 1000, 2], [3000, 1200, null], [5000, 300, null]])('an ellipse of %i by %i', (a, b, pieces) => {
    const path = ellipseArcs([100, 200], a, b, 0.5, { tol: 5 });
    const segs = segsIn(path);
    if (pieces) expect(segs).toHaveLength(pieces);
    expect(pathArea(path) / (Math.PI * a * b)).toBeCloseTo(1, 2);
    // Walks round the true ellipse, turned by 0.5 radians about [100, 200], and measures from each
    // point to the nearest arc. The limit of 6 leaves a little room over the tolerance of 5.
    for (let f = 0; f < 6.28; f += 0.05) {
      const [x, y] = [a * Math.cos(f), b * Math.sin(f)];
      const p: Point = [100 + x * Math.cos(0.5) - y * Math.sin(0.5), 200 + x * Math.sin(0.5) + y * Math.cos(0.5)];
      expect(Math.min(...segs.map((seg) => segDist(p, seg)))).toBeLessThan(6);
    }
  });

  test('a smooth path that would pass an arc\'s centre is refused with the radius', () => {
    // A quarter circle of radius 500 that turns left. An offset counts to the left, so 600 goes
    // towards the centre and past it.
    const tight = pathOf([{ a: [0, 0], b: [500, 500], bulge: Math.tan(Math.PI / 8) }], false);
    expect(() => offsetSmooth({ ...tight, smooth: true }, 600)).toThrow(expect.objectContaining({ key: 'walls.err.curvetight', fill: { r: expect.closeTo(500, 6) } }));
  });
});

describe('walls drawn on a face', () => {
  test('collinear pieces keep their shared corner, others are mitred', () => {
    expect(offsetPath(line([0, 0], [10, 0], [20, 0]), 5).points).toEqual([[0, 5], [10, 5], [20, 5]]);
    // Both sides move 2 to their left and meet at [8, 2], while the free ends move square to their
    // own side.
    expect(rounded(offsetPath(line([0, 0], [10, 0], [10, 10]), 2).points)).toEqual([[0, 2], [8, 2], [8, 10]]);
  });

  test('a loop drawn on the outer face has its axes half a thickness inside', () => {
    const loop = rotatedRectangle([0, 0], [4000, 0], [0, 3000]);
    const { segs, ext } = centreOf(loop, { reference: 'outside', t: 200 });
    // The loop runs anticlockwise, so its outside is on the right and the axes lie 100 to the left
    // of the drawn line.
    expect(ext).toBe('right');
    expect(rounded(segs.map(({ a }) => a))).toEqual([[100, 100], [3900, 100], [3900, 2900], [100, 2900]]);
    // An open line has no outside of its own, so the side is given. Drawn on the inner face with
    // the exterior on the right, the axis moves 100 to the right.
    expect(centreOf(line([0, 0], [100, 0]), { reference: 'inside', side: 'right', t: 200 })).toEqual({ segs: [{ a: [0, -100], b: [100, -100], bulge: 0 }], ext: 'right' });
  });

  // a room with one corner rounded, one cut by an arc at an angle, and a bay: tangent and kinked ends
  const room: Path = pathOf(
    [
      { a: [0, 0], b: [5000, 0], bulge: 0 },
      { a: [5000, 0], b: [6000, 1000], bulge: Math.tan(Math.PI / 8) },
      { a: [6000, 1000], b: [6000, 4000], bulge: 0 },
      { a: [6000, 4000], b: [4000, 5000], bulge: 0.3 },
      { a: [4000, 5000], b: [2500, 5000], bulge: 0 },
      { a: [2500, 5000], b: [0, 5000], bulge: 0.6 },
      { a: [0, 5000], b: [0, 0], bulge: -0.1 },
    ],
    true,
  );

  test.each(['outside', 'inside'] as const)('the axes of a rounded room drawn on its %s face close', (reference) => {
    const { segs } = centreOf(room, { reference, t: 200 });
    // The modulo also compares the last segment with the first, so the loop must close there too.
    segs.forEach((seg, i) => expect(distance(seg.b, segs[(i + 1) % segs.length].a)).toBeLessThan(1e-6));
    // and each lies half a thickness off the drawn face, at its middle
    segs.forEach((seg, i) => expect(segDist(arcMid(seg.a, seg.b, seg.bulge), segsIn(room)[i])).toBeCloseTo(100, 6));
    writeFileSync(join(tmpdir(), `rounded-room-${reference}.svg`), svg([segsIn(room), segs]));
  });

  test('an arc too tight for the offset is refused', () => {
    // Of the room's arcs only the rounded corner, with radius 1000, is tighter than 1200.
    expect(key(() => centreSegs(room, 1200))).toBe('walls.err.curvetight');
  });

  test('area counts the arcs', () => {
    expect(pathArea(ellipseArcs([0, 0], 500, 500))).toBeCloseTo(Math.PI * 250000, 3);
    // The circle has just two points, so a polygon through them has no area. All of it comes from
    // the arcs that pathArea adds.
    expect(polygonArea(ellipseArcs([0, 0], 500, 500).points)).toBe(0);
  });
});

/// Paths as a picture, to look at when a test fails.
function svg(paths: Segment[][]): string {
  const d = (segs: Segment[]) =>
    segs.map(({ a, b, bulge }, i) => {
      const arc = arcOf(a, b, bulge);
      // SVG's large-arc flag is set for turns beyond half a circle, as the radius and end alone
      // would fit the shorter arc too.
      const to = arc ? `A${arc.R} ${arc.R} 0 ${Math.abs(arc.theta) > Math.PI ? 1 : 0} ${arc.sg > 0 ? 1 : 0} ${b}` : `L${b}`;
      // Only the first segment moves the pen; each further one starts where the last ended, so the
      // segments must be in order.
      return `${i ? '' : `M${a}`}${to}`;
    });
  // There are two colours, grey for the first path and red for the second, so at most two paths
  // can be given.
  const lines = paths.map((segs, i) => `<path d="${d(segs).join('')}" fill="none" stroke="${['#999', '#d33'][i]}" stroke-width="10"/>`);
  // SVG counts y downwards. The flip shows the plan upright and puts the room's y of 0 to 5000 at
  // -5000 to 0, which the viewBox covers.
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="-500 -6500 8000 7500"><g transform="scale(1 -1)">${lines.join('')}</g></svg>`;
}
