/// Dimensions and tags hold on to the building: they follow a window that moves, through undo, redo, save and reopen.

import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { draw, emptyHouse, type Drawing } from '../plan/draws';

/**
 * Draws a house with two windows, lays a chain of dimensions and tags, then moves a window and
 * compares the figures and tag positions that the scene shows. The same moved state has to come
 * back after undoing and redoing every change, and again after the saved file is opened anew. The
 * figures are taken only from dimensions that carry an annotation, which leaves out others in the
 * scene.
 */
const figuresOf = ({ page }: Drawing) => page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.scene.dims.flatMap(({ anno, text }) => (anno ? [parseFloat(text)] : [])));

/// Each tag with the middle of the element that it stands at.
const tagsOf = ({ page }: Drawing) =>
  page.evaluate(() =>
    (halvynApp.ST.modelUi!.kit.pv.scene.annos as { note?: { lines: string[]; at: number[]; width?: number } }[]).flatMap(({ note }) => (note?.width ? [`${note.lines.join(' ')} ${Math.round(note.at[0] + note.width / 2)}`] : [])).sort(),
  );

test('a chain along a wall and its tags follow a window', async () => {
  const app = await draw(await emptyHouse());
  const { page, file, click, drag, press, to, look } = app;
  const figures = () => figuresOf(app);
  const run = async (id: string, option?: [string, string]) => {
    await app.run(id);
    if (option) await page.locator(`[data-option="${option[0]}"] select`).first().selectOption(option[1]);
  };
  await page.evaluate(() => halvynApp.stage.show('plan'));

  await run('wall.draw');
  for (const [x, y] of [[0, 0], [8000, 0], [8000, 5000], [0, 5000], [0, 0]]) await click(x, y);
  await press('Escape');
  await press('Escape');
  await run('window.place');
  await click(2000, 0);
  await click(5500, 0);
  await press('Escape');
  await page.waitForFunction(() => halvynApp.ST.modelUi!.kit.S.data!.openings.length === 2);
  await run('note.chain');
  await click(1000, 0);
  await to(1000, -900);
  await click(1000, -900);
  await press('Escape');
  await press('Escape');
  // The windows are 1000 wide with their middles at 2000 and 5500, so they span 1500 to 2500 and
  // 5000 to 6000. The five parts add up to the last figure, 8000.
  await expect.poll(figures).toEqual([1500, 1000, 2500, 1000, 2000, 8000]);

  await run('note.tag-all');
  await page.locator('[data-option="apply"] button').click();
  await press('Escape');
  await expect.poll(() => tagsOf(app)).toEqual(['W1 2000', 'W2 5500']);

  await page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.fit({ x0: -1000, y0: -2500, x1: 9000, y1: 6000 }));
  await click(5500, 0);
  await drag([5500, 0], [6000, 0]);
  // Moving the second window by 500 lengthens the part before it from 2500 to 3000 and shortens
  // the one after it from 2000 to 1500; the total stays.
  const moved = [1500, 1000, 3000, 1000, 1500, 8000];
  await expect.poll(figures).toEqual(moved);
  expect(await tagsOf(app)).toEqual(['W1 2000', 'W2 6000']);
  await look('chain');
  // Counted before the first undo, so that both loops go the same distance: back to where no
  // figure is left, then forward to the moved state.
  const steps = await page.evaluate(() => halvynApp.ST.modelUi!.kit.ed!.changes.length);
  for (let i = 0; i < steps; i++) await press('Control+z');
  expect(await figures()).toEqual([]);
  for (let i = 0; i < steps; i++) await press('Control+Shift+z');
  await expect.poll(figures).toEqual(moved);
  await press('Control+s');
  await expect.poll(() => readFile(file, 'utf8')).toContain('"kind":"chain"');

  const again = await draw(file);
  await expect.poll(() => figuresOf(again)).toEqual(moved);
  expect(await tagsOf(again)).toEqual(['W1 2000', 'W2 6000']);
});
