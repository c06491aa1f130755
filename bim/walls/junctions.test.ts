/*
 * Checks how much of a wall's length its neighbours cover, with the wall itself in the list, as
 * callers may pass it.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { coveredLength } from './junctions';

const wall = (a: Point, b: Point, t = 200) => ({ a, b, t, bulge: 0 });

// Half the other wall's thickness counts at each end: 300 / 2 + 200 / 2 = 250 between two. At 45
// degrees, 100 is divided by the sine.
test.each([
  ['round a corner', wall([0, 0], [5000, 0]), [wall([0, 0], [0, 4000], 300)], 150],
  ['between two walls', wall([0, 0], [5000, 0]), [wall([0, -2000], [0, 2000], 300), wall([5000, 0], [5000, 3000])], 250],
  ['that another one runs up to', wall([0, 0], [5000, 0]), [wall([2000, 0], [2000, 3000])], 0],
  ['that ends at a face', wall([150, 0], [5000, 0]), [wall([0, -2000], [0, 2000], 300)], 0],
  ['that goes on in line', wall([0, 0], [5000, 0]), [wall([5000, 0], [8000, 0])], 0],
  ['at half a right angle', wall([0, 0], [5000, 0]), [wall([0, 0], [3000, 3000])], 100 * Math.SQRT2],
])('a wall %s', (_, one, others, covered) => expect(coveredLength(one, [one, ...others])).toBeCloseTo(covered, 6));
