/// A wall is reshaped in Wexlan and comes back.

import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { IfcFile } from '../../../bim/ifc/model';
import { driven } from '../modeller/drive';
import { draw, emptyHouse } from '../plan/draws';

test('a wall goes to Wexlan, is pulled up there, and is taken back as an extrusion', async () => {
  const app = await draw(await emptyHouse());
  const { page, press, click, to, type } = app;
  await press('w');
  await click(0, 0);
  await to(3000, 10);
  await type('4 m');
  await press('Escape');
  await press('Escape');
  await press('d');
  await click(2000, 60);
  await press('Escape');
  const height = () =>
    page.evaluate(() => {
      const { viewer, modelUi } = halvynApp.ST;
      const { min, max } = viewer.keyBounds([modelUi!.kit.kb + modelUi!.kit.wallsHere[0].id])!;
      return Math.round((max[1] - min[1]) * 1000);
    });
  expect(await height()).toBe(2800);

  await page.evaluate(() => halvynApp.select([halvynApp.ST.modelUi!.kit.kb + halvynApp.ST.modelUi!.kit.wallsHere[0].id]));
  const [tab] = await Promise.all([app.context.waitForEvent('page'), page.evaluate(() => halvynApp.commands.execute('part.send'))]);
  await tab.getByRole('button', { name: 'Return it to Halvyn' }).waitFor();
  const wexlan = driven({ ...app, page: tab });
  const shape = await wexlan.info();
  expect(shape).toMatchObject({ closed: true, faces: 6 });
  const top = await tab.evaluate(() => {
    const { min, max } = globalThis.wexlanApp!.model.box()!;
    return [(min[0] + max[0]) / 2, (min[1] + max[1]) / 2, max[2]] as [number, number, number];
  });
  await tab.keyboard.press('p');
  await wexlan.click(top);
  await wexlan.move([top[0], top[1], top[2] + 0.4]);
  await wexlan.type('700mm');
  await wexlan.look('part-wexlan');
  await tab.screenshot({ path: 'test-results/part-wexlan.png' });
  await tab.getByRole('button', { name: 'Return it to Halvyn' }).click();
  await tab.getByText('went back').waitFor();
  await tab.close();

  await page.bringToFront();
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await page.getByText('came back from Wexlan').waitFor();
  await page.getByText(/\(\+25\.0 %\)/).waitFor();
  await app.look('part-back');
  await page.getByRole('button', { name: 'Take the new shape' }).click();
  await expect.poll(height).toBe(3500);
  expect(await page.getByText('came back from Wexlan').count()).toBe(0);

  await press('Control+s');
  const saved = new IfcFile(new Uint8Array(await readFile(app.file)));
  expect(saved.errors).toEqual([]);
  expect(saved.ofType('IFCEXTRUDEDAREASOLID').map((id) => saved.attr(id, 'Depth'))).toContain(3500);
  // the door is still one, and cut once
  expect(await app.said()).toMatchObject({ walls: 1, openings: ['D1'] });
  await press('Control+z');
  expect(await height()).toBe(2800);
});
