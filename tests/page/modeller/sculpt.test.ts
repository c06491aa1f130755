/// A group that is kneaded like clay, and becomes faces again.

import { expect, test } from 'vitest';
import { command } from '../harness';
import { newModel } from './drive';

test('a box is kneaded under the brush, a stroke is one step, and the mesh becomes faces again', async () => {
  const app = await newModel();
  const { page } = app;
  await app.block([0, 0], '4m;3m', '2m');
  await page.keyboard.press('Space');
  await page.keyboard.press('Control+a');
  await page.keyboard.press('g');
  const state = () =>
    page.evaluate(() => {
      const { model } = globalThis.wexlanApp!;
      const [inst] = model.root.insts.values();
      const def = model.def(inst.def)!;
      // The length of the undo stack tells how many steps were made, so strokes can be counted
      // against `before`.
      return { kind: def.kind, faces: def.faces.size, top: Math.round(model.box()!.max[2] * 100) / 100, steps: model.undoStack.length };
    });
  const before = await state();

  await command(page, 'Sculpt', 'Sculpt');
  await app.type('80cm');
  const stroke = async (from: [number, number, number], to: [number, number, number]) => {
    await app.move(from);
    await page.mouse.down();
    const { x, y } = await app.at(to);
    // Twelve moves under one press, which must still end up as one step.
    await page.mouse.move(x, y, { steps: 12 });
    await page.mouse.up();
  };
  await stroke([1, 1.5, 2], [3, 1.5, 2]);
  const kneaded = await state();
  // Two steps: the group becomes a mesh, and then comes the stroke. The three undos further down
  // leave the first of them.
  expect(kneaded).toMatchObject({ kind: 'mesh', steps: before.steps + 2 });
  expect(kneaded.top).toBeGreaterThan(2.1);
  await page.getByRole('combobox', { name: 'Brush' }).selectOption('Smooth');
  await stroke([4, 0.3, 2], [4, 2.7, 2]);
  await page.getByRole('combobox', { name: 'Brush' }).selectOption('Grab');
  // Grabs the front at y = 0 and pulls it 1.2 m outwards; with the smoothing before it, that makes
  // four steps.
  await stroke([0.5, 0, 1], [0.5, -1.2, 1]);
  expect((await state()).steps).toBe(before.steps + 4);
  for (let i = 0; i < 3; i++) await page.keyboard.press('Control+z');
  // The three strokes are gone and the top is flat at 2 again, but it is still a mesh.
  await expect.poll(state).toMatchObject({ kind: 'mesh', top: 2 });
  await page.keyboard.press('Space');
  await command(page, 'Back to faces', 'Sculpt');
  // The many small faces of the untouched box join into its six sides.
  expect(await state()).toMatchObject({ kind: 'group', faces: 6, top: 2 });
});
