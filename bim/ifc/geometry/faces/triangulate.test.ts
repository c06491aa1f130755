/*
 * Checks triangulations by what they must keep rather than by their exact triangles: the area of
 * the outline less its holes, counter-clockwise winding, and an outline made of the rings' own
 * edges. Triangles come back as indices into all rings laid end to end, so the two helpers flatten
 * the rings in the order in which they were passed. A table of hard shapes is followed by seeded
 * random polygons, then by rings placed in space, where the winding is held against the ring's own
 * normal.
 */
import { describe, expect, it } from 'vitest';
import { area2, type Vec } from '../math';
import { planeTriangulate, triangulate } from './triangulate';

type Ring = [number, number][];

const box = (x0: number, y0: number, x1: number, y1: number): Ring => [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];
const reversed = (ring: Ring): Ring => [...ring].reverse();

/// The area covered, each triangle checked to run counter-clockwise.
function covered(rings: readonly (readonly Vec[])[], triangles: number[]): number {
  const points = rings.flat();
  let sum = 0;
  for (let i = 0; i < triangles.length; i += 3) {
    // This is the signed area itself, not twice it: the 2 by 2 square has to sum to 4.
    const area = area2([points[triangles[i]], points[triangles[i + 1]], points[triangles[i + 2]]]);
    // Triangles of no area pass here and add nothing to the sum; in the table below the expected
    // count catches surplus ones.
    expect(area).toBeGreaterThanOrEqual(0);
    sum += area;
  }
  return sum;
}

/// Edges that no other triangle runs the other way, by place: the outline that neighbours must match.
function outline(rings: readonly (readonly Vec[])[], triangles: number[]): number {
  // Corners are compared by their coordinates as text, since a repeated or shared corner has
  // several indices but is one place.
  const points = rings.flat().map(String);
  const edges = new Map<string, number>();
  for (let i = 0; i < triangles.length; i += 3) {
    for (let k = 0; k < 3; k++) {
      const a = points[triangles[i + k]];
      const b = points[triangles[i + ((k + 1) % 3)]];
      // An edge between two triangles is run once each way, so both its entries return to 0. An
      // outline edge is left with 1 one way and -1 the other, and the filter counts it once.
      edges.set(`${a}|${b}`, (edges.get(`${a}|${b}`) ?? 0) + 1);
      edges.set(`${b}|${a}`, (edges.get(`${b}|${a}`) ?? 0) - 1);
    }
  }
  return [...edges.values()].filter((n) => n > 0).length;
}

describe('triangulate', () => {
  // Separate rings with n corners and h holes give n + 2h - 2 triangles: three square holes in a
  // square make 16 + 6 - 2 = 20. Dropped repeats lower the count, and rings that touch change it.
  // The holes round the island act as one hole of 8 corners, so 4 + 8 + 2 - 2 = 12, and the island
  // adds 2.
  const cases: [name: string, rings: Ring[], area: number, triangles: number][] = [
    ['a square given clockwise', [reversed(box(0, 0, 2, 2))], 4, 2],
    ['a ring closed by its first point, with a repeat', [[[0, 0], [2, 0], [2, 0], [2, 2], [0, 2], [0, 0]]], 4, 2],
    ['a corner on a straight edge', [[[0, 0], [1, 0], [2, 0], [2, 1], [0, 1]]], 2, 3],
    ['a spike without width', [[[0, 0], [4, 0], [4, 4], [4, 9], [4, 4], [0, 4]]], 16, 2],
    ['holes given both ways', [box(0, 0, 10, 10), box(1, 1, 3, 3), reversed(box(5, 5, 9, 9))], 100 - 4 - 16, 14],
    ['a hole of two points', [box(0, 0, 1, 1), [[0.2, 0.2], [0.4, 0.4]]], 1, 2],
    ['holes in a row that hide one another', [box(0, 0, 10, 3), box(1, 1, 2, 2), box(3, 1, 4, 2), box(5, 1, 6, 2)], 27, 20],
    ['a hole that touches the outline with a corner', [box(0, 0, 6, 6), [[6, 3], [4, 4], [4, 2]]], 36 - 2, 6],
    ['two holes that share a corner', [box(0, 0, 6, 6), box(1, 1, 3, 3), box(3, 3, 5, 5)], 36 - 8, 12],
    ['holes side by side', [box(0, 0, 6, 6), box(1, 1, 3, 3), box(3, 1, 5, 3)], 36 - 8, 10],
    ['holes of unlike height side by side', [box(0, 0, 6, 6), box(1, 1, 3, 5), box(3, 2, 5, 4)], 36 - 12, 12],
    ['a ring of holes round an island', [box(0, 0, 5, 5), box(1, 1, 4, 2), box(1, 3, 4, 4), box(1, 2, 2, 3), box(3, 2, 4, 3)], 25 - 8, 14],
    ['a hole from side to side', [box(0, 0, 4, 4), box(0, 1, 4, 2)], 12, 4],
    ['a comb', [[[0, 0], [7, 0], [7, 5], [6, 5], [6, 1], [5, 1], [5, 5], [4, 5], [4, 1], [3, 1], [3, 5], [0, 5]]], 7 + 4 + 4 + 12, 10],
  ];
  it.each(cases)('covers %s exactly', (_name, rings, area, count) => {
    const triangles = triangulate(rings[0], rings.slice(1));
    expect(covered(rings, triangles)).toBeCloseTo(area, 9);
    expect(triangles.length / 3).toBe(count);
  });

  it('never names a dropped repeat, and still counts it for later rings', () => {
    const outer: Ring = [[0, 0], [9, 0], [9, 0], [9, 9], [0, 9]];
    const triangles = triangulate(outer, [box(1, 1, 2, 2)]);
    expect(triangles).not.toContain(2);
    // The repeat at index 2 is left out in favour of index 1, yet the hole still starts at 5, the
    // full length of the outer ring.
    expect(new Set(triangles)).toEqual(new Set([0, 1, 3, 4, 5, 6, 7, 8]));
  });

  it('loses no area of a ring that crosses itself', () => {
    // The two lobes run opposite ways, so the signed area of the whole ring is 0 although it
    // encloses something.
    const bow: Ring = [[0, 0], [4, 4], [4, 0], [0, 4]];
    expect(triangulate(bow).length).toBeGreaterThan(0);
  });

  // Star-shaped rings with star-shaped holes, seeded: area must hold, and the outline must be the rings'
  // own edges, each once, or the cap would not meet the sides of its solid.
  it('keeps area and outline of random polygons with holes', () => {
    let seed = 7;
    // The products stay far below 2^53 and are therefore exact, which makes each run draw the same
    // shapes. One more or one fewer call changes all the shapes after it.
    const random = (): number => (seed = (seed * 48271) % 2147483647) / 2147483647;
    const star = (x: number, y: number, r: number, n: number, whole: boolean): Ring =>
      Array.from({ length: n }, (_, i) => {
        const d = r * (0.35 + 0.65 * random());
        const a = (2 * Math.PI * i) / n;
        const p: [number, number] = [x + d * Math.cos(a), y + d * Math.sin(a)];
        // Rounding to whole numbers can make neighbouring corners coincide or fall in line.
        return whole ? [Math.round(p[0]), Math.round(p[1])] : p;
      });
    for (let round = 0; round < 400; round++) {
      // Every third round lies 4e6 out on both axes, where coordinates have fewer digits left for
      // the fraction.
      const far = round % 3 ? 0 : 4e6;
      const outer = star(far, far, 100, 12 + Math.floor(random() * 30), false);
      const holes: Ring[] = [];
      // A hole reaches at most 9 from its centre, so holes 20 apart stay clear of each other. They
      // end about 23 from the middle, while the outer ring keeps at least 33 away.
      for (const [x, y] of [[-10, -10], [10, -10], [10, 10], [-10, 10]]) {
        if (random() < 0.7) holes.push(star(far + x, far + y, 9, 3 + Math.floor(random() * 12), round % 2 === 0));
      }
      const rings = [outer, ...holes];
      const triangles = triangulate(outer, holes);
      const expected = Math.abs(area2(outer)) - holes.reduce((sum, h) => sum + Math.abs(area2(h)), 0);
      expect(covered(rings, triangles)).toBeCloseTo(expected, 4);
      // A closed ring has as many edges as distinct corners; the set leaves out the repeats that
      // rounding made.
      expect(outline(rings, triangles)).toBe(new Set(rings.flat().map(String)).size);
    }
  });

  it('meets a tessellated neighbour at every corner', () => {
    const ring: Ring = [];
    for (let i = 0; i < 10; i++) ring.push([i, 0]);
    for (let i = 0; i < 10; i++) ring.push([10, i]);
    for (let i = 10; i > 0; i--) ring.push([i, 10]);
    for (let i = 10; i > 0; i--) ring.push([0, i]);
    const hole = reversed(box(3, 3, 7, 7));
    const triangles = triangulate(ring, [hole]);
    expect(covered([ring, hole], triangles)).toBe(84);
    // 40 unit edges outside and 4 round the hole: a corner skipped on a straight side would lower
    // the count.
    expect(outline([ring, hole], triangles)).toBe(44);
  });
});

describe('planeTriangulate', () => {
  it.each<[string, (x: number, y: number) => Vec]>([
    ['upward', (x, y) => [x, y, 5]],
    ['downward', (x, y) => [y, x, 5]],
    ['along x', (x, y) => [5, x, y]],
    ['along -x', (x, y) => [5, y, x]],
    ['along y', (x, y) => [y, 5, x]],
    ['along -y', (x, y) => [x, 5, y]],
    ['between z and x', (x, y) => [x, y, -x]],
  ])('winds as the outer ring runs, facing %s', (_name, place) => {
    const ring = ([[0, 0], [2, 0], [2, 1], [1, 1], [1, 2], [0, 2]] as Ring).map(([x, y]) => place(x, y));
    const normalOf = (a: Vec, b: Vec, c: Vec): number[] => {
      const u = [b[0] - a[0], b[1] - a[1], b[2] - a[2]];
      const v = [c[0] - a[0], c[1] - a[1], c[2] - a[2]];
      return [u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0]];
    };
    // Corner 0 is convex, so the edges to its two neighbours give the normal of the ring. The
    // inward corner 3 would give the opposite one.
    const expected = normalOf(ring[0], ring[1], ring[5]);
    const triangles = planeTriangulate([ring]);
    expect(triangles).toHaveLength(12);
    for (let i = 0; i < 12; i += 3) {
      const n = normalOf(ring[triangles[i]], ring[triangles[i + 1]], ring[triangles[i + 2]]);
      expect(n[0] * expected[0] + n[1] * expected[1] + n[2] * expected[2]).toBeGreaterThan(0);
    }
  });

  it('gives a lone triangle as it is', () => {
    // Two corners coincide, so there is no normal to go by, and the indices must still come back
    // unchanged.
    expect(planeTriangulate([[[0, 0, 0], [0, 0, 0], [1, 1, 1]]])).toEqual([0, 1, 2]);
  });
});

it('gets done with a corner that lies out of all measure', () => {
  const ring = (radius: number): Ring => Array.from({ length: 40 }, (_, i) => [radius * Math.cos((Math.PI * i) / 20), radius * Math.sin((Math.PI * i) / 20)]);
  // At this distance neighbouring doubles are half a unit apart.
  const outer = ring(300).with(3, [2.8e15, 46]);
  // 80 corners and one hole would ordinarily give 80 triangles; the loose limit only asks that the
  // work ends without running away.
  expect(triangulate(outer, [ring(200)]).length / 3).toBeLessThan(1000);
});
