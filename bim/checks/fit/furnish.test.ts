/*
 * Furnishes plain rectangular rooms and checks what gets placed and what is skipped. The helper
 * runs the generator to its end in a room with one corner at the origin, the door at the wall y =
 * 0 and the window at the wall opposite. For the usual rooms the placed pieces are turned back
 * into the input of the fit check, which must then find nothing wrong. The last test looks at the
 * floor under stairs and landings by itself.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { runThrough } from '../../../base/slices';
import { type FitPiece, fitRows } from './fit-check';
import { furnish, ROOM_KINDS, roomKind, type RoomKind } from './furnish';
import { stairFloor } from './stair-floor';

const box = (w: number, d: number) => ({ poly: [[0, 0], [w, 0], [w, d], [0, d]] as Point[], holes: [] });
const door = { label: 'D1', p: [700, -100] as Point, w: 900, h: 2100 };
const window = (w: number, d: number) => ({ p: [w / 2, d + 100] as Point, w: 1200, sill: 900 });
const furnished = (w: number, d: number, kind: RoomKind, standing: FitPiece[] = []) => {
  const { placed, skipped } = runThrough(furnish(box(w, d), [door], [window(w, d)], standing, kind));
  return { placed, skipped, keys: placed.map(({ model }) => model.key) };
};

// The two plain "Room" cases match no name, so their area decides: 4 m² gives a bath, 30 m² a
// living room.
test.each([['B12 Master bedroom', 2e7, 'bedroom'], ['Bathroom 1', 2e7, 'bath'], ['4 Study', 9e6, 'study'], ['A201 Hallway', 7e6, 'hall'], ['Room', 4e6, 'bath'], ['Room', 3e7, 'living']])('%s is furnished as %s', (name, area, kind) => expect(roomKind(name, area)).toBe(kind));

test.each(ROOM_KINDS)('a usual room becomes a %s in which everything works', (kind) => {
  const [w, d] = kind === 'bath' ? [3000, 2400] : [5000, 4000];
  const { placed, skipped } = furnished(w, d, kind);
  expect(skipped).toEqual([]);
  const pieces = placed.map(({ model, size, x, y, rot }, at): FitPiece => {
    const angle = (rot * Math.PI) / 180;
    // A placed piece is given by the middle of its back, a FitPiece by its own middle, hence half
    // the depth is added towards the front. At rot 0 that is y - d / 2.
    return { id: String(at), label: { officechair: 'Office chair', coffeetable: 'Coffee table', bedside: 'Bedside table' }[model.key] ?? model.key, x: x + (Math.sin(angle) * size[1]) / 2, y: y - (Math.cos(angle) * size[1]) / 2, rot, w: size[0], d: size[1], h: size[2] };
  });
  expect(fitRows(box(w, d), [door], pieces, { walk: 600 }).filter(({ ok }) => !ok).map(({ id, check, got, other }) => [pieces[Number(id)].label, check, got, other])).toEqual([]);
});

test('small rooms get smaller pieces, and what stands there is not placed again', () => {
  expect(furnished(2600, 3200, 'bedroom').placed[0].size[0]).toBeLessThan(1600);
  expect(furnished(1500, 1500, 'bedroom')).toMatchObject({ placed: [], skipped: [expect.any(String), expect.any(String)] });
  // \b sees no word boundary between an underscore and a letter, so the bed counts only if
  // isCalled gets past that.
  const bed: FitPiece = { id: 'b', label: 'M_Bed-Standard', x: 4000, y: 2950, rot: 0, w: 1800, d: 2050, h: 900 };
  expect(furnished(5000, 4000, 'bedroom', [bed]).keys).toEqual(['wardrobe']);
});

test('no furniture on a stair, nor over it', () => {
  const walk = [0, 1, 2].map((n) => ({ p: [1000, 1000 + n * 280] as Point, z: n * 180 }));
  const stair = { guid: 's', name: '', storey: 1, walk, width: 900, parts: new Set<string>(), ends: [{ storey: 1, p: [1000, 900] as Point }, { storey: 2, p: [1100, 1560] as Point }] };
  // On storey 2 the walk is shifted to end at the upper end, by [100, 0], which takes its last
  // point from x = 1000 to 1100.
  const at = (storey: number) => stairFloor({ stairs: [stair], ramps: [], landings: [{ storey: 3, points: [[0, 0], [500, 1500], [1000, 3000]] }] }, storey).map(({ x, y, w, d }) => [x, y, w, d]);
  expect([at(1)[2], at(2)[2], at(3), at(4)]).toEqual([[1000, 1560, 900, 900], [1100, 1560, 900, 900], [[500, 1500, 1000, 3000]], []]);
});
