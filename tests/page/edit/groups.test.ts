/// A group is placed again, and what changes in one copy changes in the other.

import { expect, test } from 'vitest';
import { draw, emptyHouse } from '../plan/draws';

const pages = process.env.PAGES;

test('a bath of walls and a door is grouped, placed again and changed once for both', async () => {
  const app = await draw(await emptyHouse(), { pages });
  const { click, to, type, press, page, said } = app;
  // Two walls at a right angle: 4 m along x, then 3 m up from its end, with a door in the first.
  await press('w');
  await click(0, 0);
  await to(3000, 0);
  await type('4 m');
  await to(4000, 1500);
  await type('3 m');
  await press('Escape');
  await press('Escape');
  await press('d');
  await click(2000, 20);
  await press('Escape');
  // Just the two walls are selected, by position. The door still belongs to the group: the placed
  // copy brings a second one.
  const walls = () => page.evaluate(() => halvynApp.select(halvynApp.ST.modelUi!.kit.wallsHere.slice(0, 2).map(({ id }) => halvynApp.ST.modelUi!.kit.kb + id)));
  await walls();
  await page.evaluate(() => halvynApp.commands.execute('group.make'));
  await press('Shift');
  await page.getByRole('button', { name: 'Place again' }).first().click();
  await to(6000, 1000);
  await app.look('group-place');
  await click(6000, 1000);
  await press('Escape');
  expect(await said()).toMatchObject({ walls: 4, openings: ['D1', 'D2'] });

  // The opening at position 1 is the door of the copy, so the new width has to travel back to the
  // first door as well.
  await page.evaluate(() => halvynApp.select([halvynApp.ST.modelUi!.kit.kb + halvynApp.ST.modelUi!.kit.S.data!.openings[1].id]));
  await page.getByRole('textbox', { name: 'Width' }).first().fill('1100');
  await page.getByRole('textbox', { name: 'Width' }).first().press('Enter');
  await press('Shift');
  const widths = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.S.data!.openings.map(({ width }) => Math.round(width)));
  expect(await widths()).toEqual([1100, 1100]);
  await walls();
  await app.look('group');
  await press('Control+z');
  // Neither door may keep 1100, so a single undo has to take back the change in both copies.
  expect(await widths()).not.toContain(1100);
});
