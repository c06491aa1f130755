/*
 * Checks the area functions against results that can be worked out by hand: sizes, numbers of
 * pieces and corners, and the direction of loops. Random rods are then compared with a plain
 * point-in-polygon answer, and the last test covers the grid that finds neighbouring edges when
 * polygons are cut.
 */
import { expect, test } from 'vitest';
import { Grid } from './grid';
import { grow, inArea, loopsOf, sizeOf, subtract, union, type Area } from './areas';
import { areaOf, boxCorners, inPolygon, rodPolygon, toBoundary, type Point, type Polygon } from './plane';

const square = (x0: number, y0: number, x1: number, y1: number) => boxCorners([x0, y0, x1, y1]);
const total = (areas: readonly Area[]) => areas.reduce((sum, area) => sum + sizeOf(area), 0);

test('a strip across cuts an area in two, a hole stays a hole', () => {
  const plate = union([square(0, 0, 10, 10)]);
  expect(subtract(plate, [square(4, -1, 6, 11)]).map(sizeOf)).toEqual([40, 40].map((size) => expect.closeTo(size, 6)));
  const [frame] = subtract(plate, [square(4, 4, 6, 6)]);
  // The hole runs clockwise, so its size counts as negative: 100 - 4 = 96.
  expect([frame.holes.length, sizeOf(frame)]).toEqual([1, expect.closeTo(96, 6)]);
  expect(loopsOf(frame).map(areaOf).map(Math.sign)).toEqual([1, -1]);
});

test('polygons that share edges join without a seam', () => {
  // The last square runs clockwise; union turns it round first, or it would cancel instead of add.
  const areas = union([square(0, 0, 5, 5), square(5, 0, 10, 5), square(0, 5, 10, 10).toReversed()]);
  expect(areas).toHaveLength(1);
  expect(areas[0].outer).toHaveLength(4);
});

test('pieces that touch in one corner stay two', () => {
  expect(union([square(0, 0, 1, 1), square(1, 1, 2, 2)])).toHaveLength(2);
});

test('growing and shrinking', () => {
  const plate = union([square(0, 0, 10, 10)]);
  expect(total(grow(plate, -1))).toBeCloseTo(64, 4);
  const grown = total(grow(plate, 1));
  // The sides add 4 × 10 × 1, the corners a polygon inside a circle of radius 1, so less than π;
  // with `around` it encloses the circle.
  expect(grown).toBeGreaterThan(100 + 40 + 3);
  expect(grown).toBeLessThan(100 + 40 + Math.PI);
  expect(total(grow(plate, 1, true))).toBeGreaterThan(100 + 40 + Math.PI);
  // a dumb-bell whose bar is too thin for the way in and out
  const parts = union([square(0, 0, 4, 4), square(4, 1.9, 8, 2.1), square(8, 0, 12, 4)]);
  // Shrinking takes 0.2 from both sides of a bar 0.2 high, so growing back has nothing to restore.
  expect(grow(grow(parts, -0.2), 0.2)).toHaveLength(2);
});

test('many overlapping shapes agree with a test of single places', () => {
  // A fixed seed repeats the same shapes in every run.
  let seed = 7;
  const random = () => (seed = (seed * 16807) % 2147483647) / 2147483647;
  const shapes = (count: number): Polygon[] =>
    Array.from({ length: count }, () => {
      const at = (): Point => [random() * 40, random() * 40];
      const a = at();
      return rodPolygon(a, random() < 0.3 ? a : [a[0] + random() * 9 - 4, a[1] + random() * 9 - 4], 0.3 + random() * 1.5);
    });
  for (let round = 0; round < 5; round++) {
    const [solid, cut] = [shapes(60), shapes(60)];
    const areas = subtract(union(solid), cut);
    for (let i = 0; i < 400; i++) {
      const p: Point = [random() * 40, random() * 40];
      // Lattice rounding moves edges slightly, so places this near a rim prove nothing.
      if ([...solid, ...cut].some((polygon) => toBoundary(p, polygon) < 1e-3)) continue;
      const truly = solid.some((polygon) => inPolygon(polygon, p)) && !cut.some((polygon) => inPolygon(polygon, p));
      expect(areas.some((area) => inArea(area, p))).toBe(truly);
    }
  }
});

test('a pair of boxes is met once, however many cells they share', () => {
  const grid = Grid.of([[0, 0, 9, 9], [1, 1, 8, 8], [20, 20, 21, 21], [-3, -3, 0.5, 0.5]], 4);
  const met: string[] = [];
  grid.pairs((n, m) => met.push(`${n} ${m}`));
  // Boxes 1 and 3 don't overlap (1 against 0.5), yet are reported: pairs are only candidates.
  expect(met.sort()).toEqual(['0 1', '0 3', '1 3']);
  const near: number[] = [];
  grid.near([7, 7, 30, 30], (n) => near.push(n));
  expect(near.sort()).toEqual([0, 1, 2]);
});
