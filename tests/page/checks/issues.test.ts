/// Issues from the first note to another program and back.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { dataFolder, hasData } from '../../corpus/data';
import { start } from '../app/start';

// Walks one issue round a full circle in the browser: it is written on a selected door, commented
// on, saved as a BCF file, and read back after a reload has emptied the list. The camera position
// and the door's key are taken before the issue is made and compared at the end, so the file has
// to carry both the view and the selection. The model is opened again before the BCF file, because
// the selection can only return to a door that is loaded. A second file is then added to the same
// list. The test is skipped where the data folder is absent.
test.skipIf(!hasData)('an issue is written with the view, and comes back from a file as it was', async () => {
  const app = await start({ downloads: true });
  const { page } = app;
  // The wait for the chooser starts before the click and is awaited after it; started later, it
  // could miss the event.
  const choose = async (button: string, file: string | { name: string; mimeType: string; buffer: Buffer }) => {
    const chooser = page.waitForEvent('filechooser');
    await page.getByRole('button', { name: button }).first().click();
    await (await chooser).setFiles(file);
  };
  const openModel = async () => {
    await choose('Open file', join(dataFolder, 'models/ifc4/Ifc4_SampleHouse.ifc'));
    await page.getByRole('region', { name: 'What this file holds' }).getByRole('button', { name: 'Close' }).click();
    await command(page, 'Issues', 'Check');
  };
  // Rounded to two decimals, so that tiny differences from writing and reading the numbers don't
  // count as a moved camera.
  const camera = () => page.evaluate(() => halvynApp.ST.viewer.camera.position.toArray().map((value) => Math.round(value * 100) / 100));
  const list = page.getByRole('list', { name: 'Issues', exact: true }).locator('> li');
  await openModel();

  // Takes the first door in the model's class map, whatever its id, and frames it, which gives the
  // camera a place of its own to remember.
  const door = await page.evaluate(() => {
    const entry = halvynApp.cur()!;
    const [[id]] = [...entry.model.classOf].filter(([, cls]) => cls === 'IfcDoor');
    halvynApp.select([entry.model.keyBase + id], { frame: true });
    return entry.model.keyBase + id;
  });
  const seen = await camera();
  await page.getByRole('button', { name: 'New issue' }).first().click();
  await page.getByLabel('Title', { exact: true }).fill('The door opens the wrong way');
  await page.getByLabel('Assigned to', { exact: true }).last().fill('ana@example.org');
  await app.look('issue-draft');
  // Enter is pressed while the cursor is still in the field for the assignee, and that alone files
  // the draft.
  await page.keyboard.press('Enter');
  await expect.poll(() => list.count()).toBe(1);
  await page.getByLabel('Your name').fill('Ben');
  await page.getByPlaceholder('Comment').fill('Or is it the plan?');
  await page.getByRole('button', { name: 'Send' }).click();
  await page.getByText('Or is it the plan?').waitFor();
  await app.look('issue-open');

  const saved = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Save as BCF file' }).click();
  await page.getByRole('menuitem', { name: 'BCF 3.0' }).click();
  const file = await readFile(await (await saved).path());

  await page.reload();
  await openModel();
  // An empty list here shows that what appears next comes from the file and not from something
  // kept in the browser.
  expect(await list.count()).toBe(0);
  await choose('Open BCF file …', { name: 'house issues.bcf', mimeType: '', buffer: file });
  // Opening the issue is what moves the camera and selects the door; the two checks below rest on
  // this click.
  await list.first().getByRole('button').first().click();
  await page.getByText('Or is it the plan?').waitFor();
  await page.getByText('ana@example.org').waitFor();
  expect(await camera()).toEqual(seen);
  expect(await page.evaluate(() => [...halvynApp.ST.viewer.selection])).toEqual([door]);

  // one of another program, of an older version and about another building
  await choose('Open BCF file …', join(dataFolder, 'bcf/coordination-check.bcfzip'));
  // The issue already there stays: one before, two more from this file, three in all.
  await expect.poll(() => list.count()).toBe(3);
  await list.nth(2).getByRole('button').first().click();
  await app.look('issues-read');
});
