/*
 * Checks the arithmetic of the exploded view on small hand-made storeys and boxes: steps, default
 * gap, offsets, and how a batch falls into pieces. Both builders number their items in argument
 * order, so results can be matched to the input by position.
 */
import { expect, test } from 'vitest';
import type { ModelBatch } from '../../model/types';
import { defaultGap, explodeOffset, splitForExplode, storeySteps } from './explode';

const storeys = (...elevations: number[]) => elevations.map((elevation, id) => ({ id, elevation }));

test('storeys count from the ground floor', () => {
  // Where no storey reaches the ground, the highest one counts as step 0: -6 and -3 give -1 and 0.
  for (const [elevations, steps] of [[[-3, 0, 3.2], [-1, 0, 1]], [[-6, -3], [-1, 0]], [[3, 0], [1, 0]], [[], []]]) {
    expect([...storeySteps(storeys(...elevations))].sort(([a], [b]) => a - b).map(([, step]) => step)).toEqual(steps);
  }
});

test('the gap is the usual storey height, within bounds', () => {
  // A height of 0.3 is too small to count, which leaves 3.2; 40 is capped at 20; of 3, 3, 4, 4 the
  // upper middle one wins.
  for (const [elevations, gap] of [[[0, 0.3, 3.5], 3.2], [[0], 3], [[0, 40], 20], [[0, 3, 7, 10, 14], 4]] as const) expect(defaultGap(storeys(...elevations))).toBe(gap);
});

test('storeys rise by their steps, the roof above them all, outer walls only when asked', () => {
  const half = { pct: 50, gap: 3, wallOut: 4 };
  expect(explodeOffset(2, '', 2, half)).toEqual([0, 3, 0]);
  // The roof goes one step above the top storey: (2 + 1) * 3 * 0.5 = 4.5.
  expect(explodeOffset(2, 'roof', 2, half)).toEqual([0, 4.5, 0]);
  expect(explodeOffset(1, 'x-', 2, half)).toEqual([0, 1.5, 0]);
  expect(explodeOffset(1, 'x-', 2, { ...half, walls: true })).toEqual([-2, 1.5, 0]);
  expect(explodeOffset(1, 'z+', 2, { ...half, walls: true, pct: 0 })).toEqual([0, 0, 0]);
});

/// Boxes as pairs of corners, each drawn as two triangles over its own four vertices.
function batch(...boxes: [number, number, number, number][]): ModelBatch {
  const positions = new Float32Array(boxes.flatMap(([x0, z0, x1, z1]) => [x0, 0, z0, x1, 0, z0, x1, 3, z1, x0, 3, z1]));
  const indices = new Uint32Array(boxes.flatMap((_, at) => [0, 1, 2, 0, 2, 3].map((i) => i + at * 4)));
  const of = (value: (at: number) => number) => Uint32Array.from(boxes, (_, at) => value(at));
  const elems = { ids: of((at) => 100 + at), t0: of((at) => at * 2), tn: of(() => 2), v0: of((at) => at * 4), vn: of(() => 4) };
  return { storey: 1, space: false, color: [1, 1, 1, 1], positions, normals: positions.slice(), indices, triIds: Uint32Array.from(boxes.flatMap((_, at) => [100 + at, 100 + at])), elems };
}

test('a batch is cut by the sides that its walls stand on', () => {
  const walls = batch([0, 0, 0.3, 8], [4, 1, 4.1, 7], [9.7, 0, 10, 8], [0, 0, 10, 0.3]);
  const classes = new Map(Array.from({ length: 4 }, (_, at) => [at, 'IfcWall'] as const));
  // The walls span x 0 to 10 and z 0 to 8. The second is thin but stands 4 m from the nearest
  // edge, so it gets no side.
  const pieces = splitForExplode([walls], classes, 100);
  expect(pieces.map((each) => ['part' in each && each.part, [...each.elems.ids]])).toEqual([['x-', [100]], ['', [101]], ['x+', [102]], ['z-', [103]]]);
  const [, , right] = pieces;
  // In the batch these indices began at 8; each piece counts its vertices from 0 again.
  expect([...right.indices]).toEqual([0, 1, 2, 0, 2, 3]);
  expect([...right.positions.subarray(0, 3)].map((value) => Math.round(value * 10) / 10)).toEqual([9.7, 0, 0]);
  expect([...right.triIds]).toEqual([102, 102]);
  // without walls there are no sides
  expect(splitForExplode([walls], new Map([[0, 'IfcWindow']]), 100)).toEqual([walls]);
});
