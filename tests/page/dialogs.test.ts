/// Dialogs, menus and cards under the keyboard.

import { expect, test } from 'vitest';
import { openApp } from './harness';
import type { Shell } from './toys/dialogs';

/**
 * Drives a toy page that exposes the dialog, menu, busy card and tip functions as one global,
 * mostly by the keyboard as a person would. Promises that settle on a later key press aren't
 * awaited inside the page; their answers are read from the document's title or from a promise kept
 * on the test's side. Focus is the state followed through most of the tests: where it starts,
 * where it may go, and where it returns. The declaration gives the global a type, and the value
 * exists in the page alone.
 */
declare const shell: Shell;

/**
 * The toy counts as ready once its global is there. The focused element is told by its visible
 * text, or by its id when it has none, as with an input.
 */
async function openToy() {
  const { page } = await openApp({ toy: 'dialogs' });
  await page.waitForFunction(() => 'shell' in globalThis);
  const focused = () => page.evaluate(() => (document.activeElement as HTMLElement)?.innerText || document.activeElement?.id);
  return { page, focused };
}

test('a dialog keeps the focus, closes on Escape and gives the focus back', async () => {
  const { page, focused } = await openToy();
  // The focus is put on a known button first, so there is a place for it to return to after the
  // dialog.
  await page.locator('#more').focus();
  // The void lets evaluate return while the question is open; waiting for the answer would block
  // the very keys that give it. The answer is left in the title.
  await page.evaluate(() => void shell.ask('Delete?', 'The wall is gone then.', [{ id: 'no', label: 'Keep' }, { id: 'yes', label: 'Delete' }]).then((answer) => (document.title = `answer ${answer}`)));
  expect(await focused()).toBe('Delete');
  const visited = new Set<string | undefined>();
  // Five steps are more than the two buttons, so the focus has to come round. Had it left the
  // dialog even once, the set would hold something besides "true".
  for (let step = 0; step < 5; step++) {
    await page.keyboard.press('Tab');
    visited.add(await page.evaluate(() => document.activeElement?.closest('dialog')?.open.toString()));
  }
  expect([...visited]).toEqual(['true']);
  expect(await page.evaluate(() => shell.dialogIsOpen())).toBe(true);
  await page.keyboard.press('Escape');
  // Escape is no answer: the promise gives null, not the id of a button.
  await expect.poll(() => page.title()).toBe('answer null');
  await expect.poll(async () => [await focused(), await page.evaluate(() => shell.dialogIsOpen())]).toEqual(['More', false]);
});

test('a double click opens a dialog once', async () => {
  const { page } = await openToy();
  const answers = await page.evaluate(async () => {
    const open = () => shell.ask('Colours', 'Which?', [{ id: 'red', label: 'Red' }]);
    // Both calls run in the same turn, as with a double click. The second opens nothing and gives
    // null at once, while the first waits for its button.
    const [first, second] = [open(), open()];
    const counted = document.querySelectorAll('dialog[open]').length;
    document.querySelector<HTMLElement>('dialog[open] .primary')!.click();
    return [counted, await first, await second];
  });
  expect(answers).toEqual([1, 'red', null]);
  // one after the other are two questions
  expect(await page.evaluate(() => (void shell.ask('Colours', 'Which?', []), document.querySelectorAll('dialog[open]').length))).toBe(1);
});

test('an answer is told at once, before the next key', async () => {
  const { page } = await openToy();
  const order = await page.evaluate(async () => {
    const told: string[] = [];
    const answer = shell.ask('Save?', 'It would be lost.', [{ id: 'save', label: 'Save' }]).then(() => told.push('answer'));
    const dialog = document.querySelector('dialog[open]')!;
    // The browser sends a dialog's close event in a later task, while a promise settled by the
    // click is told before that. The order fails if the answer is given from the close event
    // instead.
    const closed = new Promise((done) => dialog.addEventListener('close', done)).then(() => told.push('closed'));
    dialog.querySelector<HTMLElement>('.primary')!.click();
    await Promise.all([answer, closed]);
    return told;
  });
  expect(order).toEqual(['answer', 'closed']);
});

test('Enter in a field presses the main button, which can keep the dialog open', async () => {
  const { page } = await openToy();
  await page.evaluate(() => {
    const input = shell.h('input', { class: 'input', 'aria-label': 'Storeys' });
    // While this gives false, the main button doesn't close the dialog.
    const accept = () => input.value === '2';
    void shell.openDialog({ title: 'New', content: input, buttons: [{ id: 'make', label: 'Create' }], accept }).closed.then((answer) => (document.title = `answer ${answer}`));
  });
  // The field is still empty, so the press is refused and the dialog must remain.
  await page.keyboard.press('Enter');
  await expect.poll(() => page.getByRole('dialog').count()).toBe(1);
  // Nothing is focused anew before typing, which shows that the cursor began in the field and
  // stayed there after the refusal.
  await page.keyboard.type('2');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.title()).toBe('answer make');
});

test('a menu moves by arrows and letters, skips nothing it can say, and calls back when it closes', async () => {
  const { page, focused } = await openToy();
  await page.locator('#more').focus();
  // Opens the menu near the lower right corner and reports its number of entries and whether its
  // box lies wholly inside the window, which it must shift to do. Each action writes its name into
  // the title, so the title tells which one ran.
  const open = () =>
    page.evaluate(() => {
      const act = (name: string) => () => (document.title = name);
      const menu = shell.menu({ x: 1430, y: 890 }, 'Wall', [{ label: 'Copy', action: act('copied') }, { label: 'Split', why: 'Choose one wall', action: act('split') }, { label: 'Delete', action: act('deleted') }]);
      if (menu) menu.onClose = () => document.body.append('closed ');
      const box = menu!.ul.getBoundingClientRect();
      return [menu!.ul.children.length, box.right <= innerWidth && box.bottom <= innerHeight];
    });
  expect(await open()).toEqual([3, true]);
  expect(await focused()).toBe('Copy');
  // The letter reaches Split although it can't be used now, so that its reason can be told.
  await page.keyboard.press('s');
  await page.keyboard.press('Enter');
  // Enter on Split does nothing: the menu stays, and the title is still the page's own.
  await expect.poll(async () => [await focused(), await page.title()]).toEqual(['Split', 'Dialogs']);
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  // A usable entry runs its action, closes the menu and gives the focus back to the button it came
  // from.
  await expect.poll(async () => [await focused(), await page.title()]).toEqual(['More', 'deleted']);
  await open();
  await page.mouse.click(20, 20);
  await expect.poll(() => page.getByRole('menu').count()).toBe(0);
  await expect.poll(() => page.evaluate(() => document.body.lastChild?.textContent)).toBe('closed ');
});

test('the unit question answers with the unit and words, and with nothing when it is closed', async () => {
  const { page } = await openToy();
  // The promise is handed back without being awaited, so the test can press keys while the
  // question is open.
  const question = () => page.evaluate(() => shell.resolveUnit({ file: 'a.ifc', format: 'IFC', choices: ['mm', 'cm', 'm', 'in', 'ft'], suggest: 'm' }));
  let answer = question();
  await page.getByRole('dialog').waitFor();
  // The question starts on the suggested unit. One step down from "m" in the list of choices is
  // "in".
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  expect(await answer).toEqual({ unit: 'in', text: 'Length unit: Inches.' });
  answer = question();
  await page.getByRole('dialog').waitFor();
  await page.keyboard.press('Escape');
  expect(await answer).toBeNull();
});

test('Escape cancels long work, but not while the person types or answers a dialog', async () => {
  const { page } = await openToy();
  // The work ends only by its signal: it fails with the signal's reason, and the name of that
  // error is what comes back to the test.
  const work = page.evaluate(() =>
    shell
      .busy({ title: 'Finding clashes', cancel: true }, ({ signal }) => new Promise((_, fail) => signal.addEventListener('abort', () => fail(signal.reason))))
      .catch((error: Error) => error.name),
  );
  const card = page.getByRole('group', { name: 'Finding clashes' });
  await card.waitFor();
  await page.locator('#name').focus();
  // This press belongs to the text field, and the one after the question belongs to the dialog;
  // neither may reach the work.
  await page.keyboard.press('Escape');
  await page.evaluate(() => void shell.ask('Sure?', 'Well?', [{ id: 'yes', label: 'Yes' }]));
  await page.keyboard.press('Escape');
  // The card's button can still be pressed, so the work has not been cancelled by either key.
  await expect.poll(() => card.getByRole('button').isEnabled()).toBe(true);
  // With no dialog open and the focus off the field, the same key now cancels the work.
  await page.locator('#more').focus();
  await page.keyboard.press('Escape');
  expect(await work).toBe('AbortError');
  await expect.poll(() => card.count()).toBe(0);
});

test('a tip shows for the keyboard, with its shortcut', async () => {
  const { page } = await openToy();
  await page.locator('#name').focus();
  await page.keyboard.press('Tab');
  // The tip and its shortcut are separate pieces on the page, and textContent joins them without a
  // space.
  await expect.poll(() => page.getByRole('tooltip').textContent()).toBe('What else can be doneCtrl+M');
  // Escape hides the tip while the focus stays where it is.
  await page.keyboard.press('Escape');
  await expect.poll(() => page.getByRole('tooltip').count()).toBe(0);
});
