/// What the API reads, writes and shows of the open house, asked as an add-on asks.

import { expect, test } from 'vitest';
import type { HalvynApi } from '../../../shell/addons/api';
import { packed, startWithAddons } from './start';

/**
 * The source of the add-on that gets installed. `activate` puts its API on `globalThis`, where the
 * test can use it from outside, and removes it on deactivation. The other exports are job
 * functions called by name further down: one reports progress, one runs until it is cancelled, one
 * fails with a code of its own.
 */
const MODULE = `export function activate(api) { globalThis.api = api; api.onDeactivate(() => delete globalThis.api); }
export function add({ numbers }, job) { job.progress(0.5, 'half'); return { sum: numbers.reduce((a, b) => a + b, 0) }; }
export async function endless(_, job) { while (!job.cancelled()) await new Promise((done) => setTimeout(done, 10)); throw new Error('given up'); }
export function wrong() { throw Object.assign(new Error('no roof'), { code: 'roof' }); }`;

/**
 * Lets the callbacks that run in the page use the global `api` with its type.
 */
declare global {
  var api: HalvynApi;
}

test('an add-on reads, writes and shows what the API says', async () => {
  const { page, settings, openSettings, install, reload, look } = await startWithAddons();
  await openSettings();
  await install(packed('all-of-it', MODULE), true);
  await settings.getByText('all-of-it', { exact: true }).waitFor();
  await reload();
  // The add-on is started again after the reload, and nothing can be asked before `activate` has
  // set the global.
  await page.waitForFunction(() => globalThis.api);
  // The labels of the editor's changes in order, to check which calls made a step and which did
  // not.
  const steps = () => page.evaluate(() => halvynApp.ST.editor!.changes.map(({ label }) => label));

  // Only plain data can come back from the page, so the values are gathered there and the GlobalId
  // of the first wall is kept for later calls.
  const read = await page.evaluate(() => {
    const { model } = api;
    return { name: model.current()!.name, levels: model.levels(), rooms: model.roomPlans(), buildings: model.buildings(), walls: model.walls().length, id: model.walls()[0].guid };
  });
  expect(read).toMatchObject({ name: 'sample-house.ifc', levels: [{ name: 'Ground floor', elevation: 0 }, { name: 'Upper floor' }, { name: 'Roof' }] });
  const ground = read.rooms.filter(({ storeyName }) => storeyName === 'Ground floor');
  // From mm² to m² with two decimals: 19,160,000 / 10,000 is 1916, and a hundredth of that 19.16.
  expect(ground.map(({ area }) => Math.round(area / 1e4) / 100).sort((a, b) => b - a)).toEqual([19.16, 15.28, 14.4, 7.7, 6.14]);
  // Each room needs a wall and a door, and at least two openings in all.
  for (const room of ground) expect([room.walls.length > 0, room.doors.length > 0, room.windows.length + room.doors.length > 1]).toEqual([true, true, true]);
  expect([read.buildings.length, read.buildings[0].storeys.length, read.buildings[0].hull.length]).toEqual([1, 3, 4]);

  // properties and attributes, each as a step; a function that throws changes nothing
  expect(await page.evaluate(async (id) => {
    // `void` drops what the call returns, so that the step has no value to hand back.
    await api.model.write('Rate walls', (w) => void w.upsertPset(w.productByGuid(id)!, 'Pset_WallCommon', [['FireRating', 'IFCLABEL', 'REI 60']]));
    // The property `None` is not in the set, so the second call answers false and leaves no step,
    // while the other two do.
    const changed = [await api.edit.setProperty(id, 'Pset_WallCommon', 'FireRating', 'REI 90'), await api.edit.setProperty(id, 'Pset_WallCommon', 'None', 1), await api.edit.setAttribute(id, 'Name', 'Party wall')];
    // The rating is written before the error is thrown. That it still reads `REI 90` afterwards
    // shows that the write was taken back as a whole.
    const failed = await api.model.write('Fail', (w) => {
      w.upsertPset(w.productByGuid(id)!, 'Pset_WallCommon', [['FireRating', 'IFCLABEL', 'none']]);
      throw new Error('on purpose');
    }).catch((error: Error) => error.message);
    // A write that touches nothing still returns its value, with an empty list of GlobalIds and no
    // step.
    const nothing = await api.model.write('Nothing', () => 7);
    const { name, sets } = await api.model.properties(id);
    return { changed, failed, nothing, name, rating: sets.flatMap(({ rows }) => rows).find((row) => row.name === 'FireRating')!.value };
  }, read.id)).toEqual({ changed: [true, false, true], failed: 'on purpose', nothing: { value: 7, guids: [] }, name: 'Party wall', rating: 'REI 90' });
  // Five calls without a step would be silent here: only the first write and the two edits that
  // answered true appear.
  expect(await steps()).toEqual(['Rate walls', 'FireRating', 'Name']);
  expect(await page.getByRole('status').first().textContent()).toContain('Fail: on purpose');

  // drawings are replaced as a whole
  const put = (n: number) => page.evaluate((count) => api.drafting.put('marks', Array.from({ length: count }, (_, i) => ({ kind: 'circle', center: [i * 1000, 0], radius: 300, level: api.model.levels()[0].guid }))), n);
  // The second call puts an empty list under the same key, which removes the three circles of the
  // first.
  expect([await put(3), await put(0)]).toEqual([{ n: 3, removed: 0 }, { n: 0, removed: 3 }]);

  // a pump with a port, a pipe that is led to it, and what is told of them
  const made = await steps();
  // The port shows how placing works. It lies at (400, 150) in the pump, which is turned by 90° to
  // (-150, 400) and moved by (-3000, -3000), giving (-3150, -2600). Its axis of length 2 comes
  // back as the unit direction (0, 1, 0).
  expect(await page.evaluate(async () => {
    const { mep, model } = api;
    const storey = model.levels()[0].guid;
    const { guids: [pump] } = await model.write('Pump', (w) => {
      const { id } = model.addElement(w, { class: 'IfcPump', name: 'P-1', level: storey, x: -3000, y: -3000, angle: 90, body: [{ outline: [[0, 0], [400, 0], [400, 300], [0, 300]], height: 300 }] });
      mep.addPorts(w, id, [{ name: 'outlet', system: 'chw', direction: 'out', size: 60.3, nominal: '2', x: 400, y: 150, z: 150, axis: [2, 0, 0] }]);
    });
    // Looked up anew at each call, by the pump it belongs to, so that the result shows the state
    // after all changes.
    const port = () => mep.ports().find(({ ownerGuid }) => ownerGuid === pump)!;
    const { at } = port();
    // The run starts exactly at the port and leaves in the direction it points, 2000 along y, then
    // turns for 3000 along x.
    const { guid } = await mep.placeRun({ storey, system: 'chw', size: '2', points: [at, [at[0], at[1] + 2000, at[2]], [at[0] + 3000, at[1] + 2000, at[2]]], label: 'Pipe to the pump' });
    // Either side of the relation may hold the pump's port, so both are looked at for the name
    // `outlet`.
    const joined = model.read((w) => w.index.ofType('IFCRELCONNECTSPORTS').some((id) => ['RelatingPort', 'RelatedPort'].some((side) => w.read.str(w.read.a(w.read.refs([w.read.a(id, side)])[0], 'Name')) === 'outlet')));
    const run = () => mep.runs().find((one) => one.guid === guid)!;
    // Two of the three entries count, and the run must end at size 3 although its last entry is
    // empty.
    const sized = await mep.setRunSizes([{ guid, size: '3' }, { guid: 'unknown', size: '3' }, { guid, size: '' }]);
    // A size that cannot be read is refused with an error, and the run keeps the size from before.
    const refused = await mep.setRunSizes([{ guid, size: '2 and a bit' }]).catch((error: Error) => error.message);
    // The pump is not a run, so only one entry counts. The kind given as `pt` reads back as `PT`,
    // with a location filled in.
    const instruments = await mep.setRunInstruments([{ guid, instruments: [{ s: 1000, tag: 'PT-1', kind: 'pt' }] }, { guid: pump, instruments: [] }]);
    const { kind, size, parts } = run();
    return { port: port(), joined, sized, refused, instruments, run: { kind, size, parts: parts.length > 2, instruments: run().instruments } };
  })).toEqual({
    port: { ownerGuid: expect.any(String), portName: 'outlet', storey: read.levels[0].guid, role: 'equipment', kind: 'pipe', system: 'chw', nominal: '2', size: 60.3, flow: 'SOURCE', at: [-3150, -2600, 150], out: [expect.closeTo(0), 1, 0] },
    joined: true, sized: { n: 2 }, refused: expect.stringContaining('mep.err.size'), instruments: { n: 1 },
    run: { kind: 'pipe', size: '3', parts: true, instruments: [{ s: 1000, tag: 'PT-1', kind: 'PT', loc: 'field' }] },
  });
  // Only the steps since `made`: several sizes set in one call are a single step, labelled with
  // the add-on's name, and the refused call left none.
  expect((await steps()).slice(made.length)).toEqual(['Pump', 'Pipe to the pump', 'all-of-it: 2 run sizes', 'all-of-it: 1 run instruments']);

  // findings stand in the Design panel while the add-on is on
  await page.evaluate(() => {
    // The second finding is null, passed by a cast; the valid one beside it must still reach the
    // panel.
    api.designChecks.provide({ check: () => ({ findings: [{ id: 'shell.thin', level: 'act', title: 'The shell is thin', why: 'It may buckle.', basis: { kind: 'clause', doc: 'Shells', clause: '4.2' } }, null as never] }) });
    void halvynApp.commands.execute('check.design');
  });
  await page.getByText('The shell is thin').first().waitFor();
  await look('addons-design');

  // what only shows goes with the add-on
  const shown = () => page.evaluate((id) => {
    const { viewer, modelUi } = halvynApp.ST;
    return [viewer.root.children.length, viewer.vis.isHidden(modelUi!.kit.kb + modelUi!.kit.writer().productByGuid(id)!)];
  }, read.id);
  const [groups] = await shown();
  // One triangle as a body and one wall hidden; each call answers with the number it dealt with.
  expect(await page.evaluate((id) => [
    api.model.addBodies('sun', [{ positions: [0, 0, 0, 9000, 0, 0, 0, 9000, 4000], indices: [0, 1, 2], color: '#e0a340', opacity: 0.5 }]),
    api.model.setVisible(id, false),
  ], read.id)).toEqual([1, 1]);
  expect(await shown()).toEqual([Number(groups) + 1, true]);

  // places in the plan, until the person lets go
  await page.evaluate(() => {
    // The session's functions stay in the page and write down what they are told. `said` goes on
    // `globalThis` so that the test can read it after the real mouse and keyboard have acted.
    const said: unknown[] = [];
    let at: [number, number] | null = null;
    const session = { storey: api.model.levels()[0].guid, move: (p: [number, number]) => (at = p), click: (p: [number, number]) => said.push(p.map(Math.round)), typed: (text: string) => said.push(text), cancel: () => said.push('ended'), outline: () => ({ at, hud: 'here', status: 'Point at a place.', lines: at ? [{ pts: [[0, 0], at] as [number, number][] }] : [] }) };
    Object.assign(globalThis, { said, picking: api.planPick.start(session) });
  });
  await page.getByText('Point at a place.').waitFor();
  // `toScreen` counts from the corner of the plan, the mouse from that of the page, so the plan's
  // own position is added.
  const [x, y] = await page.evaluate(() => {
    const { pv } = halvynApp.ST.modelUi!.kit;
    const { left, top } = pv.element.getBoundingClientRect();
    const [px, py] = pv.toScreen([-2000, -2000]);
    return [left + px, top + py];
  });
  await page.mouse.click(x, y);
  await page.keyboard.type('2.5 m');
  await look('addons-picking');
  // Enter hands over the typed text, Escape ends the session.
  for (const key of ['Enter', 'Escape']) await page.keyboard.press(key);
  // A precision of -2 allows 50 mm either way, as a click can only hit whole pixels closely, not
  // the exact point.
  await expect.poll(() => page.evaluate(() => (globalThis as unknown as { said: unknown[] }).said)).toEqual([[expect.closeTo(-2000, -2), expect.closeTo(-2000, -2)], '2.5 m', 'ended']);

  // jobs run beside the page
  expect(await page.evaluate(async () => {
    const said: unknown[] = [];
    const stop = new AbortController();
    // Started first and not awaited, so the other jobs have to finish while it is still running.
    // The `catch` is attached at once, to have the rejection handled whenever it comes.
    const endless = api.jobs.run('main.js', 'endless', null, { signal: stop.signal }).catch((error: { code: string }) => error.code);
    const results = [
      await api.jobs.run('main.js', 'add', { numbers: [1, 2, 3] }, { progress: (part, detail) => said.push(part, detail) }),
      await api.jobs.run('main.js', 'wrong').catch((error: { code: string; message: string }) => [error.code, error.message]),
      await api.jobs.run('main.js', 'none').catch((error: { code: string }) => error.code),
    ];
    // The job itself ends by throwing `given up`, but its caller is told `cancelled`.
    stop.abort();
    return [...results, said, await endless];
  })).toEqual([{ sum: 6 }, ['roof', 'no roof'], 'bad_fn', [0.5, 'half'], 'cancelled']);

  await openSettings();
  await settings.getByRole('switch', { name: 'Switch on all-of-it' }).uncheck();
  // The added body is gone and the wall shows again, without the add-on having cleaned up either
  // of them.
  await expect.poll(shown).toEqual([groups, false]);
  // Switching off must take effect at once, with no reload asked for.
  await expect.poll(() => settings.getByRole('button', { name: 'Reload the page' }).count()).toBe(0);
});
