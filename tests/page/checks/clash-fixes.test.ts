/// A pipe through a wall and a column: the fixes are listed, the best are accepted, and nothing clashes any more. One
/// undo brings everything back.

import { join } from 'node:path';
import { expect, test } from 'vitest';
import { dataFolder, hasData } from '../../corpus/data';
import { start } from '../app/start';
import { site } from '../building/build';

// The pipe runs along y = 0 from 0 to 5000. It meets the wall at x = 1500 and the column at x =
// 3500, which makes the two clashes expected below.
test('clashes are settled from the list, and one undo takes it back', async () => {
  const { page, click, press, pick, fill, look, see } = await site();
  await see({ x0: -1500, y0: -2500, x1: 6500, y1: 2500 });
  await pick('Wall');
  await click(1500, -1500);
  await click(1500, 1500);
  await press('Escape');
  await press('Escape');
  await pick('Column');
  await click(3500, 0);
  await press('Escape');
  await press('Escape');
  await page.getByRole('tab', { name: 'Services', exact: true }).first().click();
  await pick('Pipe');
  await page.locator('.plan-options [data-option="system"] select').selectOption('cw');
  // The height has to be set before the first point. At 2500 the pipe is still low enough to meet
  // both the wall and the column.
  await fill('Height', '2500');
  await click(0, 0);
  await click(5000, 0);
  // A run of pipe can have more than two points, so Enter ends it.
  await press('Enter');
  await press('Escape');
  await page.getByRole('tab', { name: 'Check', exact: true }).first().click();
  await page.getByRole('button', { name: 'Clashes', exact: true }).first().click();
  const find = page.getByRole('button', { name: 'Find clashes' });
  const rows = page.getByRole('list', { name: 'Clashes', exact: true }).getByRole('listitem');
  await find.click();
  await expect.poll(() => rows.count()).toBe(2);

  await page.getByRole('button', { name: 'Find fixes' }).click();
  const fixes = page.getByRole('list', { name: 'Fixes', exact: true });
  await fixes.getByText(/Cut an opening into/).first().waitFor();
  // Two saved texts can only be compared without the FILE_NAME line, which holds the time of
  // saving. The lines are sorted, so a different order in the file does not count as a change.
  const text = () => page.evaluate(() => new TextDecoder().decode(halvynApp.cur()!.editor.save()).split('\n').filter((line) => !line.startsWith('FILE_NAME')).sort().join('\n'));
  const before = await text();
  await page.getByRole('button', { name: 'Accept the best' }).click();
  await look('clash-fixes');
  await page.getByRole('button', { name: 'Apply 2 fixes' }).click();
  await page.getByText('2 fixes applied. No clash is left.').first().waitFor();
  // Both fixes have to end up in a single change of the kind group, which is why the one undo
  // below brings back the whole text.
  const steps = () => page.evaluate(() => halvynApp.cur()!.editor.changes.at(-1)!.kind);
  await expect.poll(steps).toBe('group');
  const after = await text();
  expect(after).not.toBe(before);
  await page.keyboard.press('Control+z');
  await expect.poll(text).toBe(before);
  await page.keyboard.press('Control+y');
  // After the redo only the number of lines is compared, not their text.
  await expect.poll(async () => (await text()).split('\n').length).toBe(after.split('\n').length);
  await find.click();
  // A new search finds neither clash and marks both as resolved.
  await page.getByText('2 resolved.').first().waitFor();
  await look('clash-fixed');

  // back again, and over the wall instead of through it
  await page.keyboard.press('Control+z');
  // Two undos are pressed this time, as a search has been run since the fixes were redone. The
  // text must be the first one again before other fixes are looked for.
  await page.keyboard.press('Control+z');
  await expect.poll(text).toBe(before);
  await page.getByRole('button', { name: 'Find fixes' }).click();
  // This fix is chosen by hand instead of taking the best, and the clash with the column is left
  // without one.
  await fixes.getByRole('radio', { name: /^Take Pipe.* over Wall/ }).check();
  await page.getByRole('button', { name: 'Apply 1 fix' }).click();
  // Going over the wall takes four bends: up, level, down and level again. While there are no
  // fittings the match is null, and the question mark lets the poll go on.
  await expect.poll(async () => (await text()).match(/=IFCPIPEFITTING\(/g)?.length).toBe(4);
  await find.click();
  // Only the clash with the wall is settled, so one is resolved and not two.
  await page.getByText(/ 1 resolved/).first().waitFor();
  await look('clash-over');
});

test.skipIf(!hasData)('a fix in another open model is a step of that model', async () => {
  const { page } = await start({ files: ['Architecture', 'Electrical'].map((each) => join(dataFolder, `models/ifc2x3/Ifc2x3_Duplex_${each}.ifc`)) });
  // The page is asked before the app may be there, hence the check with typeof. Both models must
  // be loaded and the work done before the search starts.
  await page.waitForFunction(() => typeof halvynApp !== 'undefined' && halvynApp.models.length > 1 && !halvynApp.ST.busy);
  await page.getByRole('tab', { name: 'Check', exact: true }).first().click();
  await page.getByRole('button', { name: 'Clashes', exact: true }).first().click();
  await page.getByRole('button', { name: 'Find clashes' }).click();
  await page.getByText('3 new.').first().waitFor();
  await page.getByRole('button', { name: 'Find fixes' }).click();
  await page.getByRole('button', { name: 'Accept the best' }).click();
  await page.getByRole('button', { name: 'Apply 3 fixes' }).click();
  await page.getByText(/3 of them changed .*Electrical.* No clash is left/).first().waitFor();
  // The list says first whether the architecture is the current model, then how many changes each
  // model holds, in the order they were opened.
  const steps = () => page.evaluate(() => [halvynApp.cur()?.name.includes('Architecture'), ...halvynApp.models.map(({ editor }) => editor.changes.length)]);
  // The three fixes are one step of the electrical model, although the architecture is the current
  // one.
  expect(await steps()).toEqual([true, 2, 1]);
  // An undo works on the current model, so the electrical one is made current first. Its count
  // drops to 0 while the two steps of the architecture stay.
  await page.locator('.model-list, .palette').getByRole('button', { name: /Electrical/ }).first().click();
  await page.keyboard.press('Control+z');
  await expect.poll(steps).toEqual([false, 2, 0]);
});
