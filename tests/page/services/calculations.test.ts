/// A bathroom on a thin, flat drain: its fixtures are joined, the drain grows and gets its fall, and the check of the cold
/// water says in a table what flows and what pressure is left.

import { expect, test } from 'vitest';
import { site } from '../building/build';

/**
 * Saves the model and picks the value of every property named 'Size' out of the text, in the order
 * of the file. It runs inside the page, so it may use nothing but what is global there.
 */
const runs = () => {
  const { api, mid } = halvynApp.ST.editor!;
  const text = new TextDecoder().decode(api.file(mid!).save());
  return [...text.matchAll(/'Size',\$,IFCLABEL\('([^']*)'\)/g)].map(([, size]) => size);
};

test('drains are sized and sloped, and water pipes checked', async () => {
  const { page, click, press, pick, fill, look, see } = await site();
  await pick('Library');
  for (const [name, x] of [['Toilet', 1000], ['Washbasin', 2500]] as const) {
    await page.locator('.library').getByRole('button', { name, exact: true }).first().click();
    await click(x, 0);
    await press('Escape');
  }
  await see({ x0: -1500, y0: -1500, x1: 4500, y1: 2000 });
  await page.getByRole('tab', { name: 'Services', exact: true }).first().click();
  const option = (id: string) => page.locator(`.plan-options [data-option="${id}"] select`);
  await pick('Pipe');
  await option('system').selectOption('san');
  // Too thin for a toilet on purpose: the check below has to complain about it.
  await option('size').selectOption('1-1/2');
  await fill('Slope', '0');
  await fill('Height', '-300');
  await click(3500, 1000);
  await click(-1000, 1000);
  await press('Enter');
  // Each fixture gets a branch from its own place at y = 0 to the main at y = 1000, drawn with the
  // pipe tool that is still active.
  for (const x of [1000, 2500]) {
    await click(x, 0);
    await click(x, 1000);
  }
  await look('drain-drawn');
  await press('Escape');
  // In the order drawn: the main with the size that was chosen, then the branches of the toilet
  // and the washbasin, which have sizes of their own although none was picked for them.
  expect(await page.evaluate(runs)).toEqual(['1-1/2', '3', '1-1/4']);

  await page.evaluate(() => halvynApp.commands.execute('check.mepcalc'));
  const panel = page.locator('.calc');
  // The main carries the toilet as well, whose branch is already 3, so 1-1/2 is not enough for it.
  await expect.poll(() => panel.textContent()).toContain('Needs 3');
  await look('drains-thin');
  await panel.getByRole('button', { name: 'Size all' }).click();
  // Only the main grows, from 1-1/2 to 3. The branches were wide enough and keep their sizes.
  await expect.poll(() => page.evaluate(runs)).toEqual(['3', '3', '1-1/4']);
  await panel.getByRole('button', { name: 'Slope again' }).click();
  // The main was drawn flat, so giving it a fall has to move something, and the panel says so.
  await expect.poll(() => panel.textContent()).toContain('moved');
  await look('drains-done');

  // cold water in the wall behind them
  await pick('Pipe');
  // The options still stand as they were for the drain, so system and height are set anew.
  await option('system').selectOption('cw');
  await fill('Height', '250');
  await click(3500, 500);
  await click(-1000, 500);
  await press('Enter');
  // The branches start beside the middle of the fixtures, 150 from the toilet at 1000 and 75 from
  // the washbasin at 2500, apart from where the drains were begun.
  await click(1150, 0);
  await click(1150, 500);
  await click(2575, 0);
  await click(2575, 500);
  await press('Escape');
  await panel.getByRole('combobox', { name: 'Calculations' }).selectOption('pipes');
  await expect.poll(() => panel.textContent()).toContain('has the least');
  await look('pipes-checked');
  await page.evaluate('halvynApp.host.download = async (text, name) => ((window.saved = text), name)');
  await page.getByRole('button', { name: 'Download as CSV' }).filter({ visible: true }).first().click();
  // The download is answered some time after the click, so the text is awaited before it is read.
  await expect.poll(() => page.evaluate('window.saved')).toBeTruthy();
  const csv = await page.evaluate<string>('window.saved');
  expect(csv).toMatch(/Flow \(L\/s\)/);
  // The toilet has a line with two numbers and a 'Yes'. The numbers are left open, so the test
  // holds the form of the table and the verdict, not exact figures.
  expect(csv).toMatch(/Toilet,[\d.]+,[\d.]+,Yes/);

  // The same panel changes to another calculation, here over everything drawn so far.
  await panel.getByRole('combobox', { name: 'Calculations' }).selectOption('joints');
  await expect.poll(() => panel.textContent()).toContain('Open ends');
  await look('pipes-joints');
});
