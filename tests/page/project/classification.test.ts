/// The codes that a file of another program gives its furniture, read, changed and taken back.

import { join } from 'node:path';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { dataFolder, hasData } from '../../corpus/data';
import { start } from '../app/start';

test.skipIf(!hasData)('a code is shown, changed by what the table offers, and undone; schedules get a column', async () => {
  const app = await start({ downloads: true });
  const { page } = app;
  // The wait for the chooser begins before the click and is awaited after it. Begun later, it
  // could miss the event and never end.
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Open file' }).first().click();
  await (await chooser).setFiles(join(dataFolder, 'models/ifc4/Ifc4_SampleHouse.ifc'));
  await page.getByRole('treeitem', { name: /Ground Floor/ }).first().waitFor();
  await page.getByRole('region', { name: 'What this file holds' }).getByRole('button', { name: 'Close' }).click();

  // the project's systems, with a table of codes
  await command(page, 'Classification', 'Model');
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('UniFormat', { exact: true }).check();
  // Without this the schedules have no column for the system, and the check of the walls' schedule
  // further down would find none.
  await dialog.getByLabel('Show a column for each system in the schedules').check();
  const table = page.waitForEvent('filechooser');
  await dialog.getByRole('button', { name: 'Load a table of codes for UniFormat' }).click();
  // The table is made in memory, with a heading and four codes. E2020 and E2020200 belong to the
  // same branch, so the code can later be changed from the finer one to the coarser one.
  await (await table).setFiles({ name: 'UniFormat.csv', mimeType: 'text/csv', buffer: Buffer.from('Code,Title\nE2010,Fixed furnishings\nE2020,Movable furnishings\nE2020200,Furniture & accessories\nB2010,Exterior walls\n') });
  await dialog.getByText('4 codes').waitFor();
  await app.look('classify-systems');
  await dialog.getByRole('button', { name: 'OK' }).click();

  await page.evaluate(() => {
    const { model } = halvynApp.models[0];
    halvynApp.select([model.keyBase + 60014]); // the couch, which has a code
  });
  const code = page.getByLabel('UniFormat', { exact: true });
  // The code was in the file from the start, and the field shows it before anything is edited.
  await expect.poll(() => code.inputValue()).toBe('E2020200');
  // A word from a title is typed, not a code, so the hits have to come from the table that was
  // loaded.
  await code.fill('movable');
  await app.look('classify-hits');
  await page.getByRole('button', { name: 'E2020 Movable furnishings' }).click();
  // The button shows code and title, but only the code goes into the field.
  await expect.poll(() => code.inputValue()).toBe('E2020');
  await app.look('classify-code');
  await page.keyboard.press('Control+z');
  // One undo brings back the code that the file came with, not an empty field.
  await expect.poll(() => code.inputValue()).toBe('E2020200');

  await page.evaluate(() => void halvynApp.ST.schedules?.open('walls'));
  await page.getByRole('columnheader', { name: 'UniFormat' }).waitFor();
  await app.look('classify-schedule');

  // an assistant proposes codes, and the person decides
  await page.evaluate(() => halvynApp.host.control!.configure!({ enabled: true, groups: ['read', 'suggest'] }));
  // The tool is offered only some time after the settings are changed, so the list is asked until
  // its name appears.
  await expect.poll(() => page.evaluate(() => halvynApp.host.control!.list!().some(({ name }) => name === 'classify_propose'))).toBe(true);
  await page.evaluate(async () => {
    const entry = halvynApp.cur()!;
    const file = entry.ifc.api.file(entry.ifc.mid);
    const walls = [...entry.model.classOf].filter(([, cls]) => cls.startsWith('IfcWall')).slice(0, 3);
    // A proposal names its element by GlobalId, not by the id inside the file, and gives a reason
    // with the code. B2010 is one of the codes loaded above.
    const proposals = walls.map(([id]) => ({ id: String(file.attr(id, 'GlobalId')), code: 'B2010', reason: 'It stands outside.' }));
    // The call goes through the same entry that an assistant would use, and 'Ada' is the name it
    // comes with. At this point the walls have only been proposed a code.
    await halvynApp.host.control!.call!('classify_propose', { proposals }, 'Ada');
  });
  await page.getByText('3 proposed codes wait').first().waitFor();
  await command(page, 'Classification', 'Model');
  // The dialog's locator was made before and is looked up anew, so it finds the dialog that has
  // just been opened.
  const proposed = dialog.getByRole('list', { name: 'Proposed' }).getByRole('listitem');
  await expect.poll(() => proposed.count()).toBe(3);
  await app.look('classify-proposed');
  // The name of the button goes on after the word, so only its start is matched. Declining one of
  // three leaves two for the last button.
  await proposed.first().getByRole('button', { name: /^Decline/ }).click();
  await expect.poll(() => proposed.count()).toBe(2);
  await dialog.getByRole('button', { name: 'Accept all' }).click();
  await expect.poll(() => proposed.count()).toBe(0);
});
