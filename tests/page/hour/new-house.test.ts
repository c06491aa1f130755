/// A house of two storeys, drawn with typed lengths while it grows beside the plan, and given back when the browser
/// is gone before anything was saved.

import { expect, test } from 'vitest';
import { command } from '../harness';
import { drawIn, type Drawing } from '../plan/draws';
import { start } from './start';

const millimetres = { unit: 'mm', long: '10000', wide: '8000', storey: '3000' };
const feet = { unit: 'ftin', long: "32'", wide: `26'6`, storey: "10'" };

/// Draws a wall from where the last one ended: towards a point, as long as it is typed.
async function wall({ to, type }: Drawing, towards: [number, number], length: string) {
  await to(...towards);
  await type(length);
}

test.each([
  ['paper', millimetres],
  ['model', feet],
] as const)('a house is drawn in %s, and outlives the browser', async (space, { unit, long, wide, storey }) => {
  const opened = await start({ space });
  const { page, context, host, errors } = opened;
  await page.getByRole('button', { name: 'New building' }).click();
  await page.getByLabel('Lengths in').selectOption(unit);
  await page.getByLabel('Height of each').fill(storey);
  await page.getByRole('button', { name: 'Create' }).click();
  const plan = await drawIn(opened);
  const { click, press, tool, to } = plan;
  const measures = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.map(({ a, b }) => Math.round(Math.hypot(b[0] - a[0], b[1] - a[1]))));

  // the outer walls, each as long as it is typed
  await page.getByRole('tab', { name: 'Build', exact: true }).click();
  await tool('Wall');
  await click(0, 0);
  const [l, w] = unit === 'mm' ? [10_000, 8000] : [32 * 304.8, 26.5 * 304.8];
  await wall(plan, [3000, 0], long);
  await wall(plan, [l, 2000], wide);
  await wall(plan, [l - 3000, w], long);
  await wall(plan, [0, w - 3000], wide);
  await press('Escape');
  const t = await page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere[0].t);
  // their axes run inside the outer faces that were drawn
  expect(await measures()).toEqual([l, w, l, w].map((side) => Math.round(side - t)));

  await tool('Wall');
  await page.getByRole('combobox', { name: 'Type' }).first().selectOption('int-2x4');
  await click(l / 2, t / 2);
  await click(l / 2, w - t / 2);
  await press('Escape');
  await press('Escape');
  await tool('Door');
  await click(l / 4, 0);
  await click(l / 2, w / 2);
  await tool('Window');
  for (const [x, y] of [[(3 * l) / 4, 0], [l / 4, w], [(3 * l) / 4, w], [l, w / 2]]) await click(x, y);
  await tool('Floor');
  await click(l / 4, w / 4);
  await press('Escape');
  await press('Escape');

  // the rooms get their names
  for (const [x, name] of [[l / 4, 'Living room'], [(3 * l) / 4, 'Kitchen']] as const) {
    await click(x, w / 4);
    await page.getByRole('textbox', { name: 'Name', exact: true }).first().fill(name);
    await press('Enter');
    await press('Escape');
  }
  await expect.poll(async () => (await plan.said()).plan.map((label) => label.replace(/ [\d.].*/, ''))).toEqual(['Kitchen', 'Living room']);

  // the plan above begins over these walls, and catches their corners
  await page.getByRole('tab', { name: 'Level 1', exact: true }).click();
  await expect.poll(() => page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.scene.underlay?.segs.length ?? 0)).toBeGreaterThan(0);
  await expect.poll(() => page.evaluate(([x, y]) => halvynApp.ST.modelUi!.kit.snapAt([x + 20, y + 20], { shiftKey: false }).kind, [l, w] as const)).toBe('end');
  await page.getByRole('tab', { name: 'Ground floor', exact: true }).click();

  // the storey above stands on it
  await to(l / 4, w / 4);
  await press('Control+a');
  await page.getByRole('tab', { name: 'Modify', exact: true }).click();
  await command(page, 'Copy to levels');
  await page.getByRole('dialog').getByRole('button', { name: 'Copy', exact: true }).click();
  await page.getByRole('status').filter({ hasText: 'Copied to Level 1: 5 walls, 6 openings, 1 floor' }).first().waitFor();
  const stands = () => page.evaluate(() => halvynApp.ST.model!.types.map(({ name, count }) => `${name} ${count}`).sort());
  const house = await stands();
  expect(house).toEqual(expect.arrayContaining(['IfcWall 10', 'IfcDoor 4', 'IfcWindow 8', 'IfcSlab 2']));
  await opened.look(`hour-house-${unit}`);

  // the plug is pulled
  await expect.poll(() => page.evaluate(() => halvynApp.cur()!.asDoc!.savedAt && !halvynApp.cur()!.asDoc!.dirty)).toBe(true);
  await page.close({ runBeforeUnload: false });
  const next = await context.newPage();
  next.on('pageerror', (error) => errors.push(String(error)));
  await next.goto(`${host.origin}/`);
  // a slip of the hand doesn't throw it away
  await next.getByRole('button', { name: /^Discard/ }).click();
  await next.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
  await next.getByRole('button', { name: /^Recover/ }).click();
  await next.getByText('Living room').first().or(next.getByRole('application', { name: 'Plan' })).first().waitFor();
  await expect.poll(() => next.evaluate(() => globalThis.halvynApp?.ST.model?.types.map(({ name, count }) => `${name} ${count}`).sort())).toEqual(house);
  expect(await next.title()).toMatch(/^• New building/); // still to be saved
});
