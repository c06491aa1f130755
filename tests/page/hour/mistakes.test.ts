/// What newcomers do wrong. Each time they hear what happened and what to do, and nothing is lost.

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { command } from '../harness';
import { newBuilding, stackLevels } from '../../../bim/write/new-building';
import { start } from './start';

/**
 * Runs inside the page, and needs an open model there.
 */
const elements = () => halvynApp.ST.model!.types.reduce((sum, { count }) => sum + count, 0);

test('a wall of no length, a level with a house on it, and closing without saving', async () => {
  const { page } = await start({ path: '?sample=house' });
  const plan = page.getByRole('application', { name: 'Plan' });
  await plan.waitFor();
  const status = (text: string | RegExp) => page.getByRole('status').filter({ hasText: text }).first();
  // The count that the mistakes below must leave as it is, and that undo must come back to.
  const before = await page.evaluate(elements);

  // two clicks on one place draw nothing, and the tool goes on
  const { x, y } = (await plan.boundingBox())!;
  await page.keyboard.press('w');
  await page.mouse.click(x + 60, y + 60);
  // The same point again would make a wall of no length. The tool stays in hand with its first
  // point, so the 0 typed next is taken as a length and refused too.
  await page.mouse.click(x + 60, y + 60);
  await page.keyboard.type('0');
  await page.keyboard.press('Enter');
  await status('Type a length').waitFor();
  await page.keyboard.press('Escape');
  // Two presses: there is a typed entry or begun wall to drop as well as the tool.
  await page.keyboard.press('Escape');
  await expect.poll(() => page.evaluate(elements)).toBe(before);

  // a level with a house on it stays
  await page.getByRole('tab', { name: 'Levels', exact: true }).first().click();
  await page.getByRole('button', { name: 'Delete level' }).first().click();
  // The message gives the number of elements, so the newcomer learns why the level stays. The
  // count after it shows that nothing went with the attempt.
  await status('Ground floor still holds 38 elements').waitFor();
  expect(await page.evaluate(elements)).toBe(before);

  // an edit, then closing: the question has three answers, and "Go on editing" keeps all
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Delete');
  await expect.poll(() => page.evaluate(elements)).toBeLessThan(before);
  await page.keyboard.press('Control+z');
  await expect.poll(() => page.evaluate(elements)).toBe(before);
  // Redo puts the deletion back. Without it the model would be as it was opened when Close model
  // is chosen.
  await page.keyboard.press('Control+y');
  await page.getByRole('tab', { name: 'File', exact: true }).click();
  await command(page, 'Close model');
  await page.getByRole('dialog').getByRole('button', { name: 'Go on editing' }).click();
  await plan.waitFor();
  // The edit is still there to be undone, so going on has kept both the model and its history.
  await page.keyboard.press('Control+z');
  await expect.poll(() => page.evaluate(elements)).toBe(before);
});

test('a file without a unit is asked about, and one that was cut off says so', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'hour-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  // Two levels are written, and the same two must be counted as storeys once the unit has been
  // chosen.
  const whole = newBuilding({ name: 'Mill', levels: stackLevels(2, 3000, (at) => `Level ${at}`) });
  const [unit, cut] = [join(folder, 'unit.ifc'), join(folder, 'cut.ifc')];
  // Takes out the one line that declares the unit of length and leaves the rest of the file as it
  // was, so the unit is all that has to be asked for.
  await writeFile(unit, whole.replace(/^#\d+=IFCSIUNIT\(\*,\.LENGTHUNIT\..*\n/m, ''));
  // A STEP file closes its header and its data with the same word. The last one ends the data, so
  // the cut keeps the whole header and the elements and loses just the ending.
  await writeFile(cut, whole.slice(0, whole.lastIndexOf('ENDSEC;')));

  const first = await start({ files: [unit] });
  const question = first.page.getByRole('dialog', { name: 'Which unit are the lengths in?' });
  // Forced, because the radio button itself may be covered by what is drawn in its place.
  await question.getByRole('radio', { name: /^Millimetres/ }).check({ force: true });
  await question.getByRole('button', { name: 'Open' }).click();
  await first.page.getByRole('tree', { name: 'Model' }).getByRole('treeitem', { name: /^Level 1/ }).waitFor();
  expect(await first.page.evaluate(() => halvynApp.ST.model!.storeys.length)).toBe(2);

  const second = await start({ files: [cut] });
  // A file cut short is opened all the same, with a message and a button that leads to its
  // problems.
  await second.page.getByRole('status').filter({ hasText: 'cut.ifc ends too early' }).first().waitFor();
  await second.page.getByRole('button', { name: /problem/ }).first().waitFor();
});

test('a window with unsaved work asks before it closes', async () => {
  const { page } = await start({ path: '?sample=house' });
  await page.getByRole('application', { name: 'Plan' }).waitFor();
  await page.getByRole('tree', { name: 'Model' }).getByRole('treeitem', { name: /^Upper floor/ }).click();
  await page.keyboard.press('Delete');
  await page.getByRole('status').filter({ hasText: '24 elements deleted' }).first().waitFor();
  // With runBeforeUnload the close doesn't wait for the page to be gone, it merely lets the page
  // ask. The dialog is awaited alongside so that the question can't slip by.
  const [question] = await Promise.all([page.waitForEvent('dialog'), page.close({ runBeforeUnload: true })]);
  expect(question.type()).toBe('beforeunload');
  // Dismissing means staying, so the page is still there to undo the deletion.
  await question.dismiss();
  await page.keyboard.press('Control+z');
  // The 38 elements of the ground floor and the 24 deleted here make 62, so a count above 60 shows
  // that the upper floor is back.
  await expect.poll(() => page.evaluate(elements)).toBeGreaterThan(60);
});
