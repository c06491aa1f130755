/// Tuesday: a house of two storeys with its stair, a roof with a dormer, a window of the office's own making, furniture,
/// and rooms with names and finishes.

import { expect, test } from 'vitest';
import { command } from '../harness';
import { drawIn } from '../plan/draws';
import { startInMetres } from './start';

test('a house of two storeys, furnished and finished', async () => {
  const opened = await startInMetres();
  const { page } = opened;
  await page.getByRole('button', { name: 'New building' }).click();
  await page.getByRole('button', { name: 'Create' }).click();
  const { click, press, type, tool } = await drawIn(opened);
  const counts = () => page.evaluate(() => Object.fromEntries(halvynApp.ST.model!.types.map(({ name, count }) => [name, count])));
  const leave = async () => {
    await press('Escape');
    await press('Escape');
  };
  // Sets the view before the first click, with 2 m of room around the 11 by 8 m house, so that all
  // the points clicked in the plan lie inside it.
  await page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.fit({ x0: -2000, y0: -2000, x1: 13_000, y1: 10_000 }));

  await command(page, 'Wall', 'Build');
  for (const [x, y] of [[0, 0], [11_000, 0], [11_000, 8000], [0, 8000], [0, 0]]) await click(x, y);
  await page.getByRole('combobox', { name: 'Type' }).first().selectOption({ label: 'Wall 100 mm' });
  for (const [x, y] of [[4500, 200], [4500, 7800]]) await click(x, y);
  // A single Escape ends the run of walls but keeps the tool and its type, so the next two clicks
  // draw a separate 100 mm wall. Leaving the tool takes a second Escape.
  await press('Escape');
  for (const [x, y] of [[4500, 4000], [10_800, 4000]]) await click(x, y);
  await leave();
  await tool('Door');
  for (const [x, y] of [[2000, 0], [4550, 2000], [4550, 6500], [6000, 4050]]) await click(x, y);
  await leave();

  // a window with a parameter of its own
  await tool('Families');
  const families = page.locator('.fam-browser');
  await families.getByRole('button', { name: 'New family' }).first().click();
  const question = page.getByRole('dialog');
  await question.getByLabel('Name').waitFor();
  await press('Control+a');
  await page.keyboard.type('Lindenhof window');
  await question.getByLabel('Kind').selectOption({ label: 'Window' });
  await question.getByRole('button', { name: 'Make it' }).click();
  const editor = page.locator('.fam-editor');
  await editor.getByRole('button', { name: 'Save' }).click();
  // The editor has to be gone before the sizes of the new family can be clicked in the browser
  // behind it.
  await editor.waitFor({ state: 'detached' });
  await families.getByRole('button', { name: '1000 × 1200', exact: true }).click();
  for (const [x, y] of [[7000, 0], [9500, 0], [11_000, 2000], [11_000, 6000], [8000, 8000], [2000, 8000]]) await click(x, y);
  await leave();
  await tool('Floor');
  await click(2000, 2000);
  await leave();

  await press('Control+a');
  await command(page, 'Copy to levels', 'Modify');
  await page.getByRole('dialog').getByRole('button', { name: 'Copy', exact: true }).click();
  // Four outer and two inner walls make 6, and four doors with six windows make the 10 openings.
  // The stair is drawn after the copy, so there will be only one.
  await page.getByText('Copied to Level 1: 6 walls, 10 openings, 1 floor').waitFor();
  await press('Escape');
  await command(page, 'Stair', 'Build');
  await click(800, 2700);
  await click(800, 7000);
  await leave();
  await page.getByRole('tab', { name: 'Level 1', exact: true }).click();
  await tool('Roof');
  await click(7000, 3000);
  await leave();
  await press('Control+k');
  await page.keyboard.type('dormer');
  await press('Enter');
  await click(7500, 1000);
  await leave();
  // Two storeys give 6 × 2 = 12 walls, 4 × 2 = 8 doors and 6 × 2 = 12 windows. The dormer brings
  // one more wall, window and roof, hence 13, 13 and 2.
  expect(await counts()).toMatchObject({ IfcWall: 13, IfcDoor: 8, IfcWindow: 13, IfcStair: 1, IfcRoof: 2 });

  await page.getByRole('tab', { name: 'Ground floor', exact: true }).click();
  await tool('Library');
  await page.getByRole('button', { name: 'Sofa', exact: true }).click();
  await click(7500, 7600);
  await leave();
  // Each point lies inside a space closed by the walls, and the click picks the room there. With
  // as const the coordinates stay numbers and the name a string for the compiler.
  for (const [x, y, name] of [[8000, 5200, 'Living room'], [8000, 2500, 'Kitchen'], [3300, 3000, 'Hall']] as const) {
    await click(x, y);
    await page.getByRole('textbox', { name: 'Name', exact: true }).first().click();
    await press('Control+a');
    await type(name);
    await leave();
  }
  await press('Control+k');
  await page.keyboard.type('finishes');
  await press('Enter');
  await page.getByLabel('All rooms, Floor').selectOption({ label: 'Parquet' });
  await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click();
  await expect.poll(() => page.getByText('Living room').count()).toBeGreaterThan(0);
  // The last check covers the whole day: after all the steps the house must not have a single open
  // problem.
  await expect.poll(() => page.evaluate(() => halvynApp.problems.store.list().map(({ text }) => text))).toEqual([]);
});
