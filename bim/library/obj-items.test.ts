/*
 * Feeds short OBJ texts to the reader and checks the triangles, notes and measures that come out.
 * Favourites are tested here as well, over a map that stands in for the browser's storage and over
 * a storage that throws.
 */
import { expect, test } from 'vitest';
import { createFavourites } from './favourites';
import { objItem, readObj } from './obj-items';

test('faces become triangles, and those without their corners are left out', () => {
  const notes: string[] = [];
  // The quad gives two triangles that share corner 0. Counted back from four points, -3 -2 -1 are
  // corners 1, 2 and 3. The last two faces are dropped, with one note for both.
  const mesh = readObj('o Chair one\nv 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\nf 1/1/1 2/2/1 3/3/1 4/4/1\nf -3 -2 -1\nf 1 2 9\nf 1 x 2', notes);
  expect(mesh).toMatchObject({ name: 'Chair one', indices: [0, 1, 2, 0, 2, 3, 1, 2, 3] });
  expect(notes).toHaveLength(1);
  // The first text has no face; in the second a point lacks its z.
  expect([readObj('v 0 0 0', notes), readObj('v 0 0 0\nv 0 0 1\nv 0 0\nf 1 2 3', notes)]).toEqual([null, null]);
});

test('an item stands upright, with its back at the wall, in millimetres', () => {
  // 0.4 m wide, 0.9 m high, 0.5 m deep
  const corners = [0, 0.4].flatMap((x) => [0, 0.9].flatMap((y) => [1, 1.5].map((z) => `v ${x} ${y} ${z}`)));
  // The longest side is 0.9, which is taken as metres. The one note tells that unit.
  const { items: [item], notes } = objItem([...corners, 'f 1 2 4 3', 'f 5 6 8 7', 'f 1 2 6 5'].join('\n'), 'seat.OBJ');
  expect([item.name, item.params, notes.length]).toEqual(['seat', { width: 400, depth: 500, height: 900 }, 1]);
  const { positions } = item.body as { positions: number[] };
  const range = [0, 1, 2].map((k) => [Math.min, Math.max].map((pick) => pick(...positions.filter((_, i) => i % 3 === k))));
  expect(range).toEqual([[-200, 200], [-500, 0], [0, 900]]);
});

test('favourites are kept, whatever the store held before', () => {
  const store = new Map([['halvyn.symbols.favourites', JSON.stringify(['fire/exit', 7, 'x'.repeat(120)])]]);
  const open = () => createFavourites(() => ({ getItem: (key) => store.get(key) ?? null, setItem: (key, value) => void store.set(key, value) }));
  const first = open();
  // Of the stored list only the first entry survives. toggle returns whether the symbol is a
  // favourite afterwards.
  expect([first.list(), first.toggle('plumbing', 'wc'), first.toggle('fire', 'exit')]).toEqual([['fire/exit'], true, false]);
  expect(open().list()).toEqual(['plumbing/wc']);
  const none = createFavourites(() => {
    throw new Error('no storage');
  });
  // Without storage the choice is still remembered by the object itself.
  expect([none.toggle('fire', 'exit'), none.has('fire', 'exit')]).toEqual([true, true]);
});
