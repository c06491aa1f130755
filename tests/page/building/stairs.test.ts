/// A stair drawn from one level to the next: its floor opens, it follows the level, and plans show it as they are set.

import { expect, test } from 'vitest';
import { site } from './build';

// The whole test runs in one site, so the steps lean on each other: the undo counts further down
// hold only while no extra change is made in between.
test('a stair is drawn to the level above, opens its floor and follows it', async () => {
  const { page, pick, click, press, level, heights, look, see, to, fill } = await site();
  await page.evaluate(() => halvynApp.ST.workspace!.reveal('levels'));
  // The stair needs a floor above it to cut, so a rectangle is drawn on the upper level first. It
  // reaches past the stair on all sides, from -1000 to 8000 and from -3000 to 3000.
  await level('Upper floor');
  await pick('Floor sketch');
  await page.getByRole('combobox', { name: 'Draw', exact: true }).selectOption('rect');
  await click(-1000, -3000);
  await click(8000, 3000);
  await press('Escape');
  await press('Escape');
  await level('Ground floor');
  await see({ x0: -1000, y0: -2500, x1: 6000, y1: 2500 });
  await pick('Stair');
  await page.getByRole('combobox', { name: 'Form' }).selectOption('u');
  await click(0, -500);
  await to(2000, -500);
  await look('stair-drawing');
  await click(2000, -500);
  await press('Escape');
  await press('Escape');
  // Openings are counted in the model's own index rather than on screen, so this tells whether the
  // cut is really part of the model.
  const openings = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.writer().index.ofType('IFCOPENINGELEMENT').length);
  // The opening may come a moment after the last click, so the count is polled. The flight heights
  // below are read once and rely on this wait.
  await expect.poll(openings).toBe(1);
  // the last riser leads onto the floor
  expect(await heights('IfcStairFlight')).toEqual([0, 2625, 2]);

  /// What the plan of a level shows of the stair, also when another one is on the page.
  const seen = (name: string) =>
    page.evaluate(async (wanted) => {
      const { kit } = halvynApp.ST.modelUi!;
      // The level is found by its name and not by what is shown, so the plan of either level can
      // be asked for while the other is open.
      const { id } = kit.S.levels.find((each) => each.name === wanted)!;
      // Symbols carry the key of the whole session, which is the model's base plus the number in
      // the file. The first IFCSTAIR will do, as one stair is drawn.
      const stair = (await kit.sceneFor(id)).symbols.find(({ key }) => key === kit.kb + kit.writer().index.ofType('IFCSTAIR')[0]);
      // Without a symbol for the stair this gives undefined, and the comparison fails instead of
      // throwing. The last text is the one with the direction and the number of risers.
      return stair && { dashed: stair.dashed!.length > 0, words: stair.texts!.at(-1)!.text };
    }, name);
  expect(await seen('Ground floor')).toEqual({ dashed: true, words: 'Up 16' });
  expect(await seen('Upper floor')).toEqual({ dashed: false, words: 'Down 16' });
  await level('Upper floor');
  await see({ x0: -1000, y0: -2500, x1: 6000, y1: 2500 });
  await look('stair-from-above');
  await fill('Elevation', '2900');
  // The flights end one riser below the level: at first 15 × 175 = 2625 of 2800. With 2900 and 17
  // risers one is about 170.6, and 16 of them come to 2729.
  await expect.poll(async () => (await heights('IfcStairFlight'))[1]).toBe(2729); // 17 risers
  expect(await seen('Upper floor')).toEqual({ dashed: false, words: 'Down 17' });
  // One undo must bring back both the elevation and the stair that followed it.
  await press('Control+z');
  await expect.poll(async () => (await heights('IfcStairFlight'))[1]).toBe(2625);
  await level('Ground floor');

  await page.evaluate(() => {
    const { kit } = halvynApp.ST.modelUi!;
    halvynApp.select([kit.kb + kit.writer().index.ofType('IFCSTAIR')[0]]);
  });
  const properties = page.locator('.properties');
  await expect.poll(() => properties.textContent()).toContain('16 × 175 mm');
  await properties.getByRole('combobox', { name: 'Form' }).selectOption('straight');
  // The top stays at 2625 because the risers are the same; only the number of flights goes from 2
  // to 1.
  await expect.poll(() => heights('IfcStairFlight')).toEqual([0, 2625, 1]);
  await look('stair-straight');
  await properties.getByRole('combobox', { name: 'Construction' }).selectOption('steel');
  await expect.poll(() => properties.textContent()).toMatch(/Cut list.*Steel\d+/);
  await look('stair-steel');
  // The undos go back in order: first the steel, then the straight form, which gives two flights
  // again. The third takes the stair away, and its opening must go with it.
  await press('Control+z');
  await press('Control+z');
  await expect.poll(async () => (await heights('IfcStairFlight'))[2]).toBe(2);
  await press('Control+z');
  await expect.poll(openings).toBe(0);

  await pick('Railing');
  await click(0, 0);
  await click(3000, 0);
  await click(3000, 2000);
  await press('Enter');
  await press('Escape');
  // The lowest height is left out. What stays is the top at 1000 and the count, so two stretches
  // with a corner still make one railing.
  await expect.poll(async () => (await heights('IfcRailing')).slice(1)).toEqual([1000, 1]);
  await click(1500, 0);
  // The length is 3000 + 2000 = 5000. The dot in the pattern takes whatever sign parts the
  // thousands.
  await expect.poll(() => properties.textContent()).toMatch(/Length5.000 mm/);
  await look('railing');
});
