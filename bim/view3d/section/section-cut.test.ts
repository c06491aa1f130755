/*
 * Checks the arithmetic of the section box without a viewer: typing a bound, placing a further
 * cell, and keeping a cut in place when the model's lowest corner or size changes.
 */
import { expect, test } from 'vitest';
import type { SectionBox } from './section';
import { besideBox, followOrigin, newCut, typedBound } from './section-cut';

const box = (x0: number, x1: number): SectionBox => ({ min: [x0, 0, 0], max: [x1, 8, 3] });

// The starting box runs from 2 to 6 in a model 10 long. Typing 7 as the low bound is first held to
// the partner's 6, then the high bound moves to 6.01 to keep the least thickness.
test.each<[string, 'from' | 'to', number, number, number, number]>([
  ['a bound is taken as typed', 'from', 3, 6, 3, 6],
  ['one typed past its partner pushes it ahead', 'from', 7, 6, 6, 6.01],
  ['the other way round too', 'to', 2, 1, 1.99, 2],
  ["at the model's end the typed side gives way", 'from', 10, 10, 9.99, 10],
  ['nothing leaves the model', 'to', 2, 99, 2, 10],
])('%s', (_, side, from, to, min, max) => {
  const typed = typedBound(box(2, 6), 0, side, from, to, 10);
  expect([typed.min[0], typed.max[0]]).toEqual([expect.closeTo(min), expect.closeTo(max)]);
});

test('a further cell stands half its width beside, on the side where the model goes on', () => {
  // Half of 4 fits on the right, giving 4 to 8. The second would reach 13, so it moves 3 left; the
  // third has only 1 to spare there.
  const [right, left, little] = [besideBox(box(2, 6), 10), besideBox(box(4, 10), 10), besideBox(box(1, 10), 10)].map(({ min, max }) => [min[0], max[0]]);
  expect([right, left, little]).toEqual([[4, 8], [1, 7], [0, 9]]);
});

test('the cut stays where it is when the model grows on its low side', () => {
  // The corner goes from 10 to 7, so figures counted from it grow by 3.
  const cut = { ...newCut('box'), box: box(2, 6), cells: [{ box: box(2, 6), tilt: {}, planes: [] }], origin: [10, 0, 0] as [number, number, number] };
  followOrigin(cut, [7, 0, 0], [13, 8, 3]);
  expect([cut.box, cut.cells[0].box]).toEqual([box(5, 9), box(5, 9)]);
  const side = { ...newCut('side'), offset: 4, origin: [10, 0, 0] as [number, number, number] };
  followOrigin(side, [7, 0, 0], [13, 8, 3]);
  expect(side.offset).toBe(7);
});

test('a box round the whole model grows with it, one round a part of it stays', () => {
  const cells = [box(0, 10), box(0, 6)].map((each) => ({ box: each, tilt: {}, planes: [] }));
  // Only the first cell reaches both ends on every axis, so it takes the new size; the other just
  // moves by 3 and keeps its height.
  const cut = { ...newCut('box'), box: box(0, 10), cells, origin: [10, 0, 0] as [number, number, number], size: [10, 8, 3] as [number, number, number] };
  followOrigin(cut, [7, 0, 0], [15, 8, 4]);
  expect([cut.box, ...cut.cells.map((cell) => cell.box)]).toEqual([{ min: [0, 0, 0], max: [15, 8, 4] }, { min: [0, 0, 0], max: [15, 8, 4] }, box(3, 9)]);
});
