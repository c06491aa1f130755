/*
 * Makes new models from templates and from an ordinary model, then checks the result as text and
 * by opening it again. `make` turns STEP lines into bytes and passes them through newFromTemplate,
 * while `read` looks only at the mark on a model. Both build on the same sample house, to which
 * the constants add lines.
 */
import { expect, test } from 'vitest';
import * as IfcEngine from '../../ifc/engine';
import { guid, HOUSE, ifcText, openIfc } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { IfcModel } from '../ifc-model';
import { newFromTemplate, readTemplateInfo } from './template';

/**
 * Two buildings show that each of them takes the new name, and the site 'Hill' that sites keep
 * theirs.
 */
const TWO_BUILDINGS = `${HOUSE}
#60=IFCSITE('${guid('site')}',$,'Hill',$,$,$,$,$,.ELEMENT.,$,$,$,$,$);
#61=IFCBUILDING('${guid('one')}',$,'One',$,$,$,$,$,.ELEMENT.,$,$,$);
#62=IFCBUILDING('${guid('two')}',$,'Two',$,$,$,$,$,.ELEMENT.,$,$,$);`;

const marked = (style: string) => `${TWO_BUILDINGS}
#70=IFCPROPERTYSINGLEVALUE('Format',$,IFCLABEL('orvane-template-1'),$);
#71=IFCPROPERTYSINGLEVALUE('Name',$,IFCLABEL(' House '),$);
#72=IFCPROPERTYSINGLEVALUE('Style',$,IFCTEXT('${style}'),$);
#73=IFCPROPERTYSET('${guid('mark')}',$,'Orvane_Template',$,(#70,#71,#72));
#74=IFCRELDEFINESBYPROPERTIES('${guid('marks')}',$,$,$,(#1),#73);`;

/**
 * The time is late in the day in UTC. The date is cut from the ISO text, which is UTC too, so the
 * machine's time zone doesn't change it.
 */
const make = (data: string, name = 'New house') =>
  newFromTemplate(new TextEncoder().encode(ifcText(data, 'IFC4')), { engine: IfcEngine, IfcModel, name, now: new Date('2026-11-24T23:30:00Z') });

async function read(data: string) {
  const { api, mid } = await openIfc(data);
  return readTemplateInfo(new ModelWriter(null, api, mid));
}

test('a new model has identities and a name of its own, and everything else of the template', async () => {
  const { bytes, style, from } = await make(marked('{"snap":true}'));
  expect([style, from]).toEqual([{ snap: true }, 'House']);
  const before = ifcText(marked('{"snap":true}'), 'IFC4').split('\n');
  const after = new TextDecoder().decode(bytes).split('\n');
  // Leaves the lines that the template doesn't have. New GlobalIds differ from run to run, so the
  // 22 characters of each become ID.
  const changed = after.filter((line) => !before.includes(line) && !line.startsWith('FILE_NAME')).map((line) => line.replace(/'[\w$]{22}'/, 'ID'));
  expect(changed.slice(0, 5)).toEqual([
    "#1=IFCPROJECT(ID,$,'New house',$,$,$,$,(#2),#4);",
    "#60=IFCSITE(ID,$,'Hill',$,$,$,$,$,.ELEMENT.,$,$,$,$,$);",
    "#61=IFCBUILDING(ID,$,'New house',$,$,$,$,$,.ELEMENT.,$,$,$);",
    "#62=IFCBUILDING(ID,$,'New house',$,$,$,$,$,.ELEMENT.,$,$,$);",
    "#70=IFCPROPERTYSINGLEVALUE('Format',$,IFCLABEL(''),$);",
  ]);
  for (const name of ['project', 'site', 'one', 'two']) expect(new TextDecoder().decode(bytes)).not.toContain(guid(name));
  // Opened again, the copy is no template, because its Format is empty, and the template's name
  // has moved to From.
  const model = await IfcModel.create(IfcEngine, undefined, { booleanKernel: false });
  model.modelID = model.api.OpenModel(bytes);
  expect(readTemplateInfo(new ModelWriter(null, model.api, model.mid))).toMatchObject({ template: false, from: 'House', made: '2026-11-24' });
});

test('a model that is no template serves as well; one without a name is refused', async () => {
  const { bytes, from, style } = await make(HOUSE);
  expect([from, style]).toEqual(['', null]);
  expect(new TextDecoder().decode(bytes)).toContain("IFCPROPERTYSINGLEVALUE('Made',$,IFCLABEL('2026-11-24'),$)");
  // The line break becomes a blank and the trimming leaves nothing, so the name counts as missing.
  await expect(make(HOUSE, ' \n ')).rejects.toMatchObject({ key: 'new.err.name', message: 'new.err.name' });
});

// Only objects pass, and an array is one to `typeof`. Text that doesn't parse gives null instead
// of an error.
test.each([['5', null], ['null', null], ['"a"', null], ['{', null], ['[1]', [1]]])('the style %s is read as %j', async (text, style) => {
  expect((await read(marked(text))).style).toEqual(style);
});

test('without a mark there is no template', async () => {
  expect(await read(HOUSE)).toEqual({ template: false, name: '', made: '', from: '', style: null });
});
