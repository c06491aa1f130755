/// A person opens a scan, with and without a building, measures on it, crops it and takes it away.

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { lasFile, type SmallPoint } from '../../../formats/clouds/small-clouds';
import { start } from '../app/start';

/**
 * Makes a small LAS scan of a room at known map coordinates and drives the point cloud tools with
 * it in the browser. Because every size is known beforehand, a distance, a latitude and the memory
 * given back can be checked as numbers. The first test opens the scan alone, measures on it and
 * closes it; the second sets it beside the sample building and crops it, with undo and redo. Both
 * write their scan to a temporary folder that is removed when the test ends.
 */
const UTM = 'PROJCS["ETRS89 / UTM zone 32N",GEOGCS["ETRS89",DATUM["ETRS89",SPHEROID["GRS 1980",6378137,298.257222101]],UNIT["degree",0.0174532925199433]],UNIT["metre",1],AUTHORITY["EPSG","25832"]]';

/// The walls and the floor of a room of 6 × 4 × 3 m on the map, a point every 2 cm.
async function room(name: string): Promise<string> {
  const points: SmallPoint[] = [];
  // A height of exactly 0 counts as floor and gets another colour and code than the walls, which
  // is why the walls start at 0.02.
  const put = (x: number, y: number, z: number) => points.push({ x: 691_000 + x, y: 5_334_000 + y, z: 520 + z, rgb: z ? [200, 180, 150] : [120, 120, 125], intensity: 100, code: z ? 6 : 2 });
  // The floor has about 301 × 201 points and the two walls about 301 × 150 and 201 × 150, some
  // 135,800 in all. The memory check at the end of the first test leans on this number.
  for (let x = 0; x <= 6; x += 0.02) {
    for (let y = 0; y <= 4; y += 0.02) put(x, y, 0);
    for (let z = 0.02; z <= 3; z += 0.02) put(x, 4, z);
  }
  for (let y = 0; y <= 4; y += 0.02) for (let z = 0.02; z <= 3; z += 0.02) put(0, y, z);
  const folder = await mkdtemp(join(tmpdir(), 'cloud-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const file = join(folder, name);
  // The offset lies at the corner of the room: LAS keeps coordinates as scaled integers, and the
  // offset keeps those small.
  await writeFile(file, lasFile(points, { offset: [691_000, 5_334_000, 520], wkt: UTM }));
  return file;
}

test('a scan alone is measured and located, and leaves nothing behind', async () => {
  const { page, context, look } = await start({ files: [await room('room.las')] });
  const bar = page.getByRole('toolbar', { name: 'Point cloud' });
  await bar.waitFor();
  // the corners of the room, which stands on the view's origin
  const seen = (point: number[]) => page.evaluate((at) => halvynApp.ST.viewer.project(at)!, point);
  const measure = () => page.evaluate(() => halvynApp.ST.meas?.items.at(-1));
  // The corners are turned into pixels once, just before the click, so the view must have come to
  // its standing position first.
  await expect.poll(() => page.evaluate(() => halvynApp.ST.viewer.standing)).toBe('iso');
  await page.keyboard.press('m');
  // In the view y is up and the room is centred, so (-3, 0, 2) and (3, 0, 2) are the map corners
  // (0, 0) and (6, 0): 6 m apart.
  for (const corner of [[-3, 0, 2], [3, 0, 2]]) {
    const { x, y } = await seen(corner);
    await page.mouse.click(x, y);
  }
  await expect.poll(measure).toMatchObject({ kind: 'distance' });
  // One decimal means within 5 cm, which leaves room for a click that lands on a neighbouring
  // point of the 2 cm grid.
  expect(((await measure()) as { value: number }).value).toBeCloseTo(6, 1);

  await bar.getByRole('button', { name: 'Longitude and latitude of a point' }).click();
  const { x, y } = await seen([-3, 0, 2]);
  await page.mouse.click(x, y);
  // 48.13° N, 11.57° E by the formulas of the projection
  await expect.poll(measure).toMatchObject({ kind: 'point', label: expect.stringMatching(/^48\.1\d+, 11\.5\d+$/), text: expect.stringContaining('ETRS89 / UTM zone 32N') });
  await look('cloud-measured');

  const cdp = await context.newCDPSession(page);
  // Garbage is collected before each reading, or buffers already let go would still be counted. If
  // the browser doesn't report the figure, both readings are 0 and the check below fails instead
  // of passing unnoticed.
  const bytes = async () => {
    await cdp.send('HeapProfiler.collectGarbage');
    return ((await cdp.send('Runtime.getHeapUsage')) as { backingStorageSize?: number }).backingStorageSize ?? 0;
  };
  const before = await bytes();
  await bar.getByRole('button', { name: 'Close the point cloud' }).click();
  await page.getByRole('button', { name: 'New building' }).first().waitFor(); // the start screen is back
  // At least 1,950,000 bytes must come free, reckoned with slightly fewer points than the room
  // has. It is polled because the release may come a little after the start screen.
  await expect.poll(async () => before - (await bytes())).toBeGreaterThan(130_000 * 15);
});

test('a scan beside a building is cropped, and the project keeps the box', async () => {
  const scan = await room('hall.las');
  // Without the browser's own file picker the app has to use a file input, whose chooser the test
  // can catch.
  const { page, look } = await start({ path: '?sample', desktop: false, prepare: (each) => each.addInitScript(() => delete (window as { showOpenFilePicker?: unknown }).showOpenFilePicker) });
  await page.waitForFunction(() => globalThis.halvynApp?.models.length === 1 && !halvynApp.ST.busy);
  const chooser = page.waitForEvent('filechooser');
  // The void keeps evaluate from waiting for the command, which may not end before a file has been
  // chosen below.
  await page.evaluate(() => void halvynApp.commands.execute('cloud.open'));
  await (await chooser).setFiles(scan);
  await page.getByRole('status').filter({ hasText: 'in the middle of the model' }).first().waitFor();
  await page.getByRole('button', { name: 'Crop box' }).click();
  const height = page.getByLabel('Size along Z');
  await height.fill('1 m');
  await height.press('Enter');
  // The whole crop is one change in the editor, so a single undo takes it back.
  await expect.poll(() => page.evaluate(() => halvynApp.ST.editor!.changes.length)).toBe(1);
  await look('cloud-cropped');
  await page.getByRole('button', { name: 'Undo' }).first().click();
  await page.getByRole('button', { name: 'Crop the cloud' }).waitFor();
  await page.getByRole('button', { name: 'Redo' }).first().click();
  // The field reads "1 m" and answers in millimetres; redo must restore that size and not merely
  // the box.
  await expect.poll(() => height.inputValue()).toBe('1000');
});
