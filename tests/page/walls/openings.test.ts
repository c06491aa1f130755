/// Doors and windows: turned by their picture, standing out from the wall, shaded, and following a style. The folder
/// that PAGES names is tested instead of the last build.

import { expect, test } from 'vitest';
import { draw, emptyHouse } from '../plan/draws';

/**
 * Changes two windows in one wall through the properties panel and the style dialog. The first
 * window is turned, made a bay and given a canopy, then saved as a style that the second one takes
 * over. From then on only the style is edited, and both openings must show the new values.
 * Openings are selected by their place in the model's list, so the order in which they were drawn
 * counts.
 */
const pages = process.env.PAGES ? { pages: process.env.PAGES } : {};

test('a window becomes a bay with a canopy, and another one follows its style', async () => {
  const app = await draw(await emptyHouse(), pages);
  const { click, press, page, tool } = app;
  // Joins face and hand into one text, so that a turn in either of them shows as a change.
  const openings = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.S.data!.openings.map(({ width, face, hand, project, shade, style }) => ({ width, turn: `${face} ${hand}`, project: project?.kind, shade: shade?.kind, style: !!style })));
  const choose = async (name: string, label: string) => {
    await page.getByRole('combobox', { name, exact: true }).selectOption({ label });
    await press('Escape');
  };
  await press('w');
  await click(0, 0);
  await click(7000, 0);
  await press('Escape');
  await press('Escape');
  await tool('Window');
  await click(1500, 60);
  await click(5000, 60);
  await press('Escape');
  await press('Escape');
  // Selects by key, the model's base plus the opening's id, without depending on where the window
  // is on the screen.
  const select = (i: number) => page.evaluate((at) => {
    const { kit } = halvynApp.ST.modelUi!;
    kit.select([kit.kb + kit.S.data!.openings[at].id]);
  }, i);

  await select(0);
  const before = (await openings())[0].turn;
  // Zones that aren't pressed stand for the other ways to turn the window, so a click on any one
  // must change it. The locator is looked up anew at each use.
  const zones = page.locator('.opening-picture [aria-pressed="false"]');
  await zones.first().hover();
  await app.look('walls-turn');
  await zones.first().click();
  await expect.poll(async () => (await openings())[0].turn).not.toBe(before);

  const sections = page.locator('.properties');
  await sections.getByText('Projecting window', { exact: true }).first().click();
  await choose('Projecting window', 'Bay');
  await select(0);
  await sections.getByText('Sunshade', { exact: true }).first().click();
  await choose('Sunshade', 'Canopy');
  expect((await openings())[0]).toMatchObject({ project: 'bay', shade: 'canopy' });
  await select(0);
  await app.look('walls-bay');

  await sections.getByText('Style', { exact: true }).first().click();
  await page.getByRole('button', { name: 'Save as a style' }).click();
  await page.getByRole('dialog').getByLabel('Name').fill('Street side');
  // The exact name leaves out "Save as a style".
  await page.getByRole('button', { name: 'Save', exact: true }).last().click();
  await select(1);
  await choose('Follows', 'Street side');
  await select(1);
  await page.getByRole('button', { name: 'Door and window styles' }).click();
  const field = page.getByRole('dialog').getByRole('textbox', { name: 'Width', exact: true });
  await field.fill('1.4 m');
  // Leaving the field hands over its value.
  await field.press('Tab');
  // Neither window was edited here, so 1400 for both can only come through the style.
  await expect.poll(async () => (await openings()).map(({ width, style }) => [width, style])).toEqual([[1400, true], [1400, true]]);
  const bars = page.getByRole('textbox', { name: 'Bars across' }).last();
  await bars.fill('2');
  await bars.press('Tab');
  await expect.poll(() => page.evaluate(() => halvynApp.ST.modelUi!.kit.S.data!.openings.map(({ detail }) => detail?.barsAcross))).toEqual([2, 2]);
  await app.look('walls-styles');
});
