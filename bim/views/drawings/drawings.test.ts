/*
 * Checks the drawing pipeline from raw triangles to finished views. The early tests feed hand-made
 * boxes to the projection, clipping and edge functions and compare rounded lines, loop areas and
 * element keys with numbers that can be worked out by hand. Later ones do the same for cut
 * priorities, jogged section lines and window marks, on plain objects without a model. The last
 * test runs everything together: it edits a real building through the engine, saves and reloads it
 * for each drawing, and depends on the order of its edits and its single undo.
 */
import { describe, expect, test } from 'vitest';
import { polygonArea, type Point } from '../../../base/plane';
import * as engine from '../../ifc/engine';
import { IfcModel } from '../../model/ifc-model';
import { openBuilding } from '../../building/sample-building';
import { placeDrawnFloor } from '../../floors/floor-ops';
import { readDrawnFloors } from '../../floors/drawn-floors';
import { drawWalls } from '../../walls/wall-ops';
import type { Opening, Wall } from '../../walls/wall';
import type { Operation } from '../../write/operation';
import { ModelWriter } from '../../write/writer';
import { changeSectionLine, placeSectionLine, readSectionLines, type SectionLine } from '../sections/section-lines';
import { categoryOfClass, cutPriority, resolveCuts, type Loops } from './cut-priority';
import { drawView } from './draw-view';
import { elevationMarks } from './elevation-marks';
import { featureEdges } from './feature-edges';
import { acrossToPlan, addJog, moveJog, normalizePoints, planToAcross, removeJogs, stepsOf, walk } from './jogs';
import { setCategoryPriority, setPriorities } from './priority-records';
import { keyAt, keysIn, projectView, type ProjectedView } from './project-view';
import { clipPoly, clipSeg, clipTri, type ElementTris, type Seg } from './triangles';
import { viewFrameOf } from './view-frame';

/**
 * Corner numbers are bit patterns: bit 0 picks x, bit 1 y, bit 2 z, so corner 5 is (x1, y0, z1).
 * Each face runs counterclockwise seen from outside, which makes the normals point outwards as
 * long as the first corner passed to `box` is the lower one.
 */
const FACES = [[0, 2, 3, 1], [4, 5, 7, 6], [0, 1, 5, 4], [3, 2, 6, 7], [2, 0, 4, 6], [1, 3, 7, 5]];
/// A box in plan millimetres and heights.
function box(key: number, [x0, y0, z0]: number[], [x1, y1, z1]: number[], cls = 'IfcFurniture'): ElementTris {
  const corner = (i: number) => [i & 1 ? x1 : x0, i & 2 ? y1 : y0, i & 4 ? z1 : z0];
  // Each face is split along its a–c diagonal, which gives 12 triangles of 9 numbers, 108 in all.
  const tris = Float64Array.from(FACES.flatMap(([a, b, c, d]) => [a, b, c, a, c, d].flatMap(corner)));
  return { key, cls, tris, parts: [{ end: tris.length, color: 1 }] };
}
/**
 * `|| 0` turns -0 into 0, since `toEqual` holds the two to be different and mirrored views easily
 * round to -0.
 */
const rounded = (line: readonly number[]) => line.map((value) => Math.round(value) || 0);
/// Lines whichever way round they run, in order.
const drawn = ({ lines }: Pick<ProjectedView, 'lines'>, key?: number) =>
  lines
    .filter((line) => key === undefined || line[4] === key)
    .map((line) => {
      const [x0, y0, x1, y1] = rounded(line);
      // Left end first, and for uprights the lower end first, so that a line compares equal
      // whichever way it was produced.
      return x0 < x1 || (x0 === x1 && y0 < y1) ? [x0, y0, x1, y1] : [x1, y1, x0, y0];
    })
    .sort((a, b) => a[0] - b[0] || a[1] - b[1] || a[2] - b[2] || a[3] - b[3]);
const frameOfBox = (x0: number, y0: number, x1: number, y1: number) => drawn({ lines: [[x0, y0, x1, y0, 1], [x1, y0, x1, y1, 1], [x1, y1, x0, y1, 1], [x0, y1, x0, y0, 1]] });

// Neither colour's triangles close a solid by themselves, so a full section area comes out only if
// the parts are cut together: 1000 wide × 500 high = 500,000, in one loop.
test('a body whose top has another colour than its sides is cut as one', () => {
  const ground = box(1, [0, 0, 0], [1000, 1000, 500]);
  const [top, rest] = [[], []] as number[][];
  for (let at = 0; at < ground.tris.length; at += 9) {
    const tri = ground.tris.slice(at, at + 9);
    // Side triangles also touch height 500 with one or two corners; only those with all three
    // there belong to the top.
    ([2, 5, 8].every((z) => tri[z] === 500) ? top : rest).push(...tri);
  }
  // `end` counts numbers from the start of `tris`, not from the start of the part: 18 for the two
  // top triangles, then 108.
  const { cuts } = projectView([{ ...ground, tris: Float64Array.from([...top, ...rest]), parts: [{ end: top.length, color: 1 }, { end: top.length + rest.length, color: 2 }] }], { dir: [0, 1], cut: { o: [0, 400] } });
  expect(cuts.map(({ loops }) => loops.map((loop) => Math.abs(polygonArea(loop))))).toEqual([[500_000]]);
});

test('a tree in the cut is drawn whole, behind it', () => {
  // The cut at y = 1000 runs right through the box, yet its class keeps it from being cut: no cut
  // face, and the full 3000 × 5000 outline.
  const view = projectView([{ ...box(1, [0, 0, 0], [3000, 3000, 5000]), cls: 'IfcGeographicElement' }], { dir: [0, 1], cut: { o: [0, 1000] } });
  expect(view.cuts).toEqual([]);
  expect(drawn(view)).toEqual(frameOfBox(0, 0, 3000, 5000));
});

describe('clipping', () => {
  // The corners lie at depths 0, 10 and 20. Cutting at 5 and keeping the deeper side takes off one
  // corner and leaves a quadrilateral, hence two triangles; cutting at 15 leaves just the tip,
  // hence one.
  const tri = [0, 0, 0, 10, 0, 10, 0, 10, 20];
  test.each([
    [0, 1, 1],
    [5, 1, 2],
    [15, 1, 1],
    [21, 1, 0],
    [15, -1, 2],
    [-1, -1, 0],
  ] as const)('a triangle cut at depth %d, side %d, gives %d', (depth, side, count) => {
    const pieces = clipTri(tri, depth, side);
    expect(pieces).toHaveLength(count);
    for (const piece of pieces) for (const at of [2, 5, 8]) expect(side * (piece[at] - depth)).toBeGreaterThanOrEqual(0);
  });

  test('a line and a polygon keep what lies in the box', () => {
    const frame = { x0: 0, y0: 0, x1: 10, y1: 10 };
    const inside: Seg = [1, 1, 9, 9, 7];
    // A line wholly inside comes back as the same object, not a copy.
    expect(clipSeg(inside, frame)).toBe(inside);
    expect(clipSeg([-5, 5, 20, 5, 7], frame)).toEqual([0, 5, 10, 5, 7]);
    expect(clipSeg([0, 10.001, 10, 10.001, 7], frame)).toBeNull();
    // A quarter of the 10 × 10 square remains, 5 × 5. The area is positive, so clipping must keep
    // the loop's direction.
    expect(polygonArea(clipPoly([[-5, -5], [5, -5], [5, 5], [-5, 5]], frame))).toBe(25);
    expect(clipPoly([[20, 0], [30, 0], [30, 10]], frame)).toEqual([]);
  });
});

describe('edges', () => {
  const square = (x: number) => [0, 0, 0, x, 0, 0, x, 10, 0, 0, 0, 0, x, 10, 0, 0, 10, 0];
  // Corners are matched after rounding to half millimetres: 10.1 and 10.2 both become 10, so the
  // diagonal is shared and vanishes, while 10.3 becomes 10.5 and leaves two separate triangles
  // with 6 edges. The sliver's own normal would lie almost in the plane and make false corners; it
  // has to take a neighbour's normal to leave just the 4 outer edges.
  test.each([
    ['a flat rectangle', square(10), 4],
    ['a box', [...box(1, [0, 0, 0], [10, 10, 10]).tris], 12],
    ['corners 0.1 mm apart that round alike', [0, 0, 0, 10.1, 0, 0, 10.1, 10, 0, 0, 0, 0, 10.2, 10, 0, 0, 10, 0], 4],
    ['corners 0.1 mm apart that round otherwise', [0, 0, 0, 10.2, 0, 0, 10.2, 10, 0, 0, 0, 0, 10.3, 10, 0, 0, 10, 0], 6],
    ['three points in a row', [0, 0, 0, 5, 0, 0, 10, 0, 0], 0],
    ['a flat square with a sliver of rounding noise across it', [[0, 0, 0, 1000, 1000, 0, 0, 1000, 0], [0, 0, 0, 500, 500, 1e-5, 1000, 1000, 0], [0, 0, 0, 1000, 0, 0, 500, 500, 1e-5], [500, 500, 1e-5, 1000, 0, 0, 1000, 1000, 0]].flat(), 4],
  ])('%s', (_, tris, count) => expect(featureEdges(tris).length / 6).toBe(count));
});

describe('projection', () => {
  // Seen along +y the table stands before the wall and the third box after it; its 300 × 600 front
  // fits entirely within the wall's.
  const wall = box(1, [0, 2000, 0], [4000, 2200, 2500], 'IfcWall');
  const table = box(2, [1000, 500, 0], [2000, 1500, 700]);
  const behind = box(3, [1200, 3000, 0], [1500, 3500, 600]);

  test('what stands in front hides what lies behind, and lines end exactly where they pass under it', () => {
    const view = projectView([wall, table, behind], { dir: [0, 1] });
    expect(drawn(view, 2)).toEqual(frameOfBox(1000, 0, 2000, 700));
    expect(drawn(view, 3)).toEqual([]);
    // The wall's bottom line is broken from 1000 to 2000, where the table covers it. Its top at
    // 2500 clears the 700 high table and stays whole.
    expect(drawn(view, 1)).toEqual(drawn({ lines: [[0, 0, 1000, 0, 1], [2000, 0, 4000, 0, 1], [0, 0, 0, 2500, 1], [0, 2500, 4000, 2500, 1], [4000, 0, 4000, 2500, 1]] }));
    expect(rounded(Object.values(view.bounds!))).toEqual([0, 0, 4000, 2500]);
    expect([[1500, 300], [3000, 300], [5000, 300]].map((p) => keyAt(view, p as Point))).toEqual([2, 1, null]);
  });

  test('where the planes of a roof meet there is a line, though the sides of a round thing have none', () => {
    // two planes, the upper one 11° steeper
    const tris = Float64Array.of(0, 0, 0, 4000, 0, 0, 4000, 2000, 350, 0, 0, 0, 4000, 2000, 350, 0, 2000, 350, 0, 2000, 350, 4000, 2000, 350, 4000, 4000, 1100, 0, 2000, 350, 4000, 4000, 1100, 0, 4000, 1100);
    // Keeps the heights of level lines only. The planes rise by about 10° and 21°, so their joint
    // is far below the 30° that `featureEdges` takes by default, and it is the class that decides
    // whether it is drawn.
    const heights = (cls: string) => drawn(projectView([{ key: 1, cls, tris, parts: [{ end: tris.length, color: 1 }] }], { dir: [0, 1] })).filter(([, y0, , y1]) => y0 === y1).map(([, y]) => y);
    expect(heights('IfcRoof')).toContain(350);
    expect(heights('IfcPipeSegment')).not.toContain(350);
  });

  test('a box takes what lies in it, or all that is seen in it', () => {
    const view = projectView([wall, table, behind], { dir: [0, 1] });
    const around = { x0: 900, y0: -100, x1: 2100, y1: 800 };
    expect([...keysIn(view, around, false)]).toEqual([2]);
    // The wall is caught because part of it shows inside the box. The third element also lies
    // there but is hidden, so it isn't found even this way.
    expect([...keysIn(view, around, true)].sort()).toEqual([1, 2]);
    expect([...keysIn(view, { ...around, x0: 1500 }, false)]).toEqual([]);
  });

  test('from the other side everything is mirrored', () => {
    const view = projectView([wall, behind], { dir: [0, -1] });
    // Right is now -x, so 1200 to 1500 becomes -1500 to -1200. The box is also on the near side of
    // the wall now, and so it shows.
    expect(drawn(view, 3)).toEqual(frameOfBox(-1500, 0, -1200, 600));
  });

  test('a section shows what it cuts and what lies beyond, as far as it sees', () => {
    const at = { dir: [1, 0] as Point, cut: { o: [1100, 0] as Point } };
    const view = projectView([wall, table, behind], at);
    // seen along x, the right-hand direction is -y
    expect(view.cuts.map(({ key, loops }) => [key, loops.map((loop) => Math.round(polygonArea(loop)))])).toEqual([[2, [700_000]], [1, [500_000]]]);
    expect(drawn(view, 3)).toEqual(frameOfBox(-3500, 0, -3000, 600));
    // The box begins at x = 1200, 100 beyond the cut at 1100, so a depth of 99 just misses it.
    expect(drawn(projectView([wall, table, behind], { ...at, far: 99 }), 3)).toEqual([]);
    const part = projectView([wall, table, behind], { ...at, box: { x0: -3200, y0: 100, x1: 0, y1: 1000 } });
    // Clipping adds no lines along the frame: only the top and the right side, shortened to start
    // at 100, remain.
    expect(drawn(part, 3)).toEqual([[-3200, 600, -3000, 600], [-3000, 100, -3000, 600]]);
    // The wall's cut is 200 wide and keeps heights 100 to 1000: 200 × 900.
    expect(Math.round(polygonArea(part.cuts[1].loops[0]))).toBe(180_000);
  });

  test('walls that go on from one another have no line between them, unless the joints are asked for', () => {
    // A different wall class on purpose: the seam at 2500 must vanish between the two classes as
    // well.
    const upper = box(4, [0, 2000, 2500], [4000, 2200, 5000], 'IfcWallStandardCase');
    const seam = (joints: boolean) => drawn(projectView([wall, upper], { dir: [0, 1], joints })).filter(([, y0, , y1]) => y0 === 2500 && y1 === 2500);
    expect(seam(false)).toEqual([]);
    expect(seam(true).length).toBeGreaterThan(0);
  });

  test('a round column is drawn by its outline alone', () => {
    // 24 sides make neighbouring faces meet at 15°, below the crease angle, so uprights are left
    // only where the surface turns away, at x = ±500.
    const at = (i: number) => [500 * Math.cos((i * Math.PI) / 12), 500 * Math.sin((i * Math.PI) / 12)];
    const tris = Float64Array.from(Array.from({ length: 24 }, (_, i) => [at(i), at(i + 1)]).flatMap(([p, q]) => [...p, 0, ...q, 0, ...q, 3000, ...p, 0, ...q, 3000, ...p, 3000]));
    const lines = drawn(projectView([{ key: 1, cls: 'IfcColumn', tris, parts: [{ end: tris.length, color: 1 }] }], { dir: [0, 1] }));
    expect(lines.filter(([x0, , x1]) => x0 === x1)).toEqual([[-500, 0, -500, 3000], [500, 0, 500, 3000]]);
  });
});

describe('cut priority', () => {
  const face = (x0: number, y0: number, x1: number, y1: number, more: Omit<Loops, 'loops'> = {}): Loops => ({ loops: [[[x0, y0], [x1, y0], [x1, y1], [x0, y1]]], ...more });
  // Signed areas are summed, so a hole, which runs clockwise, is taken off.
  const areas = (faces: Loops[], options = {}) => resolveCuts(faces, options).map(({ loops }) => Math.round(loops.reduce((sum, loop) => sum + polygonArea(loop), 0)));
  const [wall, slab] = [{ category: 'wall' }, { category: 'structuralFloor' }];

  test.each([
    ['IfcCurtainWall', 'wall'],
    ['IfcBeamStandardCase', 'beam'],
    ['IfcColumn', 'column'],
    ['IfcSlab', 'structuralFloor'],
    ['IfcCovering', 'finish'],
    ['IfcStair', 'other'],
    ['IfcWallColumn', 'column'],
    [undefined, 'other'],
  ])('%s is cut as %s', (name, category) => expect(categoryOfClass(name)).toBe(category));

  test('the weaker face loses what the stronger covers; equals, concave faces and rings take nothing', () => {
    // The slab's 15 × 4 = 60 loses the 5 × 4 that lies under the wall, which leaves 40.
    expect(areas([face(0, 0, 10, 10, { element: wall }), face(5, 0, 20, 4, { element: slab })])).toEqual([100, 40]);
    expect(areas([face(0, 0, 10, 10, { element: wall }), face(2, 2, 4, 4, { element: slab })])).toEqual([100, 0]);
    expect(areas([face(0, 0, 10, 10, { element: wall }), face(5, 0, 20, 4, { element: wall })])).toEqual([100, 60]);
    expect(areas([face(0, 0, 10, 10, { element: wall }), face(5, 0, 20, 4, { element: slab })], { use: false })).toEqual([100, 60]);
    const angle: Loops = { loops: [[[0, 0], [10, 0], [10, 2], [2, 2], [2, 10], [0, 10]]], element: wall };
    // The angle covers 12 of the slab's 16, but a concave face takes nothing, so all 16 stay.
    expect(areas([angle, face(0, 0, 4, 4, { element: slab })])).toEqual([36, 16]);
    const pipe: Loops = { loops: [...face(0, 0, 10, 10).loops, [[1, 1], [1, 9], [9, 9], [9, 1]]], element: { category: 'column' } };
    expect(areas([pipe, face(3, 3, 5, 5, { element: slab })])).toEqual([36, 4]);
  });

  test('an own priority counts before the type’s, the project’s and the built-in one, even when it is 0', () => {
    const element = { category: 'wall', typeKey: 't' };
    const tables = [new Map([['t', 5]]), { wall: 90 }] as const;
    expect([cutPriority({ ...element, priority: 0 }, ...tables), cutPriority(element, ...tables), cutPriority(element, null, tables[1]), cutPriority(element) > cutPriority({ category: 'structuralFloor' })]).toEqual([0, 5, 90, true]);
    // With its own priority at 0 the wall becomes the weaker one: it loses 20 of its 100 and the
    // slab keeps its 60. A check for truthiness instead of presence would miss the 0.
    expect(areas([face(0, 0, 10, 10, { element: wall, priority: 0 }), face(5, 0, 20, 4, { element: slab })])).toEqual([80, 60]);
  });
});

describe('jogs', () => {
  const line: SectionLine = { a: [0, 0], b: [10_000, 0] };
  const jogged = addJog(line, 4000, 1500)!;

  test('a step divides the line; places go to the view and back', () => {
    expect(jogged).toEqual({ a: [0, 0], b: [10_000, 1500], points: [[0, 0], [4000, 0], [4000, 1500], [10_000, 1500]] });
    expect(walk(jogged)).toMatchObject({ pieces: [{ across0: 0, across1: 4000 }, { across0: 4000, across1: 10_000 }], steps: [{ t: 4000, offset: 1500 }] });
    expect(planToAcross(jogged, [6000, 2000])).toEqual({ across: 6000, piece: 1, off: 500, inside: true });
    // Past the end the place is held at 10,000 and `inside` tells that it was out of range.
    expect(planToAcross(jogged, [12_000, 0])).toMatchObject({ across: 10_000, inside: false });
    expect(acrossToPlan(jogged, 7000)).toEqual([7000, 1500]);
    expect(removeJogs(jogged)).toEqual(line);
    // A point beside the line counts by its foot on it, so the 300 sideways makes no difference.
    expect(addJog(line, [4000, 300], 1500)).toEqual(jogged);
    expect([addJog(line, 10_000, 500), addJog(line, 4000, 0)]).toEqual([null, null]);
  });

  test('a step slides strictly between its neighbours', () => {
    const two = addJog(jogged, 8000, -500)!;
    expect(stepsOf(moveJog(two, 0, 7000)!).map(({ t }) => t)).toEqual([7000, 8000]);
    // In turn: closer than a thousandth to the next step, on the line's start, a step that doesn't
    // exist, and no number.
    expect([moveJog(two, 0, 7999.9995), moveJog(two, 0, 0), moveJog(two, 2, 5000), moveJog(two, 0, NaN)]).toEqual([null, null, null, null]);
  });

  // Repeated points and points along a straight run drop out, consecutive sideways moves become
  // one, and later runs are made parallel to the first (4.2 becomes 4). A step out and back, or
  // one at the very end, disappears; a line without length gives null.
  test.each([
    [[[0, 0], [0, 0], [5, 0], [9, 0]], [[0, 0], [9, 0]]],
    [[[0, 0], [5, 0], [5, 3], [5, 4], [9, 4.2]], [[0, 0], [5, 0], [5, 4], [9, 4]]],
    [[[0, 0], [5, 0], [5, 3], [5, 0], [9, 0]], [[0, 0], [9, 0]]],
    [[[0, 0], [5, 0], [5, 3]], [[0, 0], [5, 0]]],
    [[[1, 1], [1, 1]], null],
  ] as [Point[], Point[] | null][])('%j is the line %j', (points, clean) => expect(normalizePoints(points)).toEqual(clean));
});

test('a tilt-and-turn window has its marks on its own side of the wall, twice', () => {
  const wall = { id: 5, key: 1005, a: [0, 0], b: [5000, 0], t: 300, bulge: 0 } as unknown as Wall;
  const window = { id: 9, wall: 5, typeKey: 'win-tiltturn', offset: 1000, sill: 900, width: 1000, height: 1200, face: 'left', hand: 'a' } as unknown as Opening;
  const depths = (face: string, bulge = 0) => [...new Set([...elevationMarks([{ ...wall, bulge }], [{ ...window, face } as Opening])].flatMap(([key, lines]) => [key, ...lines.flat().map(([, y]) => Math.round(y))]))];
  // The glass lies at 150 - 114.3 / 2 = 92.85 from the wall's axis, and marks 4 either side round
  // to 97 and 89; the right face negates them. The key is the wall's key base plus the window's
  // id: 1005 - 5 + 9 = 1009. Curved walls get no marks.
  expect([depths('left'), depths('right'), depths('left', 0.5)]).toEqual([[1009, 97, 89], [1009, -89, -97], []]);
});

test('a section through a slab that runs into a wall shows the wall whole, until the slab gets the higher priority; a jog leaves the view joined', async () => {
  const { editor, levels } = await openBuilding([0]);
  const run = (operation: Operation<object>) => editor.modelChange(() => operation({ W: engine, api: editor.api, mid: editor.mid }));
  const [{ guid: storey }] = levels();
  run(drawWalls({ storey, typeKey: 'generic-200', segs: [{ a: [0, 0], b: [6000, 0] }], height: 2500 }));
  run(placeDrawnFloor({ storey, points: [[0, -1000], [6000, -1000], [6000, 3000], [0, 3000]], thickness: 200, offset: 1000 }));
  run(placeSectionLine({ level: storey, a: [3000, -2000], b: [3000, 4000] }));

  // Saves and loads afresh for each drawing, so priorities and section lines count only if they
  // were written to the model.
  const draw = async () => {
    const model = await IfcModel.create(engine);
    const loaded = await model.load(editor.save(), { keyBase: 0 });
    const w = new ModelWriter(engine, model.api, model.mid);
    const [line] = readSectionLines(w);
    const view = drawView({ loaded, w }, viewFrameOf(`section:${line.guid}`, { levels: levels(), sections: [line] })!);
    const area = (cls: RegExp) => Math.round(view.cuts.filter((cut) => cls.test(cut.cls)).flatMap(({ loops }) => loops).reduce((sum, loop) => sum + polygonArea(loop), 0));
    return { view, wall: area(/Wall/), slab: area(/Slab/), parts: view.cuts.find((cut) => /Slab/.test(cut.cls))!.loops.length };
  };
  const before = await draw();
  // The wall's thickness is measured from its first cut, so the sums below don't rely on what the
  // wall type says.
  const t = before.wall / 2500;
  // The slab reaches from -1000 to 3000 across the section and loses the wall's thickness, which
  // splits it into two loops.
  expect(before).toMatchObject({ wall: t * 2500, slab: (4000 - t) * 200, parts: 2 });

  const [slab] = readDrawnFloors(new ModelWriter(engine, editor.api, editor.mid!));
  run(setPriorities([slab.guid], 80));
  // Now the slab runs through in one piece and the wall loses its 200 of height: 2500 - 200 =
  // 2300.
  expect(await draw()).toMatchObject({ wall: t * 2300, slab: 4000 * 200, parts: 1 });
  // The slab's own priority must go first, or it would hide whether the category's has any effect.
  run(setPriorities([slab.guid], null));
  run(setCategoryPriority('structuralFloor', 99));
  expect(await draw()).toMatchObject({ wall: t * 2300, slab: 4000 * 200 });
  // Takes back the category priority alone. The slab's own one is already cleared, so the model
  // cuts as it did at first.
  editor.undo();

  const [line] = readSectionLines(new ModelWriter(engine, editor.api, editor.mid!));
  // The jog falls at y = 1500, within the slab and clear of the wall. Wall and slab are the same
  // all along x, so the shifted piece cuts the same shapes, and any difference from the first
  // view, such as a third slab part or a line at the jog, would come from the joining.
  run(changeSectionLine(line.guid, addJog(line, [3000, 1500], 800)!));
  const after = await draw();
  expect(after).toMatchObject({ wall: before.wall, slab: before.slab, parts: 2 });
  expect(drawn(after.view)).toEqual(drawn(before.view));
});
