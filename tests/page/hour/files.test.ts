/// The first files that a newcomer opens: a house of another program, and ones that can't be opened.

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { dataFolder, hasData } from '../../corpus/data';
import { start } from './start';

// One file holds text that isn't a model, the other has no bytes at all. Both must end in the same
// message with the file's name in it.
test.each([
  ['letter.ifc', 'Dear architect, the model comes tomorrow.'],
  ['empty.ifc', ''],
])('%s is refused by name, and the start screen stays', async (name, text) => {
  const folder = await mkdtemp(join(tmpdir(), 'hour-'));
  // Registered before anything can fail, so the folder is removed after a failed test too.
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  await writeFile(join(folder, name), text);
  const { page } = await start({ files: [join(folder, name)] });
  // The message may stand in the page more than once, some of it hidden, so the wait is for one
  // that can be seen.
  await page.getByText(`${name} holds no building model`).filter({ visible: true }).first().waitFor();
  expect(await page.getByText('Sample house', { exact: true }).isVisible()).toBe(true);
});

test.skipIf(!hasData)('a house of another program opens, and a wall of it can be read and let go', async () => {
  const { page } = await start({ files: [join(dataFolder, 'models/ifc2x3/Ifc2x3_Duplex_Architecture.ifc')] });
  await page.getByRole('tree', { name: 'Model' }).getByRole('treeitem').first().waitFor();
  await page.evaluate(() => {
    const { model } = halvynApp.cur()!;
    // The pattern has no end and ignores case, so it also finds IfcWallStandardCase, which IFC2x3
    // files often use for walls.
    const [wall] = [...model.classOf].find(([, cls]) => /^IfcWall/i.test(cls))!;
    halvynApp.select([model.keyBase + wall]);
  });
  await page.getByText('Basic Wall', { exact: false }).first().waitFor();
  await page.keyboard.press('Escape');
  await expect.poll(() => page.evaluate(() => halvynApp.ST.viewer.selection.size)).toBe(0);
});
