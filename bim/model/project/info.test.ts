/*
 * Drives the project table through an IFC model held in memory. Most tests open the sample text,
 * change the table with pure table functions, write it back as one editor operation, and then read
 * the model again, so they compare what the model holds rather than what was handed in. Values
 * written by other programs are imitated by writing straight to property sets, past the table. The
 * last tests stay with table, name and CSV functions and save nothing to the model.
 */
import { expect, test } from 'vitest';
import { IfcAPI } from '../../ifc/api';
import * as IfcEngine from '../../ifc/engine';
import { guid, HOUSE, openIfc, savedText, type Opened } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { IfcEditor } from '../editor';
import { allSets, clearValuesOp, readProjectInfo, saveInfoOp, setNames, storedValue, type InfoValue, type ProjectInfo } from './info';
import { addField, infoCsv, moveField, readInfoCsv, stepField, withValue } from '../../project/info-table';

/// The project has a set of another program that it shares with a storey, and a property line in two sets.
const SHARED = `
#60=IFCPROPERTYSINGLEVALUE('Owner',$,IFCLABEL('Ada'),$);
#61=IFCPROPERTYSET('${guid('theirs')}',$,'Client',$,(#60));
#62=IFCRELDEFINESBYPROPERTIES('${guid('both')}',$,$,$,(#1,#12),#61);`;

/**
 * `w` and `read` build a new writer on each call, so a read after a save or an undo sees the
 * current model. `save` reads the table afresh before changing it. It does not catch a null from
 * `change`, so pass it only changes that apply.
 */
async function open(data = HOUSE) {
  const opened = await openIfc(data);
  const editor = new IfcEditor(IfcEngine, { api: opened.api, modelID: opened.mid });
  const w = () => new ModelWriter(null, opened.api, opened.mid);
  const read = () => readProjectInfo(w());
  const save = (change: (info: ProjectInfo) => ProjectInfo | null) => editor.modelChange(saveInfoOp(change(read())!));
  return { ...opened, editor, w, read, save };
}

/**
 * One flat object can hold the fields of all groups because a key names one field of the whole
 * table. False stays in, since only null counts as empty.
 */
const values = ({ groups }: ProjectInfo) => Object.fromEntries(groups.flatMap(({ fields }) => fields.filter(({ value }) => value !== null).map(({ key, value }) => [key, value])));

/**
 * Goes through the saved bytes and a second engine, so nothing that only the first one keeps in
 * memory can satisfy a test.
 */
async function reopened({ api, mid }: Opened) {
  const again = new IfcAPI();
  await again.Init({ booleanKernel: false });
  return readProjectInfo(new ModelWriter(null, again, again.OpenModel(api.file(mid).save())));
}

test('what is filled in is there when the file is opened again, and undo leaves the file as it was', async () => {
  const model = await open();
  const before = savedText(model);
  // Covers both places of storage: the long name is an attribute of the project, the others are
  // properties. The false and the line break must survive too.
  const filled: Record<string, InfoValue> = { 'project.longname': 'House of Ada', 'client.name': 'Ada', 'site.area': 812.5, 'site.listed': false, 'permit.granted': '2026-03-01', 'site.address': 'Road 1\nTown' };
  for (const [key, value] of Object.entries(filled)) model.save((info) => withValue(info, key, value));
  expect(values(await reopened(model))).toEqual({ 'project.name': 'P', ...filled });
  expect(savedText(model)).toContain("'House of Ada'");
  // Each value above was saved as its own step, so undo runs until it reports that none is left.
  while (model.editor.undo());
  expect(savedText(model)).toBe(before);
});

test('a change of one value writes only its line', async () => {
  const model = await open();
  model.save((info) => withValue(withValue(info, 'client.name', 'Ada'), 'client.phone', '1'));
  const before = savedText(model).split('\n');
  model.save((info) => withValue(info, 'client.phone', '2'));
  // The name is saved again with the phone, but it equals what is stored and is skipped. The
  // filter finds new or altered lines; a line that vanished would not show here.
  expect(savedText(model).split('\n').filter((line) => !before.includes(line))).toEqual([expect.stringContaining("IFCLABEL('2')")]);
});

test('sets of other programs are shown, and neither written nor taken', async () => {
  const model = await open(HOUSE + SHARED);
  // Foreign groups are listed after the project's own, so the last group is the shared set.
  const theirs = model.read().groups.at(-1)!;
  expect([theirs.name, theirs.foreign, theirs.fields[0].value]).toEqual(['Client', true, 'Ada']);
  expect(moveField(model.read(), theirs.fields[0].key, 'client')).toBeNull();
  expect(moveField(model.read(), 'client.name', theirs.id)).toBeNull();

  model.save((info) => withValue(info, 'client.name', 'Grace'));
  // The shared set already has the name "Client", so the group of that name writes to a set named
  // after its id. The third set is the record of groups and keys.
  expect([...allSets(model.w(), 1).keys()]).toEqual(['Client', 'Orvane_Info_client', 'Orvane_ProjectInfo']);
  model.editor.modelChange(clearValuesOp());
  expect(model.w().readPset(12, 'Client')).toEqual({ Owner: 'Ada' });
  expect(model.w().readPset(1, 'Orvane_Info_client')).toBeNull();
});

test('a set that the project shares stays with the others when the project lets go of it', async () => {
  const model = await open();
  model.save((info) => withValue(info, 'client.name', 'Ada'));
  // Puts the storey into the relationship that carries the project's set, as another program
  // might.
  model.editor.modelChange(() => model.w().run((w) => {
    const { rel } = w.defNamed(1, 'Client')!;
    w.append(rel, 'RelatedObjects', 12);
  }));
  // Without a value the group has no rows, so its set is dropped from the project. The
  // relationship then lists two objects, so it is rewritten without the project instead of being
  // removed.
  model.save((info) => withValue(info, 'client.name', null));
  expect(model.w().readPset(1, 'Client')).toBeNull();
  expect(model.w().readPset(12, 'Client')).toEqual({ Name: 'Ada' });
});

test('a stored value that is none of its kind stays until the field gets another', async () => {
  const model = await open();
  model.save((info) => withValue(info, 'site.area', 5));
  // Leaves a text under the name of a number field. It doesn't read as a number, so the field
  // shows empty and carries the text in `unread`.
  model.editor.modelChange(() => model.w().run((w) => void w.upsertPset(1, 'Site', [['Area in m²', 'IFCTEXT', 'about 5']])));
  const area = (info: ProjectInfo) => info.groups.flatMap(({ fields }) => fields).find(({ key }) => key === 'site.area')!;
  expect(area(model.read())).toMatchObject({ value: null, unread: 'about 5' });
  model.save((info) => withValue(info, 'site.parcel', '7'));
  expect(area(model.read()).unread).toBe('about 5');
  // A save writes `unread` in preference to `value`, which is how the text reaches the other
  // group's set.
  model.save((info) => moveField(info, 'site.area', 'permit'));
  expect(area(model.read()).unread).toBe('about 5');
  // Emptying has to clear `unread` as well, or the save would write the old text again.
  model.save((info) => withValue(info, 'site.area', null));
  expect(area(model.read())).toMatchObject({ value: null });
  expect(area(model.read()).unread).toBeUndefined();
});

test('a text that is longer than its field is cut to be shown, and stays whole when the field moves', async () => {
  const model = await open();
  // 26 characters 20 times make 520, over the 250 that a text field shows. The whole text is kept
  // in `unread`.
  const long = 'a text of another program '.repeat(20);
  model.save((info) => withValue(info, 'site.parcel', '7'));
  model.editor.modelChange(() => model.w().run((w) => void w.upsertPset(1, 'Site', [['Parcel', 'IFCTEXT', long]])));
  const parcel = (info: ProjectInfo) => info.groups.flatMap(({ fields }) => fields).find(({ key }) => key === 'site.parcel')!;
  expect(parcel(model.read()).value).toHaveLength(250);
  model.save((info) => moveField(info, 'site.parcel', 'permit'));
  expect(model.w().readPset(1, 'Permit')).toEqual({ Parcel: long });
  const info = model.read();
  // An unchanged table must count as no change, because a new value would replace the stored text
  // and lose what lies past the cut.
  expect(readInfoCsv(infoCsv(info), info).changed).toBe(0);
});

test('fields of another program never share a key with ours', async () => {
  // The foreign property now asks for the key "client.name", which our own field holds, so it gets
  // "client.name2".
  const model = await open(HOUSE + SHARED.replace("'Owner'", "'Name'"));
  model.save((info) => withValue(info, 'client.name', 'Grace'));
  const info = model.read();
  const keys = info.groups.flatMap(({ fields }) => fields.map(({ key }) => key));
  expect(new Set(keys).size).toBe(keys.length);
  expect(readInfoCsv(infoCsv(info), info)).toEqual({ info, changed: 0, errors: [] });
});

test('clearing without a record of our own changes nothing', async () => {
  // Clearing would empty the long name if there were a record, so the file has one to lose.
  const { editor, ...model } = await open(HOUSE.replace("'P',$,$,$", "'P',$,$,'Long'"));
  const before = savedText(model);
  expect(editor.modelChange(clearValuesOp())).toMatchObject({ id: 1, ids: [] });
  expect(savedText(model)).toBe(before);
});

test('groups never write into the same set, nor into one of another program', () => {
  const groups = ['Client', 'client', 'Orvane_x', 'Pset_ProjectCommon', 'Site'].map((name, at) => ({ id: `g${at}`, name }));
  // Names are compared without regard to case: "client" meets "Client", and "Site" meets the
  // foreign "SITE". The two in between have reserved prefixes. The fallback ends in the group's
  // id, which keeps it distinct.
  expect([...setNames(groups, ['SITE']).values()]).toEqual(['Client', 'Orvane_Info_g1', 'Orvane_Info_g2', 'Orvane_Info_g3', 'Orvane_Info_g4']);
});

test('fields move, and core fields stay first', async () => {
  const { read } = await open();
  const info = read();
  const keys = (table: ProjectInfo | null, group: string) => table?.groups.find(({ id }) => id === group)!.fields.map(({ key }) => key);
  // Position 0 is asked for, but the field lands behind the three core ones.
  expect(keys(moveField(info, 'site.parcel', 'project', 0), 'project')).toEqual(['project.name', 'project.longname', 'project.phase', 'site.parcel', 'project.number', 'project.start', 'project.completion', 'project.website']);
  expect(moveField(info, 'project.name', 'site')).toBeNull();
  // This is the first field after the core ones, and the phase below is the last core one, so
  // neither may cross that border.
  expect(stepField(info, 'project.number', -1)).toBeNull();
  expect(stepField(info, 'project.phase', 1)).toBeNull();
  expect(keys(stepField(info, 'project.number', 1), 'project')!.slice(3, 5)).toEqual(['project.start', 'project.number']);
  // The keys would differ, but the label is the property's name in the set, and the office already
  // has a field with this one.
  expect(() => moveField(info, 'client.name', 'office')).toThrow('pi.err.fielddup');
});

// A date that doesn't parse is kept as text, while a yes/no or number that doesn't read becomes
// null. Zero is a value; only null, undefined and the empty text are empty.
test.each([
  ['yesno', 'Yes', true],
  ['yesno', 'T', null],
  ['number', '1.5', 1.5],
  ['number', 'abc', null],
  ['date', '2026-03-01T10:00:00', '2026-03-01'],
  ['date', 'spring', 'spring'],
  ['link', '', null],
  ['text', 0, '0'],
] as const)('a stored %s %j is %j', (kind, stored, value) => expect(storedValue(kind, stored)).toBe(value));

test('a table goes out and comes back, into another project with its fields', async () => {
  const model = await open();
  // The comma and the quotes need escaping in a CSV, and spreadsheets take a leading equals sign
  // for a formula.
  let info = withValue(withValue(model.read(), 'site.listed', true), 'client.name', '=Ada, "A"');
  info = addField(info, 'Energy', 'Heat demand', 'number').info;
  info = withValue(info, 'energy.heatdemand', 45);
  const csv = infoCsv(info);
  expect(csv).toContain('Site,Listed building,site.listed,yesno,yes\r\n');
  expect(readInfoCsv(csv, info)).toEqual({ info, changed: 0, errors: [] });
  // The byte order mark in front must not spoil the first column's name. The target has no Energy
  // group, so the import adds it; the three changes are the two values and the new field's 45.
  const read = readInfoCsv(`\ufeff${csv}`, model.read());
  expect(read).toEqual({ info, changed: 3, errors: [] });
});

test('rows that do not apply are told and the others taken', async () => {
  const { read } = await open();
  // Semicolons separate here, which leaves the comma free for decimals. Rows are found by key, or
  // by group and field name where the key is empty.
  const text = 'Group;Field;Key;Kind;Value\nSite;Area in m²;;;1,5\n;;site.listed;;maybe\nNone;None;;;x\nClient;Phone;;;12\n';
  const { info, changed, errors } = readInfoCsv(text, read());
  expect(values(info)).toEqual({ 'project.name': 'P', 'site.area': 1.5, 'client.phone': '12' });
  expect([changed, errors.map(({ key }) => key)]).toEqual([2, ['pi.err.yesno', 'pi.err.unknown']]);
  expect(readInfoCsv('a,b', read()).errors[0].key).toBe('pi.err.csv');
});
