/// The first house of another program that somebody opens: what it holds, looked at, cut, searched, coloured and
/// measured, then changed and saved. Everything goes through the mouse and the keys.

import { copyFile, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { command } from '../harness';
import { dataFolder, hasData } from '../../corpus/data';
import { start } from './start';

const duplex = join(dataFolder, 'models/ifc2x3/Ifc2x3_Duplex_Architecture.ifc');

async function opened() {
  const folder = await mkdtemp(join(tmpdir(), 'hour-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const file = join(folder, 'duplex.ifc');
  await copyFile(duplex, file);
  const { page } = await start({ files: [file] });
  await page.getByText('What this file holds').first().waitFor();
  return { page, file };
}

/// Where an element with this in its name is seen in the 3D view, on the page.
const placeOf = (page: Page, name: string) =>
  page.evaluate((part) => {
    const { model, viewer } = halvynApp.ST;
    const key = [...model!.classOf.keys()].map((id) => model!.keyBase + id).find((each) => halvynApp.nameOf(each).includes(part) && viewer.screenOf(each))!;
    const { x, y } = viewer.screenOf(key)!;
    return [x, y] as const;
  }, name);

const picked = (page: Page) => page.evaluate(() => halvynApp.ST.viewer.selection.size);

test.skipIf(!hasData)('it is looked at, cut, searched, coloured and measured', async () => {
  const { page } = await opened();
  await page.getByText('57', { exact: true }).first().waitFor(); // walls
  await page.getByRole('button', { name: 'Close', exact: true }).first().click();

  // turned with the left button, slid with the right one, which opens no menu then
  const from = () => page.evaluate(() => halvynApp.ST.viewer.camera.position.toArray().map((v) => v.toFixed(2)).join());
  const [x, y] = await placeOf(page, 'Live Roof');
  for (const button of ['left', 'right'] as const) {
    const before = await from();
    await page.mouse.move(x, y);
    await page.mouse.down({ button });
    await page.mouse.move(x + 60, y + 20, { steps: 4 });
    await page.mouse.up({ button });
    await expect.poll(from).not.toBe(before);
  }
  expect(await page.getByRole('menu').count()).toBe(0);

  // the roof out of the way, and back again
  await page.mouse.click(...(await placeOf(page, 'Live Roof')), { button: 'right' });
  await page.getByRole('menuitem', { name: /^Hide/ }).click();
  const hidden = () => page.evaluate(() => halvynApp.ST.viewer.allKeys().filter((key) => halvynApp.ST.viewer.vis.isHidden(key)).length);
  await expect.poll(hidden).toBe(1);
  await page.keyboard.press('Shift+A');
  await expect.poll(hidden).toBe(0);

  // cut by a box whose top is typed
  await page.keyboard.press('Shift+X');
  const section = page.getByRole('toolbar', { name: 'Section' });
  await section.getByRole('button', { name: 'Top', exact: true }).click();
  await expect.poll(() => page.evaluate(() => halvynApp.ST.viewer.section !== null)).toBe(true);
  await section.getByRole('button', { name: 'End the section' }).click();
  await expect.poll(() => page.evaluate(() => halvynApp.ST.viewer.section)).toBe(null);

  // all fire-rated doors
  await page.keyboard.press('Control+f');
  await page.getByPlaceholder('Name, type, property or #number').fill('fire-rated doors');
  await page.keyboard.press('Enter');
  await expect.poll(() => picked(page)).toBe(14);

  await page.getByRole('tab', { name: 'Model', exact: true }).first().click();
  await command(page, 'Colour by value');
  await page.getByLabel('Colour by', { exact: true }).selectOption({ label: 'Storey' });
  await page.getByRole('button', { name: /^Level 2\b/ }).first().waitFor();

  // from one corner of the roof to the other
  await command(page, 'Measured area', 'Check');
  await page.mouse.click(...(await placeOf(page, 'Live Roof')));
  await page.getByText(/^Area 1\d\d(\.\d+)? m²/).first().waitFor();
});

test.skipIf(!hasData)('a door gets narrower; undone, done again and saved, the file differs by what hangs on the door', async () => {
  const { page, file } = await opened();
  await page.getByRole('button', { name: 'Close', exact: true }).first().click();
  await page.keyboard.press('Control+f');
  await page.getByPlaceholder('Name, type, property or #number').fill('146678');
  await page.keyboard.press('Enter');
  await expect.poll(() => picked(page)).toBe(1);

  const width = page.getByRole('textbox', { name: 'Width', exact: true }).first();
  const said = () => width.inputValue().then((text) => text.replace(/\D/g, ''));
  await width.fill('1100');
  await width.press('Enter');
  await expect.poll(said).toBe('1100');
  // the keys belong to the model as soon as nothing stands half typed in the field
  await page.keyboard.press('Control+z');
  await expect.poll(said).toBe('1250');
  await page.keyboard.press('Control+y');
  await expect.poll(said).toBe('1100');
  await expect.poll(() => picked(page)).toBe(1);

  await page.keyboard.press('Control+s');
  await page.getByRole('status').filter({ hasText: 'duplex.ifc is saved' }).first().waitFor();
  const lines = async (path: string) => (await readFile(path, 'latin1')).split(/\r?\n/);
  const [before, after] = [await lines(duplex), new Set(await lines(file))];
  const changed = before.filter((line) => !after.has(line));
  expect(changed.length).toBeLessThan(35); // the door, its opening and shape, the relations that named them, the time stamp
  expect(changed.filter((line) => line.includes('IFCWALL') || line.includes('IFCPROPERTY'))).toEqual([]);
});
