/*
 * Checks in a narrow room, 2000 by 7000 mm, when `freeSpot` leaves a name in the middle and when
 * it moves it.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { freeSpot } from './room-names';

const poly: Point[] = [[0, 0], [2000, 0], [2000, 7000], [0, 7000]];
const room = { poly, at: [1000, 3500] as Point };
/// Treads from one height to another.
const stair = (from: number, to: number) => Array.from({ length: 12 }, (_, i) => from + ((to - from) * i) / 11).flatMap((y) => [0, y, 1200, y]);

test("a room's name keeps to the middle unless something is drawn there", () => {
  expect(freeSpot(room, [])).toEqual(room.at);
  expect(freeSpot(room, [stair(0, 2000)])).toEqual(room.at);
  // Treads 318 mm apart cover the middle, too tight for a name. The space below and above ties at
  // five free cells, so the nearer, below, wins.
  const [x, y] = freeSpot(room, [stair(2000, 5500)]);
  expect(x).toBeGreaterThan(400);
  expect(x).toBeLessThan(1600);
  expect(y).toBeGreaterThan(400);
  expect(y).toBeLessThan(1600);
  // nowhere is better than the middle
  expect(freeSpot(room, [[...stair(0, 7000), ...stair(0, 7000).map((v, i) => (i % 2 ? v : v + 800))]])).toEqual(room.at);
});
