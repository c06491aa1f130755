/*
 * Checks the deliverables list and the responsibilities table without the panel, from plain values
 * up to a sample building. Two tests write through an editor and read back with a fresh writer, so
 * they cover storage and undo as well as the logic. The other two pass lists through the pure
 * functions and through CSV text and back. Ids such as p1, s2 and d3 are expected literally, so a
 * change in how they are given shows up here.
 */
import { expect, test } from 'vitest';
import { openBuilding } from '../building/sample-building';
import { alongWithIssue, planFor, recordIssueOp } from '../sheets/issue';
import { readSheets, saveSheet } from '../views/records/sheets';
import { addDeliverable, addFromModel, applyIssue, type Deliverables, deliverablesCsv, firstStages, issueInto, listTable, matrixTable, readDeliverables, saveDeliverables } from './deliverables';
import { readDeliverablesCsv } from './deliverables-table';
import { newId } from './document';
import { dutyIssues, readResponsibilities, readResponsibilitiesCsv, responsibilitiesCsv, saveResponsibilities, starterTable } from './responsibilities';

/**
 * Gives the key followed by its values, so expectations can name keys: a key with n as 3 comes out
 * as the key, a space and 3.
 */
const t = (key: string, values?: Record<string, unknown>) => [key, ...Object.values(values ?? {})].join(' ');
/**
 * The leading equals sign and the comma are there for the CSV checks: the name must leave with an
 * apostrophe before it, so that spreadsheets don't take it for a formula, and in quotes.
 */
const party = { id: 'p1', name: '=Ada, architect', role: '' };

test('sheets that go out are issued in the list, in the same step', async () => {
  // issueInto is hooked in by hand, so that recording an issue also updates the list. The array
  // belongs to the module, and the hook stays in it after this test.
  alongWithIssue.push((w, issue) => void issueInto(w, issue));
  const { editor, w } = await openBuilding([0]);
  const run = <R extends { id?: number | null }>(operation: Parameters<typeof editor.modelChange<R>>[0]) => editor.modelChange(operation, { label: 'x' });
  for (const number of ['A-1', 'A-2', 'A-3']) run(saveSheet({ number, title: 'Plan', paper: 'a3', titleBlock: 'strip', fields: {}, views: [{ kind: 'plan', ref: 'level0'.padEnd(22, '0'), x: 0, y: 0, ratio: 50 }] }));
  const sheets = readSheets(w());
  const { data, added } = addFromModel({ deliverables: [], stages: [] }, sheets, []);
  // Adding a second time gives 0, since sheets already in the list are recognised.
  expect([added, addFromModel(data, sheets, []).added]).toEqual([3, 0]);
  // An accepted row must be passed over when its sheet goes out: below, it keeps its status and
  // gets no issue while the other two become issued.
  data.deliverables[2].status = 'accepted';
  run(saveDeliverables(data, [party]));
  expect(readResponsibilities(w()).parties).toEqual([party]);
  const before = readDeliverables(w());
  run(recordIssueOp(planFor(w(), null, { date: '2026-05-04', name: 'Permit' }), null));
  const issued = { id: expect.any(String) as string, name: 'Permit', date: '2026-05-04' };
  expect(readDeliverables(w()).deliverables.map(({ status, issue }) => [status, issue])).toEqual([['issued', issued], ['issued', issued], ['accepted', null]]);
  // A single undo has to take back the issue and the list together, which proves that they were
  // one step.
  editor.undo();
  expect(readDeliverables(w())).toEqual(before);
});

test('the list follows the sheets, tells what is late, and leaves as a table', () => {
  const sheet = { id: 'sheet-1', number: 'A-1', title: 'Plan' };
  let data: Deliverables = { deliverables: [], stages: firstStages(['Design', 'design', 'Tender'], t) };
  expect(data.stages).toEqual([{ id: 's1', name: 'Design' }, { id: 's2', name: 'Tender' }]);
  data = addFromModel(data, [sheet, { ...sheet, id: 'sheet-2', number: 'A-2' }], []).data;
  data = addDeliverable(data, { title: 'Report', kind: 'report', due: '2026-01-01', stage: 's2', party: 'p1' });
  // Only the first sheet is given, with a new number: its row follows to B-7, while the row of the
  // second keeps A-2 and is marked removed. The fixed day makes the report, due a month earlier,
  // late whenever the test runs.
  const options = { t, now: '2026-02-01', sheets: [{ ...sheet, number: 'B-7' }] };
  expect(listTable(data, [party], options).rows.map(([title, , , , , status]) => [title, status])).toEqual([
    ['B-7 Plan', 'dlv.status.notstarted'], ['A-2 Plan (dlv.removed)', 'dlv.status.notstarted'], ['Report', 'dlv.status.notstarted (dlv.late)'],
  ]);
  const { head, rows, total } = matrixTable(data, [party], options);
  // The two sheets have no stage and fall in the last column, which gives its total of 2; the late
  // report stands alone under Tender.
  expect([head.slice(1), rows[2], total]).toEqual([['Design', 'Tender', 'dlv.none'], ['Report', '', '○!', ''], ['dlv.total.col', '0 · 0%', '1 · 0%', '2 · 0%']]);
  expect(deliverablesCsv(data, [party]).split('\r\n')[3]).toBe('d3,Report,report,,"\'=Ada, architect",Tender,2026-01-01,not started,,');
  expect(applyIssue(data, { id: '1', name: '', code: 'B', date: '', sheets: [{ id: 'sheet-2' }] }).changed).toBe(1);
  // The new number goes past both lists: p2 is in use and p5 is still pointed at, so the next is
  // p6.
  expect(newId([{ id: 'p2' }], 'p', ['p5'])).toBe('p6');
});

test('a list filled in elsewhere changes what was changed there', () => {
  const stages = [{ id: 's1', name: 'Design' }];
  const data = ['Plan', 'Report'].reduce<Deliverables>((all, title) => addDeliverable(all, { title, kind: 'report', party: 'p1', stage: 's1' }), { deliverables: [], stages });
  const csv = deliverablesCsv(data, [party]);
  expect(readDeliverablesCsv(csv, data, [party])).toEqual({ data, parties: [party], added: 0, changed: 0, errors: [] });
  const lines = csv.split('\r\n');
  lines[1] = lines[1].replace('not started', 'Issued');
  // Eve and Tender are unknown and must become p2 and s2, and the date is turned round to
  // 2026-09-22. The word `never` is no status, so that cell alone is refused.
  lines[2] = 'd2,Report,report,,Eve,Tender,22.09.2026,never,,';
  // The last line has no id and is therefore added as a new row.
  const read = readDeliverablesCsv([...lines.slice(0, 3), ',Model,model,,,,2026-01-02,,,'].join('\r\n'), data, [party]);
  expect(read.data.deliverables.map(({ title, party: by, stage, due, status }) => [title, by, stage, due, status])).toEqual([
    ['Plan', 'p1', 's1', '', 'issued'], ['Report', 'p2', 's2', '2026-09-22', 'not started'], ['Model', '', '', '2026-01-02', 'not started'],
  ]);
  expect([read.added, read.changed, read.errors]).toEqual([1, 2, [{ key: 'dlv.err.csvcell', fill: { line: 3, value: 'never' } }]]);
});

test('responsibilities read back as they were written, and are checked', async () => {
  const { editor, w } = await openBuilding([0]);
  const table = starterTable(t, [party, { id: 'p2', name: 'Bob', role: 'Builder' }]);
  const [one, two] = table.groups[0].tasks;
  // Two A and no R give both issues for the first task. The second has one of each and is fine,
  // and the untouched third lacks an R.
  one.cells = { p1: 'A', p2: 'A' };
  two.cells = { p1: 'R', p2: 'A' };
  editor.modelChange(saveResponsibilities(table), { label: 'x' });
  expect(readResponsibilities(w())).toEqual(table);
  expect(dutyIssues(table).slice(0, 2)).toEqual([{ task: 't1', kinds: ['noR', 'manyA'] }, { task: 't3', kinds: ['noR'] }]);
  const csv = responsibilitiesCsv(table);
  expect(readResponsibilitiesCsv(csv, table)).toEqual({ table, changed: 0, errors: [] });
  // C is taken, but X is no letter of the table, so that cell keeps its A. The changed cell and
  // the new party Eve make the 2 changes.
  const next = readResponsibilitiesCsv(csv.replace('R,A', 'C,X').replace(',Bob', ',Bob,Eve'), table);
  expect([next.table.groups[0].tasks[1].cells, next.table.parties.at(-1), next.changed, next.errors]).toEqual([{ p1: 'C', p2: 'A' }, { id: 'p3', name: 'Eve', role: '' }, 2, [{ key: 'resp.err.csvletter', fill: { line: 3, value: 'X' } }]]);
  // The stored text is broken JSON, and saving must refuse instead of writing over it.
  w().run((run) => void run.upsertPset(run.index.ofType('IFCPROJECT')[0], 'Orvane_Responsibilities', [['Table', 'IFCTEXT', '{']]));
  expect(() => editor.modelChange(saveResponsibilities(table))).toThrow('dlv.err.damaged');
});
