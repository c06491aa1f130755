/// The Systems panel on a drawn pipe: its system is listed, picked and renamed, and undo gives the name back.

import { expect, test } from 'vitest';
import { site } from '../building/build';

test('a system is picked and renamed in the Systems panel', async () => {
  const { page, pick, click, press, look } = await site();
  await page.getByRole('tab', { name: 'Services', exact: true }).first().click();
  await pick('Pipe');
  // Three points give two straight pieces and a bend between them, which are the three things
  // selected when the system's row is clicked.
  for (const [x, y] of [[0, 0], [4000, 0], [4000, 3000]]) await click(x, y);
  await press('Enter');
  await press('Escape');
  await page.evaluate(() => halvynApp.commands.execute('check.systems'));
  const row = page.getByRole('tree', { name: 'Systems' }).getByRole('treeitem').first();
  await expect.poll(() => row.textContent()).toContain('Cold water');
  await row.click();
  await expect.poll(() => page.evaluate(() => halvynApp.ST.viewer.selection.size)).toBe(3);
  // F2 acts on the row clicked before, and what is typed takes the place of the old name.
  await page.keyboard.press('F2');
  await page.keyboard.type('Drinking water');
  await page.keyboard.press('Enter');
  await expect.poll(() => row.textContent()).toContain('Drinking water');
  await look('systems');
  // A single undo takes back the renaming alone: the row is still there, with its first name.
  await press('Control+z');
  await expect.poll(() => row.textContent()).toContain('Cold water');
});
