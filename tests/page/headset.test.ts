/// The model with a headset that a program plays: its head, its controllers and their buttons.

import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { XRDevice } from 'iwer';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { command, newPerson, openApp } from './harness';

declare global {
  var headset: XRDevice;
}

const emulator = readFileSync(createRequire(import.meta.url).resolve('iwer/build/iwer.min.js'), 'utf8');

/// Connects a headset to the page's browser.
async function connect(page: Page): Promise<void> {
  await page.evaluate(emulator);
  await page.evaluate(() => {
    const { XRDevice, metaQuest3 } = (globalThis as unknown as { IWER: typeof import('iwer') }).IWER;
    globalThis.headset = new XRDevice(metaQuest3);
    headset.installRuntime({ forceInstall: true });
    headset.position.set(0, 1.7, 0);
    headset.quaternion.set(-0.13, 0, 0, 0.99); // a little down
    // its picture is as large as the window, which takes seconds to draw without a graphics card
    Object.defineProperties(window, { innerWidth: { value: 480 }, innerHeight: { value: 360 } });
    headset.controllers.left!.position.set(-0.2, 1.1, -0.35);
  });
}

test('a person stands in the model with a headset, goes elsewhere, measures, cuts, raises an issue, sees it on a table and leaves; without one they are told', async () => {
  const { page } = await openApp({ path: '?sample=house', desktop: false, size: [1024, 700] });
  await page.waitForFunction(() => !globalThis.halvynApp?.ST.busy && [...(globalThis.halvynApp?.ST.viewer.layers.values() ?? [])].some((layer) => layer.edgesReady));
  const told = (text: string) => page.getByText(text, { exact: true }).first().waitFor();
  await command(page, 'Headset', 'Views');
  await told('No headset was found. Connect one, switch it on and try again.');

  await connect(page);
  const eye = () => page.evaluate(() => halvynApp.ST.viewer.camera.position.toArray());
  const before = await eye();
  await command(page, 'Headset');
  await told('The model is shown in the headset.');

  /// Points the right controller at a place in the room, or at one of the model, and moves its trigger.
  const trigger = (value: 0 | 1, target: { room: number[] } | { model: number[] } | { button: string }) =>
    page.evaluate(
      async ({ value, target }) => {
        const { headset: shown, viewer } = halvynApp.ST;
        const { rig } = shown!;
        const vector = (at: number[]) => viewer.camera.position.clone().fromArray(at);
        const up = vector([0, 1, 0]);
        const at =
          'button' in target ? shown!.buttonAt(target.button)! : 'room' in target ? vector(target.room) : vector(target.model).sub(rig.at).multiplyScalar(rig.scale).applyAxisAngle(up, rig.yaw).add(rig.anchor);
        const hand = headset.controllers.right!;
        const from = vector([0.2, 1.3, -0.2]);
        const turn = viewer.camera.quaternion.clone().setFromUnitVectors(vector([0, 0, -1]), at.sub(from).normalize());
        hand.position.set(from.x, from.y, from.z);
        hand.quaternion.set(turn.x, turn.y, turn.z, turn.w);
        // the last trigger ends the session, and its frames with it
        const frames = async () => {
          for (let i = 0; i < 2; i++) {
            await new Promise<unknown>((resolve) => {
              const session = viewer.renderer.xr.getSession();
              session?.addEventListener('end', resolve);
              if (session) session.requestAnimationFrame(resolve);
              else resolve(null);
            });
          }
        };
        await frames();
        hand.updateButtonValue('trigger', value);
        await frames();
      },
      { value, target },
    );
  const pull = async (target: Parameters<typeof trigger>[1]) => {
    await trigger(1, target);
    await trigger(0, target);
  };
  const rig = () => page.evaluate(() => halvynApp.ST.headset!.rig);

  // on the ground under the camera, then five metres ahead
  const start = await rig();
  expect(start).toMatchObject({ at: { x: before[0], z: before[2] }, scale: 1 });
  await trigger(1, { room: [0, 9, -5] }); // a sweep from the sky down to the place
  await trigger(0, { room: [0, 0, -5] });
  const ahead = await rig();
  expect(Math.hypot(ahead.at.x - start.at.x, ahead.at.z - start.at.z)).toBeCloseTo(5, 1);

  // the stick turns the person a little for each push, however long it is held
  const push = (x: number) =>
    page.evaluate(async (x) => {
      headset.controllers.right!.updateAxes('thumbstick', x, 0);
      for (let i = 0; i < 3; i++) await new Promise((resolve) => halvynApp.ST.viewer.renderer.xr.getSession()!.requestAnimationFrame(resolve));
    }, x);
  await push(1);
  expect((await rig()).yaw - ahead.yaw).toBeCloseTo(Math.PI / 6, 5);
  await push(0);
  await push(-1);
  await push(0);
  expect((await rig()).yaw).toBeCloseTo(ahead.yaw, 5);

  // onto the terrace, which lies higher; a wall is no place to stand
  const { terrace, wall, edge } = await page.evaluate(() => {
    const { viewer } = halvynApp.ST;
    const { classOf, keyBase } = halvynApp.cur()!.model;
    const boxes = (wanted: string) => [...classOf].flatMap(([id, cls]) => (cls === wanted ? [viewer.keyBounds([keyBase + id])!] : []));
    const { min, max } = boxes('IfcSlab').sort((a, b) => b.max[2] - a.max[2])[0];
    const south = boxes('IfcWall').sort((a, b) => b.max[2] - a.max[2])[0];
    return { edge: [min, max].map(([x]) => [x, max[1], max[2]]), terrace: [(min[0] + max[0]) / 2, max[1], max[2] - 0.6], wall: [south.min[0] + 0.3, south.min[1] + 2.6, south.max[2]] };
  });
  await pull({ model: terrace });
  const there = await rig();
  expect([there.at.x, there.at.y, there.at.z].map((value, axis) => Math.abs(value - terrace[axis]) < 0.05)).toEqual([true, true, true]);
  await pull({ model: wall });
  expect(await rig()).toEqual(there);
  // people at screens see them there
  expect((await eye())[1]).toBeCloseTo(terrace[1] + 1.7, 2);

  // the front edge of the terrace, from corner to corner though both are missed by a little
  const status = () => page.evaluate(() => halvynApp.ST.headset!.status);
  await pull({ button: 'measure' });
  const [left, right] = edge;
  await pull({ model: [left[0] + 0.02, left[1], left[2] - 0.02] });
  expect(await status()).toBe('Now the other end.');
  await pull({ model: [right[0] - 0.02, right[1], right[2] - 0.02] });
  const length = await page.evaluate(() => halvynApp.ST.headset!.status.replace(/[^\d]/g, ''));
  expect(Number(length)).toBe(Math.round((right[0] - left[0]) * 1000));

  // a floor is cut as a plan, a wall towards the person
  const kept = () => page.evaluate((at) => [0, 1.3].map((up) => halvynApp.ST.viewer.keeps([at[0], at[1] + up, at[2]])), terrace);
  await pull({ button: 'section' });
  await pull({ model: terrace });
  expect(await kept()).toEqual([true, false]);
  await pull({ model: [wall[0], terrace[1] + 0.9, wall[2]] });
  expect(await kept()).toEqual([false, false]);
  await pull({ button: 'clear' });
  expect(await kept()).toEqual([true, true]);

  await pull({ button: 'issue' });
  await pull({ model: wall });
  await page.waitForFunction(() => halvynApp.ST.issues?.length);
  const issue = await page.evaluate(() => {
    const { title, viewpoints } = halvynApp.ST.issues![0];
    const { camera, snapshot } = viewpoints[0];
    return { title, eye: camera!.viewPoint, fov: camera!.fov, picture: snapshot!.length };
  });
  expect(issue).toMatchObject({ title: 'Issue 1 from the headset', fov: 60 });
  expect(issue.picture).toBeGreaterThan(10_000);
  expect(issue.eye[2]).toBeCloseTo(1.7 - 0.04, 2); // the terrace lies 40 mm under the ground floor

  // a trigger that is let go elsewhere presses nothing
  await trigger(1, { button: 'table' });
  await trigger(0, { button: 'leave' });
  expect(await rig()).toEqual(there);
  await pull({ button: 'table' });
  expect(await rig()).toMatchObject({ table: true, anchor: { y: 0.75 } });
  await pull({ button: 'teleport' });
  expect(await rig()).toEqual(there);

  // with one hand the menu stands in the room, where that hand can reach it
  await page.evaluate(() => (headset.controllers.left!.connected = false));
  await expect.poll(() => page.evaluate(() => halvynApp.ST.headset!.buttonAt('leave')!.z)).toBeLessThan(-0.5);
  await pull({ button: 'leave' });
  await told('The headset is off.');
  expect(await eye()).toEqual(before);
  const drawn = await page.evaluate(() => new Promise<boolean>((resolve) => (halvynApp.ST.viewer.afterFrame.add(() => resolve(true)), halvynApp.ST.viewer.render())));
  expect(drawn).toBe(true);
});

test('two people with headsets see each other in a shared model until one leaves', async () => {
  const { page } = await openApp({ path: '?sample=house', size: [1024, 700] });
  await page.waitForFunction(() => !globalThis.halvynApp?.ST.busy && globalThis.halvynApp?.ST.viewer.layers.size);
  await page.evaluate(() => void halvynApp.commands.execute('live.share'));
  await page.getByLabel('Your name').fill('Anna Berg');
  await page.getByRole('button', { name: 'Share the model' }).click();
  const link = await page.getByLabel('Invite link').inputValue();
  const context = await newPerson([1024, 700]);
  const guest = await context.newPage();
  await guest.goto(link);
  await guest.getByLabel('Your name').fill('Ben');
  await guest.getByRole('button', { name: 'Join', exact: true }).click();
  await page.getByText('Ben', { exact: true }).waitFor();
  await guest.waitForFunction(() => !globalThis.halvynApp?.ST.busy && globalThis.halvynApp?.ST.viewer.layers.size);
  await page.getByRole('button', { name: 'Close', exact: true }).last().click();

  for (const each of [page, guest]) {
    await connect(each);
    await each.evaluate(() => void halvynApp.commands.execute('view.headset'));
  }
  const seen = (each: Page) => each.evaluate(() => halvynApp.ST.headset?.people);
  await expect.poll(() => seen(page)).toBe(1);
  await expect.poll(() => seen(guest)).toBe(1);
  await guest.evaluate(() => halvynApp.ST.headset!.leave());
  await expect.poll(() => seen(page)).toBe(0);
});
