/// Nobody is kept out: no serious barrier on the start screen, in the workspace, its palettes and its dialogs, in both
/// colour spaces, and the way from the start screen into the model goes by keyboard alone.

import axe from 'axe-core';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { start } from './start';

/// Gathers what is a serious barrier for somebody.
async function barriers(page: Page) {
  // Holds one line for each fault, "place: rule (count): html". It lives outside check, so the
  // checks of a whole test share it.
  const found = new Set<string>();
  // Running axe's source leaves a global axe in this document. A reload or navigation would lose
  // it, so whoever uses check has to stay on the same page.
  await page.evaluate(axe.source);
  const check = async (where: string) => {
    const faults = await page.evaluate(async () => {
      const { violations } = await (globalThis as unknown as { axe: typeof axe }).axe.run();
      // Lesser impacts, minor and moderate, are dropped here and don't fail the test.
      const serious = violations.filter(({ impact }) => impact === 'serious' || impact === 'critical');
      return serious.map(({ id, nodes }) => `${id} (${nodes.length}): ${nodes[0].html.slice(0, 160)}`);
    });
    // The place is put in front, so endsWith compares the fault without it: once "start screen: x
    // (2): <a>" is known, "x (2): <a>" in the workspace is not added again. Another count or
    // another first node makes it a new fault.
    for (const fault of faults) if (![...found].some((known) => known.endsWith(fault))) found.add(`${where}: ${fault}`);
  };
  return { found, check };
}

const dialogs = ['app.settings', 'file.new', 'project.info', 'project.office', 'project.record', 'wall.types', 'types.elements', 'section.priorities', 'sheet.new', 'sheet.pens', 'view.print'];

test.each(['paper', 'model'] as const)('there is no serious barrier in %s', async (space) => {
  const { page } = await start({ space });
  await page.getByText('Sample house', { exact: true }).waitFor();
  const { found, check } = await barriers(page);
  await check('start screen');
  await page.getByText('Sample house', { exact: true }).click();
  await page.getByRole('application', { name: 'Plan' }).waitFor();
  await check('workspace');

  // the ribbon's tabs, with a wall selected, then with the wall tool in hand
  await page.evaluate(() => {
    const { model } = halvynApp.ST;
    const [wall] = [...model!.classOf].find(([, cls]) => cls === 'IfcWall')!;
    // A selection takes keys, not the model's own ids: the key is the model's keyBase plus the id.
    halvynApp.select([model!.keyBase + wall]);
  });
  for (const tab of await page.getByRole('tablist', { name: 'Ribbon' }).getByRole('tab').all()) {
    await tab.click();
    await check(await tab.innerText());
  }
  await page.keyboard.press('Escape');
  await page.keyboard.press('w');
  await check('wall tool');
  await page.keyboard.press('Escape');

  for (const palette of await page.locator('[data-ws-tab]').all()) {
    // The click is sent from within the page, so it needs no tab that is in view or uncovered.
    await palette.evaluate((tab) => (tab as HTMLElement).click());
    await check(`palette ${await palette.textContent()}`);
  }

  for (const command of dialogs) {
    // With void the page returns nothing to wait for. A command that asks something may stay
    // pending until its dialog is answered, and awaiting it would block the check.
    await page.evaluate((id) => void halvynApp.commands.execute(id), command);
    await page.locator('dialog[open]').first().waitFor();
    await check(command);
    await page.keyboard.press('Escape');
    // Without this wait the next round could find the old dialog still open and check that one
    // under the new name.
    await page.locator('dialog[open]').first().waitFor({ state: 'hidden' });
  }
  expect([...found]).toEqual([]);
});

test('the sample house opens by keyboard alone', async () => {
  const { page } = await start();
  const sample = page.getByText('Sample house', { exact: true });
  await sample.waitFor();
  const focused = () => page.evaluate(() => document.activeElement?.textContent?.trim());
  // Twenty steps at most. If focus doesn't reach the entry by then, Enter goes elsewhere and the
  // wait for the plan fails.
  for (let n = 0; n < 20 && (await focused()) !== 'Sample house'; n++) await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await page.getByRole('application', { name: 'Plan' }).waitFor();
});
