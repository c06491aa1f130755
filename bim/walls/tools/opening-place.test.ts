/*
 * Checks that where two walls meet in a T, `wallAt` gives the same answer whichever wall comes
 * first in the list.
 */
import { expect, test } from 'vitest';
import type { Wall } from '../wall';
import { wallAt } from './opening-place';

const wall = (guid: string, a: [number, number], b: [number, number]): Wall =>
  ({ guid, a, b, bulge: 0, t: 200, len: Math.hypot(b[0] - a[0], b[1] - a[1]) }) as Wall;

test('where a wall ends on another, a click in the body of that other one means that one', () => {
  const ends = wall('ends', [2000, 2000], [2000, 0]);
  const goesOn = wall('goes on', [0, 0], [5000, 0]);
  for (const walls of [[ends, goesOn], [goesOn, ends]]) {
    // The point is in both bodies, but 50 from the end of one wall and 2050 from that of the
    // other.
    expect(wallAt([2050, 50], walls, 10)?.wall.guid).toBe('goes on');
    expect(wallAt([2050, 500], walls, 10)?.wall.guid).toBe('ends');
  }
});
