/*
 * Pins down how typed coordinates are read: marks between thousands, decimal commas, hemisphere
 * letters and the split of one text into two.
 */
import { expect, test } from 'vitest';
import { angleOf, numberOf, pairOf } from './typed';

test.each([
  ['2683141.5', 2683141.5], ['2 683 141,50 m', 2683141.5], ['2’683’141.5', 2683141.5], ['2,683,141.5', 2683141.5], ['2.683.141,5', 2683141.5],
  ['−12.5', -12.5], ['408', 408], ['0,9996', 0.9996], ['12abc', NaN], ['2683141.5 1247500', NaN], ['', NaN], ['1.2.3', NaN],
])('“%s” is the number %d', (typed, value) => expect(numberOf(typed)).toBe(value));

// 47° 22′ 30″ is 47 + 22/60 + 30/3600 = 47.375; such sums are rarely exact, hence nine decimals.
// NaN is close to nothing, so it is checked apart.
test.each([
  ['47.3769', 47.3769], ['47,3769°', 47.3769], ['47° 22′ 30″ N', 47.375], ['122°25\'12"W', -122.42], ['-33 52 12', -33.87], ['47° 75′', NaN], ['north', NaN],
])('“%s” is the angle %d', (typed, value) => (Number.isNaN(value) ? expect(angleOf(typed)).toBeNaN() : expect(angleOf(typed)).toBeCloseTo(value, 9)));

// Null where a blank may stand between thousands or before minutes.
test.each([
  ['47.3769, 8.5417', ['47.3769', '8.5417']], ['2683141;1247500', ['2683141', '1247500']], ['47.3769 -8.5417', ['47.3769', '-8.5417']],
  ['2’683’141 1’247’500', ['2’683’141', '1’247’500']], ['47° 22′ N 8° 32′ E', ['47° 22′ N', '8° 32′ E']],
  ['2683141,5', null], ['2 683 141', null], ['683 141', null], ['47 22.355', null],
])('“%s” holds the coordinates %j', (typed, pair) => expect(pairOf(typed)).toEqual(pair));
