/// A linked file stands beside the model, and comes back with it.

import { copyFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { dataFolder, hasData } from '../../corpus/data';
import { draw, emptyHouse, type Drawing } from '../plan/draws';

/**
 * Gives the models in the order the application holds them, with "link " before those that are
 * linked. The comparisons below therefore check order and kind as well as name.
 */
const names = ({ page }: Drawing) => page.evaluate(() => halvynApp.models.map(({ name, link }) => (link ? `link ${name}` : name)));

test.skipIf(!hasData)('a file is linked, drawn in the plan, taken back with undo, and opened again with the model', async () => {
  const house = await emptyHouse();
  const folder = dirname(house);
  // The neighbour is copied into the folder of the house, which is the one folder the application
  // is told about below.
  await copyFile(join(dataFolder, 'models/ifc4/Ifc4_SampleHouse.ifc'), join(folder, 'neighbour.ifc'));
  // The folder list is stored by a script that runs before those of the page, so the application
  // finds it when it starts. The folder goes along as an argument because the function runs in the
  // page and cannot see variables of the test.
  const app = await draw(house, { prepare: (to) => to.addInitScript((at) => localStorage.setItem('orvane.folders', JSON.stringify([at])), folder) });
  const { page, press, click } = app;
  await page.evaluate(() => void halvynApp.commands.execute('model.links'));
  await page.getByRole('button', { name: 'Link a file…' }).click();
  await page.getByRole('option', { name: /neighbour/ }).dblclick();
  await page.getByText('neighbour.ifc is linked.').waitFor();
  expect(await names(app)).toEqual(['house.ifc', 'link neighbour.ifc']);
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).last().click();
  // The house is empty, so whatever is cut in the plan comes from the link. That is why the count
  // must be 0 once the link is undone.
  const drawn = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.scene.cut.length);
  await expect.poll(drawn).toBeGreaterThan(5);
  await app.look('linked-file');

  // two points of it give its place: one metre to the right, a quarter turn
  const reach = () =>
    page.evaluate(() => {
      const all = halvynApp.ST.modelUi!.kit.pv.scene.cut.flatMap(({ segs }) => [...segs]);
      const [xs, ys] = [0, 1].map((axis) => all.filter((_, i) => i % 2 === axis));
      return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
    });
  // the clicks may catch a line beside them
  const far = async (from: number[]) => Math.max(...(await reach()).map((value, i) => Math.abs(value - from[i])));
  const [x0, y0, x1, y1] = await reach();
  await page.evaluate(() => void halvynApp.commands.execute('model.links'));
  await page.getByLabel('Placed').selectOption('points');
  // The clicks are pairs of from and to. (0, 0) goes to (1000, 0), and (2000, 0) goes to (1000,
  // 2000), so what pointed along x now points along y. Both pairs of points lie 2000 apart, so
  // nothing is stretched.
  for (const [x, y] of [[0, 0], [1000, 0], [2000, 0], [1000, 2000]]) await click(x, y);
  // A point (x, y) lands at (1000 - y, x). The new least x therefore comes from the old greatest
  // y, and the old x range becomes the y range.
  await expect.poll(() => far([1000 - y1, x0, 1000 - y0, x1])).toBeLessThan(50);
  await press('Control+z');
  await expect.poll(() => far([x0, y0, x1, y1])).toBeLessThan(50);

  // The first undo took back only the place; this second one takes away the link itself.
  await press('Control+z');
  await expect.poll(() => names(app)).toEqual(['house.ifc']);
  await expect.poll(drawn).toBe(0);
  await press('Control+y');
  await expect.poll(() => names(app)).toEqual(['house.ifc', 'link neighbour.ifc']);

  await press('Control+s');
  // A new page opens the saved house, so the link must come from what was stored and not from the
  // memory of the first page.
  const again = await draw(house);
  await expect.poll(() => names(again)).toEqual(['house.ifc', 'link neighbour.ifc']);
});
