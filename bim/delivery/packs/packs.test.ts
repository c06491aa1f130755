/*
 * Runs changedKinds on two small sets of prints, where one wall has moved, another is new, a door
 * is gone, and an unchanged slab must not be listed at all.
 */
import { expect, test } from 'vitest';
import type { Print } from '../../sheets/history';
import { changedKinds } from './pack-fields';

test('what changed since an issue is told by kinds of elements', () => {
  const print = (c: string, p = 'a', g = 'b'): Print => ({ c, p, g, s: 'x' });
  const then = new Map([['1', print('IfcWall')], ['2', print('IfcWall')], ['3', print('IfcDoor')], ['4', print('IfcSlab')]]);
  const now = new Map([['1', print('IfcWall', 'a', 'moved')], ['2', print('IfcWall')], ['4', print('IfcSlab')], ['5', print('IfcWall')]]);
  expect(changedKinds(then, now)).toEqual([{ cls: 'IfcDoor', counts: [0, 0, 1] }, { cls: 'IfcWall', counts: [1, 1, 0] }]);
});
