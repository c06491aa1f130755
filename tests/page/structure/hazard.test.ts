/// Wind, an earthquake and a flood on the sample house.

import { expect, test } from 'vitest';
import { command } from '../harness';
import { start } from '../app/start';

test('a house in wind, shaken and under water', async () => {
  const { page, look } = await start({ path: '?sample=house' });
  // The condition is tried again and again from the first moment, when halvynApp may not be
  // defined yet, hence the optional steps. It holds once a level is set and nothing is busy.
  await page.waitForFunction(() => globalThis.halvynApp?.ST.modelUi?.kit.S.level && !halvynApp.ST.busy);
  await command(page, 'Hazards', 'Structure');
  const panel = page.locator('.hazard');
  await panel.getByRole('button', { name: 'Run' }).click();
  const wind = await panel.getByText('Base shear').textContent();
  // The number is cut out of the text after "shear ", so "shear 35.2" gives 35.2 and passes. A
  // text without a number there stops the test with an error.
  expect(Number(/shear ([\d.,]+)/.exec(wind!)![1])).toBeGreaterThan(20);
  await look('hazard-wind');
  await panel.getByRole('combobox', { name: 'Hazard' }).selectOption('quake');
  await panel.getByRole('button', { name: 'Run' }).click();
  await panel.getByRole('button', { name: 'Play' }).click();
  // The test does not move the slider itself: its value has to climb past 50 because Play is
  // running.
  await expect.poll(() => panel.getByRole('slider').inputValue().then(Number)).toBeGreaterThan(50);
  await look('hazard-quake');
  await panel.getByRole('combobox', { name: 'Hazard' }).selectOption('flood');
  await panel.getByRole('button', { name: 'Run' }).click();
  await panel.getByText('rooms get wet').waitFor();
  await panel.getByRole('slider').fill('700');
  await look('hazard-flood');
  // This counts the elements that show such a text, not the problems: one place must name a
  // number, whatever the number is.
  await expect.poll(() => page.getByText(/\d+ problems/).count()).toBe(1);
});
