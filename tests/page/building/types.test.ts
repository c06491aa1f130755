/// What floors and ceilings are made of, chosen and changed where they are picked.

import { expect, test } from 'vitest';
import { site } from './build';

test('a floor takes a type, whose layers are changed from its properties', async () => {
  const app = await site();
  const { click, press, pick, page } = app;
  // The floor is drawn on the level at 0, so the heights below can be read as depths under it.
  await pick('Floor sketch');
  await page.getByRole('combobox', { name: 'Draw', exact: true }).selectOption('rect');
  await click(0, 0);
  await click(6000, 4000);
  await press('Escape');
  await press('Escape');
  await click(3000, 0); // floors are picked by their edges
  const properties = page.locator('.properties');
  await properties.getByRole('combobox', { name: 'Type' }).selectOption({ value: 'floor-screed' });
  await expect.poll(app.status).toMatch('304');
  // The slab hangs from its level: the top stays at 0 and the thickness of 304 goes down, to -304.
  await expect.poll(async () => (await app.heights('IfcSlab')).slice(0, 2)).toEqual([-304, 0]);
  await app.look('building-floor-type');
  await page.getByRole('button', { name: 'Change the type' }).click();
  const screed = page.getByRole('dialog').getByRole('textbox').nth(2);
  await screed.fill('80');
  // Leaving the field hands over the value before Save is clicked.
  await screed.press('Tab');
  await app.look('building-floor-type-layers');
  await page.getByRole('button', { name: 'Save', exact: true }).last().click();
  // The floor is 20 thicker, so the changed layer had 60 before it got 80. It is the type that was
  // changed, and the slab follows it.
  await expect.poll(async () => (await app.heights('IfcSlab'))[0]).toBe(-324);
  // One undo takes back the saved layers but leaves the type on the floor, so the height is -304
  // again and not that of the floor first drawn.
  await press('Control+z');
  await expect.poll(async () => (await app.heights('IfcSlab'))[0]).toBe(-304);
});
