/// Drawings in Halvyn: a DWG file with its sheets, its 3D scene and a section, read beside the page.

import { join } from 'node:path';
import { expect, test } from 'vitest';
import { dataFolder, hasData } from '../corpus/data';
import { openApp } from './harness';

test.runIf(hasData)('a DWG file shows a sheet, its 3D scene and a section, and a worker read it', async () => {
  const workers: string[] = [];
  const { page } = await openApp({
    files: [join(dataFolder, 'dwg/sample_AC1027.dwg')],
    prepare: async (own) => own.on('worker', (worker) => workers.push(worker.url())),
  });
  const drawing = page.locator('.drawing-window');
  const sheet = drawing.getByRole('tab', { name: 'Layout1' });
  await sheet.click();
  expect(await sheet.getAttribute('aria-selected')).toBe('true');
  expect(workers.filter((url) => url.includes('dwg.worker'))).toHaveLength(1);

  await drawing.locator('[data-space="3d"]').click();
  await drawing.locator('[data-action=section]').click();
  await page.getByRole('button', { name: 'Front', exact: true }).last().waitFor();
});
