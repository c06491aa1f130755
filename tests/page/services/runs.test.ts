/// Pipes drawn in the sample house as a person does: a run with two bends, a second one that ends on it, another
/// diameter in the properties, undo, and the file saved and opened again.

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { command, openApp } from '../harness';
import { draw, drawIn, type Drawing } from '../plan/draws';

/// The file as it would be saved, without its time.
const text = ({ page }: Drawing) =>
  page.evaluate(() => new TextDecoder().decode(halvynApp.ST.ifc!.api.file(halvynApp.ST.ifc!.mid).save()).replace(/\d{4}-\d\d-\d\dT[\d:]+/, ''));
/**
 * Splitting gives one piece more than there are matches. The equals sign and the bracket hold the
 * name at both ends, so a longer class name such as IFCPIPESEGMENTTYPE is not counted.
 */
const count = (file: string, cls: string) => file.split(`=${cls}(`).length - 1;
const counts = (file: string) => ['IFCELEMENTASSEMBLY', 'IFCPIPESEGMENT', 'IFCPIPEFITTING', 'IFCDISTRIBUTIONSYSTEM', 'IFCRELCONNECTSPORTS'].map((cls) => count(file, cls));

test('a pipe with two bends and another one that ends on it', async () => {
  const app = await drawIn(await openApp({ path: '?sample=house' }));
  const { page, click, press, look } = app;
  // This is the state to which undo has to lead back, character for character. It can be compared
  // because text leaves out the time of saving.
  const before = await text(app);
  const steps = () => page.evaluate(() => halvynApp.ST.editor!.changes.length);
  await command(page, 'Pipe', 'Services');
  // Four points make three straight pieces, with bends at (5000, 1500) and (5000, 4500). Enter
  // then keeps the whole run as one change.
  for (const [x, y] of [[1500, 1500], [5000, 1500], [5000, 4500], [9000, 4500]]) await click(x, y);
  await press('Enter');
  expect(await steps()).toBe(1);
  await look('pipe-drawing');
  await click(3000, 4000);
  // The point lies on the first piece, between x 1500 and 5000. Meeting a pipe ends the run, so
  // the second change is there before Escape is pressed.
  await click(3000, 1500);
  expect(await steps()).toBe(2);
  await press('Escape');
  await press('Escape');
  // Two runs give two assemblies. The second run cuts a piece of the first in two, so there are 3
  // + 1 + 1 = 5 pieces. Two bends and a tee make 3 fittings, with 2 + 2 + 3 = 7 connections, all
  // in one system.
  expect(counts(await text(app))).toEqual([2, 5, 3, 1, 7]);

  await click(4000, 1500);
  const properties = page.locator('.properties');
  await expect.poll(() => properties.getByRole('combobox', { name: 'Size' }).count()).toBe(1);
  await look('pipe-picked');
  await properties.getByRole('combobox', { name: 'Size' }).selectOption('2');
  await expect.poll(async () => (await text(app)).includes(`IFCCIRCLEHOLLOWPROFILEDEF(.AREA.,'2"'`)).toBe(true);
  // The change of size has to be fully taken in before the view is fitted and parts are isolated.
  await app.idle();
  await page.evaluate(() => {
    halvynApp.ST.modelUi!.kit.pv.fit({ x0: 2200, y0: 1000, x1: 5600, y1: 5000 });
    const { viewer, model } = halvynApp.ST;
    // The viewer's keys are the ids of the model moved up by keyBase, so that is added before
    // anything is isolated.
    viewer.vis.isolate([...model!.classOf].flatMap(([id, cls]) => (cls.startsWith('IfcPipe') ? [model!.keyBase + id] : [])));
    viewer.view('iso');
  });
  await look('pipe-bigger');
  await page.evaluate(() => halvynApp.ST.viewer.vis.showAll());

  const file = await text(app);

  // Three changes are taken back: the size and the two runs.
  for (let left = 3; left; left--) await press('Control+z');
  expect(await text(app)).toBe(before);

  const folder = await mkdtemp(join(tmpdir(), 'runs-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  await writeFile(join(folder, 'saved.ifc'), file);
  const again = await draw(join(folder, 'saved.ifc'));
  expect(counts(await text(again))).toEqual(counts(file));
  await again.click(4000, 1500);
  // This page has just opened the saved file, so the size must come from there and not from the
  // session that set it.
  await expect.poll(() => again.page.locator('.properties').getByRole('combobox', { name: 'Size' }).inputValue()).toBe('2');

  // the clash panel finds the pipe where it goes through walls
  await again.page.getByRole('tab', { name: 'Check', exact: true }).first().click();
  await command(again.page, 'Clashes');
  await again.page.getByRole('button', { name: 'Find clashes' }).click();
  await expect.poll(() => again.page.getByRole('list', { name: 'Clashes', exact: true }).getByRole('listitem').count()).toBeGreaterThan(0);
  await again.look('pipe-clashes');
});
