/*
 * Tests groups from end to end on a small building, with the sync step hooked into the editor as
 * it is in use. Every operation goes through the editor's modelChange, so an edit of one instance
 * reaches the others before the next line looks. The helpers read the model afresh on each call,
 * because ids and records from before a change may be gone. The cases cover syncing with undo and
 * redo, moving, turning and deleting an instance, rooms across storeys, and refusals.
 */
import { beforeEach, expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { steps } from '../../model/following';
import { nameSpace } from '../../write/space-line';
import { readRooms } from '../../spaces/spaces';
import { openBuilding, type SampleBuilding } from '../../building/sample-building';
import { placeColumns } from '../../structure/column-ops';
import { readColumns } from '../../structure/columns';
import { changeOpening, placeOpening, removeFromWalls } from '../../walls/openings/opening-ops';
import { readOpenings } from '../../walls/openings/opening-records';
import { readWalls } from '../../walls/wall-model';
import { drawWalls } from '../../walls/wall-ops';
import { op, type Operation, type OpResult } from '../../write/operation';
import { guid, savedText } from '../../write/sample-model';
import { rotation } from '../../model/moving/motions';
import { moveElements, xformElements } from '../transform/transform-ops';
import { groupStep } from './group-sync';
import { addToGroupOp, groupOp, placeInstanceOp, removeGroupsOp, renameGroupOp } from './group-ops';
import { readGroups } from './groups';

let house: SampleBuilding;
/**
 * Goes through the editor and not straight to the writer, because the pass that keeps groups alike
 * runs after a change made this way.
 */
const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
const walls = () => readWalls(house.w());
const doors = () => readOpenings(house.w());
const groups = () => readGroups(house.w());
const draw = (...segs: [Point, Point][]) => run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: segs.map(([a, b]) => ({ a, b })), height: 2500 }));
const text = () => savedText({ api: house.editor.api, mid: house.editor.mid! });
/**
 * Sorted, since instances that were made anew may come in another order. `|| 0` turns a rounded -0
 * into 0, which toEqual tells apart.
 */
const starts = () => walls().map(({ a }) => Math.round(a[0]) || 0).sort((x, y) => x - y);

beforeEach(async () => {
  // Has to be set before the first change, or instances would not follow each other.
  steps.groups = groupStep;
  house = await openBuilding([0, 3000]);
  // Two walls in an L, the first with a door, on the lower of two storeys. Each test starts from
  // these.
  draw([[0, 0], [4000, 0]], [[4000, 0], [4000, 3000]]);
  run(placeOpening({ wall: walls()[0].guid, typeKey: 'door-single', offset: 500, width: 900, height: 2100, sill: 0 }));
});

test('what changes in one instance changes in the others, and redo gives them the same GlobalIds', () => {
  const { group } = run(groupOp({ members: walls().map((wall) => wall.guid) }));
  run(placeInstanceOp({ group, dx: 10_000, dy: 0 }));
  run(placeInstanceOp({ group, dx: 20_000, dy: 0 }));
  // All three share the GlobalId of the first group as definition. Each has 2 members and not 3,
  // as the door counts as part of its wall.
  expect(groups().map(({ definition, members, origin }) => [definition, members.length, origin[0]])).toEqual([0, 10_000, 20_000].map((x) => [group, 2, x]));
  expect([walls().length, doors().length]).toEqual([6, 3]);

  // The edit is made in an instance other than the first, to show that none of them is the master.
  run(changeOpening(doors()[1].guid, { width: 1200 }));
  expect(doors().map(({ width }) => width)).toEqual([1200, 1200, 1200]);
  // The instances made anew stand where the old ones did: 0 and 4000, each shifted by 0, 10000 and
  // 20000.
  expect(starts()).toEqual([0, 4000, 10_000, 14_000, 20_000, 24_000]);
  const said = () => [...walls(), ...doors()].map((each) => each.guid).sort();
  const after = said();
  house.editor.undo();
  house.editor.redo();
  expect(said()).toEqual(after);

  // nothing changed: nothing is written
  const before = text();
  // A blank name is no name, so even the saved text has to stay the same.
  run(renameGroupOp(group, ' '));
  expect(text()).toBe(before);
  run(renameGroupOp(groups()[1].guid, 'Bath'));
  expect(groups().map(({ name }) => name)).toEqual(['Bath', 'Bath', 'Bath']);
});

test('a moved instance moves alone, a turned one leaves its definition, a deleted one is gone', () => {
  const { group } = run(groupOp({ members: walls().map((wall) => wall.guid) }));
  const { ids } = run(placeInstanceOp({ group, dx: 10_000, dy: 0 }));
  // Turns the ids into GlobalIds again at each use, while `ids` stays that of the placing: moving
  // keeps the members.
  const second = () => ids!.flatMap((id) => house.w().guidOf(id) ?? []);
  run(moveElements(second().map((each) => ({ guid: each, dx: 500, dy: 100 }))));
  // The starts 10000 and 14000 move on by 500, the origin goes along, and the first instance
  // stays.
  expect([starts(), groups()[1].origin]).toEqual([[0, 4000, 10_500, 14_500], [10_500, 100]]);
  run(xformElements(second(), rotation([10_500, 100], 90)));
  // After a quarter turn about its corner the second wall starts above the first, so both begin at
  // x 10500.
  expect(starts()).toEqual([0, 4000, 10_500, 10_500]);
  expect(new Set(groups().map(({ definition }) => definition)).size).toBe(2);
  run(removeFromWalls({ walls: second() }));
  // With its last members the group goes as well, though nobody deleted it.
  expect([walls().length, groups().length]).toEqual([2, 1]);
});

test('a room in a group gives its name to the rooms of the other instances, which keep their numbers', () => {
  // Closes the L to a rectangle of 4000 by 3000, so that there is a room.
  draw([[4000, 3000], [0, 3000]], [[0, 3000], [0, 0]]);
  const rooms = () => readRooms(house.w()).map(({ number, name }) => `${number} ${name}`);
  const rename = (name: string) => run(op((w) => (nameSpace(w, readRooms(w)[0].id, { name }), { id: null })));
  rename('Bath');
  const { group } = run(groupOp({ members: [...walls(), ...readRooms(house.w())].map((each) => each.guid) }));
  run(placeInstanceOp({ group, dx: 10_000, dy: 0 }));
  run(placeInstanceOp({ group, dx: 0, dy: 0, storey: guid('level1') }));
  // Four walls and a room make 5 members. The instance on the upper storey keeps the origin 0, as
  // it has the same place in plan.
  expect([rooms(), groups().map(({ members, origin }) => [members.length, origin[0]])]).toEqual([['1 Bath', '2 Bath', '3 Bath'], [[5, 0], [5, 10_000], [5, 0]]]);
  rename('Shower');
  expect(rooms()).toEqual(['1 Shower', '2 Shower', '3 Shower']);
});

test('members that are taken or missing are refused, and a deleted group leaves no hole', () => {
  const [wall, other] = walls().map((each) => each.guid);
  run(placeColumns({ storey: guid('level0'), points: [[2000, 2000]] }));
  const column = readColumns(house.w())[0].guid;
  // Door and column are in the group, but the wall of the door is not; deleting has to cope with
  // that.
  const { group } = run(groupOp({ name: 'Corner', members: [column, doors()[0].guid] }));
  const before = text();
  for (const [key, refused] of [
    ['spaces.err.group.empty', groupOp({ members: ['nobody'] })],
    ['spaces.err.group.taken', groupOp({ members: [wall, column] })],
    ['model.err.gone', addToGroupOp('nobody', [wall])],
  ] as const) expect(() => run(refused)).toThrow(key);
  // A refused operation must leave nothing behind in the file.
  expect(text()).toBe(before);
  // The column is in the group already and is passed over, so 2 members become 3 and not 4.
  run(addToGroupOp(group, [column, other]));
  expect(groups()[0].members).toHaveLength(3);
  run(removeGroupsOp([group]));
  const w = house.w();
  // The wall outside the group remains, and no opening is left in it where the door was.
  expect([groups(), readColumns(w), doors(), w.index.ofType('IFCOPENINGELEMENT'), walls().map((each) => each.guid)]).toEqual([[], [], [], [], [wall]]);
  expect(w.index.ofType('IFCRELASSIGNSTOGROUP')).toEqual([]);
});
