/// A scanned plan is laid under a level, brought to its size and traced; it comes back with the saved model.

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { command } from '../harness';
import { draw, emptyHouse } from '../plan/draws';

test('a picture is placed, scaled by two points, kept in the model and deleted', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'picture-'));
  // Registered before the page opens, so the folder goes away even when a later step fails.
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  // The language is fixed before the page's own scripts run, because the steps below find buttons
  // and fields by their English words.
  const { page, click, press, look } = await draw(await emptyHouse(), { prepare: (each) => each.addInitScript(() => Object.defineProperty(navigator, 'language', { get: () => 'en-GB' })) });
  const see = (box: { x0: number; y0: number; x1: number; y1: number }) => page.evaluate((to) => void halvynApp.ST.modelUi!.kit.pv.fit(to), box);
  await see({ x0: -11_000, y0: -8000, x1: 11_000, y1: 8000 });
  // a room of 600 by 400 pixels, drawn as a scan would show it, comes from the host's own file dialog
  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(800, 600);
    const ctx = canvas.getContext('2d')!;
    ctx.fillStyle = '#fff';
    ctx.fillRect(0, 0, 800, 600);
    ctx.lineWidth = 12;
    // A stroke is centred on its path: the 12 pixels reach 6 to each side, and the middles of the
    // walls stay 600 by 400 pixels apart.
    ctx.strokeRect(100, 100, 600, 400);
    ctx.font = '40px sans-serif';
    ctx.fillStyle = '#000';
    ctx.fillText('Kitchen', 330, 320);
    const file = new File([await canvas.convertToBlob()], 'old plan.png');
    // Takes the place of the host's file dialog. The file never leaves the page, so nothing has to
    // be passed from the test.
    halvynApp.host.openFile = async () => [{ name: file.name, file: async () => file }] as never;
  });
  await command(page, 'Plan to trace', 'File');

  type Corners = { x: number; y: number; width: number };
  // Gives null while the model has no picture, which serves both the waiting after laying and the
  // check after deleting. The file keeps the width in pixels, so it is multiplied by the scale to
  // get millimetres.
  const picture = (): Promise<Corners | null> =>
    page.evaluate(() => {
      const { kit } = halvynApp.ST.modelUi!;
      const w = kit.writer();
      const [id] = w.index.withText('IFCANNOTATION', 'ObjectType', 'Orvane_Picture');
      const set = id === undefined ? null : w.readPset(id, 'Orvane_Picture');
      return set && { x: Number(set.X), y: Number(set.Y), width: Number(set.MmPerPx) * Number(set.Width) };
    });
  // The canvas is 800 pixels wide, so 20,000 mm means 25 mm per pixel.
  await expect.poll(async () => (await picture())?.width).toBe(20_000);
  const { x, y } = (await picture())!;
  await page.getByText('Click one end of a line in the picture').waitFor();
  // the room's lower wall: 600 pixels of 25 mm
  await click(x - 7500, y - 5000);
  await click(x + 7500, y - 5000);
  await page.getByRole('textbox', { name: 'True length of this line' }).fill('6000');
  await page.getByRole('button', { name: 'Scale the picture' }).click();
  // The clicked line measured 15,000 mm and is said to be 6000, a factor of 0.4, so the width
  // falls from 20,000 to 8000. Counting in hundreds leaves room for clicks that miss by a little.
  await expect.poll(async () => Math.round((await picture())!.width / 100)).toBe(80);
  await see({ x0: x - 9000, y0: y - 7000, x1: x + 3000, y1: y + 2000 });
  await look('picture-underlay');

  const saved = await page.evaluate(() => {
    const { api, mid } = halvynApp.ST.ifc!;
    return new TextDecoder().decode(api.file(mid).save());
  });
  const kept = join(folder, 'kept.ifc');
  await writeFile(kept, saved);
  const again = await draw(kept);
  await expect.poll(() => again.page.evaluate(() => halvynApp.problems.store.list().filter(({ code }) => code.startsWith('pic.')).length)).toBe(0);
  await expect.poll(() => again.page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.scene.annos.length)).toBe(1); // its room is loaded when a model has pictures

  // `press` and `picture` belong to the first page, so the deletion happens there and not in the
  // reopened copy.
  await press('Escape');
  await page.evaluate(() => {
    const { kit } = halvynApp.ST.modelUi!;
    // A drawn annotation carries its entity's id as its key; `select` is given it as a number.
    halvynApp.select([Number(kit.pv.scene.annos[0].key)]);
  });
  await press('Delete');
  await expect.poll(picture).toBeNull();
});
