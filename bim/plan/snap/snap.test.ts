/*
 * Checks snapping and wall paths on small plans whose expected coordinates can be worked out by
 * hand. Snapping cases send a pointer through snapPoint and compare the kind and rounded position;
 * the tracking case hands that result on to a Tracker. Other cases call the segment, measuring and
 * wall path functions directly. The two lines at the top are shared and stay unchanged, while the
 * tracking case depends on the order of its calls, because its Tracker remembers points between
 * them.
 */
import { describe, expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { orthoTo } from './measure';
import { segCross, segsOf } from './segments';
import { snapPoint, snapWalls, type SnapContext, type SnapOptions } from './snap';
import { Tracker } from './tracker';
import { wallPath } from '../../walls/plan/wall-path';

/**
 * The faces lie at y = 100 and y = -100, and the line below crosses them at x = 2500.
 */
const wall = { a: [0, 0] as Point, b: [4000, 0] as Point, t: 200 };
const other = { a: [2500, -3000] as Point, b: [2500, 3000] as Point, t: 0 };

/**
 * Fields given in the context replace those that snapWalls made, which is how anchors get in.
 */
function snapped(p: Point, options: Partial<SnapOptions> = {}, context: Partial<SnapContext> = {}) {
  const { p: at, kind } = snapPoint(p, { ...snapWalls([wall, other]), ...context }, { tol: 50, ...options });
  return [kind, ...at.map((value) => Math.round(value))];
}

test('a wall catches with its axis and both faces, a grid line with itself', () => {
  // Since the wall is level, the y of each segment's start is its offset from the axis.
  const offsets = segsOf([wall]).map(({ a }) => a[1]);
  expect(offsets).toEqual([0, 100, -100]);
  expect(segsOf([{ ...wall, grid: true }])).toHaveLength(1);
  expect(segsOf([{ a: [5, 5], b: [5, 5], t: 100 }])).toEqual([]);
});

test('segments cross where they touch, and never when they run along one line', () => {
  expect(segCross([0, 0], [10, 0], [10, 0], [10, 5])).toEqual([10, 0]);
  expect(segCross([0, 0], [10, 0], [10.1, -5], [10.1, 5])).toBeNull();
  expect(segCross([0, 0], [10, 0], [5, 0], [15, 0])).toBeNull();
});

describe('the pointer is caught', () => {
  // A crossing is reported as 'end'. A middle carries a handicap of 0.4 tol: the one at [2000,
  // 100] is 14 away but counts as 34, still within 50.
  test.each<[string, Point, (string | number)[]]>([
    ['by the end of a face', [4010, 90], ['end', 4000, 100]],
    ['by a crossing before the lines', [2490, 110], ['end', 2500, 100]],
    ['by the middle of a face', [2010, 110], ['mid', 2000, 100]],
    ['by a line', [900, 130], ['on', 900, 100]],
    ['by nothing', [900, 400], ['free', 900, 400]],
  ])('%s', (_, p, result) => expect(snapped(p)).toEqual(result));

  // In the first case the 45° line passes 37 from the pointer, within 50; its length 1413 rounds
  // to 1400, which is 990 along both axes. In the fourth the nearest plain angle misses by 400, so
  // only the length 1077 is rounded, to 1100.
  test.each<[string, Point, Partial<SnapOptions>, (string | number)[]]>([
    ['a free line keeps plain angles and round lengths', [1473, 1525], { from: [500, 500], round: 100 }, ['angle', 1490, 1490]],
    ['Shift keeps it level or upright', [1473, 900], { from: [500, 500], round: 100, ortho: true }, ['angle', 1500, 500]],
    ['it ends on the line that it meets', [2460, 510], { from: [500, 500], round: 100 }, ['on', 2500, 500]],
    ['away from all angles its length is still round', [1500, 900], { from: [500, 500], round: 100 }, ['free', 1521, 909]],
    ['on a turned view straight is what is straight on the page', [1500, 1480], { from: [500, 500], ortho: true, turn: -45, round: 0 }, ['angle', 1490, 1490]],
  ])('%s', (_, p, options, result) => expect(snapped(p, options)).toEqual(result));

  // The pointer is about 32 off the square to the wall but 970 off the upright, so only the wall's
  // own direction can catch it. A dot product of zero with (3, 1) proves it square.
  test('a line is kept square to the wall that it starts on, in a house that stands askew too', () => {
    const end: Point = [3000, 1000];
    const askew = snapWalls([{ a: [0, 0], b: end, t: 100 }]);
    const { p, kind } = snapPoint([2030, 4010], askew, { tol: 50, from: end, round: 0 });
    expect(kind).toBe('angle');
    expect((p[0] - end[0]) * 3 + (p[1] - end[1])).toBeCloseTo(0);
  });

  test('a point aligns with one already placed, never with the spot itself', () => {
    const anchors: Point[] = [[700, 3000]];
    expect(snapped([730, 1500], { align: true }, { anchors })).toEqual(['align', 700, 1500]);
    // Both candidates, [700, 2990] and [720, 3000], lie within the tolerance of the anchor itself
    // and are passed over.
    expect(snapped([720, 2990], { align: true }, { anchors })[0]).toBe('free');
    // Rounding the length 520 to 500 would reach the same point, so the kind shows that alignment
    // came first.
    expect(snapped([720, 500], { align: true, from: [200, 500], round: 100 }, { anchors })).toEqual(['align', 700, 500]);
  });
});

describe('tracking', () => {
  const over = (tracker: Tracker, p: Point, options = {}) => {
    const result = snapPoint(p, snapWalls([wall]), { tol: 50, ...options });
    const { kind, p: at } = tracker.snap(p, result, { tol: 50, ...options });
    return [kind, ...at.map((value) => Math.round(value))];
  };

  test('follows lines from the points that the pointer rested on', () => {
    let now = 0;
    const tracker = new Tracker(() => now);
    over(tracker, [4000, 100]);
    expect(over(tracker, [4030, 2000])).toEqual(['free', 4030, 2000]);
    // Leaving for a free spot reset the rest, so the time counts anew from here; 400 ms then
    // exceed the 350 needed.
    over(tracker, [4000, 100]);
    now += 400;
    over(tracker, [4001, 101]);
    expect(over(tracker, [4030, 2000])).toEqual(['track', 4000, 2000]);
    // level with the start and upright above the point that was kept
    expect(over(tracker, [4030, 2990], { from: [1000, 3000] })).toEqual(['track', 4000, 3000]);
    tracker.clear();
    expect(over(tracker, [4030, 2000])[0]).toBe('free');
  });
});

test('measuring straight takes the longer way on the page', () => {
  expect(orthoTo([0, 0], [500, 300])).toEqual([500, 0]);
  expect(orthoTo([0, 0], [200, -300])).toEqual([0, -300]);
});

describe('a drawn chain becomes wall axes', () => {
  const room: Point[] = [[0, 0], [4000, 0], [4000, 3000], [0, 3000], [0, 0]];
  // Adding || 0 turns -0 into 0, which toEqual tells apart.
  const round = (p: Point) => p.map((value) => Math.round(value) || 0);

  test('drawn along the outer face, the walls stand inside it and meet at their corners', () => {
    // drawn anticlockwise, the exterior lies to the right
    const path = wallPath(room, 300, 'outside', 'right');
    expect(path.map(({ a, b }) => [round(a), round(b)])).toEqual([
      [[150, 150], [3850, 150]], [[3850, 150], [3850, 2850]], [[3850, 2850], [150, 2850]], [[150, 2850], [150, 150]],
    ]);
  });

  test('an open chain keeps its ends, and the centre line moves nothing', () => {
    // With the exterior to the right, the axes move 150 that way: the corner goes to [4150, -150],
    // while the free ends only shift sideways.
    expect(wallPath(room.slice(0, 3), 300, 'inside', 'right').map(({ a, b }) => [round(a), round(b)])).toEqual([[[0, -150], [4150, -150]], [[4150, -150], [4150, 3000]]]);
    expect(wallPath(room.slice(0, 2), 300, 'center', 'left')).toMatchObject([{ a: [0, 0], b: [4000, 0] }]);
  });
});
