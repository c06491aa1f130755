/*
 * Measures one box with known sides at four angles, placed away from the origin, so that a result
 * that leaned on the axes or on the position would show.
 */
import { expect, test } from 'vitest';
import type { ModelBatch } from '../../model/types';
import { shapeSizes } from './shapes';

/// A box, turned about its upright axis.
function box(width: number, height: number, depth: number, turn: number, key: number): ModelBatch {
  const corners = [0, 1, 2, 3, 4, 5, 6, 7].flatMap((i) => {
    const [x, y, z] = [i & 1 ? width : 0, i & 2 ? height : 0, i & 4 ? depth : 0];
    return [100 + x * Math.cos(turn) + z * Math.sin(turn), y, 50 - x * Math.sin(turn) + z * Math.cos(turn)];
  });
  const faces = [[0, 2, 3, 1], [4, 5, 7, 6], [0, 1, 5, 4], [2, 6, 7, 3], [0, 4, 6, 2], [1, 3, 7, 5]];
  // Both triangles of a face run the way that points their normal outward, so the top counts and
  // the bottom does not.
  const indices = faces.flatMap(([a, b, c, d]) => [a, b, c, a, c, d]);
  return { positions: new Float32Array(corners), indices: new Uint32Array(indices), triIds: new Uint32Array(12).fill(key) } as unknown as ModelBatch;
}

test('a wall that stands askew has its length times its height on each side', () => {
  for (const turn of [0, 0.4, 1.2, 2.5]) {
    const size = shapeSizes([box(5, 2.5, 0.3, turn, 7)]).get(7)!;
    // The two long sides add up to 25 and are halved.
    expect(size.side).toBeCloseTo(12.5, 2);
    expect(size.top).toBeCloseTo(1.5, 2);
    expect(size.volume).toBeCloseTo(3.75, 2);
  }
});
