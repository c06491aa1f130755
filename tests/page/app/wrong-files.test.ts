/// Files that are no whole model: each time the person hears what is the matter.

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { newBuilding, stackLevels } from '../../../bim/write/new-building';
import { start } from './start';

const whole = newBuilding({ name: 'Mill', levels: stackLevels(2, 3000, (at) => `Level ${at}`) });

test.each([
  ['survey.dwg', 'AC1032 and a drawing', 'could not be read as a drawing', 0],
  ['photo.png', 'no model', 'holds no building model', 0],
  ['cut.ifc', whole.slice(0, whole.indexOf('ENDSEC;', whole.indexOf('DATA;'))), 'ends too early', 1],
])('%s', async (name, text, said, open) => {
  const folder = await mkdtemp(join(tmpdir(), 'wrong-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  await writeFile(join(folder, name), text);
  const { page } = await start({ files: [join(folder, name)] });
  await page.getByRole('status').filter({ hasText: said }).first().waitFor();
  expect(await page.evaluate(() => halvynApp.models.length)).toBe(open);
  // a file that would only fail again isn't offered again
  if (!open) await expect.poll(() => page.getByRole('button', { name }).count()).toBe(0);
});
