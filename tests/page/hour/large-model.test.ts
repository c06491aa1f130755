/// What a newcomer does with a small house, done with a large one: `LARGE=/path/of/large.ifc npm test -- page`.
/// It takes minutes without a graphics card, so it only runs when it is asked for.

import { expect, test } from 'vitest';
import { start } from './start';

/**
 * Unset or empty, this skips the test below.
 */
const { LARGE: file } = process.env;

test.skipIf(!file)('a large model opens, and answers while it is worked with', { timeout: 900_000 }, async () => {
  // The setting is stored before the page's own scripts run, so the application finds it at its
  // first start.
  const { page } = await start({ files: [file!], prepare: (to) => to.addInitScript(() => localStorage.setItem('wj-space', 'paper')) });
  // This covers the waits and actions of the page. A poll by expect has its own limit, which is
  // why the search below is given 300 seconds again.
  page.setDefaultTimeout(300_000);
  // The clock begins once start has returned, so what start itself takes isn't part of the figure.
  const begun = performance.now();
  await page.getByText('What this file holds').first().waitFor();
  console.log(`open after ${Math.round((performance.now() - begun) / 1000)} s`);
  await page.getByRole('button', { name: 'Close', exact: true }).first().click();

  // Times are printed and not judged: a slow step fails by running into a timeout, and then no
  // time is printed for it. The time includes the waiting inside run, so each step waits for its
  // effect.
  const timed = async (name: string, run: () => Promise<unknown>) => {
    const from = performance.now();
    await run();
    console.log(`${name}: ${Math.round(performance.now() - from)} ms`);
  };
  const picked = () => page.evaluate(() => halvynApp.ST.viewer.selection.size);
  await timed('find all fire-rated doors', async () => {
    await page.keyboard.press('Control+f');
    await page.getByPlaceholder('Name, type, property or #number').fill('fire-rated doors');
    await page.keyboard.press('Enter');
    await expect.poll(picked, { timeout: 300_000 }).toBeGreaterThan(0);
  });
  await timed('hide them', async () => {
    await page.keyboard.press('Escape');
    await page.evaluate(() => halvynApp.commands.execute('show.hide'));
    // One hidden key is enough to show that the command has worked.
    await expect.poll(() => page.evaluate(() => halvynApp.ST.viewer.allKeys().some((key) => halvynApp.ST.viewer.vis.isHidden(key)))).toBe(true);
  });
  await timed('rename a wall', () =>
    page.evaluate(async () => {
      const { model } = halvynApp.ST;
      // The prefix also takes subtypes such as IfcWallStandardCase. A model without any wall would
      // fail here.
      const [wall] = [...model!.classOf].find(([, cls]) => cls.startsWith('IfcWall'))!;
      await halvynApp.edit((editor) => editor.setAttribute(wall, 'Name', 'North wall'));
    }),
  );
  await timed('undo', async () => {
    await page.evaluate(() => halvynApp.commands.execute('edit.undo'));
    // The command's own promise is awaited first, then the end of the work it may have left
    // running.
    await expect.poll(() => page.evaluate(() => halvynApp.ST.busy)).toBeFalsy();
  });
});
