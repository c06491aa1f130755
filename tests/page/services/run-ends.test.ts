/// Measuring between the open ends of pipes in a file of another program.

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { PIPES } from '../../../bim/services/fixture';
import { ifcText } from '../../../bim/write/sample-model';
import { draw } from '../plan/draws';

test('the gap between two pipes is measured by clicking their ends', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'pipes-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const file = join(folder, 'pipes.ifc');
  await writeFile(file, ifcText(PIPES, 'IFC4'));
  const { page, look } = await draw(file);
  // the distance is measured where the person works
  const view = (await page.locator('.view3d-pane').boundingBox())!;
  // The box is given in page coordinates, so its corner is added, and 20 pixels more put the click
  // inside the pane.
  await page.mouse.click(view.x + 20, view.y + 20);
  await page.evaluate(() => halvynApp.commands.execute('view.measure'));
  await page.getByRole('button', { name: 'Run ends' }).click();
  const clickEnd = async (x: number) => {
    // The position is handed over as an argument, because a function that runs in the page cannot
    // see the variables of the test. There the point in millimetres becomes a point of the viewer
    // and then a pixel on the screen, and plain numbers come back.
    const at = await page.evaluate((mm) => {
      const { viewer, runEndSource } = halvynApp.ST;
      const { x: left, y: top } = viewer.project(runEndSource!.toViewer([mm, 0, 2500]))!;
      return [left, top];
    }, x);
    // The pointer moves there before it clicks, so the page has seen it over the end when the
    // button goes down.
    await page.mouse.move(at[0], at[1], { steps: 2 });
    await page.mouse.click(at[0], at[1]);
  };
  // The ends lie at x 3000 and 4000, both at height 2500, which is why the bar speaks of the same
  // height.
  await clickEnd(3000);
  await clickEnd(4000);
  const bar = page.locator('.measure-bar');
  await expect.poll(() => bar.textContent()).toContain('The sizes differ');
  expect(await bar.textContent()).toContain('At the same height');
  await look('run-ends');
});
