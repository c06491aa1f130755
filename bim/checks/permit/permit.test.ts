/*
 * Builds one invented pack, runs it through the checklist, the advice and the exports, and
 * compares what comes out with fixed values. Sheets and counts are made by small helpers, so most
 * tests need no building. The one about stored answers opens a sample building, because it has to
 * write to a model and undo that. The last two tests cover the names of package files and the
 * merging of equal problems.
 */
import { expect, test } from 'vitest';
import { cleanPack } from '../../../engines/regulations';
import { openBuilding } from '../../building/sample-building';
import { answered, type ChecklistPack, checklistCsv, checklistMarkdown, cleanState, modelFacts, readState, resolveChecklist, saveStateOp, sheetWhy, type State } from './checklist';
import { advice, packageEntries, problemComments, processMarkdown } from './submission';

/**
 * Shared by the tests, which relies on `answered` giving back a new state: the rows resolved from
 * NONE after the answers below still expect the deed to be missing.
 */
const NONE: State = { links: {}, supplied: {}, na: {} };
/**
 * Stands in for the translations: the key, then the values in the order the caller wrote them.
 * Expected texts such as 'permit.problem.elements three 3' therefore depend on `text` coming
 * before `n` in the call.
 */
const t = (key: string, vars: Record<string, unknown> = {}) => [key, ...Object.values(vars)].join(' ');

/**
 * The items differ in how they can be met: by a view at a scale, by a schedule or a title, by a
 * document that no sheet can show, and under a condition in `when`.
 */
function list(): ChecklistPack {
  const sources = [{ title: 'Invented bylaw', url: 'https://example.org/bylaw', fetched: '2026-01-05', licence: '' }];
  const items = [
    { id: 'plans', title: 'Floor plans', clause: '4.1', scale: { text: '1:50 or larger', maxDenominator: 50 }, satisfy: [{ view: ['plan'] }] },
    { id: 'doors', title: 'Door list', satisfy: [{ schedule: ['doors'] }, { words: ['door list'] }] },
    { id: 'deed', title: 'Deed', document: true, satisfy: [] },
    { id: 'trees', title: 'Tree plan', when: 'with trees on the site', satisfy: [{ words: ['trees'] }] },
    { id: 'plot', title: 'Plot', when: 'outside towns', satisfy: [{ view: ['site'] }] },
  ];
  // The title carries Markdown and HTML signs to show that they are escaped. The fee's `source` is
  // a position in `sources`, here the first.
  const process = { authority: 'Town', sources, steps: [{ id: 'ask', title: 'Ask *first* <b>', who: 'Owner', fee: { text: '10', source: 0 } }] };
  // The pack goes through the real cleaning, so the tests see the shape the program works with.
  // 'A3' has to come out in small letters, or sheets on 'a3' would count as wrong paper.
  const { pack, errors } = cleanPack({ format: 'wj-regs-pack', version: 1, id: 'town-test', name: 'Town', jurisdiction: { country: 'ZZ', region: '', name: 'Town' }, rules: {}, submission: { sources, items, format: { files: 'PDF', papers: ['A3', 'a2'] } }, process });
  // Says why the pack was refused, and lets the type below promise a submission.
  if (!pack?.submission) throw new Error(errors.join('; '));
  return { ...pack, submission: pack.submission };
}
/**
 * The number is what follows 'sheet-', so 'sheet-1' gets '1'. Views are at 1:50, just inside the
 * limit of the floor plans.
 */
const sheet = (id: string, title: string, ...views: [kind: string, ref: string][]) => ({ id, number: id.slice(6), title, paper: 'a3', fields: {}, views: views.map(([kind, ref]) => ({ kind, ref, ratio: 50, x: 0, y: 0 })) });
/**
 * The counts return in the hints: three doors as 'schedule:doors:3', two building lines and one
 * servitude as 'site:2:1'.
 */
const facts = (...sheets: ReturnType<typeof sheet>[]) => modelFacts({ sheets, counts: { doors: 3, windows: 0, rooms: 0, walls: 4 }, site: { outline: true, buildingLines: 2, servitudes: 1 } });

test('a sheet shows an item by its views, its schedules or its title', () => {
  const why = (title: string, views: [string, string][], satisfy: Parameters<typeof sheetWhy>[1]['satisfy']) => sheetWhy(facts(sheet('sheet-1', title, ...views)).sheets[0], { satisfy });
  // The reason names the kind as the item asks for it, 'ceiling', and not the 'rcp' of the view.
  expect(why('', [['rcp', 'x']], [{ view: ['plan', 'ceiling'] }])).toBe('view:ceiling');
  expect(why('', [['schedule', 'doors']], [{ view: ['plan'] }, { schedule: ['doors'] }])).toBe('schedule:doors');
  expect(why('The Door List, level 1', [], [{ words: ['door list'] }])).toBe('title');
  // Words match whole words of a title: 'door' inside 'Outdoor' is not enough.
  expect(why('Outdoor', [], [{ words: ['door'] }])).toBe('');
});

test('the rows follow the sheets and the answers', () => {
  const pack = list();
  const statuses = (state: State, ...sheets: ReturnType<typeof sheet>[]) => resolveChecklist(pack, facts(...sheets), state).map(({ status, hint }) => [status, hint].filter(Boolean).join(' '));
  // The results stand in the order of the items in the pack, whatever the sheets are.
  expect(statuses(NONE, sheet('sheet-1', 'Ground', ['plan', 'x']))).toEqual(['linked', 'missing schedule:doors:3', 'missing', 'missing', 'missing site:2:1']);
  const state = answered(answered(answered(NONE, 'deed', 'supplied'), 'trees', 'na'), 'doors', 'sheet-9');
  // No sheets are given here, so the link of the doors to 'sheet-9' leads nowhere and the row is
  // missing with the hint 'gone'.
  expect(statuses(state)).toEqual(['missing', 'missing gone', 'supplied', 'na', 'missing site:2:1']);
  // An empty answer takes the earlier one away instead of storing an empty value.
  expect(answered(state, 'deed', '')).toEqual({ ...state, supplied: {} });
  const rows = resolveChecklist(pack, facts(), NONE);
  // The tree plan and the plot are missing too, but they hang on a condition, so no advice is
  // given about them.
  expect(advice(pack, rows, facts()).map(({ code, id }) => [code, id])).toEqual([['submission.drawing.missing', 'plans'], ['submission.drawing.missing', 'doors'], ['submission.document.missing', 'deed']]);
  // 1:100 is smaller than the 1:50 the plans need, so the sheet still shows the item but draws
  // advice on its scale.
  const small = modelFacts({ sheets: [{ ...sheet('sheet-1', 'Ground'), views: [{ kind: 'plan', ref: 'x', x: 0, y: 0, ratio: 100 }] }], counts: facts().counts, site: facts().site });
  expect(advice(pack, resolveChecklist(pack, small, NONE), small)[0]).toMatchObject({ code: 'submission.scale', id: 'sheet-1', vars: { found: '1:100' } });
  // Both sheets are on A1, but the second shows nothing that is asked for. Advice on paper comes
  // before the rest, so it is found at the front.
  const large = facts({ ...sheet('sheet-1', 'Ground', ['plan', 'x']), paper: 'a1' }, { ...sheet('sheet-2', 'Notes'), paper: 'a1' });
  expect(advice(pack, resolveChecklist(pack, large, NONE), large)[0]).toMatchObject({ code: 'submission.paper', id: 'sheet-1', vars: { found: 'A1', papers: 'A3, A2' } });
  // Index 0 is the heading line, so this is the row of the first item.
  expect(checklistCsv(pack, rows, t).split('\r\n')[1]).toBe('Town,Floor plans,4.1,always,missing,,,https://example.org/bylaw,2026-01-05,no');
  expect(checklistMarkdown(pack, rows, t)).toContain('- [ ] Floor plans (4.1): permit.cl.status.missing');
  expect(processMarkdown(pack, t)).toContain('1. **Ask \\*first\\* \\<b\\>** (Owner)\n   - permit.sub.fee 10 (Invented bylaw, 2026-01-05)');
});

test('answers are kept in the file and cleaned when they are used', async () => {
  const { editor, w } = await openBuilding([0]);
  expect(readState(w())).toEqual({ pack: '', state: NONE });
  // Saved through a change of the model, which is what makes the undo at the end of the test
  // possible.
  editor.modelChange(saveStateOp({ pack: 'town-test', state: answered(NONE, 'plans', 'sheet-12') }), { label: 'x' });
  expect(readState(w())).toEqual({ pack: 'town-test', state: { ...NONE, links: { plans: 'sheet-12' } } });
  // Three things drop out: a link with too long a sheet number, an id the pack doesn't have, and
  // the string 'true' where only the boolean counts.
  expect(cleanState({ links: { plans: 'sheet-1234567', doors: 'sheet-12', other: 'sheet-1' }, supplied: { deed: 'true', plans: true }, na: {} }, list())).toEqual({ links: { doors: 'sheet-12' }, supplied: { plans: true }, na: {} });
  editor.modelChange(saveStateOp({ pack: '', state: NONE }), { label: 'x' });
  expect(readState(w()).pack).toBe('');
  editor.undo();
  expect(readState(w()).pack).toBe('town-test');
});

test('files of a package stay in their folder, and none replaces another', () => {
  const named = (...names: string[]) => packageEntries(names.map((name) => ({ name, data: 'x' }))).map(({ name }) => name);
  // 'Report.pdf' equals the first name but for its capital, and ' (2)' is taken by a file of that
  // name, so it gets ' (3)'.
  expect(named('report.pdf', 'report (2).pdf', 'Report.pdf')).toEqual(['report.pdf', 'report (2).pdf', 'Report (3).pdf']);
  expect(named('/a\\..\\b/./c.txt', 'C:\\x.ifc', '..', 'plain', 'plain')).toEqual(['a/b/c.txt', 'x.ifc', 'plain', 'plain (2)']);
  // Absent data drops a file, while an empty string is a file of no bytes and stays.
  expect(packageEntries([null, { name: 'a' }, { name: 'b', data: '' }]).map(({ name }) => name)).toEqual(['b']);
});

test('the same problem many times is one comment', () => {
  const problem = (text: string, more = {}) => ({ code: 'x', severity: 'warning' as const, text, source: 'halvyn.audit', ...more });
  // The info and the problem from 'halvyn.regs' are left out. 'three' arrives after 'one' but
  // stands first, with its count put in the text.
  const comments = problemComments([problem('one'), problem('three'), problem('three'), problem('three'), problem('quiet', { severity: 'info' }), problem('rule', { source: 'halvyn.regs' })], t);
  expect(comments.map(({ text, n }) => [text, n])).toEqual([['permit.problem.elements three 3', 3], ['one', 1]]);
});
