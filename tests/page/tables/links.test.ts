/// A linked file stands beside the model, and comes back with it.

import { copyFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { dataFolder, hasData } from '../../corpus/data';
import { draw, emptyHouse, type Drawing } from '../plan/draws';

const names = ({ page }: Drawing) => page.evaluate(() => halvynApp.models.map(({ name, link }) => (link ? `link ${name}` : name)));

test.skipIf(!hasData)('a file is linked, drawn pale in the plan, taken back with undo, and opened again with the model', async () => {
  const house = await emptyHouse();
  const folder = dirname(house);
  await copyFile(join(dataFolder, 'models/ifc4/Ifc4_SampleHouse.ifc'), join(folder, 'neighbour.ifc'));
  const app = await draw(house, { prepare: (to) => to.addInitScript((at) => localStorage.setItem('orvane.folders', JSON.stringify([at])), folder) });
  const { page, press, click } = app;
  await page.evaluate(() => void halvynApp.commands.execute('model.links'));
  await page.getByRole('button', { name: 'Link a file…' }).click();
  await page.getByRole('option', { name: /neighbour/ }).dblclick();
  await page.getByText('neighbour.ifc is linked.').waitFor();
  expect(await names(app)).toEqual(['house.ifc', 'link neighbour.ifc']);
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).last().click();
  const pale = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.scene.cut.filter(({ pale }) => pale).length);
  await expect.poll(pale).toBeGreaterThan(5);
  await app.look('linked-file');

  // two points of it give its place: one metre to the right, a quarter turn
  await page.evaluate(() => void halvynApp.commands.execute('model.links'));
  await page.getByLabel('Placed').selectOption('points');
  for (const [x, y] of [[0, 0], [1000, 0], [2000, 0], [1000, 2000]]) await click(x, y);
  const at = () => page.evaluate(() => [...halvynApp.ST.viewer.modelMatrix(halvynApp.models[1].mi) ?? []].map((value) => Math.round(value * 100) / 100 || 0));
  await expect.poll(at).toEqual([0, 0, -1, 0, 0, 1, 0, 0, 1, 0, 0, 0, 1, 0, 0, 1]);
  await press('Control+z');
  await expect.poll(at).toEqual([1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]);

  await press('Control+z');
  await expect.poll(() => names(app)).toEqual(['house.ifc']);
  expect(await pale()).toBe(0);
  await press('Control+y');
  await expect.poll(() => names(app)).toEqual(['house.ifc', 'link neighbour.ifc']);

  await press('Control+s');
  const again = await draw(house);
  await expect.poll(() => names(again)).toEqual(['house.ifc', 'link neighbour.ifc']);
});
