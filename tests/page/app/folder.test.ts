/// A project folder in a browser that has no folder picker of its own.

import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { command } from '../harness';
import { newBuilding, stackLevels } from '../../../bim/write/new-building';
import { start } from './start';

test('a folder lists its models with their copies and drawings, and opens one', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'project-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  // Two levels of 3000 each make a small valid model. Its text serves as the raw material for the
  // other models in the folder.
  const mill = newBuilding({ name: 'Mill', levels: stackLevels(2, 3000, (at) => `Level ${at}`) });
  await mkdir(join(folder, 'plans'));
  await writeFile(join(folder, 'Mill.ifc'), mill);
  // The same content under a numbered name must be counted as an older copy of Mill.ifc, not
  // listed as a model of its own.
  await writeFile(join(folder, 'Mill.0002.ifc'), mill);
  await writeFile(join(folder, 'plans', 'Plan_101.dxf'), '0\nEOF\n');
  // The first 900 characters leave out the closing line of the file, by which the list can tell
  // that it is incomplete.
  await writeFile(join(folder, 'Cut.ifc'), mill.slice(0, 900));
  // This gives #90000 for ../Mill.ifc and #90001 for Yard.ifc, numbers far above those of so small
  // a model. Seen from plans, the first leads to the Mill.ifc one folder up. The second was never
  // written, so it is the one link reported missing.
  const links = ['../Mill.ifc', 'Yard.ifc'].map((at, i) => `#${90000 + i}=IFCDOCUMENTREFERENCE('${at}','link-${i + 1}','',$,$);\n`).join('');
  // ENDSEC closes the header too, but only the last one is followed by END-ISO. The pattern
  // therefore puts the links at the end of the data, where entities may stand.
  await writeFile(join(folder, 'plans', 'Roof.ifc'), mill.replace(/ENDSEC;\s*END-ISO/, `${links}ENDSEC;\nEND-ISO`));

  const { page, look } = await start({ desktop: false });
  // The picker is removed after the page has loaded, which is early enough as long as the command
  // looks for it only when it is run. The folder then comes through a file input, as a chooser.
  await page.evaluate(() => Reflect.deleteProperty(Window.prototype, 'showDirectoryPicker') && Reflect.deleteProperty(window, 'showDirectoryPicker'));
  await page.getByRole('button', { name: 'Tools' }).click();
  await page.getByRole('tab', { name: 'File', exact: true }).click();
  const chooser = page.waitForEvent('filechooser');
  await command(page, 'Open folder');
  await (await chooser).setFiles(folder);
  const dialog = page.getByRole('dialog');
  await dialog.getByText('1 older copy').waitFor();
  await dialog.getByRole('button', { name: /Cut\.ifc.*Incomplete/ }).waitFor();
  await dialog.getByRole('button', { name: /^Mill\.ifc.*Roof\.ifc/ }).waitFor(); // which links it
  await dialog.getByRole('button', { name: /Roof\.ifc.*1 link.*missing/ }).waitFor();
  await look('folder');
  expect(await dialog.getByRole('button', { name: /Plan_101\.dxf/ }).isEnabled()).toBe(true);
  await dialog.getByRole('button', { name: /^Mill\.ifc/ }).click();
  await expect.poll(() => page.evaluate(() => globalThis.halvynApp?.cur()?.name)).toBe('Mill.ifc');
  // an empty building offers the first step, and has nothing to undo or to save
  await page.getByRole('button', { name: 'Draw the first walls' }).waitFor();
});

test('a model from a chosen folder is saved where it came from', async () => {
  const mill = newBuilding({ name: 'Mill', levels: stackLevels(1, 3000, () => 'Ground') });
  const { page } = await start({ desktop: false });
  // The browser's private storage gives real file handles without asking anyone, so the test can
  // stand a folder there in place of one the person would pick.
  await page.evaluate(async (text) => {
    const folder = await (await navigator.storage.getDirectory()).getDirectoryHandle('project', { create: true });
    const file = await (await folder.getFileHandle('Mill.ifc', { create: true })).createWritable();
    await file.write(text);
    // What is written reaches the file only when the stream is closed. Without this the model
    // would be empty when it is opened.
    await file.close();
    Object.assign(window, { showDirectoryPicker: async () => folder, showOpenFilePicker: async () => [], showSaveFilePicker: () => Promise.reject(new Error('Nothing should be asked.')) });
  }, mill);
  await page.reload();
  await page.evaluate(async () => {
    const folder = await (await navigator.storage.getDirectory()).getDirectoryHandle('project');
    // The reload dropped what had been assigned to window but not the stored file, so the folder
    // is fetched again and offered as the answer of the picker.
    Object.assign(window, { showDirectoryPicker: async () => folder });
  });
  await page.getByRole('button', { name: 'Tools' }).click();
  await page.getByRole('tab', { name: 'File', exact: true }).click();
  await command(page, 'Open folder');
  await page.getByRole('dialog').getByRole('button', { name: /^Mill\.ifc/ }).click();
  await page.getByRole('button', { name: 'Draw the first walls' }).waitFor();
  // The handle ties the open model to its file in the folder. Without it, saving would have no
  // place to write back to.
  expect(await page.evaluate(() => !!halvynApp.cur()?.file?.handle)).toBe(true);
  await page.evaluate(() => halvynApp.edit((editor) => editor.setAttribute(halvynApp.ST.model!.storeys[0].id, 'Name', 'Entrance level')));
  await page.keyboard.press('Control+s');
  await page.getByText('Mill.ifc is saved.').waitFor();
  // The file is read through a fresh handle from storage and not through the app, so the text is
  // what was really written.
  const written = await page.evaluate(async () => {
    const folder = await (await navigator.storage.getDirectory()).getDirectoryHandle('project');
    return (await (await folder.getFileHandle('Mill.ifc')).getFile()).text();
  });
  expect(written).toContain('Entrance level');
});

test('in the desktop host a folder is read by its path, and stays on the start screen', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'project-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const mill = newBuilding({ name: 'Mill', levels: stackLevels(1, 3000, () => 'Ground') });
  await writeFile(join(folder, 'Mill.ifc'), mill);
  await writeFile(join(folder, 'Cut.ifc'), mill.slice(0, 900));
  const { page, look } = await start();
  // The host's folder dialog is replaced by one that answers at once with the path. The
  // replacement lasts only until the reload, so the second opening rests on the remembered folder.
  await page.evaluate((path) => (orvaneDesktop!.openFolderDialog = async () => path), folder);
  await page.getByRole('button', { name: 'Tools' }).click();
  await page.getByRole('tab', { name: 'File', exact: true }).click();
  await command(page, 'Open folder');
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('button', { name: /Cut\.ifc.*Incomplete/ }).waitFor();
  await dialog.getByRole('button', { name: 'Cancel' }).click();
  await page.reload();
  // The button carries the name of the folder, which mkdtemp made from project- and random
  // characters, so only the beginning can be matched.
  const known = page.getByRole('button', { name: /^Open project-/ });
  await known.waitFor();
  await look('folders-recent');
  await known.click();
  await dialog.getByRole('button', { name: /^Mill\.ifc/ }).click();
  await expect.poll(() => page.evaluate(() => globalThis.halvynApp?.cur()?.file?.path)).toBe(join(folder, 'Mill.ifc'));
});
