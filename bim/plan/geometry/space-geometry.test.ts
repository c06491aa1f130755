/*
 * Checks the plane geometry of rooms and walls with small shapes whose results can be worked out
 * by hand, then the room tags, room numbers and group comparison built for spaces. Each case calls
 * a function directly and needs no model or canvas. Nothing is shared but `rect`, so the tests can
 * run in any order.
 */
import { describe, expect, test } from 'vitest';
import { turned, type Point } from '../../../base/plane';
import { alike, groupContent } from '../../spaces/group-content';
import { nextRoomNumber } from '../../spaces/room-tools';
import { faceFromOutline, overlapArea, polyProblem, roomSize, spans, edgesOf, type Outline } from './space-geometry';
import { cleanTagLines, tagLines, tagSize } from '../../spaces/tag-text';

const rect = (x0: number, y0: number, x1: number, y1: number): Point[] => [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];

// The bow tie's two halves cancel to an area of 0, yet the answer is `cross`, so crossing is told
// before size. The last two rows hold the smallest area between 75 and 100 mm², with 100 still
// allowed.
test.each<[string, Point[], string | null]>([
  ['two points', [[0, 0], [1, 1]], 'few'],
  ['a bow tie', [[0, 0], [1000, 1000], [1000, 0], [0, 1000]], 'cross'],
  ['75 mm²', rect(0, 0, 5, 15), 'small'],
  ['100 mm²', rect(0, 0, 10, 10), null],
])('an outline of %s', (_, points, problem) => expect(polyProblem(points)).toBe(problem));

// The bars of the plus share 200 × 200. The diamond cuts a triangle with legs of 300 off each
// corner of the square, which leaves 820,000.
test.each<[string, Outline, Outline, number]>([
  ['equal squares', rect(0, 0, 1000, 1000), rect(0, 0, 1000, 1000), 1e6],
  ['squares side by side', rect(0, 0, 1000, 1000), rect(1000, 0, 2000, 1000), 0],
  ['a ring in a hole', { poly: rect(0, 0, 1000, 1000), holes: [rect(200, 200, 800, 800)] }, rect(300, 300, 600, 600), 0],
  ['a plus sign', rect(0, 400, 1000, 600), rect(400, 0, 600, 1000), 40_000],
  ['a diamond in a square', rect(0, 0, 1000, 1000), [[500, -200], [1200, 500], [500, 1200], [-200, 500]], 1e6 - 4 * (300 * 300) / 2],
])('what %s share', (_, first, second, area) => expect(overlapArea(first, second)).toBeCloseTo(area, 3));

test('a line through a square with a hole has two spans, and an edge that ends on it counts for nothing', () => {
  expect(spans(edgesOf({ poly: rect(0, 0, 10, 10), holes: [rect(4, 4, 6, 6)] }), 5)).toEqual([[0, 4], [6, 10]]);
  // The line passes through the corner [5, 5], where both edges that reach it end, so neither
  // opens a span.
  expect(spans(edgesOf([[0, 0], [5, 5], [0, 10], [-5, 5]]), 5)).toEqual([]);
});

test('a wall’s face runs as far as its joins made it', () => {
  const wall = { a: [0, 0] as Point, b: [4000, 0] as Point, t: 200 };
  const outline: Point[] = [[0, -100], [3900, -100], [4100, 100], [0, 100]];
  // The left face comes back from a to b, though the outline runs it the other way, and keeps the
  // 100 that the join added.
  expect(faceFromOutline(wall, outline, 'left')).toEqual([[0, 100], [4100, 100]]);
  // With a bulge the outline is not followed: the face is the axis moved by half the thickness,
  // ending at 4000.
  expect(faceFromOutline({ ...wall, bulge: 0.1 }, outline, 'left')).toEqual([[0, 100], [4000, 100]]);
});

test('a room is measured along its own axes', () => {
  expect(roomSize(rect(0, 0, 3000, 5000))).toEqual({ w: 3000, d: 5000, angle: 0 });
  const tilted = roomSize(rect(0, 0, 3000, 5000).map((p) => turned(p, Math.PI / 6)))!;
  for (const [is, should] of [[tilted.w, 3000], [tilted.d, 5000], [tilted.angle, Math.PI / 6]]) expect(is).toBeCloseTo(should, 6);
  // A corner that is not a number gives null, not a size of NaN.
  expect(roomSize([[0, 0], [1, Number.NaN], [5, 5]])).toBeNull();
});

describe('tags', () => {
  // An unknown setting falls back to the area. The formula's result is handed in, and the name
  // loses its trailing space.
  test.each([['both', ['101', 'Office', '12 m²', '3 × 4']], ['f:area / 2', ['101', 'Office', '6']], ['none', ['101', 'Office']], ['?', ['101', 'Office', '12 m²']]])(
    'with lines %j',
    (second, lines) => expect(tagLines({ number: '101', name: 'Office ' }, { second, area: '12 m²', size: '3 × 4', formula: '6' })).toEqual(lines),
  );
  test('take room by their longest line', () => {
    expect(tagSize(['101', 'Office'], 2.5, 100)).toEqual({ hgt: 250, gap: 375, w: 1150, h: 875 });
    // A text size that is no number still gives a usable height.
    expect(tagSize(['1'], 'x').hgt).toBe(250);
    expect(cleanTagLines('f: ')).toBe('area');
  });
  // Leading zeros keep their width, 9 grows to 10, a name without digits gets a 1, and an empty
  // number stays empty.
  test.each([['101', '102'], ['0.09', '0.10'], ['A9', 'A10'], ['Hall', 'Hall1'], ['', '']])('after room %j comes %j', (number, next) =>
    expect(nextRoomNumber(number)).toBe(next),
  );
});

test('group members are compared in any order, their points in theirs', () => {
  const members = [{ guid: 'x', kind: 'wall', a: [1000, 0], t: 100, mark: null }, { guid: 'y', kind: 'floor', points: [[0, 0], [1, 0]] }];
  const content = groupContent(members, [1000, 0]);
  // Points are taken relative to the origin [1000, 0], while the thickness stays; the guid and the
  // empty mark drop out.
  expect(content).toEqual([{ kind: 'wall', a: [0, 0], t: 100 }, { kind: 'floor', points: [[-1000, 0], [-999, 0]] }]);
  expect(alike(content, content.toReversed(), 0.1)).toBe(true);
  expect(alike([[0, 0], [1, 0]], [[1, 0], [0, 0]], 0.1)).toBe(false);
  expect(alike({ t: 100 }, { t: 100.05 }, 0.1)).toBe(true);
});
