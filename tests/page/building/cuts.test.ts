/// What cuts floors and what follows a cut, a ceiling or a door, as it stands in the 3D view.

import { expect, test } from 'vitest';
import { site, type Site } from './build';

/// The area of a class's upper faces in the 3D view, in m².
const upper = ({ page }: Site, cls: string): Promise<number> =>
  page.evaluate((name) => {
    const { keyBase, classOf, batches } = halvynApp.ST.model!;
    let sum = 0;
    for (const { positions: p, indices, elems } of batches) {
      // Vertex numbers start anew in each batch, so the map is built per batch. A run covers `vn`
      // vertices from `v0` on, all of one element.
      const owner = new Map<number, boolean>();
      elems.ids.forEach((key, run) => {
        const wanted = classOf.get(key - keyBase) === name;
        for (let i = elems.v0[run]; i < elems.v0[run] + elems.vn[run]; i++) owner.set(i, wanted);
      });
      for (let i = 0; i < indices.length; i += 3) {
        // One corner is enough to tell whose triangle it is, as long as elements share no
        // vertices.
        if (!owner.get(indices[i])) continue;
        const [a, b, c] = [indices[i], indices[i + 1], indices[i + 2]].map((at) => 3 * at);
        // Height is the second coordinate, so this is the upward part of the cross product of two
        // edges, in x and z alone. For a = (0, 0), b = (0, 1) and c = (1, 0) it is 1 × 1 - 0 × 0 =
        // 1, which makes half a square metre. Undersides come out negative and upright faces zero,
        // so neither adds to the sum; a sloping face counts with its area as seen from above.
        const across = (p[b + 2] - p[a + 2]) * (p[c] - p[a]) - (p[b] - p[a]) * (p[c + 2] - p[a + 2]);
        if (across > 0) sum += across / 2;
      }
    }
    // Two decimals remove the noise of the summing, so the tests can compare with `toBe`.
    return Math.round(sum * 100) / 100;
  }, cls);

const box = async ({ click, press }: Site) => {
  await press('w');
  for (const [x, y] of [[0, 0], [9000, 0], [9000, 6000], [0, 6000], [0, 0]]) await click(x, y);
  await press('Escape');
  await press('Escape');
};

test('a shaft cuts the floors that it passes, and its deletion closes them', async () => {
  const app = await site();
  const { click, press, pick, level, page } = app;
  // `level` clicks a row of the levels list, so the list is opened first.
  await pick('Levels');
  // The ground floor comes last and its plan stays shown, so the shaft is drawn from there and has
  // to reach the floor above as well.
  for (const storey of ['Upper floor', 'Ground floor']) {
    await level(storey);
    await app.see();
    await pick('Floor sketch');
    await page.getByRole('combobox', { name: 'Draw', exact: true }).selectOption('rect');
    await click(0, 0);
    await click(8000, 5000);
    await press('Escape');
    await press('Escape');
  }
  // Two floors of 8 × 5 m are 2 × 40 = 80 m².
  expect(await upper(app, 'IfcSlab')).toBe(80);
  await pick('Shaft');
  await click(2000, 1000);
  await click(4000, 2500);
  await press('Escape');
  // The shaft is 2 × 1.5 m and takes 3 m² from each of the two floors: 80 - 6 = 74.
  expect(await upper(app, 'IfcSlab')).toBe(74);
  await app.look('building-shaft');
  // The point lies on the shaft's western edge, x = 2000, between its corners at y = 1000 and
  // 2500.
  await click(2000, 1700);
  await press('Delete');
  await expect.poll(() => upper(app, 'IfcSlab')).toBe(80);
});

test('an opening in a sketched floor is picked by itself, and the floor closes when it goes', async () => {
  const app = await site();
  const { click, press, pick, page } = app;
  await pick('Floor sketch');
  await page.getByRole('combobox', { name: 'Draw', exact: true }).selectOption('rect');
  await click(0, 0);
  await click(8000, 5000);
  await pick('Opening');
  await click(2000, 1000);
  await click(4000, 2500);
  await press('Escape');
  await press('Escape');
  expect(await upper(app, 'IfcSlab')).toBe(37);
  // This is the middle of the opening's southern edge. Were the floor picked instead, Delete would
  // leave 0 m² and not the full 40.
  await click(3000, 1000);
  await press('Delete');
  await expect.poll(() => upper(app, 'IfcSlab')).toBe(40);
});

test('rooms are as high as their ceilings, and as their storey without one', async () => {
  const app = await site();
  const { press, pick, fill, heights, page } = app;
  await box(app);
  const [from, to] = await heights('IfcSpace');
  // No room has been placed by hand: the closed walls alone already give a space to measure.
  expect(to - from).toBe(2800);
  await pick('Ceiling');
  await fill('Height', '2400');
  await pick('In all rooms');
  await press('Escape');
  expect((await heights('IfcSpace'))[1]).toBe(2400);
  await page.evaluate(() => {
    const { model, viewer } = halvynApp.ST;
    // The ceiling is selected through the model, not by a click in the plan. The first covering
    // will do, since the single room has just one.
    const [id] = [...model!.classOf].find(([, cls]) => cls === 'IfcCovering')!;
    viewer.select([model!.keyBase + id]);
  });
  await press('Delete');
  await expect.poll(async () => (await heights('IfcSpace'))[1]).toBe(2800);
});

test('a ramp opens the floor above it', async () => {
  const app = await site();
  const { click, press, pick, level, page } = app;
  await pick('Levels');
  await level('Upper floor');
  // The floor is 40 × 20 m, so the view is widened on both levels to bring the clicked points into
  // it.
  await app.see({ x0: -5000, y0: -5000, x1: 45_000, y1: 25_000 });
  await pick('Floor sketch');
  await page.getByRole('combobox', { name: 'Draw', exact: true }).selectOption('rect');
  await click(0, 0);
  await click(40_000, 20_000);
  await press('Escape');
  await press('Escape');
  const whole = await upper(app, 'IfcSlab');
  expect(whole).toBe(800);
  await level('Ground floor');
  await app.see({ x0: -5000, y0: -5000, x1: 45_000, y1: 25_000 });
  await pick('Ramp');
  await click(2000, 2000);
  await click(30_000, 2000);
  await press('Escape');
  await press('Escape');
  const open = whole - (await upper(app, 'IfcSlab'));
  // The opening is only bounded from below; its measured size is kept, and redo must bring back
  // exactly that.
  expect(open).toBeGreaterThan(10);
  await app.look('building-ramp-up');
  await press('Control+z');
  await expect.poll(() => upper(app, 'IfcSlab')).toBe(whole);
  await press('Control+y');
  await expect.poll(async () => whole - (await upper(app, 'IfcSlab'))).toBe(open);
  await page.evaluate(() => {
    const { model, viewer } = halvynApp.ST;
    const [id] = [...model!.classOf].find(([, cls]) => cls === 'IfcRamp')!;
    viewer.select([model!.keyBase + id]);
  });
  await press('Delete');
  // Deleting the ramp must close the floor just as undoing it did, though by another way.
  await expect.poll(() => upper(app, 'IfcSlab')).toBe(whole);
});
