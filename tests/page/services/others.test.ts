/// Pipes of another program: a plan shows those that hang above its cut, they can be picked there, and a new pipe goes on
/// from an open end though the file names no port at it.

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { PIPES } from '../../../bim/services/fixture';
import { ifcText } from '../../../bim/write/sample-model';
import { command } from '../harness';
import { draw } from '../plan/draws';

const count = () => {
  const { api, mid } = halvynApp.ST.editor!;
  const file = api.file(mid!);
  return ['IFCDISTRIBUTIONPORT', 'IFCRELCONNECTSPORTS', 'IFCPIPESEGMENT'].map((name) => file.ofType(name).length);
};

test('a pipe goes on from one of another program', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'pipes-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const file = join(folder, 'pipes.ifc');
  await writeFile(file, ifcText(PIPES, 'IFC4'));
  const { page, look, click, press } = await draw(file);
  await page.evaluate(() => {
    halvynApp.ST.modelUi!.kit.pv.fit({ x0: -500, y0: -2500, x1: 7000, y1: 2500 });
  });
  await click(4500, 0);
  await expect.poll(() => page.locator('.properties').textContent()).toContain('Pipe 50');
  await press('Escape');
  await page.getByRole('tab', { name: 'Services', exact: true }).first().click();
  await command(page, 'Pipe');
  await click(3000, 0);
  await click(3000, -1500);
  await press('Escape');
  await press('Escape');
  // a bend leads out of its end: both of its ends got a port, the bend and the two new pieces two each
  expect(await page.evaluate(count)).toEqual([9, 3, 5]);
  await look('pipes-of-others');
});
