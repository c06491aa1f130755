/// A house drawn by hand. Plan, 3D view and room schedule must agree at each step.

import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openApp } from '../harness';
import { draw, drawIn, emptyHouse, type Said } from './draws';

/**
 * If PAGES is unset, openApp gets no pages option at all, so its own default holds.
 */
const { PAGES } = process.env;

/**
 * Compares the two room lists and hands one back, so a test can go on to check its length or
 * content. Both come sorted from said(), so the order of drawing doesn't matter.
 */
const rooms = ({ plan, schedule }: Said) => {
  expect(schedule).toEqual(plan);
  return plan;
};

test('a room by typed lengths, a door that moves to another wall, a wall deleted, undone', async () => {
  const app = await draw(await emptyHouse());
  const { click, to, type, press, drag, said } = app;
  await press('w');
  await click(0, 0);
  // The pointer gives only the direction, here 30 mm off the straight line, and the typed text
  // gives the length. After 5, 4 and 5 m the run stands near 0, 4000, and the click at 20, 20
  // closes it on its first corner.
  await to(3000, 30);
  await type('5 m');
  await to(5030, 2000);
  await type('4 m');
  await to(2000, 4030);
  await type('5 m');
  await click(20, 20);
  await press('Escape');
  const closed = await said();
  expect(closed.walls).toBe(4);
  expect(closed.solid).toBe(4);
  expect(rooms(closed)).toHaveLength(1);

  await press('d');
  await click(2500, 60);
  await press('Escape');
  await click(2500, 100);
  // Four walls and the door make 5, as said() leaves rooms out of solid.
  expect(await said()).toMatchObject({ openings: ['D1'], solid: 5 });
  await drag([2500, 100], [4900, 2000]);
  // Gives the place in wallsHere of the first wall that holds an opening. The door starts in wall
  // 0, the lower one, and the drag ends on the right wall, drawn second, so 1 is expected.
  const host = () => app.page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.findIndex((wall) => halvynApp.ST.modelUi!.kit.openingsIn(wall).length));
  expect(await host()).toBe(1);
  expect(rooms(await said())).toEqual(closed.plan);
  await app.look('plan-room');

  // Lets go of the door first, so that Delete takes the wall picked next and not the door. The
  // place at 100, 3200 lies on the left wall, which closed the room.
  await press('Escape');
  await click(100, 3200);
  await press('Delete');
  const open = await said();
  expect(open).toMatchObject({ walls: 3, openings: ['D1'], solid: 4 });
  expect(rooms(open)).toEqual([]);
  await press('Control+z');
  expect(await said()).toMatchObject({ walls: 4, solid: 5, plan: closed.plan });
  expect(rooms(await said())).toEqual(closed.plan);
});

test('a house from nothing gets an upper floor, is undone to the start, done again, saved and opened the same', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'house-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  // The folder must be in localStorage before the page's own scripts run, hence an init script and
  // not a later evaluate.
  const start = await openApp({ ...(PAGES && { pages: PAGES }), prepare: (to) => to.addInitScript((at) => localStorage.setItem('orvane.folders', JSON.stringify([at])), folder) });
  await start.page.getByRole('button', { name: 'New building' }).click();
  await start.page.getByLabel('Name', { exact: true }).fill('Lindenhof');
  await start.page.getByLabel('Lengths in').selectOption({ label: 'Millimetres' });
  await start.page.getByRole('button', { name: 'Create' }).click();

  const app = await drawIn(start);
  const { click, to, type, press, tool, said, page } = app;
  await press('w');
  await click(0, 0);
  await to(4000, 40);
  await type('9 m');
  await to(9040, 3000);
  await type('6500 mm');
  await to(4000, 6540);
  await type('9 m');
  await click(20, 20);
  // partitions from wall to wall
  await click(5000, 200);
  await click(5000, 6300);
  // Ends this run but keeps the wall tool, so the next click starts the second partition instead
  // of joining it to the first.
  await press('Escape');
  await click(5100, 3200);
  await click(8800, 3200);
  await press('Escape');
  await press('Escape');
  await press('d');
  await click(2500, 60);
  await click(5060, 1600);
  await click(5060, 4800);
  await press('n');
  await click(2500, 6440);
  await click(8940, 1500);
  await click(8940, 4800);
  await press('Escape');
  await tool('Floor');
  await click(2000, 3000);
  await press('Escape');

  const house = await said();
  // Four outer walls, two partitions, three doors, three windows and one floor make 13.
  expect(house).toMatchObject({ walls: 6, above: 0, openings: ['D1', 'D2', 'D3', 'W1', 'W2', 'W3'], solid: 13 });
  expect(rooms(house)).toHaveLength(3);
  await to(2500, 2500);
  await app.look('plan-house');

  await press('Control+a');
  // With void, evaluate doesn't wait for what the command returns, so the test can go on to answer
  // the dialog.
  await page.evaluate(() => void halvynApp.commands.execute('edit.copy-levels'));
  await page.getByRole('dialog').getByRole('button', { name: 'Copy' }).click();
  await expect.poll(said).toMatchObject({ walls: 6, above: 6, solid: 26 });
  // The schedule now lists the rooms of both storeys, 3 + 3, while the plan shows those of one.
  // That is why rooms() isn't used from here on.
  await expect.poll(async () => (await said()).schedule.length).toBe(6);
  await press('Escape');
  const two = await said();
  await app.look('plan-two-floors');
  // in a plan, all means its storey
  await press('Control+a');
  expect(await page.evaluate(() => halvynApp.ST.viewer.selection.size)).toBe(13);
  await press('Escape');

  // Counted once before the first undo, so both loops run equally often.
  const steps = await page.evaluate(() => halvynApp.ST.editor!.changes.length);
  for (let i = 0; i < steps; i++) await press('Control+z');
  expect(await said()).toEqual({ walls: 0, above: 0, openings: [], plan: [], schedule: [], solid: 0 });
  for (let i = 0; i < steps; i++) await press('Control+y');
  await expect.poll(said).toEqual(two);

  await page.keyboard.press('Control+s');
  await page.getByRole('dialog').getByRole('textbox', { name: 'Name' }).press('Enter');
  const file = join(folder, 'Lindenhof.ifc');
  // Until the file exists, reading it fails. The catch turns that into an empty text, and the poll
  // tries again.
  await expect.poll(() => readFile(file, 'latin1').catch(() => '')).toContain('IFCWALL(');
  const again = await draw(file);
  await expect.poll(() => again.said()).toEqual(two);
});
