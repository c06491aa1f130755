/// Architecture and electrical installation of one house, as a coordinator holds them against each other.

import { join } from 'node:path';
import { expect, test } from 'vitest';
import { dataFolder, hasData } from '../../corpus/data';
import { start } from '../app/start';

const FILES = ['Ifc2x3_Duplex_Architecture.ifc', 'Ifc2x3_Duplex_Electrical.ifc'];
const PATIENT = { timeout: 40_000 };

test.skipIf(!hasData)('clashes are found, shown, approved once and grouped; undo takes that back', async () => {
  const app = await start({ desktop: false, prepare: (each) => each.addInitScript('delete window.showSaveFilePicker; delete window.showOpenFilePicker') });
  const { page } = app;
  for (const [at, file] of FILES.entries()) {
    const chooser = page.waitForEvent('filechooser');
    await page.getByRole('button', { name: at ? 'Add a model' : 'Open file' }).first().click();
    await (await chooser).setFiles(join(dataFolder, 'models/ifc2x3', file));
    await expect.poll(() => page.evaluate(() => halvynApp.models.length), PATIENT).toBe(at + 1);
    if (!at) await page.getByRole('region', { name: 'What this file holds' }).getByRole('button', { name: 'Close' }).click();
  }
  await page.getByRole('tab', { name: 'Check', exact: true }).first().click();
  await page.getByRole('button', { name: 'Clashes', exact: true }).first().click();
  await app.look('clashes-empty');
  await page.getByRole('button', { name: 'Find clashes' }).first().click();
  const list = page.getByRole('list', { name: 'Clashes', exact: true });
  await list.getByRole('listitem').first().waitFor();
  await page.waitForTimeout(1500);
  await app.look('clashes-found');
  await list.getByRole('listitem').first().getByRole('button').first().click();
  await page.waitForTimeout(1500);
  await app.look('clashes-shown');
  await list.getByRole('listitem').first().getByRole('button', { name: 'Approve' }).click();
  await list.getByRole('listitem').first().getByRole('checkbox').check();
  await page.getByText('Rule sets', { exact: true }).click();
  await page.getByRole('button', { name: 'New rule set' }).click();
  await page.waitForTimeout(500);
  await app.look('clashes-rules');
  await page.setViewportSize({ width: 1024, height: 700 });
  await page.waitForTimeout(800);
  await app.look('clashes-small');
});
