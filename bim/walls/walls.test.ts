/*
 * Runs wall operations against small real IFC models and checks the joins, rooms, bodies and
 * heights that follow. Tests on the sample building send operations through `run`, so the editor
 * can undo them, and read the result back with `walls`, `kinds` and `rooms`. `house` and `storey`
 * are shared by the file and replaced before each test. Tests of other programs' walls open
 * `HOUSE` instead and make writers on it directly. Heights, location lines and building outlines
 * are checked on bare records without any model. Saving is tested by opening the written bytes in
 * a second engine.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { planLoops } from '../../base/loops';
import { polygonArea, type Point } from '../../base/plane';
import { randomFrom } from '../../base/random';
import { Refusal } from '../../base/refusal';
import { openBuilding, type SampleBuilding } from '../building/sample-building';
import * as IfcEngine from '../ifc/engine';
import { setPinned } from '../model/pins';
import type { Operation, OpResult } from '../write/operation';
import { guid, HOUSE, openIfc, savedText } from '../write/sample-model';
import { ModelWriter } from '../write/writer';
import { courseWall, deleteWallSegment, divideWall, rejoinPieces, splitWall } from './cut-ops';
import { buildingOutlines, enclosingWalls } from './enclosing';
import { readJoinRecords } from './joins';
import { locationOffset, placementReference } from './location-line';
import { readWallOpenings } from './openings/holes';
import { placeNiche, readNiches } from './openings/niches';
import { addWallOpening, placeOpening } from './openings/opening-ops';
import { readOpenings } from './openings/opening-records';
import { outlinesOf } from './outlines';
import { regenWalls, staleWallStoreys } from './regen';
import type { Wall, WallType } from './wall';
import { updateWall, validWallChanges } from './wall-edit';
import { readWalls, wallHeight, wallsThrough } from './wall-model';
import { changeWall, changeWalls, drawWalls, pinnedLeftOut, removeWalls, saveWallAssembly, setJoinStyle } from './wall-ops';
import { setUsage, WALL_TYPES, wallTypeLine } from './wall-types';

/**
 * Both are set anew by `beforeEach`, so the helpers below must read them when called and not keep
 * what they held earlier.
 */
let house: SampleBuilding;
let storey: number;
const text = () => savedText({ api: house.editor.api, mid: house.editor.mid! });
/**
 * Going through the editor makes each operation a step that `undo` can take back, which the
 * comparisons with the starting text depend on.
 */
const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
/**
 * Wall records are snapshots: call this again after every change, since a list taken earlier still
 * shows the old points and thicknesses.
 */
const walls = () => readWalls(house.w(), storey);
/**
 * The letters are sorted, so the result does not depend on the order of the join records: four
 * corners and two partition ends give "LLLLTT".
 */
const kinds = (w = house.w()) => readJoinRecords(w).map(({ kind }) => kind).sort().join('');
/**
 * Rooms are the loops left between wall outlines, so their areas are net of wall thickness. Areas
 * come in mm² and leave in m² with two decimals: 8,930,000 becomes 893 and then 8.93.
 */
const rooms = (list: readonly Wall[]) => planLoops([...outlinesOf(list).values()]).rooms.map(({ area }) => Math.round(area / 1e4) / 100);
/**
 * Axis lines, run counter-clockwise: the left of each wall is the inside and the right is the
 * outside. Walls 200 thick leave 5800 by 3800 mm within.
 */
const rectangle: [Point, Point][] = [[[0, 0], [6000, 0]], [[6000, 0], [6000, 4000]], [[6000, 4000], [0, 4000]], [[0, 4000], [0, 0]]];
/**
 * The top is bound to the next storey at 3000, so walls drawn this way are 3000 high without a
 * height of their own.
 */
const draw = (segs: readonly (readonly [Point, Point])[], typeKey = 'generic-200') =>
  run(drawWalls({ storey: guid('level0'), typeKey, segs: segs.map(([a, b]) => ({ a, b })), topLevel: guid('level1') }));

/// The same file, saved and opened anew.
async function reopened(): Promise<ModelWriter> {
  // A second engine shares no memory with the editor's, so whatever the tests read from it must
  // have been in the saved file.
  const api = new IfcEngine.IfcAPI();
  await api.Init({ booleanKernel: false });
  return new ModelWriter(IfcEngine, api, api.OpenModel(house.editor.api.file(house.editor.mid!).save()));
}

beforeEach(async () => {
  house = await openBuilding([0, 3000]);
  storey = house.levels()[0].id;
});

test('a rectangle and a partition: joins and rooms are there after saving, a corner keeps its style, undo leaves nothing', async () => {
  const before = text();
  draw(rectangle);
  draw([[[2500, 0], [2500, 4000]]], 'generic-100');
  const saved = await reopened();
  expect(kinds(saved)).toBe('LLLLTT');
  // Inner faces lie at 100 and 5900, and the partition fills 2450 to 2550. That leaves widths of
  // 2350 and 3350 by a depth of 3800.
  expect(rooms(readWalls(saved))).toEqual([2.35 * 3.8, 3.35 * 3.8].map((area) => Math.round(area * 100) / 100));
  expect(readWalls(saved).map(({ height }) => height)).toEqual([3000, 3000, 3000, 3000, 3000]);
  expect(staleWallStoreys(saved)).toEqual([]);

  const corner = readJoinRecords(house.w()).find(({ kind }) => kind === 'L')!;
  // A butt corner with a chosen through wall is a decision and not something geometry yields. The
  // partition is moved next to show that renewing the storey's joins keeps it under the same key.
  run(setJoinStyle(corner.key, { style: 'butt', through: corner.b.guid }));
  const partition = walls().at(-1)!;
  run(changeWall(partition.guid, { a: [3000, 0], b: [3000, 4000] }));
  expect(readJoinRecords(house.w()).find(({ key }) => key === corner.key)).toMatchObject({ style: 'butt', through: corner.b.guid });
  // With the partition at 3000 both rooms are 2.85 by 3.8 m, which is 10.83 and rounds to 11.
  expect(rooms(walls()).map((area) => Math.round(area))).toEqual([11, 11]);

  // `undo` is called until it reports nothing left. The text must then equal the one taken before
  // the first drawing, down to line numbers and order.
  while (house.editor.undo()) { /* all of it */ }
  expect(text()).toBe(before);
});

describe('random drawings', () => {
  const types = WALL_TYPES.map(({ key }) => key);
  // Seeds count from 1 and stand in the test's name, so a failing drawing can be run again alone.
  // The NETS variable sets how many there are, 25 without it.
  test.each(Array.from({ length: Number(process.env.NETS ?? 25) }, (_, i) => i + 1))('drawing %i is the same after saving, and undoing it gives the original bytes', async (seed) => {
    const random = randomFrom(seed);
    // Gives undefined for an empty list despite its type, which is why the uses below on walls and
    // joins that may have run out have `?.` or a check.
    const any = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)];
    // Points lie on a 400 mm grid from 0 to 8000, coarse enough for walls to meet often. About one
    // in five is shifted by 37.5 in y, so that near misses and slightly skewed walls occur too.
    const spot = (): Point => [Math.round(random() * 20) * 400, Math.round(random() * 20) * 400 + (random() < 0.2 ? 37.5 : 0)];
    const before = text();
    draw(rectangle);
    for (let i = 0; i < 20; i++) {
      const list = walls();
      const wall = any(list);
      const joins = readJoinRecords(house.w());
      // Each step is a function, so only the chosen one draws random numbers, and an operation
      // that refuses while it is being made does so inside the `try` below.
      const steps: (() => Operation<OpResult>)[] = [
        () => drawWalls({ storey: guid('level0'), typeKey: any(types), segs: [{ a: any(list)?.a ?? spot(), b: spot(), bulge: random() < 0.2 ? random() - 0.5 : 0 }] }),
        () => drawWalls({ storey: guid('level0'), typeKey: any(types), segs: [{ a: spot(), b: spot() }], height: 2400 }),
        () => changeWall(wall.guid, { [any(['a', 'b'])]: spot() }),
        () => changeWall(wall.guid, { typeKey: any(types) }),
        () => changeWall(wall.guid, { joinAllowed: { a: random() < 0.5 } }),
        () => changeWall(wall.guid, { taper: { ts: 150, te: 300, fix: any(['left', 'right']) } }),
        () => changeWalls([wall.guid], { justification: 'exterior', extSide: any(['left', 'right']) }),
        () => removeWalls([wall.guid]),
        () => splitWall(wall.guid, { s: wall.len * random(), free: random() < 0.3 }),
        () => deleteWallSegment(wall.guid, wall.len * random(), wall.len * random()),
        () => divideWall(wall.guid, { mode: 'count', n: 3 }),
        () => rejoinPieces([wall.guid, any(list).guid]),
        () => placeOpening({ wall: wall.guid, typeKey: 'door-single', offset: wall.len * random(), width: 800, height: 2100, sill: 0 }),
        () => addWallOpening({ wall: wall.guid, offset: wall.len * random(), width: 600, height: 1000, sill: 300, lintel: random() < 0.5 ? { height: 100, bearing: 100 } : null }),
        () => placeNiche({ wall: wall.guid, offset: wall.len * random(), width: 400, height: 600, sill: 900, depth: 60, face: any(['left', 'right']) }),
        () => courseWall(wall.guid, { course: 1000 }),
        () => setJoinStyle(any(joins)?.key ?? 'none:start|none:end', { style: 'butt', through: wall.guid }),
      ];
      try {
        // Without any wall only the first two steps are possible, as they draw a new one and need
        // no wall to work on.
        run(any(wall ? steps : steps.slice(0, 2))());
      } catch (error) {
        // Random values often ask for something impossible, and a refusal is a proper answer to
        // that. Any other error fails the test.
        if (!(error instanceof Refusal)) throw error;
      }
    }
    const saved = await reopened();
    expect(staleWallStoreys(house.w())).toEqual([]);
    expect(staleWallStoreys(saved)).toEqual([]);
    // The storey is looked up in the saved model by the same line id, so this also relies on
    // saving to keep line numbers.
    const [now, then] = [outlinesOf(walls()), outlinesOf(readWalls(saved, storey))];
    expect([...then.keys()]).toEqual([...now.keys()]);
    for (const [key, outline] of now) expect(then.get(key)).toEqual(outline);
    // Regenerating a storey that is up to date must write nothing: no line created and none
    // touched. Otherwise each later change would drag unrelated walls into its journal.
    const { journal } = house.w().run((w) => void regenWalls(w, storey));
    expect([journal.created, [...journal.before.keys()]]).toEqual([[], []]);

    const lengths = new Map(walls().map(({ id, len }) => [id, len]));
    const standing = [...readOpenings(house.w()), ...readWallOpenings(house.w()), ...readNiches(house.w())];
    // After all the splitting, cutting and moving, doors, holes and niches must still lie within
    // the length of their wall, give or take 1 mm.
    expect(standing.filter(({ wall, offset, width }) => offset < -1 || offset + width > lengths.get(wall)! + 1)).toEqual([]);

    while (house.editor.undo()) { /* all of it */ }
    expect(text()).toBe(before);
  });
});

describe('changing walls', () => {
  test('joined ends follow a moved wall, and only what changed is written', () => {
    draw(rectangle);
    draw([[[3000, 0], [3000, 4000]]], 'generic-100');
    // Stands 3 m away from the rectangle and joins nothing, so it shows whether a change spreads
    // further than it should.
    draw([[[9000, 0], [12000, 0]]]);
    const [bottom] = walls();
    const far = walls().at(-1)!;
    const { journal } = run(changeWall(bottom.guid, { a: [0, -500], b: [6000, -500] }));
    const ends = walls().map(({ a, b }) => [a, b].map((p) => p.map(Math.round)));
    // The bottom wall went down by 500. The sides and the partition follow with the one end that
    // was joined to it, while their other ends and the top wall stay.
    expect(ends).toEqual([
      [[0, -500], [6000, -500]], [[6000, -500], [6000, 4000]], [[6000, 4000], [0, 4000]], [[0, 4000], [0, -500]], [[3000, -500], [3000, 4000]], [[9000, 0], [12000, 0]],
    ]);
    expect(journal.before.has(far.id)).toBe(false);
    // the moved wall keeps its body, which stands in its own axes; those beside it and the partition get longer
    const bodies = [...journal.before.keys()].filter((id) => house.w().file.type(id) === 'IFCWALL');
    expect(bodies).toEqual([1, 3, 4].map((i) => walls()[i].id));
  });

  test('a wall that gets thicker keeps its location line, and its corners stay closed', () => {
    draw(rectangle);
    const [bottom] = walls();
    // The wall runs in the direction of x, so its right face is the outer one, at y = -100.
    // Choosing the line alone moves nothing; it decides what stays put in the next change.
    run(changeWall(bottom.guid, { justification: 'exterior', extSide: 'right' }));
    run(changeWall(bottom.guid, { typeKey: 'generic-300' }));
    const [now] = walls();
    expect(now.t).toBe(300);
    expect(now.a.map(Math.round)).toEqual([0, 50]); // its outer face is still at -100
    // The inner face of the bottom wall is now at 200, so the room is 3700 deep instead of 3800
    // and still 5800 wide.
    expect(rooms(walls())).toEqual([Math.round(5.8 * 3.7 * 100) / 100]);
    expect(kinds()).toBe('LLLL');
  });

  test('pinned walls stay, and are left out of a change of many', () => {
    draw(rectangle);
    const [one, two, three] = walls();
    house.w().run((w) => void setPinned(w, [one.guid], true));
    // The empty `topLevel` releases the walls from the storey above; while bound to it they would
    // keep 3000 whatever height is given.
    run(changeWalls([one.guid, two.guid, three.guid], { height: 2000, topLevel: '' }));
    expect(pinnedLeftOut.n).toBe(1);
    expect(walls().map(({ height }) => height)).toEqual([3000, 2000, 2000, 3000]);
    // Leaving out pinned walls works only while others remain to be changed. When the pinned wall
    // is the only one asked for, the change is refused.
    expect(() => run(changeWalls([one.guid], { height: 2000 }))).toThrow(expect.objectContaining({ key: 'model.pin.err.prop' }));
    // An unpinned neighbour would follow to [7000, 0], as joined ends do. The pinned wall keeps
    // its end at 6000.
    run(changeWall(two.guid, { a: [7000, 0] })); // joined to the pinned one
    expect(walls()[0].b.map(Math.round)).toEqual([6000, 0]);
  });

  test('a saved assembly gives all walls of its key their new thickness', () => {
    const own: WallType = { ...WALL_TYPES[0], key: 'wall-mine', name: 'Mine' };
    draw(rectangle);
    run(saveWallAssembly(own, walls().map((wall) => wall.guid)));
    expect(walls().map(({ typeKey, typeName }) => `${typeKey} ${typeName}`)).toEqual(Array(4).fill('wall-mine Mine'));
    // No walls are named this time: they are reached through the key they share. The starter's 200
    // plus a layer of 100 makes 300.
    run(saveWallAssembly({ ...own, layers: [...own.layers, { kind: 'material', materialId: 'material-brick', mat: 'Brick', t: 100 }] }));
    expect(walls().map(({ t }) => t)).toEqual([300, 300, 300, 300]);
    expect(rooms(walls())).toEqual([Math.round(5.7 * 3.7 * 100) / 100]);
    expect(staleWallStoreys(house.w())).toEqual([]);
    // Not wrapped in `run`: the empty recipe has to be refused when the operation is made, before
    // anything can be written.
    expect(() => saveWallAssembly({ ...own, layers: [] })).toThrow();
  });

  test('outer faces stay where they are when the assembly of all walls gets thicker, on each storey', () => {
    const own: WallType = { ...WALL_TYPES[0], key: 'wall-mine', name: 'Mine' };
    for (const level of ['level0', 'level1']) {
      // The outside is on the right here, so the exterior line of each wall is its outer face, 100
      // beyond the drawn axis.
      run(drawWalls({ storey: guid(level), typeKey: 'generic-200', segs: rectangle.map(([a, b]) => ({ a, b, extSide: 'right', justification: 'exterior' })) }));
    }
    const all = () => readWalls(house.w());
    run(saveWallAssembly(own, all().map((wall) => wall.guid)));
    run(saveWallAssembly({ ...own, layers: [...own.layers, { kind: 'material', materialId: 'material-brick', mat: 'Brick', t: 100 }] }));
    // At 300 thick the axis lies 150 behind the outer face instead of 100, so each corner moves 50
    // inwards in both directions.
    const corners = [[50, 50], [5950, 50], [5950, 3950], [50, 3950]];
    expect(all().map(({ a }) => a.map(Math.round))).toEqual([...corners, ...corners]);
  });

  test('values that cannot be used are refused', () => {
    for (const bad of [{ a: [1, 2, 3] }, { height: Number.NaN }, { b: [1, 'x'] }]) expect(() => validWallChanges(bad)).toThrow();
    // A change without any values is valid; this line passes by not throwing.
    validWallChanges({});
  });
});

describe('walls of other programs', () => {
  test('retyping one leaves the others their layers', async () => {
    const model = await openIfc(HOUSE);
    const w = new ModelWriter(IfcEngine, model.api, model.mid);
    w.run((run) => {
      const { set } = wallTypeLine(run, 'generic-200');
      setUsage(run, 30, set, 200, 'left');
    });
    // Wall 35 must keep its old definition: giving wall 30 a usage may not rewrite a relation that
    // other elements share.
    expect(w.materialRel(35)?.def).toBe(56);
    expect(w.file.type(w.materialRel(30)!.def)).toBe('IFCMATERIALLAYERSETUSAGE');
  });

  test('they are read from their axis or body, keep their shape beside own walls, and become own when changed', async () => {
    const model = await openIfc(HOUSE);
    const w = () => new ModelWriter(IfcEngine, model.api, model.mid);
    const found = readWalls(w());
    expect(found.map((wall) => [wall.foreign, Math.round(wall.len), Math.round(wall.t), wall.height])).toEqual([[true, 4000, 200, 3000], [true, 4000, 200, 2500]]);
    // The pattern stops at the line's end, so this is the exact text of one line, which
    // regeneration must leave as it was.
    const shape = savedText(model).match(/#25=.*/)?.[0];
    w().run((run) => void regenWalls(run, 12));
    expect(savedText(model)).toContain(shape);
    w().run((run) => {
      updateWall(run, found[0].guid, { b: [5000, 100] });
      regenWalls(run, 12);
    });
    // Moving one end takes the wall over: the length follows the new point, while the thickness
    // and height read from the foreign body are kept.
    expect(readWalls(w())[0]).toMatchObject({ len: 5000, t: 200, height: 3000 });
    expect(readWalls(w())[0].foreign).toBeUndefined();
  });
});

test('walls that share one material are each read for themselves, however many there are', async () => {
  // Returns how many line reads it takes to read `count` walls that share one placement, one shape
  // and one material relation. That relation lists all of them, so searching it anew for each wall
  // would grow with the square.
  const linesRead = async (count: number) => {
    const ids = Array.from({ length: count }, (_, i) => 1000 + i);
    const more = ids.map((id) => `#${id}=IFCWALL('${guid(`wall${id}`)}',$,$,$,$,#28,#27,$,$);`).join('\n');
    const all = ids.map((id) => `#${id}`).join();
    const model = await openIfc(`${HOUSE}\n${more}
      #900=IFCMATERIAL('Brick',$,$);
      #901=IFCRELASSOCIATESMATERIAL('${guid('material')}',$,$,$,(${all}),#900);
      #902=IFCRELCONTAINEDINSPATIALSTRUCTURE('${guid('more')}',$,$,$,(${all}),#12);`);
    const file = model.api.file(model.mid);
    const readable = vi.spyOn(file, 'readable');
    expect(readWalls(new ModelWriter(IfcEngine, model.api, model.mid))).toHaveLength(count + 2);
    return readable.mock.calls.length;
  };
  // Twice the walls should cost about twice the reads; quadratic work would come near four times.
  // The margin of 2.5 tells the two apart without fixing a number.
  expect(await linesRead(200)).toBeLessThan(2.5 * (await linesRead(100)));
});

test('a window stands in the middle of another program’s wall, whose placement lies at its face, and stays there', async () => {
  const model = await openIfc(HOUSE);
  const w = () => new ModelWriter(IfcEngine, model.api, model.mid);
  const handle = { W: IfcEngine, api: model.api, mid: model.mid };
  const { guid: wall } = readWalls(w())[0];
  const { id } = placeOpening({ wall, typeKey: 'win-fixed', offset: 1500, width: 1000, height: 1000, sill: 900 })(handle);
  // Elements 12 to 14 of the column-wise 4 by 4 matrix are the translation. It is in metres here,
  // hence the factor of 1000.
  const place = () => [12, 13, 14].map((at) => Math.round(w().read.placement(w().read.r(id!, 'ObjectPlacement'))[at] * 1000));
  expect(place()).toEqual([1500, 100, 900]);
  changeWall(wall, { a: [-500, 100] })(handle);
  changeWall(wall, { typeKey: 'generic-300' })(handle);
  expect(place()).toEqual([1500, 100, 900]);
  // The start moved back by 500, so the same place in the building is now 2000 along the wall
  // instead of 1500.
  expect(readOpenings(w()).find((each) => each.id === id)).toMatchObject({ offset: 2000, sill: 900 });
});

describe('heights and lines', () => {
  const levels = [0, 3000, 6000].map((elevation, i) => ({ id: i + 1, guid: `l${i}`, name: '', elevation, height: 3000, own: true }));
  const wall = { storey: 1, baseOffset: 0, topLevel: 'l1', topOffset: 0, fixedHeight: 0 } as Wall;

  // The second case is 3000 + 200 - 500 = 2700. In the third and fourth the top level is not above
  // the wall's own storey, so the fixed height counts, or 2438.4 where that is 0.
  test.each([
    [wall, 3000],
    [{ ...wall, baseOffset: 500, topOffset: 200 }, 2700],
    [{ ...wall, storey: 3, fixedHeight: 2000 }, 2000],
    [{ ...wall, topLevel: 'l0' }, 2438.4],
    [{ ...wall, topLevel: '', fixedHeight: 1800 }, 1800],
  ])('%#', (given, height) => expect(wallHeight(given, levels)).toBe(height));

  test('a wall from below is cut by a plan when it passes it by more than 1 mm', () => {
    // The second storey lies at 3000 and is cut 1200 above that, at 4200. A wall of 4201 passes
    // the cut by exactly 1 mm and is left out; 4201.5 is in.
    const through = (height: number) => wallsThrough([{ ...wall, height }], levels, 2, 1200).length;
    expect([4201, 4201.5].map(through)).toEqual([0, 1]);
  });

  test('location lines', () => {
    const layers = [{ t: 20 }, { t: 100, core: true }, { t: 50 }];
    // From the exterior the core spans 20 to 120, so its centre is at 70, and the middle of the
    // wall at 85. The difference of 15 points to the exterior: positive when that is on the left,
    // negative on the right.
    expect([locationOffset('coreCenter', 170, 'left', { layers }), locationOffset('coreCenter', 170, 'right', { layers })]).toEqual([15, -15]);
    expect(locationOffset('coreCenter', 170, 'left', { layers: [{ t: 170 }] })).toBeNull();
    expect(placementReference('outside', WALL_TYPES[0], 'right')).toEqual({ justification: 'exterior', thickness: 200, axisOffset: 100 });
    expect(() => placementReference('middle', WALL_TYPES[0], 'right')).toThrow();
  });
});

describe('building outlines', () => {
  // Every record is 200 thick whatever its type key says; the key only tells exterior types from
  // others and keeps the guids of two lists apart.
  const list = (segs: [Point, Point][], typeKey = 'generic-200') => segs.map(([a, b], i) => ({ guid: `${typeKey}${i}`, a, b, t: 200, bulge: 0, typeKey, extSide: 'left' }) as Wall);

  test('walls with an end in the open do not enclose anything', () => {
    const spur: [Point, Point] = [[0, 0], [-2000, 0]];
    expect(enclosingWalls(list([...rectangle, spur]))).toHaveLength(4);
    expect(enclosingWalls(list([spur]))).toEqual([]);
  });

  test('a garage may begin at the outer corner of the house', () => {
    // It starts on the outer face of the house at x = 6100 and ends at [6090, 4050], just within
    // the outer corner at [6100, 4100]. Neither end touches a house axis, yet both must count as
    // closed.
    const garage: [Point, Point][] = [[[6100, 500], [9000, 500]], [[9000, 500], [9000, 3500]], [[9000, 3500], [6090, 4050]]];
    const house = list(rectangle);
    expect(enclosingWalls([...house, ...list(garage, 'generic-300')])).toHaveLength(7);
    expect(buildingOutlines([...house, ...list(garage, 'generic-300')])[0].area).toBeGreaterThan(6200 * 4200 + 7e6);
  });

  test('they run round the exterior walls, or round all where these do not close', () => {
    const inner = list([[[2000, 0], [2000, 4000]]], 'generic-100');
    // The axes measure 6000 by 4000 and half a wall is added on each side, giving 6200 by 4200.
    // The partition within changes nothing.
    expect(buildingOutlines([...list(rectangle, 'generic-300'), ...inner]).map(({ area }) => area)).toEqual([6200 * 4200]);
    const open = buildingOutlines([...list(rectangle.slice(1), 'generic-300'), ...inner]);
    expect(open).toHaveLength(1);
    expect(polygonArea(open[0].poly)).toBeGreaterThan(1e6);
  });
});


// The inner face of the top wall is at 3900. An end 2.5 mm short is taken as meeting it and parts
// the room in two; one 4 mm short stays open and leaves a single room.
test.each([
  ['a hair short of the face it goes to', 3897.5, 2],
  ['four millimetres short, as somebody may want it', 3896, 1],
])('a partition %s', (_, y, count) => {
  draw(rectangle);
  draw([[[2500, 0], [2500, y]]], 'generic-100');
  expect(rooms(walls())).toHaveLength(count);
});

test('a partition whose length is typed a hair short joins its wall, and the wall stays', () => {
  draw(rectangle);
  draw([[[2500, 0], [2500, 2000]]], 'generic-100');
  const before = walls();
  run(changeWall(before[4].guid, { b: [2500, 3898] }));
  expect(rooms(walls())).toHaveLength(2);
  // Closing the gap of 2 mm is up to the partition: the four outer walls must keep their exact end
  // points.
  expect(walls().slice(0, 4).map(({ a, b }) => [a, b])).toEqual(before.slice(0, 4).map(({ a, b }) => [a, b]));
});
