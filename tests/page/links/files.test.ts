/// Files that are linked, and what becomes of them: taken away, written again, exchanged, closed.

import { copyFile, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { draw, emptyHouse } from '../plan/draws';

test('a linked file that was closed, taken away, half written or exchanged is shown as the person expects', async () => {
  const house = await emptyHouse();
  const folder = dirname(house);
  const [north, south] = ['north.ifc', 'south.ifc'].map((name) => join(folder, name));
  // Both are exact copies of the house, so they differ from it and from each other only in name.
  for (const path of [north, south]) await copyFile(house, path);
  // Has the right ending but no IFC in it. It can still be linked, which is why the link has to be
  // removed again below.
  await writeFile(join(folder, 'letter.ifc'), 'Dear neighbour');
  // The folder has to be in the storage before the scripts of the page run, as the list of files
  // to link is filled from it; an init script is early enough.
  const app = await draw(house, { prepare: (to) => to.addInitScript((at) => localStorage.setItem('orvane.folders', JSON.stringify([at])), folder) });
  const { page, press, run } = app;
  // Reads the models that are loaded, not the links that are kept: a link can outlast its model,
  // as happens further down.
  const names = () => page.evaluate(() => halvynApp.models.map(({ name }) => name));
  const dialog = page.getByRole('dialog', { name: 'Linked files' });
  const close = () => dialog.getByRole('button', { name: 'Close' }).last().click();
  const link = async (name: string) => {
    await dialog.getByRole('button', { name: 'Link a file…' }).click();
    await page.getByRole('option', { name }).dblclick();
  };
  const drawWall = async () => {
    await app.wall([0, 0], '4 m');
  };

  await run('model.links');
  await link('letter');
  await dialog.getByText('letter.ifc holds no building model').waitFor();
  await dialog.getByRole('button', { name: 'Remove the link' }).click();
  await link('house');
  await dialog.getByText('This is the open model itself.').waitFor();
  await link('north');
  await dialog.getByText('north.ifc is linked.').waitFor();

  // it is gone, and what was read of it stays
  await rm(north);
  await dialog.getByRole('button', { name: 'Read it again' }).click();
  await dialog.getByText('there is no such file').waitFor();
  await app.look('link-gone');
  // Cancelling the dialog opened last leaves things as they are: the failed reading has not
  // unloaded north.ifc.
  await page.getByRole('dialog').last().getByRole('button', { name: 'Cancel' }).click();
  expect(await names()).toEqual(['house.ifc', 'north.ifc']);
  await close();
  // somebody writes it anew: half of it is nothing yet
  const bytes = await readFile(house);
  // Looks for the linked model by its link and not by its place in the list.
  const size = () => page.evaluate(() => halvynApp.models.find(({ link: isLinked }) => isLinked)?.size);
  await writeFile(north, bytes.subarray(0, 900));
  // The added blank makes the whole file one byte longer than the first one. Without it the size
  // would be the same as before, and the poll below would pass without anything having been read
  // again.
  await writeFile(north, `${bytes} `);
  await expect.poll(size, { timeout: 15_000 }).toBe(bytes.length + 1);

  // another file in its place has its identifier; undo brings back the one that was there
  await run('model.links');
  await dialog.getByRole('button', { name: 'Remove the link' }).click();
  await expect.poll(names).toEqual(['house.ifc']);
  await link('south');
  await dialog.getByText('south.ifc is linked.').waitFor();
  await close();
  expect(await names()).toEqual(['house.ifc', 'south.ifc']);
  // Two steps are undone, the link to south.ifc and the removal of the one to north.ifc.
  await press('Control+z');
  await press('Control+z');
  await expect.poll(names).toEqual(['house.ifc', 'north.ifc']);

  // what the person closes stays closed
  await page.evaluate(() => halvynApp.closeModel!(halvynApp.models[1]));
  // A change to the model is what could bring the closed file back, so one is made before the
  // names are read.
  await drawWall();
  expect(await names()).toEqual(['house.ifc']);

  // and with the model that links it, a linked one goes
  await run('model.links');
  // Only the model was closed; its link is still in the list and can be given a file again.
  await dialog.getByRole('button', { name: 'Choose the file' }).click();
  await page.getByRole('option', { name: 'north' }).dblclick();
  await expect.poll(names).toEqual(['house.ifc', 'north.ifc']);
  await close();
  await press('Control+s');
  // A second model is opened first, so that one is left when the house is closed. Closing the
  // house alone must then take north.ifc along.
  await page.evaluate((text) => halvynApp.guard(() => halvynApp.openIfc(new TextEncoder().encode(text), { name: 'other.ifc' })), String(bytes));
  await page.evaluate(() => halvynApp.closeModel!(halvynApp.models[0]));
  expect(await names()).toEqual(['other.ifc']);
});
