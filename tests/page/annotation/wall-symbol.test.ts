/// A basin near a wall sits on its face; when the wall goes, the basin stays and the list of problems tells of it.

import { expect, test } from 'vitest';
import { site } from '../building/build';

test('a symbol loses its wall', async () => {
  const { page, click, press, tool, see } = await site();
  await tool('Wall');
  for (const [x, y] of [[0, 0], [5000, 0], [5000, 4000]] as const) await click(x, y);
  await press('Escape');
  await press('Escape');
  await see({ x0: -1000, y0: -1000, x1: 6000, y1: 5000 });
  await page.evaluate(() => void halvynApp.commands.execute('note.symbol'));
  await page.getByRole('combobox', { name: 'Symbol', exact: true }).selectOption({ label: 'Washbasin' });
  await click(2000, 350);
  await press('Escape');
  await press('Escape');
  const lost = () => page.evaluate(() => halvynApp.problems.store.list().filter(({ code }) => code === 'symbols.placed.nowall').map(({ text }) => text));
  expect(await lost()).toEqual([]);
  await click(3500, 50);
  await press('Delete');
  await expect.poll(lost).toEqual(['The symbol “Washbasin” lost its wall: it stays where it was and no longer follows a wall.']);
  await press('Control+z');
  await expect.poll(lost).toEqual([]);
});
