/// A schedule is arranged, gets a column worked out by a formula, is kept in the project, and goes out as a workbook.

import { mkdtemp, readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { windowsFile } from '../../../bim/quantities/sample-windows';
import { readXlsx } from '../../../formats/xlsx/read';
import { start } from '../app/start';

// Works through the schedule of windows in two tests. The first pastes a block of marks, edits a
// width, adds a cost column by formula, keeps the arrangement in the project and downloads it as a
// workbook, with undo tried after each kind of change. The second opens a file of ten thousand
// windows, where only part of the rows exist at a time, and checks that scrolling shows no empty
// stretch.
test('windows by type with their cost are a schedule of the project', async () => {
  const app = await start({ path: '?sample=house', downloads: true });
  const { page } = app;
  await page.waitForFunction(() => globalThis.halvynApp?.ST.modelUi?.kit.S.level && !halvynApp.ST.busy);
  await page.evaluate(() => halvynApp.commands.execute('model.schedules'));
  const kind = page.getByLabel('Schedule', { exact: true });
  await kind.selectOption('windows');

  const marks = () => page.locator('.schedules tbody tr td:first-child').allInnerTexts();
  // Ten marks are pasted below, so there have to be at least ten rows to take them.
  await expect.poll(async () => (await marks()).length).toBeGreaterThan(9);
  const before = await marks();
  await page.locator('.schedules tbody td button').first().focus();
  const block = Array.from({ length: 10 }, (_, i) => `Office ${i + 1}`).join('\n');
  // Without these permissions the page could not write the clipboard text that the paste then
  // uses.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await page.evaluate((text) => navigator.clipboard.writeText(text), block);
  await page.keyboard.press('Control+v');
  // Ten lines go down from the focused cell into the first ten rows, and rows after these keep
  // their marks.
  await expect.poll(marks).toEqual([...block.split('\n'), ...before.slice(10)]);
  await app.look('schedule-pasted');
  await page.evaluate(() => halvynApp.commands.execute('edit.undo'));
  // The whole block is one step for undo, not ten.
  await expect.poll(marks).toEqual(before);
  const width = page.locator('.schedules tbody tr').first().locator('td').nth(2);
  const old = await width.innerText();
  await width.dblclick();
  await page.locator('.cell-editor').fill('650 mm');
  await page.keyboard.press('Enter');
  await expect.poll(() => width.innerText()).not.toBe(old);
  await page.evaluate(() => halvynApp.commands.execute('edit.undo'));
  await expect.poll(() => width.innerText()).toBe(old);

  await page.getByRole('button', { name: 'Arrange the schedule' }).click();
  const pane = page.getByRole('complementary', { name: 'Arrange the schedule' });
  await pane.getByLabel('Group by').selectOption({ label: 'Type' });
  await pane.getByLabel('Totals').selectOption('groups');
  await pane.getByLabel('Heading').fill('Cost');
  // Width times height is an area and height a length. The two can't be added, and the message
  // says so.
  await pane.getByLabel('Formula', { exact: true }).fill('width * height + height');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.locator('.message, .toast, [role=status]').allInnerTexts()).toContainEqual(expect.stringContaining('can’t be added'));
  // With number() around the area, a plain factor can be applied to it as a price.
  await pane.getByLabel('Formula', { exact: true }).fill('number(width * height) * 400');
  await page.keyboard.press('Enter');
  await app.look('schedule-arranged');
  await pane.getByLabel('Name of the schedule').fill('Window costs');
  await page.keyboard.press('Enter');
  await expect.poll(() => kind.evaluate((select) => (select as HTMLSelectElement).selectedOptions[0].text)).toBe('Window costs');
  await page.evaluate(() => halvynApp.commands.execute('edit.undo'));
  // A saved schedule is a change of the project, so undo also removes it from the list of choices.
  await expect.poll(() => kind.locator('option', { hasText: 'Window costs' }).count()).toBe(0);
  await page.evaluate(() => halvynApp.commands.execute('edit.redo'));
  // Choosing by label waits until redo has put the schedule back in the list, and makes sure it is
  // the one that is downloaded.
  await kind.selectOption({ label: 'Window costs' });

  const waits = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Download as a workbook' }).click();
  const bytes = await readFile((await (await waits).path())!);
  const sheets = await readXlsx(bytes);
  expect(JSON.stringify(sheets)).toContain('Cost');
});

test('a schedule of ten thousand windows scrolls without a gap, and its last cell can be typed into', async () => {
  const file = join(await mkdtemp(join(tmpdir(), 'windows-')), 'windows.ifc');
  await writeFile(file, windowsFile(10_000));
  const app = await start({ files: [file] });
  const { page } = app;
  await page.waitForFunction(() => globalThis.halvynApp?.cur() && !halvynApp.ST.busy);
  await page.evaluate(() => halvynApp.commands.execute('model.schedules'));
  await page.getByLabel('Schedule', { exact: true }).selectOption('windows');
  // Bodies hidden from assistive technology are left out, so that only real rows are counted and
  // the last one is a window.
  const rows = page.locator('.schedules tbody:not([aria-hidden]) tr');
  await rows.first().waitFor();
  // Far fewer rows than windows may be in the page at once.
  expect(await rows.count()).toBeLessThan(300);

  /// Whether rows stand all the way down what is in sight, and how wide the columns are.
  const sight = () =>
    page.evaluate(() => {
      const list = document.querySelector('.schedules > .quantities')!;
      const box = list.getBoundingClientRect();
      const foot = list.querySelector('tfoot td')!.getBoundingClientRect();
      // Looks at three points down the list, between 35 pixels below its top and the totals at its
      // foot. With the top at 100 and the foot at 635 there are 500 pixels between, and the points
      // lie at 285, 435 and 585. A point with no row, or an empty one, counts as a gap.
      const seen = [0.3, 0.6, 0.9].map((part) => document.elementFromPoint(box.left + 30, box.top + 35 + (foot.top - box.top - 35) * part)?.closest('tr')?.textContent);
      return { seen: seen.every(Boolean), width: list.querySelector('th')!.getBoundingClientRect().width };
    });
  await app.look('schedule-long');
  const before = await sight();
  expect(before.seen).toBe(true);
  for (const part of [0.1, 0.5, 0.77, 1]) {
    await page.evaluate((at) => {
      const list = document.querySelector('.schedules > .quantities')!;
      // The browser stops at the furthest position, so a part of 1 means the very end.
      list.scrollTop = list.scrollHeight * at;
      // One frame passes before the list is looked at, which gives it the chance to draw the rows
      // for the new position.
      return new Promise(requestAnimationFrame);
    }, part);
    // Comparing the whole result also holds the first column to its width, though other rows are
    // now in the page.
    expect(await sight()).toEqual(before);
  }
  // The loop ended at the bottom, so the last row in the page is now the last window of the
  // schedule.
  await rows.last().locator('td').first().dblclick({ position: { x: 3, y: 3 } });
  await page.locator('.cell-editor').fill('The last');
  await page.keyboard.press('Enter');
  await expect.poll(() => rows.last().innerText()).toContain('The last');
});
