/*
 * Holds one wall in the first window with the mouse button down and lets the second window try to
 * change that same wall. Both windows are asked for their walls in whole millimetres, and the
 * steps rest on that order: select in both, drag in one, be refused in the other, let go, try
 * again.
 */
import { expect, test } from 'vitest';
import { draw, emptyHouse } from '../plan/draws';
import { joinModel, shareModel } from './joining';

test('a wall that one drags is marked for the other, who can’t drag, change or delete it until it is let go', async () => {
  const anna = await draw(await emptyHouse());
  const { page } = anna;
  await anna.press('w');
  await anna.click(0, 0);
  await anna.to(3000, 10);
  await anna.type('4 m');
  await anna.press('Escape');
  await anna.press('Escape');
  const ben = await joinModel(anna, await shareModel(page, 'Anna Berg'), 'Ben');
  const guest = ben.page;
  // Rounding a tiny negative gives -0, which toEqual tells apart from 0, hence the || 0.
  const ends = (of = guest) => of.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.map(({ a, b }) => [...a, ...b].map((mm) => Math.round(mm) || 0)));
  const [before] = await ends();
  const [x, y] = [before[2], before[3]];

  await anna.click((before[0] + x) / 2, y);
  await expect.poll(() => page.evaluate(() => halvynApp.ST.viewer.selection.size)).toBe(1);
  await ben.click((before[0] + x) / 2, y);
  await expect.poll(() => guest.evaluate(() => halvynApp.ST.viewer.selection.size)).toBe(1);
  await anna.to(x, y);
  await page.mouse.down();
  await anna.to(x + 300, y);
  await anna.to(x + 700, y);
  expect(await page.evaluate(() => !!halvynApp.ST.modelUi!.kit.S.drag)).toBe(true);

  // her colour lies over the wall
  const marked = (of: typeof page) =>
    of.evaluate(() => {
      // The pixel lies a quarter along, at 1000 of a wall from 0 to 4000, away from the middle
      // that both clicked.
      const canvas = document.querySelector<HTMLCanvasElement>('.plan-pane .wj-live-presence')!;
      const { pv, wallsHere: [{ a, b }] } = halvynApp.ST.modelUi!.kit;
      const [px, py] = pv.toScreen([(3 * a[0] + b[0]) / 4, a[1]]);
      return canvas.getContext('2d')!.getImageData(px, py, 1, 1).data[3] > 0;
    });
  const refused = guest.locator('.message-line').getByText('Anna Berg is working on this');
  await expect.poll(() => marked(guest)).toBe(true);
  await guest.screenshot({ path: 'test-results/live-held.png' });
  await ben.drag([x, y], [x + 2000, y]);
  await refused.waitFor();
  expect(await ends()).toEqual([before]);
  await guest.keyboard.press('Delete');
  await refused.waitFor();
  expect(await ends()).toEqual([before]);

  await page.mouse.up();
  await expect.poll(ends).toEqual([[before[0], before[1], x + 700, y]]);
  // Each round of the poll may drag again, but just while the end is still at x + 700; once moved,
  // it is left alone. From 4000 the end goes to 4700, then 5700.
  await expect.poll(async () => {
    // it is let go of a moment after
    if ((await ends())[0][2] === x + 700) await ben.drag([x + 700, y], [x + 1700, y]);
    return ends(page);
  }).toEqual([[before[0], before[1], x + 1700, y]]);
});
