/*
 * Runs whole operations on a small sample building and checks what follows from them elsewhere in
 * the model. Most tests begin with `house`, change a level, a wall or a property through `commit`,
 * and then read heights, rooms, roofs or tags back. Several also undo, to show that the things
 * which followed go back together with the change. Elevations and heights are in millimetres, and
 * levels are looked up again after each change because their order and values shift.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { removeDrawn, placeDrawnFloor } from '../floors/floor-ops';
import { newBuildingOp } from '../edit/buildings/building-op';
import { addOption, addSet, makePrimary, toOption } from '../model/design-options';
import { changeWall, drawWalls } from '../walls/wall-ops';
import { placeRoof, readRoofs } from '../roofs/roofs';
import { placeStair, readStairs, stairHeight } from '../stairs/stairs';
import { readWalls } from '../walls/wall-model';
import { op } from '../write/operation';
import { savedText } from '../write/sample-model';
import { placeFloor } from '../floors/place-floor';
import { changeLevel, movesAlone, newLevel, removeLevel } from './level-changes';
import { quantity } from '../write/quantities';
import { readDerived } from '../spaces/derive';
import { placeTags } from '../spaces/room-ops';
import { readTags } from '../spaces/tags';
import { openBuilding } from './sample-building';

/**
 * A rectangle of 5000 by 4000; the walls run along it in this order, so the second one is on the
 * east side.
 */
const corners: Point[] = [[0, 0], [5000, 0], [5000, 4000], [0, 4000]];

/// Two storeys of four walls each, bound to the level above, with a floor under each.
async function house() {
  const sample = await openBuilding([0, 3000, 6000]);
  const commit: typeof sample.editor.modelChange = (operation) => sample.editor.modelChange(operation);
  const lines = () => savedText(sample.w()).split('\n').sort();
  // Taken before anything is drawn, and sorted, so that a later comparison does not depend on the
  // order of the lines.
  const empty = lines();
  const [ground, first, roof] = sample.levels();
  // The third level only serves as the upper bound of the walls below it and gets none of its own.
  for (const [level, above] of [[ground, first], [first, roof]]) {
    // The remainder closes the outline: the last corner is joined to the first.
    const segs = corners.map((a, i) => ({ a, b: corners[(i + 1) % 4] }));
    commit(drawWalls({ storey: level.guid, segs, typeKey: 'generic-200', topLevel: above.guid }));
    commit(placeFloor({ storey: level.guid, seed: [2500, 2000], mode: 'building' }));
  }
  // Gives the index of the storey among the levels, not its id, followed by the height. Walls 0 to
  // 3 stand on the ground level and 4 to 7 on the one above.
  const walls = () => readWalls(sample.w()).map(({ storey, height }) => [sample.levels().findIndex(({ id }) => id === storey), height]);
  // Reads the height from the written quantities, so it also shows whether those were brought up
  // to date.
  const rooms = () => readDerived(sample.w()).spaces.map(({ id }) => quantity(sample.w(), id, 'Qto_SpaceBaseQuantities', 'Height', 'length'));
  return { ...sample, commit, lines, empty, walls, rooms };
}

test('what stands on a raised level and what reaches up to it follow', async () => {
  const { commit, levels, walls, rooms, editor, lines, empty } = await house();
  expect([walls()[0], walls()[7], rooms()]).toEqual([[0, 3000], [1, 3000], [3000, 3000]]);
  // The ground walls grow to 3500. Those above keep 3000, because the top level moves up along
  // with theirs, to 6500.
  commit(changeLevel(levels()[1].guid, { elevation: 3500 }));
  expect([walls()[0], walls()[7], rooms()]).toEqual([[0, 3500], [1, 3000], [3500, 3000]]);
  // Back at 6000 the top level leaves 6000 - 3500 = 2500 for the upper storey.
  commit(changeLevel(levels()[2].guid, { elevation: 6000 }));
  expect([walls()[7], rooms()]).toEqual([[1, 2500], [3500, 2500]]);
  // Undoes until there is nothing left, the drawing in `house` included, and so has to arrive at
  // the empty model.
  while (editor.undo());
  expect(lines()).toEqual(empty);
});

test('a level between two others takes its share of the height, and nothing is lost', async () => {
  const { commit, levels, walls, rooms, w } = await house();
  // Kept to show that the floors are still the same elements afterwards, not new ones in their
  // place.
  const floors = readDerived(w()).floors.map(({ guid }) => guid);
  commit(newLevel({ name: 'Gallery', elevation: 1600 }));
  // 3000 is split at 1600, which leaves 1400 for the new level.
  expect(levels().map(({ name, height }) => [name, height]).slice(0, 3)).toEqual([['Level 0', 1600], ['Gallery', 1400], ['Level 1', 3000]]);
  // the walls still reach the level that they are bound to, and close a room on the new one too
  expect([walls()[0], walls()[7]]).toEqual([[0, 3000], [2, 3000]]);
  // The ground walls are still 3000 high and pass through the gallery, so there are now three
  // rooms: 1600, 1400 and the 3000 of the storey above.
  expect(rooms().toSorted()).toEqual([1400, 1600, 3000]);
  expect(readDerived(w()).floors.map(({ guid }) => guid)).toEqual(floors);
  // still empty, it can be set to its height between them, while a full one takes along what is above
  expect([1000, 2999, 3500, -10].map((to) => movesAlone(w(), levels()[1], to))).toEqual([true, true, false, false]);
  // 3200 lies between its neighbours, but this level has walls on it and so does not move alone.
  expect(movesAlone(w(), levels()[2], 3200)).toBe(false);
  // Without shifting what is above, only the gallery moves; the levels at 3000 and 6000 stay.
  commit(changeLevel(levels()[1].guid, { elevation: 1000, shiftAbove: false }));
  expect(levels().map(({ elevation }) => elevation)).toEqual([0, 1000, 3000, 6000]);
  // The ground storey gets its full height back and the room of the gallery goes. A level with
  // elements on it is refused.
  commit(removeLevel(levels()[1].guid));
  expect([levels()[0].height, rooms()]).toEqual([3000, [3000, 3000]]);
  expect(() => commit(removeLevel(levels()[0].guid))).toThrow('model.err.level.full');
});

test('a stair goes on to the floor that it led to, and a roof follows its walls, when a level comes between', async () => {
  const { commit, levels, w } = await house();
  const [ground, first] = levels();
  commit(placeStair({ storey: ground.guid, start: [500, 500] }));
  commit(placeRoof({ storey: first.guid, seed: [2500, 2000], preset: 'hip' }));
  // Worked out from the present levels at each call, so it shows where the stair leads after the
  // new ones.
  const climbs = () => stairHeight(readStairs(w())[0], ground.id, levels());
  const eaves = () => readRoofs(w())[0].key;
  const before = eaves();
  commit(newLevel({ name: 'Gallery', elevation: 1600 }));
  commit(newLevel({ name: 'Attic', elevation: 4500 }));
  // The gallery at 1600 is now the next level up, yet the stair still climbs 3000 to Level 1.
  expect(climbs()).toMatchObject({ height: 3000, top: { name: 'Level 1' } });
  // The second wall is moved out by 1000. The attic now lies between these walls and the level
  // they reach up to, and the roof still has to notice the change.
  const [, east] = readWalls(w(), first.id);
  commit(changeWall(east.guid, { a: [6000, 0], b: [6000, 4000] }));
  expect(eaves()).not.toBe(before);
});

test('floors and walls go in one step', async () => {
  const { commit, levels, w } = await house();
  commit(placeDrawnFloor({ storey: levels()[0].guid, points: corners }));
  const [wall] = readWalls(w(), levels()[0].id);
  // The floor drawn last is the last slab in the index, behind the two that `house` placed.
  const drawn = [...w().index.ofType('IFCSLAB')].at(-1)!;
  // One operation takes a wall and a floor together.
  commit(removeDrawn([wall.guid, w().guidOf(drawn)!]));
  // Three walls no longer enclose anything, so the ground storey has no room left.
  expect([readWalls(w(), levels()[0].id).length, readDerived(w(), levels()[0].id).spaces]).toEqual([3, []]);
  expect(w().index.ofType('IFCSLAB')).toHaveLength(2);
});

test('two buildings side by side have levels and rooms of their own', async () => {
  const { commit, levels, rooms, w, editor } = await house();
  // Placed 20 m to the side, with levels at heights that fall between those of the house.
  const site = { name: 'Barn', at: [20_000, 0] as Point, levels: [{ name: 'Stable', elevation: 0, height: 4000 }, { name: 'Hayloft', elevation: 4000, height: 2500 }], content: true };
  commit(newBuildingOp(site));
  const named = (name: string) => levels().find((level) => level.name === name)!;
  const roomsOn = (name: string) => readDerived(w(), named(name).id).spaces.length;
  expect([roomsOn('Level 0'), roomsOn('Stable'), rooms().toSorted()]).toEqual([1, 1, [3000, 3000, 4000]]);
  // the barn's loft lies between two levels of the house
  expect([named('Level 1').height, named('Stable').height]).toEqual([3000, 4000]);
  // The level above in the same building moves from 4000 to 4500, while Level 2 of the house stays
  // at 6000.
  commit(changeLevel(named('Stable').guid, { height: 4500 }));
  expect([named('Hayloft').elevation, named('Level 2').elevation]).toEqual([4500, 6000]);
  // The building is named because the height alone does not tell which one the level belongs to.
  commit(newLevel({ name: 'Attic', elevation: 7000, building: w().guidOf(named('Stable').building!) ?? undefined }));
  const attic = () => expect([named('Attic').building, named('Level 2').building]).toEqual([named('Stable').building, named('Level 0').building]);
  attic();
  // Undoes everything and does it again, to show that the attic comes back in the same building.
  while (editor.undo());
  while (editor.redo());
  attic();
});

test('of two alternatives, the walls of the one in force make the rooms', async () => {
  const { commit, levels, rooms, w, editor } = await house();
  commit(addSet('Layout', 'Open'));
  commit(addOption('Layout', 'Cells'));
  // Splits the ground room in two at half its length, which makes three rooms with the one above.
  commit(drawWalls({ storey: levels()[0].guid, segs: [{ a: [2500, 0], b: [2500, 4000] }], typeKey: 'generic-100' }));
  expect(rooms()).toHaveLength(3);
  // Moved to an option that is not in force, the wall no longer divides the room.
  commit(toOption([readWalls(w(), levels()[0].id).at(-1)!.guid], 'Layout', 'Cells'));
  expect(rooms()).toHaveLength(2);
  // With its option in force the wall counts again; undoing that alone takes the count back to
  // two.
  commit(makePrimary('Layout', 'Cells'));
  expect(rooms()).toHaveLength(3);
  editor.undo();
  expect(rooms()).toHaveLength(2);
});

test('a tag with a formula follows the property that it reads', async () => {
  const { commit, w, editor } = await house();
  const [{ id, guid }] = readDerived(w()).spaces;
  // Writes the property that the formula reads, as an operation that reports the space as changed.
  const desks = (n: number) => op((run) => (run.upsertPset(id, 'Pset_Office', [['Desks', 'IFCINTEGER', n]]), { ids: [id] }));
  // Only the last line of the tag is compared, which is the one with the formula: 2 * 2 gives '4
  // chairs'.
  const lines = () => readTags(w())[0].text.split('\n').at(-1);
  commit(desks(2));
  commit(placeTags([{ target: guid, lines: 'f:Desks * 2 & " chairs"' }]));
  expect(lines()).toBe('4 chairs');
  commit(desks(5));
  expect(lines()).toBe('10 chairs');
  // The text has to go back with the property, and a new value after the undo has to reach it as
  // well: 7 * 2 gives 14.
  editor.undo();
  expect(lines()).toBe('4 chairs');
  commit(desks(7));
  expect(lines()).toBe('14 chairs');
});
