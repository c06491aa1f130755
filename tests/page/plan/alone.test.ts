/*
 * Runs the plan kit by itself on a toy page, without the building application: two clicks with the
 * post tool must give two editor steps and two symbols on the level that the kit reports.
 */
import { expect, test } from 'vitest';
import { openApp } from '../harness';

test('a tool draws on the plan where no room knows of buildings', async () => {
  const { page } = await openApp({ toy: 'plan' });
  await page.waitForFunction(() => !!globalThis.planAlone);
  await page.evaluate(() => planAlone.plan.kit.setTool('post'));
  await page.mouse.click(400, 300);
  await page.mouse.click(600, 300);
  await page.evaluate(() => planAlone.plan.kit.setTool('select'));
  const drawn = await page.evaluate(() => ({ steps: planAlone.editor.changes.map(({ label }) => label), shown: planAlone.plan.kit.pv.scene.symbols.length, level: planAlone.plan.kit.level?.name }));
  expect(drawn).toEqual({ steps: ['Post', 'Post'], shown: 2, level: 'Ground' });
});
