/// The project's views as a person finds them: elevations and sections in tabs, callouts and copies of a turned plan.
/// The folder that PAGES names is tested instead of the last build.

import { expect, test } from 'vitest';
import { fileURLToPath } from 'node:url';
import { draw, emptyHouse } from '../plan/draws';

/**
 * Without PAGES nothing is passed on, so draw() keeps its own default.
 */
const pages = process.env.PAGES ? { pages: process.env.PAGES } : {};
const house = fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url));

test('an elevation and a section of the sample house open as tabs, answer to clicks and follow an edit', async () => {
  const { page, click, press, look } = await draw(house, pages);
  const tab = (name: string) => page.locator('.view-tabs').getByRole('tab', { name, exact: true });
  // Keys in the selection include the model's base, which is taken off before the class is looked
  // up.
  const selected = () => page.evaluate(() => [...halvynApp.ST.viewer.selection].map((key) => halvynApp.ST.model!.classOf.get(key - halvynApp.ST.model!.keyBase)));
  // A drawing that is still being made carries the class waits, so this finds only one that is
  // ready.
  const drawing = page.locator('.drawing-view:not(.waits)');
  // Takes the place as a share of the drawing's width and height, from its upper left corner.
  const clickIn = async (x: number, y: number) => {
    const box = (await drawing.boundingBox())!;
    await page.mouse.click(box.x + box.width * x, box.y + box.height * y);
  };

  await tab('North').click();
  await expect.poll(() => tab('North').getAttribute('aria-selected')).toBe('true');
  await drawing.waitFor();
  await clickIn(0.3, 0.52);
  await expect.poll(selected).toEqual(['IfcWall']);
  await look('views-north');
  await press('Escape');

  // a section is drawn in the plan and shows at once
  await page.getByRole('treeitem', { name: 'Ground floor', exact: true }).last().click();
  await page.getByRole('treeitem', { name: /^Sections/ }).click();
  // The two clicks draw the section line at x = 6000, from well in front of the house to well
  // behind it.
  await click(6000, -3500);
  await click(6000, 9500);
  await drawing.waitFor();
  expect(await tab('Section A').getAttribute('aria-selected')).toBe('true');
  const wall = await page.evaluate(() => {
    const { view, canvas } = halvynApp.ST.drawing!;
    const [loop] = view!.cuts.find(({ cls }) => cls === 'IfcWall')!.loops;
    // The mean of the corners gives a point inside the cut wall: corners 300 apart and 2700 high
    // give 150 and 1350. Clicking an edge could pick a neighbour.
    const middle = [0, 1].map((axis) => loop.reduce((sum, point) => sum + point[axis], 0) / loop.length) as [number, number];
    const { left, top } = canvas!.element.getBoundingClientRect();
    const [x, y] = canvas!.toScreen(middle);
    return { x: left + x, y: top + y };
  });
  await page.mouse.click(wall.x, wall.y);
  await expect.poll(selected).toEqual(['IfcWall']);
  await look('views-section');

  // undone, the section has no view any more, and the plan is there again
  await press('Control+z');
  // The tab has to go by itself when its section is undone, and the plan takes its place.
  await expect.poll(() => tab('Section A').count()).toBe(0);
  expect(await tab('Ground floor').getAttribute('aria-selected')).toBe('true');
});

test('a plan squared to a slanted wall, a callout on it, an own copy and a callout on the copy are listed and open upright', async () => {
  const { page, click, press, look, file } = await draw(await emptyHouse(), pages);
  await press('w');
  // The first wall climbs 2000 over 8000, which is about 14 degrees, and the others are parallel
  // or square to it. One turn can therefore set all four upright.
  for (const [x, y] of [[0, 0], [8000, 2000], [6600, 7600], [-1400, 5600], [0, 0]]) await click(x, y);
  await press('Escape');
  await press('Escape');
  const choose = async (row: string, item: string) => {
    await page.locator(row).first().click({ button: 'right' });
    await page.getByRole('menuitem', { name: item, exact: true }).click();
  };
  const plan = () =>
    page.evaluate(() => {
      const { S, pv } = halvynApp.ST.modelUi!.kit;
      // A wall is upright when it measures less than 100 on the page in one of the two directions.
      // The first, drawn 8000 by 2000, passes only once the plan is turned.
      const square = pv.scene.walls.map(({ a, b }) => {
        const [[x0, y0], [x1, y1]] = [pv.toPage(a), pv.toPage(b)];
        return Math.min(Math.abs(x1 - x0), Math.abs(y1 - y0)) < 100;
      });
      // The length is checked as well, because every() is true for an empty list and would pass
      // before the walls are there.
      return { callout: S.callout, turn: Math.round(pv.turn), upright: square.length > 0 && square.every(Boolean) };
    });
  const callout = async (from: [number, number], to: [number, number]) => {
    await page.getByRole('button', { name: 'Callout', exact: true }).click();
    await click(...from);
    await click(...to);
  };

  await choose('[data-pb-plan]', 'Square to a line');
  // The point lies in the middle of the first wall, whose slope the plan then takes over with the
  // opposite sign.
  await click(4000, 1000);
  await expect.poll(plan).toEqual({ callout: '', turn: -14, upright: true });

  await page.getByRole('tab', { name: 'Views', exact: true }).first().click();
  await callout([-500, 2000], [4000, 6800]);
  await choose('[data-pb-callout]', 'Copy with its own settings');
  // The copy opens at once and takes on the turn of the callout it was made from. The next callout
  // is drawn on this copy and not on the first callout.
  await expect.poll(plan).toEqual({ callout: 'callout-2', turn: -14, upright: true });
  await callout([-1000, 4000], [1500, 6500]);
  await look('views-callouts');

  const rows = page.locator('[data-pb-callout], [data-pb-copy]');
  // The levels show the nesting: the callout under the plan, its copy one deeper, and the callout
  // drawn on the copy deeper still.
  expect(await rows.evaluateAll((all) => all.map((row) => [row.querySelector('span')!.textContent, row.getAttribute('aria-level')]))).toEqual([
    ['Callout', '3'],
    ['Callout copy', '4'],
    ['Callout 2', '5'],
  ]);
  // Each row is opened in turn, and the turn must hold however deep the view is nested.
  for (const [i, id] of ['callout-1', 'callout-2', 'callout-3'].entries()) {
    await rows.nth(i).click();
    await expect.poll(plan).toEqual({ callout: id, turn: -14, upright: true });
  }

  await press('Control+s');
  // Opens the saved file afresh, so what is checked comes from the file and not from memory. The
  // parent of the second callout is the copy, by its id.
  const again = await draw(file, pages);
  await expect.poll(() => again.page.evaluate(() => halvynViews!.state.callouts.map(({ name, parent }) => [name, parent]))).toEqual([
    ['Callout', 'plan:0000000000000000000003'],
    ['Callout 2', 'callout:callout-2'],
  ]);
});

test('in a section the wall stays whole until floors get the higher priority; a jog leaves the view joined', async () => {
  const { page, click, press, look } = await draw(house, pages);
  // Adds up the cut areas of walls and floors in mm². Each loop is summed edge by edge with the
  // shoelace formula, so the sign follows the direction of the loop: a rectangle of 300 by 2700
  // gives 810000 when it runs counterclockwise.
  const areas = () =>
    page.evaluate(() => {
      const sum = (cls: string) =>
        halvynApp.ST.drawing!.view?.cuts.filter((cut) => cut.cls === cls).flatMap(({ loops }) => loops)
          .reduce((all, loop) => all + loop.reduce((part, [x, y], i) => part + (x * loop[(i + 1) % loop.length][1] - loop[(i + 1) % loop.length][0] * y) / 2, 0), 0);
      return { wall: sum('IfcWall')!, slab: sum('IfcSlab')! };
    });
  await page.getByRole('treeitem', { name: /^Sections/ }).click();
  await click(6000, -3500);
  await click(6000, 9500);
  await page.waitForFunction(() => halvynApp.ST.drawing?.view);
  const before = await areas();
  // Sets the priority in the dialog. Tab leaves the field, so that the number is taken over before
  // the dialog closes.
  const floors = async (priority: string) => {
    await page.evaluate(() => void halvynApp.commands.execute('section.priorities'));
    await page.getByLabel('Floors and foundations').fill(priority);
    await press('Tab');
    await page.locator('dialog[open]').getByText('Close', { exact: true }).click();
  };
  await floors('90');
  await expect.poll(areas).not.toEqual(before);
  const after = await areas();
  // The floors now cut through the wall. What the wall loses, the floors must gain, to within 500
  // mm², so no area is lost or counted twice.
  expect(before.wall - after.wall).toBeGreaterThan(20_000); // mm²
  expect(after.slab - before.slab).toBeCloseTo(before.wall - after.wall, -3);
  await look('views-priorities');
  await press('Control+z');
  // Undoing has to bring back exactly the same areas.
  await expect.poll(areas).toEqual(before);

  const bounds = () => page.evaluate(() => halvynApp.ST.drawing!.view!.bounds!);
  const straight = await bounds();
  await page.evaluate(() => {
    const { modelUi, views } = halvynApp.ST;
    const [line] = views!.now.sections;
    // The section line is selected from here, so that the menu in the plan applies to it.
    halvynApp.select([modelUi!.kit.kb + line.id]);
  });
  await page.getByRole('tab', { name: 'Ground floor', exact: true }).click();
  const place = await page.evaluate(() => {
    const { pv } = halvynApp.ST.modelUi!.kit;
    const { left, top } = pv.element.getBoundingClientRect();
    // A point on the section line, which runs along x = 6000, near its middle.
    const [x, y] = pv.toScreen([6000, 3100]);
    return [left + x, top + y];
  });
  await page.mouse.click(place[0], place[1], { button: 'right' });
  await page.getByRole('menuitem', { name: 'Add a jog here' }).click();
  await page.locator('[data-pb-section]').click();
  // Waits until the view has been drawn again with more than one thing seen behind the cut.
  await page.waitForFunction(() => (halvynApp.ST.drawing?.view?.seen.length ?? 0) > 1);
  const jogged = await bounds();
  // A jog moves part of the cut sideways in plan, but the parts must join up, so the width may
  // differ by less than 10 mm.
  expect(Math.abs(jogged.x1 - jogged.x0 - (straight.x1 - straight.x0))).toBeLessThan(10);
  await look('views-jog');
});

test('an elevation is cropped by two corners, shown whole again, and tiled into panes that keep their parts', async () => {
  const { page, look } = await draw(house, pages);
  const drawing = page.locator('.drawing-view:not(.waits)');
  const at = async (x: number, y: number): Promise<[number, number]> => {
    const box = (await drawing.boundingBox())!;
    return [box.x + box.width * x, box.y + box.height * y];
  };
  // The width of what the view shows, in whole millimetres, or 0 while there is no view.
  const width = () => page.evaluate(() => Math.round((halvynApp.ST.drawing!.view?.bounds?.x1 ?? 0) - (halvynApp.ST.drawing!.view?.bounds?.x0 ?? 0)));
  const north = page.locator('.view-tabs').getByRole('tab', { name: 'North', exact: true });
  await north.click();
  await drawing.waitFor();
  const whole = await width();
  await page.evaluate(() => void halvynApp.commands.execute('view.crop'));
  await page.mouse.click(...(await at(0.25, 0.65)));
  await page.mouse.click(...(await at(0.5, 0.4)));
  // The corners lie a quarter of the drawing's width apart, so the cropped view must be clearly
  // narrower than the whole.
  await expect.poll(width).toBeLessThan(whole * 0.6);
  await page.locator('[data-pb-elev="north"]').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Show everything again' }).click();
  await expect.poll(width).toBe(whole);

  await page.getByRole('button', { name: 'Panes of this drawing' }).click();
  await page.getByText('Two, one above the other', { exact: true }).click();
  const below = page.getByRole('button', { name: 'Work in pane 2' });
  await below.click();
  // The wheel acts where the pointer is, so it has to rest on the pane before turning. Four turns
  // zoom in.
  await page.mouse.move(...(await at(0.4, 0.5)));
  for (let step = 0; step < 4; step++) await page.mouse.wheel(0, -200);
  const scale = () => page.evaluate(() => halvynApp.ST.drawing!.canvas!.scale);
  const near = await scale();
  await look('views-panes');
  await page.getByRole('button', { name: 'Work in pane 1' }).click();
  // Going to the first pane shows a smaller scale: each pane keeps its own zoom.
  await expect.poll(scale).toBeLessThan(near);
  await page.locator('.view-tabs').getByRole('tab', { name: 'East', exact: true }).click();
  await drawing.waitFor();
  // The split belongs to the one drawing, so East opens without a second pane.
  await expect.poll(() => below.count()).toBe(0);
  await north.click();
  await below.click();
  // Back in North the second pane is there again, with the zoom that it was left with.
  await expect.poll(scale).toBeCloseTo(near, 4);
});

test('what is drawn on a copy that follows its view stands on both, and the way back leads to that view', async () => {
  const { page, click, press } = await draw(house, pages);
  // An empty string means that the plan itself is shown and not a callout or copy.
  const shown = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.S.callout);
  // Lists the callouts marked on the current plan; rooms that carry none fall out.
  const drawn = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.scene.rooms.flatMap(({ callout }) => callout ?? []));
  await page.getByRole('tab', { name: 'Views', exact: true }).first().click();
  await page.locator('[data-pb-plan]').first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Copy that follows this view', exact: true }).click();
  await expect.poll(shown).toBe('callout-1');
  const plan = await page.evaluate(() => `plan:${halvynApp.ST.views!.now.levels[0].guid}`);
  await expect.poll(() => page.evaluate(() => halvynApp.ST.modelUi!.kit.annoKey)).toBe(plan); // dimensions go there, too

  await page.getByRole('button', { name: 'Callout', exact: true }).click();
  await click(1000, 1000);
  await click(4000, 4000);
  await expect.poll(drawn).toEqual(['callout-2']);
  await page.evaluate(() => void halvynApp.commands.execute('view.parent'));
  await expect.poll(shown).toBe('');
  // The callout was drawn on the copy, and yet the plan shows it too, because the copy follows the
  // plan.
  await expect.poll(drawn).toEqual(['callout-2']);
  // The parent view has to open in the same page and not in a new one.
  expect(page.context().pages()).toHaveLength(1);
  await press('Control+z');
  await expect.poll(drawn).toEqual([]);
});
