/// A room is wired as a person does it: a board, sockets, a light with its switch; then a wall moves, and the schedule's
/// rows pick what they list.

import { expect, test } from 'vitest';
import { site } from '../building/build';

test('sockets go with their wall, a switch knows its light, and a row of the schedule picks its devices', async () => {
  const app = await site();
  const { page, click, to, press, tool, see, look, status } = app;
  await tool('Wall');
  // The fifth click repeats the first point and closes a room of 5 by 4 metres.
  for (const [x, y] of [[0, 0], [5000, 0], [5000, 4000], [0, 4000], [0, 0]] as const) await click(x, y);
  await press('Escape');
  await press('Escape');
  await see({ x0: -1000, y0: -1000, x1: 6000, y1: 5000 });
  await page.getByRole('tab', { name: 'Services', exact: true }).click();
  // One text for each schedule row, with columns taken by position. Empty circuit or control
  // columns leave blanks at the end, which `trim` removes, so the board reads just `P1
  // Distribution board`.
  const devices = () =>
    page.evaluate(() => {
      const { rows = [] } = halvynApp.ST.modelUi!.kit.schedules().devices ?? {};
      return rows.map(([tag, kind, , circuit, , , controls]) => [tag, kind, circuit, controls].join(' ').trim());
    });
  // The first outline point of each symbol that has both an outline and an id. The comparison
  // after the move goes by position in this list.
  const places = () =>
    page.evaluate(() => {
      const { kit } = halvynApp.ST.modelUi!;
      return kit.pv.scene.symbols.flatMap(({ poly, guid }) => (poly && guid ? [[Math.round(poly[0][0]), Math.round(poly[0][1])]] : []));
    });

  await tool('Board');
  await click(600, 300);
  await tool('Socket');
  await to(2500, 2000);
  // The middle of the room is 2000 mm from the nearest wall, so the socket is refused. The light,
  // placed at the same point further down, needs no wall.
  await click(2500, 2000);
  expect(await status()).toContain('no wall near enough');
  // The circuit is entered once, with the socket tool; the light and the switch carry it in the
  // schedule too.
  await page.getByRole('textbox', { name: 'Circuit' }).fill('1');
  await page.keyboard.press('Enter');
  for (const x of [1500, 2500, 3500]) await click(x, 200);
  await to(4400, 250);
  await look('electrical-placing');
  await tool('Light');
  await click(2500, 2000);
  await tool('Switch');
  await click(4700, 1000);
  await press('Escape');
  await tool('Link lights');
  // The switch comes first, then the light it controls, which gives `L1` at the end of the
  // switch's row.
  await click(4850, 1000);
  await click(2500, 2000);
  await press('Escape');
  await press('Escape');
  expect(await devices()).toEqual(['P1 Distribution board', 'S1 Socket 1', 'S2 Socket 1', 'S3 Socket 1', 'L1 Ceiling light 1', 'W1 Switch 1 L1']);
  await look('electrical-room');

  const before = await places();
  await click(3000, 0);
  // The drag has to start on the wall, so the middle is worked out from the selected wall's own
  // ends.
  const middle = await page.evaluate(() => {
    const { kit } = halvynApp.ST.modelUi!;
    const { a, b } = kit.wallsHere.find(({ id }) => kit.selectedKeys().includes(kit.kb + id))!;
    return [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2] as [number, number];
  });
  await app.drag(middle, [middle[0], middle[1] - 800]);
  await press('Escape');
  const after = await places();
  const moved = after[1][1] - before[1][1];
  expect(moved).toBeLessThan(-300);
  // The board and the three sockets sit on the dragged wall and must move by exactly the same
  // amount, read from the first socket. The light and the switch on another wall stay: 0.
  expect(after.map(([, y], i) => y - before[i][1])).toEqual([moved, moved, moved, moved, 0, 0]);
  await look('electrical-moved');

  await page.getByRole('button', { name: 'Circuits', exact: true }).first().click();
  const panel = page.locator('.circuits');
  await panel.getByRole('button', { name: 'Make circuits from names' }).click();
  await panel.getByRole('option').first().click();
  await expect.poll(() => panel.getByRole('combobox', { name: 'Cable' }).inputValue()).toBe('2.5');
  await look('electrical-circuits');

  await page.evaluate(() => halvynApp.commands.execute('model.schedules'));
  await page.getByLabel('Schedule', { exact: true }).selectOption('panels');
  await press('Escape');
  await page.getByRole('button', { name: 'P1-1', exact: true }).click();
  const picked = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.selectedKeys().length);
  // Three sockets, the light and the switch make 5. The board feeds the circuit but is not picked
  // with it.
  await expect.poll(picked).toBe(5);
  await look('electrical-schedule');
});
