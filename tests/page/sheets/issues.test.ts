/// Sheets are issued, a wall moves on one storey, and only the sheet that shows it goes out revised.

import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { draw } from '../plan/draws';

const house = fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url));

test('after a wall moved on the ground floor, only its sheet is revised, and one step takes the issue back', async () => {
  const { page, look, press, click, drag } = await draw(house);
  const editor = page.locator('dialog.sheet-editor');
  await page.getByRole('tab', { name: 'Sheets', exact: true }).click();
  for (const [i, title] of ['Ground floor', 'Upper floor'].entries()) {
    await page.getByRole('button', { name: 'New sheet', exact: true }).click();
    await editor.getByLabel('Title', { exact: true }).fill(title);
    // The index pairs the first title with the first plan offered and the second with the next, so
    // each sheet shows one storey only.
    await editor.locator('[data-place^="plan:"]').nth(i).click();
    await editor.getByRole('button', { name: 'Save sheet' }).click();
    await editor.getByText(/is saved in the project/).waitFor();
    await editor.getByRole('button', { name: 'Close' }).last().click();
  }

  const dialog = page.getByRole('dialog', { name: 'Issued sheets' });
  const open = () => page.getByRole('button', { name: 'Issue sheets …' }).click();
  const shut = () => dialog.getByRole('button', { name: 'Close' }).last().click();
  const sheets = dialog.getByRole('list', { name: 'Sheets' });
  // Keeps the rows whose text begins with a sheet number; other items of the list are dropped.
  const rows = async () => (await sheets.getByRole('listitem').allTextContents()).filter((text) => text.startsWith('A-'));
  await open();
  await dialog.getByLabel('Issued by').pressSequentially('M. Lind');
  await dialog.getByLabel('Date').fill('2026-05-04');
  // A row's text runs together without spaces: number, title, state, and after the issue the
  // revision letter, as in `Ground floorNewA`.
  await expect.poll(rows).toEqual(['A-101 Ground floorNew', 'A-102 Upper floorNew']);
  await look('issue-new');
  await dialog.getByRole('button', { name: 'Issue', exact: true }).click();
  await dialog.getByText('A is issued: 2 sheets').waitFor();
  expect(await rows()).toEqual(['A-101 Ground floorNewA', 'A-102 Upper floorNewA']);
  await shut();

  // the middle of an inner wall, dragged half a metre
  const wall = () =>
    page.evaluate(() => {
      // Takes the wall with the smallest `t` from a sorted copy, leaving the application's own
      // list in its order. The result is the wall's midpoint, followed by the vector from its
      // start to its end.
      const inner = halvynApp.ST.modelUi!.kit.wallsHere.toSorted((p, q) => p.t - q.t)[0];
      return [(inner.a[0] + inner.b[0]) / 2, (inner.a[1] + inner.b[1]) / 2, inner.b[0] - inner.a[0], inner.b[1] - inner.a[1]];
    });
  const [x, y, dx, dy] = await wall();
  await click(x, y);
  // The drag goes across the wall, since that is what shifts it: with dx 4000 and dy 0 the target
  // is 500 further in y, otherwise 500 further in x.
  await drag([x, y], Math.abs(dx) > Math.abs(dy) ? [x, y + 500] : [x + 500, y]);
  // Makes sure the drag took hold, as the revised state below depends on a real change.
  expect(await wall()).not.toEqual([x, y, dx, dy]);

  await open();
  await dialog.getByRole('button', { name: 'What changed since' }).click();
  await dialog.getByText(/^Since then \d+ elements? changed/).waitFor();
  await dialog.getByRole('button', { name: 'New issue' }).click();
  await expect.poll(rows).toEqual(['A-101 Ground floorRevised', 'A-102 Upper floorUnchanged']);
  await dialog.getByRole('button', { name: 'Issue', exact: true }).click();
  await dialog.getByText('B is issued: 2 sheets, 1 revised.').waitFor();
  await look('issue-made');
  await dialog.getByRole('button', { name: 'Change log' }).click();
  await look('issue-log');
  await shut();
  const revisions = () => page.evaluate(() => halvynApp.ST.views!.now.sheets.map(({ fields }) => fields.revision));
  // The second issue covers both sheets, but only the revised one takes its letter; the unchanged
  // sheet keeps A.
  expect(await revisions()).toEqual(['B', 'A']);
  await press('Control+z');
  // A single undo must return the sheet to A, so the issue has to be one step in the history.
  expect(await revisions()).toEqual(['A', 'A']);
});
