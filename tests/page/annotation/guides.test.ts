/// Guides help to build: a wall begins where two cross, and the elevation that looks along one shows it upright.

import { expect, test } from 'vitest';
import { draw, emptyHouse } from '../plan/draws';

// Draws a house with a window, lays one guide parallel to the west wall and one level guide, and
// starts a wall near their crossing. The same model is then opened in the south elevation, where
// the window is dragged until its side and later its head stop at a guide. Positions are compared
// as numbers from the model, each worked out from the axis of the west wall.
test('a wall begins at the crossing of two guides, and in the elevation a window stops at one', async () => {
  const { page, click, press, look, run, idle } = await draw(await emptyHouse());
  const option = (id: string) => page.getByRole('group', { name: 'Options' }).locator(`[data-option="${id}"]`);
  const done = async () => {
    for (let i = 0; i < 3; i++) await press('Escape');
  };
  await page.evaluate(() => {
    halvynApp.stage.show('plan');
    halvynApp.ST.modelUi!.kit.pv.fit({ x0: -1000, y0: -1500, x1: 9000, y1: 6000 });
  });
  await run('wall.draw');
  for (const [x, y] of [[0, 0], [8000, 0], [8000, 5000], [0, 5000], [0, 0]]) await click(x, y);
  await done();
  await run('window.place');
  await click(5000, 0);
  await done();

  await run('drafting.guide');
  await option('way').locator('select').selectOption('parallel');
  await option('scope').locator('select').selectOption('model');
  await option('dist').locator('input').fill('600');
  await option('dist').locator('input').press('Enter');
  await click(0, 2500);
  await click(900, 2500);
  await option('way').locator('select').selectOption('level');
  await click(4000, 1800);
  await done();
  const walls = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.map(({ a, b }) => [...a, ...b].map(Math.round)));
  // The fourth wall drawn runs from 0, 5000 to 0, 0, so the first number of its start is the x of
  // the west axis.
  const [, , , [west]] = await walls();
  const crossing = west + 600;
  await run('wall.draw');
  // Both clicks miss the guide by 25, and the first misses the level one by 25 as well; the wall
  // has to be pulled onto them.
  await click(crossing + 25, 1825);
  await click(crossing + 25, 3500);
  await done();
  // its face stands on the guide, its axis half its thickness beside it
  await expect.poll(async () => (await walls())[4]).toEqual([crossing + 100, 1800, crossing + 100, 3500]);
  await look('guides-plan');

  await page.evaluate(() => halvynApp.ST.openViews!.openByKey('elevation:south'));
  await page.getByRole('toolbar', { name: 'Draw in this view' }).waitFor();
  await idle();
  // The mouse needs places on the page, so the canvas of the elevation converts the point and its
  // own corner is added.
  const at = (x: number, y: number) =>
    page.evaluate(([px, py]) => {
      const canvas = halvynApp.ST.drawing!.canvas!;
      const { left, top } = canvas.element.getBoundingClientRect();
      const [sx, sy] = canvas.toScreen([px, py]);
      return [left + sx, top + sy] as const;
    }, [x, y] as const);
  await page.mouse.move(...(await at(5000, 1500)));
  await page.mouse.down();
  // The pointer goes 20 past the place where the side of the window meets the guide. The offset
  // still comes out as 600, the distance of the guide.
  await page.mouse.move(...(await at(crossing + 520, 1500)), { steps: 8 });
  await look('guides-elevation');
  await page.mouse.up();
  await expect.poll(() => page.evaluate(() => halvynApp.ST.modelUi!.kit.S.data!.openings.map(({ offset }) => Math.round(offset)))).toEqual([crossing - west]);

  // a level line laid here stays with this view, and the window's head stops at it
  await run('drafting.guide');
  await page.mouse.click(...(await at(4000, 2400)));
  await press('Escape');
  await page.mouse.move(...(await at(crossing + 500, 1500)));
  await page.mouse.down();
  await page.mouse.move(...(await at(crossing + 500, 1780)), { steps: 8 });
  await page.mouse.up();
  const lines = () => page.evaluate(() => halvynApp.ST.drawing!.lines!().ys);
  await expect.poll(() => page.evaluate(() => halvynApp.ST.modelUi!.kit.S.data!.openings.map(({ sill, height }) => sill + height))).toEqual([2400]);
  await expect.poll(lines).toEqual([2400]);
  // One undo for the window and one for the level line, after which the view has no level lines
  // left.
  await press('Control+z');
  await press('Control+z');
  expect(await lines()).toEqual([]);
});
