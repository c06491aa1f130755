/*
 * Takes one roof plane through placing, undo and redo, glazing and back, and a refused pitch, each
 * step building on the state that the one before left.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { openBuilding } from '../building/sample-building';
import { guid } from '../write/sample-model';
import { changeRoofPlane, placeRoofPlane, readRoofPlanes } from './roof-planes';

test('a roof plane comes back under its GlobalId, and refuses what is no plane', async () => {
  const { editor, w } = await openBuilding([0, 3000]);
  const run = (operation: ReturnType<typeof placeRoofPlane>) => editor.modelChange(operation, { label: 'x' });
  const points: Point[] = [[0, 0], [4000, 0], [4000, 3000], [0, 3000]];
  run(placeRoofPlane({ level: guid('level0'), points, pitch: 15 }));
  const [plane] = readRoofPlanes(w());
  // No base is given, so 3000 comes from `wallsTop`: the highest wall top, or the level's height
  // where there are no walls.
  expect(plane).toMatchObject({ pitch: 15, base: 3000, points });
  editor.undo();
  editor.redo();
  expect(readRoofPlanes(w())[0].guid).toBe(plane.guid);
  run(changeRoofPlane(plane.guid, { glazed: {} }));
  expect(readRoofPlanes(w())[0].parts.map((id) => w().file.type(id)).sort()).toEqual(['IFCMEMBER', 'IFCPLATE']);
  run(changeRoofPlane(plane.guid, { glazed: false }));
  expect(readRoofPlanes(w())[0]).toMatchObject({ glazed: null, parts: [] });
  // 80 is the lowest steep pitch refused, since `check` asks for less than 80.
  expect(() => run(changeRoofPlane(plane.guid, { pitch: 80 }))).toThrow();
});
