/*
 * Checks the terrain engine against plain geometry: known areas, volumes, circles and distances
 * worked out apart from it. A typical test builds a surface from flat x, y, z triples, runs one
 * operation such as grading, brushing or cropping on it, and compares heights at random places
 * with those of the ground before. The random numbers come from one seed that moves on with every
 * draw, so the places a test samples depend on the tests that ran before it. Helpers declared
 * between the tests work because the test bodies run only after the whole module has loaded.
 */
import { expect, test } from 'vitest';
import { Mesh, next } from './mesh';
import {
  brushed, buildSurface, chain, clipConvex, contours, convexHull, cropped, cutFill, dabsAlong, graded, groundCell, joinLines, KeptContours, parsePointText, refined, segHit, sliceParts, strays, strokeCutFill, thinned,
  type Point, type Surface,
} from './index';

/**
 * A fixed start makes a full run repeatable; a test run alone or in another order draws other
 * numbers.
 */
let seed = 7;
/**
 * Math.imul keeps the low 32 bits of the product and >>> 0 wraps the sum into an unsigned number,
 * so the result lies from 0 up to but not including 1. The first draw is (7 * 1664525 +
 * 1013904223) / 2 ** 32, about 0.2388.
 */
const random = () => ((seed = (Math.imul(seed, 1664525) + 1013904223) >>> 0) / 2 ** 32);

/// A field of points with a height for each.
const field = (side: number, step: number, height: (x: number, y: number) => number) =>
  Array.from({ length: side * side }, (_, i) => [(i % side) * step, Math.floor(i / side) * step]).flatMap(([x, y]) => [x, y, height(x, y)]);

/// Every inner edge runs once each way, and the triangles cover the area once.
function sound(surface: Surface): number {
  // The keys keep the direction, so "3 4" and "4 3" are two edges and only a second run the same
  // way fails.
  const edges = new Set<string>();
  surface.eachEdge((a, b) => {
    expect(edges.has(`${a} ${b}`), `edge ${a} ${b}`).toBe(false);
    edges.add(`${a} ${b}`);
  });
  // The area is handed back, not checked here: a caller that ignores it has tested the edges
  // alone.
  return surface.stats().area2d;
}

test('breaklines become edges in a mesh that stays whole and Delaunay beside them', () => {
  const [X, Y] = [Float64Array.from({ length: 300 }, () => random() * 1000), Float64Array.from({ length: 300 }, () => random() * 1000)];
  const mesh = Mesh.over(X, Y);
  // he holds the twin of a half-edge; asking for a twin greater than e looks at each inner edge
  // once and passes over the rim, where it is negative.
  for (let e = 0; e < mesh.tri.length; e++) if (mesh.he[e] > e) expect(mesh.illegal(e)).toBe(false);
  // Points in a band around y = 500, taken from left to right, so the pieces of the breakline
  // cannot cross one another.
  const line = [...X.keys()].filter((v) => Math.abs(Y[v] - 500) < 60).sort((a, b) => X[a] - X[b]);
  for (let i = 1; i < line.length; i++) expect(mesh.constrain(line[i - 1], line[i])).toBe(true);
  // Forcing edges in can leave neighbours that are not Delaunay, so this has to come before the
  // checks below.
  mesh.legalizeAll();
  // An edge on the rim exists in one direction only, hence the greater of the two searches.
  for (let i = 1; i < line.length; i++) expect(Math.max(mesh.findEdge(line[i - 1], line[i]), mesh.findEdge(line[i], line[i - 1]))).toBeGreaterThan(-1);
  for (let e = 0; e < mesh.tri.length; e++) {
    if (mesh.he[e] < 0) continue;
    // Twins run against each other: the one starts at the point where the other ends.
    expect(mesh.tri[mesh.he[e]]).toBe(mesh.tri[next(e)]);
    // A constrained edge may break the Delaunay rule, since it has to stay where it was put.
    if (!mesh.con[e]) expect(mesh.illegal(e)).toBe(false);
  }
  // one that would cross it is refused
  const [low, high] = [Y.indexOf(Math.min(...Y)), Y.indexOf(Math.max(...Y))];
  expect(mesh.constrain(low, high)).toBe(false);
});

test('long outer triangles are taken off, but not across a breakline', () => {
  // A square of side 100 with a fifth point just inside its lower side, which makes four
  // triangles, each on one outer side.
  const bay = [0, 0, 0, 100, 0, 0, 50, 10, 0, 0, 100, 0, 100, 100, 0];
  expect(buildSurface(bay, { maxEdge: 100 }).nT).toBe(4); // just as long is not too long
  expect(buildSurface(bay, { maxEdge: 99 }).nT).toBeLessThan(4);
  // The line names points by index and runs round the square, so all four outer sides are
  // breaklines and nothing may be taken off.
  expect(buildSurface(bay, { maxEdge: 99, lines: [[0, 1, 4, 3, 0]] }).nT).toBe(4);
});

test('statistics, slopes, bands and heights of a plane', () => {
  // Ten by ten cells of two triangles each give 200 triangles. The large base height shows whether
  // small differences survive in the results.
  const plane = buildSurface(field(11, 1000, (x) => 2_600_000 + x / 10));
  expect(plane.stats()).toMatchObject({ points: 121, triangles: 200, minZ: 2_600_000, maxZ: 2_601_000, area2d: 1e8 });
  expect(plane.stats().area3d).toBeCloseTo(1e8 * Math.sqrt(1.01), 0);
  expect(plane.slopeOf(7).slope).toBeCloseTo(0.1);
  // The ground falls towards negative x, an angle that can come out as π or as -π.
  expect(Math.abs(plane.slopeOf(7).dir)).toBeCloseTo(Math.PI);
  expect(plane.elevationAt(1234, 5678)).toBeCloseTo(2_600_123.4);
  expect(plane.elevationAt(-1, 0)).toBeNull();
  // 220 sides along the grid and 100 diagonals, each listed once as a pair.
  expect(plane.edges().length / 2).toBe(320);
  const pieces = plane.bands([2_600_250, 2_600_500]);
  // The limits lie at x = 2500 and x = 5000, so the strips are 2500, 2500 and 5000 wide and 10,000
  // long. Band -1 is what lies below the first limit.
  const areas = [-1, 0, 1].map((band) => pieces.filter((each) => each.band === band).reduce((sum, { loop }) => sum + areaOf(loop), 0));
  expect(areas.map(Math.round)).toEqual([25e6, 25e6, 50e6]);
});

/**
 * The shoelace formula over a flat list x0, y0, x1, y1 and so on: odd places are passed over, and
 * the remainder leads the last point back to the first. For 0, 0, 4, 0, 0, 3 the only term left is
 * 4 * 3, which gives 6.
 */
const areaOf = (loop: readonly number[]) => Math.abs(loop.reduce((sum, x, i) => (i % 2 ? sum : sum + x * loop[(i + 3) % loop.length] - loop[(i + 2) % loop.length] * loop[i + 1]), 0) / 2);

test('contours run through a hill as closed lines, and out of a slope as open ones', () => {
  const hill = buildSurface(field(41, 500, (x, y) => 5000 - Math.hypot(x - 10_000, y - 10_000) / 2));
  const lines = contours(hill, [2000, 4000]);
  expect(lines.map(({ z, closed }) => [z, closed])).toEqual([[2000, true], [4000, true]]);
  // On a cone the line at height z is a circle of radius (5000 - z) * 2, so 2000 for z = 4000. The
  // flat triangles miss it a little: across a diagonal of 707 by about 31, hence the 40.
  for (const { z, pts } of lines) for (const [x, y] of pts) expect(Math.abs(Math.hypot(x - 10_000, y - 10_000) - (5000 - z) * 2)).toBeLessThan(40);
  // The level 1000 runs exactly through a column of points, 1500 between two columns; both must
  // give one open line.
  expect(contours(buildSurface(field(5, 1000, (x) => x)), [1000, 1500]).map(({ closed, pts }) => [closed, pts.length > 4])).toEqual([[false, true], [false, true]]);
});

test('contours follow the brush, and its way back, as if they were made anew', () => {
  const before = buildSurface(field(31, 500, (x, y) => 300 * Math.sin(x / 2000) + y / 20));
  const dabs: Point[] = [[7000, 7000]];
  const fine = refined(before, dabs, 2500, 300);
  const Z = fine.Z.slice();
  for (const [v, z] of brushed(fine, { mode: 'raise', dabs, r: 2500, amount: 900, z: 0, z2: 0 }, () => false)) Z[v] = z;
  const after = fine.raised(Z);
  // Describes each line by height, closedness, number of points and rounded length, then sorts, so
  // that neither the order of the lines nor the point where a closed one starts matters. After
  // slice(1), pts[i] is the point before p.
  const told = (kept: KeptContours) => kept.lines().map(({ z, closed, pts }) => `${z} ${closed} ${pts.length} ${Math.round(pts.slice(1).reduce((sum, p, i) => sum + Math.hypot(p[0] - pts[i][0], p[1] - pts[i][1]), 0))}`).sort();
  const kept = new KeptContours(before, 100);
  const [lowest] = kept.lines();
  expect(kept.follow(after)).toBe(true);
  expect(told(kept)).toEqual(told(new KeptContours(after, 100)));
  // toContain compares by identity, so the very same object must still be there, not an equal one.
  expect(kept.lines()).toContain(lowest); // what lies elsewhere is not made again
  expect(kept.follow(before)).toBe(true);
  expect(told(kept)).toEqual(told(new KeptContours(before, 100)));
  // A surface that has nothing to do with the one followed so far is refused.
  expect(kept.follow(buildSurface(field(5, 1000, (x) => x)))).toBe(false);
});

// Each row is a name, the points and how many strays are expected. Only a point out of all
// proportion counts: millions away from a group some 50 wide, but not 130 away from a plot of 30
// by 40. Points that coincide must not make the one other point a stray.
test.each([
  ['a zero among coordinates of a country', [[3512340, 5405210], [3512380, 5405215], [3512375, 5405260], [0, 0], [3512341, 5405255]], 1],
  ['a plot with a benchmark down the road', [[0, 0], [30, 0], [30, 40], [0, 40], [160, 20]], 0],
  ['a long road', Array.from({ length: 50 }, (_, i) => [i * 40, (i % 2) * 6]), 0],
  ['all at one place but one', [[5, 5], [5, 5], [5, 5], [9, 9]], 0],
])('points far from all others: %s', (_, points, found) => expect(strays(points.map(([x, y]) => ({ x, y, z: 1 }))).size).toBe(found));

test('plane helpers', () => {
  expect(segHit(0, 0, 2, 2, 0, 2, 2, 0)).toEqual({ t: 0.5, u: 0.5 });
  // Touching at an end is no hit, and neither are parallel segments.
  expect([segHit(0, 0, 1, 1, 1, 1, 2, 0), segHit(0, 0, 1, 0, 0, 1, 1, 1)]).toEqual([null, null]);
  // The point on a side and the one inside are dropped; points all on one line leave just the two
  // ends.
  expect(convexHull([[0, 0], [4, 0], [2, 0], [4, 4], [1, 1], [0, 4]])).toEqual([[0, 0], [4, 0], [4, 4], [0, 4]]);
  expect(convexHull([[2, 0], [0, 0], [1, 0]])).toEqual([[0, 0], [2, 0]]);
  const square: Point[] = [[0, 0], [4, 0], [4, 4], [0, 4]];
  // The slanted side x + y = 7 cuts off the corner at (4, 4), which leaves (1, 1), (4, 1), (4, 3),
  // (3, 4) and (1, 4).
  expect(clipConvex([[1, 1], [6, 1], [1, 6]], square).length).toBe(5);
  // The clipping shape has to run counterclockwise: turned round, it leaves nothing even of a
  // triangle that lies within it.
  expect(clipConvex([[1, 1], [3, 1], [2, 2]], square.toReversed())).toEqual([]);
  const at = (k: number) => ({ x: k, y: 0, k });
  // Pieces are joined by k whichever way they run, and a closed line repeats its first point at
  // the end.
  expect(chain([[at(1), at(2)], [at(3), at(2)], [at(7), at(8)], [at(8), at(9)], [at(9), at(7)]]).map(({ closed, pts }) => [closed, ...pts.map(({ k }) => k)])).toEqual([[false, 1, 2, 3], [true, 7, 8, 9, 7]]);
});

test('breaklines that cross share a point at the height of the first', () => {
  const { points, lines } = joinLines([], [[[0, 0, 0], [10, 10, 10]], [[0, 10, 50], [10, 0, 50]]]);
  // The four ends fill the first twelve numbers. Halfway along the first line the height is 5; the
  // 50 of the second line gives way.
  expect(points.slice(12)).toEqual([5, 5, 5]);
  expect(lines).toEqual([[0, 4, 1], [2, 4, 3]]);
});

/**
 * An L shape, so that grading also meets a corner that points inwards.
 */
const house: Point[] = [[18_000, 17_000], [30_000, 17_000], [30_000, 24_000], [25_000, 24_000], [25_000, 30_000], [18_000, 30_000]];

test.each([
  ['a slope of many points', field(49, 1000, (x, y) => x / 8 + y / 20)],
  ['a rough slope', field(25, 2000, (x, y) => x / 6 + 300 * Math.sin(x / 3000) * Math.cos(y / 4000))],
  ['four points of a hillside', [0, 0, 0, 48_000, 0, 6000, 48_000, 48_000, 9000, 0, 48_000, 2000]],
])('a pad in %s is level, its sides keep their slope, and the ground beyond stays', (_, points) => {
  const ground = buildSurface(points);
  const pad = { poly: house, z: 3500, slope: 2 };
  const finished = graded(ground, [pad]);
  // Grading moves heights only, so the area in plan must stay, here to within 50.
  expect(sound(finished)).toBeCloseTo(ground.stats().area2d, -2);
  let [worst, sum, changed] = [0, 0, 0];
  for (let i = 0; i < 4000; i++) {
    const [x, y] = [random() * 48_000, random() * 48_000];
    const [now, before] = [finished.elevationAt(x, y)!, ground.elevationAt(x, y)!];
    const d = distance(house, x, y);
    // Slope is the run for one unit of height, so the ground is held between 3500 - d / 2 and 3500
    // + d / 2. At d = 1000 that is 3000 to 4000: ground at 4500 is cut to 4000, ground at 3200
    // stays.
    const wanted = d === 0 ? 3500 : Math.min(3500 + d / 2, Math.max(3500 - d / 2, before));
    if (wanted !== before) changed++;
    worst = Math.max(worst, Math.abs(now - wanted));
    sum += Math.abs(now - wanted);
    if (d === 0) expect(now).toBeCloseTo(3500, 6);
    // At 20,000 the sides could bridge a height of 10,000, more than any of these grounds differs
    // from the pad.
    if (d > 20_000) expect(now).toBeCloseTo(before, 6);
  }
  expect(changed).toBeGreaterThan(300);
  expect(worst).toBeLessThan(200); // where the pad's edge meets ground of the same height
  // Divided by the changed places only, so that untouched ground does not water down the mean.
  expect(sum / changed).toBeLessThan(10);
});

test('a pad is level also where the ground’s points stand in rows with the building', () => {
  const ground = buildSurface(field(20, 5000, () => 0));
  for (const off of [600, 750, 1000]) {
    const [x0, y0, x1, y1] = [40_000 - off, 40_000 - off, 48_000 + off, 46_000 + off];
    const finished = graded(ground, [{ poly: [[x0, y0], [x1, y0], [x1, y1], [x0, y1]], z: 500, slope: 2 }]);
    sound(finished);
    for (let i = 0; i < 300; i++) expect(finished.elevationAt(x0 + random() * (x1 - x0), y0 + random() * (y1 - y0))).toBeCloseTo(500, 6);
    // The sides end 1000 from the pad, and this place is at least 3000 away.
    expect(finished.elevationAt(44_000, 50_000)).toBeCloseTo(0, 6);
  }
});

test('the edge of a steep pad stands like a retaining wall, and the ground beside it stays', () => {
  const ground = buildSurface([0, 0, 0, 48_000, 0, 6000, 48_000, 48_000, 9000, 0, 48_000, 2000]);
  const finished = graded(ground, [{ poly: house, z: 3500, slope: 0.1 }]);
  sound(finished);
  for (let i = 0; i < 4000; i++) {
    const [x, y] = [14_000 + random() * 20_000, 13_000 + random() * 21_000];
    const before = ground.elevationAt(x, y)!;
    // A slope of 0.1 bridges 1000 of height within 100, so ground at 4500 counts as beyond the
    // wall from 160 on.
    if (distance(house, x, y) > Math.abs(before - 3500) / 10 + 60) expect(Math.abs(finished.elevationAt(x, y)! - before)).toBeLessThan(100); // most where pad and ground are at one height
  }
});

function distance(poly: readonly Point[], x: number, y: number): number {
  let within = false;
  let least = Infinity;
  poly.forEach(([ax, ay], i) => {
    const [bx, by] = poly[(i + 1) % poly.length];
    // Counts the sides to the right of the point; an odd number means inside. A level side fails
    // the first test, so by - ay is never zero in the division.
    if (ay > y !== by > y && x < ((bx - ax) * (y - ay)) / (by - ay) + ax) within = !within;
    // The nearest place on the side, held between its ends. Two equal corners in a row would give
    // 0 / 0, so a polygon must not repeat its first point at the end.
    const t = Math.min(1, Math.max(0, ((x - ax) * (bx - ax) + (y - ay) * (by - ay)) / ((bx - ax) ** 2 + (by - ay) ** 2)));
    least = Math.min(least, Math.hypot(ax + (bx - ax) * t - x, ay + (by - ay) * t - y));
  });
  return within ? 0 : least;
}

test('two pads at different heights both stay level', () => {
  const ground = buildSurface(field(31, 1000, () => 0));
  const square = (x: number): Point[] => [[x, 10_000], [x + 5000, 10_000], [x + 5000, 15_000], [x, 15_000]];
  // The pads are 1000 apart, but each side needs 2000 to reach the ground, so it would run into
  // the other pad if levels did not come first.
  const finished = graded(ground, [{ poly: square(8000), z: 1000, slope: 2 }, { poly: square(14_000), z: -1000, slope: 2 }]);
  expect([finished.elevationAt(10_000, 12_000), finished.elevationAt(16_000, 12_000)]).toEqual([1000, -1000]);
  sound(finished);
  // one that hangs over the edge of the ground grades nothing
  expect(graded(ground, [{ poly: square(27_000), z: 500, slope: 2 }])).toBe(ground);
});

test('cut and fill of a raised field, and of one that only differs at a corner', () => {
  const flat = buildSurface(field(11, 1000, () => 0));
  expect(cutFill(flat, flat)).toEqual({ cut: 0, fill: 0 });
  // 10 m by 10 m by 1 m is 100 m³.
  expect(cutFill(flat, buildSurface(field(11, 1000, () => 1000)))).toEqual({ cut: 0, fill: 100 });
  const dug = graded(buildSurface(field(31, 1000, () => 0)), [{ poly: [[10_000, 10_000], [20_000, 10_000], [20_000, 20_000], [10_000, 20_000]], z: -500, slope: 1 }]);
  const { cut, fill } = cutFill(buildSurface(field(31, 1000, () => 0)), dug);
  expect(fill).toBe(0);
  // The pit is 10 by 10 by 0.5 m, which is 50 m³; each side adds a wedge of 0.125 m² over 10 m, 5
  // m³ in all. The rounded corners add about 0.13, within the 1 allowed below.
  expect(cut).toBeGreaterThan(50 + 4 * 10 * 0.125); // the pit and its four sides
  expect(cut).toBeLessThan(50 + 4 * 10 * 0.125 + 1);
  // The zero line cuts both sides two thirds of the way from the corner at -2. That corner piece
  // has 4/9 of the area, 4/3, and a mean depth of 2/3, which gives 8/9; the sum of the heights is
  // zero, so the positive part is equal.
  expect(sliceParts(3, [1, 1, -2])).toEqual({ pos: expect.closeTo(8 / 9), neg: expect.closeTo(8 / 9) });
  const one = buildSurface([0, 0, 0, 3000, 0, 0, 0, 2000, 0]);
  // Area 3e6 times the mean rise of 100, left in cubic units of the coordinates and not turned
  // into m³ as cutFill does.
  expect(strokeCutFill(one, (v) => (v ? 0 : 300))).toEqual({ cut: 0, fill: 3e8 });
});

test('the brush raises ground that has too few points for it, and nothing else', () => {
  const coarse = buildSurface([0, 0, 0, 40_000, 0, 4000, 40_000, 40_000, 0, 0, 40_000, 4000]); // bent along a diagonal
  const fine = refined(coarse, [[20_000, 20_000]], 4000, 1000);
  sound(fine);
  for (let i = 0; i < 500; i++) {
    const [x, y] = [random() * 40_000, random() * 40_000];
    // Refining adds points but must leave the shape as it was.
    expect(fine.elevationAt(x, y)).toBeCloseTo(coarse.elevationAt(x, y)!, 4);
  }
  const edits = brushed(fine, { mode: 'raise', dabs: [[20_000, 20_000]], r: 4000, amount: 500, z: 0, z2: 0 }, () => false);
  const raised = fine.raised(fine.Z.map((z, v) => edits.get(v) ?? z));
  // Not the full 500, because no point need stand exactly at the centre of the dab.
  expect(raised.elevationAt(20_000, 20_000)! - coarse.elevationAt(20_000, 20_000)!).toBeGreaterThan(400);
  expect(raised.elevationAt(20_000, 25_000)).toBeCloseTo(coarse.elevationAt(20_000, 25_000)!, 4);
  expect(refined(fine, [[20_000, 20_000]], 3000, 1000).X.length).toBeLessThan(fine.X.length * 1.2); // not again and again
});

test('a path cut out of the ground lies on it', () => {
  const ground = buildSurface(field(25, 2000, (x, y) => x / 6 + 300 * Math.sin(x / 3000) * Math.cos(y / 4000)));
  const path: Point[] = [[3000, 3000], [40_000, 9000], [40_000, 11_000], [12_000, 7000], [6000, 30_000], [3500, 30_000]];
  const part = cropped(ground, path)!;
  expect(sound(part)).toBeCloseTo(areaOf(path.flat()), -1);
  const { pos } = part.toMesh();
  // The positions are x, y, z triples; each must lie on the ground, including the new points along
  // the cut.
  for (let i = 0; i < pos.length; i += 3) expect(pos[i + 2]).toBeCloseTo(ground.elevationAt(pos[i], pos[i + 1])!, 3);
  // A path that leaves the ground, even by 1, gives null and not a smaller part.
  expect(cropped(ground, [[-1, 0], [5, 0], [5, 5]])).toBeNull();
});

test('dabs along a path', () => {
  const xs = (long: number) => dabsAlong([[0, 0], [long, 0]], 300).map(([x]) => x);
  // The end gets a dab of its own when enough is left over: 100 after 900 does, 5 does not. A path
  // without length still gives one dab.
  expect([xs(1000), xs(905), xs(0)]).toEqual([[0, 300, 600, 900, 1000], [0, 300, 600, 900], [0]]);
});

test('points of text files', () => {
  // The heading puts northing before easting, so the second column becomes y. Rows with or without
  // a number and a code, split by commas, spaces or tabs, may be mixed; notes and remarks are
  // passed over.
  const auto = parsePointText('P,N,E,Z,D\n1,5000,2000,100,rim\n# note\n5000 2000 101\r\n1.5\t2.5\t3.5\nremark');
  expect(auto).toEqual([{ x: 2000, y: 5000, z: 100 }, { x: 2000, y: 5000, z: 101 }, { x: 2.5, y: 1.5, z: 3.5 }]);
  expect(parsePointText('1 2 3', 'XYZ')).toEqual([{ x: 1, y: 2, z: 3 }]);
  const corners = [{ x: 0, y: 0, z: 0 }, { x: 100, y: 100, z: 0 }];
  expect([groundCell(corners, 1_000_000).m, groundCell(corners, 100).m, groundCell(corners.slice(1), 100).m]).toEqual([0.1, 1, 0.05]);
  const many = Array.from({ length: 5000 }, () => ({ x: random() * 5000, y: random() * 5000, z: 0 }));
  expect(thinned(many, 1, 1000).length).toBeLessThanOrEqual(1000);
  // The limit must not be met by throwing away far more than needed.
  expect(thinned(many, 1, 1000).length).toBeGreaterThan(500);
});
