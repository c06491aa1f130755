/// Sheets printed through a page setup of the project: half as large, over several pages.

import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { readDxfModel } from '../../../formats/dxf/read';
import { command } from '../harness';
import { draw } from '../plan/draws';
import { given } from './given';

const house = fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url));

test('a page setup is made once and prints a set of sheets, a view and a CAD drawing', async () => {
  const { page } = await draw(house);
  await command(page, 'Drawing set …', 'Sheets');
  await page.getByRole('dialog', { name: 'Drawing set' }).getByRole('button', { name: 'Make the sheets' }).click();
  const sets = page.getByRole('dialog', { name: 'Sheets and sets' });
  await sets.getByLabel('Page setup').selectOption({ label: 'Page setups …' });
  const setups = page.getByRole('dialog', { name: 'Page setups' });
  await setups.getByRole('button', { name: 'New page setup' }).click();
  await setups.getByLabel('Name').waitFor();
  // The keys go to whatever has the focus, so the name field must hold it by now. Tab leaves the
  // field, and the pressed button with the new name shows that the name was taken.
  await page.keyboard.type('Half size');
  await page.keyboard.press('Tab');
  await setups.getByRole('button', { name: 'Half size', pressed: true }).waitFor();
  await setups.getByRole('combobox', { name: /^Paper/ }).selectOption('a4');
  await setups.getByRole('combobox', { name: /^Scale/ }).selectOption({ label: '1 : 2' });
  await setups.getByRole('button', { name: 'Close' }).last().click();
  // Nothing is chosen here by hand: once the setups are closed, the field must come to hold the
  // new one by itself.
  await expect.poll(() => sets.getByLabel('Page setup').evaluate((field: HTMLSelectElement) => field.value)).toBe('Half size');
  const pdf = await given(page, () => sets.getByRole('button', { name: 'Write the set' }).click());
  // A4 lying on its side in points: 297 / 25.4 * 72 is 841.89 and 210 / 25.4 * 72 is 595.28.
  // Latin-1 keeps one character for each byte, so the binary parts do no harm to the search.
  expect(pdf.toString('latin1')).toMatch(/\/MediaBox \[0 0 841\.\d+ 595\.\d+\]/);

  await sets.getByLabel('Written as').selectOption('cad');
  await sets.getByLabel('Format').selectOption('dxf');
  const dxf = readDxfModel((await given(page, () => sets.getByRole('button', { name: 'Write the set' }).click())).toString());
  // The model layout is no sheet and is left out. Two drawing units to one of paper is the 1 : 2
  // chosen above.
  expect(dxf.layouts.filter(({ name }) => name !== 'Model').every(({ plot }) => plot.pageSetupName === 'Half size' && plot.drawingUnits === 2)).toBe(true);
  expect(dxf.objects.some((each) => each.type === 'PLOTSETTINGS')).toBe(true);
});
