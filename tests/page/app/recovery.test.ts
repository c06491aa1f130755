/// A page that dies during an edit: the next start gives the work back.

import { copyFile, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { command } from '../harness';
import { dataFolder, hasData } from '../../corpus/data';
import { start } from './start';

// Makes two edits, a rename by script and a wall drawn by hand, and waits after each until the
// document counts as copied. Then the page is closed and a new page in the same browser context,
// which shares its storage, opens the file and recovers both edits. At the end the model is closed
// with a save, and a third page confirms that no recovery is offered any more. The order matters:
// an edit that was not yet copied when the page closes could not be expected back.
test.skipIf(!hasData)('an edit survives the end of its page, and counts as unsaved until it is saved', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'copies-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const file = join(folder, 'house.ifc');
  await copyFile(join(dataFolder, 'models/ifc4/Ifc4_SampleHouse.ifc'), file);
  const { page, context, host } = await start({
    files: [file],
    // An init script runs before the scripts of the page, so the setting is in the storage when
    // the application starts and reads it.
    prepare: (to) => to.addInitScript(() => localStorage.setItem('wj-settings-global', JSON.stringify({ asDelay: 1 }))),
  });
  // The function runs in the page and can't see the variables of the test, so the name is handed
  // over as an argument.
  const rename = (to: string) =>
    page.evaluate(async (name) => {
      const { model } = halvynApp.ST;
      const wall = [...model!.classOf].find(([, cls]) => cls.startsWith('IfcWall'))![0];
      await halvynApp.edit((editor) => editor.setAttribute(wall, 'Name', name));
    }, to);
  await page.getByRole('tree', { name: 'Model' }).getByRole('treeitem', { name: /Ground Floor/ }).waitFor();
  await rename('First');
  // Done means both that nothing is dirty and that a copy was made at some time. Without the
  // second condition a document that was never copied could pass. The segment number only labels
  // the message of a failure.
  const copied = (segments: number) => expect.poll(() => page.evaluate(() => halvynApp.cur()!.asDoc!.dirty || !halvynApp.cur()!.asDoc!.savedAt), { message: `segment ${segments}` }).toBe(false);
  await copied(0);
  // Evaluated in the page before the crash and in the one after it, so it may use nothing but the
  // globals of the page. It adds up all types whose name starts with IfcWall.
  const count = () => halvynApp.ST.model!.types.filter(({ name }) => name.startsWith('IfcWall')).reduce((sum, type) => sum + type.count, 0);
  const before = await page.evaluate(count);
  const plan = (await page.getByRole('application', { name: 'Plan' }).boundingBox())!;
  await page.keyboard.press('w');
  await page.mouse.click(plan.x + 60, plan.y + 60);
  await page.mouse.move(plan.x + 200, plan.y + 60);
  await page.keyboard.type('3 m');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.evaluate(count)).toBe(before + 1);
  await copied(1);
  // The page closes without its beforeunload handlers, so it gets no chance there to ask or to
  // save. The context stays open and keeps the storage for the next page.
  await page.close({ runBeforeUnload: false });

  const next = await context.newPage();
  await next.goto(`${host.origin}/`);
  // what the file holds is opened first: the recovered state takes its place
  await next.getByRole('button', { name: /^house\.ifc/ }).click();
  await next.getByRole('tree', { name: 'Model' }).waitFor();
  await next.getByRole('button', { name: 'Recover house.ifc' }).click();
  await next.getByText('house.ifc is back. Save it to keep it.').first().waitFor();
  expect(await next.evaluate(() => halvynApp.models.length)).toBe(1);
  await next.getByRole('tree', { name: 'Model' }).getByRole('treeitem', { name: /Ground Floor/ }).waitFor();
  const walls = () => next.evaluate(() => [...halvynApp.ST.model!.classOf].filter(([, cls]) => cls.startsWith('IfcWall')).map(([id]) => halvynApp.nameOf(halvynApp.ST.model!.keyBase + id)));
  expect(await walls()).toContain('First');
  expect(await next.evaluate(count)).toBe(before + 1);
  expect(await next.getByRole('img', { name: 'Not saved yet' }).isVisible()).toBe(true);

  // closing asks, and a save ends it: nothing is left to recover
  await next.getByRole('tab', { name: 'File' }).click();
  await command(next, 'Close model');
  await next.getByRole('button', { name: 'Save', exact: true }).last().click();
  await next.getByRole('heading', { name: 'Open a model or start a building' }).waitFor();
  await expect.poll(() => next.getByRole('button', { name: /^Recover/ }).count()).toBe(0);
  const third = await context.newPage();
  await third.goto(`${host.origin}/?open`);
  // A count of zero would be true at once on a page that is still loading, so the test first gives
  // an offer time to appear.
  await third.waitForTimeout(1000);
  expect(await third.getByRole('button', { name: /^Recover/ }).count()).toBe(0);
});
