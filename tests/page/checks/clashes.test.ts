/// Architecture and electrical installation of one house, as a coordinator holds them against each other.

import { join } from 'node:path';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { dataFolder, hasData } from '../../corpus/data';
import { start } from '../app/start';

/**
 * The names stand in alphabetical order, because the sorted names of the selected models are
 * compared with this list below.
 */
const FILES = ['Ifc2x3_Duplex_Architecture.ifc', 'Ifc2x3_Duplex_Electrical.ifc'];

test.skipIf(!hasData)('clashes are found and decided once; undo takes a decision back, and a rule set asks for others', async () => {
  const app = await start({ downloads: true });
  const { page } = app;
  for (const [at, file] of FILES.entries()) {
    const chooser = page.waitForEvent('filechooser');
    // The first file is opened and the second one added to it, so that both stay loaded together.
    await page.getByRole('button', { name: at ? 'Add a model' : 'Open file' }).first().click();
    await (await chooser).setFiles(join(dataFolder, 'models/ifc2x3', file));
    // The next file is only chosen once this one is counted among the models.
    await expect.poll(() => page.evaluate(() => halvynApp.models.length)).toBe(at + 1);
    // The panel about the file is closed after the first model only.
    if (!at) await page.getByRole('region', { name: 'What this file holds' }).getByRole('button', { name: 'Close' }).click();
  }
  await command(page, 'Clashes', 'Check');
  const find = page.getByRole('button', { name: 'Find clashes' });
  const rows = page.getByRole('list', { name: 'Clashes', exact: true }).getByRole('listitem');
  await find.click();
  await expect.poll(() => rows.count()).toBe(3);

  await rows.first().getByRole('button').first().click();
  // Each selected key is led back to the model it belongs to. A clash must select one thing from
  // each file, so two names come out.
  await expect.poll(() => page.evaluate(() => [...halvynApp.ST.viewer.selection].map((key) => halvynApp.entryOf(key)?.name).sort())).toEqual(FILES);
  await rows.first().getByRole('button', { name: 'Approve' }).click();
  // An approved clash leaves the list, which goes from 3 to 2. Undo and redo then move it back and
  // forth.
  await expect.poll(() => rows.count()).toBe(2);
  await page.keyboard.press('Control+z');
  await expect.poll(() => rows.count()).toBe(3);
  await page.keyboard.press('Control+y');
  await expect.poll(() => rows.count()).toBe(2);
  await find.click();
  // A new search meets the same three clashes again and keeps the decision, so the approved one
  // stays out of the list.
  await page.getByText('3 known, 1 approved').first().waitFor();
  expect(await rows.count()).toBe(2);

  await page.getByText('Rule sets', { exact: true }).click();
  await page.getByRole('button', { name: 'New rule set' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Name', { exact: true }).fill('Beams');
  // Beams against walls is another question than the one asked so far, so its clashes are counted
  // as new.
  await dialog.getByLabel('First kind').selectOption('IfcBeam');
  await dialog.getByLabel('Second kind').selectOption('IfcWall');
  await dialog.getByRole('button', { name: 'Keep', exact: true }).click();
  // The new rule set is chosen as soon as it is kept, and the next search runs with it.
  await expect.poll(() => page.getByLabel('Rule set', { exact: true }).inputValue()).toBe('Beams');
  await find.click();
  await page.getByText(/ \d+ new\.$/).first().waitFor();
  // Leaving Beams must bring back the earlier tally with its approval, so a search with one rule
  // set does not wipe what is known under another.
  await page.getByLabel('Rule set', { exact: true }).selectOption('');
  await find.click();
  await page.getByText('3 known, 1 approved').first().waitFor();
  await app.look('clashes');

  // lights and outlets in walls and beams: each has a way out
  await page.getByRole('button', { name: 'Find fixes' }).click();
  await page.getByRole('list', { name: 'Fixes', exact: true }).getByText(/settles the clash/).first().waitFor();
  await app.look('clashes-real-fixes');
  // The groups are turned into issues from the list of clashes, so the fixes are left first.
  await page.getByRole('button', { name: 'Back to the clashes' }).click();

  // the groups become issues, each with the view that shows it
  await page.getByRole('button', { name: 'Groups as issues' }).click();
  await page.getByRole('menuitem', { name: 'Into the issue list' }).click();
  const issue = page.getByRole('list', { name: 'Issues', exact: true }).getByRole('listitem').first();
  await issue.getByRole('button').first().click();
  // An issue made from a group has to select the things that clash, so more than one.
  await expect.poll(() => page.evaluate(() => halvynApp.ST.viewer.selection.size)).toBeGreaterThan(1);
  const away = () =>
    page.evaluate(() => {
      const { viewer } = halvynApp.ST;
      // Only the box of the first selected thing is taken.
      const [{ min, max }] = viewer.keyBoundsMap([...viewer.selection]).values();
      // This is the distance from the camera to the middle of that box. On an axis where the box
      // goes from 2 to 4 the middle is 3, so a camera at 10 is 7 away.
      return Math.hypot(...viewer.camera.position.toArray().map((value, axis) => value - (min[axis] + max[axis]) / 2));
    });
  // The limit is loose on purpose of the check: it tells a view near the clash from one that is
  // far off, not an exact place.
  expect(await away()).toBeLessThan(30);
  await app.look('issues');
});
