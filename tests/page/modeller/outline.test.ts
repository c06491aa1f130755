/// Groups are put in order in the outline, and sections wait in a list of their own.

import { expect, test } from 'vitest';
import { command, showPanel } from '../harness';
import { newModel } from './drive';

test('a group is dragged into another one, a dimension moves it, and two sections take turns', async () => {
  const app = await newModel();
  const { page } = app;
  // The function is sent as its source text and called in the page with the model. It may
  // therefore use nothing but its parameter, no variable of the test, and has to return what can
  // be passed back as plain data.
  const model = <T>(read: (m: NonNullable<typeof globalThis.wexlanApp>['model']) => T) => page.evaluate(`(${read.toString()})(globalThis.wexlanApp.model)`) as Promise<T>;
  // Two boxes with a metre between them, from 0 to 1 and from 2 to 3. As 0 counts as false, the
  // first is named Table and the second Lamp.
  for (const x of [0, 2]) {
    await app.block([x, 0], '1m;1m', '1m');
    await page.keyboard.press('Space');
    // Three clicks take the whole box; fewer would leave some of its faces out of the group.
    await app.click([x + 0.5, 0, 0.5], { clickCount: 3 });
    await page.keyboard.press('g');
    await page.getByRole('textbox', { name: 'Name' }).fill(x ? 'Lamp' : 'Table');
    await page.keyboard.press('Enter');
  }

  // a click elsewhere ends a name, and counts; the next key is meant for the model
  const groups = () => model((m) => [...m.root.insts.values()].map(({ name, hidden }) => [name, !!hidden]));
  await page.getByRole('textbox', { name: 'Name' }).fill('Tall lamp');
  await page.getByRole('button', { name: 'Hide Table' }).click();
  await expect.poll(groups).toEqual([['Table', true], ['Tall lamp', false]]);
  // If the button still had the keyboard, Space would press it again and show the Table, so the
  // groups have to stay as they are.
  await page.keyboard.press('Space');
  expect(await groups()).toEqual([['Table', true], ['Tall lamp', false]]);
  // Two steps: the hiding first, then the new name.
  for (let i = 0; i < 2; i++) await page.keyboard.press('Control+z');
  await expect.poll(groups).toEqual([['Table', false], ['Lamp', false]]);

  // from corner to corner, and then the lamp stands three metres off
  await page.keyboard.press('d');
  await app.click([1, 0, 0]);
  await app.click([2, 0, 0]);
  await app.click([1.5, -0.5, 0]);
  await page.keyboard.press('Space');
  await app.click([1.5, -0.5, 0]);
  // The gap between x = 1 and x = 2 becomes 3 m, so the Lamp moves to 4 to 5, and the far side of
  // the model is at 5.
  await app.type('3m');
  await expect.poll(() => model((m) => m.box()!.max[0])).toBeCloseTo(5);
  await page.getByRole('combobox', { name: 'Typing moves' }).selectOption('Its first end');
  // Now the other end gives way: with the Lamp still at 4, a gap of 1 m puts the Table at 2 to 3.
  await app.type('1m');
  await expect.poll(() => model((m) => [m.box()!.min[0], m.box()!.max[0]].map(Math.round))).toEqual([2, 5]);

  const row = (name: string) => page.getByRole('treeitem', { name });
  // Dropped on the middle of a row, the Lamp goes into that group, which leaves one group at the
  // root. The far side is still at 5, so changing the parent doesn't move it.
  await row('Lamp').dragTo(row('Table'));
  await expect.poll(() => model((m) => [m.root.insts.size, Math.round(m.box()!.max[0])])).toEqual([1, 5]);
  await page.keyboard.press('Control+z');
  // Two pixels below the top of the row means before it, not into it.
  await row('Lamp').dragTo(row('Table'), { targetPosition: { x: 60, y: 2 } });
  await expect.poll(() => model((m) => [...m.root.insts.values()].map(({ name }) => name))).toEqual(['Lamp', 'Table']);

  // by Alt and the arrows into the group above, and out of it again
  await row('Table').focus();
  await page.keyboard.press('Alt+ArrowRight');
  await expect.poll(() => model((m) => m.root.insts.size)).toBe(1);
  await page.keyboard.press('Alt+ArrowLeft');
  await expect.poll(() => model((m) => [...m.root.insts.values()].map(({ name }) => name))).toEqual(['Lamp', 'Table']);
  await page.keyboard.press('Escape');

  // one cut from above, one from the side
  await command(page, 'Section', 'View');
  // The top face gives the plane its direction, and the second click its depth, half a metre down.
  // The second section does the same from the front face.
  await app.click([2.5, 0.5, 1]);
  await app.click([2.5, 0.5, 0.5]);
  await command(page, 'Section', 'View');
  await app.click([2.5, 0, 0.3]);
  await app.click([2.5, 0.5, 0.3]);
  await page.keyboard.press('Space');
  await showPanel(page, 'Sections');
  // A normal may point to either side of its plane, so signs are dropped; this also does away with
  // -0.
  const cuts = () => model((m) => (m.section ? m.section.n.map(Math.round).map(Math.abs) : null));
  await expect.poll(cuts).toEqual([0, 1, 0]);
  await app.look('sections');
  // Playwright takes a name as a part of the whole unless told otherwise, so other buttons that
  // contain these words would match too.
  await page.getByRole('button', { name: 'Section 1', exact: true }).click();
  await expect.poll(cuts).toEqual([0, 0, 1]);
  // Pressing the section that cuts turns it off; both stay in the list.
  await page.getByRole('button', { name: 'Section 1', exact: true }).click();
  await expect.poll(cuts).toBeNull();
  await expect.poll(() => model((m) => m.sections.size)).toBe(2);

  // levels for the building, three metres apart until one is typed
  await showPanel(page, 'Levels');
  for (let i = 0; i < 3; i++) await page.getByRole('button', { name: 'New level' }).click();
  await page.getByRole('textbox', { name: 'Elevation of Level 1' }).fill('2.7m');
  await page.keyboard.press('Enter');
  // The levels came at 0, 3 and 6. Typing 2.7 changes one of them and doesn't push up the one
  // above.
  await expect.poll(() => model((m) => m.storeys)).toEqual([{ name: 'Level 0', elevation: 0 }, { name: 'Level 1', elevation: 2.7 }, { name: 'Level 2', elevation: 6 }]);
  // from one field into the next
  await page.getByRole('textbox', { name: 'Elevation of Level 1' }).fill('2.8m');
  // The click has to do two things: make the 2.8 count without Enter, and select the old value, or
  // else 5.5m would be added to what stands there.
  await page.getByRole('textbox', { name: 'Elevation of Level 2' }).click();
  await page.keyboard.type('5.5m');
  await page.keyboard.press('Enter');
  await expect.poll(() => model((m) => m.storeys.map(({ elevation }) => elevation))).toEqual([0, 2.8, 5.5]);
  await app.look('levels');
});
