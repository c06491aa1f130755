/// A drawing of another program is opened over a house with unsaved work, looked at and closed: the house is still there.

import { join } from 'node:path';
import { expect, test } from 'vitest';
import { dataFolder, hasData } from '../../corpus/data';
import { start } from './start';

test.skipIf(!hasData)('a DWG opens with its layers and sheets, and gives the house back', async () => {
  const { page } = await start({ path: '?sample=house', downloads: true });
  await page.getByRole('application', { name: 'Plan' }).waitFor();
  // Adds up the counts of the types, so a deletion or an undo anywhere in the model shows in one
  // number.
  const elements = () => page.evaluate(() => halvynApp.ST.model!.types.reduce((sum, { count }) => sum + count, 0));
  const before = await elements();
  await page.getByRole('tree', { name: 'Model' }).getByRole('treeitem', { name: /^Upper floor/ }).click();
  await page.keyboard.press('Delete');
  await expect.poll(elements).toBeLessThan(before);
  await page.getByRole('status').filter({ hasText: '24 elements deleted' }).first().waitFor();
  // Taken after the deletion, this is the number the house must come back with. It differs from
  // the one before, so a house merely loaded afresh would not pass.
  const left = await elements();

  await page.waitForFunction(() => !halvynApp.ST.busy);
  // The wait for the file window is set up along with the key press. Begun afterwards, it could
  // miss the event.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), page.keyboard.press('Control+o')]);
  await chooser.setFiles(join(dataFolder, 'dwg/sample_AC1015.dwg'));
  await page.getByRole('status').filter({ hasText: 'sample_AC1015.dwg is open' }).first().waitFor();
  await page.getByRole('tab', { name: 'Layout1' }).click();
  // Both tab lists are on the page, so the name of the list keeps this apart from other tabs
  // called Model.
  await page.getByRole('tablist', { name: 'Model and sheets' }).getByRole('tab', { name: 'Model' }).click();
  await page.getByText('Layer_true_color').first().waitFor();

  await page.getByRole('button', { name: 'Close drawing' }).first().click();
  await page.getByRole('application', { name: 'Plan' }).waitFor();
  expect(await elements()).toBe(left);
  await page.keyboard.press('Control+z');
  // The undo steps have to outlive the drawing as well: one step brings the deleted floor back.
  await expect.poll(elements).toBe(before);
});
