/// Kinds of files that an add-on reads and writes, and its tools for assistants.

import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { emptyHouse } from '../plan/draws';
import { packed, startWithAddons } from './start';

/**
 * The importer hands its bytes on unchanged, so a .hut file here has to hold what the application
 * can open by itself. The hut is three points with closed set, which makes three walls.
 */
const MODULE = `export function activate(api) {
  api.files.importer({ id: 'hut', label: 'Hut', extensions: '.hut', read: ({ bytes }) => bytes });
  api.files.exporter({ id: 'list', label: 'Wall list', extension: 'txt', mime: 'text/plain', write: () => api.model.walls().length + ' walls' });
  api.commands.add('hut', () => api.draw.run('walls_add', { points: [[-9000, 0], [-5000, 0], [-5000, 3000]], closed: true }), { label: 'Draw a hut' });
  api.commands.add('clear', () => api.draw.remove(api.draw.made()), { label: 'Remove huts' });
  api.tools.add({ name: 'count', description: 'Counts walls.', group: 'read', run: () => ({ walls: api.model.walls().length }) });
}`;

test('an add-on opens and writes files of its own, and serves assistants once it may', async () => {
  const { page, settings, openSettings, install, reload } = await startWithAddons();
  await openSettings();
  await install(packed('hut-files', MODULE), true);
  await settings.getByText('hut-files', { exact: true }).waitFor();
  // An installed add-on starts with the next load of the page, so its buttons are not there before
  // this.
  await reload();

  await page.getByRole('tab', { name: 'File', exact: true }).click();
  // Waits for the event before the click, or a quick download could be missed.
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Wall list' }).click();
  // The expected number comes from the open model, so the test does not depend on how many walls
  // the sample has.
  const walls = await page.evaluate(() => halvynApp.ST.modelUi!.kit.S.data!.walls.length);
  expect(await readFile(await (await download).path(), 'utf8')).toBe(`${walls} walls`);

  // the building tools, as steps of the add-on
  const drawn = () => page.evaluate(() => [halvynApp.ST.modelUi!.kit.S.data!.walls.length, halvynApp.ST.editor!.changes.at(-1)?.label, halvynApp.ST.editor!.changes.at(-1)?.by?.name]);
  await page.getByRole('tab', { name: 'Add-ons', exact: true }).click();
  await page.getByRole('button', { name: 'Draw a hut' }).click();
  // The step carries the id of the add-on, which packed also uses as its name.
  await expect.poll(drawn).toEqual([walls + 3, 'add 3 walls', 'hut-files']);
  await page.getByRole('button', { name: 'Remove huts' }).click();
  // Removing is a further step by the same add-on, and it takes away only what the add-on made:
  // the count is back at that of the sample.
  await expect.poll(drawn).toEqual([walls, '3 elements', 'hut-files']);

  // The tool's name for assistants joins "addon", the id with its hyphen as an underscore, and the
  // name given in tools.add.
  const call = () => page.evaluate(async () => (await halvynApp.host.control!.call!('addon_hut_files_count')).structuredContent);
  await page.evaluate(() => halvynApp.host.control!.configure!({ enabled: true }));
  // Switching on control is not enough: until the user ticks the box for this add-on, its tool is
  // reported as not found.
  expect(await call()).toMatchObject({ error: { code: 'not_found' } });
  await openSettings();
  await settings.getByRole('checkbox', { name: /use the tools of hut-files/ }).check();
  expect(await call()).toMatchObject({ walls });
  await settings.getByRole('button', { name: 'Close' }).last().click();

  await page.getByRole('tab', { name: 'File', exact: true }).click();
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Open file' }).click();
  await (await chooser).setFiles({ name: 'mill.hut', mimeType: '', buffer: await readFile(await emptyHouse()) });
  // The bytes are those of an IFC file, so the model opens beside the sample, and its name ends in
  // .ifc.
  await expect.poll(() => page.evaluate(() => halvynApp.models.map(({ name }) => name))).toEqual(['sample-house.ifc', 'mill.ifc']);
});
