/// The sample house gets its ground: spots with typed heights, a pad under the walls, contours in the plan, a section
/// through it all, a hill from the brush. A moved wall takes its pad along; saved and read again it is the same ground.

import { copyFile, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { draw, emptyHouse } from '../plan/draws';
import { heightIn, look3d, makeGround } from './ground';

const sample = fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url));

test('the sample house stands on a slope', async () => {
  const file = join(dirname(await emptyHouse()), 'sample.ifc');
  await copyFile(sample, file);
  const app = await draw(file);
  const { page, press, click } = app;
  await makeGround(app);
  await app.look('terrain-made');
  await page.getByRole('button', { name: 'Building pad', exact: true }).click();
  await click(3000, 3000);
  const height = (x: number, y: number) => heightIn(app, x, y);
  expect([await height(0, 0), await height(9600, 7800)]).toEqual([-200, -200]);
  await look3d(app, [-14, 9, 24], [5, 0, -4]);
  await app.look('terrain-pad');

  // what was dug and piled up
  await page.getByRole('treeitem', { name: /Site elements/ }).click();
  await page.keyboard.press('ArrowRight');
  await page.getByRole('treeitem', { name: 'Terrain' }).click();
  await page.getByText(/\d+\.\d m³/).first().waitFor();
  await app.look('terrain-figures');

  // the east wall goes out by two metres, and the pad with it
  expect(await height(12_000, 4000)).toBeGreaterThan(-150);
  await press('Escape');
  const see = (x0: number, y0: number, x1: number, y1: number) => page.evaluate(([a, b, c, d]) => halvynApp.ST.modelUi!.kit.pv.fit({ x0: a, y0: b, x1: c, y1: d }), [x0, y0, x1, y1] as const);
  await see(-2000, -2000, 14_000, 10_000);
  await click(9450, 4900);
  await app.look('terrain-wall');
  await page.evaluate(() => void halvynApp.commands.execute('modify.move'));
  await click(9450, 1000);
  await click(11_450, 1000);
  await expect.poll(() => height(12_000, 4000)).toBe(-200);
  await press('Control+z');
  await expect.poll(() => height(12_000, 4000)).toBeGreaterThan(-150);

  // a hill, and back
  await press('Escape');
  await see(-16_000, -16_000, 26_000, 24_000);
  const before = await height(-8000, 12_000);
  await page.getByRole('button', { name: 'Shape ground', exact: true }).click();
  await page.getByRole('textbox', { name: 'By', exact: true }).fill('1500');
  await page.keyboard.press('Enter');
  await click(-8000, 12_000);
  expect(await height(-8000, 12_000)).toBeGreaterThan(before + 1300);
  await page.getByText(/fill \d+\.\d\d m³/).waitFor();
  await app.look('terrain-brush');
  await press('Control+z');
  expect(await height(-8000, 12_000)).toBe(before);
  await press('Control+y');
  await press('Escape');

  await page.getByRole('treeitem', { name: /^Sections/ }).click();
  await click(5000, -12_000);
  await click(5000, 20_000);
  await app.idle();
  await app.look('terrain-section');

  await press('Control+s');
  await expect.poll(async () => (await readFile(file, 'utf8')).includes('IFCTRIANGULATEDFACESET(')).toBe(true);
  const again = await draw(file);
  expect(await heightIn(again, -8000, 12_000)).toBe(await height(-8000, 12_000));
  await again.look('terrain-again');
});
