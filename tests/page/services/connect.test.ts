/// An air handler is joined with three diffusers round a beam: one command, one step to undo.

import { expect, test } from 'vitest';
import { site } from '../building/build';

/**
 * Counts the entities of one type in the edited file. It is handed over to run in the page, so the
 * name comes in as an argument and not from the test around it.
 */
const count = (name: string) => halvynApp.ST.editor!.api.file(halvynApp.ST.editor!.mid!).ofType(name).length;

test('picked equipment is joined with ducts round a beam', async () => {
  const { page, pick, click, press, fill, look, see } = await site();
  await see({ x0: -2000, y0: -4000, x1: 12_000, y1: 6000 });
  await page.evaluate(() => halvynApp.commands.execute('beam.draw'));
  // The beam lies across the way at x = 3500, between the air handler at 0 and the diffusers from
  // 6000 on, so every duct has to get past it.
  await click(3500, -4000);
  await click(3500, 6000);
  await press('Escape');
  await press('Escape');
  await page.getByRole('tab', { name: 'Services', exact: true }).first().click();
  await pick('Equipment');
  const kind = page.locator('.plan-options [data-option="kind"] select');
  await kind.selectOption('ahu');
  await fill('Height', '100');
  await click(0, 0);
  await kind.selectOption('diffuser');
  // The air handler stands at 100 and the diffusers hang at 2000, so the ducts have to change
  // height as well.
  await fill('Height', '2000');
  for (const [x, y] of [[6000, 2500], [8000, -2500], [10_500, 1500]]) await click(x, y);
  await press('Escape');
  await page.evaluate(() => {
    const { model } = halvynApp.ST;
    // The classes of the diffusers and of the air handler are matched, and the beam is left out.
    halvynApp.select([...model!.classOf].flatMap(([id, cls]) => (/AirTerminal|Unitary/.test(cls) ? [model!.keyBase + id] : [])));
  });
  // The number of changes is noted first, because drawing the beam and the equipment has already
  // added some.
  const before = await page.evaluate(() => halvynApp.ST.editor!.changes.length);
  await pick('Connect');
  await expect.poll(() => page.evaluate(count, 'IFCRELCONNECTSPORTS')).toBeGreaterThan(8);
  // Exactly one more, however many ducts and fittings were made: the whole command is a single
  // step.
  expect(await page.evaluate(() => halvynApp.ST.editor!.changes.length)).toBe(before + 1);
  await page.evaluate(() => halvynApp.ST.viewer.view('iso'));
  await look('connected');
  await press('Control+z');
  // One undo has to remove all the ducts. None were there before the command, so the count goes
  // back to nothing.
  expect(await page.evaluate(count, 'IFCDUCTSEGMENT')).toBe(0);

  // refrigerant parts in kits
  await press('Delete');
  await pick('Equipment');
  await kind.selectOption('vrf-outdoor');
  await click(0, 0);
  await kind.selectOption('split-cassette');
  for (const [x, y] of [[6000, 2500], [8000, -2500], [10_500, 1500]]) await click(x, y);
  await press('Escape');
  await page.evaluate(() => {
    const { model } = halvynApp.ST;
    // Only the unitary classes are taken now, as the outdoor unit and the cassettes both belong to
    // them.
    halvynApp.select([...model!.classOf].flatMap(([id, cls]) => (/Unitary/.test(cls) ? [model!.keyBase + id] : [])));
  });
  // Counted before the command, so that only the connections it adds are judged.
  const joined = await page.evaluate(count, 'IFCRELCONNECTSPORTS');
  await pick('Connect');
  // At least 17 new connections are needed for the three cassettes, where the ducts above had to
  // pass 8 in all.
  await expect.poll(() => page.evaluate(count, 'IFCRELCONNECTSPORTS')).toBeGreaterThan(joined + 16);
  await look('connected-refrigerant');
});
