/*
 * Checks that an element can be drawn as one class and saved as another. Reports are put on walls
 * of a sample model, the model is saved through the editor, and the written text is opened again
 * under a second model number in the same engine. The drawn classes return there only once
 * restoreDrawnClasses has run on that new model. Expectations compare single numbered lines or the
 * full saved text, so a change left behind in the model in memory shows up too.
 */
import { beforeEach, expect, test } from 'vitest';
import * as IfcEngine from '../ifc/engine';
import { op } from '../write/operation';
import { guid, HOUSE, openIfc, savedText, type Opened } from '../write/sample-model';
import { IfcEditor } from './editor';
import { classesFor, readReportAs, REPORT_PSET, restoreDrawnClasses, setReportAs, withReportedClasses } from './report-as';

let model: Opened;
let editor: IfcEditor;

/**
 * Replaces both shared variables, so a test that needs another schema calls it again in place of
 * the HOUSE model opened before it.
 */
async function open(data: string, schema = 'IFC4') {
  model = await openIfc(data, schema);
  editor = new IfcEditor(IfcEngine, { api: model.api, modelID: model.mid });
}
beforeEach(() => open(HOUSE));

/**
 * The m flag lets ^ and $ match at each line of the file. The "=" after the number keeps 3 from
 * finding #30, and a missing line gives undefined.
 */
const line = (text: string, id: number) => text.match(new RegExp(`^#${id}=.*$`, 'm'))?.[0];
/**
 * Writes the property set directly rather than through setReportAs, so the Drawn values are the
 * test's own and a class that the schema lacks can be put in as well.
 */
const report = (id: number, values: Record<string, string>) =>
  editor.modelChange(op((w) => void w.upsertPset(id, REPORT_PSET, Object.entries(values).map(([name, value]) => [name, 'IFCLABEL', value]))));

test('a file is written with the reported classes and opens with the drawn ones', async () => {
  report(30, { Class: 'IfcCovering', PredefinedType: 'CLADDING', DrawnAs: 'IfcWall', DrawnType: 'NOTDEFINED' });
  editor.modelChange(op((w) => w.write({ ...w.touch(35), ObjectType: w.L('old'), PredefinedType: w.E('SHEAR') })));
  // USERDEFINED makes the name go into ObjectType, where 'old' stands. That text has to be kept as
  // DrawnObjectType or it would be lost on opening.
  report(35, { Class: 'IfcSlab', PredefinedType: 'USERDEFINED', Name: 'Ramp slab', DrawnAs: 'IfcWall', DrawnType: 'SHEAR', DrawnObjectType: 'old' });
  const drawn = savedText(model); // the engine's own save knows of no reports
  const written = new TextDecoder().decode(editor.save());
  expect(line(written, 30)).toBe(`#30=IFCCOVERING('${guid('wallA')}',$,'A',$,$,#28,#27,'W1',.CLADDING.);`);
  expect(line(written, 35)).toContain("IFCSLAB('wallB00000000000000000',$,'B',$,'Ramp slab',");
  // The classes are swapped only while the file is written; the journal then puts the lines in
  // memory back.
  expect(savedText(model)).toBe(drawn);

  const mid = model.api.OpenModel(new TextEncoder().encode(written));
  expect(restoreDrawnClasses(IfcEngine, model.api, mid)).toBe(2);
  const again = savedText({ api: model.api, mid });
  expect(line(again, 30)).toBe(line(drawn, 30));
  expect(line(again, 35)).toContain("'B',$,'old',#34,#33,$,.SHEAR.)");
  // An editor made after the restoring has nothing to undo and nothing to save, so the restoring
  // doesn't count as an edit.
  const reopened = new IfcEditor(IfcEngine, { api: model.api, modelID: mid });
  expect([reopened.changes, reopened.dirty]).toEqual([[], false]);
});

test('a report that is set, changed and taken back; what is edited meanwhile is there after opening', () => {
  const as = (type: string) => editor.modelChange(op((w) => setReportAs(w, 35, { cls: 'IfcSlab', type, name: type && 'Ramp slab' })));
  const before = savedText(model);
  as('');
  as('USERDEFINED');
  // The report still holds the ObjectType from before this edit. Saving brings the drawn values up
  // to date before it swaps the class, and so 'New' comes back on opening although the file itself
  // says 'Ramp slab'.
  editor.setAttribute(35, 'ObjectType', 'New');
  const written = new TextDecoder().decode(editor.save());
  expect(line(written, 35)).toContain("IFCSLAB('wallB00000000000000000',$,'B',$,'Ramp slab',");
  const mid = model.api.OpenModel(new TextEncoder().encode(written));
  restoreDrawnClasses(IfcEngine, model.api, mid);
  expect(line(savedText({ api: model.api, mid }), 35)).toBe(line(savedText(model), 35));

  // Undo takes back the ObjectType edit alone; the report goes with the null below.
  editor.undo();
  editor.modelChange(op((w) => setReportAs(w, 35, null)));
  expect(savedText(model)).toBe(before);
});

// The wall has no type, which must come back as $ and not as NOTDEFINED. The IFC2X3 proxy has a
// CompositionType in that place, and its PARTIAL travels as DrawnType.
test.each([
  ['IFC4', `#80=IFCWALL('${guid('bare')}',$,'X',$,$,#34,#33,$,$);`],
  ['IFC2X3', `#80=IFCBUILDINGELEMENTPROXY('${guid('bare')}',$,'X',$,$,#34,#33,$,.PARTIAL.);`],
])('in %s the attribute after the common ones comes back as it was drawn', async (schema, drawn) => {
  await open(HOUSE + drawn, schema);
  editor.modelChange(op((w) => setReportAs(w, 80, { cls: 'IfcPlate', type: '', name: '' })));
  const written = editor.save();
  expect(line(new TextDecoder().decode(written), 80)).toContain('IFCPLATE');
  const mid = model.api.OpenModel(written);
  restoreDrawnClasses(IfcEngine, model.api, mid);
  expect(line(savedText({ api: model.api, mid }), 80)).toBe(drawn);
});

test('the model is as before when the work fails, and elements that can not be turned stay', () => {
  report(30, { Class: 'IfcPavement', DrawnAs: 'IfcWall' }); // not in IFC4
  // This element already has the class it is reported as, so it is skipped. With the other one
  // refused by the schema, the journal stays empty and the onSwapped callback isn't called.
  report(35, { Class: 'IfcWall', DrawnAs: 'IfcWall' });
  const before = savedText(model);
  let swapped = 0;
  const work = () =>
    withReportedClasses(IfcEngine, model.api, model.mid, () => {
      expect(savedText(model)).toBe(before);
      throw new Error('full disk');
    }, () => swapped++);
  expect(work).toThrow('full disk');
  expect([savedText(model), swapped]).toEqual([before, 0]);
  // Reading checks only that the class is a known target, not that the schema has it, so both
  // reports are still found.
  expect(readReportAs(model.api, model.mid).size).toBe(2);
});

test('classes are offered as the schema has them', () => {
  const offered = (drawn: string, schema: string) => Object.fromEntries(classesFor(drawn, schema).map(({ cls, types }) => [cls, types]));
  expect(offered('IFCSLAB', 'IFC4X3_ADD2')).toHaveProperty('IfcPavement');
  // The list of types comes from IFC4X3, but the class is looked up again in the file's own schema
  // and dropped when it isn't there.
  expect(offered('IFCSLAB', 'IFC4')).not.toHaveProperty('IfcPavement');
  expect(offered('IFCWALL', 'IFC4').IfcCovering).toContain('CLADDING');
  expect(offered('IFCWALL', 'IFC2X3').IfcPlate).toEqual([]);
  expect(offered('IFCWALL', 'IFC2X3')).not.toHaveProperty('IfcShadingDevice');
  expect(offered('IFCDOOR', 'IFC4')).toEqual({}); // its sizes could not be brought back
});
