/// A file that somebody else writes while it is open here, and a host that is started again: nobody's work is lost.

import { appendFile, copyFile, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { startHost } from '../../../host/server';
import { start } from './start';

/**
 * Runs the app on a copy of the sample house and compares the file on disk with what the window
 * does. In the first test the file is changed from outside, and a save may replace it only after a
 * confirmation. In the second the host is closed and another is started in its place, and the page
 * that stayed open has to save through it.
 */
const root = fileURLToPath(new URL('../../../', import.meta.url));

/**
 * Copies the sample into a folder of its own, because the tests write to the file, and removes the
 * folder at the end. It returns only when the model tree is there, so that an edit can follow at
 * once.
 */
async function openHouse() {
  const folder = await mkdtemp(join(tmpdir(), 'changed-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const file = join(folder, 'house.ifc');
  await copyFile(join(root, 'bim/app/sample/sample-house.ifc'), file);
  const app = await start({ files: [file] });
  await app.page.getByRole('tree', { name: 'Model' }).waitFor();
  return { ...app, file, folder };
}

/**
 * Gives the first wall another name through the editor, which leaves an unsaved change whose text
 * can later be looked for in the file.
 */
const rename = (page: Page, name: string) =>
  page.evaluate(async (to) => {
    const wall = [...halvynApp.ST.model!.classOf].find(([, cls]) => cls.startsWith('IfcWall'))![0];
    await halvynApp.edit((editor) => editor.setAttribute(wall, 'Name', to));
  }, name);

test('what somebody else has saved meanwhile is replaced only when the person says so', async () => {
  const { page, file, look } = await openHouse();
  await rename(page, 'Mine');
  // A comment after the content is enough to make the file differ from what was opened, and its
  // word shows later whose state is on disk.
  await appendFile(file, '/* theirs */\n');

  await page.keyboard.press('Control+s');
  const question = page.getByRole('dialog', { name: 'house.ifc was changed by somebody else' });
  await question.waitFor();
  await look('changed-on-disk');
  await question.getByRole('button', { name: 'Cancel' }).click();
  expect(await readFile(file, 'latin1')).toContain('theirs');

  // the window says so by itself, and can take the other's state over
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  const card = page.getByRole('status').filter({ hasText: 'house.ifc was changed by somebody else.' });
  await card.waitFor();
  await look('changed-noticed');
  await page.keyboard.press('Control+s');
  await question.getByRole('button', { name: 'Replace' }).click();
  await expect.poll(() => readFile(file, 'latin1')).toContain("'Mine'");
  await card.waitFor({ state: 'detached' });

  // an own save is no change of somebody else's
  await rename(page, 'Mine too');
  await page.keyboard.press('Control+s');
  await expect.poll(() => readFile(file, 'latin1')).toContain("'Mine too'");

  await appendFile(file, '/* theirs again */\n');
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  await card.getByRole('button', { name: 'Load anew' }).click();
  // The rename has to wait for the new model, or it would go into the one that is being replaced.
  await page.getByText('house.ifc is loaded anew.').waitFor();
  await rename(page, 'After all');
  await page.keyboard.press('Control+s');
  await expect.poll(() => readFile(file, 'latin1')).toContain("'After all'");
});

test('an open window goes on saving when the host was ended and started again', async () => {
  const { page, host, file, errors } = await openHouse();
  await rename(page, 'Before');
  await host.close();
  await page.keyboard.press('Control+s');
  const failed = page.getByRole('dialog', { name: 'house.ifc is not saved' });
  // Listened for before the click, so that a download which starts at once is not missed.
  const download = page.waitForEvent('download');
  await failed.getByRole('button', { name: 'Download a copy' }).click();
  expect(await readFile(await (await download).path(), 'latin1')).toContain("'Before'");

  // The same port and the same window keys let the open page find the new host and be accepted by
  // it. The secret differs, so the save that follows cannot rest on the old one.
  const next = await startHost({ pages: join(root, 'dist'), bridge: join(root, 'host/dist/bridge.js'), ports: [Number(new URL(host.origin).port)], windowKeys: host.windowKeys });
  onTestFinished(() => next.close());
  expect(next.secret).not.toBe(host.secret);
  await page.keyboard.press('Control+s');
  await expect.poll(() => readFile(file, 'latin1')).toContain("'Before'");
  errors.length = 0; // the browser reports each request that nobody answered

  // a page that is loaded now belongs to the new host as well
  await page.reload();
  expect(await page.evaluate(() => typeof orvaneDesktop)).toBe('object');
});
