/*
 * Runs the material library's functions on small IFC models and checks the records they read back,
 * the refusals they throw and the text of the saved file. Tests that need a model open their own,
 * write through operations and then read again, so none of them depends on what another has
 * written. Validation and swatches need no model and are called directly.
 */
import { describe, expect, test } from 'vitest';
import { guid, HOUSE, openIfc, savedText } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { legacyLayers } from './layers';
import { idOfName, materialBackground, validateMaterial } from './material';
import { readMaterials, removeMaterial, saveMaterial, STARTER_MATERIALS, writeMaterialLayers } from './materials';

/**
 * There is no legacyName here, so validateMaterial takes it from the name, 'Oak'. The renaming
 * test below relies on that.
 */
const OAK = { id: 'material-oak', name: 'Oak', category: 'Timber', defaultThickness: 20, color: '#aa8844', fill: 'solid', fillColor: '#553311', notes: '' };

async function open(data = HOUSE, schema?: string) {
  const opened = await openIfc(data, schema);
  // Each call makes a new writer on the same open model, so a read after a run sees what the model
  // holds and not what an earlier writer kept.
  const w = () => new ModelWriter(null, opened.api, opened.mid);
  return { w, run: (write: (w: ModelWriter) => void) => w().run(write), text: () => savedText(opened) };
}

// A null means that the record passes. 2000 mm is still within the range and 2000.5 is not; the
// text '20' is not turned into a number; a name of one blank is trimmed to nothing; a colour needs
// six digits, so '#fff' fails.
test.each([
  [{}, null],
  [{ defaultThickness: 2000, extra: 1 }, null],
  [{ defaultThickness: 2000.5 }, 'default_thickness'],
  [{ defaultThickness: '20' }, 'default_thickness'],
  [{ id: 'material-' }, 'invalid_material_id'],
  [{ name: ' ' }, 'material_name'],
  [{ legacyName: 'x'.repeat(101) }, 'material_name'],
  [{ color: '#fff' }, 'valid_colors'],
  [{ fill: 'dots' }, 'valid_colors'],
])('a material with %j', (change, refusal) => {
  const check = () => validateMaterial({ ...OAK, ...change });
  // OAK has eight fields. The ninth is the added legacyName, and `extra` from the second case is
  // dropped.
  if (refusal) expect(check).toThrow(expect.objectContaining({ key: expect.stringContaining(refusal) }));
  else expect(Object.keys(check())).toHaveLength(9);
});

test('a renamed material takes its name to the IFC materials and still answers to the old one', async () => {
  const { w, run, text } = await open();
  run((write) => void saveMaterial(write, OAK));
  run((write) => void writeMaterialLayers(write, [{ materialId: OAK.id, t: 20 }]));
  // This input has no legacyName either, so validation alone would make it 'Smoked oak'.
  // saveMaterial puts the stored 'Oak' back, and the old name still finds the material.
  run((write) => void saveMaterial(write, { ...OAK, name: 'Smoked oak', category: 'Floors' }));
  expect(text()).toContain("IFCMATERIAL('Smoked oak',$,'Floors')");
  expect(text()).not.toContain("IFCMATERIAL('Oak'");
  // Oak was appended behind the starters, and replacing it keeps its place, so it is still last.
  expect(readMaterials(w()).at(-1)).toMatchObject({ id: OAK.id, name: 'Smoked oak', legacyName: 'Oak' });
  // 'OAK' matches the legacyName whatever the case. The layer must use the material that is there:
  // the next line finds one IFCMATERIAL and not two.
  run((write) => void writeMaterialLayers(write, [{ mat: 'OAK', t: 5 }]));
  expect(text().match(/IFCMATERIAL\('Smoked oak'/g)).toHaveLength(1);
  expect(() => run((write) => void saveMaterial(write, { ...OAK, name: 'brick' }))).toThrow('There is a material of this name already.');
  // The check for a taken name leaves out the material's own id, so a change of case alone is
  // accepted.
  run((write) => void saveMaterial(write, { ...OAK, name: 'SMOKED oak' }));
});

describe.each(['IFC4', 'IFC2X3'])('layers in %s', (schema) => {
  test('are written with their materials; only IFC4 has membranes', async () => {
    const { run, text } = await open(HOUSE, schema);
    let ids: number[] = [];
    run((write) => {
      // The five layers cover a material by id, an aired cavity, one of unspecified ventilation, a
      // membrane of 0 mm and a name that no ready-made material has.
      ids = writeMaterialLayers(write, [
        { materialId: 'material-brick', t: 115, function: 'structure' },
        { kind: 'cavity', t: 40, ventilation: 'ventilated' },
        { kind: 'cavity', t: 10, ventilation: 'unspecified' },
        { mat: 'Vapour barrier', t: 0 },
        { mat: 'Straw & clay', t: 300 },
      ]);
    });
    // Cuts each line up to and including its first argument, the reference to the material or `$`,
    // because those numbers are no part of what is tested. Thicknesses come out in the model's
    // unit: 115 mm as 0.115.
    const lines = ids.map((id) => text().split('\n').find((line) => line.startsWith(`#${id}=`))!.replace(/^.*?\(#?\w*\$?,/, ''));
    const v4 = schema === 'IFC4';
    // IFC2X3 gives four ids for five layers, since the membrane of 0 mm is filtered out, and its
    // lines end after the ventilation.
    expect(lines).toEqual(
      (v4
        ? ["0.115,$,'Brick',$,'structure',$);", "0.04,.T.,'Air cavity',$,'finish',$);", "0.01,$,'Air cavity',$,'finish',$);", "0.,$,'Vapour barrier',$,'finish',$);", "0.3,$,'Straw & clay',$,'finish',$);"]
        : ['0.115,$);', '0.04,.T.);', '0.01,$);', '0.3,$);']),
    );
    expect(text()).toMatch(v4 ? /IFCMATERIALPROPERTIES\('Orvane_Material',\$,\(#\d+\),#\d+\)/ : /IFCEXTENDEDMATERIALPROPERTIES\(#\d+,\(#\d+\),\$,'Orvane_Material'\)/);
  });
});

test('a layer of an unknown material writes nothing', async () => {
  const { run, text } = await open();
  const before = text();
  // Brick exists and comes first, so this also shows that all layers are matched before the first
  // write.
  expect(() => run((write) => void writeMaterialLayers(write, [{ materialId: 'material-brick', t: 1 }, { materialId: 'material-none', t: 1 }]))).toThrow('doesn’t have');
  expect(text()).toBe(before);
});

/**
 * The recipe goes into a quoted STEP string as it is, so it must not hold a single quote.
 */
const wallType = (recipe: string) => `${HOUSE}
#60=IFCPROPERTYSINGLEVALUE('Recipe',$,IFCTEXT('${recipe}'),$);
#61=IFCPROPERTYSET('${guid('set')}',$,'Orvane_WallType',$,(#60));
#62=IFCWALLTYPE('${guid('type')}',$,'T',$,$,(#61),$,$,$,.STANDARD.);`;

test.each([
  ['{"layers":[{"mat":"Old stone","t":300}]}', ['Old stone']],
  ['{"version":2,"layers":[{"mat":"Old stone","t":300}]}', []],
  ['{"layers":', []],
])('the recipe %s names %j', async (recipe, names) => {
  const { w } = await open(wallType(recipe));
  expect(legacyLayers(w()).map(({ mat }) => mat)).toEqual(names);
  // Materials that older layers name are added behind the starters, with an id made from the name:
  // 'Old stone' gives 'material-Old_20_stone'.
  expect(readMaterials(w()).slice(STARTER_MATERIALS.length).map(({ id }) => id)).toEqual(names.map(idOfName));
});

test('a library that does not read is never written over', async () => {
  const { run, text } = await open();
  run((write) => void write.upsertPset(1, 'Orvane_Materials', [['Library', 'IFCTEXT', '{"version":9}']]));
  const before = text();
  expect(() => run((write) => void saveMaterial(write, OAK))).toThrow('can’t be read');
  expect(text()).toBe(before);
});

test('a material goes from the library only while nothing is made of it', async () => {
  const { w, run } = await open();
  run((write) => void writeMaterialLayers(write, [{ materialId: 'material-brick', t: 1 }]));
  expect(() => run((write) => removeMaterial(write, 'material-brick'))).toThrow('Brick is in use');
  run((write) => removeMaterial(write, 'material-timber'));
  expect(readMaterials(w()).map(({ id }) => id)).toEqual(STARTER_MATERIALS.map(({ id }) => id).filter((id) => id !== 'material-timber'));
});

test('swatches', () => {
  const look = { color: '#111111', fillColor: '#222222' };
  expect(materialBackground()).toBe('transparent');
  expect(materialBackground({ ...look, fill: 'solid' })).toBe('#111111');
  expect(materialBackground({ ...look, fill: 'crosshatch' })).toBe(
    'repeating-linear-gradient(45deg, transparent 0 6px, #222222 6px 7px, transparent 7px 9px), repeating-linear-gradient(-45deg, transparent 0 6px, #222222 6px 7px, transparent 7px 9px), #111111',
  );
});
