/// A crawl space under a house as somebody puts it there; a wall moves, and the footings follow.

import { expect, test } from 'vitest';
import { site } from './build';

test('a crawl space under the house follows a wall that moves', async () => {
  const app = await site();
  const { page, click, press, pick, look, see, heights } = app;
  await press('w');
  for (const [x, y] of [[0, 0], [9000, 0], [9000, 6000], [0, 6000], [0, 0]]) await click(x, y);
  await press('Escape');
  await press('Escape');
  await see({ x0: -2000, y0: -3000, x1: 11_000, y1: 8000 });
  await pick('Floor');
  await click(4000, 3000);
  await press('Escape');
  // The command is run by its id here, where `pick` would go by its name in the ribbon.
  await page.evaluate(() => halvynApp.commands.execute('foundation.place'));
  await page.getByRole('combobox', { name: 'Kind' }).selectOption('crawl');
  // The pointer moves without a click first, so that the picture shows the state before placing.
  await app.to(4000, 3000);
  await look('foundation-placing');
  await click(4000, 3000);
  await press('Escape');
  await press('Escape');
  const [from, to, count] = await heights('IfcFooting');
  // One footing for each of the four walls, 200 high, with its top 700 below the ground floor.
  expect([from, to, count]).toEqual([-900, -700, 4]);
  const south = () =>
    page.evaluate(() => {
      // The dashed lines hold x and y in turn, so the odd places are the y values and their
      // minimum is the southernmost dashed edge. Symbols without dashed lines count as empty.
      const { kit } = halvynApp.ST.modelUi!;
      return Math.min(...kit.pv.scene.symbols.flatMap(({ dashed = [] }) => dashed.flat().filter((_, i) => i % 2)));
    });
  const before = await south();
  await click(3000, 100);
  const wall = await page.evaluate(() => {
    const { kit } = halvynApp.ST.modelUi!;
    const { a, b } = kit.wallsHere.find(({ id }) => kit.selectedKeys().includes(kit.kb + id))!;
    // The drag takes the wall at the middle of its axis: ends at (0, 0) and (9000, 0) give (4500,
    // 0).
    return [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2] as [number, number];
  });
  await app.drag(wall, [wall[0], wall[1] - 1000]);
  // The wall goes 1000 south, towards smaller y; half of that is enough to show that the footing
  // came along.
  await expect.poll(south).toBeLessThan(before - 500);
  await press('Escape');
  // Two millimetres inside the moved edge, the click meets the footing and not the wall.
  await click(2000, (await south()) + 2);
  await expect.poll(() => page.locator('.properties').getByRole('textbox', { name: 'Footing width' }).count()).toBe(1);
  await page.evaluate(() => {
    const { viewer, model } = halvynApp.ST;
    viewer.vis.isolate([...model!.classOf].flatMap(([id, cls]) => (/Footing/.test(cls) ? [model!.keyBase + id] : [])));
    viewer.view('iso');
  });
  await look('foundation-moved');
});
