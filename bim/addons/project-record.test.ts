/*
 * Checks the record of add-ons that a project carries, first as it is read from hand-written lines
 * of a file, then as it is noted through an editor and undone. `property` and `set` make the
 * lines, and `read` opens them as a sample model and returns what `readDoc` finds. Each reading
 * makes a new writer on the model as it stands.
 */
import { expect, test } from 'vitest';
import { openSample } from '../model/index/sample';
import { IfcEditor } from '../model/editor';
import * as engine from '../ifc/engine';
import { op } from '../write/operation';
import { ModelWriter } from '../write/writer';
import { noteAddon, readDoc } from './project-record';

const property = (id: number, name: string, value = "IFCLABEL('1')") => `#${id}=IFCPROPERTYSINGLEVALUE('${name}',$,${value},$);`;
/**
 * Takes two line numbers, `id` for the set and the next one for its relation, so callers leave
 * gaps between sets.
 */
const set = (id: number, of: string, name = 'Orvane_Addons', to = 1) => `#${id}=IFCPROPERTYSET('00000000000000000${id}',$,'${name}',$,(${of}));\n#${id + 1}=IFCRELDEFINESBYPROPERTIES('00000000000000000${id + 1}',$,$,$,(#${to}),#${id});`;

async function read(lines: string) {
  const { ifc } = await openSample(lines);
  return readDoc(new ModelWriter(engine, ifc.api, ifc.mid)).addons;
}

test('the first record of the project is read, as far as it fits', async () => {
  const project = "#1=IFCPROJECT('0000000000000000000001',$,'P',$,$,$,$,$,$);\n#2=IFCBUILDING('0000000000000000000002',$,'B',$,$,$,$,$,.ELEMENT.,$,$,$);";
  const many = Array.from({ length: 150 }, (_, n) => n + 100);
  expect(await read('')).toEqual({});
  expect(await read(project)).toEqual({});
  // Set 20000 hangs on the building and is passed over. Set 20010 is the first on the project and
  // ends the search, so `d` from 20020 is missing. 'Not one' is no id of an add-on, 60 characters
  // are cut to 40, and a property without a value gives an empty text.
  expect(await read([project, property(10, 'a'), property(11, 'Not one'), property(12, 'b', `IFCLABEL('${'x'.repeat(60)}')`), property(13, 'c', '$'), property(14, 'd'), set(20000, '#14', 'Orvane_Addons', 2), set(20010, '#10,#11,#12,#13'), set(20020, '#14')].join('\n'))).toEqual({ a: '1', b: 'x'.repeat(40), c: '' });
  expect(Object.keys(await read([project, ...many.map((n) => property(n, `a${n}`)), set(20000, many.map((n) => `#${n}`).join())].join('\n')))).toEqual(many.slice(0, 100).map((n) => `a${n}`));
});

test('an add-on that writes is noted once, and its step takes the note back', async () => {
  const { ifc } = await openSample("#1=IFCPROJECT('0000000000000000000001',$,'P',$,$,$,$,$,$);");
  const editor = new IfcEditor(engine, ifc);
  const addons = () => readDoc(new ModelWriter(engine, ifc.api, ifc.mid)).addons;
  const note = (version: string) => editor.modelChange(op((w) => noteAddon(w, 'benches', version)));
  note('1.0');
  note('1.1');
  expect(addons()).toEqual({ benches: '1.1' });
  // Each note was a step of its own, so it takes two undos to empty the record.
  editor.undo();
  editor.undo();
  expect(addons()).toEqual({});
});
