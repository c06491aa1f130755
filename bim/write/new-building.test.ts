/*
 * Writes the text of a new building, opens it with the engine and reads it back through the model
 * writer and the readers of levels and sheets, so that the written text and the readers must
 * agree. The engine starts without its boolean kernel, as nothing here cuts solids. The last cases
 * open no model: they hand lists of levels straight to the check and compare the key it gives.
 */
import { expect, it } from 'vitest';
import * as engine from '../ifc/engine';
import { readLevels } from '../model/levels';
import { ModelWriter } from './writer';
import { readSheets } from '../views/records/sheets';
import { firstSheet, sheetSpec } from './first-sheet';
import { levelsProblem, newBuilding, stackLevels } from './new-building';

it('a new building opens with its levels where they belong', async () => {
  // The quarter millimetre shows that fractions survive writing and reading: the third level
  // stands at 2 * 2800.25 = 5600.5.
  const text = newBuilding({ name: "Müller's house", levels: stackLevels(3, 2800.25, (at) => `Level ${at}`) });
  const api = new engine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const mid = api.OpenModel(new TextEncoder().encode(text));
  expect(api.file(mid).errors).toEqual([]);
  const w = new ModelWriter(engine, api, mid);
  expect(w.unitMm).toBe(1);
  expect(readLevels(w).map(({ name, elevation, height }) => [name, elevation, height])).toEqual([
    ['Level 0', 0, 2800.25],
    ['Level 1', 2800.25, 2800.25],
    ['Level 2', 5600.5, 2800.25],
  ]);
  const [project] = api.file(mid).ofType('IFCPROJECT');
  expect(api.file(mid).attr(project, 'Name')).toBe("Müller's house");
  // each line as its class asks for it
  const { schema } = api.file(mid);
  // One value too many or too few would shift the attributes behind it, so the count is compared
  // for every line.
  for (const id of api.file(mid).ids()) expect(api.file(mid).params(id), `#${id}`).toHaveLength(schema.entity(api.file(mid).type(id)!)!.attrs.length);
});

it('the first sheet shows the lowest plan in the middle of its paper', async () => {
  const levels = stackLevels(2, 3000, (at) => `Level ${at}`);
  const sheet = sheetSpec({ sheet: { ...firstSheet({ metric: true }), title: 'Plan of {level}' } }, { titleOf: String, levelName: 'Level 0' });
  const api = new engine.IfcAPI();
  await api.Init({ booleanKernel: false });
  const w = new ModelWriter(engine, api, api.OpenModel(new TextEncoder().encode(newBuilding({ name: 'House', levels, sheet }))));
  // The sheet's view names its level by GlobalId, which is made anew for each building, so the
  // expected one is read from the model.
  const [{ guid }] = readLevels(w);
  expect(readSheets(w)).toEqual([{ id: 'sheet-1', number: 'A-101', title: 'Plan of Level 0', paper: 'a3', titleBlock: 'strip', fields: {}, views: [{ kind: 'plan', ref: guid, x: 210, y: 162.5, ratio: 100 }] }]);
});

// The bad values lie just past their limits: 201 levels against 200, 9 mm against 10, 1,000,001 mm
// below zero against 1,000,000.
it.each([
  [[], 'new.err.levels'],
  [stackLevels(201, 3000, String), 'new.err.levels'],
  [stackLevels(2, 9, String), 'new.err.height'],
  [[{ name: '', elevation: -1_000_001, height: 3000 }], 'new.err.elevation'],
  [stackLevels(3, 3000, String), ''],
])('levels %# give %s', (levels, problem) => {
  expect(levelsProblem(levels)).toBe(problem);
});
