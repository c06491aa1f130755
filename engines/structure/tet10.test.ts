/// The solid element against its closed properties, and a bar of it against Hooke.

import { expect, test } from 'vitest';
import { jacobi } from './modes';
import { blockOfSolids, solveSolids } from './solids';
import { EDGE, faceLoad, FACES, jacobian, RULE, shapes, tetK, tetStress, tri6, vonMises } from './tet10';

const corners = (s: number) => [[0, 0, 0], [s, 0, 0], [0, s, 0], [0, 0, s]];
/**
 * The middle nodes follow in the order of EDGE, which gives them the numbers 4 to 9 the element
 * expects. The result is one flat list of 30 coordinates, x, y and z for each node.
 */
const nodes = (s: number) => [...corners(s), ...EDGE.map(([i, j]) => corners(s)[i].map((value, k) => (value + corners(s)[j][k]) / 2))].flat();

test('volume, rigid movements and stresses', () => {
  // The weights add up to the volume of the unit tetrahedron, 1/6.
  expect(RULE.reduce((sum, [, , , w]) => sum + w, 0)).toBeCloseTo(1 / 6, 12);
  // With straight edges the determinant is the same everywhere, six times the volume: 100³ = 1e6.
  // Any point would do.
  expect(jacobian(nodes(100), shapes(0.1, 0.2, 0.3).dN).det).toBeCloseTo(1e6, 3);
  const K = tetK(nodes(100), 210_000, 0.3);
  const { values } = jacobi(Array.from({ length: 30 }, (_, r) => Array.from(K.subarray(30 * r, 30 * r + 30))));
  const largest = values[29];
  // Three shifts and three turns strain nothing, so exactly six eigenvalues vanish. The limit is
  // relative to the largest because rounding errors grow with the stiffness.
  expect(values.filter((value) => Math.abs(value) < 1e-9 * largest)).toHaveLength(6);
  expect(values[6]).toBeGreaterThan(0);
  // stretched by 1/1000 along x and free to get thinner: σ = E / 1000
  const X = nodes(100);
  // Sideways it shrinks by ν = 0.3 times the stretch, which leaves only σx = 210 000 · 0.001 =
  // 210.
  const u = X.map((_, k) => (k % 3 === 0 ? 1e-3 : -0.3e-3) * X[k]);
  for (const L of [undefined, [0.7, 0.1, 0.1, 0.1]]) expect(Array.from(tetStress(X, u, 210_000, 0.3, L))).toEqual([210, 0, 0, 0, 0, 0].map((value) => expect.closeTo(value, 6)));
  expect(vonMises([210, 0, 0, 0, 0, 0])).toBeCloseTo(210);
});

test('pressure on a flat face is carried by its middle nodes, into the solid', () => {
  const { N, da, db } = tri6(0.2, 0.3);
  // The functions add up to 1 everywhere, so their derivatives add up to 0.
  expect([N, da, db].map((list) => list.reduce((a, b) => a + b, 0))).toEqual([1, 0, 0].map((value) => expect.closeTo(value, 12)));
  FACES.forEach((face, at) => {
    const F = faceLoad(nodes(100), at, 2);
    const sum = [0, 1, 2].map((r) => Array.from(F).reduce((all, value, k) => (k % 3 === r ? all + value : all), 0));
    // Face 2 is the sloping one, an equilateral triangle with sides of 100·√2 and an area of about
    // 8660; the others are halves of a square, 5000 each.
    const area = at === 2 ? (Math.sqrt(3) / 2) * 100 ** 2 : 100 ** 2 / 2;
    expect(Math.hypot(...sum)).toBeCloseTo(2 * area, 3);
    // towards the corner that isn't on it
    const other = corners(100)[[0, 1, 2, 3].find((corner) => !(face as readonly number[]).includes(corner))!];
    const on = corners(100)[face[0]];
    expect(sum.reduce((all, value, k) => all + value * (other[k] - on[k]), 0)).toBeGreaterThan(0);
    // Under even pressure the corner functions of a quadratic triangle integrate to zero, and each
    // middle node takes a third.
    for (const corner of face) expect(Math.hypot(...F.subarray(3 * corner, 3 * corner + 3))).toBeLessThan(1e-6 * area);
  });
});

test('a cantilever of solids bends as a beam does, and its support bears the load', () => {
  const [L, b, h, E] = [1000, 100, 100, 210_000];
  // With ν = 0 the clamped end doesn't hinder any sideways thinning, and G is simply E / 2, as the
  // beam formula below uses it.
  const { nodes: places, solids } = blockOfSolids([L, b, h], [8, 2, 2], E, 0);
  const on = (x: number) => places.flatMap((p, node) => (Math.abs(p[0] - x) < 1e-6 ? [node] : []));
  const tip = on(L);
  const found = solveSolids({ nodes: places, solids, fix: on(0).map((node) => ({ node, dofs: [0, 1, 2] as const })), loads: { nodal: tip.map((node) => ({ node, F: [0, 0, -1000 / tip.length] as const })) } });
  if (!found.ok) throw new Error(found.error);
  const I = (b * h ** 3) / 12;
  // Bending gives about 0.1905 mm and shear 0.0011 mm, so the shear is just over half a percent of
  // the whole.
  const wanted = (1000 * L ** 3) / (3 * E * I) + (1000 * L) / ((5 / 6) * b * h * (E / 2)); // with its shear
  expect(-tip.reduce((sum, node) => sum + found.u[3 * node + 2], 0) / tip.length / wanted).toBeCloseTo(1, 2);
  expect(on(0).reduce((sum, node) => sum + found.reactions[3 * node + 2], 0)).toBeCloseTo(1000, 3);
  // Without supports the block can move freely, which must come back as an error and not as
  // numbers.
  expect(solveSolids({ nodes: places, solids, fix: [], loads: {} })).toEqual({ ok: false, error: 'unstable' });
});
