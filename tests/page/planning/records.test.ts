/// An instruction about a picked wall is typed, stands in the wall's properties, and is closed.

import { expect, test } from 'vitest';
import { start } from '../app/start';

test('a site instruction is about the elements that are selected', async () => {
  const app = await start({ path: '?sample=house' });
  const { page } = app;
  await page.waitForFunction(() => globalThis.halvynApp?.ST.modelUi?.kit.S.level && !halvynApp.ST.busy);
  await page.evaluate(() => {
    const { model } = halvynApp.cur()!;
    // Only the start of the class is matched, so a wall of a more special class such as
    // IfcWallStandardCase will do as well.
    const [wall] = [...model.classOf].find(([, cls]) => /^IfcWall/.test(cls))!;
    // The wall is selected before the list is opened, because a new instruction takes its elements
    // from the selection.
    halvynApp.select([model.keyBase + wall]);
    halvynApp.commands.execute('check.owed');
  });
  await page.getByRole('button', { name: 'On site' }).click();
  await page.getByRole('textbox', { name: 'What it is about' }).click();
  await page.keyboard.type('Fill the gap');
  await page.keyboard.press('Enter');
  const row = page.locator('.owed tbody tr');
  // The number is given by the list: the first site instruction becomes SI-1, and the labels of
  // its fields are built from it.
  await expect.poll(() => row.innerText()).toContain('SI-1');
  // The last cell counts the elements the instruction is about, here the one wall.
  await expect.poll(() => row.locator('td').last().innerText()).toBe('1');
  // Title and state are found in this form outside the input fields, once on the page, as the wall
  // is still selected.
  await expect.poll(() => page.getByText('Fill the gap (Open)').count()).toBe(1);
  await page.getByRole('textbox', { name: 'Costs: SI-1' }).click();
  await page.keyboard.type('200 EUR');
  await page.keyboard.press('Tab');
  await app.look('records');
  await page.getByLabel('State: SI-1').selectOption('closed');
  await expect.poll(() => page.getByText('Fill the gap (Closed)').count()).toBe(1);
  // Closing the instruction changes its state only. The costs that were entered before have to
  // stay.
  await expect.poll(() => page.getByRole('textbox', { name: 'Costs: SI-1' }).inputValue()).toBe('200 EUR');
});
