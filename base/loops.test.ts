/*
 * Checks the loop finder and polygon subtraction in two ways. Small plans made from axis-parallel
 * rectangles have areas that can be worked out by hand. Random nets and triangles are compared
 * with a count or balance reached by another route. The random cases draw from a seeded generator,
 * so the order of the draws is part of each case: an extra draw early in a test changes everything
 * after it.
 */
import { describe, expect, test } from 'vitest';
import { labelPoint, loopAt, planLoops } from './loops';
import { subtractPolygons } from './overlay';
import { distance, inPolygon, left, along, polygonArea, sub, turned, unit, type Point } from './plane';
import { randomFrom, shuffled } from './random';

/**
 * Corners run anticlockwise from the lower left, just as cleaned loops do, so results can be
 * compared with a rect corner by corner.
 */
const rect = (x0: number, y0: number, x1: number, y1: number): Point[] => [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];

/// A wall as a plain rectangle that reaches half its thickness beyond its ends.
function strip(a: Point, b: Point, t = 100): Point[] {
  // The two ends must differ, since a wall without length has no direction.
  const u = unit(sub(b, a))!;
  const n = left(u);
  const [p, q] = [along(a, u, -t / 2), along(b, u, t / 2)];
  return [along(p, n, -t / 2), along(q, n, -t / 2), along(q, n, t / 2), along(p, n, t / 2)];
}
/// Four walls that touch at their corners without overlapping.
const frame = (x0: number, y0: number, x1: number, y1: number, t = 100): Point[][] => [
  rect(x0, y0, x1, y0 + t), rect(x0, y1 - t, x1, y1), rect(x0, y0 + t, x0 + t, y1 - t), rect(x1 - t, y0 + t, x1, y1 - t),
];
const area = (a: number, b: number) => a * b;

describe('loops of a plan', () => {
  test('walls that only touch close a room, and a block in it is a hole', () => {
    // The room measures 4800 by 3800 inside the walls. Less the block of 600 by 600 that leaves
    // 17,880,000, and the block's four sides raise the perimeter from 17,200 to 19,600.
    const { rooms, outlines } = planLoops([...frame(0, 0, 5000, 4000), rect(2000, 1500, 2600, 2100)]);
    expect(rooms).toHaveLength(1);
    expect(rooms[0]).toMatchObject({ poly: rect(100, 100, 4900, 3900), area: area(4800, 3800) - area(600, 600), perimeter: 2 * (4800 + 3800) + 2400 });
    expect(rooms[0].holes).toHaveLength(1);
    // Holes run clockwise, so their signed area is negative and is simply added to that of the
    // room.
    expect(polygonArea(rooms[0].holes[0])).toBe(-area(600, 600));
    // Outlines drop their holes, so the frame counts with its full 5000 by 4000, room included.
    expect(outlines.map((each) => each.area)).toEqual([area(5000, 4000), area(600, 600)]);
    expect(outlines[0].poly).toEqual(rect(0, 0, 5000, 4000));
    // The centre (2500, 2000) falls in the block. At that height the free stretches are 100 to
    // 2000 and 2600 to 4900, so the label moves to the middle of the wider one, x = 3750.
    expect(inPolygon(rooms[0].holes[0], labelPoint(rooms[0].poly, rooms[0].holes))).toBe(false);
  });

  test('rooms within rooms each keep their own outline', () => {
    const { rooms } = planLoops([...frame(0, 0, 9000, 9000), ...frame(2000, 2000, 7000, 7000), ...frame(4000, 4000, 5000, 5000)]);
    expect(rooms.map((room) => [room.area, room.holes.length])).toEqual([
      [area(8800, 8800) - area(5000, 5000), 1],
      [area(4800, 4800) - area(1000, 1000), 1],
      [area(800, 800), 0],
    ]);
    // The points at x = 150, 2150 and 4150 lie just inside the left wall of each frame. The
    // outermost polygon contains all three, so only the test against holes tells the rooms apart.
    expect(rooms.map((_, i) => loopAt(rooms, [150 + 2000 * i, 4500]))).toEqual(rooms);
    expect(loopAt(rooms, [50, 50])).toBeUndefined();
  });

  // The number is how many rooms should result. A line counts only where it has different open
  // regions on its two sides, so loose ends and the parts inside walls divide nothing.
  test.each<[string, [Point, Point][], number]>([
    ['across the room', [[[1000, 100], [1000, 3900]]], 2],
    ['from inside one wall to inside another', [[[1000, 50], [1000, 3950]]], 2],
    ['that end in the open', [[[1000, 100], [1000, 2000]], [[1000, 2000], [1500, 2000]]], 1],
    ['that lead to the block only once', [[[2300, 100], [2300, 1500]]], 1],
    ['that lead to the block from both sides', [[[2300, 100], [2300, 1500]], [[2300, 2100], [2300, 3900]]], 2],
    ['that close a loop in the middle', [[[3000, 500], [3500, 500]], [[3500, 500], [3500, 900]], [[3500, 900], [3000, 500]]], 2],
    ['that cross each other', [[[500, 100], [500, 3900]], [[100, 700], [4900, 700]]], 4],
  ])('separators %s', (_, lines, count) => {
    const walls = [...frame(0, 0, 5000, 4000), rect(2000, 1500, 2600, 2100)];
    const { rooms, outlines } = planLoops(walls, { lines });
    expect(rooms).toHaveLength(count);
    // Separators have no width: however they divide the room, the areas still add up to the same
    // total.
    expect(rooms.reduce((sum, room) => sum + room.area, 0)).toBeCloseTo(area(4800, 3800) - area(600, 600), 3);
    expect(outlines).toEqual(planLoops(walls).outlines);
  });

  test('lines alone close regions', () => {
    const corners: Point[] = [[0, 0], [3000, 0], [3000, 2000], [0, 2000]];
    const lines = corners.map((p, i): [Point, Point] => [p, corners[(i + 1) % 4]]);
    // The line at x = 1000 cuts the rectangle into 1000 by 2000 and 2000 by 2000, listed from the
    // left. Its ends stick out by 500 and have the unbounded region on both sides, so they add
    // nothing.
    expect(planLoops([], { lines: [...lines, [[1000, -500], [1000, 2500]]] }).rooms.map((room) => room.area)).toEqual([2e6, 4e6]);
    expect(planLoops([], { lines: lines.slice(1) }).rooms).toEqual([]);
  });

  test('a hair between two walls is no room, whatever the rounding', () => {
    // The gap of 0.0007 and the overlap of 0.0004 are far below the default tolerance of 0.05, so
    // the corners merge and one plain rectangle of 5000 by 200 remains.
    const walls = [rect(0, 0, 5000, 100), rect(0, 100.0007, 3000, 200), rect(2999.9996, 100, 5000, 200)];
    const { rooms, outlines } = planLoops(walls);
    expect(rooms).toEqual([]);
    expect(outlines).toHaveLength(1);
    expect(outlines[0].poly).toHaveLength(4);
  });

  test('nothing gives nothing', () => expect(planLoops([])).toEqual({ rooms: [], outlines: [] }));
});

describe('random nets of walls', () => {
  // The corners of a grid, shaken, joined by most of its edges: by Euler's formula the faces are known.
  test.each(Array.from({ length: 40 }, (_, i) => i + 1))('net %i has the rooms that Euler counts, in any order and turned', (seed) => {
    const random = randomFrom(seed);
    const [columns, rows] = [2 + Math.floor(random() * 7), 2 + Math.floor(random() * 7)];
    // Each corner moves by at most 450 on a spacing of 3000, so edges meet only at shared corners
    // and the count of faces holds.
    const shake = () => (random() - 0.5) * 900;
    const nodes = Array.from({ length: columns * rows }, (_, i): Point => [(i % columns) * 3000 + shake(), Math.floor(i / columns) * 3000 + shake()]);
    const edges: [number, number][] = [];
    nodes.forEach((_, i) => {
      if (i % columns < columns - 1 && random() < 0.85) edges.push([i, i + 1]);
      if (i + columns < nodes.length && random() < 0.85) edges.push([i, i + columns]);
    });
    const group = nodes.map((_, i) => i);
    // Follows the links to the corner that stands for the whole group; two corners hang together
    // when they end at the same one.
    const top = (i: number): number => (group[i] === i ? i : top(group[i]));
    for (const [a, b] of edges) group[top(a)] = top(b);
    // Corners without an edge produce no wall, so they must not count as groups of their own.
    const used = new Set(edges.flat());
    const groups = new Set([...used].map(top)).size;
    // Bounded faces are edges less corners plus groups: a single square cell gives 4 - 4 + 1 = 1.
    const faces = edges.length - used.size + groups;

    const walls = edges.map(([a, b]) => strip(nodes[a], nodes[b]));
    const found = planLoops(walls);
    expect(found.rooms).toHaveLength(faces);
    expect(found.outlines).toHaveLength(groups);

    expect(planLoops(shuffled(walls, random))).toEqual(found);
    const size = (loops: { area: number }[]) => loops.map((loop) => Math.round(loop.area / 1000));
    const turn = random() * 7;
    // Moving and turning the plan changes the rounding and also which room is leftmost, so only
    // the sorted sizes are compared, with a little slack.
    const elsewhere = planLoops(walls.map((wall) => wall.map((p): Point => turned([p[0] + 4e6, p[1] - 3e6], turn))));
    const sorted = (list: number[]) => list.toSorted((a, b) => a - b);
    sorted(size(elsewhere.rooms)).forEach((value, i) => expect(Math.abs(value - sorted(size(found.rooms))[i])).toBeLessThanOrEqual(2));
  });
});

describe('what is left of a polygon outside others', () => {
  const square = rect(0, 0, 1000, 1000);
  test.each([
    ['nothing near', [rect(2000, 0, 3000, 10)], [1e6]],
    ['a neighbour that touches', [rect(1000, 0, 2000, 1000)], [1e6]],
    ['a strip through the middle', [rect(-10, 400, 1010, 600)], [4e5, 4e5]],
    ['two strips that overlap', [rect(-10, 400, 600, 600), rect(500, 400, 1010, 600)], [4e5, 4e5]],
    ['all of it', [rect(-10, -10, 1010, 1010)], []],
  ])('%s', (_, others, areas) => {
    // Strips that overlap cover the middle twice, yet any cover above zero counts the same, so two
    // pieces of 1000 by 400 remain either way.
    expect(subtractPolygons(square, others, 0.01).map(({ poly }) => polygonArea(poly))).toEqual(areas);
  });

  test('random triangles: the pieces and the common part make up the whole', () => {
    const random = randomFrom(7);
    const triangle = () => Array.from({ length: 3 }, (): Point => [random() * 1000, random() * 1000]);
    // Adding the holes subtracts them, as their area is negative; one arises when a triangle lies
    // wholly inside the other.
    const size = (regions: { poly: Point[]; holes: Point[][] }[]) =>
      regions.reduce((sum, { poly, holes }) => sum + polygonArea(poly) + holes.reduce((cut, hole) => cut + polygonArea(hole), 0), 0);
    for (let i = 0; i < 300; i++) {
      const [a, b] = [triangle(), triangle()];
      const onlyA = size(subtractPolygons(a, [b], 0.001));
      const onlyB = size(subtractPolygons(b, [a], 0.001));
      // The common part is worked out from a and must match what b loses. With areas 300 and 250,
      // of which 200 and 150 are left, both sides give 100. The triangles may run either way
      // round, hence the absolute values.
      const common = Math.abs(polygonArea(a)) - onlyA;
      expect(Math.abs(Math.abs(polygonArea(b)) - onlyB - common)).toBeLessThan(2);
    }
  });
});

test('the label point of an L lies inside it', () => {
  const l: Point[] = [[0, 0], [1000, 0], [1000, 100], [100, 100], [100, 1000], [0, 1000]];
  // The centroid is near (287, 287), outside both arms, which are 100 wide. The label therefore
  // goes to x = 50 at that height, in the upright arm.
  expect(inPolygon(l, labelPoint(l))).toBe(true);
  expect(distance(labelPoint(rect(0, 0, 4, 2)), [2, 1])).toBe(0);
});
