/*
 * Builds small closed meshes by hand and checks that `meshToPrism` gives back the profile, holes
 * and depth they were made from, or null where the mesh is no prism. `body` raises an outline into
 * a mesh, and most of the refused cases spoil such a mesh in one way. The helpers are tested on
 * their own first.
 */
import { describe, expect, test } from 'vitest';
import type { Point } from './plane';
import { loops, meshToPrism, meshVolume, simplify } from './prism';

describe('prisms', () => {
  // The fork fails because 1 leads to two places, the loose end because nothing follows 4, and the
  // tail because it comes back to 2 and not to its start.
  test.each<[string, [number, number][], number[][] | null]>([
    ['a triangle', [[1, 2], [2, 3], [3, 1]], [[1, 2, 3]]],
    ['a fork', [[1, 2], [2, 3], [3, 1], [1, 4]], null],
    ['a loose end', [[1, 2], [2, 1], [3, 4]], null],
    ['a tail', [[1, 2], [2, 3], [3, 2]], null],
  ])('%s of edges', (_, edges, expected) => expect(loops(edges)).toEqual(expected));

  test('points on a straight run go, corners stay', () => {
    expect(simplify([[0, 0], [5, 0], [10, 0], [10, 10], [0, 10]], 0.001)).toEqual([[0, 0], [10, 0], [10, 10], [0, 10]]);
    expect(simplify([[0, 0], [1, 0], [2, 0]], 1000)).toHaveLength(3);
  });

  /// An upright body over an outline, its caps as fans: right for outlines that their first point sees whole.
  const body = (outline: Point[], height: number, top: Point[] = outline) => {
    const n = outline.length;
    const positions = [...outline.flatMap(([x, y]) => [x, y, 0]), ...top.flatMap(([x, y]) => [x, y, height])];
    const indices = outline.flatMap((_, at) => {
      const next = (at + 1) % n;
      // The first and last sides touch point 0 and add no cap triangle, so each cap has n - 2; the
      // lower one is turned to face down.
      const fan = at > 0 && next > 0 ? [0, next, at, n, n + at, n + next] : [];
      return [at, next, n + next, at, n + next, n + at, ...fan];
    });
    return { positions, indices };
  };
  const square: Point[] = [[0, 0], [1, 0], [1, 1], [0, 1]];

  test('a cube has a volume, also inside out', () => {
    const { positions, indices } = body(square, 1);
    expect([meshVolume(positions, indices), meshVolume(positions, indices.toReversed())]).toEqual([1, -1]);
  });

  const L: Point[] = [[0, 0], [4, 0], [4, 1], [1, 1], [1, 3], [0, 3]];
  test.each([
    ['an L in metres', L, 3, 1],
    ['the same in millimetres', L, 3, 1000],
    ['one of two centimetres', L, 3, 0.005],
  ])('%s is found again', (_, outline, height, k) => {
    const scaled = outline.map(([x, y]): Point => [x * k + 7 * k, y * k]);
    const { positions, indices } = body(scaled, height * k);
    const prism = meshToPrism(positions, indices)!;
    // The two faces at the inner corner of the L lie between the ends of the body, so the
    // directions along x and y are refused and only the upright one is left.
    expect(prism.n).toEqual([0, 0, 1]);
    expect(prism.outer).toHaveLength(6);
    expect(prism.depth / k).toBeCloseTo(3, 9);
    // its own profile at its own place gives the same corners
    const y = [prism.n[1] * prism.x[2] - prism.n[2] * prism.x[1], prism.n[2] * prism.x[0] - prism.n[0] * prism.x[2], 0];
    const corners = prism.outer.map(([u, v]) => [0, 1].map((axis) => Number(((prism.origin[axis] + u * prism.x[axis] + v * y[axis]) / k).toFixed(6)) + 0).join());
    expect(corners.sort()).toEqual(outline.map(([u, v]) => `${u + 7},${v}`).sort());
    // The rim is read from the top cap, at 3, and the origin is then moved down by the depth to 0.
    expect(prism.origin[2] / k).toBeCloseTo(0, 9);
  });

  test('a hole stays a hole', () => {
    const outer = square.map(([x, y]): Point => [x * 4, y * 4]);
    const inner = square.map(([x, y]): Point => [x + 1, y + 1]);
    const at = (ring: number, corner: number, top: number) => ring * 4 + (corner % 4) + top * 8;
    const positions = [0, 2].flatMap((z) => [...outer, ...inner].flatMap(([x, y]) => [x, y, z]));
    const indices = [0, 1, 2, 3].flatMap((c) => [
      ...[at(0, c, 0), at(0, c + 1, 0), at(0, c + 1, 1), at(0, c, 0), at(0, c + 1, 1), at(0, c, 1)],
      ...[at(1, c, 0), at(1, c + 1, 1), at(1, c + 1, 0), at(1, c, 0), at(1, c, 1), at(1, c + 1, 1)],
      ...[at(0, c, 1), at(0, c + 1, 1), at(1, c + 1, 1), at(0, c, 1), at(1, c + 1, 1), at(1, c, 1)],
      ...[at(0, c, 0), at(1, c + 1, 0), at(0, c + 1, 0), at(0, c, 0), at(1, c, 0), at(1, c + 1, 0)],
    ]);
    const prism = meshToPrism(positions, indices)!;
    expect([prism.outer.length, prism.holes.map((hole) => hole.length), prism.depth]).toEqual([4, [4], expect.closeTo(2, 9)]);
  });

  // The first two have leaning sides that count as caps but do not lie at one height. Without its
  // first triangle a body has edges that lack their opposite, the reversed one is closed but has a
  // negative volume, and the empty mesh has fewer than 12 indices.
  test.each([
    ['a tapered body', body(square, 1, [[0.2, 0], [1, 0], [1, 1], [0, 1]])],
    ['a slightly leaning one', body(square, 1, square.map(([x, y]): Point => [x + 0.01, y + 0.02]))],
    ['an open one', { ...body(square, 1), indices: body(square, 1).indices.slice(3) }],
    ['one inside out', { ...body(square, 1), indices: body(square, 1).indices.toReversed() }],
    ['nothing', { positions: [], indices: [] }],
  ])('%s is none', (_, { positions, indices }) => expect(meshToPrism(positions, indices)).toBeNull());
});
