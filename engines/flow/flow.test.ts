/*
 * Holds friction, sizing and network trees to values from charts or worked by hand. Friction gives
 * the loss by which a duct's diameter is found, and the rows of a size table are what a pipe is
 * picked from. Input without an answer must give NaN, null or an empty list, not an exception.
 */
import { expect, test } from 'vitest';
import { accumulate, brPipeSize, buildTree, colebrook, diameterFor, pathTo, pipeForFlow, pipeSize, sizeSection, sizesFor, type Piece } from '.';

test.each([
  [2000, 0, 0.032], // laminar: 64 / Re
  [1e5, 0, 0.018], // Moody's chart, smooth pipe
  [1e7, 0.001, 0.0197], // fully rough: 1 / (2 log 3.7/0.001)²
])('friction at Re %d and roughness %d', (Re, rel, f) => expect(colebrook(Re, rel)).toBeCloseTo(f, 4));

test('a round duct for 1000 L/s at 1 Pa/m', () => {
  // by hand, at 440 mm: 6.58 m/s, Re 1.9e5, f 0.0171 (Moody), so 0.0171 / 0.44 · ½ · 1.2 · 6.58² = 1.0 Pa/m
  expect(diameterFor(1, 1)).toBeCloseTo(0.44, 2);
  expect(colebrook(0, 0)).toBeNaN();
  expect(diameterFor(1e6, 0.1)).toBeNaN();
  expect(sizeSection({ q: 1000, rate: 1, shape: 'rect', u: 'mm' })).toBeNull(); // without a height
  // At 150 mm high, a duct for this flow gets far wider than high; a size still comes back, with a
  // note.
  expect(sizeSection({ q: 1000, rate: 1, shape: 'rect', h: 150, u: 'mm' })?.note).toBe('aspect');
});

test('sizes as the standards have them', () => {
  expect(pipeSize('steel', '40', '2')).toMatchObject({ od: 2.375, wall: 0.154, dn: 50, nps: 2 });
  expect(pipeSize('steel', '40', '1-1/4')?.nps).toBe(1.25);
  expect(pipeSize('pex', 'SDR9', '1/2')).toMatchObject({ od: 0.625, wall: 0.07 });
  expect([pipeSize('steel', '160', '2'), pipeSize('copper', 'X', '2'), brPipeSize('pvc-sold', 'SN', '25')]).toEqual([null, null, null]);
  expect(brPipeSize('pvc-sold', 'PN750', '25')).toMatchObject({ odMm: 25, label: 'DN25' });
  expect(sizesFor('copper', 'X')).toEqual([]);
  const rows = sizesFor('copper', 'L').map((size) => pipeSize('copper', 'L', size)!);
  expect(pipeForFlow(rows, 10, 5)?.size).toBe('1'); // 10 gal/min: 6.6 ft/s in 3/4", 3.9 ft/s in 1"
  // No flow picks no pipe, not the smallest one.
  expect(pipeForFlow(rows, 0, 5)).toBeNull();
});

test('a network carries the sum of what lies beyond, and tells of loops and loose pieces', () => {
  const piece = (id: string, a: string, b: string): Piece => ({ id, a, b, verts: [], dz: 10, bends: [] });
  // From A, piece 1 is met at its `b` and turned, so its dz becomes -10. Pieces 2 and 3 reach C
  // and D first, which leaves 4 to close the loop.
  const tree = buildTree([piece('1', 'B', 'A'), piece('2', 'B', 'C'), piece('3', 'B', 'D'), piece('4', 'C', 'D'), piece('5', 'X', 'Y')], 'A');
  expect(tree.segOf.get('1')).toMatchObject({ a: 'A', b: 'B', dz: -10 });
  expect([tree.cycles, tree.unreached]).toEqual([['4'], ['5']]);
  // 2 at C and 3 at D join at B.
  expect(accumulate(tree, new Map([['C', 2], ['D', 3]])).get('1')).toBe(5);
  expect(pathTo(tree, 'D')).toEqual(['1', '3']);
});
