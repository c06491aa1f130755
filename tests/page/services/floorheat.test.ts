/// Floor heating in a house of four rooms: a manifold at a wall, four clicks, and the loops are there, joined, and read
/// back from the saved file.

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { filletPath, pathClash, type Point3 } from '../../../engines/floorheat';
import { site } from '../building/build';
import { draw } from '../plan/draws';

/**
 * This function is sent into the page and runs there, so it can use what the page has, such as
 * halvynApp, but nothing declared in this module.
 */
const text = () => new TextDecoder().decode(halvynApp.ST.editor!.api.file(halvynApp.ST.editor!.mid!).save());
/// How many pairs of loops come too close.
function clashes(file: string): number {
  // The stored points are JSON inside a quoted IFC text, and the lazy group stops at the first
  // quote followed by a bracket. What is compared is the path filletPath makes of them, not the
  // stored points.
  const pipes = [...file.matchAll(/'PointsMm',\$,IFCTEXT\('(.*?)'\)/g)].map(([, points]) => filletPath(JSON.parse(points) as Point3[], 80).pts);
  // The slice after i takes each pair once and keeps a path from being compared with itself: four
  // loops give 3 + 2 + 1 = 6 comparisons.
  return pipes.flatMap((one, i) => pipes.slice(i + 1).filter((other) => pathClash(one, other, 17))).length;
}
/**
 * The lengths come in the order in which they stand in the file, so the comparison after reopening
 * checks that order too.
 */
const lengths = (file: string) => [...file.matchAll(/'LengthMm',\$,IFCREAL\(([\d.]+)\)/g)].map(([, mm]) => Number(mm));

test('four rooms are heated from one manifold', async () => {
  const { page, tool, pick, click, press, look, see } = await site();
  await tool('Wall');
  for (const [x, y] of [[0, 0], [9000, 0], [9000, 8000], [0, 8000], [0, 0]] as const) await click(x, y);
  await press('Escape');
  await press('Escape');
  // Two walls of full depth leave a strip 2000 wide between x 3500 and 5500, and two short ones
  // halve the sides at y 4000. The four rooms lie left and right of the strip, and the manifold
  // goes into the strip.
  for (const [x0, y0, x1, y1] of [[3500, 0, 3500, 8000], [5500, 0, 5500, 8000], [0, 4000, 3500, 4000], [5500, 4000, 9000, 4000]] as const) {
    // Clicks go on from one another, as the outline above does, so each inner wall is begun afresh
    // and ended before the next one starts.
    await page.evaluate(() => halvynApp.ST.modelUi!.kit.setTool('wall'));
    await click(x0, y0);
    await click(x1, y1);
    await press('Escape');
    await press('Escape');
  }
  await see({ x0: -500, y0: -500, x1: 9500, y1: 8500 });
  await page.getByRole('tab', { name: 'Services', exact: true }).first().click();
  await pick('Equipment');
  await page.locator('.plan-options [data-option="kind"] select').selectOption('manifold');
  await click(4500, 250);
  await press('Escape');
  await pick('Floor heating');
  for (const [x, y] of [[1500, 2000], [1500, 6000], [7000, 2000], [7000, 6000]] as const) await click(x, y);
  await look('floorheat-picked');
  await page.keyboard.press('Enter');
  await expect.poll(async () => lengths(await page.evaluate(text)).length).toBe(4);
  // The bound is 100 m for one loop, with the lengths in millimetres.
  for (const mm of lengths(await page.evaluate(text))) expect(mm).toBeLessThan(100_000);
  expect(clashes(await page.evaluate(text))).toBe(0);
  // a room that is picked once more is laid again, here closer, and keeps clear of the others
  const first = await page.evaluate(() => halvynApp.ST.editor!.changes.length);
  await page.locator('.plan-options [data-option="spacing"] input').fill('150');
  // This Enter belongs to the spacing field; the one after the click lays the room.
  await page.keyboard.press('Enter');
  await click(1500, 2000);
  await page.keyboard.press('Enter');
  // Laying a room again is a single change. The count of lengths stays at four, so the new loop
  // has taken the place of the old one.
  await expect.poll(() => page.evaluate(() => halvynApp.ST.editor!.changes.length)).toBe(first + 1);
  await expect.poll(async () => lengths(await page.evaluate(text))).toHaveLength(4);
  await expect.poll(async () => clashes(await page.evaluate(text))).toBe(0);
  // The pattern takes the digits before the decimal point, and sorting makes the order in the file
  // irrelevant. The new spacing reaches the room picked again, while the other three keep 200.
  await expect.poll(async () => [...(await page.evaluate(text)).matchAll(/'SpacingMm',\$,IFCREAL\((\d+)/g)].map(([, mm]) => mm).sort()).toEqual(['150', '200', '200', '200']);
  await press('Escape');
  await page.evaluate(() => halvynApp.ST.viewer.view('top'));
  await look('floorheat');

  const saved = await page.evaluate(text);
  const folder = await mkdtemp(join(tmpdir(), 'heat-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  await writeFile(join(folder, 'saved.ifc'), saved);
  const again = await draw(join(folder, 'saved.ifc'));
  expect(lengths(await again.page.evaluate(text))).toEqual(lengths(saved));
  expect(await again.page.evaluate(() => Object.keys(halvynApp.ST.modelUi!.kit.schedules()))).toContain('ufh');
});
