/// Two people share a folder: one checks a document out and in, the other approves it.

import { copyFile, mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { startDocuments } from '../../../host/documents';
import { draw, emptyHouse } from '../plan/draws';

test('a document is checked out by one, checked in, submitted, and approved by the other', async () => {
  const house = await emptyHouse();
  // Both windows open the same house, so its folder is the one they share.
  const folder = dirname(house);
  await writeFile(join(folder, 'notes.txt'), 'first');
  const open = async (name: string) => {
    // Runs before the page's own scripts, so the folder and the name are there when the program
    // starts. They are handed over as an argument because the function runs in the browser and
    // can't see the variables of the test.
    const app = await draw(house, { prepare: (page) => page.addInitScript(([at, who]) => (localStorage.setItem('halvyn.vault', at), localStorage.setItem('orvane.name', who)), [folder, name]) });
    // The void keeps the command's promise from being returned; evaluate would otherwise wait for
    // it, and the test has yet to work in the dialog.
    await app.page.evaluate(() => void halvynApp.commands.execute('vault.open'));
    return app;
  };
  // Closes and opens the dialog, so that it shows what the other person has done since.
  const again = async (page: Page) => {
    await page.getByRole('dialog').getByRole('button', { name: 'Close' }).last().click();
    await page.evaluate(() => void halvynApp.commands.execute('vault.open'));
  };
  const row = (page: Page, name = 'notes.txt') => page.getByRole('dialog').getByRole('row').filter({ hasText: name });

  const anna = await open('Anna');
  const { page } = anna;
  await page.getByRole('button', { name: 'Start a vault here' }).dblclick();
  await page.getByRole('listitem').filter({ hasText: 'notes.txt' }).getByRole('button', { name: 'Add' }).click();
  await row(page).getByRole('button', { name: 'Check out' }).dblclick(); // which is no second one that is refused
  await row(page).getByText('by you').waitFor();
  // The second half of the double click has raised no message. count doesn't wait, so the row must
  // have changed first.
  expect(await page.getByRole('alert').count()).toBe(0);

  // a file that somebody deleted comes back with its last revision
  await rm(join(folder, 'notes.txt'));
  // Anna still has the document checked out when its file is gone. She gives it back and checks it
  // out again, and the text of the last revision is on disk once more.
  await row(page).getByRole('button', { name: 'More for notes.txt' }).click();
  await page.getByRole('menuitem', { name: 'Give it back without a revision' }).click();
  await row(page).getByRole('button', { name: 'Check out' }).click();
  await row(page).getByText('by you').waitFor();
  expect(await readFile(join(folder, 'notes.txt'), 'utf8')).toBe('first');
  await anna.look('vault');

  const ben = await open('Ben');
  await row(ben.page).getByText('by Anna').waitFor();
  // While Anna has it, Ben isn't offered the button. The wait for "by Anna" comes first, because a
  // count of 0 would also be true of a list that hasn't loaded.
  expect(await row(ben.page).getByRole('button', { name: 'Check out' }).count()).toBe(0);

  await writeFile(join(folder, 'notes.txt'), 'second');
  await row(page).getByRole('button', { name: 'Check in', exact: true }).click();
  await page.getByLabel('What did you change?').last().fill('A better word');
  // The row and the form both have a button of this name; the form's comes last in the page.
  await page.getByRole('button', { name: 'Check in', exact: true }).last().click();
  // Added once and checked in once, hence the 2.
  await row(page).getByText('A.2').waitFor();
  await row(page).getByRole('button', { name: 'More for notes.txt' }).click();
  await page.getByRole('menuitem', { name: 'Submit for review' }).click();
  await row(page).getByText('In review').waitFor();

  // Ben's dialog was opened before the new revision, so he has to look again to find it in review.
  await again(ben.page);
  await row(ben.page).getByRole('button', { name: 'Approve' }).click();
  await row(ben.page).getByText('Released').waitFor();
  await row(ben.page).getByRole('button', { name: 'notes.txt', exact: true }).click();
  await ben.page.getByText('A better word').waitFor();
  await ben.look('vault-history');
});

/// A drawing that shows others.
const dxf = (...shown: string[]) =>
  `0\nSECTION\n2\nBLOCKS\n${shown.map((path, i) => `0\nBLOCK\n8\n0\n2\nx${i}\n70\n4\n10\n0\n20\n0\n3\nx${i}\n1\n${path}\n0\nENDBLK\n8\n0\n`).join('')}0\nENDSEC\n0\nSECTION\n2\nENTITIES\n0\nENDSEC\n0\nEOF\n`;

// The paths given to dxf become blocks that name other files, which makes a small tree: site needs
// ground and trees, ground needs door and window. The test follows that tree into the document's
// list and on to the sheet.
test('what a drawing needs is listed, and stands on a sheet with its revision', async () => {
  const house = await emptyHouse();
  const folder = dirname(house);
  await mkdir(join(folder, 'details'));
  // Paths come with both kinds of slash, and one is absolute and leads to a file that is never
  // written. The folder details has to exist before its two files are written.
  const documents = { 'site.dxf': dxf('ground.dxf', 'C:\\survey\\trees.dxf'), 'ground.dxf': dxf('details/door.dxf', 'details\\window.dxf'), 'details/door.dxf': dxf(), 'details/window.dxf': dxf() };
  for (const [path, text] of Object.entries(documents)) await writeFile(join(folder, path), text);
  const app = await draw(house, { prepare: (page) => page.addInitScript(([at]) => (localStorage.setItem('halvyn.vault', at), localStorage.setItem('orvane.name', 'Anna')), [folder]) });
  const { page } = app;
  await page.evaluate(() => void halvynApp.commands.execute('vault.open'));
  await page.getByRole('button', { name: 'Start a vault here' }).click();
  // The four drawings and the house itself.
  await page.getByRole('button', { name: 'Add all 5' }).click();
  const row = page.getByRole('dialog').getByRole('row').filter({ hasText: 'site.dxf' });
  await row.getByRole('button', { name: 'More for site.dxf' }).click();
  await page.getByRole('menuitem', { name: 'Submit for review' }).click();
  // The same person submits and approves here, unlike in the test before.
  await row.getByRole('button', { name: 'Approve' }).click();
  await row.getByText('Released').waitFor();
  await app.look('vault-list');
  await row.getByRole('button', { name: 'site.dxf', exact: true }).click();

  const dialog = page.getByRole('dialog', { name: 'site.dxf' });
  const names = dialog.getByRole('table').first().locator('tbody td:first-child');
  // Names without folders, each followed by what it needs itself: ground, then its door and
  // window, and trees last.
  await expect.poll(() => names.allTextContents()).toEqual(['ground.dxf', 'door.dxf', 'window.dxf', 'trees.dxf']);
  // A file that is missing is still listed, and marked as such.
  await dialog.getByRole('row').filter({ hasText: 'trees.dxf' }).getByText('Not in the vault').waitFor();
  await app.look('vault-document');
  await dialog.getByRole('button', { name: 'Put on a sheet…' }).click();
  await app.look('vault-to-sheet');
  await page.getByRole('button', { name: 'Put it there' }).click();

  const sheet = page.getByRole('dialog', { name: 'A-101 site' });
  // site.dxf doesn't name window.dxf itself, so the sheet also carries what is needed by way of
  // another drawing.
  await sheet.getByText('window.dxf').waitFor();
  // The released revision, and the name of the one who approved it.
  expect([await sheet.getByRole('textbox', { name: 'Revision' }).inputValue(), await sheet.getByRole('textbox', { name: 'Checked by' }).inputValue()]).toEqual(['A', 'Anna']);
  await app.look('vault-sheet');
});

test('documents of a server are opened, saved there and checked in', async () => {
  const house = await emptyHouse();
  const folder = dirname(house);
  await mkdir(join(folder, 'Lindenhof'));
  // The model of the server is a copy in a folder below the served one, so it can be told from the
  // house that the window opened at first.
  await copyFile(house, join(folder, 'Lindenhof/model.ifc'));
  const { port, key, close } = await startDocuments({ folder, address: '127.0.0.1' });
  onTestFinished(close);
  const app = await draw(house, { prepare: (page) => page.addInitScript(() => localStorage.setItem('orvane.name', 'Anna')) });
  const { page, press } = app;
  const dialog = page.getByRole('dialog', { name: 'Shared documents' });
  const row = dialog.getByRole('row').filter({ hasText: 'model.ifc' });
  const openVault = () => page.evaluate(() => void halvynApp.commands.execute('vault.open'));
  await openVault();
  await page.getByRole('button', { name: 'Folders of a server…' }).click();
  await page.getByRole('textbox', { name: 'Address' }).fill(`127.0.0.1:${port}`);
  // A wrong key first: the refusal has to be shown in words, and the form must still take the
  // right key afterwards.
  await page.getByLabel('Key', { exact: true }).fill('wrong');
  await page.getByRole('button', { name: 'Show its folders' }).click();
  await page.getByText('It does not know this key.').waitFor();
  // Done after the message has appeared, and by length, so that it stays the same array.
  app.errors.length = 0; // the browser tells of the refusal
  await page.getByLabel('Key', { exact: true }).fill(key);
  await app.look('vault-server');
  await page.getByRole('button', { name: 'Show its folders' }).click();
  await page.getByRole('listitem').filter({ hasText: 'Lindenhof' }).getByRole('button', { name: 'Choose' }).click();
  await page.getByRole('button', { name: 'Start a vault here' }).click();
  await page.getByRole('listitem').filter({ hasText: 'model.ifc' }).getByRole('button', { name: 'Add' }).click();
  await row.getByRole('button', { name: 'Check out' }).click();
  await row.getByText('by you').waitFor();
  await row.getByRole('button', { name: 'More for model.ifc' }).click();
  await page.getByRole('menuitem', { name: 'Open', exact: true }).click();
  await expect.poll(() => page.evaluate(() => halvynApp.cur()?.name)).toBe('model.ifc');
  // The name changes before the model can be worked on; drawing has to wait for a storey and for
  // the end of loading.
  await page.waitForFunction(() => halvynApp.ST.modelUi?.kit.S.level && !halvynApp.ST.busy);
  await app.wall([0, 0], '4 m');
  await press('Control+s');
  // Read from the served folder itself, which shows that saving went to the server's copy and not
  // to the local house.
  await expect.poll(() => readFile(join(folder, 'Lindenhof/model.ifc'), 'utf8')).toContain('IFCWALL');
  await openVault();
  // The save has changed the file since its check-out, and the row says so before it is checked
  // in.
  await row.getByText('Changed since').waitFor();
  await row.getByRole('button', { name: 'Check in', exact: true }).click();
  await page.getByRole('button', { name: 'Check in', exact: true }).last().click();
  await row.getByText('A.2').waitFor();
  await app.look('vault-server-in');
});
