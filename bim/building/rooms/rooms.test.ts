/*
 * Checks that rooms follow from walls, and that names, tags, undo and redo follow the rooms. Walls
 * are plain objects in a list, handed to the derivation through `wallSource`, so no wall is
 * written to the model. A test fills the list first and then derives; rooms, areas and tags are
 * read back from the model. Both the house and the list are made new before each test.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import type { Wall } from '../../walls/wall';
import { op } from '../../write/operation';
import { quantity } from '../quantities';
import { openBuilding, type SampleBuilding } from '../sample-building';
import { readDerived, syncDerived } from './derive';
import { drawBounds, nameRoom, placeTags } from './room-ops';
import { readTags } from './tags';
import { wallSource } from './walls-here';

let house: SampleBuilding;
let walls: Wall[];
/**
 * The count in the guid keeps walls apart, since all share the id 1. Padding brings it to the 22
 * characters of an IFC guid.
 */
const wall = (a: Point, b: Point, t = 100): void => {
  const guid = `wall${walls.length}`.padEnd(22, '0');
  const { id: storey } = house.levels()[0];
  walls.push({ id: 1, guid, storey, a, b, t, bulge: 0, height: 2400, baseOffset: 0 } as Wall);
};
const box = (w: number, h: number) => {
  const corners: Point[] = [[0, 0], [w, 0], [w, h], [0, h]];
  corners.forEach((corner, i) => wall(corner, corners[(i + 1) % 4]));
};
/**
 * Runs as a model change, so that undo can take the derived rooms away again.
 */
const derive = () => house.editor.modelChange(op((w) => syncDerived(w, house.levels()[0].id)));
const rooms = () => readDerived(house.w()).spaces;
const areas = () => rooms().map(({ id }) => quantity(house.w(), id, 'Qto_SpaceBaseQuantities', 'NetFloorArea', 'area')! / 1e6);

beforeEach(async () => {
  house = await openBuilding([0, 3000]);
  walls = [];
  // The reader looks at the variable `walls` at each call, so walls added later are seen without
  // setting it again. Without a storey it gives them all.
  wallSource.read = (_, storey) => walls.filter((each) => storey === undefined || each.storey === storey);
});

describe('rooms', () => {
  test('a box with two partitions has three rooms; a separator makes four', () => {
    box(9100, 4100);
    wall([3050, 0], [3050, 4100]);
    wall([6050, 0], [6050, 4100]);
    derive();
    // Walls are 100 thick about their line. The first room runs from 50 to 3000 and from 50 to
    // 4050: 2.95 × 4 = 11.8 m². The middle one is 2.9 wide, so 11.6 m².
    expect(areas()).toEqual([11.8, 11.6, 11.8]);
    house.editor.modelChange(drawBounds({ storey: house.levels()[0].guid, lines: [{ a: [50, 2050], b: [3000, 2050] }] }));
    expect(rooms()).toHaveLength(4);
    const [first] = rooms();
    house.editor.modelChange(nameRoom(first.guid, { name: 'Office', number: '101' }));
    house.editor.modelChange(placeTags([{ target: first.guid, lines: 'both' }]));
    const tags = readTags(house.w());
    expect(tags.map(({ text }) => text)).toEqual(['101\nOffice\n5.9 m²\n2.95 × 2']);
    // Steps back until nothing is left to undo. The walls stay in their list, but the rooms were
    // written by changes and go.
    while (house.editor.undo());
    expect(rooms()).toEqual([]);
    while (house.editor.redo());
    expect(readTags(house.w()).map(({ text, target }) => [text, target])).toEqual(tags.map(({ text, target }) => [text, target]));
  });
});
