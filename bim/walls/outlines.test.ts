/*
 * Checks wall outlines in two ways. Small drawings have their corners worked out by hand. Random
 * ones are judged by what must hold for any drawing: walls share no area, no part of an axis lies
 * bare, and in the nets the rooms come out in the number that the graph of walls foretells. The
 * random drawings are built from the test's number as seed, so a failing one can be run again
 * alone.
 */
import { describe, expect, test } from 'vitest';
import { planLoops } from '../../base/loops';
import { overlay, subtractPolygons } from '../../base/overlay';
import { distance, inPolygon, polygonArea, segmentDistance, turned, type Point } from '../../base/plane';
import { randomFrom, shuffled } from '../../base/random';
import { simpleCCW, stackTwins, wallOutlines, type Outline, type OutlineWall } from './outlines';
import { wallGeom } from './wall-geometry';

const wall = (key: string, a: Point, b: Point, t = 200, more: Partial<OutlineWall> = {}): OutlineWall => ({ key, a, b, t, ...more });

/// The corners of an outline, rounded to 0.1 mm, from the one that is leftmost and lowest.
function corners(outline: Outline | undefined): Point[] {
  // Rounding can give -0, which toEqual tells apart from 0; the || 0 makes them the same.
  const points = (outline ?? []).map(([x, y]): Point => [Math.round(x * 10) / 10 || 0, Math.round(y * 10) / 10 || 0]);
  // An outline may start at any of its corners, so it is turned to a fixed start before it is
  // compared. The direction in which it runs still counts.
  const first = points.reduce((best, [x, y], i) => (x < points[best][0] || (x === points[best][0] && y < points[best][1]) ? i : best), 0);
  return [...points.slice(first), ...points.slice(0, first)];
}

describe('outlines by hand', () => {
  // In the mitred case A has its faces at y = -100 and 100, B at x = 950 and 1050. The cut joins
  // the crossing of the inner faces, (950, 100), to that of the outer ones, (1050, -100), and both
  // outlines hold these two points.
  test.each<[string, OutlineWall[], Record<string, Point[]>]>([
    ['a wall alone ends square', [wall('A', [0, 0], [1000, 0])], { A: [[0, -100], [1000, -100], [1000, 100], [0, 100]] }],
    [
      'a corner is mitred',
      [wall('A', [0, 0], [1000, 0]), wall('B', [1000, 0], [1000, 900], 100)],
      { A: [[0, -100], [1050, -100], [950, 100], [0, 100]], B: [[950, 100], [1050, -100], [1050, 900], [950, 900]] },
    ],
    [
      'a wall that ends on another is cut at its face, wherever in the wall it was drawn to',
      [wall('A', [0, 0], [2000, 0]), wall('B', [1000, 60], [1000, 900], 100), wall('C', [500, 900], [500, -80], 100)],
      {
        A: [[0, -100], [2000, -100], [2000, 100], [0, 100]],
        B: [[950, 100], [1050, 100], [1050, 900], [950, 900]],
        C: [[450, 100], [550, 100], [550, 900], [450, 900]],
      },
    ],
    [
      'ends drawn into each other make a corner',
      [wall('A', [0, 0], [1060, 0]), wall('B', [1000, -70], [1000, 900])],
      { A: [[0, -100], [1100, -100], [900, 100], [0, 100]], B: [[900, 100], [1100, -100], [1100, 900], [900, 900]] },
    ],
    [
      'a thicker wall going on in line leaves a step',
      [wall('A', [0, 0], [1000, 0]), wall('B', [1000, 0], [2000, 0], 100)],
      { A: [[0, -100], [1000, -100], [1000, 100], [0, 100]], B: [[1000, -50], [2000, -50], [2000, 50], [1000, 50]] },
    ],
    [
      'of three walls, the two in line run through',
      [wall('A', [0, 0], [1000, 0]), wall('B', [2000, 0], [1000, 0]), wall('C', [1000, 0], [1000, 900], 100)],
      { A: [[0, -100], [1000, -100], [1000, 100], [0, 100]], C: [[950, 100], [1050, 100], [1050, 900], [950, 900]] },
    ],
    [
      'a free end forms no corner',
      [wall('A', [0, 0], [1000, 0], 200, { off: { b: true } }), wall('B', [1000, 0], [1000, 900])],
      { A: [[0, -100], [1000, -100], [1000, 100], [0, 100]], B: [[900, 100], [1000, 100], [1000, 0], [1100, 0], [1100, 900], [900, 900]] },
    ],
    [
      'a tapered wall meets another on its own faces',
      [wall('A', [0, 0], [1000, 0], 250, { ts: 200, te: 300, fix: 'left' }), wall('B', [1000, 0], [1000, 900])],
      { A: [[0, -75], [1100, -185], [900, 125], [0, 125]], B: [[900, 125], [1100, -185], [1100, 900], [900, 900]] },
    ],
  ])('%s', (_, walls, expected) => {
    const outlines = wallOutlines(walls);
    // Only the walls that a case names are compared; the one with three walls says nothing of B.
    for (const [key, points] of Object.entries(expected)) expect(corners(outlines.get(key))).toEqual(points);
  });

  test('at a butt corner the chosen wall runs to the outer face', () => {
    // Each wall tells the join from its own side: A meets B with its end and B meets A with its
    // start, so the two positions change places.
    const joins = (other: string, through: string, first: boolean): OutlineWall['joins'] => [
      { other, pos: first ? 'end' : 'start', otherPos: first ? 'start' : 'end', kind: 'L', style: 'butt', through },
    ];
    // When A runs through, it reaches B's outer face at x = 1100 and B begins at A's inner face, y
    // = 100. When B does, A stops at x = 900 and B begins at y = -100.
    for (const [through, a, b] of [
      ['A', [[0, -100], [1100, -100], [1100, 100], [0, 100]], [[900, 100], [1100, 100], [1100, 900], [900, 900]]],
      ['B', [[0, -100], [900, -100], [900, 100], [0, 100]], [[900, -100], [1100, -100], [1100, 900], [900, 900]]],
    ] as [string, Point[], Point[]][]) {
      const walls = [
        wall('A', [0, 0], [1000, 0], 200, { joins: joins('B', through, true) }),
        wall('B', [1000, 0], [1000, 900], 200, { joins: joins('A', through, false) }),
      ];
      // Both orders must give the same corners, so that the join decides and not the place in the
      // list.
      for (const list of [walls, walls.toReversed()]) {
        const outlines = wallOutlines(list);
        expect([corners(outlines.get('A')), corners(outlines.get('B'))]).toEqual([a, b]);
      }
    }
  });

  test('where walls cross, the thicker or chosen one runs through and the other is in two pieces', () => {
    // With null nobody is chosen and the thickness decides: A with 200 runs through B with 100.
    // Naming B turns that round although it is thinner.
    const cross = (through: string | null, t = 200) => {
      const joins: OutlineWall['joins'] = [{ other: 'B', pos: 'mid', otherPos: 'mid', kind: 'X', style: 'butt', through }];
      // Only A carries the join; B learns of it through A.
      return wallOutlines([wall('A', [0, 0], [2000, 0], t, { joins }), wall('B', [1000, -800], [1000, 900], 100)]);
    };
    const outlines = cross(null);
    expect(outlines.get('A')?.pieces).toBeUndefined();
    expect(outlines.get('B')?.pieces?.map(corners)).toEqual([
      [[950, -800], [1050, -800], [1050, -100], [950, -100]],
      [[950, 100], [1050, 100], [1050, 900], [950, 900]],
    ]);
    // B is 1700 long and loses the 200 of A's thickness. Its single outline has to measure the
    // same as its pieces of 700 and 800 together.
    expect(polygonArea(outlines.get('B')!)).toBeCloseTo(100 * 1500, 3);
    expect(cross('B').get('A')?.pieces).toHaveLength(2);
    expect(cross('B').get('B')?.pieces).toBeUndefined();
  });

  test('walls stacked on one line share an outline; walls without length have none', () => {
    const walls = [wall('A', [0, 0], [1000, 0]), wall('B', [0, 0], [1000, 0], 200.4), wall('C', [5, 5], [5, 5])];
    const outlines = wallOutlines(walls);
    // The very same object is expected, not just equal corners.
    expect(outlines.get('B')).toBe(outlines.get('A'));
    expect(outlines.has('C')).toBe(false);
    const twins = (t: number, fix?: 'right') => stackTwins([walls[0], wall('B', [0, 0], [1000, 0], t, { fix })]).size;
    // The limit for the thickness lies between 0.4 and 0.6 mm of difference. Walls of equal
    // thickness are still no twins when they are fixed on different sides.
    expect([twins(200.4), twins(200.6), twins(200, 'right')]).toEqual([1, 0, 0]);
  });

  test('a curved wall keeps its arcs, concentric with its axis', () => {
    // A bulge of 1 is a half circle, so the 2000 between the ends gives a radius of 1000.
    const outlines = wallOutlines([wall('A', [0, 0], [2000, 0], 200, { bulge: 1 }), wall('B', [2000, 0], [2000, 1500])]);
    const { bulged } = outlines.get('A')!;
    expect(bulged).toHaveLength(4);
    // The third number of a point is the bulge of the edge that starts there. The two faces are
    // walked in opposite directions, hence 1 and -1, and the straight ends have 0.
    expect(bulged!.map((p) => Math.round((p[2] ?? 0) * 1e6) / 1e6 || 0)).toEqual([1, 0, -1, 0]);
    // half a ring of 1000 mm and 200 mm
    expect(polygonArea(outlines.get('A')!)).toBeCloseTo(Math.PI * 1000 * 200, -3);
    expect(outlines.get('B')).not.toHaveProperty('bulged');
  });
});

// Random drawings

const NETS = Number(process.env.NETS ?? 60);

/**
 * Holes are added and not subtracted, which relies on their running the other way round and so
 * having a negative area.
 */
const areaOf = (loops: readonly { poly: Point[]; holes: Point[][] }[]) =>
  loops.reduce((sum, { poly, holes }) => sum + polygonArea(poly) + holes.reduce((cut, hole) => cut + polygonArea(hole), 0), 0);

/// What outlines share, and how much of the walls' axes none of them covers, in mm² and mm.
function faults(walls: readonly OutlineWall[], outlines: Map<string, Outline>): { shared: number; bare: Point[] } {
  // A wall in pieces is measured by its pieces; one without an outline counts as an empty polygon.
  const piecesOf = ({ key }: OutlineWall) => outlines.get(key)?.pieces ?? [outlines.get(key) ?? []];
  // a wall that lies wholly inside others keeps its outline
  const apart = walls.filter((each) => {
    const outline = outlines.get(each.key) ?? [];
    // A wall stays in the sum only if more than 2 % of its area lies outside the others. One that
    // is buried would otherwise count as shared with its whole area.
    return areaOf(subtractPolygons(outline, walls.filter((other) => other !== each).flatMap(piecesOf), 0.1)) > 0.02 * polygonArea(outline);
  });
  const polygons = apart.flatMap(piecesOf);
  const union = areaOf(overlay({ layers: [polygons], snap: 0.001 }, (covered) => (covered ? 1 : 0)).filter(({ kind }) => kind === 1));
  // The single areas less the area of their union: two walls that overlap by 10 mm² give 10. A gap
  // does not show here, which is why the axes and the rooms are checked as well.
  const shared = polygons.reduce((sum, polygon) => sum + polygonArea(polygon), 0) - union;
  // A point on an edge is held too, with 1.1 mm to spare, since an axis may run along the border
  // of an outline.
  const held = (p: Point) => polygons.some((each) => inPolygon(each, p) || each.some((q, i) => segmentDistance(p, q, each[(i + 1) % each.length]) < 1.1));
  const bare = walls.flatMap((each) => {
    const g = wallGeom(each);
    // 41 points with both ends among them, so a wall of 4000 is tested every 100 mm.
    return Array.from({ length: 41 }, (_, i) => g.at((g.L * i) / 40)).filter((p) => !held(p));
  });
  return { shared, bare };
}

interface Net {
  walls: OutlineWall[];
  faces: number;
  groups: number;
}

/// A shaken grid with most of its edges as walls of several thicknesses, some curved or tapered.
function net(random: () => number, { curved = 0.15, tapered = 0.1, shake = 1200 } = {}): Net {
  const [columns, rows] = [2 + Math.floor(random() * 5), 2 + Math.floor(random() * 5)];
  // By default a node moves at most 600 each way on a grid of 4000, so neighbours in a row or
  // column stay at least 2800 apart.
  const off = () => (random() - 0.5) * shake;
  const nodes = Array.from({ length: columns * rows }, (_, i): Point => [(i % columns) * 4000 + off(), Math.floor(i / columns) * 4000 + off()]);
  const edges: [number, number][] = [];
  nodes.forEach((_, i) => {
    if (i % columns < columns - 1 && random() < 0.85) edges.push([i, i + 1]);
    if (i + columns < nodes.length && random() < 0.85) edges.push([i, i + columns]);
    // A cell gets one diagonal at most. Two would cross away from a node, and the count of faces
    // below holds only if edges meet at nodes alone.
    if (i % columns < columns - 1 && i + columns < nodes.length && random() < 0.2) edges.push(random() < 0.5 ? [i, i + columns + 1] : [i + 1, i + columns]);
  });
  const group = nodes.map((_, i) => i);
  // Follows the links to the node that stands for the whole group; two nodes are connected when
  // they lead to the same one.
  const top = (i: number): number => (group[i] === i ? i : top(group[i]));
  for (const [a, b] of edges) group[top(a)] = top(b);
  // Nodes without an edge have no wall and must count neither as nodes nor as groups.
  const used = new Set(edges.flat());
  const groups = new Set([...used].map(top)).size;
  const walls = edges.map(([i, j], k) => {
    // Walls are drawn in either direction, so that the result can't depend on it.
    const [a, b] = random() < 0.5 ? [nodes[i], nodes[j]] : [nodes[j], nodes[i]];
    const t = [80, 100, 120, 200, 200, 300, 365][Math.floor(random() * 7)];
    // One draw picks the kind: by default below 0.15 curved, from there to 0.25 tapered, and
    // straight above.
    const kind = random();
    if (kind < curved) return wall(`w${k}`, a, b, t, { bulge: (random() - 0.5) * 0.4 });
    if (kind < curved + tapered) return wall(`w${k}`, a, b, t, { ts: t - 30, te: t + 30, fix: random() < 0.5 ? 'left' : 'right' });
    return wall(`w${k}`, a, b, t);
  });
  // Rooms are edges less nodes plus groups: a single closed cell has 4 - 4 + 1 = 1, and without
  // one of its edges 3 - 4 + 1 = 0.
  return { walls, faces: edges.length - used.size + groups, groups };
}

describe('random nets of walls', () => {
  test.each(Array.from({ length: NETS }, (_, i) => i + 1))('net %i has no gap and no overlap', (seed) => {
    const { walls, faces, groups } = net(randomFrom(seed));
    const outlines = wallOutlines(walls);
    expect(outlines.size).toBe(walls.length);
    const { shared, bare } = faults(walls, outlines);
    expect(bare).toEqual([]);
    // The difference may fall on either side of zero, as the union is computed with snapping, so
    // its size is what counts.
    expect(Math.abs(shared)).toBeLessThan(5);
    // by Euler's formula: a gap would join two rooms or leave one more
    const loops = planLoops(walls.flatMap(({ key }) => outlines.get(key)!.pieces ?? [outlines.get(key)!]));
    expect([loops.rooms.length, loops.outlines.length]).toEqual([faces, groups]);
  });

  test.each([1, 2, 3, 4, 5, 6, 7, 8])('net %i is the same in another order, and after rounding as a file does', (seed) => {
    // The same generator goes on to shuffle the walls below, so the order too is fixed by the
    // seed.
    const random = randomFrom(seed + 900);
    const { walls } = net(random);
    const outlines = wallOutlines(walls);
    // To a thousandth of a millimetre, which is enough to part ends that met exactly before.
    const round = (value: number) => Math.round(value * 1e3) / 1e3;
    const saved = walls.map((each) => ({ ...each, a: each.a.map(round) as Point, b: each.b.map(round) as Point }));
    for (const again of [wallOutlines(shuffled(walls, random)), wallOutlines(shuffled(saved, random))]) {
      for (const [key, outline] of outlines) {
        const [one, other] = [corners(outline), corners(again.get(key))];
        expect(other).toHaveLength(one.length);
        // Corners are matched by nearness and not by index, as the other outline may begin
        // elsewhere. The worst of them may be off by 0.05 mm.
        const worst = Math.max(...outline.map((p) => Math.min(...again.get(key)!.map((q) => distance(p, q)))));
        expect(worst).toBeLessThan(0.05);
      }
    }
  });
});

describe('walls drawn at random, across and into each other', () => {
  test.each(Array.from({ length: NETS }, (_, i) => i + 1))('drawing %i has no gap and no overlap', (seed) => {
    const random = randomFrom(seed + 5000);
    // Spots lie on a raster of 100 from 0 to 6000, so ends often fall in line with each other or
    // on other walls.
    const spot = (): Point => [Math.round(random() * 60) * 100, Math.round(random() * 60) * 100];
    const spots = Array.from({ length: 8 }, spot);
    const walls: OutlineWall[] = [];
    while (walls.length < 10) {
      const a = spots[Math.floor(random() * spots.length)];
      // Six ends in ten are taken from the eight shared spots, which makes corners and junctions
      // frequent.
      const b = random() < 0.6 ? spots[Math.floor(random() * spots.length)] : spot();
      // Leaves out a wall between two spots that are joined already, in either direction. Points
      // are compared as text because equal arrays are not the same object.
      const again = walls.some((each) => [each.a, each.b].every((p) => [String(a), String(b)].includes(String(p))));
      if (distance(a, b) > 400 && !again) walls.push(wall(`w${walls.length}`, a, b, [100, 150, 200, 300][Math.floor(random() * 4)], random() < 0.1 ? { bulge: random() - 0.5 } : {}));
    }
    const { shared, bare } = faults(walls, wallOutlines(walls));
    expect(bare).toEqual([]);
    // The limit is wider than for the nets. Rooms are not counted here, since walls cross anywhere
    // and their number is not known beforehand.
    expect(Math.abs(shared)).toBeLessThan(50);
  });
});

test('a simple anticlockwise polygon', () => {
  const square: Point[] = [[0, 0], [10, 0], [10, 10], [0, 10]];
  const turn = (by: number) => square.map((p) => turned(p, by));
  // The last polygon has a positive area of 10, as an anticlockwise one would, but its first and
  // third edges cross. It fails for not being simple, while the reversed square fails for its
  // direction alone.
  expect([square, turn(1), square.toReversed(), [[0, 0], [10, 10], [10, 0], [0, 12]] as Point[]].map(simpleCCW)).toEqual([true, true, false, false]);
});

