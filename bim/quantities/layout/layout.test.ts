/*
 * Follows a small schedule of windows from bare cells to a laid-out sheet. describeSchedule first
 * gives the columns kinds and numbers; withFormulas may add columns to that table, and applyLayout
 * groups and totals it for flat and toSheet. The office standard and the cleaning of stored
 * layouts are tried apart from that. Expected texts hang on the plain formatters and words below,
 * so changing those changes the results.
 */
import { expect, test } from 'vitest';
import { checkFormula, withFormulas } from './formulas';
import { applyLayout, cleanLayout, flat, withStandard } from './layout';
import { describeSchedule, type Table } from './table';
import { toSheet } from './workbook';

/**
 * Sizes come in millimetres and their powers: 900 by 1200 is 1,080,000 mm², written as 1.08 m².
 */
const fmt = { length: (mm: number) => `${mm}`, area: (mm2: number) => `${mm2 / 1e6} m²`, volume: (mm3: number) => `${mm3 / 1e9} m³` };
const words = { total: 'Total', subtotal: (n: number) => `${n} rows`, novalue: '–' };
const cells = { units: 'units', zero: 'zero', value: 'value', error: 'error', yes: 'yes', no: 'no' };

/**
 * Made anew for each call, so no row kept by an earlier withFormulas is met again. The two
 * casements do not stand side by side, which makes grouping gather them.
 */
const windows = (): Table =>
  describeSchedule({
    title: 'Windows',
    head: ['Mark', 'Type', 'Width', 'Height', 'Net area', 'Level'],
    rows: [['W1', 'Casement', '900', '1200', '1.08 m²', 'Upper'], ['W2', 'Fixed', '600', '600', '0.36 m²', 'Ground'], ['W10', 'Casement', '900', '1200', '1.08 m²', 'Ground']],
    ids: [[1], [2], [3]],
    about: [
      { id: 'width', title: 'Width', kind: 'length', sum: false, values: [900, 600, 900] },
      { id: 'height', title: 'Height', kind: 'length', sum: false, values: [1200, 600, 1200] },
      { id: 'level', title: 'Level', kind: 'text', role: 'level' },
    ],
  });

test('what a schedule does not say of its columns is told from its cells', () => {
  expect(windows().cols.map(({ id, kind }) => `${id} ${kind}`)).toEqual(['mark text', 'type text', 'width length', 'height length', 'net-area area', 'level text']);
  // The net area is not described, so its number is read from the cell: 0.36 m² becomes 360,000
  // mm². Text cells have null.
  expect(windows().vals[1]).toEqual([null, null, 600, 600, 0.36e6, null]);
});

test('rows are grouped and added up, group by group', () => {
  // The casements add up to 1.08 + 1.08 = 2.16, and the fixed window brings the total to 2.52.
  const laid = applyLayout(windows(), { columns: ['mark', 'net-area'], groupBy: 'type', totals: 'groups' }, { fmt, words });
  expect(laid.lines.map(({ kind, cells: [first, second] }) => [kind, first, second])).toEqual([
    ['group', 'Casement', undefined],
    ['row', 'W1', '1.08 m²'],
    ['row', 'W10', '1.08 m²'],
    ['subtotal', '2 rows', '2.16 m²'],
    ['group', 'Fixed', undefined],
    ['row', 'W2', '0.36 m²'],
    ['subtotal', '1 rows', '0.36 m²'],
    ['total', 'Total', '2.52 m²'],
  ]);
  // Group and subtotal lines carry the ids of all their rows, so that each leads to its elements;
  // the total stands apart.
  expect(flat(laid)).toMatchObject({ total: ['Total', '2.52 m²'], ids: [[1, 3], [1], [3], [1, 3], [2], [2], [2]] });
  const sheet = toSheet(laid, 'mm');
  // The sheet has one row before the lines, so the subtotal at 3 is found at 4, with a number in
  // place of the text.
  expect(sheet.rows[4]).toEqual(['2 rows', 2.16]);
  expect([...sheet.strong!]).toEqual([1, 4, 5, 7, 8]);
});

test('the office standard fills what the layout leaves open', () => {
  const table = windows();
  expect(withStandard({}, { group: 'level', headings: 'upper' }, table)).toEqual({ layout: { groupBy: 'level', headings: { case: 'upper' } }, from: { groupBy: true, headings: true } });
  // Null is a choice of no grouping, unlike a missing entry, and the standard does not override
  // it.
  expect(withStandard({ groupBy: null }, { group: 'level' }, table).from).toEqual({});
  // The table has no room column, so that part of the standard is left out.
  expect(withStandard({}, { group: 'room' }, table)).toEqual({ layout: {}, from: {} });
  expect(cleanLayout({ columns: ['a', ' a ', '', 3], groupBy: '', totals: 'all', headings: { case: 'odd' } })).toEqual({ columns: ['a'], groupBy: null });
});

const formula = (expr: string, unit = 'm') => ({ id: 'f', label: 'F', expr, unit });

// In the sixth case the first row gives 1.2 / (0.9 - 0.6) = 4, while the second divides by 0.6 -
// 0.6. Plain numbers beside sizes count in metres or square metres.
test.each([
  ['width * height', ['1.08 m²', '0.36 m²', '1.08 m²']],
  ['number(width * height) * 400', ['432', '144', '432']],
  ['[net area] + 2', ['3.08 m²', '2.36 m²', '3.08 m²']],
  ['if(width > 0.8, "wide", "narrow")', ['wide', 'narrow', 'wide']],
  ['level = "ground"', ['no', 'yes', 'yes']],
  ['height / (width - 0.6)', ['4', 'zero', '4']],
  ['mark * 2', ['value', 'value', 'value']],
])('%s is worked out for each row', (expr, expected) => {
  const { table } = withFormulas(windows(), [formula(expr)], { fmt, words: cells });
  expect(table.rows.map((row) => row.at(-1))).toEqual(expected);
});

test('in millimetres, lengths count as such and areas in square metres', () => {
  const work = (expr: string) => withFormulas(windows(), [formula(expr, 'mm')], { fmt, words: cells }).table.rows[0].at(-1);
  // The product is still 1.08 × 400 = 432, not a count of square millimetres, whereas 800 is
  // compared with the width in millimetres.
  expect([work('number(width * height) * 400'), work('width > 800'), work('[net area] > 1')]).toEqual(['432', 'yes', 'yes']);
});

// The last formula is accepted: checkFormula returns null, which the optional chain turns into
// undefined.
test.each([
  ['width + [Net area]', 'units'],
  ['later * 2', 'name'],
  ['width * width * width * width', 'power'],
  ['width *', 'syntax'],
  ['width / height', undefined],
])('%s as a formula: %s', (expr, code) => expect(checkFormula(windows(), formula(expr))?.code).toBe(code));

test('a refused formula keeps its column, and one that reads it tells so in its cells', () => {
  const { table, errors } = withFormulas(windows(), [formula('width + [Net area]'), { ...formula('F * 2'), id: 'g', label: 'G' }], { fmt, words: cells });
  expect(errors.map(({ label, error }) => [label, error.code])).toEqual([['F', 'units']]);
  // F shows its own error, G the word for a value it cannot read. G itself is not refused, so the
  // errors list F alone.
  expect(table.rows[0].slice(-2)).toEqual(['error', 'value']);
});
