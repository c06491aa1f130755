/// A portal frame of steel, drawn, loaded, analysed, reported and changed as an engineer does it.

import { writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { site } from '../building/build';

// Follows one model through a single long session, so the order of steps matters: the loads,
// results and site values of one part are the input of the next. The frame is two steel columns
// and a beam of 5 m between them. What is drawn over the model is read from a global that the page
// fills, while figures are read from the tables and fields of the panel. Edits to loads, settings
// or members make the result out of date, and it has to be analysed again before new figures are
// read. The two reports are written out for a person to look at.
test('a drawn portal is analysed, reported, and out of date after an edit', async () => {
  const { page, pick, click, press, look, see } = await site();
  await see({ x0: -3000, y0: -1000, x1: 6000, y1: 6000 });
  await pick('Column');
  await page.getByRole('combobox', { name: 'Section' }).selectOption({ label: 'Steel' });
  await page.getByRole('combobox', { name: 'Series' }).selectOption('HEB');
  await page.getByRole('combobox', { name: 'Size', exact: true }).selectOption({ label: '200' });
  await click(0, 0);
  await click(0, 5000);
  await press('Escape');
  await press('Escape');
  await pick('Beam');
  await page.getByRole('combobox', { name: 'Section' }).selectOption({ label: 'Steel' });
  await page.getByRole('combobox', { name: 'Series' }).selectOption('IPE');
  await page.getByRole('combobox', { name: 'Size', exact: true }).selectOption({ label: '240' });
  await click(0, 0);
  await click(0, 5000);
  await press('Escape');
  await press('Escape');

  await command(page, 'Analysis', 'Structure');
  // Asks the page afresh on each call, so it can be polled until the drawing has caught up with
  // the last action.
  const drawn = () => page.evaluate(() => halvynAnalyticalDrawn);
  await expect.poll(drawn).toMatchObject({ members: 3, supports: 2 });
  const panel = page.locator('.frame-analysis');
  await panel.getByLabel('Size', { exact: true }).fill('12');
  await panel.getByRole('button', { name: 'Add load' }).click();
  await expect.poll(drawn).toMatchObject({ labels: 1 });
  await look('analysis-loads');

  await panel.getByRole('button', { name: 'Analyse' }).click();
  const rows = panel.locator('.frame-results tbody tr');
  await expect.poll(() => rows.count()).toBe(3);
  await expect.poll(drawn).toMatchObject({ curves: 3 });
  await look('analysis-deflection');
  // At the first load of 12 nothing may be over its limit; this is the other half of the check
  // with 60 below, where something must be.
  await expect.poll(() => panel.locator('.frame-results .over').count()).toBe(0);

  // five times the load is too much for the beam
  await panel.locator('.frame-load input').fill('60');
  await panel.locator('.frame-load input').press('Enter');
  await panel.getByText('This result is out of date').waitFor();
  await panel.getByRole('button', { name: 'Analyse again' }).click();
  await panel.locator('.frame-results .over').first().waitFor();
  await panel.getByRole('combobox', { name: 'What is drawn over the model' }).selectOption('util');
  await look('analysis-utilisation');
  await panel.getByRole('button', { name: 'Joints' }).click();
  await expect.poll(() => panel.locator('.frame-results tbody').textContent()).toMatch(/Welded .*4 × M\d+ 4\.6/);
  await look('analysis-joints');
  // An exact name is needed because "Find the reserve" contains the same word, and upper and lower
  // case are not told apart otherwise.
  await panel.getByRole('button', { name: 'Reserve', exact: true }).click();
  await panel.getByRole('button', { name: 'Find the reserve' }).click();
  await panel.locator('.frame-results tbody .over').first().waitFor();
  await look('analysis-reserve');
  await panel.getByRole('combobox', { name: 'What is drawn over the model' }).selectOption('My');
  // One strip of moments for each of the three members.
  await expect.poll(drawn).toMatchObject({ strips: 3 });
  await look('analysis-moments');

  await panel.getByRole('combobox', { name: 'Load case or combination' }).selectOption({ label: 'Live load' });
  await panel.getByRole('button', { name: 'Supports' }).click();
  await panel.getByRole('combobox', { name: 'What is drawn over the model' }).selectOption('reactions');
  const sums = () => panel.locator('.frame-results tfoot tr').allTextContents();
  // The load of 60 along the 5 m of the beam comes to 300, and the second row has to balance it
  // with -300.
  await expect.poll(sums).toEqual([expect.stringContaining('300'), expect.stringContaining('-300')]);
  await look('analysis-reactions');

  // the desktop would ask where to
  const download = () => page.evaluate(() => new Promise<{ name: string; bytes: number[] }>((done) => {
    halvynApp.host.download = async (data, name) => (done({ name, bytes: [...(data as Uint8Array)] }), name);
  }));
  // The replacement has to be in place before the button is clicked. Its promise settles only
  // once, so the second report calls this again.
  const saved = download();
  await page.getByRole('button', { name: 'Report', exact: true }).click();
  const { name, bytes } = await saved;
  expect([name, String.fromCharCode(...bytes.slice(0, 5))]).toEqual(['house-analysis.pdf', '%PDF-']);
  await writeFile('test-results/analysis.pdf', Uint8Array.from(bytes));

  // the person says that the frame is braced
  await panel.locator('summary', { hasText: 'Steel check' }).click();
  const columns = panel.locator('[data-field="sway"]');
  // The columns start with a factor of 2, for a frame that can sway; typing 1 claims bracing, and
  // the panel must then state the condition for that.
  await expect.poll(() => columns.inputValue()).toBe('2');
  await panel.getByText('as if the frame can sway').scrollIntoViewIfNeeded();
  await look('analysis-sway');
  await columns.fill('1');
  await columns.press('Enter');
  await panel.getByText('This holds only where braces or walls').waitFor();
  await panel.getByRole('button', { name: 'Analyse again' }).click();
  await expect.poll(() => panel.getByText('This result is out of date').count()).toBe(0);

  // another beam: the result is of the old one
  await page.evaluate(() => halvynApp.select([...halvynApp.ST.model!.classOf].filter(([, cls]) => cls === 'IfcBeam').map(([id]) => id + halvynApp.ST.model!.keyBase)));
  await page.locator('.properties').getByRole('combobox', { name: 'Size', exact: true }).selectOption({ label: '300' });
  await panel.getByText('This result is out of date').waitFor();
  // An outdated result must not stay drawn over a model it no longer fits, so the drawing goes as
  // soon as the beam changes.
  await expect.poll(drawn).toBeNull();
  await look('analysis-stale');
  await panel.getByRole('button', { name: 'Analyse again' }).click();
  await expect.poll(() => panel.getByText('IPE300').count()).toBe(0); // the supports are still on show
  await panel.getByRole('button', { name: 'Members' }).click();
  await panel.getByText('IPE300').waitFor();

  await panel.getByRole('button', { name: 'Vibration' }).click();
  await panel.getByRole('button', { name: 'Find modes' }).click();
  await expect.poll(() => panel.locator('.frame-results tbody tr').count()).toBe(6);
  await panel.getByRole('button', { name: 'Mode 2' }).click();
  await expect.poll(drawn).toMatchObject({ curves: 3 });
  await look('analysis-modes');

  // wind and earthquake come from the values of the site
  await panel.locator('summary', { hasText: 'Wind and earthquake' }).click();
  // The third entry is the load case that the value should bring about. SDS alone yields none,
  // hence its empty text; the earthquake cases are awaited once SD1 is there too. Options of a
  // closed list don't count as visible, so the wait is for their being attached.
  for (const [field, value, made] of [['speed', '25', 'Wind along X'], ['SDS', '1', ''], ['SD1', '0.6', 'Earthquake Y, weight to one side']]) {
    const input = panel.locator(`[data-field="lateral.${field}"]`);
    await input.fill(value);
    await input.press('Enter');
    if (made) await panel.locator('option', { hasText: made }).first().waitFor({ state: 'attached' });
  }
  await panel.locator('summary', { hasText: 'From the site' }).click();
  // These two replace the values typed by hand above. SDS comes out at 1 as before, so it is SD1,
  // going from 0.6 to 1.02, that shows the site values were taken.
  for (const [field, value] of [['S1', '0.6'], ['Ss', '1.5']]) {
    const input = panel.locator(`[data-field="site.${field}"]`);
    await input.fill(value);
    await input.press('Enter');
  }
  // ground of class D: 2/3 · 1.5, and 2/3 · 1.7 · 0.6 half as large again
  await expect.poll(() => Promise.all(['SDS', 'SD1'].map((field) => panel.locator(`[data-field="lateral.${field}"]`).inputValue()))).toEqual(['1', '1.02']);
  await panel.getByRole('button', { name: 'Take the periods of the frame' }).click();
  await expect.poll(() => panel.locator('[data-field="lateral.Ty"]').inputValue()).toMatch(/^0\.\d+$/);
  await look('analysis-site');
  await panel.getByRole('button', { name: 'Analyse again' }).click();
  await panel.getByRole('button', { name: 'Storeys' }).click();
  await panel.getByRole('combobox', { name: 'Load case or combination' }).selectOption({ label: 'Earthquake Y, weight to one side' });
  const shear = await panel.getByText('Base shear').textContent();
  const [V, Cs, W] = [/shear ([\d.]+)/, /Cs ([\d.]+)/, /weight ([\d.]+)/].map((part) => Number(part.exec(shear!)![1]));
  // Base shear is the coefficient times the weight. All three are read from rounded text, so their
  // ratio may miss 1 by up to 0.05.
  expect(V / (Cs * W)).toBeCloseTo(1, 1);
  // The footer of the storey table must agree with the base shear in the text; both show the same
  // analysis.
  await expect.poll(async () => Number(await panel.locator('.frame-results tfoot td').nth(2).textContent())).toBe(V);
  await expect.poll(async () => Number(await panel.locator('.frame-results tbody td').nth(4).textContent())).toBeGreaterThan(0);
  await look('analysis-storeys');

  // the same earthquake through the modes of the frame, and a shake in time
  await panel.getByRole('button', { name: 'Vibration' }).click();
  await panel.getByRole('button', { name: 'Design spectrum' }).click();
  await panel.getByRole('button', { name: 'Work out' }).click();
  const shears = await panel.getByText('Base shear along X').textContent();
  // The shear from the modes may not fall below the V read earlier, with one hundredth allowed. V
  // therefore has to be read before the view changes to Vibration.
  expect(Number(/along Y: ([\d.]+)/.exec(shears!)![1])).toBeGreaterThanOrEqual(0.99 * V);
  await look('analysis-spectrum');
  await panel.getByRole('button', { name: 'Ground motion' }).click();
  await panel.getByRole('button', { name: 'Shake' }).click();
  await panel.getByText('Roof against the ground').waitFor();
  await look('analysis-shake');
  await panel.getByRole('button', { name: 'Pushover' }).click();
  // "Push" is also the beginning of "Pushover", the button just clicked, so only the exact name
  // finds the right one.
  await panel.getByRole('button', { name: 'Push', exact: true }).click();
  await panel.getByText('It gives way at').waitFor();
  await look('analysis-push');
  const again = download();
  await page.getByRole('button', { name: 'Report', exact: true }).click();
  await writeFile('test-results/analysis-storeys.pdf', Uint8Array.from((await again).bytes));
});
