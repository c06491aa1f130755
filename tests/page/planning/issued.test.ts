/// What the project owes is taken from its sheets, and says which issue carried them.

import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { draw } from '../plan/draws';

/**
 * The path is worked out from the place of this test file, so it does not depend on the folder
 * that the tests are started in.
 */
const house = fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url));

test('a sheet that is issued is issued in the list of deliverables, and one undo takes back both', async () => {
  const { page, press } = await draw(house);
  await page.getByRole('tab', { name: 'Sheets', exact: true }).click();
  await page.getByRole('button', { name: 'New sheet', exact: true }).click();
  const editor = page.locator('dialog.sheet-editor');
  await editor.getByLabel('Title', { exact: true }).fill('Ground floor');
  await editor.locator('[data-place^="plan:"]').first().click();
  await editor.getByRole('button', { name: 'Save sheet' }).click();
  // The editor is closed only after the message, so that the sheet is in the project when the list
  // takes it in.
  await editor.getByText(/is saved in the project/).waitFor();
  await editor.getByRole('button', { name: 'Close' }).last().click();

  await page.evaluate(() => halvynApp.commands.execute('check.owed'));
  await page.getByRole('button', { name: 'Take in the sheets and schedules' }).click();
  const line = page.locator('.owed tbody tr').first();
  // Reads the state as the text of the chosen option, not its inner value, and beside it the muted
  // cell that names the issue.
  const told = async () => [await line.locator('select').last().locator('option:checked').innerText(), await line.locator('td.muted').innerText()];
  // A sheet that was only saved has not been issued, so the state is the first one and the cell is
  // empty.
  await expect.poll(told).toEqual(['Not started', '']);

  await page.getByRole('button', { name: 'Issue sheets …' }).click();
  const dialog = page.getByRole('dialog', { name: 'Issued sheets' });
  await dialog.getByLabel('Date').fill('2026-05-04');
  await dialog.getByRole('button', { name: 'Issue', exact: true }).click();
  // The first issue gets the letter A without anyone typing it. The message also says that one
  // sheet went along.
  await dialog.getByText(/^A is issued: one sheet/).waitFor();
  await dialog.getByRole('button', { name: 'Close' }).last().click();
  // The line follows from issuing the sheet and was not edited itself: letter and date come from
  // the dialog.
  await expect.poll(told).toEqual(['Issued', 'A · 2026-05-04']);
  // Reads the revision of every sheet straight from the project, with an empty text for a sheet
  // that has none. This is the other half of what the undo must take back.
  const issues = () => page.evaluate(() => halvynApp.ST.views!.now.sheets.map(({ fields }) => fields.revision ?? ''));
  await expect.poll(issues).toEqual(['A']);

  await press('Control+z');
  await expect.poll(told).toEqual(['Not started', '']);
  // The sheet itself is still there, as the list has one entry, but its revision is gone. The list
  // of deliverables was polled first, so the undo is already done here.
  expect(await issues()).toEqual(['']);
});
