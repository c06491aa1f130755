/*
 * Draws walls, boundaries, ceilings, floors and roofs into a sample building through its editor,
 * then reads back what was derived from them: rooms, quantities, tags and relations. A new
 * building is opened before each test, and the helpers look it up at call time, so no test sees
 * another's model. Wall edits only take effect on rooms once `settleFor` has run, which is why the
 * helpers call it inside the same operation. Lengths are in millimetres; expected room areas are
 * in square metres.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { settleFor } from '../walls/settle';
import { deleteWalls, updateWall, type WallChanges } from '../walls/wall-edit';
import { addWall, readWalls } from '../walls/wall-model';
import { op } from '../write/operation';
import { savedText } from '../write/sample-model';
import { changeDerived, removeDerived } from './derived-ops';
import { placeCeiling, placeCeilings } from '../floors/ceilings/place-ceilings';
import { placeFloor } from '../floors/place-floor';
import { changeLevel } from '../building/level-changes';
import { quantity } from '../write/quantities';
import { placeRoof } from '../roofs/roofs';
import { openBuilding, type SampleBuilding } from '../building/sample-building';
import { readAreas } from './areas';
import { readBounds } from '../walls/loops/bounds';
import { readDerived } from './derive';
import { drawBounds, moveTag, nameRoom, placeArea, placeTags, removeBounds } from './room-ops';
import { readBoundaries } from './space-boundaries';
import { storeyLoops } from '../walls/loops/storey-loops';
import { readTags } from './tags';

let house: SampleBuilding;
/**
 * The corners run counterclockwise from the origin, so the left face of each wall in a box is its
 * inner one.
 */
const corners = (w: number, h: number): Point[] => [[0, 0], [w, 0], [w, h], [0, h]];

/// Draws walls 100 mm thick on the lowest level, and gives their GlobalIds.
function draw(lines: [Point, Point][], height = 2400): string[] {
  const guids: string[] = [];
  commit(op((w) => {
    // `splice` replaces the whole list, so the GlobalIds would not pile up if the operation ran
    // more than once.
    guids.splice(0, guids.length, ...lines.map(([a, b]) => addWall(w, { storey: ground().id, a, b, typeKey: 'generic-100', height }).guid));
    settleFor(w, [ground().id]);
  }));
  return guids;
}
/**
 * The walls come back in the order south, east, north, west. The corners lie on the wall axes, so
 * the clear space starts 50 mm further in.
 */
const box = (w: number, h: number, height?: number) => draw(corners(w, h).map((corner, i, all) => [corner, all[(i + 1) % 4]]), height);
const change = (changes: Record<string, WallChanges>) =>
  house.editor.modelChange(op((w) => {
    // With `carryJoined` off, neighbours stay where they are; a test that wants a corner to stay
    // closed has to move their ends itself.
    for (const [guid, each] of Object.entries(changes)) updateWall(w, guid, each, { carryJoined: false });
    settleFor(w, [ground().id], Object.keys(changes));
  }));
const commit = (operation: Parameters<SampleBuilding['editor']['modelChange']>[0]) => house.editor.modelChange(operation);
const ground = () => house.levels()[0];
const derive = () => commit(op((w) => settleFor(w, [ground().id])));
const rooms = () => readDerived(house.w()).spaces;
const measure = (name: string, kind: 'area' | 'length') => rooms().map(({ id }) => quantity(house.w(), id, 'Qto_SpaceBaseQuantities', name, kind));
const areas = () => measure('NetFloorArea', 'area').map((mm2) => mm2! / 1e6);

beforeEach(async () => {
  house = await openBuilding([0, 3000]);
});

describe('rooms', () => {
  let partition: string;
  beforeEach(() => {
    box(9100, 4100);
    // Between the faces the rooms measure 2.95, 2.9 and 2.95 m by 4 m, which gives the 11.8, 11.6
    // and 11.8 m² expected below. Only the first partition's GlobalId is kept.
    [partition] = draw([[[3050, 0], [3050, 4100]], [[6050, 0], [6050, 4100]]]);
  });

  test('a box with two partitions has three rooms; a separator makes four', () => {
    expect(areas()).toEqual([11.8, 11.6, 11.8]);
    // The separator runs from face to face of the first room and has no thickness, so the total
    // stays 11.8 + 11.6 + 11.8 = 35.2 m².
    commit(drawBounds({ storey: ground().guid, lines: [{ a: [50, 2050], b: [3000, 2050] }] }));
    expect(areas().reduce((sum, area) => sum + area)).toBeCloseTo(35.2, 6);
    expect(rooms()).toHaveLength(4);
    commit(removeBounds([readBounds(house.w())[0].guid]));
    expect(areas()).toEqual([11.8, 11.6, 11.8]);
  });

  test('name and tag are back after undoing and redoing everything', () => {
    const { guid } = rooms()[0];
    commit(nameRoom(guid, { name: 'Office', number: '101' }));
    // The second target is as long as a GlobalId but belongs to nothing; just one tag is expected,
    // so it is passed over without failing the operation.
    commit(placeTags([{ target: guid, lines: 'both' }, { target: 'gone'.padEnd(22, '0') }]));
    const tags = () => readTags(house.w()).map(({ guid: own, target, text }) => [own, target, text]);
    const before = tags();
    expect(before.map(([, target, text]) => [target, text])).toEqual([[guid, '101\nOffice\n11.8 m²\n2.95 × 4']]);
    // The walls were drawn through the editor too, so undoing to the end takes away the rooms
    // along with names and tags.
    while (house.editor.undo());
    expect(rooms()).toEqual([]);
    while (house.editor.redo());
    expect(tags()).toEqual(before);
    expect(rooms()[0]).toMatchObject({ guid, number: '101', name: 'Office' });
  });

  test('deriving again writes nothing; a moved wall rewrites the rooms beside it only', () => {
    const text = () => savedText(house.w());
    const before = text();
    derive();
    expect(text()).toBe(before);
    const [first, , last] = rooms();
    commit(nameRoom(first.guid, { name: 'Kitchen' }));
    // past the middle of the first room, so that its old seed lies in the second
    const { journal } = change({ [partition]: { a: [1050, 0], b: [1050, 4100] } });
    expect(rooms().map(({ guid, name }) => [guid, name])[0]).toEqual([first.guid, 'Kitchen']);
    // The partition now stands at x = 1050: the first room is 0.95 × 4 = 3.8 m², the second 4.9 ×
    // 4 = 19.6 m².
    expect(areas()).toEqual([3.8, 19.6, 11.8]);
    // The journal's `before` is keyed by line id, so a missing id shows that the third room was
    // not rewritten.
    expect([...journal.before.keys()]).not.toContain(last.id);
  });

  test('a named room waits for its walls; a nameless one goes', () => {
    const [kitchen] = rooms();
    commit(nameRoom(kitchen.guid, { name: 'Kitchen' }));
    const [south] = readWalls(house.w());
    commit(op((w) => settleFor(w, deleteWalls(w, [south.guid]).storeys)));
    // All three rooms border the south wall, so all of them open. Only the named one is left, with
    // area 0.
    expect(areas()).toEqual([0]);
    draw([[south.a, south.b]]);
    // The same GlobalId shows that the waiting room was taken up again and not replaced by a new
    // one of that name.
    expect(rooms().map(({ guid, name }) => [guid, name]).filter(([, name]) => name)).toEqual([[kitchen.guid, 'Kitchen']]);
    expect(areas().toSorted()).toEqual([11.6, 11.8, 11.8]);
  });

  test('a room knows its walls, and which of them look outside', () => {
    const [, middle] = rooms();
    // The north and south walls stand on the building's outline, the two partitions do not. No
    // floor or ceiling is placed, so four relations are all there are.
    expect(readBoundaries(house.w(), middle.id).map(({ io }) => io).sort()).toEqual(['EXTERNAL', 'EXTERNAL', 'INTERNAL', 'INTERNAL']);
  });

  test('a ceiling lowers its room; without it the room grows back', () => {
    const heights = () => measure('Height', 'length');
    // The height comes from the distance to the next level, not from the walls, which are only
    // 2400 high.
    expect(heights()).toEqual([3000, 3000, 3000]);
    commit(placeCeiling({ storey: ground().guid, seed: [1500, 2000], height: 2600 }));
    const { count, skipped } = commit(placeCeilings({ storey: ground().guid, height: 2400 })) as { count: number; skipped: number };
    // The first room already has its ceiling at 2600, so it is the one skipped and keeps that
    // height.
    expect([count, skipped, ...heights()]).toEqual([2, 1, 2600, 2400, 2400]);
    expect(() => commit(placeCeilings({ storey: ground().guid }))).toThrow('model.err.ce.allhave');
    const { ceilings } = readDerived(house.w());
    commit(changeDerived(ceilings[0].guid, { height: 3000 }));
    expect(heights()).toEqual([3000, 2400, 2400]);
    commit(removeDerived([ceilings[1].guid]));
    expect(heights()).toEqual([3000, 3000, 2400]);
  });

  test('rooms grow with the level above, and two levels at one height give no flat rooms', () => {
    commit(changeLevel(house.levels()[1].guid, { elevation: 3400 }));
    expect(measure('Height', 'length')).toEqual([3400, 3400, 3400]);
    // The levels now coincide, which would make the rooms 0 high; they keep the 3400 they had.
    commit(changeLevel(house.levels()[1].guid, { elevation: 0, shiftAbove: false }));
    expect(measure('Height', 'length').slice(0, 3)).toEqual([3400, 3400, 3400]);
  });

  test('floors by room and by building follow their walls', () => {
    commit(placeFloor({ storey: ground().guid, seed: [1500, 2000], mode: 'room', thickness: 100 }));
    commit(placeFloor({ storey: ground().guid, seed: [1500, 2000], mode: 'building', thickness: 200, offset: -100 }));
    const net = () => readDerived(house.w()).floors.map(({ id }) => quantity(house.w(), id, 'Qto_SlabBaseQuantities', 'NetArea', 'area')! / 1e6);
    // A room's floor ends at the inner faces, a building's at the outer ones: 9100 + 100 by 4100 +
    // 100 mm.
    expect(net()).toEqual([11.8, 9.2 * 4.2]);
    expect(() => commit(placeFloor({ storey: ground().guid, seed: [-5000, 0], mode: 'building' }))).toThrow('model.err.nobuilding2');
  });

  test('a roof stands on the walls and follows them', () => {
    commit(placeRoof({ storey: ground().guid, seed: [1500, 2000], preset: 'gable-short', pitch: 45, overhang: 300 }));
    // The gross area is measured along the slopes: 9.8 × 4.8 = 47.04 m² in plan, divided by cos
    // 45°, gives about 66.5 m².
    const area = () => quantity(house.w(), readDerived(house.w()).roofs[0].id, 'Qto_RoofBaseQuantities', 'GrossArea', 'area')! / 1e6;
    // 9.2 by 4.2 m with its overhangs, on two slopes of 45 degrees
    expect(area()).toBeCloseTo(9.8 * 4.8 * Math.SQRT2, 4);
    commit(changeDerived(readDerived(house.w()).roofs[0].guid, { edges: '' }));
    // Clearing the edges does not leave the roof without any: the key is filled again and the area
    // comes out the same.
    expect(readDerived(house.w()).roofs[0].key).not.toBe('');
    expect(area()).toBeCloseTo(9.8 * 4.8 * Math.SQRT2, 4);
    expect(readDerived(house.w()).roofs[0]).toMatchObject({ storey: house.levels()[1].id, walls: ground().guid });
  });
});

describe('storey loops', () => {
  test('walls that run up through a storey close its rooms; those that end at the cut do not', () => {
    // Measured from the upper level at 3000, these walls rise 1202 mm, just past the cut; the 4200
    // below ends exactly on it.
    const walls = box(5000, 4000, 3000 + 1202);
    const upper = house.levels()[1].id;
    expect(storeyLoops(house.w(), upper).rooms).toHaveLength(1);
    change(Object.fromEntries(walls.map((guid) => [guid, { height: 3000 + 1200 }])));
    expect(storeyLoops(house.w(), upper).rooms).toEqual([]);
  });

});

describe('boundary lines and areas', () => {
  test('an area is measured inside its own scheme, and says so when it does not close', () => {
    const [a, b, c, d]: Point[] = [[0, 0], [4000, 0], [4000, 3000], [0, 3000]];
    const bound = (lines: [Point, Point][]) => commit(drawBounds({ storey: ground().guid, kind: 'area', lines: lines.map(([from, to]) => ({ a: from, b: to })) }));
    bound([[a, b], [b, c], [c, d]]);
    commit(placeArea({ storey: ground().guid, seed: [1000, 1000], number: '1', name: 'Flat' }));
    const area = () => readAreas(house.w())[0];
    // While the west side is open the area stays in the model with its seed where it was put, but
    // measures 0.
    expect(area()).toMatchObject({ enclosed: false, area: 0, seed: [1000, 1000] });
    bound([[d, a]]);
    // Once closed, it is measured to the lines themselves, 4000 × 3000 mm, and its seed moves to
    // the middle.
    expect(area()).toMatchObject({ enclosed: true, area: 12e6, perimeter: 14_000, seed: [2000, 1500] });
    commit(placeTags([{ target: area().guid }]));
    expect(readTags(house.w())[0]).toMatchObject({ kind: 'area', text: '1\nFlat\n12 m²', at: [2000, 1500] });
    commit(moveTag(readTags(house.w())[0].guid, { offset: [500, 0], lines: 'none' }));
    // The offset counts from the area's seed, 2000 + 500, and `lines: 'none'` still leaves an area
    // tag its size.
    expect(readTags(house.w())[0]).toMatchObject({ text: '1\nFlat\n12 m²', at: [2500, 1500] });
    expect(rooms()).toEqual([]);
  });

  test('one on a wall’s face runs from corner to corner and follows the wall', () => {
    const [south, east, , west] = box(5000, 4000);
    commit(drawBounds({ storey: ground().guid, kind: 'area', lines: [{ a: [0, 0], b: [5000, 0], wall: south, face: 'left' }] }));
    derive();
    expect(readBounds(house.w())[0]).toMatchObject({ a: [50, 50], b: [4950, 50] });
    // South moves up by 500 mm, and the lower ends of its neighbours go with it: `a` of the east
    // wall, `b` of the west one.
    change({ [south]: { a: [0, 500], b: [5000, 500] }, [east]: { a: [5000, 500] }, [west]: { b: [0, 500] } });
    expect(readBounds(house.w())[0]).toMatchObject({ a: [50, 550], b: [4950, 550] });
    expect(() => commit(drawBounds({ storey: ground().guid, lines: [{ a: [0, 0], b: [0, 0.999] }] }))).toThrow('spaces.err.short');
  });
});
