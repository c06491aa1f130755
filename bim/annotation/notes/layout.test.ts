import { expect, test } from 'vitest';
import { figurePlaces } from './layout';
import { chainDims } from './plan-annos';

const WIDTH = 400; // mm that a figure takes at 1:100

test.each<[string, number[], object[]]>([
  ['all have room', [1000, 500], [{}, {}]],
  ['short ones at the ends go outside', [100, 1000, 100], [{ at: -2 }, {}, { at: 3 }]],
  ['one between two figures that leave it no room goes under the line', [450, 100, 450], [{}, { row: -1 }, {}]],
  ['one between long pieces stays', [2000, 100, 2000], [{}, {}, {}]],
  ['a row of short ones takes turns', [1000, 100, 150, 100, 1000], [{}, {}, { row: -1 }, { row: 1 }, {}]],
])('%s', (_, lengths, places) => {
  let x = 0;
  const pieces = chainDims([0, ...lengths.map((length) => (x += length))].map((at) => [at, 0]), 'x', 500);
  expect(figurePlaces(pieces, lengths.map(() => WIDTH))).toEqual(places);
});
