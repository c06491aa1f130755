/// A steel column chosen from the tables, changed in its properties, and saved as its section.

import { expect, test } from 'vitest';
import { site } from './build';

// The section is set once in the tool, before the column is placed, and once in the properties of
// the placed column, so both ways of choosing are covered.
test('a steel column is chosen by series and size, and changed to another series', async () => {
  const { page, pick, click, press, look, see } = await site();
  await see({ x0: -800, y0: -500, x1: 800, y1: 500 });
  await pick('Column');
  await page.getByRole('combobox', { name: 'Section' }).selectOption({ label: 'Steel' });
  await page.getByRole('combobox', { name: 'Series' }).selectOption('UC');
  await page.getByRole('combobox', { name: 'Size', exact: true }).selectOption({ label: '203 × 203 × 46' });
  await look('steel-column-tool');
  await click(0, 0);
  await press('Escape');
  await press('Escape');
  // The same point is clicked again once the tool is left, which now picks the column instead of
  // placing a second one.
  await click(0, 0);
  const properties = page.locator('.properties');
  await expect.poll(() => properties.getByRole('combobox', { name: 'Series' }).inputValue()).toBe('UC');
  // The 46.1 stands for the chosen 203 × 203 × 46, so the size has reached the column and not just
  // the series.
  await expect.poll(() => properties.textContent()).toContain('46.1');
  await properties.getByRole('combobox', { name: 'Series' }).selectOption('HEB');
  // The profile is read from the text that would be saved. With no such profile the match is null,
  // and the poll goes on.
  const saved = () => page.evaluate(() => {
    const { api, mid } = halvynApp.ST.ifc!;
    return new TextDecoder().decode(api.file(mid).save()).match(/IFCISHAPEPROFILEDEF\(.*/g);
  });
  // The list must hold one entry, so no UC profile may stay behind. No size is chosen after the
  // series, yet HEB200 has to come out, with width and depth 200, web 9, flange 15 and fillet 18.
  // STEP writes whole reals as "200.", hence the optional dots.
  await expect.poll(saved).toEqual([expect.stringMatching(/'HEB200',#\d+,200\.?,200\.?,9\.?,15\.?,18\.?/)]);
  await look('steel-column');
});
