/*
 * Gives definitions new sizes and checks that only what lies at the far side has moved. The first
 * test resizes a table in place and goes through the refusals; the second makes resized copies and
 * follows them through purging, saving and loading.
 */
import { expect, test } from 'vitest';
import { addPolygon } from '../geometry/regions';
import { pushPull, solidInfo } from '../geometry/surface';
import { ident } from '../geometry/vec';
import { Model } from './model';
import { fittedCopy, setDefSize } from './resize';

test('a table gets longer without thicker legs, and what is flat or empty says so', () => {
  const model = new Model();
  const block = (w: number, d: number, h: number) => {
    const def = model.newDef('component');
    addPolygon(def, [[0, 0, 0], [w, 0, 0], [w, d, 0], [0, d, 0]], [0, 0, 1]);
    pushPull(def, [...def.faces.keys()][0], h);
    return def;
  };
  // The top is 2 long and the legs 0.1 wide, so the right leg, placed at 1.9, ends flush with the
  // far side.
  const [table, leg] = [block(2, 1, 0.05), block(0.1, 0.1, 0.7)];
  const [left, right] = [0, 1.9].map((x) => {
    const id = table.next++;
    table.insts.set(id, { def: leg.id, m: [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, 0, -0.7, 1] });
    return id;
  });
  // The far side moves by 3 - 2 = 1. The right leg reaches it and lies wholly beyond the middle at
  // 1, so its placement goes from 1.9 to 2.9; the left one stays.
  setDefSize(model, table.id, 0, 3);
  expect(solidInfo(table).volume).toBeCloseTo(0.15);
  expect([left, right].map((id) => table.insts.get(id)!.m[12])).toEqual([0, 2.9]);
  expect(model.bbox(table)!.max[0]).toBeCloseTo(3);
  const flat = model.newDef('group');
  expect(() => setDefSize(model, flat.id, 2, 1)).toThrow('it_is_empty');
  addPolygon(flat, [[0, 0, 0], [1, 0, 0], [1, 1, 0]]);
  expect(() => setDefSize(model, flat.id, 2, 1)).toThrow('flat_that_way');
  // The size is checked before the box's extent, and x isn't flat here anyway.
  expect(() => setDefSize(model, flat.id, 0, 0)).toThrow('above_zero');
});

test('a fitted copy leaves its component alone, is there once for each size, and keeps the component', () => {
  const model = new Model();
  const def = model.newDef('component', 'Shelf');
  addPolygon(def, [[0, 0, 0], [1, 0, 0], [1, 1, 0], [0, 1, 0]], [0, 0, 1]);
  // The shelf is flat, and the 0 asked for in z matches that, so no resize is tried along z, which
  // would be refused.
  const copy = fittedCopy(model, def, [2, 1, 0])!;
  // A copy of a copy is made from the component itself, so its fits names the component and not
  // the first copy.
  expect([fittedCopy(model, def, [2, 1, 0]) === copy, fittedCopy(model, copy, [3, 1, 0])!.fits, copy.name]).toEqual([true, def.id, 'Shelf #1']);
  model.root.insts.set(model.root.next++, { def: copy.id, m: ident() });
  // The copy of length 3 goes, as nothing places it; the component isn't placed either, but stays
  // because the placed copy names it.
  model.purge();
  const again = new Model();
  again.load(JSON.parse(JSON.stringify(model.toJSON())));
  again.purge();
  expect([...again.defs.values()].map(({ id, fits }) => [id, fits])).toEqual([['root', undefined], [def.id, undefined], [copy.id, def.id]]);
  expect([model.bbox(def)!.max[0], model.bbox(copy)!.max[0]]).toEqual([1, 2]);
  // one group that fills it can't stretch
  const held = model.newDef('component');
  // Its only placement starts at 0, short of the middle at 0.5, so it doesn't move and the size
  // can't be reached. The trial copy is taken out again, which leaves four definitions: root,
  // shelf, copy and this one.
  held.insts.set(held.next++, { def: def.id, m: ident() });
  expect([fittedCopy(model, held, [2, 1, 0]), model.defs.size]).toEqual([null, 4]);
});
