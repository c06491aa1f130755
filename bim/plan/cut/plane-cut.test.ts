/*
 * Checks the plane geometry behind a cut: triangles are crossed at a height, the segments chained
 * into loops, polygons clipped and bounds gathered. Small figures worked out by hand fix the exact
 * output, order of points included. Seeded random triangles test touching and shared edges, and
 * give the same cases in each run.
 */
import { describe, expect, test } from 'vitest';
import { anticlockwise, type Point } from '../../../base/plane';
import { randomFrom } from '../../../base/random';
import { chainLoops, clipX, clipY, planBounds, triCut } from './plane-cut';

/// The segment in which a triangle crosses a height.
function cut(points: [number, number, number][], h: number, order = [0, 1, 2]): number[] {
  const out: number[] = [];
  const [X, Y, Z] = [0, 1, 2].map((axis) => points.map((p) => p[axis]));
  triCut(X, Y, Z, order[0], order[1], order[2], h, out);
  return out;
}

describe('a triangle cut by a level plane', () => {
  test('crosses it between two edges', () => {
    // Height 5 is halfway up both rising edges, which gives (5, 0) and (0, 0).
    expect(cut([[0, 0, 0], [10, 0, 0], [0, 0, 10]], 5)).toEqual([5, 0, 0, 0]);
  });

  test('adds nothing when it only touches the plane, whatever the rounding', () => {
    const next = randomFrom(7);
    for (let i = 0; i < 2000; i++) {
      const at = (z: number): [number, number, number] => [next() * 1000, next() * 1000, z];
      const h = next() * 3000;
      // One corner lies exactly at the height, with the others above it here and below it in the
      // next check.
      expect(cut([at(h), at(h + next() * 100 + 1), at(h + next() * 100 + 1)], h)).toEqual([]);
      expect(cut([at(h), at(h - 1), at(h - 2)], h)).toEqual([]);
    }
  });

  test('goes through a corner that lies in the plane', () => {
    // The edge opposite the corner (1, 2) is crossed at (0, 5).
    expect(cut([[1, 2, 5], [0, 0, 0], [0, 10, 10]], 5)).toEqual([0, 5, 1, 2]);
  });

  test('meets its neighbour at the very same point', () => {
    const next = randomFrom(3);
    for (let i = 0; i < 500; i++) {
      const corner = (): [number, number, number] => [next() * 1e4, next() * 1e4, next() * 3000];
      const [a, b, c, d] = [corner(), corner(), corner(), corner()];
      const ends = (list: number[]) => [`${list[0]},${list[1]}`, `${list[2]},${list[3]}`];
      const h = (a[2] + b[2]) / 2;
      // The second triangle runs along the shared edge from b to a. Ends are compared as text, so
      // even the last digit must agree.
      const [one, other] = [ends(cut([a, b, c], h)), ends(cut([a, b, d], h, [1, 0, 2]))];
      expect(one.some((end) => other.includes(end))).toBe(true);
    }
  });
});

test('segments chain into closed loops, and open chains are dropped', () => {
  // The segments come out of order, and the loop repeats its first point at the end.
  expect(chainLoops([0, 0, 10, 0, 0, 10, 0, 0, 10, 0, 0, 10])).toEqual([[0, 0, 10, 0, 0, 10, 0, 0]]);
  expect(chainLoops([0, 0, 10, 0, 10, 0, 0, 10])).toEqual([]);
  // hundredths of a millimetre decide what is one point
  const gap = (x: number) => chainLoops([0, 0, 1, 0, x, 0, 0, 10, 0, 10, 0, 0]).length;
  // 1.004 rounds to 1.00 and closes the loop; 1.006 rounds to 1.01 and leaves it open.
  expect([gap(1.004), gap(1.006)]).toEqual([1, 0]);
});

test('a polygon is clipped against upright and level lines', () => {
  const square: Point[] = [[0, 0], [10, 0], [10, 10], [0, 10]];
  // The sign picks the side that stays: -1 keeps x up to 5, and 1 below keeps y from 4.
  expect(clipX(square, 5, -1)).toEqual([[0, 0], [5, 0], [5, 10], [0, 10]]);
  expect(anticlockwise(clipY(square, 4, 1))).toEqual([[10, 4], [10, 10], [0, 10], [0, 4]]);
});

test('bounds go round boxes, points and polygons, and skip empty ones', () => {
  const empty = { x0: Infinity, y0: Infinity, x1: -Infinity, y1: -Infinity };
  expect(planBounds(empty, [], null)).toBeNull();
  expect(planBounds(empty, [[1, 2]], [[[3, 4], [-5, 0]]], { x0: 0, y0: 0, x1: 2, y1: 9 })).toEqual({ x0: -5, y0: 0, x1: 3, y1: 9 });
});
