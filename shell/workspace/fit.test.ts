import { expect, test } from 'vitest';
import { foldsFor } from './fit';

// three groups: whole, only their big tools, one button
const widths = [[300, 200, 100], [100, 80, 60], [60, 60, 60]];

test.each([
  [600, [0, 0, 0]],
  [560, [0, 0, 1]],
  [440, [0, 1, 1]],
  [380, [1, 0, 1]], // the second has room again once the first is short
  [240, [1, 1, 1]],
  [200, [2, 1, 1]],
  [50, [2, 2, 1]], // the last is as narrow as it gets
])('in %i px the groups fold as little as will do', (room, folds) => {
  expect(foldsFor(widths, room)).toEqual(folds);
});
