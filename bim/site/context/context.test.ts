import { expect, test } from 'vitest';
import { openBuilding } from '../../building/sample-building';
import { limitProblems } from '../limits/check-limits';
import { placePlot } from '../limits/plot';
import { readContext } from './context-file';
import { addNeighbours, contextWalls, neighbourWalls } from './neighbours';

const house = { id: 'b-1', kind: 'building', name: 'Mill', ring: [[20, 0], [20, 8], [20.05, 8], [30, 8], [30, 0], [20, 0]], height: 7.5, heightFrom: 'levels' };
const file = (more: object) => JSON.stringify({ format: 'orvane-site-context', v: 1, attribution: ['© Survey'], items: [house, { kind: 'road', line: [[0, 0], [9, 0]] }, { kind: 'parcel', ring: [[0, 0], [1, 1]] }], ...more });

test('a context file gives what can be used of it, or why it can’t', () => {
  expect(readContext(file({}))).toMatchObject({ ok: true, credits: ['© Survey'], items: [{ id: 'b-1', height: 7.5, guessed: true, ring: { length: 5 } }] });
  const why = (more: object) => (readContext(file(more)) as { why: string }).why;
  expect([why({ v: 3 }), why({ format: 'x', v: 3 }), why({ items: [] }), (readContext('{') as { why: string }).why]).toEqual(['newer', 'format', 'empty', 'format']);
});

test('a neighbour has walls with their outside outwards, and no check of the project counts them', async () => {
  const read = readContext(file({}));
  if (!read.ok) throw new Error(read.why);
  const walls = contextWalls(read.items);
  expect(walls).toHaveLength(4); // the one of 5 cm is none
  expect(walls.reduce((sum, { a, b }) => sum + a[0] * b[1] - b[0] * a[1], 0)).toBeGreaterThan(0);
  const { editor, w, levels } = await openBuilding([0]);
  editor.modelChange(placePlot({ points: [[0, 0], [10_000, 0], [10_000, 10_000], [0, 10_000]], height: 3000 }));
  editor.modelChange(addNeighbours(read.items, levels()[0].guid));
  expect([neighbourWalls(w()).size, w().index.ofType('IFCSPACE').length]).toEqual([4, 0]);
  expect(limitProblems(w(), null, { t: (key) => key, length: String })).toEqual([]);
});
