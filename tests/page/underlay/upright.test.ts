/// A photograph of a front stands behind an elevation, gets its size there, is moved, and prints with it.

import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { draw } from '../plan/draws';

/**
 * Resolved from this module's own address, so the working directory of the test run does not
 * matter.
 */
const house = fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url));

test('a picture stands behind an elevation, scaled and moved there, is printed, and a screenshot is pasted under a plan', async () => {
  const { page, look, press, idle } = await draw(house);
  // Writing and reading the clipboard from a script is refused without these permissions.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  // Draws one PNG and offers it twice: as the file that the open dialog would return, and on the
  // clipboard for the paste at the end of the test.
  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(800, 600);
    const ctx = canvas.getContext('2d')!;
    ctx.fillStyle = '#f4c9a0';
    ctx.fillRect(0, 0, 800, 600);
    ctx.lineWidth = 12;
    ctx.strokeRect(100, 100, 600, 400);
    const blob = await canvas.convertToBlob();
    const file = new File([blob], 'front.png');
    // Takes the place of the system's file dialog, which a test in the page cannot operate.
    halvynApp.host.openFile = async () => [{ name: file.name, file: async () => file }] as never;
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': blob })]);
  });
  // Reads the pictures from the model, not from the screen. The width is millimetres per pixel
  // times pixels, so it follows each change of scale.
  const pictures = () =>
    page.evaluate(() => {
      const w = halvynApp.ST.modelUi!.kit.writer();
      return w.index.withText('IFCANNOTATION', 'ObjectType', 'Orvane_Picture').map((id) => {
        const set = w.readPset(id, 'Orvane_Picture')!;
        return { view: set.View ?? '', x: Number(set.X), y: Number(set.Y), width: Math.round(Number(set.MmPerPx) * Number(set.Width)) };
      });
    });
  // Turns model coordinates into a place for the mouse. The canvas counts from its own corner and
  // the mouse from that of the page, so the canvas offset is added.
  const at = async (x: number, y: number): Promise<[number, number]> => {
    const [px, py] = await page.evaluate(([vx, vy]) => {
      const { canvas } = halvynApp.ST.drawing!;
      const { left, top } = canvas!.element.getBoundingClientRect();
      const [sx, sy] = canvas!.toScreen([vx, vy]);
      return [left + sx, top + sy] as const;
    }, [x, y] as const);
    return [px, py];
  };
  await page.evaluate(() => halvynApp.ST.openViews!.openByKey('elevation:south'));
  await idle();
  await command(page, 'Plan to trace', 'File');
  await expect.poll(pictures).toHaveLength(1);
  const [first] = await pictures();
  expect(first).toMatchObject({ view: 'elevation:south', width: 20_000 });
  await page.getByText('Click one end of a line in the picture').waitFor();
  await page.mouse.click(...(await at(first.x - 5000, first.y)));
  await page.mouse.click(...(await at(first.x + 5000, first.y)));
  await page.getByRole('textbox', { name: 'True length of this line' }).fill('6000');
  await page.getByRole('button', { name: 'Scale the picture' }).click();
  await expect.poll(async () => (await pictures())[0].width).toBeGreaterThan(11_900);
  await expect.poll(async () => (await pictures())[0].width).toBeLessThan(12_100);
  await look('upright');

  const { x, y } = (await pictures())[0];
  // Half of the new width of 12 000 to the left of x, so the drag takes hold at the left edge of
  // the picture.
  const corner = await at(x - 6000, y - 3000);
  await page.mouse.move(...corner);
  await page.mouse.down();
  const to = await at(x - 8000, y - 3000);
  await page.mouse.move(...to, { steps: 4 });
  await page.mouse.up();
  // The drag goes 2000 mm to the left, which is -20 hundreds. Rounding to hundreds swallows the
  // pixel error of the mouse.
  await expect.poll(async () => Math.round(((await pictures())[0].x - x) / 100)).toBe(-20);
  await look('upright-moved');
  await page.getByLabel('In the 3D view', { exact: true }).selectOption('Yes');
  // Corner coordinates of the picture in the 3D scene, rounded. The list is empty while there is
  // no such object, so the poll below can wait for it.
  const standing = () =>
    page.evaluate(() => {
      const found = halvynApp.ST.viewer.scene.children.find(({ name }) => name === 'picture');
      const { array = [] } = (found as unknown as { geometry: { attributes: { position: { array: ArrayLike<number> } } } } | undefined)?.geometry.attributes.position ?? {};
      return Array.from(array, (value) => Math.round(value));
    });
  await expect.poll(async () => (await standing()).length).toBe(12);
  // Four corners of three numbers each make 12. Index 0 and 3 are the x of the first two corners,
  // index 1 the height of the first. The scene counts in metres, so 12 000 mm appear as 12.
  const [left, high, , right] = await standing();
  expect(right - left).toBe(12);
  expect(high).toBeGreaterThan(5);
  await look('upright-3d');
  await command(page, 'Print this view …', 'Sheets');
  // The image is looked for only on a page that has lost its waiting mark, so an unfinished print
  // preview does not pass.
  await page.locator('.print-page:not(.waits) svg image').waitFor({ state: 'attached' });
  await press('Escape');

  // Nothing is selected anew after the drag, so the key relies on the picture still being the
  // selection once the preview is closed.
  await press('Delete');
  await expect.poll(pictures).toHaveLength(0);
  await page.evaluate(() => halvynApp.ST.openViews!.openByKey(`plan:${halvynApp.ST.modelUi!.kit.S.levels[0].guid}`));
  await press('Control+v');
  // A picture on a plan carries no view key, unlike the one on the elevation, so the empty text
  // shows that the paste went to the plan.
  await expect.poll(async () => (await pictures()).map(({ view }) => view)).toEqual(['']);
});
