/// Walls, doors and windows of other programs' files, as the wall tools read them.

import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { planLoops } from '../../base/loops';
import * as IfcEngine from '../../bim/ifc/engine';
import { readOpenings } from '../../bim/walls/openings/opening-records';
import { outlinesOf } from '../../bim/walls/outlines';
import { staleWallStoreys } from '../../bim/walls/regen';
import { readWalls } from '../../bim/walls/wall-model';
import { ModelWriter } from '../../bim/write/writer';
import { dataFolder, hasData } from './data';

test.skipIf(!hasData)('a house of another program: its walls close its rooms and are left as they are', async () => {
  const api = new IfcEngine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const w = new ModelWriter(IfcEngine, api, api.OpenModel(new Uint8Array(await readFile(`${dataFolder}models/ifc2x3/Ifc2x3_Duplex_Architecture.ifc`))));
  const walls = readWalls(w);
  expect(walls).toHaveLength(57);
  expect(readOpenings(w, null, walls).length).toBeGreaterThan(30);
  expect(staleWallStoreys(w)).toEqual([]);
  const ground = walls.filter(({ storey }) => w.read.str(w.read.a(storey, 'Name')) === 'Level 1');
  // two mirrored homes of three closed rooms each
  const areas = planLoops([...outlinesOf(ground).values()]).rooms.map(({ area }) => Math.round(area / 1e5)).sort((a, b) => a - b);
  expect(areas).toHaveLength(6);
  expect(areas.filter((_, i) => i % 2)).toEqual(areas.filter((_, i) => i % 2 === 0));
});
