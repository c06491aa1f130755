/// The client's rooms are pasted, and the panel says which of them are drawn.

import { expect, test } from 'vitest';
import { start } from '../app/start';

test('a pasted list of rooms is held against the sample house', async () => {
  const app = await start({ path: '?sample=house' });
  const { page } = app;
  // The house opens by itself from the address, so the test waits for a level in the model's
  // drawing state and for the end of loading. A command sent earlier could find no model.
  await page.waitForFunction(() => globalThis.halvynApp?.ST.modelUi?.kit.S.level && !halvynApp.ST.busy);
  await page.evaluate(() => halvynApp.commands.execute('check.brief'));
  const list = page.getByRole('textbox', { name: 'Rooms with number and size in m²' });
  await list.click();
  // Each line is a name and a size, with an optional number between them, so 'Study, 2, 8' asks
  // for two rooms of 8 m².
  await page.keyboard.type('Kitchen, 15\nLiving room, 25\nStudy, 2, 8\nSauna, 6');
  await page.getByRole('button', { name: 'Add rooms' }).click();
  const rows = page.locator('.brief tbody tr');
  await expect.poll(() => rows.count()).toBe(5);
  // Four lines were typed but the table has five rows, so only the states of the first four, in
  // the order typed, are compared.
  await expect.poll(async () => (await page.locator('.brief tbody td:nth-child(6)').allInnerTexts()).slice(0, 4)).toEqual(['As asked', 'Too little', 'Too little', 'Not drawn yet']);

  // The drawn living room was too little for 25 m². Asking for 19.2 instead turns the second row
  // to 'As asked', with nothing changed in the drawing.
  await page.getByRole('textbox', { name: 'm² each: Living room' }).click();
  await page.keyboard.press('Control+a');
  await page.keyboard.type('19.2');
  await page.keyboard.press('Enter');
  await expect.poll(() => rows.nth(1).innerText()).toContain('As asked');
  await page.getByRole('button', { name: 'Client and budget' }).click();
  await page.getByLabel('Budget', { exact: true }).fill('400000');
  await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click();
  await page.getByText('The budget is 400,000 EUR.').waitFor();
  await app.look('brief');
  // Saving the dialog is one step, so a single undo takes the sentence about the budget away
  // again.
  await page.evaluate(() => halvynApp.commands.execute('edit.undo'));
  await expect.poll(() => page.getByText('The budget is').isVisible()).toBe(false);
});
