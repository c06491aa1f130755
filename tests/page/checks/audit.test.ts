/// What a model of another program owes to its stage, and its figures over time.

import { join } from 'node:path';
import { expect, test } from 'vitest';
import { dataFolder, hasData } from '../../corpus/data';
import { start } from '../app/start';

test.skipIf(!hasData)('the audit finds what is missing, and figures are kept with a target', async () => {
  const app = await start({ downloads: true });
  const { page } = app;
  // The wait for the file chooser starts before the click, otherwise the event could be over
  // before anyone listens.
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Open file' }).first().click();
  await (await chooser).setFiles(join(dataFolder, 'models/ifc2x3/Ifc2x3_Duplex_Architecture.ifc'));
  await page.getByRole('region', { name: 'What this file holds' }).getByRole('button', { name: 'Close' }).click();
  await page.getByRole('tab', { name: 'Check', exact: true }).first().click();
  const audit = page.getByRole('button', { name: 'Model audit', exact: true }).first();
  await audit.click();
  // The figures have to stand in the panel before the audit is run.
  await page.getByRole('cell', { name: 'Area of the rooms' }).waitFor();
  await page.getByRole('button', { name: 'Run the audit' }).click();
  await page.getByText(/The audit found \d+ things/).first().waitFor();
  await app.look('audit-problems');

  // what was mended leaves the list by itself, and comes back with an undo
  const told = () => page.evaluate(() => halvynApp.problems.store.list({ source: 'halvyn.audit' }).length);
  // The number of problems is kept so that the undo can be held against it exactly.
  const before = await told();
  await page.evaluate(() => {
    const { model } = halvynApp.models[0];
    // Everything but the rooms is selected, so the rooms, whose target is set later, would outlive
    // the deletion. A key is the model's base plus the number in the file.
    halvynApp.select([...model.classOf].filter(([, cls]) => cls !== 'IfcSpace').map(([id]) => model.keyBase + id));
  });
  await page.keyboard.press('Delete');
  // The audit is not run again by hand here; the list has to shrink because the model changed.
  await expect.poll(told).toBeLessThan(before);
  await page.keyboard.press('Control+z');
  await expect.poll(told).toBe(before);
  await audit.click();
  await page.getByRole('button', { name: 'Keep a snapshot of the figures' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Keep', exact: true }).click();
  await page.getByText('Snapshot kept').first().waitFor();
  // The target is typed with a decimal comma. Once the field is left it must be read as 12.5,
  // which is checked below.
  await page.getByLabel('Target: Rooms', { exact: true }).fill('12,5');
  await page.keyboard.press('Tab');
  // The rooms of this model do not meet the target, so it is marked as missed.
  await page.getByText('missed', { exact: true }).waitFor();
  await expect.poll(() => page.getByLabel('Target: Rooms', { exact: true }).inputValue()).toBe('12.5');
  await app.look('audit');
  // Setting a target is a step of its own: the undo takes it away, and the mark goes with it.
  await page.keyboard.press('Control+z');
  await page.getByText('missed', { exact: true }).waitFor({ state: 'detached' });
});
