/// Carrying properties over, and drawing another element like a picked one.

import { expect, test } from 'vitest';
import { draw, emptyHouse } from '../plan/draws';

const pages = process.env.PAGES;

test('a wall’s type goes onto a box of walls; the next one drawn is like it', async () => {
  const app = await draw(await emptyHouse(), { pages });
  const { click, to, type, press, page } = app;
  // The walls are later addressed by this order: 0 at y = 0, 1 at 2000, 2 at 4000.
  for (const y of [0, 2000, 4000]) {
    await app.wall([0, y], '3 m');
  }
  const types = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.map(({ typeKey }) => typeKey));
  const [usual] = await types();
  await click(1500, 4050);
  await page.getByLabel('Type', { exact: true }).first().selectOption({ index: 3 });
  await app.idle();
  const other = (await types())[2];
  // If the chosen entry were the usual type, the steps after this would pass without proving
  // anything.
  expect(other).not.toBe(usual);

  await page.evaluate(() => halvynApp.commands.execute('edit.match-props'));
  // The box runs from (4000, -1000) to (-500, 2500). It holds the walls at 0 and 2000 and stops
  // short of the one at 4000, whose type is being carried over.
  await to(4000, -1000);
  await page.mouse.down();
  await to(1000, 1000);
  await to(-500, 2500);
  await app.look('match-box');
  await page.mouse.up();
  await app.idle();
  expect(await types()).toEqual([other, other, other]);
  await press('Control+z');
  // One undo resets both walls, while the third keeps the type it got in an earlier step.
  expect(await types()).toEqual([usual, usual, other]);
  await press('Escape');

  await click(1500, 4050);
  await page.evaluate(() => halvynApp.commands.execute('edit.create-similar'));
  await app.look('similar');
  await click(0, 7000);
  await to(2000, 7000);
  await type('3 m');
  expect((await types())[3]).toBe(other);
});
