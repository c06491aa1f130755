/// What is said of an element beside its shape: a tag of the project, its purchase and its check on site.

import { expect, test } from 'vitest';
import { start } from '../app/start';

test('a window is tagged, measured on site and bought, and stands in the lists', async () => {
  const app = await start({ path: '?sample=house', desktop: false });
  const { page } = app;
  await page.waitForFunction(() => globalThis.halvynApp?.ST.modelUi?.kit.S.level && !halvynApp.ST.busy);
  // With void the call comes back at once and does not wait for the command's own result, so the
  // test is free to work the dialog.
  await page.evaluate(() => void halvynApp.commands.execute('model.tags'));
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('button', { name: 'Add' }).click();
  await dialog.getByRole('textbox', { name: 'Name' }).fill('Zone');
  // The comma parts the values, and each becomes a choice of its own: 'South' is picked from them
  // further down.
  await dialog.getByRole('textbox', { name: 'Allowed values' }).fill('North, South');
  await app.look('tags');
  await dialog.getByRole('button', { name: 'Save' }).click();
  // The same locator serves every dialog of this test, so this one has to be gone before the next
  // step.
  await dialog.waitFor({ state: 'detached' });

  await page.evaluate(() => {
    const { model } = halvynApp.cur()!;
    // A selection is made of keys, and a key is the model's base plus the element's id. The first
    // window found will do, and the sample house must have one.
    halvynApp.select([model.keyBase + [...model.classOf].find(([, cls]) => cls === 'IfcWindow')![0]]);
  });
  // Gives back the section with this title, opened if it was folded, so that its fields can be
  // reached.
  const unfold = async (title: string) => {
    const section = page.locator('details.section', { has: page.locator('summary', { hasText: title }) }).first();
    await section.waitFor();
    // An open section has the attribute with an empty text and a folded one gives null, hence the
    // comparison with null. A click on an open section would fold it.
    if (!(await section.getAttribute('open').then((open) => open !== null))) await section.locator('summary').click();
    return section;
  };
  await (await unfold('Tags')).getByLabel('Zone').selectOption('South');
  const development = await unfold('Development');
  await development.getByLabel('On site').selectOption('field-verified laser');
  // The price is typed with a decimal comma and must come back as a number with two places: '12,5'
  // becomes '12.50'.
  await (await unfold('Purchase')).getByLabel('Unit price').fill('12,5');
  await page.keyboard.press('Enter');
  // The section is looked up and unfolded on each try, so the check also holds if the panel is
  // drawn anew after the entry.
  await expect.poll(async () => (await unfold('Purchase')).getByLabel('Unit price').inputValue()).toBe('12.50');
  await app.look('element-records');

  await page.evaluate(() => void halvynApp.commands.execute('check.development'));
  await page.getByRole('combobox', { name: 'Elements shown' }).selectOption('verified');
  // Only the window was marked as measured on site, so the filter has to leave exactly one row.
  await expect.poll(() => page.locator('.development tbody tr').count()).toBe(1);
  await app.look('development');
  // a door that lost its mark gets the next one
  const tag = () => page.evaluate(() => {
    const { ifc, model } = halvynApp.cur()!;
    const [id] = [...model.classOf].find(([, cls]) => cls === 'IfcDoor')!;
    // The mark is read from the file on each call, not from a copy, so the poll further down sees
    // what the command wrote.
    return [id, ifc.api.file(ifc.mid).attr(id, 'Tag')] as const;
  });
  const [door] = await tag();
  // The mark is emptied through the editor, as a proper edit, which gives the command below
  // something that is missing.
  await page.evaluate((id) => halvynApp.edit((editor) => void editor.setAttribute(id, 'Tag', '')), door);
  await page.getByRole('button', { name: 'More', exact: true }).filter({ visible: true }).last().click();
  await page.getByRole('menuitem', { name: 'Missing marks and names…' }).click();
  await dialog.getByRole('button', { name: 'Write them' }).click();
  // The id in the answer is passed over and only the mark is compared. String turns a missing
  // value into text, so the poll fails with a readable difference.
  await expect.poll(async () => String((await tag())[1])).toBe('D11');
  await page.evaluate(() => void halvynApp.commands.execute('model.schedules'));
  await page.getByLabel('Schedule', { exact: true }).selectOption({ label: 'Tags' });
  // The value chosen for the window near the start has to reach the schedule of tags too.
  await expect.poll(() => page.locator('.schedules tbody').innerText()).toContain('South');

  // what the project owes, and who does what
  await page.evaluate(() => void halvynApp.commands.execute('check.owed'));
  await page.getByRole('textbox', { name: 'New deliverable' }).fill('Fire report');
  await page.keyboard.press('Enter');
  const title = page.locator('.owed').getByRole('textbox', { name: 'Title' });
  // The title stands in a text field of its row, so it is read as the value of an input and not as
  // text.
  await expect.poll(() => title.first().inputValue()).toBe('Fire report');
  await page.getByLabel('Stage: Fire report').selectOption({ label: 'Tender' });
  // The only line gets a due date that counts as passed, and its row has to be marked as late.
  await page.getByLabel('Due: Fire report').fill('2026-01-01');
  await expect.poll(() => page.locator('.owed tr.late').count()).toBe(1);
  await app.look('deliverables');
  await page.getByRole('button', { name: 'Responsibilities' }).click();
  await page.getByRole('button', { name: 'Begin with the usual tasks' }).click();
  await page.getByRole('button', { name: 'Parties' }).click();
  // The list of parties opens in a dialog again, and the locator from the start of the test finds
  // it.
  await dialog.getByRole('button', { name: 'Add' }).click();
  await dialog.getByRole('textbox', { name: 'Name' }).fill('Architect');
  await dialog.getByRole('button', { name: 'Save' }).click();
  // The label names both a party and a line of the table, so the usual tasks and the architect
  // must both be there before this field exists.
  await page.getByLabel('Part of Architect in Architecture').selectOption('R');
  await expect.poll(() => page.getByLabel('Part of Architect in Architecture').inputValue()).toBe('R');
  await app.look('responsibilities');
});
