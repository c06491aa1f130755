/*
 * Checks the way from a file's text to a chosen joist. A small made-up table in feet and inches is
 * read, parsed and asked for spans, sizes and statements, with the expected lengths worked out in
 * mm. The last test covers text that is no table, and the example that is used when nothing is
 * stored.
 */
import { expect, test } from 'vitest';
import { activeTji, csvToObject, joistFor, parseTjiTable, spanMm, tjiAssumptions, tjiMaxSpan, tjiStatement } from './joist-tables';

const FILE = `# Spans of a made-up joist
# id = X1
#Example=YES
# source = nobody
# case = L40; 40; 10; L/480; 1.75
# case = L60; 60; 10; L/480; 1.75
Span,Series,Depth,Case,Spacing,Note
15-6,X,11.875,L40,16,first
16-0,X,11.875,L40,16,later
14-3 1/2,X,11.875,L40,19.2,
12,X,9.5,L40,16,
13-0,X,11.875,L60,16,`;

test.each([['15-6', false, 4724.4], ['15-6 1/2', false, 4737.1], [15, false, 4572], ['0', false, NaN], ['abc', false, NaN], ['4.5', true, 4500], ['', true, NaN]] as const)('%j (metric %j) spans %d mm', (cell, metric, mm) =>
  expect(Math.round(spanMm(cell, metric) * 1e6) / 1e6).toBe(mm));

test('a file gives its cases, settings and spans, the later of two counting', () => {
  const raw = csvToObject(FILE);
  // Five span lines make two rows, because lines of the same series and depth are gathered into
  // one.
  expect([raw.example, raw.id, raw.cases[0], raw.rows.length]).toEqual([true, 'X1', { id: 'L40', live: 40, dead: 10, deflection: 'L/480', bearing: 1.75 }, 2]);
  const { table } = parseTjiTable(FILE);
  expect(tjiMaxSpan(table, 'X 11-7/8', 406.4)).toEqual({ span: 16 * 304.8, case: 'L40' });
  // 480 mm lies above the 16 inch entry, so the one at 19.2 inches (487.68 mm) answers with 14-3
  // 1/2.
  expect(tjiMaxSpan(table, 'X 11-7/8', 480)?.span).toBeCloseTo(14 * 304.8 + 3.5 * 25.4, 6);
  expect([tjiMaxSpan(table, 'X 11-7/8', 406.4, 'L60')?.span, tjiMaxSpan(table, 'X 11-7/8', 700), tjiMaxSpan(table, 'Y', 406.4)]).toEqual([13 * 304.8, null, null]);
  // 12 feet are 3657.6 mm: enough for 3600 but not for 4000, which takes the deeper joist. Nothing
  // reaches 9000.
  expect([joistFor(table!, 3600, 400).name, joistFor(table!, 4000, 400).name, joistFor(table!, 9000, 400).over]).toEqual(['X 9-1/2', 'X 11-7/8', true]);
  expect(tjiAssumptions(table!, 'none')).toMatchObject({ caseId: 'L40', bearing: expect.closeTo(44.45, 6), table: 'X1' });
  expect(tjiStatement(table!, undefined, (key, vars) => [key, ...Object.values(vars ?? {})].join(' '))).toEqual(['tji.example', 'tji.line.loads 40 psf 10 psf L/480 1.75 in', 'tji.line.source X1 nobody', 'tji.statement']);
});

test('a file that is no table says why, and the example takes its place', () => {
  expect(parseTjiTable('name,age\nA,3')).toMatchObject({ ok: false, errors: expect.arrayContaining([{ key: 'tji.err.case' }]) });
  // Empty text has neither rows nor cases, and each lack is an error of its own.
  expect(parseTjiTable('').errors).toHaveLength(2);
  expect(activeTji()).toMatchObject({ example: true, id: 'example' });
  // makers' tables give 4.5 to 5.5 m for joists of 300 mm at this spacing
  const { max } = activeTji().rows[1].spans.floor[1];
  expect(max).toBeGreaterThan(4500);
  expect(max).toBeLessThan(6500);
});
