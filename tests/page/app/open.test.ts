/// A person opens the sample house, looks through it, changes a name and saves.

import { copyFile, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { dataFolder, hasData } from '../../corpus/data';
import { start } from './start';

/**
 * Follows one person through a session in the browser and then checks the file on disk. The test
 * works on a private copy, so the file in the corpus stays as it was and serves at the end as the
 * reference for a line by line comparison. The steps build on each other: the wall is found by a
 * click in the 3D view, renamed in the properties, taken through undo and redo, and only then
 * saved.
 */
const house = join(dataFolder, 'models/ifc4/Ifc4_SampleHouse.ifc');

/**
 * Gives each caller a folder of its own under a random suffix and registers its removal with the
 * running test, so call it from inside a test. The copy is named house.ifc whatever the source is
 * called.
 */
async function copyOf(file: string): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'app-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const copy = join(folder, 'house.ifc');
  await copyFile(file, copy);
  return copy;
}

test.skipIf(!hasData)('a storey is hidden, a wall renamed, undone, done again and saved as one changed line', async () => {
  const file = await copyOf(house);
  const { page } = await start({ files: [file] });
  const tree = page.getByRole('tree', { name: 'Model' });
  const ground = tree.getByRole('treeitem', { name: /Ground Floor/ });
  await ground.waitFor();
  expect(await tree.getByRole('treeitem', { name: /^Roof/ }).count()).toBe(1);

  // unticking a storey hides exactly its elements
  const hidden = () => page.evaluate(() => [...halvynApp.ST.viewer.vis.hidden].length);
  await ground.getByRole('checkbox').click();
  const { mine, all } = await page.evaluate(() => {
    const { viewer, model } = halvynApp.ST;
    const storey = model!.storeys.find(({ name }) => name === 'Ground Floor')!.id;
    const keys = viewer.allKeys();
    return { all: keys.length, mine: keys.filter((key) => model!.storeyOf.get(key) === storey && viewer.vis.isHidden(key)).length };
  });
  // The first number counts everything hidden, the second only the hidden elements of this storey.
  // They are equal only if nothing outside the storey was hidden as well.
  expect(await hidden()).toBe(mine);
  expect(mine).toBeLessThan(all);
  await ground.getByRole('checkbox').click();
  await expect.poll(hidden).toBe(0);

  // a wall in the 3D view, once the report of what the file holds is put away
  await page.getByRole('region', { name: 'What this file holds' }).getByRole('button', { name: 'Close' }).click();
  // The wall is framed before its place on the screen is asked for, because the click that follows
  // needs a point that lies in view.
  const at = await page.evaluate(() => {
    const { viewer, model } = halvynApp.ST;
    const wall = [...model!.classOf].find(([, cls]) => cls.startsWith('IfcWall'))![0];
    viewer.frameKeys([wall]);
    return viewer.screenOf(wall)!;
  });
  await page.mouse.click(at.x, at.y);
  const name = page.locator('.properties').getByLabel('Name', { exact: true });
  const before = await name.inputValue();
  await name.fill('Garden wall');
  await name.press('Enter');
  await page.getByRole('tree', { name: 'Model' }).getByRole('treeitem', { name: /Garden wall/ }).waitFor();
  await page.getByRole('button', { name: 'Undo' }).first().click();
  await expect.poll(() => name.inputValue()).toBe(before);
  await page.getByRole('button', { name: 'Redo' }).first().click();
  await expect.poll(() => name.inputValue()).toBe('Garden wall');

  await page.keyboard.press('Control+s');
  await page.getByRole('status').filter({ hasText: 'is saved' }).first().waitFor();
  // Read as latin1, each byte becomes one character, so the comparison sees every changed byte
  // whatever the encoding of the text.
  const [was, is] = await Promise.all([house, file].map(async (each) => (await readFile(each, 'latin1')).split('\n')));
  const changed = is.filter((line, number) => line !== was[number]);
  expect(is.length).toBe(was.length);
  // The FILE_NAME line of the header holds the time of writing and may differ after any save, so
  // it is left out. Of the other lines exactly one may differ, the one with the new name.
  expect(changed.filter((line) => !line.startsWith('FILE_NAME'))).toEqual([expect.stringContaining("'Garden wall'")]);
});
