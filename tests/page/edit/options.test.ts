/// Alternatives in one model, and holes cut by a solid.

import { expect, test } from 'vitest';
import { draw, emptyHouse } from '../plan/draws';

const pages = process.env.PAGES;

test('a wall belongs to an option, and the views show one option at a time', async () => {
  const app = await draw(await emptyHouse(), { pages });
  const { page, said } = app;
  const wall = async (y: number) => {
    await app.wall([0, y], '3 m');
  };
  await wall(0);
  await page.evaluate(() => halvynApp.commands.execute('options.show'));
  // Fills the dialog's text box and confirms; the set and its option are both named this way.
  const name = async (button: string, text: string) => {
    await page.getByRole('dialog').getByRole('textbox').fill(text);
    await page.getByRole('dialog').getByRole('button', { name: button }).click();
  };
  await page.getByRole('button', { name: 'New set of options' }).click();
  await name('Save', 'Entrance');
  await page.getByRole('button', { name: 'More for the set Entrance' }).click();
  await page.getByRole('menuitem', { name: 'Add an option' }).click();
  await name('Save', 'Wide');
  await page.getByRole('button', { name: 'More for Wide' }).click();
  // From here on, new walls go into Wide. The wall at y = 0 was drawn before and belongs to no
  // option.
  await page.getByRole('menuitem', { name: 'Draw into it' }).click();
  await wall(2000);
  await app.look('options');
  // Both are solid at this point: the wall outside the options, and the one in the option being
  // drawn into.
  expect(await said()).toMatchObject({ walls: 2, solid: 2 });
  // The set offers Option A without the test having added it. Choosing it hides the wall of Wide
  // but does not delete it: still 2 walls, 1 of them solid, and the plan's scene follows.
  await page.getByRole('radio', { name: /Option A/ }).click();
  await expect.poll(said).toMatchObject({ walls: 2, solid: 1 });
  await expect.poll(() => page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.scene.walls.length)).toBe(1);
  // everything is shown, but not all alternatives at once
  await page.evaluate(() => halvynApp.commands.execute('show.all'));
  // Showing everything must not overrule the choice of option, or the count would be 2 again.
  expect(await said()).toMatchObject({ solid: 1 });
  await app.look('options-other');
});

test('a cylinder cuts the wall that it touches', async () => {
  const app = await draw(await emptyHouse(), { pages });
  const { click, to, press, page } = app;
  await app.wall([0, 0], '4 m');
  await page.evaluate(() => halvynApp.commands.execute('cutter.place'));
  await page.getByLabel('Above the floor').fill('800');
  await page.getByLabel('Above the floor').press('Enter');
  await to(2000, 0);
  await app.look('cutter-tool');
  await click(2000, 0);
  await press('Escape');
  // The cut is checked in the model's IFC data, where one opening element must exist, and not by
  // looking at the picture.
  expect(await page.evaluate(() => halvynApp.ST.modelUi!.kit.writer().index.ofType('IFCOPENINGELEMENT').length)).toBe(1);
  await click(2500, 0);
  await app.look('cutter');
});
