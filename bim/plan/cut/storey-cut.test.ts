/*
 * Builds small scenes of boxes and checks what a storey's plan cuts, what it sees below, and what
 * one element hides of another. Each scene goes through the batch builder and a complete build
 * with the cut at 1200 mm. The results are then held against line lengths worked out by hand, the
 * identity of entries after an update, or the sense in which loops turn.
 */
import { expect, test } from 'vitest';
import { BatchBuilder } from '../../model/batches';
import type { LoadedModel } from '../../model/types';
import type { Piece, Rgba } from '../../ifc/meshes';
import { StoreyCut } from './storey-cut';

/// A box in plan millimetres, as a piece in the viewer's metres with Y up.
function box(id: number, [x0, y0, z0]: number[], [x1, y1, z1]: number[], color: Rgba = [1, 1, 1, 1]): Piece {
  // Bits 0, 1 and 2 of the corner number choose x, y and z, so corner 5 is (x1, y0, z1).
  const corner = (i: number) => [i & 1 ? x1 : x0, i & 4 ? z1 : z0, -(i & 2 ? y1 : y0)].map((mm) => mm / 1000);
  // Each face runs anticlockwise seen from outside; the edge search needs that to tell a top from
  // an underside.
  const faces = [[0, 2, 3, 1], [4, 5, 7, 6], [0, 1, 5, 4], [3, 2, 6, 7], [2, 0, 4, 6], [1, 3, 7, 5]];
  const idx = faces.flatMap(([a, b, c, d]) => [a, b, c, a, c, d]);
  const pos = Float32Array.from([0, 1, 2, 3, 4, 5, 6, 7].flatMap(corner));
  return { id, color, pos, nrm: new Float32Array(24), idx: Uint32Array.from(idx), pass: 0, index: 0, total: 0 };
}

/**
 * Column by column, this undoes the mapping in `box`: plan x is 1000·x, plan y is -1000·z, and the
 * height is 1000·y.
 */
const toPlan = [1000, 0, 0, 0, 0, 0, 1000, 0, 0, -1000, 0, 0, 0, 0, 0, 1];

function modelOf(pieces: Piece[]): LoadedModel {
  const builder = new BatchBuilder(0, new Map());
  for (const piece of pieces) builder.add(piece);
  // Every id needs a class, since the cut passes over elements that `classOf` does not know.
  return { modelID: 0, keyBase: 0, storeys: [], storeyOf: new Map(), batches: builder.finish(), classOf: new Map(pieces.map(({ id }) => [id, 'IfcSlab'])), types: [] };
}

async function cutOf(model: LoadedModel): Promise<StoreyCut> {
  const cut = new StoreyCut(model, { cut: 1200, bottom: -50, toPlan }, () => false);
  await cut.build(async () => {});
  return cut;
}

const lengthOf = (segs: readonly number[] = []) => {
  let sum = 0;
  for (let i = 0; i < segs.length; i += 4) sum += Math.hypot(segs[i + 2] - segs[i], segs[i + 3] - segs[i + 1]);
  return sum;
};

const floor = box(1, [0, 0, -200], [8000, 6000, 0]);
const wall = box(2, [0, 0, 0], [8000, 300, 2700]);
const table = box(3, [3000, 2000, 0], [4600, 2800, 740]);
const carpet = box(4, [2600, 1600, 0], [3800, 3200, 10]);
const lamp = box(5, [3000, 2000, 2200], [3400, 2400, 2500]);
const cellar = box(6, [1000, 1000, -2500], [2000, 2000, -300]);

test('what stands higher than the cut is cut, what lies below is seen as far as nothing hides it', async () => {
  const { elements } = await cutOf(modelOf([floor, wall, table, carpet, lamp, cellar]));
  // The lamp starts at 2200, above the cut, and the cellar ends at -300, below the bottom of -50,
  // so neither has an entry.
  expect([...elements.keys()].sort()).toEqual([1, 2, 3, 4]);
  expect(elements.get(2)!.loops).toHaveLength(1);
  expect(lengthOf(elements.get(2)!.cut)).toBeCloseTo(16_600, 1);
  // The rim of the top alone, 2 × (1600 + 800); edges of the underside have no upward face beside
  // them.
  expect(lengthOf(elements.get(3)!.below)).toBeCloseTo(4800, 1);
  // the table stands over 800 mm of the carpet's long edge... and hides nothing of its others
  expect(Math.abs(lengthOf(elements.get(4)!.below) - (5600 - 800))).toBeLessThan(45);
});

test('after a change only what it touched has other lines', async () => {
  const model = modelOf([floor, wall, table, carpet]);
  const cut = await cutOf(model);
  // A copy, because `update` changes the map in place.
  const before = new Map(cut.elements);
  const moved = modelOf([floor, wall, box(3, [5800, 3600, 0], [7400, 4400, 740]), carpet]);
  // The cut keeps this model object, so `update` finds the moved table through its new batches.
  model.batches = moved.batches;
  expect([...cut.update(new Set([3]))].sort()).toEqual([3, 4]);
  expect(cut.elements.get(1)).toBe(before.get(1));
  expect(cut.elements.get(2)).toBe(before.get(2));
  expect(lengthOf(cut.elements.get(4)!.below)).toBeCloseTo(5600, 1);
  // and it is the same as if all had been cut anew
  const fresh = await cutOf(moved);
  for (const [key, { below, loops }] of fresh.elements) expect([cut.elements.get(key)!.below, cut.elements.get(key)!.loops]).toEqual([below, loops]);
});

test('a terrain of kilometres, or a house that a wrong unit made as large, does not fill the memory', async () => {
  // Its 1.6e13 mm² exceed the 2.4e10 that 6e7 cells of 20 mm cover, so the other boxes alone set
  // the reach.
  const terrain = box(7, [-2e6, -2e6, -200], [2e6, 2e6, 5]);
  const cut = await cutOf(modelOf([terrain, box(1, [0, 0, -200], [8000, 6000, 0]), table]));
  expect(lengthOf(cut.elements.get(3)!.below)).toBeCloseTo(4800, 1);
  expect(cut.elements.get(1)!.below).toEqual([]); // under the ground
  const large = ([x, y, z]: number[]) => [x * 1000, y * 1000, z];
  // Both boxes are over that limit here, so the cells grow instead: √(4.928e13 / 6e7) gives 907
  // mm.
  const huge = await cutOf(modelOf([box(1, large([0, 0, -200]), large([8000, 6000, 0])), box(3, large([3000, 2000, 0]), large([4600, 2800, 740]))]));
  expect(lengthOf(huge.elements.get(3)!.below)).toBeCloseTo(4.8e6, 0);
  expect(huge.update(new Set([3]))).toContain(3);
}, 5000);

test('a mesh with a hole keeps it when all loops are filled together', async () => {
  // Both boxes share one id, so the inner loop lies at depth 1 and is turned clockwise.
  const ring = [box(1, [0, 0, 0], [4000, 4000, 3000]), box(1, [1000, 1000, 0], [3000, 3000, 3000])];
  const { elements } = await cutOf(modelOf(ring));
  const sense = elements.get(1)!.loops.map((loop) => {
    let twice = 0;
    for (let i = 0; i + 3 < loop.length; i += 2) twice += loop[i] * loop[i + 3] - loop[i + 2] * loop[i + 1];
    return Math.sign(twice);
  });
  expect(sense.sort()).toEqual([-1, 1]);
});
