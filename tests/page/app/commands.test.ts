/// The commands, as the person finds them: by their keys and in the ribbon.

import { expect, test } from 'vitest';
import { showPanel } from '../harness';
import { start } from './start';

test('each key means one thing, and every tool of the ribbon has a command', async () => {
  const { page } = await start({ path: '?sample' });
  await page.getByRole('tree', { name: 'Model' }).waitFor();
  const found = await page.evaluate(() => {
    const { commands, ribbon } = halvynApp;
    // The commands know their keys, so the table is turned round here: each key gathers the ids
    // that claim it, in the order of commands.ids(). The test compares arrays, so that order also
    // decides which of two sharers is named first.
    const byKeys = new Map<string, string[]>();
    for (const id of commands.ids()) for (const keys of commands.keys(id)) byKeys.set(keys, [...(byKeys.get(keys) ?? []), id]);
    const placed = ribbon.tabs.flatMap(({ groups }) => groups.flatMap(({ tools, more }) => [...tools.map(({ id }) => id), ...more]));
    // A tool counts as twice when the same id stood earlier in the same group. For tools a, b, a
    // the third has index 2 and is first found at 0, so it is reported once, with its group before
    // it. The same tool in two groups is allowed, and what stands in more is checked only for
    // having a command.
    return { shared: [...byKeys].filter(([, ids]) => ids.length > 1), missing: placed.filter((id) => !commands.get(id)), twice: ribbon.tabs.flatMap(({ groups }) => groups.flatMap(({ id, tools }) => tools.filter((tool, at) => tools.findIndex((other) => other.id === tool.id) < at).map((tool) => `${id}: ${tool.id}`))) };
  });
  // pasting a picture goes on where no elements were copied
  expect(found).toEqual({ shared: [['Ctrl+V', ['edit.paste', 'underlay.paste']]], missing: [], twice: [] });
});

test('the history names each step and who made it, and goes back to any of them', async () => {
  const { page } = await start({ path: '?sample' });
  await page.getByRole('tree', { name: 'Model' }).waitFor();
  await page.evaluate(async () => {
    const { model } = halvynApp.ST;
    // classOf pairs an id with its class, and the first three doors in its order are taken. The
    // sample must hold at least three, or an edit would get undefined for an id.
    const [first, second, third] = [...model!.classOf].filter(([, cls]) => cls === 'IfcDoor').map(([id]) => id);
    await halvynApp.edit((editor) => editor.setAttribute(first, 'Name', 'Front door'));
    await halvynApp.edit((editor) => editor.setAttribute(second, 'Name', 'Back door'));
    await halvynApp.edit((editor) => {
      editor.setAttribute(third, 'Name', 'Cellar door');
      // The maker is written on the newest change while its edit is still running, so it belongs
      // to the third step alone. The first two keep whatever edit gives them.
      editor.changes.at(-1)!.by = { kind: 'assistant', name: 'Assistant' };
    });
  });
  await showPanel(page, 'History');
  const steps = page.getByRole('list', { name: 'History' }).getByRole('button');
  // Three edits give four buttons, one more than there are changes. The newest stands first: index
  // 0 is the third edit and index 2 the first.
  expect(await steps.count()).toBe(4);
  expect(await steps.first().innerText()).toMatch(/^Assistant: /);
  await steps.nth(2).click(); // the first step
  const made = () => page.evaluate(() => halvynApp.ST.editor!.changes.length);
  // Going back to the first step leaves that step done, so one change remains and not none. The
  // steps taken back stay in the list, which is why a click on the top one can bring the count to
  // 3 again.
  await expect.poll(made).toBe(1);
  await steps.first().click();
  await expect.poll(made).toBe(3);
  await page.getByRole('button', { name: 'Undo' }).click();
  await page.getByRole('status').filter({ hasText: 'Undone: Assistant: ' }).first().waitFor();
});

test('undo in a field is the model’s, as long as nothing uncommitted stands there', async () => {
  const { page } = await start({ path: '?sample' });
  await page.getByRole('tree', { name: 'Model' }).waitFor();
  await page.keyboard.press('Control+f');
  const find = page.getByRole('searchbox', { name: 'Find elements' });
  await find.fill('kitchen');
  await find.press('Enter');
  await expect.poll(() => page.evaluate(() => halvynApp.ST.viewer.selection.size)).toBeGreaterThan(0); // what was found
  await page.evaluate(() => {
    const { model } = halvynApp.ST;
    // The viewer selects by key, not by id: the key is the model's keyBase plus the id of the
    // element in its file.
    halvynApp.select([model!.keyBase + [...model!.classOf].find(([, cls]) => cls === 'IfcDoor')![0]]);
  });
  const name = page.locator('.properties').getByLabel('Name', { exact: true });
  const before = await name.inputValue();
  await name.fill('Garden door');
  await name.press('Enter');
  const steps = () => page.evaluate(() => halvynApp.ST.editor!.changes.length);
  // The count of changes tells the two kinds of undo apart. It must be 1 before anything further
  // is typed, or the later checks could not show which undo touched the model.
  await expect.poll(steps).toBe(1);
  await name.press('x'); // not committed: the field's own
  await name.press('Control+z');
  // The first undo takes away only the typed x. Value and count are read together, so a model step
  // undone by mistake would show as 0 beside the old name.
  await expect.poll(async () => [await name.inputValue(), await steps()]).toEqual(['Garden door', 1]);
  await name.press('Control+z');
  // The field holds the committed value again, so the same key now reaches the model: the count
  // falls from 1 to 0 and the field follows with the earlier name.
  await expect.poll(steps).toBe(0);
  await expect.poll(() => name.inputValue()).toBe(before);
  // The word typed into the search at the start must outlast both undos, since neither was meant
  // for that field.
  await expect.poll(() => find.inputValue()).toBe('kitchen');
  await name.press('Control+y');
  await expect.poll(steps).toBe(1);
});

test('while a drawing stands before the model, keys do not reach what is behind it', async () => {
  // Without showOpenFilePicker the page falls back to a file input, whose chooser the test can
  // answer. The init script runs before the page's own scripts. Deleting a property that is not
  // there also returns true, so the second deletion follows the first either way.
  const { page } = await start({ path: '?sample', desktop: false, prepare: (to) => to.addInitScript(() => Reflect.deleteProperty(Window.prototype, 'showOpenFilePicker') && Reflect.deleteProperty(window, 'showOpenFilePicker')) });
  await page.getByRole('tree', { name: 'Model' }).waitFor();
  await page.keyboard.press('Control+a');
  await expect.poll(() => page.evaluate(() => halvynApp.ST.viewer.selection.size)).toBeGreaterThan(0);
  // The wait begins before the key is pressed, because a chooser that opened earlier than the
  // listener would be missed. The same order is kept wherever a chooser or a download is awaited.
  const chooser = page.waitForEvent('filechooser');
  await page.keyboard.press('Control+o');
  // The smallest useful drawing: pairs of a group code and a value, with one line from 10, 20 at
  // (0, 0) to 11, 21 at (100, 50).
  await (await chooser).setFiles({ name: 'plan.dxf', mimeType: '', buffer: Buffer.from('0\nSECTION\n2\nENTITIES\n0\nLINE\n10\n0\n20\n0\n11\n100\n21\n50\n0\nENDSEC\n0\nEOF\n') });
  await expect.poll(() => page.title()).toMatch(/^plan\.dxf – /);
  // With the focus taken off any field or button, Delete goes to the page as a whole. The elements
  // chosen by Control+a would be what it removes if it got through to the model.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  await page.keyboard.press('Delete');
  await page.getByText('A drawing is open. Close it to work on the model.').first().waitFor();
  expect(await page.evaluate(() => halvynApp.ST.editor!.changes.length)).toBe(0);
  await page.getByRole('button', { name: /^Close/ }).last().click();
  // The title goes back to the sample without its being opened again, so the model stayed loaded
  // behind the drawing.
  await expect.poll(() => page.title()).toMatch(/^sample-house\.ifc – /);
});

test('the person chooses which button turns the 3D view, and resetting takes it back', async () => {
  const { page } = await start();
  await page.getByRole('button', { name: 'Settings' }).first().click();
  await page.getByRole('tab', { name: 'Mouse' }).click();
  // A locator is looked up anew at each use, so this one also serves after the reload, once the
  // dialog and its tab are open again.
  const turns = page.getByLabel('Turns the 3D view');
  await turns.selectOption('right');
  // The reload discards all that the page held in memory. The choice can only come back from where
  // it was stored.
  await page.reload();
  await page.getByRole('button', { name: 'Settings' }).first().click();
  await page.getByRole('tab', { name: 'Mouse' }).click();
  await expect.poll(() => turns.inputValue()).toBe('right');
  await page.getByRole('button', { name: 'Reset settings' }).click();
  // Resetting asks first. The question is a dialog over the settings dialog, so the last one on
  // the page is the one to answer.
  await page.getByRole('dialog').last().getByRole('button', { name: /^Reset/ }).click();
  await expect.poll(() => turns.inputValue()).toBe('left');
});
