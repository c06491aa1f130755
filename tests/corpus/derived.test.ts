/// The first edit in another program's file: what it didn't touch stays as it came.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { deriveAfter } from '../../bim/building/rederive';
import { readLevels } from '../../bim/model/levels';
import * as IfcEngine from '../../bim/ifc/engine';
import { IfcEditor } from '../../bim/model/editor';
import { readWalls } from '../../bim/walls/wall-model';
import { changeWall, drawWalls } from '../../bim/walls/wall-ops';
import { ModelWriter } from '../../bim/write/writer';
import { dataFolder, hasData } from './data';

test.skipIf(!hasData)('only the walls of an edit get records of their joins', async () => {
  const api = new IfcEngine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const mid = api.OpenModel(new Uint8Array(readFileSync(join(dataFolder, 'models/ifc2x3/Ifc2x3_Duplex_Architecture.ifc'))));
  const editor = new IfcEditor(IfcEngine, { api, modelID: mid });
  // Sets what the editor derives after a change; the join records counted below depend on it.
  editor.derive = deriveAfter;
  const file = api.file(mid);
  const joins = () => file.ofType('IFCRELCONNECTSPATHELEMENTS').length;
  const w = new ModelWriter(IfcEngine, api, mid);
  const before = joins();
  const level = readLevels(w)[1];
  // Taken before any edit: the id serves for the removal, the guid for finding the wall again
  // after the undo.
  const wall = readWalls(w, level.id)[3];

  editor.modelChange(drawWalls({ storey: level.guid, segs: [{ a: [20_000, 0], b: [24_000, 0] }], typeKey: 'generic-200', height: 2700 }));
  // Drawing a wall must not make the existing walls of the house get join records.
  expect(joins()).toBe(before);
  const lines = file.ids().length;
  editor.removeElements([wall.id]);
  // Fewer lines than before shows that the removal, with all that is derived after it, takes away
  // more than it adds.
  expect(file.ids().length).toBeLessThan(lines);
  editor.undo();
  editor.modelChange(changeWall(wall.guid, { height: 2500 }));
  // Counts the records gained over the whole run. More than none shows that the changed wall got
  // its joins; fewer than ten shows that the rest of the house was left alone.
  const met = joins() - before;
  expect(met).toBeGreaterThan(0);
  expect(met).toBeLessThan(10);
});
