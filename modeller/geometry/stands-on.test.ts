/*
 * Checks the placing of a box on a face and the fitting of it into one, on small shapes whose
 * results can be worked out by hand. The first half covers the placement and which faces count as
 * floor, wall or ceiling. The second goes from the area of a clipped triangle to the largest
 * rectangle around a point, and then to the size that fills it.
 */
import { expect, test } from 'vitest';
import { clipArea, faceOk, faceRect, fitSize, type Flat, frameOn, type Stands, standMatrix } from './stands-on';
import { apply, det3, type Vec3 } from './vec';

const UP: Vec3 = [0, 0, 1];
const SIDE: Vec3 = [1, 0, 0];
/// A cabinet of 2 × 1 × 3, away from its own origin.
const box = { min: [5, 5, 5] as Vec3, max: [7, 6, 8] as Vec3 };
/**
 * Gives the least and the greatest corner of the placed box, and whether its own underside is
 * still below. Two opposite corners are enough, as these cases turn it by quarter turns only.
 * Adding 0 makes a rounded -0 into 0, which `toEqual` tells apart.
 */
const ends = (back: Stands['back'], n: Vec3, hit: Vec3) => {
  const m = standMatrix(box, { on: 'any', back }, n, UP, SIDE, hit);
  expect(det3(m)).toBeCloseTo(1);
  const [a, b] = [apply(m, box.min), apply(m, box.max)];
  return [a.map((value, i) => Number(Math.min(value, b[i]).toFixed(6)) + 0), a.map((value, i) => Number(Math.max(value, b[i]).toFixed(6)) + 0), a[2] < b[2]];
};

test('a component stands on a floor, hangs below a ceiling and against a wall, with its back on the face', () => {
  expect(ends('z', UP, [10, 10, 1])).toEqual([[9, 9.5, 1], [11, 10.5, 4], true]);
  expect(ends('z', [0, 0, -1], [10, 10, 3])).toEqual([[9, 9.5, 0], [11, 10.5, 3], false]);
  expect(ends('y', [0, -1, 0], [10, 10, 2])).toEqual([[9, 9, 0.5], [11, 10, 3.5], true]);
  expect(ends('y', [1, 0, 0], [10, 10, 2])).toEqual([[10, 9, 0.5], [11, 11, 3.5], true]);
});

// The limit for floors and ceilings is cos 30°, about 0.866; a wall may lean up to what is left to
// 1, about 0.134.
test.each([['floor', 1, true], ['floor', 0, false], ['ceiling', -1, true], ['wall', 0, true], ['wall', 1, false], ['any', -1, true]] as const)('on a %s: a face that looks up by %i is %s', (on, z, ok) => {
  expect(faceOk(on, [Math.sqrt(1 - z * z), 0, z], UP)).toBe(ok);
});

const TRIANGLE: Flat[] = [[0, 0], [4, 0], [0, 4]];
// The whole triangle has area 8. Its long side cuts the last rectangle from (1, 3) to (3, 1) and
// so halves its area of 4.
test.each([['within', [-1, 5, -1, 5], 8], ['beside', [5, 6, 0, 1], 0], ['in a corner', [0, 1, 0, 1], 1], ['over the long side', [1, 3, 1, 3], 2]] as const)('a triangle that lies %s a rectangle', (_, [x0, x1, y0, y1], area) => {
  expect(clipArea(TRIANGLE, x0, x1, y0, y1)).toBeCloseTo(area);
});

/// A wall of 6 × 3 with a door of 1 × 2 between x 2 and 3, as the triangles of its three parts.
const wall = [[0, 2, 0, 3], [2, 3, 2, 3], [3, 6, 0, 3]].flatMap(([x0, x1, z0, z1]): Vec3[][] => [[[x0, 0, z0], [x1, 0, z0], [x1, 0, z1]], [[x0, 0, z0], [x1, 0, z1], [x0, 0, z1]]]);
// Expected are the centre, the width and the height. At x = 4 the door keeps the rectangle between
// 3 and 6; above the door, the strip from z = 2 to 3 runs over all three parts.
test.each<[string, Vec3, number[] | null]>([
  ['beside the door it is the whole part', [4, 0, 1], [4.5, 0, 1.5, 3, 3]],
  ['above the door it reaches from end to end', [2.5, 0, 2.5], [3, 0, 2.5, 6, 1]],
  ['in the door there is none', [2.5, 0, 1], null],
])('the rectangle around a point of a wall: %s', (_, hit, expected) => {
  const rect = faceRect(wall, hit, [1, 0, 0], [0, 0, 1]);
  expect(rect && [...rect.centre, rect.u1 - rect.u0, rect.v1 - rect.v0].map((value) => Math.round(value * 1e4) / 1e4)).toEqual(expected);
});

test('a component fills its face but for the margin, and keeps its depth', () => {
  const f = frameOn([0, -1, 0], UP, 'y', SIDE);
  // The part beside the door is 3 × 3 and the margin goes off both ends: 0.5 leaves 2, while 1.5
  // leaves nothing and so no size.
  const fit = (margin: number) => fitSize(box, { on: 'wall', back: 'y', margin }, f, wall, [4, 0, 1])?.size.map((value) => Math.round(value * 1e4) / 1e4);
  expect([fit(0), fit(0.5), fit(1.5)]).toEqual([[3, 1, 3], [2, 1, 2], undefined]);
});
