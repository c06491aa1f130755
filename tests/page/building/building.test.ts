/// A building from nothing with the tools of this room: what is drawn in the plan stands in 3D and in the tree, and
/// follows its levels.

import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { site } from './build';

test('three rooms, a fourth behind a separator, named and tagged, undone and done again', async () => {
  const app = await site();
  const { click, press, pick, fill, said, status } = app;
  // The last click closes the ring, so the first partition needs no Escape before it. Between the
  // partitions one is needed, or the click at x = 6000 would go on from (3000, 5900).
  const box = async () => {
    await press('w');
    for (const [x, y] of [[0, 0], [9000, 0], [9000, 6000], [0, 6000], [0, 0]]) await click(x, y);
    for (const x of [3000, 6000]) {
      await click(x, 100);
      await click(x, 5900);
      await press('Escape');
    }
    await press('Escape');
  };
  await box();
  // A label without an area gives NaN: it still counts towards the length but spoils the sum, so
  // the comparison of sums fails on it. The sort is by text, which does no harm as only length and
  // sum are used.
  const areas = async () => (await said()).plan.map((label) => Number(/([\d.]+) m²/.exec(label)?.[1])).sort();
  const three = await areas();
  expect(three).toHaveLength(3);
  await app.page.getByRole('tree', { name: 'Model' }).getByRole('treeitem', { name: /^Ground floor/ }).locator('.fold').click();
  await expect.poll(() => app.page.getByRole('tree', { name: 'Model' }).getByRole('treeitem', { name: /^Rooms/ }).innerText()).toContain('3');

  await pick('Separator');
  // The line spans the middle room from partition to partition at half its depth, so three areas
  // become four.
  await click(3100, 3000);
  await click(5900, 3000);
  await press('Escape');
  await press('Escape');
  const four = await areas();
  expect(four).toHaveLength(4);
  // A separator has no thickness to take from the rooms. One decimal means that the sums may
  // differ by less than 0.05 m², which leaves room for the rounding in the labels.
  expect(four.reduce((sum, area) => sum + area)).toBeCloseTo(three.reduce((sum, area) => sum + area), 1);

  await pick('Room');
  await fill('Name', 'Kitchen');
  await fill('Number', '101');
  await click(1500, 3000);
  expect(await status()).toMatch(/^101 Kitchen: /);
  // The name is emptied first, or the middle room's southern half would be placed as a second
  // Kitchen.
  await fill('Name', '');
  await click(4500, 1500);
  await app.page.keyboard.type('Hall'); // a name typed after the click is that room's
  await press('Enter');
  await press('Escape');
  await pick('Tag');
  await click(1500, 1500);
  await press('Escape');
  const named = await said();
  expect(named.plan).toEqual(expect.arrayContaining([expect.stringMatching(/^101 Kitchen [\d.]+ m²$/), expect.stringMatching(/^Hall/)]));
  await app.look('building-rooms');

  // The count is read once, before the first undo, and serves both loops, so exactly what was
  // undone is done again and can be compared with the labels in `named`.
  const steps = await app.page.evaluate(() => halvynApp.ST.editor!.changes.length);
  for (let i = 0; i < steps; i++) await press('Control+z');
  expect((await said()).plan).toEqual([]);
  for (let i = 0; i < steps; i++) await press('Control+y');
  expect(await said()).toEqual(named);
});

test('a level, a floor, a roof, and columns on a grid; a higher storey takes all with it', async () => {
  const app = await site();
  const { click, press, pick, fill, heights, status, level } = app;
  await press('w');
  for (const [x, y] of [[0, 0], [9000, 0], [9000, 6000], [0, 6000], [0, 0]]) await click(x, y);
  await press('Escape');
  await pick('Floor');
  await click(4000, 3000);
  await press('Escape');

  await pick('Levels');
  await pick('Add on top');
  // Each storey is 2800 high, so the new level stands at 2800 + 2800 = 5600.
  expect(await app.levels()).toEqual(['Level 2 +5600 mm', 'Upper floor +2800 mm', 'Ground floor 0 mm']);
  await level('Ground floor');
  await app.see();

  await pick('Grid');
  await fill('Across', '3');
  // `fill` asks for an exact label; this field is found by a part of its name, so it is filled
  // directly and needs its own Enter.
  await app.page.getByRole('textbox', { name: 'every' }).first().fill('4000');
  await press('Enter');
  await click(500, 500);
  await press('Escape');
  await pick('Column');
  await pick('At all crossings');
  await press('Escape');
  // Three lines across and two the other way give 3 × 2 = 6 crossings, with a column from floor to
  // floor at each.
  expect(await heights('IfcColumn')).toEqual([0, 2800, 6]);
  await pick('Roof');
  await fill('Pitch', '45');
  await click(4000, 3000);
  await press('Escape');
  const roof = await heights('IfcRoof');
  expect(roof[2]).toBe(1);
  // half the depth at 45 degrees, over walls as high as the storey
  expect(roof[1]).toBeGreaterThan(2800 + 2900);
  // The highest wall top is that of a gable. It must rise well above the storey's 2800, and is
  // kept to measure the change of height below.
  const [, gables] = await heights('IfcWall');
  expect(gables).toBeGreaterThan(2800 + 2500);
  await app.look('building-house');

  // The unit is typed along: 3.2 m is 3200, so 400 more than before.
  await fill('Height', '3.2 m');
  expect(await status()).not.toMatch(/not|can't/);
  expect(await heights('IfcColumn')).toEqual([0, 3200, 6]);
  // those under the gables go up to the roof
  expect((await heights('IfcWall'))[1] - gables).toBe(400);
  // Foot and top of the roof both rise by 400, while the third number, the count of roofs, stays
  // the same.
  expect((await heights('IfcRoof')).map((each, i) => each - roof[i])).toEqual([400, 400, 0]);
  // The upper storey keeps its own 2800, so Level 2 goes to 3200 + 2800 = 6000.
  expect(await app.levels()).toEqual(['Level 2 +6000 mm', 'Upper floor +3200 mm', 'Ground floor 0 mm']);

  const steps = await app.page.evaluate(() => halvynApp.ST.editor!.changes.length);
  for (let i = 0; i < steps; i++) await press('Control+z');
  expect(await app.page.evaluate(() => halvynApp.ST.model!.classOf.size)).toBe(0);
});

test('a beam bows, a ramp turns the long way round', async () => {
  const app = await site();
  const { page, click, press, pick, fill } = app;
  await pick('Beam');
  await fill('Bow', '1000');
  await click(0, 0);
  await click(6000, 0);
  await press('Escape');
  await press('Escape');
  await page.evaluate(() => {
    // `classOf` is keyed by ids within one model, while a selection takes keys, hence the added
    // `keyBase`.
    const { model } = halvynApp.models[0];
    const [id] = [...model.classOf].find(([, cls]) => cls === 'IfcBeam')!;
    halvynApp.select([model.keyBase + id]);
  });
  const bow = page.locator('.properties').getByLabel('Bow', { exact: true });
  // The field may group thousands with a space of some kind, so all white space goes before the
  // comparison.
  await expect.poll(async () => (await bow.inputValue()).replace(/\s/g, '')).toBe('1000');
  await press('Escape');

  await app.see({ x0: -9000, y0: -3000, x1: 21_000, y1: 27_000 });
  await pick('Ramp');
  await page.getByRole('combobox', { name: 'Form', exact: true }).first().selectOption('curved');
  await page.getByRole('combobox', { name: 'Way round', exact: true }).first().selectOption('ccw');
  await page.getByRole('combobox', { name: 'Length', exact: true }).first().selectOption('pointer');
  await fill('Width', '1200');
  for (const [x, y] of [[6000, 12_000], [18_000, 12_000], [6000, 100]]) await click(x, y); // a quarter clockwise, three quarters the other way
  await press('Escape');
  await app.look('building-curved');
  await press('Control+s');
  // Until the file is written with the sweep the match gives NaN and the poll goes on. A precision
  // of -1 allows less than 5 degrees either way, so a quarter turn of 90 fails.
  await expect.poll(async () => Number(/'Sweep',\$,IFC\w+\(([\d.]+)/.exec(await readFile(app.file, 'utf8'))?.[1])).toBeCloseTo(270, -1);
});
