/*
 * Takes packs through their whole way: made from one building, written as IFC, read again and
 * imported into another. It also checks what each conflict choice does to a type that a wall
 * already has, and how a type without a record of this program is worked out from its material
 * layers.
 */
import { expect, test } from 'vitest';
import { openBuilding, type SampleBuilding } from '../building/sample-building';
import { drawWalls, saveWallAssembly } from '../walls/wall-ops';
import { readWalls } from '../walls/wall-model';
import { guid, ifcText, savedText } from '../write/sample-model';
import { newFamily, placeFamily } from './family-ops';
import { familyGroups } from './family-store';
import { importTypePack, makeTypePack, packToIfc, readTypePack, typeChoices, type Conflict } from './type-pack';

/**
 * The layers add up to 20 + 240 = 260, the thickness that the tests below expect.
 */
const BRICK = { version: 1, key: 'wall-own', name: 'Own brick', exterior: true, layers: [{ kind: 'material', mat: 'Oak boards', t: 20 }, { kind: 'material', mat: 'Brick', t: 240, function: 'structure', core: true }] };
const names = ({ w }: SampleBuilding) => typeChoices(w()).map(({ name }) => name);

test('types travel with their materials and families, and come back the same', async () => {
  const from = await openBuilding([0]);
  from.editor.modelChange(saveWallAssembly(BRICK), { label: 'x' });
  const { key } = from.editor.modelChange(newFamily({ name: 'Lamp', category: 'light' }), { label: 'x' });
  const pack = makeTypePack(from.w(), { keys: ['wall-own', 'generic-100', 'floor-screed'], families: [key], name: 'Office' });
  // 'generic-100' is not a custom type, so the pack gives it a key with 'wall-' in front. The
  // other two keep their keys.
  expect(pack.types.map(({ recipe, thickness }) => [recipe.key, thickness])).toEqual([['wall-own', 260], ['wall-generic-100', 100], ['floor-screed', 304]]);
  const read = readTypePack(packToIfc(pack), 'Office.ifc');
  // Sorted, since reading gathers the types by kind and not in the order in which they were
  // packed.
  expect(read.types.map(({ recipe }) => recipe.key).sort()).toEqual(['floor-screed', 'wall-generic-100', 'wall-own']);
  expect([read.name, read.families.map(({ name }) => name), read.materials.some(({ name }) => name === 'Oak boards')]).toEqual(['Office', ['Lamp'], true]);

  const to = await openBuilding([0]);
  const before = savedText({ api: to.editor.api, mid: to.editor.mid! });
  const { summary } = to.editor.modelChange(importTypePack(read), { label: 'x' });
  expect([summary.added.length, summary.families]).toEqual([3, ['Lamp']]);
  expect(names(to)).toContain('Own brick');
  to.editor.modelChange(placeFamily({ storey: guid('level0'), family: [...familyGroups(to.w()).keys()][0], x: 0, y: 0 }), { label: 'x' });
  // Two undos for two changes: the first takes back the placed lamp, the second the whole import
  // with its types, materials and family.
  to.editor.undo();
  to.editor.undo();
  expect(savedText({ api: to.editor.api, mid: to.editor.mid! })).toBe(before);
});

// Each row holds the conflict choice, the part of the summary it must give, and the thickness of
// the drawn wall afterwards. Only 'replace' reaches the wall: 20 + 300 = 320.
test.each([
  ['copy', { copied: ['Own brick (2)'] }, 260],
  ['replace', { replaced: ['Own brick'], inUse: ['Own brick'] }, 320],
  ['skip', { skipped: ['Own brick'] }, 260],
] as [Conflict, object, number][])('a type that is there already, but another: %s', async (conflict, told, thickness) => {
  const house = await openBuilding([0, 3000]);
  const run = <R extends object>(operation: Parameters<typeof house.editor.modelChange>[0]) => house.editor.modelChange(operation, { label: 'x' }) as R;
  run(saveWallAssembly(BRICK));
  const same = makeTypePack(house.w(), { keys: ['wall-own'], families: [], name: 'A' });
  run(drawWalls({ storey: guid('level0'), typeKey: 'wall-own', topLevel: guid('level1'), segs: [{ a: [0, 0], b: [5000, 0] }] }));
  // An equal type is skipped whatever the conflict choice is, so even 'copy' makes no second one.
  expect(run<{ summary: object }>(importTypePack(same, { conflict })).summary).toMatchObject({ skipped: ['Own brick'] });
  const [type] = same.types;
  // `with` gives a new array, so `same` keeps its 240 brick while this pack has 300 in that place.
  const thicker = { ...same, types: [{ ...type, recipe: { ...type.recipe, layers: type.recipe.layers.with(1, { ...type.recipe.layers[1], t: 300 }) } }] };
  expect(run<{ summary: object }>(importTypePack(thicker, { conflict })).summary).toMatchObject(told);
  expect(readWalls(house.w())[0].t).toBe(thickness);
});

test('types of other programs are taken by their layers', () => {
  const { types } = readTypePack(new TextEncoder().encode(ifcText(`
#1=IFCPROJECT('${guid('p')}',$,'P',$,$,$,$,(#2),#4);
#2=IFCGEOMETRICREPRESENTATIONCONTEXT($,'Model',3,1.E-05,#3,$);
#3=IFCAXIS2PLACEMENT3D(#6,$,$);
#4=IFCUNITASSIGNMENT((#5));
#5=IFCSIUNIT(*,.LENGTHUNIT.,$,.METRE.);
#6=IFCCARTESIANPOINT((0.,0.,0.));
#10=IFCWALLTYPE('${guid('t')}',$,'Ext. 24 / 14',$,$,$,$,$,$,.STANDARD.);
#11=IFCMATERIAL('Block',$,$);
#12=IFCMATERIALLAYER(#11,0.24,$,$,$,$,$);
#13=IFCMATERIALLAYER($,0.04,.T.,$,$,$,$);
#14=IFCMATERIALLAYERSET((#12,#13),'Set',$);
#15=IFCRELASSOCIATESMATERIAL('${guid('r')}',$,$,$,(#10),#14);`, 'IFC4')), 'x.ifc');
  // The file is in metres, so 0.24 and 0.04 become 240 and 40. The layer without a material is
  // read as a cavity, and the thickest one becomes the core.
  expect(types).toMatchObject([{ guessed: true, thickness: 280, recipe: { name: 'Ext. 24 / 14', layers: [{ kind: 'material', mat: 'Block', t: 240, core: true }, { kind: 'cavity', t: 40 }] } }]);
});
