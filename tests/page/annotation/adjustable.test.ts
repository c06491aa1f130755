/// A row of parking places grows by its grip, and takes another size in the properties.

import { expect, test } from 'vitest';
import { site } from '../building/build';

// Places an adjustable symbol in the plan and reads its drawn width back from the scene after each
// change: a drag of its end, another size from the properties, an undo. Each width is polled,
// because the scene is redrawn some time after the input.
test('a symbol that is made to measure follows its grip and its properties', async () => {
  const { page, click, press, see, drag } = await site();
  await see({ x0: -2000, y0: -4000, x1: 22_000, y1: 16_000 });
  await page.evaluate(() => void halvynApp.commands.execute('note.symbol'));
  await page.locator('select', { has: page.locator('option[value=adjustable]') }).first().selectOption('adjustable');
  await click(0, 0);
  await press('Escape');
  await press('Escape');
  await click(1000, 0);
  const width = () => page.evaluate(() => {
    const xs = halvynApp.ST.modelUi!.kit.pv.scene.symbols.flatMap(({ thin = [] }) => thin.flat().filter((_, i) => i % 2 === 0));
    return Math.round(Math.max(...xs) - Math.min(...xs));
  });
  await expect.poll(width).toBe(10_000);
  // The drag to 17,600 ends at 17,500, which is seven times 2500; with the wider size the same
  // seven give 24,500.
  await drag([10_000, 0], [17_600, 0]);
  await expect.poll(width).toBe(17_500);
  await page.locator('.properties').getByRole('combobox', { name: 'Size' }).selectOption({ label: 'Accessible' });
  await expect.poll(width).toBe(24_500);
  await press('Control+z');
  await expect.poll(width).toBe(17_500);
});
