/*
 * Checks how the visibility state of element keys becomes what is drawn of a batch, and how boxes
 * are found by key. The tests share one batch of four triangles, and those on visibility each make
 * their own `Visibility`. They change it first and then read it through `state`, `batchIndex` or
 * `edgeIndex`, whose output follows the order of the runs in the batch.
 */
import { expect, test } from 'vitest';
import { boundsMapOf, boundsOf } from './bounds';
import { batchEdges } from './edges';
import type { ModelBatch } from './types';
import { batchIndex, edgeIndex, GHOST, HIDDEN, SOLID, Visibility } from './visibility';

/// One triangle per element, each one metre further along x. The keys come in no order.
const keys = [7, 3, 9, 5];
/**
 * Key 7 spans x 0 to 1, key 3 spans 1 to 2, key 9 spans 2 to 3 and key 5 spans 3 to 4. No vertex
 * is shared, so run i owns the indices 3i to 3i + 2.
 */
const batch: ModelBatch = {
  storey: -1,
  space: false,
  color: [1, 1, 1, 1],
  positions: Float32Array.from(keys.flatMap((_, i) => [i, 0, 0, i + 1, 0, 0, i, 1, 0])),
  normals: new Float32Array(36),
  indices: Uint32Array.from({ length: 12 }, (_, i) => i),
  triIds: Uint32Array.from(keys),
  elems: {
    ids: Uint32Array.from(keys),
    t0: Uint32Array.of(0, 1, 2, 3),
    tn: Uint32Array.of(1, 1, 1, 1),
    v0: Uint32Array.of(0, 3, 6, 9),
    vn: Uint32Array.of(3, 3, 3, 3),
  },
};

test('hiding counts what changed, and an isolated element is shown whatever it was', () => {
  const vis = new Visibility();
  // The second 9 changes nothing, nor does unhiding 5, which was not hidden. Key 9 is still hidden
  // when it gets isolated.
  expect([vis.hide([3, 9, 9]), vis.hide([3]), vis.unhide([3, 5])]).toEqual([2, 0, 1]);
  vis.isolate([9, 7], { ghost: true });
  expect(keys.map((key) => vis.state(key))).toEqual([SOLID, GHOST, SOLID, GHOST]);
  vis.hide([5]);
  expect(vis.state(5)).toBe(HIDDEN);
  const kept = JSON.parse(JSON.stringify(vis));
  vis.showAll();
  expect(vis.plain).toBe(true);
  vis.load(kept);
  // Key 5 was hidden by itself, which wins over ghosting, also after the round trip.
  expect(keys.map((key) => vis.state(key))).toEqual([SOLID, GHOST, SOLID, HIDDEN]);
});

test('closing the model whose elements were isolated shows the others again', () => {
  const vis = new Visibility();
  vis.isolate([9, 7]);
  vis.prune((key) => key > 6);
  expect(vis.plain).toBe(true);
});

test('a batch draws its solid elements first and the ghosted ones after them', () => {
  const vis = new Visibility();
  expect(batchIndex(batch, vis).index).toBe(batch.indices);
  vis.isolate([9], { ghost: true });
  vis.hide([3]);
  const drawn = batchIndex(batch, vis);
  expect(drawn).toMatchObject({ nSolid: 1, nGhost: 2 });
  expect([...drawn.triIds]).toEqual([9, 7, 5]);
  expect([...drawn.index]).toEqual([6, 7, 8, 0, 1, 2, 9, 10, 11]);

  const edges = batchEdges(batch);
  const lines = edgeIndex(edges, vis);
  // Each triangle has three edges of its own, so run 2 (key 9) starts at segment 6, which is
  // vertex 12.
  expect(lines).toMatchObject({ nSolid: 3, nGhost: 6, all: 12 });
  expect([...lines.index.subarray(0, 6)]).toEqual([12, 13, 14, 15, 16, 17]);

  vis.hide(keys);
  expect(batchIndex(batch, vis)).toMatchObject({ index: new Uint32Array(), nSolid: 0, nGhost: 0 });
});

test('boxes are found by key, in batches large and small', () => {
  expect(boundsOf([batch], [3, 9])).toEqual({ min: [1, 0, 0], max: [3, 1, 0] });
  expect(boundsOf([batch], [4])).toBeUndefined();
  expect(boundsMapOf([batch], [5, 4])).toEqual(new Map([[5, { min: [3, 0, 0], max: [4, 1, 0] }]]));

  // one element among many is looked up, not searched for
  const many = 1000;
  const line = (length: number, value: (i: number) => number) => Uint32Array.from({ length }, (_, i) => value(i));
  const large: ModelBatch = {
    ...batch,
    positions: Float32Array.from({ length: many * 3 }, (_, i) => Math.floor(i / 3)),
    elems: { ids: line(many, (i) => (i * 7) % many), t0: line(many, (i) => i), tn: line(many, () => 1), v0: line(many, (i) => i), vn: line(many, () => 1) },
  };
  // Element 3 has the id 3 * 7 = 21 and its one vertex at x = 3. As 7 and 1000 share no factor,
  // the ids are 0 to 999, once each.
  expect(boundsOf([large], [21])?.min[0]).toBe(3);
  expect(boundsOf([large], [many])).toBeUndefined();
});
