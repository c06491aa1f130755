/// A component that is placed again, on the faces that it may stand on.

import { expect, test } from 'vitest';
import { command } from '../harness';
import { newModel } from './drive';

test('a component hangs against walls wherever it is placed', async () => {
  const app = await newModel();
  const { page } = app;
  await app.block([0, 0], '4m;3m', '2.5m');
  // This board becomes the component: 80 cm wide, 20 cm deep, 1 m high, standing apart from the
  // big box so that the two don't join.
  await app.block([-3, 0], '80cm;20cm', '1m');
  await page.keyboard.press('Space');
  // three clicks take all that hangs together
  await app.click([-2.6, 0, 0.5], { clickCount: 3 });
  await page.keyboard.press('Shift+G');
  await page.getByRole('combobox', { name: 'Stands' }).selectOption('Against walls');
  const width = page.getByRole('textbox', { name: 'Width' });
  // Three clicks select the old value, so that typing replaces it.
  await width.click({ clickCount: 3 });
  await page.keyboard.type('1.2m');
  await page.keyboard.press('Enter');
  await command(page, 'Place');
  await app.click([1, 0, 1.2]);
  await app.click([3, 0, 1.2]);
  // A move without a click: the third one is still in hand when Escape comes, and isn't placed.
  await app.move([4, 1.5, 1.2]);
  await page.keyboard.press('Escape');
  const size = await page.evaluate(() => {
    const { model } = globalThis.wexlanApp!;
    // Without a matrix the box is measured in the component's own axes, so the typed width is
    // found in the shape that the placed ones share.
    const { min, max } = model.bbox([...model.defs.values()].find(({ kind }) => kind === 'component'))!;
    return max[0] - min[0];
  });
  expect(size).toBeCloseTo(1.2);
  // Those are the six sides of the big box; the board's faces are in the component, and placing it
  // adds none here.
  expect((await app.info()).faces).toBe(6);
  // The first is the board itself. The placed ones hang before the wall at y = 0, so their largest
  // y, the back, has to be 0.
  const backs = await page.evaluate(() => [...globalThis.wexlanApp!.model.root.insts.values()].slice(1).map(({ def, m }) => globalThis.wexlanApp!.model.bbox(globalThis.wexlanApp!.model.def(def), m)!.max[1]));
  expect(backs.map((y) => Math.round(y * 1e6) / 1e6 || 0)).toEqual([0, 0]);

  // the wall of the box becomes a face that the board fills, but for what is kept clear
  await page.keyboard.press('Space');
  await app.click([1, 0, 1.2]);
  const clear = page.getByRole('textbox', { name: 'Kept clear' });
  await clear.click({ clickCount: 3 });
  await page.keyboard.type('10cm');
  await page.keyboard.press('Enter');
  await command(page, 'Place');
  await page.getByRole('checkbox', { name: 'Fill the face' }).check();
  await app.click([4, 1.2, 1]);
  await expect.poll(() => page.evaluate(() => {
    const { model } = globalThis.wexlanApp!;
    // A Map keeps the order of insertion, so the last is the one just placed. The wall at x = 4 is
    // 3 m wide and 2.5 m high; less 10 cm on every side, the board reaches from 0.1 to 2.9 and
    // from 0.1 to 2.4, and its depth of 20 cm ends at 4.2.
    const { def, m } = [...model.root.insts.values()].at(-1)!;
    const { min, max } = model.bbox(model.def(def), m)!;
    return [...min, ...max].map((value) => Math.round(value * 1000) / 1000);
  })).toEqual([4, 0.1, 0.1, 4.2, 2.9, 2.4]);
  await app.look('fitted');
});
