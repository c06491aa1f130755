/// Marks by rule and values filled down: written, taken back step by step, saved and there again.

import { copyFile, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { dataFolder, hasData } from '../../corpus/data';
import type { AppPage } from '../harness';
import { start } from '../app/start';
import { site } from '../building/build';

const house = join(dataFolder, 'models/ifc4/Ifc4_SampleHouse.ifc');

/**
 * Gives each test its own copy in a new folder, because the test saves over the file it opens. The
 * folder is removed when the test ends, also when it fails. This must be called while a test is
 * running, as onTestFinished needs one.
 */
async function copyOfHouse(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'tables-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  await copyFile(house, join(folder, 'house.ifc'));
  return join(folder, 'house.ifc');
}

/**
 * Waits for the ground floor in the tree, so callers get a page in which the model is already
 * loaded.
 */
async function open(file: string): Promise<AppPage> {
  const app = await start({ files: [file] });
  await app.page.getByRole('treeitem', { name: /Ground Floor/ }).first().waitFor();
  return app;
}

/**
 * Opens the tab first and then presses the button. Exact names keep "Model" from matching a longer
 * label.
 */
const command = async (page: Page, tab: string, name: string) => {
  await page.getByRole('tab', { name: tab, exact: true }).first().click();
  await page.getByRole('button', { name, exact: true }).first().click();
};

/// Finds the doors and shows them as a table with their descriptions.
async function doorTable(page: Page): Promise<Locator> {
  await page.keyboard.press('Control+f');
  await page.getByRole('searchbox', { name: 'Find elements' }).fill('door');
  // Waits for the third hit, counted from zero, so the table is not made from a list that is still
  // filling.
  await page.locator('.found .item').nth(2).waitFor();
  await command(page, 'Model', 'Found as table');
  const grid = page.getByRole('grid', { name: 'Found elements' });
  await grid.waitFor();
  await page.getByRole('button', { name: 'Columns' }).click();
  await page.getByRole('checkbox', { name: 'Description', exact: true }).check();
  // The same button is pressed a second time to put the list of columns away before the grid is
  // used.
  await page.getByRole('button', { name: 'Columns' }).click();
  return grid;
}

/**
 * Finds the column by its title, so the tests do not depend on the order of columns. nth-child
 * counts from 1: a title at index 3 is read from child 4. An unknown title gives index -1 and so
 * child 0, which matches nothing, and the result is an empty list.
 */
async function column(grid: Locator, name: string): Promise<string[]> {
  const titles = await grid.locator('thead tr').first().locator('th').allTextContents();
  return grid.locator(`tbody td:nth-child(${titles.indexOf(name) + 1})`).allTextContents();
}

// Three undoable steps are made in this order: the marks, one description, the fill. The undo and
// redo loops below count on exactly these three.
test.skipIf(!hasData)('doors are numbered and a column is filled down; each step can be undone, and all of it is saved', async () => {
  const file = await copyOfHouse();
  const { page, errors } = await open(file);
  await command(page, 'Model', 'Number marks');
  await page.getByRole('button', { name: 'Write 3 marks' }).click();
  await page.getByText('3 marks are written.').first().waitFor();
  await page.keyboard.press('Escape');

  const grid = await doorTable(page);
  const marks = ['D-001', 'D-002', 'D-003'];
  // Sorted before comparing, since the rows need not stand in the order in which the doors were
  // numbered.
  await expect.poll(async () => (await column(grid, 'Mark')).sort()).toEqual(marks);

  // Description was ticked last and stands at the end, so the last cell of the first row is its
  // description.
  const first = grid.locator('tbody tr').first().locator('td').last();
  await first.click();
  await page.keyboard.type('Fire door');
  await page.keyboard.press('Enter');
  await expect.poll(() => column(grid, 'Description')).toEqual(['Fire door', '', '']);
  await first.click();
  // Two presses stretch the range from the first row to the third. Ctrl+D then copies the top cell
  // downwards, which changes two values, as the first already has the text.
  await page.keyboard.press('Shift+ArrowDown');
  await page.keyboard.press('Shift+ArrowDown');
  await page.keyboard.press('Control+d');
  const filled = Array(3).fill('Fire door');
  await expect.poll(() => column(grid, 'Description')).toEqual(filled);
  // The first undo below goes straight back to the state before the fill, so this key press must
  // not leave a step of its own either.
  await page.keyboard.press('Delete'); // the doors stay
  await page.getByText('2 values changed.').first().waitFor();

  // The expected states run backwards: first without the fill, then without the typed text.
  for (const back of [['Fire door', '', ''], ['', '', '']]) {
    await page.keyboard.press('Control+z');
    await expect.poll(() => column(grid, 'Description')).toEqual(back);
  }
  await page.keyboard.press('Control+z');
  // Only the three new marks must be gone. The column may hold other values, so it is not compared
  // with an empty one.
  await expect.poll(async () => (await column(grid, 'Mark')).some((mark) => marks.includes(mark))).toBe(false);
  for (let step = 0; step < 3; step++) {
    await page.keyboard.press('Control+y');
    // Redo brings the steps back in the order they were made: the marks leave 0 descriptions, the
    // typed text makes 1 and the fill makes 3.
    await expect.poll(async () => (await column(grid, 'Description')).filter(Boolean).length).toBe([0, 1, 3][step]);
  }
  expect((await column(grid, 'Mark')).sort()).toEqual(marks);

  // the marks into the names, by copy and paste; a column that can only be read takes nothing
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  // Takes a row counted from 1 and a column title, and looks the title up again on each call.
  const cell = async (row: number, title: string) => {
    const titles = await grid.locator('thead tr').first().locator('th').allTextContents();
    return grid.locator(`tbody tr:nth-child(${row}) td:nth-child(${titles.indexOf(title) + 1})`);
  };
  await (await cell(1, 'Mark')).click();
  await (await cell(3, 'Mark')).click({ modifiers: ['Shift'] });
  await page.keyboard.press('Control+c');
  // The paste into Class must be refused for all three cells. The clipboard is not filled again
  // after it, so the same copy serves for Name.
  await (await cell(1, 'Class')).click();
  await page.keyboard.press('Control+v');
  await page.getByText('3 were left out: the column can only be read').first().waitFor();
  await (await cell(1, 'Name')).click();
  await page.keyboard.press('Control+v');
  await expect.poll(async () => (await column(grid, 'Name')).sort()).toEqual(marks);

  await page.keyboard.press('Control+s');
  // Counts the quoted text in the file on disk, one for each door. It is polled because saving
  // goes on after the key press; until there is a match the length is undefined and the poll tries
  // again.
  await expect.poll(async () => (await readFile(file, 'utf8')).match(/'Fire door'/g)?.length).toBe(3);
  expect(errors).toEqual([]);

  const again = await doorTable((await open(file)).page);
  await expect.poll(async () => (await column(again, 'Mark')).sort()).toEqual(marks);
  await expect.poll(() => column(again, 'Description')).toEqual(filled);
});

test('a set of own properties is defined, given to doors and filled in; the schedules list what was drawn', async () => {
  const app = await site();
  const { click, press, page } = app;
  await press('w');
  // A rectangle of 5 by 4 metres. The first corner is clicked again at the end to close it, which
  // gives the room that the trim needs.
  for (const [x, y] of [[0, 0], [5000, 0], [5000, 4000], [0, 4000], [0, 0]]) await click(x, y);
  await press('Escape');
  await press('Escape');
  await press('d');
  // The middle of the first wall, so the door has a wall to stand in.
  await click(2500, 0);
  await press('Escape');
  await page.evaluate(() => halvynApp.commands.execute('trim.draw'));
  // The middle of the rectangle, away from all four walls.
  await click(2500, 2000);
  await press('Escape');

  // void keeps the evaluate from waiting for the command. The id is passed as an argument because
  // the function runs in the page.
  const run = (id: string) => page.evaluate((command) => void halvynApp.commands.execute(command), id);
  await run('model.schedules');
  const kinds = page.getByRole('combobox', { name: 'Schedule', exact: true });
  // The order of the schedules is part of the check, not only their names.
  await expect.poll(() => kinds.locator('option').allTextContents()).toEqual(['Doors', 'Windows', 'Walls', 'Rooms', 'Layers', 'Materials', 'Skirtings and trims']);
  // Only rows that can be seen are counted, so tables that are in the page but hidden do not
  // disturb the count. The locator is evaluated anew at each use and follows the chosen schedule.
  const rows = page.locator('.quantities tbody tr').locator('visible=true');
  await expect.poll(() => rows.count()).toBe(1);
  await kinds.selectOption('Skirtings and trims');
  await expect.poll(() => rows.first().innerText()).toMatch(/m/);
  await app.look('schedules');

  await kinds.selectOption('Doors');
  await rows.first().getByRole('button').click(); // selects the door
  await run('model.ownsets');
  await page.getByRole('textbox', { name: 'New set' }).fill('Upkeep');
  await press('Enter');
  const name = page.getByRole('textbox', { name: 'New property' });
  await name.fill('Keeper');
  await press('Enter');
  await page.getByText('The property is there.').waitFor();
  await page.getByRole('button', { name: 'Give', exact: true }).click();
  await page.getByText('One element has the set now.').waitFor();
  await page.getByRole('textbox', { name: 'Keeper of the selected elements' }).fill('Ada');
  // Leaving the field is what writes the value, so the message is awaited only after Tab.
  await press('Tab');
  await page.getByText('One value is written.').waitFor();
  await app.look('own-sets');
  await press('Escape');
  await expect.poll(() => page.getByRole('textbox', { name: 'Keeper' }).inputValue()).toBe('Ada'); // among the properties
});
