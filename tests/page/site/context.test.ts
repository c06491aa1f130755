/// What stands round a site before anything is designed.

import { readFile, writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { draw, emptyHouse } from '../plan/draws';
import { serveSurroundings } from './context-server';

test('two neighbours come from a file of the surroundings, one of them is left out', async () => {
  const app = await draw(await emptyHouse());
  const { page } = app;
  // A footprint 9 wide and 12 deep from its lower left corner, in metres. The first corner is not
  // repeated at the end.
  const ring = (x: number, y: number) => [[x, y], [x + 9, y], [x + 9, y + 12], [x, y + 12]];
  const around = JSON.stringify({ format: 'orvane-site-context', v: 1, attribution: ['© City survey'], items: [
    { id: 'b-1', kind: 'building', name: 'Mill Lane 3', ring: ring(-40, -15), height: 8.4 },
    { id: 'b-2', kind: 'building', name: 'Mill Lane 7', ring: ring(30, -15), height: null },
    { id: 'p-1', kind: 'parcel', name: 'Parcel 12', ring: [[-22, -20], [22, -20], [22, 20], [-22, 20]] },
  ] });
  // The file enters as if it had been dropped on the window. `void` discards what delivering
  // returns, so nothing has to be carried back out of the page.
  await page.evaluate(async (text) => void halvynApp.host.deliver(await halvynApp.host.fromDrop([new File([text], 'valley.wjsite.json')])), around);
  // Mill Lane 7 has no height in the file, so the dialog has to say which one it assumes.
  await page.getByRole('dialog').getByText('6000 mm assumed').waitFor();
  await page.getByRole('dialog').getByLabel('Mill Lane 7').uncheck();
  await page.getByRole('dialog').getByLabel('Plot boundary').selectOption({ index: 1 });
  await page.getByRole('button', { name: 'Add to the model' }).click();
  // One building with four sides gives four walls. The building left out and the parcel must add
  // none.
  await expect.poll(() => page.evaluate(() => halvynApp.ST.modelUi!.kit.writer().index.ofType('IFCWALL').length)).toBe(4);
  await expect.poll(() => page.evaluate(() => halvynApp.ST.modelUi!.kit.writer().index.ofType('IFCSPACE').length)).toBe(0);
  await expect.poll(() => page.evaluate(() => halvynApp.problems.store.list({ source: 'halvyn.site' }).map(({ text }) => text))).toEqual([]);
});

test('a service tells what stands round the site, once it may be asked', async () => {
  const box = (x: number, y: number, wide: number, deep: number) => [[x, y], [x + wide, y], [x + wide, y + deep], [x, y + deep], [x, y]] as [number, number][];
  const { url, asked } = await serveSurroundings([
    { tags: { building: 'house', 'addr:street': 'Mill Lane', 'addr:housenumber': '3', height: '8.4' }, at: box(-40, -10, 10, 14) },
    { tags: { building: 'apartments', 'addr:street': 'Mill Lane', 'addr:housenumber': '7', 'building:levels': '4' }, at: box(28, -12, 12, 20) },
    { tags: { building: 'garage' }, at: box(20, 22, 6, 6) },
    { tags: { highway: 'residential', name: 'Mill Lane', width: '6' }, at: [[-400, -25], [-60, -25], [40, -30], [400, -90]] },
  ]);
  const file = await emptyHouse();
  const text = await readFile(file, 'utf8');
  // The house is turned against the grid by 30 degrees, given as cosine 0.866 and sine 0.5, and
  // 0.001 turns its millimetres into metres. An easting of 500000 lies on the central meridian of
  // this UTM zone, where grid north and true north agree, so the service's east and north can be
  // compared directly.
  const place = `#900=IFCPROJECTEDCRS('EPSG:25832',$,$,$,$,$,#901);\n#901=IFCSIUNIT(*,.LENGTHUNIT.,$,.METRE.);\n#902=IFCMAPCONVERSION(#2,#900,500000.,5316000.,400.,0.866025403784,0.5,0.001);\n`;
  // A STEP file has an ENDSEC after its header too; only the one before END-ISO closes the data,
  // where the new entities belong.
  await writeFile(file, text.replace(/ENDSEC;\s*END-ISO/, `${place}ENDSEC;\nEND-ISO`));
  const app = await draw(file);
  const { page } = app;
  const dialog = page.getByRole('dialog', { name: 'Neighbours' });
  await command(page, 'Neighbours', 'Site');
  await dialog.getByLabel('Address of the service').fill(url);
  await dialog.getByRole('button', { name: 'Ask the service' }).click();
  await dialog.getByText('Allow the service to be asked first').waitFor();
  // Until the switch is on, no request at all may reach the service.
  expect(asked).toEqual([]);
  await app.look('context-ask');
  await dialog.getByRole('switch', { name: 'This service may be asked' }).check();
  await dialog.getByRole('button', { name: 'Ask the service' }).click();
  // Four levels and no height give 12000 mm, which is 3000 mm for each level.
  await dialog.getByText('about 12000 mm, by its levels').waitFor();
  expect(asked).toHaveLength(1);
  await app.look('context-choose');
  await dialog.getByLabel('Mill Lane 7').uncheck();
  await dialog.getByRole('button', { name: 'Add to the model' }).click();
  const walls = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.writer().index.ofType('IFCWALL').length);
  // Two buildings of four walls remain, Mill Lane 3 and the garage; the road adds no walls.
  await expect.poll(walls).toBe(8);
  await page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.fit({ x0: -60_000, y0: -60_000, x1: 60_000, y1: 60_000 }));
  await page.evaluate(() => void halvynApp.commands.execute('view.fit'));
  await app.look('context-there');
  // turned by 30 degrees from grid east, the house in the west lies in the plan's north-west
  const [x, y] = await page.evaluate(() => {
    const { wallsHere } = halvynApp.ST.modelUi!.kit;
    const house = wallsHere.slice(0, 4);
    // The mean of four starting points, in metres: the sum is divided by 4 for the points and by
    // 1000 for the millimetres. It relies on the first four walls being those of Mill Lane 3, the
    // first building served.
    return [0, 1].map((axis) => Math.round(house.reduce((sum, { a }) => sum + a[axis], 0) / 4000));
  });
  // The middle of that building as served: -40 + 10 / 2 and -10 + 14 / 2.
  const [east, north] = [-35, -3];
  const [c, s] = [Math.cos(Math.PI / 6), Math.sin(Math.PI / 6)];
  // Grid directions are turned into those of the plan: x is -35 * 0.866 - 3 * 0.5, about -31.8,
  // and y is -3 * 0.866 + 35 * 0.5, about 14.9. The metre of tolerance takes up the rounding
  // above.
  expect([Math.abs(x - (east * c + north * s)) < 1, Math.abs(y - (north * c - east * s)) < 1]).toEqual([true, true]);

  // asked again, it knows what stands already; saved, it can be taken elsewhere
  await command(page, 'Neighbours', 'Site');
  await dialog.getByRole('button', { name: 'Ask the service' }).click();
  await dialog.getByText('in the model').first().waitFor();
  // What already stands in the model is not ticked, so adding again would not double it, while the
  // neighbour left out before is offered anew.
  expect(await dialog.getByLabel('Mill Lane 3').isChecked()).toBe(false);
  expect(await dialog.getByLabel('Mill Lane 7').isChecked()).toBe(true);
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+z');
  // All eight walls came in as one step, so a single undo removes them together.
  await expect.poll(walls).toBe(0);
});
