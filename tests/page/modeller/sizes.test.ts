/// Sizes with names: typed into the value box, changed in their panel, and read from a table.

import { expect, test } from 'vitest';
import { showPanel } from '../harness';
import { newModel } from './drive';

test('a rectangle is drawn with a named size, which a table brings up to date', async () => {
  const app = await newModel({ downloads: true });
  const { page } = app;
  await showPanel(page, 'Sizes');
  await page.getByRole('button', { name: 'New named size' }).click();
  await page.getByRole('dialog').getByRole('textbox').fill('bay = 2 m');
  await page.keyboard.press('Enter');
  // The field shows the size as it was written, not a number worked out from it.
  await expect.poll(() => page.getByRole('textbox', { name: 'bay' }).inputValue()).toBe('2 m');

  await app.click([0, 0, 0]);
  await app.move([2, 1, 0]);
  // With bay at 2 m this is 2 × 2 = 4 by 2, and flat, hence the corner at [4, 2, 0].
  await app.type('=2*bay;=bay');
  const box = () => page.evaluate(() => globalThis.wexlanApp!.model.box()?.max);
  await expect.poll(box).toEqual([4, 2, 0]);

  await expect.poll(() => page.locator('.wexlan-info').first().innerText()).toContain('Width');

  // Listening starts before the click, so that the event can't be missed.
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'From a table' }).click();
  // `half` needs `bay`, whose new value stands a row further down. The heading and the row `mm`,
  // which is the name of a unit, give no size. `bay` keeps its place in the list and `half` comes
  // after it.
  await (await chooser).setFiles({ name: 'sizes.csv', mimeType: 'text/csv', buffer: Buffer.from('Name;Value\nhalf;bay / 2\nbay;3 m\nmm;1') });
  await expect.poll(() => page.getByRole('textbox', { name: 'bay' }).inputValue()).toBe('3 m');
  await expect.poll(() => page.evaluate(() => globalThis.wexlanApp!.model.variables.map(({ name }) => name))).toEqual(['bay', 'half']);
});
