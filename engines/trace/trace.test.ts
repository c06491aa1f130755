/*
 * Runs the trace engine through its index: ReqIF and XML in and out, digest chains, baselines,
 * roll-up, cycles, impact, tables, the V and the document index. Most tests start from one of
 * three builders, project, history and verified, or from a Trace of their own. A builder makes new
 * data at each call, so a test may edit, remove or forge entries without touching the next one.
 * Several expected lists depend on the order in which project adds its items and links, so a
 * change there shifts rows, gaps and distances in more than one test.
 */
import { expect, test } from 'vitest';
import {
  appendEntry, canonical, clean, compareBaselines, coverage, cycles, dhfIndex, digest, impact, makeBaseline, matrix, matrixCsv, parseXml, plainText,
  readHistory, readReqif, readTrace, rollup, START, Trace, veeCoverage, veeCsv, veeRows, verifyHistory, writeReqif, XmlError, type Entry, type Item,
} from './index';

/**
 * The ids "R 1" and "R_1" differ only in a character that an XML identifier may not hold, which
 * tries the writer's naming. The title of "R 1" begins like a formula and has quotes and tags, for
 * the CSV and XML escapes.
 */
const project = () => {
  const trace = new Trace();
  const add = (id: string, kind: Item['kind'], fields: Partial<Item> = {}) => trace.add({ id, kind, title: `${id} title`, ...fields });
  add('R1', 'requirement', { status: 'approved' });
  add('R 1', 'requirement', { parent: 'R1', title: '=SUM(A1) "quoted" & <tagged>', text: 'Two  blanks,\n\ta tab\nand lines' });
  add('R_1', 'requirement', { parent: 'R1' });
  add('R3', 'requirement', { status: 'rejected' });
  add('D1', 'design');
  add('I1', 'implementation', { attrs: { Status: 'merged', owner: 'Åsa' } });
  add('T1', 'test');
  add('T2', 'test');
  trace.link('T1', 'R 1', 'verifies');
  trace.link('T2', 'R_1', 'verifies');
  trace.link('D1', 'R 1', 'satisfies');
  trace.link('I1', 'D1', 'satisfies');
  // The pass bears the later time, so it stays the latest result although the fail is recorded
  // after it; the tables below expect T1=pass.
  trace.record('T1', 'pass', '2024-05-02T10:00:00Z');
  trace.record('T1', 'fail', '2024-05-01T10:00:00Z'); // noted late
  return trace;
};

test('a project goes out as ReqIF and comes back with the same matrix', () => {
  const trace = project();
  // A fixed time keeps the output independent of the clock.
  const file = writeReqif(trace, { title: 'Pump', at: 0 });
  const content = readReqif(file);
  const { trace: back, problems } = readTrace(content);
  expect([content.ok, content.problems, problems]).toEqual([true, [], []]);
  expect(matrix(back)).toEqual(matrix(trace));
  expect(matrixCsv(back)).toBe(matrixCsv(trace));
  expect(back.toJSON()).toEqual(trace.toJSON());
  expect(veeRows(back)).toEqual(veeRows(trace));
  // Every identifier is collected, whatever element it stands on, since ReqIF wants them unique
  // across the file. Turning the blank of "R 1" into an underscore without more would collide with
  // "R_1" and fail the size check.
  const identifiers = [...file.matchAll(/IDENTIFIER="([^"]*)"/g)].map((found) => found[1]);
  expect(new Set(identifiers).size).toBe(identifiers.length);
  expect(identifiers.every((id) => /^[A-Za-z_][\w.-]*$/.test(id))).toBe(true);
});

test('ReqIF keeps parents that its tree has no room for', () => {
  const trace = new Trace();
  // R0 has no parent and R199 has 199 ancestors. The reader refuses 201 open elements, as a case
  // further down shows, so such a chain cannot be nested whole and the parents must survive in
  // another way.
  for (let i = 0; i < 200; i++) trace.add({ id: `R${i}`, kind: 'requirement', parent: i ? `R${i - 1}` : null });
  // A and B are each other's parent, so neither can be the root of a tree, and the parent of C
  // does not exist; all three must come back unchanged.
  trace.add({ id: 'A', kind: 'requirement', parent: 'B' });
  trace.add({ id: 'B', kind: 'requirement', parent: 'A' });
  trace.add({ id: 'C', kind: 'requirement', parent: 'nowhere' });
  expect(readTrace(readReqif(writeReqif(trace))).trace.toJSON()).toEqual(trace.toJSON());
});

test('a file of another tool is read by its long names', () => {
  const value = (definition: string, tag: string, body: string) =>
    `<ATTRIBUTE-VALUE-${tag}><DEFINITION><ATTRIBUTE-DEFINITION-${tag}-REF>${definition}</ATTRIBUTE-DEFINITION-${tag}-REF></DEFINITION>${body}</ATTRIBUTE-VALUE-${tag}>`;
  const object = (id: string, values: string) => `<SPEC-OBJECT IDENTIFIER="${id}"><VALUES>${values}</VALUES></SPEC-OBJECT>`;
  const relation = (to: string) =>
    `<SPEC-RELATION><TYPE><SPEC-RELATION-TYPE-REF>r</SPEC-RELATION-TYPE-REF></TYPE><SOURCE><SPEC-OBJECT-REF>o1</SPEC-OBJECT-REF></SOURCE><TARGET><SPEC-OBJECT-REF>${to}</SPEC-OBJECT-REF></TARGET></SPEC-RELATION>`;
  // The replacement hits the first match alone, the opening tag, so the closing tag stays valid
  // while the value 7 sits in an attribute.
  const foreign = value('id', 'INTEGER', '').replace('INTEGER>', 'INTEGER THE-VALUE="7">');
  // The document type hides an apostrophe in a comment and "]>" in a quoted entity, and neither
  // may end it early. Both objects carry the foreign id 7, and one relation points to an object
  // that is not there.
  const { items, links, problems } = readReqif(`<?xml version="1.0"?><!DOCTYPE x [<!-- don't --><!ENTITY a "]>">]>
    <r:REQ-IF xmlns:r="x"><r:CORE-CONTENT><REQ-IF-CONTENT>
    <DATATYPES><DATATYPE-DEFINITION-ENUMERATION IDENTIFIER="e"><SPECIFIED-VALUES><ENUM-VALUE IDENTIFIER="v" LONG-NAME="Approved"/></SPECIFIED-VALUES></DATATYPE-DEFINITION-ENUMERATION></DATATYPES>
    <SPEC-TYPES><SPEC-RELATION-TYPE IDENTIFIER="r" LONG-NAME="Link"/><SPEC-OBJECT-TYPE IDENTIFIER="t"><SPEC-ATTRIBUTES>
      <A IDENTIFIER="text" LONG-NAME="ReqIF.Text"/><A IDENTIFIER="status" LONG-NAME="Status"/><A IDENTIFIER="id" LONG-NAME="ReqIF.ForeignID"/><A IDENTIFIER="risk" LONG-NAME="Risk"/>
    </SPEC-ATTRIBUTES></SPEC-OBJECT-TYPE></SPEC-TYPES>
    <SPEC-OBJECTS>
      ${object('o1', foreign + value('text', 'XHTML', '<THE-VALUE><x:div><x:p>The pump   starts.</x:p><x:p>At <x:b>once</x:b>.</x:p></x:div></THE-VALUE>')
        + value('status', 'ENUMERATION', '<VALUES><ENUM-VALUE-REF>v</ENUM-VALUE-REF></VALUES>'))}
      ${object('o2', foreign + value('risk', 'STRING', '').replace('STRING>', 'STRING THE-VALUE="high">'))}
    </SPEC-OBJECTS><SPEC-RELATIONS>${relation('o2')}${relation('gone')}</SPEC-RELATIONS></REQ-IF-CONTENT></r:CORE-CONTENT></r:REQ-IF>`);
  // The first object takes the id 7, and the second, finding it in use, keeps its identifier o2.
  // Without a title of its own, the first gets its opening paragraph, with the run of blanks
  // closed up. Approved arrives through the enumeration and is lowered, while Risk, which is no
  // known field, lands in attrs under its long name.
  expect(items).toEqual([
    { id: '7', kind: 'requirement', title: 'The pump starts.', text: 'The pump starts.\nAt once.', status: 'approved', parent: null, attrs: {} },
    { id: 'o2', kind: 'requirement', title: '', text: '', status: null, parent: null, attrs: { Risk: 'high' } },
  ]);
  // The relation to "gone" is dropped with a warning, and the type named Link comes in as
  // references.
  expect(links).toEqual([{ from: '7', to: 'o2', type: 'references' }]);
  expect(problems.map(({ code, severity }) => [code, severity])).toEqual([['trace.reqif-link', 'warning'], ['trace.reqif-retyped', 'warning']]);
});

// The 201 tags are never closed either, yet depth is the first problem reported, so the limit has
// to apply while elements open and not at the end.
test.each([
  ['<a><b></a></b>', 'trace.reqif-malformed'],
  ['', 'trace.reqif-malformed'],
  ['<a x="1" x="2"/>', 'trace.reqif-malformed'],
  ['<a>'.repeat(201), 'trace.reqif-depth'],
  ['<html/>', 'trace.reqif-other'],
])('%j is no ReqIF file', (text, code) => {
  const { ok, problems } = readReqif(text);
  expect([ok, problems[0].code]).toEqual([false, code]);
});

test('XML is read as it stands, its entities decoded', () => {
  // A line break written as a reference stays in the attribute, while a plain one turns into a
  // space, as XML normalises attributes. The prefix goes from the name, and only the four br
  // elements count as children.
  const node = parseXml('\ufeff<a:p q="1&#10;2\n3 &lt;">&#x1F600;&#0;&#xD800;&nbsp;<!-- no --><![CDATA[<&amp;>]]><br/><br/><br/><br/> end </a:p>');
  expect([node.name, node.attrs.q, node.children.length]).toEqual(['p', '1\n2 3 <', 4]);
  // The references to zero and to a lone surrogate leave nothing, the unknown entity stays as
  // written, and CDATA is not decoded. Four br in a row shrink to one blank line.
  expect(plainText(node)).toBe('😀&nbsp;<&amp;>\n\nend');
  expect(() => parseXml('<a>\n<b></a>')).toThrow(XmlError);
});

// ------------------------------------------------------------------------------------------------

const history = () => {
  const entries: Entry[] = [];
  // The blanks show that who is trimmed and what is kept as given; the bare date becomes midnight
  // in UTC.
  appendEntry(entries, { who: ' Ada ', what: ' opened ', at: '2024-05-01' });
  for (const detail of ['first', 'second', 'third']) appendEntry(entries, { who: 'Ada', what: 'changed', detail, at: '2024-05-02' });
  return entries;
};

test('a history is a chain of digests', () => {
  const entries = history();
  expect(entries[0]).toMatchObject({ n: 1, at: '2024-05-01T00:00:00.000Z', who: 'Ada', what: ' opened ', prev: START });
  expect(entries[1].prev).toBe(entries[0].hash);
  // The trip through JSON stands for storage: the digests must still match on what is read back.
  expect(verifyHistory(readHistory(JSON.parse(JSON.stringify(entries))))).toEqual({ ok: true, entries: 4, firstBad: null, reason: null, head: entries[3].hash });
  // An empty history is valid, and its head is START, the same value that the first entry has as
  // prev.
  expect(verifyHistory([])).toEqual({ ok: true, entries: 0, firstBad: null, reason: null, head: START });
});

test.each<[string, (entries: Entry[]) => void, number, string]>([
  ['an edited detail', (entries) => (entries[1].detail = 'firsT'), 2, 'hash'],
  ['a moved boundary between texts', (entries) => Object.assign(entries[1], { what: 'change', detail: 'dfirst' }), 2, 'hash'],
  ['an edited digest', (entries) => (entries[1].hash = START), 2, 'hash'],
  ['an edited entry with a digest to match', (entries) => {
    // The forged entry is appended to a copy of the first one, so it gets a matching digest and
    // passes by itself. The third entry still holds the old digest in prev, which is why the break
    // shows at 3 and not at 2.
    const own = entries.slice(0, 1);
    appendEntry(own, { ...entries[1], detail: 'forged' });
    entries[1] = own[1];
  }, 3, 'prev'],
  ['a missing entry', (entries) => entries.splice(1, 1), 2, 'number'],
  ['a number as text', (entries) => ((entries[2] as { n: unknown }).n = '3'), 3, 'number'],
  ['no entry at all', (entries) => (entries[3] = null as never), 4, 'shape'],
])('%s is reported at its place', (_, edit, firstBad, reason) => {
  const entries = history();
  edit(entries);
  // Places count from 1, so firstBad - 2 is the index of the last good entry, whose digest is the
  // head: a break at 2 gives entries[0]. A case that breaks at 1 would read index -1 and throw.
  expect(verifyHistory(entries)).toMatchObject({ ok: false, firstBad, reason, head: entries[firstBad - 2].hash });
});

test('digests are SHA-256 over a text that the order of keys does not change', () => {
  // Keys are sorted, an undefined field is left out and NaN becomes null, as in JSON.
  expect(canonical({ b: 1, a: [1, null, NaN], gone: undefined })).toBe('{"a":[1,null,null],"b":1}');
  expect(canonical(['\ud800', -0, 1e21])).toBe('["\\ud800",0,1e+21]');
  // printf '"abc"' | sha256sum; the second fills more than one block
  expect(digest('abc')).toBe('6cc43f858fbb763301637b5af970e2a46b46f461f27e5a0f41e009c59b827b25');
  // With its quotes the text has 58 bytes, and SHA-256 adds at least 9 for the marker bit and the
  // length. That makes 67, more than the 64 of one block.
  expect(digest('abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq')).toBe('6972296721b07ad5b1dad501b3ff1424f0358d51e0f2058339d126777c32cb36');
});

test('baselines tell what was added, removed and changed', () => {
  const [old, now] = [{ b: 1, a: { x: 1, y: 2 }, gone: 0 }, { new: 1, a: { y: 2, x: 1 }, b: 2 }].map((items) => makeBaseline(items, { id: 'B', at: 0 }));
  // The item a has the same fields in another order and counts as the same, while b went from 1 to
  // 2.
  expect(compareBaselines(old.items, now.items)).toEqual({ added: ['new'], removed: ['gone'], changed: ['b'], same: 1 });
  // Without an older baseline everything is new, and the names come sorted, not in the order
  // given.
  expect(compareBaselines(null, now.items).added).toEqual(['a', 'b', 'new']);
  // The digest covers the items alone, so different ids still give equal digests.
  expect(makeBaseline({ a: 1, b: 2 }, { id: 'x' }).digest).toBe(makeBaseline({ b: 2, a: 1 }, { id: 'y' }).digest);
});

// ------------------------------------------------------------------------------------------------

const verified = (outcomes: Record<string, string[]>, links: [string, string][] = []) => {
  const trace = new Trace();
  for (const [id, list] of Object.entries(outcomes)) {
    trace.add({ id, kind: 'requirement' });
    // Tests are named by requirement and place, as A-0 and A-1, and each is linked even if it has
    // no result, which makes it count as never run.
    list.forEach((outcome, i) => {
      trace.add({ id: `${id}-${i}`, kind: 'test' });
      trace.link(`${id}-${i}`, id, 'verifies');
      if (outcome) trace.record(`${id}-${i}`, outcome as 'pass');
    });
  }
  // The first of a pair derives from the second, so ['B', 'A'] makes B a part of A.
  for (const [from, to] of links) trace.link(from, to, 'derives');
  return trace;
};

test.each<[string, Record<string, string[]>, [string, string][], string]>([
  ['one pass and one never run', { A: ['pass', ''] }, [], 'pending'],
  ['a fail among them', { A: ['pass', '', 'fail'] }, [], 'failed'],
  ['no test', { A: [] }, [], 'untested'],
  ['no test of its own, its parts verified', { A: [], B: ['pass'], C: ['pass'] }, [['B', 'A'], ['C', 'A']], 'verified'],
  ['one part untested', { A: [], B: ['pass'], C: [] }, [['B', 'A'], ['C', 'A']], 'untested'],
  ['passes itself, a part failed', { A: ['pass'], B: ['fail'] }, [['B', 'A']], 'failed'],
  ['a circle', { A: ['pass'], B: ['pass'] }, [['B', 'A'], ['A', 'B']], 'verified'],
])('a requirement with %s', (_, outcomes, links, state) => {
  // A fail outweighs a missing result, and a failed or untested part outweighs what the whole has
  // shown itself. The circle must end and not go round for ever.
  expect(rollup(verified(outcomes, links)).get('A')).toBe(state);
});

test('chains as long as a model allows are walked', () => {
  const trace = new Trace();
  // With the one test this makes 50,000 items. A walk that called itself for each level could
  // exhaust the stack at such a depth.
  const count = 49_999;
  for (let i = 0; i < count; i++) trace.add({ id: `R${i}`, kind: 'requirement', parent: i ? `R${i - 1}` : null });
  trace.add({ id: 'T', kind: 'test' });
  trace.link('T', `R${count - 1}`, 'verifies');
  trace.record('T', 'fail');
  // Only the last requirement has a test, so tested is 1, but its fail climbs through all parents
  // and failed is the full count. The last one has nothing beneath it, hence count - 1 satisfied.
  expect(coverage(trace)).toMatchObject({ requirements: count, satisfied: count - 1, tested: 1, failed: count });
  expect(cycles(trace)).toEqual([]);
  trace.change('R0', { parent: `R${count - 1}` });
  // Closing the chain makes one ring; its first item is repeated at the end, so it has one entry
  // more than there are requirements.
  expect(cycles(trace).map((cycle) => [cycle.length, cycle[0] === cycle.at(-1)])).toEqual([[count + 1, true]]);
});

test('cycles name their items', () => {
  const trace = verified({ A: [], B: [] }, [['A', 'B'], ['B', 'A']]);
  trace.add({ id: 'S', parent: 'S' });
  expect(cycles(trace)).toEqual([['S', 'S'], ['A', 'B', 'A']]);
});

test('impact goes along links and parents, nearest first', () => {
  const trace = project();
  trace.link('R1', 'elsewhere', 'references');
  // The walk goes both ways: from D1 to "R 1", up to R1 and down again to R_1, whose test T2 is at
  // distance 4.
  expect(impact(trace, 'D1').map(({ id, distance }) => `${id} ${distance}`)).toEqual(['I1 1', 'R 1 1', 'R1 2', 'T1 2', 'R_1 3', 'elsewhere 3', 'T2 4']);
  // A link may point to an id without an item; it is still listed, with no kind and no title.
  expect(impact(trace, 'R1').find(({ id }) => id === 'elsewhere')).toEqual({ id: 'elsewhere', distance: 1, kind: null, title: '' });
  // The limit counts items, not steps: two items lie at distance 1, and as they do not fit into a
  // max of 1, neither is given. R3 has no links or relatives.
  expect([impact(trace, 'D1', { max: 1 }), impact(trace, 'R3')]).toEqual([[], []]);
  expect(impact(trace, 'D1', { max: 2 }).length).toBe(2);
});

test('tables open in a spreadsheet', () => {
  // Index 2 is the third line, after the headings and R1. The apostrophe keeps a spreadsheet from
  // running the title as a formula.
  expect(matrixCsv(project()).split('\r\n')[2]).toBe(`R 1,"'=SUM(A1) ""quoted"" & <tagged>",,D1,T1,T1=pass,verified`);
  expect(matrixCsv(new Trace())).toBe('Requirement,Title,Status,Satisfied by,Verified by,Results,State\r\n');
  expect(veeCsv(project()).split('\r\n')[2]).toMatch(/,D1,I1,T1,T1=pass,yes$/);
});

test('the V shows its gaps both ways', () => {
  const trace = project();
  trace.add({ id: 'D2', kind: 'element' });
  trace.add({ id: 'T3', kind: 'test' });
  // T9 has a result but no item, which is the stray gap below.
  trace.record('T9', 'pass');
  const { requirements, stages, complete, gaps } = veeCoverage(trace);
  // R3 is rejected and not counted, which leaves three; only "R 1" has a design, an implementation
  // and a passed test.
  expect([requirements, stages.test, complete]).toEqual([3, { n: 2, share: 2 / 3 }, { n: 1, share: 1 / 3 }]);
  // The slice cuts off "trace:vee-", ten characters. R1 has children and so gets info where the
  // leaf R_1 gets a warning.
  expect(gaps.map(({ id, severity }) => `${id.slice(10)} ${severity}`)).toEqual([
    'design:R1 info', 'design:R_1 warning', 'implementation:D2 warning', 'test:R1 info', 'notrun:T2 warning', 'notrun:T3 warning',
    'satisfies:D2 warning', 'verifies:T3 warning', 'stray:T9 warning',
  ]);
});

test('a design history lists its documents by section', () => {
  const trace = new Trace();
  trace.add({ id: 'D', kind: 'document', attrs: { section: 'Design plan', approved: 'Ada' } });
  trace.add({ id: 'E', kind: 'document', attrs: { section: 'Elsewhere', version: '2' } });
  trace.link('D', 'R', 'references');
  const { sections, unsectioned, problems } = dhfIndex(trace, ['Design plan', 'Validation']);
  expect(sections[0].documents).toEqual([{ id: 'D', title: '', version: '', approved: 'Ada', supports: ['R'] }]);
  expect(unsectioned.map(({ id }) => id)).toEqual(['E']);
  // Validation has no document and D no version. E has a version, so its unlisted section only
  // puts it among the unsectioned.
  expect(problems.map(({ id, severity }) => `${id} ${severity}`)).toEqual(['trace:dhf-empty:Validation info', 'trace:dhf-version:D info']);
});

test('what cannot join a model is refused; stored data loses only that', () => {
  const trace = project();
  expect(() => trace.add({ id: 'R1' })).toThrow('There already is an item "R1".');
  // Removal clears the parent of the children, so no item is left pointing to R1.
  trace.remove('R1');
  expect([trace.items.get('R 1')?.parent, trace.children('R1')]).toEqual([null, []]);
  const { trace: read, problems } = readTrace({ items: [{ id: 'A', kind: 'test' }, { id: 'A' }, null, {}], links: [{ from: 'A', to: 'B', type: 'owns' }], results: 5 });
  // Only the first A survives. Three problems come back with counts of 1, 2 and 1, so refused
  // entries are reported in groups.
  expect([read.items.size, problems.map(({ found }) => found)]).toEqual([1, [1, 2, 1]]);
  // The direction override and the zero character go, while tab and line break stay.
  expect(clean('a\u202eb\tc\u0000\n')).toBe('ab\tc\n');
});
