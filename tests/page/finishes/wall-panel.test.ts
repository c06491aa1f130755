/// The panel covers a picked wall with tiles and paints the lower part over them; the lists follow.

import { expect, test } from 'vitest';
import { site } from '../building/build';

test('a picked wall is covered from the panel', async () => {
  const { page, click, press, see } = await site();
  await see({ x0: -1000, y0: -1000, x1: 6000, y1: 5000 });
  await page.evaluate(() => void halvynApp.commands.execute('room.draw'));
  // The two clicks are opposite corners, so the room is 4000 mm by 3000 mm.
  for (const [x, y] of [[0, 0], [4000, 3000]]) await click(x, y);
  await press('Escape');
  await press('Escape');
  await page.evaluate(() => void halvynApp.commands.execute('check.wallfinishes'));
  const panel = page.locator('.wall-finishes');
  await panel.getByText('Pick one straight wall').waitFor();
  // A point 50 mm outside the room's lower edge lies in the 4000 mm wall along it.
  await click(2000, -50);
  await panel.getByRole('button', { name: 'Room 1' }).click();
  await panel.getByRole('button', { name: 'Cover the face' }).click();
  const zones = () => panel.getByRole('listitem').allInnerTexts().then((all) => all.map((text) => text.replace(/\s+/g, ' ').trim()));
  // With no height given the tiles take the full 2800 mm: 4 m × 2.8 m = 11.2 m².
  await expect.poll(zones).toEqual(['Wall tiles 200 × 200 4000 mm × 2800 mm, 11.2 m²']);
  const high = panel.getByLabel('Up to');
  await high.fill('1200');
  // Leaving the field fires its change event, which filling it alone doesn't.
  await high.press('Tab');
  await panel.locator('[data-mp-wfintype]').selectOption('White paint');
  await panel.getByRole('button', { name: 'Cover the face' }).click();
  // The paint is listed first and lies on top. The tiles keep their size of 2800 mm, but only what
  // still shows is counted: 11.2 − 4.8 = 6.4 m².
  await expect.poll(zones).toEqual(['White paint 4000 mm × 1200 mm, 4.8 m²', 'Wall tiles 200 × 200 4000 mm × 2800 mm, 6.4 m²']);
  // Sending the paint behind the tiles uncovers them, so the first entry has 11.2 m² again.
  await panel.getByRole('button', { name: 'Send backward' }).first().click();
  await expect.poll(async () => (await zones())[0]).toContain('11.2 m²');
  await panel.getByRole('tab', { name: 'Lists' }).click();
  await panel.getByRole('table', { name: 'Wall finishes', exact: true }).getByText('11.2 m²').first().waitFor();
  // Undo takes back only the change of order, so the list that is already open must return to 6.4
  // m² by itself.
  await press('Control+z');
  await panel.getByRole('table', { name: 'Wall finishes', exact: true }).getByText('6.4 m²').waitFor();
});
