/*
 * Checks what is recorded on elements of a model for delivery: tags, phases, verification,
 * purchase data and levels of development. Tests that write open the sample house, run operations
 * through the editor and read the result with a new writer; one also saves the file and opens it
 * again. The others feed text or plain values to the parsers and checks. A recurring concern is
 * that writing to one element must not alter another that shares its property sets.
 */
import { describe, expect, test } from 'vitest';
import * as IfcEngine from '../ifc/engine';
import { IfcEditor } from '../model/editor';
import { IfcModel } from '../model/ifc-model';
import { phaseOp, readPhase } from '../views/looks/phases';
import { op, type Operation, type OpResult } from '../write/operation';
import { guid, HOUSE, ifcText } from '../write/sample-model';
import { ModelWriter } from '../write/writer';
import { lodList, parseLod, setLod } from './lod';
import { checkMilestone, milestonesCsv, parseMilestones, rowFor, STARTER } from './milestones';
import { cleanPurchase, parseLeadDays, parsePrice, purchaseLines, readPurchase, setPurchase } from './purchase';
import { checkValue, readTags, saveTags, tagElements, tagValues } from './tags';
import { makeRecord, summary, verifiedCsv, verify } from './verify';

/**
 * Gives each test a model of its own, so no test sees what another wrote. The helper sets turns
 * the names and contents of all property sets of one product into a single text, so that a before
 * and an after can be compared whole.
 */
const open = async (text = ifcText(HOUSE, 'IFC4')) => {
  const ifc = await IfcModel.create(IfcEngine, undefined, { booleanKernel: false });
  const model = await ifc.load(new TextEncoder().encode(text));
  const editor = new IfcEditor(IfcEngine, ifc);
  const w = () => new ModelWriter(IfcEngine, ifc.api, ifc.mid);
  const run = <R extends OpResult>(operation: Operation<R>) => editor.modelChange(operation, { label: 'x' });
  const sets = (name: string) => JSON.stringify(w().defs(w().productByGuid(guid(name))!).map(({ def }) => [w().psetName(def), w().readPset(w().productByGuid(guid(name))!, w().psetName(def))]));
  return { model, editor, w, run, sets };
};

test('one of two walls that share their sets is tagged, phased and verified; the other stays as it was, also in the saved file', async () => {
  const house = await open();
  const { run, editor } = house;
  run(saveTags([{ name: 'Zone', kind: 'text', values: ['North', 'South'] }, { name: 'Depth', kind: 'length' }]));
  run(tagElements([guid('wallA'), guid('wallB')], { Zone: 'north' }));
  // other programs give equal sets to both
  run(op((each) => {
    // One set is related to both walls at once. Changing it in place for wallA would change wallB
    // too, so the operations below have to part them first.
    const [a, b] = [guid('wallA'), guid('wallB')].map((name) => each.productByGuid(name)!);
    for (const name of ['Orvane_Phase', 'Orvane_Verification']) {
      const set = each.pset(name, [[name === 'Orvane_Phase' ? 'Status' : 'State', 'IFCLABEL', name === 'Orvane_Phase' ? 'EXISTING' : 'checked'], ['By', 'IFCLABEL', 'X'], ['On', 'IFCLABEL', '2026-01-01']]);
      each.makeNamed('IFCRELDEFINESBYPROPERTIES', { GlobalId: each.guid(), RelatedObjects: [each.H(a), each.H(b)], RelatingPropertyDefinition: each.H(set) });
    }
  }));
  // Taken after the sharing is set up, so the comparison covers the shared phase and verification
  // as well as the tag.
  const before = house.sets('wallB');
  run(tagElements([guid('wallA')], { Zone: 'SOUTH', Depth: '250' }));
  run(phaseOp([guid('wallA')], 'demolish'));
  run(verify([guid('wallA')], 'field-verified', { by: 'Ada', on: '2026-09-22', method: 'laser' }));
  run(setLod([guid('wallB')], { lod: 300 }));
  // Setting a level and taking it away again must leave no trace, as wallB is compared with its
  // state before both steps.
  run(setLod([guid('wallB')], { lod: null }));
  expect(house.sets('wallB')).toBe(before);

  const again = await open(new TextDecoder().decode(editor.save()));
  const [a, b] = ['wallA', 'wallB'].map((name) => again.w().productByGuid(guid(name))!);
  // "SOUTH" was given and "South" is stored, the spelling of the list; the length "250" comes back
  // as a number.
  expect(Object.fromEntries(tagValues(again.w(), a, readTags(again.w())))).toEqual({ Zone: 'South', Depth: 250 });
  expect([readPhase(again.w(), a), readPhase(again.w(), b)]).toEqual(['demolish', 'existing']);
  expect(again.sets('wallB')).toBe(before);
  const list = lodList(again.w(), again.model);
  // No level was set on wallA: its 500 follows from being field-verified. The state "checked" on
  // wallB gives it none.
  expect([a, b].map((id) => list.find((entry) => entry.id === id)).map((entry) => [entry?.lod, entry?.from])).toEqual([[500, 'verified'], [null, '']]);

});

test('tags keep the spelling of their list, and several renames at once mix nothing up', async () => {
  const { run, w } = await open();
  run(saveTags([{ name: 'A', kind: 'text' }, { name: 'B', kind: 'text' }]));
  run(tagElements([guid('wallA')], { A: '1', B: '2' }));
  // Done one after the other, A to B and then B to C would carry the value 1 on to C and lose 2.
  // Both have to start from the old names, which leaves B with 1 and C with 2.
  expect(run(saveTags([{ name: 'B', kind: 'text' }, { name: 'C', kind: 'text' }], { A: 'B', B: 'C' })).renamed).toBe(2);
  const id = w().productByGuid(guid('wallA'))!;
  expect(Object.fromEntries(tagValues(w(), id, readTags(w())))).toEqual({ B: '1', C: '2' });
  // Once the last value is emptied the whole set goes, not just its properties.
  run(tagElements([guid('wallA')], { B: '', C: '' }));
  expect(w().defNamed(id, 'Orvane_Tags')).toBeNull();
  expect(checkValue({ name: 'Zone', kind: 'text', values: ['North'] }, 'west')).toMatchObject({ key: 'tags.err.notallowed' });
  // Names that differ only in case count as the same tag.
  expect(() => run(saveTags([{ name: 'A' }, { name: 'a' }]))).toThrow('tags.err.twice');
});

describe('purchase', () => {
  // Points and commas can each be the decimal mark: "12,5" is 12.5, but in "1,250" the three
  // digits after the comma make it a thousands mark. The point of "kr." or "Rs." belongs to the
  // currency and not to the number. Negative and far too large prices give null.
  test.each([
    ['1.234,56', 1234.56], ['1,234.56', 1234.56], ['12,5', 12.5], ['1,250', 1250], ['1.2.3', 12.3], ['1.250.000', 1_250_000], ['kr. 99', 99], ['Rs. 1,500', 1500], ['$ 99', 99], ['-5', null], ['1000000000000', null], ['–', null],
  ])('the price %s', (text, price) => expect(parsePrice(text)).toBe(price));
  // A week counts 7 days and a month 30, so 1,5 months are 45 days. 3650 days is the most that is
  // taken.
  test.each([['2 weeks', 14], ['1,5 mo', 45], ['3650', 3650], ['3651', null], ['10 hours', null]])('%s to wait', (text, days) => expect(parseLeadDays(text)).toBe(days));

  test('fields that can not be read are named, and like offers stand on one line', async () => {
    // Bad fields don't spoil the good ones: the price and the supplier are kept while the other
    // three are reported.
    expect(cleanPurchase({ price: '5', currency: 'usdx', link: 'ftp://x', quoted: '2026-02-30', supplier: 'S' })).toEqual({ purchase: { price: '5.00', supplier: 'S' }, errors: ['currency', 'link', 'quoted'].map((field) => ({ field, key: `purchase.err.${field}` })) });
    const { run, w } = await open();
    run(setPurchase([guid('wallA'), guid('wallB')], { price: '12,50', currency: 'eur', leadDays: '3 wk' }));
    // Two walls at 12.50 make one line of 25, and 3 weeks make a lead of 21 days.
    expect(purchaseLines(w(), () => 'Wall')).toMatchObject({ lines: [{ total: 25, ids: [30, 35] }], lead: 21, missing: 0 });
    // Emptying all that was set removes the record of wallA; wallB keeps its price, although both
    // were written in one step.
    run(setPurchase([guid('wallA')], { price: '', currency: '', leadDays: '' }));
    expect([readPurchase(w(), 30), readPurchase(w(), 35)?.price]).toEqual([null, '12.50']);
  });
});

describe('levels of development', () => {
  const walls = (code: string, lod: number | null, cls = 'IfcWallStandardCase') => ({ cls, codes: code ? { uniclass: { code, title: '' } } : {}, lod }) as unknown as Parameters<typeof rowFor>[1] & { lod: number | null };
  const { table, problems } = parseMilestones('\ufeffname,ifc,system,code,tender,handover\r\nShell,IfcWall,UNICLASS,21,300,500\r\n"Outer, walls",IfcWallStandardCase,uniclass,21.1,350,-\r\nOdd,IfcDoor,,,9999,none\r\n');

  test('the longest code speaks first, then the longest class', () => {
    expect(problems).toEqual([{ code: 'lod.table.level', line: 4, value: '9999' }]);
    // Codes are matched as the beginning of the text, so 21.10.5 falls under 21.1, while 21.2
    // falls back to 21 in spite of its class. Code 9 fits no row, and there the class decides.
    expect([walls('21.10.5', 300), walls('21.2', 300), walls('9', 300), walls('', 300, 'IfcWall'), walls('', 1, 'IfcRoof')].map((wall) => rowFor(table!, wall)?.name)).toEqual(['Outer, walls', 'Shell', 'Outer, walls', 'Shell', undefined]);
    expect(parseMilestones(milestonesCsv(STARTER)).table?.rows).toEqual(STARTER.rows);
  });

  test('what has too little is told from what has no level at all', () => {
    const list = [walls('21', 300), walls('21.1', 300), walls('21', null), walls('', 100, 'IfcDoor')] as unknown as Parameters<typeof checkMilestone>[0];
    // Tender asks 300 of the first wall and 350 of the second, which has just 300. The door's row
    // has no usable level, so it is free and not among the three checked.
    const { results, reached, checked } = checkMilestone(list, table!, 'tender');
    expect([results.map(({ state }) => state), reached, checked]).toEqual([['reached', 'not-reached', 'untagged', 'free'], 1, 3]);
    expect([parseLod('LOD 300'), parseLod(350), parseLod('250')]).toEqual([300, 350, null]);
  });

  test('a record of the site needs who, when and how; its source stays', () => {
    expect(() => makeRecord('field-verified', { by: 'A', on: '2026-01-01' }, null)).toThrow('verify.err.method');
    expect(() => makeRecord('checked', { by: 'A', on: '2026-02-30' }, null)).toThrow('verify.err.on');
    const measured = makeRecord('field-verified', { by: 'A', on: '2026-01-01', method: 'scan', source: 'survey' }, null);
    // Going back to unverified clears who and how, but the first source outlasts the one given
    // here.
    const later = makeRecord('unverified', { source: 'nowhere' }, measured);
    expect(later).toMatchObject({ by: '', method: '', source: 'survey' });
    expect(summary([measured, later, null])).toEqual({ total: 3, none: 1, unverified: 1, checked: 0, fieldVerified: 1 });
    expect(verifiedCsv([])).toBe('GlobalId,Class,Name,Level,State,By,On,Method,Source,Note\r\n');
  });
});
