/// A fence with a gate on a slope round the sample house: it is drawn, gets a gate, one piece is bent by its grip, and it
/// is the same fence with the same grips when the file is read again.

import { copyFile, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { draw, emptyHouse, type Drawing } from '../plan/draws';
import { look3d, makeGround } from './ground';

const sample = fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url));

const see = ({ page }: Drawing) => page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.fit({ x0: -16_000, y0: -16_000, x1: 26_000, y1: 24_000 }));

test('a fence on a slope', async () => {
  const file = join(dirname(await emptyHouse()), 'fence.ifc');
  await copyFile(sample, file);
  const app = await draw(file);
  const { page, press, click } = app;
  await makeGround(app);
  await page.getByRole('button', { name: 'Fence', exact: true }).click();
  await page.getByRole('textbox', { name: 'Posts every', exact: true }).waitFor(); // its options are there before it is drawn
  for (const [x, y] of [[-8000, 14_000], [-8000, -8000], [16_000, -8000], [16_000, 14_000]]) await click(x, y);
  await press('Enter');
  await page.getByRole('button', { name: 'Fence gate', exact: true }).click();
  await click(4000, -8000);
  await press('Escape');
  await press('Escape');
  await click(-8000, 4500);
  await page.getByText('Gate 1, width').waitFor();

  // in steps, it leaves gaps under it on so steep a slope
  await page.getByRole('combobox', { name: 'On a slope', exact: true }).selectOption('stepped');
  await page.getByText('Gap of').waitFor();
  await expect.poll(() => page.evaluate(() => halvynApp.problems.store.list({ source: 'halvyn.site' }).map(({ text }) => text))).toContainEqual(expect.stringMatching(/^Under Fence is a gap/));
  await app.look('fence-gap');
  await press('Control+z');

  // the western piece bows out
  await app.drag([-8000, 3000], [-11_000, 3000]);
  const record = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.selectedKeys().length);
  await expect.poll(record).toBe(1);
  await look3d(app, [-16, 9, 22], [4, 0, -2]);
  // a corner is pulled out of the southern piece, and taken away again
  const corners = () => page.evaluate(async () => {
    const { writer } = halvynApp.ST.modelUi!.kit;
    const w = writer();
    const [id] = w.index.ofType('IFCRAILING').filter((each) => 'Record' in (w.readPset(each, 'Orvane_Fence') ?? {}));
    return (JSON.parse(String(w.readPset(id, 'Orvane_Fence')!.Record)) as { pts: unknown[] }).pts.length;
  });
  await app.drag([-2000, -8000], [-2000, -12_000]);
  await expect.poll(corners).toBe(5);
  await click(-2000, -12_000);
  await press('Delete');
  await expect.poll(corners).toBe(4);
  const table = page.getByRole('table').filter({ hasText: 'Gate post' });
  await command(page, 'Schedules', 'Model');
  await page.getByRole('combobox', { name: 'Schedule', exact: true }).selectOption('fences');
  await table.waitFor();
  await press('Control+s');
  await expect.poll(async () => /"bulges":\[-?0\.\d+/.test((await readFile(file, 'utf8')))).toBe(true);

  const again = await draw(file);
  await see(again);
  await again.click(4500, -8000);
  await again.page.getByText('Gate 1, width').waitFor();
});
