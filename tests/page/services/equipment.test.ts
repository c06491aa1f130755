/// Equipment as a person places it: a manifold with twelve outlets, and a pipe that is drawn to its main flow. A run
/// that Escape ends stays, and a new one keeps under a low floor.

import { expect, test } from 'vitest';
import { site } from '../building/build';

const ports = () => {
  const { api, mid } = halvynApp.ST.editor!;
  const file = api.file(mid!);
  return [file.ofType('IFCDISTRIBUTIONPORT').length, file.ofType('IFCRELCONNECTSPORTS').length];
};

test('a manifold is placed, and a pipe joins its main flow', async () => {
  const { page, pick, click, press, look, see } = await site();
  await page.getByRole('tab', { name: 'Services', exact: true }).first().click();
  await pick('Equipment');
  const option = (label: string) => page.locator(`.plan-options [data-option="${label}"] select`);
  await option('kind').selectOption('manifold');
  await option('eq-outlets').selectOption('12');
  await look('equipment-placing');
  await click(4000, 2000);
  await press('Escape');
  expect(await page.evaluate(ports)).toEqual([26, 0]);
  await see({ x0: 1500, y0: 500, x1: 5500, y1: 3000 });

  // its main flow lies at the left end, 60 mm off its back
  await pick('Pipe');
  await click(4000 - (11 * 50 + 160) / 2 - 60, 2060);
  expect(await page.evaluate(() => halvynApp.ST.modelUi!.kit.S.chain.length)).toBe(1);
  await click(2500, 2060);
  await look('equipment-pipe');
  await press('Escape'); // keeps what is drawn
  await press('Escape');
  expect(await page.evaluate(ports)).toEqual([28, 1]);
  await click(4000, 2150);
  await expect.poll(() => page.locator('.properties').textContent()).toContain('12 outlet pairs');
  await look('equipment-picked');
  await page.evaluate(() => halvynApp.ST.viewer.view('iso'));
  await look('equipment-3d');
  await press('Control+z');
  await press('Control+z');
  expect(await page.evaluate(ports)).toEqual([0, 0]);
});
