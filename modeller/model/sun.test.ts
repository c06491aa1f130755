import { expect, test } from 'vitest';
import { cleanSun, wayToSun } from './sun';

test('the sun rises in the east and is down at night', () => {
  const at = (hour: number) => wayToSun({ lat: 48, month: 6, day: 21, hour });
  expect([at(7)![0] > 0.5, at(12)![1] < 0, at(17)![0] < -0.5, at(1)]).toEqual([true, true, true, null]);
  expect([cleanSun({ lat: 48, month: 13, day: 1, hour: 1 }), cleanSun(null)]).toEqual([null, null]);
});
