/// What shows on the screen and what goes onto paper: annotations only, and rooms in colours.

import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { command, showPanel } from '../harness';
import { draw } from '../plan/draws';

const house = fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url));

test('a print of a view with annotations only has all of it or what shows; an elevation is picked by a box; rooms are coloured by area; sizes are typed in 3D', async () => {
  const { page, press, idle } = await draw(house);
  await command(page, 'Annotations only', 'Annotate');
  await page.locator('.anno-only').waitFor();
  // Prints once with the given answer and returns the text on the page. It waits until a drawing
  // is there and no page is still being made, then cancels, so that it can run again.
  const printed = async (answer: string) => {
    await command(page, 'Print this view …', 'Sheets');
    await page.getByRole('button', { name: answer }).click();
    const dialog = page.getByRole('dialog', { name: /^Print / });
    await page.waitForFunction(() => document.querySelector('.print-page svg') && !document.querySelector('.print-page.waits'));
    const text = await dialog.locator('.print-page').textContent();
    await dialog.getByRole('button', { name: 'Cancel' }).click();
    return text;
  };
  // The room's name comes from the model and not from an annotation, so it tells the two answers
  // apart.
  expect(await printed('Print as shown')).not.toContain('Kitchen');
  expect(await printed('Print the whole view')).toContain('Kitchen');

  await page.evaluate(() => halvynApp.ST.openViews!.openByKey('elevation:south'));
  await idle();
  // The corners of the drawing, widened by 300 mm on each side so that the box takes in
  // everything, and then turned into pixels of the page.
  const corners = await page.evaluate(() => {
    const { canvas, view } = halvynApp.ST.drawing!;
    const { left, top } = canvas!.element.getBoundingClientRect();
    const { x0, y0, x1, y1 } = view!.bounds!;
    return [[x0 - 300, y0 - 300], [x1 + 300, y1 + 300]].map(([x, y]) => canvas!.toScreen([x, y])).map(([x, y]) => [left + x, top + y]);
  });
  await page.mouse.move(corners[0][0], corners[0][1]);
  await page.mouse.down();
  await page.mouse.move(corners[1][0], corners[1][1], { steps: 5 });
  await page.mouse.up();
  // No exact number, as that depends on the sample; more than ten shows that the box picked and
  // not a single click.
  await expect.poll(() => page.evaluate(() => halvynApp.ST.viewer.selection.size)).toBeGreaterThan(10);
  await press('Escape');

  await showPanel(page, 'Colours');
  const by = page.getByLabel('Colour by');
  // Options in a closed list are never visible, so the test waits only for the group to exist.
  await page.locator('.colors optgroup[label="Rooms"]').waitFor({ state: 'attached' });
  await by.selectOption('room:p:Qto_SpaceBaseQuantities.NetFloorArea');
  await page.getByRole('list', { name: 'Colours' }).getByText(/m² – /).first().waitFor();
  // Colouring by a property of rooms has to switch the rooms on, as they could not be seen
  // otherwise. Choosing the storeys must switch them off again.
  expect(await page.evaluate(() => halvynApp.ST.viewer.spacesOn)).toBe(true);
  await by.selectOption('storey');
  await page.getByRole('list', { name: 'Colours' }).getByText('Upper floor').waitFor();
  expect(await page.evaluate(() => halvynApp.ST.viewer.spacesOn)).toBe(false);
  await by.selectOption('');

  // the size of a door is typed over it in the 3D view
  await page.evaluate(() => {
    halvynApp.stage.show('3d');
    const { S, kb } = halvynApp.ST.modelUi!.kit;
    // The viewer knows elements by a key, which is the model's base plus the id. The door must be
    // 1000 wide, because the button below is found by that size.
    halvynApp.select([kb + S.data!.openings.find(({ kind, width }) => kind === 'door' && width === 1000)!.id]);
  });
  await page.getByRole('button', { name: 'Change 1000 mm' }).click();
  await page.keyboard.type('1100');
  await page.keyboard.press('Enter');
  // The button is named after the current size, so its new name shows that the edit has gone
  // through before the data is read.
  await page.getByRole('button', { name: 'Change 1100 mm' }).waitFor();
  expect(await page.evaluate(() => halvynApp.ST.modelUi!.kit.S.data!.openings.some(({ width }) => width === 1100))).toBe(true);
});
