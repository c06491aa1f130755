/// Points for the surveyor: made from the sample house, saved as a file, and held against the shots that come back.

import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { command, openApp } from '../harness';
import { drawIn } from '../plan/draws';

// Takes the point file the page saves, alters it in memory and hands it back as the surveyor's
// shots, so the expected counts follow from the page's own output and not from fixed coordinates.
// The rows parsed from the download are the shared state: one is shifted, the last is left out,
// and their number is the total in both messages. The panel must have made its points before it
// can save them.
test('the walls of a house are set out, and what was built is held against them', async () => {
  const app = await drawIn(await openApp({ path: '?sample=house', downloads: true }));
  const { page } = app;
  await command(page, 'Setting out', 'Site');
  const panel = page.locator('.setting-out');
  await panel.getByLabel('In front of it').fill('W');
  await panel.getByRole('button', { name: 'Make the points' }).click();
  await panel.getByRole('cell', { name: 'W1', exact: true }).waitFor();
  await app.look('setting-out');
  // The wait is set up before the click, since an event that fires before anyone listens is
  // missed.
  const download = page.waitForEvent('download');
  await panel.getByRole('button', { name: 'Save the point file…' }).click();
  const text = await readFile((await (await download).path())!, 'utf8');
  const rows = text.trim().split('\r\n').map((row) => row.split(','));
  expect([rows[0][0], rows.length > 5]).toEqual(['W1', true]);

  // one corner is 25 mm too far in the east, and one was forgotten
  rows[0][2] = (Number(rows[0][2]) + 0.025).toFixed(3);
  const shots = ['Pt,Northing,Easting,Elevation,Code', ...rows.slice(0, -1).map((row) => row.join(','))].join('\n');
  const chooser = page.waitForEvent('filechooser');
  await panel.getByRole('button', { name: 'Read what was built…' }).click();
  await (await chooser).setFiles({ name: 'shots.csv', mimeType: 'text/csv', buffer: Buffer.from(shots) });
  await panel.getByText(`${rows.length - 2} of ${rows.length} are within the tolerance`).waitFor();
  expect(await panel.getByRole('row', { name: /W1 Off/ }).count()).toBe(1);
  await app.look('setting-out-built');
  await panel.getByLabel('Tolerance, mm').fill('30');
  await panel.getByLabel('Tolerance, mm').press('Enter');
  // W1's 25 mm now falls inside 30 mm, while the forgotten point still counts in the total: of
  // eight points, six held before and seven hold now.
  await panel.getByText(`${rows.length - 1} of ${rows.length} are within the tolerance`).waitFor();
});
