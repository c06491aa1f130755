/*
 * Checks on one batch of separate boxes that picking and slicing give known results. Rays go
 * through hitBatch twice, with a MeshBVH and without, and both ways must agree on element and
 * distance. Planes go through sliceBatch, whose segments are counted and whose filled area is
 * summed from its triangles. The batch is shared by the tests, so none of them may change it.
 */
import { BufferAttribute, BufferGeometry, Vector3 } from 'three';
import { MeshBVH } from 'three-mesh-bvh';
import { expect, test } from 'vitest';
import { boxes, modelOf } from '../../../tests/page/view3d/house';
import { TREE_OPTIONS } from './bvh-workers';
import { hitBatch, runBoxes } from './ray-batch';
import { newSlice, sliceBatch } from '../section/slice';

// 27 boxes of 0.7 m, one metre apart; all in one batch
const made = boxes(27);
for (const piece of made.pieces) piece.color = [1, 1, 1, 1];
const [batch] = modelOf(made).batches;

test('a ray finds the same with a picking tree and without, and looks past what is not accepted', () => {
  const geometry = new BufferGeometry().setAttribute('position', new BufferAttribute(batch.positions, 3)).setIndex(new BufferAttribute(batch.indices, 1));
  const fullTree = new MeshBVH(geometry, TREE_OPTIONS);
  const eye = new Vector3(9, 7, 8);
  for (let i = 0; i < 60; i++) {
    // Aims at a point with each coordinate between 0 and 2; the vector is not unit, so t counts in
    // its lengths.
    const direction = new Vector3((i * 0.37) % 2, (i * 0.71) % 2, (i * 0.53) % 2).sub(eye);
    const first = hitBatch({ batch }, eye, direction, Infinity, () => true);
    const key = first && batch.triIds[first.tri];
    const accepts = (tri: number) => batch.triIds[tri] !== key;
    for (const test of [() => true, accepts]) {
      const [plain, tree] = [{ batch }, { batch, fullTree }].map((data) => hitBatch(data, eye, direction, Infinity, test));
      // Elements are compared, not triangles, as a ray through a shared edge may report either
      // neighbour; two misses agree as null.
      expect(tree && batch.triIds[tree.tri]).toBe(plain && batch.triIds[plain.tri]);
      if (plain) expect(tree!.t).toBeCloseTo(plain.t, 5);
    }
  }
});

/// The area of a slice's fans, with the sign of their turn seen from above.
function area(fill: Float32Array): number {
  let sum = 0;
  for (let i = 0; i < fill.length; i += 9) {
    // A triangle is nine numbers; this is half the y part of its cross product, so opposite turns
    // would cancel.
    sum += ((fill[i + 5] - fill[i + 2]) * (fill[i + 6] - fill[i]) - (fill[i + 3] - fill[i]) * (fill[i + 8] - fill[i + 2])) / 2;
  }
  return sum;
}

test('a plane through a layer of boxes fills their outlines; one that only touches them fills nothing', () => {
  const cut = (height: number, wanted = (_: number) => true) => {
    const slice = newSlice();
    sliceBatch(batch, runBoxes(batch), [0, 1, 0, height], wanted, slice);
    return { lines: slice.lines.n / 6, area: area(slice.fill.done()) };
  };
  // each of the 9 boxes gives two segments a side
  expect(cut(1.1)).toEqual({ lines: 72, area: expect.closeTo(9 * 0.49, 4) });
  expect(cut(1.1, (key) => key === batch.elems.ids[9])).toEqual({ lines: 8, area: expect.closeTo(0.49, 4) });
  expect(cut(0.35)).toEqual({ lines: 0, area: 0 });
});

test('an open surface gets its line but no fill', () => {
  // Drops the last two triangles of each run in copied counts, which leaves the shared batch
  // whole.
  const open = { ...batch, elems: { ...batch.elems, tn: batch.elems.tn.map((count) => count - 2) } };
  const slice = newSlice();
  sliceBatch(open, runBoxes(open), [1, 0, 0, 0], () => true, slice);
  expect(slice.lines.n).toBeGreaterThan(0);
  expect(slice.fill.n).toBe(0);
});
