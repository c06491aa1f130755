/// A garden round the sample house: a path, a lawn, a planting that keeps off the house, a single tree.

import { copyFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { draw, emptyHouse, type Drawing } from '../plan/draws';
import { look3d, makeGround } from './ground';

const sample = fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url));
/**
 * The void drops the command's promise, so evaluate returns once the command has started. The test
 * can then click the points that the command asks for, rather than wait for it to end.
 */
const run = ({ page }: Drawing, id: string) => page.evaluate((command) => void halvynApp.commands.execute(command), id);
/**
 * Counts property sets by their name, not elements, so a tree counts here once it carries its
 * Orvane_Tree set.
 */
const count = ({ page }: Drawing, pset: string) => page.evaluate((name) => halvynApp.ST.modelUi!.kit.writer().index.withText('IFCPROPERTYSET', 'Name', name).length, pset);

test('a garden is laid out and planted', async () => {
  const file = join(dirname(await emptyHouse()), 'sample.ifc');
  await copyFile(sample, file);
  const app = await draw(file);
  const { page, press, click } = app;
  await makeGround(app);
  await run(app, 'terrain.pad');
  await click(3000, 3000);

  await run(app, 'terrain.paving');
  for (const [x, y] of [[5900, -1400], [7300, -1400], [7300, -13_000], [5900, -13_000]]) await click(x, y);
  await press('Enter');
  await run(app, 'terrain.region');
  for (const [x, y] of [[-12_000, -12_000], [5000, -12_000], [5000, -4000], [-12_000, -4000]]) await click(x, y);
  await press('Enter');
  await press('Escape');

  // the path gets wider at the street
  await click(6600, -6000);
  // Only the corner at the street moves: that end grows from 1400 mm (5900 to 7300) to 2400 mm,
  // and the end at the house stays 1400 mm wide.
  await app.drag([7300, -13_000], [8300, -13_000]);
  await page.getByRole('contentinfo').getByText('Walk changed').waitFor();
  await press('Escape');

  await run(app, 'plant.area');
  // With the old text selected, typing replaces it; otherwise 6000 would be added to the digits
  // already there.
  await page.getByRole('textbox', { name: 'every', exact: true }).selectText();
  await page.keyboard.type('6000');
  await page.keyboard.press('Enter');
  for (const [x, y] of [[-13_000, -2000], [23_000, -2000], [23_000, 21_000], [-13_000, 21_000]]) await click(x, y);
  await press('Enter');
  await press('Escape');
  await expect.poll(() => count(app, 'Orvane_Tree')).toBeGreaterThan(10);
  const planted = await count(app, 'Orvane_Tree');
  await run(app, 'plant.tree');
  await click(-9000, -9000);
  await press('Escape');
  expect(await count(app, 'Orvane_Tree')).toBe(planted + 1);
  await press('Escape');
  // one more like it
  const onSite = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.writer().index.ofType('IFCGEOGRAPHICELEMENT').length);
  // The planting's size isn't fixed by this test, so the copy is checked against a count taken
  // just before it.
  const before = await onSite();
  await click(-9000, -9000);
  await press('Control+c');
  await press('Control+v');
  // The click must wait for the placing tool, or it would land in the plan before the copy hangs
  // on the pointer.
  await page.waitForFunction(() => halvynApp.ST.modelUi!.kit.S.tool === 'placing');
  await click(-9000, -4500);
  await expect.poll(onSite).toBe(before + 1);
  await press('Escape');
  await press('Escape');
  await look3d(app, [-26, 15, 38], [4, 0, -4]);
  await app.look('garden');

  const table = page.getByRole('table').filter({ hasText: 'In plantings' });
  await command(page, 'Schedules', 'Model');
  await page.getByRole('combobox', { name: 'Schedule', exact: true }).selectOption('plants');
  await table.getByText('Field maple').waitFor();
  await app.look('garden-plants');

  // Three steps back are the pasted tree, the single tree and the whole planting. Zero is reached
  // only if the planting was one step, however many trees it set.
  for (let i = 0; i < 3; i++) await press('Control+z');
  expect(await count(app, 'Orvane_Tree')).toBe(0);
});
