/// A hall from a few numbers, saved, opened again, changed and analysed.

import { writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { site } from '../building/build';
import { draw } from '../plan/draws';

test('a hall is placed from the dialog, opened again, widened, and analysed to the report', async () => {
  const first = await site();
  // void drops the result of execute, so the evaluate returns without waiting for a command whose
  // dialog is still open.
  await first.page.evaluate(() => void halvynApp.commands.execute('structure.portal'));
  const dialog = first.page.getByRole('dialog');
  await dialog.getByText('The ridge is').waitFor();
  await first.look('portal-dialog');
  await dialog.getByRole('button', { name: 'Apply' }).click();
  await expect.poll(async () => (await first.heights('IfcColumn'))[2]).toBe(10);
  await first.see({ x0: -3000, y0: -3000, x1: 15_000, y1: 23_000 });
  await first.look('portal-placed');
  // The model is saved to bytes inside the page and crosses as text. The second half opens that
  // file in a fresh page, so whatever it finds about the hall must have come through the saved
  // file.
  const saved = await first.page.evaluate(() => new TextDecoder().decode(halvynApp.ST.ifc!.api.file(halvynApp.ST.ifc!.mid).save()));
  await writeFile(first.file, saved);

  const { page, look, press } = await draw(first.file);
  // Positions lie flat as x, y, z, x, y, z, so each third number from the start is an x. The
  // largest one over all batches is turned from metres into millimetres: 12.15 becomes 12150.
  const widest = () => page.evaluate(() => Math.max(...halvynApp.ST.model!.batches.flatMap(({ positions }) => Array.from(positions).filter((_, at) => at % 3 === 0))) * 1000);
  const before = await widest();
  await page.evaluate(() => void halvynApp.commands.execute('structure.portal'));
  const again = page.getByRole('dialog');
  await again.getByLabel('Span').fill('15000');
  await again.getByRole('button', { name: 'Apply' }).click();
  // The hall must have grown by more than 2.9 m. The bound is loose, because the outermost x
  // belongs to the edge of a member and not to the span itself.
  await expect.poll(widest).toBeGreaterThan(before + 2900);
  await press('Control+z');
  // One undo has to bring back the whole hall, so the change from the dialog must be a single
  // step. Zero digits means within half a millimetre.
  await expect.poll(widest).toBeCloseTo(before, 0);

  await command(page, 'Analysis', 'Structure');
  const panel = page.locator('.frame-analysis');
  await panel.getByRole('button', { name: 'Add load' }).click();
  await panel.getByRole('button', { name: 'Analyse' }).first().click();
  await panel.locator('.frame-results tbody tr').first().waitFor();
  await panel.getByRole('combobox', { name: 'What is drawn over the model' }).selectOption('util');
  await look('portal-utilisation');
  // The download is replaced before Report is pressed, and its promise is awaited only after the
  // click that settles it.
  const paper = page.evaluate(() => new Promise<number[]>((done) => {
    halvynApp.host.download = async (data, name) => (done([...(data as Uint8Array)]), name);
  }));
  await page.getByRole('button', { name: 'Report', exact: true }).click();
  await writeFile('test-results/portal.pdf', Uint8Array.from(await paper));
});
