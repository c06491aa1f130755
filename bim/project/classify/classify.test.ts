/*
 * Checks classification from the pure helpers up to edits of a small sample model. The first tests
 * need no model: names of systems, tables, which code counts, and cleaning of a record. The others
 * open the sample house and change it in two ways: through an editor, whose steps can be undone,
 * or through a writer's own run, as proposals are stored. Several then compare saved text or read
 * the codes again, so they check what is in the file and not just what a call returned.
 */
import { expect, test } from 'vitest';
import * as IfcEngine from '../../ifc/engine';
import { IfcEditor } from '../../model/editor';
import { guid, HOUSE, openIfc, savedText } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { codeLooksRight, effective, packFromCsv, packIndex, SYSTEMS, systemOf } from './classify';
import { cleanRecord, codesOf, setClassification, setCode, setProjectClassification } from './classify-model';
import { acceptProposals, candidatesFor, cleanItem, openProposals, readProposals, setDeclined, storeProposals, validate, type Proposal } from './proposals';
import { scheduleColumns } from './schedule-columns';

test('systems are known by the names that files give them', () => {
  // 'Uniformat' is not the exact name in the list, so it is found by the pattern, as are the names
  // with an edition or a table number in them.
  expect(['Uniformat', 'UniFormat', 'OmniClass Table 23 Products', 'DIN276-1:2018', 'Own list'].map((name) => systemOf(name)?.id)).toEqual(['uniformat', 'uniformat', 'omniclass', 'din276', undefined]);
  // Keeps the systems that fail their own example or name, so a failure shows which entry of the
  // list is wrong.
  expect(SYSTEMS.filter(({ id, example, ifcName }) => !codeLooksRight(id, example) || systemOf(ifcName)?.id !== id)).toEqual([]);
});

test('a table from a spreadsheet is searched by code, then by words', () => {
  // The title stands before the code, one cell holds the separator inside quotes, another a bare
  // inch mark, and one row has no code and must drop out.
  const text = 'Title;Code\n"Doors; wooden";344.1\nDoors 3" wide;344.2\nWindows;334\nno code;\nRoof with doors;36\n';
  const pack = packFromCsv(text, { id: 'p', system: 'din276', edition: '2018' })!;
  expect(pack.rows).toEqual([['344.1', 'Doors; wooden'], ['344.2', 'Doors 3" wide'], ['334', 'Windows'], ['36', 'Roof with doors']]);
  const index = packIndex([pack]);
  const codes = (words: string, limit?: number) => index.search('din276', words, limit).map(({ code }) => code);
  // '34' begins two codes and is merely inside 334, which comes last. '3' stops at its limit of 2.
  // 'wide door' needs both words, in either order, and a blank text finds nothing.
  expect([codes('34'), codes('3', 2), codes('doors'), codes('wide door'), codes(' ')]).toEqual([['344.1', '344.2', '334'], ['344.1', '344.2'], ['344.1', '344.2', '36'], ['344.2'], []]);
  // No heading tells of codes, so the first two columns are tried. 'Name' and 'Kitchen' don't have
  // the shape of a code, and the table is refused.
  expect(packFromCsv('Name,Area\nKitchen,12', { id: 'p', system: 'uniclass', edition: '' })).toBeNull();
});

test('an own code counts before that of the type, and that before the default', () => {
  const [one, two, three] = ['1', '2', '3'].map((code) => ({ code, title: '' }));
  // Each system is settled by itself: `a` stands on all three levels, `b` on two and `c` on one,
  // so each level wins once.
  expect(effective({ a: one }, { a: two, b: two }, { a: three, b: three, c: three })).toMatchObject({ a: { code: '1', from: 'element' }, b: { code: '2', from: 'type' }, c: { code: '3', from: 'default' } });
});

test('a stored record is cleaned', () => {
  // Doubled and unknown systems go, and 1 does not pass for true. A bare string becomes a pair
  // with an empty title. A key needs a class and a type in capitals, joined by a dot, and an empty
  // edition is left out.
  expect(cleanRecord({ systems: ['uniclass', 'uniclass', 'odd'], schedules: 1, defaultCodes: { uniclass: { 'IfcWall.SOLIDWALL': 'A', 'IfcSensor.CO2SENSOR': ['B', 'b'], IFCWALL: 'C', 'IfcWall.solid': 'D' }, odd: {} }, editions: { uniclass: '' } })).toEqual({
    version: 1, systems: ['uniclass'], defaults: false, schedules: false, defaultCodes: { uniclass: { 'IfcWall.SOLIDWALL': ['A', ''], 'IfcSensor.CO2SENSOR': ['B', 'b'] } }, editions: {},
  });
});

/**
 * Wall #30 has a code of a known system. #30 and #35 share one of a list that no system matches.
 * #61 is also the parent of #62, which matters when #61 loses its last element.
 */
const CODED = `${HOUSE}
#60=IFCCLASSIFICATION('csi','1998',$,'Uniformat',$,$,$);
#61=IFCCLASSIFICATIONREFERENCE($,'B20','Walls',#60,$,$);
#62=IFCCLASSIFICATIONREFERENCE($,'B2010','Outer walls',#61,$,$);
#63=IFCRELASSOCIATESCLASSIFICATION('${guid('codeA')}',$,'By others','',(#30),#61);
#64=IFCCLASSIFICATION($,$,$,'Own list',$,$,$);
#65=IFCCLASSIFICATIONREFERENCE($,'X1',$,#64,$,$);
#66=IFCRELASSOCIATESCLASSIFICATION('${guid('codeB')}',$,$,$,(#30,#35),#65);
`;

// One path through setting, refusing, clearing and undoing. The text saved at the start is the
// measure at the end.
test('codes are set, shared and cleared; other lines stay, and undo brings back each one', async () => {
  const { api, mid } = await openIfc(CODED);
  const editor = new IfcEditor(IfcEngine, { api, modelID: mid });
  const w = () => new ModelWriter(null, api, mid);
  const code = (id: number) => codesOf(w(), id).effective.uniformat?.code;
  const before = savedText({ api, mid });
  expect(codesOf(w(), 30)).toMatchObject({ own: { uniformat: { code: 'B20', title: 'Walls' } }, others: [{ systemName: 'Own list', code: 'X1', from: 'element' }] });

  // An empty value clears the code instead of setting one.
  const set = (guids: string[], value: string, title = '') => editor.modelChange(setClassification({ guids: guids.map(guid), system: 'uniformat', code: value, title }), {});
  set(['wallA', 'wallB'], 'B30', 'Roofs');
  // Two relations are left: one that both walls share for B30, and that of the other list. The old
  // one of wall #30 held nothing else and went.
  expect([code(30), code(35), w().index.ofType('IFCRELASSOCIATESCLASSIFICATION').length]).toEqual(['B30', 'B30', 2]);
  // the reference of others is the source of another one, so it stays
  expect([61, 62, 63].map((id) => api.file(mid).has(id))).toEqual([true, true, false]);
  // Setting what is there already is refused and must leave no step behind. The two undos at the
  // end count on that.
  expect(() => set(['wallA'], 'B30')).toThrow('classify.err.same');
  set(['wallA', 'wallB'], '');
  // The reference must go with its last element, or the file would gather codes that nothing uses.
  expect([code(30), w().index.withText('IFCCLASSIFICATIONREFERENCE', 'Identification', 'B30')]).toEqual([undefined, []]);
  editor.undo();
  editor.undo();
  // Three calls but two undos: one for the clearing and one for B30. Equal text shows that removed
  // lines came back as they were.
  expect(savedText({ api, mid })).toBe(before);
});

test('default codes stand apart from own ones, and the older schema gets an edition', async () => {
  // Doors have three attributes fewer in IFC2X3, so the last three are cut from the sample before
  // it is opened under that schema.
  const { api, mid } = await openIfc(HOUSE.replace(/IFCDOOR\((.*?),\.DOOR\.,\.NOTDEFINED\.,\$\)/, 'IFCDOOR($1)'), 'IFC2X3');
  const w = new ModelWriter(null, api, mid);
  w.run(() => {
    // The result tells whether something changed. The same code as default and as own are two
    // separate facts, so both calls write, and only the repeated one does not.
    expect([setCode(w, 30, 'din276', '331', '', { isDefault: true }), setCode(w, 30, 'din276', '331'), setCode(w, 30, 'din276', '331')]).toEqual([true, true, false]);
  });
  expect(w.index.ofType('IFCRELASSOCIATESCLASSIFICATION')).toHaveLength(2);
  expect(codesOf(w, 30)).toMatchObject({ own: { din276: { code: '331' } }, fallback: { din276: { code: '331' } } });
  // This schema demands a source and an edition of a classification. No edition was given, so a
  // text stands in its place.
  expect(savedText({ api, mid })).toContain("IFCCLASSIFICATION('DIN','not stated',$,'DIN 276')");
});

test('schedules get a column for each system, when the project asks for it', async () => {
  const { api, mid } = await openIfc(CODED);
  const editor = new IfcEditor(IfcEngine, { api, modelID: mid });
  // The second row sums up two walls, of which only #30 has a UniFormat code. That makes it the
  // row where the codes differ.
  const given = { title: 'Walls', head: ['Name'], rows: [['A'], ['all']], ids: [[30], [30, 35]], total: ['2'] };
  const columns = () => {
    const all = { walls: given };
    scheduleColumns(all, new ModelWriter(null, api, mid), 'varies');
    return all.walls;
  };
  // The project doesn't ask for columns yet, so the very same object must come back, not a copy.
  expect(columns()).toBe(given);
  editor.modelChange(setProjectClassification(cleanRecord({ systems: ['uniformat'], schedules: true })), {});
  // A wall with B20 beside one with no code counts as differing. The total row gets an empty cell,
  // which keeps it as wide as the head.
  expect(columns()).toMatchObject({ head: ['Name', 'UniFormat'], rows: [['A', 'B20'], ['all', 'varies']], total: ['2', ''] });
});

test('a proposed code waits until it is accepted; an undo brings it back beside those that came later', async () => {
  const { api, mid } = await openIfc(HOUSE);
  const editor = new IfcEditor(IfcEngine, { api, modelID: mid });
  const w = () => new ModelWriter(null, api, mid);
  const tables = packIndex([{ id: 'p', system: 'din276', edition: '', rows: [['331', 'Load-bearing walls'], ['344', 'Doors']] }]);
  // Goes the way of the assistant's tool: check, store what passed, and give back the reasons for
  // the rest.
  const propose = (...given: object[]) => {
    const { ok, refused } = validate(w(), given, { system: 'din276', tables, by: 'A', at: '' });
    w().run((each) => void storeProposals(each, ok));
    return refused.map(({ why }) => why);
  };
  // The zeros that fill up the sample's GlobalIds are cut off, so the expected lists stay
  // readable.
  const open = () => openProposals(w()).map(({ code, guid: id }) => `${id.replace(/0+$/, '')} ${code}`);
  // Three are refused, each for its own reason: a code that the table lacks, an element that
  // doesn't exist, and no element at all.
  expect(propose({ id: guid('wallA'), code: '331', reason: 'It bears' }, { id: guid('wallB'), code: '999' }, { id: 'nobody', code: '331' }, { code: '331' })).toHaveLength(3);
  expect(open()).toEqual(['wallA 331']);
  // Accepting leaves the stored list alone. The proposal stops waiting because the wall now has a
  // code of its own.
  editor.modelChange(acceptProposals(openProposals(w())), {});
  expect([open(), codesOf(w(), 30).own.din276.title]).toEqual([[], 'Load-bearing walls']);
  propose({ id: guid('door'), code: '344' });
  // Takes back the code but not the door's proposal, which was stored outside the undo list. The
  // wall has no code again, so its proposal waits once more.
  editor.undo();
  expect(open()).toEqual(['wallA 331', 'door 344']);

  w().run((each) => setDeclined(each, new Set([`din276|${guid('wallA')}`]), true));
  // The three entries run in this order. The open list is read before the new proposals, the
  // declined 331 is refused, and 344 is taken for the same wall.
  expect([open(), propose({ id: guid('wallA'), code: '331' }), propose({ id: guid('wallA'), code: '344' })]).toEqual([['door 344'], ['The person declined this code for it.'], []]);
  expect(readProposals(w()).find(({ guid: id }) => id === guid('wallA'))?.declined).toEqual(['331']);
  // Wall A and the door have open proposals again, so only wall B still needs one.
  expect(candidatesFor(w(), { system: 'din276', elements: [30, 35, 43], limit: 5, after: 0 }).candidates.map(({ name }) => name)).toEqual(['B']);
});

test('a full list makes room for what waits', async () => {
  const { api, mid } = await openIfc(HOUSE);
  const w = new ModelWriter(null, api, mid);
  const item = (id: string, state = 'open') => cleanItem({ guid: id, system: 'din276', code: '331', state }) as Proposal;
  // Exactly as many as the list may hold, for elements that don't exist. Being full is allowed, so
  // nothing is thrown out yet.
  w.run((each) => void storeProposals(each, Array.from({ length: 5000 }, (_, at) => item(`gone${at}`))));
  let waiting = 0;
  w.run((each) => void (waiting = storeProposals(each, [item(guid('wallA')), item(guid('wallB'), 'declined')])));
  // Two more make 5002, and those without an element give way. Wall A waits. Wall B was declined
  // and is kept, but does not count as waiting.
  expect([waiting, readProposals(w).length]).toEqual([1, 2]);
});
