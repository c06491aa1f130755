/// What is changed on an element that was drawn just now can be undone with it, and done again.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { dataFolder, hasData } from '../../corpus/data';
import { start } from '../app/start';

// Copies a member of a curtain wall within the sample house, changes the copy's width and its
// class, then undoes all three steps and does them again. The numbers of done and undone changes
// are read after each stage. The hard part is redo: the width and class belong to an element that
// undo had taken away, so the copy has to come back first.
test.skipIf(!hasData)('a copy, its profile and its class are done again', async () => {
  const { page } = await start();
  await page.getByRole('button', { name: 'Tools' }).click();
  await page.getByRole('button', { name: 'Wall', exact: true }).waitFor();
  const bytes = readFileSync(join(dataFolder, 'models/ifc4/Ifc4_SampleHouse.ifc'), 'base64');
  // The bytes travel to the page as base64 text, and atob turns this into one character per byte.
  await page.evaluate((data) => halvynApp.openIfc(Uint8Array.from(atob(data), (each) => each.charCodeAt(0)), { name: 'house.ifc' }), bytes);
  await page.evaluate(async () => {
    const { model } = halvynApp.cur()!;
    const member = 3115; // of a curtain wall, with a square profile
    let copy = 0;
    await halvynApp.edit((editor) => {
      const place = { x: 0, y: 0 };
      [copy] = editor.pasteElements(editor.snapshot([member]), { storey: model.storeys[0].id, from: place, to: { ...place, x: 9000 } }).ids;
    });
    // The selection waits for the edit to end, since the copy's number is set inside it.
    halvynApp.select([model.keyBase + copy]);
  });
  const steps = () => page.evaluate(() => [halvynApp.ST.editor!.changes.length, halvynApp.ST.editor!.undone.length]);
  const width = page.getByLabel(/^Width/).locator('visible=true').last();
  await width.fill('77');
  await width.press('Enter');
  await expect.poll(steps).toEqual([2, 0]);
  const saved = page.getByLabel(/^Saved as/).last();
  // The field may sit in a folded section, where it could not be operated, so the section is
  // opened first.
  await saved.evaluate((field) => field.closest('details')?.setAttribute('open', ''));
  await saved.selectOption({ index: 1 });
  await expect.poll(steps).toEqual([3, 0]);

  // Three undos move all steps to the other side, [0, 3], and three redos bring them back, [3, 0].
  for (const [command, end] of [['edit.undo', [0, 3]], ['edit.redo', [3, 0]]] as const) {
    for (let i = 0; i < 3; i++) await page.evaluate((id) => halvynApp.commands.execute(id), command);
    await expect.poll(steps).toEqual(end);
  }
});
