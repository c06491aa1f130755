/// Lamps light a room, and go where they are dragged.

import { expect, test } from 'vitest';
import { command } from '../harness';
import { newModel } from './drive';

test('a spotlight hangs on a wall, is turned up, shows its beam and moves to the floor', async () => {
  const app = await newModel();
  const { page } = app;
  await page.getByRole('combobox', { name: 'Units' }).selectOption('m');
  await app.click([0, 0, 0]);
  await app.move([2, 1, 0]);
  await app.type('4;3');
  await app.block([0, 3], '4;0.5', '2.5');
  await page.keyboard.press('Shift+Z');
  /// How bright the picture is at a point of the model.
  const bright = () =>
    page.evaluate(async () => {
      // The picture may have another size than the view, so the projected point is scaled: at
      // cam.w 800 and a bitmap 1600 wide, x = 200 is read at 400. What comes back is the red
      // channel alone, from 0 to 255.
      const { view } = globalThis.wexlanApp!;
      const bitmap = await createImageBitmap(await view.picture());
      const g = new OffscreenCanvas(bitmap.width, bitmap.height).getContext('2d')!;
      g.drawImage(bitmap, 0, 0);
      const [x, y] = view.cam.project([2, 1.2, 0])!;
      return g.getImageData((x * bitmap.width) / view.cam.w, (y * bitmap.height) / view.cam.h, 1, 1).data[0];
    });
  // Heights and places are rounded to hundredths so that they compare exactly, and `value || 0`
  // turns -0 into 0, which toEqual holds apart. Without a lamp the list is empty and its first
  // entry undefined.
  const lamp = () => page.evaluate(() => [...globalThis.wexlanApp!.model.lights.values()].map(({ kind, p, dir, lumens }) => ({ kind, lumens, y: Math.round(p[1] * 100), dir: dir.map(Math.round).map((value) => value || 0) }))[0]);
  // Has to be read before the lamp is there, as the later brightness is compared with it.
  const dark = await bright();
  await command(page, 'Lamp', 'View');
  await app.click([2, 3, 2]);
  // The wall begins at y = 3, so 298 is a lamp 2 cm in front of it, shining away from the wall
  // along -y.
  await expect.poll(lamp).toEqual({ kind: 'spot', lumens: 800, y: 298, dir: [0, -1, 0] });
  await page.getByRole('textbox', { name: 'Brightness (lm)' }).fill('3000');
  await page.keyboard.press('Enter');
  await page.getByRole('textbox', { name: 'Cone (°)' }).fill('120');
  await page.keyboard.press('Enter');
  await expect.poll(lamp).toMatchObject({ lumens: 3000 });
  await expect.poll(bright).toBeGreaterThan(dark);
  await command(page, 'Light beams', 'View');
  await app.look('lamps');
  await page.keyboard.press('Space');
  // The press must hit the lamp itself, so it goes to the 2.98 found above and not to the wall at
  // 3.
  await app.move([2, 2.98, 2]);
  await page.mouse.down();
  const { x, y } = await app.at([1.4, 0.6, 0]);
  await page.mouse.move(x, y, { steps: 6 });
  await page.mouse.up();
  // On the floor the lamp takes the direction of its new face, straight up, and y = 0.6 reads as
  // 60.
  await expect.poll(lamp).toMatchObject({ y: 60, dir: [0, 0, 1] });
  await page.keyboard.press('Delete');
  await expect.poll(lamp).toBeUndefined();
});
