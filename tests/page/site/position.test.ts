/// A building gets its place on the map: found by the town, typed, seen in plan and 3D, taken back, saved and read again.

import { copyFile, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { draw, emptyHouse, type Drawing } from '../plan/draws';

const sample = fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url));

/**
 * Each mark becomes a text such as "survey 5000 -3000". Rounding takes off the noise of floating
 * point, and in a text a negative zero reads as 0, which toEqual would tell apart as a number.
 */
const marks = ({ page }: Drawing) => page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.markers.map(({ kind, p }) => [kind, ...p.map(Math.round)].join(' ')));

test('the sample house is put on the map of Zurich', async () => {
  const file = join(dirname(await emptyHouse()), 'sample.ifc');
  await copyFile(sample, file);
  // The lines before any change, to show at the end which of them the save touched.
  const before = (await readFile(file, 'utf8')).split('\n');
  const app = await draw(file);
  const { page, press } = app;

  await page.getByRole('tab', { name: 'Site', exact: true }).first().click();
  await command(page, 'Map position');
  await page.getByRole('combobox', { name: 'Find a coordinate system' }).fill('Zurich');
  // Choose takes the selected option, so the search must have settled on LV95 before it is
  // pressed.
  await page.getByRole('option', { name: /LV95/, selected: true }).waitFor();
  await page.getByRole('button', { name: 'Choose', exact: true }).click();
  // Easting and northing are typed with different group marks, an apostrophe and spaces; both must
  // be read as plain numbers, as the saved line shows further down.
  await page.getByLabel('Easting', { exact: true }).fill('2’683’141.5');
  await page.getByLabel('Northing', { exact: true }).fill('1 247 500');
  await page.getByLabel('Height of ±0.00').fill('408');
  await page.getByLabel('Grid north', { exact: true }).fill('90');
  await page.getByText('47° 22′').waitFor();
  await app.look('map-place');
  await page.getByRole('button', { name: 'Place the building' }).click();
  await expect.poll(() => marks(app)).toEqual(['both 0 0']); // the marks are loaded now

  // a metre along the model's x axis is a metre to the north
  await expect.poll(async () => {
    await app.to(1000, 2000); // again, should the plan have moved under the pointer
    // At 90 the model's x axis points north and its y axis west. The point 1 m along x and 2 m
    // along y is therefore at N 1247500 + 1 = 1247501 and E 2683141.5 - 2 = 2683139.5.
    return page.locator('.coords-box').first().textContent();
  }).toContain('E 2683139.500  N 1247501.000 m');
  const [x, y] = await page.evaluate(() => {
    const { left, top, width, height } = halvynApp.ST.viewer.canvas.getBoundingClientRect();
    return [left + width / 2, top + height / 2];
  });
  await page.mouse.move(x, y);
  // A second move by one pixel, so that the canvas gets a move after the pointer has already
  // entered it.
  await page.mouse.move(x + 1, y);
  // What lies under the middle of the 3D view depends on the camera, so only the leading digits
  // are fixed: an easting from 2683100 to 2683199 and a northing from 1247500 to 1247599.
  await expect.poll(() => page.locator('.coords-box').last().textContent()).toMatch(/X .*Z .*E 26831\d\d\.\d+ {2}N 12475\d\d/);
  await app.look('map-coordinates');

  await press('Control+z');
  await expect.poll(() => marks(app)).toEqual(['origin 0 0']);
  await press('Control+y');
  await expect.poll(() => marks(app)).toEqual(['both 0 0']);
  await press('Control+s');
  await expect.poll(async () => (await readFile(file, 'utf8')).includes('IFCMAPCONVERSION(')).toBe(true);
  const after = (await readFile(file, 'utf8')).split('\n');
  // The 90 degrees are stored as a direction, cosine 0 and sine 1, and 0.001 turns the model's
  // millimetres into metres.
  expect(after.find((line) => line.includes('IFCMAPCONVERSION('))).toMatch(/\(#12,#\d+,2683141\.5,1247500\.,408\.,0\.,1\.,0\.001\)/);
  expect(after.find((line) => line.includes('IFCPROJECTEDCRS('))).toMatch(/'EPSG:2056','CH1903\+ \/ LV95','CH1903\+',\$,/);
  const kept = new Set(after);
  // Lists the entities whose old line is no longer in the file word for word. Only the context and
  // the site may differ; added lines don't show up here, but a lost or renumbered one would.
  expect(before.filter((line) => line.startsWith('#') && !kept.has(line)).map((line) => line.split('(')[0])).toEqual(['#12=IFCGEOMETRICREPRESENTATIONCONTEXT', '#21=IFCSITE']);

  // opened again, the place can be looked at and moved
  const again = await draw(file);
  await again.page.evaluate(() => void halvynApp.commands.execute('site.position'));
  await expect.poll(() => again.page.getByLabel('Easting', { exact: true }).inputValue()).toBe('2683141.5');
  // The coordinates now belong to a picked point instead of the origin, so the one mark "both"
  // parts into an origin and a survey mark at 5000, -3000.
  await again.page.getByLabel('These are the coordinates of').selectOption('other');
  await again.page.getByRole('button', { name: 'Pick in the plan' }).click();
  await again.click(5000, -3000);
  await again.page.getByLabel('Northing', { exact: true }).fill('1247600');
  await again.page.getByRole('button', { name: 'Change the position' }).click();
  await again.page.getByText('The building stands at').waitFor();
  // The marks are read from the plan, so the coordinates have to be shown; the command runs only
  // if they aren't on yet.
  await again.page.evaluate(() => void (halvynApp.ST.coords?.on || halvynApp.commands.execute('view.coords')));
  await expect.poll(() => marks(again)).toEqual(['origin 0 0', 'survey 5000 -3000']);
});
