/*
 * Checks how typed text becomes a number in the file's own unit, or stays as typed when it does
 * not read.
 */
import { expect, test } from 'vitest';
import { fileText } from './element-rows';

/**
 * Length counts millimetres per file unit, area and volume count square and cubic metres: 1200 mm
 * gives 1200 / 1000 = 1.2.
 */
const metres = { length: 1000, area: 1, volume: 1 };

test.each([
  ['ftin', 'area', '200', '18.580608'],
  ['ftin', 'area', '1,200 ft²', '111.483648'],
  ['ftin', 'volume', '100', '2.8316846592'],
  ['mm', 'area', '20.5', '20.5'],
  ['mm', 'area', '20,5 m2', '20.5'],
  ['mm', 'area', '200 ft²', '18.580608'],
  ['mm', 'length', '1200', '1.2'],
  ['mm', 'number', '0,25', '0.25'],
  ['mm', 'number', '1,200', '1200'],
  ['mm', 'area', 'large', 'large'],
] as const)('in %s, the %s "%s" is %s in a file in metres', (unit, measure, typed, text) => {
  expect(fileText({ measure }, typed, metres, unit)).toBe(text);
});

test('a file with areas in square feet takes them as they are shown', () => {
  expect(Number(fileText({ measure: 'area' }, '324.4', { ...metres, area: 0.3048 ** 2 }, 'ftin'))).toBeCloseTo(324.4, 9);
});
