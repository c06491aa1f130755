/// Elevations are places to build in: a window is dragged up, and a column's top put on a level goes with that level.

import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { draw, emptyHouse } from '../plan/draws';

// One page is used from start to end, and each step builds on what the steps before it left: the
// window's offset, the level at 2800, the column tied to it.
test('a window is dragged up in the south elevation, and a column follows the level that its top was put on', async () => {
  const { page, file, click: inPlan, press, look, run, idle } = await draw(await emptyHouse());
  await page.evaluate(() => halvynApp.stage.show('plan'));
  await run('wall.draw');
  // Walls of 8 by 5 m; the last point is the first again and closes the ring.
  for (const [x, y] of [[0, 0], [8000, 0], [8000, 5000], [0, 5000], [0, 0]]) await inPlan(x, y);
  await press('Escape');
  await press('Escape');
  await run('window.place');
  await inPlan(3000, 0);
  await press('Escape');
  await run('column.place');
  // The column stands 1.5 m in front of the south wall, clear of the window at 3000, so each can
  // be picked alone in the elevation.
  await inPlan(6000, -1500);
  await press('Escape');

  // Turns millimetres of the drawing into pixels of the page. toScreen counts from the corner of
  // the canvas, while the mouse counts from the corner of the page, hence the offset.
  const at = (x: number, y: number) =>
    page.evaluate(([px, py]) => {
      const canvas = halvynApp.ST.drawing!.canvas!;
      const { left, top } = canvas.element.getBoundingClientRect();
      const [sx, sy] = canvas.toScreen([px, py]);
      return [left + sx, top + sy] as const;
    }, [x, y] as const);
  // Moves in several steps, so that the page sees a drag and not one jump. The picture is taken
  // while the button is still down.
  const drag = async (from: [number, number], to: [number, number]) => {
    await page.mouse.move(...(await at(...from)));
    await page.mouse.down();
    await page.mouse.move(...(await at(...to)), { steps: 8 });
    await look('elevation-drag');
    await page.mouse.up();
    await idle();
  };
  const openings = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.S.data!.openings.map(({ offset, sill }) => [Math.round(offset), Math.round(sill)]));
  /// How high the selected element is drawn.
  const top = () => page.evaluate(() => Math.round(Math.max(...halvynApp.ST.drawing!.view!.lines.flatMap(([, y0, , y1, key]) => (halvynApp.ST.viewer.selection.has(key) ? [y0, y1] : [])))));
  // Kept for later, since the drags and edits that follow must leave this offset alone.
  const [[offset]] = await openings();

  await page.evaluate(() => halvynApp.ST.openViews!.openByKey('elevation:south'));
  await page.getByRole('toolbar', { name: 'Draw in this view' }).waitFor();
  await idle();
  // Pulled up by 200, the sill has to end at 1100, and the offset must not move.
  await drag([3000, 1500], [3000, 1700]);
  expect(await openings()).toEqual([[offset, 1100]]);
  // The pattern allows one sign between the thousands and the hundreds.
  await expect.poll(() => page.locator('.properties').getByRole('textbox', { name: 'Sill' }).inputValue()).toMatch(/1\D?100/);
  await look('elevation');

  await page.mouse.click(...(await at(6000, 500)));
  await expect.poll(top).toBe(2800);
  await drag([6000, 2800], [6000, 2000]);
  await expect.poll(top).toBe(2000);
  // Let go 20 mm short of the level, the top still lands on 2800: it has caught the level and is
  // tied to it from here on.
  await drag([6000, 2000], [6000, 2780]);
  await expect.poll(top).toBe(2800);
  // the level is raised by its mark
  const mark = await page.evaluate(() => {
    // The mark is sought 40 pixels to the right of the drawing. The distance is turned into
    // millimetres, so it holds at any zoom.
    const { canvas, view } = halvynApp.ST.drawing!;
    return view!.bounds!.x1 + canvas!.pxToMm(40);
  });
  // Only the level is dragged here, by 400. That the column's top reaches 3200 as well shows the
  // tie.
  await drag([mark, 2800], [mark, 3200]);
  await expect.poll(top).toBe(3200);
  await look('elevation-level');
  await press('Control+z');
  await idle();
  await expect.poll(top).toBe(2800);

  // the ribbon's tools work here too, and so does deleting
  const click = async (x: number, y: number) => {
    await page.mouse.move(...(await at(x, y)));
    await page.mouse.click(...(await at(x, y)));
    await idle();
  };
  // a picked level says how high the storey below it is
  await click(mark, 2800);
  // The height of the storey is clicked 15 pixels left of the mark, halfway between 0 and 2800,
  // and then typed over.
  await click(await page.evaluate((x) => x - halvynApp.ST.drawing!.canvas!.pxToMm(15), mark), 1400);
  await page.keyboard.type('3100');
  await press('Enter');
  const levels = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.S.data!.levels.map(({ elevation }) => elevation));
  await expect.poll(levels).toEqual([0, 3100]);
  await press('Control+z');
  await expect.poll(levels).toEqual([0, 2800]);

  await run('window.place');
  const button = page.locator('.ribbon').getByRole('button', { name: 'Window', exact: true }).first();
  await expect.poll(() => button.getAttribute('aria-pressed')).toBe('true');
  await click(3000, 1200); // where one is already
  expect((await openings()).length).toBe(1);
  await click(5000, 600);
  // The new window lies 2000 from the first, as 5000 lies from 3000, and its sill is at the height
  // of the click.
  await expect.poll(openings).toEqual([[offset, 1100], [offset + 2000, 600]]);
  await button.click(); // lets go of the tool
  // With the tool still active, the next click would place a window instead of selecting one.
  await page.waitForFunction(() => !halvynApp.tool);
  await click(5000, 1200);
  await press('Delete');
  await expect.poll(openings).toEqual([[offset, 1100]]);

  await run('note.dimension');
  // Two clicks for the ends that are measured, and a third for where the dimension line goes,
  // below the ground.
  for (const [x, y] of [[0, 0], [8000, 0], [4000, -900]]) await click(x, y);
  await run('note.text');
  await click(500, 2000);
  await page.getByRole('dialog').getByRole('textbox').fill('Render');
  await page.keyboard.press('Control+Enter');
  await idle();
  await press('Escape');
  await press('Control+s');
  // Saving goes on after the key press, so the file is read until the text turns up. The dimension
  // can then be checked without waiting.
  await expect.poll(() => readFile(file, 'utf8')).toMatch(/"text":"Render"/);
  expect(await readFile(file, 'utf8')).toMatch(/"a":\[0,0\],"b":\[8000,0\]/);
  await look('elevation-notes');

  // with annotations only, a click goes past the window
  const picked = () => page.evaluate(() => halvynApp.ST.viewer.selection.size);
  // The same point is clicked three times. It picks one element before and after, and none while
  // only annotations can be reached.
  await click(3000, 1700);
  expect(await picked()).toBe(1);
  await press('Escape');
  await page.evaluate(() => void halvynApp.commands.execute('annotations.only'));
  const back = page.getByRole('button', { name: 'Back to the model' });
  await back.waitFor();
  await click(3000, 1700);
  expect(await picked()).toBe(0);
  await look('elevation-annotations');
  await back.click();
  await click(3000, 1700);
  expect(await picked()).toBe(1);
});
