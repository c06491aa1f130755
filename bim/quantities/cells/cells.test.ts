/*
 * Pastes blocks of text into a laid window schedule and checks both the plan and what reaches the
 * model. A fixture builds the model and the table; planPaste turns a block into edits and counted
 * skips, and writeCells, where a test goes that far, writes those edits through the editor.
 * Results are read back from the model and not from the table, which is laid once and doesn't
 * follow later changes.
 */
import { expect, test } from 'vitest';
import { openBuilding, type SampleBuilding } from '../../building/sample-building';
import { placeOpening } from '../../walls/openings/opening-ops';
import { readOpenings } from '../../walls/openings/opening-records';
import { readWalls } from '../../walls/wall-model';
import { drawWalls } from '../../walls/wall-ops';
import { op, type Operation, type OpResult } from '../../write/operation';
import { guid, savedText } from '../../write/sample-model';
import { applyLayout } from '../layout/layout';
import { describeSchedule } from '../layout/table';
import { planPaste, writeCells } from './cells';

const run = <R extends OpResult>({ editor }: SampleBuilding, operation: Operation<R>) => editor.modelChange(operation, { label: 'x' });
const fmt = { length: String, area: String, volume: String };
const words = { total: 'Total', subtotal: String, novalue: '' };

/// Three windows in one wall, in the columns of the window schedule.
async function windows() {
  const house = await openBuilding([0, 3000]);
  run(house, drawWalls({ storey: guid('level0'), typeKey: 'generic-200', topLevel: guid('level1'), segs: [{ a: [0, 0], b: [9000, 0] }] }));
  const [{ guid: wall }] = readWalls(house.w());
  // The windows stand 2000 apart and are 1000 wide, which leaves 1000 between neighbours, so
  // widening one to 1100 has room.
  for (const offset of [1000, 3000, 5000]) run(house, placeOpening({ wall, typeKey: 'window-fixed', offset, width: 1000, height: 1200, sill: 900 }));
  const openings = readOpenings(house.w());
  const laid = () =>
    applyLayout(
      describeSchedule({
        title: 'Windows',
        head: ['Mark', 'Width', 'Fire rating', 'Level'],
        rows: openings.map(({ mark }) => [mark, '1000', '', 'Ground']),
        ids: openings.map(({ id }) => [id]),
        about: [{ id: 'mark', title: 'Mark', kind: 'text', edit: 'mark' }, { id: 'width', title: 'Width', kind: 'length', edit: 'width', values: openings.map(({ width }) => width) }],
      }),
      { totals: 'grand' },
      { fmt, words },
    );
  const table = laid();
  // A column counts as a property only if it has a prop. Level gets neither prop nor edit, so its
  // cells are fixed.
  table.cols[2].prop = 'Fire rating';
  // Number('') would be 0, a length that a sill may have, so empty text is made not-a-number here.
  return { house, table, openings: () => readOpenings(house.w()), options: { guidOf: (id: number) => house.w().guidOf(id)!, length: (text: string) => Number(text || NaN) } };
}

test('a block from a spreadsheet goes into the cells that can take it, as one step', async () => {
  const { house, table, options, openings } = await windows();
  // Lines are sorted so that only their content is compared, not their order in the file.
  const text = () => savedText(house.w()).split('\n').sort().join('\n');
  const before = text();
  const { edits, skipped } = planPaste(table, [0, 0], 'A\t1100\tF30\tUpper\r\nB\t1000\tF60\r\nC\t90000\r\nD\t5\r\n', options);
  // Row one gives three edits and a fixed "Upper", row two gives two because width 1000 is
  // unchanged, row three gives two: 3 + 2 + 2 = 7. The fourth row lands on the grand total, where
  // both texts are skipped.
  expect([edits.length, skipped]).toEqual([7, { fixed: 1, total: 2 }]);
  const { cells, failed } = run(house, writeCells(edits));
  expect([cells, failed]).toEqual([6, 1]); // a window is never wider than its wall
  // The third mark is written although the width beside it failed, since each edit is attempted by
  // itself.
  expect(openings().map(({ mark, width }) => [mark, width])).toEqual([['A', 1100], ['B', 1000], ['C', 1000]]);
  expect(openings().map(({ id }) => house.w().readPset(id, 'Pset_WindowCommon')?.FireRating)).toEqual(['F30', 'F60', undefined]);
  const guids = () => text().match(/IFCPROPERTYSET\('[^']+'/g)!.sort();
  const after = guids();
  house.editor.undo();
  expect(text()).toBe(before);
  house.editor.redo();
  // Redo must bring back the same property sets with their GlobalIds, not make new ones.
  expect(guids()).toEqual(after);
  expect(openings().map(({ mark }) => mark)).toEqual(['A', 'B', 'C']);
});

test('a sheet that comes back whole changes only what was edited in it', async () => {
  const { table, options } = await windows();
  const [first, second] = table.lines.map(({ cells: [mark] }) => mark);
  // "Width (mm)" still passes as the heading "Width", so the top row is dropped. "1000.0" differs
  // from the shown "1000" only in decimals and makes no edit.
  const block = `Mark\tWidth (mm)\tFire rating\tLevel\n${first}\t1000.0\t\tGround\n${second}\t1100\t\tGround`;
  const { edits, skipped } = planPaste(table, [0, 0], block, options);
  expect([edits.map(({ kind, value }) => [kind, value]), skipped]).toEqual([[['width', 1100]], {}]);
});

test('a property typed for one element stays out of the set that others share, and keeps its type', async () => {
  const { house, table, options, openings } = await windows();
  const ids = openings().map(({ id }) => id);
  run(house, op((w) => {
    // One set is shared by all three windows, so a write in place would change the other two as
    // well.
    const set = w.pset('Pset_WindowCommon', [['FireRating', 'IFCLABEL', 'F0'], ['ThermalTransmittance', 'IFCTHERMALTRANSMITTANCEMEASURE', 1.3]]);
    w.makeNamed('IFCRELDEFINESBYPROPERTIES', { GlobalId: w.guid(), RelatedObjects: ids.map((id) => w.H(id)), RelatingPropertyDefinition: w.H(set) });
  }));
  // The hint gives no type, which alone would mean a label; the type of the stored value takes
  // precedence, so "warm" is refused.
  const hint = () => ({ set: 'Pset_WindowCommon', name: 'ThermalTransmittance' });
  table.cols[2].prop = 'ThermalTransmittance';
  const { edits } = planPaste(table, [0, 2], '0,9\nwarm', { ...options, hint });
  expect(run(house, writeCells(edits))).toMatchObject({ cells: 1, failed: 1 });
  // The first window's own set also carries over F0, the value that was not edited.
  expect(ids.map((id) => Object.values(house.w().readPset(id, 'Pset_WindowCommon')!))).toEqual([['F0', 0.9], ['F0', 1.3], ['F0', 1.3]]);
});
