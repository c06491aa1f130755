/// Lines that are no plain shapes: drawn by hand, gone along by a face, and measured by their angle.

import { expect, test } from 'vitest';
import { command } from '../harness';
import { newModel } from './drive';

test('a stroke becomes a face, a face goes round the edges of another, and an angle is typed', async () => {
  const app = await newModel({ size: [1024, 700] });
  const { page } = app;

  // a stroke that comes back to its start
  await command(page, 'Freehand');
  const way = ([[1, 1, 0], [2, 0.7, 0], [3, 1, 0], [3.2, 2, 0], [2, 2.3, 0], [0.9, 2, 0], [1, 1, 0]] as const);
  await app.move(way[0]);
  await page.mouse.down();
  for (const p of way.slice(1)) {
    const { x, y } = await app.at(p);
    await page.mouse.move(x, y, { steps: 6 });
  }
  await page.mouse.up();
  await expect.poll(async () => (await app.info()).faces).toBe(1);
  await page.keyboard.press('Control+z');
  await expect.poll(async () => (await app.info()).faces).toBe(0);

  // a frame: an upright square goes round the border of a rectangle
  await page.keyboard.press('r');
  await app.click([0, 0, 0]);
  await app.move([2, 1, 0]);
  await app.type('3m;2m');
  await expect.poll(async () => (await app.info()).faces).toBe(1);
  await app.click([0, 0, 0]);
  await page.keyboard.press('ArrowRight');
  await app.move([0, -1, 0.8]);
  await app.type('600mm;600mm');
  await expect.poll(async () => (await app.info()).faces).toBe(2);
  await command(page, 'Follow along');
  await app.click([0, -0.3, 0.3]);
  await app.move([1.5, 1, 0]);
  await app.click([1.5, 1, 0]);
  const solids = () => page.evaluate(() => {
    const { root, defs } = globalThis.wexlanApp!.model;
    return [...root.insts.values()].map(({ def }) => defs.get(def)!.faces.size);
  });
  await expect.poll(solids).toEqual([16]);
  expect((await app.info()).faces).toBe(1);

  // a guide at 30° to the front
  await command(page, 'Protractor');
  await page.keyboard.press('ArrowUp');
  await app.click([0, 0, 0]);
  await app.click([3, 0, 0]);
  await app.move([2.5, 1.2, 0]);
  await app.type('30');
  const guides = () => page.evaluate(() => [...globalThis.wexlanApp!.model.guides.values()].map(({ d }) => d?.map((each) => Math.round(each * 1000) / 1000)));
  await expect.poll(guides).toEqual([[0.866, 0.5, 0]]);
  await app.type('45');
  await expect.poll(guides).toEqual([[0.707, 0.707, 0]]);
});
