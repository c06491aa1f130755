/// Thursday: the plans are dimensioned and tagged, a detail is drawn out, everything stands on sheets, and the house is
/// counted and priced.

import { expect, test } from 'vitest';
import { command } from '../harness';
import { drawIn } from '../plan/draws';
import { startInMetres } from './start';

test('drawings on sheets, schedules, quantities and costs', async () => {
  const opened = await startInMetres({ path: '?sample=house', size: [1024, 700], space: 'model' });
  const { page } = opened;
  const { click, drag, press, type, tool } = await drawIn(opened);
  const leave = async () => {
    await press('Escape');
    await press('Escape');
  };

  await command(page, 'Outside dimensions', 'Annotate');
  // The text can stand in more than one place, and waitFor refuses a locator with several matches,
  // hence first.
  await page.getByText('8 dimensions drawn').first().waitFor();
  await tool('Tag all');
  await page.getByRole('button', { name: /^Place \d+ tags/ }).click();
  await page.getByText('Tagged: 6 doors, 6 windows.').first().waitFor();
  await leave();
  await command(page, 'Section line', 'Views');
  // The line starts and ends outside the house, so that the section cuts through its whole depth.
  await click(5700, -1500);
  await click(5700, 9500);
  await leave();
  await tool('Callout');
  await drag([5500, 2500], [9300, -500]);
  await page.getByText('Callout is made.').first().waitFor();

  await command(page, 'Drawing set …', 'Sheets');
  await page.getByRole('button', { name: 'Make the sheets' }).click();
  await page.getByRole('dialog', { name: 'Sheets and sets' }).getByRole('button', { name: 'Close' }).last().click();
  const sheets = () => page.evaluate(() => halvynApp.ST.views!.now.sheets.map(({ number }) => number));
  // The sheets are read from the state of the application and not from the dialog, which is closed
  // by now. At least ten are expected.
  await expect.poll(async () => (await sheets()).length).toBeGreaterThan(9);

  await page.evaluate(() => halvynApp.commands.execute('plan.fit'));
  await command(page, 'Schedules', 'Model');
  await page.getByRole('cell', { name: 'D1', exact: true }).first().waitFor();
  await command(page, 'Quantities');
  await page.getByText(/m³/).first().waitFor();
  await command(page, 'Costs');
  // The row is found by its text, so its place in the bill may change. The field and the sum below
  // both come from this row.
  const bill = page.locator('.cost-bill tr', { hasText: 'Casement window 700 × 700' });
  await bill.getByRole('textbox').click();
  await press('Control+a');
  await type('250');
  // The sum is the price times the quantity: 250 gives 500.00 because the house has two of these
  // windows.
  await expect.poll(() => bill.locator('td').last().innerText()).toBe('500.00');
});
