/// Cutting, pasting and copying onto other levels.

import { expect, test } from 'vitest';
import { draw, emptyHouse, type Drawing } from '../plan/draws';

const pages = process.env.PAGES;

/**
 * Four walls in a ring and a door in the first. The pointer gives the direction and the typed text
 * the length: aimed at x = 3000, `4 m` ends at 4000. The order of drawing matters, since the tests
 * address walls by position: 0 along y = 0, 2 across from it.
 */
async function room({ press, click, to, type }: Drawing) {
  await press('w');
  await click(0, 0);
  await to(3000, 0);
  await type('4 m');
  await to(4000, 1500);
  await type('3 m');
  await to(2000, 3000);
  await type('4 m');
  await click(0, 0);
  await press('Escape');
  await press('Escape');
  await press('d');
  await click(2000, 20);
  await press('Escape');
}

test('two cut elements are pasted twice, in the plan and in 3D', async () => {
  const app = await draw(await emptyHouse(), { pages });
  const { click, to, press, page, said } = app;
  await room(app);
  // One entry in `changes` is one undo step, so differences of this count show how many steps an
  // action took.
  const steps = () => page.evaluate(() => halvynApp.ST.editor!.changes.length);
  const start = await steps();
  // the first wall with its door, and the one across
  await page.evaluate(() => {
    const { kit } = halvynApp.ST.modelUi!;
    halvynApp.select([0, 2].map((at) => kit.kb + kit.wallsHere[at].id));
  });
  await press('Control+x');
  // The door was not selected itself; it leaves with its wall.
  expect(await said()).toMatchObject({ walls: 2, openings: [] });
  await press('Control+v');
  await to(1000, -4000);
  await app.look('paste-plan');
  // One Control+v serves both clicks. Each adds two walls and a door, so 2 + 2 × 2 = 6 walls, and
  // the cut and two pastes make three steps.
  await click(1000, -4000);
  await click(7000, -4000);
  await app.look('paste-done');
  expect(await said()).toMatchObject({ walls: 6, openings: ['D1', 'D2'] });
  expect(await steps()).toBe(start + 3);

  // Plan millimetres become scene metres with y upwards, and plan y turns into negative z: (9000,
  // 2000) is projected from [9, 0, -2]. The result is a screen point for the mouse.
  const floor = (px: number, py: number) =>
    page.evaluate(([x, z]) => {
      const p = halvynApp.ST.viewer.project([x / 1000, 0, -z / 1000]);
      return [p!.x, p!.y] as const;
    }, [px, py] as const);
  // The paste is still running while the view changes, so the next click places a third copy
  // without another Control+v, and 6 + 2 gives 8 walls.
  await page.evaluate(() => halvynApp.ST.viewer.view('iso'));
  await page.mouse.move(...(await floor(9000, 2000)), { steps: 3 });
  await app.look('paste-3d');
  await page.mouse.click(...(await floor(9000, 2000)));
  await press('Escape');
  expect(await said()).toMatchObject({ walls: 8 });
});

test('walls, door and ceiling go one level up; undo and redo keep their GlobalIds', async () => {
  const app = await draw(await emptyHouse(), { pages });
  const { press, page } = app;
  await room(app);
  await page.evaluate(() => halvynApp.commands.execute('edit.select-all'));
  // `void` drops the command's result, so `evaluate` has no promise to wait for and the test can
  // go on to answer the dialog.
  await page.evaluate(() => void halvynApp.commands.execute('edit.copy-levels'));
  await page.getByRole('dialog').getByRole('checkbox').first().waitFor();
  await app.look('copy-levels');
  await page.getByRole('dialog').getByRole('button', { name: 'Copy' }).click();
  await app.idle();
  const upstairs = () =>
    page.evaluate(() => {
      const { kit } = halvynApp.ST.modelUi!;
      const level = kit.S.data!.levels[1].id;
      return kit.S.data!.walls.filter(({ storey }) => storey === level).map(({ guid }) => guid).concat(kit.S.data!.openings.filter(({ storey }) => storey === level).map(({ guid }) => guid));
    });
  const made = await upstairs();
  // Four walls and one door, in that order, walls before openings.
  expect(made).toHaveLength(5);
  await app.look('copied-up');
  await press('Control+z');
  expect(await upstairs()).toEqual([]);
  await press('Control+y');
  // Comparing the lists, not their lengths, proves that redo brings the same elements back under
  // the same ids and does not make new ones.
  expect(await upstairs()).toEqual(made);
});
