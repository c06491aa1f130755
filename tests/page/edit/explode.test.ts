/// The exploded view pulls the model apart and refuses edits meanwhile.

import { join } from 'node:path';
import { expect, test } from 'vitest';
import { dataFolder, hasData } from '../../corpus/data';
import { draw } from '../plan/draws';

const pages = process.env.PAGES;
const house = join(dataFolder, 'models/ifc4/Ifc4_SampleHouse.ifc');

test.skipIf(!hasData)('storeys, roof and walls move apart; an edit is refused until they are together again', async () => {
  const app = await draw(house, { pages });
  const { press, page } = app;
  // Two measures tell whether the model is apart: the height of the roof's lower edge, and the
  // extent of the walls along x. Classes are matched by their beginning, so `IfcWallStandardCase`
  // counts as a wall too.
  const spans = () =>
    page.evaluate(() => {
      const { viewer, model } = halvynApp.ST;
      const of = (cls: string) => viewer.keyBounds([...model!.classOf].filter(([, each]) => each.startsWith(cls)).map(([id]) => model!.keyBase + id));
      return { roof: of('IfcRoof')?.min[1] ?? 0, walls: (of('IfcWall')!.max[0] ?? 0) - (of('IfcWall')!.min[0] ?? 0) };
    });
  await page.waitForFunction(() => [...halvynApp.ST.viewer.layers.values()].every(({ edgesReady }) => edgesReady));
  const before = await spans();
  await page.getByRole('button', { name: 'Close' }).first().click();
  await page.evaluate(() => halvynApp.stage.show('3d'));
  await page.evaluate(() => halvynApp.commands.execute('view.explode'));
  await page.getByLabel('Outer walls').check();
  await page.getByRole('slider', { name: 'Spread' }).fill('60');
  await app.look('exploded');
  const apart = await spans();
  // The roof has to rise and the walls have to spread sideways, each by a clear margin, so that
  // rounding alone cannot pass.
  expect(apart.roof).toBeGreaterThan(before.roof + 2);
  expect(apart.walls).toBeGreaterThan(before.walls + 1);

  // what lies under the pointer is what is seen there
  const seen = await page.evaluate(() => {
    const { viewer, model } = halvynApp.ST;
    return [...model!.classOf].filter(([id, cls]) => {
      const at = /Wall|Roof/.test(cls) && viewer.screenOf(model!.keyBase + id);
      return at && viewer.hitAt(at.x, at.y)?.id === model!.keyBase + id;
    }).length;
  });
  expect(seen).toBeGreaterThan(1);

  const steps = () => page.evaluate(() => halvynApp.ST.editor!.changes.length);
  // `find` yields an id and class pair; the id plus `keyBase` is the key that `select` takes.
  const first = () => page.evaluate(() => halvynApp.select([halvynApp.ST.model!.keyBase + [...halvynApp.ST.model!.classOf].find(([, cls]) => cls.startsWith('IfcWall'))![0]]));
  await first();
  await page.evaluate(() => halvynApp.commands.execute('edit.delete'));
  // The refused deletion must leave no undo step. The message is polled for, as it may appear a
  // moment later.
  expect(await steps()).toBe(0);
  await expect.poll(() => page.locator('.message-line').innerText()).toContain('exploded view');

  await page.getByRole('button', { name: 'Together' }).click();
  // Polling lets the parts travel back. They must reach exactly the spans measured at the start,
  // and only then is the same deletion tried again, this time adding one step.
  await expect.poll(spans).toEqual(before);
  await first();
  await page.evaluate(() => halvynApp.commands.execute('edit.delete'));
  await press('Shift');
  expect(await steps()).toBe(1);
});
