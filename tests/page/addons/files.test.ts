/// Kinds of files that an add-on reads and writes, and its tools for assistants.

import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { emptyHouse } from '../plan/draws';
import { packed, startWithAddons } from './start';

const MODULE = `export function activate(api) {
  api.files.importer({ id: 'hut', label: 'Hut', extensions: '.hut', read: ({ bytes }) => bytes });
  api.files.exporter({ id: 'list', label: 'Wall list', extension: 'txt', mime: 'text/plain', write: () => api.model.walls().length + ' walls' });
  api.tools.add({ name: 'count', description: 'Counts walls.', group: 'read', run: () => ({ walls: api.model.walls().length }) });
}`;

test('an add-on opens and writes files of its own, and serves assistants once it may', async () => {
  const { page, settings, openSettings, install, reload } = await startWithAddons();
  await openSettings();
  await install(packed('hut-files', MODULE), true);
  await settings.getByText('hut-files', { exact: true }).waitFor();
  await reload();

  await page.getByRole('tab', { name: 'File', exact: true }).click();
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Wall list' }).click();
  const walls = await page.evaluate(() => halvynApp.ST.modelUi!.kit.S.data!.walls.length);
  expect(await readFile(await (await download).path(), 'utf8')).toBe(`${walls} walls`);

  const call = () => page.evaluate(async () => (await halvynApp.host.control!.call!('addon_hut_files_count')).structuredContent);
  await page.evaluate(() => halvynApp.host.control!.configure!({ enabled: true }));
  expect(await call()).toMatchObject({ error: { code: 'not_found' } });
  await openSettings();
  await settings.getByRole('checkbox', { name: /use the tools of hut-files/ }).check();
  expect(await call()).toMatchObject({ walls });
  await settings.getByRole('button', { name: 'Close' }).last().click();

  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Open file' }).click();
  await (await chooser).setFiles({ name: 'mill.hut', mimeType: '', buffer: await readFile(await emptyHouse()) });
  await page.getByRole('heading', { level: 1, name: 'mill.ifc' }).waitFor();
});
