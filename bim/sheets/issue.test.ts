/*
 * Runs the issuing of sheets against a sample house: sheets are planned, recorded, changed and
 * undone, and their states, letters and clouds are read back from the model. The helpers share one
 * API, one open model and one writer, which are made anew before each test, so they work only
 * inside a test. A further test saves the same model in another form and expects equal prints of
 * its elements.
 */
import { readFileSync } from 'node:fs';
import { beforeEach, describe, expect, it } from 'vitest';
import { IfcAPI } from '../ifc/api';
import { readLevels } from '../model/levels';
import { readSheets, saveSheet, type Sheet } from '../views/records/sheets';
import type { Operation } from '../write/operation';
import { undoJournal } from '../write/journal';
import { ModelWriter } from '../write/writer';
import { elementPrints } from './element-prints';
import { readHistory } from './history';
import { alongWithIssue, changesFor, planFor, recordIssueOp, type IssueSpec } from './issue';

/**
 * The bytes are read once, and each test opens its own model from them.
 */
const house = readFileSync(new URL('../app/sample/sample-house.ifc', import.meta.url));
let api: IfcAPI;
let mid: number;
let w: ModelWriter;

const run = <R extends object>(operation: Operation<R>) => operation({ W: null, api, mid });
/**
 * Gives back the new sheet's id. The number serves as the title too, and the sheet holds a single
 * view, so its scope follows from that view alone.
 */
const sheet = (number: string, kind: string, ref: string) => run(saveSheet({ number, title: number, paper: 'a3', titleBlock: 'strip', fields: {}, views: [{ kind, ref, x: 0, y: 0, ratio: 50 }] })).sheet;
/**
 * The same prints serve for planning and recording, so what the issue keeps is what its sheets
 * were judged by. The given spec is spread last and can replace the date.
 */
const issue = (spec: IssueSpec = {}) => {
  const prints = elementPrints(w);
  const planned = planFor(w, prints, { date: '2026-05-04', ...spec });
  return { planned, ...run(recordIssueOp(planned, prints)) };
};
const states = ({ planned }: ReturnType<typeof issue>) => planned.sheets.map(({ number, state, rev }) => `${number} ${state} ${rev}`);
/// Moves a wall of a storey by writing the point that it stands on.
const moveWall = (storey: number) => {
  const wall = w.file.ofType('IFCWALL', true).find((id) => w.storeyOf(id) === storey)!;
  // Follows the wall's placement down to its point: ObjectPlacement, then RelativePlacement, then
  // Location.
  const point = w.file.refs(w.file.refs(w.file.refs(wall, 'ObjectPlacement')[0], 'RelativePlacement')[0], 'Location')[0];
  // A new point under the next free id, and not a change of the old one, which other placements in
  // the file may refer to.
  const own = w.file.set(w.file.maxId + 1, 'IFCCARTESIANPOINT', [[1234, 5, 0]]);
  const axis = w.file.refs(w.file.refs(wall, 'ObjectPlacement')[0], 'RelativePlacement')[0];
  // Only the parameter that refers to the old point is swapped; the others are written back as
  // they were.
  w.file.set(axis, w.file.type(axis)!, w.file.params(axis)!.map((value) => (typeof value === 'object' && value && 'ref' in value && value.ref === point ? { ref: own } : value)));
  return w.guidOf(wall)!;
};

beforeEach(async () => {
  api = new IfcAPI();
  await api.Init({ booleanKernel: false });
  mid = api.OpenModel(house);
  w = new ModelWriter(null, api, mid);
});

describe('issuing sheets', () => {
  it('revises what shows a change, and nothing else; one step takes an issue back', () => {
    const [ground, upper] = readLevels(w);
    // Four kinds of scope: one storey for the plan, another for the ceiling plan, the whole model
    // for the elevation, and only the door classes for the schedule.
    sheet('A-1', 'plan', ground.guid);
    sheet('A-2', 'rcp', upper.guid);
    sheet('A-3', 'elevation', 'north');
    sheet('A-4', 'schedule', 'doors');
    expect(states(issue())).toEqual(['A-1 first A', 'A-2 first A', 'A-3 first A', 'A-4 first A']);
    // the revision that the issue wrote on its sheets is no change of them
    expect(readSheets(w)[0].fields).toMatchObject({ revision: 'A', date: '2026-05-04' });
    // This second issue holds one unchanged sheet, yet it counts: the sheets revised next get C
    // and not B.
    expect(states(issue({ sheetIds: ['sheet-1'] }))).toEqual(['A-1 unchanged A']);

    const wall = moveWall(upper.id);
    const last = issue();
    // A wall of the upper storey was moved, so the ceiling plan of that storey and the elevation
    // change. The ground floor plan and the door schedule don't show it and keep A.
    expect(states(last)).toEqual(['A-1 unchanged A', 'A-2 revised C', 'A-3 revised C', 'A-4 unchanged A']);
    expect(changesFor(w, readHistory(w).issues[0].id, elementPrints(w))?.elements.changed).toContainEqual({ guid: wall, props: false, shape: true });
    // Undoing the third issue must take back the history and the letters on the sheets together:
    // two issues are left, and each sheet reads A again.
    undoJournal(api, mid, last.journal);
    expect(readHistory(w).issues).toHaveLength(2);
    expect(readSheets(w).map(({ fields }) => fields.revision)).toEqual(['A', 'A', 'A', 'A']);
  });

  it('gives new clouds its letter and leaves those of old ones', () => {
    const id = sheet('A-1', 'plan', readLevels(w)[0].guid);
    const change = (part: Partial<Sheet>) => run(saveSheet({ ...readSheets(w)[0], ...part }));
    const points: [number, number][] = [[0, 0], [9, 0], [9, 9]];
    change({ clouds: [{ id: 'a', points, rev: '', note: '' }] });
    issue();
    // The first cloud has its A by now and keeps it; the second comes with an empty rev and takes
    // the B of this issue.
    change({ clouds: [...readSheets(w)[0].clouds!, { id: 'b', points, rev: '', note: '' }] });
    expect(states(issue())).toEqual(['A-1 revised B']);
    expect(readSheets(w).find((each) => each.id === id)!.clouds!.map(({ rev }) => rev)).toEqual(['A', 'B']);
  });

  it('takes along what others add to the step', () => {
    sheet('A-1', 'plan', readLevels(w)[0].guid);
    const taken: string[] = [];
    // The list belongs to the module and outlives the test, so the entry is taken off again below.
    alongWithIssue.push((_, { code }) => taken.push(code));
    issue({ code: 'P01' });
    alongWithIssue.pop();
    expect(taken).toEqual(['P01']);
    // An empty list picks no sheet and is refused, unlike null, which stands for all sheets.
    expect(() => planFor(w, null, { sheetIds: [] })).toThrow('issued.err.nosheets');
  });
});

it('an element has the same prints whichever program saved the file, in whatever order', () => {
  const lines = house.toString('latin1').split('\n');
  const at = lines.indexOf('DATA;') + 1;
  const end = lines.lastIndexOf('ENDSEC;');
  // Each id goes up by 7000, in definitions and references alike, so #12 becomes #7012 and the
  // links still hold. The order of the lines is then turned round.
  const renumbered = lines.slice(at, end).map((text) => text.replace(/#(\d+)/g, (_, id: string) => `#${Number(id) + 7000}`)).reverse();
  // Only the data section is replaced. Reading and writing as latin1 maps each byte to one
  // character and back, so no text in the file is altered.
  const other = api.OpenModel(Buffer.from([...lines.slice(0, at), ...renumbered, ...lines.slice(end)].join('\n'), 'latin1'));
  const all = (writer: ModelWriter) => [...elementPrints(writer)].sort(([a], [b]) => (a < b ? -1 : 1));
  expect(all(new ModelWriter(null, api, other))).toEqual(all(w));
  // Two empty lists would be equal as well; this makes sure that there was something to compare.
  expect(all(w).length).toBeGreaterThan(50);
});
