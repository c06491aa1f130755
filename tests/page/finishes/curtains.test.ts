/// Two windows of a room get curtains, one of them a blind as well, and the schedules list what to sew. Then its walls are
/// drawn from inside, with the windows' marks.

import { expect, test } from 'vitest';
import { site } from '../building/build';

// The dialog writes the curtains and the blind, and the schedules are read back to see them. The
// elevations at the end need nothing but the room.
test('the walls of a room are dressed and drawn', async () => {
  const { page, click, press, see, tool } = await site();
  await see({ x0: -1000, y0: -1000, x1: 6000, y1: 5000 });
  // With void, evaluate doesn't wait for what the command returns, and the clicks can follow while
  // it runs.
  await page.evaluate(() => void halvynApp.commands.execute('room.draw'));
  for (const [x, y] of [[0, 0], [4000, 3000]]) await click(x, y);
  await press('Escape');
  await press('Escape');
  await tool('Window');
  for (const x of [1000, 2500]) await click(x, 0);
  await press('Escape');
  await press('Escape');
  await page.evaluate(() => void halvynApp.commands.execute('curtains.open'));
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Room 1, W1').selectOption('Both');
  await dialog.getByLabel('Room 1, W2').selectOption('A curtain');
  // 25 is out of range: the alert names the field and the dialog stays open. 2,5 with a decimal
  // comma is then accepted.
  await dialog.getByLabel('Fullness').fill('25');
  await dialog.getByRole('button', { name: 'Save' }).click();
  await expect.poll(() => dialog.getByRole('alert').textContent()).toContain('fullness');
  await dialog.getByLabel('Fullness').fill('2,5');
  await dialog.getByRole('button', { name: 'Save' }).click();
  await expect.poll(() => dialog.count()).toBe(0);
  // The first column is left out and the next three are kept. A schedule that isn't there yet
  // gives undefined, and the poll tries again.
  const rows = (kind: string) => page.evaluate((each) => halvynApp.ST.modelUi!.kit.schedules()[each]?.rows.map((row) => row.slice(1, 4)), kind);
  await expect.poll(() => rows('curtains')).toEqual([['W1', '1300 mm', '2190 mm'], ['W2', '1300 mm', '2190 mm']]);
  // Only W1 was given both, so W2 has no row among the blinds.
  await expect.poll(() => rows('blinds')).toEqual([['W1', '990 mm', '1200 mm']]);

  await page.evaluate(() => void halvynApp.commands.execute('room.elevations'));
  // A point inside the room chooses it.
  await click(3500, 2500);
  await page.getByRole('application', { name: 'Room 1, north wall' }).waitFor();
  // The four newest views are those of the walls, from north by east and south to west.
  const seen = () => page.evaluate(() => halvynApp.ST.views!.elevationViews().slice(-4).map(({ name }) => name));
  expect(await seen()).toEqual(['Room 1, north wall (1)', 'Room 1, east wall (2)', 'Room 1, south wall (3)', 'Room 1, west wall (4)']);
});
