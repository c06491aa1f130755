/// A small house from nothing, with mouse and keys, and on to Halvyn as a building.

import { expect, test } from 'vitest';
import { newModel } from './drive';

test('a house with a roof and a door is modelled and goes on to Halvyn as a wall', async () => {
  const app = await newModel({ space: 'paper' });
  const { page } = app;
  const key = (name: string) => page.keyboard.press(name);

  await app.click([0, 0, 0]);
  await app.move([2, 1, 0]);
  await app.type('6m;4m');
  await key('p');
  await app.click([3, 2, 0]);
  await app.move([3, 2, 1]);
  await app.type('3m');
  await page.keyboard.press('Shift+Z');

  // the ridge: a line over the middle of the top, lifted
  await key('l');
  // The line runs from edge to edge, so it parts the top into two faces. Lifting it then makes two
  // slopes of them.
  await app.click([0, 2, 3]);
  await app.move([3, 2, 3]);
  await app.click([6, 2, 3]);
  await key('Escape');
  await key('m');
  await app.click([3, 2, 3]);
  // Holds the move to the vertical, so the typed 1.5 m goes straight up.
  await key('ArrowUp');
  await app.move([3, 2, 3.8]);
  await app.type('1.5m');
  // The box has 72 m³ and the prism of the roof 18 m³, which makes the 90 used below.
  expect(await app.info()).toMatchObject({ closed: true, volume: 6 * 4 * 3 + (4 * 1.5 * 6) / 2 });

  // a door in the front, pushed in
  await key('r');
  // The rectangle starts on the lower edge of the front, so the door reaches the ground.
  await app.click([2, 0, 0]);
  await app.move([2.6, 0, 1]);
  await app.type('1m;2.1m');
  await key('p');
  await app.click([2.5, 0, 1]);
  await app.move([2.5, 0.5, 1]);
  await app.type('200mm');
  // The door takes away 1 × 2.1 × 0.2 = 0.42 m³, and the shell must still be closed.
  expect(await app.info()).toMatchObject({ closed: true, volume: 90 - 0.42 });

  await key('Control+a');
  await key('g');
  await page.getByLabel('Is a').selectOption('IfcWall');
  await page.getByRole('combobox', { name: 'Status' }).selectOption('Existing');
  await page.getByRole('tab', { name: 'File' }).click();
  // The wait for the new page and the click start together, so that a page that opens quickly
  // isn't missed.
  const [halvyn] = await Promise.all([app.context.waitForEvent('page'), page.getByRole('button', { name: 'Halvyn' }).click()]);
  // Until Halvyn has started and opened the model, the optional chain gives an empty list, and the
  // poll goes on.
  await expect.poll(() => halvyn.evaluate(() => [...(globalThis.halvynApp?.cur()?.model.classOf.values() ?? [])]), { timeout: 120_000 }).toEqual(['IfcWall']);
});
