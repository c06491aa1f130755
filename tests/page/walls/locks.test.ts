/// Walls locked to grid lines, and dimensions between walls. The folder that PAGES names is tested instead of the
/// last build.

import { expect, test } from 'vitest';
import { draw, emptyHouse } from '../plan/draws';

/**
 * Follows one wall through dimensioning, locking, moving and two refused changes. The dimension
 * between the two walls serves as a second witness: after each step both the wall positions and
 * the measured text must agree. The order matters, since the lock needs a grid line, and the
 * refusals at the end only mean something while the lock holds.
 */
const pages = process.env.PAGES ? { pages: process.env.PAGES } : {};

test('a wall locked to a grid line follows it with its dimension, and can’t be dragged off', async () => {
  const app = await draw(await emptyHouse(), pages);
  const { click, drag, press, page, to, tool } = app;
  const run = (id: string) => page.evaluate((command) => halvynApp.commands.execute(command), id);
  const places = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.map(({ a }) => Math.round(a[0])));
  // Keeps only dimensions that have an annotation and reads the leading number of their text, so
  // "4000" gives 4000.
  const dimensions = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.scene.dims.flatMap(({ anno, text }) => (anno ? [parseInt(text)] : [])));
  await press('w');
  for (const x of [0, 4000]) {
    await click(x, 0);
    await click(x, 4000);
    await press('Escape');
  }
  await press('Escape');
  const [first, second] = await places();

  await run('wall.dimension');
  await click(first, 2000);
  await click(second, 1500);
  await to(2000, 2800);
  await app.look('walls-dimension');
  await click(2000, 2800);
  expect(await dimensions()).toEqual([4000]);
  await press('Escape');
  await press('Escape');

  await tool('Grid');
  await click(4500, -1000);
  await press('Escape');
  await press('Escape');
  const grid = await page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.scene.grids.map(({ tag, a, b, key }) => ({ tag, x: Math.round(a[0]), upright: Math.abs(a[0] - b[0]) < 1, key })));
  // The place of the line is read back, not assumed to be 4500, and all later expectations build
  // on it.
  const line = grid.find(({ upright }) => upright)!;
  await run('wall.align');
  await page.getByRole('checkbox', { name: 'Lock it there' }).check();
  // The line to align to comes first, at y = 5500 beyond the walls' ends at 4000; the wall that
  // moves comes second.
  await click(line.x, 5500);
  await to(second, 3200);
  await app.look('walls-lock');
  await click(second, 3200);
  expect(await places()).toEqual([first, line.x]);
  expect(await dimensions()).toEqual([line.x - first]);
  await press('Escape');
  await press('Escape');

  // Only the grid line is selected, so a wall that moves by 500 mm does so through its lock.
  await page.evaluate((key) => halvynApp.ST.modelUi!.kit.select([key]), line.key);
  await run('modify.move');
  await click(1000, 5000);
  await click(1500, 5000);
  await press('Escape');
  await press('Escape');
  expect(await places()).toEqual([first, line.x + 500]);
  expect(await dimensions()).toEqual([line.x + 500 - first]);

  await click(line.x + 500, 3300);
  await app.look('walls-locked');
  // The wall is pulled 700 mm sideways and has to stay where its line is.
  await drag([line.x + 500, 3300], [line.x + 1200, 3300]);
  expect(await places()).toEqual([first, line.x + 500]);
  await press('Escape');

  // a typed value moves the second wall, and is refused while that one is locked
  await click((first + line.x + 500) / 2, 2800);
  const value = page.getByRole('textbox', { name: 'Measures' });
  await value.fill('3 m');
  await press('Enter');
  expect(await dimensions()).toEqual([line.x + 500 - first]);
  await app.look('walls-dimension-picked');
});
