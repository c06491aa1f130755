/// What is picked is changed where it stands: by its grips, by its sizes, and with doors of the library.

import { expect, test } from 'vitest';
import { draw, emptyHouse } from './draws';

test('walls are moved by typed values, at their grips and at their distances', async () => {
  const app = await draw(await emptyHouse());
  const { click, to, type, press, page } = app;
  // Draws a wall 4 m long upwards from x, 0. The first Escape ends the run and the second puts the
  // tool away, so that later clicks pick walls.
  const wall = async (x: number) => {
    await press('w');
    await click(x, 0);
    await to(x, 2000);
    await type('4 m');
    await press('Escape');
    await press('Escape');
  };
  await wall(0);
  await wall(3000);
  // The x of each wall's start. Rounding can give -0, which toEqual tells apart from 0, so || 0
  // makes it a plain zero.
  const at = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.map(({ a }) => Math.round(a[0]) || 0));
  const [first, second] = await at();

  // the middle grip is pulled a little, and the distance typed
  await click(second, 1200);
  // The wall is 4 m long, so its middle grip is at y 2000. The click before picked the wall at
  // 1200, clear of that grip.
  await to(second, 2000);
  await page.mouse.down();
  await to(second + 150, 2000);
  await to(second + 300, 2000);
  // Typed while the button is still down: the pull of 300 mm gives the direction, and the release
  // takes the typed metre as the distance.
  await page.keyboard.type('1 m');
  await page.mouse.up();
  await expect.poll(at).toEqual([first, second + 1000]);

  // 1.2 m along the lower stretch stands the figure of the gap
  const gap = second + 1000 - first - 200;
  const figure = await page.evaluate(([x, y]) => {
    const { pv } = halvynApp.ST.modelUi!.kit;
    const { left, top } = pv.element.getBoundingClientRect();
    const [sx, sy] = pv.toScreen([x, y]);
    // The figure is drawn above its line, so the pointer goes 8 pixels higher than the line
    // itself.
    return [left + sx, top + sy - 8] as const;
  }, [first + 100 + gap / 2, 1200] as const);
  await page.mouse.move(...figure);
  // whoever adds to the selection means what lies under the figure
  await page.keyboard.down('Control');
  await page.mouse.click(...figure);
  await page.keyboard.up('Control');
  await app.idle();
  // With Control held, the click must not open the box for typing. The same click without it does,
  // and the length typed below goes there.
  expect(await page.locator('.typed-box.on').count()).toBe(0);
  await page.mouse.click(...figure);
  await app.look('plan-distance');
  await type('2500');
  // The typed 2500 is the clear gap, so the axes end up 2500 + 200 apart. The picked wall moves
  // and the other stays.
  await expect.poll(at).toEqual([first, first + 2700]);

  // a right click ends the run, and nothing of its preview stays
  await press('w');
  await click(0, -2000);
  await to(2000, -2000);
  await page.mouse.down({ button: 'right' });
  await page.mouse.up({ button: 'right' });
  // The first right click empties the chain but leaves the wall tool in hand; only the second goes
  // back to select.
  await expect.poll(() => page.evaluate(() => [halvynApp.ST.modelUi!.kit.S.tool, halvynApp.ST.modelUi!.kit.S.chain.length])).toEqual(['wall', 0]);
  await page.mouse.down({ button: 'right' });
  await page.mouse.up({ button: 'right' });
  await expect.poll(() => page.evaluate(() => halvynApp.ST.modelUi!.kit.S.tool)).toBe('select');
});

test('a door of the library stands in a wall, or on its own', async () => {
  const house = await emptyHouse();
  const item = {
    format: 'orvane-library-item', format_version: 1, name: 'Oak door', kind: 'door', category: 'doors', ifc: { class: 'IfcDoor' }, stretch: ['x'],
    plan: { layers: [], entities: [] }, body: { type: 'box', x: 0, y: -60, z: 0, w: 1010, d: 60, h: 2135 }, params: {},
  };
  const app = await draw(house);
  const { click, press, page } = app;
  await app.wall([0, 0], '5 m');
  await press('d');
  // as the library hands it over
  await page.evaluate((given) => halvynApp.ST.modelUi!.placeLibrary({ item: given as never, stretch: ['x'] }), item);
  // The first click falls on the wall and the second 2.5 m away from it, so one door gets a host
  // and the other has none.
  await click(2500, 50);
  await click(2500, 2500);
  await press('Escape');
  const doors = await page.evaluate(() => {
    const { model } = halvynApp.ST;
    const { kit } = halvynApp.ST.modelUi!;
    return [model!.types.find(({ name }) => name === 'IfcDoor')?.count, kit.S.data!.openings.map(({ name, width, library }) => [name, width, library?.name])];
  });
  // The model counts both doors, but only the one in the wall is an opening. Its width is the w of
  // the item's body.
  expect(doors).toEqual([2, [['Oak door', 1010, 'Oak door']]]);
});

test('tools add their own rows to the properties of a wall', async () => {
  const app = await draw(await emptyHouse());
  const { click, page } = app;
  await page.evaluate(() => {
    const kit = halvynApp.ST.modelUi!.extend({
      tools: [],
      wallProps(wall, rows) {
        // The value arrives in millimetres, whatever unit was typed, and is written to the wall's
        // own property set as one commit.
        rows.field('Cladding', rows.lenInput(null, 'clad', (mm) => void kit.commit(() => kit.writer().run((w) => w.upsertPset(wall.id, 'Own', [['Cladding', 'IFCLABEL', String(mm)]])) as never, rows.one())));
      },
    });
  });
  await app.wall([0, 0], '5 m');
  await click(2500, 0);
  const box = page.getByRole('textbox', { name: 'Cladding' });
  await box.fill('-3');
  await box.press('Enter');
  // A negative length is refused: the box goes back to empty. The count of 2 further down, the
  // wall and the 25 cm, shows that no change was recorded for it.
  await expect.poll(() => box.inputValue()).toBe('');
  await box.fill('25 cm');
  await box.press('Enter');
  await expect.poll(() => page.evaluate(() => halvynApp.ST.editor!.changes.length)).toBe(2);
  // the wall stays picked
  await expect.poll(() => page.evaluate(() => halvynApp.ST.modelUi!.wallsPicked().length)).toBe(1);
  await app.look('plan-props');
});

test('corners are typed as places, steps and directions, before the pointer moves too', async () => {
  const { press, type, page } = await draw(await emptyHouse());
  await press('w');
  // A place, a step from the last corner, and a length with an angle in degrees: 500, 1000, then
  // 3000 to the right gives 3500, 1000, then 2000 upwards gives 3500, 3000.
  for (const corner of ['500;1000', '@3000,0', '2000<90']) await type(corner);
  expect(await page.evaluate(() => halvynApp.ST.modelUi!.kit.S.chain.map((p) => p.map(Math.round)))).toEqual([[500, 1000], [3500, 1000], [3500, 3000]]);
});

test('a wall that a view hides leaves its plan, with its door', async () => {
  const { click, press, page, wall } = await draw(await emptyHouse());
  await wall([0, 0], '5 m');
  await press('d');
  await click(2500, 0);
  await press('Escape');
  const drawn = () => page.evaluate(() => [halvynApp.ST.modelUi!.kit.pv.scene.walls.length, halvynApp.ST.modelUi!.kit.pv.scene.symbols.length]);
  await expect.poll(drawn).toEqual([1, 1]);
  // Picks the wall well away from the door at 2500, so that the wall is what gets hidden. The
  // door's symbol must go with it.
  await click(600, 0);
  await page.evaluate(() => halvynApp.commands.execute('view.hidehere'));
  await expect.poll(drawn).toEqual([0, 0]);
  await press('Control+z');
  await expect.poll(drawn).toEqual([1, 1]);
});
