/// A level goes, and the details that were drawn while it was shown stay.

import { expect, test } from 'vitest';
import * as engine from '../ifc/engine';
import { newLevel, removeLevel } from './level-changes';
import { readLevels } from '../model/levels';
import { emptyBuilding } from './sample-building';
import { IfcEditor } from '../model/editor';
import type { Operation } from '../write/operation';
import { openIfc, savedText } from '../write/sample-model';
import { ModelWriter } from '../write/writer';
import { addDrafting, readDrafting } from '../annotation/drafting/items';
import { readPlanAnnos, savePlanAnnos } from '../annotation/notes/plan-annos';

// The length unit has no prefix here, so the file keeps metres while the calls below speak in
// millimetres.
test('a level can be removed although details hang on it; undo brings both back', async () => {
  const { api, mid } = await openIfc(emptyBuilding('$'));
  const editor = new IfcEditor(engine, { api, modelID: mid });
  const w = () => new ModelWriter(engine, api, mid);
  const run = <R extends object>(operation: Operation<R>) => editor.modelChange(() => operation({ W: engine, api, mid }));
  run(newLevel({ name: 'Ground', elevation: 0 }));
  run(newLevel({ name: 'Upper', elevation: 3000 }));
  // The details name their level by guid, so the guid is fetched once and used both for drawing
  // and for removing.
  const { guid: level } = readLevels(w()).find(({ name }) => name === 'Upper')!;
  const view = 'drafting:draft-1';
  run(addDrafting({ kind: 'circle', center: [0, 0], radius: 5, view, level }));
  run(savePlanAnnos([{ kind: 'text', text: 'Steel', p: [10, 0], view, level }]));
  // Pairs each detail's guid with the name of the storey it stands on now. Levels are read anew on
  // each call, so the same function serves before the removal, after it and after the undo.
  const drawn = () => [...readDrafting(w()), ...readPlanAnnos(w())].map(({ guid, storey }) => [guid, readLevels(w()).find(({ id }) => id === storey)?.name]);
  const before = [savedText({ api, mid }), drawn()] as const;
  expect(before[1].map(([, name]) => name)).toEqual(['Upper', 'Upper']);

  run(removeLevel(level));
  expect(drawn()).toEqual(before[1].map(([guid]) => [guid, 'Ground']));
  // The pattern finds a containment relation whose list of elements is empty. Rehanging can take
  // the last member out of one, and such a relation must not reach the saved text.
  expect(savedText({ api, mid })).not.toMatch(/IFCRELCONTAINEDINSPATIALSTRUCTURE\([^;]*,\(\),/);
  editor.undo();
  expect(drawn()).toEqual(before[1]);
  // Lines are sorted because undo has to bring back the same lines, not the same order.
  expect(savedText({ api, mid }).split('\n').sort()).toEqual(before[0].split('\n').sort());

  // A view that begins with `plan:` is no drafting view, so this circle is not moved to another
  // storey and the level counts as full.
  run(addDrafting({ kind: 'circle', center: [0, 0], radius: 50, view: `plan:${level}`, level }));
  expect(() => run(removeLevel(level))).toThrow('model.err.level.full'); // what is drawn on its own plan is its own
});
