/*
 * Checks how pipe sizes and specifications are cleaned, and how they pass through CSV and JSON.
 * Failures are compared by their message key, since the functions return errors instead of
 * throwing them.
 */
import { expect, test } from 'vitest';
import { cleanSize, cleanSpec, lengthMm, specFromCsv, specPipeSize, specsFromJson, specToCsv, type PipeSpec } from './spec';

// Rounding to six places removes floating-point noise, and `toEqual` accepts NaN as equal to NaN,
// which stands for an unreadable length.
test.each([
  ['2-1/2 in', 63.5],
  ['60,3', 60.3],
  ['3/4"', 19.05],
  ['20 mm', 20],
  ['12 ft', NaN],
  ['', NaN],
])('the length %j is %d mm', (cell, mm) => expect(Math.round(lengthMm(cell) * 1e6) / 1e6).toEqual(mm));

// A bore of 54.47 against the derived 60.3 − 2 × 2.9 = 54.5 is within the tolerance of 0.06, while
// 54.4 is 0.1 off and refused. A bad `dn` or `weight` only becomes null.
test.each([
  [{ name: '2', od: 60.3, id: 54.5 }, { wall: 2.9, id: 54.5 }],
  [{ name: '2', od: 60.3, wall: 2.9, id: 54.47 }, { id: 54.5 }],
  [{ name: '2', od: 60.3, wall: 2.9, id: 54.4 }, 'mep.spec.err.idwall'],
  [{ name: 'a|b', od: 60, wall: 2 }, 'mep.spec.err.sizename'],
  [{ name: '2', od: 0.5, wall: 2 }, 'mep.spec.err.od'],
  [{ name: '2', od: 10, wall: 5 }, 'mep.spec.err.wall'],
  [{ name: '2', od: 60, wall: 2, dn: 0, weight: 100_000 }, { dn: null, weight: null }],
])('the size %o', (row, expected) => {
  const found = cleanSize(row, 0);
  if (typeof expected === 'string') expect(found.error?.key).toBe(expected);
  else expect(found.error ?? found.size).toMatchObject(expected);
});

/**
 * The comma in the name, the line break in the note and the unsorted sizes each put a step of the
 * trip to the test.
 */
const PRESS = { name: 'Press, stainless', standard: 'EN 10312', roughness: 0.0015, insulation: 20, tees: false, note: 'two\nlines', sizes: [{ name: '22', dn: 20, od: 22, wall: 1.2 }, { name: '15', dn: 12, od: 15, wall: 1 }] };

test('a specification comes back from its own table, and from JSON', () => {
  const { spec } = cleanSpec(PRESS) as { spec: PipeSpec };
  const csv = specToCsv(spec);
  expect(csv).toContain('# tees: no\r\n');
  const back = specFromCsv(csv);
  // A note has to fit on one line of the table, so its line break returns as a space.
  expect(back.error ?? back.spec).toEqual({ ...spec, note: 'two lines' });
  // The byte order mark is skipped, and the specification without sizes does not hold back the
  // good one.
  expect(specsFromJson(`\ufeff${JSON.stringify({ specs: [PRESS, { name: 'empty' }] })}`)).toMatchObject({ specs: [{ name: PRESS.name }], errors: [{ key: 'mep.spec.err.nosizes' }] });
  expect(specPipeSize(spec, '15')).toMatchObject({ dn: 12, od: 15 / 25.4, label: '15', roughnessMm: 0.0015 });
});

test("another program's table is read with its own separators and units", () => {
  // The semicolon separates, which leaves the comma as decimal mark: 2,375 in becomes 60.325 mm.
  const found = specFromCsv('Nominal;Outside (in);Wall (in)\n"2";2,375;0,154\nbad;x;1\n', { name: 'Steel' });
  expect(found.error).toBeUndefined();
  expect(found).toMatchObject({ spec: { name: 'Steel', sizes: [{ name: '2', od: 60.325, wall: 3.9116 }] }, notes: [{ key: 'mep.spec.err.od', fill: { row: 2 } }] });
});
