/// A table and a staircase from nothing, with mouse and typed lengths, each in fewer than 60 actions.

import { expect, test } from 'vitest';
import type { Vec3 } from '../../../shell/view/camera';
import { newModel } from './drive';

/// Wexlan with a count of what the person does.
async function counted() {
  const app = await newModel();
  const { page } = app;
  // Begins at 1, with the click on "New model" that newModel has made by now.
  let actions = 1;
  return {
    app,
    // A function, since a plain value would stay at what it was when the object was made.
    actions: () => actions,
    // A click with modifiers counts as one action, however many keys are held.
    async click(p: Vec3, ...more: ('Control' | 'Shift')[]) {
      actions++;
      await app.click(p, { modifiers: more });
    },
    async key(name: string) {
      actions++;
      await page.keyboard.press(name);
    },
    /// Shows the way with the pointer, and types how far.
    async go(p: Vec3, text: string) {
      // Two actions: showing the way and typing the length, whatever its number of letters.
      actions += 2;
      await app.move(p);
      await app.type(text);
    },
    // The far corner of the model in whole millimetres. It equals the size as long as the model
    // begins at the origin, as both tests do.
    box: () => page.evaluate(() => globalThis.wexlanApp!.model.box()!.max.map((value) => Math.round(value * 1000))),
    groups: () => page.evaluate(() => globalThis.wexlanApp!.model.root.insts.size),
  };
}

test('a table has four legs and a top', async () => {
  const { app, actions, click, key, go, box, groups } = await counted();
  await click([0, 0, 0]);
  await go([0.5, 0.3, 0], '60mm;60mm');
  await app.page.keyboard.press('Shift+Z');
  await key('p');
  await click([0.03, 0.03, 0]);
  await go([0.03, 0.03, 0.1], '720mm');
  await key('Control+a');
  await key('g');
  await key('Shift+Z');
  // Each round copies all there is, so one leg becomes two and then four. The far edges lie at
  // 1540 + 60 = 1600 mm and 740 + 60 = 800 mm.
  for (const [way, far] of [['ArrowRight', '1540mm'], ['ArrowLeft', '740mm']] as const) {
    await key('Control+a');
    await key('m');
    await click([0, 0, 0], 'Control');
    await key(way);
    await go(way === 'ArrowRight' ? [0.3, 0, 0] : [0, 0.3, 0], far);
    await key('Shift+Z');
  }
  expect([await groups(), await box()]).toEqual([4, [1600, 800, 720]]);
  await key('r');
  await click([0, 0, 0.72]);
  await click([1.6, 0.8, 0.72]);
  await key('p');
  await click([0.8, 0.4, 0.72]);
  await go([0.8, 0.4, 0.8], '30mm');
  await app.look('wexlan-table');
  // The legs are groups and info() reads loose faces alone, so the volume is that of the top: 1.6
  // × 0.8 × 0.03 = 0.0384 m³.
  expect([await box(), await app.info()]).toMatchObject([[1600, 800, 750], { closed: true, volume: 0.0384 }]);
  expect(actions()).toBeLessThan(60);
});

test('a staircase is one step and its copies', async () => {
  const { app, actions, click, key, go, box, groups } = await counted();
  await click([0, 0, 0]);
  await go([0.5, 0.3, 0], '1m;280mm');
  await key('p');
  await click([0.5, 0.14, 0]);
  await go([0.5, 0.14, 0.1], '175mm');
  await key('Control+a');
  await key('g');
  await key('Shift+Z');
  await key('Control+a');
  await key('m');
  // The copy goes from the front corner of the step to the place one tread further and one rise
  // higher, 280 and 175 mm.
  await click([1, 0, 0], 'Control');
  await click([1, 0.28, 0.175]);
  // Fourteen copies and the first step make the 15 that are counted below, up to 4200 mm deep and
  // 2625 mm high.
  await app.type('14x');
  await key('Shift+Z');
  await app.look('wexlan-stairs');
  expect([await groups(), await box()]).toEqual([15, [1000, 15 * 280, 15 * 175]]);
  expect(actions()).toBeLessThan(60);
});
