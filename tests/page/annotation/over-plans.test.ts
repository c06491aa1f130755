/// Drawing over a plan: what is drawn there stays with that plan, can be copied like anything else, and can be worked on
/// with the model out of the way.

import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { draw } from '../plan/draws';

const pages = process.env.PAGES ? { pages: process.env.PAGES } : {};
const house = fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url));

test('a room is hatched and a line is drawn on a guide; with annotations only, the walls let go of the pointer', async () => {
  const { page, click, press, to, look, run } = await draw(house, pages);
  const option = (id: string) => page.locator(`[data-option="${id}"] select`).first();
  const drawn = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.scene.drafting.map(({ lines }) => lines.map((line) => line.map(Math.round))));
  const selected = () => page.evaluate(() => [...halvynApp.ST.viewer.selection].map((key) => halvynApp.nameOf(key)));
  await page.evaluate(() => halvynApp.stage.show('plan'));

  await run('drafting.hatch');
  await option('shape').selectOption('room');
  await click(8500, 2200);
  await expect.poll(drawn).toHaveLength(1);

  // a line that begins near the crossing of two guides begins on it
  await run('drafting.guide');
  await option('way').selectOption('level');
  await click(3000, 1500);
  await option('way').selectOption('upright');
  await click(3000, 1500);
  await run('drafting.line');
  await click(3030, 1470);
  await to(4000, 1500);
  await page.keyboard.type('1 m');
  await press('Enter');
  await press('Escape');
  await press('Escape');
  await expect.poll(async () => (await drawn())[1]).toEqual([[3000, 1500, 4000, 1500]]);
  await look('drafting-plan');

  // the next storey has none of it until it is pasted there
  await click(3500, 1500);
  await press('Control+c');
  await press('PageUp');
  await expect.poll(drawn).toEqual([]);
  await press('Control+Shift+v');
  await expect.poll(drawn).toEqual([[[3000, 1500, 4000, 1500]]]);
  await press('PageDown');
  await expect.poll(drawn).toHaveLength(2);

  await click(4800, 100);
  const [wall] = await selected();
  await press('Escape');
  expect(wall).toMatch(/wall/i);
  await page.evaluate(() => void halvynApp.commands.execute('annotations.only'));
  await page.getByRole('button', { name: 'Back to the model' }).waitFor();
  await click(4800, 100);
  expect(await selected()).toEqual([]);
  await look('annotations-only');
  await page.getByRole('button', { name: 'Back to the model' }).click();
  await click(4800, 100);
  expect(await selected()).toEqual([wall]);
});
