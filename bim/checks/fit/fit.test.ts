/*
 * Checks the furniture rules on plain numbers in millimetres, without a model or a panel. One
 * rectangular room and one door serve most cases, and small builders keep each case down to the
 * figures that matter. The first tests cover the geometry and the door rule alone; later ones send
 * whole sets of furniture through fitRows, turn a failed row into a problem, and search for a free
 * place.
 */
import { expect, test } from 'vitest';
import { runThrough } from '../../../base/slices';
import type { Point } from '../../../base/plane';
import { fitProblems, type FitPiece, fitRows, fits, overlapDepth, passesDoor, pieceRect, stickOut, wayGrid, whatIf } from './fit-check';

const room = { poly: [[0, 0], [4000, 0], [4000, 3000], [0, 3000]] as Point[], holes: [] };
/**
 * x and y are the middle of the piece. The label doubles as id, so that failures can be read by
 * name.
 */
const piece = (label: string, x: number, y: number, w: number, d: number, h = 800, rot = 0): FitPiece => ({ id: label, label, x, y, w, d, h, rot });
/**
 * The middle of the opening lies 100 mm outside the room's edge, as it would within a wall.
 */
const door = { label: 'D1', p: [500, -100] as Point, w: 900, h: 2100 };

// A height of 0 sets no limit, nor does a width of 0. Upright, the smaller side counts: 1000
// against 900 is 100 over. Laid on its side, the 800 mm height passes the width and 950 passes the
// height.
test.each([
  [[1000, 600, 2000], [900, 0], { ok: true, how: 'upright' }],
  [[1000, 1000, 2100], [900, 0], { ok: false, over: 100 }],
  [[2000, 950, 2100], [900, 2100], { ok: false, over: 50 }],
  [[2000, 950, 800], [900, 2100], { ok: true, how: 'side' }],
  [[9000, 9000, 9000], [0, 0], { ok: true }],
])('a piece of %j through a door of %j', ([w, d, h], [dw, dh], pass) => expect(passesDoor({ w, d, h }, { w: dw, h: dh })).toMatchObject(pass));

test('rectangles', () => {
  // These two share the edge at x = 500, and touching is no overlap. Moved to 900, the second
  // reaches 100 mm into the first.
  const [a, b] = [pieceRect(piece('a', 0, 0, 1000, 500)), pieceRect(piece('b', 1000, 0, 1000, 500))];
  expect([overlapDepth(a, b), Math.round(overlapDepth(a, pieceRect(piece('c', 900, 0, 1000, 500))))]).toEqual([0, 100]);
  expect([fits(room, pieceRect(piece('at the wall', 500, 2750, 1000, 500))), Math.round(stickOut(room, pieceRect(piece('out', 500, 2850, 1000, 500))) / 10)]).toEqual([true, 10]);
  const notched = { poly: [[0, 0], [4000, 0], [4000, 3000], [2200, 3000], [2200, 2500], [1800, 2500], [1800, 3000], [0, 3000]] as Point[], holes: [] };
  // The corners, at x 1500 and 2500, y 2450 and 2950, all lie in the room; only the notch between
  // 1800 and 2200 cuts the piece. Testing corners alone would miss it.
  expect(stickOut(notched, pieceRect(piece('across a notch', 2000, 2700, 1000, 500)))).toBeGreaterThanOrEqual(1);
  // Cells grow with the room to bound the work: 100 m at 305 mm is about 328 cells a side, against
  // 300 for the small room.
  expect([wayGrid({ poly: [[0, 0], [3000, 0], [3000, 3000], [0, 3000]], holes: [] }, [], []).cell, wayGrid({ poly: [[0, 0], [1e5, 0], [1e5, 1e5], [0, 1e5]], holes: [] }, [], []).cell]).toEqual([10, 305]);
});

const failed = (pieces: FitPiece[]) => fitRows(room, [door], pieces).filter(({ ok }) => !ok).map(({ id, check }) => `${id}: ${check}`);

test('a room with furniture', () => {
  const bed = piece('Bed', 3000, 2000, 1600, 2000);
  // The rug reaches under the bed, but at 10 mm high it causes no failure.
  expect(failed([bed, piece('Rug', 2000, 1500, 3000, 2000, 10)])).toEqual([]);
  // too near to open its doors
  expect(failed([bed, piece('Wardrobe', 3000, 310, 1200, 600)])).toContain('Wardrobe: front');
  // chairs stand under their table, and are moved when one passes
  expect(failed([piece('Table', 2500, 1500, 1400, 800), piece('Chair 1', 2500, 1000, 450, 450), piece('Chair 2', 2500, 2000, 450, 450, 800, 180)])).toEqual([]);
  // A ends at x = 1500 and B begins at 1400. The pair is reported once, under its first piece.
  expect(failed([piece('Box A', 1000, 2500, 1000, 1000), piece('Box B', 1900, 2500, 1000, 1000)])).toEqual(['Box A: overlap']);
  // a shelf across the room leaves 300 mm
  expect(failed([piece('Shelf', 1850, 1600, 3700, 300, 1800), piece('Sofa', 2000, 2600, 2000, 800)])).toContain('Sofa: way');
  // It stands well where it is, but both 1300 and 2200 exceed the 900 mm door, so no way of
  // tilting helps.
  expect(failed([piece('Piano', 2000, 2300, 2500, 1300, 2200)])).toEqual(['Piano: door']);
});

test('failed checks become problems', () => {
  const [problem] = fitProblems([{ id: 'g', check: 'front', need: 600, got: 200, ok: false }], { label: () => 'Bed', t: (key, values) => `${key} ${values?.piece as string}` });
  expect(problem).toMatchObject({ id: 'fit:room:g:front', code: 'fit.front', severity: 'note', text: 'mw64.p.front Bed', about: [{ id: 'g', label: 'Bed' }] });
});

test('where another piece would fit', () => {
  const place = (w: number, d: number, h = 2000) => runThrough(whatIf(room, [door], [{ p: [4100, 1500], w: 1200, sill: 900 }], [piece('Bed', 1000, 2000, 1600, 2000)], { w, d, h }));
  const found = place(1200, 600)!;
  expect([fits(room, pieceRect(found)), overlapDepth(pieceRect(found), pieceRect(piece('Bed', 1000, 2000, 1600, 2000)))]).toEqual([true, 0]);
  // a tall one not before the window, one that is too large nowhere
  expect(Math.hypot(found.x - 4000, found.y - 1500)).toBeGreaterThan(600);
  // 4100 is longer than the longest wall, 4000.
  expect(place(4100, 600)).toBeNull();
});
