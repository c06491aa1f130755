/*
 * Raises a wall of a sample house by 500 mm and compares its stated base quantities before and
 * after, so that figures already in the file must follow the new geometry.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { IfcAPI } from '../../bim/ifc/api';
import * as W from '../../bim/ifc/engine';
import { readWalls } from '../../bim/walls/wall-model';
import { changeWall } from '../../bim/walls/wall-ops';
import { quantity } from '../../bim/write/quantities';
import { ModelWriter } from '../../bim/write/writer';
import { dataFolder, hasData } from './data';

it.skipIf(!hasData)('what another program says of a wall’s size is true again after a change', async () => {
  const api = await new IfcAPI().Init({ booleanKernel: false });
  const mid = api.OpenModel(new Uint8Array(readFileSync(join(dataFolder, 'models', 'ifc4/Ifc4_SampleHouse.ifc'))));
  const writer = () => new ModelWriter(W, api, mid);
  // Names and kinds are paired by position: `Height` is read as a length, `GrossVolume` as a
  // volume, `GrossSideArea` as an area.
  const said = (id: number) => ['Height', 'GrossVolume', 'GrossSideArea'].map((name, at) => quantity(writer(), id, 'BaseQuantities', name, (['length', 'volume', 'area'] as const)[at]));
  // A curved or shaped wall would not grow by a plain slab, and an unstated quantity would leave
  // nothing to compare.
  const wall = readWalls(writer()).find(({ id, bulge, shape }) => !bulge && !shape && said(id).every((value) => value !== undefined))!;
  const before = said(wall.id);
  changeWall(wall.guid, { height: wall.height + 500 })({ W, api, mid });
  const [height, volume, side] = said(wall.id);
  expect(height).toBeCloseTo(wall.height + 500, 0);
  expect(side! - before[2]!).toBeGreaterThan(0);
  // Half the added slab is enough: a wall 4000 long and 200 thick must gain over 200,000,000 mm³
  // of its 400,000,000.
  expect(volume! - before[1]!).toBeGreaterThan(0.5 * wall.len * wall.t * 500);
});
