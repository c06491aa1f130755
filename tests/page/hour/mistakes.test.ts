/// What newcomers do wrong. Each time they hear what happened and what to do, and nothing is lost.

import { expect, test } from 'vitest';
import { start } from './start';

const elements = () => halvynApp.ST.model!.types.reduce((sum, { count }) => sum + count, 0);

test('a wall of no length, a level with a house on it, and closing without saving', async () => {
  const { page } = await start({ path: '?sample=house' });
  const plan = page.getByRole('application', { name: 'Plan' });
  await plan.waitFor();
  const status = (text: string | RegExp) => page.getByRole('status').filter({ hasText: text }).first();
  const before = await page.evaluate(elements);

  // two clicks on one place draw nothing, and the tool goes on
  const { x, y } = (await plan.boundingBox())!;
  await page.keyboard.press('w');
  await page.mouse.click(x + 60, y + 60);
  await page.mouse.click(x + 60, y + 60);
  await page.keyboard.type('0');
  await page.keyboard.press('Enter');
  await status('Type a length').waitFor();
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  expect(await page.evaluate(elements)).toBe(before);

  // a level with a house on it stays
  await page.getByRole('tab', { name: 'Levels', exact: true }).first().click();
  await page.getByRole('button', { name: 'Delete', exact: true }).first().click();
  await status('Ground floor still holds 38 elements').waitFor();
  expect(await page.evaluate(elements)).toBe(before);

  // an edit, then closing: the question has three answers, and "Go on editing" keeps all
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Delete');
  await expect.poll(() => page.evaluate(elements)).toBeLessThan(before);
  await page.keyboard.press('Control+z');
  await expect.poll(() => page.evaluate(elements)).toBe(before);
  await page.keyboard.press('Control+y');
  await page.getByRole('tab', { name: 'File', exact: true }).click();
  await page.getByRole('button', { name: 'Close model' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Go on editing' }).click();
  await plan.waitFor();
  await page.keyboard.press('Control+z');
  await expect.poll(() => page.evaluate(elements)).toBe(before);
});
