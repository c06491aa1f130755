/// A plot with its setbacks round the sample house: the building line appears, a wall over it is told of among the
/// problems and no longer after undo, and the plot is the same when the file is read again.

import { copyFile, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { draw, emptyHouse } from '../plan/draws';

const sample = fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url));

test('the house keeps to its plot', async () => {
  const file = join(dirname(await emptyHouse()), 'plot.ifc');
  await copyFile(sample, file);
  const app = await draw(file);
  const { page, press, click } = app;
  const problems = () => page.evaluate(() => halvynApp.problems.store.list({ source: 'halvyn.site' }).map(({ text }) => text));
  await page.getByRole('tab', { name: 'Site', exact: true }).first().click();
  await page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.fit({ x0: -8000, y0: -8000, x1: 18_000, y1: 16_000 }));
  await command(page, 'Plot boundary');
  for (const [x, y] of [[-5000, -5000], [15_000, -5000], [15_000, 13_000], [-5000, 13_000]]) await click(x, y);
  await press('Enter');
  await page.getByText('Setback, side 4').waitFor();
  await expect.poll(problems).toEqual([]);

  // a corner goes in over the house, and back
  await app.drag([15_000, 13_000], [8000, 6000]);
  await expect.poll(problems).toContainEqual(expect.stringContaining('beyond the plot boundary'));
  await press('Control+z');
  await expect.poll(problems).toEqual([]);

  const limit = page.getByRole('textbox', { name: 'Height limit', exact: true });
  await limit.fill('5000');
  await limit.press('Enter');
  await expect.poll(problems).toEqual([expect.stringContaining('higher than')]);
  await press('Control+z');
  await expect.poll(problems).toEqual([]);

  const side = page.getByRole('textbox', { name: 'Setback, side 4', exact: true });
  await side.fill('6000');
  await side.press('Enter');
  await expect.poll(problems).toContainEqual(expect.stringContaining('over the building line'));
  await press('Control+z');
  await expect.poll(problems).toEqual([]);

  await page.getByRole('button', { name: 'Building line', exact: true }).click();
  await click(4000, -4000);
  await click(4000, 12_000);
  await press('Enter');
  await expect.poll(problems).toContainEqual(expect.stringContaining('runs through'));
  await press('Control+z');

  // a right of way along the plot's side is wider than the room beside the house
  await command(page, 'Servitude');
  await click(-2000, -4000);
  await click(-2000, 12_000);
  await press('Enter');
  await press('Escape');
  await press('Escape');
  await click(-3500, 9000);
  const width = page.getByRole('textbox', { name: 'Width', exact: true });
  await width.fill('7000');
  await width.press('Enter');
  await expect.poll(problems).toContainEqual(expect.stringContaining('on a servitude, Right of way'));
  await press('Control+z');
  await expect.poll(problems).toEqual([]);
  // the low end of the plot stands under water, and the house with it
  await page.evaluate(() => void halvynApp.commands.execute('plot.flood'));
  await page.getByRole('textbox', { name: 'Flood level', exact: true }).fill('400');
  await page.keyboard.press('Enter');
  await click(-4000, -4000);
  await click(12_000, 10_000);
  await expect.poll(problems).toContainEqual(expect.stringContaining('lower than the flood level'));
  await app.look('limits-flood');
  await press('Control+z');
  await expect.poll(problems).toEqual([]);
  await press('Escape');

  await press('Control+s');
  await expect.poll(async () => (await readFile(file, 'utf8')).includes("'Setbacks'")).toBe(true);
  const again = await draw(file);
  await again.page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.fit({ x0: -8000, y0: -8000, x1: 18_000, y1: 16_000 }));

  // deleted, the plot leaves the site and the house where they are
  await again.page.setViewportSize({ width: 1024, height: 700 });
  await again.page.getByRole('tab', { name: 'Site', exact: true }).first().click();
  await again.page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.fit({ x0: -8000, y0: -8000, x1: 18_000, y1: 16_000 }));
  await again.click(2000, -5000);
  await again.page.getByText('Setback, side 4').waitFor();
  const elements = () => again.page.evaluate(() => halvynApp.cur()!.model.classOf.size);
  const before = await elements();
  await again.press('Delete');
  await expect.poll(() => again.page.getByText('Setback, side 4').count()).toBe(0);
  await expect.poll(elements).toBeGreaterThanOrEqual(before - 1);
});
