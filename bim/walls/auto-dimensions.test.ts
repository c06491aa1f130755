/*
 * Draws closed loops of walls into a sample building, plans dimensions for the outlines found
 * round them, and checks what those measure once resolved against the walls. Most tests share one
 * helper, which plans twice: the second run gets the first run's specs as existing ones, so it
 * should add nothing. The last test saves the planned dimensions in the model instead, then moves
 * a wall and reads them back.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { openBuilding } from '../building/sample-building';
import { guid } from '../write/sample-model';
import { planAutoDimensions } from './auto-dimensions';
import { readWallDimensions, resolveDimension, saveWallDimensions } from './dimensions';
import { buildingOutlines } from './enclosing';
import { readWalls } from './wall-model';
import { squareMove } from './square';
import { changeWallsBy, drawWalls } from './wall-ops';

/**
 * The corners are the ends of the wall axes, and the last segment closes the loop. Offsets come
 * back without sign, since that depends on the direction from the first reference to the second.
 */
async function outside(corners: readonly Point[], marks: readonly Point[] = []) {
  const { editor, w, levels } = await openBuilding([0]);
  const segs = corners.map((a, i) => ({ a, b: corners[(i + 1) % corners.length] }));
  editor.modelChange(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs, topLevel: '' }));
  const [{ id, guid: level }] = levels();
  const walls = readWalls(w(), id);
  const run = { walls, outlines: buildingOutlines(walls), view: '', level, near: 1000, apart: 700, marks };
  const { specs } = planAutoDimensions({ ...run, existing: [] });
  const said = specs.map((spec) => {
    const { status, value } = resolveDimension({ ...spec, storey: id }, walls);
    return [spec.side, status, Math.round(value!)] as const;
  });
  return { said, offsets: specs.map(({ offset }) => Math.abs(offset)), again: planAutoDimensions({ ...run, existing: specs }) };
}

// The faces stand 100 outside the axes, so an axis of 6000 measures 6000 + 2 × 100 = 6200.
test('a rectangle gets the length of each side over its outer faces, once', async () => {
  const { said, again } = await outside([[0, 0], [6000, 0], [6000, 4000], [0, 4000]]);
  expect(said).toEqual([['south', 'ok', 6200], ['east', 'ok', 4200], ['north', 'ok', 6200], ['west', 'ok', 4200]]);
  expect(again).toEqual({ specs: [], known: 4 });
});

// On the north, the lower part runs from x 6100 to the step's outer face at 2100, which gives
// 4000, and the upper one from 2100 to -100, which gives 2200.
test('a side with a step gets its parts and the whole', async () => {
  const { said } = await outside([[0, 0], [6000, 0], [6000, 4000], [2000, 4000], [2000, 7000], [0, 7000]]);
  const of = (side: string) => said.filter(([each]) => each === side).map(([, , value]) => value);
  expect([of('south'), of('north'), of('east'), of('west')]).toEqual([[6200], [4000, 2200, 6200], [4200, 3000, 7200], [7200]]);
});

test('dimensions stand behind the names of grid lines that are in their way', async () => {
  const corners: Point[] = [[0, 0], [6000, 0], [6000, 4000], [0, 4000]];
  // The mark at y 9000 lies 4900 beyond the north face, past the reach of 1000 + 700 + 300, so
  // that side keeps 1100.
  const { offsets } = await outside(corners, [[0, -1100], [6000, -1100], [3000, 9000]]);
  // half the wall, the line beyond its face, its name and a gap
  expect(offsets).toEqual([100 + 1000 + 900 + 300, 1100, 1100, 1100]);
});

test('a turned building is measured along its walls', async () => {
  const turned = ([x, y]: Point): Point => [x * 0.8 - y * 0.6, x * 0.6 + y * 0.8];
  const corners: Point[] = [[0, 0], [6000, 0], [6000, 4000], [0, 4000]];
  const { said, again } = await outside(corners.map(turned));
  // Aligned dimensions follow the order of the outline's edges. The edge along (0.8, 0.6) leans
  // more to x and counts as south.
  expect(said).toEqual([['west', 'ok', 4200], ['south', 'ok', 6200], ['east', 'ok', 4200], ['north', 'ok', 6200]]);
  expect(again).toEqual({ specs: [], known: 4 });
});

test('a row of dimensions stays one when the wall under one of them moves', async () => {
  const { editor, w, levels } = await openBuilding([0]);
  const corners: Point[] = [[0, 0], [5000, 0], [5000, 3000], [12000, 3000], [12000, 8000], [0, 8000]];
  editor.modelChange(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % corners.length] })), topLevel: '' }));
  const [{ id, guid: level }] = levels();
  const walls = () => readWalls(w(), id);
  editor.modelChange(saveWallDimensions(planAutoDimensions({ walls: walls(), outlines: buildingOutlines(walls()), view: 'plan', level, near: 1000, apart: 700, existing: [] }).specs));
  const row = () =>
    readWallDimensions(w()).flatMap((each) => {
      const { a, off = 0, value = 0 } = resolveDimension(each, walls());
      // The limit of 9000 leaves out the whole of 12200 and keeps the two parts, 5200 and 7000.
      return each.issue === undefined && each.side === 'south' && value < 9000 ? [Math.round(a![1] + off * (each.axis === 'x' ? 1 : 0))] : [];
    });
  expect(row()).toEqual([-1100, -1100]);
  const south = walls().find(({ a, b }) => a[1] === 0 && b[1] === 0)!;
  editor.modelChange(changeWallsBy(south.guid, (all) => squareMove(all, south.guid, -1000)));
  expect(row()).toEqual([-2100, -2100]);
});
