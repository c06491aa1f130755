/*
 * Counts the segments that batchEdges finds on small shapes whose edges are known, and holds its
 * other paths against it. batchOf sends lists of corners through the real BatchBuilder, so the
 * finder gets what the builder puts out. The sliced form must give the same record as the
 * synchronous one. Large ground goes through the one element that edges.ts remembers between
 * calls, so there the order of the calls decides which path is taken.
 */
import { expect, test } from 'vitest';
import { BatchBuilder } from './batches';
import { batchEdges, batchEdgesAsync } from './edges';
import type { ModelBatch } from './types';
import type { Piece } from '../ifc/meshes';

/// Triangles given by their corners, as one element each; every triangle has corners of its own.
function batchOf(elements: number[][][]): ModelBatch {
  const builder = new BatchBuilder(0, new Map());
  elements.forEach((triangles, at) => {
    const pos = Float32Array.from(triangles.flat());
    const piece: Piece = {
      id: at + 1,
      color: [1, 1, 1, 1],
      pos,
      nrm: new Float32Array(pos.length),
      idx: Uint32Array.from(triangles.flatMap((_, t) => [t * 3, t * 3 + 1, t * 3 + 2])),
      pass: 0,
      index: at,
      total: elements.length,
    };
    builder.add(piece);
  });
  return builder.finish()[0];
}

/// The closed side faces of a round column with a given number of sides, without its ends.
function column(sides: number): number[][] {
  const at = (i: number, y: number) => [Math.cos((2 * Math.PI * i) / sides), y, Math.sin((2 * Math.PI * i) / sides)];
  return Array.from({ length: sides }, (_, i) => [
    [...at(i, 0), ...at(i + 1, 0), ...at(i + 1, 3)],
    [...at(i, 0), ...at(i + 1, 3), ...at(i, 3)],
  ]).flat();
}

const cube: number[][] = [0, 1, 2].flatMap((axis) =>
  [0, 1].flatMap((side) => {
    const corner = (u: number, v: number) => {
      const point = [0, 0, 0];
      point[axis] = side;
      point[(axis + 1) % 3] = u;
      point[(axis + 2) % 3] = v;
      return point;
    };
    const face = [corner(0, 0), corner(1, 0), corner(1, 1), corner(0, 1)];
    // Corners run counterclockwise seen from the positive end of the axis, so the lower side is
    // reversed to face outwards too.
    if (!side) face.reverse();
    return [[...face[0], ...face[1], ...face[2]], [...face[0], ...face[2], ...face[3]]];
  }),
);
const square = [
  [0, 0, 0, 1, 0, 0, 1, 0, 1],
  [0, 0, 0, 1, 0, 1, 0, 0, 1],
];
// its second half faces the other way, as careless exporters write it
const turnedSquare = [square[0], [0, 0, 0, 0, 0, 1, 1, 0, 1]];

// Twelve sides give 24 rim segments and no uprights, as 30 degrees is just within the crease.
// Eight sides give 16 on the rims, plus 8 uprights that a crease of 30 keeps and one of 50 drops.
test.each([
  ['a box has its 12 edges', cube, 30, 12],
  ['a flat face has no diagonal', square, 30, 4],
  ['a flat face turned half inside out has none either', turnedSquare, 30, 4],
  ['twelve sides of 30 degrees count as round', column(12), 30, 24],
  ['eight sides of 45 degrees do not', column(8), 30, 24],
  ['a wider crease angle lets them', column(8), 50, 16],
])('%s', (_, triangles, angle, segments) => {
  expect(batchEdges(batchOf([triangles]), angle).positions.length / 6).toBe(segments);
});

test('each element keeps its own run, even where elements touch', () => {
  const edges = batchEdges(batchOf([cube, square, cube]));
  expect([...edges.ids]).toEqual([1, 2, 3]);
  expect([...edges.s0]).toEqual([0, 12, 16]);
  expect([...edges.sn]).toEqual([12, 4, 12]);
});

test('slices pause, and end without an answer when nobody waits any more', async () => {
  const batch = batchOf([cube, square, cube]);
  let pauses = 0;
  const pause = () => void pauses++;
  // With sliceMs 0 no elapsed time is short enough to go on, so each of the three small elements
  // ends in a pause. The aborted call below makes pauses 4 and 5, and stops at 5.
  expect(await batchEdgesAsync(batch, 30, { sliceMs: 0, yieldFn: pause })).toEqual(batchEdges(batch));
  expect(pauses).toBe(3);
  expect(await batchEdgesAsync(batch, 30, { sliceMs: 0, yieldFn: pause, alive: () => pauses < 5 })).toBeUndefined();
});

test('the edges of large ground are the same after a change as if they were found anew', () => {
  const SIDE = 130;
  /// Ground in tiles; one part has steps as high as given.
  const ground = (step: number, dense = false) => {
    const height = (x: number, z: number) => (x > 40 && x < 52 && z > 60 && z < 70 ? step * (x % 2) : 0);
    const square = (x: number, z: number, s: number) => {
      const [a, b, c, d] = [[x, z], [x + s, z], [x + s, z + s], [x, z + s]].map(([u, w]) => [u, height(Math.round(u), Math.round(w)), w]);
      return [[...a, ...c, ...b], [...a, ...d, ...c]];
    };
    return Array.from({ length: SIDE * SIDE }, (_, i) => [i % SIDE, Math.floor(i / SIDE)]).flatMap(([x, z]) =>
      dense && x === 45 && z === 90 ? [[0, 0], [0.5, 0], [0, 0.5], [0.5, 0.5]].flatMap(([u, w]) => square(x + u, z + w, 0.5)) : square(x, z, 1));
  };
  // Followed edges come out before those found again, so ends and segments are sorted as text to
  // compare them whatever their order.
  const told = (triangles: number[][], angle = 30) => {
    const { positions, sn } = batchEdges(batchOf([triangles]), angle);
    return [sn[0], ...Array.from({ length: positions.length / 6 }, (_, i) => [[...positions.subarray(i * 6, i * 6 + 3)], [...positions.subarray(i * 6 + 3, i * 6 + 6)]].map(String).sort().join(' ')).sort()];
  };
  // Each state has at least 33,800 triangles, above the 20,000 from which an element is
  // remembered. The longest changed stretch, from the split tile back to low steps, is 7,812
  // triangles and stays under the quarter that would force a full search.
  const states = [ground(0), ground(2), ground(2, true), ground(0.1), ground(3)];
  const followed = states.map((each) => told(each));
  const anew = states.map((each, i) => told(each, 30 + (i + 1) / 1e6)); // another angle is another question
  expect(followed).toEqual(anew);
  // Flat ground has 520 border segments, high steps add creases, and the split tile adds 12
  // because its halved sides match no neighbour.
  expect(new Set(followed.map(([count]) => count)).size).toBeGreaterThan(2);
});
