/// Friday: what the checks say is mended or accepted with a reason, the set goes out as PDF, DWG and IFC, and after the
/// client's wish only the sheets that it touches are issued again.

import { expect, test } from 'vitest';
import { readDwg } from '../../../formats/dwg/read';
import { command } from '../harness';
import { drawIn } from '../plan/draws';
import { given } from '../sheets/given';
import { startInMetres } from './start';

test('checked, issued, changed and issued again', async () => {
  const opened = await startInMetres({ path: '?sample=house' });
  const { page } = opened;
  const { click, drag, press, type, idle } = await drawIn(opened);
  const leave = async () => {
    await press('Escape');
    await press('Escape');
  };

  // a bin store without a door
  await command(page, 'Wall', 'Build');
  for (const [x, y] of [[2000, -4500], [5000, -4500], [5000, -3000], [2000, -3000], [2000, -4500]]) await click(x, y);
  await leave();
  // The exact name also states that the sample house has no problem of its own: the closed ring of
  // walls without a door adds the only one.
  await page.getByRole('button', { name: '1 problem', exact: true }).click();
  await page.getByRole('button', { name: /^Accept/ }).click();
  await type('A bin store, closed by a grille.');
  await page.getByRole('button', { name: 'No problems' }).waitFor();
  // An accepted problem is hidden and not deleted, so it must still be found together with its
  // reason.
  await page.getByRole('button', { name: 'Also show what was accepted' }).click();
  await page.getByText('Accepted: A bin store, closed by a grille.').waitFor();

  await command(page, 'Drawing set …', 'Sheets');
  await page.getByRole('button', { name: 'Make the sheets' }).click();
  const sets = page.getByRole('dialog', { name: 'Sheets and sets' });
  const write = sets.getByRole('button', { name: 'Write the set' });
  expect((await given(page, () => write.click())).subarray(0, 5).toString()).toBe('%PDF-');
  await sets.getByLabel('Written as').selectOption('cad');
  await sets.getByLabel('Format').selectOption('dwg');
  // The DWG is read back in full, so a file that cannot be parsed fails here too. At least ten
  // layouts are expected.
  expect(readDwg(await given(page, () => write.click())).layouts.length).toBeGreaterThan(9);
  await idle();
  await sets.getByRole('button', { name: 'Close' }).last().click();

  const issues = page.getByRole('dialog', { name: 'Issued sheets' });
  const issue = async () => {
    await command(page, 'Issue sheets …');
    await issues.getByRole('button', { name: 'New issue' }).click();
    const copy = issues.getByRole('checkbox', { name: 'Save a copy of the model with it' });
    // Clicked only when it is off, because a second click would switch it off again. The file that
    // given waits for below is this copy of the model.
    if (!(await copy.isChecked())) await copy.click();
    const model = await given(page, () => issues.getByRole('button', { name: 'Issue', exact: true }).click());
    expect(model.subarray(0, 13).toString()).toBe('ISO-10303-21;');
    const rows = await issues.getByRole('list', { name: 'Sheets' }).getByRole('listitem').allTextContents();
    await issues.getByRole('button', { name: 'Close' }).last().click();
    // The cells of a row run together without spaces, so the state and the letter of the revision
    // are split off at the end: "A-101 Ground floor planRevisedB" becomes "A-101 Ground floor
    // plan: Revised". Rows that do not start with a sheet number are left out.
    return rows.filter((text) => /^A-\d/.test(text)).map((text) => text.replace(/(New|Revised|Unchanged)([A-Z])$/, ': $1'));
  };
  // The set folds all rows into their different states, so a single sheet with another state
  // fails, and so does an empty list.
  expect(new Set((await issue()).map((row) => row.split(': ')[1]))).toEqual(new Set(['New']));

  // the client wants a larger study
  const wall = () =>
    page.evaluate(() => {
      // Takes the thinnest wall, on a sorted copy so that the application's own list keeps its
      // order. The midpoint serves as the place to click, and flat tells whether the wall runs
      // along x.
      const { a, b } = halvynApp.ST.modelUi!.kit.wallsHere.toSorted((p, q) => p.t - q.t)[0];
      return { at: [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2] as [number, number], flat: Math.abs(a[1] - b[1]) < 1 };
    });
  const { at: [x, y], flat } = await wall();
  await click(x, y);
  // The wall is moved 300 mm across its own direction; a pull along it would not make the room
  // larger.
  await drag([x, y], flat ? [x, y + 300] : [x + 300, y]);
  expect((await wall()).at).not.toEqual([x, y]);
  await press('Escape');
  const again = await issue();
  expect(again).toContain('A-101 Ground floor plan: Revised');
  // The wall was moved on the ground floor only, so the sheet of the upper floor has to keep its
  // state. This shows that sheets are compared one by one.
  expect(again).toContain('A-102 Upper floor plan: Unchanged');
});
