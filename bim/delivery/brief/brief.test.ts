/*
 * Checks how a typed room list becomes a brief, how drawn rooms are set against it, and how the
 * brief is kept in an IFC model. The first tests work on plain values. The last one loads a small
 * sample house and needs its steps in order: read with nothing saved, save, read back, damage the
 * stored text, then try to save again.
 */
import { expect, test } from 'vitest';
import * as IfcEngine from '../../ifc/engine';
import { IfcEditor } from '../../model/editor';
import { IfcModel } from '../../model/ifc-model';
import { op } from '../../write/operation';
import { HOUSE, ifcText } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { answer, briefProblems, EMPTY, parseRooms, readBrief, saveBrief } from './brief';

test('room lists are read as people write them', () => {
  // A comma splits only before a number, so "Meeting room, small, 2, 18 m2" keeps its first comma
  // in the name. "Bad" fails because a count of 2.5 is no whole number, "Hall" because it has no
  // area.
  const { rooms, skipped } = parseRooms('Office, 12.5\nMeeting room, small, 2, 18 m2\nKitchen; 14 sqm\nStore; 12,5\n# all of it\n\nBad; 2.5; 3\nHall\nBedroom\t3\t14,2');
  expect(rooms).toEqual([
    { name: 'Office', count: 1, area: 12.5 },
    { name: 'Meeting room, small', count: 2, area: 18 },
    { name: 'Kitchen', count: 1, area: 14 },
    { name: 'Store', count: 1, area: 12.5 },
    { name: 'Bedroom', count: 3, area: 14.2 },
  ]);
  expect(skipped).toEqual(['Bad; 2.5; 3', 'Hall']);
});

test('drawn rooms answer the lines of their name or kind', () => {
  const rooms = [{ name: 'Bedrooms', count: 2, area: 14 }, { name: 'Bedroom 3', count: 1, area: 10 }, { name: 'Kitchen', count: 1, area: 15 }, { name: 'Sauna', count: 1, area: 6 }];
  const drawn = [['Bedroom 1', 14], ['Bedroom 2', 13.5], ['Bedroom 3', 12], ['Kitchen', 12], ['Hall', 8]].map(([name, area], id) => ({ id, name: String(name), area: Number(area) }));
  // With 5 per cent allowed, 27.5 of 28 m² is met, 12 of 10 is over and 12 of 15 is short.
  const { rows, others } = answer({ rooms, tolerance: 5 }, drawn);
  expect(rows.map(({ status, drawn: own }) => [status, own.length])).toEqual([['met', 2], ['over', 1], ['short', 1], ['notdrawn', 0]]);
  expect(others.map(({ name }) => name)).toEqual(['Hall']);
});

test('rooms that are too few or too small are told', () => {
  const brief = { ...EMPTY, rooms: parseRooms('Office, 2, 12\nHall, 20').rooms };
  const found = briefProblems(brief, [{ id: 1, name: 'Office', area: 12 }], (key) => key, (id) => `g${id}`);
  // Hall has no drawn room at all, so it is left out here.
  expect(found.map(({ id, msg, about }) => [id, msg?.vars, about?.map((each) => each.id)])).toEqual([['brief:office', { name: 'Office', count: 2, n: 1, asked: 24, drawn: 12 }, ['g1']]]);
});

test('the brief stays in the file, and a damaged one is not written over', async () => {
  const ifc = await IfcModel.create(IfcEngine, undefined, { booleanKernel: false });
  await ifc.load(new TextEncoder().encode(ifcText(HOUSE, 'IFC4')));
  const editor = new IfcEditor(IfcEngine, ifc);
  const w = () => new ModelWriter(IfcEngine, ifc.api, ifc.mid);
  expect(readBrief(w())).toEqual(EMPTY);
  const brief = { ...EMPTY, client: 'Ada', budget: 500_000, currency: 'EUR', rooms: parseRooms('Office, 2, 12.5').rooms };
  editor.modelChange(saveBrief(brief), { label: 'x' });
  expect(readBrief(w())).toEqual(brief);
  const [project] = w().index.ofType('IFCPROJECT');
  // Puts half a JSON text where the brief is kept.
  editor.modelChange(op((each) => {
    each.upsertPset(project, 'Orvane_Brief', [['Brief', 'IFCTEXT', '{half']]);
    return { id: project, ids: [project] };
  }), { label: 'x' });
  expect(() => editor.modelChange(saveBrief(brief), { label: 'x' })).toThrow();
});
