/*
 * Pins sample palette entries and nearest-colour results, so a change in rounding or tie-breaking
 * fails here.
 */
import { expect, test } from 'vitest';
import { ACI, nearestAci } from './colors';

test('the colour table', () => {
  const told = { 10: 0xff0000, 11: 0xff7f7f, 12: 0xa50000, 13: 0xa55252, 19: 0x261313, 20: 0xff3f00, 130: 0x00ffff, 249: 0x261317, 250: 0x333333, 254: 0xbebebe };
  for (const [index, rgb] of Object.entries(told)) expect(ACI[Number(index)], index).toBe(rgb);
});

// Black gives 18, since the search skips entry 0 and 18 (0x260000) comes before the equally near
// 98 and 178.
test.each([
  [0xff0000, 1],
  [0xffffff, 7],
  [0x000000, 18],
  [0x7f7f7f, 8],
  [0xff8000, 30],
])('%s is nearest to index %i', (rgb, index) => {
  expect(nearestAci(rgb)).toBe(index);
});
