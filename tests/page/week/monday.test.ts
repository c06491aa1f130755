/// Monday: the survey and the plot come in, the old house is traced from its paper plan, and a first mass is made to
/// fit what the plot allows.

import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { hand } from '../hand';
import { command } from '../harness';
import { drawIn } from '../plan/draws';
import { startInMetres } from './start';

/// A slope of 42 by 35 m, in a country's coordinates and with decimal commas.
const survey = ['Nr;Rechtswert;Hochwert;Höhe', ...Array.from({ length: 320 }, (_, n) => {
  // Twenty points to a row and 16 rows: n = 25 is column 5 of row 1, so x = 11 and y = 2.3. The
  // last point lies at 41.8 by 34.5.
  const [x, y] = [(n % 20) * 2.2, Math.floor(n / 20) * 2.3];
  // The semicolon parts the columns because the comma is taken by the decimals. For n = 25 the
  // height is 412.3 + 0.66 + 0.207, written as 413,167.
  return [n + 1, ...[3_512_340.55 + x, 5_405_210.11 + y, 412.3 + 0.06 * x + 0.09 * y].map((value) => value.toFixed(3).replace('.', ','))].join(';');
})].join('\n');

test('the site, the old house and a mass that fits', async () => {
  const opened = await startInMetres();
  const { page } = opened;
  await page.getByRole('button', { name: 'New building' }).click();
  await page.getByRole('dialog').waitFor();
  await page.keyboard.type('Lindenhof');
  await page.getByRole('button', { name: 'Create' }).click();
  const { click, press, type } = await drawIn(opened);
  const counts = () => page.evaluate(() => Object.fromEntries(halvynApp.ST.model!.types.map(({ name, count }) => [name, count])));
  const problems = () => page.evaluate(() => halvynApp.problems.store.list().map(({ text }) => text));

  await hand(page, 'survey.csv', survey);
  await command(page, 'Terrain', 'Site');
  await page.getByRole('button', { name: 'Read from a file' }).click();
  // This choice appears once the file has been read; an Enter before that would come too early to
  // confirm it.
  await page.getByRole('radio', { name: /^Metres/ }).waitFor();
  await press('Enter');
  await page.getByText('All 320 points of the survey are kept.').waitFor();

  await command(page, 'Plot boundary');
  for (const [x, y] of [[-12_000, -14_000], [14_000, -14_000], [14_000, 13_000], [-12_000, 13_000]]) await click(x, y);
  // Enter closes the boundary, so the first corner is not clicked again as it is for a ring of
  // walls.
  await press('Enter');
  await page.getByRole('textbox', { name: 'Height limit' }).click();
  // Selects what the field holds, so that the typed height replaces it and is not added to it.
  await press('Control+a');
  await type('7 m');
  await press('Escape');

  await hand(page, 'old plan.pdf', await readFile(new URL('old-plan.pdf', import.meta.url)));
  await command(page, 'Plan to trace', 'File');
  await page.getByLabel('Scale that it was drawn at').waitFor();
  await press('Enter');
  await page.getByRole('button', { name: 'Make its walls' }).click();
  await page.getByRole('button', { name: 'Make the walls' }).click();
  // Only the named types are compared, so the terrain and the plot may be in the counts as well.
  // The numbers are those of the walls, doors and windows found in the paper plan.
  await expect.poll(counts).toMatchObject({ IfcWall: 6, IfcDoor: 3, IfcWindow: 4 });
  await press('Escape');

  // found by typing; three floors are too high here, two are not
  await press('Control+k');
  await page.keyboard.type('mass');
  await press('Enter');
  await click(-8000, -10_000);
  await click(0, -5000);
  await press('Escape');
  await press('Escape');
  // The whole list is compared, so the height must be the only problem. The amount is left open,
  // as only the fact of being too high matters.
  await expect.poll(problems).toEqual([expect.stringMatching(/^Option 1 is \d+ mm higher than/)]);
  // The mass is picked on its left edge, at x -8000, before its number of floors can be changed.
  await click(-8000, -8000);
  await page.getByRole('textbox', { name: 'Floors' }).click();
  await press('Control+a');
  await type('1');
  await expect.poll(problems).toEqual([]);
});
