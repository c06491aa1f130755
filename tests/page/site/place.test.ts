/// A building is put elsewhere on its site by typing.

import { expect, test } from 'vitest';
import { command, openApp } from '../harness';
import { drawIn } from '../plan/draws';

test('a building moves on its site', async () => {
  const app = await drawIn(await openApp({ path: '?sample=house' }));
  const { page, press } = app;
  const dialog = page.getByRole('dialog', { name: 'Building on site' });
  await command(page, 'Building on site', 'Site');
  await dialog.getByLabel('To the right').fill('4000');
  await dialog.getByLabel('Turned by').fill('30');
  await app.look('place-dialog');
  await dialog.getByRole('button', { name: 'Apply' }).click();
  // The matrix is stored by columns, so 12 is the shift along x in millimetres.
  const at = () => page.evaluate(() => Math.round(halvynApp.ST.modelUi!.kit.S.planM![12]));
  await expect.poll(at).toBe(4000);
  // Entry 1 is the sine of the turn: sin 30° is 0.5, times 1000 is 500.
  await expect.poll(() => page.evaluate(() => Math.round(halvynApp.ST.modelUi!.kit.S.planM![1] * 1000))).toBe(500);
  await app.look('place-building');
  // Shift and turn were applied together; one undo has to bring the shift back to 0.
  await press('Control+z');
  await expect.poll(at).toBe(0);
});
