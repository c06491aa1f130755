/*
 * Checks the lumber table's pure functions with worked sizes: stock lengths, stud choice, board
 * feet, and the spans behind joists and headers.
 */
import { expect, test } from 'vitest';
import { boardFeet, headerFor, LUMBER, SIZES, sizeFor, spanOf, stockLength, studSize } from './lumber';

// At 3100 mm the metric step gives ceil(3099.9 / 600) = 6, so 3600. The 2400.00008 case stays at
// 2400 only because a tenth of a millimetre is taken off first.
test.each([[3100, true, 3600], [1000, true, 2400], [2400.00008, true, 2400], [2743.2, false, 3048], [2438.4, false, 2438.4]] as const)('%d mm is cut from a stock length (metric %j) of %d', (length, metric, stock) =>
  expect(stockLength(length, metric)).toBeCloseTo(stock, 6));

test('a stud fills its layer, in the sizes of the project where they fit', () => {
  // 145 mm has no inch size within 2 mm, so the metric one is taken even in an inch project.
  expect([studSize(88.9, true), studSize(145, false), studSize(145, true), studSize(160, true)].map(({ name }) => name)).toEqual(['2x4', '45x145', '45x145', '45x145']);
});

test('board feet follow the name of a size', () => {
  expect(boardFeet('2x4', 2438.4)).toBeCloseTo(5.333, 3);
  expect(boardFeet('TJI 11-7/8', 2438.4)).toBe(0);
});

test('deeper joists reach further, and what nothing reaches over says so', () => {
  // tables of softwood joists at 16 inches give 15 to 16 feet for a 2x10
  expect(spanOf(LUMBER['2x10'], 406.4, 'floor')).toBeGreaterThan(4300);
  expect(spanOf(LUMBER['2x10'], 406.4, 'floor')).toBeLessThan(4900);
  expect(sizeFor(3000, 406.4, 'floor', false).size.d).toBeLessThan(sizeFor(4500, 406.4, 'floor', false).size.d);
  expect([sizeFor(9000, 400, 'floor', true).over, headerFor(5000, true).over, headerFor(1000, true).over]).toEqual([true, true, false]);
  expect(SIZES.every((name) => LUMBER[name].name === name)).toBe(true);
});
