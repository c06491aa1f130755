import { expect, test } from 'vitest';
import { baseItem, type LibraryItem } from '../../write/library-item';
import type { Placement } from '../../write/placer';
import { boxFromItem, CLIP_KEY, elementsClip, pickStorey, placementClip, readClip, writeClip } from './clips';
import { elementText } from './element-text';

const placement = (given: Partial<Placement>): Placement => ({
  id: 7, guid: 'g', name: 'Oven', storey: 3, x: 1, y: 2, z: 0, rot: 90, itemNumber: '4', quantity: 1, notes: '', equipment: {}, uuid: 'u', version: 2, variant: '', sha256: '', ...given,
});

/// A store with room for so many characters.
function store(most = Infinity) {
  const kept = new Map<string, string>();
  return {
    getItem: (key: string) => kept.get(key) ?? null,
    removeItem: (key: string) => void kept.delete(key),
    setItem(key: string, text: string) {
      // Throws as a browser's store does when it is full; `writeClip` relies on that to notice.
      if (text.length > most) throw new Error('full');
      kept.set(key, text);
    },
  };
}

test('quantities, turns and long lists are held to what a clip can say', () => {
  // 'many' is no number and 0 and -5 are too low, so all become 1; 2.6 is rounded.
  for (const [quantity, kept] of [['many', 1], [0, 1], [-5, 1], [2.6, 3]] as const) expect(placementClip(placement({ quantity: quantity as number })).quantity).toBe(kept);
  const clip = elementsClip(Array.from({ length: 500 }, (_, i) => ({ id: i + 1 })), { rot: -90 });
  expect([clip.ids.length, clip.count, clip.rot]).toEqual([200, 500, 270]);
  // Every second value is null, to show which entries are dropped.
  const variant = (id: string) => placementClip(placement({}), { meta: { variant: { id, name: '', values: Object.fromEntries(Array.from({ length: 30 }, (_, i) => [`v${i}`, (i % 2 ? i : null) as number])) } } }).meta!.variant;
  // A blank is not allowed in the id, and without a good id there is no variant at all.
  expect(variant('with blank')).toBeNull();
  // The first 24 of 30 values are looked at, and the 12 with odd numbers among them remain.
  expect(Object.keys(variant('wide')!.values)).toHaveLength(12);
});

test('a clip that doesn’t fit goes without its item, or not at all; an older one never stays in its place', () => {
  const item = { ...baseItem('Oven'), description: 'x'.repeat(2000) } as LibraryItem;
  const clip = placementClip(placement({}), { item, model: 'm' });
  // Too small for the description of 2000 characters, but large enough for the rest.
  const small = store(1500);
  expect(writeClip(small, clip)).toEqual({ stored: true, withoutItem: true });
  expect(readClip(small)).toEqual({ ...clip, item: null });
  const tiny = store(100);
  // Stands for an older clip, which has to be gone after the failed write.
  tiny.setItem(CLIP_KEY, '{}');
  expect(writeClip(tiny, { ...clip, item: null })).toEqual({ stored: false, withoutItem: false });
  expect(tiny.getItem(CLIP_KEY)).toBeNull();
  for (const text of ['', '{"format":"other"}', 'null']) expect(readClip({ ...tiny, getItem: () => text })).toBeNull();
});

test('the storey of a paste: the same, one of that name, the nearest', () => {
  const storeys = [{ id: 1, name: 'Ground', elevation: 0 }, { id: 2, name: ' First ', elevation: 6000 }];
  const at = (storey: number | null, storeyName: string, storeyElevation: number | null, same = false) => pickStorey({ storey, storeyName, storeyElevation }, storeys, same);
  // The id wins, although name and elevation both point to the other storey.
  expect(at(2, 'Ground', 0, true)).toEqual({ id: 2, how: 'same' });
  expect(at(2, 'first', 0)).toEqual({ id: 2, how: 'name' });
  // 3000 is as far from 0 as from 6000; the earlier storey is taken.
  expect(at(null, 'Roof', 3000)).toEqual({ id: 1, how: 'elevation' });
  expect(at(null, 'Roof', null)).toEqual({ id: 1, how: 'first' });
});

test('a flat body has the box of the item’s plan, and an item with nothing a box all the same', () => {
  const item = (body: unknown) => ({ ...baseItem('Oven'), plan: [], body }) as unknown as LibraryItem;
  const usual = { x0: -300, y0: -300, z0: 0, x1: 300, y1: 0, z1: 900 };
  // All x are 5, so the mesh has no width. The plan is empty too, which leaves the usual box.
  expect(boxFromItem(item({ type: 'mesh', positions: [5, 0, 0, 5, 100, 0, 5, 100, 200], indices: [0, 1, 2] }))).toEqual(usual);
  expect(boxFromItem(item(null))).toEqual(usual);
  expect(boxFromItem(item({ type: 'box', x: 1, y: 2, w: 10, d: 20, h: 30 }))).toEqual({ x0: 1, y0: 2, z0: 0, x1: 11, y1: 22, z1: 30 });
});

test('an element with no values is one line of text', () => {
  expect(elementText({ cls: 'IfcWall', name: '', sets: [{ name: 'Pset_WallCommon', rows: [{ name: 'IsExternal', value: null }] }] }).trim().split('\n')).toHaveLength(1);
});
