/// Several models in one view: each keeps its own elements, whatever comes and goes beside it.

import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newBuilding, stackLevels } from '../../../bim/write/new-building';
import { dataFolder, hasData } from '../../corpus/data';
import type { AppPage } from '../harness';
import { start } from './start';

const file = (name: string) => join(dataFolder, 'models', name);

async function openHouses(...names: string[]): Promise<AppPage> {
  const app = await start({ files: names.map(file) });
  // While the app is missing or busy this gives undefined or false, which equals no number. It
  // passes only once loading has ended with as many models as files.
  await expect.poll(() => app.page.evaluate(() => globalThis.halvynApp?.ST.busy === false && halvynApp.models.length)).toBe(names.length);
  return app;
}

test.skipIf(!hasData)('after a model in the middle was closed, a new one gets keys of its own', async () => {
  const { page } = await openHouses('ifc4x3/wall-extruded-solid.ifc', 'ifc4x3/slab-extruded-solid.ifc');
  await page.getByRole('button', { name: 'Close wall-extruded-solid.ifc' }).click();
  await expect.poll(() => page.evaluate(() => halvynApp.models.map(({ name }) => name))).toEqual(['slab-extruded-solid.ifc']);
  await page.evaluate(async (bytes) => {
    await halvynApp.openIfc(Uint8Array.from(atob(bytes), (each) => each.charCodeAt(0)), { name: 'column.ifc' });
  }, (await import('node:fs')).readFileSync(file('ifc4x3/column-extruded-solid.ifc')).toString('base64'));

  // what is picked in each model shows that model's own name
  const names = await page.evaluate(() =>
    halvynApp.models.map(({ model, ifc, mi, name }) => {
      const [id] = [...model.classOf].find(([, cls]) => cls !== 'IfcSpace')!;
      // The name is read from the model's own file through its mid, so it does not depend on the
      // key that is being tested.
      return { mi, name, key: model.keyBase + id, own: ifc.fmt(ifc.api.GetLine(ifc.mid, id)!.Name) };
    }),
  );
  // Two open models need two different values of mi. If the one freed by closing were confused
  // with one in use, the set would shrink to 1.
  expect(new Set(names.map(({ mi }) => mi)).size).toBe(2);
  // Each key is selected alone and the panel must show the name read from its own file.
  // Overlapping keys would bring up the other model's element.
  for (const { key, own } of names) {
    await page.evaluate((each) => halvynApp.select([each]), key);
    await expect.poll(() => page.locator('.properties .what b').innerText()).toContain(own);
  }
  // questions and colours go to both
  await page.evaluate(() => halvynApp.commands.execute('query'));
  await page.getByRole('combobox', { name: 'Question' }).or(page.locator('.query-line [role=combobox]')).first().fill('select name from elements');
  await page.keyboard.press('Enter');
  // One row comes from each of the two models, so a question asked of the active one alone would
  // give 1.
  await expect.poll(() => page.locator('.query-result tbody tr').count()).toBe(2);
  await page.evaluate(() => halvynApp.commands.execute('model.colors'));
  await page.locator('.colors select').first().selectOption('cls');
  await expect.poll(() => page.locator('.colors .legend li').count()).toBe(2);
  // the other model's element can be read, and made the one to work on
  await page.getByRole('button', { name: 'Make it active' }).click();
  await page.getByLabel('Name', { exact: true }).waitFor();
  // The loop above ended with the column's element, and that selection still stands. Making its
  // model active therefore leads to column.ifc.
  expect(await page.evaluate(() => halvynApp.cur()!.name)).toBe('column.ifc');
});

test.skipIf(!hasData)('a deleted wall leaves the view with its window, and undo brings both back', async () => {
  const { page } = await openHouses('ifc4/Ifc4_SampleHouse.ifc');
  const seen = () =>
    page.evaluate(() => {
      const { viewer, model } = halvynApp.ST;
      // Each batch holds a triangle count per element in tn. Summing them over all batches shows
      // whether geometry was really taken out, which the count of keys alone would not tell.
      const triangles = model!.batches.reduce((sum, batch) => sum + batch.elems.tn.reduce((all, n) => all + n, 0), 0);
      return { elements: viewer.allKeys().length, triangles, classes: model!.classOf.size };
    });
  const before = await seen();
  await page.evaluate(() => {
    const { model } = halvynApp.ST;
    const wall = [...model!.classOf].find(([, cls]) => cls.startsWith('IfcWall'))![0];
    halvynApp.select([model!.keyBase + wall]);
  });
  await page.keyboard.press('Delete');
  await expect.poll(async () => (await seen()).elements).toBeLessThan(before.elements);
  await expect.poll(async () => (await seen()).triangles).toBeLessThan(before.triangles);
  await page.keyboard.press('Control+z');
  // All three figures must match at once: elements, triangles and classified ids. An undo that
  // restored the data but not the geometry would fail here.
  await expect.poll(seen).toEqual(before);
  await page.keyboard.press('Control+y');
  await expect.poll(async () => (await seen()).classes).toBeLessThan(before.classes);
});

test('the sample house gives way to the person’s own file; further files come beside it', async () => {
  // with the browser's plain file input
  const plain = () => void [Window.prototype, window].forEach((each) => Reflect.deleteProperty(each, 'showOpenFilePicker'));
  const { page } = await start({ desktop: false, prepare: (each) => each.addInitScript(plain) });
  page.on('filechooser', () => {}); // choosers are caught from now on, not from the first key on
  const open = async (name: string, levels: number) => {
    const chooser = page.waitForEvent('filechooser');
    await page.keyboard.press('Control+o');
    const text = newBuilding({ name, levels: stackLevels(levels, 3000, (at) => `Level ${at}`) });
    // The file comes with an empty type, so the app has only the name and the content to go by.
    await (await chooser).setFiles({ name: `${name}.ifc`, mimeType: '', buffer: Buffer.from(text) });
  };
  // The names are given only when the app is not busy, so a list seen halfway through loading
  // cannot satisfy a poll.
  const names = () => page.evaluate(() => globalThis.halvynApp?.ST.busy === false && halvynApp.models.map(({ name }) => name));
  await page.getByRole('button', { name: 'Sample house' }).first().click();
  await expect.poll(names).toEqual(['sample-house.ifc']);
  await open('Mill', 2);
  // The sample is gone after the first file, yet Mill stays when Barn arrives. Only the sample
  // gives way.
  await expect.poll(names).toEqual(['Mill.ifc']);
  await open('Barn', 1);
  await expect.poll(names).toEqual(['Mill.ifc', 'Barn.ifc']);
});

test.skipIf(!hasData)('a file that is open already comes to the front instead of a second time', async () => {
  const [wall, slab] = ['wall', 'slab'].map((name) => file(`ifc4x3/${name}-extruded-solid.ifc`));
  // The first file is named again at the end, after another has been opened. So it must come back
  // to the front, not merely have stayed there.
  const { page } = await start({ files: [wall, slab, wall] });
  await page.getByText('wall-extruded-solid.ifc is open already.').first().waitFor();
  // The first entry is the active model, the rest are the open ones: the wall is in front, and the
  // list holds two models for three files.
  expect(await page.evaluate(() => [halvynApp.cur()!.name, ...halvynApp.models.map(({ name }) => name)])).toEqual(['wall-extruded-solid.ifc', 'wall-extruded-solid.ifc', 'slab-extruded-solid.ifc']);
});
