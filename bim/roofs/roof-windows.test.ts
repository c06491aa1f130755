/*
 * Runs one model of a house through the whole life of a roof window: draw walls, set a gable roof
 * on them, place a window, provoke refusals, change the roof, remove, undo. The steps share one
 * building and build on each other, so their order matters. Changes go through the editor's
 * modelChange, which lets the last steps undo the work back to the sorted text saved at the start.
 */
import { beforeAll, expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { changeDerived, removeDerived } from '../spaces/derived-ops';
import { placeRoof, readRoofs } from './roofs';
import { openBuilding } from '../building/sample-building';
import { setBooleanKernel } from '../ifc/geometry/booleans';
import { loadBooleanKernel } from '../../base/boolean-kernel';
import { Geometry } from '../ifc/geometry/products';
import type { Operation, OpResult } from '../write/operation';
import { guid, savedText } from '../write/sample-model';
import { drawWalls } from '../walls/wall-ops';
import { changeRoofWindow, placeRoofWindow, readRoofWindows, removeRoofWindows, roofsOf, roofWindowGeometry } from './roof-windows';

// The volumes below come from meshes with a hole cut in them, so the boolean kernel has to be
// loaded before the test runs.
beforeAll(async () => setBooleanKernel(await loadBooleanKernel()));

test('a roof window cuts its roof, follows the pitch and goes with the roof', async () => {
  const house = await openBuilding([0, 3000]);
  const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
  // Sorted, so that the comparison at the end ignores the order of the entities in the file.
  const lines = () => savedText(house.w()).split('\n').sort();
  const empty = lines();
  const corners: Point[] = [[0, 0], [8000, 0], [8000, 6000], [0, 6000]];
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })), topLevel: guid('level1') }));
  run(placeRoof({ storey: guid('level0'), seed: [4000, 3000], preset: 'gable-short', pitch: 45, thickness: 250 }));
  const [roof] = readRoofs(house.w());
  const volumeOf = (id: number) => {
    const geo = new Geometry(house.editor.api.file(house.editor.mid!));
    // Cubic millimetres to litres.
    return geo.pieces(id).reduce((sum, piece) => sum + geo.mesh(piece.geomId)!.volume, 0) / 1e6;
  };
  const before = volumeOf(roof.id);

  run(placeRoofWindow({ roof: roof.guid, at: [4000, 1500], width: 800, height: 1000 }));
  const names = () => savedText(house.w()).match(/\('[\w$]{22}'/g);
  const first = names();
  // A redo must bring back the same GlobalIds in the same order, not fresh ones.
  house.editor.undo();
  house.editor.redo();
  expect(names()).toEqual(first);
  const [window] = readRoofWindows(house.w());
  expect(window).toMatchObject({ roof: roof.guid, at: [4000, 1500], width: 800, height: 1000, mark: 'W1' });
  const place = roofWindowGeometry(roofsOf(house.w())(roof.guid)!.placed!, window);
  if ('error' in place) throw new Error(place.error);
  // At 45 degrees a height of 1000 along the slope covers 1000 * 0.7071 = 707.1 in plan.
  expect(Math.abs(place.quad[2][1] - place.quad[1][1])).toBeCloseTo(707.1, 1);
  // The cut runs square to the slope, so it takes 800 * 1000 * 250 mm³, or 200 litres, whatever
  // the pitch.
  expect(before - volumeOf(roof.id)).toBeCloseTo(800 * 1000 * 250 / 1e6, 0);

  const refused: [string, () => unknown][] = [
    ['roofwin.err.clash', () => run(placeRoofWindow({ roof: roof.guid, at: [4700, 1500], width: 800, height: 1000 }))],
    ['roofwin.err.edge', () => run(placeRoofWindow({ roof: roof.guid, at: [2000, 2900] }))],
    ['roofwin.err.noface', () => run(placeRoofWindow({ roof: roof.guid, at: [99_000, 0] }))],
    ['model.err.small', () => run(changeRoofWindow(window.guid, { width: 5 }))],
    ['model.err.gone', () => run(changeRoofWindow('gone', {}))],
  ];
  for (const [reason, change] of refused) expect(change, reason).toThrow(reason);
  // The first window spans 3600 to 4400 along the eave and this one 4400 to 5200: they touch,
  // which is allowed. At 4700 they overlapped by 100.
  run(placeRoofWindow({ roof: roof.guid, at: [4800, 1500], width: 800, height: 1000 }));
  run(changeRoofWindow(window.guid, { at: [4000, 1600] }));
  expect(readRoofWindows(house.w()).map(({ mark }) => mark)).toEqual(['W1', 'W2']);

  const keys = () => readRoofWindows(house.w()).map(({ key }) => key);
  const old = keys();
  // No window is named here; they follow because the roof changed, which shows in their new shape
  // keys.
  run(changeDerived(roof.guid, { pitch: 30 }));
  expect(keys().some((key) => old.includes(key))).toBe(false);
  run(removeRoofWindows([window.guid]));
  expect(keys()).toHaveLength(1);
  run(removeDerived([roof.guid]));
  expect([keys(), house.w().index.ofType('IFCWINDOW'), house.w().index.ofType('IFCOPENINGELEMENT')]).toEqual([[], [], []]);
  while (house.editor.undo());
  expect(lines()).toEqual(empty);
});
