/// What stands round a site before anything is designed.

import { expect, test } from 'vitest';
import { draw, emptyHouse } from '../plan/draws';

test('two neighbours come from a file of the surroundings, one of them is left out', async () => {
  const app = await draw(await emptyHouse());
  const { page } = app;
  const ring = (x: number, y: number) => [[x, y], [x + 9, y], [x + 9, y + 12], [x, y + 12]];
  const around = JSON.stringify({ format: 'orvane-site-context', v: 1, attribution: ['© City survey'], items: [
    { id: 'b-1', kind: 'building', name: 'Mill Lane 3', ring: ring(-40, -15), height: 8.4 },
    { id: 'b-2', kind: 'building', name: 'Mill Lane 7', ring: ring(30, -15), height: null },
    { id: 'p-1', kind: 'parcel', name: 'Parcel 12', ring: [[-22, -20], [22, -20], [22, 20], [-22, 20]] },
  ] });
  await page.evaluate(async (text) => void halvynApp.host.deliver(await halvynApp.host.fromDrop([new File([text], 'valley.wjsite.json')])), around);
  await page.getByRole('dialog').getByText('6000 mm assumed').waitFor();
  await page.getByRole('dialog').getByLabel('Mill Lane 7').uncheck();
  await page.getByRole('dialog').getByLabel('Plot boundary').selectOption({ index: 1 });
  await page.getByRole('button', { name: 'Add to the model' }).click();
  await expect.poll(() => page.evaluate(() => halvynApp.ST.modelUi!.kit.writer().index.ofType('IFCWALL').length)).toBe(4);
  expect(await page.evaluate(() => halvynApp.ST.modelUi!.kit.writer().index.ofType('IFCSPACE').length)).toBe(0);
  expect(await page.evaluate(() => halvynApp.problems.store.list({ source: 'halvyn.site' }).map(({ text }) => text))).toEqual([]);
});
