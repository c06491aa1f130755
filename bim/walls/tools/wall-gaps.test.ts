/*
 * Checks wallGaps on one horizontal wall among parallel, barely overlapping and perpendicular
 * neighbours, then on the same wall when curved.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import type { Wall } from '../wall';
import { wallGaps } from './wall-gaps';

const wall = (guid: string, a: Point, b: Point, t = 200) => ({ guid, a, b, t, bulge: 0 }) as Wall;

test('a wall is measured to the nearest parallel face on each side that it really faces', () => {
  const own = wall('own', [0, 0], [4000, 0]);
  const all = [
    own,
    wall('far', [0, 5000], [4000, 5000]),
    wall('near', [4000, 3000], [1000, 3000], 100),
    wall('aside', [3900, 1000], [8000, 1000]),
    wall('square', [0, -2000], [0, 2000]),
    wall('below', [0, -2100], [4000, -2100]),
  ];
  const gaps = wallGaps(own, all);
  // Above, the shared stretch runs from 1000 to 4000, so x is 1000 + 0.3 · 3000 = 1900; faces at
  // 100 and 2950 leave 2850. "aside" shares only 100 mm and drops out.
  expect(gaps.map(({ slide, ...gap }) => gap)).toEqual([
    { a: [1900, 100], b: [1900, 2950], mm: 2850, way: 1 },
    { a: [1200, -100], b: [1200, -2000], mm: 1900, way: -1 },
  ]);
  // the upper one may stand anywhere between 1 m and 4 m
  expect(gaps[0].slide.map(([x]) => gaps[0].a[0] + x)).toEqual([1000, 4000]);
  expect(wallGaps({ ...own, bulge: 0.2 }, all)).toEqual([]);
});
