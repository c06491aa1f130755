/*
 * The electrical tools are run here against a small model whose walls and devices are themselves
 * made with tool calls. One helper builds a wall with six devices, and two of the tests start from
 * it; the test of the rooms draws its own closed walls. GlobalIds from earlier answers are fed
 * into later calls, so each test is a chain in which loads, circuits and tags depend on what came
 * before. Refusals are checked in between, and one test compares the steps to show that refused
 * calls add none.
 */
import { expect, test } from 'vitest';
import { electricalTools } from './electrical-tools';
import { toolSite, type Answer } from './sample-tools';

const guid = expect.stringMatching(/^.{22}$/);

/**
 * Gives the site together with the GlobalIds of what was placed. The ids are taken apart by
 * position, so the order of the devices in the call matters: the board first, then three sockets,
 * the light and the switch.
 */
async function wired() {
  const site = await toolSite(electricalTools);
  await site.call('walls_add', { points: [[0, 0], [8000, 0]] });
  const { devices } = await site.call('devices_add', { devices: [{ kind: 'board', at: [500, 200] }, ...[2000, 4000, 6000].map((x) => ({ kind: 'socket', at: [x, 300] })), { kind: 'luminaire', at: [4000, 2000], angle_deg: 90 }, { kind: 'switch', at: [7000, 200] }] });
  const [board, ...others] = (devices as Answer[]).map((device) => device.guid as string);
  return { ...site, devices: devices as Answer[], board, others };
}

test('a board feeds its sockets, and its schedule adds them up', async () => {
  const { call, steps, devices, board, others: [a, b, c, light] } = await wired();
  // The points asked for lay at y = 200 and y = 300, and both came to the wall face at y = 100.
  // The light, which is not checked here, needs no wall.
  expect(devices.slice(0, 2)).toEqual([{ guid, tag: expect.any(String), kind: 'board', at: [500, 100] }, { guid, tag: 'S1', kind: 'socket', at: [2000, 100] }]);
  const made = await call('circuit_add', { panel: board, name: 'Sockets', devices: [a, b, c] });
  expect(made).toMatchObject({ circuit: guid, number: '1' });
  const schedule = await call('panel_schedule', { panel: board });
  // Three sockets of 200 W make 600 W, and as the circuit has one pole on L1, the other phases
  // stay at 0.
  expect(schedule).toMatchObject({ head: expect.arrayContaining(['number', 'load']), phase_load_w: { L1: 600, L2: 0, L3: 0 }, total: ['Total', '1', '', '', '', '', '3', '600', '', '', '', '', ''] });
  const [row] = schedule.rows as string[][];
  expect(row.slice(0, 9)).toEqual(['1', 'Sockets', '1', 'L1', '16', '2.5 mm² Cu', '3', '600', '2.6']); // 600 W at 230 V
  // The light and the switch are on no circuit yet. The board is listed among the panels and not
  // among the unassigned.
  expect(await call('circuits_list')).toMatchObject({ panels: [{ guid: board }], total: 1, circuits: [{ number: '1', load_w: 600, status: 'ok' }], unassigned: [{ guid: light }, { kind: 'switch' }] });

  expect(await call('circuit_assign', { circuit: made.circuit, devices: [light] })).toMatchObject({ devices: 4 });
  // Without a circuit the devices come off theirs, and the answer has an empty circuit and a count
  // of 0.
  expect(await call('circuit_assign', { devices: [light, a] })).toMatchObject({ circuit: '', devices: 0 });
  expect(await call('circuit_change', { circuit: made.circuit, breaker_a: 1 })).toMatchObject({ circuit: made.circuit });
  // Two sockets are left on the circuit: 400 W at 230 V draw about 1.7 A, more than the breaker of
  // 1 A holds. Both notes appear because no table is entered and the resistance factor is still 1.
  expect(await call('circuits_check')).toMatchObject({ problems: [{ code: 'load', severity: 'error', about: [made.circuit] }], notes: [expect.stringContaining('No current-carrying capacity table'), expect.stringContaining('solid conductor')] });
  expect((await call('circuit_settings_set', { capacity_table: '2.5, 21\n4, 28' })).capacity_rows).toEqual([{ size: '2.5', amps: 21 }, { size: '4', amps: 28 }]);
  expect((await call('circuits_remove', { circuits: [made.circuit, 'x'] })).refused).toContain('No circuit with GlobalId x. Nothing was removed.');
  // The same circuit named twice is removed and counted once.
  expect(await call('circuits_remove', { circuits: [made.circuit, made.circuit] })).toMatchObject({ removed: 1 });
  // The first two steps are the wall and the devices from the helper. The refused removal is not
  // among the rest.
  expect(steps().slice(2)).toEqual(['add circuit', 'put devices on a circuit', 'take devices off their circuits', 'change circuit 1', 'circuit settings', 'delete 1 circuit']);
  expect((await call('circuit_add', { panel: a })).refused).toContain('kind board');
});

test('loads add up by the rooms that devices are in', async () => {
  const { call } = await toolSite(electricalTools);
  expect((await call('loads_check')).refused).toContain('There is no room');
  await call('walls_add', { points: [[0, 0], [4000, 0], [4000, 4000], [0, 4000]], closed: true });
  await call('devices_add', { devices: [{ kind: 'socket', at: [2000, 200], circuit: '1' }, { kind: 'luminaire', at: [2000, 2000] }, { kind: 'socket.outdoor', at: [2000, -200] }] });
  // The room measures 3.8 m by 3.8 m between its wall faces, which is 14.44 m². Its socket and
  // light draw 200 + 20 W, and 220 / 14.44 gives 15.24 W per m². The outdoor socket sits on the
  // outer face and counts in the total only.
  expect(await call('loads_check')).toMatchObject({ total: { devices: 3, load_w: 420 }, not_in_a_room: { devices: 1, load_w: 200 }, rooms: [{ area_m2: 14.44, devices: 2, load_w: 220, w_per_m2: 15.24, by_circuit: [{ circuit: '1', load_w: 200 }, { circuit: '', load_w: 20 }] }] });
});

test('devices are listed, changed, linked and removed', async () => {
  const { call, others: [a, b, c, light, toggle] } = await wired();
  // The level is found whatever its case. Passing over one socket and taking one gives the second,
  // and the third is still to come at offset 2.
  expect(await call('devices_list', { level: 'level 0', kind: 'socket', offset: 1, limit: 1 })).toMatchObject({ level: 'Level 0', total: 3, returned: 1, next: 'offset: 2', devices: [{ guid: b, load_w: 200, height_mm: 300, at: [4000, 100], angle_deg: 90, wall: guid }] });
  expect(await call('devices_list', { offset: 99 })).toMatchObject({ level: 'all levels', total: 6, returned: 0, devices: [] });
  expect(await call('device_change', { guid: light, angle_deg: -0.02, tag: ' H1 ' })).toMatchObject({ tag: 'H1' });
  // An angle of -0.02 degrees must come back as 0, neither as a negative value nor as 360.
  expect(await call('devices_list', { kind: 'luminaire' })).toMatchObject({ devices: [{ angle_deg: 0 }] });
  // The tag is compared without its outer spaces, while the message quotes it as it was typed.
  expect((await call('device_change', { guid: a, tag: ' H1' })).refused).toBe('The tag " H1" is used by another device.');
  expect((await call('device_change', { guid: a })).refused).toContain('Give at least one of');

  expect((await call('lights_link', { switch: a, lights: [light] })).refused).toContain('S1 is a socket, not a switch');
  expect((await call('lights_link', { switch: toggle, lights: [a] })).refused).toContain('S1 is a socket, not a light');
  expect(await call('lights_link', { switch: toggle, lights: [light] })).toMatchObject({ linked: 1 });
  expect((await call('devices_remove', { guids: [light, 'x', 'y'] })).refused).toContain('No device with GlobalId x (and 1 more). Nothing was removed.');
  expect(await call('devices_remove', { guids: [light, light, c] })).toMatchObject({ removed: 2 });
  // Removing the light also took it out of what the switch controls.
  expect(await call('devices_list', { kind: 'switch' })).toMatchObject({ devices: [{ controls: [] }] });
  expect((await call('devices_add', { devices: [{ kind: 'socket', at: [2000, 5000] }] })).refused).toContain('within 600 mm of [2000,5000]');
});
