/// A building begins in a dialog, gets a file, and comes back through the start screen's Open file.

import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { start } from './start';

test('a new building with three levels is saved and opened again', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'new-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const { page } = await start();
  // The remembered folder is set by hand so that the save dialog begins in the temporary one,
  // where the test later looks for the file.
  await page.evaluate((to) => localStorage.setItem('orvane.folders', JSON.stringify([to])), folder);

  await page.getByRole('button', { name: 'New building' }).click();
  await page.getByLabel('Name', { exact: true }).fill('Mill house');
  await page.getByLabel('Levels', { exact: true }).fill('3');
  await page.getByLabel('Height of each').fill('2.8 m');
  await expect.poll(() => page.getByRole('list', { name: 'Levels from the top' }).getByRole('listitem').count()).toBe(3);
  await page.getByRole('button', { name: 'Create' }).click();
  await page.getByRole('tree', { name: 'Model' }).getByRole('treeitem', { name: /^Ground floor/ }).waitFor();
  // The tree lists levels from the top down, and the ground floor has no number, so three levels
  // give only these two names.
  expect(await page.getByRole('tree', { name: 'Model' }).getByRole('treeitem', { name: /Level \d/ }).allInnerTexts()).toEqual(['Level 2', 'Level 1']);

  await page.keyboard.press('Control+s');
  const name = page.getByRole('dialog').getByRole('textbox', { name: 'Name' });
  await expect.poll(() => name.inputValue()).toMatch(/^Mill house/);
  await name.press('Enter');
  await page.getByRole('status').filter({ hasText: 'is saved' }).first().waitFor();
  const text = await readFile(join(folder, 'Mill house.ifc'), 'utf8');
  // The elevation is the last value of a storey and a real number, written with a closing point. A
  // line ending in ,2800.); gives 2800, so three levels of 2.8 m read 0, 2800 and 5600.
  expect(text.match(/IFCBUILDINGSTOREY\(.*,(\d+\.)\);/g)?.map((line) => /,(\d+)\.\);$/.exec(line)![1])).toEqual(['0', '2800', '5600']);

  await page.reload();
  await page.getByRole('button', { name: 'Open file' }).click();
  await page.getByRole('option', { name: /Mill house/ }).dblclick();
  await page.getByRole('tree', { name: 'Model' }).getByRole('treeitem', { name: /^Level 2/ }).waitFor();
  expect(await page.getByRole('heading', { level: 1 }).innerText()).toBe('Mill house.ifc');
});

test('a building begins as the office does it, and gets another one beside it', async () => {
  const { page } = await start();
  // The standard is stored before the dialog is opened, so the dialog can take its first sheet
  // from it. That the field shows a2 unasked is the proof.
  await page.evaluate(() => localStorage.setItem('orvane.office', JSON.stringify({ body: { titleBlock: { paper: 'a2', fields: [{ key: 'drawn_by', label: 'Drawn by', value: 'SN' }] } } })));
  await page.getByRole('button', { name: 'New building' }).click();
  await page.getByLabel('Lengths in').selectOption('mm');
  await page.getByLabel('First walls').selectOption('brick-cavity');
  await expect.poll(() => page.getByLabel('First sheet').inputValue()).toBe('a2');
  await page.getByRole('button', { name: 'Create' }).click();
  await page.getByRole('tree', { name: 'Model' }).getByRole('treeitem', { name: /^Ground floor/ }).waitFor();
  const saved = () => page.evaluate(() => new TextDecoder().decode(halvynApp.ST.editor!.save()));
  // The saved text is searched, not the dialog: the paper and the filled-in field must have become
  // part of the model itself.
  expect(await saved()).toContain('"paper":"a2","titleBlock":"strip","fields":{"drawn_by":"SN"}');
  await page.keyboard.press('w');
  // The wall tool starts with the construction chosen for the first walls, though it was picked in
  // another dialog.
  await expect.poll(() => page.locator('.plan-options select').first().inputValue()).toBe('brick-cavity');
  await page.keyboard.press('Escape');

  const add = async () => {
    await page.getByRole('tab', { name: 'File' }).click();
    await page.getByRole('button', { name: 'New building' }).click();
    await page.getByRole('radio', { name: /In this model/ }).check({ force: true });
  };
  await add();
  await page.getByLabel('To the right').fill('5 m');
  await page.getByRole('button', { name: 'Create' }).click();
  // The bracket right after IFCBUILDING keeps storeys out of the count. With no match there is no
  // array, and the result is undefined instead of 0.
  const buildings = async () => (await saved()).match(/IFCBUILDING\('[^']+',#\d+,'([^']+)'/g)?.length;
  await expect.poll(buildings).toBe(2);
  await add();
  await page.getByLabel('To the right').fill('6 m'); // where the first one stands
  await page.getByRole('button', { name: 'Create' }).click();
  await page.getByRole('alert').filter({ hasText: 'It would stand on' }).waitFor();
  await page.getByRole('button', { name: 'Cancel' }).click();
  await page.keyboard.press('Control+z');
  // A single undo takes away the second building. The third try was refused and cancelled, so it
  // must have left no step of its own to undo first.
  await expect.poll(buildings).toBe(1);
});

test('the sample house is one click away, and can be edited', async () => {
  const { page } = await start();
  await page.getByRole('button', { name: 'Sample house' }).first().click();
  await page.getByRole('tree', { name: 'Model' }).getByRole('treeitem', { name: /^Upper floor/ }).waitFor();
  // A class that does not occur has no entry among the types, and counts as 0.
  const count = (name: string) => page.evaluate((cls) => halvynApp.ST.model!.types.find((type) => type.name === cls)?.count ?? 0, name);
  expect(await count('IfcSpace')).toBe(10);
  const walls = await count('IfcWall');
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Delete');
  await expect.poll(() => count('IfcWall')).toBeLessThan(walls); // those of the storey shown are gone
  await page.keyboard.press('Control+z');
  // However many elements were deleted together, they form one step, so one undo restores the full
  // count.
  await expect.poll(() => count('IfcWall')).toBe(walls);
});
