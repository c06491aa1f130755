/*
 * Checks the rules of the issue list without a viewer: merging made issues into the list,
 * filtering and sorting, and turning failed IDS rules into items. Small builders supply topics,
 * items and specs with fixed GUIDs and dates, so results can be compared exactly. The first test
 * also sends issues through a real BCF file and back, since what is known of an issue must survive
 * that trip.
 */
import { expect, it } from 'vitest';
import type { BcfTopic } from '../../../formats/bcf/bcf';
import { readBcf } from '../../../formats/bcf/read';
import { writeBcf } from '../../../formats/bcf/write';
import { changed, filterSort, idsItems, type IssueItem, KEYS, mergeMade, type MergeOptions, NO_FILTERS, withRead } from './issues';

const guid = (n: number) => `00000000-0000-4000-8000-${String(n).padStart(12, '0')}`;
/**
 * The counter starts again with each call. GUIDs of views are moved up by 100 to keep them apart
 * from those of issues.
 */
const options = (): MergeOptions => {
  let n = 0;
  return { author: 'Ben', at: '2026-01-02T00:00:00.000Z', guid: () => guid(++n), view: ({ components }) => ({ guid: guid(100 + ++n), camera: null, selection: components, visibility: { defaultVisible: true, exceptions: [] }, clipping: [], snapshot: null }) };
};
const item = (key: string, components = ['a'], title = key): IssueItem => ({ kind: 'ids', keys: [`${KEYS}ids:doc:${key}`], title, description: '', type: 'Issue', components });
const counts = ({ added, updated, same, removed }: ReturnType<typeof mergeMade>) => [added, updated, same, removed];

it('making issues again brings them up to date, and leaves what people and files wrote', async () => {
  const first = mergeMade([], [item('x'), item('y'), item('z')], options());
  expect(counts(first)).toEqual([3, 0, 0, 0]);
  // The missing z is not counted as removed, because no `whole` was given: the run doesn't claim
  // to cover the document.
  expect(counts(mergeMade(first.topics, [item('x'), item('y')], options()))).toEqual([0, 0, 2, 0]);

  const titled = first.topics.map((issue, at) => (at === 0 ? changed(issue, { title: 'My words' }, { author: 'Ana', at: '' }) : issue));
  const whole = { ...options(), whole: `${KEYS}ids:doc:` };
  const next = mergeMade(titled, [item('y', ['a', 'b'])], whole);
  expect(counts(next)).toEqual([0, 1, 0, 1]); // z is settled; x is a person's now
  expect(next.topics.map(({ title, viewpoints }) => [title, viewpoints[0].selection])).toEqual([['My words', ['a']], ['y', ['a', 'b']]]);

  // through a file they are still known, and then belong to whoever wrote it
  const { topics } = await readBcf(await writeBcf(first.topics, { name: 'a.ifc' }, '3.0'));
  // Title and component of y differ here, yet it counts as the same and is left alone; x and z are
  // not removed either, although `whole` is set.
  expect(counts(mergeMade(topics, [item('y', ['c'], 'other')], whole))).toEqual([0, 0, 1, 0]);
  // Three and not six: reading back issues that are in the list adds no second copy.
  expect(withRead(first.topics, topics)).toHaveLength(3);
});

it('issues are filtered, and sorted with those that lack the key last', () => {
  const topic = (title: string, more: Partial<BcfTopic>): BcfTopic => ({ guid: title, title, description: '', type: '', status: 'Open', labels: [], author: '', created: '', comments: [], viewpoints: [], ...more });
  const all = [
    topic('a', { labels: ['b', 'a'] }),
    topic('b', { dueDate: '2026-01-09T00:00:00Z', labels: ['a'], assignedTo: 'Ana' }),
    topic('c', { dueDate: '2026-01-02', assignedTo: 'Ben' }),
    topic('d', { dueDate: '2026-01-01', status: 'Closed' }),
  ];
  const found = (filters: Partial<typeof NO_FILTERS>) => filterSort(all, { ...NO_FILTERS, ...filters }, '2026-01-05').map(({ title }) => title).join('');
  expect([found({ sort: 'due' }), found({ sort: 'label' }), found({ sort: 'person' })]).toEqual(['dcba', 'bacd', 'bcad']);
  // On 5 January only c is late: d was due earlier but is closed, and b is due on the 9th.
  expect([found({ due: 'late' }), found({ due: 'dated' }), found({ due: 'none' }), found({ label: 'a' }), found({ person: 'Ben' }), found({ status: 'Closed' })]).toEqual(['c', 'bcd', 'a', 'ab', 'c', 'd']);
});

it('each failed rule becomes one item, whose key does not hang on the others', () => {
  const facet = (text: string) => ({ text, code: 'novalue' as const, found: [], facet: { kind: 'material' as const, cardinality: 'required' as const } });
  const failure = (...texts: string[]) => ({ id: 1, guid: 'g', facets: texts.map(facet) });
  // The 33 texts hold "a" twice and one blank, which leaves 31 different ones.
  const spec = (index: number, status: 'pass' | 'fail', name = 'Doors: all') => ({ index, name, identifier: '', status, applicable: 1, failures: status === 'fail' ? [failure('a', 'a', ''), failure(...Array.from({ length: 30 }, (_, at) => `r${at}`))] : [] });
  const items = (first: 'pass' | 'fail') => idsItems({ specs: [spec(0, first), spec(1, 'fail'), spec(2, 'fail', '')] }, { ids: 'my ids', describe: (_, asked) => asked.join() });
  // A repeated name gets ":2", and a spec without a name goes by its place, "#3", encoded as
  // "%233".
  expect(items('fail').map(({ keys }) => keys[0].slice(KEYS.length))).toEqual(['ids:my%20ids:Doors%3A%20all', 'ids:my%20ids:Doors%3A%20all:2', 'ids:my%20ids:%233']);
  // The second spec keeps its ":2" even when the first one passes, so its issue is found again
  // after the first is mended.
  expect(items('pass')[0].keys).toEqual(items('fail')[1].keys);
  const [{ description }] = items('pass');
  // Of the 31 texts the description keeps 20, with "a" named once and the blank gone.
  expect([description.split(',').length, description.startsWith('a,r0,')]).toEqual([20, true]);
});
