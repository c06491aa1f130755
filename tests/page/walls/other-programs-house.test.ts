/// An architect goes on working in the house of another program: its rooms follow their walls, get parted and renamed,
/// and it gets a roof although curtain walls close it.

import { join } from 'node:path';
import { expect, test } from 'vitest';
import { dataFolder, hasData } from '../../corpus/data';
import { draw } from '../plan/draws';

const pages = process.env.PAGES ? { pages: process.env.PAGES } : {};

test.skipIf(!hasData)('rooms follow their walls, and a roof goes over all of them', async () => {
  const { page, click, drag, press, tool, to, type, said } = await draw(join(dataFolder, 'models/ifc4/Ifc4_SampleHouse.ifc'), pages);
  const start = ['Bedroom 15.42 m²', 'Entrance hall 8.69 m²', 'Living room 51.99 m²'];
  const shows = (rooms: readonly string[]) => expect.poll(async () => (await said()).plan).toEqual(rooms);
  await shows(start);
  const receipt = page.getByRole('region', { name: 'What this file holds' });
  await receipt.waitFor(); // by itself
  await press('Escape');
  await receipt.waitFor({ state: 'hidden' });

  await click(1620, 1800);
  await drag([1620, 1800], [1120, 1800]);
  // what one room loses the others get, wherever the pointer snapped to
  const sizes = async () => (await said()).plan.map((label) => Number(/([\d.]+) m²/.exec(label)?.[1]));
  await expect.poll(async () => (await sizes())[2]).toBeLessThan(51);
  const sum = (list: readonly number[]) => list.reduce((total, size) => total + size, 0);
  expect(sum(await sizes())).toBeCloseTo(15.42 + 8.69 + 51.99, 0);

  // a partition 2 mm short of the wall that it goes to
  await press('Escape');
  await press('w');
  await click(2900, 946);
  await to(2900, 3000);
  await type('3461');
  await press('Escape');
  await press('Escape');
  await expect.poll(async () => (await said()).plan.length).toBe(4);

  await click(2100, 1700);
  const name = page.getByRole('textbox', { name: 'Name', exact: true }).first();
  await name.fill('Study');
  await name.press('Enter');
  await expect.poll(async () => (await said()).plan.join()).toContain('Study');

  await press('Escape');
  await tool('Roof');
  await click(-4000, 2500);
  expect(await page.evaluate(() => halvynApp.ST.modelUi!.kit.writer().index.ofType('IFCROOF').length)).toBe(2);
  await press('Escape');
  await press('Escape');

  for (let i = 0; i < 4; i++) await press('Control+z');
  await shows(start);
  expect(await page.evaluate(() => halvynApp.cur()!.editor.dirty)).toBe(false);
});
