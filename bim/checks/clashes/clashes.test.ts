/*
 * These tests check how clash hits are compared from run to run, grouped, cleaned, kept in the IFC
 * model and turned into issues, and how rule sets are cleaned, listed and imported. Most of them
 * pass plain records through functions that hand back the next record, so one test can chain
 * several runs under made-up days such as 'mon' and 'tue'. The last two open a small sample house,
 * where saving goes through the editor and reading through a writer.
 */
import { expect, test } from 'vitest';
import { connectedPairs } from '../../services/connected-pairs';
import * as IfcEngine from '../../ifc/engine';
import { IfcEditor } from '../../model/editor';
import { guid, HOUSE, openIfc, savedText } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { carryGroups, cleanHit, cleanResult, compareRuns, countsOf, groupBy, groupRows, groupTopics, handGroup, type Hit, type Result, setApproved, setGroupStatus, toHits } from './results';
import { cleanRuleSet, copyRuleSet, exportRuleSets, importRuleSets, LIMITS, type RuleSet, upsertRuleSet } from './rules';
import { readResult, readRules, saveOp } from './store';

/**
 * The id is the two guids joined by a bar, which is how the tests name a hit later on. `more` is
 * spread after cleaning, so its values go in as given. Only x varies, so the distance between two
 * hits is the difference of their x.
 */
const hit = (ga: string, gb: string, x = 0, more: Partial<Hit> = {}): Hit => ({ ...cleanHit({ id: `${ga}|${gb}`, ga, gb, na: ga, nb: gb, ca: 'IfcWall', cb: 'IfcPipeSegment', level: 'L1', pt: [x, 0, 0], state: 'new' })!, ...more });

/// One run after the other, as the panel does it.
function run(previous: Result | null, hits: Hit[], at: string, rules = 'A'): Result {
  // The runs are compared first, because the groups are then carried onto the hits that came out
  // of that comparison.
  return carryGroups(previous, compareRuns(previous, hits, { at, posTol: 0.01, rules, tol: 0.01 }));
}

test('one hit for each pair, the hard clash first', () => {
  // Element 3 has no guid, so its id falls back to its key, as k3. Only element 2 has a level.
  const facts = (key: number) => ({ guid: key === 3 ? undefined : `g${key}`, name: `N${key}`, cls: 'IfcWall', level: key === 2 ? 'L2' : '' });
  const raw = [
    { a: 2, b: 1, point: [1, 2, 3], depth: 0.02, kind: 'hard' },
    { a: 1, b: 2, point: [9, 9, 9], depth: 0.5, kind: 'soft' },
    { a: 1, b: 3, point: [0, 0, 0], depth: 0.1, kind: 'soft' },
  ] as const;
  // The last argument turns the axes: [1, 2, 3] becomes [1, -3, 2].
  const hits = toHits(raw.map((each) => ({ ...each, point: [...each.point] })), facts, ([x, y, z]) => [x, -z, y]);
  // The pairs 2-1 and 1-2 are one hit. The hard clash gives the point although the soft one is
  // deeper (0.5 against 0.02), and the level comes from element 2 because element 1 has none.
  expect(hits.map(({ id, na, level, pt, kind }) => [id, na, level, pt, kind])).toEqual([['g1|g2', 'N1', 'L2', [1, -3, 2], 'hard'], ['g1|k3', 'N1', '', [0, 0, 0], 'soft']]);
});

test('what is approved stays approved, whatever runs in between', () => {
  let result = run(null, [hit('a', 'b'), hit('c', 'd', 5)], 'mon');
  result = handGroup(setApproved(result, ['a|b'], true, { by: 'Ann', note: 'fine', at: 'mon' }), ['a|b', 'c|d'], 'Shaft');
  // another rule set finds other things, and says nothing of these
  result = run(result, [hit('x', 'y')], 'tue', 'B');
  // The run under B counts nothing as resolved: the hits of A were not looked for. Their group
  // stays, open, with no hits to show.
  expect([countsOf(result), groupRows(result)[0]]).toMatchObject([{ total: 1, new: 1, resolved: 0 }, { count: 0, status: 'open' }]);
  result = run(result, [hit('a', 'b')], 'wed');
  // Approval, its author and note, and the first day come back with the hit, although the run
  // between did not contain it.
  expect(result.hits[0]).toMatchObject({ state: 'active', approved: true, by: 'Ann', note: 'fine', since: 'mon' });
  expect(groupRows(result)[0]).toMatchObject({ name: 'Shaft', count: 1, open: 0 });
  // The resolved list holds two sorts. x|y is only set aside, marked with its rule set B and
  // without a day. c|d was looked for under A and not found, so it has the day 'wed'.
  expect(result.resolved.map(({ id, resolvedAt, set }) => [id, resolvedAt, set])).toEqual([['x|y', undefined, 'B'], ['c|d', 'wed', undefined]]);
  // all gone, and one comes back
  result = run(result, [], 'thu');
  expect(result.groups[0].status).toBe('resolved');
  result = run(result, [hit('c', 'd', 5)], 'fri');
  // c|d was gone from 'wed' on, yet it returns with its first day and opens its group again.
  expect([result.groups[0].status, result.hits[0].since]).toEqual(['open', 'mon']);
});

test('a clash under another id is known by its place only when one element is the same', () => {
  const before = setApproved(run(null, [hit('a', 'b', 1), hit('p', 'q', 2)], 'mon'), ['a|b', 'p|q'], true);
  // The first hit moved by 0.001, within the tolerance of 0.01, and still has element a. The
  // second is exactly where p|q was but shares no element with it, so it must not inherit the
  // approval.
  const after = run(before, [hit('a', 'new', 1.001), hit('other', 'two', 2)], 'tue');
  expect(after.hits.map(({ id, approved, was, state }) => [id, approved, was, state])).toEqual([['a|new', true, 'a|b', 'active'], ['other|two', undefined, undefined, 'new']]);
});

test('groups', () => {
  const duct = ['j1', 'j2', 'j3'].map((joist) => hit('duct', joist));
  // A hit belongs to one group only: duct|j1 goes to the three of the duct, which leaves j1|pipe
  // alone although j1 takes part in two hits.
  let result = groupBy(run(null, [...duct, hit('j1', 'pipe'), hit('m', 'n', 0, { level: 'L2' })], 'mon'), 'element');
  expect(groupRows(result).map(({ name, count }) => `${name} ${count}`)).toEqual(['duct 3', 'pipe 1', 'm 1']);
  // Taking hits by hand removes them from their old groups: duct falls from 3 to 2 and the emptied
  // pipe group goes. The unknown id is passed over, and the blank name becomes a numbered one.
  result = handGroup(result, ['j1|pipe', 'duct|j1', 'gone'], '');
  expect(groupRows(result).map(({ name, count }) => `${name} ${count}`)).toEqual(['duct 2', 'm 1', 'Group 3 2']);
  result = setGroupStatus(result, result.groups[0].id, 'approved', { by: 'Ann' });
  // Approving the group approves its two hits, which leaves three of the five open.
  expect(countsOf(result)).toMatchObject({ approved: 2, open: 3 });
  // An unknown status gives back the very same object, so `toBe` is meant here.
  expect(setGroupStatus(result, result.groups[0].id, 'odd' as 'open')).toBe(result);
  // a new clash of an approved group opens it
  result = groupBy(run(result, [...result.hits, hit('duct', 'j4')], 'tue'), 'element');
  // The count is the two approved hits plus duct|j4. Grouping again leaves duct|j1 in the group
  // made by hand, otherwise this would be 4.
  expect(groupRows(result)[0]).toMatchObject({ name: 'duct', status: 'open', count: 3, open: 1 });
  // With 2000 groups the list is full, so grouping by hand gives back the same object, even though
  // the move would have emptied h0.
  const full = { ...result, groups: Array.from({ length: 2000 }, (_, n) => ({ id: `h${n}`, name: '', status: 'open' as const, how: 'hand' as const, ids: n ? [] : ['m|n'] })) };
  expect(handGroup(full, ['m|n'])).toBe(full);
});

test('groups go out as issues that look at their clashes', () => {
  const result = handGroup(handGroup(run(null, [hit('a', 'b', 2), hit('c', 'd', 6), hit('e', 'k7')], 'mon'), ['a|b', 'c|d'], 'Shaft'), ['e|k7'], 'Roof');
  const [topic, other] = groupTopics(run(result, [hit('a', 'b', 2), hit('c', 'd', 6), hit('e', 'k7')], 'tue'), { guid: () => 'g', say: ({ na, nb }) => `${na} and ${nb}` });
  // The topic keeps the day of the first run, not of the second. k7 stands for an element without
  // a guid, so only e can be selected in the other topic.
  expect([topic.title, topic.description, topic.status, topic.created, topic.viewpoints[0].selection, other.viewpoints[0].selection]).toEqual(['Shaft', 'a and b\nc and d', 'Open', 'mon', ['a', 'b', 'c', 'd'], ['e']]);
  const { viewPoint, direction, up } = topic.viewpoints[0].camera;
  const dot = (a: readonly number[], b: readonly number[]) => a.reduce((sum, value, axis) => sum + value * b[axis], 0);
  // Both vectors must have length 1 and be at right angles. The `|| 0` turns a rounded -0 into 0,
  // which `toEqual` tells apart.
  expect([dot(direction, direction), dot(up, up), dot(direction, up)].map((value) => Math.round(value * 100) / 100 || 0)).toEqual([1, 1, 0]);
  // the middle of the clashes lies ahead
  const ahead = [4, 0, 0].map((value, axis) => value - viewPoint[axis]);
  // The hits at x 2 and 6 have their middle at 4. Divided by its length, the way there gives a dot
  // product near 1 only if the camera looks along it.
  expect(dot(ahead, direction) / Math.hypot(...ahead)).toBeCloseTo(1, 2);
});

test('a stored record is cleaned', () => {
  // Broken fields are replaced while the record lives on: the state becomes active, a point of two
  // numbers the origin, and a note of 2000 characters is cut to 1000. Entries without an id are
  // dropped, as is the 4 among the ids of the group.
  const { hits, groups } = cleanResult({ hits: [{ id: 'a|b', state: 'odd', pt: [1, 2], kind: 3, note: 'x'.repeat(2000) }, { ga: 'a' }, 5], groups: [{ id: 'g1', how: 'magic', ids: ['a|b', 4] }, {}] })!;
  expect(hits).toMatchObject([{ state: 'active', pt: [0, 0, 0], kind: 'hard', note: 'x'.repeat(1000) }]);
  expect(groups).toEqual([{ id: 'g1', name: '', status: 'open', how: 'hand', ids: ['a|b'] }]);
  expect(cleanResult([])).toBeNull();
});

const set = (name: string, more = {}): RuleSet => cleanRuleSet({ name, pairs: [{ a: 'IfcWall', b: 'services' }], ...more })!;

test('rule sets are cleaned', () => {
  // The second pair is the first one swapped and counts as a duplicate; the third has an unknown
  // class and the fourth no partner. The text '5' is not taken as a number, so the tolerance falls
  // back to 10, while numbers out of range are moved to the nearest limit.
  const clean = cleanRuleSet({ name: ' Walls\n', pairs: [{ a: 'ifcwall', b: 'Services' }, { a: 'services', b: 'IfcWall' }, { a: 'odd one', b: 'all' }, { a: 'IfcSlab' }], tolerance: '5', clearance: 1e9, ignore: { sameHost: 1, touching: -3 } })!;
  expect(clean).toEqual({ name: 'Walls', note: '', pairs: [{ a: 'IfcWall', b: 'services' }], tolerance: 10, clearance: LIMITS.max, ignore: { sameSystem: false, sameHost: false, joined: true, touching: 0 } });
  expect(cleanRuleSet({ name: ' ', pairs: [] })).toBeNull();
});

test('the list of rule sets', () => {
  const list = [set('A'), set('B'), set('C')];
  const names = (sets: readonly RuleSet[]) => sets.map(({ name }) => name).join();
  // The last argument is the name the set had before, so a renamed set keeps its place. Without it
  // the set is added at the end.
  expect(names(upsertRuleSet(list, { ...list[1], name: 'D' }, 'B'))).toBe('A,D,C');
  expect(names(upsertRuleSet(list, set('D')))).toBe('A,B,C,D');
  expect(names(copyRuleSet(list, 'A'))).toBe('A,A 2,B,C');
  // Renaming B to C would leave two sets of one name, so it throws.
  expect(() => upsertRuleSet(list, { ...list[1], name: 'C' }, 'B')).toThrow('clash.rules.exists');
  expect(() => upsertRuleSet(list, { name: '' })).toThrow('clash.rules.noname');

  const file = exportRuleSets([set('A', { tolerance: 3 }), set('X')]);
  // By default the list's own A keeps its tolerance of 10 and the one from the file comes in as 'A
  // 2', counted both as added and as renamed.
  expect(importRuleSets(file, list)).toMatchObject({ added: 2, renamed: 1, list: [{ name: 'A', tolerance: 10 }, {}, {}, { name: 'A 2', tolerance: 3 }, { name: 'X' }] });
  // Replacing puts the imported A, with tolerance 3, where the old one stood; only X makes the
  // list longer.
  expect(importRuleSets(file, list, 'replace')).toMatchObject({ added: 1, replaced: 1, list: [{ name: 'A', tolerance: 3 }, {}, {}, {}] });
  expect(importRuleSets(file, list, 'skip')).toMatchObject({ added: 1, skipped: 1 });
  expect([importRuleSets('{', list), importRuleSets('{"sets":[]}', list), importRuleSets('x'.repeat(LIMITS.file + 1), list)].map(({ error }) => error)).toEqual(['clash.rules.import.json', 'clash.rules.import.format', 'clash.rules.import.size']);
});

test('results live in the model, and a record from elsewhere is not written over', async () => {
  const { api, mid } = await openIfc(HOUSE);
  const editor = new IfcEditor(IfcEngine, { api, modelID: mid });
  // A new writer for each read, so the answer comes from the model and not from something an
  // earlier writer held.
  const w = () => new ModelWriter(null, api, mid);
  const before = savedText({ api, mid });
  const result = handGroup(setApproved(run(null, [hit('a', 'b', 1.25), hit('c', 'd')], 'mon'), ['a|b'], true, { note: 'ok' }), ['c|d'], 'One');
  editor.modelChange(saveOp({ result, rules: [set('A')], active: 'A' }), {});
  expect([readResult(w()), readRules(w())]).toEqual([result, { sets: [set('A')], active: 'A' }]);
  // Only the parts given are saved: the rule sets written before are still there afterwards.
  editor.modelChange(saveOp({ active: '' }), {});
  expect(readRules(w())).toEqual({ sets: [set('A')], active: '' });
  editor.undo();
  editor.undo();
  // Two changes take two undo steps, and then the saved text must equal the first one exactly,
  // with no leftover entities.
  expect([savedText({ api, mid }), readResult(w())]).toEqual([before, null]);

  const [project] = w().index.ofType('IFCPROJECT');
  // This record is written past the editor, with a format mark other than the one saved here. It
  // reads as no result, and saving throws instead of replacing it.
  new ModelWriter(null, api, mid).run((each) => void each.upsertPset(project, 'Orvane_ClashResults', [['Format', 'IFCLABEL', 'orvane-clash-results 2'], ['Result', 'IFCTEXT', '{"v":2}']]));
  expect(readResult(w())).toBeNull();
  expect(() => editor.modelChange(saveOp({ result }), {})).toThrow('clash.save.foreign');
});

test('elements are joined through their ports', async () => {
  // Each call writes a port under the given number and, one number higher, the relation that nests
  // it in its element: 80 in #30, 90 in #35.
  const port = (id: number) => `#${id}=IFCDISTRIBUTIONPORT('${guid(`port${id}`)}',$,$,$,$,$,$,.SINK.,.PIPE.,.HEATING.);\n#${id + 1}=IFCRELNESTS('${guid(`nests${id}`)}',$,$,$,#${id === 80 ? 30 : 35},(#${id}));`;
  const { api, mid } = await openIfc(`${HOUSE}${port(80)}\n${port(90)}\n#99=IFCRELCONNECTSPORTS('${guid('joins')}',$,$,$,#80,#90,$);`);
  // The answer names the elements that own the ports, not the ports, and holds the pair in both
  // directions.
  expect([...connectedPairs({ api, mid })].map(([id, others]) => [id, [...others]])).toEqual([[30, [35]], [35, [30]]]);
});
