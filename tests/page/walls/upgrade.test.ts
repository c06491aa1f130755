/// A file whose walls an older build wrote shows them by the present rules, and is not changed for that. The folder that
/// PAGES names is tested instead of the last build.

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openBuilding } from '../../../bim/building/sample-building';
import { readWalls } from '../../../bim/walls/wall-model';
import { drawWalls } from '../../../bim/walls/wall-ops';
import { guid } from '../../../bim/write/sample-model';
import { draw } from '../plan/draws';

const pages = process.env.PAGES ? { pages: process.env.PAGES } : {};

test('a corner that was written square is mitred when the file opens, without an undo step', async () => {
  const house = await openBuilding([0, 3000]);
  house.editor.modelChange(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: [{ a: [0, 0], b: [4000, 0] }, { a: [4000, 0], b: [4000, 3000] }] }), { label: 'x' });
  const [wall] = readWalls(house.w());
  house.w().run((w) => w.setShape(wall.id, [w.rep('body', 'Body', 'SweptSolid', [w.box(0, -100, 0, wall.len, 100, 2000)])]));
  const folder = await mkdtemp(join(tmpdir(), 'walls-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const file = join(folder, 'old.ifc');
  await writeFile(file, house.editor.api.file(house.editor.mid!).save());

  const { page } = await draw(file, pages);
  await page.waitForFunction((id) => {
    const { kit } = halvynApp.ST.modelUi!;
    const { positions, elems } = halvynApp.ST.model!.batches.find((batch) => [...batch.elems.ids].includes(kit.kb + id))!;
    const run = [...elems.ids].indexOf(kit.kb + id);
    const from = elems.v0[run] * 3;
    const xs = [...positions.slice(from, from + elems.vn[run] * 3)].filter((_, i) => i % 3 === 0);
    // the mitre reaches 100 mm past the corner
    return Math.abs(Math.max(...xs) - Math.min(...xs) - 4.1) < 0.01;
  }, wall.id);
  expect(await page.evaluate(() => [halvynApp.ST.editor!.dirty, halvynApp.ST.editor!.changes.length])).toEqual([false, 0]);
});
