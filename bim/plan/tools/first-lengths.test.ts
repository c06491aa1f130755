/*
 * Checks the steps that inch rounding picks by size, and how one settings record changes with the
 * display unit.
 */
import { expect, test } from 'vitest';
import { firstLength, roundInches } from './first-lengths';

// 500 mm is 19.69 inches, so the step is 6: three steps, 18 inches, 457.2 mm.
test.each([[12.5, 12.7], [200, 203.2], [250, 254], [400, 406.4], [500, 457.2], [1200, 1219.2], [6000, 6096], [0, 0], [-10, -12.7]])('%d mm begins as %d mm in inches', (mm, inches) => {
  expect(roundInches(mm)).toBeCloseTo(inches, 6);
});

test('a length follows the unit until somebody sets it', () => {
  const settings = { overhang: 500 };
  expect(['mm', 'ftin', 'mm'].map((unit) => firstLength(settings, 'overhang', unit))).toEqual([500, 18 * 25.4, 500]);
  settings.overhang = 520;
  expect(firstLength(settings, 'overhang', 'ftin')).toBe(520);
});
