/// Walls and curtain systems edited from their side, and walls given another type. The folder that PAGES names is
/// tested instead of the last build.

import { expect, test } from 'vitest';
import { draw, emptyHouse, type Drawing } from '../plan/draws';

/**
 * Drives the side view of a wall or curtain wall with real mouse events, then reads the result
 * back from the model. Positions are given in millimetres of the face and turned into screen
 * points just before each event, so the tests don't depend on zoom. Each test draws its own house,
 * picks a wall in the plan and only then opens the side view or changes the type. Model values are
 * rounded to 50 mm where a pointer set them, because a pixel rarely hits an exact millimetre.
 */
const pages = process.env.PAGES ? { pages: process.env.PAGES } : {};

/// Where a point of the face lies on the screen.
const onFace = ({ page }: Drawing, x: number, y: number) =>
  page.locator('.face-canvas').evaluate((canvas, [px, py]) => {
    // Heights grow upwards on the face but downwards in SVG, hence the minus sign. The matrix
    // holds the present zoom and scroll, so a point has to be worked out anew once the view
    // changes.
    const at = new DOMPoint(px, -py).matrixTransform((canvas as unknown as SVGSVGElement).getScreenCTM()!);
    return [at.x, at.y] as const;
  }, [x, y] as const);


/**
 * Presses, moves and releases the mouse between two points of the face, then waits until the app
 * is idle, so that the caller can read the model at once.
 */
async function dragFace(app: Drawing, from: [number, number], to: [number, number]) {
  const { mouse } = app.page;
  await mouse.move(...(await onFace(app, ...from)));
  await mouse.down();
  // Several moves in between let the page see a drag and not a single jump.
  await mouse.move(...(await onFace(app, ...to)), { steps: 4 });
  await mouse.up();
  await app.idle();
}

test('a wall gets a gable from its side, and its window is moved and made wider', async () => {
  const app = await draw(await emptyHouse(), pages);
  const { click, press, page, tool } = app;
  await press('w');
  await click(0, 0);
  await click(4000, 0);
  await press('Escape');
  await press('Escape');
  await tool('Window');
  await click(2000, 60);
  await press('Escape');
  await press('Escape');
  // Reads the first wall and its first opening; top stays null until the wall has a profile of its
  // own.
  const state = () => page.evaluate(() => {
    const { wallsHere, openingsIn } = halvynApp.ST.modelUi!.kit;
    const [{ offset, width, sill, height }] = openingsIn(wallsHere[0]);
    return { top: wallsHere[0].shape?.profile?.top ?? null, window: { offset, width, sill, height }, high: wallsHere[0].height };
  });
  const { window, high } = await state();

  await click(600, 60);
  // With void the page returns nothing to wait for, so the test goes on to the canvas even if the
  // command is still running.
  await page.evaluate(() => void halvynApp.commands.execute('wall.face'));
  await page.locator('.face-canvas').waitFor();
  // The double click puts a new point into the straight top edge; the drag after it lifts that
  // point by 1000 mm.
  await page.mouse.dblclick(...(await onFace(app, 2000, high)));
  await app.idle();
  await dragFace(app, [2000, high], [2000, high + 1000]);
  const { top } = await state();
  expect(top?.map(([s, z]) => [Math.round(s / 50) * 50, Math.round((z - high) / 50) * 50])).toEqual([[0, 0], [2000, 1000], [4000, 0]]);
  const middle = [window.offset + window.width / 4, window.sill + window.height / 3] as [number, number];
  await dragFace(app, middle, [middle[0] + 500, middle[1]]);
  const moved = (await state()).window;
  expect(Math.abs(moved.offset - window.offset - 500)).toBeLessThan(20);
  expect([moved.width, moved.sill]).toEqual([window.width, window.sill]);
  await page.locator('[data-mp-facewidth]').fill('1.5 m');
  await press('Enter');
  expect((await state()).window.width).toBe(1500);
  await app.look('walls-face');
  // A drag that starts on bare wall draws another opening, which makes two with the one of the
  // window.
  await dragFace(app, [200, 100], [700, 900]);
  const holes = await page.evaluate(() => halvynApp.ST.modelUi!.kit.writer().index.ofType('IFCOPENINGELEMENT').length);
  expect(holes).toBe(2);
  await page.locator('dialog[open]').getByText('Close', { exact: true }).click();
  await app.look('walls-gable');
});

test('a curtain wall gets a transom where it is clicked', async () => {
  const app = await draw(await emptyHouse(), pages);
  const { click, press, page, tool } = app;
  await tool('Curtain wall');
  await click(0, 0);
  await click(4000, 0);
  await press('Escape');
  await press('Escape');
  await click(1800, 0);
  await page.evaluate(() => void halvynApp.commands.execute('wall.face'));
  await page.locator('.face-canvas').waitFor();
  const lines = () => page.evaluate(() => {
    const w = halvynApp.ST.modelUi!.kit.writer();
    const { linesU, linesV } = JSON.parse(String(w.readPset(w.index.ofType('IFCCURTAINWALL')[0], 'Orvane_Curtain')!.Settings));
    // Gives a line at 903 mm without a mullion as "900 bare".
    return [linesU, linesV].map((list: { at: number; m: boolean }[]) => list.map(({ at, m }) => `${Math.round(at / 50) * 50}${m ? '' : ' bare'}`));
  });
  await page.mouse.dblclick(...(await onFace(app, 1800, 900)));
  await app.idle();
  // The three upright lines come from the tool; only the 900 is new, at the height of the double
  // click.
  expect(await lines()).toEqual([['1200', '2400', '3600'], ['900']]);
  await dragFace(app, [1200, 2000], [1500, 2000]);
  expect((await lines())[0]).toEqual(['1500', '2400', '3600']);
  await page.mouse.click(...(await onFace(app, 3600, 2000)));
  await press('Delete');
  await page.mouse.click(...(await onFace(app, 600, 900)));
  await page.locator('[data-mp-facemullion]').selectOption('no');
  await expect.poll(lines).toEqual([['1500', '2400'], ['900 bare']]);
  await app.look('walls-curtain-face');
});

test('picked walls get another type, and the report says what followed', async () => {
  const app = await draw(await emptyHouse(), pages);
  const { click, press, page } = app;
  await press('w');
  // The fifth point is the first one again, which closes the loop with four walls.
  for (const [x, y] of [[0, 0], [5000, 0], [5000, 4000], [0, 4000], [0, 0]]) await click(x, y);
  await press('Escape');
  await press('Escape');
  await click(2500, 60);
  await page.getByText('Change type', { exact: true }).click();
  await page.getByRole('searchbox', { name: 'Search types' }).fill('300');
  await page.locator('.type-swap-list button').first().click();
  await expect.poll(() => page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.map(({ t }) => t))).toEqual([300, 200, 200, 200]);
  await expect.poll(() => page.locator('.type-swap-report li').allTextContents()).toContain('1 wall: 200 mm became 300 mm');
  await app.look('walls-swap');
});
