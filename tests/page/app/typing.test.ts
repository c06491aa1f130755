/// Somebody else changes the model while the person types.

import { expect, test } from 'vitest';
import { start } from './start';

// Plays two people at one door: the keyboard types in the properties while a script edits the same
// element through the editor. Each outside edit touches another attribute than the one being
// typed, and the test waits until the panel shows it before typing goes on. What the field keeps
// of its text, caret and selection is therefore checked after the panel was refreshed.
test('a half-typed name stays in its field, and is taken when the person is done', async () => {
  const { page } = await start({ path: '?sample=house' });
  // The typeof test comes first because naming a global that doesn't exist yet would throw.
  await page.waitForFunction(() => typeof halvynApp !== 'undefined' && halvynApp.models.length > 0 && !halvynApp.ST.busy);
  const id = await page.evaluate(() => {
    const { model } = halvynApp.models[0];
    const [found] = [...model.classOf].find(([, cls]) => /^IfcDoor/.test(cls))!;
    halvynApp.select([model.keyBase + found]);
    return found;
  });
  const name = page.locator('.properties').getByLabel('Name', { exact: true });
  await name.click();
  await name.fill('Door to ');
  await page.evaluate((door) => halvynApp.edit((editor) => editor.setAttribute(door, 'Description', 'by somebody else')), id);
  await expect.poll(() => page.locator('.properties').getByLabel('Description', { exact: true }).inputValue()).toBe('by somebody else');
  // These keys go to whatever has the focus. The full name comes out only if the refresh left the
  // focus in the field and the caret at its end.
  await page.keyboard.type('bedroom');
  await expect.poll(() => name.inputValue()).toBe('Door to bedroom');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.evaluate((door) => halvynApp.nameOf(halvynApp.models[0].model.keyBase + door), id)).toContain('Door to bedroom');
  // a selected text is still selected after somebody else's change: the next letter replaces it
  const about = page.locator('.properties').getByLabel('Description', { exact: true });
  await about.click();
  await page.keyboard.press('Control+a');
  await page.evaluate((door) => halvynApp.edit((editor) => editor.setAttribute(door, 'Name', 'Front door')), id);
  await expect.poll(() => name.inputValue()).toBe('Front door');
  // Had the selection been lost, the letters would be added to the old description instead of
  // replacing it.
  await page.keyboard.type('Oak');
  await expect.poll(() => about.inputValue()).toBe('Oak');
  // what was taken is shown as the model has it, not as it was typed
  const height = page.locator('.properties').getByLabel('Height', { exact: true }).first();
  await height.fill('2.05 m');
  await page.keyboard.press('Enter');
  // 2.05 m is 2050 mm. Spaces are removed first, so a grouped number such as 2 050 passes too.
  await expect.poll(async () => (await height.inputValue()).replace(/\s/g, '')).toBe('2050');
});
