/*
 * Walks through a turned plan and a callout on it, and leaves pictures and printed state to be
 * looked at. Nothing is expected, so it fails only when a step cannot be done or two minutes run
 * out. Four slanted walls come first, then the plan is squared to one of them, and last a callout
 * is drawn and opened.
 */
import { test } from 'vitest';
import { draw, emptyHouse } from '../plan/draws';

test('look', async () => {
  const app = await draw(await emptyHouse(), { pages: process.env.PAGES });
  const { page, click, press, to } = app;
  // Returned as text, so that one printed line holds the views, the turn of the plan and the list
  // of changes.
  const state = () => page.evaluate(() => JSON.stringify([halvynApp.ST.workspace?.state.views, halvynApp.ST.modelUi!.kit.pv.turn, halvynApp.ST.editor!.changes.map((c) => [c.label, c.verb])]));
  await press('w');
  for (const [x, y] of [[0, 0], [8000, 2000], [6600, 7600], [-1400, 5600], [0, 0]]) await click(x, y);
  await press('Escape');
  await press('Escape');
  const menu = async (key: string, item: string) => {
    await page.locator(key).click({ button: 'right' });
    await page.getByRole('menuitem', { name: item }).click();
  };
  await menu('[data-pb-plan] >> nth=0', 'Square to a line');
  await click(4000, 1000);
  // A fixed pause, since there is no expected result to wait for.
  await page.waitForTimeout(500);
  console.log(await state());
  await app.look('c0');
  await page.getByRole('tab', { name: 'Views', exact: true }).first().click();
  await page.getByRole('button', { name: 'Callout', exact: true }).click();
  await click(-500, 2000);
  // The pointer rests on the second corner first, so that the picture shows the callout while it
  // is being drawn.
  await to(4000, 6000);
  await app.look('c1');
  await click(4000, 6000);
  await page.waitForTimeout(300);
  console.log(await state());
  await page.locator('[data-pb-callout]').click();
  await page.waitForTimeout(600);
  console.log(await state());
  await app.look('c2');
}, 120000);
