/// A stage is named, the clock runs, and a correction stands after the page was opened again.

import { expect, test } from 'vitest';
import { start } from '../app/start';

test('hours are kept in the browser', async () => {
  const app = await start({ path: '?sample=house' });
  const { page } = app;
  // Kept as a function because it is needed twice: after the reload the page starts from nothing
  // and has to load the house again.
  const ready = () => page.waitForFunction(() => globalThis.halvynApp?.ST.modelUi?.kit.S.level && !halvynApp.ST.busy);
  await ready();
  const open = () => page.evaluate(() => void halvynApp.commands.execute('check.hours'));
  await open();
  await page.getByRole('textbox', { name: 'New stage' }).click();
  await page.keyboard.type('Design');
  await page.keyboard.press('Enter');
  // No button starts the clock here: entering the name of the first stage is enough.
  await page.getByText('The clock is running.').waitFor();
  await page.getByRole('textbox', { name: 'Hours, −1 to take off' }).click();
  await page.keyboard.type('2,5');
  await page.getByRole('button', { name: 'Correct' }).click();
  // The second cell of the first row. A locator is looked up at each use, so it still works after
  // the reload.
  const used = page.locator('.hours-place tbody td').nth(1);
  await expect.poll(() => used.innerText()).toBe('2.5');
  await page.getByRole('textbox', { name: 'Rate: Design' }).click();
  await page.keyboard.type('100');
  await page.keyboard.press('Tab');
  // The sixth cell is the hours times the rate: 2.5 · 100 = 250.
  await expect.poll(() => page.locator('.hours-place tbody td').nth(5).innerText()).toBe('250');
  await app.look('hours');
  await page.reload();
  await ready();
  await open();
  // The 2.5 hours can only come from what the browser kept, since the sample house itself is
  // loaded afresh.
  await expect.poll(() => used.innerText()).toBe('2.5');
});
