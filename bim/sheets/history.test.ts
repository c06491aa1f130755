/*
 * Exercises the issue register through its exported functions, with small histories built the way
 * a caller would build them. The issued helper plans each issue against the history so far and
 * then adds it, so the state and revision of a sheet follow from the issues before it. The other
 * cases feed in flat lists, file texts, records and element prints, and compare the whole result,
 * so a change in order or in a default shows up too. Cases share no state, as each one starts from
 * its own history.
 */
import { describe, expect, it } from 'vitest';
import { addIssue, changelogMarkdown, changelogTable, cleanHistory, comparePrints, explainChanges, emptyHistory, fromSheetIssues, LIMITS, mergeHistory, nextRev, packPrints, planIssue, putRecord, readHistoryJson, unpackPrints, type IssueHistory, type IssueRecord } from './history';
import { revisionRows } from './marks';

/**
 * Only the hash varies between issues of one sheet, as it alone decides between revised and
 * unchanged.
 */
const sheet = (id: string, hash: string) => ({ id, number: id.toUpperCase(), title: `Sheet ${id}`, hash, def: '', scope: null });
/// Issues of sheets, each given as "a1": its id and what it showed.
const issued = (...issues: string[][]): IssueHistory =>
  issues.reduce((history, sheets, i) => addIssue(history, planIssue(history, { date: `2026-01-0${i + 1}`, sheets: sheets.map(([id, hash]) => sheet(id, hash)) })), emptyHistory());

// "b" is raised to upper case before it counts on, "P09" keeps its two digits, and "REV-2" fits
// neither the number form nor plain letters, so it starts again at A.
it.each([['', 'A'], ['C', 'D'], ['Z', 'AA'], ['AZ', 'BA'], ['ZZ', 'AAA'], ['b', 'C'], ['P09', 'P10'], ['99', '100'], ['3', '4'], ['REV-2', 'A']])('after revision "%s" comes "%s"', (rev, next) => expect(nextRev(rev)).toBe(next));

describe('issues', () => {
  it('tell new, revised and unchanged sheets apart by their last issue', () => {
    const history = issued(['a1', 'b1'], ['b1'], ['a2', 'b1']);
    // The second issue has code B but holds only an unchanged sheet, so no sheet carries revision
    // B. When "a" changes in the third issue it takes that issue's code and goes from A straight
    // to C.
    expect(history.issues.map(({ sheets }) => sheets.map(({ state, rev }) => `${state} ${rev}`))).toEqual([['first A', 'first A'], ['unchanged A'], ['revised C', 'unchanged A']]);
    expect(changelogTable(history).rows).toEqual([['A', 'Sheet a', 'A', '', 'C', 'C'], ['B', 'Sheet b', 'A', '(A)', '(A)', 'A']]);
    expect(revisionRows(history.issues, 'a', [{ id: 'c', points: [], rev: 'C', note: 'Door moved' }]).map(({ rev, text }) => `${rev} ${text}`)).toEqual(['C Door moved', 'A ']);
  });

  it('are not lost when the register is full', () => {
    // A bare id is enough for cleanHistory to make a full issue, which fills the register exactly
    // to its limit.
    const full = { ...emptyHistory(), issues: Array.from({ length: LIMITS.issues }, (_, i) => cleanHistory({ issues: [{ id: `i${i}` }] }).issues[0]) };
    expect(addIssue(full, planIssue(full, { sheets: [] }))).toBe(full);
  });

  it('are merged in the order of their dates; undated ones stay where they are', () => {
    const of = (...dates: string[]) => ({ issues: dates.map((date, i) => ({ id: `${date || 'none'}${i}`, date })) });
    // The two dated issues trade the first and last places, while the undated one in the middle
    // keeps its own.
    const merged = mergeHistory(of('2024-03-01', ''), of('2024-01-01'));
    expect(merged.issues.map(({ date }) => date)).toEqual(['2024-01-01', '', '2024-03-01']);
    expect(merged.added).toEqual({ issues: 1, records: 0 });
    const own = issued(['a1'], ['a2']);
    expect(mergeHistory(own, own)).toMatchObject({ issues: own.issues, added: { issues: 0, records: 0 } });
  });

  it('come from a flat list, one for what went out together', () => {
    const entry = (sheet_: string, rev: string, date: string) => ({ sheet: sheet_, number: sheet_, rev, date, note: '' });
    // Two entries share a day and a note and become one issue. The id "s 1" turns into "s_1" both
    // times, so its second entry is recognised as a revision.
    const { issues } = fromSheetIssues([entry('s 1', 'A', '2026-01-01'), entry('s2', 'B', '2026-02-01'), entry('s 1', 'B', '2026-02-01')]);
    expect(issues.map(({ code, sheets }) => [code, ...sheets.map(({ id, state }) => `${id} ${state}`)])).toEqual([['A', 's_1 first'], ['B', 's2 first', 's_1 revised']]);
  });
});

it('a record keeps its place, and a newer one replaces it', () => {
  const put = (history: IssueHistory, id: string, title: string, at = '') => putRecord(history, { id, kind: 'instruction', title, at });
  const two = put(put(emptyHistory(), 'a', 'One'), 'b', 'Two');
  expect(put(two, 'a', 'New').records.map(({ title }) => title)).toEqual(['New', 'Two']);
  // Both records have the id "b"; "2026" sorts after the empty time of the first, so the later one
  // wins and stays in second place.
  expect(mergeHistory(two, put(emptyHistory(), 'b', 'Later', '2026')).records.map(({ title }) => title)).toEqual(['One', 'Later']);
});

it('element prints are packed without a loss and compared', () => {
  const prints = new Map([['a', { p: '1', g: '2', c: 'Ifc Wall', s: 'EG' }], ['b', { p: '1', g: '2', c: 'IfcDoor', s: 'EG' }]]);
  const text = packPrints(prints);
  expect(text).toBe('Ifc_Wall,IfcDoor|EG|a 1 2 0 0;b 1 2 1 0');
  expect(unpackPrints(text).get('b')).toEqual({ p: '1', g: '2', c: 'IfcDoor', s: 'EG' });
  expect(unpackPrints('a|b').size).toBe(0);
  // Element "a" also loses its class and storey here, yet only its shape counts as changed.
  expect(comparePrints(prints, new Map([['a', { p: '1', g: '3', c: '', s: '' }], ['c', { p: '', g: '', c: '', s: '' }]]))).toEqual({ added: ['c'], removed: ['b'], changed: [{ guid: 'a', props: false, shape: true }], same: 0 });
});

it('a history file says why it can’t be read', () => {
  const why = (text: string) => {
    const read = readHistoryJson(text);
    return read.ok ? 'read' : read.why;
  };
  // A missing version is no obstacle, but a missing format is.
  expect([why('{'), why('{}'), why('{"format":"orvane-issues","version":2}'), why('{"format":"orvane-issues"}')]).toEqual(['json', 'format', 'newer', 'read']);
});

it('the change log is a table that a "|" doesn’t break', () => {
  expect(changelogMarkdown(emptyHistory())).toBe('Nothing has been issued yet.');
  const history = issued(['a1']);
  history.issues[0].note = 'a|b';
  expect(changelogMarkdown(history).split('\n')[2]).toBe('| A | 2026-01-01 | information | 1 | 0 | a\\|b |');
});

it('changes since an issue are explained by the instructions about them', () => {
  const changes = { changed: [{ guid: 'a', props: true, shape: false }], added: ['b'], removed: ['c'], same: 1 };
  const record = (ref: string, elements: string[], date: string, issue = '') => ({ kind: 'instruction', ref, elements, date, issue }) as unknown as IssueRecord;
  // SI-1 counts by its date and SI-3 by naming the issue although it is older; SI-2 is a day too
  // early, so "b" stays unexplained.
  const records = [record('SI-1', ['a', 'x'], '2026-10-02'), record('SI-2', ['b'], '2026-09-30'), record('SI-3', ['c'], '2026-09-01', 'i1')];
  expect(explainChanges(changes, records, { id: 'i1', date: '2026-10-01' })).toEqual({ explained: 2, refs: ['SI-1', 'SI-3'] });
});
