/// A wall is reshaped in another application and comes back.

import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { loadBooleanKernel } from '../../../base/boolean-kernel';
import type { Point3 } from '../../../base/prism';
import { IfcFile } from '../../../bim/ifc/model';
import { makeUpdate, type PartPackage } from '../../../formats/partlink/update';
import { driven } from '../modeller/drive';
import { draw, emptyHouse } from '../plan/draws';

test('a wall goes to Wexlan, is pulled up there, and is taken back as an extrusion', async () => {
  const app = await draw(await emptyHouse());
  const { page, press, click } = app;
  await app.wall([0, 0], '4 m');
  await press('d');
  await click(2000, 60);
  await press('Escape');
  const height = () =>
    page.evaluate(() => {
      // In the viewer the second axis points up and lengths are in metres, hence the difference at
      // index 1 and the factor 1000. In Wexlan, further down, the height is the third value.
      const { viewer, modelUi } = halvynApp.ST;
      const { min, max } = viewer.keyBounds([modelUi!.kit.kb + modelUi!.kit.wallsHere[0].id])!;
      return Math.round((max[1] - min[1]) * 1000);
    });
  expect(await height()).toBe(2800);

  await page.evaluate(() => halvynApp.select([halvynApp.ST.modelUi!.kit.kb + halvynApp.ST.modelUi!.kit.wallsHere[0].id]));
  // The wait for the new tab is set up before the command runs; started afterwards, it could miss
  // the event.
  const [tab] = await Promise.all([app.context.waitForEvent('page'), page.evaluate(() => halvynApp.commands.execute('part.send'))]);
  await tab.getByRole('button', { name: 'Return it to Halvyn' }).waitFor();
  const wexlan = driven({ ...app, page: tab });
  const shape = await wexlan.info();
  // Six faces are a plain box: the wall travels without the opening of its door, which stays a
  // matter of the model.
  expect(shape).toMatchObject({ closed: true, faces: 6 });
  // The middle of the top face, where the wall is then taken hold of.
  const top = await tab.evaluate(() => {
    const { min, max } = globalThis.wexlanApp!.model.box()!;
    return [(min[0] + max[0]) / 2, (min[1] + max[1]) / 2, max[2]] as [number, number, number];
  });
  await tab.keyboard.press('p');
  await wexlan.click(top);
  // The movement only gives the direction, upwards; the typed 700 mm set how far it goes.
  await wexlan.move([top[0], top[1], top[2] + 0.4]);
  await wexlan.type('700mm');
  await wexlan.look('part-wexlan');
  await tab.screenshot({ path: 'test-results/part-wexlan.png' });
  await tab.getByRole('button', { name: 'Return it to Halvyn' }).click();
  await tab.getByText('went back').waitFor();
  // nothing is left to save, and the way back goes with the part
  await tab.keyboard.press('Control+Alt+n');
  await expect.poll(() => tab.getByRole('button', { name: 'Return it to Halvyn' }).count()).toBe(0);
  await tab.close();

  await page.bringToFront();
  // The page looks for returned parts when its window gets the focus, so the event is sent by
  // hand.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await page.getByText('came back from Wexlan').waitFor();
  // The wall grows from 2800 to 3500 mm, and 700 / 2800 is 25 %.
  await page.getByRole('status').getByText(/\(\+25\.0 %\)/).waitFor();
  await app.look('part-back');
  await page.getByRole('button', { name: 'Take the new shape' }).dblclick(); // which takes it once, as undo shows
  await expect.poll(height).toBe(3500);
  await expect.poll(() => page.getByText('came back from Wexlan').count()).toBe(0);

  await press('Control+s');
  const saved = new IfcFile(new Uint8Array(await readFile(app.file)));
  expect(saved.errors).toEqual([]);
  // The new height must be the depth of an extrusion, which a wall kept as a mesh would not have.
  // Other extrusions may be in the file too, so the list only has to contain it.
  expect(saved.ofType('IFCEXTRUDEDAREASOLID').map((id) => saved.attr(id, 'Depth'))).toContain(3500);
  // the door is still one, and cut once
  expect(await app.said()).toMatchObject({ walls: 1, openings: ['D1'] });
  await press('Control+z');
  // A single undo leads back to the first height, so the double click above made one step and not
  // two.
  expect(await height()).toBe(2800);
});

test('a wall gets a niche in Wexlan and a round hole elsewhere, both exactly, and each can be undone', async () => {
  const app = await draw(await emptyHouse());
  const { page, press } = app;
  await app.wall([0, 0], '4 m');
  await page.evaluate(() => halvynApp.select([halvynApp.ST.modelUi!.kit.kb + halvynApp.ST.modelUi!.kit.wallsHere[0].id]));
  const [tab] = await Promise.all([app.context.waitForEvent('page'), page.evaluate(() => halvynApp.commands.execute('part.send'))]);
  await tab.getByRole('button', { name: 'Return it to Halvyn' }).waitFor();
  const wexlan = driven({ ...app, page: tab });
  // The near face of the wall in metres. Everything drawn on it needs this y, as the wall's
  // thickness begins there.
  const front = await tab.evaluate(() => globalThis.wexlanApp!.model.box()!.min[1]);
  await tab.keyboard.press('r');
  await wexlan.click([1, front, 1]);
  await wexlan.click([2, front, 2]);
  await tab.keyboard.press('p');
  await wexlan.click([1.5, front, 1.5]);
  // Towards larger y is into the wall, so the square becomes a niche and not a block standing out.
  await wexlan.move([1.5, front + 0.05, 1.5]);
  await wexlan.type('100mm');
  await wexlan.look('niche-wexlan');
  // The wall is 4 × 0.2 × 2.8 = 2.24 m³; the niche takes 1 × 1 × 0.1 = 0.1 m³ from it, which
  // leaves 2.14.
  expect(await wexlan.info()).toMatchObject({ closed: true, volume: 2.14 });
  await tab.getByRole('button', { name: 'Return it to Halvyn' }).click();
  await tab.getByText('went back').waitFor();
  await tab.close();

  await page.bringToFront();
  const back = () => page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await back();
  await page.getByRole('status').getByText('came back from Wexlan').waitFor();
  await page.evaluate(() => halvynApp.commands.execute('part.links'));
  const panel = page.getByRole('list', { name: 'Part links' });
  await expect.poll(() => page.getByRole('status').getByText('came back from Wexlan').count()).toBe(0); // the panel asks the same
  await panel.getByText('Came back').waitFor();
  await app.look('niche-back');
  await panel.getByRole('button', { name: 'Take the new shape' }).click();
  await panel.getByText('Taken').waitFor();
  /// What the file on the disk is made of.
  const saved = async () => {
    // Saving comes first, as the counts are taken from the file on the disk. No meshes and a true
    // circle radius show that a shape was kept exactly.
    await press('Control+s');
    const file = new IfcFile(new Uint8Array(await readFile(app.file)));
    return { cuts: file.ofType('IFCBOOLEANRESULT').length, circles: file.ofType('IFCCIRCLEPROFILEDEF').map((id) => file.attr(id, 'Radius')), meshes: file.ofType('IFCTRIANGULATEDFACESET').length };
  };
  expect(await saved()).toEqual({ cuts: 1, circles: [], meshes: 0 });

  // another application of the suite drills a pipe of 100 mm through the wall
  const posted = (kind: string, value?: object) =>
    page.evaluate(async ([store, put]) => {
      // Turns a request of IndexedDB into a promise. The handler is set in the same turn in which
      // the request is made, so the result cannot arrive before it.
      const done = <T>(request: IDBRequest<T>) => new Promise<T>((resolve) => (request.onsuccess = () => resolve(request.result)));
      const at = (await done(indexedDB.open('orvane-part-link'))).transaction(store, 'readwrite').objectStore(store);
      // With a value it is stored under its link; without one the first entry of the store is
      // returned.
      return put ? done(at.put(put, put.link)) : (await done(at.getAll()))[0];
    }, [kind, value as { link: string } | undefined] as const);
  // The package that the wall was sent with is read back, as the answer has to bear its link and a
  // higher revision to be taken for news of this wall.
  const { source } = (await posted('package')) as PartPackage;
  const { Manifold } = await loadBooleanKernel();
  // The cylinder is 400 long. Turned by 90° it runs from y = -400 to 0, and moved by 300 from -100
  // to 300, so it sticks out by 100 on both sides of the 200 mm wall and leaves no skin.
  const drilled = Manifold.cube([4000, 200, 2800]).subtract(Manifold.cylinder(400, 50, 50, 64).rotate([90, 0, 0]).translate([3000, 300, 1400])).translate([0, front * 1000, 0]).getMesh();
  const block = { op: 'base' as const, origin: [0, front * 1000, 0] as Point3, n: [0, 0, 1] as Point3, x: [1, 0, 0] as Point3, depth: 2800, outer: [[0, 0], [4000, 0], [4000, 200], [0, 200]] as [number, number][], holes: [] };
  // Starts 10 mm before the face and is 220 deep, so it ends 10 mm behind the wall.
  const pipe = { op: 'cut' as const, origin: [3000, front * 1000 - 10, 1400] as Point3, n: [0, 1, 0] as Point3, x: [1, 0, 0] as Point3, depth: 220, circle: { c: [0, 0] as [number, number], r: 50 } };
  const mesh = { positions: Float64Array.from(drilled.vertProperties), indices: drilled.triVerts };
  // The update holds the shape twice: as a mesh, where the pipe has 64 sides, and as steps with a
  // real circle. The radius of 50 found in the saved file can only come from the steps.
  await posted('update', makeUpdate({ link: source.link, rev: source.rev + 1, mesh, solid: { kind: 'csg', steps: [block, pipe] }, from: { app: 'Yosquin' }, note: 'For the waste pipe' }));
  await back();
  await panel.getByText('For the waste pipe').waitFor();
  await page.locator('.ribbon-tabs').getByRole('tab', { name: 'Modify', exact: true }).click();
  const links = page.locator('[data-tool="part.links"]');
  await expect.poll(() => links.getAttribute('data-changed')).toBe('1');
  await panel.getByRole('button', { name: 'Take the new shape' }).click();
  await panel.getByText('Taken').waitFor();
  await app.look('pipe-back');
  // Once the part is taken, the mark on the tool has to go altogether and not turn to 0.
  expect(await links.getAttribute('data-changed')).toBeNull();
  // Still one cut: the shape sent was a whole wall with a pipe and no niche, so it replaces the
  // earlier shape and is not added to it.
  expect(await saved()).toEqual({ cuts: 1, circles: [50], meshes: 0 });
  // Each taking is one step. The first undo brings back the niche without the circle, the second
  // the plain wall.
  await press('Control+z');
  expect(await saved()).toEqual({ cuts: 1, circles: [], meshes: 0 });
  await press('Control+z');
  expect(await saved()).toEqual({ cuts: 0, circles: [], meshes: 0 });
});
