/// What the model costs: prices typed and imported, months, and the plan as an IFC file that comes to the same.

import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { start } from '../app/start';

/**
 * Prices the sample house from a supplier's list and from a typed price, adds a crane and a plan
 * of months, and saves it all as an IFC file. The total and the months are noted on the way, and a
 * second start of the program that gets only the saved file must show the same two. Between the
 * two, the test checks that saving the plan leaves the model as it was, and that a version can be
 * named. The list here has semicolons between cells and commas for decimals, as in 1.080,50.
 */
const LIST = `Supplier list;;;\nNo.;Description;Unit;Price\n04;Masonry;;\n0401;Sand-lime brick;m²;1.080,50\n0402;Concrete block;cbm;210,00\n05;Openings;;\n0501;Casement window;pcs;400,00\n`;

test('windows of each size are counted and priced, and the plan reads the same from its own file', async () => {
  const app = await start({
    path: '?sample=house', desktop: false,
    // The pickers have to be gone before the page's own scripts run. The test waits for
    // filechooser and download events, which the browser does not fire for these pickers.
    prepare: (page) => page.addInitScript(() => void [Window.prototype, window].forEach((each) => ['showOpenFilePicker', 'showSaveFilePicker'].forEach((name) => Reflect.deleteProperty(each, name)))),
  });
  const { page } = app;
  await page.waitForFunction(() => globalThis.halvynApp?.ST.modelUi?.kit.S.level && !halvynApp.ST.busy);
  const run = (command: string) => page.evaluate((id) => halvynApp.commands.execute(id), command);
  // The FILE_NAME entry of the header is cut out because it carries the time of saving, which
  // would make two saves of the same model differ.
  const savedNow = () => page.evaluate(() => new TextDecoder().decode(halvynApp.cur()!.editor.save()).replace(/FILE_NAME\([^;]*;/, ''));
  await run('check.cost');
  const bill = page.locator('.cost-bill');
  const line = (name: string) => bill.locator('tr', { hasText: name });
  const total = () => page.locator('[data-cost-total]').innerText();
  await expect.poll(() => line('Casement window 700 × 700').locator('td').nth(1).innerText()).toBe('2');

  // a supplier's list prices all casement windows; a price typed beside one size is its own
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Open a price list' }).click();
  await (await chooser).setFiles({ name: 'supplier.csv', mimeType: 'text/csv', buffer: Buffer.from(LIST) });
  // The list has five numbered lines, but 04 and 05 are headings without unit or price, which
  // leaves 0401, 0402 and 0501.
  await page.getByRole('dialog').getByText('3 prices are found.').waitFor();
  await app.look('costs-price-list');
  await page.getByRole('button', { name: 'Take these prices' }).click();
  const cost = (name: string) => line(name).locator('td').last().innerText();
  // Two windows of this size at 400,00 from the list make 800.00.
  await expect.poll(() => cost('Casement window 700 × 700')).toBe('800.00');
  await line('Casement window 700 × 700').getByRole('textbox').fill('250');
  await page.keyboard.press('Enter');
  // The typed price counts for this size alone: 2 × 250 = 500.00, while the 1000 × 1300 window
  // stays at the 400.00 of the list.
  await expect.poll(() => cost('Casement window 700 × 700')).toBe('500.00');
  await expect.poll(() => cost('Casement window 1000 × 1300')).toBe('400.00');
  await bill.scrollIntoViewIfNeeded();
  await app.look('costs-bill');

  await page.getByRole('button', { name: 'Months' }).click();
  await page.getByRole('button', { name: 'Begin with a week per storey' }).click();
  await page.getByRole('textbox', { name: 'Crane, site cover …' }).fill('Crane');
  await page.getByRole('textbox', { name: 'Rate' }).fill('2000');
  await page.keyboard.press('Enter');
  await page.locator('.cost-side').getByText('Crane ·').waitFor();
  await app.look('costs-months');
  const months = () => page.locator('.cost-months tbody').innerText();
  // The months are read after the crane is in, so the file has to carry the crane too if the
  // second program is to show the same text.
  const planned = await months();
  await page.getByRole('button', { name: 'Bill' }).click();
  const grand = await total();

  const before = await savedNow();
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Save the cost plan as IFC' }).click();
  await page.getByRole('button', { name: 'Save the plan' }).click();
  const file = join(await mkdtemp(join(tmpdir(), 'costs-')), 'plan.ifc');
  await (await download).saveAs(file);
  // Writing the plan to a file of its own must not touch the open model, so its bytes are compared
  // from before and after.
  expect(await savedNow()).toBe(before);

  await page.getByRole('button', { name: 'Versions' }).click();
  await page.getByRole('textbox', { name: 'Name of the version' }).fill('Tender');
  await page.keyboard.press('Enter');
  await page.getByText('Tender is saved.').first().waitFor();
  await app.look('costs-versions');
  await page.getByRole('button', { name: 'Prices' }).click();
  await app.look('costs-prices');

  // This start has no sample in its path. What it shows of costs has to come out of the saved
  // file.
  const { page: other } = await start({ files: [file] });
  await other.waitForFunction(() => globalThis.halvynApp?.cur() && !halvynApp.ST.busy);
  await other.evaluate(() => halvynApp.commands.execute('check.cost'));
  await expect.poll(() => other.locator('[data-cost-total]').innerText()).toBe(grand);
  await other.getByRole('button', { name: 'Months' }).click();
  await expect.poll(() => other.locator('.cost-months tbody').innerText()).toBe(planned);
});
