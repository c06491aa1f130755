import { expect, test } from 'vitest';
import { faceOk, type Stands, standMatrix } from './stands-on';
import { apply, det3, type Vec3 } from './vec';

const UP: Vec3 = [0, 0, 1];
const SIDE: Vec3 = [1, 0, 0];
/// A cabinet of 2 × 1 × 3, away from its own origin.
const box = { min: [5, 5, 5] as Vec3, max: [7, 6, 8] as Vec3 };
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

test.each([['floor', 1, true], ['floor', 0, false], ['ceiling', -1, true], ['wall', 0, true], ['wall', 1, false], ['any', -1, true]] as const)('on a %s: a face that looks up by %i is %s', (on, z, ok) => {
  expect(faceOk(on, [Math.sqrt(1 - z * z), 0, z], UP)).toBe(ok);
});
