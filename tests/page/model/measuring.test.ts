/// Quantities of layers by a measuring method that the model keeps.

import { expect, test } from 'vitest';
import { site } from '../building/build';

// Draws a wall of 5 m with one window and reads the area of its first layer, first with the window
// taken out and then by a method that leaves small openings in. The same choice has to reach the
// schedule of walls, and one undo has to bring both schedules back to the first number.
test('small openings stay in the areas of layers when the project measures so', async () => {
  const { page, tool, click, press, see, look } = await site();
  await tool('Wall');
  await click(0, 0);
  await click(5000, 0);
  await press('Escape');
  await press('Escape');
  // The view is set around the wall so that the next click, at its middle, lands on it.
  await see({ x0: -1000, y0: -2000, x1: 6000, y1: 2000 });
  await tool('Window');
  await click(2500, 0);
  await press('Escape');
  await page.evaluate(() => halvynApp.commands.execute('model.schedules'));
  await page.locator('[data-msched-kind]').selectOption('layers');
  const method = page.getByRole('combobox', { name: 'Measuring method' });
  const area = () => page.locator('.quantities:visible tbody tr').first().locator('td').nth(8).textContent();
  await method.waitFor();
  const plain = parseFloat((await area())!);
  await method.selectOption({ label: 'VOB/C: openings up to 2.5 m² stay in' });
  // The window has to give back more than 1 m², so a mere difference in rounding does not pass.
  await expect.poll(async () => parseFloat((await area())!)).toBeGreaterThan(plain + 1);
  await expect.poll(() => page.locator('.schedule-note').textContent()).toContain('Measured by VOB/C.');
  await look('layers-by-method');
  await page.locator('[data-msched-kind]').selectOption('walls');
  const net = () => page.locator('.quantities:visible tbody tr').first().locator('td').last().textContent();
  await expect.poll(async () => parseFloat((await net())!)).toBeGreaterThan(plain + 1);
  // Choosing a method is a change of the model like any other. The wall's net area then equals the
  // plain layer area again, which also shows that the two schedules agree.
  await press('Control+z');
  await expect.poll(async () => parseFloat((await net())!)).toBe(plain);
  await page.locator('[data-msched-kind]').selectOption('layers');
  await expect.poll(async () => parseFloat((await area())!)).toBe(plain);
});
