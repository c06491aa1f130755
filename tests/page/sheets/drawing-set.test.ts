/// The sheets of a whole house are made with one click: at one scale, with sections through the stair, and undone in one step.

import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { readDwg } from '../../../formats/dwg/read';
import { readDxfModel } from '../../../formats/dxf/read';
import { draw } from '../plan/draws';
import { given } from './given';

const house = fileURLToPath(new URL('../../../bim/app/sample/sample-house.ifc', import.meta.url));

test('a drawing set is made in one step, with sections and dimensions, and holds each view once', async () => {
  const { page, look, press, idle } = await draw(house);
  await page.getByRole('tab', { name: 'Sheets', exact: true }).click();
  // This is called twice: the first time it makes the sheets, the second time it must find nothing
  // left to do.
  const make = async () => {
    await command(page, 'Drawing set …');
    await page.getByRole('button', { name: 'Make the sheets' }).click();
  };
  await make();
  const sets = page.getByRole('dialog', { name: 'Sheets and sets' });
  // The preview is drawn when the pointer rests on a sheet of the list.
  await sets.getByText('A-302 Section B').hover();
  await sets.locator('.set-preview svg').waitFor();
  await look('drawing-set');

  // as a CAD drawing in both formats, with the same walls
  await sets.getByLabel('Written as').selectOption('cad');
  // Rounding to a thousandth lets numbers written as text in DXF and as binary in DWG be compared
  // as strings: 0.12345 becomes 0.123 in both.
  const corner = ([x, y]: readonly number[]) => `${(Math.round(x * 1000) || 0) / 1000}, ${(Math.round(y * 1000) || 0) / 1000}`;
  const walls: string[][] = [];
  // Each format comes with its reader: DXF is read as text, DWG as bytes. Both give a model of the
  // same form, so one loop can check the two.
  for (const [format, read] of [['dxf', (file: Buffer) => readDxfModel(file.toString())], ['dwg', (file: Buffer) => readDwg(file)]] as const) {
    await sets.getByLabel('Format').selectOption(format);
    const model = read(await given(page, () => sets.getByRole('button', { name: 'Write the set' }).click()));
    await idle();
    // There are thirteen sheets, as listed below, and model space has a layout of its own.
    expect(model.layouts).toHaveLength(14);
    // The name of this block may be written in capitals or not, so case is ignored.
    const space = model.blocks.find(({ name }) => /^\*model_space$/i.test(name))!;
    walls.push(space.entities.flatMap((entity) => (entity.layer === 'Walls' && entity.type === 'LWPOLYLINE' ? entity.vertices.map(({ x, y }) => corner([x, y])) : [])));
  }
  // Not only the corners but also their order must be the same in both files.
  expect(walls[0]).toEqual(walls[1]);
  const corners = await page.evaluate(() => halvynApp.ST.modelUi!.kit.pv.scene.walls.flatMap(({ poly }) => poly));
  // The lowest x and the lowest y of the walls in the plan must meet in a corner that was written,
  // so the drawing is neither moved nor scaled. This needs a house with a wall corner at that
  // place.
  expect(walls[0]).toContain(corner([Math.min(...corners.map(([x]) => x)), Math.min(...corners.map(([, y]) => y))]));
  await sets.getByRole('button', { name: 'Close' }).last().click();
  const now = () => page.evaluate(() => {
    const { sheets, sections } = halvynApp.ST.views!.now;
    // The cover is left out of the scales by slice(1), and the set keeps each scale once, so one
    // scale for all drawings shows as a single 50.
    return { titles: sheets.map(({ number, title }) => `${number} ${title}`), scales: [...new Set(sheets.slice(1).flatMap(({ views }) => views.map(({ ratio }) => ratio)))], sections: sections.length };
  });
  const made = await now();
  expect(made.titles).toEqual([
    'A-000 Cover', 'A-101 Ground floor plan', 'A-102 Upper floor plan', 'A-103 Roof plan', 'A-121 Ground floor ceiling plan', 'A-122 Upper floor ceiling plan',
    'A-201 North elevation', 'A-202 East elevation', 'A-203 South elevation', 'A-204 West elevation', 'A-301 Section A', 'A-302 Section B', 'A-601 Schedules',
  ]);
  expect(made.scales).toEqual([50, 0]); // schedules have none
  expect(made.sections).toBe(2);

  // All the views stand on sheets now, so the second attempt ends with a message and adds nothing.
  await make();
  await page.getByText('Everything chosen stands on a sheet already.').waitFor();
  await page.keyboard.press('Escape');
  // After those three steps the fourth takes back all thirteen sheets together with both sections.
  for (let n = 0; n < 4; n++) await press('Control+z'); // two receipts and the format first
  expect(await now()).toEqual({ titles: [], scales: [], sections: 0 });
});
