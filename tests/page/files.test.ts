/// The bridge to files in a real page: the desktop host's dialogs, and what a plain browser does instead.

import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { openApp } from './harness';

/**
 * One folder serves all the tests, and their order matters: the test that chooses by keys needs
 * plans to be empty, and the one after it saves a file in there.
 */
let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'files-'));
  await mkdir(join(folder, 'plans'));
  // The names tell sorting by number from sorting by letter, which would put 10 before 2. Each
  // content is "content of " and the name, so the sizes are known: 11 + 9 = 20 for notes.txt and
  // 11 + 10 = 21 for Haus 2.ifc.
  for (const name of ['Haus 2.ifc', 'Haus 10.ifc', 'notes.txt']) await writeFile(join(folder, name), `content of ${name}`);
});
afterAll(() => rm(folder, { recursive: true, force: true }));

/**
 * Sets the folder that the dialogs begin in, so it has to run before a dialog is opened.
 */
const startIn = (page: Page, path: string) =>
  page.evaluate((to) => localStorage.setItem('orvane.folders', JSON.stringify([to])), path);

describe('in the desktop host', () => {
  test('the file that the program was started with reaches the application, and later ones too', async () => {
    const house = join(folder, 'Haus 2.ifc');
    const { page, host: server } = await openApp({ toy: 'files', files: [house] });
    // This is not awaited yet. The page has to be listening before the server opens the second
    // file, and the promise ends only when that file comes.
    const opened = page.evaluate(
      () =>
        new Promise<string[]>((done) => {
          host.onOpenFiles(async (files) => done(await Promise.all(files.map((file) => file.text()))));
        }),
    );
    const started = () =>
      page.evaluate(async () => Promise.all((await host.launchFiles()).map(async ({ path, text }) => [path, await text()])));
    expect(await started()).toEqual([[house, 'content of Haus 2.ifc']]);
    // The files from the start are given out once; asking again brings an empty list.
    expect(await started()).toEqual([]);
    expect(server.open([join(folder, 'notes.txt')])).toBe(true);
    expect(await opened).toEqual(['content of notes.txt']);
    const recent = await page.evaluate(async () => (await host.recent.list()).map(({ name, size }) => [name, size]));
    // The file opened last stands first, and the one from the start is listed as well.
    expect(recent).toEqual([
      ['notes.txt', 20],
      ['Haus 2.ifc', 21],
    ]);
  });

  test('a file is chosen with keys alone', async () => {
    const { page } = await openApp({ toy: 'files' });
    await startIn(page, join(folder, 'plans'));
    // The promise stays open as long as the dialog does, and the keys below are what ends it.
    const chosen = page.evaluate(async () => (await host.openFile([{ description: 'IFC', extensions: ['.ifc'] }]))[0].text());
    await page.getByText('This folder is empty').waitFor();
    // Backspace leads to the folder above, where the folder just left is selected.
    await page.keyboard.press('Backspace');
    await page.getByRole('option', { selected: true }).getByText('plans').waitFor();
    // Folders come before files, 2 comes before 10, and notes.txt is left out because the dialog
    // asks for .ifc.
    expect(await page.getByRole('option').locator('span').allTextContents()).toEqual(['plans', 'Haus 2.ifc', 'Haus 10.ifc']);
    // Typing finds a name by its beginning, whatever its capitals; the 1 rules out Haus 2.
    await page.keyboard.type('haus 1');
    await page.keyboard.press('Enter');
    expect(await chosen).toBe('content of Haus 10.ifc');
  });

  test('saving over a file asks first, and a failure is told', async () => {
    const { page } = await openApp({ toy: 'files' });
    await startIn(page, folder);
    await page.evaluate(() => {
      // The result is put on globalThis and not returned, so that evaluate ends while the dialog
      // is still open.
      void host.saveAs('new', 'Haus', [{ extensions: ['ifc'] }]).then((result) => Object.assign(globalThis, { result }));
    });
    const name = page.getByRole('textbox', { name: 'Name' });
    // The ending is added to the typed name, which is how it meets the existing Haus 2.ifc.
    await name.fill('Haus 2');
    await name.press('Enter');
    await page.getByText('Haus 2.ifc is there already').waitFor();
    // The question lies over the save dialog, so the last Cancel is the one that belongs to it.
    // The dialog beneath stays and takes another name.
    await page.getByRole('button', { name: 'Cancel' }).last().click();
    expect(await readFile(join(folder, 'Haus 2.ifc'), 'utf8')).toBe('content of Haus 2.ifc');
    // A typed path counts from the folder that is shown, so this goes into plans.
    await name.fill('plans/Haus 3');
    await name.press('Enter');
    await page.waitForFunction('globalThis.result');
    expect(await page.evaluate('result.ok && result.path')).toBe(join(folder, 'plans', 'Haus 3.ifc'));
    expect(await readFile(join(folder, 'plans', 'Haus 3.ifc'), 'utf8')).toBe('new');

    // The error is turned into its message inside the page, so a failed download comes back as a
    // text that can be compared.
    const failed = page.evaluate(() => host.download('copy', 'copy.csv').catch((error: Error) => error.message));
    await name.fill(join(folder, 'none', 'copy.csv'));
    await name.press('Enter');
    expect(await failed).toContain('there is no such file or folder');
  });
});

describe('in a plain browser', () => {
  // Without a picker or a desktop host, the page can only hand a file to the browser and ask for
  // one through its file chooser. The test goes through both ways.
  test('saving becomes a download where there are no pickers', async () => {
    const { page } = await openApp({
      toy: 'files',
      downloads: true,
    });
    expect(await page.evaluate(() => [host.kind, host.caps.saveInPlace])).toEqual(['browser', false]);
    // Listening starts before the saving, or the event could be over by the time it is waited for.
    const download = page.waitForEvent('download');
    const saved = await page.evaluate(() => host.saveInner(null, 'text', 'house.ifc'));
    expect(saved).toMatchObject({ ok: true, how: 'downloaded', name: 'house.ifc' });
    expect(await readFile(await (await download).path(), 'utf8')).toBe('text');

    const chooser = page.waitForEvent('filechooser');
    // Left open on purpose: it can end only after the chooser has been given its file.
    const opened = page.evaluate(async () => (await host.openFile([{ extensions: ['ifc'] }])).map(({ name }) => name));
    await (await chooser).setFiles(join(folder, 'Haus 2.ifc'));
    expect(await opened).toEqual(['Haus 2.ifc']);
  });

  test('a handle is written in place and kept among the recent files', async () => {
    const { page } = await openApp({ toy: 'files', desktop: false });
    const seen = await page.evaluate(async () => {
      // the page's own file system gives real handles without a dialog
      const store = await navigator.storage.getDirectory();
      const handle = await store.getFileHandle('house.ifc', { create: true });
      // The picker is replaced by one that answers at once with the handle made above.
      window.showSaveFilePicker = async () => handle;
      const first = await host.saveInner(null, 'one', 'house.ifc');
      // The target of the first saving is handed back, so the second goes into the same file. That
      // is why the recent list holds one entry, with the text "two" and its 3 bytes.
      const second = await host.saveInner(first.target, 'two');
      const recent = await host.recent.list();
      const text = await (await host.recent.open(recent[0])).text();
      return { how: second.how, text, recent: recent.length, noted: host.lastFile };
    });
    expect(seen).toEqual({ how: 'written', text: 'two', recent: 1, noted: { bytes: 3, name: 'house.ifc' } });
  });

  // A file, its sender and some details go to a page that is opened for them. The receiving page
  // gets them a single time.
  test('a file is handed to another page once', async () => {
    const { page, context } = await openApp({ toy: 'files', desktop: false });
    const opening = context.waitForEvent('page');
    await page.evaluate(async () => {
      await handoff.sendHandoff(`${location.pathname}?a=1`, new File(['model'], 'house.ifc'), 'halvyn', { sizeMm: 5 });
    });
    const other = await opening;
    await other.waitForLoadState();
    const receive = () =>
      other.evaluate(async () => {
        const said: string[] = [];
        // The query is kept beforehand, because receiving takes the handoff's id out of the
        // address and leaves just ?a=1. The second try below needs that id.
        const query = location.search;
        // The file's text and the message go into one list, so their order is checked too: the
        // content first, then the notice.
        const taken = await handoff.receiveHandoff(query, (file) => file.text().then((text) => said.push(text)), (text) => said.push(text));
        const again = await handoff.takeHandoff(new URLSearchParams(query).get('handoff')!, 0);
        return { said, meta: taken?.meta, from: taken?.from, again, search: location.search };
      });
    expect(await receive()).toEqual({
      said: ['model', 'house.ifc was handed over.'],
      meta: { sizeMm: 5 },
      from: 'halvyn',
      again: null,
      search: '?a=1',
    });
  });
});
