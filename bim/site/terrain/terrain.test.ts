/*
 * Runs the ground and what lies on it through a real model: a house of four walls, a terrain, then
 * pads, paving, regions and brush strokes. Operations are committed through the editor, and the
 * results are read back from the model as heights, quantities and triangles. The order within a
 * test matters, since later steps, undo and redo build on what was committed before. Two helpers
 * check that bodies are closed: one measures the volume of a body in one piece, the other takes a
 * body of several tiles.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { brushed, buildSurface, refined } from '../../../engines/terrain';
import { openBuilding } from '../../building/sample-building';
import { changeWall, drawWalls } from '../../walls/wall-ops';
import { readWalls } from '../../walls/wall-model';
import { changeHardscape, placeHardscape, readHardscape } from './hardscape';
import { changePad, placePad } from './pad-ops';
import { offsetOut, readPads } from './pads';
import { placeRegion, readRegions, rgQuantities } from './regions';
import * as IfcEngine from '../../ifc/engine';
import { ModelWriter } from '../../write/writer';
import { clearShaping, groundLookup, groundSurface, placeTerrain, readTerrain, removeTerrain, shapeTerrain } from './terrain';

/// A slope of 1 in 10 towards the south, a point every 2 m.
const slope = Array.from({ length: 31 * 31 }, (_, i) => [(i % 31) * 2000 - 20_000, Math.floor(i / 31) * 2000 - 20_000]).flatMap(([x, y]) => [x, y, y / 10]);
/**
 * The axes of the four walls, 10 by 8 m, in millimetres.
 */
const ring: Point[] = [[0, 0], [0, 8000], [10_000, 8000], [10_000, 0]];

async function house(options?: { unit?: string; schema?: string }) {
  const { editor, w, levels } = await openBuilding([500, 3500], options);
  const commit = (operation: Parameters<typeof editor.modelChange>[0]) => editor.modelChange(operation);
  commit(drawWalls({ storey: levels()[0].guid, typeKey: 'ext-300', segs: ring.map((a, i) => ({ a, b: ring[(i + 1) % 4] })), height: 2800 }));
  // Reads the model anew at each call, so it shows the ground after the latest commit or undo. The
  // height is rounded to whole millimetres.
  const height = (x: number, y: number) => Math.round(groundLookup(w(), null)!([x, y])!);
  return { editor, w, levels, commit, height };
}

/// Each edge of the body once in each direction, and its volume in m³.
function bodyOf(w: Awaited<ReturnType<typeof house>>['w'], id: number): number {
  const now = w();
  const [item] = now.bodyItemsOf(id);
  expect(now.file.type(item)).toBe('IFCTRIANGULATEDFACESET');
  const line = now.api.GetLine(now.mid, item)!;
  // Indices of the face set count from 1 and may come wrapped in an object with a value; both
  // forms end up as plain numbers from 0.
  const faces = (line.CoordIndex as { value?: number }[][]).map((face) => face.map((v) => (typeof v === 'object' ? v.value! : v) - 1));
  const edges = new Set(faces.flatMap((face) => face.map((a, i) => `${a} ${face[(i + 1) % 3]}`)));
  // A set smaller than three edges a triangle would mean that two triangles run along an edge in
  // the same direction. Together with the reverse check below, this proves the body closed and its
  // faces turned consistently.
  expect(edges.size).toBe(faces.length * 3);
  for (const edge of edges) expect(edges.has(edge.split(' ').reverse().join(' '))).toBe(true);
  const points = now.trianglesOf(id);
  let six = 0;
  for (let i = 0; i < points.length; i += 9) {
    const [ax, ay, az, bx, by, bz, cx, cy, cz] = points.slice(i, i + 9);
    // Six times the signed volume of the tetrahedron between the triangle and the origin. Over a
    // closed body the parts outside cancel; dividing by 6e9 removes the factor and turns mm³ into
    // m³.
    six += ax * (by * cz - bz * cy) - ay * (bx * cz - bz * cx) + az * (bx * cy - by * cx);
  }
  return six / 6e9;
}

// The same numbers are expected for a file in metres, so a slip in converting units shows up here.
test.each([['.MILLI.'], ['$']])('a pad is graded into the ground and follows the walls, in a file whose unit is %s metre', async (unit) => {
  const { editor, w, levels, commit, height } = await house({ unit });
  commit(placeTerrain({ points: slope, source: 'sketch' }));
  expect([height(5000, 4000), height(5000, -10_000)]).toEqual([400, -1000]);
  commit(placePad({ level: levels()[0].guid, seed: [5000, 4000], margin: 500, depth: 200, slope: 2 }));
  // The lowest level is at 500 and the pad 200 deep, so its ground is at 300 at the corners of the
  // house. Far to the south the slope is untouched.
  expect([height(0, 0), height(10_000, 8000), height(5000, -10_000)]).toEqual([300, 300, -1000]);
  const terrain = readTerrain(w())!;
  expect(terrain.cut).toBeGreaterThan(5);
  expect(terrain.fill).toBeGreaterThan(5);
  // The ground is 60 by 60 m. Fill adds to the body and cut takes away; the precision of -1 allows
  // a difference of up to 5 m³.
  expect(bodyOf(w, terrain.id)).toBeCloseTo(60 * 60 * 5 + terrain.fill - terrain.cut, -1); // 5 m deep on average

  const east = readWalls(w()).find(({ a, b }) => a[0] === 10_000 && b[0] === 10_000)!;
  expect(height(14_000, 8000)).toBe(800);
  // Only the wall is changed, not the pad. The point at 14 m drops from the slope's 800 to 300
  // because the pad follows the house.
  commit(changeWall(east.guid, { a: [14_000, east.a[1]], b: [14_000, east.b[1]] }));
  expect(height(14_000, 8000)).toBe(300);
  editor.undo();
  expect(height(14_000, 8000)).toBe(800);

  const [pad] = readPads(w());
  // The negative margin is ignored while the depth in the same change is applied. A slope out of
  // range is refused instead.
  commit(changePad(pad.guid, { depth: 0, margin: -3 }));
  expect(readPads(w())[0]).toMatchObject({ margin: 500, depth: 0, slope: 2 });
  expect(height(5000, 4000)).toBe(500);
  for (const wrong of [0.05, 150]) expect(() => commit(changePad(pad.guid, { slope: wrong }))).toThrow('res.err.padslope');
});

test('the brush, the way back, and taking the ground away with all that is on it', async () => {
  const { editor, w, levels, commit, height } = await house();
  commit(placeTerrain({ points: [-20_000, -20_000, 0, 40_000, -20_000, 0, 40_000, 40_000, 0, -20_000, 40_000, 0, 20_000, 20_000, 100] }));
  const { guid } = readTerrain(w())!;
  // The ground has five points, so index 4 is the last. An index past the end, a fractional one
  // and a height that is no number are dropped, and one edit remains.
  commit(shapeTerrain(guid, { edits: [{ i: 4, z: 900 }, { i: 5, z: 7 }, { i: 0.5, z: 7 }, { i: 1, z: NaN }] }));
  expect([height(20_000, 20_000), [...readTerrain(w())!.brush!.edits]]).toEqual([900, [[4, 900]]]);
  // A surface passed with the edits must belong to this ground; one built from other points is
  // refused.
  expect(() => commit(shapeTerrain(guid, { surface: buildSurface(slope), edits: [] }))).toThrow('res.err.surface');
  editor.undo();
  expect(height(20_000, 20_000)).toBe(100);
  editor.redo();
  commit(clearShaping(guid));
  expect([height(20_000, 20_000), readTerrain(w())!.brush]).toEqual([100, null]);

  commit(placePad({ level: levels()[0].guid, seed: [5000, 4000] }));
  commit(placeHardscape({ kind: 'walk', level: levels()[0].guid, points: [[-3000, -9000], [-1500, -9000], [-1500, 12_000], [-3000, 12_000]] }));
  commit(placeRegion({ kind: 'lawn', depth: 300, points: [[15_000, 0], [25_000, 0], [25_000, 20_000], [15_000, 20_000]] }));
  const [walk] = readHardscape(w());
  // 1.5 m wide, 21 m long and 80 mm thick. The change below to 200 mm must show in the body, not
  // only in the properties.
  expect(bodyOf(w, walk.id)).toBeCloseTo(1.5 * 21 * 0.08, 1);
  commit(changeHardscape(walk.guid, { kind: 'drive', thickness: 200 }));
  expect(bodyOf(w, walk.id)).toBeCloseTo(1.5 * 21 * 0.2, 1);
  const [lawn] = readRegions(w());
  expect(rgQuantities(w(), lawn)).toMatchObject({ area: expect.closeTo(200, 3), volume: expect.closeTo(60, 3) });
  // The outline reaches to 99 m, but the ground ends at 40 m.
  expect(() => commit(placeHardscape({ kind: 'walk', level: '', points: [[0, 0], [99_000, 0], [99_000, 9000]] }))).toThrow('res.err.hardscapeoff');

  // another survey takes the place of the first; the pad is graded into it
  commit(placeTerrain({ points: slope }));
  // The count stays at three, so the new survey replaced the old one. 300 is the height of the
  // pad; the bare slope would give 400 here.
  expect([w().index.ofType('IFCGEOGRAPHICELEMENT').length, height(5000, 4000)]).toEqual([3, 300]);
  commit(removeTerrain(readTerrain(w())!.guid));
  expect([w().index.ofType('IFCGEOGRAPHICELEMENT').length, readHardscape(w()).length]).toEqual([0, 0]);
  // A single undo brings back the ground and everything that went with it.
  editor.undo();
  expect([readPads(w()).length, readHardscape(w()).length, readRegions(w()).length, height(5000, 4000)]).toEqual([1, 1, 1, 300]);
});

/// Every edge of a body that may be in several pieces runs once each way, where its corners lie.
function closes(w: ModelWriter, id: number): boolean {
  const edges = new Map<string, number>();
  for (const item of w.bodyItemsOf(id)) {
    // Tiles have point lists of their own, so the same corner has different indices in each. Edges
    // are therefore compared by coordinates.
    const points = (w.read.a(w.read.r(item, 'Coordinates'), 'CoordList') as number[][]).map((p) => p.join());
    for (const face of w.read.a(item, 'CoordIndex') as number[][]) {
      face.forEach((v, i) => {
        const [a, b] = [points[v - 1], points[face[(i + 1) % 3] - 1]];
        const [key, way] = a < b ? [`${a} ${b}`, 1] : [`${b} ${a}`, -1];
        // One direction counts 1 and the other -1, so an edge shared by two faces that are turned
        // alike adds up to 0.
        edges.set(key, (edges.get(key) ?? 0) + way);
      });
    }
  }
  return [...edges.values()].every((sum) => sum === 0);
}

test('a stroke on large ground writes the tiles that it touches, and the body stays closed', async () => {
  const { editor, w } = await openBuilding([0]);
  const points = Array.from({ length: 120 * 120 }, (_, i) => [(i % 120) * 1000, Math.floor(i / 120) * 1000]).flatMap(([x, y]) => [x, y, x / 10 + 300 * Math.sin(y / 5000)]);
  editor.modelChange(placeTerrain({ points }));
  const raise = (to: { change: (operation: ReturnType<typeof shapeTerrain>) => unknown; w: () => ModelWriter }, x: number, y: number) => {
    const terrain = readTerrain(to.w())!;
    // Refining adds points around the stroke, and the edits refer to indices of that finer
    // surface. Both must be handed over together.
    const surface = refined(groundSurface(terrain), [[x, y]], 2500, 500);
    const heights = brushed(surface, { mode: 'raise', dabs: [[x, y]], r: 2500, amount: 800, z: 0, z2: 0 }, () => false);
    to.change(shapeTerrain(terrain.guid, { surface, edits: [...heights].map(([i, z]) => ({ i, z })) }));
  };
  const here = { change: (operation: ReturnType<typeof shapeTerrain>) => editor.modelChange(operation), w };
  const { id } = readTerrain(w())!;
  const height = (x: number, y: number) => Math.round(groundLookup(w(), null)!([x, y])!);
  const tiles = w().bodyItemsOf(id);
  expect([tiles.length > 4, closes(w(), id)]).toEqual([true, true]);

  raise(here, 30_000, 30_000);
  raise(here, 31_000, 30_000);
  raise(here, 119_000, 20_000); // at the edge, whose sides rise with it
  const now = w().bodyItemsOf(id);
  // Fewer than half as many tiles are new as there were at first, so the strokes didn't rewrite
  // the whole ground. The body must still close between old and new tiles.
  expect([now.filter((item) => !tiles.includes(item)).length < tiles.length / 2, closes(w(), id)]).toEqual([true, true]);
  const shaped = [height(30_500, 30_000), height(119_000, 20_000)];
  // The first terms are the surveyed height at this spot. Two strokes of 800 overlap here, which
  // must lift it by more than 1000.
  expect(shaped[0] - 3050 - 300 * Math.sin(6)).toBeGreaterThan(1000);
  editor.undo();
  // Undo takes back only the last stroke: the edge returns to its surveyed height, and the first
  // spot stays raised.
  expect([height(30_500, 30_000), height(119_000, 20_000)]).toEqual([shaped[0], Math.round(11_900 + 300 * Math.sin(4))]);
  editor.redo();

  // in another session it goes on where it stands
  const { api, mid } = editor;
  const again = new IfcEngine.IfcAPI();
  await again.Init({ booleanKernel: false });
  const opened = again.OpenModel(api.file(mid!).save());
  // A second engine opens the saved bytes, and operations run on it directly, without an editor.
  // It shares nothing with the first session but the file.
  const other = { w: () => new ModelWriter(IfcEngine, again, opened), change: (operation: ReturnType<typeof shapeTerrain>) => operation({ W: IfcEngine, api: again, mid: opened }) };
  expect(Math.round(groundLookup(other.w(), null)!([30_500, 30_000])!)).toBe(shaped[0]);
  const before = other.w().bodyItemsOf(id);
  raise(other, 10_000, 50_000);
  // A stroke after reopening must still find the existing tiles and replace only a few.
  expect([other.w().bodyItemsOf(id).filter((item) => !before.includes(item)).length <= 6, closes(other.w(), id)]).toEqual([true, true]);
  editor.modelChange(clearShaping(readTerrain(w())!.guid));
  expect([height(119_000, 20_000), closes(w(), id)]).toEqual([Math.round(11_900 + 300 * Math.sin(4)), true]);
});

test('what is refused says why', async () => {
  const { levels, commit } = await house();
  expect(() => commit(placePad({ level: levels()[0].guid, seed: [5000, 4000] }))).toThrow('res.err.noterrain');
  // A triangle that holds the house but ends less than 400 mm west of its north-west corner, too
  // little for the pad around it.
  commit(placeTerrain({ points: [-500, -500, 0, 40_000, -500, 0, 0, 40_000, 0] }));
  expect(() => commit(placePad({ level: levels()[0].guid, seed: [5000, 4000] }))).toThrow('res.err.padoff');
  // This seed lies outside the walls, so no building is found around it.
  expect(() => commit(placePad({ level: levels()[0].guid, seed: [25_000, 4000] }))).toThrow('model.err.nobuilding2');
  const old = await house({ schema: 'IFC2X3' });
  // IFC2X3 has no geographic elements to hold the ground.
  expect(() => old.commit(placeTerrain({ points: slope }))).toThrow('res.err.schema');
});

test('an outline grown on all sides', () => {
  // Reversed, the outline runs clockwise and must still grow outwards. The point in the middle of
  // a straight side moves straight out to -500. Sorting keeps the check independent of where the
  // result starts.
  expect(offsetOut([[0, 0], [5000, 0], [10_000, 0], [10_000, 10_000], [0, 10_000]].reverse() as Point[], 500).sort((p, q) => p[0] - q[0] || p[1] - q[1])).toEqual([[-500, -500], [-500, 10_500], [5000, -500], [10_500, -500], [10_500, 10_500]]);
});
