/// All stud walls of a level are framed at once, a window gets its header, and the schedule lists what the file holds.

import { expect, test } from 'vitest';
import { site } from './build';

test('walls are framed, a window changes the frame, and the lumber list counts its pieces', async () => {
  const { page, click, press, pick, look, see, status } = await site();
  const framed = () =>
    page.evaluate(() => {
      const w = halvynApp.ST.modelUi!.kit.writer();
      // Pieces are gathered from members and beams alike, as the frame is spread over both
      // classes.
      const pieces = [...w.index.ofType('IFCMEMBER'), ...w.index.ofType('IFCBEAM')].map((id) => w.readPset(id, 'Orvane_Lumber')!);
      const count = (role: string) => pieces.filter(({ Role }) => Role === role).length;
      // A size that ends in " × 3" stands for three pieces, and one without such an ending for a
      // single piece. The schedule's total is held against this sum, not against the number of
      // elements.
      const plies = pieces.reduce((sum, { Size }) => sum + Number(/ × (\d+)$/.exec(String(Size))?.[1] ?? 1), 0);
      return { king: count('king'), jack: count('jack'), header: count('header'), plies };
    });
  const frameAll = async () => {
    await page.evaluate(() => halvynApp.commands.execute('framing.place'));
    await page.getByRole('button', { name: 'All walls' }).click();
  };
  await press('w');
  for (const [x, y] of [[0, 0], [3000, 0]]) await click(x, y);
  await press('Escape');
  await press('Escape');
  await frameAll();
  // The wall drawn with the preset type has no layer of studs, so the command has to say so and
  // frame nothing.
  await expect.poll(status).toContain('No wall on this level has a layer of studs');
  await press('Escape');

  await press('w');
  await page.getByRole('combobox', { name: 'Type' }).first().selectOption({ label: 'Timber frame, cladding' });
  for (const [x, y] of [[0, 2000], [6000, 2000], [6000, 6000], [0, 6000], [0, 2000]]) await click(x, y);
  await press('Escape');
  await press('Escape');
  await see({ x0: -1000, y0: -1000, x1: 8000, y1: 7000 });
  await frameAll();
  await expect.poll(async () => (await framed()).plies).toBeGreaterThan(80);
  // Without an opening there is neither king stud nor header. The other two numbers are left out
  // of the comparison.
  expect(await framed()).toMatchObject({ king: 0, header: 0 });
  await press('Escape');
  await press('Escape');
  await pick('Window');
  // The point lies in the middle of the ring's southern wall, which runs along y = 2000.
  await click(3000, 2000);
  // `frameAll` is not run again: the window alone makes the frame change, with a king and a jack
  // on either side and one header over it.
  await expect.poll(framed).toMatchObject({ king: 2, jack: 2, header: 1 });
  await press('Escape');
  await press('Escape');
  await look('framing-window');

  await page.evaluate(() => halvynApp.commands.execute('model.schedules'));
  await page.getByLabel('Schedule', { exact: true }).selectOption('lumber');
  const counts = page.locator('.schedules tbody tr td:nth-child(3)');
  const total = async () => (await counts.allInnerTexts()).reduce((sum, text) => sum + Number(text), 0);
  const { plies } = await framed();
  // With a row for the total the column adds up to twice the pieces, so 100 pieces may read as 100
  // or 200.
  await expect.poll(async () => [plies, 2 * plies].includes(await total())).toBe(true); // the total may stand among the rows
  await look('framing-lumber');

  // a stud tells its size, and its frame can be changed from it
  await page.evaluate(() => {
    const { kit } = halvynApp.ST.modelUi!;
    const w = kit.writer();
    // Any stud will do, so the first one found is selected by its key, the id plus `kb`.
    halvynApp.select([kit.kb + w.index.ofType('IFCMEMBER').find((id) => w.readPset(id, 'Orvane_Lumber')?.Role === 'stud')!]);
  });
  const properties = page.locator('.properties');
  await expect.poll(() => properties.textContent()).toMatch(/Piece.*38 × 140.*Framing/);
  await look('framing-piece');
  const spacing = properties.getByRole('textbox', { name: 'Spacing' });
  await spacing.fill('600');
  await spacing.press('Enter');
  // Studs set further apart are fewer, so the sum must fall below the one read before the spacing
  // changed.
  await expect.poll(async () => (await framed()).plies).toBeLessThan(plies);
});
