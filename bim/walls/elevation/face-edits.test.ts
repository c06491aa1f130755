/*
 * Checks the arithmetic behind dragging in a wall's side view, with plain numbers and no dialog.
 * One group of cases edits a profile line point by point; the other turns pointer places into
 * opening boxes and picks the roof, ceiling or floor under the pointer. All lengths are in mm, and
 * the expected values show places being rounded to 10 mm and held within the wall.
 */
import { expect, test } from 'vitest';
import type { ProfilePoint } from '../wall';
import { addPoint, movePoint, removePoint } from './face-edits';
import { dragOpening, faceOf, openingFromRect, pickTarget } from './wall-view';

const gable: ProfilePoint[] = [[0, 2500], [2000, 4000], [4000, 2500]];

// Station 5000 is cut to 3990, 10 short of the last point. An end takes only the new height, so
// 800 is ignored and 2604 becomes 2600. A new point at 1996 rounds to 2000, where one already
// stands, so the line comes back unchanged.
test('points of a profile stay in order, and its ends at the ends of the wall', () => {
  expect(movePoint(gable, 1, [5000, 3333])).toEqual([[0, 2500], [3990, 3330], [4000, 2500]]);
  expect(movePoint(gable, 0, [800, 2604])).toEqual([[0, 2600], [2000, 4000], [4000, 2500]]);
  expect(addPoint(gable, [1003, 3000])).toEqual([[0, 2500], [1000, 3000], [2000, 4000], [4000, 2500]]);
  expect(addPoint(gable, [1996, 3000])).toEqual(gable);
  expect([removePoint(gable, 1), removePoint(gable, 0), removePoint([gable[0], gable[2]], 1)]).toEqual([[gable[0], gable[2]], null, null]);
});

/**
 * The base offset of 100 is the lowest sill the drags below can reach, since heights in the view
 * do not start at the wall's base.
 */
const wall = { guid: 'w', len: 4000, baseOffset: 100 };
const box = { offset: 1000, width: 1000, sill: 1000, height: 1200 };
// The side that is not dragged stays put: with "nw" the right side remains at 2000, so a left side
// at 700 gives a width of 1300. With "s" the top remains at 2200, so a sill of 100 gives a height
// of 2100.
test.each([
  ['move', [9000, -3000], { offset: 3000, width: 1000, sill: 100, height: 1200 }],
  ['e', [0, 0], { offset: 1000, width: 50, sill: 1000, height: 1200 }],
  ['e', [9000, 0], { offset: 1000, width: 3000, sill: 1000, height: 1200 }],
  ['nw', [696, 2396], { offset: 700, width: 1300, sill: 1000, height: 1400 }],
  ['s', [0, -2000], { offset: 1000, width: 1000, sill: 100, height: 2100 }],
] as const)('an opening dragged by %s to %j', (handle, to, expected) => {
  expect(dragOpening(faceOf(wall), wall, box, handle, [...to], [0, 0])).toEqual(expected);
});

test('a window that is made higher keeps its width', () => {
  const window = { offset: 1001.6, width: 914.4, sill: 914.4, height: 1219.2 };
  expect(dragOpening(faceOf(wall), wall, window, 'n', [0, 2400])).toEqual({ ...window, height: 2400 - 914.4 });
});

test('a rectangle on a wall is an opening, and a target is found by its box', () => {
  expect(openingFromRect(faceOf(wall), wall, [4203, 2104], [2996, 96])).toEqual({ wall: 'w', offset: 3000, width: 1000, sill: 100, height: 2000 });
  const target = (guid: string, y0: number, y1: number, top: boolean) => ({ guid, kind: 'roof' as const, label: '', top, base: !top, x0: 0, x1: 4000, y0, y1 });
  const targets = [target('roof', 2500, 5000, true), target('ceiling', 2600, 2700, true), target('floor', -200, 0, false)];
  const at = (y: number, which: 'top' | 'base') => pickTarget(targets, [2000, y], which, 50)?.guid;
  expect([at(2650, 'top'), at(4000, 'top'), at(-40, 'base'), at(-40, 'top')]).toEqual(['ceiling', 'roof', 'floor', undefined]);
});
