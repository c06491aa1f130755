/// Maps under a building that knows its place on the earth.

import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { dataFolder, hasData } from '../../corpus/data';
import { draw } from '../plan/draws';
import { Picture, serveMaps } from './tile-server';

const LAT = 48;
const LON = 9; // on the central meridian of UTM zone 32, where its easting is 500 km
const TURN = 30; // degrees from grid east to the house's x axis
const RED = [220, 20, 20] as const;
const BLUE = [20, 40, 220] as const;

/// The northing of a latitude on the central meridian: the meridian's length from the equator, times 0.9996.
function northing(lat: number): number {
  const [a, f] = [6378137, 1 / 298.257222101];
  const e2 = f * (2 - f);
  const steps = 20_000;
  const to = (lat * Math.PI) / 180;
  let sum = 0;
  for (let i = 0; i < steps; i++) sum += (1 - e2 * Math.sin(((i + 0.5) * to) / steps) ** 2) ** -1.5;
  return (0.9996 * a * (1 - e2) * sum * to) / steps;
}

/// The sample house with its origin at LON, LAT, or where nobody said where it stands.
async function house(placed = true): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'maps-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const text = await readFile(join(dataFolder, 'models/ifc4/Ifc4_SampleHouse.ifc'), 'latin1');
  const angle = (TURN * Math.PI) / 180;
  const lines = `#900001=IFCPROJECTEDCRS('EPSG:25832',$,$,$,$,$,#44);
#900002=IFCMAPCONVERSION(#95,#900001,500000.,${northing(LAT).toFixed(4)},400.,${Math.cos(angle)},${Math.sin(angle)},0.001);
`;
  const unplaced = text.replace(/\(51,30,0,549316\),\(0,-7,-34,-450321\)/, '$,$');
  const file = join(folder, 'house.ifc');
  await writeFile(file, placed ? unplaced.replace(/ENDSEC;\s*END-ISO/, `${lines}ENDSEC;\nEND-ISO`) : unplaced, 'latin1');
  return file;
}

/// Pictures come one by one.
const soon = <T>(what: () => T) => expect.poll(what);

const openMaps = async (page: Page) => {
  await page.evaluate(() => void halvynApp.commands.execute('view.maps'));
  return page.getByRole('dialog', { name: 'Maps' });
};

const closeMaps = (page: Page) => page.getByRole('dialog', { name: 'Maps' }).getByRole('button', { name: 'Close' }).last().click();

/// Where the blue or red dot stands in the plan, in millimetres from the model's origin, or null when it isn't there.
const dotIn = (page: Page, color: 'red' | 'blue') =>
  page.evaluate((wanted) => {
    const { pv, S } = halvynApp.ST.modelUi!.kit;
    pv.draw();
    const { width, height } = pv.canvas;
    const { data } = pv.canvas.getContext('2d')!.getImageData(0, 0, width, height);
    const [own, others] = wanted === 'red' ? [0, [1, 2]] : [2, [0, 1]];
    let [n, x, y] = [0, 0, 0];
    for (let i = 0; i < data.length; i += 4) {
      if (data[i + own] - Math.max(...others.map((channel) => data[i + channel])) < 90) continue;
      n++;
      x += ((i / 4) % width) + 0.5;
      y += Math.floor(i / 4 / width) + 0.5;
    }
    if (n < 20) return null;
    const [px, py] = pv.fromCanvas(x / n / pv.dpr, y / n / pv.dpr);
    const m = S.planM!;
    return [m[0] * px + m[4] * py + m[12], m[1] * px + m[5] * py + m[13]];
  }, color);

/// A place north of the origin, in the model's own axes.
const north = (metres: number) => [metres * 1000 * Math.sin((TURN * Math.PI) / 180), metres * 1000 * Math.cos((TURN * Math.PI) / 180)];

const away = (p: number[] | null, q: number[]) => (p ? Math.hypot(p[0] - q[0], p[1] - q[1]) : Infinity);

test.skipIf(!hasData)('a map lies under the plan and the 3D view where the earth has it, and follows the building', async () => {
  const server = await serveMaps();
  const [south, up] = [LAT - 0.0001, LAT + 0.00012];
  server.dots = [{ lon: LON, lat: south, color: RED }, { lon: LON, lat: up, color: BLUE }];
  const file = await house();
  const app = await draw(file);
  const { page } = app;
  await page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.fit({ x0: -25_000, y0: -25_000, x1: 25_000, y1: 25_000 }));

  const dialog = await openMaps(page);
  await dialog.getByLabel('Address of a map service').fill(server.tiles);
  await dialog.getByLabel('Source to be named').fill('© Test maps');
  await dialog.getByRole('button', { name: 'Add', exact: true }).click();
  await dialog.getByText('It shows once maps may use the internet').waitFor();
  expect(server.asked).toEqual([]);
  await dialog.getByLabel('Maps may use the internet').check();

  // to the north is north, and to a few centimetres
  const [red, blue] = [north(northing(south) - northing(LAT)), north(northing(up) - northing(LAT))];
  await soon(async () => away(await dotIn(page, 'red'), red)).toBeLessThan(150);
  await soon(async () => away(await dotIn(page, 'blue'), blue)).toBeLessThan(150);
  expect(await page.getByText('© Test maps').filter({ visible: true }).count()).toBe(3); // in the dialog and on both panes
  await closeMaps(page);

  // the same place on the ground of the 3D view
  const seen = () =>
    page.evaluate(([x, y]) => {
      const { viewer } = halvynApp.ST;
      viewer.view('top');
      viewer.frameBounds({ min: [-20, 0, -20], max: [20, 3, 20] });
      const { ifc } = halvynApp.cur()!;
      const m = ifc.api.GetCoordinationMatrix(ifc.mid); // models far from their origin are brought near in the view
      const { canvas, camera } = viewer;
      camera.updateMatrixWorld();
      const at = viewer.scene.getObjectByName('ground')!.position.clone();
      const place = at.set(x / 1000 + m[12], at.y, -y / 1000 + m[14]).project(camera);
      const copy = document.createElement('canvas');
      Object.assign(copy, { width: canvas.width, height: canvas.height });
      const ctx = copy.getContext('2d')!;
      viewer.draw(true);
      ctx.drawImage(canvas, 0, 0);
      return [...ctx.getImageData(((place.x + 1) / 2) * canvas.width, ((1 - place.y) / 2) * canvas.height, 1, 1).data];
    }, blue);
  await soon(async () => {
    const [r, g, b] = await seen();
    return b - Math.max(r, g);
  }).toBeGreaterThan(90);
  await app.look('maps');

  // the building moves 5 m to the north, and the map goes the other way
  const moved = (northing(LAT) + 5).toFixed(4);
  await page.evaluate(() => void halvynApp.commands.execute('site.position'));
  await page.getByRole('textbox', { name: 'Northing' }).fill(moved);
  await page.getByRole('button', { name: 'Change the position' }).click();
  const [redMoved] = [north(northing(south) - northing(LAT) - 5)];
  await soon(async () => away(await dotIn(page, 'red'), redMoved)).toBeLessThan(150);
  await page.keyboard.press('Control+z');
  await soon(async () => away(await dotIn(page, 'red'), red)).toBeLessThan(150);

  // off is gone, and one step that can be taken back
  await openMaps(page);
  await dialog.getByRole('checkbox', { name: /^Show / }).uncheck();
  await soon(() => dotIn(page, 'red')).toBeNull();
  await closeMaps(page);
  expect(await page.getByText('© Test maps').filter({ visible: true }).count()).toBe(0);
  await page.keyboard.press('Control+z');
  await soon(async () => away(await dotIn(page, 'red'), red)).toBeLessThan(150);

  // saved with the project; but another person's browser asks nothing by itself
  await page.keyboard.press('Control+s');
  await soon(async () => (await readFile(file, 'latin1')).includes('Orvane_MapLayers')).toBe(true);
  const other = await draw(file);
  server.asked.length = 0;
  const again = await openMaps(other.page);
  await again.getByLabel('Maps may use the internet').check();
  await again.getByText('Came with the file').waitFor();
  expect(server.asked).toEqual([]);
  await again.getByRole('checkbox', { name: /^Show / }).check();
  await soon(async () => away(await dotIn(other.page, 'red'), red)).toBeLessThan(150);

  // who allowed it once sees it whenever the project is opened
  const allowed = await other.page.evaluate(() => localStorage.getItem('halvyn.maps')!);
  const later = await draw(file, { prepare: (to) => to.addInitScript((kept) => localStorage.setItem('halvyn.maps', kept), allowed) });
  await soon(async () => away(await dotIn(later.page, 'red'), red)).toBeLessThan(150);
});

test.skipIf(!hasData)('a building without a place is told where to get one', async () => {
  const app = await draw(await house(false));
  const dialog = await openMaps(app.page);
  await dialog.getByText('This building has no place on the earth yet').waitFor();
  await dialog.getByRole('button', { name: 'Place the building…' }).click();
  await app.page.getByRole('dialog', { name: 'Coordinate system' }).waitFor();
});

test.skipIf(!hasData)('a server that fails is told of; a WMS and an aerial picture of the person lie in their places', async () => {
  const server = await serveMaps();
  server.dots = [{ lon: LON, lat: LAT + 0.00012, color: BLUE }];
  const blue = north(northing(LAT + 0.00012) - northing(LAT));
  const file = await house();
  // a picture of 200 × 200 pixels of 25 cm, with a red dot 10 m east and 5 m south of the house's origin
  const world = [0.25, 0, 0, -0.25, 500_000 - 25 + 0.125, northing(LAT) + 25 - 0.125].join('\n');
  const aerial = new Picture(200, 200, [120, 130, 110]);
  aerial.fill(138, 118, 4, 4, RED);
  const [picture, place] = ['aerial.png', 'aerial.pgw'].map((name) => join(dirname(file), name));
  await writeFile(picture, aerial.marked([], 0, 0, 1));
  await writeFile(place, world);

  const app = await draw(file, { prepare: (to) => to.addInitScript((at) => localStorage.setItem('orvane.folders', JSON.stringify([at])), dirname(file)) });
  const { page } = app;
  await page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.fit({ x0: -25_000, y0: -25_000, x1: 25_000, y1: 25_000 }));
  const dialog = await openMaps(page);
  await dialog.getByLabel('Maps may use the internet').check();
  const address = dialog.getByLabel('Address of a map service');

  server.answer = (_, response) => void response.writeHead(500).end();
  await address.fill(server.tiles);
  await dialog.getByRole('button', { name: 'Add', exact: true }).click();
  await dialog.getByText('The server answers with an error (500)').waitFor();
  await dialog.getByText('Not asked any more').waitFor();
  await dialog.getByRole('button', { name: /^Remove / }).click();
  await dialog.getByText('No map yet').waitFor();

  server.answer = null;
  await address.fill(`${server.url}/wms?api_key=secret`);
  await dialog.getByRole('button', { name: 'Find maps' }).click();
  await dialog.getByRole('button', { name: /Roads/ }).click();
  await soon(async () => away(await dotIn(page, 'blue'), blue)).toBeLessThan(150);
  const stored = () => page.evaluate(() => JSON.stringify(halvynMaps!.layers));
  expect(server.asked.at(-1)).toContain('api_key=secret');
  expect(await stored()).not.toContain('secret');

  await dialog.getByRole('button', { name: 'Picture with a world file…' }).click();
  await page.getByRole('option', { name: /aerial.pgw/ }).click();
  await page.getByRole('option', { name: /aerial.png/ }).click({ modifiers: ['Control'] });
  await page.getByRole('button', { name: 'Open', exact: true }).click();
  const angle = (TURN * Math.PI) / 180;
  const [east, up] = [10_000, -5000];
  const red = [east * Math.cos(angle) + up * Math.sin(angle), up * Math.cos(angle) - east * Math.sin(angle)];
  await soon(async () => away(await dotIn(page, 'red'), red)).toBeLessThan(150);
  await app.look('maps-picture');
  app.errors.length = 0; // the browser tells of each failed request
});
