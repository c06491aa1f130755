/*
 * Runs loadTeamModels with a small made-up client and checks its report when models load, fail or
 * are open already, and when the list itself fails.
 */
import { expect, test } from 'vitest';
import type { ModelEntry } from '../core/state';
import { loadTeamModels } from './team-models';

/**
 * The ids have six signs and the team has 36, the least that parseTeamValue takes. A shorter id
 * would give null and end up among the skipped.
 */
const shared = (id: string) => ({ owner_user_id: 7, team: '01234567-89ab-cdef-0123-456789abcdef', id, name: id });
const bytes = async ({ id }: { id: string }) => (id === 'broken' ? Promise.reject(new Error('gone')) : new Uint8Array());
const addModel = async (_: Uint8Array, name: string) => ({ name }) as ModelEntry;

test('new models of the team are added, those that fail are named, and open ones are left alone', async () => {
  const tw = { list: async () => ['tower1', 'broken', 'open01'].map(shared), bytes };
  const { ok, added, skipped } = await loadTeamModels({ tw, addModel, have: new Set(['open01']) });
  expect([ok, added, skipped]).toEqual([true, [{ name: 'tower1.ifc', teamDrawing: 'tower1' }], ['broken']]);
});

test('a service that does not answer adds nothing', async () => {
  const tw = { list: () => Promise.reject(new Error('The team is away.')), bytes };
  expect(await loadTeamModels({ tw, addModel, have: new Set() })).toMatchObject({ ok: false, message: 'The team is away.', added: [] });
});
