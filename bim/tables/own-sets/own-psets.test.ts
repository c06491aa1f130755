/*
 * Checks the actions on project-defined sets in two ways: directly on plain lists, for cleaning
 * and refusals, and through a small IFC model, for what ends up in the saved text. The model tests
 * share one helper that hands each action the list and holders left by the step before, writes the
 * result, and compares what is read back with what applyToHolders foretells. The prediction in
 * memory and the writing to the model are thus held to the same outcome after each step.
 */
import { expect, test } from 'vitest';
import * as IfcEngine from '../../ifc/engine';
import { openIfc, savedText } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { addField, addSet, applyToHolders, checkValue, cleanOwnSets, makeField, putSet, removeField, renameField, renameSet, setValue, splitSet, type FieldKind, type Holder, type OwnSets, type Result } from './own-psets';
import { ownSetsOp, readHolders, readList, readScopes } from './own-psets-ifc';

/**
 * An IFC GUID has 22 characters. byGuid strips the zeros again, so a name must not end in 0
 * itself.
 */
const guid = (name: string) => name.padEnd(22, '0');

// The last column is a value or a refusal code. Only the first comma turns into a point, so
// '1,000.5' becomes '1.000.5', which is no number; a blank is refused instead of counting as 0.
test.each([
  ['number', '1,5', 1.5],
  ['number', '1,000.5', 'valnumber'],
  ['number', ' ', 'valnumber'],
  ['yesno', ' Y ', true],
  ['yesno', '0', false],
  ['yesno', 'perhaps', 'valyesno'],
  ['choice', 'b', 'b'],
  ['choice', 'B', 'valchoice'],
  ['text', null, ''],
] as [FieldKind, unknown, unknown][])('a %s field takes %j as %j', (kind, typed, wanted) => {
  const checked = checkValue({ kind, list: ['a', 'b'] }, typed);
  expect('code' in checked ? checked.code : checked.value).toBe(wanted);
});

test('fields and sets are checked before they are made', () => {
  // Entries are trimmed before repeats go, so ' a' falls together with 'a'; 'z' isn't among what
  // is left, and the first entry takes its place.
  expect(makeField({ name: ' F ', kind: 'choice', list: ['a', ' a', '', 'b'], start: 'z' })).toEqual({ name: 'F', kind: 'choice', list: ['a', 'b'], start: 'a' });
  const code = (result: object) => 'code' in result && result.code;
  expect(code(makeField({ name: 'F', kind: 'choice', list: [' '] }))).toBe('nolist');
  expect(code(makeField({ name: 'F', kind: 'colour' }))).toBe('badkind');
  const one: OwnSets = { sets: [{ name: 'Care', fields: [] }] };
  expect([addSet(one, 'care'), addSet(one, 'Pset_Wall'), addSet(one, 'x', [{ name: 'a', kind: 'text' }, { name: 'A', kind: 'text' }])].map(code)).toEqual(['setexists', 'setreserved', 'dupfield']);
});

/// Three doors share one set, which another program wrote with more than the project defines.
const DATA = `#1=IFCPROJECT('${guid('p')}',$,'P',$,$,$,$,$,$);
  #2=IFCDOOR('${guid('a')}',$,'A',$,$,$,$,$,2.,1.,$,$,$);
  #3=IFCDOOR('${guid('b')}',$,'B',$,$,$,$,$,2.,1.,$,$,$);
  #4=IFCDOOR('${guid('c')}',$,'C',$,$,$,$,$,2.,1.,$,$,$);
  #5=IFCPROPERTYSINGLEVALUE('Keeper',$,IFCLABEL('Ada'),$);
  #6=IFCPROPERTYENUMERATEDVALUE('Days',$,(IFCLABEL('Mon'),IFCLABEL('Tue')),$);
  #7=IFCPROPERTYSET('${guid('set')}',$,'care',$,(#5,#6));
  #8=IFCRELDEFINESBYPROPERTIES('${guid('rel')}',$,$,$,(#2,#3,#4),#7);`;
/**
 * List and file differ both ways: the doors lack Round, and their Days is no field here.
 */
const CARE: OwnSets = { sets: [{ name: 'Care', fields: [{ name: 'Keeper', kind: 'text', start: '' }, { name: 'Round', kind: 'number', start: 1 }] }] };

/// Runs actions one after the other on the model, and sees that the holders come out as foretold.
async function follow(...actions: ((list: OwnSets, holders: Holder[]) => Result)[]) {
  const { api, mid } = await openIfc(DATA);
  let list = CARE;
  for (const action of actions) {
    const before = readHolders(new ModelWriter(null, api, mid), list);
    const result = action(list, before);
    if (!result.ok) throw new Error(result.error);
    ownSetsOp(result.project, result.changes)({ W: IfcEngine, api, mid });
    const w = new ModelWriter(null, api, mid);
    list = result.project;
    expect(readList(w)).toEqual(list);
    expect(byGuid(readHolders(w, list))).toEqual(byGuid(applyToHolders(before, result.changes)));
  }
  const w = new ModelWriter(null, api, mid);
  return { w, list, text: savedText({ api, mid }), holders: byGuid(readHolders(w, list)) };
}
const byGuid = (holders: readonly Holder[]) => Object.fromEntries(holders.map((each) => [each.guid.replace(/0+$/, ''), each.sets]));

test('a value typed for two elements leaves the third as it was, and keeps every kind of property', async () => {
  const { holders, text } = await follow((list, held) => setValue(list, 'care', 'keeper', 'Bo', [guid('a'), guid('b'), guid('none')], {}, held));
  expect(['a', 'b', 'c'].map((name) => holders[name].Care.Keeper)).toEqual(['Bo', 'Bo', 'Ada']);
  // The file starts with one Days property; three are expected once the shared set is edited for
  // two of its doors.
  expect(text.match(/IFCPROPERTYENUMERATEDVALUE\('Days',\$,\(IFCLABEL\('Mon'\),IFCLABEL\('Tue'\)\),\$\)/g)).toHaveLength(3);
});

test('renaming and splitting keep what the fields don’t speak of, and no relation is left without elements', async () => {
  // addField gets no holders, so Days joins the list alone and its start '' isn't put over the
  // file's enumeration. The first rename also puts Round, start 1, on the doors, and the last step
  // drops it again.
  const { holders, text } = await follow(
    (list, held) => renameSet(list, 'Care', 'Upkeep', held),
    (list, held) => addField(list, 'Upkeep', { name: 'Days', kind: 'text' }, held.slice(0, 0)),
    (list, held) => splitSet(list, 'Upkeep', ['Days', 'days'], 'Calendar', held),
    (list, held) => renameField(list, 'Upkeep', 'Keeper', 'Who', held),
    (list, held) => removeField(list, 'Upkeep', 'Round', held),
  );
  for (const name of ['a', 'b', 'c']) expect(holders[name]).toEqual({ Upkeep: { Who: 'Ada' }, Calendar: { Days: null } });
  expect(text.match(/\(IFCLABEL\('Mon'\),IFCLABEL\('Tue'\)\)/g)).toHaveLength(3);
  expect(text).not.toMatch(/IFCRELDEFINESBYPROPERTIES\([^)]*\(\)/);
  expect(text).not.toContain("'care'");
});

test('a set is given to a class, with lengths in the file’s unit', async () => {
  const { w } = await follow();
  expect(readScopes(w).categories).toEqual([{ name: 'IFCDOOR', guids: ['a', 'b', 'c'].map(guid) }]);
  // 12 typed in units of 10 mm is 120 mm, or 0.12 in a file of metres. b keeps the start 0.1,
  // which needs no conversion, and c never had the set.
  const { holders } = await follow(
    (list) => addSet(list, 'Frame', [{ name: 'Depth', kind: 'length', start: 0.1 }]),
    (list, held) => putSet(list, 'Frame', [guid('a'), guid('b')], held),
    (list, held) => setValue(list, 'Frame', 'Depth', '12', [guid('a'), guid('c')], { displayMm: 10, fileMm: 1000 }, held),
  );
  expect(['a', 'b', 'c'].map((name) => holders[name].Frame?.Depth)).toEqual([0.12, 0.1, undefined]);
});

test('splitting off all or nothing is refused; a stored list is cleaned', () => {
  const code = (fields: string[]) => (splitSet(CARE, 'Care', fields, 'New', []) as { code?: string }).code;
  expect([code([]), code(['Keeper', 'Round']), code(['x'])]).toEqual(['pickfield', 'keepfield', 'nofield']);
  // Dropped are the null, X as a repeat of x, and the second set as a repeat of A.
  expect(cleanOwnSets('{"sets":[null,{"name":"A","fields":[{"name":"x","kind":"number","start":"2"},{"name":"X","kind":"text"}]},{"name":"a"}]}')).toEqual({ sets: [{ name: 'A', fields: [{ name: 'x', kind: 'number', start: 2 }] }] });
});

