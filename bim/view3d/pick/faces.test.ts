/*
 * Checks which triangles `flatFace` joins to the one it starts from, using the summed area as the
 * measure.
 */
import { expect, test } from 'vitest';
import type { ModelBatch } from '../../model/types';
import { flatFace } from './faces';

/// One element of triangles on the ground, each given by its corners [x, z].
function ground(...tris: [number, number][][]): ModelBatch {
  // Every triangle gets its own three vertices, so neighbours share no index and can only be
  // matched by position.
  const positions = Float32Array.from(tris.flat().flatMap(([x, z]) => [x, 0, z]));
  const one = (value: number) => Uint32Array.of(value);
  const elems = { ids: one(1), t0: one(0), tn: one(tris.length), v0: one(0), vn: one(tris.length * 3) };
  return { positions, indices: Uint32Array.from({ length: tris.length * 3 }, (_, i) => i), elems } as Partial<ModelBatch> as ModelBatch;
}

test.each<[string, [number, number][][], number]>([
  ['triangles with a side in common are one face', [[[0, 0], [2, 0], [2, 2]], [[0, 0], [2, 2], [0, 2]]], 4],
  ['also where one side meets two shorter ones', [[[0, 0], [2, 0], [0, 2]], [[2, 0], [1, 1], [2, 2]], [[1, 1], [0, 2], [2, 2]]], 4],
  ['triangles that only touch with a corner are two', [[[0, 0], [2, 0], [2, 2]], [[0, 0], [-2, 0], [-2, -2]]], 2],
])('%s', (_, tris, area) => {
  // The first triangle always has area 2, so 4 means that the rest were joined and 2 that it
  // stayed alone.
  expect(flatFace(ground(...tris), 0, 0).area).toBeCloseTo(area);
});
