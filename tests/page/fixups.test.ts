/// The fix-up panel: whole files are split, renewed, saved and opened, with no model open before.

import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { command } from './harness';
import { newBuilding, stackLevels } from '../../bim/write/new-building';
import * as engine from '../../bim/ifc/engine';
import { IfcFile } from '../../bim/ifc/model';
import { guid } from '../../bim/write/sample-model';
import { start } from './app/start';

/// A new building with a wall on each of its storeys.
async function threeStoreys(): Promise<Buffer> {
  // The engine's type constants are gathered in W, apart from the API class.
  const { IfcAPI, ...W } = engine;
  const levels = stackLevels(3, 3000, (index) => `Level ${index}`);
  const api = await new IfcAPI().Init({ booleanKernel: false });
  const mid = api.OpenModel(new TextEncoder().encode(newBuilding({ name: 'House', siteName: 'Site', levels })));
  api.file(mid).ofType('IFCBUILDINGSTOREY').forEach((storey, i) => {
    const wall = api.CreateIfcEntity(mid, W.IFCWALL, guid(`wall ${i}`), null, `Wall ${i}`);
    // The wall belongs to a storey only through this relation, and a split by storey needs it to
    // tell which file gets which wall. The storey is referred to by its id.
    api.WriteLine(mid, api.CreateIfcEntity(mid, W.IFCRELCONTAINEDINSPATIALSTRUCTURE, guid(`in ${i}`), null, null, null, [wall], { type: W.REF, value: storey }));
  });
  return Buffer.from(api.file(mid).save());
}

/**
 * IFCROOT is the abstract parent of all that carries a GlobalId, so the search has to include its
 * subtypes.
 */
const guidsOf = (bytes: Uint8Array): string[] => {
  const file = new IfcFile(new Uint8Array(bytes));
  return file.ofType('IFCROOT', true).map((id) => String(file.attr(id, 'GlobalId')));
};

// The set is built in the panel, saved as a file and then run on the dropped building. The three
// results are compared by their ids as downloads, and last opened as models.
test('a set splits a building by storey and gives each file identities of its own', async () => {
  const { page, look } = await start({ desktop: false });
  await page.getByRole('button', { name: 'Tools' }).first().click();
  await page.getByRole('tab', { name: 'File' }).click();
  await command(page, 'Fix up IFC files');
  const panel = page.getByRole('dialog', { name: 'Fix up IFC files' });
  const source = await threeStoreys();
  const hook = (name: string) => panel.locator(`[data-fx-${name}]`);
  // A drop needs a DataTransfer made inside the page. The bytes travel there as a plain array of
  // numbers and become a file again on arrival.
  await panel.evaluate((element, bytes) => {
    const data = new DataTransfer();
    data.items.add(new File([Uint8Array.from(bytes)], 'house.ifc'));
    element.dispatchEvent(new DragEvent('drop', { dataTransfer: data, bubbles: true, cancelable: true }));
  }, [...source]);
  await hook('filelist').getByText('house.ifc').waitFor();

  // The recipes are added in this order: the building is split first, and then each part gets new
  // ids.
  for (const id of ['split-storeys', 'new-ids']) {
    await hook('recipe').selectOption(id);
    await hook('set-add').click();
  }
  await hook('set-name').fill('My set / v2');
  // The wait for the download begins before the click, as an event that came in between would be
  // missed.
  const [saved] = await Promise.all([page.waitForEvent('download'), hook('set-save').click()]);
  // Characters unfit for a file name give way to underscores, and the run " / " becomes a single
  // one.
  expect(saved.suggestedFilename()).toBe('My_set_v2.ifcfixups.json');

  await hook('set-run').click();
  await panel.getByText('3 new files.').waitFor();
  await look('fixups');
  const made = panel.locator('[data-fx-res]');
  expect(await made.count()).toBe(3);
  // Starting with the ids of the source, the set grows with each id read. An id kept from the
  // source, shared by two results or used twice within one fails the test.
  const seen = new Set(guidsOf(source));
  for (let i = 0; i < 3; i++) {
    const [download] = await Promise.all([page.waitForEvent('download'), made.nth(i).locator('[data-fx-save]').click()]);
    const ids = guidsOf(await readFile(await download.path()));
    // Without this a result with no ids would pass the loop below unchecked.
    expect(ids.length).toBeGreaterThan(5);
    for (const id of ids) {
      expect(seen.has(id)).toBe(false);
      seen.add(id);
    }
  }
  for (let i = 0; i < 3; i++) {
    // The first round finds the panel still open; the later ones call it up again and expect the
    // same results in it.
    if (i) await page.evaluate(() => void halvynApp.commands.execute('file.fixups'));
    await made.nth(i).locator('[data-fx-open]').click();
    // Each opened file joins the models already there, so the count goes 1, 2, 3.
    await page.waitForFunction((count) => halvynApp.models.length === count, i + 1);
  }
  // Three walls on three storeys leave exactly one in each model.
  expect(await page.evaluate(() => halvynApp.models.map(({ ifc }) => ifc.api.file(ifc.mid).ofType('IFCWALL').length))).toEqual([1, 1, 1]);
});
