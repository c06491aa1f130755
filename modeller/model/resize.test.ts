import { expect, test } from 'vitest';
import { addPolygon } from '../geometry/regions';
import { pushPull, solidInfo } from '../geometry/surface';
import { Model } from './model';
import { setDefSize } from './resize';

test('a table gets longer without thicker legs, and what is flat or empty says so', () => {
  const model = new Model();
  const block = (w: number, d: number, h: number) => {
    const def = model.newDef('component');
    addPolygon(def, [[0, 0, 0], [w, 0, 0], [w, d, 0], [0, d, 0]], [0, 0, 1]);
    pushPull(def, [...def.faces.keys()][0], h);
    return def;
  };
  const [table, leg] = [block(2, 1, 0.05), block(0.1, 0.1, 0.7)];
  const [left, right] = [0, 1.9].map((x) => {
    const id = table.next++;
    table.insts.set(id, { def: leg.id, m: [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, 0, -0.7, 1] });
    return id;
  });
  setDefSize(model, table.id, 0, 3);
  expect(solidInfo(table).volume).toBeCloseTo(0.15);
  expect([left, right].map((id) => table.insts.get(id)!.m[12])).toEqual([0, 2.9]);
  expect(model.bbox(table)!.max[0]).toBeCloseTo(3);
  const flat = model.newDef('group');
  expect(() => setDefSize(model, flat.id, 2, 1)).toThrow('it_is_empty');
  addPolygon(flat, [[0, 0, 0], [1, 0, 0], [1, 1, 0]]);
  expect(() => setDefSize(model, flat.id, 2, 1)).toThrow('flat_that_way');
  expect(() => setDefSize(model, flat.id, 0, 0)).toThrow('above_zero');
});
