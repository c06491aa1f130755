/// Walls and what sits in them, drawn and changed by hand. The folder that PAGES names is tested instead of the last
/// build.

import { expect, test } from 'vitest';
import { draw, emptyHouse } from '../plan/draws';

/**
 * The object stays empty when PAGES is unset or empty, so draw gets no pages key at all instead of
 * one that is undefined.
 */
const pages = process.env.PAGES ? { pages: process.env.PAGES } : {};

test('an opening with an arch and a lintel, a niche, and a corner that one wall runs through', async () => {
  const app = await draw(await emptyHouse(), pages);
  const { click, to, type, press, tool, page } = app;
  // Counts in the stored file and not in the view, so a number here proves that the element was
  // written. The type goes in as an argument because the function runs in the page and cannot see
  // the variables of the test.
  const count = (type: string) => page.evaluate((each) => {
    const { ifc } = halvynApp.cur()!;
    return ifc.api.file(ifc.mid).ofType(each).length;
  }, type);
  const picked = () => page.evaluate(() => halvynApp.ST.modelUi!.pickedElements().ext.map(({ it }) => it.kind));
  await press('w');
  await click(0, 0);
  // The pointer gives the direction and the typed text the length: it stops at x 3000 and 30 mm
  // off the line, yet the corner comes at (5000, 0), from where the next wall starts.
  await to(3000, 30);
  await type('5 m');
  await to(5030, 2000);
  await type('4 m');
  await to(2000, 4030);
  await type('5 m');
  // Ends 20 mm beside the first point and still closes the ring; the eight joins counted below,
  // two for each of four walls, depend on that.
  await click(20, 20);
  await press('Escape');

  await tool('Wall opening');
  await page.locator('[data-mp-whhead]').selectOption('arch');
  await page.locator('[data-mp-whlintel]').selectOption('yes');
  await to(2000, 60);
  await app.look('walls-hole');
  await click(2000, 60);
  expect([await count('IFCOPENINGELEMENT'), await count('IFCBEAM')]).toEqual([1, 1]);
  await press('Escape');
  await page.evaluate(() => halvynApp.commands.execute('wall.niche'));
  await click(4900, 2000);
  // A niche is stored as an opening element like the hole before it, hence 1 + 1 = 2. Only the
  // picked kind tells the two apart.
  expect(await count('IFCOPENINGELEMENT')).toBe(2);
  await press('Escape');

  await click(4880, 2000);
  expect(await picked()).toEqual(['niche']);
  await app.look('walls-niche');
  await press('Delete');
  await click(2000, 100);
  expect(await picked()).toEqual(['hole']);
  await app.look('walls-opening');
  await press('Delete');
  // Only the niche and the hole were picked and deleted, so a beam count of 0 shows that the
  // lintel goes with its hole.
  expect([await count('IFCOPENINGELEMENT'), await count('IFCBEAM')]).toEqual([0, 0]);

  await page.evaluate(() => halvynApp.commands.execute('wall.corner'));
  // The joint is read from the model because the axes do not lie on the drawn points. The start of
  // the second wall is where it meets the first.
  const corner = await page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere[1].a);
  await click(...corner);
  await app.look('walls-corner');
  const styles = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.flatMap(({ joins = [] }) => joins.map(({ style }) => style)).sort());
  // Four walls with two ends each give eight joins. The change turns both sides of one corner to
  // butt and leaves the other six mitred; sorting makes the order of the walls irrelevant.
  expect(await styles()).toEqual(['butt', 'butt', ...Array(6).fill('mitre')]);
  // One undo has to bring back both sides of the corner, since they were changed by one step.
  await press('Control+z');
  expect(await styles()).toEqual(Array(8).fill('mitre'));
});

test('walls are brought to a corner and to an edge, divided and put together again', async () => {
  const app = await draw(await emptyHouse(), pages);
  const { click, press, page, to } = app;
  // Rounded to whole 100 mm, so that a few millimetres at a joint do not matter, while the 100 mm
  // between face and axis still shows.
  const lengths = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.map(({ len }) => Math.round(len / 100) * 100));
  const run = (id: string) => page.evaluate((command) => halvynApp.commands.execute(command), id);
  // the outer faces are drawn, the axes lie 100 mm beside them
  const walls: [number, number][][] = [[[0, 0], [5000, 0]], [[6000, 1000], [6000, 4000]], [[2000, 1000], [2000, 3000]]];
  for (const [from, end] of walls) {
    await press('w');
    await click(...from);
    await click(...end);
    await press('Escape');
    await press('Escape');
  }
  expect(await lengths()).toEqual([5000, 3000, 2000]);
  await run('modify.corner');
  await click(1000, 50);
  await to(5950, 3000);
  await app.look('walls-meet');
  await click(5950, 3000);
  // The first wall now reaches the other one's line at 6000 and the 100 mm to its axis, so 6100.
  // The second goes from 3000 to 3000 + 1000 + 100 = 4100. The third was not clicked and keeps its
  // length.
  expect(await lengths()).toEqual([6100, 4100, 2000]);
  await run('modify.trim');
  // The order of the clicks counts: the first names the edge, which stays as it is, and the second
  // the wall that is brought to it.
  await click(1000, 50);
  await click(2000, 2500);
  // The lower end of the third wall moves from y 1000 to the axis of the first, so 2000 + 1000 +
  // 100 = 3100, although the click was nearer to its upper end.
  expect(await lengths()).toEqual([6100, 4100, 3100]);
  await press('Escape');
  await press('Escape');

  await run('wall.divide');
  await page.locator('[data-mp-divn]').fill('3');
  await press('Enter');
  await to(4000, 50);
  await app.look('walls-divide');
  await click(4000, 50);
  // 6100 / 3 is about 2033, which rounds to 2000. The first piece keeps its place in the list and
  // the two new ones are added at the end, at 3 and 4, where the selection below takes them.
  expect(await lengths()).toEqual([2000, 4100, 3100, 2000, 2000]);
  await press('Escape');
  await page.evaluate(() => {
    const { kit } = halvynApp.ST.modelUi!;
    // The selection works with keys, which are the id of the element in its file plus the base kb.
    // A bare id would not match.
    kit.select([0, 3, 4].map((i) => kit.kb + kit.wallsHere[i].id));
  });
  await run('wall.rejoin');
  // The joined wall is back at place 0 with its full 6100, and the two added pieces are gone from
  // the list.
  expect(await lengths()).toEqual([6100, 4100, 3100]);
});

test('a type with a layer more makes its walls thicker, and a new type is taken by the picked wall', async () => {
  const app = await draw(await emptyHouse(), pages);
  const { click, press, page, tool } = app;
  const walls = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.map(({ t, typeName }) => [typeName, t]));
  await press('w');
  for (const [x, y] of [[0, 0], [5000, 0], [5000, 4000]]) await click(x, y);
  await press('Escape');
  await press('Escape');
  await tool('Wall types');
  await page.getByRole('button', { name: 'Add a layer' }).click();
  await page.locator('[data-mp-as-t-1]').locator('visible=true').fill('60 mm');
  // fill only raises an input event; leaving the field lets the browser raise the change event as
  // well, before the picture is taken and the type is saved.
  await press('Tab');
  await app.look('walls-types');
  await page.getByRole('button', { name: 'Save', exact: true }).last().click();
  // The walls are read only after the dialog has gone, so that the result of saving is compared
  // and not the state before it.
  await page.locator('dialog.assembly').waitFor({ state: 'detached' });
  // The thickness belongs to the type, so both walls grow from 200 to 200 + 60 = 260 although none
  // was picked. The name of the type does not follow its thickness.
  expect(await walls()).toEqual([['Wall 200 mm', 260], ['Wall 200 mm', 260]]);

  // The wall has to be picked before the dialog opens, because the new type is given to the picked
  // wall alone.
  await click(3000, 50);
  await tool('Wall types');
  await page.locator('[data-mp-as-scope]').selectOption('new');
  await page.getByRole('dialog').getByLabel('Name').fill('Party wall');
  await page.getByRole('button', { name: 'Save', exact: true }).last().click();
  await page.locator('dialog.assembly').waitFor({ state: 'detached' });
  // The new type starts from the layers of the old one, hence 260 again; the second wall keeps the
  // old type.
  expect(await walls()).toEqual([['Party wall', 260], ['Wall 200 mm', 260]]);
});

test('a gable wall goes up to the roof over it, which takes a window', async () => {
  const app = await draw(await emptyHouse(), pages);
  const { click, press, page, tool, to } = app;
  await press('w');
  for (const [x, y] of [[0, 0], [6000, 0], [6000, 4000], [0, 4000], [0, 0]]) await click(x, y);
  await press('Escape');
  await press('Escape');
  await tool('Roof');
  // With this on, the roof could take the walls up by itself, and the check for a plain extrusion
  // below would have nothing to start from.
  await page.getByRole('checkbox', { name: 'Walls up to it' }).uncheck();
  await click(3000, 2000);
  await press('Escape');
  await press('Escape');
  // Gives the IFC types of the items that make up the wall's body. Wall 1 is the second one drawn,
  // along x 6000, which is also the one clicked at (5950, 1500).
  const body = (i: number) => page.evaluate((at) => {
    const { kit } = halvynApp.ST.modelUi!;
    return kit.writer().bodyItemsOf(kit.wallsHere[at].id).map((id) => kit.writer().file.type(id));
  }, i);
  expect(await body(1)).toEqual(['IFCEXTRUDEDAREASOLID']);
  await click(5950, 1500);
  await page.evaluate(() => halvynApp.commands.execute('wall.attach-top'));
  await page.getByRole('menuitem').first().click();
  // A straight extrusion cannot follow a slope, so the attached wall is stored as a triangulated
  // body. The menu item starts the change without handing back a promise, hence the poll.
  await expect.poll(() => body(1)).toEqual(['IFCTRIANGULATEDFACESET']);
  await press('Escape');
  await tool('Roof window');
  await to(3000, 1000);
  await app.look('walls-roof-window-tool');
  await click(3000, 1000);
  await press('Escape');
  await app.look('walls-attached');
  expect(await page.evaluate(() => halvynApp.ST.modelUi!.kit.writer().index.ofType('IFCWINDOW').length)).toBe(1);
});

test('a curved wall and a curtain wall', async () => {
  const app = await draw(await emptyHouse(), pages);
  const { click, press, page, tool, to } = app;
  await tool('Curved wall');
  await click(0, 0);
  await click(6000, 0);
  await to(3000, -1500);
  await app.look('walls-arc');
  await click(3000, -1500);
  const [wall] = await page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.map(({ bulge, len }) => ({ bulge, len })));
  // The bulge is the rise over half the chord: 1500 / 3000 = 0.5. The tolerance of one decimal
  // place allows 0.05 either way.
  expect(wall.bulge).toBeCloseTo(0.5, 1);
  // A rise of 1500 over a chord of 6000 gives a radius of 3750 and an arc of about 6950, so 6500
  // tells the arc's length from that of the straight chord.
  expect(wall.len).toBeGreaterThan(6500);
  await press('Escape');

  await tool('Curtain wall');
  await click(0, 0);
  await click(0, 4000);
  await press('Escape');
  await press('Escape');
  await click(0, 2000);
  await page.getByRole('textbox', { name: 'Transoms every' }).fill('1 m');
  await press('Enter');
  expect(await page.evaluate(() => {
    const w = halvynApp.ST.modelUi!.kit.writer();
    // Four bays by three rows make 12 panels; with 3 posts between the bays, 4 × 2 transom pieces
    // between the rows and 4 frame members that is 27. The list has one number because there is
    // one curtain wall.
    return w.index.ofType('IFCCURTAINWALL').map((id) => w.bodyItemsOf(id).length);
  })).toEqual([4 * 3 + 3 + 4 * 2 + 4]);
  await app.look('walls-curtain');
});

test('a grid line is trimmed to a wall', async () => {
  const app = await draw(await emptyHouse(), pages);
  const { click, press, page, tool } = app;
  await press('w');
  await click(0, 0);
  await click(5000, 0);
  await press('Escape');
  await press('Escape');
  await tool('Grid');
  await click(2000, 3000);
  await press('Escape');
  await press('Escape');
  // Keeps the grid lines whose two ends both lie within 1 mm of x 2000 and gives the lower y of
  // each, whichever end was drawn first.
  const low = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.scene.grids.filter(({ a, b }) => Math.abs(a[0] - 2000) < 1 && Math.abs(b[0] - 2000) < 1).map(({ a, b }) => Math.min(a[1], b[1])));
  expect((await low())[0]).toBeGreaterThan(500);
  await page.evaluate(() => halvynApp.commands.execute('modify.trim'));
  await click(1000, 50);
  await click(2000, 4500);
  await app.look('walls-trimmed-line');
  // The lower end was above 500 and now lies at the wall. The axis is 100 mm beside the drawn line
  // at y 0, which the limit of 150 allows for.
  expect(Math.abs((await low())[0])).toBeLessThan(150);
});

test('a gable wall, a curtain wall and a roof window follow the pitch of their roof, and the window goes with it', async () => {
  const app = await draw(await emptyHouse(), pages);
  const { click, press, page, tool } = app;
  await press('w');
  for (const [x, y] of [[0, 0], [6000, 0], [6000, 4000], [0, 4000], [0, 0]]) await click(x, y);
  await press('Escape');
  await press('Escape');
  await tool('Roof');
  await click(3000, 2000);
  await press('Escape');
  await press('Escape');
  await tool('Curtain wall');
  await page.locator('[data-mp-cwheight]').fill('7 m');
  await press('Enter');
  await click(2000, 700);
  await click(2000, 3300);
  await press('Escape');
  await press('Escape');
  await tool('Roof window');
  await click(3000, 1000);
  await press('Escape');
  await press('Escape');
  await click(5950, 1500);
  await page.evaluate(() => halvynApp.commands.execute('wall.attach-top'));
  await page.getByRole('menuitem').first().click();
  await press('Escape');
  await click(2000, 1500);
  await page.getByRole('combobox', { name: 'Goes up to' }).selectOption({ index: 1 });
  await press('Escape');

  /// The highest points of the wall, of the curtain wall and of the window, in mm above the storey.
  const tops = () => page.evaluate(() => {
    const { kit } = halvynApp.ST.modelUi!;
    const w = kit.writer();
    const ids = [kit.wallsHere[1].id, ...['IFCCURTAINWALL', 'IFCWINDOW'].flatMap((name) => w.index.ofType(name))];
    return ids.map((id) => {
      // An element without any vertices stays at -Infinity, and the comparison after the change of
      // pitch then fails instead of passing unnoticed.
      let top = -Infinity;
      // All batches are gone through, since the vertices of one element may be spread over several
      // of them.
      for (const { positions, elems } of halvynApp.ST.model!.batches) {
        elems.ids.forEach((key, run) => {
          if (key !== kit.kb + id) return;
          // The positions are flat triples with the height in second place, so vertex 7 has its
          // height at index 22. They are in metres, hence the factor of 1000 below.
          for (let i = elems.v0[run]; i < elems.v0[run] + elems.vn[run]; i++) top = Math.max(top, positions[3 * i + 1]);
        });
      }
      return Math.round(top * 1000);
    });
  });
  const before = await tops();
  // The loop further down only compares what is there; a missing wall, curtain wall or window has
  // to be noticed here.
  expect(before).toHaveLength(3);
  await page.evaluate(() => {
    const { kit } = halvynApp.ST.modelUi!;
    kit.select([kit.kb + kit.writer().index.ofType('IFCROOF')[0]]);
  });
  const pitch = page.getByRole('textbox', { name: 'Pitch', exact: true });
  await pitch.fill('50');
  await press('Enter');
  const after = await tops();
  for (const [i, top] of after.entries()) expect(top).toBeGreaterThan(before[i] + 100);
  await app.look('walls-pitch');
  await press('Escape');
  // Escape was pressed after the change of pitch, so the roof is picked afresh for Delete. The
  // window is not picked and has to go because its roof goes.
  await page.evaluate(() => {
    const { kit } = halvynApp.ST.modelUi!;
    kit.select([kit.kb + kit.writer().index.ofType('IFCROOF')[0]]);
  });
  await press('Delete');
  expect(await page.evaluate(() => halvynApp.ST.modelUi!.kit.writer().index.ofType('IFCWINDOW').length)).toBe(0);
});

test('walls in a shape, a piece taken out of one, and an end that joins no other', async () => {
  const app = await draw(await emptyHouse(), pages);
  const { click, press, page, to } = app;
  // void drops the promise of the command, so evaluate returns at once and does not wait for a
  // command that may still need clicks.
  const run = (id: string) => page.evaluate((command) => void halvynApp.commands.execute(command), id);
  const choose = (marker: string, value: string) => page.locator(`[data-mp-${marker}]`).locator('visible=true').selectOption(value);
  const walls = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.map(({ a, b, len, bulge, joinOff }) => ({ a, b, len: Math.round(len), bulge, free: !!joinOff?.a || !!joinOff?.b })));
  await run('wall.shape');
  await choose('wsshape', 'polygon');
  // With the line in the centre the axes lie on the polygon itself, so the lengths below are exact
  // and not shifted by half a thickness.
  await choose('wsline', 'center');
  await click(3000, 3000);
  await to(3000, 5000);
  await app.look('walls-polygon');
  await click(3000, 5000);
  // The side of a regular hexagon equals its radius, here the 2000 from (3000, 3000) to (3000,
  // 5000).
  expect((await walls()).map(({ len }) => len)).toEqual(Array(6).fill(2000));
  expect((await app.said()).plan).toHaveLength(1);
  await press('Escape');
  await press('Escape');

  await run('wall.arc');
  await choose('wsshape', 'centre');
  await click(8000, 3000);
  await click(9000, 3000);
  await click(9000, 3000);
  const circle = (await walls()).slice(6);
  // The same point clicked for start and end makes a full circle, which is stored as two half
  // circles. A half circle has a bulge of 1; its sign only tells the direction.
  expect(circle.map(({ bulge }) => Math.abs(bulge))).toEqual([expect.closeTo(1, 5), expect.closeTo(1, 5)]);
  expect((await app.said()).plan).toHaveLength(2);
  await press('Escape');
  await press('Escape');

  const [side] = await walls();
  // The point at the share k of the way from a to b: with a side of 2000, 0.3 lies 600 mm from a.
  const middle = (k: number) => [0, 1].map((i) => side.a[i] + (side.b[i] - side.a[i]) * k) as [number, number];
  await run('wall.segment');
  await click(...middle(0.3));
  await to(...middle(0.7));
  await app.look('walls-segment');
  await click(...middle(0.7));
  // Six sides and two half circles are 8 walls; taking 800 mm out of the middle of one side leaves
  // two pieces of it, so 9.
  expect(await walls()).toHaveLength(9);
  expect((await app.said()).plan).toHaveLength(1);
  await press('Escape');
  await press('Escape');
  await run('wall.ends');
  // Still measured on the side as it was before the cut: 0.03 of 2000 is 60 mm from a, an end that
  // the cut did not touch.
  await click(...middle(0.03));
  expect((await walls()).filter(({ free }) => free)).toHaveLength(1);
});

test('a hole slides along its wall, beside others, and becomes a door', async () => {
  const app = await draw(await emptyHouse(), pages);
  const { click, drag, press, page, tool } = app;
  const run = (id: string) => page.evaluate((command) => void halvynApp.commands.execute(command), id);
  const places = () => page.evaluate(() => {
    const w = halvynApp.ST.modelUi!.kit.writer();
    // Element 12 of the column-wise 4 × 4 matrix is the shift in x. The wall starts at x 0 and
    // runs along x, so this is the place of the hole along it.
    return w.index.ofType('IFCOPENINGELEMENT').map((id) => Math.round(w.read.placement(w.read.r(id, 'ObjectPlacement'))[12])).sort((a, b) => a - b);
  });
  await press('w');
  await click(0, 0);
  await click(7000, 0);
  await press('Escape');
  await press('Escape');
  await tool('Wall opening');
  await click(2000, 60);
  await click(2400, 60); // no room there: it goes beside the first
  await press('Escape');
  await press('Escape');
  // A hole is placed by its start and is 1000 wide: the click at 2000 gives 1500 to 2500. Around
  // 2400 the second would overlap it, so it starts at 2500.
  expect(await places()).toEqual([1500, 2500]);
  await click(3000, 60);
  await drag([3000, 60], [5500, 60]);
  expect(await places()).toEqual([1500, 5000]);
  await drag([5500, 60], [1000, 60]); // it stays on its side of the other one
  expect(await places()).toEqual([1500, 2500]);
  await run('opening.todoor');
  await expect.poll(async () => (await app.said()).openings).toEqual(['D1']);
  // The hole that was dragged last is still picked and is the one that changes; the door has to
  // stand exactly where the hole was.
  expect(await places()).toEqual([1500, 2500]);
});

test('a curtain wall on a face of the model, and mullions taken off one that stands', async () => {
  const app = await draw(await emptyHouse(), pages);
  const { click, press, page } = app;
  const run = (id: string) => page.evaluate((command) => void halvynApp.commands.execute(command), id);
  const bodies = () => page.evaluate(() => {
    const w = halvynApp.ST.modelUi!.kit.writer();
    return w.index.ofType('IFCCURTAINWALL').map((id) => w.bodyItemsOf(id).length);
  });
  await press('w');
  await click(0, 0);
  await click(6000, 0);
  await press('Escape');
  await press('Escape');
  await run('wall.curtain-face');
  // The face is picked in the 3D view, so the middle of its canvas is needed in pixels of the page
  // and not in millimetres of the plan.
  const canvas = await page.evaluate(() => {
    const { left, top, width, height } = halvynApp.ST.viewer.canvas.getBoundingClientRect();
    return [left + width / 2, top + height / 2] as const;
  });
  await page.mouse.move(...canvas);
  await app.look('walls-curtain-face');
  await page.mouse.click(...canvas);
  await expect.poll(bodies).toHaveLength(1);
  await press('Escape');
  const [all] = await bodies();
  await run('wall.mullions');
  const choose = (marker: string, value: string) => page.locator(`[data-mp-${marker}]`).locator('visible=true').selectOption(value);
  await choose('cwon', 'no');
  await choose('cwdir', 'all');
  await click(3000, -75);
  // Compared with the count taken before, as only the removal matters here and not how many parts
  // the face gave.
  await expect.poll(async () => (await bodies())[0]).toBeLessThan(all);
});
