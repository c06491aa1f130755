/*
 * Calls the placing, electrical and services tools by name on one site, because the services tools
 * work on runs and elements that have to be in the model first. Each test builds its own site and
 * carries guids, connections or proposals from one answer into the next call. Refusals are read
 * from `refused`, whose text also holds the advice on what to call next, and `steps` gives the
 * labels of the edits so far.
 */
import { expect, test } from 'vitest';
import { electricalTools } from './electrical-tools';
import { placingTools } from './placing-tools';
import { toolSite, type Answer } from './sample-tools';
import { servicesTools } from './services-tools';

const guid = expect.stringMatching(/^.{22}$/);
const site = () => toolSite(placingTools, electricalTools, servicesTools);
interface Place {
  name: string;
  at: [number, number, number];
  facing: [number, number, number];
}

test('ducts are drawn between connections, worked out and resized', async () => {
  const { call, steps } = await site();
  const { connections: fan } = (await call('equipment_add', { kind: 'fan', at: [0, 0], z: 2500, values: { system: 'supply' } })) as { connections: Place[] };
  const { connections: outlet, equipment: grille } = (await call('equipment_add', { kind: 'diffuser', at: [6000, 2000], z: 1900 })) as { connections: Place[]; equipment: string };
  const from = fan.find(({ name }) => name === 'out')!;
  const to = outlet[0].at;
  // Goes along x, then y, then z, with both ends exactly on the connections, since an end is
  // joined only where it lies on one.
  const { run } = await call('run_add', { kind: 'duct', system: 'supply', shape: 'round', width: 200, points: [from.at, [to[0], from.at[1], from.at[2]], [to[0], to[1], from.at[2]], to] });
  expect(run).toEqual(guid);
  expect(await call('runs', { kind: 'duct' })).toMatchObject({ total: 1, runs: [{ guid: run, system: 'supply', level: 'Level 0' }] });
  await call('loads_set', { element: grille, airflowLps: 150 });
  // The limit is below the usual 7.5 m/s so that 4.77 m/s counts as fast and a larger size is
  // proposed.
  const checked = await call('ducts_calc', { system: 'supply', vmaxMs: 4 });
  // 150 L/s in 200 mm: 0.15 / (π · 0.1²) = 4.77 m/s
  expect(checked).toMatchObject({ total: expect.any(Number), ducts: [{ run, flowLps: 150, speed: 4.77, fast: true }], terminals: [{ reached: true }], fanPa: expect.any(Number), proposals: [{ run }] });
  const [{ width, height }] = checked.proposals as { width: number; height: number }[];
  expect(await call('run_sizes_set', { runs: [{ run, width, height }] })).toMatchObject({ runs: 1 });
  expect(((await call('ducts_calc', { system: 'supply', vmaxMs: 4 })).ducts as Answer[])[0].fast).toBe(false);
  // The first two steps placed the fan and the diffuser. The checks in between add none.
  expect(steps().slice(2)).toEqual(['add a duct', 'set loads', 'resize 1 run']);
  expect((await call('pipes_calc', { system: 'cw' })).refused).toContain('Call runs with system cw first');
  expect((await call('run_add', { kind: 'pipe', system: 'supply', points: [[0, 0, 0], [1000, 0, 0]] })).refused).toContain('Use one of cw, hw');
  expect((await call('loads_set', { element: grille })).refused).toContain('Give at least one');
});

test('cables go through trays, and say where these are too full', async () => {
  const { call } = await site();
  const cables = 'tag,od,n,from,to\nC1,30,4,B1,S1\nC2,x,1,B1,S1';
  expect((await call('cables_fill', { cablesCsv: cables })).refused).toContain('carrier_add first');
  await call('walls_add', { points: [[0, 0], [9000, 0]] });
  const { devices } = (await call('devices_add', { devices: [{ kind: 'board', at: [500, 100], tag: 'B1' }, { kind: 'socket', at: [8000, 100], tag: 'S1' }] })) as { devices: Answer[] };
  expect(devices).toHaveLength(2);
  // Four cables of 30 mm take 4 · π · 15² = 2827 mm², more than the whole bore of a 2 inch
  // conduit, so the fill fails whatever the limit is.
  const { run } = await call('carrier_add', { kind: 'conduit', points: [[500, 300, 1500], [8000, 300, 1500]], size: '2' });
  expect(await call('cables_fill', { cablesCsv: cables })).toMatchObject({ cables: 1, rowErrors: [{ line: 3 }], fills: [{ run, cables: ['C1'], ok: false, biggerConduit: expect.any(String) }], notRouted: [], scheduleCsv: expect.stringContaining('C1') });
  expect((await call('cables_fill', { cablesCsv: 'tag,od\nC1,x' })).refused).toContain('(first problem: line 2)');
});

test('rooms are as bright as their luminaires make them', async () => {
  const { call, steps } = await site();
  expect((await call('lighting_check')).refused).toContain('devices_add');
  await call('walls_add', { points: [[0, 0], [4000, 0], [4000, 4000], [0, 4000]], closed: true });
  const { devices } = (await call('devices_add', { devices: [{ kind: 'luminaire', at: [1000, 2000] }, { kind: 'luminaire', at: [3000, 2000] }] })) as { devices: Answer[] };
  const elements = devices.map((device) => device.guid);
  // Only a mean is asked for, so one check comes back, and it is set too high for two luminaires
  // to reach.
  expect(await call('lighting_check', { targets: { avgLux: 5000 } })).toMatchObject({ rooms: [{ luminaires: 2, checks: [{ key: 'avg', ok: false }] }], notes: [expect.any(String), expect.stringContaining('2 luminaires have no photometry')] });
  const before = steps().length;
  // A file that can’t be read must leave no step behind.
  expect((await call('photometry_set', { elements, text: 'nothing' })).refused).toBeTruthy();
  expect(steps()).toHaveLength(before);
  // Three vertical angles and one horizontal give three candela values: 3000 straight down, 100 at
  // 45° and 0 at 90°.
  const spot = ['IESNA:LM-63-2002', '[LUMINAIRE] Spot', 'TILT=NONE', '1 1000 1 3 1 1 2 0 0 0', '1 1 10', '0 45 90', '0', '3000 100 0'].join('\n');
  expect(await call('photometry_set', { elements, text: spot })).toMatchObject({ elements: 2 });
  expect((await call('lighting_check')).notes).toHaveLength(1);
});
