/*
 * Checks the way from measured elements to carbon and replacements on small made-up buildings
 * whose results can be worked out by hand. Elements and a factor table go through `calcCarbon`;
 * costs and carbon by element then go through `lifeParts` and `study`. Tables are also written and
 * read back, with the errors compared by place and code. Nothing is shared between the tests but
 * the `element` helper, so they can run in any order.
 */
import { expect, test } from 'vitest';
import type { MeasuredElement } from '../../quantities/measured/elements';
import { calcCarbon } from './carbon';
import { mergeTable, readTableCsv, readTableJson, tableCsv } from './factors';
import { lifeOf, lifeParts, study, studyCsv } from './study';
import { yearsIn } from './settings';

const element = (id: number, cls: string, label: string, parts: MeasuredElement['parts']): MeasuredElement => ({ id, guid: String(id), name: label, label, cls, storey: '', parts });

test('a cubic metre of concrete weighs 2400 kg and a row of the project comes before ours', () => {
  const wall = element(1, 'IFCWALL', 'Wall', [{ material: 'Concrete, cast in place', volume: 2 }, { material: 'Unobtainium', volume: 1 }]);
  const window = element(2, 'IFCWINDOW', '900 × 1200', [{ material: '', count: 1, area: 1.08 }]);
  const found = calcCarbon([wall, window], mergeTable());
  expect(found.byId.get(1)).toBeCloseTo(2 * 2400 * 0.13);
  expect(found.byId.get(2)).toBeCloseTo(1.08 * 90);
  // The door's name speaks of glass, but that row goes by weight and the part has no volume, so
  // the door row is used: 2 m² × 40 = 80. The stud layer gives 1 × 30 × 2.5 = 75.
  const glazed = calcCarbon([element(3, 'IFCDOOR', 'Single glass door', [{ material: '', count: 1, area: 2 }]), element(4, 'IFCWALL', 'Wall', [{ material: 'Metal stud layer', volume: 1 }])], mergeTable());
  expect([glazed.byId.get(3), glazed.byId.get(4)]).toEqual([80, 75]);
  expect(found).toMatchObject({ unmatched: ['Unobtainium'], missing: 0, unchecked: true });
  // By the cubic metre no density is needed: 2 × (200 + 10) = 420.
  const [own] = readTableCsv('id,match,basis,density,a1a3,a5,checked\nconcrete,concrete,m3,,200,10,true\n').rows;
  const table = mergeTable([own]);
  expect(table[0]).toMatchObject({ id: 'concrete', origin: 'edited' });
  expect(calcCarbon([wall], table)).toMatchObject({ kg: 420, stages: { a1a3: 400, a4: 0, a5: 20 }, unchecked: false });
});

test('carbon tables are read back as they were written, and bad rows are named by their line', () => {
  // The equals sign, comma and quotes each need care in CSV, so the note tests them all at once.
  const rows = mergeTable().map((row) => ({ ...row, note: '=1+1, "so"' }));
  expect(readTableCsv(tableCsv(rows))).toEqual({ rows, errors: [] });
  expect(readTableCsv('ID, Match ,basis,a1a3\n"a","x\ny",kg,1\nb,x,kg,many\na,x,kg,2\n').errors).toEqual([{ line: 4, code: 'a1a3' }, { line: 5, code: 'duplicate' }]);
  expect(readTableCsv('id,match,a1a3\n').errors).toEqual([{ line: 1, code: 'header' }]);
  expect(readTableJson('{"format":"another","rows":[]}').errors).toEqual([{ line: -1, code: 'format' }]);
});

test('doors are replaced every thirty years, and money of later years is worth less today', () => {
  const doors = [1, 2].map((id) => element(id, 'IFCDOOR', '=Door', [{ material: '', count: 1 }]));
  const wall = element(3, 'IFCWALL', 'Wall', []);
  const parts = lifeParts([...doors, wall], new Map([[1, 100_00], [2, 100_00]]), new Map([[1, 50]]));
  // Two doors at 100.00 cost 200.00 a round, and years 30 and 60 make 400.00. A study of exactly
  // 60 years leaves out the round at its end.
  const found = study(parts, { years: 61, interest: 3 });
  expect(found.rows).toHaveLength(1); // the wall stays
  expect(found.rows[0]).toMatchObject({ qty: 2, years: [30, 60], replacing: 400_00, again: 100 });
  expect(found.worth).toBe(Math.round(200_00 / 1.03 ** 30) + Math.round(200_00 / 1.03 ** 60));
  expect(found.byYear).toHaveLength(62);
  expect(study(parts, { years: 60, interest: 0 }).rows[0].years).toEqual([30]);
  // The apostrophe in front keeps a spreadsheet from taking the name for a formula.
  expect(studyCsv(found)).toContain("'=Door,2,item,30,100,30 60,400,");
  expect([lifeOf('IFCWALLSTANDARDCASE'), lifeOf('IFCSENSOR'), lifeOf('IFCPUMP')]).toEqual([0, 20, 20]);
  // Small numbers are years; the large one is twelve years of 365.25 days in seconds.
  expect([yearsIn('P30Y'), yearsIn(25), yearsIn(31_557_600 * 12), yearsIn('soon')]).toEqual([30, 25, 12, undefined]);
});
