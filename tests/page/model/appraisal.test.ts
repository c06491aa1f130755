/// A typed price per square metre shows at once what the sample house would be worth.

import { expect, test } from 'vitest';
import { start } from '../app/start';

// Types two building prices into the appraisal of the sample house and watches the last value cell
// of the table. The first price has to bring that value above 70,000. The panel is then left and
// opened again, and it must show the same value as before.
test('the profit follows what is typed, and the rates are there the next time', async () => {
  const app = await start({ path: '?sample=house' });
  const { page } = app;
  await page.waitForFunction(() => globalThis.halvynApp?.ST.modelUi?.kit.S.level && !halvynApp.ST.busy);
  const open = () => page.evaluate(() => void halvynApp.commands.execute('model.appraisal'));
  await open();
  await page.getByRole('textbox', { name: 'Building: Price, per net m²' }).click();
  await page.keyboard.type('5,000');
  const worth = page.locator('.appraisal-value td').last();
  // Everything but digits is dropped, so "70,500" reads as 70500. A cell that is still empty gives
  // 0, and the poll goes on waiting.
  const value = async () => Number((await worth.innerText()).replace(/\D/g, ''));
  await expect.poll(value).toBeGreaterThan(70_000);
  await page.getByRole('textbox', { name: 'Building: Building, per gross m²' }).click();
  await page.keyboard.type('2500');
  await app.look('appraisal');
  const before = await value();
  await page.keyboard.press('Escape');
  await open();
  // Both rates have to be kept outside the panel for this to hold.
  expect(await value()).toBe(before);
});
