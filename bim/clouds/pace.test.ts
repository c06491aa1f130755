/*
 * Feeds simulated frames back into Pace and checks that its estimate settles near what the card
 * manages, or at the floor of 100,000 points.
 */
import { expect, test } from 'vitest';
import { Pace } from './pace';

test.each([
  ['a quick card', 400, 8_000_000],
  ['a slow one', 5000, 640_000],
  ['none at all, a processor draws', 1e6, 100_000],
])('frames of 16 ms on %s', (_, nsPerPoint, wanted) => {
  const pace = new Pace();
  const ns = nsPerPoint / 200; // per point, in units of 1/200 ns
  for (let frame = 0; frame < 30; frame++) {
    const points = pace.within(16);
    pace.took(points, (points * ns) / 1e6);
  }
  // Zero digits let the ratio lie between 0.5 and 1.5.
  expect(pace.within(16) / wanted).toBeCloseTo(1, 0);
});
