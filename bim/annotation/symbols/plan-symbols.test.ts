/// Plan symbols sit on their walls, whatever becomes of these.

import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { openBuilding } from '../../building/sample-building';
import { readWalls } from '../../walls/wall-model';
import { changeWallsBy, drawWalls } from '../../walls/wall-ops';
import { wallSpot } from '../../walls/wall-spot';
import { removeFromWalls } from '../../walls/openings/opening-ops';
import { guid } from '../../write/sample-model';
import { op, type Operation } from '../../write/operation';
import { changePlanSymbol, placePlanSymbol, readPlanSymbols, symbolsWithoutWall, syncPlanSymbols } from './plan-symbols';

test('a symbol turns and moves with its wall, keeps its distance along it, and lets go when it is moved', async () => {
  const house = await openBuilding([0]);
  const run = (operation: Operation) => house.editor.modelChange(operation);
  const storey = house.levels()[0].id;
  // Syncing runs as an operation of its own after the wall has changed, the way turnTo uses it.
  const follow = () => run(op((w) => void syncPlanSymbols(w, storey)));
  // Read afresh at each call, because the ends change between the steps.
  const wall = () => readWalls(house.w())[0];
  const turnTo = (a: Point, b: Point) => {
    run(changeWallsBy(wall().guid, () => new Map([[wall().guid, { a, b }]])));
    follow();
  };
  // Gives x, y, angle in degrees, distance along the wall, and whether it still has a wall,
  // rounded so that tiny float errors don't matter.
  const symbol = () => {
    const [{ at, angle, offset, wall: on }] = readPlanSymbols(house.w());
    return [...at.map(Math.round), Math.round((angle * 180) / Math.PI), Math.round(offset), !!on];
  };
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: [{ a: [0, 0], b: [4000, 0] }] }));
  // The wall is 200 thick round y = 0, so its face is at y = 100 and the point at y = 400 is drawn
  // onto [3000, 100].
  const spot = wallSpot([wall()], [3000, 400])!;
  // The half turn is the symbol's own, on top of the wall's 90 degrees: 270 in all. It has to
  // survive each later seating. The tag of 25 characters is cut to 20.
  run(placePlanSymbol({ level: guid('level0'), set: 'plumbing', key: 'wc', name: 'Toilet', tag: 'x'.repeat(25), at: spot.at, angle: spot.angle + Math.PI, spot }));
  expect([symbol(), readPlanSymbols(house.w())[0].tag.length]).toEqual([[3000, 100, 270, 3000, true], 20]);

  // A quarter turn of the wall adds 90 to 270. The sum stays 360, as angles aren't brought back to
  // 0.
  turnTo([0, 0], [0, 4000]);
  expect(symbol()).toEqual([-100, 3000, 360, 3000, true]);
  turnTo([0, 0], [0, 2000]); // shorter than its place
  expect(symbol()).toEqual([-100, 2000, 360, 3000, true]);
  // The seat was held at the wall's end while the offset stayed 3000, so the longer wall gives the
  // old place back.
  turnTo([0, 0], [0, 4000]);
  expect(symbol()).toEqual([-100, 3000, 360, 3000, true]);
  // A new place without a spot clears the wall, so the next turn of the wall leaves the symbol
  // alone.
  run(changePlanSymbol(readPlanSymbols(house.w())[0].guid, { at: [1000, 1000] }));
  turnTo([0, 0], [4000, 0]);
  expect(symbol()).toEqual([1000, 1000, 360, 0, false]);
  expect(() => run(changePlanSymbol('gone', { tag: '' }))).toThrow('model.err.gone');
});

test('a symbol whose wall is deleted stays, and is known', async () => {
  const house = await openBuilding([0]);
  const run = (operation: Operation) => house.editor.modelChange(operation);
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: [{ a: [0, 0], b: [4000, 0] }] }));
  const [wall] = readWalls(house.w());
  const spot = wallSpot([wall], [1000, 150])!;
  run(placePlanSymbol({ level: guid('level0'), set: 'fire', key: 'hose', name: '', at: spot.at, angle: 0, spot }));
  const lost = () => symbolsWithoutWall(house.w(), readPlanSymbols(house.w())).length;
  expect(lost()).toBe(0);
  // The symbol keeps the wall's id, which is how it can be told from one that was placed free.
  run(removeFromWalls({ walls: [wall.guid] }));
  expect([lost(), readPlanSymbols(house.w())[0].at.map(Math.round)]).toEqual([1, [1000, 100]]);
});
