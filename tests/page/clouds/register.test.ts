/// Three scans of the sample house, each in its scanner's own coordinates, are brought into one frame: by pairs
/// that are clicked or typed, then fitted, and opened beside the building.

import { readFile } from 'node:fs/promises';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { fit, toScreen } from '../../../bim/clouds/register/flat-view';
import { Session } from '../../../bim/clouds/register/register';
import { apply, inverse, type Point, transformPts } from '../../../bim/clouds/register/rigid';
import { loadCloud, readCloudInfo } from '../../../formats/clouds/read';
import { start } from '../app/start';
import { apart, scanHouse } from './scans';

/// Corners that can be seen from the living room and from the kitchen: the double door's and the window's (m).
const CORNERS: Point[] = [[1.9, 4.3, 2.1], [3.5, 4.3, 2.1], [1.7, 7.5, 2.2], [3.7, 7.5, 2.2]];

/// Where the window shows points after everything was fitted into sight: reckoned from the same files.
async function screenOf(page: Page, files: string[]) {
  // A session outside the browser repeats what the window does with the same files. The order of
  // the files must be the one they were chosen in, since both the frame and the placements follow
  // from it.
  const session = new Session();
  for (const path of files) {
    const file = new File([await readFile(path)], path);
    session.addScan({ name: path, size: file.size, head: '', cloud: await loadCloud(file, await readCloudInfo(file)) });
  }
  const { x: left, y: top, width, height } = (await page.locator('.scan-canvas').boundingBox())!;
  // The first 300,000 numbers are 100,000 points of three coordinates. The camera reckoned here
  // has to agree with the window's own, or the clicks would land beside the corners.
  const camera = fit(session.scans.map(({ work }, n) => transformPts(work.subarray(0, 300_000), session.local(n))), 'top', { width, height });
  // Seen from the top, the height drops out. The session's origin is taken off before projecting,
  // and the canvas's place on the page is added afterwards, because the mouse counts from the
  // page's corner.
  return ([x, y]: Point) => {
    const [right, down] = toScreen(x - session.origin[0], y - session.origin[1], camera, { width, height });
    return [left + right, top + down] as const;
  };
}

test('scans are placed by pairs, fitted, and shown beside the building', async () => {
  // Fewer rays than the default, and so a quicker test; rays that meet nothing leave no point.
  const scans = await scanHouse(120_000);
  const { page } = await start({ path: '?sample=house', downloads: true });
  await page.getByRole('tab', { name: 'File' }).first().click();
  await command(page, 'Register scans');
  const window = page.locator('.register-window');
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), window.locator('.flat-pane').getByRole('button', { name: 'Add scans' }).click()]);
  await chooser.setFiles(scans.map(({ path }) => path));
  const status = window.getByRole('status');
  // Hall is the last of the three files, so its message tells that the window has them all.
  await status.getByText('Hall.las added').waitFor();

  // the kitchen, by clicked pairs
  const screen = await screenOf(page, scans.map(({ path }) => path));
  const [living, kitchen, hall] = scans;
  for (const [n, corner] of CORNERS.entries()) {
    await window.getByRole('button', { name: 'Pick a pair' }).click();
    // The corner is known in the house's coordinates, and the inverse takes it into those of the
    // kitchen's scanner, where the unplaced scan is still drawn. The second click marks the same
    // corner in the living room, whose coordinates are the house's already.
    await page.mouse.click(...screen(apply(inverse(kitchen.toHouse), corner)));
    await status.getByText('Now click').waitFor();
    await page.mouse.click(...screen(apply(inverse(living.toHouse), corner)));
    // The text is matched as a part, so "1 pair" and "2 pairs" both fit. Waiting for it keeps the
    // next pair from starting before this one is counted.
    await status.getByText(`${n + 1} pair`).waitFor();
  }
  await window.getByRole('button', { name: 'Place by pairs' }).click();
  await status.getByText('placed by 4 pairs').waitFor();
  // The clicked pairs are rough; this step brings the scan from near to exact.
  await window.getByRole('button', { name: 'Fit to the others' }).click();
  await status.getByText('Kitchen fitted').waitFor();

  // the hall, by typed targets some centimetres off
  await window.getByRole('button', { name: /^Hall/ }).click();
  for (const name of ['Living room', 'Kitchen']) await window.getByRole('button', { name: `Hide ${name}` }).click();
  // With the other two hidden, this brings the hall alone into sight, which is the view that the
  // next camera is reckoned for.
  await window.getByRole('button', { name: 'Show all' }).click();
  const alone = await screenOf(page, [hall.path]);
  for (const [n, corner] of ([[5.3, 1.7, 2], [7.2, 0.4, 2], [6, 4, 2]] as Point[]).entries()) {
    await window.getByRole('button', { name: 'Type a target' }).click();
    await page.mouse.click(...alone(apply(inverse(hall.toHouse), corner)));
    const row = window.locator('.pair').nth(n);
    // The click takes some point near the corner, not the corner itself, so its real coordinates
    // are read back from the row's tip.
    const point = (await row.locator('.point').getAttribute('data-tip'))!.match(/-?\d+\.\d+/g)!.map(Number) as unknown as Point;
    // The true target is put off by 4 to 6 cm, differently for each pair. The first gets +0.05,
    // -0.04, +0.06 on X, Y, Z, and the second -0.04, +0.06, +0.05, so the errors aren't one common
    // shift.
    const target = apply(hall.toHouse, point).map((value, k) => value + [0.05, -0.04, 0.06][(k + n) % 3]);
    for (const [k, axis] of ['X', 'Y', 'Z'].entries()) await row.getByLabel(axis).fill(target[k].toFixed(3));
  }
  await window.getByRole('button', { name: 'Place by pairs' }).click();
  await window.getByRole('button', { name: 'Fit to the others' }).click();
  await status.getByText('Hall fitted').waitFor();

  await window.getByRole('button', { name: 'Project' }).click();
  const [saved] = await Promise.all([page.waitForEvent('download'), page.getByRole('menuitem', { name: 'Save project' }).click()]);
  // The saved file goes through the session's own check, and its matrices are then compared with
  // the ones the scans were made with.
  const project = Session.checkProject(JSON.parse(await readFile(await saved.path(), 'utf8')));
  // Less than 4 mm over a room round each scan. Targets that were centimetres off can't give this
  // by themselves, so the fit must have done its work.
  for (const [n, { toHouse }] of scans.entries()) expect(apart(project.scans[n].matrix, toHouse)).toBeLessThan(0.004);

  await window.getByRole('button', { name: 'Show in 3D' }).click();
  await window.waitFor({ state: 'detached' });
  await page.waitForFunction(() => globalThis.halvynCloud);
});
