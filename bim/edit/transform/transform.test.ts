/*
 * Runs the move, copy, array and scale operations against a small building and compares what is
 * read back from the model. Geometry is drawn through the same kind of undoable operations that
 * are being tested, so walls, doors, rooms and ceilings come with the joins and hosting that those
 * operations make. One building is shared through a variable and replaced before each test.
 * Results are checked as plan coordinates, door offsets or the saved text of the model.
 */
import { beforeEach, expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { changeDerived } from '../../spaces/derived-ops';
import { placeCeilings } from '../../floors/ceilings/place-ceilings';
import { placeDrawnFloor } from '../../floors/floor-ops';
import { readDrawnFloors } from '../../floors/drawn-floors';
import { readCeilings } from '../../floors/ceilings/ceilings';
import { placeColumns } from '../../structure/column-ops';
import { readColumns } from '../../structure/columns';
import { placeFootings, readFootings, readPiles } from '../../structure/footings';
import { nameRoom } from '../../spaces/room-ops';
import { readRooms } from '../../spaces/spaces';
import { openBuilding, type SampleBuilding } from '../../building/sample-building';
import { setPinned } from '../../model/pins';
import { placeOpening } from '../../walls/openings/opening-ops';
import { readOpenings } from '../../walls/openings/opening-records';
import type { Wall } from '../../walls/wall';
import { readWalls } from '../../walls/wall-model';
import { drawWalls } from '../../walls/wall-ops';
import { op, type Operation, type OpResult } from '../../write/operation';
import { guid, savedText } from '../../write/sample-model';
import { reflection, rotation, radialCopies, scaling, shift } from '../../model/moving/motions';
import { arrayElements, moveElements, xformElements } from './transform-ops';

let house: SampleBuilding;
const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
/**
 * Read anew on each call. A wall taken before an operation keeps its old values, which the mirror
 * test uses to compare both sides; after a change, call this again.
 */
const walls = () => readWalls(house.w());
const doors = () => readOpenings(house.w());
const text = () => savedText({ api: house.editor.api, mid: house.editor.mid! });
/**
 * The `|| 0` turns the -0 that rounding can give into 0, because toEqual tells the two apart.
 */
const round = (p: Point): Point => [Math.round(p[0]) || 0, Math.round(p[1]) || 0];
const ends = ({ a, b }: Wall) => [round(a), round(b)];
const draw = (...segs: [Point, Point][]) => run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: segs.map(([a, b]) => ({ a, b })), height: 2800 }));
const door = (wall: string, offset = 500) => run(placeOpening({ wall, typeKey: 'door-single', offset, width: 900, height: 2100, sill: 0, face: 'left', hand: 'a' }));
/**
 * Four walls end to end, anticlockwise from the bottom left corner. Tests rely on this order when
 * they take the first two as south and east.
 */
const room: [Point, Point][] = [[[0, 0], [6000, 0]], [[6000, 0], [6000, 4000]], [[6000, 4000], [0, 4000]], [[0, 4000], [0, 0]]];

beforeEach(async () => {
  house = await openBuilding([0, 3000]);
});

// The number given to radialCopies counts the source, so 4 gives three motions, a quarter turn
// apart: the start at [1000, 0] goes to [0, 1000], [-1000, 0] and [0, -1000].
test('a wall with a door, arrayed round a point: each copy has its own door, and undo and redo give the same file', () => {
  draw([[1000, 0], [4000, 0]]);
  door(walls()[0].guid);
  const before = text();
  const { ids, made } = run(arrayElements([walls()[0].guid], radialCopies([0, 0], 4)));
  expect(ids).toHaveLength(3);
  expect(walls().map(ends)).toEqual([[[1000, 0], [4000, 0]], [[0, 1000], [0, 4000]], [[-1000, 0], [-4000, 0]], [[0, -1000], [0, -4000]]]);
  expect(doors().map(({ mark, offset, wall }) => [mark, offset, wall])).toEqual(walls().map(({ id }, i) => [`D${i + 1}`, 500, id]));
  const guids = walls().map((wall) => wall.guid);
  expect([...made.keys()]).toEqual(guids.slice(1));
  const after = text();
  house.editor.undo();
  expect(text()).toBe(before);
  house.editor.redo();
  expect(walls().map((wall) => wall.guid)).toEqual(guids);
  expect(text().length).toBe(after.length);
});

// The wall still runs from the image of its start to that of its end, so the offset stays 500,
// while left and right change places. A second reflection has to bring back the first state.
test('a mirrored wall keeps its door at the same place from its start, opening to the other side', () => {
  draw([[1000, 1000], [4000, 1000]]);
  const [wall] = walls();
  door(wall.guid);
  run(xformElements([wall.guid], reflection([0, 0], [1, 0])));
  const [now] = walls();
  expect(ends(now)).toEqual([[1000, -1000], [4000, -1000]]);
  expect([now.extSide, wall.extSide]).toEqual(['right', 'left']);
  expect(doors()[0]).toMatchObject({ offset: 500, face: 'right', hand: 'a' });
  run(xformElements([wall.guid], reflection([0, 0], [1, 0])));
  expect(walls()[0]).toMatchObject({ extSide: 'left', a: [1000, 1000] });
  expect(doors()[0]).toMatchObject({ face: 'left' });
});

test('walls that met a moved wall keep their direction and reach it, and their doors stay in place', () => {
  draw(...room);
  const [south, east] = walls();
  door(east.guid, 2000);
  run(moveElements([{ guid: south.guid, dx: 0, dy: -1000 }]));
  expect(walls().map(ends)).toEqual([[[0, -1000], [6000, -1000]], [[6000, -1000], [6000, 4000]], [[6000, 4000], [0, 4000]], [[0, 4000], [0, -1000]]]);
  // The start of the east wall went from y 0 to -1000, and offsets count from the start. A door
  // that stays in place therefore goes from 2000 to 3000.
  expect(doors()[0].offset).toBeCloseTo(3000);
  expect(readRooms(house.w())).toHaveLength(1);
});

test('a house that moves takes its rooms with names and ceilings along', () => {
  // The fifth wall divides the house at x 3000, so there are two rooms and two ceilings to tell
  // apart.
  draw(...room, [[3000, 0], [3000, 4000]]);
  for (const [i, each] of readRooms(house.w()).entries()) run(nameRoom(each.guid, { name: `Room ${i}` }));
  run(placeCeilings({ storey: guid('level0'), height: 2400 }));
  run(changeDerived(readCeilings(house.w())[0].guid, { height: 2200 }));
  const said = () => readRooms(house.w()).map(({ guid: own, name, seed }): [string, string, Point] => [own, name, round(seed)]);
  const before = said();
  run(xformElements(walls().map((wall) => wall.guid), shift(3000, 500)));
  expect(said()).toEqual(before.map(([own, name, [x, y]]) => [own, name, [x + 3000, y + 500]]));
  // Only one ceiling was set to 2200. Had the ceilings been laid anew instead of carried, that
  // height of its own would be lost.
  expect(readCeilings(house.w()).map(({ height }) => height)).toEqual([2200, 2400]);
});

test('a copied house has floors and ceilings of its own', () => {
  draw(...room);
  run(placeCeilings({ storey: guid('level0'), height: 2400 }));
  const guids = [...walls(), ...readCeilings(house.w())].map((each) => each.guid);
  run(xformElements(guids, shift(10_000, 0), { copy: true }));
  expect(readRooms(house.w())).toHaveLength(2);
  expect(readCeilings(house.w()).map(({ seed }) => round(seed))).toEqual([[3000, 2000], [13_000, 2000]]);
});

test('floors, columns and doors alone, each in its own way', () => {
  draw([[0, 0], [6000, 0]]);
  door(walls()[0].guid);
  run(placeDrawnFloor({ storey: guid('level0'), points: [[0, 0], [1000, 0], [1000, 2000], [0, 2000]] }));
  run(placeColumns({ storey: guid('level0'), points: [[2000, 0]], width: 300, depth: 600 }));
  const w = house.w();
  run(xformElements([readDrawnFloors(w)[0].guid, readColumns(w)[0].guid], rotation([0, 0], 90)));
  // A quarter turn takes [x, y] to [-y, x], so the corner [1000, 2000] comes to [-2000, 1000].
  expect(readDrawnFloors(house.w())[0].points.map(round)).toEqual([[0, 0], [0, 1000], [-2000, 1000], [-2000, 0]]);
  expect(readColumns(house.w())[0]).toMatchObject({ at: [0, 2000], angle: 90 });
  // a door slides along its wall and stops at its end
  run(moveElements([{ guid: doors()[0].guid, dx: 1000, dy: 400 }]));
  // Only the 1000 along the wall counts, giving 500 + 1000; the 400 across it leaves the offset
  // alone.
  expect(doors()[0].offset).toBeCloseTo(1500);
  // The turning point is the middle of the door, 1500 + 900 / 2 = 1950. The half turn thus keeps
  // the offset and swaps only hand and face.
  run(xformElements([doors()[0].guid], rotation([1950, 0], 180)));
  expect(doors()[0]).toMatchObject({ hand: 'b', face: 'right', offset: expect.closeTo(1500) });
  run(moveElements([{ guid: doors()[0].guid, dx: 2000, dy: 0 }], { copy: true }));
  expect(doors().map(({ offset, mark }) => [Math.round(offset), mark])).toEqual([[1500, 'D1'], [3500, 'D2']]);
});

test('scaling spreads walls and doors, but not their sizes', () => {
  draw([[1000, 0], [5000, 0]]);
  door(walls()[0].guid, 1000);
  run(xformElements([walls()[0].guid], scaling([0, 0], 2)));
  expect(ends(walls()[0])).toEqual([[2000, 0], [10_000, 0]]);
  expect(walls()[0].t).toBe(200);
  // The middle of the door is scaled, not its edge: (1000 + 450) * 2 - 450 = 2450, with the width
  // still 900.
  expect(doors()[0]).toMatchObject({ width: 900, offset: 2450 });
});

test('pinned elements and nothing at all are refused, and nothing is written', () => {
  draw([[0, 0], [3000, 0]]);
  const [wall] = walls();
  run(op((w) => void setPinned(w, [wall.guid], true)));
  const before = text();
  // Pins are checked before the first write, so the refusal leaves the saved text as it was.
  expect(() => run(moveElements([{ guid: wall.guid, dx: 1, dy: 0 }]))).toThrow('model.pin.err.prop');
  expect(() => run(xformElements([], shift(1, 0)))).toThrow('model.move.nothing');
  expect(text()).toBe(before);
});

test('the piles of a cap go with it once, and come with its copy', () => {
  run(placeFootings({ storey: guid('level0'), points: [[1000, 1000]], kind: 'pilecap', piles: 5 }));
  const piles = () => readPiles(house.w());
  const [cap] = readFootings(house.w());
  const middle = () => piles().map(({ at }) => round(at)).at(-1);
  // Cap and piles are all named here, but parts of a named whole are dropped from the list. If
  // they weren't, the piles would move twice and the middle one would end at 11000 instead of
  // 6000.
  run(moveElements([cap, ...piles()].map((one) => ({ guid: one.guid, dx: 5000, dy: 0 }))));
  expect(middle()).toEqual([6000, 1000]);
  run(moveElements([{ guid: cap.guid, dx: 0, dy: 4000 }], { copy: true }));
  // The last pile read now belongs to the copy, so its y is 1000 + 4000.
  expect([piles().length, middle()]).toEqual([10, [6000, 5000]]);
});

test('a room of another program is not copied without its walls, whatever the way', () => {
  run(op((w) => ({ id: w.makeNamed('IFCSPACE', { GlobalId: w.L(guid('space')) }) })));
  // Copying is refused with this key when neither an element nor a room comes out of it. Both ways
  // of copying share that check.
  expect(() => run(xformElements([guid('space')], shift(9000, 0), { copy: true }))).toThrow('model.move.nothing');
  expect(() => run(moveElements([{ guid: guid('space'), dx: 9000, dy: 0 }], { copy: true }))).toThrow('model.move.nothing');
});

test('a wall that touches another with its corner, aslant, follows it when it moves', () => {
  // The second wall rises 10 degrees, so its corner reaches about 100 * sin 10° = 17 mm beyond the
  // end of its line. That covers the gap of 10 mm, and the two count as met.
  draw([[3000, -2000], [3000, 2000]], [[0, 0], [2890, 509.6]]); // 10 mm before the face
  run(moveElements([{ guid: walls()[0].guid, dx: 600, dy: 0 }]));
  // The end follows its own line to x 3600, where y is 3600 * 509.6 / 2890, about 635; the
  // direction is kept.
  expect(ends(walls()[1])).toEqual([[0, 0], [3600, 635]]);
});
