/// Calculations and decisions travel with the model, as one step that can be undone.

import { expect, test } from 'vitest';
import { command } from '../harness';
import { start } from './start';

// Adds two calculations in the dialog, saves them, and reads the bytes that the editor would write
// to see that the formula is in the file. Opening the dialog again shows that the results come
// back from the model. A second save without a change must leave the list of changes at one, so
// that a single undo removes the formula from the file.
test('a calculation is worked out, kept in the file and found again', async () => {
  const { page } = await start({ path: '?sample' });
  await page.getByRole('tree', { name: 'Model' }).waitFor();
  await page.getByRole('tab', { name: 'File' }).click();
  const dialog = page.getByRole('dialog', { name: 'Project record' });
  const open = async () => {
    await command(page, 'Project record');
    await dialog.getByText('Calculations', { exact: true }).click();
  };
  await open();
  for (const sum of ['2.5', 'load * 4.2^2 / 8']) {
    await dialog.getByRole('button', { name: 'Add' }).click();
    await dialog.getByLabel('Calculation', { exact: true }).last().fill(sum);
    await dialog.getByRole('textbox', { name: 'Name' }).last().fill('load');
  }
  // 4.2² is 17.64, times 2.5 is 44.1, divided by 8 is 5.5125. Both rows are named load, so the
  // second formula must take its load from the row before it and not from itself.
  expect(await dialog.locator('output').allInnerTexts()).toEqual(['2.5', '5.5125']);
  await dialog.getByRole('button', { name: 'Save' }).click();
  const saved = () => page.evaluate(() => new TextDecoder().decode(halvynApp.ST.editor!.save()));
  await expect.poll(saved).toContain('load * 4.2^2 / 8');

  await open();
  expect(await dialog.locator('output').allInnerTexts()).toEqual(['2.5', '5.5125']);
  await dialog.getByRole('button', { name: 'Save' }).click(); // nothing changed: no step
  await expect.poll(() => page.evaluate(() => halvynApp.ST.editor!.changes.length)).toBe(1);
  await page.getByRole('button', { name: 'Undo' }).click();
  await expect.poll(saved).not.toContain('load * 4.2^2 / 8');
});
