import { expect, test } from 'vitest';
import { boxOf, type Point } from '../../base/plane';
import { openBuilding } from '../building/sample-building';
import { loopReader } from '../walls/loops/storey-loops';
import { readWalls } from '../walls/wall-model';
import { changeWall, drawWalls } from '../walls/wall-ops';
import { guid } from '../write/sample-model';
import { coverAt, placedRoof, placeRoof, readRoofs } from './roofs';

const ring = (x0: number, y0: number, x1: number, y1: number) => {
  const corners: Point[] = [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];
  return corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] }));
};

test('the roof of a garage beside a house of two storeys ends at the house, and follows the garage', async () => {
  const house = await openBuilding([0, 3000]);
  const draw = (storey: string, segs: { a: Point; b: Point }[]) => house.editor.modelChange(drawWalls({ storey: guid(storey), typeKey: 'generic-200', segs }));
  draw('level0', ring(0, 0, 8000, 6000));
  draw('level1', ring(0, 0, 8000, 6000));
  draw('level0', ring(8000, 1000, 12_000, 5000).filter((_, side) => side !== 3));
  const eaves = () => {
    const w = house.w();
    const levels = house.levels();
    return readRoofs(w).map((roof) => Object.values(boxOf(placedRoof(roof, levels, loopReader(w, levels))!.plan.eave)).map(Math.round));
  };
  house.editor.modelChange(placeRoof({ storey: guid('level0'), seed: [10_000, 3000], preset: 'hip', overhang: 500 }));
  expect(eaves()).toEqual([[8100, 400, 12_600, 5600]]);

  const east = readWalls(house.w(), house.levels()[0].id).find(({ a, b }) => a[0] > 11_000 && b[0] > 11_000)!;
  house.editor.modelChange(changeWall(east.guid, { a: [13_000, east.a[1]], b: [13_000, east.b[1]] }));
  expect(eaves()[0][2]).toBe(13_600);

  // the house itself has its roof over the storey above
  house.editor.modelChange(placeRoof({ storey: guid('level1'), seed: [4000, 3000], preset: 'gable-short', overhang: 500 }));
  expect(eaves()).toContainEqual([-600, -600, 8600, 6600]);
});

test('a room that reaches under the storey above takes the roof of the whole house, as before', async () => {
  const house = await openBuilding([0, 3000]);
  house.editor.modelChange(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: ring(0, 0, 12_000, 6000) }));
  house.editor.modelChange(drawWalls({ storey: guid('level1'), typeKey: 'generic-200', segs: ring(0, 0, 5000, 6000) }));
  const w = house.w();
  const loops = loopReader(w, house.levels());
  const [ground, first] = house.levels().map(({ id }) => loops(id));
  expect(coverAt([10_000, 3000], 'hip', ground, first)).toMatchObject({ room: false });
});
