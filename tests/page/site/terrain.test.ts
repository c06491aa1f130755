/// The sample house gets its ground: spots with typed heights, a pad under the walls, contours in the plan, a section
/// through it all, a hill from the brush. A moved wall takes its pad along; saved and read again it is the same ground.

import { copyFile, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { draw, emptyHouse } from '../plan/draws';
import { heightIn, look3d, makeGround } from './ground';

/**
 * Two tests work on real files in a temporary place and judge the ground by heights read from the
 * running application, in millimetres. The first is one long session in which each step builds on
 * the last: ground, pad, moved wall, hill, section, save, and a second opening to compare with.
 * The second writes a map position into an empty house and a survey on another grid beside it,
 * then checks that the slope arrives where the numbers put it.
 */
const sample = fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url));

test('the sample house stands on a slope', async () => {
  // The sample is copied next to a fresh house because the test saves later on; the shared sample
  // file stays as it is.
  const file = join(dirname(await emptyHouse()), 'sample.ifc');
  await copyFile(sample, file);
  const app = await draw(file);
  const { page, press, click } = app;
  await makeGround(app);
  await app.look('terrain-made');
  await page.getByRole('button', { name: 'Building pad', exact: true }).click();
  await click(3000, 3000);
  const height = (x: number, y: number) => heightIn(app, x, y);
  // Two opposite corners of the house are read, so a pad that covered only part of the outline
  // would not pass.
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
  // The function runs in the browser and can't reach variables out here, so the four bounds travel
  // as one array argument.
  const see = (x0: number, y0: number, x1: number, y1: number) => page.evaluate(([a, b, c, d]) => halvynApp.ST.modelUi!.kit.pv.fit({ x0: a, y0: b, x1: c, y1: d }), [x0, y0, x1, y1] as const);
  await see(-2000, -2000, 14_000, 10_000);
  await click(9450, 4900);
  await app.look('terrain-wall');
  await page.evaluate(() => void halvynApp.commands.execute('modify.move'));
  await click(9450, 1000);
  await click(11_450, 1000);
  // The point at x = 12,000 lay outside the pad. The wall moves from 9450 to 11,450, and only a
  // pad that follows it brings this point down to -200. Polling allows the ground to be worked out
  // after the click.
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
  // Undo must give back the very same height, hence an exact comparison, where the brush itself
  // was only held to 1300 of the 1500 typed.
  expect(await height(-8000, 12_000)).toBe(before);
  // The hill is brought back so that the saved file contains it; the last comparison reads the
  // height at its centre.
  await press('Control+y');
  await press('Escape');

  await page.getByRole('treeitem', { name: /^Sections/ }).click();
  await click(5000, -12_000);
  await click(5000, 20_000);
  await app.idle();
  await app.look('terrain-section');

  await press('Control+s');
  // Saving goes on after the key press, so the file is read again and again until the ground's
  // faces are in it.
  await expect.poll(async () => (await readFile(file, 'utf8')).includes('IFCTRIANGULATEDFACESET(')).toBe(true);
  const again = await draw(file);
  expect(await heightIn(again, -8000, 12_000)).toBe(await height(-8000, 12_000));
  await again.look('terrain-again');
});

test('a survey on an older map grid comes to the building, and how exactly is said', async () => {
  const file = await emptyHouse();
  const place = `#900=IFCPROJECTEDCRS('EPSG:25832',$,$,$,$,$,#901);\n#901=IFCSIUNIT(*,.LENGTHUNIT.,$,.METRE.);\n#902=IFCMAPCONVERSION(#2,#900,500000.,5316000.,400.,1.,0.,0.001);\n`;
  // The pattern needs END-ISO after ENDSEC, which picks the end of the data section and not that
  // of the header, where these entities would not belong.
  await writeFile(file, (await readFile(file, 'utf8')).replace(/ENDSEC;\s*END-ISO/, `${place}ENDSEC;\nEND-ISO`));
  const app = await draw(file);
  const { page } = app;
  // the square of 40 m round the building on the Gauss-Krüger grid, rising from west to east
  const corners = [[3500056.3717, 5317667.0063, 399], [3500096.3878, 5317667.0067, 401], [3500096.3875, 5317707.0227, 401], [3500056.3714, 5317707.0224, 399]];
  // LandXML gives northing before easting, so the pair is swapped here. The corners lie 40.016 m
  // apart because Gauss-Krüger has scale 1 on its meridian and UTM 0.9996: 40.016 × 0.9996 is 40 m
  // again.
  const points = corners.map(([e, n, z], i) => `<P id="${i + 1}">${n} ${e} ${z}</P>`).join('');
  const survey = `<LandXML><Units><Metric linearUnit="meter"/></Units><CoordinateSystem epsgCode="31467"/><Surfaces><Surface name="Field"><Definition surfType="TIN"><Pnts>${points}</Pnts><Faces><F>1 2 3</F><F>1 3 4</F></Faces></Definition></Surface></Surfaces></LandXML>`;
  await writeFile(join(dirname(file), 'field.xml'), survey);
  await page.getByRole('tab', { name: 'Site', exact: true }).first().click();
  await command(page, 'Terrain');
  await page.getByRole('button', { name: 'Read from a file' }).click();
  await page.getByRole('dialog').getByText('field.xml').dblclick();
  await page.getByText(/fit together to within \d+ m\. .* The ground lies where the map says/).waitFor();
  // The survey rises from 399 to 401 m over 40 m and the building's zero is at 400 m, which makes
  // 50 mm per metre: 4 m east gives 200, and 19.9 m either way gives 995 up or down.
  expect([await heightIn(app, -19_900, 0), await heightIn(app, 4000, 0), await heightIn(app, 19_900, 19_000)]).toEqual([-995, 200, 995]);
  await app.look('terrain-older-grid');
});
