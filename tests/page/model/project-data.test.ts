/// What a project keeps in its file: filled in, saved and there again; out to a spreadsheet and back.

import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { readXlsx } from '../../../formats/xlsx/read';
import { writeXlsx } from '../../../formats/xlsx/write';
import { dataFolder, hasData } from '../../corpus/data';
import { start } from '../app/start';
import { command } from '../harness';

/**
 * Changes one sample house in several ways, saves it, and opens the result in a fresh page, so
 * that what is seen there can only come from the file. Small helpers carry files across: one hands
 * a file to a chooser, one catches a download, and opening and saving are built on these two. The
 * tests also read the saved text directly, or count the editor's changes to see that an action is
 * a single step for undo. They are skipped where the sample data is absent.
 */
const house = join(dataFolder, 'models/ifc4/Ifc4_SampleHouse.ifc');

/// A browser tab that only lets files in and copies out.
async function openHouse(file: string): Promise<Page> {
  const { page } = await start({ downloads: true });
  await give(page, file, () => page.getByRole('button', { name: 'Open file' }).click());
  // The storey in the tree shows that the model is loaded; the tests go on to use it at once.
  await page.getByRole('treeitem', { name: /Ground Floor/ }).first().waitFor();
  return page;
}

/**
 * Listens for the file chooser first and only then runs the action that opens it, which may be a
 * click or a command. The other order could miss the event.
 */
async function give(page: Page, file: string, ask: () => Promise<unknown>): Promise<void> {
  const chooser = page.waitForEvent('filechooser');
  await ask();
  await (await chooser).setFiles(file);
}

/**
 * Runs an action that ends in a download and returns the path of a copy. Playwright stores
 * downloads under a name without an ending, so the copy takes the ending of the suggested name:
 * "house.ifc" gives a path that ends in ".ifc". The copy is removed when the test that asked for
 * it is finished.
 */
async function taken(page: Page, ask: () => Promise<unknown>): Promise<string> {
  const download = page.waitForEvent('download');
  await ask();
  const path = await (await download).path();
  const copy = `${path}.${(await download).suggestedFilename().split('.').at(-1)}`;
  await writeFile(copy, await readFile(path));
  onTestFinished(() => rm(copy, { force: true }));
  return copy;
}

const save = (page: Page) => taken(page, () => page.keyboard.press('Control+s'));

test.skipIf(!hasData)('project information and materials are there after saving and opening again; a new project has identities of its own', async () => {
  const page = await openHouse(house);
  await command(page, 'Project information', 'File');
  await page.getByLabel('Full name', { exact: true }).fill('House at the lake');
  await page.getByLabel('Contact', { exact: true }).fill('Ada');
  // every digit of a year makes a date
  const begin = page.getByLabel('Start', { exact: true });
  // The click near the left edge puts the cursor in the first part of the date, the month, so that
  // typing begins there.
  await begin.click({ position: { x: 12, y: 12 } });
  // The digits run through month, day and year: 03, 14 and 2026 make 2026-03-14.
  await page.keyboard.type('03142026');
  // A word in a number field is refused with a message and must not be stored. The field is empty
  // when the saved file is opened.
  await page.getByLabel('Area in m²', { exact: true }).fill('lots');
  await page.keyboard.press('Tab');
  await page.getByText('Area in m² takes a number.').first().waitFor();
  await page.getByLabel('Listed building', { exact: true }).selectOption({ label: 'No' });
  await expect.poll(() => begin.inputValue()).toBe('2026-03-14');
  await page.getByRole('button', { name: 'Close', exact: true }).last().click();

  await command(page, 'Materials', 'Model');
  await page.getByRole('button', { name: 'New material' }).click();
  await page.getByRole('menuitem', { name: 'New material' }).click();
  const name = page.getByRole('dialog').getByLabel('Name');
  // The field has to show the new material before it is filled; otherwise the name could go to
  // whatever was chosen before.
  await expect.poll(() => name.inputValue()).toBe('New material');
  await name.fill('Larch');
  await name.press('Enter');
  await page.getByRole('option', { name: /Larch/ }).waitFor();
  await page.getByRole('option', { name: /^Brick/ }).click();
  await name.fill('Old brick');
  await name.press('Enter');
  await page.getByRole('option', { name: /Old brick/ }).waitFor();
  await page.keyboard.press('Escape');
  const saved = await save(page);

  const again = await openHouse(saved);
  await command(again, 'Project information', 'File');
  const values = ['Full name', 'Contact', 'Area in m²', 'Listed building'].map((label) => again.getByLabel(label, { exact: true }).inputValue());
  // The empty string is the refused area, and "no" is the value behind the option labelled No.
  expect(await Promise.all(values)).toEqual(['House at the lake', 'Ada', '', 'no']);
  await again.keyboard.press('Escape');
  await command(again, 'Materials', 'Model');
  for (const material of ['Larch', 'Old brick']) await again.getByRole('option', { name: new RegExp(material) }).waitFor();
  await again.keyboard.press('Escape');

  await command(again, 'New from this model', 'File');
  await again.getByLabel('Name of the new project').fill('House in town');
  const made = await taken(again, () => again.getByRole('button', { name: 'Save new file' }).click());
  const [from, to] = await Promise.all([saved, made].map((file) => readFile(file, 'utf8')));
  // Collects the first quoted value of each entry of a type, which in IFC is its GlobalId:
  // "=IFCSITE('abc'," gives abc.
  const idsOf = (text: string, type: string) => [...text.matchAll(new RegExp(`=${type}\\('([^']+)'`, 'g'))].map(([, id]) => id);
  for (const type of ['IFCPROJECT', 'IFCSITE', 'IFCBUILDING']) {
    // The new file must have as many of these as the old one, so differing lists mean new
    // identities and not missing entries.
    expect(idsOf(to, type)).toHaveLength(idsOf(from, type).length);
    expect(idsOf(to, type)).not.toEqual(idsOf(from, type));
  }
  // The storeys, by contrast, go over into the new project with the identities they had.
  expect(idsOf(to, 'IFCBUILDINGSTOREY')).toEqual(idsOf(from, 'IFCBUILDINGSTOREY'));
});

test.skipIf(!hasData)('a look comes back with the saved model, and undo takes it off', async () => {
  const page = await openHouse(house);
  // A field and a legend length together tell whether a look is on; without one this gives an
  // empty string and 0.
  const shown = (on: Page) => on.evaluate(() => [halvynApp.ST.colorField ?? '', halvynApp.ST.colorLegend?.legend.length ?? 0]);
  await page.evaluate(() => halvynApp.commands.execute('model.colors'));
  await page.getByLabel('Colour by').selectOption({ label: 'Element kinds' });
  // Colouring goes through the editor as a change, which is why undo can take it off and saving
  // can keep it.
  await expect.poll(() => page.evaluate(() => halvynApp.ST.editor!.changes.length)).toBe(1);
  const before = await shown(page);
  expect(before[0]).toBe('look:pastel');
  await page.evaluate(() => halvynApp.commands.execute('edit.undo'));
  await expect.poll(() => shown(page)).toEqual(['', 0]);
  await page.evaluate(() => halvynApp.commands.execute('edit.redo'));
  await expect.poll(() => shown(page)).toEqual(before);

  const again = await openHouse(await save(page));
  await expect.poll(() => shown(again)).toEqual(before);
  // Putting the look back on opening must not count as an edit, or a file just opened would seem
  // unsaved.
  expect(await again.evaluate(() => halvynApp.ST.editor!.dirty)).toBe(false);
});

test.skipIf(!hasData)('a slab is saved as a roof, and is a slab again when the file is opened', async () => {
  const page = await openHouse(house);
  const slab = await page.evaluate(() => {
    const { model } = halvynApp.ST;
    const [id] = [...model!.classOf].find(([, cls]) => cls === 'IfcSlab')!;
    // A selection takes keys, not the numbers of the file: the key is the model's base plus the
    // number. The plain number is returned, because the saved text is searched for it.
    halvynApp.select([model!.keyBase + id]);
    return id;
  });
  await page.getByText('Class in the file', { exact: true }).click();
  await page.getByLabel('Saved as', { exact: true }).selectOption({ label: 'Roof' });
  await expect.poll(() => page.evaluate(() => halvynApp.ST.editor!.changes.length)).toBe(1);
  const saved = await save(page);
  // The entry keeps its number and only its class is another, so references to it still hold.
  expect(await readFile(saved, 'latin1')).toMatch(new RegExp(`^#${slab}= ?IFCROOF\\(`, 'm'));

  const again = await openHouse(saved);
  // The roof is only how the slab is written. Once read back, the model has it under its former
  // class.
  await expect.poll(() => again.evaluate((id) => halvynApp.ST.model!.classOf.get(id), slab)).toBe('IfcSlab');
});

test.skipIf(!hasData)('doors go out to a workbook, two changed cells come back as two changes, and one undo takes them back', async () => {
  const page = await openHouse(house);
  await command(page, 'Properties to sheet', 'Model');
  await page.getByRole('radio', { name: /^Doors/ }).check();
  const file = await taken(page, () => page.getByRole('dialog').getByRole('button', { name: 'Save' }).click());
  const [{ name, rows }] = await readXlsx(await readFile(file));
  expect([name, rows.length]).toEqual(['Properties', 5]); // heading, kinds, three doors
  // Row 0 holds the headings and row 1 the kinds, so rows 2 and 3 are the first two doors. Columns
  // are looked up by heading, which keeps the test free of their order.
  rows[2][rows[0].indexOf('Name')] = 'Front door';
  rows[3][rows[0].indexOf('Pset_DoorCommon.IsExternal')] = 'yes';
  // The edited workbook replaces the download under the same path, and that path is then given
  // back to the program.
  await writeFile(file, await writeXlsx({ sheets: [{ name, rows }] }));

  await give(page, file, () => command(page, 'Properties from sheet', 'Model'));
  await page.getByText('2 values change, in 2 elements.').waitFor();
  expect(await page.getByRole('dialog').locator('tbody tr').count()).toBe(2);
  const doors = () => page.evaluate(() => [...halvynApp.ST.model!.classOf].filter(([, cls]) => cls === 'IfcDoor').map(([id]) => halvynApp.nameOf(halvynApp.ST.model!.keyBase + id)));
  const before = await doors();
  await page.getByRole('button', { name: 'Change 2 values' }).click();
  await expect.poll(doors).toContain('Front door');
  await page.keyboard.press('Control+z');
  await expect.poll(doors).toEqual(before);
  // Both changed cells were one step: a single undo leaves no change at all.
  await expect.poll(() => page.evaluate(() => halvynApp.ST.editor!.changes.length)).toBe(0);
});

test.skipIf(!hasData)('a query joins doors to their walls, selects them, and is kept with the project', async () => {
  const page = await openHouse(house);
  await command(page, 'Query', 'Model');
  const line = page.getByRole('combobox', { name: 'Query' });
  // The line stops in the middle of a word on purpose, so that Tab has an offer to complete.
  await line.fill('select name, wall.name, wall.id from doors join wa');
  await line.press('Tab'); // takes the first offer
  await line.pressSequentially('on host');
  await line.press('Escape');
  await line.press('Enter');
  const rows = page.locator('.query-result tbody tr');
  await expect.poll(() => rows.count()).toBe(3);
  const shown = await rows.evaluateAll((all) => all.map((row) => [...row.querySelectorAll('td')].map((cell) => cell.textContent)));

  // the same by the file's own relations
  const text = await readFile(house, 'latin1');
  // Finds an entry by its number and splits it: group 1 is the class, 2 the identity and 3 the
  // name.
  const lineOf = (id: string) => new RegExp(`^#${id}= ?(\\w+)\\('([^']+)',#?[\\d$]+,'([^']*)'`, 'm').exec(text)!;
  // Takes the last two references of each relation. For a void these are the wall and its opening,
  // for a filling the opening and what stands in it.
  const relations = (type: string) => [...text.matchAll(new RegExp(`=\\s*${type}\\(.*?,#(\\d+),#(\\d+)\\);`, 'g'))];
  const wallOf = new Map(relations('IFCRELVOIDSELEMENT').map(([, wall, opening]) => [opening, wall]));
  // Windows fill openings too, so the fillings are narrowed down to doors.
  const doors = relations('IFCRELFILLSELEMENT').filter(([, , filling]) => lineOf(filling)[1] === 'IFCDOOR');
  // The way goes from door to opening to wall. If #60 fills #50 and #50 is cut from #10, the row
  // has the name of #60, then the name and identity of #10. Both sides are sorted because the
  // order of rows is not part of the check.
  expect(shown.sort()).toEqual(doors.map(([, opening, door]) => [lineOf(door)[3], lineOf(wallOf.get(opening)!)[3], lineOf(wallOf.get(opening)!)[2]]).sort());

  await rows.first().click();
  // One row stands for a door and its wall, so two elements are selected.
  await expect.poll(() => page.evaluate(() => halvynApp.ST.viewer.selection.size)).toBe(2);
  await page.getByRole('button', { name: 'Save query in the project' }).click();
  await page.getByLabel('Name of the query').fill('Doors in walls');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Doors in walls', exact: true }).waitFor();

  const again = await openHouse(await save(page));
  await command(again, 'Query', 'Model');
  await again.getByRole('button', { name: 'Doors in walls', exact: true }).click();
  await expect.poll(() => again.locator('.query-result tbody tr').count()).toBe(3);
});
