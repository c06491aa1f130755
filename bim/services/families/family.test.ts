/*
 * Checks the geometry of products with bare ports and bodies, without a model. The cases sit close
 * to the limits of inlineFrame and sizeFits, while placeInline and planHull are checked by points
 * worked out by hand.
 */
import { expect, test } from 'vitest';
import type { Vector } from '../../../base/plane-frame';
import { sectionOf } from '../runs/run';
import { RUN_DEFAULTS } from '../runs/store';
import { inlineFrame, placeInline, planHull, sizeFits, type FamilyPort } from './family';

const port = (name: string, x: number, axis: Vector, more: Partial<FamilyPort> = {}): FamilyPort => ({ name, kind: 'pipe', system: 'cw', direction: 'in', shape: 'round', size: 60.3, nominal: '', x, y: 0, z: 0, axis, ...more });
/**
 * A unit vector turned away from the x axis within the horizontal plane.
 */
const lean = (degrees: number): Vector => [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180), 0];
const A = port('a', 0, [-1, 0, 0]);

// A number is the expected length, a string the expected refusal. The cosine of 2.9° is 0.9987 and
// that of 3.1° is 0.9985, on either side of the 0.9986 that is asked for.
test.each<[string, FamilyPort[], string | number]>([
  ['two opposite connections', [A, port('b', 200, [1, 0, 0])], 200],
  ['one that leans by 2.9°', [A, port('b', 200, lean(2.9))], 200],
  ['one that leans by 3.1°', [A, port('b', 200, lean(3.1))], 'mep.oem.err.inline'],
  ['three connections', [A, A, A], 'mep.oem.err.twoports'],
  ['a pipe and a duct', [A, port('b', 200, [1, 0, 0], { kind: 'duct' })], 'mep.oem.err.samekind'],
  ['connections half a millimetre apart', [A, port('b', 0.5, [1, 0, 0])], 'mep.oem.err.apart'],
])('in a run: %s', (_, ports, expected) => {
  const frame = inlineFrame({ ports });
  expect(frame.ok ? frame.L : frame.error).toBe(expected);
});

test('a product turns with its run, also upwards', () => {
  const ports = [A, port('b', 200, [1, 0, 0])];
  // The `|| 0` turns -0 into 0, which toEqual would tell apart.
  const round = (p: Vector) => p.map((value) => Math.round(value) || 0);
  expect(round(placeInline({ ports }, [10, 20, 30], [0, 1, 0])!.map([200, 0, 50]))).toEqual([10, 220, 80]);
  // A rising run is parallel to the default up, so the product's top turns to x and its 50 of
  // height appears there.
  expect(round(placeInline({ ports }, [0, 0, 0], [0, 0, 1])!.map([200, 0, 50]))).toEqual([50, 0, 200]);
});

test('sizes fit by their name or their diameter', () => {
  const two = sectionOf({ ...RUN_DEFAULTS, mat: 'steel', cls: '40', size: '2' })!;
  const square = sectionOf({ ...RUN_DEFAULTS, kind: 'duct', system: 'supply', shape: 'rect', w: 300, h: 300 })!;
  // The second port passes by its name despite a diameter of 99; the third has no name and is more
  // than 1 mm off.
  expect([sizeFits({ ports: [A] }, two).ok, sizeFits({ ports: [{ ...A, size: 99, nominal: '2' }] }, two).ok, sizeFits({ ports: [{ ...A, size: 62 }] }, two).ok]).toEqual([true, true, false]);
  // The measures agree, but a round connection does not fit a rectangular duct.
  expect(sizeFits({ ports: [{ ...A, kind: 'duct', size: 300 }] }, square).ok).toBe(false);
});

test('the outline from above has its corners only', () => {
  // [50, 0] lies on an edge and [50, 50] inside, so both go; the heights play no part.
  expect(planHull({ positions: [0, 0, 0, 100, 0, 0, 50, 0, 9, 100, 100, 0, 0, 100, 5, 50, 50, 0], indices: [] })).toEqual([[0, 0], [100, 0], [100, 100], [0, 100]]);
  // Two of the points coincide from above, which leaves two and no area.
  expect(planHull({ positions: [0, 0, 0, 0, 0, 9, 5, 5, 5], indices: [] })).toHaveLength(2);
});
