/*
 * These tests feed the room programme helpers small lists whose sums can be checked by hand. They
 * follow the data's own path: pasted text to rows, rows to totals, rooms to floors, then the
 * footprint search and the fit of a rectangle in an outline.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { cleanProgram, parseProgram, programTotals, rectFits, stackRooms, studyOf } from './program';

const row = (name: string, area_m2: number, count = 1, ground = false) => ({ name, count, area_m2, ground });

test('a pasted list is read from a spreadsheet or with commas', () => {
  // The third comma starts a new cell, so the area is read as 12 and the 5 becomes a mark that
  // isn't the ground floor.
  expect(parseProgram('Room, Count, Area\nOffice, 4, 12,5\n\nShop\t1\t80\tGround floor')).toEqual([row('Office', 12, 4), row('Shop', 80, 1, true)]);
  expect(parseProgram('Office\t4\t12,5')).toEqual([row('Office', 12.5, 4)]);
});

test('rows out of bounds are skipped with a note', () => {
  const { rows, notes } = cleanProgram([row('A', 10, 0), row('B', 10, 1001), row('C', 0), row('D', 100_001), row('E', 10, 2.6), null]);
  expect([rows, notes.length]).toEqual([[row('E', 10, 3)], 5]);
  // An efficiency has to lie above 0.3, so 0.3 itself falls back to 0.75, and 60 / 0.75 = 80.
  expect(programTotals([row('A', 30, 2)], { efficiency: 0.3 })).toMatchObject({ net: 60, gross: 80, rooms: 2 });
  expect(programTotals([row('A', 31)], { efficiency: 0.31 }).gross).toBeCloseTo(100, 9);
});

test.each([
  ['the largest first', [row('a', 60), row('b', 50, 2), row('c', 40)], [['a', 'c'], ['b', 'b'], []]],
  ['the ground floor before all', [row('big', 90), row('shop', 30, 1, true)], [['shop'], ['big'], []]],
])('rooms are stacked with %s', (_, rows, floors) => expect(stackRooms(rows, 3, 100).stack.map(({ rooms }) => rooms.map(({ name }) => name))).toEqual(floors));

test('a rectangle fits against the edge, but not over a corner that bites into it', () => {
  const square: Point[] = [[0, 0], [10_000, 0], [10_000, 8000], [0, 8000]];
  expect(rectFits(square, 5000, 4000, 10_000, 8000, 0)).toHaveLength(4);
  expect(rectFits(square, 5000, 4000, 10_003, 8003, 0)).toBeNull();
  // The notch at 4800 to 4900 lies between the points probed on the top side, at 2750 and 5000, so
  // only the corner check finds it.
  const ell: Point[] = [[0, 0], [10_000, 0], [10_000, 8000], [4900, 8000], [4900, 7900], [4800, 7900], [4800, 8000], [0, 8000]];
  expect(rectFits(ell, 5000, 4000, 9000, 7990, 0)).toBeNull();
});

test('the smallest building takes every room', () => {
  const rows = [row('Shop', 120, 1, true), row('Office', 18, 12)];
  expect(studyOf(rows, 1, 0.75).footprint_m2).toBeCloseTo(336 / 0.75, 6);
  // The search starts at 168 m² a floor, where one office is left over, and ends four steps of 1%
  // later, near 174.8.
  const two = studyOf(rows, 2, 0.75);
  expect(two.stack.flatMap(({ rooms }) => rooms)).toHaveLength(13);
  expect(two.footprint_m2).toBeLessThan(1.1 * (336 / 2 / 0.75));
});
