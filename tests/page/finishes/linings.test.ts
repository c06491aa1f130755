/// Rooms drawn, joined and lined as a person does it. A lined wall keeps its door open.

import { expect, test } from 'vitest';
import { site } from '../building/build';

// The numbers of rooms and walls are followed through each step, and every step starts from the
// result of the one before.
test('rooms are drawn with their walls, lined, and joined', async () => {
  const app = await site();
  const { page, click, press, look, see, to, tool } = app;
  const run = (id: string) => page.evaluate((each) => void halvynApp.commands.execute(each), id);
  const rooms = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.S.data!.derived.spaces.length);
  const walls = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.length);
  await see({ x0: -1000, y0: -1000, x1: 9000, y1: 5000 });
  await run('room.draw');
  // The second room begins 100 beside the first, which leaves space for a shared wall. Two rooms
  // of four walls less the shared one make seven.
  for (const [x, y] of [[0, 0], [4000, 3500], [4100, 0], [8000, 3500]]) await click(x, y);
  await press('Escape');
  expect([await rooms(), await walls()]).toEqual([2, 7]);

  await tool('Door');
  await click(2000, -50);
  await press('Escape');
  await press('Escape');
  await run('room.line');
  await to(2000, 2000);
  await look('lining-placing');
  await click(2000, 2000);
  await press('Escape');
  // The lining adds a wall on each of the room's four sides: 7 + 4 = 11.
  expect(await walls()).toBe(11);
  const holes = () =>
    page.evaluate(() => {
      const w = halvynApp.ST.modelUi!.kit.writer();
      return w.index.ofType('IFCOPENINGELEMENT').length;
    });
  // One hole is in the wall and one in its lining, so the door isn't covered.
  expect(await holes()).toBe(2);
  await see({ x0: 800, y0: -400, x1: 3200, y1: 900 });
  await look('lining-door');
  await see({ x0: -1000, y0: -1000, x1: 9000, y1: 5000 });

  // The lining is taken back first, so joining starts from seven walls and leaves six around one
  // room.
  await press('Control+z');
  await run('room.join');
  await click(2000, 2000);
  await to(6000, 2000);
  await look('rooms-joining');
  await click(6000, 2000);
  await press('Escape');
  expect([await rooms(), await walls()]).toEqual([1, 6]);

  await run('wall.half');
  // Three points make two half walls that meet at (4000, 2000).
  for (const [x, y] of [[4000, 100], [4000, 2000], [6000, 2000]]) await click(x, y);
  await press('Escape');
  await press('Escape');
  const halves = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.flatMap(({ half, height }) => (half ? [[half.cap, half.bounds, height]] : [])));
  // Half walls have a cap but don't bound a room, so the number of rooms stays 1.
  expect([await halves(), await rooms()]).toEqual([[[true, false, 1000], [true, false, 1000]], 1]);
  // The coverings are the two caps, 40 thick on walls of 1000.
  await expect.poll(() => app.heights('IfcCovering')).toEqual([1000, 1040, 2]);
  await click(4000, 1200);
  await look('half-wall');
  await page.getByRole('checkbox', { name: 'Cap', exact: true }).last().click();
  // One click on the box takes the cap from both halves.
  await page.waitForFunction(() => halvynApp.ST.modelUi!.kit.wallsHere.filter(({ half }) => half && !half.cap).length === 2);
  await expect.poll(async () => (await app.heights('IfcCovering'))[2]).toBe(0);
});
