/// The modify tools, by pointer and by typed values.

import { expect, test } from 'vitest';
import { draw, emptyHouse } from '../plan/draws';

const pages = process.env.PAGES;

test('a wall with a door is arrayed round a point, then mirrored: one undo step each', async () => {
  const app = await draw(await emptyHouse(), { pages });
  const { click, to, press, page, said } = app;
  await app.wall([1500, 0], '3 m');
  await press('d');
  await click(3000, 60);
  await press('Escape');
  // The array and the mirroring are each held to one entry in this list, however many elements
  // they make.
  const steps = () => page.evaluate(() => halvynApp.ST.editor!.changes.length);
  const before = await steps();

  // The wall is picked at x = 2000, away from its door at 3000.
  await click(2000, 60);
  await page.evaluate(() => halvynApp.commands.execute('modify.array'));
  await page.getByLabel('Shape').selectOption('radial');
  await page.getByLabel('Items').fill('6');
  await page.getByLabel('Items').press('Enter');
  await to(0, 0);
  await app.look('modify-array');
  await click(0, 0);
  expect(await steps()).toBe(before + 1);
  // Six items include the wall that was there, so there are 6 walls and not 7. Walls and doors
  // each count as a solid: 6 + 6 = 12.
  expect(await said()).toMatchObject({ walls: 6, openings: ['D1', 'D2', 'D3', 'D4', 'D5', 'D6'], solid: 12 });

  // all of them, mirrored in a line that is clicked; what was picked stays
  await press('Escape');
  await page.evaluate(() => halvynApp.select(halvynApp.ST.modelUi!.kit.wallsHere.map(({ id }) => halvynApp.ST.modelUi!.kit.kb + id)));
  await page.evaluate(() => halvynApp.commands.execute('modify.mirror'));
  // Two clicks give the upright line x = 6000. The picked walls stay and their mirror images join
  // them, with their doors: 12 walls and 24 solids.
  await click(6000, -2000);
  await to(6000, 2000);
  await app.look('modify-mirror');
  await click(6000, 2000);
  expect(await steps()).toBe(before + 2);
  const all = await said();
  expect(all).toMatchObject({ walls: 12, solid: 24 });
  await press('Control+z');
  expect(await said()).toMatchObject({ walls: 6, solid: 12 });
  await press('Control+z');
  expect(await said()).toMatchObject({ walls: 1, openings: ['D1'], solid: 2 });
  await press('Control+y');
  await press('Control+y');
  // Redo is compared with the whole earlier answer, so names and counts must all return and not
  // just the number of walls.
  expect(await said()).toEqual(all);
});

test('moving by a typed length and turning by a typed angle, in the plan and in 3D', async () => {
  const app = await draw(await emptyHouse(), { pages });
  const { click, to, type, press, page } = app;
  await app.wall([0, 0], '4 m');
  // `|| 0` turns a rounded -0 into 0, because `toEqual` tells the two apart.
  const ends = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.map(({ a, b }) => [...a, ...b].map((mm) => Math.round(mm) || 0)));
  // The wall's y is read back and not taken to be the clicked 0; later points and results are
  // reckoned from it.
  const [[, y]] = await ends();

  // with nothing picked, the first click picks
  await page.evaluate(() => halvynApp.commands.execute('modify.move'));
  // The first click picks the wall, the second sets the point to move from. The pointer then shows
  // the way up, and the typed 1500 overrules its distance of 900.
  await click(2000, y);
  await click(2000, y);
  await to(2000, y + 900);
  await app.look('modify-move');
  await type('1500');
  expect(await ends()).toEqual([[0, y + 1500, 4000, y + 1500]]);
  await press('Escape');

  await page.evaluate(() => halvynApp.commands.execute('modify.rotate'));
  await click(0, y + 1500);
  await to(3000, 3000);
  // The turn is about the wall's start, which therefore stays, while its end goes from (4000, y +
  // 1500) to (0, y + 5500).
  await type('90');
  expect(await ends()).toEqual([[0, y + 1500, 0, y + 5500]]);
  await press('Escape');

  // in 3D, a click on the floor is a point as well
  await page.evaluate(() => halvynApp.commands.execute('modify.copy'));
  const floor = (px: number, py: number) =>
    page.evaluate(([x, z]) => {
      const { viewer } = halvynApp.ST;
      const p = viewer.project([x / 1000, 0, -z / 1000]);
      return [p!.x, p!.y] as const;
    }, [px, py] as const);
  await page.evaluate(() => halvynApp.ST.viewer.view('top'));
  await page.mouse.click(...(await floor(500, 1000)));
  await page.mouse.move(...(await floor(1500, 2000)), { steps: 3 });
  await app.look('modify-3d');
  // From x = 500 to 1500 the copy shifts by 1000. The points pass through screen pixels, so the
  // copy is allowed 100 mm of error, while the wall it came from must not move at all.
  await page.mouse.click(...(await floor(1500, 1000)));
  await press('Escape');
  const [first, second] = await ends();
  expect(first).toEqual([0, y + 1500, 0, y + 5500]);
  expect(Math.abs(second[0] - 1000)).toBeLessThan(100);
});

test('in a plan that is turned on the page, "left" is the left of the page', async () => {
  const app = await draw(await emptyHouse(), { pages });
  const { press, page } = app;
  for (const [x, y] of [[0, 0], [500, 2000]]) {
    await app.wall([x, y], '2 m');
  }
  const ends = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.map(({ a, b }) => [...a, ...b].map((mm) => Math.round(mm) || 0)));
  const [first, second] = await ends();
  await page.evaluate(() => {
    const { kit } = halvynApp.ST.modelUi!;
    // With this turn, larger y lies further left on the page. The second wall is already leftmost
    // and stays; the first takes over its y values and keeps its own x values.
    kit.pv.turn = 90; // the plan's up points to the left
    halvynApp.select(kit.wallsHere.map(({ id }) => kit.kb + id));
  });
  await page.evaluate(() => halvynApp.commands.execute('modify.align'));
  await press('Enter');
  expect(await ends()).toEqual([[first[0], second[1], first[2], second[3]], second]);
});
