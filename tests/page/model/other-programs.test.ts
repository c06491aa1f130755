/// A person opens a file that another program wrote, sees what is in it, colours, counts and searches it, and
/// compares it with an edited copy.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { parseCsv } from '../../../base/csv';
import { dataFolder, hasData } from '../../corpus/data';
import { start } from '../app/start';

/**
 * Opens a building model from another program and holds what the page shows against what the text
 * of the file says. The first test compares the receipt's count of walls with the file and finds
 * two edits made to a copy. The second takes the counts of the colour legend as its measure for
 * the downloaded quantities, then searches for doors. Both begin with the same helper and are
 * skipped where the data folder is absent.
 */
const NAME = 'Ifc2x3_Duplex_Architecture.ifc';
const duplex = join(dataFolder, 'models/ifc2x3', NAME);

async function openDuplex() {
  const app = await start({ downloads: true });
  const { page } = app;
  const open = async (button: string, file: string | { name: string; mimeType: string; buffer: Buffer }) => {
    // The wait for the chooser is set up before the click that opens it, so the event cannot slip
    // by.
    const chooser = page.waitForEvent('filechooser');
    await page.getByRole('button', { name: button }).first().click();
    await (await chooser).setFiles(file);
  };
  await open('Open file', duplex);
  const receipt = page.getByRole('region', { name: 'What this file holds' });
  await receipt.waitFor(); // by itself
  return { ...app, open, receipt, selected: () => page.evaluate(() => halvynApp.ST.viewer.selection.size) };
}

test.skipIf(!hasData)('the receipt counts the walls of the file, and a comparison lists exactly what was edited', async () => {
  const { page, open, receipt, selected } = await openDuplex();
  // Latin-1 maps each byte to one character and back, so the edited copy differs from the file
  // only where the test edits it.
  const text = await readFile(duplex, 'latin1');
  // The bracket after the name keeps out longer names such as IFCWALLTYPE.
  const walls = text.match(/=\s*IFCWALL(STANDARDCASE)?\(/g)!.length;
  const row = receipt.getByRole('button', { name: `${walls} Walls`, exact: true });
  await row.click();
  await expect.poll(selected).toBe(walls);
  await page.keyboard.press('Escape');
  expect(await receipt.isVisible()).toBe(false);

  // it makes way for work in the model, and for a key pressed anywhere
  const again = async () => {
    await page.evaluate(() => halvynApp.commands.execute('model.receipt'));
    await receipt.waitFor();
  };
  await again();
  await page.evaluate(() => halvynApp.select([...halvynApp.ST.viewer.selection].slice(0, 1)));
  await receipt.waitFor({ state: 'hidden' });
  await page.evaluate(() => halvynApp.select([]));
  await again();
  // With nothing focused, the key goes to the page as a whole and not to a field or button of the
  // receipt.
  await page.evaluate(() => (document.activeElement as HTMLElement | null)?.blur());
  await page.keyboard.press('Escape');
  await receipt.waitFor({ state: 'hidden' });

  // The group holds everything up to the name, so "IFCDOOR('id',#42,'Old'" becomes
  // "IFCDOOR('id',#42,'Front door'". Without the g flag only the first door is renamed.
  const door = /(=\s*IFCDOOR\('[^']+',#\d+,)'[^']+'/;
  // Takes one whole entry with its line end, from its number to the semicolon. An empty line or
  // half an entry is not left behind.
  const cabinet = /#\d+\s*=\s*IFCFURNISHINGELEMENT\([^;]*;\r?\n/;
  const edited = text.replace(door, "$1'Front door'").replace(cabinet, '');
  await open('Add a model', { name: 'edited.ifc', mimeType: 'application/x-step', buffer: Buffer.from(edited, 'latin1') });
  await expect.poll(() => page.evaluate(() => halvynApp.models.length)).toBe(2);
  await page.evaluate(() => halvynApp.commands.execute('model.compare'));
  await page.getByRole('button', { name: 'Compare', exact: true }).click();
  const changes = page.getByRole('list', { name: 'Changes' }).getByRole('listitem');
  await changes.first().waitFor();
  // Anything beyond the two expected changes lands in the rest, which must be empty. The order
  // counts as well: the removed cabinet is listed before the changed door.
  const [removed, changed, ...more] = await changes.allInnerTexts();
  expect(more).toEqual([]);
  expect(removed).toMatch(/^removed\s+M_Tall Cabinet/);
  expect(changed).toMatch(/^changed\s+Front door\s+Name: .* → Front door$/);
});

test.skipIf(!hasData)('the model is coloured by kind, counted by storey and searched', async () => {
  const { page, selected, receipt } = await openDuplex();
  await receipt.getByRole('button', { name: 'Close' }).click();
  await page.evaluate(() => halvynApp.commands.execute('model.colors'));
  await page.getByLabel('Colour by').selectOption({ label: 'Element kinds' });
  const legend = page.getByRole('list', { name: 'Colours' }).getByRole('listitem');
  await legend.first().waitFor();
  // Each row of the legend has its label on the first line and its count on the last, which gives
  // a map such as Doors to 14.
  const kinds = new Map((await legend.allInnerTexts()).map((row) => row.split('\n')).map((row) => [row[0], Number(row.at(-1))]));
  const all = [...kinds.values()].reduce((sum, n) => sum + n, 0);

  await page.evaluate(() => halvynApp.commands.execute('model.quantities'));
  const download = async () => {
    const file = page.waitForEvent('download');
    await page.getByRole('button', { name: 'Download as CSV' }).click();
    return parseCsv(await readFile(await (await file).path(), 'utf8'));
  };
  await page.getByLabel('Group by').waitFor();
  const [head, ...storeys] = await download();
  expect(head.slice(0, 2)).toEqual(['Storey', 'Elements']);
  expect(storeys.map(([name]) => name)).toEqual(['Roof', 'Level 2', 'Level 1', 'T/FDN', 'Total']);
  // Taking the Total row off here matters for the next line, which adds up what is left. With
  // Total still in, the sum would be twice as large.
  expect(Number(storeys.pop()![1])).toBe(all);
  expect(storeys.reduce((sum, [, n]) => sum + Number(n), 0)).toBe(all);
  await page.getByLabel('Group by').selectOption({ label: 'Class' });
  const doors = (await download()).find(([name]) => name === 'Door');
  // The class and the colour are named apart, Door and Doors, but have to count the same elements.
  expect(Number(doors?.[1])).toBe(kinds.get('Doors'));

  await page.keyboard.press('Control+f');
  const began = Date.now();
  await page.keyboard.type('fire-rated doors');
  await page.keyboard.press('Enter');
  const rated = await page.evaluate(() => {
    const { ifc, model } = halvynApp.cur()!;
    // Of the doors in the model, those whose number is also an entry in the file are counted.
    return [...model.classOf].filter(([id, cls]) => cls === 'IfcDoor' && ifc.api.file(ifc.mid).has(id)).length;
  });
  await expect.poll(selected, { interval: 20 }).toBe(rated); // every door of this file states a rating
  expect(Date.now() - began).toBeLessThan(20_000); // a second on a quiet machine
});
