/// Another view lies pale under a plan, moved to where it belongs, and its lines catch the pointer.

import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { draw } from '../plan/draws';

const house = fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url));

test('a ceiling plan lies under a plan, moved and turned, and can be drawn on', async () => {
  const { page, look, press, tool } = await draw(house);
  // Opens the settings of the ground floor, lets the caller fill in fields, and applies them. Each
  // change goes through the dialog anew.
  const set = async (fill: () => Promise<unknown>) => {
    await page.locator('[data-pb-plan]').filter({ hasText: 'Ground floor' }).first().click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'View range and look…', exact: true }).click();
    await fill();
    await page.getByRole('button', { name: 'Apply', exact: true }).click();
  };
  // The ends of the lines lie flat in one array, so the first two numbers are the x and y of one
  // point. Without an underlay the list is empty.
  const under = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.scene.underlay?.segs ?? []);
  const ceiling = await page.evaluate(() => `rcp:${halvynApp.ST.modelUi!.kit.S.levels[1].guid}`);
  await set(() => page.getByLabel(/^UnderlayNothing/).selectOption(ceiling));
  await expect.poll(async () => (await under()).length).toBeGreaterThan(40);
  const before = await under();
  await set(async () => {
    await page.getByLabel(/^Underlay moved right/).fill('15000');
    await page.getByLabel(/^Underlay turned/).fill('90');
    await look('underlay-range');
  });
  // A quarter turn takes (x, y) to (-y, x), and the move then adds 15000 to x. A point at (2000,
  // 3000) would land on (12000, 2000). Both numbers must agree to within half a millimetre.
  await expect.poll(async () => (await under())[0]).toBeCloseTo(15_000 - before[1], 0);
  const after = await under();
  expect(after[1]).toBeCloseTo(before[0], 0);
  await press('f');
  await look('underlay');
  await tool('Wall');
  // Asks from a point 20 mm off in both directions, about 28 mm away. The answer has to be the end
  // of the line itself, within 1 mm.
  const caught = await page.evaluate(([x, y]) => halvynApp.ST.modelUi!.kit.snapAt([x + 20, y + 20], { shiftKey: false }), after);
  expect(Math.hypot(caught.p[0] - after[0], caught.p[1] - after[1])).toBeLessThan(1);
});
