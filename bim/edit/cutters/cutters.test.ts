/*
 * Drives the cutter operations through a sample building's editor and checks which elements get
 * openings, how much volume is lost and what is refused. Before each test two parallel walls are
 * drawn on the lower level, and edits then go through `run`. The helpers read the model anew
 * through `house.w()`, so they see the state after the latest edit, undo or redo.
 */
import { beforeEach, expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { placeDrawnFloor } from '../../floors/floor-ops';
import { steps } from '../../model/following';
import { openBuilding, type SampleBuilding } from '../../building/sample-building';
import { readWalls } from '../../walls/wall-model';
import { drawWalls } from '../../walls/wall-ops';
import { op, type Operation, type OpResult } from '../../write/operation';
import { guid, savedText } from '../../write/sample-model';
import { shift } from '../../model/moving/motions';
import { moveElements, xformElements } from '../transform/transform-ops';
import { syncCutters } from './cutter-sync';
import { addCutter, changeCutter, cornersOf, failedOf, readCutters, removeCutters, type CutterSpec } from './cutters';

let house: SampleBuilding;
const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
const add = (spec: Partial<CutterSpec>) => run(op((w) => ({ id: addCutter(w, { storey: guid('level0'), height: 500, ...spec }).id })));
/**
 * Works on the first cutter in the file, so it suits tests that hold a single one.
 */
const change = (spec: Parameters<typeof changeCutter>[2]) => run(op((w) => void changeCutter(w, readCutters(w)[0].guid, spec)));
const walls = () => readWalls(house.w());
/**
 * Gives one GlobalId for each voiding relation, so an element with two openings would be listed
 * twice.
 */
const voided = () => {
  const w = house.w();
  return w.index.ofType('IFCRELVOIDSELEMENT').map((rel) => w.guidOf(w.read.r(rel, 'RelatingBuildingElement')!));
};
/// m³ of an element as it is drawn.
const volume = (id: number) => {
  // Nine numbers make a triangle, and each triangle spans a tetrahedron with the origin. Their
  // signed volumes add up to the solid: corners (1,0,0), (0,1,0), (0,0,1) give 1/6.
  const triangles = house.w().trianglesOf(id);
  let sum = 0;
  for (let i = 0; i < triangles.length; i += 9) {
    const [a, b, c] = [0, 3, 6].map((at) => triangles.slice(i + at, i + at + 3).map((mm) => mm / 1000));
    sum += (a[0] * (b[1] * c[2] - b[2] * c[1]) - a[1] * (b[0] * c[2] - b[2] * c[0]) + a[2] * (b[0] * c[1] - b[1] * c[0])) / 6;
  }
  return Math.abs(sum);
};

beforeEach(async () => {
  // `addCutter` writes only a group and its properties; the openings that the tests look for come
  // from this step.
  steps.cutters = syncCutters;
  house = await openBuilding([0, 3000]);
  const lines: [Point, Point][] = [[[0, 0], [4000, 0]], [[0, 4000], [4000, 4000]]];
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: lines.map(([a, b]) => ({ a, b })), height: 2500 }));
});

test('a cutter opens what it touches, follows both, and leaves what did not change alone', () => {
  const [wall] = walls();
  const before = volume(wall.id);
  // Tilted by -90 about x, the cylinder's height runs along +y, from y = -500 to 500. It goes
  // through the wall at y = 0 and stays clear of the one at 4000.
  add({ shape: 'cylinder', diameter: 200, height: 1000, origin: [2000, -500, 1500], angles: [-90, 0, 0] });
  expect(voided()).toEqual([wall.guid]);
  expect(before - volume(wall.id)).toBeCloseTo(Math.PI * 0.1 ** 2 * 0.2, 3);
  const opening = () => house.w().index.ofType('IFCOPENINGELEMENT').map((id) => house.w().guidOf(id));
  const [first] = opening();

  // something else changes
  run(moveElements([{ guid: walls()[1].guid, dx: 0, dy: 500 }]));
  // An unchanged GlobalId shows that the opening was kept and not made again.
  expect(opening()).toEqual([first]);
  // another wall comes under it, and a copy of the first takes no hole along
  run(moveElements([{ guid: walls()[1].guid, dx: 0, dy: -4200 }]));
  // The second wall now stands at 4000 + 500 - 4200 = 300, within the cylinder's reach.
  expect(voided()).toEqual(walls().map((each) => each.guid));
  run(xformElements([wall.guid], shift(0, 9000), { copy: true }));
  expect(voided()).toHaveLength(2);
  // From y = 6000 to 7000 the cylinder meets none of the walls at 0, 300 and 9000, so its openings
  // and their group relation must go.
  change({ origin: [2000, 6000, 1500] });
  expect([voided(), house.w().index.ofType('IFCRELASSIGNSTOGROUP'), failedOf(house.w(), readCutters(house.w())[0].id)]).toEqual([[], [], []]);
  house.editor.undo();
  expect(voided()).toHaveLength(2);
  const guids = opening();
  // This takes back the copy and makes it again; the openings must come out with the same
  // GlobalIds.
  house.editor.undo();
  house.editor.redo();
  expect(opening()).toEqual(guids);
  run(op((w) => removeCutters(w, readCutters(w).map((cutter) => cutter.guid))));
  expect([voided(), volume(wall.id)]).toEqual([[], expect.closeTo(before)]);
});

test('targets, curved walls and floors', () => {
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: [{ a: [0, 2000], b: [4000, 2000], bulge: 0.2 }], height: 2500 }));
  run(placeDrawnFloor({ storey: guid('level0'), points: [[0, -500], [4000, -500], [4000, 5000], [0, 5000]] }));
  const all = walls().map((wall) => wall.guid);
  add({ width: 500, depth: 6000, height: 1000, origin: [2000, 2000, -500], targets: all.slice(0, 1) });
  expect(voided()).toEqual(all.slice(0, 1));
  // An empty list means all. The box then opens both straight walls and the floor, three in total,
  // and the curved wall is listed as failed.
  change({ targets: [] });
  const w = house.w();
  expect([voided().length, failedOf(w, readCutters(w)[0].id)]).toEqual([3, [all[2]]]);
});

test('what can’t be cut with is refused', () => {
  const before = savedText({ api: house.editor.api, mid: house.editor.mid! });
  // The unknown shape is taken as a box, so its depth of 0 is what gets refused.
  for (const [key, spec] of [
    ['model.err.small', { shape: 'ball', width: 100, depth: 0 }],
    ['model.err.small', { shape: 'cylinder', diameter: 0 }],
    ['spaces.err.outline', { shape: 'outline', points: [[0, 0], [1, 0]] }],
    ['model.err.nolevel', { width: 1, depth: 1, storey: 'x' }],
  ] as const) expect(() => add(spec as Partial<CutterSpec>)).toThrow(key);
  expect(savedText({ api: house.editor.api, mid: house.editor.mid! })).toBe(before);
  add({ shape: 'outline', points: [[0, 0], [0, 1000], [1000, 0]], origin: [0, 0, 100], angles: [0, 0, 90] });
  const [cutter] = readCutters(house.w());
  expect(cutter.points).toEqual([[1000, 0], [0, 1000], [0, 0]]);
  // Corner 7 is the largest in x, y and z: (1000, 1000, 500). A quarter turn makes it (-1000,
  // 1000, 500), and the origin lifts it to 600.
  expect(cornersOf(cutter)[7].map(Math.round)).toEqual([-1000, 1000, 600]);
});
