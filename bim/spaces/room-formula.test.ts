/*
 * Checks formulas from tables: first the text each gives for one sample room, then the problem
 * reported without a room, or null for a usable formula.
 */
import { expect, test } from 'vitest';
import { roomFormulaProblem, roomFormulaText, type FormulaRoom } from './room-formula';

const room: FormulaRoom = {
  name: 'Office',
  number: '101',
  area: 12e6,
  perimeter: 14_000,
  height: 2500,
  volume: 30e9,
  property: (name) => ({ Desks: 4, Seats: '3', 'Fire class': 'B' })[name],
};

test.each([
  ['area / 1.5', '8 m²'],
  ['area + 2', '14 m²'], // a plain number beside an area counts in square metres
  ['round(volume / area, 1)', '2.5 m'],
  ['perimeter * height', '35 m²'],
  ['area / 10', '1.2 m²'],
  ['Desks * 2 + Seats', '11'],
  ['"Class " & [Fire class]', 'Class B'],
  ['-2 ^ 2 + 10', '6'],
  ['area / (Desks - 4)', ''],
  ['[Fire class] * 2', ''],
])('%s gives %s', (formula, text) => {
  // Trailing zeros go first and then a bare point, so "14.00 m²" becomes "14 m²" and "1.20 m²"
  // becomes "1.2 m²".
  expect(roomFormulaText(formula, room).replace(/(\.\d*?)0+(?= )/, '$1').replace(/\.(?= )/, '')).toBe(text);
});

// Positions count from 1, so an end missing after six characters is at 7.
test.each([
  ['', { code: 'empty' }],
  ['area +', { code: 'syntax', at: 7 }],
  ['area ? 2', { code: 'syntax', at: 6 }],
  ['area + height', { code: 'units' }],
  ['area * area', { code: 'power' }],
  ['sin(2)', { code: 'unsupported', at: 1 }],
  ['"a" + 2', { code: 'words' }],
  ['area / Desks', null],
])('what is wrong with %j', (formula, problem) => {
  expect(roomFormulaProblem(formula)).toEqual(problem);
});
