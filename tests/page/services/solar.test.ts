/// Solar modules on a house: laid on a face of its roof, their yield, what a tower to the south takes of it, and the diagram
/// as a file.

import { expect, test } from 'vitest';
import { site } from '../building/build';

test('a roof carries modules, and a tower to its south takes light from them', async () => {
  const { page, click, press, pick, look, see, to, tool } = await site();
  const rectangle = async (x0: number, y0: number, x1: number, y1: number) => {
    // The fifth point is the first one again, which closes the outline.
    for (const [x, y] of [[x0, y0], [x1, y0], [x1, y1], [x0, y1], [x0, y0]] as const) await click(x, y);
    await press('Escape');
    await press('Escape');
  };
  // The view reaches far to the south, as the tower and the rows of modules are placed there
  // later.
  await see({ x0: -3000, y0: -14_000, x1: 14_000, y1: 9000 });
  await tool('Wall');
  await rectangle(0, 0, 10_000, 7000);
  await pick('Roof');
  await click(5000, 3000);
  await press('Escape');
  await press('Escape');

  await page.evaluate(() => halvynApp.commands.execute('check.solar'));
  const panel = page.locator('.calc');
  await panel.getByRole('textbox', { name: 'Latitude' }).fill('47');
  await page.keyboard.press('Enter');
  await expect.poll(() => panel.textContent()).toContain('Roof faces');
  await look('solar-faces');
  // The filter takes a face whose bearing is given as south, the side on which the tower will
  // stand.
  await panel.getByRole('listitem').filter({ hasText: '° S' }).first().getByRole('button', { name: 'Lay' }).click();
  await expect.poll(() => panel.textContent()).toContain('kWp');
  await page.evaluate(() => halvynApp.ST.viewer.view('iso'));
  await look('solar-laid');

  const tab = (name: string) => panel.getByRole('combobox', { name: 'Solar' }).selectOption({ label: name });
  // The summary has to be there before it is read. Everything but digits is dropped, so a text
  // like 12,345 kWh gives 12345; this holds as long as the summary has one whole number in it.
  const kwh = async () => {
    await expect.poll(() => panel.locator('.calc-summary').count()).toBe(1);
    return Number((await panel.locator('.calc-summary').textContent())!.replace(/[^\d]/g, ''));
  };
  await tab('Yield');
  const free = await kwh();
  expect(free).toBeGreaterThan(5000);
  await look('solar-yield');

  // on the level above: the house keeps its roof
  await page.getByRole('tab', { name: 'Upper floor' }).first().click();
  await tool('Wall');
  // The top is made fixed first, so that the walls take the height typed next.
  await page.locator('[data-mp-top]').first().selectOption('fixed');
  // The base lies 3 m below the upper level, so walls of 15 m end 12 m above it.
  for (const [marker, text] of [['height', '15 m'], ['base', '-3 m']]) {
    await page.locator(`[data-mp-${marker}]`).first().fill(text);
    await press('Enter');
  }
  // The north side of the tower is at y -4000, 4 m in front of the house wall at y 0.
  await rectangle(2000, -9000, 8000, -4000);
  // The yield is worked out anew after the walls are drawn, hence the poll. The tower must cost
  // more than a tenth: with 6000 before, less than 5400 may be left.
  await expect.poll(kwh).toBeLessThan(0.9 * free);
  await look('solar-tower');
  await page.getByRole('tab', { name: 'Ground floor' }).first().click();

  await tab('Strings');
  await expect.poll(() => panel.textContent()).toContain('1 string of 18');
  await look('solar-strings');
  await tab('One-line diagram');
  await look('solar-oneline');
  // The page's download is replaced by one that keeps the text in window.saved and gives the name
  // back, so the test can read what would have been saved.
  await page.evaluate('halvynApp.host.download = async (text, name) => ((window.saved = text), name)');
  await panel.getByRole('button', { name: 'Save for the drafting tools' }).click();
  await expect.poll(() => page.evaluate('window.saved')).toBeTruthy();
  const record = JSON.parse(await page.evaluate<string>('window.saved')) as { format: string; edges: { circuit: string }[] };
  expect(record.format).toBe('orvane-pv-oneline');
  // The diagram must tell the same as the Strings view: one string of 18 modules.
  expect(record.edges[0].circuit).toBe('1 × 18');

  await tab('Modules');
  await panel.getByRole('button', { name: 'Solar rows' }).click();
  // The pointer is moved there without a click, so the picture is taken before the rows are
  // placed.
  await to(-2000, -13_000);
  await look('solar-rows');
  await click(-2000, -13_000);
  // Sixty modules of 430 Wp come to 25.8 kWp.
  await expect.poll(() => panel.textContent()).toContain('60 × 430 Wp');
  await press('Escape');
  await look('solar-rows-done');
});
