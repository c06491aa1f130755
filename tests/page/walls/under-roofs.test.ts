/// Roof windows, walls under roofs and curtain walls as the plan shows and takes them. The folder that PAGES names is
/// tested instead of the last build.

import { expect, test } from 'vitest';
import { draw, emptyHouse, type Drawing } from '../plan/draws';

/**
 * Builds the same roofed house for each test and then works on it from the plan or the side view.
 * Results are read from the IFC elements and their stored settings, not from the picture. Clicks
 * with the same coordinates may pick different things, since roof, window and room lie above each
 * other. A tool is left with Escape before anything is picked.
 */
const pages = process.env.PAGES ? { pages: process.env.PAGES } : {};

/**
 * Draws four walls of 6000 by 4000 mm, puts a roof over them with one click inside, and leaves
 * both tools. It returns the drawing's own helpers with a counter of IFC elements by type.
 */
async function roofed(): Promise<Drawing & { count(type: string): Promise<number> }> {
  const app = await draw(await emptyHouse(), pages);
  const { click, press, tool } = app;
  await press('w');
  for (const [x, y] of [[0, 0], [6000, 0], [6000, 4000], [0, 4000], [0, 0]]) await click(x, y);
  await press('Escape');
  await press('Escape');
  await tool('Roof');
  await click(3000, 2000);
  await press('Escape');
  await press('Escape');
  return { ...app, count: (type) => app.page.evaluate((each) => halvynApp.ST.modelUi!.kit.writer().index.ofType(each).length, type) };
}

test('a roof window is picked in the plan under its roof, gets glazing bars and goes with its hole', async () => {
  const { click, press, page, tool, look, count } = await roofed();
  await tool('Roof window');
  await click(3000, 1000);
  await press('Escape');
  await press('Escape');
  await click(3000, 1000);
  // The remainder takes the model's share off the key and leaves the element's id: 2 ** 28 + 57
  // gives 57.
  const selected = () => page.evaluate(() => [...halvynApp.ST.viewer.selection].map((key) => halvynApp.cur()!.model.classOf.get(key % 2 ** 28) ?? ''));
  await press('Tab');
  expect(await selected()).not.toContain('IfcWindow'); // but what lies underneath
  // Tab has moved the selection on, so the window is picked again before its fields are used.
  await click(3000, 1000);
  await look('walls-roof-window');
  const parts = () => page.evaluate(() => {
    const w = halvynApp.ST.modelUi!.kit.writer();
    return w.bodyItemsOf(w.index.ofType('IFCWINDOW')[0]).length;
  });
  const before = await parts();
  await page.getByRole('textbox', { name: 'Bars across' }).fill('2');
  await press('Enter');
  // Each glazing bar is one more item in the window's body.
  expect(await parts()).toBe(before + 2);
  await click(3000, 1000);
  await press('Delete');
  // The house has no other openings, so zero also proves that the hole in the roof is gone.
  expect([await count('IFCWINDOW'), await count('IFCOPENINGELEMENT')]).toEqual([0, 0]);
});

test('a gable shows its roof from the side, and a curtain wall stands as its options say', async () => {
  const { click, press, page, tool, to, look } = await roofed();
  await click(5950, 2000);
  await page.evaluate(() => void halvynApp.commands.execute('wall.face'));
  const top = page.locator('.face-canvas .body');
  await top.waitFor();
  await look('walls-gable-side');
  const { height, width } = (await top.boundingBox())!;
  // This wall is the 4000 mm side: drawn that wide, its body must be more than 3600 mm high, gable
  // included.
  expect(height).toBeGreaterThan(width * 0.9);
  await press('Escape');
  await press('Escape');
  await tool('Curtain wall');
  await page.locator('[data-mp-cwmullion]').selectOption('');
  await page.locator('[data-mp-cwbase]').fill('500 mm');
  await press('Enter');
  await click(-2000, 0);
  await to(-2000, 4000);
  await look('walls-curtain-tool');
  await click(-2000, 4000);
  const curtain = await page.evaluate(() => {
    const w = halvynApp.ST.modelUi!.kit.writer();
    const { frame, mullions, border } = JSON.parse(String(w.readPset(w.index.ofType('IFCCURTAINWALL')[0], 'Orvane_Curtain')!.Settings));
    return [frame.o[2], mullions, border];
  });
  // The third number of the frame's origin is its height, here the 500 mm typed as base.
  expect(curtain).toEqual([500, false, false]);
});

test('Offset copies a beam', async () => {
  const { click, press, page, tool, count } = await roofed();
  await tool('Beam');
  await click(1000, 6000);
  await click(5000, 6000);
  await press('Escape');
  await press('Escape');
  // Counted beforehand, so the test holds whatever beams the house already has.
  const beams = await count('IFCBEAM');
  await page.evaluate(() => halvynApp.commands.execute('modify.offset'));
  await press('Enter');
  await press('Enter');
  await click(3000, 6000);
  await click(3000, 6500);
  // One more beam, not the same number, shows that Offset copied it and didn't move it.
  expect(await count('IFCBEAM')).toBe(beams + 1);
});
