/*
 * Checks the line that `pointsOf` makes from clicked corners, one situation to a row. Each row
 * gives its title, the corners, the slope and the points expected, in millimetres. The corners are
 * loose unless a row adds a connection, and one call with a fixed lead serves them all.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import type { Vector } from '../../../base/plane-frame';
import { pointsOf, type Corner } from './drawn-line';

/**
 * `z` is the height of the leg that leads to the corner, so the second corner's differing height
 * puts a riser at the first.
 */
const corner = (p: Point, z: number, more: Partial<Corner> = {}): Corner => ({ p, z, tie: null, ...more });
const port = (p: Vector, axis: Vector): Partial<Corner> => ({ port: { p, axis } });

test.each<[string, Corner[], number, Vector[]]>([
  ['two corners', [corner([0, 0], 2600), corner([1000, 0], 2600)], 0, [[0, 0, 2600], [1000, 0, 2600]]],
  ['a riser where the height changes', [corner([0, 0], 2600), corner([1000, 0], 500)], 0, [[0, 0, 2600], [0, 0, 500], [1000, 0, 500]]],
  ['straight out of a connection', [corner([0, 0], 100, port([0, 0, 100], [1, 0, 0])), corner([1000, 0], 100)], 0, [[0, 0, 100], [1000, 0, 100]]],
  ['out of a connection before it turns', [corner([0, 0], 100, port([0, 0, 100], [1, 0, 0])), corner([0, 1000], 100)], 0, [[0, 0, 100], [80, 0, 100], [80, 1000, 100]]],
  ['up from a connection that faces up', [corner([0, 0], 2600, port([0, 0, 1400], [0, 0, 1])), corner([1000, 0], 2600)], 0, [[0, 0, 1400], [0, 0, 2600], [1000, 0, 2600]]],
  ['clear of a connection that faces up', [corner([0, 0], 300, port([0, 0, 1400], [0, 0, 1])), corner([1000, 0], 300)], 0, [[0, 0, 1400], [0, 0, 1480], [1000, 0, 1480]]],
  ['down to a diffuser', [corner([0, 0], 2900), corner([1000, 0], 2900, port([1000, 0, 2600], [0, 0, 1]))], 0, [[0, 0, 2900], [1000, 0, 2900], [1000, 0, 2600]]],
  ['into a connection at another height', [corner([0, 0], 2600), corner([1000, 0], 2600, port([1000, 0, 600], [-1, 0, 0]))], 0, [[0, 0, 2600], [920, 0, 2600], [920, 0, 600], [1000, 0, 600]]],
  ['a loose drain begins so high that it falls to its connection', [corner([0, 0], 0), corner([1000, 0], 0, port([1000, 0, -200], [-1, 0, 0]))], 0.02, [[0, 0, -180], [1000, 0, -180]]],
])('%s', (_, corners, slope, points) => {
  // The lead of 80 explains 80, 920 and 1480 in the rows: 0 + 80, 1000 − 80 and 1400 + 80. In the
  // last row a slope of 0.02 over 1000 is 20, which lifts −200 to −180.
  const found = pointsOf(corners, slope, 80);
  expect(found.map((p) => p.map(Math.round))).toEqual(points);
});
