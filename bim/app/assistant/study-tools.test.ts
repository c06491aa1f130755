/*
 * Runs the price, carbon factor and way-out tools on a sample site and checks their answers. Each
 * test makes one site with `toolSite`, and its calls build on one another, so their order matters.
 * A refusal is read from `refused` in the answer, not caught as an error.
 */
import { expect, test } from 'vitest';
import { toolSite } from './sample-tools';
import { studyTools } from './study-tools';

test('ways out go from room to room by the doors that are open', async () => {
  const { call } = await toolSite(studyTools);
  expect((await call('travel_distances')).refused).toContain('No rooms found.');
  const { walls } = (await call('walls_add', { points: [[0, 0], [8000, 0], [8000, 4000], [0, 4000]], closed: true })) as { walls: string[] };
  const middle = (await call('walls_add', { points: [[4000, 0], [4000, 4000]] })) as { walls: string[] };
  await call('opening_add', { wall: middle.walls[0], kind: 'door', offset: 1500 });
  // The first door joins the two rooms and this one leads outside, so one room's way out passes
  // through the other.
  const { door } = await call('opening_add', { wall: walls[0], kind: 'door', offset: 1500 });
  const found = (await call('travel_distances', { travelLimitM: 5 })) as { rooms: { name: string; farthestM: number; reachable: boolean }[]; over: string[]; noWayOut: string[] };
  expect(found.rooms.map(({ reachable }) => reachable)).toEqual([true, true]);
  // Sorted, so that the test does not depend on the order in which the rooms are found.
  const [near, far] = found.rooms.map(({ farthestM }) => farthestM).sort((a, b) => a - b);
  expect([near < 5, far > near + 2, found.over.length, found.noWayOut]).toEqual([true, true, 1, []]);
  // With the outer door shut, the inner one leads nowhere: both rooms lose their way out.
  expect(await call('travel_distances', { shut: [door] })).toMatchObject({ rooms: [{ farthestM: null }, { farthestM: null }], noWayOut: [expect.any(String), expect.any(String)] });
});

test('prices and carbon factors are checked before any is kept', async () => {
  const { call, steps } = await toolSite(studyTools);
  const concrete = { id: 'concrete', match: ['concrete'], unit: 'm3', mat: 120, lab: 60 };
  expect(await call('prices_get')).toMatchObject({ rows: [], currency: null, note: expect.stringContaining('EUR') });
  expect((await call('prices_set', { rows: [concrete, { ...concrete, id: '!' }] })).refused).toContain('Row "!" is not valid (id).');
  expect((await call('prices_set', { currency: 'euros' })).refused).toContain('three letters');
  // The valid concrete row came together with a bad one, so it was not kept either.
  expect(steps()).toEqual([]);
  expect(await call('prices_set', { rows: [concrete, { ...concrete, id: 'brick', match: ['brick'] }], currency: 'usd' })).toMatchObject({ rows: 2 });
  expect(await call('prices_set', { remove: ['BRICK'] })).toMatchObject({ rows: 1 });
  expect(await call('prices_get', { format: 'csv' })).toMatchObject({ currency: 'USD', csv: expect.stringContaining('concrete') });

  expect(await call('carbon_factors_set', { rows: [{ id: 'clt', match: ['cross-laminated timber'], basis: 'm3', a1a3: 100 }] })).toMatchObject({ rows: 1 });
  expect(((await call('carbon_factors_get')).rows as { id: string; origin?: string }[]).find(({ id }) => id === 'clt')).toMatchObject({ origin: 'yours' });
  // Counts the project's own rows, not those of the application.
  expect(await call('carbon_factors_set', { remove: ['CLT'] })).toMatchObject({ rows: 0 });
});
