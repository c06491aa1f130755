/// A mesh from a file becomes a piece that is placed, and a symbol is marked to be found at once.

import { expect, test } from 'vitest';
import { site } from '../building/build';

test('a mesh is brought in, and a symbol becomes a favourite', async () => {
  const { page, click, press, pick, status, see, look } = await site();
  await see({ x0: -1000, y0: -1000, x1: 6000, y1: 5000 });
  await pick('Library');
  // The eight corners of a box of 0.5 × 0.8 × 0.4, with x changing slowest and z fastest. OBJ
  // counts from 1, so `v 0.5 0 0.4` is number 6: 1 + 4 for x + 1 for z.
  const corners = [0, 0.5].flatMap((x) => [0, 0.8].flatMap((y) => [0, 0.4].map((z) => `v ${x} ${y} ${z}`)));
  // One four-sided face for each side, by corner number; `1 2 4 3` is the side at x = 0.
  const faces = ['1 2 4 3', '5 7 8 6', '1 5 6 2', '3 4 8 7', '1 3 7 5', '2 6 8 4'].map((each) => `f ${each}`);
  await page.evaluate((text) => {
    // Takes the place of the file chooser, which a page cannot fill in by itself, and so must be
    // set before the button is pressed.
    halvynApp.host.openFile = async () => [{ name: 'crate.obj', text: async () => text }] as never;
  }, ['o Crate', ...corners, ...faces].join('\n'));
  await page.getByRole('button', { name: 'Bring in items from a file…' }).click();
  const dialog = page.getByRole('dialog');
  // An OBJ file carries no unit, so it is told from the size.
  await dialog.getByText('By its size it is in m.').waitFor();
  await look('own-obj');
  await dialog.getByRole('button').last().click();
  const library = page.locator('.library');
  await library.getByRole('button', { name: 'Crate', exact: true }).click();
  await click(2500, 2500);
  await expect.poll(status).toMatch('Crate placed as number 1');
  await press('Escape');
  await press('Escape');

  await page.getByRole('searchbox', { name: 'Search the library' }).fill('toilet');
  // The key goes to the focused entry.
  await library.getByRole('button', { name: 'Toilet', exact: true }).last().press('f');
  await expect.poll(status).toMatch('Toilet is a favourite now.');
  await library.getByRole('heading', { name: 'Favourite symbols' }).waitFor();
  await look('own-favourite');
});
