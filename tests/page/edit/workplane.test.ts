/// Drawing on planes in space.

import { join } from 'node:path';
import { expect, test } from 'vitest';
import { dataFolder, hasData } from '../../corpus/data';
import { draw, emptyHouse } from '../plan/draws';

const pages = process.env.PAGES;

test.skipIf(!hasData)('a click on a sloping face takes its plane, the next one puts text on it', async () => {
  const app = await draw(join(dataFolder, 'models/ifc2x3/timber-roof-structure.ifc'), { pages });
  const { page, press } = app;
  await page.evaluate(() => halvynApp.stage.show('3d'));
  await page.getByRole('button', { name: 'Close' }).first().click();
  await page.evaluate(() => halvynApp.commands.execute('plane.workplane'));
  await page.evaluate(() => halvynApp.ST.viewer.view('iso'));
  // the largest sloping face in sight
  const at = await page.evaluate(() => {
    const { viewer } = halvynApp.ST;
    const { left, top, width, height } = viewer.canvas.getBoundingClientRect();
    let best = { x: 0, y: 0, area: 0 };
    for (let i = 1; i < 24; i++) {
      for (let j = 1; j < 24; j++) {
        // The canvas offset is added because the mouse takes positions in the page's viewport.
        const [x, y] = [left + (width * i) / 24, top + (height * j) / 24];
        const face = viewer.measureAt(x, y)?.face;
        const slope = Math.abs(face?.normal[1] ?? 0);
        if (face && slope > 0.3 && slope < 0.95 && face.area > best.area) best = { x, y, area: face.area };
      }
    }
    return best;
  });
  // The area stays 0 if no probe met a sloping face; without this check the clicks would land at
  // (0, 0).
  expect(at.area).toBeGreaterThan(0);
  const steps = () => page.evaluate(() => halvynApp.ST.editor!.changes.length);
  await page.mouse.move(at.x, at.y, { steps: 2 });
  await app.look('workplane-face');
  await page.mouse.click(at.x, at.y);
  // Taking the plane is a change of its own, so the text below has to bring the count to 2.
  await expect.poll(steps).toBe(1);

  await page.evaluate(() => halvynApp.commands.execute('plane.modeltext'));
  await page.getByLabel('Text', { exact: true }).fill('Halle Ä');
  await page.getByLabel('Text', { exact: true }).press('Enter');
  await page.mouse.move(at.x, at.y, { steps: 2 });
  await page.mouse.click(at.x, at.y);
  // Both conditions are needed: the change has to be recorded, and the app has to have finished
  // working on it.
  await page.waitForFunction(() => halvynApp.ST.editor!.changes.length === 2 && !halvynApp.ST.busy);
  await page.getByRole('button', { name: 'Look at it' }).click();
  await press('Escape');
  await app.look('workplane-text');
  // The text is looked for in the model's data, by the name of its property set, and must be there
  // once.
  expect(await page.evaluate(() => halvynApp.ST.modelUi!.kit.writer().index.withText('IFCPROPERTYSET', 'Name', 'Orvane_ModelText').length)).toBe(1);
});

test('on an upright plane, lines are drawn face-on', async () => {
  const app = await draw(await emptyHouse(), { pages });
  const { click, press, page } = app;
  await app.wall([0, 0], '4 m');
  await press('n');
  await click(2000, 50);
  await press('Escape');
  await page.evaluate(() => halvynApp.commands.execute('plane.workplane'));
  // This time the plane is picked in the plan, by a click at the wall, a quarter of the way along
  // it.
  await click(1000, 100);
  await page.evaluate(() => halvynApp.commands.execute('plane.modelline'));
  const stage = page.locator('.plane-stage');
  // Positions on the stage are fractions of its box, so the line does not depend on the window's
  // size. `boundingBox` gives null for an element that is not visible, hence the `!`.
  const box = (await stage.boundingBox())!;
  await page.mouse.click(box.x + box.width * 0.3, box.y + box.height * 0.3);
  await page.mouse.move(box.x + box.width * 0.7, box.y + box.height * 0.4);
  await app.look('face-on');
  await page.mouse.click(box.x + box.width * 0.7, box.y + box.height * 0.4);
  // The line has to be finished before the Escape keys close what is open.
  await page.waitForFunction(() => !halvynApp.ST.busy);
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  await press('Escape');
  await app.look('model-line');
  expect(await page.evaluate(() => halvynApp.ST.modelUi!.kit.writer().index.ofType('IFCANNOTATION').length)).toBe(1);
});
