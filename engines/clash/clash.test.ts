/*
 * Builds small triangle meshes and checks on them which pairs of solids count as a clash, how deep
 * a clash goes and how far apart two surfaces are. The shape helpers give a plain list of corners,
 * three to a triangle, in metres. `element` moves such a list, if asked, and packs it into the
 * float arrays that `clashes`, `crossing` and `surfaceGap` take. The meshes that several cases
 * share are never written to, as each helper maps them into new arrays, so the tests can run in
 * any order.
 */
import { expect, test } from 'vitest';
import { type ClashElement, clashes, crossing, surfaceGap, type Vec3 } from './index';

type Corner = readonly number[];
type Mesh = Corner[]; // three corners for each triangle

/**
 * The numbers are corner indices as `box` reads them: bit 0 picks x, bit 1 y and bit 2 z. Corner 5
 * is 101 in binary, so it has the far x, the near y and the far z.
 */
const FACES = [[0, 2, 6, 4], [1, 5, 7, 3], [0, 4, 5, 1], [2, 3, 7, 6], [0, 1, 3, 2], [4, 6, 7, 5]];

/// A box from one corner to the opposite one.
function box(from: Corner, to: Corner): Mesh {
  const corner = (k: number): Corner => [k & 1 ? to[0] : from[0], k & 2 ? to[1] : from[1], k & 4 ? to[2] : from[2]];
  return FACES.flatMap(([a, b, c, d]) => [a, b, c, a, c, d].map(corner));
}
/// A round bar along x.
function bar(from: number, to: number, [y, z]: Corner, radius: number, sides = 16): Mesh {
  const ring = (x: number, k: number): Corner => [x, y + radius * Math.cos((k * 2 * Math.PI) / sides), z + radius * Math.sin((k * 2 * Math.PI) / sides)];
  // Each step gives two triangles of the side and one for each end, so 16 sides make 64 triangles.
  // The last step's `k + 1` is a full turn and meets the first corner again but for rounding.
  return Array.from({ length: sides }, (_, k) => [
    ...[ring(from, k), ring(to, k + 1), ring(to, k), ring(from, k), ring(from, k + 1), ring(to, k + 1)],
    ...[[from, y, z], ring(from, k + 1), ring(from, k), [to, y, z], ring(to, k), ring(to, k + 1)],
  ]).flat();
}
/**
 * Swaps the first and third corner of each triangle, which turns its winding over: indices 3, 4, 5
 * read from 5, 4, 3.
 */
const inward = (mesh: Mesh): Mesh => mesh.map((_, k) => mesh[k - (k % 3) + 2 - (k % 3)]);
/// A square tube of thin sheet, closed at its ends by the rim.
const tube = (along: 'x' | 'z', middle: Corner, half: number, sheet: number): Mesh => {
  const box4 = (x0: number, y0: number, x1: number, y1: number) => (along === 'x' ? box([-2, y0 + middle[1], x0 + middle[2]], [2, y1 + middle[1], x1 + middle[2]]) : box([x0 + middle[0], y0 + middle[1], -2], [x1 + middle[0], y1 + middle[1], 2]));
  // The first and second strip span the full width and the other two fit between them, so the four
  // touch without overlapping.
  return [box4(-half, -half, half, sheet - half), box4(-half, half - sheet, half, half), box4(-half, sheet - half, sheet - half, half - sheet), box4(half - sheet, sheet - half, half, half - sheet)].flat();
};

type Move = (corner: Corner) => Corner;
/**
 * Two rotations and a shift keep all distances but leave no face along an axis. Around 140 a
 * 32-bit float steps by about 0.000015, so the results must also bear that rounding.
 */
const turned: Move = ([x, y, z]) => {
  const [c, s] = [Math.cos(0.5), Math.sin(0.5)];
  const [a, b] = [x * c - z * s, x * s + z * c];
  return [a + 140, y * Math.cos(0.3) - b * Math.sin(0.3) + 12, y * Math.sin(0.3) + b * Math.cos(0.3) - 90];
};
/**
 * A reflection turns the winding of every triangle over.
 */
const mirrored: Move = ([x, y, z]) => [-x, y, z];

function element(key: number, mesh: Mesh, move: Move = (corner) => corner): ClashElement {
  const corners = mesh.map(move);
  const ends = (pick: (...values: number[]) => number) => [0, 1, 2].map((axis) => pick(...corners.map((corner) => corner[axis])));
  return { key, tris: Float32Array.from(corners.flat()), box: Float32Array.from([...ends(Math.min), ...ends(Math.max)]) };
}

const wall = box([0, 0, 0], [5, 3, 0.2]);
/**
 * Swapping x and z stands a bar along x across the wall, whose thickness runs along z. The pair
 * [1.5, 2] thus becomes y 1.5 and x 2.
 */
const across = (mesh: Mesh): Mesh => mesh.map(([x, y, z]) => [z, y, x]);
/**
 * The wall in four pieces around an opening from 1 to 2 in both x and y. The pieces share faces
 * inside the wall, which must not count as surfaces a window runs into.
 */
const framed = [box([0, 0, 0], [1, 3, 0.2]), box([2, 0, 0], [5, 3, 0.2]), box([1, 0, 0], [2, 1, 0.2]), box([1, 2, 0], [2, 3, 0.2])].flat();

test.each([
  ['a pipe through a wall', wall, across(bar(-1, 1, [1.5, 2], 0.05)), true],
  ['a pipe that ends in a wall', wall, across(bar(-1, 0.1, [1.5, 2], 0.05)), true],
  ['a pipe along a wall, 5 mm in it', wall, bar(-1, 6, [1.5, -0.045], 0.05), false],
  ['a pipe along a wall, 30 mm in it', wall, bar(-1, 6, [1.5, -0.02], 0.05), true],
  ['a wall on a slab', wall, box([-1, -0.2, -1], [6, 0, 3]), false],
  ['a wall 3 mm in a slab', wall, box([-1, -0.2, -1], [6, 0.003, 3]), false],
  ['a wall 50 mm in a slab', wall, box([-1, -0.2, -1], [6, 0.05, 3]), true],
  ['two walls end to end', wall, box([5, 0, 0], [8, 3, 0.2]), false],
  ['two walls of one thickness that overlap by their ends', wall, box([4, 0, 0], [8, 3, 0.2]), true],
  ['crossing beams with their tops in one plane', box([0, 2, 0], [5, 2.3, 0.2]), box([2, 2, -2], [2.2, 2.3, 2]), true],
  ['the same wall twice', wall, wall, true],
  ['a window that fills its opening', framed, box([1, 1, 0.05], [2, 2, 0.15]), false],
  ['a window 100 mm too wide for its opening', framed, box([0.9, 1, 0.05], [2, 2, 0.15]), true],
  ['a bar wholly in a wall', wall, bar(1, 4, [1.5, 0.1], 0.01), false],
  ['a box flush in a wall', wall, box([2, 1, 0], [2.1, 1.1, 0.05]), false],
  ['two ducts of thin sheet through each other', tube('x', [0, 0, 0], 0.2, 0.001), tube('z', [0, 0.1, 0], 0.2, 0.001), true],
  ['a duct of thin sheet through a wall', wall, tube('z', [2, 1, 0], 0.2, 0.001), true],
  ['a duct of thin sheet beside a wall', wall, tube('x', [0, 1, -0.2], 0.2, 0.001), false],
])('%s', (_, one, other, clash) => {
  // Three positions times two orders make six runs, and the swapped order also reverses one mesh,
  // so neither order nor winding may change the answer. `undefined` leaves the mesh where it is.
  const found = [undefined, turned, mirrored].flatMap((move) => [clashes([element(1, one, move)], [element(2, other, move)], { tolerance: 0.01 }), clashes([element(1, other, move)], [element(2, inward(one), move)], { tolerance: 0.01 })]);
  expect(found.map(({ length }) => length)).toEqual(Array(6).fill(clash ? 1 : 0));
});

test('the point of a clash lies in both, and its depth grows with it', () => {
  // The wall begins at z 0 and the box reaches from below up to `deep`, so 0.02 must give a depth
  // of 20 mm.
  const depths = [0.02, 0.04, 0.08].map((deep) => {
    const [clash] = clashes([element(1, wall, turned)], [element(2, box([1, 1, -1], [2, 2, deep]), turned)]);
    return Math.round(clash.depth * 1000);
  });
  expect(depths).toEqual([20, 40, 80]);
  const [x, y, z] = crossing(element(1, across(bar(-1, 1, [1.5, 2], 0.05))), element(2, wall))!;
  expect([Math.abs(x - 2) <= 0.051, Math.abs(y - 1.5) <= 0.051, z >= 0 && z <= 0.2]).toEqual([true, true, true]);
});

// The bars come nearest mid-length, far from any corner: 0.14 - 0.1 leaves 0.04. The last pair is
// 0.2 apart, beyond the reach of 0.1, and so has neither distance nor point.
test.each([
  ['plates', box([0, 0, 0], [1, 1, 0.1]), box([0.2, 0.2, 0.15], [3, 3, 0.2]), 0.05],
  ['long bars that pass each other', box([-9, 0, 0], [9, 0.1, 0.1]), box([0, 0.14, -9], [0.1, 0.2, 9]), 0.04],
  ['touching', box([0, 0, 0], [1, 1, 1]), box([1, 0, 0], [2, 1, 1]), 0],
  ['out of reach', box([0, 0, 0], [1, 1, 1]), box([1.2, 0, 0], [2, 1, 1]), Infinity],
])('the gap of %s', (_, one, other, gap) => {
  const [distance, point] = surfaceGap(element(1, one, turned), element(2, other, turned), 0.1);
  if (gap === Infinity) expect([distance, point]).toEqual([Infinity, null]);
  else expect(distance).toBeCloseTo(gap, 4);
});

test('only what was asked is compared, each pair once, hard clashes first', () => {
  const at = (key: number, x: number, mask = 1): ClashElement => ({ ...element(key, box([x, 0, 0], [x + 1, 1, 1])), mask });
  // The boxes span 0 to 1, 0.5 to 1.5 and 1.52 to 2.52. The first two overlap, and the last two
  // leave a gap of 0.02, which is within the clearance of 0.05 but also under the `touching` limit
  // of 0.03.
  const all = [at(1, 0), at(2, 0.5), at(3, 1.52)];
  const said = (options = {}) => clashes(all, all, { tolerance: 0.001, ...options }).map(({ a, b, kind }) => [a, b, kind].join(' '));
  expect(said()).toEqual(['1 2 hard']);
  expect(said({ clearance: 0.05 })).toEqual(['1 2 hard', '2 3 soft']);
  expect(said({ clearance: 0.05, touching: 0.03 })).toEqual(['1 2 hard']);
  // The skipped pair is given as 2, 1 although it is reported as 1, 2, so its order must not
  // matter.
  expect(said({ skip: [[2, 1]] })).toEqual([]);
  expect(clashes([at(1, 0, 1), at(2, 0, 2)], [at(3, 0.5, 2)]).map(({ a }) => a)).toEqual([2]);
});

test('a grid finds the pairs that comparing all boxes finds', () => {
  let seed = 7;
  // A fixed seed gives the same boxes in each run. The product stays below 2 to the power 53, so
  // it is exact.
  const next = () => (seed = (seed * 16807) % 2147483647) / 2147483647;
  const some = (from: number) => Array.from({ length: 300 }, (_, k): ClashElement => {
    const low: Vec3 = [next() * 40, next() * 9, next() * 20];
    return element(from + k, box(low, low.map((value) => value + 0.1 + next() * (k % 50 ? 1 : 15))));
  });
  const [A, B] = [some(0), some(1000)];
  const meet = (a: ClashElement, b: ClashElement) => [0, 1, 2].every((axis) => a.box[axis] < b.box[axis + 3] && b.box[axis] < a.box[axis + 3]);
  // A box wholly within another has no surface that crosses it, so such pairs are not expected.
  const inside = (a: ClashElement, b: ClashElement) => [0, 1, 2].every((axis) => a.box[axis] > b.box[axis] && a.box[axis + 3] < b.box[axis + 3]);
  const expected = A.flatMap((a) => B.filter((b) => meet(a, b) && !inside(a, b) && !inside(b, a)).map((b) => `${a.key} ${b.key}`));
  const found = clashes(A, B).map(({ a, b }) => `${a} ${b}`);
  // some of them only brush each other
  expect(found.filter((pair) => !expected.includes(pair))).toEqual([]);
  expect(found.length).toBeGreaterThan(expected.length * 0.98);
});
