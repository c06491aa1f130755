/// What is written on a model, and what is shown of it: a dimension that also sets its length, words that point at a
/// place, a box that cuts, and shadows.

import { expect, test } from 'vitest';
import { command, showPanel } from '../harness';
import { newModel } from './drive';

test('a typed dimension resizes a box, and words are written, changed, undone and kept', async () => {
  const app = await newModel();
  const { page } = app;
  await app.block([0, 0], '4m;3m', '2m');

  await page.keyboard.press('d');
  await app.click([2, 0, 0]);
  await app.click([2, -1.2, 0]);
  await page.keyboard.press('Space');
  // Picks the dimension on its line, a metre beside the middle, so that the typed length is meant
  // for it.
  await app.click([1, -1.2, 0]);
  await app.type('5m');
  // The box had 4 × 3 × 2 = 24 cubic metres; 5 × 3 × 2 = 30 shows that the whole side moved along,
  // and `closed` that no gap came of it.
  expect(await app.info()).toMatchObject({ closed: true, volume: 30 });

  await command(page, 'Text');
  await app.click([5, 0, 2]);
  await app.click([5.5, 0, 3]);
  await page.getByRole('dialog').getByRole('textbox').fill('Oak');
  await page.keyboard.press('Enter');
  // The dimension from before lies in the same map. It has no text, so it gives an empty list,
  // which flatMap drops.
  const words = () => page.evaluate(() => [...globalThis.wexlanApp!.model.dims.values()].flatMap(({ text }) => text ?? []));
  await expect.poll(words).toEqual(['Oak']);
  await page.keyboard.press('Space');
  await app.click([5.5, 0, 3], { clickCount: 2 });
  await page.getByRole('dialog').getByRole('textbox').fill('Oak, oiled');
  await page.keyboard.press('Enter');
  await expect.poll(words).toEqual(['Oak, oiled']);
  // One step back returns the former words; the text itself stays, since writing it was a step of
  // its own.
  await page.keyboard.press('Control+z');
  await expect.poll(words).toEqual(['Oak']);

  // a box around it all, and its right side pushed in
  await command(page, 'Section box', 'View');
  await app.click([2, 0, 1]);
  const side = () => page.evaluate(() => globalThis.wexlanApp!.model.sectionBox?.max[0]);
  // The model ends at x = 5 and the box leaves 2 cm around it. The text at x = 5.5 doesn't count.
  await expect.poll(side).toBeCloseTo(5.02);
  await app.move([5.02, 1.5, 1]);
  await page.mouse.down();
  const { x, y } = await app.at([3, 1.5, 1]);
  await page.mouse.move(x, y, { steps: 4 });
  await page.mouse.up();
  // A drag ends on a pixel and so only near 3: with one digit compared, a difference below 0.05
  // passes.
  await expect.poll(side).toBeCloseTo(3, 1);
  await command(page, 'Shadows', 'View');
  const { text } = await app.info();
  // The model is loaded from its own text and written again. Comparing strings makes the order of
  // keys count as well, and the text goes in as an argument because the function runs in the page,
  // where the test's variables don't exist.
  expect(await page.evaluate((json) => {
    const { model } = globalThis.wexlanApp!;
    model.load(JSON.parse(json));
    return JSON.stringify(model.toJSON());
  }, text)).toBe(text);
  // what is cut gets a look of its own
  await page.keyboard.press('Space');
  // Everything goes into one group, so the list below has a single entry, with the number of the
  // new look.
  await page.keyboard.press('Control+a');
  await page.keyboard.press('g');
  await page.getByRole('button', { name: 'As usual' }).click();
  await page.getByRole('dialog').getByRole('combobox').selectOption('New look');
  await page.getByRole('dialog').getByLabel('Name').fill('Brick');
  await page.getByRole('button', { name: 'OK' }).click();
  await expect.poll(() => page.evaluate(() => [...globalThis.wexlanApp!.model.root.insts.values()].map(({ secStyle }) => secStyle))).toEqual([1]);
  await app.look('wexlan-cut-look');
  await showPanel(page, 'Sun');
  await page.getByRole('slider', { name: 'Sun time' }).fill('16.5');
  await page.getByRole('textbox', { name: 'Date' }).fill('2026-12-21');
  const sun = () => page.evaluate(() => globalThis.wexlanApp!.model.sun);
  // Months count from 1 here, unlike those of a JavaScript Date, and 16.5 is half past four.
  await expect.poll(sun).toMatchObject({ month: 12, day: 21, hour: 16.5 });
  await expect.poll(() => page.getByText('The sun is down.').isVisible()).toBe(true);
  await page.getByRole('slider', { name: 'Sun time' }).fill('14');
  // whole again, and the box stays for the next time
  await command(page, 'Cut open', 'View');
  // Unlike `side`, this reads cutBox, which is null while nothing is cut open; showing the box
  // again fills it.
  const cuts = () => page.evaluate(() => globalThis.wexlanApp!.model.cutBox !== null);
  await expect.poll(cuts).toBe(false);
  await showPanel(page, 'Sections');
  await page.getByRole('button', { name: 'Show Section box' }).click();
  await expect.poll(cuts).toBe(true);
  const more = async (what: string) => {
    await page.getByRole('button', { name: 'More for Section box' }).click();
    await page.getByRole('menuitem', { name: what }).click();
  };
  // Takes back the push to about 3: the side is again at 5 plus the 2 cm.
  await more('Around everything');
  await expect.poll(side).toBeCloseTo(5.02);
  await more('Delete');
  await expect.poll(side).toBeUndefined();
});
