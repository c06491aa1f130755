/// Nobody is kept out: no serious barrier in the workspace and its dialogs, in both colour spaces, and the way
/// from the start screen into the model goes by keyboard alone.

import axe from 'axe-core';
import { expect, test } from 'vitest';
import { start } from '../app/start';

test.each(['paper', 'model'] as const)('the workspace and its dialogs have no serious barrier in %s', async (space) => {
  const { page } = await start({ path: '?sample=house', space });
  await page.getByRole('application', { name: 'Plan' }).waitFor();
  await page.evaluate(axe.source);
  const found: string[] = [];
  const check = async (where: string) => {
    const faults = await page.evaluate(async () => {
      const { violations } = await (globalThis as unknown as { axe: typeof axe }).axe.run();
      const serious = violations.filter(({ impact }) => impact === 'serious' || impact === 'critical');
      return serious.map(({ id, nodes }) => `${id} (${nodes.length}): ${nodes[0].html.slice(0, 160)}`);
    });
    found.push(...faults.map((fault) => `${where}: ${fault}`));
  };
  await check('workspace');
  for (const tab of ['File', 'Views', 'Model']) {
    await page.getByRole('tab', { name: tab, exact: true }).first().click();
    await check(tab);
  }
  for (const command of ['app.settings', 'file.new']) {
    await page.evaluate((id) => void halvynApp.commands.execute(id), command);
    await page.getByRole('dialog').first().waitFor();
    await check(command);
    await page.keyboard.press('Escape');
    await page.getByRole('dialog').first().waitFor({ state: 'hidden' });
  }
  expect(found).toEqual([]);
});

test('the sample house opens by keyboard alone', async () => {
  const { page } = await start();
  const sample = page.getByText('Sample house', { exact: true });
  await sample.waitFor();
  const focused = () => page.evaluate(() => document.activeElement?.textContent?.trim());
  for (let n = 0; n < 20 && (await focused()) !== 'Sample house'; n++) await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await page.getByRole('application', { name: 'Plan' }).waitFor();
});
