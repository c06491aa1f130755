/*
 * Checks motions by what they do to sample points and to the direction 0, and array builders by
 * the list of copies they return. Aligning and distributing are checked as shifts keyed by guid,
 * so an element that stays put must be absent from the result.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { alignMoves, distributeMoves } from '../../edit/transform/align';
import { linearCopies, linearFit, radialCopies, reflection, rotation, scaling, type Motion } from './motions';

const box = (guid: string, x0: number, x1: number, y0 = 0, y1 = 10) => ({ guid, box: { x0, x1, y0, y1 } });
/**
 * Rounding hides float noise, and `|| 0` turns -0 into 0, which toEqual would tell apart.
 */
const near = ([x, y]: Point) => [Math.round(x * 1e6) / 1e6 || 0, Math.round(y * 1e6) / 1e6 || 0];
const turns = (motions: Motion[]) => motions.map(({ ang }) => Math.round(ang(0) * 1000) / 1000);

// The first item is never listed: a full circle steps 360 / 4 = 90, half a circle 180 / 3 = 60.
test.each([
  ['a full circle', 4, 360, [90, 180, 270]],
  ['clockwise', 4, -360, [-90, -180, -270]],
  ['half a circle ends on its last item', 4, 180, [60, 120, 180]],
  ['more than a circle is one', 4, 720, [90, 180, 270]],
  ['one item needs no copy', 1, 360, []],
])('radial copies: %s', (_, count, fill, expected) => {
  expect(turns(radialCopies([0, 0], count, fill))).toEqual(expected);
});

test('linear copies stand a step apart, or fill a span', () => {
  const at = (motions: Motion[]) => motions.map(({ pt }) => near(pt([5, 5])));
  expect(at(linearCopies([100, 0], 3))).toEqual([[105, 5], [205, 5]]);
  // Three items leave two gaps, so the step is [50, 10].
  expect(at(linearFit([100, 20], 3))).toEqual([[55, 15], [105, 25]]);
});

test('a mirror, a turn and a scale of one point and one direction', () => {
  const mirror = reflection([0, 0], [10, 10]);
  expect(near(mirror.pt([3, 1]))).toEqual([1, 3]);
  // The axis lies at 45°, so direction 0 becomes 2 * 45 - 0.
  expect(mirror.ang(0)).toBeCloseTo(90);
  expect(near(rotation([10, 0], 90).pt([20, 0]))).toEqual([10, 10]);
  expect(near(scaling([10, 0], 2.5).pt([20, 4]))).toEqual([35, 10]);
  expect(() => reflection([1, 1], [1, 1])).toThrow('model.mirror.err.axis');
  for (const k of [0, -1, NaN, Infinity]) expect(() => scaling([0, 0], k)).toThrow('model.scale.err.factor');
});

test('aligning moves only what is not there yet', () => {
  const list = [box('a', 0, 10), box('b', 100, 150, 5, 40), box('c', 250, 260, 0, 20)];
  expect([...alignMoves(list)]).toEqual([['b', [-100, 0]], ['c', [-250, 0]]]);
  // The top of c is 20: a rises from 10, b sinks from 40.
  expect([...alignMoves(list, { side: 'top', to: 'last' })]).toEqual([['a', [0, 10]], ['b', [0, -20]]]);
  expect([...alignMoves(list.slice(0, 1), { side: 'center', to: 'point', point: [50, 0] })]).toEqual([['a', [45, 0]]]);
  expect(alignMoves(list, { to: 'point' }).size).toBe(0);
});

test('distributing by gaps and by middles keeps the outer two', () => {
  // The 300 between a and c less b's 50 leaves two gaps of 125, so b starts at 225. The list
  // needn't come in order.
  expect([...distributeMoves([box('a', 0, 100), box('c', 400, 500), box('b', 150, 200)])]).toEqual([['b', [75, 0]]]);
  expect([...distributeMoves([box('a', -5, 5), box('b', 5, 15), box('c', 95, 105)], { mode: 'centers' })]).toEqual([['b', [40, 0]]]);
  expect(distributeMoves([box('a', 0, 1), box('b', 5, 6)]).size).toBe(0);
});
