/// Floor heating in a house without a manifold: the tool puts one in hand, and goes on with the rooms.

import { resolve } from 'node:path';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { draw } from '../plan/draws';

test('the living room of the sample house is heated from a manifold in the hall', async () => {
  const { page, click, look } = await draw(resolve('bim/app/sample/sample-house.ifc'));
  // The plan is fitted to the whole house first, so that the points clicked below lie within the
  // view.
  await page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.fit({ x0: -500, y0: -500, x1: 10_500, y1: 8500 }));
  await command(page, 'Floor heating', 'Services');
  await page.locator('.plan-options').getByRole('button', { name: 'Place a manifold' }).click();
  await click(5400, 7200);
  // Once the manifold stands, the tool goes back to floor heating by itself. The room is clicked
  // after that and after the reload, as an earlier click could go to the wrong tool or to a plan
  // about to be replaced.
  await page.waitForFunction(() => halvynApp.ST.modelUi!.kit.S.tool === 'floorheat' && !halvynApp.ST.modelUi!.kit.S.reloading);
  await click(2000, 2000);
  await page.keyboard.press('Enter');
  // The matches are counted inside the page, so a number comes back and not the whole file.
  await expect.poll(() => page.evaluate(() => [...new TextDecoder().decode(halvynApp.ST.editor!.api.file(halvynApp.ST.editor!.mid!).save()).matchAll(/'PointsMm'/g)].length)).toBe(2);
  await look('heat-house');
});
