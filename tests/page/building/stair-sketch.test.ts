/// A stair follows a walking line that is clicked, and one that is drawn in a stroke.

import { expect, test } from 'vitest';
import { site } from './build';

test('stairs are sketched', async () => {
  const { page, click, press, look, see, to, status } = await site();
  await see({ x0: -1000, y0: -1000, x1: 9000, y1: 7000 });
  // `void` drops the command's promise; `evaluate` would otherwise wait for it, and a command that
  // ends only with the sketch would block the clicks below.
  await page.evaluate(() => void halvynApp.commands.execute('stair.sketch'));
  const stairs = () => page.evaluate(() => {
    const w = halvynApp.ST.modelUi!.kit.writer();
    return w.index.ofType('IFCSTAIR').map((id) => w.readPset(id, 'Orvane_Stair')).map((set) => [set?.Kind, set?.Turn, set?.Split, set?.Angle]);
  });
  for (const [x, y] of [[0, 0], [2390, 0], [2390, 1100]] as const) await click(x, y);
  await to(0, 1100);
  await look('sketch-line');
  await click(0, 1100);
  // The line runs east, north and back west, so both turns go left. Its first leg points along x,
  // which is the angle 0. The fourth click finishes the stair without Enter.
  await expect.poll(stairs).toEqual([['u', 'left', 7, 0]]);

  const { mouse } = page;
  await to(5000, 6000);
  await mouse.down();
  // Each second point is 30 mm off the line, like a hand that shakes: 5800 % 400 is 200 and shifts
  // x to 5030, 5600 % 400 is 0 and leaves it at 5000.
  for (let y = 5800; y >= 3500; y -= 200) await to(5000 + (y % 400 ? 30 : 0), y);
  for (let x = 5200; x <= 8000; x += 200) await to(x, 3500 + (x % 400 ? 30 : 0));
  await look('sketch-stroke');
  await mouse.up();
  await expect.poll(status).toMatch('Stair drawn');
  // The first leg goes down the plan, hence -90, and the turn to the east is a left one. The stair
  // from the clicks stays first in the list, so this one is second.
  await expect.poll(async () => (await stairs())[1]).toEqual(['l', 'left', 7, -90]);
  await press('Escape');
  await press('Escape');
  await look('sketch-done');
});

test('a sketched stair becomes a family, whose height makes its steps', async () => {
  const { page, click, press, see } = await site();
  await see({ x0: -1000, y0: -1000, x1: 9000, y1: 7000 });
  await page.evaluate(() => void halvynApp.commands.execute('stair.sketch'));
  await page.getByLabel('Make it').selectOption('family');
  for (const [x, y] of [[0, 0], [2390, 0], [2390, 3000]] as const) await click(x, y);
  // A line of three points is not yet complete by itself, so Enter ends it.
  await press('Enter');
  const stairs = () => page.evaluate(() => {
    const w = halvynApp.ST.modelUi!.kit.writer();
    return w.index.ofType('IFCSTAIR').map((id) => w.read.str(w.read.a(id, 'Name')));
  });
  await expect.poll(stairs).toEqual(['Stair 1']);
  await press('Escape');
  const height = page.getByLabel('Height', { exact: true });
  await height.fill('3600');
  await height.press('Enter');
  // The size in use must name the new height, which shows that the change reached the family's
  // size and not just the field.
  await expect.poll(() => page.getByLabel('Size', { exact: true }).locator('option:checked').textContent()).toContain('3600');
});
