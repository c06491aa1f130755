/// The floors of a house as plates on its walls.

import { expect, test } from 'vitest';
import { command } from '../harness';
import { start } from '../app/start';

test('floors carry a load to the walls', async () => {
  const { page, look } = await start({ path: '?sample=house' });
  // The sample must be loaded and idle first, since the analysis works on its walls and floors.
  await page.waitForFunction(() => globalThis.halvynApp?.ST.modelUi?.kit.S.level && !halvynApp.ST.busy);
  await command(page, 'Analysis', 'Structure');
  const panel = page.locator('.frame-analysis');
  await panel.getByText('Supports and connections').click();
  await panel.getByText('Slabs carry load', { exact: true }).click();
  // Kind and size are set before the load is added, as the button takes what the fields hold at
  // that moment.
  await panel.getByRole('combobox', { name: 'Kind', exact: true }).selectOption('floor');
  await panel.getByLabel('Size', { exact: true }).fill('2');
  await panel.getByRole('button', { name: 'Add load' }).click();
  await panel.getByRole('button', { name: 'Analyse' }).first().click();
  await panel.getByRole('button', { name: 'Slabs', exact: true }).click();
  // The table is read after the switch to Slabs, so the rows counted here are those of the plates.
  // How many there are is left open.
  await expect.poll(() => panel.locator('.frame-results tbody tr').count()).toBeGreaterThan(0);
  await look('slabs-deflection');
  // The first row has to read like "120 of 565 mm²/m". The first number may be anything, while the
  // 565 is fixed and changes with whatever sets that amount in the panel.
  await expect.poll(() => panel.locator('.frame-results tbody td:nth-child(2)').first().textContent()).toMatch(/\d+ of 565 mm²\/m/);
  await panel.getByRole('combobox', { name: 'What is drawn over the model' }).selectOption('slabx');
  await look('slabs-moment');
});
