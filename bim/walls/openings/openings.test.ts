/*
 * Doors, windows, plain holes and niches are put into walls of a small sample building through the
 * same operations that the editor runs, and the outcome is checked in two ways: by reading the
 * records back from the model and by measuring the volume of the drawn wall. The building is
 * shared state that is replaced before each test, and the helpers read it when they are called.
 * Cuts need the boolean kernel, which is loaded once before the first test. The last two groups
 * mostly call the shape and fitting functions directly, on plain numbers.
 */
import { beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { distance, polygonArea, type Point } from '../../../base/plane';
import { openBuilding, type SampleBuilding } from '../../building/sample-building';
import { setBooleanKernel } from '../../ifc/geometry/booleans';
import { loadBooleanKernel } from '../../../base/boolean-kernel';
import { Geometry } from '../../ifc/geometry/products';
import { op, type Operation, type OpResult } from '../../write/operation';
import { guid, savedText } from '../../write/sample-model';
import type { Wall } from '../wall';
import { wallGeom } from '../wall-geometry';
import { readWalls } from '../wall-model';
import { changeWall, drawWalls } from '../wall-ops';
import { headArea } from './heads';
import { readWallOpenings } from './holes';
import { barSolids, cleanDetail, louvre, tiltTurnMarks } from './kinds';
import { windowParts } from './bodies';
import { clampDepth, fitNiche, nicheOfBox, placeNiche, readNiches } from './niches';
import {
  addWallOpening, changeOpening, changeWallOpening, elementsToOpenings, openingToElement, placeOpening, removeFromWalls, removeWallOpenings,
} from './opening-ops';
import { readOpenings } from './opening-records';
import { DOOR_TYPES, handKind, openingType, WINDOW_TYPES } from './opening-types';
import { addOpening } from './opening-writer';
import type { Solid } from './solids';
import { openingSymbol } from './symbols';

/**
 * Replaced before each test, and once more per schema in the test that saves as IFC2X3. The
 * helpers below look it up at each call, so a new building needs no other setup.
 */
let house: SampleBuilding;
/**
 * A refusal inside the operation is thrown on to the caller, which the tests of refusals depend
 * on.
 */
const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
const text = () => savedText({ api: house.editor.api, mid: house.editor.mid! });
/**
 * The wall runs from level 0 up to level 1, so it is 3000 high. `more` is spread last, so a type
 * key given there replaces the 200 mm one. The wall is read back from the model, because the
 * operation gives just its id.
 */
const draw = (a: Point, b: Point, more: { typeKey?: string; bulge?: number } = {}): Wall => {
  const { id } = run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', topLevel: guid('level1'), segs: [{ a, b, bulge: more.bulge }], ...more }));
  return readWalls(house.w()).find((wall) => wall.id === id)!;
};
/// The volume that is drawn of an element, in litres.
function volumeOf(id: number): number {
  // A new Geometry at each call, so that the volume is that of the model as it is now. Lengths are
  // in mm and a litre is 1e6 mm³: a plain wall of 4000 × 3000 × 200 gives 2400.
  const geo = new Geometry(house.editor.api.file(house.editor.mid!));
  return geo.pieces(id).reduce((sum, piece) => sum + geo.mesh(piece.geomId)!.volume, 0) / 1e6;
}

beforeAll(async () => setBooleanKernel(await loadBooleanKernel()));
// Levels at 0 and 3000. A new building per test also starts the marks again at D1 and W1.
beforeEach(async () => {
  house = await openBuilding([0, 3000]);
});

test('a door, an arched hole with a lintel and a niche stay in place when their wall is dragged and gets thicker', () => {
  const host = draw([0, 0], [6000, 0]);
  const wall = host.guid;
  run(placeOpening({ wall, typeKey: 'door-single', offset: 1000, width: 900, height: 2100, sill: 0 }));
  run(addWallOpening({ wall, offset: 2500, width: 1000, height: 2000, sill: 0, head: { kind: 'arch', rise: 300 }, lintel: { height: 120, bearing: 150 } }));
  const niche = { offset: 4500, width: 600, height: 900, sill: 800, depth: 100, face: 'left' as const };
  run(placeNiche({ wall, ...niche }));

  // Points on the plan instead of offsets: when the wall's start moves by 500, every offset has to
  // change by 500 for the points to stay. The kinds are listed in a fixed order, so an index means
  // the same element before and after.
  const places = () => {
    const w = house.w();
    const [now] = readWalls(w);
    const g = wallGeom(now);
    return [...readOpenings(w), ...readWallOpenings(w), ...readNiches(w)].map(({ offset }) => g.at(offset));
  };
  // The wall less all that is cut from it. The lintel takes 1300 of length, the 1000 of the hole
  // and 150 of bearing at both ends. The niche keeps its depth of 100 whatever `t` is, while the
  // other cuts grow with the wall.
  const volume = (t: number, length: number) => {
    const arch = headArea({ kind: 'arch', rise: 300 }, 1000, 2000);
    return (length * 3000 * t - 900 * 2100 * t - arch * t - 1300 * 120 * t - 600 * 900 * 100) / 1e6;
  };
  const before = places();
  expect(before.map(([x]) => Math.round(x))).toEqual([1000, 2500, 4500]);
  expect(volumeOf(host.id)).toBeCloseTo(volume(200, 6000), 0);

  // The wall is now 5500 long, and the offsets become 500, 2000 and 4000. The change of type then
  // makes it 300 thick, which must not move anything along it.
  run(changeWall(wall, { a: [500, 0] }));
  run(changeWall(wall, { typeKey: 'generic-300' }));
  places().forEach((p, i) => expect(distance(p, before[i])).toBeLessThan(0.01));
  expect(volumeOf(host.id)).toBeCloseTo(volume(300, 5500), 0);

  // This record was read before the removal, so its lintel's GlobalId can still be looked up
  // afterwards, to see that the beam went together with its hole.
  const [hole] = readWallOpenings(house.w());
  expect(house.w().byGuid(hole.lintel!.guid)).not.toBeNull();
  run(removeWallOpenings([hole.guid]));
  expect(house.w().byGuid(hole.lintel!.guid)).toBeNull();
  expect(text()).not.toContain('IFCBEAM(');
});

test('a round opening takes a new width, and stays round', () => {
  const { guid: wall } = draw([0, 0], [6000, 0]);
  run(addWallOpening({ wall, offset: 1000, width: 800, height: 800, sill: 800, head: { kind: 'circle' } }));
  // Only the width is given; the height has to follow it, or the circle would become an oval.
  run(changeWallOpening(readWallOpenings(house.w())[0].guid, { width: 900 }));
  expect(readWallOpenings(house.w())).toMatchObject([{ width: 900, height: 900 }]);
});

/// What one cut takes from its wall.
function cutOf(wall: Wall, operation: Operation<OpResult>): number {
  const whole = volumeOf(wall.id);
  run(operation);
  return whole - volumeOf(wall.id);
}
/**
 * Its face is 1.2 m², so a cut through t mm of wall takes 1.2 × t litres. Its top is at 2100.
 */
const box = { width: 1000, height: 1200, sill: 900 };

describe('holes go right through', () => {
  test('the thick end of a tapered wall, and again when the wall gets thicker', () => {
    const wall = draw([0, 0], [4000, 0]);
    run(changeWall(wall.guid, { taper: { ts: 200, te: 400, fix: 'left' } }));
    // 350 mm in the middle of the hole
    expect(cutOf(wall, addWallOpening({ wall: wall.guid, offset: 2500, ...box }))).toBeCloseTo(350 * 1.2, 0);
    // In the middle of the hole, at 3000 of 4000, the wall is now 200 + 400 × 0.75 = 500 thick,
    // and 400 on average: 4800 litres less 600. At the hole's thick end it is 550, where it was
    // 375, so a cut left at its old depth would not reach both faces.
    run(changeWall(wall.guid, { taper: { ts: 200, te: 600, fix: 'left' } }));
    expect(volumeOf(wall.id)).toBeCloseTo(4000 * 3 * 0.4 - 500 * 1.2, 0);
  });

  // Both signs, so that the wall curves to either side and the wider face is once the left and
  // once the right one.
  test.each([0.3, -0.3])('a curved wall with bulge %d, at both faces', (bulge) => {
    const wall = draw([0, 0], [4000, 0], { bulge });
    const cut = cutOf(wall, placeOpening({ wall: wall.guid, typeKey: 'win-fixed', offset: 1500, ...box }));
    // a little more than the window's width at the outer face, a little less at the inner one
    expect(cut / (1000 * 200 * 1200 * 1e-6)).toBeCloseTo(1, 1);
    // The record must give the size that was asked for, whatever the cut needs to pass through
    // both curved faces.
    const [window] = readOpenings(house.w());
    expect([window.offset, window.width, window.sill].map(Math.round)).toEqual([1500, 1000, 900]);
  });

  test('a plain hole without extras follows its wall', () => {
    const wall = draw([0, 0], [4000, 0]);
    run(addWallOpening({ wall: wall.guid, offset: 500, ...box }));
    run(changeWall(wall.guid, { typeKey: 'generic-300' }));
    expect(volumeOf(wall.id)).toBeCloseTo((4000 * 3 - 1200) * 0.3, 0);
  });
});

describe('what does not fit is refused and changes nothing', () => {
  // With these sizes a hole at offset 100 would have its lintel start at 100 − 150 = −50, before
  // the wall does. At sill 1750 the lintel's top would be at 1750 + 1200 + 120 = 3070, above the
  // wall's 3000.
  const lintel = { height: 120, bearing: 150 };
  // The wall is 4000 long, 3000 high and 200 thick, and the cases go just past a limit where they
  // can: 3000.6 + 1000 ends 0.6 beyond the wall, and 1801 + 1200 is 1 too high. A half round over
  // a width of 1000 needs 500 of height and gets 400; a reveal of 300 is deeper than the wall. The
  // rows hold functions, since the wall's GlobalId is known only once the test has drawn it.
  test.each<[string, (wall: string) => Operation<OpResult>]>([
    ['wshape.err.nofit', (wall) => addWallOpening({ wall, offset: 100, ...box, width: 49 })],
    ['wshape.err.nofit', (wall) => addWallOpening({ wall, offset: 3000.6, ...box })],
    ['wshape.err.nofit', (wall) => addWallOpening({ wall, offset: 0, ...box, sill: 1801 })],
    ['wshape.err.halfround', (wall) => addWallOpening({ wall, offset: 100, ...box, height: 400, head: { kind: 'halfround' } })],
    ['wshape.err.revealdepth', (wall) => addWallOpening({ wall, offset: 100, ...box, reveal: { finish: 'Oak', depth: 300 } })],
    ['wshape.err.lintelcircle', (wall) => addWallOpening({ wall, offset: 500, ...box, height: 1000, head: { kind: 'circle' }, lintel })],
    ['wshape.err.lintelends', (wall) => addWallOpening({ wall, offset: 100, ...box, lintel })],
    ['wshape.err.lintelhigh', (wall) => addWallOpening({ wall, offset: 500, ...box, sill: 1750, lintel })],
    ['model.err.nofit', (wall) => placeOpening({ wall, typeKey: 'door-single', offset: 3200, width: 900, height: 2100, sill: 0 })],
    ['model.err.tootall', (wall) => placeOpening({ wall, typeKey: 'door-single', offset: 0, width: 900, height: 3001, sill: 0 })],
    ['model.err.nowall', () => placeOpening({ wall: 'gone', typeKey: 'door-single', offset: 0, width: 900, height: 2100, sill: 0 })],
    ['model.err.nofit', (wall) => placeNiche({ wall, offset: 100, width: 600, height: 900, sill: 2200, depth: 100, face: 'left' })],
  ])('%s', (key, operation) => {
    const wall = draw([0, 0], [4000, 0]);
    const before = text();
    expect(() => run(operation(wall.guid))).toThrow(expect.objectContaining({ key }));
    // The whole saved text is compared, so lines written before the refusal would show up here.
    expect(text()).toBe(before);
  });

  test('a wall cannot be drawn away from under its door', () => {
    const wall = draw([0, 0], [4000, 0]);
    run(placeOpening({ wall: wall.guid, typeKey: 'door-single', offset: 200, width: 900, height: 2100, sill: 0 }));
    // The door stands at 200, so a start moved to 500 would put it at −300. The refused change
    // leaves the wall's start at 0, and the next one, to −700, brings the offset to 200 + 700 =
    // 900.
    expect(() => run(changeWall(wall.guid, { a: [500, 0] }))).toThrow(expect.objectContaining({ key: 'model.err.nofit' }));
    run(changeWall(wall.guid, { a: [-700, 0] }));
    expect(readOpenings(house.w())[0].offset).toBeCloseTo(900, 3);
  });
});

describe('doors and windows', () => {
  test('what a record says reads back, also after saving as IFC2X3', async () => {
    for (const schema of ['IFC4', 'IFC2X3']) {
      house = await openBuilding([0, 3000], { unit: '$', schema });
      const wall = draw([0, 0], [5000, 0]);
      // Face and hand differ from what addOpening fills in by itself, 'left' and 'a', so reading
      // them back shows that they were really stored.
      const spec = { wall: wall.guid, typeKey: 'win-tiltturn', offset: 700, ...box, face: 'right', hand: 'b', detail: { barsUp: 2 }, values: { Width: 1000 } } as const;
      run(placeOpening(spec));
      run(placeOpening({ wall: wall.guid, typeKey: 'door-garage', offset: 2000, width: 2500, height: 2100, sill: 0 }));
      const [window, door] = readOpenings(house.w());
      // Just `barsUp` was given; the other two bar values are filled in when the detail is
      // cleaned. The garage door was given no detail at all and still gets its panels and track.
      expect(window).toMatchObject({ kind: 'window', mark: 'W1', typeKey: 'win-tiltturn', offset: 700, width: 1000, face: 'right', hand: 'b', detail: { barsUp: 2, barsAcross: 0, barWidth: 25 }, values: { Width: 1000 } });
      expect(door).toMatchObject({ kind: 'door', mark: 'D1', detail: { panels: 4, track: 400 } });
      expect(text()).toContain(schema === 'IFC4' ? 'IFCWINDOWTYPE(' : 'IFCWINDOWSTYLE(');

      // A new type does not inherit the old detail, and a detail without bars is stored as none.
      // The GlobalId stays, so this changes the same window and does not make another.
      run(changeOpening(window.guid, { typeKey: 'win-fixed', width: 800, detail: { barsUp: 0 } }));
      expect(readOpenings(house.w())[0]).toMatchObject({ typeKey: 'win-fixed', width: 800, detail: null, guid: window.guid });
    }
  });

  test('a door moves to a wall of another storey', () => {
    const wall = draw([0, 0], [4000, 0]);
    run(placeOpening({ wall: wall.guid, typeKey: 'door-single', offset: 200, width: 900, height: 2100, sill: 0 }));
    // No level lies above level 1, so this wall gets a height of its own instead of a top level.
    run(drawWalls({ storey: guid('level1'), typeKey: 'generic-100', height: 3000, segs: [{ a: [0, 0], b: [4000, 0] }] }));
    const upper = readWalls(house.w()).find(({ storey }) => storey === house.levels()[1].id)!;
    const [door] = readOpenings(house.w());
    run(changeOpening(door.guid, { wall: upper.guid, offset: 1500 }));
    // Comparing the whole list also shows that no second record stays behind in the lower wall.
    // The storey has to follow the new host.
    expect(readOpenings(house.w())).toEqual([expect.objectContaining({ guid: door.guid, wallGuid: upper.guid, storey: upper.storey, offset: 1500 })]);
    expect(volumeOf(wall.id)).toBeCloseTo(4000 * 3 * 0.2, 0);
    run(removeFromWalls({ walls: [upper.guid] }));
    // The bracket in the pattern ends the class name, so a door type that remains, such as
    // IFCDOORTYPE, does not match.
    expect(text()).not.toMatch(/IFC(DOOR|OPENINGELEMENT|RELFILLSELEMENT|RELVOIDSELEMENT)\(/);
  });

  test('a hole becomes a window and a door a hole; redone, they have the same GlobalIds', () => {
    const wall = draw([0, 0], [4000, 0]);
    run(addWallOpening({ wall: wall.guid, offset: 200, ...box }));
    run(openingToElement(readWallOpenings(house.w())[0].guid, 'window'));
    const [window] = readOpenings(house.w());
    expect(window).toMatchObject({ kind: 'window', offset: 200, ...box });
    // After undo and redo the window must be found under the GlobalId that was read before, as
    // later steps refer to it by that; the next operation does so too.
    house.editor.undo();
    house.editor.redo();
    expect(readOpenings(house.w())[0].guid).toBe(window.guid);
    run(elementsToOpenings([window.guid]));
    expect(readOpenings(house.w())).toEqual([]);
    expect(readWallOpenings(house.w())).toEqual([expect.objectContaining({ offset: 200, ...box })]);
  });

  test('marks count on from the highest of their letter', () => {
    const wall = draw([0, 0], [6000, 0]);
    const door = () => run(placeOpening({ wall: wall.guid, typeKey: 'door-single', offset: 0, width: 900, height: 2100, sill: 0 })).id!;
    // D12 is the highest that counts, so the next is D13. A small letter, a second letter or a
    // space keeps a tag out of the count; otherwise the next would be 21, 31 or 41.
    const tags = ['D1', 'D07', 'D12', 'd20', 'DR30', 'D 40'];
    // addOpening gives each door a mark of its own, which is then overwritten with the tag. The
    // door under test is placed in a later operation, when all the tags are in the model.
    house.editor.modelChange(op((w) => tags.forEach((tag) => w.write({ ...w.touch(addOpening(w, { wall: wall.guid, typeKey: 'door-single', offset: 0, width: 900, height: 2100, sill: 0 }).id), Tag: w.L(tag) }))), { label: 'x' });
    const id = door();
    expect(readOpenings(house.w()).find((each) => each.id === id)?.mark).toBe('D13');
  });

  test('every type has a body of its size, and a symbol', () => {
    // Long enough to give each type a stretch of 4000 to itself, so that no cut or body meets the
    // next.
    const wall = draw([0, 0], [90000, 0]);
    [...DOOR_TYPES, ...WINDOW_TYPES].forEach((type, i) => {
      const { id } = run(placeOpening({ wall: wall.guid, typeKey: type.key, offset: i * 4000, width: type.width, height: type.height, sill: type.sill }));
      expect(volumeOf(id!)).toBeGreaterThan(5);
      const opening = readOpenings(house.w()).find((each) => each.id === id)!;
      const { lines, arcs, poly } = openingSymbol(opening, wall);
      expect(lines.length + arcs.length).toBeGreaterThan(1);
      // The outline covers the opening through the wall's whole thickness: a width of 900 gives
      // 900 × 200. The sign of the area depends on which way round the points go, hence the
      // absolute value.
      expect(Math.abs(polygonArea(poly))).toBeCloseTo(type.width * 200, 3);
    });
  });
});

describe('parts by hand', () => {
  const type = (key: string) => openingType(key)!;
  // Keeps the solids that are boxes, so the indexes used below count boxes alone. A box holds its
  // lowest x, y and z, then its highest.
  const frames = (solids: readonly Solid[]) => solids.flatMap((solid) => ('box' in solid ? [solid] : []));

  // The wall's middle is y = 0, so the right face of a 300 wall is at −150, where the frame
  // begins. The frame ends at −35.7 and the pane is centred in it: (−150 − 35.7) / 2 = −92.85. In
  // the wall of 100 the frame takes the full thickness, from −50 to 50.
  test('a window sits flush with the face that it faces', () => {
    const [jamb, , , , pane] = frames(windowParts(type('win-fixed'), { width: 300, height: 600, face: 'right' }, 300));
    expect([jamb.box[0], jamb.box[3], jamb.box[1]]).toEqual([0, 50, -150]);
    expect([jamb.box[4], (pane.box[1] + pane.box[4]) / 2].map((y) => Math.round(y * 100) / 100)).toEqual([-35.7, -92.85]);
    expect(frames(windowParts(type('win-fixed'), { width: 900, height: 900, face: 'left' }, 100))[0].box.slice(1, 5)).toEqual([-50, 0, 60, 50]);
  });

  test('hung windows have their bars in both sashes, blades fall towards the outside', () => {
    const hung = type('win-hung');
    const parts = windowParts(hung, { width: 900, height: 1400, face: 'left' }, 200);
    // One bar across and one up make two, and both sashes get them.
    expect(barSolids(parts, hung, { barsAcross: 1, barsUp: 1, barWidth: 20 })).toHaveLength(4);
    const blades: Solid[] = [];
    // `louvre` adds to the array that it is given. A height of 1500 at a pitch of 150 makes ten
    // blades.
    louvre(blades, 0, 500, 0, 1500, 0, 100, 1, { pitch: 150, fill: 'solid' });
    expect(blades).toHaveLength(10);
    const [blade] = blades;
    if ('section' in blade) expect(blade.section[0][1] - blade.section[1][1]).toBeCloseTo(80, 9);
  });

  // The third value tells whether the type is newly chosen, as it is when addOpening makes an
  // element or updateOpening changes its type; then defaults are filled in even for an empty
  // detail. Otherwise an empty one stays null. A track that is too long is held at 5000, a
  // negative one falls back to 400, and a fill that a louvred door doesn't know becomes 'solid'.
  test.each([
    ['win-fixed', { barsAcross: 0, barsUp: 0, barWidth: 40 }, false, null],
    ['door-louvred', { fill: 'glass' }, false, { blades: 0, pitch: 75, fill: 'solid' }],
    ['door-garage', {}, false, null],
    ['door-garage', {}, true, { panels: 4, track: 400 }],
    ['door-garage', { track: 8000 }, false, { panels: 4, track: 5000 }],
    ['door-garage', { track: -1 }, false, { panels: 4, track: 400 }],
    ['door-revolving', { wings: 5 }, false, { wings: 4 }],
  ] as const)('%s with %o', (key, raw, fresh, detail) => expect(cleanDetail(type(key), raw, fresh)).toEqual(detail));

  test('hands and tilt-and-turn marks', () => {
    // Null stands for a type without a hand, such as a double door or a slider; the others tell
    // what the hand is about.
    expect(['door-double', 'win-slider', 'win-casement', 'door-pocket', 'door-bifold', 'door-single'].map((key) => handKind(type(key)))).toEqual([null, null, 'hinges', 'slides', 'folds', 'hinges']);
    // Each mark is a line of two points, and `slice(2)` keeps its end. The lines meet in pairs 60
    // inside an edge: one pair halfway up the side at 1200 − 60 = 1140, the other at mid-width,
    // 600.
    const marks = tiltTurnMarks({ width: 1200, height: 1500, hand: 'b' });
    expect(marks.map((mark) => mark.slice(2))).toEqual([[1140, 750], [1140, 750], [600, 60], [600, 60]]);
  });
});

describe('niches', () => {
  const WALL = { len: 4000, t: 200, height: 2700, baseOffset: 0 } as Wall;
  // The eight corners of a box, from two that lie opposite each other.
  const corners = ([x0, y0, z0]: number[], [x1, y1, z1]: number[]) => [x0, x1].flatMap((x) => [y0, y1].flatMap((y) => [z0, z1].map((z) => [x, y, z])));

  test('a box in one face reads as a niche, others do not', () => {
    // The faces of this wall are at y = −100 and 100, so the box goes 100 deep from the left one.
    // Of those refused below, one passes through both faces, one touches neither, and one is
    // turned by 0.17 radians out of the wall's direction.
    const box = corners([1000, 0, 500], [1600, 100, 1400]);
    expect(nicheOfBox(box, WALL)).toEqual({ offset: 1000, width: 600, height: 900, sill: 500, depth: 100, face: 'left' });
    expect(nicheOfBox(corners([1000, -100, 500], [1600, 100, 1400]), WALL)).toBeNull();
    expect(nicheOfBox(corners([1000, -50, 500], [1600, 50, 1400]), WALL)).toBeNull();
    const [c, s] = [Math.cos(0.17), Math.sin(0.17)];
    expect(nicheOfBox(box.map(([x, y, z]) => [x * c - y * s, x * s + y * c, z]), WALL)).toBeNull();
  });

  test('a niche keeps clear of what is at its height, and in its gap while it is dragged', () => {
    const doors = [{ offset: 1000, width: 900, height: 2100, sill: 0 }, { offset: 3000, width: 900, height: 2100, sill: 0 }];
    // The doors take 1000 to 1900 and 3000 to 3900. The nearest free places to 1100 are 1000 − 600
    // = 400 and 1900, and 400 is nearer.
    expect(fitNiche(WALL, 600, 900, 500, 1100, doors)).toBe(400);
    // Dragged from 2000, it stays between the two doors and stops against the second at 3000 − 600
    // = 2400.
    expect(fitNiche(WALL, 600, 900, 500, 3900, doors, { from: 2000 })).toBe(2400);
    // A sill of 2150 is above both doors, which end at 2100, so the place asked for is free.
    expect(fitNiche(WALL, 600, 500, 2150, 1100, doors)).toBe(1100);
    // The widest gap is 1100, too narrow for 1300. On this null, fitOffset falls back to the ends
    // of the wall alone.
    expect(fitNiche(WALL, 1300, 900, 500, 1100, doors)).toBeNull();
  });

  test('its depth leaves a back of wall', () => {
    // A back of 40 stays behind the niche, so 500 is held at 200 − 40 = 160. A wall of 59 would
    // leave 19 and is refused; regenOpenings catches that and keeps the niche as it was.
    expect(clampDepth(200, 500)).toEqual({ depth: 160, held: true });
    expect(() => clampDepth(59, 50)).toThrow(expect.objectContaining({ key: 'model.err.nichethin' }));
  });
});
