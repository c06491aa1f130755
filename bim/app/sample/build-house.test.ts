/// The sample house is what the tools make of its plan. After a change of the plan or the tools, write it anew:
/// UPDATE=1 npx vitest run bim/app/sample

import { writeFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import * as engine from '../../ifc/engine';
import { IfcModel } from '../../model/ifc-model';
import { buildSampleHouse } from './build-house';

it('the sample house has rooms on two storeys, doors, windows, a stair and a roof', async () => {
  const bytes = await buildSampleHouse();
  if (process.env.UPDATE) writeFileSync(new URL('./sample-house.ifc', import.meta.url), bytes);
  const ifc = await IfcModel.create(engine, undefined, { booleanKernel: false });
  const { types, storeys } = await ifc.load(bytes);
  const count = Object.fromEntries(types.map(({ name, count: n }) => [name, n]));
  expect(storeys.map(({ name }) => name)).toEqual(['Ground floor', 'Upper floor', 'Roof']);
  expect(count).toMatchObject({ IfcSpace: 10, IfcStair: 1, IfcRoof: 1, IfcDoor: 10, IfcWindow: 12 });
});
