/// A bathroom wall is tiled from its side, and its rooms get their finishes; the schedules list what that comes to.

import { expect, test } from 'vitest';
import { site } from '../building/build';

// One finish is used in three places: in a zone on a wall, on the floor through the dialog, and in
// an elevation. The schedules are read after each step.
test('a tiled zone drawn over a wall is listed with its net area', async () => {
  const app = await site();
  const { page, click, press, look, see } = app;
  await see({ x0: -1000, y0: -1000, x1: 6000, y1: 5000 });
  await page.evaluate(() => void halvynApp.commands.execute('room.draw'));
  for (const [x, y] of [[0, 0], [4000, 3000]]) await click(x, y);
  await press('Escape');
  await press('Escape');
  await click(2000, -50);
  await page.evaluate(() => void halvynApp.commands.execute('finish.face'));
  const canvas = page.locator('.face-canvas');
  const side = page.locator('[data-mp-finface]');
  // The value of an option isn't known beforehand, so the side that faces the room is found by how
  // its text begins.
  const inside = await side.evaluate((select) => [...(select as HTMLSelectElement).options].find(({ text }) => text.startsWith('Room'))!.value);
  await side.selectOption(inside);
  /// Where the picture shows a share of the wall's body.
  const at = async (x: number, y: number) => {
    const box = (await canvas.locator('.body').boundingBox())!;
    // Shares count from the lower left corner of the wall, but the page counts y downwards, hence
    // 1 - y. With a height of 100 pixels, a share of 0.2 lies 80 below the top.
    return [box.x + box.width * x, box.y + box.height * (1 - y)] as const;
  };
  await page.mouse.move(...(await at(0.002, 0.002)));
  await page.mouse.down();
  await page.mouse.move(...(await at(0.3, 0.2)), { steps: 3 });
  await page.mouse.move(...(await at(0.5, 0.5)), { steps: 3 });
  await page.mouse.up();
  const rows = (kind: string) => page.evaluate((each) => halvynApp.ST.modelUi!.kit.schedules()[each]?.rows ?? [], kind);
  await expect.poll(async () => (await rows('wallfinishes')).length).toBe(1);
  // The zone was drawn from the corner to the middle, so a quarter each way lies inside it. The
  // click selects it and its size can be typed.
  await page.mouse.click(...(await at(0.25, 0.25)));
  await look('tiles-drawn');
  const width = page.locator('[data-mp-fzw]');
  await width.fill('2000');
  await width.press('Enter');
  const height = page.locator('[data-mp-fzh]');
  // The height is typed only after the row has an area.
  await expect.poll(async () => (await rows('wallfinishes'))[0][3]).not.toBe('');
  await height.fill('1500');
  await height.press('Enter');
  // 2000 × 1500 is 3 m². Ten tiles of 200 fit across, and 7.5 rows need 8, so 80 tiles are listed
  // and not the 75 that the area alone would give.
  await expect.poll(async () => (await rows('wallfinishes'))[0].slice(1, 5)).toEqual(['1', 'Wall tiles 200 × 200', '3 m²', '80']);
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');

  await page.evaluate(() => void halvynApp.commands.execute('finish.rooms'));
  const dialog = page.getByRole('dialog');
  // This makes the entry called New finish, which the list for the walls offers right after.
  await dialog.getByRole('button', { name: 'Add', exact: true }).click();
  await dialog.getByRole('combobox', { name: '1, Walls' }).selectOption({ label: 'New finish' });
  await dialog.getByRole('combobox', { name: '1, Floor' }).selectOption({ label: 'Wall tiles 200 × 200' });
  await dialog.locator('.finishes-list').getByText('Wall tiles 200 × 200').click();
  await dialog.getByRole('button', { name: 'Add a layer under it' }).click();
  await dialog.getByRole('textbox', { name: 'Material' }).fill('Cement board');
  await page.keyboard.press('Tab');
  await dialog.locator('[data-mp-finu0]').fill('12');
  await page.keyboard.press('Tab');
  await look('finishes-dialog');
  await dialog.getByRole('button', { name: 'Save', exact: true }).click();
  // The floor is the room's own 4000 × 3000, which is 12 m².
  await expect.poll(async () => (await rows('roomfinishes')).map((row) => row.slice(1, 4))).toEqual([['Floor', 'Wall tiles 200 × 200', '12 m²'], ['Walls', 'New finish', '36.2 m²']]);
  // The cement board was added to the finish itself, so the zone that was drawn earlier has it as
  // well, over the same 3 m².
  await expect.poll(async () => (await rows('wallfinishlayers')).map((row) => row.slice(1, 5))).toEqual([['Substrate', 'Cement board', '12 mm', '3 m²'], ['Finish', 'Wall tiles 200 × 200', '7 mm', '3 m²']]);
  await page.evaluate(() => void halvynApp.commands.execute('model.schedules'));
  await page.getByLabel('Schedule', { exact: true }).selectOption('wallfinishtotals');
  await look('tiles-schedule');

  // the same in an elevation
  await page.evaluate(() => {
    // The schedules took the stage, so the plan is shown again before the elevation is opened.
    halvynApp.stage.show('plan');
    halvynApp.ST.openViews!.openByKey('elevation:south');
  });
  await app.idle();
  const seen = (x: number, y: number) =>
    page.evaluate(([px, py]) => {
      const canvas = halvynApp.ST.drawing!.canvas!;
      // toScreen counts from the corner of the canvas, while the mouse counts from that of the
      // page, so the canvas's own position is added.
      const { left, top } = canvas.element.getBoundingClientRect();
      const [sx, sy] = canvas.toScreen([px, py]);
      return [left + sx, top + sy] as const;
    }, [x, y] as const);
  await app.run('finish.face');
  await page.mouse.click(...(await seen(1000, 500)));
  // The pointer stops on the way for a picture of the unfinished zone; the click after it sets the
  // second corner.
  await page.mouse.move(...(await seen(2500, 1500)));
  await look('tiles-elevation-drawing');
  await page.mouse.click(...(await seen(3000, 1500)));
  // From (1000, 500) to (3000, 1500) is 2000 × 1000, so 2 m² joins the 3 m² of the first zone,
  // which stays as it was.
  await expect.poll(async () => (await rows('wallfinishes')).map((row) => row[3])).toEqual(['3 m²', '2 m²']);
  await page.keyboard.press('Escape');
  await app.idle();
  await look('tiles-elevation');
});
