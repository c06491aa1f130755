/// Openings, niches and corners of walls, changed by hand in the plan.

import { expect, test } from 'vitest';
import { draw, emptyHouse } from '../plan/draws';

// Draws a closed room of four walls in an empty house, then cuts it and restyles a corner,
// checking the model after each change. Counts come from the IFC file itself, while picks and
// joins come from the plan's own state. The steps build on each other: both deletions need the
// cuts made before them, and the corner is taken from the second wall as drawn.
test('an opening with an arch and a lintel, a niche, and a corner that one wall runs through', async () => {
  const app = await draw(await emptyHouse(), { pages: process.env.PAGES });
  const { click, to, type, press, tool, page } = app;
  const count = (type: string) => page.evaluate((each) => {
    const { ifc } = halvynApp.cur()!;
    return ifc.api.file(ifc.mid).ofType(each).length;
  }, type);
  const picked = () => page.evaluate(() => halvynApp.ST.modelUi!.pickedElements().ext.map(({ it }) => it.kind));
  await press('w');
  await click(0, 0);
  // The pointer gives the direction and the typed length the distance, so 5 m towards (3000, 30)
  // ends near x = 5000.
  await to(3000, 30);
  await type('5 m');
  await to(5030, 2000);
  await type('4 m');
  await to(2000, 4030);
  await type('5 m');
  await click(20, 20);
  await press('Escape');

  await tool('Wall opening');
  await page.locator('[data-mp-whhead]').selectOption('arch');
  await page.locator('[data-mp-whlintel]').selectOption('yes');
  await to(2000, 60);
  await app.look('walls-hole');
  await click(2000, 60);
  expect([await count('IFCOPENINGELEMENT'), await count('IFCBEAM')]).toEqual([1, 1]);
  await press('Escape');
  await tool('Niche');
  await click(4900, 2000);
  expect(await count('IFCOPENINGELEMENT')).toBe(2);
  await press('Escape');

  await click(4880, 2000);
  expect(await picked()).toEqual(['niche']);
  await app.look('walls-niche');
  await press('Delete');
  await click(2000, 100);
  expect(await picked()).toEqual(['hole']);
  await app.look('walls-opening');
  await press('Delete');
  // The lintel is a beam of its own and has to go with its opening.
  expect([await count('IFCOPENINGELEMENT'), await count('IFCBEAM')]).toEqual([0, 0]);

  await page.evaluate(() => halvynApp.commands.execute('wall.corner'));
  const corner = await page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere[1].a);
  await click(...corner);
  await app.look('walls-corner');
  const styles = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.flatMap(({ joins = [] }) => joins.map(({ style }) => style)).sort());
  // Four walls with two ends each make eight joins; the command changes the two that meet here.
  expect(await styles()).toEqual(['butt', 'butt', ...Array(6).fill('mitre')]);
  await press('Control+z');
  expect(await styles()).toEqual(Array(8).fill('mitre'));
});
