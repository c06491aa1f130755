/*
 * Checks moves between levels and changes of material by running operations on a sample building
 * and reading the elements back from the model. The building is opened anew before each test, so
 * no test sees another's elements. The planner is also called directly to see what it would move
 * or skip, and the rule for tops runs on bare level records with plain numbers. With storeys 3000
 * apart, the expected offsets are multiples of 3000 plus whatever offset the element began with.
 */
import { beforeEach, expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { placeDrawnFloor } from '../../floors/floor-ops';
import { readDrawnFloors } from '../../floors/drawn-floors';
import type { Level } from '../../model/levels';
import { openBuilding, type SampleBuilding } from '../../building/sample-building';
import { placeColumns } from '../../structure/column-ops';
import { readColumns } from '../../structure/columns';
import { setPinned } from '../../model/pins';
import { placeRoofPlane, readRoofPlanes } from '../../roofs/roof-planes';
import { placeFootings, readFootings, readPiles } from '../../structure/footings';
import { placeOpening } from '../../walls/openings/opening-ops';
import { readOpenings } from '../../walls/openings/opening-records';
import { readWalls } from '../../walls/wall-model';
import { drawWalls } from '../../walls/wall-ops';
import { op, type Operation, type OpResult } from '../../write/operation';
import { guid } from '../../write/sample-model';
import { planMove, skipText, topFor } from './relevel';
import { moveToLevel, setMaterial } from './relevel-ops';

let house: SampleBuilding;
/**
 * Goes through the editor, so that a change becomes a step that `undo` can take back.
 */
const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
const walls = () => readWalls(house.w());
/**
 * The walls stand on level0 and are bound to level1, which makes them 3000 high without a fixed
 * height.
 */
const draw = (...segs: [Point, Point][]) => run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: segs.map(([a, b]) => ({ a, b })), topLevel: guid('level1') }));
/**
 * Height in the world from the element's placement, so it shows whether the element really moved,
 * whatever its offsets say.
 */
const zOf = (id: number) => house.w().relWorldZ(house.w().read.r(id, 'ObjectPlacement')!);

beforeEach(async () => {
  house = await openBuilding([0, 3000, 6000, 9000]);
});

test('a wall with its door moves up with its level, or stays where it is in space', () => {
  draw([[0, 0], [4000, 0]]);
  run(placeOpening({ wall: walls()[0].guid, typeKey: 'door-single', offset: 500, width: 900, height: 2100, sill: 0 }));
  const { id } = walls()[0];
  const guids = [walls()[0].guid];
  run(moveToLevel({ guids, level: guid('level1'), keep: 'offset' }));
  // Keeping the offset shifts the top binding by one storey too, from level1 to level2, so the
  // height stays 3000 and the id and GUID survive.
  expect(walls()[0]).toMatchObject({ id, guid: guids[0], storey: house.levels()[1].id, baseOffset: 0, topLevel: guid('level2'), height: 3000 });
  expect([zOf(id), readOpenings(house.w())[0].storey, readOpenings(house.w())[0].sill]).toEqual([3000, house.levels()[1].id, 0]);
  run(moveToLevel({ guids, level: guid('level0'), keep: 'height' }));
  // Keeping the place in space turns the storey difference into an offset: 3000 above level0. The
  // top at level2 still lies above, so the binding stays.
  expect(walls()[0]).toMatchObject({ storey: house.levels()[0].id, baseOffset: 3000, height: 3000, topLevel: guid('level2') });
  // The sill counts from the door's storey, so it grows from 0 to 3000 while the wall's placement
  // does not move.
  expect([zOf(id), readOpenings(house.w())[0].sill]).toEqual([3000, 3000]);
  // Takes back the second move alone; the wall is on level1 again, not on level0.
  house.editor.undo();
  expect(walls()[0]).toMatchObject({ storey: house.levels()[1].id, baseOffset: 0 });
});

test('columns and floors keep their place in space, or their offset', () => {
  run(placeColumns({ storey: guid('level0'), points: [[1000, 0]], topLevel: guid('level1') }));
  run(placeDrawnFloor({ storey: guid('level0'), points: [[0, 0], [1000, 0], [1000, 2000], [0, 2000]], offset: 50 }));
  const guids = [readColumns(house.w())[0].guid, readDrawnFloors(house.w())[0].guid];
  run(moveToLevel({ guids, level: guid('level1') }));
  // its top was the floor that it stands on now
  expect(readColumns(house.w())[0]).toMatchObject({ baseOffset: -3000, topLevel: '', height: 0, topOffset: 0 });
  // The floor lay at 0 + 50, which is 2950 below level1 at 3000.
  expect(readDrawnFloors(house.w())[0].offset).toBe(-2950);
  run(moveToLevel({ guids, level: guid('level0'), keep: 'offset' }));
  // The number stays while the storey drops by 3000, so this time the floor itself moves down in
  // space.
  expect(readDrawnFloors(house.w())[0].offset).toBe(-2950);
});

test('tops of columns on another level', () => {
  const levels = [0, 3000, 6000, 9000].map((elevation, id) => ({ id, guid: `l${id}`, elevation })) as Level[];
  // `high` is the top above the old level: l3 at 9000 plus 10, less 3000, gives 6010. The height
  // of 1 fits no geometry, so it shows whether the old value was passed on or a new one computed.
  const top = (topLevel: string, from: number, to: number, keep: 'height' | 'offset', high: number) => topFor(levels, { topLevel, topOffset: 10, height: 1 }, levels[from], levels[to], keep, high);
  // l3 is two storeys above l1, and two above l0 is l2.
  expect(top('l3', 1, 0, 'offset', 6010)).toEqual({ topLevel: 'l2', topOffset: 10, height: 1 });
  // Two storeys above l2 there is none, so the top becomes a fixed height of 6010.
  expect(top('l3', 1, 2, 'offset', 6010)).toEqual({ topLevel: '', topOffset: 0, height: 6010 });
  // l2 can't be the top of something standing on l2, so the height is worked out: 3000 + 3010 -
  // 6000 = 10.
  expect(top('l2', 1, 2, 'height', 3010)).toEqual({ topLevel: '', topOffset: 0, height: 10 });
  expect(top('l3', 1, 2, 'height', 6010)).toEqual({ topLevel: 'l3', topOffset: 10, height: 1 });
});

test('what stays is told with its reason', () => {
  draw([[0, 0], [4000, 0]], [[0, 2000], [4000, 2000]], [[0, 4000], [4000, 4000]]);
  const [first, second, third] = walls().map((wall) => wall.guid);
  run(placeOpening({ wall: first, typeKey: 'door-single', offset: 500, width: 900, height: 2100, sill: 0 }));
  run(op((w) => void setPinned(w, [second], true)));
  const door = readOpenings(house.w())[0].guid;
  // The repeated GUID counts once, and the reasons come in the order in which the GUIDs were
  // given.
  const { would, skipped } = planMove(house.w(), { guids: [first, first, second, door, 'nobody'], level: guid('level1') });
  expect(would).toEqual([{ guid: first, kind: 'wall' }]);
  expect(skipped.map(({ why }) => why)).toEqual(['pinned', 'kind', 'none']);
  expect(planMove(house.w(), { guids: [third], level: guid('level0') }).skipped[0].why).toBe('same');
  // Reasons are grouped in the order of their first appearance, so the two pinned ones come first
  // though one stands last.
  expect(skipText([{ why: 'pinned' }, { why: 'none' }, { why: 'pinned' }])).toBe('2 pinned; 1 no longer in the model');
  expect(() => planMove(house.w(), { level: 'x' })).toThrow('relevel.err.nolevel');

  run(placeColumns({ storey: guid('level0'), points: [[1000, 9000]] }));
  const column = readColumns(house.w())[0];
  // The name matches whatever its case. The wall is skipped because its material is made of
  // layers, while the column is still changed in the same run.
  expect(run(setMaterial({ guids: [column.guid, first], material: 'TIMBER' })).skipped).toMatchObject([{ guid: first, why: 'layers' }]);
  const w = house.w();
  expect(w.read.str(w.read.a(w.materialRel(column.id)!.def, 'Name'))).toBe('Timber');
  expect(() => run(setMaterial({ guids: [column.guid], material: 'unobtainium' }))).toThrow('relevel.err.nomaterial');
});

test('roof planes and pile caps with their piles keep their place in space, also in what they remember', () => {
  run(placeRoofPlane({ level: guid('level0'), points: [[0, 0], [6000, 0], [6000, 4000], [0, 4000]], base: 2500 }));
  run(placeFootings({ storey: guid('level0'), points: [[1000, 1000]], kind: 'pilecap', piles: 5 }));
  // The lowest z of the first element of each class: coordinates run x, y, z in a flat list, so
  // index 2 of each three is the height.
  const lows = () => ['IFCROOF', 'IFCFOOTING', 'IFCPILE'].map((type) => Math.round(Math.min(...house.w().trianglesOf(house.w().index.ofType(type)[0]).filter((_, i) => i % 3 === 2))));
  const before = lows();
  run(moveToLevel({ guids: [readRoofPlanes(house.w())[0].guid, readFootings(house.w())[0].guid], level: guid('level2') }));
  expect(lows()).toEqual(before);
  // Level2 is at 6000: 2500 - 6000 = -3500 for the roof, and 0 - 6000 = -6000 for the cap.
  expect([readRoofPlanes(house.w())[0].base, readFootings(house.w())[0].top]).toEqual([-3500, -6000]);
  // Piles named by themselves are not moved; above, they came along with their cap.
  expect(planMove(house.w(), { guids: readPiles(house.w()).map((pile) => pile.guid), level: guid('level0') }).would).toEqual([]);
});
