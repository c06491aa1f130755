/// A bathroom on two pipes: its fixtures are picked together with the drain, then with the cold water, and joined.

import { expect, test } from 'vitest';
import { site } from '../building/build';

test('fixtures are joined to the drain and the cold water that they are picked with', async () => {
  const { page, click, press, pick, fill, look, see, tool } = await site();
  await tool('Wall');
  // The last point is the first one again, which closes the room of 3000 by 2500.
  for (const [x, y] of [[0, 0], [3000, 0], [3000, 2500], [0, 2500], [0, 0]] as const) await click(x, y);
  await press('Escape');
  await press('Escape');
  await see({ x0: -500, y0: -500, x1: 3500, y1: 3000 });
  await pick('Library');
  for (const [name, x, y] of [['Toilet', 700, 2300], ['Washbasin', 1700, 2300], ['Bathtub', 2600, 1000]] as const) {
    await page.locator('.library').getByRole('button', { name, exact: true }).first().click();
    await click(x, y);
    await press('Escape');
  }
  await page.getByRole('tab', { name: 'Services', exact: true }).first().click();
  // The cold water runs at 2500, over the fixtures, and the drain at −400, under the floor. Both
  // lines cross the room from x = 300 to 2700, at different y.
  for (const [system, height, y] of [['cw', '2500', 2200], ['san', '-400', 1500]] as const) {
    await pick('Pipe');
    await page.locator('.plan-options [data-option="system"] select').selectOption(system);
    // Only the drain has its slope set to nothing, so that it stays flat at the height given.
    if (system === 'san') await fill('Slope', '0');
    await fill('Height', height);
    await click(300, y);
    await click(2700, y);
    await press('Enter');
    await press('Escape');
  }
  // The two mains are gathered before anything is joined. Later the model also holds the pipes
  // that Connect draws, and these must not be taken for mains.
  const mains = await page.evaluate(() => [...halvynApp.ST.model!.classOf].flatMap(([id, cls]) => (cls === 'IfcPipeSegment' ? [id] : [])));
  // Turned round, so that the main that comes last in the model, the drain, is joined first.
  for (const main of mains.reverse()) {
    await page.evaluate((pipe) => {
      const { classOf, keyBase } = halvynApp.ST.model!;
      // One main and all three fixtures are selected together. The other main is left out, so the
      // pipe that is picked decides which system the fixtures are joined to.
      halvynApp.select([pipe, ...[...classOf].flatMap(([id, cls]) => (cls === 'IfcSanitaryTerminal' ? [id] : []))].map((id) => keyBase + id));
    }, main);
    await pick('Connect');
    // One run for each of the three fixtures.
    await page.getByText('3 runs drawn.').first().waitFor();
    // The message is cleared, or the next round would find the text of this one and go on before
    // its own runs are drawn.
    await page.evaluate(() => halvynApp.status(''));
  }
  await look('bathroom');
  // two connections of each fixture, the tees in the mains, and what lies between
  expect(await page.evaluate(() => halvynApp.ST.editor!.api.file(halvynApp.ST.editor!.mid!).ofType('IFCRELCONNECTSPORTS').length)).toBeGreaterThan(20);
});
