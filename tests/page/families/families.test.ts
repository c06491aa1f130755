/// Making a family of windows from nothing, placing it in several sizes, and changing all of them at once.

import { expect, test } from 'vitest';
import { site } from '../building/build';

// One family carries the whole test: its parameter drives a solid, its windows are placed in three
// widths, and a later edit of the solid must reach all three. The editor has to be closed by Save
// before the model is looked at, because the changes arrive there with the saving.
test('a window family is made, placed in three sizes and changed at once', async () => {
  const { page, click, press, tool, pick, look, see, heights } = await site();
  await tool('Wall');
  for (const [x, y] of [[0, 0], [9000, 0]] as const) await click(x, y);
  await press('Escape');
  await press('Escape');
  await see({ x0: -1000, y0: -2500, x1: 10000, y1: 2500 });
  await pick('Families');
  const panel = page.locator('.fam-browser');
  await panel.getByRole('button', { name: 'New family' }).first().click();
  const question = page.getByRole('dialog');
  await question.getByLabel('Name').fill('Porthole');
  await question.getByLabel('Kind').selectOption({ label: 'Window' });
  await question.getByRole('button', { name: 'Make it' }).click();

  // a frame, whose width is a parameter
  const editor = page.locator('.fam-editor');
  await editor.getByPlaceholder('New parameter').fill('Frame');
  await editor.getByPlaceholder('New parameter').press('Enter');
  await editor.getByRole('tab', { name: 'Solids' }).click();
  await editor.getByRole('button', { name: 'Box', exact: true }).click();
  // The field takes a parameter's name as well as a number, so the box ends where Frame says. The
  // parameter had to be made first.
  await editor.getByLabel('Across to').fill('Frame');
  await editor.getByLabel('Across to').press('Enter');
  await editor.getByLabel('Look').selectOption({ label: 'White' });
  await look('families-solids');
  // A name that no parameter has is typed on purpose; the status line must say which one was not
  // found.
  await editor.getByLabel('Across to').fill('Fram');
  await editor.getByLabel('Across to').press('Enter');
  await expect.poll(() => editor.getByRole('status').textContent()).toMatch('nothing is called Fram');
  await page.keyboard.press('Tab');
  await editor.getByRole('button', { name: 'Save' }).click();
  await expect.poll(() => editor.count()).toBe(0);

  // one in its first size, two in sizes that are typed
  await panel.getByRole('button', { name: '1000 × 1200', exact: true }).click();
  await click(1000, 0);
  // The width typed here counts for the next window that is placed: the first click keeps 1000,
  // then 600 goes to x = 3500 and 1600 to x = 6500.
  const width = page.locator('[data-mp-opwidth]');
  await width.fill('600');
  await width.press('Enter');
  await click(3500, 0);
  await width.fill('1600');
  await width.press('Enter');
  await click(6500, 0);
  await press('Escape');
  // The three values of heights are the lowest point, the highest point and the number of
  // elements, as the expectations here use them.
  await expect.poll(async () => (await heights('IfcWindow'))[2]).toBe(3);
  // The size and the number of windows placed in it run together in the text: "1000 × 12001" is
  // 1000 × 1200, followed by 1.
  await expect.poll(() => panel.locator('.fam-place').allTextContents()).toEqual(['1000 × 12001', '600 × 12001', '1600 × 12001']);
  await look('families-placed');

  // all of them at once
  await panel.getByRole('button', { name: 'Edit Porthole' }).click();
  await editor.getByRole('tab', { name: 'Solids' }).click();
  await editor.getByRole('option', { name: 's1 — Box' }).click();
  const top = editor.getByLabel('Up to');
  // A sum with a parameter is allowed too. Whatever the size, the box now ends 300 above its
  // Height, so the highest point of the windows must rise by just that.
  await top.fill('Height + 300');
  await top.press('Enter');
  // Read before saving, as the old height can't be had from the model afterwards.
  const [, before] = await heights('IfcWindow');
  await editor.getByRole('button', { name: 'Save' }).click();
  await expect.poll(async () => (await heights('IfcWindow'))[1]).toBe(before + 300);
  await look('families-changed');
  // A single undo takes the edit back for all the windows.
  await press('Control+z');
  await expect.poll(async () => (await heights('IfcWindow'))[1]).toBe(before);
});

// Two tables of one family are sized in three ways: by a grip in the plan, by one in the 3D view
// and by one in the family's own window. The first two change a single table, while the last
// changes the size itself and with it the table that still uses it. The steps build on each other,
// so the widths left by one are the start of the next.
test('a table grows by its grips, in the plan and in the window of its family', async () => {
  const { page, click, press, pick, look, see, drag, heights } = await site();
  await see({ x0: -2000, y0: -2000, x1: 4000, y1: 3000 });
  await pick('Families');
  const panel = page.locator('.fam-browser');
  await panel.getByRole('button', { name: 'Table with legs' }).click();
  await click(0, 0);
  await click(2000, 1500);
  await press('Escape');
  // Measures each piece of furniture along x from its drawn triangles, in whole millimetres. The
  // plain sort compares as text, which agrees with the order of numbers here because the widths
  // have four digits each.
  const widths = () => page.evaluate(() => {
    const { keyBase, classOf, batches } = halvynApp.ST.model!;
    const found = new Map<number, [number, number]>();
    for (const { positions, elems } of batches) {
      // Each id owns a run of vertices that starts at v0 and is vn long. The ranges are kept by id
      // outside the batches, so an element that is spread over several of them still gets one
      // width.
      elems.ids.forEach((key, run) => {
        if (classOf.get(key - keyBase) !== 'IfcFurniture') return;
        // A range from Infinity to -Infinity is empty, so the first vertex sets both of its ends.
        const box = found.get(key) ?? [Infinity, -Infinity];
        // Three numbers make a vertex, and 3 * i is its x. Both new ends are worked out before
        // splice replaces the old ones.
        for (let i = elems.v0[run]; i < elems.v0[run] + elems.vn[run]; i++) box.splice(0, 2, Math.min(box[0], positions[3 * i]), Math.max(box[1], positions[3 * i]));
        found.set(key, box);
      });
    }
    return [...found.values()].map(([from, to]) => Math.round((to - from) * 1000)).sort();
  });
  await expect.poll(widths).toEqual([1600, 1600]);
  await press('Escape');
  // The second table has its middle at x = 2000 and is 1600 wide, so it reaches from 1200 to 2800.
  // This click near its edge selects it and brings its grips.
  await click(2000, 1900);
  await look('families-table');
  await drag([2800, 1950], [3050, 1950]);
  // The grip went 250 outwards, yet the width grows by 500: the table keeps its middle and grows
  // on both sides.
  await expect.poll(widths).toEqual([1600, 2100]);

  // upwards it grows in the 3D view
  const [, top] = await heights('IfcFurniture');
  const highest = () =>
    page.evaluate(() => {
      const { viewer } = halvynApp.ST;
      // The grip with the largest z comes first. toSorted works on a copy, so the viewer's own
      // list keeps its order.
      const [grip] = (viewer.grips ?? []).toSorted((a, b) => b.p[2] - a.p[2]);
      const at = grip && viewer.project(viewer.ifcPoint(grip.p));
      return at ? [at.x, at.y] : null;
    });
  // The grips may come later than the selection; until then there is no point on the screen and
  // the result is null.
  await expect.poll(highest).toBeTruthy();
  const [gx, gy] = (await highest())!;
  await page.mouse.move(gx, gy);
  await page.mouse.down();
  // Up on the screen is a smaller y. How many millimetres 30 pixels make depends on the view, so a
  // rise of more than 50 is all that is asked.
  await page.mouse.move(gx, gy - 30, { steps: 3 });
  await look('families-3d-grip');
  await page.mouse.up();
  await expect.poll(async () => (await heights('IfcFurniture'))[1]).toBeGreaterThan(top + 50);
  await press('Control+z');
  await expect.poll(async () => (await heights('IfcFurniture'))[1]).toBe(top);

  // in the window of the family, the grips size everything that is placed in the size that is shown
  await panel.getByRole('button', { name: 'Edit Table with legs' }).click();
  const editor = page.locator('.fam-editor');
  const grip = editor.locator('.grip', { hasText: 'Width' });
  let box: Awaited<ReturnType<typeof grip.boundingBox>> = null;
  await expect.poll(async () => (box = await grip.boundingBox())).toBeTruthy(); // it comes anew with each drawing
  const [x, y] = [box!.x + box!.width / 2, box!.y + box!.height / 2];
  await page.mouse.move(x, y);
  await page.mouse.down();
  // Dragging to the left makes the table wider, so this grip pulls outwards on that side. The
  // width reached depends on the scale of the drawing, so it is read from the field and not
  // foretold.
  await page.mouse.move(x - 20, y + 4, { steps: 4 });
  await look('families-drag');
  await page.mouse.up();
  const width = editor.locator('[data-role="value Width"]');
  const wide = Number(await width.inputValue());
  expect(wide).toBeGreaterThan(1610);
  // Undo and redo work within the open editor. After the redo the dragged width stands again, and
  // that is what gets saved.
  await press('Control+z');
  await expect.poll(() => width.inputValue()).toBe('1600');
  await press('Control+y');
  await editor.getByRole('tab', { name: 'Plan' }).click();
  await editor.getByRole('button', { name: 'Circle' }).click();
  await editor.getByRole('button', { name: 'Save' }).click();
  // The table still in the family's size takes the new width; the one that was pulled to 2100
  // keeps its own.
  await expect.poll(widths).toEqual([wide, 2100]);
  await look('families-symbols');
  await press('Control+z');
  await expect.poll(widths).toEqual([1600, 2100]);

  // both are taken to another place together
  const spots = () => page.evaluate(() => {
    const w = halvynApp.ST.modelUi!.kit.writer();
    // In the 16 numbers of a placement, 12 and 13 are the shift along x and y.
    return [...halvynApp.cur()!.model.classOf].filter(([, cls]) => cls === 'IfcFurniture').map(([id]) => w.read.placement(w.read.r(id, 'ObjectPlacement')).slice(12, 14).map(Math.round));
  });
  const before = await spots();
  await press('Control+a');
  await page.getByRole('tab', { name: 'Properties' }).click();
  await page.getByRole('button', { name: 'Put elsewhere…' }).click();
  // From (2000, 1500) to (500, 800) is -1500 and -700, and the other table must make the same move
  // to keep its distance.
  await click(500, 800);
  await expect.poll(async () => (await spots()).map(([px, py], i) => [px - before[i][0], py - before[i][1]])).toEqual([[-1500, -700], [-1500, -700]]); // the one at 2000, 1500 goes to the pointer
});
