/*
 * Checks that the text scaleText makes of a scale is read back by readScale as the same number,
 * and that unusable text gives null.
 */
import { expect, test } from 'vitest';
import { readScale, scalesFor, scaleText } from './scales';

// At 1 to 50 a foot takes 12 / 50 * 32 = 7.68 thirty-seconds of an inch, no whole number, so feet
// fall back to the ratio.
test.each([
  [50, 'm', '1 : 50'],
  [48, 'ftin', `1/4" = 1'-0"`],
  [8, 'ftin', `1 1/2" = 1'-0"`],
  [64, 'ftin', `3/16" = 1'-0"`],
  [96, 'ftdec', `1/8" = 1'-0"`],
  [12, 'in', `1" = 1'-0"`],
  [240, 'ftin', `1" = 20'-0"`],
  [50, 'ftin', '1 : 50'],
])('1 to %i in %s is %s, and is read so', (scale, unit, text) => {
  expect(scaleText(scale, unit)).toBe(text);
  expect(readScale(text)).toBe(scale);
});

test('who builds in feet finds the usual scales, and nobody a wrong one', () => {
  expect(scalesFor('ftin')).toEqual(expect.arrayContaining([0, 48, 96]));
  for (const scale of scalesFor('ftin')) if (scale) expect(readScale(scaleText(scale, 'ftin'))).toBe(scale);
  expect(['', '1:', '1/4"', `0" = 1'`, 'a'].map(readScale)).toEqual([null, null, null, null, null]);
});
