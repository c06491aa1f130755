/// The sample house over sixty years: what wears out, and how much carbon goes into making everything.

import { mkdtemp, readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { start } from '../app/start';

// Reads the total carbon of the sample house, shortens the life of one part, and then gives the
// project a carbon table with doubled factors. The table is the program's own, saved, edited as
// text and opened again, so it has the form the program expects.
test('a carbon table of the project changes the total, and a life that is typed moves the years', async () => {
  const app = await start({ path: '?sample=house', downloads: true });
  const { page } = app;
  await page.waitForFunction(() => globalThis.halvynApp?.ST.modelUi?.kit.S.level && !halvynApp.ST.busy);
  await page.evaluate(() => halvynApp.commands.execute('check.cost'));
  await page.getByRole('button', { name: 'Lifetime' }).click();
  const total = page.locator('[data-carbon-total]');
  await total.waitFor();
  const before = await total.innerText();
  expect(parseFloat(before)).toBeGreaterThan(1);

  const life = page.getByRole('textbox', { name: /^Years that/ }).first();
  const row = page.locator('.cost-months tbody tr').first();
  expect(await row.innerText()).toContain('30');
  await life.click();
  await page.keyboard.press('Control+a');
  await page.keyboard.type('25');
  await page.keyboard.press('Enter');
  // Within sixty years a life of 25 falls due at 25 and 50; the next time, 75, is past the end.
  await expect.poll(() => page.locator('.cost-months tbody').innerText()).toContain('25, 50');
  await app.look('lifetime');

  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Save carbon table' }).click();
  const table = await readFile((await (await download).path())!, 'utf8');
  const file = join(await mkdtemp(join(tmpdir(), 'carbon-')), 'ours.csv');
  // A number followed by two zero cells is taken as the factor and doubled: ",120.5,0,0," becomes
  // ",241,0,0,".
  await writeFile(file, table.replace(/,(\d[\d.]*),0,0,/g, (_, factor) => `,${Number(factor) * 2},0,0,`));
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Open carbon table' }).click();
  await (await chooser).setFiles(file);
  // Doubled factors double the total, to within 0.05. The first total was read before the life was
  // changed, so the shorter life must not move it noticeably either.
  await expect.poll(async () => parseFloat(await total.innerText()) / parseFloat(before)).toBeCloseTo(2, 1);
});
