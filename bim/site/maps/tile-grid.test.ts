/*
 * Checks which matrix and tiles are chosen for a box, how the corner of a WMTS set is read, and
 * what survives of a stored grid. The grids are either the Web Mercator one or a tiny set made by
 * `set`, so that the expected tiles and corners can be worked out by hand.
 */
import { expect, test } from 'vitest';
import { gridTilesAny, readGrid, wmtsGrid, xyzGrid, type TileMatrixSet } from './tile-grid';

test('the tiles over a box of the world, at the zoom that looks sharp', () => {
  // the north-east quarter of the world at a pixel a little larger than that of zoom 2
  const res = 40000;
  // Zoom 2 has 39,136 m per pixel and zoom 1 has 78,272. Up to √2 × 40,000 = 56,569 counts as
  // sharp, so 2 is the coarsest that will do.
  const { matrix, tiles } = gridTilesAny(xyzGrid(), [1, 1, 20037508, 20037508], res);
  expect(matrix.id).toBe('2');
  expect(tiles.map(({ col, row }) => `${col}/${row}`).sort()).toEqual(['2/0', '2/1', '3/0', '3/1']);
  const corner = tiles.find(({ col, row }) => col === 3 && row === 0)!;
  expect(corner.bounds[2]).toBeCloseTo(20037508.3428, 3);
  expect(corner.bounds[1]).toBeCloseTo(10018754.1714, 3);
});

test('a coarser zoom serves where too many tiles would be needed', () => {
  const world = [-2e7, -2e7, 2e7, 2e7] as const;
  // Zoom 3 covers the world with 8 × 8 = 64 tiles, just the default cap; zoom 1 needs 2 × 2 = 4.
  expect(gridTilesAny(xyzGrid(), world, 1).tiles).toHaveLength(64);
  expect(gridTilesAny(xyzGrid(), world, 1, { cap: 4 }).matrix.id).toBe('1');
});

const set = (tl: [number, number], more: Partial<TileMatrixSet> = {}): TileMatrixSet => ({
  code: 31467, crs84: false, latFirst: false, ...more,
  matrices: [{ id: '0', scale: 1e6, tw: 256, th: 256, mw: 10, mh: 10, tl }],
});

test('a WMTS corner is turned round when the layer would lie outside otherwise', () => {
  // The matrix spans 10 × 256 × 280 m = 716,800 m each way. From (3,200,000, 5,800,000) it holds
  // this middle; with the numbers the other way round it doesn't.
  const options = { toSet: () => [3_500_000, 5_500_000] as const, bbox84: [8, 49, 10, 50] as const };
  expect(wmtsGrid(set([5_800_000, 3_200_000]), 'm', options).origin).toEqual([3_200_000, 5_800_000]);
  expect(wmtsGrid(set([3_200_000, 5_800_000]), 'm', options).origin).toEqual([3_200_000, 5_800_000]);
  expect(wmtsGrid(set([90, -180], { code: 4326, latFirst: true }), 'deg').origin).toEqual([-180, 90]);
  expect(wmtsGrid(set([0, 0]), 'm').matrices[0].res).toBeCloseTo(280, 9); // 0.28 mm at 1 : 1,000,000
});

test('a stored grid is read with what of it can be used', () => {
  const matrix = { id: '1', res: 2, tw: 256.9, th: 256 };
  const text = JSON.stringify({ code: 'x', origin: [0, 10], matrices: [matrix, { ...matrix, tw: 5000 }, null] });
  expect(readGrid(text)).toEqual({ code: null, origin: [0, 10], matrices: [{ id: '1', res: 2, tw: 256, th: 256, mw: Infinity, mh: Infinity }] });
  for (const bad of [{}, null, { origin: [0, 0], matrices: [{ ...matrix, res: 0 }] }, { origin: [0], matrices: [matrix] }]) expect(() => readGrid(bad)).toThrow('grid');
  // The length is tested before parsing, so this gives the same error and not one from
  // `JSON.parse`.
  expect(() => readGrid(' '.repeat(200_001))).toThrow('grid');
});
