/// A concrete frame gets its bars and is checked with them.

import { writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { site } from '../building/build';

// The code goes one way through a single page: draw the frame, type the bars, analyse to AISC,
// switch to Eurocode and analyse again, then overload it and keep the report. Each stage builds on
// the panel state the one before has left, so the stages cannot be reordered.
test('a drawn concrete frame is checked once its bars are typed', async () => {
  const { page, pick, click, press, look, see } = await site();
  await see({ x0: -3000, y0: -1000, x1: 6000, y1: 6000 });
  for (const tool of ['Column', 'Beam']) {
    await pick(tool);
    await click(0, 0);
    await click(0, 5000);
    await press('Escape');
    await press('Escape');
  }
  await page.getByRole('tab', { name: 'Structure', exact: true }).first().click();
  await page.getByRole('button', { name: 'Analysis', exact: true }).first().click();
  const panel = page.locator('.frame-analysis');
  await panel.getByLabel('Size', { exact: true }).fill('12');
  await panel.getByRole('button', { name: 'Add load' }).click();
  await panel.locator('summary', { hasText: 'Steel check' }).click();
  await panel.locator('[data-field="code"]').selectOption({ label: 'AISC 360' });
  await panel.locator('summary', { hasText: 'Concrete check' }).click();
  // The selector matches keys that begin with "rc." and end in ".bottom", which gives one match
  // for each section. The loop pairs bottom, top and tie of one section by their position, so the
  // three kinds of field must come in the same order.
  const fields = panel.locator('[data-field^="rc."][data-field$=".bottom"]');
  await fields.first().waitFor();
  // The count is asked again before each pass, so the loop follows the panel if an entry changes
  // how many sections are listed.
  for (let at = 0; at < (await fields.count()); at++) {
    for (const [field, value] of [['bottom', '4 x 20'], ['top', '4 x 20'], ['tie', '2 x 10 / 100']]) {
      const input = panel.locator(`[data-field^="rc."][data-field$=".${field}"]`).nth(at);
      await input.fill(value);
      await input.press('Enter');
    }
  }
  await panel.getByRole('button', { name: 'Analyse' }).first().click();
  await expect.poll(() => panel.locator('.frame-results tbody tr').count()).toBe(3);
  await panel.getByRole('combobox', { name: 'What is drawn over the model' }).selectOption('util');
  await look('concrete-utilisation');
  // Each of the three rows must show a whole percentage such as "87 %". An empty cell or a dash
  // fails, so this also proves that no member was left without a check.
  await expect.poll(() => panel.locator('.frame-results tbody td:nth-child(4)').allTextContents()).toEqual([1, 2, 3].map(() => expect.stringMatching(/^\d+ %$/)));

  // the same bars to Eurocode, and one section of stronger concrete
  await panel.locator('[data-field="code"]').selectOption({ label: 'Eurocode 3' });
  // Changing the code redraws the panel, so the test waits for this text before it reaches for the
  // strength field.
  await panel.getByText('To EN 1992').waitFor();
  // Positions count from zero, so this is the second section; the others keep the strength they
  // had.
  const own = panel.locator('[data-field^="rc."][data-field$=".fc"]').nth(1);
  await own.fill('50');
  await own.press('Enter');
  await panel.getByRole('button', { name: 'Analyse again' }).click();
  // Each of the three cells must begin with "1-1 " or with 5, 6 or 9.
  await expect.poll(() => panel.locator('.frame-results tbody td:nth-child(3)').allTextContents()).toEqual(Array(3).fill(expect.stringMatching(/^1-1 |^[569]/)));
  await look('concrete-eurocode');

  // ten times the load is too much, and the report says where and by which clause
  await panel.locator('.frame-load input').first().fill('120');
  await panel.locator('.frame-load input').first().press('Enter');
  await panel.getByRole('button', { name: 'Analyse again' }).click();
  await panel.locator('.frame-results .over').first().waitFor();
  // The promise is left without await here, because it settles only when the report is made by the
  // click below; waiting at this point would hang the test.
  const saved = page.evaluate(() => new Promise<number[]>((done) => {
    halvynApp.host.download = async (data, name) => (done([...(data as Uint8Array)]), name);
  }));
  await page.getByRole('button', { name: 'Report', exact: true }).click();
  // The bytes cross from the page as a plain array of numbers and become a Uint8Array again here.
  // writeFile makes no folders, so test-results must be there by now.
  await writeFile('test-results/concrete.pdf', Uint8Array.from(await saved));
});
