/*
 * Checks that a contour is cut where it enters a building outline and goes on where it leaves,
 * with coordinates rounded so that the crossings need not be exact.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { outside } from './ground-here-ui';

const house: Point[] = [[0, 0], [10, 0], [10, 10], [0, 10]];
const shed: Point[] = [[20, 0], [24, 0], [24, 10], [20, 10]];

// At y = 5 the line crosses the house from 0 to 10 and the shed from 20 to 24, which leaves three
// pieces.
test.each<[string, Point[], Point[][]]>([
  ['beside', [[-5, 20], [30, 20]], [[[-5, 20], [30, 20]]]],
  ['beside, through a measured point', [[-5, 20], [0, 20], [0, 20], [30, 20]], [[[-5, 20], [0, 20], [0, 20], [30, 20]]]],
  ['through both in one piece', [[-5, 5], [30, 5]], [[[-5, 5], [0, 5]], [[10, 5], [20, 5]], [[24, 5], [30, 5]]]],
  ['with a corner indoors', [[-5, 5], [5, 5], [5, 15], [6, 15]], [[[-5, 5], [0, 5]], [[5, 10], [5, 15], [6, 15]]]],
  ['from indoors', [[2, 2], [3, 2], [15, 2]], [[[10, 2], [15, 2]]]],
  ['indoors', [[2, 2], [3, 2], [3, 4]], []],
])('a contour ends at the walls: %s', (_, line, shown) => expect(outside([house, shed], line).map((part) => part.map((p) => p.map(Math.round)))).toEqual(shown));
