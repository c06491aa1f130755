/// What a client asks of the model: found, filled in, and handed to others as an issue.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { dataFolder, hasData } from '../../corpus/data';
import { start } from '../app/start';

/**
 * This wraps a text the way IDS wants it: simple('name', 'IFCDOOR') gives
 * <name><simpleValue>IFCDOOR</simpleValue></name>.
 */
const simple = (name: string, text: string) => `<${name}><simpleValue>${text}</simpleValue></${name}>`;
/**
 * There are two specifications. The one for doors may apply to nothing, as its minOccurs is 0,
 * while the one for rooms needs at least one room. In this model the doors fail and the rooms
 * pass.
 */
const DOORS = `<?xml version="1.0" encoding="UTF-8"?>
<ids xmlns="http://standards.buildingsmart.org/IDS" xmlns:xs="http://www.w3.org/2001/XMLSchema">
<info><title>Handover</title><version>2</version></info>
<specifications>
<specification name="Doors have a fire rating" ifcVersion="IFC2X3 IFC4"><applicability minOccurs="0" maxOccurs="unbounded"><entity>${simple('name', 'IFCDOOR')}</entity></applicability>
<requirements><property dataType="IFCLABEL">${simple('propertySet', 'Pset_DoorCommon')}${simple('baseName', 'FireRating')}</property></requirements></specification>
<specification name="Rooms have a name" ifcVersion="IFC2X3 IFC4"><applicability minOccurs="1" maxOccurs="unbounded"><entity>${simple('name', 'IFCSPACE')}</entity></applicability>
<requirements><attribute>${simple('name', 'Name')}</attribute></requirements></specification>
</specifications></ids>`;

test.skipIf(!hasData)('doors without a fire rating are listed, filled in, and become issues that others can read', async () => {
  const app = await start({ downloads: true });
  const { page } = app;
  // The wait for the chooser starts before the click, so the event is not missed. Hidden buttons
  // of the same name are passed over.
  const choose = async (button: string, file: string | { name: string; mimeType: string; buffer: Buffer }) => {
    const chooser = page.waitForEvent('filechooser');
    await page.getByRole('button', { name: button }).filter({ visible: true }).first().click();
    await (await chooser).setFiles(file);
  };
  // This is needed twice, at the start and after the page is loaded anew.
  const openModel = async () => {
    await choose('Open file', join(dataFolder, 'models/ifc4/Ifc4_SampleHouse.ifc'));
    await page.getByRole('region', { name: 'What this file holds' }).getByRole('button', { name: 'Close' }).click();
    await page.getByRole('tab', { name: 'Check', exact: true }).first().click();
  };
  await openModel();
  await command(page, 'IDS');
  // The requirements are handed over from memory, so no file has to lie on the disk.
  await choose('Open IDS file …', { name: 'handover.ids', mimeType: '', buffer: Buffer.from(DOORS) });
  const fails = page.getByRole('list', { name: 'What fails' }).getByRole('listitem');
  // Three doors lack the rating, and each is a row of its own. The rooms have their names, so one
  // of the two requirements is met.
  await expect.poll(() => fails.count()).toBe(3);
  await page.getByText('1 of 2 requirements are met').first().waitFor();

  await fails.first().getByRole('button').first().click();
  // The key less the model's base gives the number in the file, by which the class is looked up.
  // The row must select one thing, and that a door.
  await expect.poll(() => page.evaluate(() => [...halvynApp.ST.viewer.selection].map((key) => halvynApp.entryOf(key)!.model.classOf.get(key - halvynApp.entryOf(key)!.model.keyBase)))).toEqual(['IfcDoor']);
  await app.look('ids');
  await fails.first().getByRole('textbox').fill('EI30');
  // Enter writes the value into the model, and the door leaves the list because it now meets the
  // requirement.
  await page.keyboard.press('Enter');
  await expect.poll(() => fails.count()).toBe(2);
  // The keys go to whatever has the focus. This works only if the focus moved on after the first
  // Enter.
  await page.keyboard.type('EI60'); // the next field is ready
  await page.keyboard.press('Enter');
  await expect.poll(() => fails.count()).toBe(1);
  // Each value is a step of its own, so the list grows back by one door per undo: 1, 2, 3.
  await page.getByRole('button', { name: 'Undo' }).first().click();
  await expect.poll(() => fails.count()).toBe(2);
  await page.getByRole('button', { name: 'Undo' }).first().click();
  await expect.poll(() => fails.count()).toBe(3);

  await fails.first().getByRole('button', { name: 'Make an issue' }).click();
  const issues = page.getByRole('list', { name: 'Issues', exact: true }).locator('> li');
  await expect.poll(() => issues.count()).toBe(1);
  await issues.first().getByRole('button').first().click();
  await page.getByPlaceholder('Comment').fill('Which door is it?');
  await page.getByRole('button', { name: 'Send' }).click();
  const told = () => issues.first().innerText();
  // The place of the camera is rounded to two decimals, so tiny differences from writing and
  // reading the file do not count. The selection is compared as it is.
  const seen = () => page.evaluate(() => [halvynApp.ST.viewer.camera.position.toArray().map((value) => Math.round(value * 100) / 100), [...halvynApp.ST.viewer.selection]]);
  // Both are taken after the comment is sent, so the comment is part of what must come back.
  const [before, view] = [await told(), await seen()];
  expect(before).toContain('FireRating');
  await app.look('ids-issue');

  const saved = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Save as BCF file' }).click();
  await page.getByRole('menuitem', { name: 'BCF 3.0' }).click();
  // The file is read into memory before the page is loaded anew, and is handed over from there.
  const file = await readFile(await (await saved).path());
  await page.reload();
  // The model must be open again before the issues, since their selection points at things in it.
  await openModel();
  await page.getByRole('button', { name: 'Issues', exact: true }).first().click();
  await choose('Open BCF file …', { name: 'house issues.bcf', mimeType: '', buffer: file });
  await issues.first().getByRole('button').first().click();
  // The issue must read the same as before it was saved, with its comment, and opening it must
  // bring back the camera and the selection.
  await expect.poll(told).toBe(before);
  await expect.poll(seen).toEqual(view);
});

test.skipIf(!hasData)('requirements are written here, stay with the model, and go with an undo', async () => {
  const app = await start({ downloads: true });
  const { page } = app;
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Open file' }).first().click();
  await (await chooser).setFiles(join(dataFolder, 'models/ifc4/Ifc4_SampleHouse.ifc'));
  await page.getByRole('region', { name: 'What this file holds' }).getByRole('button', { name: 'Close' }).click();
  await command(page, 'IDS', 'Check');
  await page.getByRole('button', { name: 'Write requirements' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Name', { exact: true }).fill('Walls say how they insulate');
  // The bar parts alternatives, so walls of either class are asked.
  await dialog.getByRole('group', { name: 'About' }).getByLabel('Class').fill('IfcWall | IfcWallStandardCase');
  await dialog.getByLabel('Property set').fill('Pset_WallCommon');
  await dialog.getByLabel('Property', { exact: true }).fill('AcousticRating');
  // Two values are allowed. That is why the failing rows offer a list to choose from instead of a
  // text field.
  await dialog.getByLabel('Value').fill('45 dB | 52 dB');
  await app.look('ids-edit');
  await dialog.getByRole('button', { name: 'Keep' }).click();
  const fails = page.getByRole('list', { name: 'What fails' }).getByRole('listitem');
  await expect.poll(() => fails.count()).toBeGreaterThan(3);
  // The number of failing walls is kept, as the later counts are measured against it.
  const walls = await fails.count();
  // Choosing one of the allowed values settles this wall, so one row less is left.
  await fails.first().getByRole('combobox').selectOption('52 dB');
  await expect.poll(() => fails.count()).toBe(walls - 1);
  await page.getByRole('button', { name: 'Undo' }).first().click();
  await expect.poll(() => fails.count()).toBe(walls);
  // The first undo took back the value, and this one takes back the requirement itself. The button
  // for writing one then shows again.
  await page.getByRole('button', { name: 'Undo' }).first().click();
  await page.getByRole('button', { name: 'Write requirements' }).waitFor();
  // One redo brings back the requirement but not the value, so all the walls fail again.
  await page.getByRole('button', { name: 'Redo' }).first().click();
  await expect.poll(() => fails.count()).toBe(walls);
});
