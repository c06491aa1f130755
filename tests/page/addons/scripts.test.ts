/// Lua scripts in the running application.

import { expect, test } from 'vitest';
import { command } from '../harness';
import { site } from '../building/build';

test('a script draws a room as one step; one that fails or never ends leaves nothing', async () => {
  const { page, look, press } = await site();
  const walls = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.S.data!.walls.length);
  const steps = () => page.evaluate(() => halvynApp.ST.editor!.changes.map(({ label }) => label));
  await command(page, 'Script', 'Add-ons');
  const source = page.getByRole('textbox', { name: 'Script' });
  const output = page.getByRole('log', { name: 'Output' });
  const run = page.getByRole('button', { name: 'Run', exact: true });
  await run.click();
  await expect.poll(() => output.textContent()).toBe('4 walls\nDone.\n');
  expect([await walls(), await steps()]).toEqual([4, ['Script']]);
  await look('script');
  await press('Control+z');
  await expect.poll(walls).toBe(0);

  await source.fill('wj.walls_add{ points = { {0, 0}, {5000, 0} } }\nwj.walls_add{ points = {} }');
  await run.click();
  await expect.poll(() => output.textContent()).toContain('Nothing of it stays in the model.');
  expect([await walls(), await steps()]).toEqual([0, []]);

  await source.fill('wj.walls_add{ points = { {0, 0}, {5000, 0} } }\nwhile true do pcall(function() while true do end end) end');
  await run.click();
  await expect.poll(walls).toBe(1);
  await page.getByRole('button', { name: 'Stop', exact: true }).click();
  await expect.poll(() => output.textContent()).toContain('Stopped.');
  await expect.poll(walls).toBe(0);

  await page.getByRole('combobox', { name: 'Language' }).selectOption('Python');
  await run.click();
  await expect.poll(() => output.textContent()).toBe('Python is being loaded…\n4 walls\nDone.\n');
  expect([await walls(), await steps()]).toEqual([4, ['Script']]);
  await look('script-python');
  await source.fill('import orvane as wj\nwj.walls_add(points=[[0, 9000], [5000, 9000]])\nwj.walls_add(level="Attic", points=[[0, 0], [1, 0]])');
  await run.click();
  await expect.poll(() => output.textContent()).toMatch(/^line 3: No level "Attic".*\n?Nothing of it stays in the model/s);
  expect(await walls()).toBe(4);
});
