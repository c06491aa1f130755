/// The sample house is what the tools make of its plan. After a change of the plan or the tools, write it anew:
/// UPDATE=1 npx vitest run bim/app/sample

import { readFileSync, writeFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { deriveAfter } from '../../building/rederive';
import * as engine from '../../ifc/engine';
import { IfcEditor } from '../../model/editor';
import { IfcModel } from '../../model/ifc-model';
import { addElement } from '../../write/elements';
import { op } from '../../write/operation';
import { buildSampleHouse } from './build-house';

// The counts follow the plan in `build-house.ts`: 6 doors below and 4 above, 6 windows on each
// storey, 5 rooms on each. Whoever changes that plan changes these numbers too.
it('the sample house has rooms on two storeys, doors, windows, a stair and a roof', async () => {
  const bytes = await buildSampleHouse();
  // Written before the checks, so a failing count still leaves the new file behind. The next test
  // reads this file, not the bytes made here.
  if (process.env.UPDATE) writeFileSync(new URL('./sample-house.ifc', import.meta.url), bytes);
  const ifc = await IfcModel.create(engine, undefined, { booleanKernel: false });
  const { types, storeys } = await ifc.load(bytes);
  const count = Object.fromEntries(types.map(({ name, count: n }) => [name, n]));
  expect(storeys.map(({ name }) => name)).toEqual(['Ground floor', 'Upper floor', 'Roof']);
  expect(count).toMatchObject({ IfcSpace: 10, IfcStair: 1, IfcRoof: 1, IfcDoor: 10, IfcWindow: 12 });
});

it('the first change of the sample house leaves all that it says of itself as it was', async () => {
  const bytes = readFileSync(new URL('./sample-house.ifc', import.meta.url));
  const ifc = await IfcModel.create(engine, undefined, { booleanKernel: false });
  const { storeys } = await ifc.load(bytes);
  const editor = new IfcEditor(engine, ifc);
  editor.derive = deriveAfter;
  // One chair is the smallest change that touches something already there: the list of what the
  // storey contains.
  editor.modelChange(op((w) => addElement(w, { className: 'IFCFURNITURE', storey: storeys[0].id, name: 'Chair' })));
  const after = new Set(new TextDecoder().decode(editor.save()).split('\n'));
  // Compares whole entity lines, so a new number or another spelling of a value counts as lost
  // too.
  const lost = bytes.toString().split('\n').filter((line) => line.startsWith('#') && !after.has(line));
  // Cuts the class name out of `#12=CLASS(...)`. Only the containment relation may differ, because
  // it now names the chair as well.
  expect(lost.map((line) => line.split('(')[0].split('=')[1])).toEqual(['IFCRELCONTAINEDINSPATIALSTRUCTURE']);
});
