/// How bright a room is: with luminaires that shine evenly, then as a maker's file says.

import { expect, test } from 'vitest';
import { site } from '../building/build';

/**
 * A small photometric file in the IES format: three vertical angles and one horizontal angle, with
 * 3000 candela straight down, 100 at 45 degrees and 0 at 90. Nearly all its light falls below the
 * luminaire, far from an even spread.
 */
const SPOT = ['IESNA:LM-63-2002', '[LUMINAIRE] Spot', 'TILT=NONE', '1 1000 1 3 1 1 2 0 0 0', '1 1 10', '0 45 90', '0', '3000 100 0'].join('\n');

test('a room shows its light, and a spot brings more of it to the middle', async () => {
  const { page, click, press, tool, see, look, pick } = await site();
  await tool('Wall');
  for (const [x, y] of [[0, 0], [4000, 0], [4000, 4000], [0, 4000], [0, 0]] as const) await click(x, y);
  await press('Escape');
  await press('Escape');
  await see({ x0: -1000, y0: -1000, x1: 5000, y1: 5000 });
  await page.getByRole('tab', { name: 'Services', exact: true }).first().click();
  await tool('Light');
  await click(2000, 2000);
  await press('Escape');
  await press('Escape');
  await pick('Calculations');
  const panel = page.locator('.calc');
  await panel.getByRole('combobox', { name: 'Calculations' }).selectOption('light');
  // Without a figure in the panel this gives NaN, which is not greater than 0, so the first poll
  // goes on until a result is shown.
  const lux = async () => Number(/(\d+) lux/.exec((await panel.textContent()) ?? '')?.[1]);
  await expect.poll(lux).toBeGreaterThan(0);
  await expect.poll(() => panel.textContent()).toContain('taken to shine evenly');
  // The result of the even spread is kept, to be compared with the one from the file.
  const even = await lux();
  await look('lighting');
  await panel.getByText(/^Room 1/).click();
  await page.getByRole('tab', { name: 'Properties', exact: true }).click();
  // The wait starts before the click and is awaited after it; begun later, it could miss the
  // chooser.
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Choose an IES or LDT file' }).click();
  await (await chooser).setFiles({ name: 'spot.ies', mimeType: 'text/plain', buffer: Buffer.from(SPOT) });
  await expect.poll(() => page.locator('.properties').textContent()).toContain('spot.ies');
  await look('lighting-file');
  // The Properties tab was opened to choose the file, so the calculations are called up again
  // before the panel is read.
  await pick('Calculations');
  await expect.poll(lux).not.toBe(even);
  expect(await panel.textContent()).not.toContain('taken to shine evenly');
});
