/// A document is filled from the model, with a room that has an Arabic name, and goes out as PDF and for a word processor.

import { execFileSync } from 'node:child_process';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { unzipSync } from 'fflate';
import { expect, onTestFinished, test } from 'vitest';
import { startLibrary } from '../../../host/library';
import { command } from '../harness';
import { draw } from '../plan/draws';
import { given } from './given';

/**
 * The path is worked out from this module, so it does not matter in which folder the tests are
 * started.
 */
const house = fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url));

test('a room book with an Arabic room is seen as it prints, kept in the project, and saved in both forms', async () => {
  const { page, look, press } = await draw(house);
  await page.evaluate(() =>
    halvynApp.edit((editor) => {
      // The entries are pairs of id and class, and the first room found is the one renamed. A
      // model without rooms would fail here.
      const [room] = [...halvynApp.cur()!.model.classOf].find(([, cls]) => cls === 'IfcSpace')!;
      editor.setAttribute(room, 'Name', 'غرفة المعيشة 12');
    }),
  );
  // an assistant sees a part of the plan
  await page.waitForFunction(() => halvynApp.host.control?.call);
  await page.evaluate(() => halvynApp.host.control!.configure!({ enabled: true, groups: ['read'] }));
  // The 800 pixels go to the longer side of the region: 5000 by 4000 gives 800 by 800 × 4000 /
  // 5000 = 640.
  const seen = await page.evaluate(() => halvynApp.host.control!.call!('view_picture', { level: 'Ground floor', region: [0, 0, 5000, 4000], pixels: 800 }));
  expect(seen.structuredContent).toEqual({ kind: 'level', name: 'Ground floor', region: [0, 0, 5000, 4000], pixels: [800, 640] });
  const png = Buffer.from(String(seen.content[0].data), 'base64');
  // A PNG begins with 8 bytes of signature, then 4 for the length and 4 for the type of its first
  // chunk. Width and height follow at bytes 16 and 20, so the picture itself is measured and not
  // just what the answer says of it.
  expect([png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual([800, 640]);

  await command(page, 'Documents …', 'Sheets');
  const dialog = page.getByRole('dialog', { name: 'Documents' });
  await dialog.locator('.sheet-page').getByText('Sample house').first().waitFor();
  await look('documents');
  await dialog.getByRole('button', { name: 'Room book' }).click();
  await dialog.locator('.sheet-page').getByText('Room book').first().waitFor();
  await dialog.getByLabel('Name').fill('Our rooms');
  await dialog.getByRole('button', { name: 'Keep in the project' }).click();
  await dialog.getByText('Our rooms is kept in the project.').waitFor();
  await look('documents-rooms');

  const word = await given(page, () => dialog.getByRole('button', { name: 'Save for a word processor' }).click());
  // A word processor file is a zip, and its body text stands in word/document.xml.
  expect(new TextDecoder().decode(unzipSync(word)['word/document.xml'])).toContain('غرفة المعيشة 12');
  const pdf = await given(page, () => dialog.getByRole('button', { name: 'Save PDF' }).click());
  const folder = await mkdtemp(join(tmpdir(), 'documents-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  await writeFile(join(folder, 'a.pdf'), pdf);
  try {
    // The three columns of pdffonts tell whether a font is embedded, is a subset and has a map to
    // Unicode. One font with all three is expected; without the map the Arabic text could not be
    // read back reliably.
    expect(execFileSync('pdffonts', [join(folder, 'a.pdf')], { encoding: 'utf8' }).match(/yes yes yes/g)).toHaveLength(1);
    expect(execFileSync('pdftotext', [join(folder, 'a.pdf'), '-'], { encoding: 'utf8' })).toContain('المعيشة');
  } catch (error) {
    // A failed expectation does not carry this code, so it is thrown on and still fails the test.
    if ((error as { code?: unknown }).code !== 'ENOENT') throw error; // the machine lacks these programs
  }
  await dialog.getByRole('button', { name: 'Client pack' }).click();
  await dialog.locator('.sheet-page').getByText('Areas').first().waitFor();
  const pack = unzipSync(await given(page, () => dialog.getByRole('button', { name: 'Save with the drawings' }).click()));
  // The comparison covers the order too: the document comes first in the pack, then its table.
  expect(Object.keys(pack)).toEqual(['Client pack.pdf', 'Areas.csv']);
  expect(new TextDecoder().decode(pack['Areas.csv'])).toContain('Ground floor,5,62.68');
  await dialog.getByRole('button', { name: 'Close' }).last().click();
  // One undo takes the kept document out of the project again.
  await press('Control+z');
  await page.getByRole('button', { name: 'Documents …', exact: true }).click();
  // The list must be filled before the count below, or a dialog that is still empty would pass for
  // one without the document.
  await dialog.getByRole('button', { name: 'Room book' }).waitFor();
  expect(await dialog.getByRole('button', { name: 'Our rooms' }).count()).toBe(0);

  // the office's library has a template, and a file that is none
  const shelf = await mkdtemp(join(tmpdir(), 'library-'));
  onTestFinished(() => rm(shelf, { recursive: true, force: true }));
  // Both items get the same envelope and differ in their template alone, so the one called Broken
  // fails for what is inside it.
  const item = (name: string, template: object) => writeFile(join(shelf, `${name}.json`), JSON.stringify({ uuid: name, name, kind: 'template', version: 1, template }));
  // The calculation counts the doors of the open model, and the sample house has 10 of them, which
  // is the figure awaited at the end.
  await item('Doors', { key: 'doors', text: '# Doors\n\n{{#calc}}\nAll doors = [count IfcDoor]\n{{/}}' });
  await item('Broken', {});
  const library = await startLibrary({ folder: shelf, address: '127.0.0.1' });
  onTestFinished(() => library.close());
  // The server chooses its port, so the address is put together here. It has to be stored before
  // the library is opened from the dialog.
  await page.evaluate((service) => localStorage.setItem('halvyn.library', JSON.stringify({ service, feeds: [] })), `http://127.0.0.1:${library.port}/api/v1/library`);
  await dialog.getByRole('button', { name: 'From the library …' }).click();
  // The item without a usable template gives a message, and the list stays open so that the next
  // one can be chosen.
  await dialog.getByRole('button', { name: 'Broken' }).click();
  await dialog.getByText('This is no template that can be used.').waitFor();
  await dialog.getByRole('button', { name: 'Doors', exact: true }).click();
  await dialog.locator('.sheet-page').getByText('All doors').first().waitFor();
  await dialog.locator('.sheet-page').getByText('10', { exact: true }).first().waitFor();
});
