/// Furnishing a room: choosing from the library, placing against walls, numbering, swapping.

import { expect, test } from 'vitest';
import { showPanel } from '../harness';
import { site } from '../building/build';

test('furniture is placed against a wall, numbered, swapped and listed', async () => {
  const { page, click, to, press, tool, pick, status, look, see } = await site();
  await tool('Wall');
  // A closed room, 5000 by 4000 along the drawn lines. The last point is the first again.
  for (const [x, y] of [[0, 0], [5000, 0], [5000, 4000], [0, 4000], [0, 0]] as const) await click(x, y);
  await press('Escape');
  await press('Escape');
  await see({ x0: -1000, y0: -1000, x1: 6000, y1: 5000 });
  await pick('Library');
  await page.locator('.library-solid').first().waitFor();
  await look('library');
  const item = (name: string) => page.locator('.library').getByRole('button', { name, exact: true });
  await page.getByRole('searchbox', { name: 'Search the library' }).fill('ward');
  // Waiting for a single card shows that the search has taken effect before the item is clicked.
  await expect.poll(() => page.locator('.library-card').count()).toBe(1);
  await item('Wardrobe').click();
  await page.getByRole('combobox', { name: 'Size' }).selectOption({ label: '1000 × 600 × 2200 mm' });
  // The pointer is at y 500, but the wardrobe is expected at the face of the wall, turned by 180.
  await to(2500, 500);
  await click(2500, 500);
  await expect.poll(status).toMatch('Wardrobe placed as number 1');
  // The search is emptied because "ward" would keep the chair out of the list.
  await page.getByRole('searchbox', { name: 'Search the library' }).fill('');
  await tool('Wall'); // what is drawn with ends when the next thing is taken
  await item('Chair').click();
  await click(1500, 2500);
  await expect.poll(status).toMatch('Chair placed as number 2');
  await press('Escape');

  const placed = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.writer().placements().map(({ name, itemNumber, y, rot }) => ({ name, itemNumber, y: Math.round(y), rot: Math.round(rot) })));
  // The inner face of the wall along y 0, taken from the outlines so that the thickness need not
  // be known here. With faces at -100 and 100 it would be 100; the limit of 1000 leaves out the
  // far wall.
  const inner = await page.evaluate(() => Math.max(...[...halvynApp.ST.modelUi!.kit.S.outlines.values()].flatMap((outline) => outline.filter(([, y]) => y < 1000).map(([, y]) => Math.round(y)))));
  expect(await placed()).toEqual([{ name: 'Wardrobe', itemNumber: '1', y: inner, rot: 180 }, expect.objectContaining({ name: 'Chair', itemNumber: '2' })]);

  await page.getByRole('tab', { name: 'Properties' }).click();
  const properties = page.locator('.properties');
  const number = properties.getByRole('textbox', { name: 'Item number' });
  await number.fill('12');
  await number.press('Enter');
  // The chair was placed second, so it is entry 1 of the placements.
  await expect.poll(async () => (await placed())[1].itemNumber).toBe('12');
  await look('library-properties');
  await properties.getByRole('button', { name: 'Swap…' }).click();
  await item('Armchair').hover();
  await page.getByText('Width: 850 mm instead of 450 mm').waitFor();
  await look('library-swap');
  await item('Armchair').click();
  await expect.poll(status).toMatch('Chair is now Armchair.');
  // The number typed before belongs to the place, not to the piece: the armchair keeps 12.
  await expect.poll(async () => (await placed())[1]).toMatchObject({ name: 'Armchair', itemNumber: '12' });

  await press('Control+z');
  await expect.poll(async () => (await placed())[1].name).toBe('Chair');
  // The undo took back the swap alone. The chair is there again with its own size, still under 12.
  const schedule = await page.evaluate(() => halvynApp.ST.modelUi!.kit.schedules()!.equipment.rows.map(([no, name, size]) => [no, name, size]));
  expect(schedule).toEqual([['1', 'Wardrobe', '1000 × 600 × 2200 mm'], ['12', 'Chair', '450 × 520 × 850 mm']]);

  // desks are joined side by side, and part when one is dragged away
  await showPanel(page, 'Library');
  await item('Desk').click();
  // The clicks are 1660 apart, yet the desks end 1600 apart, so joining closes the gap of 60. The
  // second desk gets 14 because numbering goes on from the highest, 12, and not from the count.
  for (const x of [1500, 3160]) {
    await to(x, 3700);
    await click(x, 3700);
  }
  await expect.poll(status).toMatch('Desk placed as number 14, joined to Desk.');
  await press('Escape');
  const desks = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.writer().placements().filter(({ name }) => name === 'Desk').map(({ x, y, rot }) => [x, y, rot].map(Math.round)));
  const [first, second] = await desks();
  expect([second[0] - first[0], second[1], second[2]]).toEqual([1600, first[1], first[2]]);
  // Turns millimetres in the plan into a place on the page. The plan's answer is relative to its
  // own corner, so that corner is added.
  const screen = (x: number, y: number) =>
    page.evaluate((p) => {
      const { pv } = halvynApp.ST.modelUi!.kit;
      const { left, top } = pv.element.getBoundingClientRect();
      const [px, py] = pv.toScreen(p);
      return [left + px, top + py] as const;
    }, [x, y] as [number, number]);
  // Goes by way of the middle, so that there is movement before the end is reached. The picture is
  // taken while the button is still down.
  const drag = async (from: [number, number], way: [number, number]) => {
    await page.mouse.move(...(await screen(...from)));
    await page.mouse.down();
    await page.mouse.move(...(await screen(from[0] + way[0] / 2, from[1] + way[1] / 2)));
    await page.mouse.move(...(await screen(from[0] + way[0], from[1] + way[1])));
    await look('library-dragged');
    await page.mouse.up();
  };
  await page.waitForFunction(() => halvynApp.ST.modelUi!.extensions.some((each) => each.gripAt === undefined && each.rclick && each.down));
  // Taken hold of inside the second desk, away from its own point, and pulled 1500 down. The check
  // asks for more than 1000, which leaves room for snapping.
  await drag([second[0] + 300, second[1] - 400], [0, -1500]);
  await expect.poll(async () => (await desks())[1][1]).toBeLessThan(second[1] - 1000);
  await press('Control+z');
  await expect.poll(desks).toEqual([first, second]);

  // by the grip beside it, the whole row goes, and joins what it comes to
  const past = await page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.pxToMm(26));
  await drag([second[0] - 800 - past, second[1] + past], [-100, -1500]);
  // How far each desk has gone from where it stood. Equal values mean the row moved as one,
  // wherever it came to rest.
  const way = async () => (await desks()).map(([x, y], i) => [x - [first, second][i][0], y - [first, second][i][1]]);
  await expect.poll(async () => (await way())[0][1]).toBeLessThan(-1000);
  const [one, two] = await way();
  expect(two).toEqual(one);
  await press('Control+z');
  await expect.poll(desks).toEqual([first, second]);

  // dragged out of the list, it stands where it is let go
  await showPanel(page, 'Library');
  const sofa = (await item('Sofa').boundingBox())!;
  await page.mouse.move(sofa.x + 20, sofa.y + 20);
  await page.mouse.down();
  // The pointer leaves the list sideways in several small moves before it heads for the plan.
  await page.mouse.move(sofa.x - 40, sofa.y + 40, { steps: 3 });
  const [sx, sy] = await screen(2500, 2400);
  await page.mouse.move(sx, sy, { steps: 4 });
  await look('library-drag');
  await page.mouse.up();
  await expect.poll(status).toMatch('Sofa placed as number 15');

  // what stands in a model is kept, for this project and the next
  await press('Escape');
  await page.evaluate(() => {
    const { writer, kb } = halvynApp.ST.modelUi!.kit;
    // A placement's id counts within its model; kb is added to get the key that the selection
    // works with.
    halvynApp.select([kb + writer().placements().find(({ name }) => name === 'Sofa')!.id]);
  });
  await pick('Keep in the library');
  await expect.poll(status).toMatch('Sofa is among your pieces now.');
  await page.getByRole('combobox', { name: 'Kind of item' }).selectOption({ label: 'My pieces' });
  await item('Sofa').waitFor();

  // and so are the blocks of a drawing
  await page.evaluate((text) => {
    const file = { name: 'parts.dxf', bytes: async () => new TextEncoder().encode(text) };
    // Stands in for the file dialog, which a test cannot answer here. Just a name and the bytes
    // are given, hence the cast.
    halvynApp.host.openFile = async () => [file as unknown as Awaited<ReturnType<typeof halvynApp.host.openFile>>[number]];
  }, PARTS);
  await page.getByRole('button', { name: 'Bring in items from a file…' }).click();
  const dialog = page.getByRole('dialog', { name: 'Items in parts.dxf' });
  await dialog.getByText('Round table').waitFor();
  await look('library-bring');
  // Corner is left out here, and its absence from the list is checked further down.
  await dialog.getByRole('checkbox', { name: 'Corner' }).uncheck();
  await dialog.getByRole('button', { name: 'Keep in the library' }).click();
  await item('Round table').click();
  await click(1200, 1200);
  await expect.poll(status).toMatch('Round table placed as number 16');
  await press('Escape');
  await look('library-own');
  expect(await item('Corner').count()).toBe(0);
  await item('Round table').hover();
  await page.getByRole('button', { name: 'More for Round table' }).click();
  await page.getByRole('menuitem', { name: 'Remove from my pieces' }).click();
  // Round table is gone and Corner was never kept, so the sofa from before is the one card left.
  await expect.poll(() => page.locator('.library-card').count()).toBe(1);

  // what is drawn rather than built stands in the library, too
  for (const [kind, name] of [['Symbols: Plumbing', 'Floor drain'], ['Sockets, switches and lights', 'Two-way switch']]) {
    await page.getByRole('combobox', { name: 'Kind of item' }).selectOption({ label: kind });
    await item(name).click();
    await to(4500, 300);
    await click(4500, 300);
    await expect.poll(status).toMatch(`${name} placed`);
  }
});

/**
 * DXF is a run of pairs, a code and then its value: 0 begins an entity, 8 names the layer, 10 and
 * 20 give the centre and 40 the radius.
 */
const circle = (r: number) => [0, 'CIRCLE', 8, '0', 10, 0, 20, 0, 40, r];
/**
 * The base point of the block is the origin, so the parts are measured from there. ENDBLK has to
 * close it before the next block begins.
 */
const block = (name: string, parts: (string | number)[]) => [0, 'BLOCK', 8, '0', 2, name, 70, 0, 10, 0, 20, 0, 3, name, ...parts, 0, 'ENDBLK', 8, '0'];
/**
 * An $INSUNITS of 4 means millimetres, so the circle of radius 500 is a table 1000 across. The
 * entities section is empty: the blocks are defined but nowhere inserted, and must be offered all
 * the same. Each code and value goes on its own line, and the empty last entry ends the text with
 * a line break.
 */
const PARTS = [
  0, 'SECTION', 2, 'HEADER', 9, '$INSUNITS', 70, 4, 0, 'ENDSEC',
  0, 'SECTION', 2, 'BLOCKS', ...block('Round table', [...circle(500), ...circle(80)]), ...block('Corner', [0, 'LINE', 8, '0', 10, 0, 20, 0, 11, 900, 21, 0, 0, 'LINE', 8, '0', 10, 900, 20, 0, 11, 900, 21, 900]), 0, 'ENDSEC',
  0, 'SECTION', 2, 'ENTITIES', 0, 'ENDSEC', 0, 'EOF', '',
].join('\n');
