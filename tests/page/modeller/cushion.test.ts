/// A cushion: a box that is rounded, shaped by a cage and kneaded, without losing the box below it.

import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { command } from '../harness';
import { newModel } from './drive';

// Works on one group throughout. Each stage compares what state() gives with a value taken
// earlier, so the stages can't be reordered.
test('a cushion is rounded, pulled by its cage and kneaded, and comes back from its file as it was', async () => {
  const app = await newModel();
  const { page } = app;
  await page.getByRole('combobox', { name: 'Units' }).selectOption('cm');
  await app.block([0, 0], '50cm;50cm', '15cm');
  await page.keyboard.press('Space');
  await page.keyboard.press('Control+a');
  // The block must become a group before state() is called, for that reads the first placement and
  // fails when there is none.
  await page.keyboard.press('g');
  await page.keyboard.press('Shift+Z');
  // Tells the kind and faces of the first group's shape, the highest point in whole millimetres,
  // and how many steps can be undone.
  const state = () =>
    page.evaluate(() => {
      const { model } = globalThis.wexlanApp!;
      const [inst] = model.root.insts.values();
      const def = model.def(inst.def)!;
      return { kind: def.kind, faces: def.faces.size, top: Math.round(model.box()!.max[2] * 1000), steps: model.undoStack.length };
    });

  // rounded, in more steps as its field says
  await command(page, 'Rounded', 'Sculpt');
  // Each step of rounding makes four faces of one. From the 6 sides of the box, two steps give 6 ×
  // 16 = 96, three give 384 and four give 1536.
  await expect.poll(state).toMatchObject({ kind: 'mesh', faces: 96 });
  const rounded = page.getByRole('group', { name: 'Rounded' });
  await rounded.getByRole('spinbutton', { name: 'Steps' }).fill('4');
  await page.keyboard.press('Enter');
  await expect.poll(state).toMatchObject({ faces: 1536 });
  // the arrow keys go on with the same step of undo
  const set = (await state()).steps;
  // One step fewer quarters the faces, but the length of the undo stack must stay as it was after
  // the typed value.
  await page.keyboard.press('ArrowDown');
  await expect.poll(state).toMatchObject({ faces: 384, steps: set });
  await page.keyboard.press('ArrowUp');
  await expect.poll(state).toMatchObject({ faces: 1536, steps: set });
  await app.look('cushion-rounded');

  // a cage around it, one corner of which goes up by a typed length
  await command(page, 'Cage', 'Sculpt');
  // Drags from one point of the model to another. What is given as more happens while the button
  // is down and before the pointer moves, so a key can set the direction of the drag.
  const press = async (from: [number, number, number], to: [number, number, number], more = async () => {}) => {
    await app.move(from);
    await page.mouse.down();
    await more();
    const { x, y } = await app.at(to);
    await page.mouse.move(x, y, { steps: 12 });
    await page.mouse.up();
  };
  await app.click([0.25, 0.1, 0.14]);
  await expect.poll(() => page.getByRole('combobox', { name: 'Cage' }).inputValue()).toBe('3');
  // Taken before the corner is pulled. The undo loops further down come back to exactly these
  // values.
  const { top, steps } = await state();
  await press([0.25, 0.25, top / 1000], [0.25, 0.25, 0.25], () => page.keyboard.press('ArrowUp'));
  await app.type('8cm');
  // The typed length takes the place of the dragged one: the top ends 80 mm higher, wherever the
  // pointer let go. Drag and length together are one step of undo.
  await expect.poll(async () => (await state()).top).toBe(top + 80);
  expect((await state()).steps).toBe(steps + 1);
  await app.look('cushion-cage');

  // kneaded where it is shown: the coarse mesh below follows, once two of the steps are its own
  const caged = await state();
  // Each finer mesh takes one step over from the rounding, whose field falls from 4 to 3 and then
  // to 2.
  for (const steps of ['3', '2']) {
    await command(page, 'Finer mesh', 'Sculpt');
    await expect.poll(() => rounded.getByRole('spinbutton', { name: 'Steps' }).inputValue()).toBe(steps);
  }
  // What is shown stays the same through both commands; the undo stack alone grows, by two.
  expect(await state()).toEqual({ ...caged, steps: caged.steps + 2 });
  await command(page, 'Sculpt', 'Sculpt');
  await app.type('15cm');
  const before = await state();
  await press([0.4, 0.1, 0.12], [0.1, 0.1, 0.12]);
  await expect.poll(async () => (await state()).steps).toBe(before.steps + 1);
  await app.look('cushion-sculpted');

  // saved, opened again, and taken back step by step
  const { text } = await app.info();
  await page.keyboard.press('Control+s');
  const folder = await mkdtemp(join(tmpdir(), 'cushion-'));
  // Registered right after the folder is made, so it is removed when a later line fails, too.
  onTestFinished(() => rm(folder, { recursive: true }));
  await page.getByRole('dialog').getByRole('textbox').last().fill(join(folder, 'cushion.wexlan'));
  await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click();
  await page.getByText('Saved: cushion.wexlan').waitFor();
  const shown = await state();
  // Goes back over everything since the cage was set: the pull, two finer meshes and the kneading.
  // The second loop repeats as many steps forward.
  for (let i = shown.steps; i > steps; i--) await page.keyboard.press('Control+z');
  await expect.poll(state).toMatchObject({ top, steps, kind: 'mesh' });
  for (let i = shown.steps; i > steps; i--) await page.keyboard.press('Control+y');
  await expect.poll(state).toEqual(shown);
  await page.reload();
  await page.getByRole('button', { name: /^cushion\.wexlan/ }).click();
  // The text was taken before saving, so undo, redo and the way through the file must all give
  // back the same model.
  await expect.poll(async () => (await app.info()).text).toBe(text);
  await expect.poll(state).toMatchObject({ faces: shown.faces, top: shown.top });
  await app.look('cushion-again');
});
