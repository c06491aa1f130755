/// Documents of a building go out with it in one package, and are there again when that is opened.

import { createHash } from 'node:crypto';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { unzipSync } from 'fflate';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { command } from '../harness';
import { draw } from '../plan/draws';
import { given } from './given';

const house = fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url));

/**
 * Expects a page whose project is already loaded, and returns the dialog's locator, so both the
 * first page and the reopened one can use it.
 */
const open = async (page: Page) => {
  await page.getByRole('tab', { name: 'Sheets', exact: true }).click();
  await command(page, 'Handover documents …');
  return page.getByRole('dialog', { name: 'Handover documents' });
};

test('two different files of one name travel in the package and come back with it', async () => {
  const { page, look } = await draw(house);
  const dialog = await open(page);
  for (const content of ['first', 'second']) {
    // The file chooser is replaced anew in each round, so the next attachment gets the same name
    // but other bytes.
    await page.evaluate((text) => {
      const bytes = new TextEncoder().encode(text);
      halvynApp.host.openFile = async () => [{ name: 'report.pdf', size: bytes.length, bytes: async () => bytes } as never];
    }, content);
    await dialog.getByRole('button', { name: 'Attach a file …' }).click();
    await dialog.getByText('report.pdf is attached.').waitFor();
    await dialog.getByLabel('Title').pressSequentially(`Report, ${content}`);
    await dialog.getByRole('button', { name: 'Add document' }).click();
    await dialog.getByRole('listitem').filter({ hasText: content }).waitFor();
  }
  await look('handover');
  const save = (target: typeof dialog, on: Page) => given(on, () => target.getByRole('button', { name: 'Save the package' }).click());
  // Returns the sorted paths under `handover/`, after checking that the table in the same package
  // lists each of them with its own digest.
  const digests = (zip: Buffer) => {
    const files = unzipSync(zip);
    const csv = new TextDecoder().decode(files['handover-documents.csv']);
    const kept = Object.entries(files).filter(([name]) => name.startsWith('handover/'));
    // The row is found by path and `yes`, then must hold the SHA-256 of the bytes actually packed.
    // A path without a row gives undefined, which fails the expectation too.
    for (const [name, bytes] of kept) expect(csv.split('\r\n').find((line) => line.includes(`${name},yes`))).toContain(createHash('sha256').update(bytes).digest('hex'));
    return kept.map(([name]) => name).sort();
  };
  const zip = await save(dialog, page);
  // A space sorts before a dot, so the renamed second file comes first.
  expect(digests(zip)).toEqual(['handover/report (2).pdf', 'handover/report.pdf']);

  const folder = await mkdtemp(join(tmpdir(), 'handover-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  await writeFile(join(folder, 'house.zip'), zip);
  const again = await draw(join(folder, 'house.zip'));
  // The package is saved again from the page that opened the zip, so both files must have been
  // read back, with names unchanged and digests still matching.
  expect(digests(await save(await open(again.page), again.page))).toEqual(['handover/report (2).pdf', 'handover/report.pdf']);
});
