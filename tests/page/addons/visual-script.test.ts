/// The node graph in the running application: its example, another number, other wires.

import { expect, test } from 'vitest';
import { command } from '../harness';
import { site } from '../building/build';

// Each run replaces what the last one drew, so the counts of walls, openings and rooms stay the
// same while the sizes change. The parts build on each other: the wires and numbers of one are the
// start of the next.
test('a room follows the slider of its graph, and other wires make other rooms', async () => {
  const { page, press } = await site();
  const built = () => page.evaluate(() => {
    const { S, pv } = halvynApp.ST.modelUi!.kit;
    const { walls, openings } = S.data!;
    // Measures along x for 0 and y for 1, from the start points of the walls. In a closed room
    // each corner is the start of a wall, so this gives the full width or depth.
    const size = (i: 0 | 1) => Math.round(Math.max(...walls.map(({ a }) => a[i])) - Math.min(...walls.map(({ a }) => a[i])));
    // Without walls the sizes would be infinite, so an empty list stands for no room.
    return walls.length ? [walls.length, openings.length, pv.scene.rooms.length, size(0), size(1)] : [];
  });
  const steps = () => page.evaluate(() => halvynApp.ST.editor!.changes.map(({ label }) => label));
  await command(page, 'Node graph', 'Add-ons');
  const graph = page.getByRole('group', { name: 'Canvas' });
  await graph.getByRole('button', { name: 'Open the example' }).click();
  const run = page.getByRole('button', { name: 'Run', exact: true });
  const status = page.getByRole('status').filter({ hasText: /drawn|failed|lead back|press/ });
  await expect.poll(() => page.getByRole('checkbox', { name: 'Replace the last run' }).isChecked()).toBe(true);
  await run.click();
  await status.filter({ hasText: '6 nodes ran, 6 elements drawn.' }).waitFor();
  expect(await built()).toEqual([4, 1, 1, 5000, 4000]);

  await graph.getByRole('slider').focus();
  // Ten presses take the width from 5000 to 6000, which is 100 for each.
  for (let i = 0; i < 10; i++) await page.keyboard.press('ArrowRight');
  await run.click();
  await expect.poll(built).toEqual([4, 1, 1, 6000, 4000]);
  // Each run is a step of its own, even though the second replaced the first one's room.
  await expect.poll(steps).toEqual(['Node graph', 'Node graph']);

  // what an undo brings back does not stay beside the next run's
  await press('Control+z');
  // The undo brings back the elements of the first run. The next run has to recognise them as its
  // own, or there would be eight walls.
  await expect.poll(built).toEqual([4, 1, 1, 5000, 4000]);
  await run.click();
  await expect.poll(built).toEqual([4, 1, 1, 6000, 4000]);

  // the slider's wire goes to the depth instead
  const port = (name: string) => graph.getByRole('button', { name, exact: true });
  await port('Rectangle: Width').dragTo(port('Rectangle: Depth'));
  await run.click();
  // The depth now follows the slider at 6000, and the width, left without a wire, is 5000.
  await expect.poll(built).toEqual([4, 1, 1, 5000, 6000]);

  // a wire back is refused, one let go over nothing is off, and what needed it says so
  await port('Walls: Walls').dragTo(port('Rectangle: Corner'));
  await status.filter({ hasText: 'would lead back' }).waitFor();
  // Letting go over an empty part of the canvas takes the wire off.
  await port('Walls: Points').dragTo(graph, { targetPosition: { x: 20, y: 20 } });
  await run.click();
  await status.filter({ hasText: '3 nodes failed.' }).waitFor();
  // The failed run has also cleared away the room of the run before.
  expect(await built()).toEqual([]);
  // Pressed on a node, so it brings back the wire in the graph and not a step of the model.
  await graph.getByRole('region', { name: 'Walls' }).press('Control+z');
  await run.click();
  await expect.poll(built).toEqual([4, 1, 1, 5000, 6000]);

  // by the keyboard alone
  await page.getByRole('group', { name: 'Nodes' }).getByRole('button', { name: 'Number' }).press('Enter');
  const number = graph.getByRole('textbox', { name: 'Number: Value' });
  await number.fill('3500');
  // Enter on an output and then on an input joins them, as dragging does.
  await port('Number: Value').press('Enter');
  await port('Rectangle: Width').press('Enter');
  await run.click();
  await expect.poll(built).toEqual([4, 1, 1, 3500, 6000]);

  // a roof and columns follow, too, and make way for those of the next run
  const nodes = page.getByRole('group', { name: 'Nodes' });
  for (const name of ['Roof', 'Columns']) await nodes.getByRole('button', { name, exact: true }).press('Enter');
  for (const [from, to] of [['Walls: Walls', 'Roof: Walls'], ['Rectangle: Points', 'Columns: Points']]) {
    await port(from).press('Enter');
    await port(to).press('Enter');
  }
  const others = () => page.evaluate(() => [...halvynApp.cur()!.model.classOf.values()].filter((name) => /Roof|Column/.test(name)).sort());
  // The first width is the current one, so that run only adds the roof and the columns; the second
  // has to replace them.
  for (const width of ['3500', '4500']) {
    await number.fill(width);
    await run.click();
    await expect.poll(built).toEqual([4, 1, 1, Number(width), 6000]);
    // One column for each corner of the rectangle. Had the first run's elements stayed, there
    // would be eight columns and two roofs.
    await expect.poll(others).toEqual([...Array<string>(4).fill('IfcColumn'), 'IfcRoof']);
  }
});
