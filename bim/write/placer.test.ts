/*
 * Tries out placing, copying, swapping and undoing library items on a small house model, then the
 * choice of class, the reading of storeys and walls, and the frame functions. `beforeEach` opens
 * the house afresh, so `model` and `original` hold for one test, and a test that needs another
 * schema or more lines calls `open` again. Each `writer()` is a new one on the same open model, so
 * what it reads back comes from the lines and not from an earlier writer's memory.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { schemaFor } from '../ifc/schema';
import { undoJournal } from './journal';
import { classesFor } from './item-classes';
import { boxMesh, connectedParts, fromViewer, isClosed, libraryFrame, orientedBox, snapToWall, toViewer } from './item-frames';
import { baseItem, type LibraryItem } from './library-item';
import { PSETS, typeFrame, type PlaceOptions } from './placer';
import { HOUSE, openIfc, savedText, type Opened } from './sample-model';
import { ModelWriter } from './writer';

let model: Opened;
let original: string;
const writer = () => new ModelWriter(null, model.api, model.mid);
const text = () => savedText(model);
/**
 * The equals sign and the bracket pin the whole class name: IFCBUILDINGELEMENTPROXY does not count
 * IFCBUILDINGELEMENTPROXYTYPE.
 */
const count = (className: string) => text().split(`=${className}(`).length - 1;

async function open(data = HOUSE, schema = 'IFC4') {
  model = await openIfc(data, schema);
  original = text();
}
beforeEach(() => open());

/**
 * `changes` replaces whole fields, so `{ uuid: undefined }` takes the uuid away.
 */
const chair = (changes: Partial<LibraryItem> = {}): LibraryItem => ({
  ...baseItem('Chair'),
  uuid: 'u1',
  version: 3,
  plan: { layers: [], entities: [{ type: 'poly', pts: [[0, 0], [400, 0], [400, -500]], closed: true }] },
  body: { type: 'box', x: 0, y: -500, z: 0, w: 400, d: 500, h: 900 },
  params: { width: 400, height: 900, weight_kg: 5, elec: { volts: '230' } },
  source_attrs: { TAG: 'A1' },
  ...changes,
});
const at: PlaceOptions = { storey: 12, x: 1000, y: 2000, z: 100, rot: 30, itemNumber: '4', quantity: 2, notes: 'by the wall' };

describe('placing', () => {
  test('an item is placed whole, found again, and undone without a trace', () => {
    const { id, cls, typeCreated, journal } = writer().place(chair(), { ...at, library: 'file', sha256: 'abc' });
    expect([cls.occ, typeCreated]).toEqual(['IFCFURNISHINGELEMENT', true]);
    const [placed] = writer().placements();
    expect(placed).toMatchObject({ id, name: 'Chair', storey: 12, itemNumber: '4', quantity: 2, notes: 'by the wall', uuid: 'u1', version: 3, sha256: 'abc' });
    expect([placed.x, placed.y, placed.z, placed.rot]).toEqual([1000, 2000, 100, 30]);
    // Lengths are in file units: 400 mm at 1000 mm to the unit is 0.4. The key `volts` under
    // `elec` becomes `ElecVolts`.
    expect(placed.equipment).toMatchObject({ Width: 0.4, ElecVolts: '230', WeightKg: 5 });
    expect(writer().nextItemNumber()).toBe('5');
    expect(writer().libraryCredits()).toMatchObject([{ uuid: 'u1', version: 3 }]);
    // `tags` counts placements while `qty` adds up their quantities, so one placement of two gives
    // 1 and 2.
    expect(writer().schedule()).toMatchObject({ tags: 1, rows: [{ no: '4', qty: 2, elecText: '230', sheets: ['storey:12'], places: [{ id }] }] });
    undoJournal(model.api, model.mid, journal);
    expect(text()).toBe(original);
    expect(writer().schedule()).toBeNull();
  });

  test('the same item, version and variant share one type and its maps', () => {
    const variants = { rows: [{ id: 'wide', body: { type: 'box' as const, x: 0, y: 0, w: 900, d: 500, h: 900 } }] };
    const items = [chair(), chair(), chair({ version: 4 }), chair({ variants })];
    const types = items.map((item, i) => writer().place(item, { ...at, variant: i === 3 ? { id: 'wide' } : null }).typeId);
    // The keys are u1@3 twice, u1@4 and u1@3#wide, which makes three types.
    expect(new Set(types).size).toBe(3);
    expect(types[0]).toBe(types[1]);
    // an item from a file is known by its digest
    const fromFile = chair({ uuid: undefined });
    // The clone is another object with equal content, so the match cannot rest on identity.
    expect(writer().place(fromFile, at).typeId).toBe(writer().place(structuredClone(fromFile), at).typeId);
  });

  test('a failure half-way leaves the model as it was', () => {
    // The type and its maps are written before the storey is looked up, so the refusal comes when
    // there are already lines to take back.
    expect(() => writer().place(chair(), { ...at, storey: 999 })).toThrow('place.err.nolevel');
    expect(text()).toBe(original);
  });

  test('a copy has the type and data of its source, and a place of its own', () => {
    const first = writer().place(chair(), at);
    const second = writer().placeLike(first.id, { storey: 12, x: 0, y: 0, itemNumber: '5' });
    // Placements come in rising id order, which puts the source before its copy.
    const [a, b] = writer().placements();
    expect([b.id, b.itemNumber, b.uuid, b.equipment]).toEqual([second.id, '5', a.uuid, a.equipment]);
    expect(writer().typeOf(second.id)).toBe(first.typeId);
    expect(b.guid).not.toBe(a.guid);
  });

  test('a swap keeps place, number and GlobalId, and changes class, shape and data', () => {
    const { id } = writer().place(chair(), at);
    const before = writer().placements()[0];
    const table = chair({ name: 'Table', uuid: 'u2', ifc: { class: 'IfcFurniture', predefined: 'TABLE' }, source_attrs: {} });
    const swapped = writer().swap(id, table);
    const [after] = writer().placements();
    expect(swapped).toMatchObject({ classChanged: { from: 'IfcFurnishingElement', to: 'IfcFurniture' }, purchase: 'none' });
    // The name follows the new item because the old one equalled ObjectType; a name given by a
    // person would stay. `sha256` is taken from `after` itself and so is not compared.
    expect(after).toMatchObject({ ...before, name: 'Table', uuid: 'u2', sha256: after.sha256, equipment: { ...before.equipment, Name: 'Table' } });
    // The table has no source attributes, so no such set is written, and the chair's must be gone.
    expect([writer().typeOf(id), Object.keys(writer().psetsOf(id)).includes(PSETS.source)]).toEqual([swapped.typeId, false]);
    expect(text()).toContain('.TABLE.');
    undoJournal(model.api, model.mid, swapped.journal);
    expect(writer().placements()[0]).toEqual(before);
  });

  test('a library door keeps its frame on its type', () => {
    const w = writer();
    const door = chair({ ifc: { class: 'IfcDoor' }, body: { type: 'box', x: 10, y: 0, z: 0, w: 100, d: 900, h: 2100 } });
    // `typeFor` opens no change of its own, unlike `place`, so it is called inside `run`.
    const { id } = w.run(() => w.typeFor(door, { stretch: ['z', 'x'] }));
    // The longer side, 900, becomes the width, hence the quarter turn. The 60 is the middle of the
    // thickness, 10 + 100 / 2, and the axes come back in x, y, z order.
    expect(typeFrame(w, id)).toEqual({ turn: 90, dx: 0, dy: 60, dz: 0, width: 900, depth: 100, height: 2100, stretch: ['x', 'z'] });
    expect(w.typePsets(id)[PSETS.library].props.ItemUuid.value).toBe('u1');
    expect(typeFrame(w, 30)).toBeNull();
  });

  test('meshes are written as each schema has them', async () => {
    const body = boxMesh({ x: 0, y: 0, z: 0, w: 100, d: 100, h: 100 });
    writer().place(chair({ body }), at);
    // Corners count from 1 in the file, so the triangle 0, 2, 1 is written as (1,3,2), after the
    // flag for a closed mesh.
    expect([count('IFCTRIANGULATEDFACESET'), text().includes(',.T.,((1,3,2)')]).toEqual([1, true]);
    await open(HOUSE.replace("'Brick',$,$", "'Brick'").replace('(#36,$)', '(#36)'), 'IFC2X3');
    writer().place(chair({ body, ifc: { class: 'IfcBoiler' } }), at);
    // Without its first triangle the mesh has a hole, so it becomes a surface model instead of a
    // Brep. The new uuid gives it a type key apart from the boiler's.
    writer().place(chair({ uuid: 'u3', body: { ...body, indices: body.indices.slice(3) } }), at);
    expect([count('IFCFACETEDBREP'), count('IFCSHELLBASEDSURFACEMODEL'), count('IFCBUILDINGELEMENTPROXY')]).toEqual([1, 1, 1]);
  });
});

// A class that the schema lacks, or that cannot stand as a placed element, falls back to the
// proxy; `requested` still tells what was asked for.
test.each([
  ['IfcBoiler', 'IFC4', 'IFCBOILER', 'IFCBOILERTYPE'],
  ['IfcBoiler', 'IFC2X3', 'IFCBUILDINGELEMENTPROXY', 'IFCBUILDINGELEMENTPROXYTYPE'],
  ['IfcAnnotation', 'IFC4', 'IFCBUILDINGELEMENTPROXY', 'IFCBUILDINGELEMENTPROXYTYPE'],
  ['IfcBuildingElement', 'IFC4', 'IFCBUILDINGELEMENTPROXY', 'IFCBUILDINGELEMENTPROXYTYPE'],
  ['IfcFlowTerminal', 'IFC4', 'IFCSANITARYTERMINAL', 'IFCSANITARYTERMINALTYPE'],
  ['IfcDoor', 'IFC2X3', 'IFCDOOR', 'IFCDOORSTYLE'],
  [undefined, 'IFC4X3_ADD2', 'IFCBUILDINGELEMENTPROXY', 'IFCBUILDINGELEMENTPROXYTYPE'],
])('%s in %s is written as %s', (cls, schema, occ, type) => {
  expect(classesFor({ ifc: { class: cls }, category: 'a/b' }, schema, schemaFor(schema))).toMatchObject({ occ, type, requested: cls ?? null });
});

test('storeys are listed from the lowest up, in millimetres', async () => {
  // The cellar's placement, at -3, wins over its Elevation of 0. Storey 64 has no placement, so
  // its Elevation of 3 counts, and no name, so it gets the text with its id.
  await open(`${HOUSE}
    #60=IFCCARTESIANPOINT((0.,0.,-3.));
    #61=IFCAXIS2PLACEMENT3D(#60,$,$);
    #62=IFCLOCALPLACEMENT($,#61);
    #63=IFCBUILDINGSTOREY('0000000000000000000063',$,$,$,$,#62,$,'Cellar',.ELEMENT.,0.);
    #64=IFCBUILDINGSTOREY('0000000000000000000064',$,$,$,$,$,$,$,.ELEMENT.,3.);`);
  expect(writer().info()).toMatchObject({
    unitMm: 1000,
    storeys: [{ id: 63, name: 'Cellar', elevation: -3000 }, { id: 12, name: 'Ground', elevation: 0 }, { id: 64, name: 'Storey 64', elevation: 3000 }],
  });
});

test('walls show their faces and their main direction', async () => {
  const w = writer();
  w.run(() => w.movePlacement(28, 0, 0, 0, 30));
  w.run(() => w.setShape(30, [w.rep('body', 'Body', 'SweptSolid', [w.box(0, 0, 0, 9000, 200, 3000)])]));
  const faces = w.wallFaces(12);
  const long = faces.filter(({ a, b }) => Math.round(Math.hypot(b[0] - a[0], b[1] - a[1])) === 9000);
  // The ends of the wall, 200 mm long, fall under the 500 mm limit for faces.
  expect(long).toHaveLength(2);
  // away from the wall: the two faces look in opposite directions
  expect(long[0].n[0] + long[1].n[0]).toBeCloseTo(0);
  // Angles are taken modulo 90, so faces running at 30 and at -150 degrees add to the same bin.
  expect(w.planRotation(12)).toBe(30);
  expect(w.planRotation(999)).toBe(0);
});

describe('frames', () => {
  test('an item stands with its back against the nearest face in front of it', () => {
    const face = { a: [0, 0], b: [4000, 0], n: [0, -1] } as const;
    const faces = [{ a: [...face.a], b: [...face.b], n: [...face.n] }] as Parameters<typeof snapToWall>[2];
    const item = chair({ plan: { layers: [], entities: [] }, body: { type: 'box', x: 0, y: -500, w: 400, d: 450, h: 1 } });
    // The box spans y from -500 to -50. Its back reaches the face at y = 0 only when the origin
    // moves to 50.
    expect(snapToWall([1000, -700], item, faces)).toMatchObject({ x: 1000, y: 50, rot: 0, distance: 700 });
    // The face looks towards negative y, so a point at y = 100 is behind it.
    expect(snapToWall([1000, 100], item, faces)).toBeNull();
  });

  test('boxes, frames and closed meshes', () => {
    expect(libraryFrame({ type: 'box', x: 0, y: 0, w: 100, d: 900, h: 2000 })).toMatchObject({ turn: 90, width: 900, depth: 100 });
    expect(libraryFrame(null)).toBeNull();
    const line = orientedBox([0, 0, 0, 1000, 1000, 5], 45);
    expect([line?.x, line?.y, line?.box.y1].map((value) => Math.round(value ?? 0))).toEqual([500, 500, 1]);
    const { indices } = boxMesh({ x: 0, y: 0, w: 1, d: 1, h: 1 });
    // One missing triangle opens the mesh, and an empty mesh does not count as closed.
    expect([isClosed(indices), isClosed(indices.slice(3)), isClosed([])]).toEqual([true, false, false]);
    // One shared corner is enough to connect: triangles 0 and 2 meet in corner 2, 1 and 3 in
    // corner 7. The result lists triangle positions, not corners.
    expect(connectedParts([[0, 1, 2], [5, 6, 7], [3, 4, 2], [7, 8, 9]])).toEqual([[0, 2], [1, 3]]);
  });

  test('points go to the 3D view and back', () => {
    const C = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 5, 6, 7, 1];
    // Millimetres become metres, (1, 2, 3), the axes turn to y-up, (1, 3, -2), and the matrix then
    // adds (5, 6, 7).
    expect(toViewer(C, [1000, 2000, 3000])).toEqual([6, 9, 5]);
    expect(fromViewer(C, [6, 9, 5])).toEqual([1000, 2000, 3000]);
  });
});
