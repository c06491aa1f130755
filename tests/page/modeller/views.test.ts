/// Views beside the view, the view for two eyes, and pictures in other sizes and formats.

import { expect, test } from 'vitest';
import { command } from '../harness';
import { newModel, type Wexlan } from './drive';

/**
 * Gives both tests the same start: a box of 4 × 3 × 2 m with a square of 1 m in its front, pushed
 * 40 cm in. That is less than the depth of 3 m, so it is a niche and no hole.
 */
async function withHouse(): Promise<Wexlan> {
  const app = await newModel({ downloads: true });
  const { page } = app;
  await app.block([0, 0], '4m;3m', '2m');
  await page.keyboard.press('r');
  await app.click([1, 0, 0.5]);
  await app.click([2, 0, 1.5]);
  await page.keyboard.press('p');
  await app.click([1.5, 0, 1]);
  await app.move([1.5, 0.2, 1]);
  await app.type('400mm');
  await page.keyboard.press('Escape');
  return app;
}

/// The share of a canvas that isn't its background, from 0 to 1.
const filled = (app: Wexlan, at: number) =>
  app.page.evaluate((i) => {
    const canvas = document.querySelectorAll<HTMLCanvasElement>('.wexlan-pane-view')[i];
    const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height);
    let other = 0;
    // The first pixel, in the upper left corner, stands for the background, so nothing of the
    // model may lie there. Red and blue are compared: differences of 4 and 7 make 11 and still
    // count as background, while 13 doesn't.
    for (let k = 0; k < data.length; k += 4) if (Math.abs(data[k] - data[0]) + Math.abs(data[k + 2] - data[2]) > 12) other++;
    return other / (data.length / 4);
  }, at);

test('panes show the model from other sides, and follow it', async () => {
  const app = await withHouse();
  const { page } = app;
  await command(page, 'Views beside it', 'View');
  await expect.poll(() => filled(app, 0)).toBeGreaterThan(0.3);
  await app.look('wexlan-panes');
  // Has to be measured before the top is pushed down, which is what it is compared with.
  const before = await filled(app, 1);
  // half as high, the house fills less of its front view
  await page.keyboard.press('p');
  await app.click([2, 1.5, 2]);
  await app.move([2, 1.5, 1.8]);
  // The top goes from 2 m to 1.6 m. At the same scale the front then fills 1.6 / 2 = 0.8 of what
  // it did, which is below the 0.9 asked for.
  await app.type('400mm');
  await expect.poll(() => filled(app, 1)).toBeLessThan(before * 0.9);
  // as lines, and then looked at from there
  await page.getByLabel('Drawn').nth(1).selectOption({ label: 'Lines only' });
  await expect.poll(() => filled(app, 1)).toBeLessThan(0.1);
  await page.getByRole('button', { name: 'Look from here' }).nth(1).click();
  // Adding 0 turns -0 into 0, as toEqual tells them apart. Looking along +y is looking at the
  // front.
  await expect.poll(() => page.evaluate(() => globalThis.wexlanApp!.view.view().dir.map((value) => Math.round(value * 100) / 100 + 0))).toEqual([0, 1, 0]);
  // While two views are open the name fits two buttons, and Playwright refuses to click when
  // several match. The next line goes without first(), so it also shows that just one is left.
  await page.getByRole('button', { name: 'Close this view' }).first().click();
  await page.getByRole('button', { name: 'Close this view' }).click();
  await expect.poll(() => page.locator('.wexlan-beside').isVisible()).toBe(false);
});

test('through glasses each eye has its own picture; pictures are written in the chosen size and format', async () => {
  const app = await withHouse();
  const { page } = app;
  await command(page, 'For 3D glasses', 'View');
  await app.look('wexlan-stereo');
  /// Pixels that are much redder than blue: seen by one eye only.
  const red = () =>
    page.evaluate(async () => {
      const bitmap = await createImageBitmap(await globalThis.wexlanApp!.view.picture());
      const g = new OffscreenCanvas(bitmap.width, bitmap.height).getContext('2d')!;
      g.drawImage(bitmap, 0, 0);
      const { data } = g.getImageData(0, 0, bitmap.width, bitmap.height);
      let count = 0;
      // Grey has equal channels and never counts, however bright it is; red has to be more than 60
      // above both of the others.
      for (let k = 0; k < data.length; k += 4) if (data[k] > data[k + 2] + 60 && data[k] > data[k + 1] + 60) count++;
      return count;
    });
  // Comes before the first count, since anything that is red by itself would be counted at depth 0
  // too.
  await command(page, 'Axes', 'View');
  const deep = await red();
  // Without depth both eyes get the same picture, so the coloured fringes fall together and hardly
  // any red is left.
  await page.getByRole('slider', { name: 'Depth' }).fill('0');
  await expect.poll(red).toBeLessThan(deep / 10);
  await page.getByRole('button', { name: 'Without glasses' }).click();

  // what is selected doesn't show in a picture
  const size = () => page.evaluate(async () => (await globalThis.wexlanApp!.view.picture()).size);
  await page.keyboard.press('Space');
  await page.keyboard.press('Escape');
  const plain = await size();
  await page.keyboard.press('Control+a');
  expect(await size()).toBe(plain);

  await command(page, 'Picture', 'File');
  const dialog = page.getByRole('dialog');
  const { w, h } = await page.evaluate(() => globalThis.wexlanApp!.view.cam);
  // The choice is named by its pixels, so the label is made from the size of the view, doubled.
  await dialog.getByLabel('Pixels').selectOption({ label: `${w * 2} × ${h * 2}` });
  await dialog.getByLabel('Format').selectOption('JPEG');
  await app.look('wexlan-picture');
  await dialog.getByRole('button', { name: 'Save' }).click();
  await expect.poll(() => page.getByRole('status').allInnerTexts()).toContain('Written: Untitled.jpg');
  // Writing the larger picture must leave the canvas of the view as it was. Comparing it with cam
  // works where one unit of the view is one pixel.
  await expect.poll(() => page.evaluate(() => [globalThis.wexlanApp!.view.canvas.width, globalThis.wexlanApp!.view.canvas.height])).toEqual([w, h]);
});
