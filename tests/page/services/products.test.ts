/// Pipes and products of real makers: a specification begun from a table is given to a system, and a pump's shape is
/// read from a file, gets its connections and stands in place of a generic one.

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openApp } from '../harness';
import { drawIn } from '../plan/draws';

/**
 * A box 200 by 120 by 180, centred on the origin in x and y and standing on z 0. Faces count their
 * corners from 1, and each is wound so that it looks outwards. Its ends at x -100 and 100 are the
 * left and right sides that get the connections.
 */
const CUBE = `o pump
v -100 -60 0
v 100 -60 0
v 100 60 0
v -100 60 0
v -100 -60 180
v 100 -60 180
v 100 60 180
v -100 60 180
f 1 4 3 2
f 5 6 7 8
f 1 2 6 5
f 2 3 7 6
f 3 4 8 7
f 4 1 5 8
`;

test('a specification and a product are made and used', async () => {
  const { page, click, press, look } = await drawIn(await openApp({ path: '?sample=house', downloads: true }));
  const pick = (name: string) => page.getByRole('button', { name, exact: true }).first().click();
  await page.getByRole('tab', { name: 'Services', exact: true }).first().click();
  // With void no promise is returned, so evaluate does not wait for the command to end while the
  // test still has to work in its dialog.
  await page.evaluate(() => void halvynApp.commands.execute('specs.open'));
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('combobox', { name: 'New…' }).selectOption('copper');
  await dialog.getByRole('checkbox', { name: 'Cold water' }).check();
  await look('specs');
  await dialog.getByRole('button', { name: 'Keep' }).click();
  await pick('Pipe');
  // Going to hw and then to cw makes sure that the system really changes. The material has to
  // follow, as the specification was ticked for cold water above.
  await page.locator('.plan-options [data-option="system"] select').selectOption('hw');
  await page.locator('.plan-options [data-option="system"] select').selectOption('cw');
  await expect.poll(() => page.locator('.plan-options [data-option="mat"] select').evaluate((select: HTMLSelectElement) => select.value)).toBe('spec:copper');
  await press('Escape');

  await page.evaluate(() => halvynApp.commands.execute('equipment.place'));
  await page.locator('.plan-options [data-option="kind"] select').selectOption('pump');
  await click(2000, 1000);
  await press('Escape');

  const folder = await mkdtemp(join(tmpdir(), 'products-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  // The file's name without its ending becomes the name of the product: the editor opens as Quiet
  // 32, and the product is later chosen as quiet-32.
  await writeFile(join(folder, 'Quiet 32.obj'), CUBE);
  await page.evaluate(() => void halvynApp.commands.execute('families.open'));
  // Both are started together, so the page is already listening for the chooser when the button is
  // clicked.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), dialog.getByRole('button', { name: 'Read a file' }).click()]);
  await chooser.setFiles(join(folder, 'Quiet 32.obj'));
  const editor = page.getByRole('dialog', { name: 'Quiet 32' });
  // Each Add puts a new row at the end, so row i is the one just added. The flow enters at the
  // left and leaves at the right, both with the same nominal size.
  for (const [i, name, side] of [[0, 'in', 'left'], [1, 'out', 'right']] as const) {
    await editor.getByRole('button', { name: 'Add' }).click();
    const row = editor.locator('.row-list > div').nth(i);
    await row.getByRole('textbox', { name: 'Name' }).fill(name);
    await row.getByRole('combobox', { name: 'Flow' }).selectOption(name);
    await row.getByRole('combobox', { name: 'Nominal size' }).selectOption('1-1/4');
    await row.getByRole('combobox', { name: 'Side' }).selectOption(side);
  }
  await look('product');
  await editor.getByRole('button', { name: 'Keep' }).click();
  await expect.poll(() => dialog.locator('.families-list').textContent()).toContain('Quiet 32');
  await press('Escape');

  // This is the point where the generic pump was placed, so the click picks that pump and its
  // properties appear.
  await click(2000, 1000);
  // Choosing a product opens a comparison first; the pump is exchanged when Replace is pressed
  // there.
  await page.locator('.properties').getByRole('combobox', { name: 'Product' }).selectOption('quiet-32');
  await look('product-compared');
  await page.getByRole('dialog').getByRole('button', { name: 'Replace' }).click();
  await expect.poll(() => page.locator('.properties').textContent()).toContain('Quiet 32');
  await look('product-placed');
});
