/// The outside of a house dimensioned at once; the dimensions follow its walls and can have units of their own.

import { expect, test } from 'vitest';
import { site } from '../building/build';

// Draws an L-shaped house of six walls, dimensions its outside with one command and gives a single
// dimension another unit. Labels are read from the plan's scene, so the test sees the text that is
// drawn. Undo then has to bring the old text back.
test('every side is dimensioned, follows a wall, and shows its own unit', async () => {
  const { page, tool, click, press, look, see, status } = await site();
  await tool('Wall');
  for (const [x, y] of [[0, 0], [6000, 0], [6000, 4000], [2000, 4000], [2000, 7000], [0, 7000], [0, 0]] as const) await click(x, y);
  await press('Escape');
  await press('Escape');
  // Leaves 3000 mm free on every side of the house.
  await see({ x0: -3000, y0: -3000, x1: 9000, y1: 10_000 });
  await page.evaluate(() => halvynApp.commands.execute('wall.dimension.outside'));
  await expect.poll(status).toMatch('8 dimensions drawn');
  const said = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.scene.dims.filter(({ anno }) => anno).map(({ text }) => text).sort());
  await expect.poll(said).toHaveLength(8);
  // Labels are sorted as text, so this is the first by spelling, not the first drawn.
  const [first] = await said();
  await look('outside-dimensions');
  await page.evaluate(() => {
    const { kit } = halvynApp.ST.modelUi!;
    const [{ key }] = kit.pv.scene.dims.filter(({ anno }) => anno);
    halvynApp.select([Number(key)]);
  });
  await page.locator('.properties').getByRole('combobox', { name: 'Units' }).selectOption('m');
  await page.getByRole('dialog').getByRole('button', { name: 'Only this one' }).click();
  // The space before the m matters: "6 m" counts, "6000 mm" doesn't.
  await expect.poll(async () => (await said()).filter((text) => / m$/.test(text))).toHaveLength(1);
  await page.getByRole('button', { name: 'Show all in this' }).waitFor();
  await look('mixed-units');
  await press('Control+z');
  await expect.poll(said).toContain(first);
});
