/// A roof over an L-shaped house as somebody finishes it: a gable, gutters, a dormer, and a wall that moves under all.

import { expect, test } from 'vitest';
import { site } from './build';

test('a gable, gutters and a dormer on an L-shaped house follow a wall that moves', async () => {
  const app = await site();
  const { page, pick, click, press, look } = app;
  const count = (type: string) => page.evaluate((each) => halvynApp.ST.modelUi!.kit.writer().index.ofType(each).length, type);
  // The tests below count changes, so that each action of the user is shown to be one step to
  // undo, whatever else it alters.
  const steps = () => page.evaluate(() => halvynApp.ST.editor!.changes.length);
  await press('w');
  for (const [x, y] of [[0, 0], [12_000, 0], [12_000, 7000], [7000, 7000], [7000, 11_000], [0, 11_000], [0, 0]]) await click(x, y);
  await press('Escape');
  await press('Escape');
  await app.see({ x0: -3000, y0: -3000, x1: 14_000, y1: 14_000 });
  await pick('Roof');
  // With hipped ends the roof starts without a gable, so the one made below comes from the click
  // alone.
  await page.getByRole('combobox', { name: 'Ends' }).selectOption('hip');
  await click(3000, 3000);
  await press('Escape');
  await press('Escape');
  // Taken after walls and roof are done, so gable, gutter and dormer bring it to 1, 2 and 3 more.
  let before = await steps();

  // The eastern wall line is at x = 12000; a point 600 outside it meets the overhanging roof and
  // not the wall.
  await click(12_600, 3000);
  await look('roof-l-picked');
  await click(12_100, 3500);
  expect(await steps()).toBe(before + 1);
  await look('roof-l-gable');
  const pitch = page.getByRole('textbox', { name: 'Edge 1: Pitch' });
  await pitch.fill('45');
  await pitch.press('Enter');
  await expect.poll(() => pitch.inputValue()).toBe('45°');
  await look('roof-l-pitches');
  await press('Control+z');
  await expect.poll(() => pitch.inputValue()).toBe('35°');

  await page.evaluate(() => halvynApp.commands.execute('roof.gutter'));
  await click(3000, -600);
  // The changed pitch was undone and no longer counts, which leaves the gable and the gutter.
  expect(await steps()).toBe(before + 2);
  await press('Escape');
  await page.evaluate(() => halvynApp.commands.execute('roof.dormer'));
  await app.to(6000, 700);
  await look('roof-l-dormer');
  await click(6000, 700);
  expect(await steps()).toBe(before + 3);
  await press('Escape');
  await press('Escape');
  // The dormer brings its window with it; no other has been placed.
  expect(await count('IFCWINDOW')).toBe(1);
  await look('roof-l-done');
  before = await steps();
  await click(4000, 60);
  const wall = await page.evaluate(() => {
    const { kit } = halvynApp.ST.modelUi!;
    const { a, b } = kit.wallsHere.find(({ id }) => kit.selectedKeys().includes(kit.kb + id))!;
    return [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2] as [number, number];
  });
  await app.to(...wall);
  await page.mouse.down();
  await app.to(wall[0], wall[1] - 200);
  await app.to(wall[0], wall[1] - 400);
  // The length is typed while the button is still down, after the pointer has gone only 400. The
  // release then ends the move as a single change, with the roof and its parts included.
  await page.keyboard.type('1 m');
  await page.mouse.up();
  await expect.poll(steps).toBe(before + 1);
  await press('Escape');
  await look('roof-l-moved');
  // `level` clicks in the levels list, so its panel has to be in view before.
  await page.evaluate(() => halvynApp.ST.workspace!.reveal('levels'));
  await app.level('Upper floor');
  await look('roof-l-upper');
});
