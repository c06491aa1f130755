/// Scripts in the running application: written, recorded, stopped halfway, and kept as buttons.

import { expect, test } from 'vitest';
import { command } from '../harness';
import { site } from '../building/build';

// Goes through Python first and Lua at the end, on one building. The undo or stop after each part
// brings the walls back to a known number, on which the next part counts.
test('a script draws a room as one step; one that fails or never ends leaves nothing', async () => {
  const { page, press } = await site();
  const walls = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.S.data!.walls.length);
  const steps = () => page.evaluate(() => halvynApp.ST.editor!.changes.map(({ label }) => label));
  await command(page, 'Script', 'Add-ons');
  const source = page.getByRole('textbox', { name: 'Script' });
  const output = page.getByRole('log', { name: 'Output' });
  const said = () => output.innerText();
  const run = page.getByRole('button', { name: 'Run', exact: true });
  await run.click();
  // Runs the script that the editor starts with, which draws four walls. Python is loaded by this
  // first run, hence the line before the output.
  await expect.poll(said).toMatch(/Python is loaded\.\n4 walls\nDone\.$/);
  await expect.poll(async () => [await walls(), await steps()]).toEqual([4, ['Script']]);
  await press('Control+z');
  await expect.poll(walls).toBe(0);

  // a house of two storeys, recorded: stair, floors and roof are drawn again, too
  const elements = () => page.evaluate(() => [...halvynApp.cur()!.model.classOf.values()].sort());
  await page.getByRole('button', { name: 'Record' }).click();
  await page.getByRole('tab', { name: 'Examples' }).click();
  await page.getByRole('button', { name: 'Open', exact: true }).nth(2).click();
  await run.click();
  await expect.poll(said).toMatch(/2 levels\nDone\.$/);
  // Two storeys of four walls, and still a single step to undo.
  await expect.poll(async () => [await walls(), await steps()]).toEqual([8, ['Script']]);
  const house = await elements();
  await page.getByRole('button', { name: /Stop recording/ }).click();
  // Stopping puts the recorded script in the editor. The stair has to come before the roof, and
  // the roof's line has to be the last.
  await expect.poll(() => source.inputValue()).toMatch(/wj\.stair_add.*wj\.roof_add\([^\n]*\n$/s);
  // Clears the model first, so that what stands afterwards comes from the recorded script alone.
  await press('Control+z');
  await expect.poll(walls).toBe(0);
  await run.click();
  await expect.poll(said).toMatch(/^(Python is loaded\.\n)?Done\.$/);
  await expect.poll(elements).toEqual(house);
  await press('Control+z');
  await expect.poll(walls).toBe(0);

  // to the cursor's line, and on
  await source.fill('import orvane as wj\nfor i in range(2):\n    # a wall\n    wj.walls_add(points=[[0, i * 9000], [5000, i * 9000]])\nprint("end")');
  await source.press('Control+Home');
  for (const key of ['ArrowDown', 'ArrowDown']) await source.press(key);
  await page.getByRole('button', { name: 'Run to the cursor’s line' }).click();
  await expect.poll(said).toContain('It waits before line 4.');
  await expect.poll(walls).toBe(0);
  await page.getByRole('button', { name: 'Run to the cursor’s line' }).click();
  await expect.poll(walls).toBe(1);
  await source.press('Control+End');
  await page.getByRole('button', { name: 'Run to the cursor’s line' }).click();
  await expect.poll(said).toMatch(/It waits before line 5\./);
  await page.getByRole('button', { name: 'Stop', exact: true }).click();
  await expect.poll(said).toContain('Stopped.');
  // Stopping takes back what the waiting script had already drawn.
  await expect.poll(walls).toBe(0);

  await source.fill('import orvane as wj, math; math.pi = 3\nwj.walls_add(points=[[0, 9000], [5000, 9000]])\nwj.walls_add(level="Attic", points=[[0, 0], [1, 0]])');
  await run.click();
  await expect.poll(said).toMatch(/line 3: No level "Attic".*Nothing of it stays in the model/s);
  await expect.poll(async () => [await walls(), await steps()]).toEqual([0, []]);
  // nor does what it did to Python
  await source.fill('import math\nprint(math.pi)');
  await run.click();
  // With the 3 left over from the failed script this would not match.
  await expect.poll(said).toMatch(/^3.14\d+\nDone\.$/m);

  await page.getByRole('combobox', { name: 'Language' }).selectOption('Lua');
  // The editor now holds a script in Lua, which draws four walls that stay for the next part.
  await run.click();
  await expect.poll(said).toMatch(/4 walls\nDone\.$/);
  await expect.poll(walls).toBe(4);
  // Here pcall would catch an error raised inside the inner loop, and the outer loop would start
  // it again. Stopping has to work even so.
  await source.fill('wj.walls_add{ points = { {0, 9000}, {5000, 9000} } }\nwhile true do pcall(function() while true do end end) end');
  await run.click();
  await expect.poll(walls).toBe(5);
  await page.getByRole('button', { name: 'Stop', exact: true }).click();
  // Only the wall of the stopped script goes; the four from the run before stay.
  await expect.poll(walls).toBe(4);
});

test('what was drawn while recording is drawn again in a new building, and kept as a button', async () => {
  const { page, tool, click, press } = await site();
  // Reduces the building to what a replay must reproduce. Lengths are rounded, so that small
  // differences in floating point do not count; types, sides and hands must match exactly.
  const built = () => page.evaluate(() => {
    const { walls, openings } = halvynApp.ST.modelUi!.kit.S.data!;
    const round = (points: readonly number[]) => points.map((value) => Math.round(value));
    return { walls: walls.map(({ a, b, typeKey, height, extSide }) => [...round([...a, ...b, height]), typeKey, extSide]), openings: openings.map(({ kind, typeKey, face, hand, offset, width, height }) => [kind, typeKey, face, hand, ...round([offset, width, height])]) };
  });
  await command(page, 'Script', 'Add-ons');
  const output = page.getByRole('log', { name: 'Output' });
  await page.getByRole('button', { name: 'Record' }).click();
  await expect.poll(() => output.innerText()).toContain('Recording.');
  // Brings the plan to a known part of the model, so that the clicks below fall inside the view.
  await page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.fit({ x0: -1000, y0: -1000, x1: 7000, y1: 5000 }));
  await command(page, 'Wall', 'Build');
  // The fifth point is the first again, which closes the room: five clicks, four walls.
  for (const [x, y] of [[0, 0], [0, 4000], [6000, 4000], [6000, 0], [0, 0]]) await click(x, y);
  await press('Escape');
  await press('Escape');
  await tool('Door');
  // The middle of the wall along y = 0, which runs from 0 to 6000.
  await click(3000, 0);
  await press('Escape');
  await press('Escape');
  // The chain of walls counts as one step and the door as the other.
  const stop = page.getByRole('button', { name: /Stop recording \(2\)/ });
  await stop.waitFor();
  const first = await built();
  expect([first.walls.length, first.openings.length]).toEqual([4, 1]);
  await stop.click();
  await expect.poll(() => output.innerText()).toContain('2 steps were recorded.');

  await page.evaluate(() => void halvynApp.commands.execute('file.new'));
  const dialog = page.getByRole('dialog', { name: 'New building' });
  await dialog.getByLabel('Height of each').fill('2.8 m'); // walls reach the next level
  await dialog.getByRole('button', { name: 'Create' }).click();
  await page.getByRole('button', { name: 'Don’t save' }).click();
  // The old model can still be the current one after the click, so the wait is for another name as
  // well as for a level.
  await page.waitForFunction(() => halvynApp.cur()?.name !== 'house.ifc' && halvynApp.ST.modelUi!.kit.S.level && !halvynApp.ST.busy);
  await page.getByRole('button', { name: 'Run', exact: true }).click();
  await expect.poll(() => output.innerText()).toMatch(/Done\.$/);
  // The building is new, so equal walls and openings can only come from the recorded script.
  await expect.poll(built).toEqual(first);

  await page.getByRole('tab', { name: 'My scripts' }).click();
  await page.getByRole('button', { name: 'Keep as a button…' }).click();
  await page.keyboard.type('Draw my hut');
  await page.keyboard.press('Enter');
  await page.getByRole('tab', { name: 'Add-ons', exact: true }).click();
  await page.getByRole('button', { name: 'Draw my hut', exact: true }).click();
  // The button draws in the same building, on top of the first hut: 4 + 4 walls.
  await expect.poll(async () => (await built()).walls.length).toBe(8);
  // The step takes the name of the button, where a run from the editor is called Script.
  await expect.poll(() => page.evaluate(() => halvynApp.ST.editor!.changes.at(-1)!.label)).toBe('Draw my hut');
});
