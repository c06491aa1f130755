/*
 * Checks resources first as plain data, with shortages and table reading, and then inside an IFC
 * model. The model test runs in one fixed order, since each step builds on the file the last one
 * left: save a plan, save resources, remove one, undo, save the plan again, undo everything.
 */
import { expect, test } from 'vitest';
import * as IfcEngine from '../ifc/engine';
import { IfcEditor } from '../model/editor';
import { HOUSE, openIfc, savedText } from '../write/sample-model';
import { ModelWriter } from '../write/writer';
import { readPlanIfc } from './plan-ifc';
import { cleanResources, demandOf, readResources, readResourceTable, saveResources, shortages, unlisted } from './resources';
import { newTask, parseNeeds } from './tasks';
import { keepSchedule } from './write-plan';

const task = (name: string, start: number, finish: number, needs: string) => newTask({ name, start, finish, needs: parseNeeds(needs).needs });

test('days on which more is needed than there is', () => {
  const tasks = [task('A', 3, 4, 'Crane:2'), task('B', 4, 6, 'crane|Mason'), task('C', 6, 6, 'Crane'), task('D', 8, 9, 'Crane')];
  // The second crane differs only in case and spaces, so the first entry wins.
  const [crane] = cleanResources([{ name: 'Crane', kind: 'equipment', count: 1 }, { name: ' crane ' }]);
  // Day 4 needs 2 for A and 1 for B, hence 3. Day 5 needs just one crane, which is enough and
  // splits the shortage into two runs.
  expect(shortages(demandOf(tasks, [crane]), tasks)).toEqual([
    { name: 'Crane', from: 3, to: 4, need: 3, count: 1, tasks: ['A', 'B'] },
    { name: 'Crane', from: 6, to: 6, need: 2, count: 1, tasks: ['B', 'C'] },
  ]);
  expect(unlisted(tasks, [crane])).toEqual(['Mason']);
});

test('a table of resources, whoever wrote it', () => {
  // The colon separates name and number in needs, so it is taken out of names. The row without a
  // name is dropped.
  expect(readResourceTable('Name;Kind;Count;Cost\nCrane: large;Equipment;2;450,5\nMason;;;\n;crew;1;')).toEqual([{ name: 'Crane large', kind: 'equipment', count: 2, cost: 450.5 }, { name: 'Mason', kind: 'crew', count: 1, cost: 0 }]);
  expect(readResourceTable('Task,Start\nA,b')).toEqual([]);
});

test.each(['IFC4', 'IFC2X3'] as const)('resources and what tasks need of them stay in the file (%s)', async (schema) => {
  // Doors in IFC2X3 lack the last three attributes, so they are cut from the sample.
  const { api, mid } = await openIfc(schema === 'IFC4' ? HOUSE : HOUSE.replace(/IFCDOOR\((.*?),\.DOOR\.,\.NOTDEFINED\.,\$\)/, 'IFCDOOR($1)'), schema);
  const editor = new IfcEditor(IfcEngine, { api, modelID: mid });
  const w = () => new ModelWriter(null, api, mid);
  const before = savedText({ api, mid });
  const keep = () => editor.modelChange(keepSchedule([{ ...task('Walls', 10, 12, 'Crane:2|Mason:4'), guids: [] }]), { label: 'x' });
  keep();
  const lines = savedText({ api, mid }).split('\n').length;
  editor.modelChange(saveResources([{ name: 'Crane', kind: 'equipment', count: 1, cost: 400 }, { name: 'Mason', kind: 'crew', count: 6, cost: 0 }]), { label: 'x' });
  expect(readResources(w())).toEqual(expect.arrayContaining([{ name: 'Crane', kind: 'equipment', count: 1, cost: 400 }, { name: 'Mason', kind: 'crew', count: 6, cost: 0 }]));
  expect(readPlanIfc(api, mid).tasks).toMatchObject([{ name: 'Walls', needs: [{ name: 'Crane', n: 2 }, { name: 'Mason', n: 4 }] }]);
  // Leaving Crane out of the list must also take it from the needs of Walls.
  editor.modelChange(saveResources([{ name: 'Mason', kind: 'crew', count: 6, cost: 0 }]), { label: 'x' });
  expect(readPlanIfc(api, mid).tasks[0].needs).toEqual([{ name: 'Mason', n: 4 }]);
  // Goes back to the first change, the saved plan without listed resources.
  while (editor.changes.length > 1) editor.undo();
  keep(); // what was there makes way whole
  // Equal line counts show that the second saving replaced the first plan and left no remains of
  // it.
  expect(savedText({ api, mid }).split('\n').length).toBe(lines);
  while (editor.undo());
  expect(savedText({ api, mid })).toBe(before);
});
