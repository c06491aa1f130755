/*
 * Checks how a picture is fitted to a face, moved along with it and written as text. Paints are
 * read back with readPicture, so the tests compare rows of numbers and not the text itself.
 */
import { expect, test } from 'vitest';
import { imagePaint, imagePaintFit, isPaint, movedPaint, onFace, readPicture } from './paint';
import { invert, translation, type Vec3 } from './vec';

const UP: Vec3 = [0, 0, 1];
const square: Vec3[] = [[0, 0, 0], [1, 0, 0], [1, 1, 0], [0, 1, 0]];
const own = square.map(([x, y]) => [x, y] as const);

test('a picture is fitted to the corners of a face, past corners in one line', () => {
  const paint = imagePaintFit('t1', square, own, UP, '#aa8844')!;
  expect(readPicture(paint)).toEqual({ id: 't1', u: [1, 0, 0, 0], v: [0, 1, 0, 0], avg: '#aa8844' });
  // The first three corners lie in one line and settle nothing, so the fit has to go on to a set
  // with the fourth.
  const line: Vec3[] = [[0, 0, 0], [1, 0, 0], [2, 0, 0], [0, 2, 0]];
  expect(readPicture(imagePaintFit('t1', line, [[0, 0], [0.5, 0], [1, 0], [0, 1]], UP)!)).toMatchObject({ u: [0.5, 0, 0, 0], v: [0, 0.5, 0, 0] });
  expect(imagePaintFit('t1', line.slice(0, 3), own, UP)).toBeNull();
});

test('a picture moves with its face, and stands upright on a side that would smear it', () => {
  const paint = imagePaintFit('t1', square, own, UP)!;
  // The rows are multiplied by the inverse of the move: 0.25 along x shows up as -0.25, and the 3
  // upwards leaves no trace, as neither row looks at z.
  expect(readPicture(movedPaint(paint, invert(translation([0.25, 0, 3]))))).toMatchObject({ u: [1, 0, 0, -0.25], v: [0, 1, 0, 0] });
  expect(onFace(readPicture(paint)!, UP)).toMatchObject({ u: [1, 0, 0, 0] });
  const { u, v } = onFace(readPicture(paint)!, [0, -1, 0]);
  expect(readPicture(imagePaint('t1', u, v))).toMatchObject({ u: [1, 0, 0, 0], v: [0, 0, 1, 0] });
});

test.each([['#AA8844', true], ['img:t1;;1 0 0 0 0 1 0 0', true], ['img:t1;;1 0 0', false], ['img:t1;red;1 0 0 0 0 1 0 0', false], ['img:"><;;1 0 0 0 0 1 0 0', false], [7, false]])('%s is a paint: %s', (value, is) => {
  expect(isPaint(value)).toBe(is);
});
