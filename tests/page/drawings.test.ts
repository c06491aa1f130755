/// Drawings in Halvyn: a DWG file with its sheets, its 3D scene and a section, read beside the page.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { readDwg } from '../../formats/dwg/read';
import { dataFolder, hasData } from '../corpus/data';
import { openApp } from './harness';

test.runIf(hasData)('a DWG file shows a sheet, its 3D scene and a section, and a worker read it', async () => {
  // Worker events reach only listeners that are already attached, so the list is filled from
  // `prepare`; a worker started before that would go uncounted.
  const workers: string[] = [];
  const { page } = await openApp({
    files: [join(dataFolder, 'dwg/sample_AC1027.dwg')],
    prepare: async (own) => own.on('worker', (worker) => workers.push(worker.url())),
  });
  const drawing = page.locator('.drawing-window');
  const sheet = drawing.getByRole('tab', { name: 'Layout1' });
  await sheet.click();
  await expect.poll(() => sheet.getAttribute('aria-selected')).toBe('true');
  // Other workers may start as well. Just the URLs with `dwg.worker` count, and exactly one is
  // expected, so a reading without a worker fails here, and so does a second worker for the same
  // file.
  expect(workers.filter((url) => url.includes('dwg.worker'))).toHaveLength(1);

  await drawing.locator('[data-space="3d"]').click();
  await drawing.locator('[data-action=section]').click();
  await page.getByRole('button', { name: 'Front', exact: true }).last().waitFor();
});

test.runIf(hasData)('what is clicked in 3D says what it is, and dynamic blocks are told of beside every sheet', async () => {
  const { page, look } = await openApp({ files: [join(dataFolder, 'dwg/BLOCKFLIPPARAMETER.dwg')] });
  const drawing = page.locator('.drawing-window');
  await drawing.getByText('Has no visibility states.').waitFor();
  await drawing.locator('[data-space="3d"]').click();
  const canvas = drawing.locator('.pane-3d canvas').first();
  await canvas.waitFor();
  const box = (await canvas.boundingBox())!;
  // A locator is looked up anew at each use, so the same constant serves as the loop's stop
  // condition and as the check after it.
  const weight = drawing.locator('.facts').getByText('Line weight', { exact: true });
  // The clicks fan out from the middle of the canvas at half its height, to the right for odd `i`
  // and to the left for even: 0.50, 0.51, 0.48, 0.53, and at the end 0.12 and 0.89 of the width.
  // The first hit stops them.
  for (let i = 0; i < 40 && !(await weight.count()); i++) {
    await page.mouse.click(box.x + box.width * (0.5 + (i % 2 ? 1 : -1) * i * 0.01), box.y + box.height / 2);
  }
  // The loop also ends after 40 misses, and `count` does not wait, so this line is what makes a
  // fruitless search fail.
  expect(await weight.count()).toBe(1);
  await look('drawing-3d-picked');
  await canvas.press('Escape');
  await drawing.getByText('Has no visibility states.').waitFor();
});

test.runIf(hasData)('a DXF file is saved as a DWG file of an older version', async () => {
  const office = JSON.stringify({ body: { drawingLayers: [{ name: 'A-WALL', color: '#ff0000' }, { name: '0' }] } });
  // The outer `JSON.stringify` turns the JSON text into a quoted script literal. An init script
  // runs before the page's own scripts, so the setting is there when the app starts.
  const { page, look } = await openApp({ downloads: true, prepare: (each) => each.addInitScript(`localStorage.setItem('orvane.office', ${JSON.stringify(office)})`) });
  // The wait begins before the click, as the event could otherwise pass unheard. The download
  // below is caught in the same way.
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: /open file/i }).first().click();
  await (await chooser).setFiles(join(dataFolder, 'dwg/sample_AC1032_ascii.dxf'));
  const more = page.getByRole('button', { name: 'Add 1 layer of the office' });
  await more.waitFor();
  await look('drawing-layers');
  await more.click();
  await page.locator('[data-layer="A-WALL"]').waitFor();
  await page.getByRole('button', { name: 'Save as DWG' }).click();
  const [saved] = await Promise.all([page.waitForEvent('download'), page.getByRole('menuitem', { name: 'DWG 2004' }).click()]);
  expect(saved.suggestedFilename()).toBe('sample_AC1032_ascii (2004).dwg');
  const drawing = readDwg(new Uint8Array(readFileSync(await saved.path())));
  // `toMatchObject` lets other counts pass, but an array must match in length, so `notes: []`
  // demands that reading back gave no note at all.
  expect(drawing).toMatchObject({ version: 'AC1018', report: { notes: [], counts: { LINE: 98, MTEXT: 36 } } });
  expect(drawing.tables.layers.find(({ name }) => name === 'A-WALL')?.color).toMatchObject({ rgb: 0xff0000 });
  await page.locator('.drawing-window').getByText('Saved copy').waitFor(); // says what that version could not hold
});
