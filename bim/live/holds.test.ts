/*
 * Checks which lines of a sample house are held along with its walls.
 */
import { expect, test } from 'vitest';
import { HOUSE, openIfc } from '../write/sample-model';
import { ownLines } from './holds';

test('an element has its placement and shape to itself, and nothing that others share', async () => {
  const { api, mid } = await openIfc(HOUSE);
  const file = api.file(mid);
  const own = (...ids: number[]) => ownLines(file, ids).sort((a, b) => a - b);
  // the profile belongs to both walls, and the property set, too
  expect(own(30)).toEqual([25, 26, 27, 28, 30]);
  // With both walls held, no outside user keeps the shared lines back.
  expect(own(30, 35)).toEqual([20, 21, 22, 23, 24, 25, 26, 27, 28, 30, 31, 32, 33, 34, 35, 50, 51, 52, 53, 54, 55]);
  // Unsorted, since order counts: the elements go in before their lines.
  expect(ownLines(file, [30, 35], 3)).toEqual([30, 35, 28]);
});
