/*
 * Checks how a record is read back into tool settings, and how a set of picks is turned down. The
 * first test hands bare records to the reader and compares settings, taken and kept; the table
 * goes through the pick check, each row naming the refusal its records and counts must give.
 */
import { expect, test } from 'vitest';
import { similarFor, similarForPicked, type SimilarRecord } from './create-similar';

const read = (element: SimilarRecord) => similarFor(element) as Exclude<ReturnType<typeof similarFor>, { refuse: string }>;

test('settings are left out where an element says nothing of use', () => {
  expect(read({ kind: 'wall', height: 80, justification: 'coreCenter' })).toEqual({ tool: 'wall', settings: { shape: 'straight' }, taken: [], kept: ['location'] });
  // A height of 101 is just above the limit of 100 mm and is read, while the 80 before it leaves
  // out both top and height.
  expect(read({ kind: 'wall', height: 101, justification: 'exterior' }).settings).toEqual({ top: 'fixed', height: 101, reference: 'outside', shape: 'straight' });
  expect(read({ kind: 'window', sill: -50 }).settings.sill).toBe(0);
  expect(read({ kind: 'door', sill: 100 }).settings).not.toHaveProperty('sill');
  const round = read({ kind: 'column', shape: 'round', width: 400, depth: 400, topLevel: 'x' });
  expect([round.settings.width, round.settings.depth, round.taken]).toEqual([400, undefined, ['shape', 'diameter', 'material', 'top']]);
  const odd = read({ kind: 'column', width: 'wide' });
  // 'wide' turns into NaN and drops out of the settings, though its name stays in taken; the
  // absent height falls back to 3000.
  expect([odd.settings.width, odd.taken.includes('width'), odd.settings.height]).toEqual([undefined, true, 3000]);
});

test.each([
  ['similar.err.none', { elements: [], foreign: 0, picks: 0 }],
  ['similar.err.foreign', { elements: [{ kind: 'wall' }], foreign: 1, picks: 2 }],
  ['similar.err.mixed', { elements: [{ kind: 'wall' }, { kind: 'door' }], foreign: 0, picks: 2 }],
  ['similar.err.nokind', { elements: [{ kind: 'roof' }], foreign: 0, picks: 1 }],
  ['similar.err.library', { elements: [{ kind: 'door', library: {} }], foreign: 0, picks: 1 }],
])('%s', (refuse, picks) => {
  expect(similarForPicked(picks)).toEqual({ refuse });
});
