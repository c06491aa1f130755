/*
 * Checks drawing and joining rooms on a small building with two levels, from the tidied outline to
 * the walls, rooms and slabs in the model. The plan helper opens a fresh building for a test and
 * draws rectangles as rooms with 200 mm walls and a floor. Rooms and walls are read from the model
 * again at each call, so the counts show what the last operation left.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { openBuilding } from '../building/sample-building';
import { readRooms } from '../spaces/spaces';
import { readWalls } from '../walls/wall-model';
import type { Operation, OpResult } from '../write/operation';
import { guid } from '../write/sample-model';
import { drawRoom, joinRooms } from './room-ops';
import { tidyOutline, type RoomMode } from './room-plan';

test('an outline is tidied', () => {
  // The point at 0.5 and the closing one are repeats, and (2000, 4000) lies within a side. The
  // four corners left run clockwise and are therefore turned round.
  expect(tidyOutline([[0, 0], [0, 0.5], [0, 4000], [2000, 4000], [5000, 4000], [5000, 0], [0, 0]])).toEqual([[5000, 0], [5000, 4000], [0, 4000], [0, 0]]);
  // The spur out to 7000 and back lies on one line and disappears, which leaves a triangle.
  expect(tidyOutline([[0, 0], [4000, 0], [7000, 0], [4000, 0], [4000, 3000]])).toHaveLength(3);
});

async function plan() {
  const { editor, w } = await openBuilding([0, 3000]);
  const run = <R extends OpResult>(operation: Operation<R>) => editor.modelChange(operation, { label: 'x' });
  const draw = (x0: number, y0: number, x1: number, y1: number, mode: RoomMode = 'inside') => {
    const points: Point[] = [[x0, y0], [x1, y0], [x1, y1], [x0, y1]];
    run(drawRoom({ storey: guid('level0'), points, mode, typeKey: 'generic-200', topLevel: guid('level1'), floor: { kind: 'concrete', thickness: 200 } }));
  };
  return { editor, w, run, draw, rooms: () => readRooms(w()), walls: () => readWalls(w()) };
}

test('a drawn room has its clear size, a floor, and shares the walls that stand there', async () => {
  const { w, draw, rooms, walls } = await plan();
  draw(0, 0, 4000, 3000);
  draw(4200, 0, 8000, 3000);
  // Four walls and then three: both rooms have the centre line x = 4100 between them, so the
  // second does not draw it again.
  expect([walls().length, rooms().length, w().index.ofType('IFCSLAB').length]).toEqual([7, 2, 2]);
  expect(() => draw(0, 0, 4000, 3000)).toThrow('roomdraw.err.there');
  // An outer width of 50 has no space for two walls of 200.
  expect(() => draw(0, 5000, 50, 9000, 'outside')).toThrow('roomdraw.err.small');
});

test('two rooms become one, and what else the wall bounds stays', async () => {
  const { draw, rooms, walls, run, editor } = await plan();
  draw(0, 0, 4000, 3000);
  draw(0, 3200, 4000, 6000);
  draw(4200, 0, 8000, 6000); // its left wall stands along both others
  const [first, second, third] = rooms();
  expect(() => run(joinRooms(guid('level0'), first.guid, first.guid))).toThrow('roomdraw.err.same');
  const before = walls().length;
  run(joinRooms(guid('level0'), first.guid, second.guid));
  expect([rooms().length, walls().length]).toEqual([2, before - 1]);
  // Undo brings back all three rooms, so the second join starts from the same plan and the guids
  // still hold.
  editor.undo();
  run(joinRooms(guid('level0'), first.guid, third.guid));
  expect(rooms()).toHaveLength(2);
  // Only the stretch beside the first room may go; were the whole line removed, the second room
  // would be open too.
  expect(rooms().some((room) => room.guid === second.guid)).toBe(true);
});
