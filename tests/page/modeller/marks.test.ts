/// What is written on a model: a dimension that also sets its length, and words that point at a place.

import { expect, test } from 'vitest';
import { command } from '../harness';
import { openWexlan } from './drive';

test('a typed dimension resizes a box, and words are written, changed, undone and kept', async () => {
  const app = await openWexlan();
  const { page } = app;
  await page.getByRole('button', { name: 'New model' }).click();
  await page.waitForFunction(() => !!globalThis.wexlanApp);
  await app.click([0, 0, 0]);
  await app.move([2, 1, 0]);
  await app.type('4m;3m');
  await page.keyboard.press('p');
  await app.click([2, 1.5, 0]);
  await app.move([2, 1.5, 1]);
  await app.type('2m');

  await page.keyboard.press('d');
  await app.click([2, 0, 0]);
  await app.click([2, -1.2, 0]);
  await page.keyboard.press('Space');
  await app.click([1, -1.2, 0]);
  await app.type('5m');
  expect(await app.info()).toMatchObject({ closed: true, volume: 30 });

  await command(page, 'Text');
  await app.click([5, 0, 2]);
  await app.click([5.5, 0, 3]);
  await page.getByRole('dialog').getByRole('textbox').fill('Oak');
  await page.keyboard.press('Enter');
  const words = () => page.evaluate(() => [...globalThis.wexlanApp!.model.dims.values()].flatMap(({ text }) => text ?? []));
  await expect.poll(words).toEqual(['Oak']);
  await app.look('wexlan-text');
  await page.keyboard.press('Space');
  await app.click([5.5, 0, 3], { clickCount: 2 });
  await page.getByRole('dialog').getByRole('textbox').fill('Oak, oiled');
  await page.keyboard.press('Enter');
  await expect.poll(words).toEqual(['Oak, oiled']);
  await page.keyboard.press('Control+z');
  await expect.poll(words).toEqual(['Oak']);
  const { text } = await app.info();
  expect(await page.evaluate((json) => {
    const { model } = globalThis.wexlanApp!;
    model.load(JSON.parse(json));
    return JSON.stringify(model.toJSON());
  }, text)).toBe(text);
});
