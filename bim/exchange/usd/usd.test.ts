/*
 * Checks the USD export from its small parts up to whole files. The first tests take single steps:
 * typing a property value, choosing a discipline, gathering the properties of an element with its
 * type, and naming materials by colour. The later ones load the sample house, run bimUsd on it,
 * read the written bytes back with readUsdc and compare the scene with the loaded model. Those
 * need the working directory at the root of the project, since the sample's path is relative.
 */
import { readFile } from 'node:fs/promises';
import { unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { UsdBuilder } from '../../../formats/usd/builder';
import { readUsdc } from '../../../formats/usd/read-usdc';
import { mul, translation } from '../../ifc/geometry/math';
import * as engine from '../../ifc/engine';
import { IfcFile } from '../../ifc/model';
import { schemaFor } from '../../ifc/schema';
import { IfcModel } from '../../model/ifc-model';
import { KEY_SPAN } from '../../model/types';
import { bimUsd, type UsdEntry } from './bim-usd';
import { disciplineOf } from './disciplines';
import { meshesOf, plainValue } from './exported';
import { colorLooks } from './looks';
import { ElementProperties } from './properties';
import { typed } from './typed';

/**
 * Factors from a file in millimetres to metres: a length of 2500 becomes 2.5, an area of 1e7
 * becomes 10.
 */
const MM = { length: 0.001, area: 1e-6, volume: 1e-9 };

// Each row holds a property and the attribute expected for it, where null means that none is
// written. A whole number stays an int only while it fits into 32 bits, so 5e9 becomes a double,
// as 3.5 does. Lists of lengths keep the file's numbers and therefore carry no unit.
test.each([
  [{ value: 2500, type: 'IFCLENGTHMEASURE' }, { type: 'double', value: 2.5, ifcType: 'IFCLENGTHMEASURE', unit: 'm' }],
  [{ value: 1e7, type: 'AREA' }, { type: 'double', value: 10, ifcType: 'AREA', unit: 'm2' }],
  [{ value: 3, type: 'IfcInteger' }, { type: 'int', value: 3, ifcType: 'IFCINTEGER' }],
  [{ value: 3.5, type: 'IFCINTEGER' }, { type: 'double', value: 3.5, ifcType: 'IFCINTEGER' }],
  [{ value: 5e9, type: 'IFCINTEGER' }, { type: 'double', value: 5e9, ifcType: 'IFCINTEGER' }],
  [{ value: 'UNKNOWN', type: 'IFCLOGICAL' }, null],
  [{ value: '.F.', type: 'IFCBOOLEAN' }, { type: 'bool', value: false, ifcType: 'IFCBOOLEAN' }],
  [{ value: 't', type: 'IFCLOGICAL' }, { type: 'bool', value: true, ifcType: 'IFCLOGICAL' }],
  [{ value: 'NEW', enumerated: true }, { type: 'token', value: 'NEW' }],
  [{ value: ['A', 2], enumerated: true }, { type: 'token[]', value: ['A', '2'] }],
  [{ value: [1, 2], type: 'IFCLENGTHMEASURE' }, { type: 'double[]', value: [1, 2], ifcType: 'IFCLENGTHMEASURE' }],
  [{ value: [] }, null],
  [{ value: '' }, null],
])('a property of %j', (property, attribute) => {
  expect(typed(property, MM)).toEqual(attribute);
});

// The class alone doesn't settle it: a slab is Structure as BASESLAB and Architecture as FLOOR,
// and a member changes sides in the same way between PURLIN and MULLION. A class that fits nowhere
// ends in Other.
test.each([
  ['IfcSpace', '', 'Spaces'],
  ['IfcSlab', 'BASESLAB', 'Structure'],
  ['IfcSlab', 'FLOOR', 'Architecture'],
  ['IfcMember', 'MULLION', 'Architecture'],
  ['IfcMember', 'PURLIN', 'Structure'],
  ['IfcWallStandardCase', '', 'Architecture'],
  ['IfcFurniture', '', 'Furnishing'],
  ['IfcDuctSegment', '', 'MEP'],
  ['IfcGeographicElement', 'TERRAIN', 'Site'],
  ['IfcBuildingElementProxy', '', 'Other'],
])('%s %s belongs to %s', (cls, type, discipline) => {
  expect(disciplineOf(schemaFor('IFC4'), cls, type)).toBe(discipline);
});

// The wall #5 has a property set and quantities of its own and gets another set of the same name
// from its type #6. The file declares units for length and area but none for volume.
test('properties of an element and its type, in a file of millimetres and square metres', () => {
  const file = new IfcFile(
    new TextEncoder().encode(`ISO-10303-21;
HEADER;
FILE_SCHEMA(('IFC4'));
ENDSEC;
DATA;
#1=IFCPROJECT('p',$,$,$,$,$,$,$,#2);
#2=IFCUNITASSIGNMENT((#3,#4));
#3=IFCSIUNIT(*,.LENGTHUNIT.,.MILLI.,.METRE.);
#4=IFCSIUNIT(*,.AREAUNIT.,$,.SQUARE_METRE.);
#5=IFCWALL('w',$,'Wall',$,$,$,$,$,$);
#6=IFCWALLTYPE('t',$,'Type',$,$,(#20),$,$,$,.STANDARD.);
#7=IFCRELDEFINESBYTYPE('r',$,$,$,(#5),#6);
#8=IFCRELDEFINESBYPROPERTIES('s',$,$,$,(#5),#10);
#9=IFCRELDEFINESBYPROPERTIES('q',$,$,$,(#5),#30);
#10=IFCPROPERTYSET('a',$,'Pset_WallCommon',$,(#11,#12,#13,#14));
#11=IFCPROPERTYSINGLEVALUE('Fire rating',$,IFCLABEL('F 90'),$);
#12=IFCPROPERTYENUMERATEDVALUE('Status',$,(IFCLABEL('NEW')),$);
#13=IFCPROPERTYSINGLEVALUE('Fire-rating',$,IFCBOOLEAN(.T.),$);
#14=IFCPROPERTYSINGLEVALUE('Nothing',$,$,$);
#20=IFCPROPERTYSET('b',$,'Pset_WallCommon',$,(#21,#22));
#21=IFCPROPERTYSINGLEVALUE('Fire rating',$,IFCLABEL('F 30'),$);
#22=IFCPROPERTYSINGLEVALUE('Gap',$,IFCPOSITIVELENGTHMEASURE(12.5),$);
#30=IFCELEMENTQUANTITY('c',$,'Qto_WallBaseQuantities',$,$,(#31,#32,#33));
#31=IFCQUANTITYAREA('NetSideArea',$,$,21.5,$);
#32=IFCQUANTITYVOLUME('NetVolume',$,$,2.E9,$);
#33=IFCQUANTITYLENGTH('Length',$,$,7500.,$);
ENDSEC;
END-ISO-10303-21;`),
  );
  // The wall's own 'F 90' beats the type's 'F 30', while Gap, which only the type has, is added at
  // the end as 12.5 mm = 0.0125 m. 'Fire rating' and 'Fire-rating' both turn into Fire_rating, so
  // the second gets _1. 'Nothing' has no value and is left out. The volume follows the length
  // unit: 2e9 × 0.001³ = 2. The area is in square metres already and stays 21.5.
  const found = new ElementProperties(file).of(5).map(({ name, spec: { fields } }) => [name, fields.typeName.v, fields.default.v]);
  expect(found).toEqual([
    ['ifc:Pset_WallCommon:Fire_rating', 'string', 'F 90'],
    ['ifc:Pset_WallCommon:Status', 'token', 'NEW'],
    ['ifc:Pset_WallCommon:Fire_rating_1', 'bool', true],
    ['ifc:Qto_WallBaseQuantities:NetSideArea', 'double', 21.5],
    ['ifc:Qto_WallBaseQuantities:NetVolume', 'double', 2],
    ['ifc:Qto_WallBaseQuantities:Length', 'double', 7.5],
    ['ifc:Pset_WallCommon:Gap', 'double', 0.0125],
  ]);
});

test('one material for each colour', () => {
  const builder = new UsdBuilder();
  const look = colorLooks(builder);
  // A channel of 0.5 gives 127.5, rounded to 128, which is 80 in hex. An opacity of 0.9995 counts
  // as opaque and shares the first material, 0.4 adds _40 to the name, and a channel of 1.2 is
  // held at ff.
  const names = [[0.5, 0.5, 0.5, 1], [0.5, 0.5, 0.5, 0.9995], [0.5, 0.5, 0.5, 0.4], [1.2, 0, 0, 1]].map((color) => look(color as [number, number, number, number]));
  expect(names).toEqual(['Color_808080', 'Color_808080', 'Color_808080_40', 'Color_ff0000'].map((name) => `/World/Looks/${name}`));
  const clear = `${names[2]}/OpenPBR.inputs`;
  expect(plainValue(builder.layer, `${clear}:geometry_thin_walled`)).toBe(true);
  expect(plainValue(builder.layer, `${clear}:geometry_opacity`)).toEqual(0.4);
  // The material holds linear light, not the sRGB value: ((0.5 + 0.055) / 1.055) ^ 2.4 is about
  // 0.214.
  expect((plainValue(builder.layer, `${clear}:base_color`) as number[])[0]).toBeCloseTo(0.214, 3);
});

/**
 * Loads the model anew at each call, so that no test sees what another did to it.
 */
async function sampleHouse(): Promise<UsdEntry> {
  const ifc = await IfcModel.create(engine, undefined, { booleanKernel: false });
  return { mi: 0, ifc, model: await ifc.load(new Uint8Array(await readFile('bim/app/sample/sample-house.ifc'))) };
}

test('the sample house: its structure, colours and properties, and every triangle where the model has it', async () => {
  const entry = await sampleHouse();
  const { data, report } = await bimUsd([entry], { format: 'usdz', name: 'sample-house.ifc' });
  // A usdz package is a zip archive. This one holds a single binary layer, named after the model
  // with the hyphen turned into an underscore.
  const files = unzipSync(data as Uint8Array);
  expect(Object.keys(files)).toEqual(['sample_house.usdc']);
  const layer = readUsdc(files['sample_house.usdc']);

  expect(plainValue(layer, '/', 'upAxis')).toBe('Z');
  expect(plainValue(layer, '/', 'metersPerUnit')).toBe(1);
  const building = '/World/Garden/Sample_house';
  expect(layer.children(building)).toEqual(['Ground_floor', 'Upper_floor', 'Roof'].map((name) => `${building}/${name}`));
  // Renderers leave out prims with the purpose guide unless asked for them, so the spaces don't
  // hide the rooms.
  expect(plainValue(layer, `${building}/Ground_floor/Spaces.purpose`)).toBe('guide');
  const wall = `${building}/Ground_floor/Architecture/Wall`;
  expect(plainValue(layer, `${wall}.ifc:class`)).toBe('IfcWall');
  expect(plainValue(layer, `${wall}.orvane:WallType:Thickness`)).toBe(0.3);
  // The value is in metres; its IFC type and its unit travel beside it as custom data.
  expect(layer.field(`${wall}.orvane:WallType:Thickness`, 'customData')?.v).toEqual(new Map([['ifcType', { t: 'string', v: 'IFCPOSITIVELENGTHMEASURE' }], ['unit', { t: 'string', v: 'm' }]]));

  const meshes = meshesOf(layer);
  // Three indices make one triangle. The sum over the batches is what the exported meshes have to
  // reach exactly, so a lost or doubled triangle shows.
  const drawn = entry.model.batches.reduce((sum, { indices }) => sum + indices.length / 3, 0);
  expect(meshes.reduce((sum, { triangles }) => sum + triangles, 0)).toBe(drawn);
  // An element may have several meshes under names that begin with Body. Cutting that last part
  // off and putting the paths into a set counts it once.
  expect(report).toMatchObject({ models: 1, storeys: 3, triangles: drawn, elements: new Set(meshes.map(({ path }) => path.replace(/\/Body\w*$/, ''))).size });
  // Looks for meshes whose material path leads to nothing in the layer. Comparing with an empty
  // list shows the culprits when it fails.
  expect(meshes.filter(({ material }) => !layer.specs.has(material))).toEqual([]);
  // the west wall, 0.3 m thick and 2.8 m high, from corner to corner of the 7.8 m deep house, where the file has it
  const { min, max } = meshes.find(({ path }) => path.startsWith(`${wall}/`))!;
  // Rounds to the millimetre. The + 0 turns -0 into 0, which toEqual would otherwise tell apart.
  expect([...min, ...max].map((value) => Math.round(value * 1000) / 1000 + 0)).toEqual([0, 0, 0, 0.3, 7.8, 2.8]);
});

// The far case is about precision: near 900,000, single-precision numbers lie 0.0625 apart, so a
// wall 0.3 m thick would fail the size check below if such a distance went into points of that
// kind.
test.each([20, 900_000.125])('a linked model stands where the view shows it, %d m to the east, and a hidden one is left out', async (east) => {
  const house = await sampleHouse();
  const { model } = house;
  // The second copy shares the geometry but needs keys of its own, so its base and the ids of its
  // elements all move up by KEY_SPAN. Changing one without the other would break the link between
  // them.
  const again = { ...model, keyBase: KEY_SPAN, batches: model.batches.map((batch) => ({ ...batch, elems: { ...batch.elems, ids: batch.elems.ids.map((key) => key + KEY_SPAN) } })) };
  // turned by a quarter as well, in the view’s frame with Y up
  const placed = mul(translation(east, 0, 0), [0, 0, -1, 0, 0, 1, 0, 0, 1, 0, 0, 0, 0, 0, 0, 1]);
  // Only the second model has a placement; for the others undefined means that they stay where
  // they are.
  const matrixOf = (mi: number) => (mi === 1 ? placed : undefined);
  const { data } = await bimUsd([house, { ...house, mi: 1, model: again }, { ...house, mi: 2, visible: false }], { format: 'usdc', name: 'a.ifc', matrixOf });
  const layer = readUsdc(data as Uint8Array);
  // The second site finds the name Garden taken and becomes Garden_1. The third entry is hidden
  // and leaves no trace.
  expect(layer.children('/World').map((path) => path.replace('/World/', ''))).toEqual(['Garden', 'Looks', 'Garden_1']);
  // The slash after the site's name matters: without it, Garden would match Garden_1 as well.
  const wallOf = (site: string) => meshesOf(layer).find(({ path }) => path.startsWith(`/World/${site}/Sample_house/Ground_floor/Architecture/Wall/`))!;
  const size = ({ min, max }: { min: number[]; max: number[] }) => max.map((value, axis) => Number((value - min[axis]).toFixed(3)));
  expect(size(wallOf('Garden'))).toEqual([0.3, 7.8, 2.8]);
  // The quarter turn swaps the two horizontal sizes, 0.3 by 7.8 becoming 7.8 by 0.3, and leaves
  // the height alone.
  expect(size(wallOf('Garden_1'))).toEqual([7.8, 0.3, 2.8]);
  const middle = ({ min, max }: { min: number[]; max: number[] }) => (min[0] + max[0]) / 2;
  expect(middle(wallOf('Garden_1')) - middle(wallOf('Garden'))).toBeCloseTo(east, 3);
});

// The tool's cancelling rests on this: an error from the progress callback must come out of bimUsd
// unchanged and not be swallowed on the way.
test('what progress throws ends the export', async () => {
  const stop = () => {
    throw new Error('stopped');
  };
  await expect(bimUsd([await sampleHouse()], { format: 'usda', name: 'a.ifc', progress: stop })).rejects.toThrow('stopped');
});
