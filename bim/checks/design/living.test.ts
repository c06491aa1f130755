/*
 * Tries tightWay on a room of 4 by 3 m with doors near opposite corners, and on a narrow one. Each
 * case compares the width that is left and the pieces named for it.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import type { FitPiece } from '../fit/fit-check';
import { tightWay } from './living';

const room = { poly: [[0, 0], [4000, 0], [4000, 3000], [0, 3000]] as Point[], holes: [] };
const piece = (label: string, x: number, y: number, w: number, d: number, h = 800): FitPiece => ({ id: label, label, x, y, w, d, h, rot: 0 });
const [front, back] = [{ label: 'front', p: [600, -100] as Point, w: 900, h: 2100 }, { label: 'back', p: [3400, 3100] as Point, w: 900, h: 2100 }];
/**
 * Widths depend on the cells of the grid, so they are rounded to 50 mm before comparing.
 */
const tight = (pieces: FitPiece[], doors = [front, back], limit = 600) => {
  const found = tightWay(room, doors, pieces, limit);
  return found && [Math.round(found.width / 50) * 50, ...found.by.map(({ label }) => label)];
};

test('furniture that leaves too little room to walk', () => {
  expect(tight([piece('Bed', 2000, 2000, 1600, 2000)])).toBeNull();
  // 400 mm between the two
  expect(tight([piece('Shelf', 900, 1500, 1800, 300), piece('Sofa', 3100, 1500, 1800, 800)])).toEqual([400, 'Shelf', 'Sofa']);
  // A way exactly as wide as the limit is enough.
  expect(tight([piece('Shelf', 900, 1500, 1800, 300), piece('Sofa', 3100, 1500, 1800, 800)], undefined, 400)).toBeNull();
  // nothing gets through a wall of cupboards; a rug and a chair are no hindrance
  expect(tight([piece('Cupboards', 2000, 1500, 4000, 600)])?.[0]).toBe(0);
  expect(tight([piece('Rug', 2000, 1500, 4000, 600, 10), piece('Chair', 600, 400, 500, 500)])).toBeNull();
  // With a single door, the way measured leads to where the room is widest.
  expect(tight([piece('Chest', 600, 500, 1200, 900)], [front])?.slice(1)).toEqual(['Chest']);
});

test('a narrow room is no fault of its furniture', () => {
  // Empty, the room is only 500 mm deep, already under the 600 wanted, so the bin is not blamed.
  const narrow = { poly: [[0, 0], [4000, 0], [4000, 500], [0, 500]] as Point[], holes: [] };
  expect(tightWay(narrow, [{ ...front, p: [-100, 250] }, { ...back, p: [4100, 250] }], [piece('Bin', 3980, 480, 40, 40)], 600)).toBeNull();
});
