/*
 * Copies elements between the levels of a small building at 0, 3000 and 6000, then compares the
 * returned counts with what the model really holds. The building is opened anew for each test, and
 * the short helpers read it again at each call, so they show the state after the latest operation.
 * The first test follows one copy through undo, redo and a repetition; the second follows a door
 * into walls that already stand, into a level without walls, and into a storey that has become too
 * low.
 */
import { beforeEach, expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { readCeilings } from '../../floors/ceilings/ceilings';
import { placeCeilings } from '../../floors/ceilings/place-ceilings';
import { changeLevel } from '../../building/level-changes';
import { readRooms } from '../../spaces/spaces';
import { openBuilding, type SampleBuilding } from '../../building/sample-building';
import { placeColumns } from '../../structure/column-ops';
import { readColumns } from '../../structure/columns';
import { placeOpening, removeFromWalls } from '../../walls/openings/opening-ops';
import { readOpenings } from '../../walls/openings/opening-records';
import { readWalls } from '../../walls/wall-model';
import { drawWalls } from '../../walls/wall-ops';
import type { Operation, OpResult } from '../../write/operation';
import { guid, savedText } from '../../write/sample-model';
import { copyToLevels, type CopySpec } from './copy-to-levels';

let house: SampleBuilding;
/**
 * Goes through the editor and not straight to the model, so that `undo` and `redo` have a step to
 * work on.
 */
const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
const level = (at: number) => house.levels()[at];
const walls = (at: number) => readWalls(house.w(), level(at).id);
const doors = (at: number) => readOpenings(house.w(), level(at).id, walls(at));
/**
 * Each point after the first ends a wall that starts at the point before it, so `room` with its
 * five points gives four walls. They reach up to the next level.
 */
const draw = (at: number, ...points: Point[]) =>
  run(drawWalls({ storey: guid(`level${at}`), typeKey: 'generic-200', topLevel: guid(`level${at + 1}`), segs: points.slice(1).map((b, i) => ({ a: points[i], b })) }));
const door = (wall: string, height = 2100) => run(placeOpening({ wall, typeKey: 'door-single', offset: 500, width: 900, height, sill: 0, face: 'left', hand: 'a' }));
const none: CopySpec = { walls: [], openings: [], floors: [], ceilings: [], columns: [], beams: [] };
/**
 * Copied coordinates pass through a motion between storeys, so they are compared with a tolerance.
 */
const near = ([x, y]: Point) => [expect.closeTo(x), expect.closeTo(y)];
const room: Point[] = [[0, 0], [6000, 0], [6000, 4000], [0, 4000], [0, 0]];

beforeEach(async () => {
  house = await openBuilding([0, 3000, 6000]);
});

test('walls, doors, ceiling and column go one level up, and redo gives them the same GlobalIds', () => {
  draw(0, ...room);
  door(walls(0)[0].guid);
  run(placeCeilings({ storey: guid('level0'), height: 2400 }));
  run(placeColumns({ storey: guid('level0'), points: [[2000, 2000]] }));
  const w = house.w();
  // Names seven elements: four walls, a door, a ceiling and a column. The repeated copy at the end
  // finds these seven in place and reports them as `kept`.
  const spec = { ...none, walls: walls(0).map((wall) => wall.guid), openings: [doors(0)[0].guid], ceilings: [readCeilings(w)[0].guid], columns: [readColumns(w)[0].guid] };
  const before = savedText({ api: house.editor.api, mid: house.editor.mid! });
  const result = run(copyToLevels(spec, [guid('level1')]));
  // Kinds with nothing copied have no key at all, which is why beams, floors and niches do not
  // appear.
  expect(result.perLevel).toEqual([{ name: 'Level 1', walls: 4, openings: 1, columns: 1, ceilings: 1 }]);
  expect([result.kept, result.skipped]).toEqual([0, []]);
  // The top level moves along: the drawn walls end at level 1, their copies at level 2.
  expect(walls(1).map(({ a, b, topLevel }) => [a, b, topLevel])).toEqual(walls(0).map(({ a, b }) => [near(a), near(b), guid('level2')]));
  expect(doors(1)[0]).toMatchObject({ offset: 500, sill: 0, mark: 'D2', face: 'left', hand: 'a' });
  expect(readRooms(house.w(), level(1).id)).toHaveLength(1);
  // Walls and doors are read from level 1 only, ceilings and columns from the whole building. That
  // gives 4 + 1 + 2 + 2 GlobalIds, and a set of the same size shows that no copy shares one with
  // its source.
  const said = () => [...walls(1), ...doors(1), ...readCeilings(house.w()), ...readColumns(house.w())].map((each) => each.guid);
  const guids = said();
  expect(new Set(guids).size).toBe(4 + 1 + 2 + 2);
  house.editor.undo();
  expect(savedText({ api: house.editor.api, mid: house.editor.mid! })).toBe(before);
  house.editor.redo();
  expect(said()).toEqual(guids);

  // everything is there already
  expect(run(copyToLevels(spec, [guid('level1')]))).toMatchObject({ perLevel: [{ name: 'Level 1' }], kept: 7 });
});

test('a door goes into the wall that stands there, also one that runs the other way; one too high is reported', () => {
  draw(0, [0, 0], [6000, 0]);
  // Same place as the wall below, but drawn from the other end.
  draw(1, [6000, 0], [0, 0]);
  door(walls(0)[0].guid);
  const spec = { ...none, openings: doors(0).map((each) => each.guid) };
  // Level 1 has a wall to take the door. Level 2 has none, which counts as not fitting and not as
  // too high.
  expect(run(copyToLevels(spec, [guid('level1'), guid('level2')]))).toMatchObject({
    perLevel: [{ name: 'Level 1', openings: 1 }, { name: 'Level 2' }],
    skipped: [{ level: 'Level 2', kind: 'door', width: 900, height: 2100, why: 'fit' }],
  });
  // Measured from the other end the door begins at 6000 - 500 - 900 = 4600, and its face and hand
  // change with the direction of the wall.
  expect(doors(1)[0]).toMatchObject({ offset: 4600, face: 'right', hand: 'b' });

  // a lower storey above: its walls are lower, and the doors that no longer fit stay away
  run(changeLevel(guid('level1'), { height: 2000 }));
  // The wall still has its twin on level 1, and the door placed there earlier takes up the spot:
  // two kept, none copied.
  expect(run(copyToLevels({ ...none, walls: walls(0).map((wall) => wall.guid) }, [guid('level1')]))).toMatchObject({ kept: 2 });
  // With the walls gone the next copy makes a new wall and brings the door along. That wall is
  // 2000 high, the door 2100, so the wall arrives without it.
  run(removeFromWalls({ walls: walls(1).map((wall) => wall.guid) }));
  expect(run(copyToLevels({ ...none, walls: walls(0).map((wall) => wall.guid) }, [guid('level1')]))).toMatchObject({
    perLevel: [{ walls: 1 }],
    skipped: [{ level: 'Level 1', why: 'tall', height: 2100 }],
  });
  expect(doors(1)).toEqual([]);
});
