/*
 * Runs half walls through real model changes on a small sample building and checks their types,
 * their runs and the solids of their caps. Most checks start from plan, which draws one closed
 * room and hands out helpers that read the model anew after each operation. The cap sync is not
 * called here: caps are expected to appear, move and vanish as part of the model change itself.
 * Expected extents are in millimetres and follow from the default height, thickness and overhang.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { openBuilding } from '../../building/sample-building';
import { xformElements } from '../../edit/transform/transform-ops';
import { shift } from '../../model/moving/motions';
import { readRooms } from '../../spaces/spaces';
import type { Operation, OpResult } from '../../write/operation';
import { guid } from '../../write/sample-model';
import { readWalls } from '../wall-model';
import { drawWalls } from '../wall-ops';
import { typeThickness, wallType } from '../wall-types';
import { changeHalfWall, drawHalfWall, halfTypeKey, readCaps } from './half-walls';

/**
 * The room measures 6000 by 4000 between wall centre lines, with walls 200 thick. A half wall at x
 * = 3000 therefore stands clear of both side walls and can split the room in two.
 */
async function plan() {
  const { editor, w } = await openBuilding([0, 3000]);
  const run = <R extends OpResult>(operation: Operation<R>) => editor.modelChange(operation, { label: 'x' });
  const corners: Point[] = [[0, 0], [6000, 0], [6000, 4000], [0, 4000]];
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] })), topLevel: guid('level1') }));
  const put = (a: Point, b: Point, more = {}) => {
    const { id } = run(drawHalfWall({ storey: guid('level0'), a, b, ...more }));
    return readWalls(w()).find((wall) => wall.id === id)!;
  };
  // Triangle coordinates come as one flat list of x, y, z, so every third number belongs to one
  // axis. The result is a rounded [min, max] pair for each axis.
  const extent = (id: number) => [0, 1, 2].map((axis) => [Math.min, Math.max].map((pick) => Math.round(pick(...w().trianglesOf(id).filter((_, i) => i % 3 === axis)))));
  return { editor, w, run, put, extent };
}

test('a half wall is as thick as asked, of studs where these fit', () => {
  // 100 mm can be had in studs. 30 mm can't, so halfTypeKey falls back to the single-layer type.
  expect([100, 30].map((mm) => [halfTypeKey(mm), typeThickness(wallType(halfTypeKey(mm))!)])).toEqual([['int-2x4@100', 100], ['generic-100@30', 30]]);
  expect(wallType('generic-100@30')!.layers).toMatchObject([{ materialId: 'material-gypsum-board' }]);
});

test('it divides a room only when it is told to, and its run changes together', async () => {
  const { w, run, put } = await plan();
  const rooms = () => readRooms(w()).length;
  const first = put([3000, 0], [3000, 2000]);
  const second = put([3000, 2000], [3000, 4000], { run: first.half!.run });
  expect([rooms(), second.half!.run]).toEqual([1, first.guid]);
  // Only the second wall is named, yet the room splits, because the first one of the run closes
  // its half as well.
  run(changeHalfWall(second.guid, { bounds: true }));
  expect(rooms()).toBe(2);
  expect(readWalls(w()).filter(({ half }) => half?.bounds)).toHaveLength(2);
  expect(() => run(changeHalfWall(first.guid, { capThickness: 4.9 }))).toThrow('model.err.length');
  expect(() => run(changeHalfWall(first.guid, { capOverhang: -1 }))).toThrow('model.err.length');
  // The wall named here is one of full height, which has no half settings and so counts as not
  // found.
  expect(() => run(changeHalfWall(readWalls(w())[0].guid, { cap: true }))).toThrow('model.err.nowall');
});

test('its cap lies on it, reaches over its free end, and ends at the wall that it meets', async () => {
  const { w, run, put, extent, editor } = await plan();
  const wall = put([3000, 0], [3000, 2000]);
  const caps = () => readCaps(w());
  // Across, the cap is 100 + 2 × 20 = 140 wide around x = 3000. Along, it starts at 100, the face
  // of the 200 thick wall it joins, and passes the free end at 2000 by 20. It lies from the wall's
  // top at 1000 up to 1040.
  expect(extent(caps()[0].id)).toEqual([[2930, 3070], [100, 2020], [1000, 1040]]);
  run(xformElements([wall.guid], shift(500, 0)));
  expect(extent(caps()[0].id)[0]).toEqual([3430, 3570]);
  run(xformElements([wall.guid], shift(1000, 0), { copy: true }));
  const copy = readWalls(w()).at(-1)!;
  // The copy's run bears its own guid, so taking its cap away next leaves the cap of the wall it
  // came from.
  expect([caps().length, copy.half!.run]).toEqual([2, copy.guid]);
  run(changeHalfWall(copy.guid, { cap: false }));
  expect(caps().map((cap) => cap.wall)).toEqual([wall.guid]);
  editor.undo();
  expect(caps()).toHaveLength(2);
});
