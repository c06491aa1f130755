/// Wednesday: water, heating and electricity go into the house, a beam is checked, the clashes are settled, and a
/// colleague joins and draws along.

import { expect, test } from 'vitest';
import { command, newPerson } from '../harness';
import { drawIn } from '../plan/draws';
import { startInMetres } from './start';

test('services, a beam, clashes and a colleague', async () => {
  const opened = await startInMetres({ path: '?sample=house' });
  const { page } = opened;
  const app = await drawIn(opened);
  const { click, press, tool } = app;
  const leave = async () => {
    await press('Escape');
    await press('Escape');
  };

  await command(page, 'Pipe', 'Services');
  await click(2000, 6000);
  await click(8500, 6000);
  await leave();
  await tool('Equipment');
  await page.getByRole('combobox', { name: 'Kind' }).selectOption({ label: 'Manifold' });
  await click(5400, 7200);
  await leave();
  await tool('Floor heating');
  await click(2500, 3000);
  await press('Enter');
  await page.getByText(/loops? laid/).first().waitFor();
  await leave();

  await tool('Board');
  await click(5200, 5000);
  await leave();
  await tool('Socket');
  for (const [x, y] of [[500, 5000], [500, 3000]] as const) await click(x, y);
  await leave();
  await click(500, 5000);
  // Control adds the second socket to the selection. Without it the click would replace the first,
  // and the circuit would not report 2 devices.
  await page.keyboard.down('Control');
  await click(500, 3000);
  await page.keyboard.up('Control');
  await tool('Circuits');
  await page.getByRole('button', { name: 'New circuit' }).click();
  await page.getByText(/A, .* voltage drop, 2 devices/).waitFor();

  // a carport of steel in front of the house
  await command(page, 'Column', 'Structure');
  await page.getByRole('combobox', { name: 'Section' }).selectOption({ label: 'Steel' });
  for (const x of [1000, 5000]) await click(x, -4500);
  await leave();
  await tool('Beam');
  await page.getByRole('combobox', { name: 'Section' }).selectOption({ label: 'Steel' });
  // The beam goes between the same two points as the columns, so that its ends meet them and the
  // three form one frame.
  for (const x of [1000, 5000]) await click(x, -4500);
  await leave();
  await tool('Analysis');
  const panel = page.locator('.frame-analysis');
  await panel.getByLabel('Size', { exact: true }).click();
  await press('Control+a');
  await page.keyboard.type('5');
  await panel.getByRole('button', { name: 'Add load' }).click();
  await panel.getByRole('button', { name: 'Analyse' }).click();
  // One row for each member: two columns and the beam. The check after it asks that none of them
  // is marked as over its limit.
  await expect.poll(() => panel.locator('.frame-results tbody tr').count()).toBe(3);
  await expect.poll(() => panel.locator('.frame-results .over').count()).toBe(0);

  await command(page, 'Clashes', 'Check');
  const find = page.getByRole('button', { name: 'Find clashes' });
  await find.click();
  // The first digit must not be 0, so a message about 0 clashes does not satisfy the wait.
  await page.getByText(/^[1-9]\d* clash/).first().waitFor();
  await page.getByRole('button', { name: 'Find fixes' }).click();
  await page.getByRole('button', { name: 'Accept the best' }).click();
  await page.getByRole('button', { name: /^Apply/ }).click();
  await page.getByText(/fix(es)? applied/).first().waitFor();
  // The search is run again because only a new run can show that the clashes are gone; at least
  // one must now count as resolved.
  await find.click();
  await page.getByText(/\b[1-9]\d* resolved/).first().waitFor();

  await page.getByRole('button', { name: 'Share', exact: true }).first().click();
  await page.getByLabel('Your name').click();
  await page.keyboard.type('Anna');
  await page.getByRole('button', { name: 'Share the model' }).click();
  const link = await page.getByLabel('Invite link').inputValue();
  // The guest gets a context of his own, with separate storage, so that he joins as another person
  // and not as a second tab of the host.
  const context = await newPerson([1024, 700]);
  const guest = await context.newPage();
  // Errors in the guest's page go into the same list as those of the host, so neither side can
  // fail unnoticed.
  guest.on('pageerror', (error) => opened.errors.push(String(error.stack)));
  await guest.goto(link);
  await guest.getByLabel('Your name').click();
  await guest.keyboard.type('Ben');
  await guest.keyboard.press('Enter');
  const ben = await drawIn({ ...opened, page: guest, context });
  // Counted in the host's page although the guest draws, so one wall more proves that it came
  // across. It arrives with some delay, hence the poll at the end.
  const walls = () => page.evaluate(() => halvynApp.ST.modelUi!.kit.wallsHere.length);
  const before = await walls();
  await ben.press('w');
  await ben.click(2000, 5000);
  await ben.click(4000, 5000);
  await expect.poll(walls).toBe(before + 1);
});
