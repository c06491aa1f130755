/*
 * Checks the plane and frame geometry against figures small enough to work out by hand: areas,
 * clipping, insets, frames in space, mesh cuts and arcs. Many outlines come from `rect`, and
 * `areaOf` adds up pieces whatever their sense. Results are compared exactly where the arithmetic
 * stays exact, and with a tolerance where roots, divisions or the functions' own margins come in.
 */
import { describe, expect, it, test } from 'vitest';
import {
  centroidOf, clipConvex, clipHalf, clipSegment, insetConvex, inPolygon, isConvex, polygonArea, segmentOutside, simplify, subtractConvex,
  type Point,
} from './plane';
import { acrossPlane, arcThrough, frame, fromPlane, isLevel, isUpright, planeSection, toPlane } from './plane-frame';

const rect = (x0: number, y0: number, x1: number, y1: number): Point[] => [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];
const areaOf = (pieces: readonly (readonly Point[])[]) => pieces.reduce((sum, piece) => sum + Math.abs(polygonArea(piece)), 0);

describe('polygons', () => {
  test('area and centroid keep their digits far from the origin', () => {
    // The square of 5e8 is beyond 2^53, so products of the raw coordinates would lose the units;
    // measuring from the first corner keeps 2 · 4 = 8 exact.
    const far = rect(5e8, 5e8, 5e8 + 2, 5e8 + 4);
    expect(polygonArea(far)).toBe(8);
    expect(centroidOf(far)).toEqual([5e8 + 1, 5e8 + 2]);
  });

  test('of polygons side by side exactly one holds a point on the shared edge', () => {
    const cells = [rect(0, 0, 1, 1), rect(1, 0, 2, 1), rect(0, 1, 1, 2), rect(1, 1, 2, 2)];
    for (const p of [[1, 0.5], [1, 1], [0.5, 1]] as Point[]) expect(cells.filter((cell) => inPolygon(cell, p))).toHaveLength(1);
  });

  test('a point in the middle of a side goes, a triangle stays', () => {
    expect(simplify([[0, 0], [5, 0], [10, 0], [10, 10], [0, 10]], 0.1)).toEqual(rect(0, 0, 10, 10));
    expect(simplify([[0, 0], [5, 0], [10, 0]], 0.1)).toHaveLength(3);
  });

  test('convexity does not depend on the sense, and points on a line are convex', () => {
    expect([rect(0, 0, 1, 1), rect(0, 0, 1, 1).reverse(), [[0, 0], [1, 0], [2, 0]] as Point[]].map(isConvex)).toEqual([true, true, true]);
    expect(isConvex([[0, 0], [4, 0], [4, 4], [2, 1]])).toBe(false);
  });
});

describe('clipping', () => {
  const square = rect(0, 0, 10, 10);

  test('a convex clip may run either way round', () => {
    const clip = rect(5, 5, 20, 20);
    expect(polygonArea(clipConvex(square, clip))).toBe(25);
    expect(clipConvex(square, clip.toReversed())).toHaveLength(4);
    expect(clipConvex(square, rect(11, 0, 12, 1))).toEqual([]);
  });

  test('a hexagon of side 100 moved in by 10, and by more than it has', () => {
    const hexagon = Array.from({ length: 6 }, (_, i): Point => [100 * Math.cos((i * Math.PI) / 3), 100 * Math.sin((i * Math.PI) / 3)]);
    // Each edge of the original hexagon is moved in and cuts what the earlier ones left. Moved by
    // 100, more than the apothem, they leave nothing.
    const smaller = insetConvex(hexagon, 10);
    expect(smaller).toHaveLength(6);
    // the apothem falls from 86.6 to 76.6, and the area with its square
    expect(polygonArea(smaller!) / polygonArea(hexagon)).toBeCloseTo((1 - 10 / (50 * Math.sqrt(3))) ** 2, 9);
    expect(insetConvex(hexagon, 100)).toBeNull();
  });

  test('a segment across the notch of a U has two pieces, one along an edge has none cut off', () => {
    const u: Point[] = [[0, 0], [30, 0], [30, 20], [20, 20], [20, 10], [10, 10], [10, 20], [0, 20]];
    // The segment is 40 long, so the walls cut it at 0.125, 0.375, 0.625 and 0.875; only stretches
    // whose middle lies inside are kept.
    expect(clipSegment(u, [-5, 15], [35, 15])).toEqual([[[0, 15], [10, 15]], [[20, 15], [30, 15]]]);
    // The middle [15, 0] lies on a lower edge, which `inPolygon` counts as inside; along an upper
    // edge the list would be empty.
    expect(clipSegment(u, [5, 0], [25, 0])).toEqual([[[5, 0], [25, 0]]]);
  });

  test('what a line cuts off and what it leaves make up the whole', () => {
    const [a, b]: Point[] = [[-3, 1], [12, 7]];
    // The line passes x = 0 at 2.2 and x = 10 at 6.2, which leaves 58 above it and 42 below.
    expect(polygonArea(clipHalf(square, a, b, 1)) + polygonArea(clipHalf(square, a, b, -1))).toBeCloseTo(100, 9);
  });

  // The four pieces come off in the order below, right, above and left: 30 + 28 + 24 + 9 = 91. For
  // the square beside, only the area is checked, hence the null count.
  test.each([
    ['inside', rect(3, 3, 6, 6), 4, 91],
    ['beside', rect(20, 0, 30, 10), null, 100],
    ['over all of it', rect(-1, -1, 11, 11), 0, 0],
  ])('taking away a square %s', (_, cut, count, area) => {
    const pieces = subtractConvex(square, cut);
    if (count !== null) expect(pieces).toHaveLength(count);
    expect(areaOf(pieces)).toBeCloseTo(area, 9);
  });

  test.each([
    ['through', [[-5, 5], [15, 5]], [[[-5, 5], [0, 5]], [[10, 5], [15, 5]]]],
    ['along an edge', [[-5, 0], [15, 0]], [[[-5, 0], [0, 0]], [[10, 0], [15, 0]]]],
    ['past', [[-5, -1], [15, -1]], [[[-5, -1], [15, -1]]]],
  ] as [string, [Point, Point], [Point, Point][]][])('a segment that runs %s a square', (_, segment, pieces) => {
    const found = segmentOutside(segment, square);
    expect(found).toHaveLength(pieces.length);
    // The cuts may lie 1e-6 outside the square, the margin of `segmentOutside`, so five decimals
    // are asked for and not more.
    found.flat(2).forEach((value, i) => expect(value).toBeCloseTo(pieces.flat(2)[i], 5));
  });
});

describe('planes', () => {
  it('carries points into a plane and back', () => {
    const F = frame([10, 20, 30], [0.6, 0, 0.8]);
    expect(fromPlane(F, ...toPlane(F, [1, 2, 3])).map((value) => Math.round(value * 1e9) / 1e9)).toEqual([1, 2, 3]);
    expect([isLevel(frame([0, 0, 0], [0, 0, 1])), isUpright(frame([0, 0, 0], [0, 1, 0])), isUpright(F)]).toEqual([true, true, false]);
    const across = acrossPlane(frame([0, 0, 5], [0, 0, 1]), [1, 0], [1, 3]);
    expect(across?.x).toEqual([0, 1, 0]);
    expect(isUpright(across!)).toBe(true);
    expect(acrossPlane(F, [1, 1], [1, 1])).toBeNull();
  });

  it('cuts triangles, but not those that lie in the plane or only touch it', () => {
    const F = frame([0, 0, 0], [0, 0, 1]);
    expect(planeSection(F, [0, 0, 0, 1, 0, 0, 0, 1, 0])).toEqual([]);
    expect(planeSection(F, [0, 0, 0, 1, 0, 1, 0, 1, 1])).toEqual([]);
    // Two sides pass between -1 and 1 and are cut halfway, at [1, 0] and [0, 0]; the third stays
    // above the plane.
    expect(planeSection(F, [0, 0, -1, 2, 0, 1, 0, 0, 1])).toEqual([[1, 0, 0, 0]]);
  });

  it('draws the arc through three points', () => {
    const arc = arcThrough([0, 0], [1, 1], [2, 0]);
    // From the left end over the top to the right end is clockwise, half a turn about [1, 0].
    expect(arc).toMatchObject({ c: [1, 0], r: 1, ccw: false });
    expect(arc?.sweep).toBeCloseTo(Math.PI, 12);
    expect(arcThrough([0, 0], [1, 0], [2, 0])).toBeNull();
  });
});
