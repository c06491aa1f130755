/// Two files of other programs stand beside each other, and each element keeps its own line.

import { join } from 'node:path';
import { expect, test } from 'vitest';
import { dataFolder, hasData } from '../../corpus/data';
import { start } from '../app/start';

const FILES = ['models/ifc4/Ifc4_SampleHouse.ifc', 'models/ifc2x3/Ifc2x3_Duplex_Architecture.ifc'];

// Without the data folder there is nothing to open, so the test is skipped rather than failed.
test.skipIf(!hasData)('both files are drawn, and a picked element of the second names its own line', async () => {
  const { page } = await start({ downloads: true });
  for (const [at, file] of FILES.entries()) {
    // The wait begins before the click and is awaited after it; the other way round, the chooser
    // could open before anyone listens.
    const chooser = page.waitForEvent('filechooser');
    await page.getByRole('button', { name: at ? 'Add a model' : 'Open file' }).first().click();
    await (await chooser).setFiles(join(dataFolder, file));
    // The second file is added once the first is in the list, so the index in models follows the
    // order of FILES.
    await expect.poll(() => page.evaluate(() => halvynApp.models.length)).toBe(at + 1);
    // the report on the first file would lie over the view
    if (!at) await page.getByRole('region', { name: 'What this file holds' }).getByRole('button', { name: 'Close' }).click();
  }

  const drawn = await page.evaluate(() => {
    const { viewer } = halvynApp.ST;
    const keys = viewer.allKeys();
    // A key is the model's keyBase plus the line number in its file: with a keyBase of 1000, key
    // 1042 is line #42. Subtracting the base gives the line back, which classOf knows.
    return halvynApp.models.map(({ mi, model }) => keys.filter((key) => halvynApp.entryOf(key)?.mi === mi && model.classOf.has(key - model.keyBase)).length);
  });
  // The smaller of the two counts has to pass, so one well-filled model can't hide that the other
  // is missing.
  expect(Math.min(...drawn)).toBeGreaterThan(50);

  const slab = await page.evaluate(() => {
    const { viewer } = halvynApp.ST;
    const { model } = halvynApp.models[1];
    const [first] = [...model.classOf].find(([, cls]) => cls === 'IfcSlab')!;
    // Order matters here: the slab is isolated and framed first, and its place on the screen is
    // asked for last, since framing moves the camera.
    viewer.vis.isolate([model.keyBase + first]);
    viewer.applyVisibility();
    viewer.frameKeys([model.keyBase + first]);
    return { first, at: viewer.screenOf(model.keyBase + first)! };
  });
  await page.mouse.click(slab.at.x, slab.at.y);
  // The panel shows the line as the file has it, without keyBase.
  await expect.poll(() => page.locator('.properties').innerText()).toContain(`#${slab.first}`);
  await expect.poll(() => page.evaluate(() => [...halvynApp.ST.viewer.selection].map((key) => halvynApp.entryOf(key)?.name))).toEqual(['Ifc2x3_Duplex_Architecture.ifc']);
});
