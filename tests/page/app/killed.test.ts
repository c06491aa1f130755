/// The whole browser is killed while a wall is being edited: the next one, with the same profile, gives the work
/// back, and holds it for unsaved until it is saved.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFile, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium, type Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { startHost } from '../../../host/server';
import { findBrowser } from '../../../scripts/browser';
import { dataFolder, hasData } from '../../corpus/data';

const root = fileURLToPath(new URL('../../../', import.meta.url));

/// A browser that can be killed as a machine's failure would.
async function launch(profile: string, address: string): Promise<{ page: Page; kill(): Promise<void> }> {
  // Port 0 lets the system choose a free one, so two browsers never contend for it. Chromium does
  // not start as root with its sandbox on, hence the extra switch for that user alone.
  const args = ['--headless=new', '--remote-debugging-port=0', '--no-first-run', '--window-size=1440,900', `--user-data-dir=${profile}`, ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])];
  const program = spawn(findBrowser()!, [...args, address], { stdio: ['ignore', 'ignore', 'pipe'] });
  // The exit is listened for from the start. So kill can be called twice, by the test and again
  // when it finishes: the second call finds the promise already settled.
  const gone = once(program, 'exit');
  const kill = async () => {
    program.kill('SIGKILL');
    await gone;
  };
  // This is registered before the address is awaited, so a browser that never reports one is still
  // ended with the test.
  onTestFinished(kill);
  const endpoint = await new Promise<string>((found) => {
    let said = '';
    program.stderr.on('data', (part) => {
      said += part;
      const [, at] = /(ws:\/\/\S+)/.exec(said) ?? [];
      if (at) found(at);
    });
  });
  const browser = await chromium.connectOverCDP(endpoint);
  const [context] = browser.contexts();
  context.setDefaultTimeout(90_000);
  // The first page may not be there yet when the connection stands, so its arrival is awaited if
  // the list is empty.
  const page = context.pages()[0] ?? (await context.waitForEvent('page'));
  return { page, kill };
}

test.skipIf(!hasData)('an edit survives a killed browser', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'killed-'));
  // The browser's profile lies in this folder too, and its files may stay busy for a moment after
  // the kill, so the removal is tried again.
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 10 }));
  const file = join(folder, 'house.ifc');
  await copyFile(join(dataFolder, 'models/ifc4/Ifc4_SampleHouse.ifc'), file);
  const host = await startHost({ pages: process.env.PAGES ?? join(root, 'dist'), bridge: join(root, 'host/dist/bridge.js'), files: [file] });
  onTestFinished(() => host.close());

  const first = await launch(join(folder, 'profile'), host.entry());
  await first.page.getByRole('tree', { name: 'Model' }).getByRole('treeitem', { name: /Ground Floor/ }).waitFor();
  await first.page.evaluate(async () => {
    const { model } = halvynApp.ST;
    // The beginning of the class name is compared, so that IfcWallStandardCase counts as a wall
    // too.
    const wall = [...model!.classOf].find(([, cls]) => cls.startsWith('IfcWall'))![0];
    await halvynApp.edit((editor) => editor.setAttribute(wall, 'Name', 'Survivor'));
  });
  // The kill must wait until the edit has been put by. Any earlier, it could strike before there
  // was something to recover.
  await expect.poll(() => first.page.evaluate(() => !!halvynApp.cur()!.asDoc!.savedAt)).toBe(true);
  await first.page.keyboard.press('w'); // the next wall is in hand
  await first.kill();

  // The same profile folder is what carries the work over. The host keeps running, so only the
  // browser is new.
  const { page } = await launch(join(folder, 'profile'), host.entry());
  await page.getByRole('button', { name: 'Recover house.ifc' }).click();
  await page.getByRole('tree', { name: 'Model' }).getByRole('treeitem', { name: /Ground Floor/ }).waitFor();
  expect(await page.getByRole('img', { name: 'Not saved yet' }).isVisible()).toBe(true);
  // Recovering must not write to the file: the new name is in the model but not on disk until
  // Control+s. Reading as latin1 maps each byte to one character, so no encoding can fail.
  expect(await readFile(file, 'latin1')).not.toContain("'Survivor'");
  await page.keyboard.press('Control+s');
  await expect.poll(() => readFile(file, 'latin1')).toContain("'Survivor'");
  await page.getByRole('img', { name: 'Not saved yet' }).waitFor({ state: 'hidden' });
});
