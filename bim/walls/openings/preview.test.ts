/*
 * Pins which kind of zone each door or window type gets, and which zone an arrow key reaches.
 */
import { expect, test } from 'vitest';
import { openingType } from './opening-types';
import { neighbour, zoneKind } from './preview';

test.each([
  ['door-single', 'swing'], ['door-sidelites', 'swing'], ['door-double', 'face'], ['door-pocket', 'slide'], ['door-garage', 'face'], ['win-casement', 'casement'], ['win-fixed', 'face'],
])('%s is turned by %s', (key, kind) => {
  expect([openingType(key)?.key, zoneKind(openingType(key))]).toEqual([key, kind]);
});

test('arrow keys go to the nearest zone that way', () => {
  const zones = ([['o', 0, 0], ['e', 10, 0], ['ne', 10, 10], ['w', -10, 0]] as const).map(([id, x, y]) => ({ id, box: [x, y, x, y] as [number, number, number, number] }));
  // Sideways distance counts double: going right, e scores 10 and ne 30. Nothing lies below o, so
  // down stays there.
  expect(['right', 'up', 'down', 'left'].map((way) => neighbour(zones, 'o', way))).toEqual(['e', 'ne', 'o', 'w']);
});
