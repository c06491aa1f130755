/// A house's walls and a look at them without a mouse.

import { expect, test } from 'vitest';
import { start } from './start';

/**
 * This function runs inside the page, so it can't use anything from the test around it. Without a
 * model, or without walls in it, the count is 0.
 */
const walls = () => halvynApp.ST.model?.types.find(({ name }) => name === 'IfcWall')?.count ?? 0;

test('a building is begun, drawn, picked and turned by keyboard alone', async () => {
  const { page } = await start();
  const { keyboard } = page;
  const press = async (key: string, times: number) => {
    for (let n = 0; n < times; n++) await keyboard.press(key);
  };
  await page.getByRole('button', { name: 'New building' }).focus();
  await keyboard.press('Enter');
  await page.getByRole('dialog').waitFor();
  await keyboard.press('Enter'); // Create
  const plan = page.getByRole('application', { name: 'Plan' });
  await plan.waitFor();

  // the tool is found by typing
  await plan.focus();
  await keyboard.press('Control+k');
  await keyboard.type('wall');
  await keyboard.press('Enter');
  await press('ArrowLeft', 8);
  await keyboard.press('Enter');
  // Twenty steps from the starting point to the end of the first wall. The tool then goes on from
  // that end.
  await press('ArrowRight', 20);
  await keyboard.press('Enter');
  await expect.poll(() => page.evaluate(walls)).toBe(1);
  await press('ArrowDown', 10);
  // The arrows above give the direction and the typed length says how far, so the second wall
  // doesn't depend on the size of a step.
  await keyboard.type('3 m');
  await keyboard.press('Enter');
  await expect.poll(() => page.evaluate(walls)).toBe(2);
  await press('Escape', 2);

  // back onto the first wall, and pick it
  const selection = () => page.evaluate(() => halvynApp.ST.viewer.selection.size);
  await plan.focus();
  await press('ArrowUp', 10);
  // Ten up take back the ten down, and four left of the twenty right aim at a place between the
  // wall's ends, away from the corner.
  await press('ArrowLeft', 4);
  // Creeps downwards and tries Enter after each two small steps until something is picked. After
  // twenty tries it gives up, and the check below finds 0 instead of 1.
  for (let n = 0; n < 20 && !(await selection()); n++) {
    await press('Shift+ArrowDown', 2);
    await keyboard.press('Enter');
  }
  expect(await selection()).toBe(1);

  const from = () => page.evaluate(() => halvynApp.ST.viewer.camera.position.toArray().map((v) => v.toFixed(2)).join());
  await page.evaluate(() => halvynApp.ST.viewer.canvas.focus());
  let last = await from();
  for (const key of ['ArrowLeft', 'ArrowUp', 'Shift+ArrowRight', '+', '-']) {
    await keyboard.press(key);
    // Each key is measured against where the one before left the camera, so every one of the five
    // has to move it by itself.
    await expect.poll(from, { message: key }).not.toBe(last);
    last = await from();
  }
});
