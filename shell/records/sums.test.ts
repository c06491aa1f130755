/*
 * Runs workOut on single sums and on one small sheet, comparing its values; null stands for a sum
 * that fails.
 */
import { expect, test } from 'vitest';
import { workOut } from './sums';

test.each([
  ['2 + 3 * 4 - 6 / 2', 11],
  ['-2^2', -4],
  ['2^3^2', 512],
  ['(1.5 + .5) * max(2, 3, 1)', 6],
  ['sqrt(16) + sin(30)', 4.5],
  ['1 / 0', null],
  ['2 +', null],
  ['2 3', null],
  ['constructor(1)', null],
  ['alert(1); 2', null],
  ['('.repeat(100_000), null],
  ['-'.repeat(100_000) + '1', null],
])('%.40s', (sum, value) => {
  const [found] = workOut([{ name: '', sum }]);
  if (value === null) expect(found).toBeNull();
  else expect(found).toBeCloseTo(value, 9);
});

// The second Last fails and so removes the 10 stored under that name, which leaves the final line
// nothing to find.
test('a line uses those above it, and not one that failed', () => {
  expect(workOut([{ name: 'Breite', sum: '4' }, { name: 'Last', sum: 'breite * 2.5' }, { name: 'Last', sum: 'x' }, { name: '', sum: 'last' }])).toEqual([4, 10, null, null]);
});
