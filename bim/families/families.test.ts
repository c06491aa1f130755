/*
 * Runs the family operations on a small sample building and checks what comes out of them: the
 * saved IFC text, the records read back, and the box or volume of the drawn shape. Before each
 * test a new building with two storeys is opened, and the helpers work on whichever building
 * `house` holds at that moment. Changes go through `run`, so they land in the editor's undo
 * history and a refused one throws. Expected numbers are in mm and follow from the storey heights
 * 0 and 3000 and from the default sizes of a new family.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { addHotspot, addSolid, renameParam, setSolidField, type EditResult, type FamilyRecipe } from '../../engines/family';
import { openBuilding, type SampleBuilding } from '../building/sample-building';
import { moveElements } from '../edit/transform/transform-ops';
import { addRefPlane } from '../edit/workplane/plane-records';
import { placeCeiling } from '../floors/ceilings/place-ceilings';
import { placeDrawnFloor } from '../floors/floor-ops';
import { setBooleanKernel } from '../ifc/geometry/booleans';
import { loadBooleanKernel } from '../../base/boolean-kernel';
import { Geometry } from '../ifc/geometry/products';
import { changeWall, drawWalls } from '../walls/wall-ops';
import { changeOpening } from '../walls/openings/opening-ops';
import { readOpenings } from '../walls/openings/opening-records';
import { readWalls } from '../walls/wall-model';
import type { Operation, OpResult } from '../write/operation';
import { guid, openIfc, savedText } from '../write/sample-model';
import { ModelWriter } from '../write/writer';
import { readFamilyElements, standing } from './family-elements';
import { familyFile, familyLibrary, readFamilyLibrary } from './family-files';
import {
  duplicateFamily, importFamilies, importSizes, moveFamilyElement, newFamily, newSize, placeFamilies, placeFamily, placeFamilyOpening, rehostFamilyElements, removeFamily, renameFamily, resizeFamilyElements, saveFamily, setFamilyInstance, setFamilySize,
} from './family-ops';
import { familyFor, familyGroups, sizesOf } from './family-store';
import { guessFamily } from './foreign';
import { readHost } from './hosts';
import { starterRecipe } from './starters';

/**
 * Replaced before each test, and once more inside the library test, so nothing should keep an
 * older building's writer or ids across that.
 */
let house: SampleBuilding;
const run = <R extends OpResult>(operation: Operation<R>) => house.editor.modelChange(operation, { label: 'x' });
const text = () => savedText({ api: house.editor.api, mid: house.editor.mid! });
/**
 * Unwraps an edit of a recipe. A refused edit throws with its error, so the test stops there and
 * not at a later, puzzling mismatch.
 */
const done = (result: EditResult): FamilyRecipe => {
  if (!result.ok) throw new Error(JSON.stringify(result.error));
  return result.fam;
};

/// The box that is drawn of an element in the model, in mm.
function boxOf(id: number, from: SampleBuilding = house): number[] {
  const points = from.w().trianglesOf(id);
  // The points are one flat row of x, y, z, so axis 1 takes the indices 1, 4, 7 and so on.
  const along = (axis: number) => points.filter((_, i) => i % 3 === axis);
  // `pick` is wrapped because reduce also passes an index and the array, which would turn Math.min
  // into NaN. The `|| 0` turns -0 into 0, since toEqual tells the two apart.
  const most = (values: number[], pick: (a: number, b: number) => number) => Math.round(values.reduce((a, b) => pick(a, b))) || 0;
  return [0, 1, 2].map((axis) => most(along(axis), Math.min)).concat([0, 1, 2].map((axis) => most(along(axis), Math.max)));
}
const volumeOf = (id: number): number => {
  // Made anew at each call, so that it measures the model as it is after the latest change.
  const geo = new Geometry(house.editor.api.file(house.editor.mid!));
  return geo.pieces(id).reduce((sum, piece) => sum + geo.mesh(piece.geomId)!.volume, 0) / 1e6; // litres
};

// The boolean kernel is set once for the whole file, before the first building is opened.
beforeAll(async () => setBooleanKernel(await loadBooleanKernel()));
beforeEach(async () => {
  house = await openBuilding([0, 3000]);
});

test('a placed family takes the new shape of its recipe, through saving and reopening', async () => {
  const { key } = run(newFamily({ name: 'Bench', category: 'furniture' }));
  const before = text();
  const { id } = run(placeFamily({ storey: guid('level1'), family: key, x: 1000, y: 2000, rot: 90 }));
  // Unturned, the bench is 600 wide about its point and reaches 600 to the +y side. Turned by 90
  // degrees it reaches to -x instead: x from 1000 - 600 to 1000, y from 2000 - 300 to 2000 + 300,
  // and z from the storey at 3000 up by 750.
  expect(boxOf(id!)).toEqual([400, 1700, 3000, 1000, 2300, 3750]);

  // twice as long, with a back
  let recipe = done(addSolid(familyFor(house.w(), key)!, 'box'));
  recipe = done(setSolidField(recipe, 's2', 4, '50'));
  recipe = done(setSolidField(recipe, 's2', 5, 'Height + 200'));
  run(saveFamily(recipe));
  // The element was not touched itself, yet its top rises: 'Height + 200' is 750 + 200 = 950, so
  // it ends at 3950.
  expect(boxOf(id!)).toEqual([400, 1700, 3000, 1000, 2300, 3950]);

  const api = await openIfc('', 'IFC4');
  const mid = api.api.OpenModel(new TextEncoder().encode(text()));
  // A second model read from the saved text, so the checks below can't lean on anything the editor
  // still remembers.
  const again = new ModelWriter(null, api.api, mid);
  const [element] = readFamilyElements(again);
  expect(element).toMatchObject({ family: key, x: 1000, y: 2000, rot: 90, values: { Width: 600 } });
  const reopened = { ...house, w: () => again };
  expect(boxOf(element.id, reopened)).toEqual([400, 1700, 3000, 1000, 2300, 3950]);

  // Two undos take back the save and the placing. `before` was taken after the family was made, so
  // the text must match it exactly.
  house.editor.undo();
  house.editor.undo();
  expect(text()).toBe(before);
  // Redo brings the placing back with the guid it had in the saved file, so references to the
  // element survive.
  house.editor.redo();
  expect(readFamilyElements(house.w()).map((each) => each.guid)).toEqual([element.guid]);
});

test('many elements of a size share one type and its shape', () => {
  const { key } = run(newFamily({ name: 'Stool', category: 'furniture' }));
  run(placeFamilies([0, 1, 2].map((i) => ({ storey: guid('level0'), family: key, x: i * 1000, y: 0 }))));
  expect(text().match(/IFCFURNITURETYPE\(/g)).toHaveLength(1);
  expect(text().match(/IFCEXTRUDEDAREASOLID\(/g)).toHaveLength(1);
  const guids = readFamilyElements(house.w()).map((each) => each.guid);

  // The three get a new size, 900 × 750, and the old one stays in the family though nothing uses
  // it for the moment.
  run(resizeFamilyElements(guids, { Width: 900 }));
  expect(readFamilyElements(house.w()).map(({ id }) => boxOf(id)[3] - boxOf(id)[0])).toEqual([900, 900, 900]);
  expect(sizesOf(house.w(), key).map(({ name }) => name)).toEqual(['600 × 750', '900 × 750']);
  const [small] = sizesOf(house.w(), key);
  // Two of the three go back to the first size, which leaves one at 900.
  run(setFamilySize(guids.slice(1), small.guid));
  expect(readFamilyElements(house.w()).map(({ size }) => size).sort()).toEqual(['600 × 750', '600 × 750', '900 × 750']);
  expect(() => run(removeFamily(key))).toThrow('fam.err.inuse');
});

test('a desk that is resized with a chair stays a desk', () => {
  const [chair, desk] = ['Chair', 'Desk'].map((name) => run(newFamily({ name, category: 'furniture' })).key);
  run(placeFamilies([chair, desk].map((family) => ({ storey: guid('level0'), family, x: 0, y: 0 }))));
  const guids = readFamilyElements(house.w()).map((each) => each.guid);
  run(resizeFamilyElements(guids, { Width: 1600 }));
  // Both guids were given, but only the chair, which comes first, takes 1600. The desk keeps its
  // own family and its width of 600.
  expect(readFamilyElements(house.w()).map(({ family, values }) => [family, values.Width])).toEqual([[chair, 1600], [desk, 600]]);
});

test('a thing stands on the floor under it and remembers it when it moves', () => {
  const storey = guid('level0');
  run(placeDrawnFloor({ storey, points: [[0, 0], [4000, 0], [4000, 4000], [0, 4000]], thickness: 200, offset: 150 }));
  const { key } = run(newFamily({ name: 'Shelf', category: 'furniture' }));
  run(placeFamily({ storey, family: key, x: 1000, y: 1000 }));
  const [on] = readFamilyElements(house.w());
  // The floor's top lies at its offset of 150. `u` is counted from the middle of the 4000 wide
  // floor: 1000 - 2000 = -1000, and after the move 3000 - 2000 = 1000.
  expect([on.z, on.host?.kind, on.host?.local.u]).toEqual([150, 'floor', -1000]);
  run(moveFamilyElement(on.guid, { x: 3000 }));
  const [moved] = readFamilyElements(house.w());
  expect([moved.x, moved.y, moved.z, moved.host?.local.u]).toEqual([3000, 1000, 150, 1000]);
});

test('a lamp hangs by its top, from a ceiling or from the storey above', () => {
  const storey = guid('level0');
  const { keys: [key] } = run(importFamilies([starterRecipe('starter-pendant')]));
  const tops = () => readFamilyElements(house.w()).map(({ id }) => boxOf(id)[5]);
  run(placeFamily({ storey, family: key, x: 1000, y: 1000 }));
  expect(tops()).toEqual([3000]);
  run(placeCeiling({ storey, mode: 'outline', points: [[0, 0], [4000, 0], [4000, 4000], [0, 4000]], height: 2500 } as Parameters<typeof placeCeiling>[0]));
  // The new lamp finds the ceiling at 2500, while the first, placed before there was one, stays at
  // 3000.
  run(placeFamily({ storey, family: key, x: 2000, y: 1000 }));
  expect(tops().sort()).toEqual([2500, 3000]);
});

test('windows of a family fill their openings, at three sizes that change at once', () => {
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', topLevel: guid('level1'), segs: [{ a: [0, 0], b: [9000, 0] }] }));
  const [{ guid: wall }] = readWalls(house.w());
  const { key } = run(newFamily({ name: 'Porthole', category: 'window' }));
  const widths = [600, 900, 1200];
  // The offsets are 1000, 3500 and 6000, so the openings don't overlap. The second runs from 3500
  // to 3500 + 900 = 4400, and from its sill at 900 up to 1900.
  widths.forEach((Width, i) => run(placeFamilyOpening({ family: key, values: { Width, Height: 1000 }, wall, offset: 1000 + i * 2500, sill: 900 })));
  const windows = () => readOpenings(house.w());
  expect(windows().map(({ width, family, sizeName }) => [width, family, sizeName])).toEqual(widths.map((width) => [width, key, `${width} × 1000`]));
  expect(boxOf(windows()[1].id)).toEqual([3500, -20, 900, 4400, 20, 1900]);

  // a frame on both sides of the wall, however thick it is
  let recipe = done(addSolid(familyFor(house.w(), key)!, 'box'));
  recipe = done(setSolidField(recipe, 's2', 3, '60'));
  run(saveFamily(recipe));
  // Index 1 is the least y. The wall runs along y = 0, so its face lies at half the thickness:
  // -100 for 200 and, after the change of type, -150 for 300.
  expect(windows().map(({ id }) => boxOf(id).slice(1, 2))).toEqual([[-100], [-100], [-100]]);
  run(changeWall(wall, { typeKey: 'generic-300' }));
  expect(windows().map(({ id }) => boxOf(id).slice(1, 2))).toEqual([[-150], [-150], [-150]]);
  // The pane gives 600 × 40 × 1000 = 24 litres and the frame, as deep as the wall, 60 × 300 × 1000
  // = 18, together 42.
  expect(volumeOf(windows()[0].id)).toBeCloseTo((600 * 40 * 1000 + 60 * 300 * 1000) / 1e6, 1);

  // made wider by its grips, a window is another size; turned, it is mirrored
  run(changeOpening(windows()[0].guid, { width: 700, hand: 'b' }));
  const wide = windows().find(({ width }) => width === 700)!;
  expect([wide.sizeName, wide.values]).toEqual(['700 × 1000', { Width: 700, Height: 1000 }]);
  // Mirroring reverses the winding of faces, and a volume summed over such faces comes out
  // negative unless their order is turned back.
  expect(volumeOf(wide.id)).toBeGreaterThan(0);
  expect(boxOf(wide.id).slice(0, 4)).toEqual([1000, -150, 900, 1700]);
});

test('parameters of single elements, new names and new keys reach what is placed', () => {
  let { key } = run(newFamily({ name: 'Lamp', category: 'furniture' }));
  let recipe = familyFor(house.w(), key)!;
  // With `instance` set, Height belongs to the single element and no longer to the size, so the
  // next change reaches one lamp and leaves the other at 750.
  recipe = { ...recipe, params: recipe.params.map((param) => (param.key === 'Height' ? { ...param, instance: true } : param)) };
  run(saveFamily(recipe));
  run(placeFamilies([0, 1].map((i) => ({ storey: guid('level0'), family: key, x: i * 1000, y: 0 }))));
  const elements = () => readFamilyElements(house.w());
  run(setFamilyInstance([elements()[0].guid], { Height: 1500 }));
  expect(elements().map(({ id }) => boxOf(id)[5])).toEqual([1500, 750]);

  run(resizeFamilyElements([elements()[1].guid], { Width: 800 }));
  // The pair in `renamed` ties the old key to the new one, so the stored widths 600 and 800 are
  // found again under Wide.
  run(saveFamily(done(renameParam(familyFor(house.w(), key)!, 'Width', 'Wide')), { renamed: [['Width', 'Wide']] }));
  expect(elements().map(({ values }) => values.Wide).sort()).toEqual([600, 800]);
  run(renameFamily(key, 'Torch'));
  const w = house.w();
  expect(elements().map(({ id }) => [w.read.str(w.read.a(id, 'Name')), w.read.str(w.read.a(w.typeOf(id)!, 'Name'))?.split(' ')[0]])).toEqual([['Torch', 'Torch'], ['Torch', 'Torch']]);
  // The parentheses are needed because a statement that starts with a brace is read as a block.
  // From here `key` means the copy.
  ({ key } = run(duplicateFamily(key)));
  house.editor.undo();
  house.editor.redo();
  // After undo and redo the copy still has the key that the operation first gave, and it has
  // brought both sizes along.
  expect([...familyGroups(house.w()).keys()].at(-1)).toBe(key);
  expect(sizesOf(house.w(), key)).toHaveLength(2);
});

test('a size that cannot be built refuses the whole change', () => {
  const { key } = run(newFamily({ name: 'Box', category: 'furniture' }));
  run(newSize(key, { values: { Width: 100 } }));
  const before = text();
  const recipe = familyFor(house.w(), key)!;
  // At Width 100 the condition 'Width > 200' is false for every solid, so that size would have no
  // shape, and the save is refused for all sizes.
  expect(() => run(saveFamily({ ...recipe, solids: recipe.solids.map((solid) => ({ ...solid, visible: 'Width > 200' })) }))).toThrow('fam.err.atsize');
  expect(() => run(newSize(key, { values: { Width: 100 } }))).toThrow('fam.err.samesize');
  // Row A is fine and row B is not a number. The unchanged text below shows that A wasn't added
  // either.
  expect(() => run(importSizes(key, 'Name,Width\nA,400\nB,wide\n'))).toThrow('fam.err.csv');
  expect(text()).toBe(before);
  expect(run(importSizes(key, 'Name,Width\nA,400\nB,100\n'))).toMatchObject({ added: 1, skipped: 1 });
});

test('a library file brings its families into another model, each once, and no ring of them', async () => {
  const [leg, table, room] = ['Leg', 'Table', 'Set'].map((name) => run(newFamily({ name, category: 'furniture' })).key);
  // Nests one family in another, 1000 higher. Saving replaces all parts, so the outer family has
  // exactly this one.
  const inside = (outer: string, inner: string) => {
    const recipe = familyFor(house.w(), outer)!;
    return saveFamily({ ...recipe, parts: [{ id: 'p1', family: inner, at: ['0', '0', '1000'] }] });
  };
  run(inside(table, leg));
  run(inside(room, table));
  // What a file brings along is listed innermost first, so the leg is there before the table that
  // uses it.
  expect(familyFile(house.w(), room)!.uses?.map(({ key }) => key)).toEqual([leg, table]);
  // The leg in the set would close the ring of leg, set, table and leg again.
  expect(() => run(inside(leg, room))).toThrow('fam.err.nestcycle');
  run(addHotspotTo(table));

  const read = readFamilyLibrary(JSON.parse(JSON.stringify(familyLibrary(house.w(), 'Mine'))));
  // Just the set is listed, since the leg and the table travel inside it as what it uses.
  expect(read.ok && read.list.map(({ key }) => key)).toEqual([room]);
  house = await openBuilding([0], { unit: '$' });
  run(importFamilies(read.ok ? read.list : []));
  const { id } = run(placeFamily({ storey: guid('level0'), family: room, x: 0, y: 0 }));
  // The leg stands in the table at 1000 and the table in the set at 1000, so its top is at 2000 +
  // 750 = 2750.
  expect(boxOf(id!)).toEqual([-300, 0, 0, 300, 600, 2750]);
  expect(run(importFamilies(read.ok ? read.list : [])).keys).not.toContain(room);
  expect(readFamilyLibrary({ format: 'orvane-family-library', families: [[]] })).toEqual({ ok: false, key: 'fam.err.notfamily' });

  // A function declaration is hoisted, so the call further up can use it.
  function addHotspotTo(key: string) {
    return saveFamily(done(addHotspot(familyFor(house.w(), key)!)));
  }
});

test('what hangs on a wall goes with it, stays where the wall only grows, and keeps to its face', () => {
  run(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', topLevel: guid('level1'), segs: [{ a: [0, 0], b: [6000, 0] }] }));
  const { key } = run(newFamily({ name: 'Board', category: 'wallpiece' }));
  const [{ guid: wall, t }] = readWalls(house.w());
  const { id } = run(placeFamily({ storey: guid('level0'), family: key, x: 2000, y: 400, rot: 0 }));
  const at = () => {
    const { x, y, z } = standing(house.w(), id!)!;
    return [x, y, z].map(Math.round);
  };
  // Placed 400 beside the wall's axis, the board is drawn to the face at half the thickness.
  expect(at()).toEqual([2000, t / 2, 1000]);
  run(moveElements([{ guid: wall, dx: 0, dy: 1000 }]));
  expect(at()).toEqual([2000, 1000 + t / 2, 1000]);
  run(changeWall(wall, { a: [-1000, 1000] }));
  // The wall's start moves to -1000, which would shift the board if it were held by its distance
  // from the start; it has to stay at 2000.
  expect(at()).toEqual([2000, 1000 + t / 2, 1000]);
  run(changeWall(wall, { typeKey: 'generic-300' }));
  expect(at()).toEqual([2000, 1150, 1000]);
  // Wall and board are both in the list, and the board must still move once: 2500, not 3000.
  run(moveElements([{ guid: wall, dx: 500, dy: 0 }, { guid: house.w().guidOf(id!)!, dx: 500, dy: 0 }]));
  expect(at()).toEqual([2500, 1150, 1000]);
});

// Each row gives a type name, the names of its elements, the family name expected and what it was
// told by. Without a colon to split at, the numbers give way to dots: "Table 1200 x 800" becomes
// "Table … x …".
test.each([
  ['Desk: 1600', ['Desk: 1600:12', 'Desk: 1800:13'], 'Desk', 'occurrence'],
  ['Chair:Oak', ['a', 'b'], 'Chair', 'type'],
  ['Table 1200 x 800', ['Table', 'Other: 1'], 'Table … x …', 'numbers'],
])('%s of another program is told by its names', (type, elements, name, how) => {
  expect(guessFamily('IfcFurniture', type, elements)).toMatchObject({ name, how });
});

test('things hang on an upright reference plane, and lie on a level one', () => {
  run(addRefPlane({ storey: guid('level0'), frame: { o: [0, 3000, 0], n: [0, 1, 0], x: [1, 0, 0] }, length: 4000 }));
  run(addRefPlane({ storey: guid('level0'), frame: { o: [0, 0, 700], n: [0, 0, 1], x: [1, 0, 0] }, length: 2000, height: 2000 }));
  const { key } = run(newFamily({ name: 'Board', category: 'wallpiece' }));
  const board = run(placeFamily({ storey: guid('level0'), family: key, x: 2000, y: 2800 }));
  // The board is placed at y 2800 and drawn 200 over to the upright plane at 3000.
  expect([standing(house.w(), board.id!), readHost(house.w(), board.id!)]).toMatchObject([{ x: 2000, y: 3000, z: 1000 }, { kind: 'reference', mode: 'vertical' }]);
  const chair = run(newFamily({ name: 'Chair', category: 'furniture' })).key;
  const seat = run(placeFamily({ storey: guid('level0'), family: chair, x: 500, y: 500 }));
  // The level plane covers the chair's point, so the chair stands at 700 and not on the storey at
  // 0.
  expect(standing(house.w(), seat.id!)!.z).toBe(700);
  // both to other places, with what lies between them
  run(rehostFamilyElements([board.id!, seat.id!].map((id) => house.w().guidOf(id)!), { mode: 'level', point: [0, 0] }));
  // The first element lands on the given point and the second keeps its distance from it: 500 -
  // 2000 = -1500 and 500 - 3000 = -2500.
  expect([board, seat].map(({ id }) => standing(house.w(), id!)).map((at) => [at!.x, at!.y])).toEqual([[0, 0], [-1500, -2500]]);
});
