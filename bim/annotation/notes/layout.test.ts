/*
 * Checks two choices of layout: where the figures of a chain stand, and on which side of its point
 * a level mark has its text. The first needs no model, only piece lengths and figure widths. The
 * second opens a building with two parallel walls.
 */
import { expect, test } from 'vitest';
import { openBuilding } from '../../building/sample-building';
import { drawWalls } from '../../walls/wall-ops';
import { guid } from '../../write/sample-model';
import { annoItems, figurePlaces, type AnnoLook } from './layout';
import { chainDims } from './plan-annos';
import { planContext } from './plan-context';

const WIDTH = 400; // mm that a figure takes at 1:100

test.each<[string, number[], object[]]>([
  ['all have room', [1000, 500], [{}, {}]],
  ['short ones at the ends go outside', [100, 1000, 100], [{ at: -2 }, {}, { at: 3 }]],
  ['one between two figures that leave it no room goes under the line', [450, 100, 450], [{}, { row: -1 }, {}]],
  ['one between long pieces stays', [2000, 100, 2000], [{}, {}, {}]],
  ['a row of short ones takes turns', [1000, 100, 150, 100, 1000], [{}, {}, { row: -1 }, { row: 1 }, {}]],
])('%s', (_, lengths, places) => {
  // Running sums turn lengths into points on the x axis: 1000 and 500 give 0, 1000 and 1500.
  let x = 0;
  const pieces = chainDims([0, ...lengths.map((length) => (x += length))].map((at) => [at, 0]), 'x', 500);
  expect(figurePlaces(pieces, lengths.map(() => WIDTH))).toEqual(places);
});

test('the height at a wall stands on the side where no wall is', async () => {
  const { editor, levels, w } = await openBuilding([0]);
  editor.modelChange(drawWalls({ storey: guid('level0'), typeKey: 'generic-200', segs: [{ a: [0, 0], b: [0, 5000] }, { a: [8000, 0], b: [8000, 5000] }] }), { label: 'x' });
  const look = { scale: 100, turn: 0, heights: { dimension: 2.5 }, units: 'mm' } as unknown as AnnoLook;
  // The sign of the text's distance from the point: -1 is left, 1 is right. At 7900 the wall at
  // 8000 is in the way, so the text goes left.
  const side = (x: number) => {
    const { texts: [{ at }] } = annoItems({ kind: 'spot', view: 'v', level: guid('level0'), ref: { k: 'p', p: [x, 2000] } }, planContext(w(), levels()[0].id), look);
    return Math.sign(at[0] - x);
  };
  expect([-100, 100, 4000, 7900, 8100].map(side)).toEqual([-1, 1, 1, -1, 1]);
});
