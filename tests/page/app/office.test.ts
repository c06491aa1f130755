/// The office standard: what an office writes down once for all its projects.

import { expect, test } from 'vitest';
import { command } from '../harness';
import { start } from './start';

test('a text height is typed with a comma or a point, and one that is none is not kept', async () => {
  const { page, look } = await start();
  await page.getByRole('button', { name: 'Tools' }).click();
  await page.getByRole('tab', { name: 'File', exact: true }).click();
  await command(page, 'Office standard');
  const dialog = page.getByRole('dialog');
  const notes = dialog.getByLabel('Notes');
  // A height of 250 lies outside 0.5 to 50, so saving must be refused with a message that names
  // the range, and the dialog stays open for another try.
  await notes.fill('250');
  await dialog.getByRole('button', { name: 'Save for the office' }).click();
  await dialog.getByText('A text height is a number from 0.5 to 50.').waitFor();
  await look('office-standard');
  await notes.fill('2,5');
  await dialog.getByRole('button', { name: 'Save for the office' }).click();
  await page.getByText('The office standard is kept in this browser.').waitFor();
  // The comma is read as a decimal sign and the value is stored as the number 2.5, not as text.
  // The exact match also shows that fields left alone write no height.
  expect(await page.evaluate(() => (JSON.parse(localStorage.getItem('orvane.office')!) as { body: { annotation: object } }).body.annotation)).toEqual({ heights: { note: 2.5 } });
});
