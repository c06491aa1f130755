/// What an add-on registers shows where people look for it, and goes with it.

import { expect, test } from 'vitest';
import { site } from '../building/build';

test('an add-on speaks in the properties, before walls go, in the problems and in New building', async () => {
  const { page, tool, click, press, look } = await site();
  await tool('Wall');
  await click(0, 0);
  await click(4000, 0);
  await press('Escape');
  await press('Escape');
  // Runs in the page, where the app lives. Each registration returns the function that takes it
  // back, and these are kept on `globalThis` because a later `evaluate` cannot reach the variables
  // of this one.
  await page.evaluate(() => {
    const addons = halvynApp.ST.addons!;
    const notes = { mix: 'C25' };
    const off = [
      addons.section({ key: 'mixes', label: 'Concrete mix', fields: (ids) => ids.map(() => ({ label: 'Mix', value: notes.mix, edit: (value: string) => (notes.mix = value) })) }),
      addons.guardDelete((walls) => ({ title: 'Ordered walls', lines: [`${walls.length} of these walls was ordered.`], yes: 'Delete it' })),
      addons.provideRules({ problems: ({ snap }) => [{ id: 'r:1', code: 'r', severity: 'warning', text: `${snap.walls.length} wall without a permit` }], schedule: () => ({ title: 'Permits', head: ['Wall'], rows: [['1']], ids: [[]] }) }),
      addons.method({ id: 'dome', name: 'Dome', summary: 'A round house', next: true, start: () => undefined }),
    ];
    Object.assign(globalThis, { addonsOff: () => off.forEach((each) => each()) });
  });
  // Half way along the wall drawn from 0 to 4000, so the click selects it and the add-on's section
  // is asked for its fields.
  await click(2000, 0);
  const properties = page.locator('.properties');
  await expect.poll(() => properties.getByRole('textbox', { name: 'Mix' }).inputValue()).toBe('C25');
  // The rule counts the walls in its text, so this also shows that it was given the drawn wall.
  // The list is polled, as problems need not be there at once.
  await expect.poll(() => page.evaluate(() => halvynApp.problems.store.list().map(({ text }) => text))).toContain('1 wall without a permit');

  expect(await page.evaluate(() => halvynApp.ST.modelUi!.kit.schedules()!.regs.title)).toBe('Permits');

  // Counts the walls in the interface's own data, to tell whether a deletion took place.
  const walls = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.S.data!.walls.length);
  await press('Delete');
  const question = page.getByRole('dialog', { name: 'Ordered walls' });
  await look('addon-question');
  // Refusing must leave the wall in place; the second Delete asks the same question again and goes
  // through with it.
  await question.getByRole('button', { name: 'Cancel' }).click();
  await expect.poll(walls).toBe(1);
  await press('Delete');
  await question.getByRole('button', { name: 'Delete it' }).click();
  await expect.poll(walls).toBe(0);

  await page.evaluate(() => void halvynApp.commands.execute('file.new'));
  const dialog = page.getByRole('dialog', { name: 'New building' });
  // The method is chosen by its summary. It was registered with `next: true`, and the dialog must
  // offer a Next button for it.
  await dialog.getByText('A round house').click();
  await dialog.getByRole('button', { name: 'Next' }).waitFor();
  await look('addon-method');
  await press('Escape');
  // Takes back all four registrations at once; the rule's problem must then leave the list.
  await page.evaluate(() => (globalThis as unknown as { addonsOff(): void }).addonsOff());
  await expect.poll(() => page.evaluate(() => halvynApp.problems.store.list().length)).toBe(0);
});
