/// The rules of a place, loaded as a pack, tested as one draws. The place is an invented one.

import { join } from 'node:path';
import { expect, test } from 'vitest';
import { command } from '../harness';
import { dataFolder, hasData } from '../../corpus/data';
import { start } from '../app/start';

/**
 * Tests a model against an invented pack of rules and follows the findings everywhere they show:
 * the list, the problem store, the selection, the schedules, the PDF report and the stairs dialog.
 * The riser rule serves as the probe, since the model breaks it exactly twice. Its count must fall
 * to zero and return to two as the rule is switched off for the project and undone, and as the
 * add-on is switched off and on. Taking the pack out clears the findings before another one is
 * installed from a library service that the test plays itself.
 */
const PACK = {
  id: 'atlantis-2026', name: 'Building code of Atlantis', edition: '2026', version: 1, jurisdiction: { country: 'XX', name: 'Atlantis' }, authority: 'Council of Tides',
  rules: {
    'stair.riser.max': { label: 'Riser', op: '<=', unit: 'mm', value: 150, clause: '4.2' },
    'door.width.min': { label: 'Door, clear', op: '>=', unit: 'mm', value: 750, clause: '7.1' },
    'fire.travel.route.max': { label: 'Way out', op: '<=', unit: 'mm', value: 35000, clause: '9.3' },
    'elec.outlet.min': { label: 'Outlets', op: '>=', unit: 'count', value: 2 },
  },
};

test.skipIf(!hasData)('a pack tests the model, stays with the project when asked, and takes its findings along when it goes', async () => {
  const app = await start({ downloads: true });
  const { page } = app;
  const choose = async (button: string, file: string | { name: string; mimeType: string; buffer: Buffer }) => {
    const chooser = page.waitForEvent('filechooser');
    await page.getByRole('button', { name: button }).filter({ visible: true }).first().click();
    await (await chooser).setFiles(file);
  };
  await choose('Open file', join(dataFolder, 'models/ifc2x3/Ifc2x3_Duplex_Architecture.ifc'));
  await page.getByRole('region', { name: 'What this file holds' }).getByRole('button', { name: 'Close' }).click();
  await command(page, 'Regulations', 'Check');
  await choose('Load a pack of rules', { name: 'atlantis.json', mimeType: '', buffer: Buffer.from(JSON.stringify(PACK)) });
  // These locators are looked up afresh at each use, so the same two names serve before and after
  // the list is redrawn.
  const fails = page.getByRole('list', { name: 'Regulations', exact: true }).getByRole('listitem');
  const riser = fails.filter({ hasText: 'Riser' });
  await expect.poll(() => riser.count()).toBe(2);
  // Counts one code alone, so the other three rules of the pack can fail or pass without changing
  // the number.
  const problems = () => page.evaluate(() => halvynApp.problems.store.list({ source: 'halvyn.regs' }).filter(({ code }) => code === 'stair.riser.max').length);
  await expect.poll(problems).toBe(2);
  // Pressing a finding selects the part it is about: one finding, one element.
  await riser.first().getByRole('button').first().click();
  await expect.poll(() => page.evaluate(() => halvynApp.ST.viewer.selection.size)).toBe(1);
  await app.look('regulations');
  // Tells whether the kit offers a schedule under the key "regs", which has to come and go with
  // the rules.
  const schedule = () => page.evaluate(() => Object.keys(halvynApp.ST.modelUi!.kit.schedules()).includes('regs'));
  await expect.poll(schedule).toBe(true);

  // for this project alone one rule is off
  await page.getByRole('button', { name: 'This project' }).click();
  // The heading counts the rules of the pack: riser, door, way out and outlets make four.
  await page.getByText('4 rules').click();
  await page.getByRole('checkbox', { name: /^Riser/ }).uncheck();
  await expect.poll(() => riser.count()).toBe(0);
  await app.look('regulations-project');
  // Switching a rule off is a step like any other in the history, so one undo brings both findings
  // back.
  await page.getByRole('button', { name: 'Undo' }).first().click();
  await expect.poll(() => riser.count()).toBe(2);

  const saved = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Report as PDF' }).click();
  // The name of the report is the model's file name without its ending, followed by
  // "regulations.pdf".
  expect((await saved).suggestedFilename()).toBe('Ifc2x3_Duplex_Architecture regulations.pdf');

  // the list of stairs
  await page.getByRole('button', { name: 'Check the stairs' }).filter({ visible: true }).first().click();
  const dialog = page.getByRole('dialog');
  // The dialog reaches the same verdict by its own table: two rows fail, as many as the list had
  // findings for the riser.
  await expect.poll(() => dialog.getByRole('row').filter({ hasText: '✗ fails' }).count()).toBe(2);
  await dialog.getByRole('button', { name: 'Close' }).click();

  // all of it goes with the add-on, and comes back with it
  const toggle = async () => {
    await page.getByRole('button', { name: 'Settings', exact: true }).first().click();
    await dialog.getByRole('tab', { name: 'Add-ons' }).click();
    // The switch keeps this name whether it is on or off, so the same steps serve both ways.
    await dialog.getByRole('switch', { name: 'Switch on Building regulations' }).click();
    await page.keyboard.press('Escape');
  };
  await toggle();
  await expect.poll(problems).toBe(0);
  // Read once without polling, so the schedule has to be gone by the time the findings are.
  expect(await schedule()).toBe(false);
  // The pack isn't loaded again here; the two findings return because it was kept while the add-on
  // was off.
  await toggle();
  await expect.poll(problems).toBe(2);

  await page.getByRole('checkbox', { name: /Building code of Atlantis/ }).uncheck();
  await expect.poll(problems).toBe(0);
  await expect.poll(schedule).toBe(false);

  // packs of a country come from the library service, which is played here
  const document = JSON.stringify({ ...PACK, id: 'xx-homes', name: 'Homes of Atlantis' });
  // One handler plays both answers. An address that ends in "/XX" gets the list of the country's
  // packs, and any other address under the library gets the pack itself.
  await page.route('**/api/v1/library/**', (route) => route.fulfill({ contentType: 'application/json', body: route.request().url().endsWith('/XX') ? JSON.stringify({ name: 'Atlantis', packs: [{ pack_id: 'xx-homes', uuid: 'u1', version: 1 }] }) : document }));
  await page.getByText('Packs by country', { exact: true }).click();
  // Typed in small letters, while the handler compares with capitals, so the code has to be turned
  // into capitals before it is sent.
  await page.getByLabel('Country, two letters').fill('xx');
  await page.getByRole('button', { name: 'Install', exact: true }).click();
  await page.getByText('Homes of Atlantis').first().waitFor();
  await app.look('regulations-library');
  await page.getByRole('button', { name: 'Remove Atlantis', exact: true }).click();
  // Removing the country must take its pack out of the page as well, and so the test waits for the
  // name to vanish.
  await page.getByText('Homes of Atlantis').first().waitFor({ state: 'detached' });
});
