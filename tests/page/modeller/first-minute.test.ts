/// What people try first: draw a rectangle, pull it up, push a hole through it, type a length, look from above, undo,
/// save, and open it again.

import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { newModel } from './drive';

test('a box with a hole is drawn, typed, undone, saved and opened again', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'wexlan-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const app = await newModel();
  const { page } = app;

  // a rectangle of 4 × 3 m, typed
  await page.keyboard.press('r');
  await app.click([0, 0, 0]);
  await app.move([2, 1, 0]);
  await app.type('4m;3m');
  await expect.poll(async () => (await app.info()).faces).toBe(1);

  // pushed 2.5 m
  await page.keyboard.press('p');
  await app.click([2, 1.5, 0]);
  await app.move([2, 1.5, 1]);
  await app.type('2.5m');
  expect(await app.info()).toMatchObject({ closed: true, volume: 30, faces: 6, steps: 2 });

  // a smaller one on top, pushed through
  await page.keyboard.press('r');
  await app.click([1, 1, 2.5]);
  await app.move([1.6, 1.5, 2.5]);
  await app.type('1m;1m');
  await page.keyboard.press('p');
  await app.click([1.5, 1.5, 2.5]);
  await app.move([1.5, 1.5, 2]);
  await app.type('2.5m');
  expect(await app.info()).toMatchObject({ closed: true, volume: 27.5, steps: 4 });

  // the side pulled out, then typed twice: one step
  await app.click([4, 1, 1.2]);
  await app.move([4.5, 1, 1.2]);
  const { x, y } = await app.at([4.6, 1, 1.2]);
  await page.mouse.click(x, y);
  await app.type('2400mm');
  await app.type('300mm');
  expect(await app.info()).toMatchObject({ closed: true, volume: 27.5 + 0.3 * 3 * 2.5, steps: 5 });

  // from above
  await page.locator('.cube-box svg').first().focus();
  const cube = await page.locator('.cube-box svg').first().boundingBox();
  await page.mouse.click(cube!.x + cube!.width / 2, cube!.y + cube!.height * 0.34);
  await expect.poll(() => page.evaluate(() => globalThis.wexlanApp!.view.view().dir[2])).toBeLessThan(-0.99);

  const whole = await app.info();
  await page.keyboard.press('Control+z');
  await expect.poll(() => app.info()).toMatchObject({ volume: 27.5, steps: 4 });
  await page.keyboard.press('Control+y');
  await expect.poll(async () => (await app.info()).text).toBe(whole.text);

  // saved, and the same model after the page was loaded anew
  await page.keyboard.press('Control+s');
  const name = page.getByRole('dialog').getByRole('textbox').last();
  await name.fill(join(folder, 'first.wexlan'));
  await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click();
  await page.getByText('Saved: first.wexlan').waitFor();
  await page.reload();
  await page.getByRole('button', { name: /^first\.wexlan/ }).click();
  await expect.poll(async () => (await app.info()).text).toBe(whole.text);
});
