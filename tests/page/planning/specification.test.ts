/// What is written about a wall type is kept in the project and can be taken back.

import { expect, test } from 'vitest';
import { start } from '../app/start';

test('words beside the facts of a kind stay in the project', async () => {
  const app = await start({ path: '?sample=house' });
  const { page } = app;
  await page.waitForFunction(() => globalThis.halvynApp?.ST.modelUi?.kit.S.level && !halvynApp.ST.busy);
  // Needed twice: once to write, and again to see what the project kept.
  const open = () => page.evaluate(() => void halvynApp.commands.execute('model.specification'));
  await open();
  const words = page.locator('.specification textarea').first();
  await words.click();
  await page.keyboard.type('Fair-faced on both sides.');
  await page.getByText('Add a construction detail').first().click();
  // The exact name keeps other labels that merely contain the word from being matched.
  const detail = page.locator('.specification').getByLabel('Detail', { exact: true });
  await detail.click();
  await page.keyboard.type('Foot of the wall');
  await page.locator('.specification').getByLabel('Number or file').fill('D-12');
  await page.getByRole('dialog').getByRole('button', { name: 'Save', exact: true }).click();
  // Saving takes the whole specification off the page, so what is read later cannot be left over
  // from the old fields.
  await page.locator('.specification').waitFor({ state: 'detached' });
  // The writing has to be finished before the specification is opened again, or it could show the
  // state before it.
  await expect.poll(() => page.evaluate(() => halvynApp.ST.busy)).toBeFalsy();
  await open();
  await expect.poll(() => words.inputValue()).toBe('Fair-faced on both sides.');
  // The name and the number of the detail are put together in one line: 'Foot of the wall' and
  // 'D-12'.
  await page.getByText('Details: Foot of the wall (D-12)').waitFor();
});
