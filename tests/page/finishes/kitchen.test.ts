/// A kitchen gets one top over its cabinets; when one of them goes, the top is shorter.

import { expect, test } from 'vitest';
import { site } from '../building/build';

// The top is never sized by hand: it gets its length from the cabinets, first when it is placed
// and again when one of them is deleted or comes back.
test('a countertop follows the cabinets under it', async () => {
  const { page, click, press, tool, pick, look, see, heights, to } = await site();
  await tool('Wall');
  for (const [x, y] of [[0, 0], [5000, 0], [5000, 4000], [0, 4000], [0, 0]] as const) await click(x, y);
  await press('Escape');
  await press('Escape');
  await see({ x0: -1000, y0: -1000, x1: 6000, y1: 5000 });
  await pick('Library');
  await page.getByRole('searchbox', { name: 'Search the library' }).fill('cabinet');
  await page.locator('.library').getByRole('button', { name: 'Cabinet without top', exact: true }).click();
  for (const x of [1000, 1650, 2300]) await click(x, 500);
  await press('Escape');
  await press('Escape');
  const widths = () =>
    page.evaluate(() => {
      const { kit } = halvynApp.ST.modelUi!;
      const w = kit.writer();
      // The cabinets are furniture too, so the top is told from them by its ObjectType.
      const top = w.index.ofType('IFCFURNITURE').find((id) => w.read.str(w.read.a(id, 'ObjectType')) === 'Countertop');
      // The coordinates lie in one row as x, y, z, and every third one is an x. Without a top the
      // list is empty and the result is -Infinity, which equals no expected width.
      const xs = top === undefined ? [] : w.trianglesOf(top).filter((_, i) => i % 3 === 0);
      return Math.round(Math.max(...xs) - Math.min(...xs));
    });
  await page.evaluate(() => halvynApp.commands.execute('countertop.place'));
  await to(1650, 450);
  await look('countertop-placing');
  await click(1650, 450);
  await press('Escape');
  await press('Escape');
  // Three cabinets of 600 side by side make 1800, although the clicks were 650 apart.
  expect(await widths()).toBe(1800);
  expect((await heights('IfcFurniture')).slice(0, 2)).toEqual([0, 900]);
  await page.evaluate(() => halvynApp.ST.viewer.view('iso'));
  await look('countertop-there');
  await page.evaluate(() => {
    const { kit } = halvynApp.ST.modelUi!;
    // Selection works with keys, which are the ids of the model raised by kb.
    halvynApp.select([kit.kb + Math.max(...kit.writer().placements().map(({ id }) => id))]);
  });
  await press('Delete');
  await expect.poll(widths).toBe(1200);
  await press('Control+z');
  // One undo brings back the cabinet and the length of the top.
  await expect.poll(widths).toBe(1800);
});
