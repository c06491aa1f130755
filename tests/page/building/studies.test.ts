/// What a building could be, and what it is made of: masses side by side, ramps, trims, and framing panels.

import { expect, test } from 'vitest';
import { site } from './build';

test('of two masses one counts; it is built with walls and floors', async () => {
  const app = await site();
  const { click, press, page } = app;
  // The void keeps the result of the command from being handed back, so the test goes on without
  // waiting for the command to end.
  const run = (id: string) => page.evaluate((command) => void halvynApp.commands.execute(command), id);
  const spaces = () => page.evaluate(() => [...halvynApp.ST.model!.classOf.values()].filter((cls) => cls === 'IfcSpace').length);
  await run('mass.draw');
  // Two opposite corners make a mass. This one measures 4 × 8 m and keeps the number of floors the
  // tool starts with, which the count of three spaces below confirms.
  for (const [x, y] of [[0, 0], [4000, 8000]]) await click(x, y);
  // The floors are changed while the tool is still active, so the two only hold for the second
  // mass.
  await app.fill('Floors', '2');
  for (const [x, y] of [[6000, 0], [11_000, 8000]]) await click(x, y);
  await press('Escape');
  expect(await spaces()).toBe(3); // a floor each, of the first mass alone

  await run('mass.options');
  // The word boundaries keep a name such as Option 2 from also matching Option 20.
  const row = (name: string) => page.getByRole('row', { name: new RegExp(`\\b${name}\\b`) });
  // The second mass is 5 × 8 = 40 m² on the ground, and with two floors 80 m² in all.
  expect(await row('Option 2').innerText()).toMatch(/2\s+40 m²\s+80 m²/);
  await page.getByRole('radio', { name: 'Let Option 2 count' }).click();
  // The three spaces of the first mass give way to the two of the second, so the options are not
  // added up.
  await expect.poll(spaces).toBe(2);
  await app.look('building-massing');

  await page.getByRole('button', { name: 'Build Option 2 with walls and floors' }).click();
  // Four sides on two floors make 8 walls, and one slab for each floor makes 2.
  await expect.poll(async () => (await app.heights('IfcWall'))[2]).toBe(8);
  await expect.poll(async () => (await app.heights('IfcSlab'))[2]).toBe(2);
  await expect.poll(spaces).toBe(2); // now the rooms of what was built
});

test('a ramp, a skirting round a room, and the cut list of a framed wall', async () => {
  const app = await site();
  const { click, press, pick, fill, page } = app;
  await press('w');
  // The last point is the first one again, which closes the walls round a room of 5 × 4 m. The
  // skirting needs that room.
  for (const [x, y] of [[0, 0], [5000, 0], [5000, 4000], [0, 4000], [0, 0]]) await click(x, y);
  await press('Escape');
  await press('Escape');
  await press('d');
  // The door goes into the middle of the first wall.
  await click(2500, 0);
  await press('Escape');
  await page.evaluate(() => halvynApp.commands.execute('trim.draw'));
  // One click inside the room is enough for the skirting. It comes out as a single covering with
  // its top at 100.
  await click(2500, 2000);
  await press('Escape');
  expect((await app.heights('IfcCovering')).slice(1)).toEqual([100, 1]);

  await pick('Ramp');
  // The rise is typed here instead of being taken from a level, so this choice comes before the
  // field is filled.
  await page.getByRole('combobox', { name: 'Up to', exact: true }).selectOption('fixed');
  await fill('Rise', '300');
  await click(7000, 0);
  await click(7000, 4000);
  await press('Escape');
  const [from, to] = await app.heights('IfcRamp');
  // Infinity and -Infinity are what a minimum and a maximum give when there are no points, so the
  // ramp itself has no shape.
  expect([from, to]).toEqual([Infinity, -Infinity]); // it is drawn by its flights
  await app.look('building-ramp');

  await page.evaluate(() => void halvynApp.commands.execute('panels.open'));
  await page.getByRole('checkbox', { name: 'Wall 1', exact: true }).check();
  // The rows are kept as they are shown, to be held against the saved files. Their cells are
  // parted by tabs.
  const shown = await page.locator('.panel-view tbody tr').allInnerTexts();
  await app.look('building-panels');
  // the desktop would ask where to
  const saved = page.evaluate(() => new Promise<string>((done) => {
    halvynApp.host.download = async (data, name) => (done(String(data)), name);
  }));
  await page.getByRole('button', { name: 'Save cut lists' }).click();
  const text = await saved;
  for (const line of shown) {
    // The second and third cells are skipped here and only have to be filled in the saved line.
    const [mark, , , length, count] = line.split('\t');
    // The table may show a length without the decimal that the file has, so one digit after the
    // point is allowed. The m flag lets a mark match at the start of any line.
    expect(text).toMatch(new RegExp(`^${mark},[^,]+,[^,]+,${length}(\\.\\d)?,${count},`, 'm'));
  }

  const paper = page.evaluate(() => new Promise<string>((done) => {
    // The PDF comes as bytes and is turned into text, with the name in front, so that one pattern
    // checks both. The marks are then looked for as hex: a mark A1 would stand as <4131>.
    halvynApp.host.download = async (data, name) => (done(`${name} ${new TextDecoder().decode(data as Uint8Array)}`), name);
  }));
  await page.getByRole('button', { name: 'Save as PDF' }).click();
  const pdf = await paper;
  expect(pdf).toMatch(/^house cut lists\.pdf %PDF-1\.4\n/);
  // the marks stand in it as bytes
  for (const line of shown) expect(pdf).toContain(`<${[...line.split('\t')[0]].map((sign) => sign.charCodeAt(0).toString(16)).join('')}>`);
});
