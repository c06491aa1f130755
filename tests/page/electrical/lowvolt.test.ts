/// The circuits of a model are worked out further, and a breaker that is changed there is changed in the model.

import { expect, test } from 'vitest';
import { showPanel } from '../harness';
import { site } from '../building/build';

// The value goes both ways here: three sockets on circuit 1 are grouped and calculated, a rating
// is changed in the calculation's panel, and the model's own panel must then show it. A fourth
// socket, drawn while the calculation stays open, must reach it without a new start.
test('circuits go to the low-voltage calculation and a changed rating comes back', async () => {
  const app = await site();
  const { page, click, press, tool, see, look } = app;
  await tool('Wall');
  for (const [x, y] of [[0, 0], [5000, 0]] as const) await click(x, y);
  await press('Escape');
  await press('Escape');
  await see({ x0: -1000, y0: -1000, x1: 6000, y1: 5000 });
  await page.getByRole('tab', { name: 'Services', exact: true }).click();
  await tool('Board');
  await click(600, 300);
  await tool('Socket');
  await page.getByRole('textbox', { name: 'Circuit' }).fill('1');
  await page.keyboard.press('Enter');
  for (const x of [1500, 2500, 3500]) await click(x, 200);
  await press('Escape');
  await press('Escape');
  await page.getByRole('button', { name: 'Circuits', exact: true }).first().click();
  const circuits = page.locator('.circuits');
  await circuits.getByRole('button', { name: 'Make circuits from names' }).click();
  await circuits.getByRole('button', { name: 'Fault currents and trip times' }).click();

  const panel = page.locator('[data-lv-panel]');
  await panel.locator('[data-lv-circuit]').first().click();
  const details = panel.locator('[data-lv-details]');
  // The text of the facts runs labels and values together, hence "in0.1 s" without a space. The s
  // flag lets the pattern go on over line breaks.
  await expect.poll(() => details.locator('.lv-facts').textContent()).toMatch(/Smallest fault[\d,]+ A.*Disconnects in0.1 s/s);
  await look('lowvolt');
  await panel.getByText('Limits and rules').click();
  await panel.getByLabel('National rules').selectOption('United Kingdom');
  await expect.poll(() => details.locator('.lv-facts').textContent()).toContain('Capacity27 A');
  const rating = details.getByLabel('Rated current (A)');
  await rating.click();
  // The old rating is selected first, so that 25 replaces it instead of being added to its digits.
  await page.keyboard.press('Control+a');
  await page.keyboard.type('25');
  await page.keyboard.press('Enter');
  await panel.getByRole('button', { name: 'Give to the model' }).click();
  // While nothing has been changed, at(-1) gives undefined and the label is undefined too, so the
  // poll goes on instead of failing.
  const steps = () => page.evaluate(() => halvynApp.ST.editor!.changes.at(-1)?.label);
  await expect.poll(steps).toBe('Circuits');
  // The rating is read back in the panel that works on the model, not in the one that sent it.
  await showPanel(page, 'Circuits');
  await circuits.getByRole('option').first().click();
  await expect.poll(() => circuits.getByLabel('Breaker (A)').inputValue()).toBe('25');

  // what is drawn next is there at once
  await tool('Socket');
  await page.getByRole('textbox', { name: 'Circuit' }).fill('1');
  await page.keyboard.press('Enter');
  await click(4500, 200);
  // Three sockets from before and the one at 4500 make four loads, all in the first circuit
  // because the same name was typed.
  await expect.poll(() => page.evaluate(() => wjLowvolt!.panel!.project().circuits[0].loads.length)).toBe(4);
  // A closed details element hides its content, so each one is opened before the diagram and the
  // tables are scrolled to.
  await page.evaluate(() => document.querySelectorAll('[data-lv-panel] details').forEach((each) => ((each as HTMLDetailsElement).open = true)));
  await page.evaluate(() => halvynApp.ST.workspace!.reveal('addon:lowvolt:lowvolt'));
  await page.locator('[data-lv="diagram"]').scrollIntoViewIfNeeded();
  await look('lowvolt-diagram');
  await page.locator('[data-lv="tables"]').scrollIntoViewIfNeeded();
  await look('lowvolt-tables');
});
