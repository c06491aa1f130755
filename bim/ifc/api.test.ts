/*
 * Runs the engine interface against one small IFC4 text, opened anew for each test. The tests read
 * lines as objects, write them back and compare the saved data section, so that a loss in either
 * direction shows up as a difference in text. Others add broken shapes or units to the same text
 * and check that drawing goes on. The last two cover the coordination matrix and a model that
 * closes while its indexes are being built.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { IfcAPI } from './api';
import * as W from './engine';
import type { LineObject, ValueRecord } from './types';

/**
 * The lines cover values that are easily lost on the way through objects: an unknown logical, a
 * derived attribute, a typed list of references, a binary, and with #29 a line that refers to
 * itself. The highest id is 29, so new lines start at 30.
 */
const text = `ISO-10303-21;
HEADER;
FILE_DESCRIPTION((''),'2;1');
FILE_NAME('a.ifc','2020-01-01T00:00:00',('Ann'),(''),'pre','sys','');
FILE_SCHEMA(('IFC4'));
ENDSEC;
DATA;
#1=IFCPROJECT('p',$,'House',$,$,$,$,$,$);
#5=IFCBUILDINGSTOREY('s',$,'Ground',$,$,$,$,$,$,2.5);
#6=IFCRELAGGREGATES('a',$,$,$,#1,(#5));
#12=IFCWALL('w',$,'Wall 1',$,$,$,$,'W1',.STANDARD.);
#13=IFCRELCONTAINEDINSPATIALSTRUCTURE('c',$,$,$,(#12),#5);
#20=IFCPROPERTYSINGLEVALUE('Fire',$,IFCLABEL('REI'),$);
#21=IFCPROPERTYSINGLEVALUE('Maybe',$,IFCLOGICAL(.U.),$);
#22=IFCSIUNIT(*,.LENGTHUNIT.,.MILLI.,.METRE.);
#23=IFCRELDEFINESBYPROPERTIES('d',$,$,$,(#12),IFCPROPERTYSETDEFINITIONSET((#24,#25)));
#24=IFCPROPERTYSET('e',$,'A',$,(#20));
#25=IFCPROPERTYSET('f',$,'B',$,(#21));
#26=IFCBLOBTEXTURE(.T.,.F.,$,$,$,'PNG',"0FF");
#27=IFCAXIS2PLACEMENT3D(#28,$,$);
#28=IFCCARTESIANPOINT((1.,2.,3.));
#29=IFCSURFACEOFLINEAREXTRUSION(#29,$,$,5.);
ENDSEC;
END-ISO-10303-21;
`;

let api: IfcAPI;
let mid: number;
beforeEach(async () => {
  api = await new IfcAPI().Init({ booleanKernel: false });
  mid = api.OpenModel(new TextEncoder().encode(text));
});
/**
 * Only the data section is compared, so whatever saving does to the header doesn't count.
 */
const data = () => new TextDecoder().decode(api.file(mid).save()).split('DATA;\n')[1];

describe('lines', () => {
  it('come with their attributes by name', () => {
    const wall = api.GetLine(mid, 12)!;
    expect(wall.constructor.name).toBe('IfcWall');
    expect(wall.type).toBe(W.IFCWALL);
    expect(Object.keys(wall)).toEqual(['expressID', 'type', 'GlobalId', 'OwnerHistory', 'Name', 'Description', 'ObjectType', 'ObjectPlacement', 'Representation', 'Tag', 'PredefinedType']);
    expect(wall.Name).toEqual({ type: W.STRING, name: 'IFCLABEL', value: 'Wall 1' });
    expect(wall.PredefinedType).toEqual({ type: W.ENUM, value: 'STANDARD' });
    expect(api.GetLine(mid, 99)).toBeNull();
  });

  it('write back exactly what was read', () => {
    const before = data();
    // The lines are read without flattening, so references come as handles and each line is
    // written on its own.
    for (const id of api.file(mid).ids()) api.WriteLine(mid, api.GetLine(mid, id)!);
    expect(data()).toBe(before);
  });

  it('flatten into the lines they refer to, cycles included', () => {
    const placement = api.GetLine(mid, 27, true)!;
    expect((placement.Location as LineObject).Coordinates).toHaveLength(3);
    const loop = api.GetLine(mid, 29, true)!;
    // The same object, not a copy: the reader remembers a line before it reads its attributes.
    expect(loop.SweptCurve).toBe(loop);
  });

  it('take new lines nested in them, the outer with the lower id', () => {
    const value = api.CreateIfcType(mid, W.IFCLABEL, 'x');
    const set = api.CreateIfcEntity(mid, W.IFCPROPERTYSET, 'g', null, 'New', null, [api.CreateIfcEntity(mid, W.IFCPROPERTYSINGLEVALUE, 'P', null, value)]);
    expect(api.WriteLine(mid, set)).toBe(30);
    expect(data()).toContain("#30=IFCPROPERTYSET('g',$,'New',$,(#31));\n#31=IFCPROPERTYSINGLEVALUE('P',$,IFCLABEL('x'),$);\n");
  });

  it('leave nothing behind when a nested one cannot be written', () => {
    const before = data();
    // Neither the code nor the class name `Object` leads to an entity, so writing fails only once
    // the outer line has its id.
    const stranger = { expressID: -1, type: 5 } as LineObject;
    const set = api.CreateIfcEntity(mid, W.IFCPROPERTYSET, 'g', null, 'New', null, [stranger]);
    expect(() => api.WriteLine(mid, set)).toThrow('Cannot write a line of unknown type');
    // Back at -1 the object counts as new again and can be written later.
    expect(set.expressID).toBe(-1);
    const wall = api.GetLine(mid, 12)!;
    // The second case fails inside a line that the file already has, which must keep its old text
    // and not count as edited.
    wall.OwnerHistory = stranger;
    expect(() => api.WriteLine(mid, wall)).toThrow();
    expect(data()).toBe(before);
    expect(api.file(mid).edits.size).toBe(0);
  });
});

it('gives header lines, types by code and the spatial structure', async () => {
  const name = api.GetHeaderLine(mid, W.FILE_NAME)!;
  expect((name.arguments[1] as ValueRecord).value).toBe('2020-01-01T00:00:00');
  expect(api.GetHeaderLine(mid, 'FILE_POPULATION')).toBeNull();
  const walls = api.GetLineIDsWithType(mid, W.IFCELEMENT, true);
  expect([walls.size(), walls.get(0)]).toEqual([1, 12]);
  expect(await api.properties.getSpatialStructure(mid)).toEqual({
    expressID: 1,
    type: 'IFCPROJECT',
    children: [{ expressID: 5, type: 'IFCBUILDINGSTOREY', children: [{ expressID: 12, type: 'IFCWALL', children: [] }] }],
  });
});

it('draws the rest of a model in which one shape does not read', () => {
  // Wall 12 gets a shape whose list is malformed, wall 13 a sound one. The added #13 takes the id
  // of the containment relation, and the test expects the later line to count. The text
  // `ENDSEC;\nEND` occurs only at the end of the data, as the header's is followed by `DATA`.
  const shaped = text
    .replace("#12=IFCWALL('w',$,'Wall 1',$,$,$,$", "#12=IFCWALL('w',$,'Wall 1',$,$,$,#40")
    .replace('ENDSEC;\nEND', `#13=IFCWALL('v',$,$,$,$,$,#41,$,$);
#40=IFCPRODUCTDEFINITIONSHAPE($,$,(#42,);
#41=IFCPRODUCTDEFINITIONSHAPE($,$,(#42));
#42=IFCSHAPEREPRESENTATION($,'Body','CSG',(#43));
#43=IFCBLOCK(#44,1.,1.,1.);
#44=IFCAXIS2PLACEMENT3D(#28,$,$);
ENDSEC;\nEND`);
  const drawn: number[] = [];
  api.stream(api.OpenModel(new TextEncoder().encode(shaped)), null, (mesh) => drawn.push(mesh.expressID));
  expect(drawn).toEqual([13]);
});

it('draws a model whose units do not read, and says so', () => {
  const broken = text
    .replace('ENDSEC;\nEND', "#50=IFCUNITASSIGNMENT((#51));\n#51=IFCSIUNIT(*,.LENGTHUNIT$,.MILLI.,.METRE.);\n#13=IFCWALL('v',$,$,$,$,$,#41,$,$);\n#41=IFCPRODUCTDEFINITIONSHAPE($,$,(#42));\n#42=IFCSHAPEREPRESENTATION($,'Body','CSG',(#43));\n#43=IFCSPHERE(#44,1.);\n#44=IFCAXIS2PLACEMENT3D(#28,$,$);\nENDSEC;\nEND");
  const model = api.OpenModel(new TextEncoder().encode(broken));
  const drawn: number[] = [];
  api.stream(model, null, (mesh) => drawn.push(mesh.expressID));
  expect(drawn).toEqual([13]);
  expect(api.geometry(model).g.notes).toHaveLength(1);
});

it('keeps a given coordination matrix only when it is whole', () => {
  const file = api.file(mid);
  const matrix = Array.from({ length: 16 }, (_, i) => i);
  // A given matrix wins over `COORDINATE_TO_ORIGIN`, which would otherwise compute one.
  expect(api.GetCoordinationMatrix(api.AdoptModel(file, { COORDINATION_MATRIX: matrix, COORDINATE_TO_ORIGIN: true }))).toEqual(matrix);
  expect(api.GetCoordinationMatrix(api.AdoptModel(file, { COORDINATION_MATRIX: matrix.slice(1) }))[0]).toBe(1);
  // Sixteen entries, but one isn't finite: the matrix is dropped as a whole and the identity's
  // last entry, 1, comes back.
  expect(api.GetCoordinationMatrix(api.AdoptModel(file, { COORDINATION_MATRIX: [...matrix.slice(1), NaN] }))[15]).toBe(1);
});

it('stops preparing when the model closes', async () => {
  let turns = 0;
  // The model closes in the middle of a pause, so the work has to notice it after waiting and not
  // only before.
  const done = api.PrepareInverses(mid, { yieldFn: async () => void (++turns === 3 && api.CloseModel(mid)) });
  expect(await done).toBe(false);
});
