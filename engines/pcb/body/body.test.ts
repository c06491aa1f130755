/*
 * Checks the solids made from boards, parts and heat sinks, the fit of a board in its enclosure,
 * and the values handed to the cooling calculator. The solids are judged mainly by volume, set
 * against areas worked out by hand or by the area functions, and several also by whether the mesh
 * is closed. The later tests share the example board, which each builds afresh because some of
 * them change it. Expected gaps and heights follow from the usual package heights, the board's
 * thickness of 1.6 and the enclosure's defaults.
 */
import { expect, test } from 'vitest';
import { sizeOf, subtract, union } from '../geometry/areas';
import { boxCorners, rodPolygon, type Point } from '../geometry/plane';
import { Board } from '../board/board';
import { enclosureFit, cleanEnclosure, thermalHandoff } from './enclosure';
import { exampleEnclosureBoard } from './example';
import { boardLoops, boardMeshes, convexPrism, isClosed, meshVolume, padOutline, partBodies, prismMesh, sinkPrisms, stadium } from './mesh';

test('a cube is closed, one without a triangle is not', () => {
  // The corners are given clockwise, yet the volume must come out as +1, so the direction of the
  // outline must not turn the solid inside out.
  const cube = convexPrism([[0, 0], [0, 1], [1, 1], [1, 0]], 0, 1);
  expect([isClosed(cube), meshVolume(cube)]).toEqual([true, expect.closeTo(1, 12)]);
  // Three indices are one triangle; leaving them out opens the surface.
  expect(isClosed({ ...cube, indices: cube.indices.slice(3) })).toBe(false);
  expect(isClosed({ positions: [], indices: [] })).toBe(false);
});

// The last column is the area by hand. The row of holes leaves 100 - 2 - 4 - 2 = 92; the comb has
// a back of 9 and three teeth of 8, so 33.
test.each<[string, Point[], Point[][], number]>([
  ['a frame', boxCorners([0, 0, 10, 10]), [boxCorners([4, 4, 6, 6])], 96],
  ['holes in a row, with corners at one height', boxCorners([0, 0, 10, 10]), [boxCorners([1, 4, 2, 6]), boxCorners([4, 4, 6, 6]), boxCorners([8, 4, 9, 6])], 92],
  ['a comb', [[0, 0], [9, 0], [9, 9], [8, 9], [8, 1], [5, 1], [5, 9], [4, 9], [4, 1], [1, 1], [1, 9], [0, 9]], [], 33],
  ['corners on its sides', [[0, 0], [5, 0], [10, 0], [10, 5], [10, 10], [0, 10]], [boxCorners([4, 4, 6, 6])], 96],
])('%s is drawn up', (_, outer, holes, area) => {
  for (const axes of ['zup', 'yup'] as const) {
    const mesh = prismMesh(outer, holes, 1, 3, axes);
    // The prism runs from 1 to 3, so its volume is twice the area, with the same sign for either
    // choice of axes.
    expect([isClosed(mesh), meshVolume(mesh)]).toEqual([true, expect.closeTo(2 * area, 9)]);
  }
});

test('any set of holes leaves closed solids', () => {
  // A generator with a fixed seed gives the same holes on each run, so a failure can be repeated.
  let seed = 3;
  const random = () => (seed = (seed * 16807) % 2147483647) / 2147483647;
  for (let round = 0; round < 8; round++) {
    // Discs and level rods up to 6 long, with radii from 0.3 to 2.3, on a square of 50. They may
    // overlap or cross the edge, so the rest can fall into several areas, and each is checked.
    const holes = Array.from({ length: 60 }, () => {
      const at: Point = [random() * 50, random() * 50];
      return rodPolygon(at, random() < 0.5 ? at : [at[0] + random() * 6, at[1]], 0.3 + random() * 2);
    });
    for (const area of subtract(union([boxCorners([0, 0, 50, 50])]), holes)) {
      const mesh = prismMesh(area.outer, area.holes, 0, 1);
      expect(meshVolume(mesh) / sizeOf(area)).toBeCloseTo(1, 9);
    }
  }
});

test('a board with thousands of holes is a solid within seconds', () => {
  const board = new Board({ outline: boxCorners([0, 0, 200, 150]) });
  // 65 holes to a row, 3 apart. The shift of up to 0.06 gives neighbours slightly different
  // heights, and the last row ends near y = 144.7, inside the outline.
  for (let i = 0; i < 3000; i++) board.addHole(3 + (i % 65) * 3, 2 + Math.floor(i / 65) * 3.1 + (i % 7) * 0.01, 0.3);
  const began = process.cpuUsage(); // work, not waiting: the machine may be busy
  const [mesh] = boardMeshes(board, { segments: 12 });
  expect(process.cpuUsage(began).user / 1e6).toBeLessThan(8);
  // The hole is measured as the polygon that is cut, six steps to a half circle for 12 segments.
  // With the area of a true circle the comparison to six digits would fail.
  const hole = sizeOf({ outer: rodPolygon([0, 0], [0, 0], 0.15, 6), holes: [] });
  expect(meshVolume(mesh) / ((200 * 150 - 3000 * hole) * board.thickness)).toBeCloseTo(1, 6);
});

test('the example board as a solid', () => {
  const board = exampleEnclosureBoard();
  const [mesh] = boardMeshes(board, { segments: 64 });
  // True circles are used here, and 64 segments come close enough for three digits.
  const area = 60 * 40 - 12 * 4 - 4 * Math.PI * 1.6 ** 2 - 6 * Math.PI * 0.5 ** 2;
  expect([isClosed(mesh), meshVolume(mesh) / (area * 1.6)]).toEqual([true, expect.closeTo(1, 3)]);
  // A hole beyond the 60 wide board and an opening of two points must both be ignored: the counts
  // stay at 4 + 6 = 10 rounds and one cutout.
  board.addHole(70, 10, 3);
  board.cutouts.push([[1, 1], [2, 2]]);
  const { rounds, cutouts } = boardLoops(board);
  expect([rounds.length, cutouts.length]).toEqual([10, 1]);
  expect(partBodies(board).map(({ name, z0, z1 }) => [name, z0, z1])).toEqual([['U1', 1.6, 3.35], ['U2', 1.6, expect.closeTo(2.8, 9)], ['J1', 1.6, 10.1], ['C1', 1.6, 2.2], ['R1', -0.6, 0]]);
});

test('outlines of tracks and pads', () => {
  // Adding 0 turns -0 into 0, which `toEqual` would otherwise tell apart.
  expect(stadium([0, 0], [10, 0], 2, 2).map((p) => p.map((v) => Math.round(v) + 0))).toEqual([[10, -1], [11, 0], [10, 1], [0, 1], [-1, 0], [0, -1]]);
  const oval = padOutline({ x: 0, y: 0, w: 1, h: 3, rot: 0, shape: 'oval' });
  expect([oval.length, Math.max(...oval.map(([, y]) => y)), Math.max(...oval.map(([x]) => x))]).toEqual([14, expect.closeTo(1.5, 9), expect.closeTo(0.5, 9)]);
  expect(padOutline({ x: 5, y: 5, w: 2, h: 1, rot: 90, shape: 'roundrect' })).toEqual([[5.5, 4], [5.5, 6], [4.5, 6], [4.5, 4]]);
});

test('the fins of a heat sink are spread from edge to edge', () => {
  const fins = (n: number) => sinkPrisms({ ref: 'U1', x: 10, y: 0, rot: 0 }, { W: 20, L: 30, tb: 2, tf: 1, n, H: 8 }, 1.5);
  // Four fins of 1 on a width of 20 start (20 - 1) / 3 apart, at 0, 6.33, 12.67 and 19, so the
  // last ends at the edge. They stand on the base's top, 1.5 + 2 = 3.5.
  expect(fins(4).slice(1).map(({ name, outer, z0, z1 }) => [name, outer[0][0], z0, z1])).toEqual([0, 1, 2, 3].map((i) => [`U1 sink fin ${i + 1}`, expect.closeTo((i * 19) / 3, 9), 3.5, 11.5]));
  expect(fins(1)[1].outer[0]).toEqual([9.5, -15]);
  expect(fins(1)[0]).toMatchObject({ name: 'U1 sink base', kind: 'sink', z0: 1.5, z1: 3.5 });
});

test('parts are measured against lid, floor, walls and bosses', () => {
  const board = exampleEnclosureBoard();
  // J1 leaves 9 - 8.5 = 0.5, exactly the default clearance, which is still enough. The floor given
  // as text is read as a number, and the second boss lacks `y` and `d`, so it is reported as row
  // 2.
  const fit = enclosureFit(board, { lid: 9, floor: '2', bosses: [{ x: 30, y: 36.3, d: 4 }, { x: 1 }] });
  expect(fit.table.map(({ ref, lid, floor }) => [ref, Math.round(lid * 100) / 100, Math.round(floor * 100) / 100])).toEqual([['U1', 7.25, 2], ['U2', 7.8, 2], ['J1', 0.5, 2], ['C1', 8.4, 2], ['R1', 9, 1.4]]);
  expect(fit.problems.map(({ id, ref, row }) => [id, ref ?? row])).toEqual([['pcb:enclosure.read', 2], ['pcb:enclosure.boss', 'C1']]);
  expect(fit.tightest).toMatchObject({ ref: 'C1', to: 'boss', gap: expect.closeTo(0.325, 9) });
  expect(enclosureFit(board, { inner: { x0: 0, y0: 0, x1: 59, y1: 40 } }).problems.map(({ id }) => id)).toEqual(['pcb:enclosure.board']);
  // a rib between the board's corners, and a lid that is no number
  const rib: Point[] = [[-1, -1], [61, -1], [61, 41], [51, 41], [51, 27], [50, 27], [50, 41], [-1, 41]];
  expect(enclosureFit(board, { inner: rib, lid: 'abc' }).problems.map(({ id }) => id)).toEqual(expect.arrayContaining(['pcb:enclosure.read', 'pcb:enclosure.board']));
  // With the defaults, R1 hangs 0.6 below the board and leaves 3 - 0.6 = 2.4 to the floor, less
  // than any other gap.
  expect(enclosureFit(board)).toMatchObject({ ok: true, tightest: { ref: 'R1', to: 'floor' } });
  expect(cleanEnclosure({ lid: -1, inner: 5, bosses: [7] }).problems.map(({ code }) => code)).toEqual(['enclosure.boss', 'enclosure.inner', 'enclosure.value']);
});

test('parts that give heat go to the cooling calculator', () => {
  const board = exampleEnclosureBoard();
  expect(thermalHandoff(board, {})).toMatchObject({ tool: 'cool', rows: [], notes: ['none'], values: { mode: 'board', ambient: 25, w: 60, h: 40, emis: 0.9, orient: 'vertical', parts: '' } });
  // A `jc` of 0 is raised to the least value 0.01, and resistances not given become 1, 20 and 0.
  // J1 falls out for its power of 0, X because no part has that reference.
  const { rows, values, notes } = thermalHandoff(board, { U1: { power: '2', jc: 0 }, U2: { power: 1, cb: 15, ca: 3 }, J1: { power: 0 }, X: { power: 5 } });
  expect([rows[0].jc, values.parts, notes]).toEqual([0.01, 'U1, 2, 0.01, 20, 0\nU2, 1, 1, 15, 3', []]);
  // Null has to count as not given; `Number(null)` is 0 and would end as 0.01.
  expect(thermalHandoff(board, { U1: { power: 2, cb: null as never } }).rows[0].cb).toBe(20);
  expect(new Board().extent()).toEqual([0, 0, 50, 40]);
});
