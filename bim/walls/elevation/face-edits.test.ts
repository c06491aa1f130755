import { expect, test } from 'vitest';
import type { ProfilePoint } from '../wall';
import { addPoint, dragBox, movePoint, removePoint } from './face-edits';

const gable: ProfilePoint[] = [[0, 2500], [2000, 4000], [4000, 2500]];

test('points of a profile stay in order, and its ends at the ends of the wall', () => {
  expect(movePoint(gable, 1, [5000, 3333])).toEqual([[0, 2500], [3990, 3330], [4000, 2500]]);
  expect(movePoint(gable, 0, [800, 2604])).toEqual([[0, 2600], [2000, 4000], [4000, 2500]]);
  expect(addPoint(gable, [1003, 3000])).toEqual([[0, 2500], [1000, 3000], [2000, 4000], [4000, 2500]]);
  expect(addPoint(gable, [1996, 3000])).toEqual(gable);
  expect([removePoint(gable, 1), removePoint(gable, 0), removePoint([gable[0], gable[2]], 1)]).toEqual([[gable[0], gable[2]], null, null]);
});

test.each([
  ['move', [9000, -3000], { offset: 3000, width: 1000, sill: 0, height: 1200 }],
  ['e', [-2000, 0], { offset: 1000, width: 50, sill: 900, height: 1200 }],
  ['e', [9000, 0], { offset: 1000, width: 3000, sill: 900, height: 1200 }],
  ['nw', [-304, 196], { offset: 700, width: 1300, sill: 900, height: 1400 }],
  ['s', [0, -2000], { offset: 1000, width: 1000, sill: 0, height: 2100 }],
] as const)('an opening dragged by %s %j', (handle, by, expected) => {
  expect(dragBox({ offset: 1000, width: 1000, sill: 900, height: 1200 }, handle, [...by], 4000)).toEqual(expected);
});
