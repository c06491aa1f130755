/// What an undo takes away is nowhere any more: not selected, and not in the properties.

import { expect, test } from 'vitest';
import { start } from './start';

test('undoing a drawn wall that is selected leaves nothing selected', async () => {
  const { page } = await start({ path: '?sample=house' });
  const plan = page.getByRole('application', { name: 'Plan' });
  await plan.waitFor();
  // The two wall clicks below are measured from the plan's own corner on the page.
  const { x, y } = (await plan.boundingBox())!;
  const keys = () => page.evaluate(() => halvynApp.ST.viewer.allKeys());
  // The drawn wall's key is not known in advance, so it is found later as the one that is not
  // among these.
  const before = new Set(await keys());
  await page.keyboard.press('w');
  await page.mouse.click(x + 40, y + 60);
  await page.mouse.click(x + 160, y + 60);
  await expect.poll(async () => (await keys()).length).toBe(before.size + 1);
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  await page.evaluate((old) => halvynApp.select(halvynApp.ST.viewer.allKeys().filter((key) => !old.includes(key))), [...before]);
  const properties = page.locator('.properties');
  // The wall has to show in the properties before the undo. Otherwise the zero at the end would
  // also pass if nothing had ever been selected.
  await properties.getByText(/^Wall/).first().waitFor();
  await page.keyboard.press('Control+z');
  await properties.getByText('Click an element').waitFor();
  expect(await page.evaluate(() => halvynApp.ST.viewer.selection.size)).toBe(0);
});
