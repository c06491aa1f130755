/*
 * Checks the search for an underside with four level plates, stacked at different heights and told
 * apart by their class.
 */
import { expect, test } from 'vitest';
import type { ModelBatch } from '../model/types';
import { undersideOver } from './overhead';

test('the lowest slab over a point counts, whatever else is there', () => {
  // square plates of 4 m about the origin, at these heights
  const plates = [0, 2.5, 2.7, 1] as const;
  // Four corners to a plate, so the vertices of plate i begin at 4 * i.
  const positions = new Float32Array(plates.flatMap((y) => [-2, y, -2, 2, y, -2, 2, y, 2, -2, y, 2]));
  const indices = new Uint32Array(plates.flatMap((_, i) => [0, 1, 2, 0, 2, 3].map((at) => 4 * i + at)));
  const runs = (from: (i: number) => number) => Uint32Array.from(plates, (_, i) => from(i));
  const elems = { ids: runs((i) => 100 + i), t0: runs((i) => 2 * i), tn: runs(() => 2), v0: runs((i) => 4 * i), vn: runs(() => 4) };
  const batches = [{ space: false, positions, indices, elems } as unknown as ModelBatch];
  // Keys start at 100 and classes at 0, which tests that keyBase is subtracted.
  const over = (x: number, classes: string[]) => undersideOver({ batches, keyBase: 100, classOf: new Map(classes.map((name, i) => [i, name])) }, [x, 0, 0.5]);
  // The plates at 0 and 1 are too low to count.
  expect(over(1, ['IfcSlab', 'IfcSlab', 'IfcSlab', 'IfcSlab'])).toBeCloseTo(2.5);
  expect(over(1, ['IfcSlab', 'IfcDuctSegment', 'IfcSlab', 'IfcFurniture'])).toBeCloseTo(2.7);
  // x = 3 lies beyond the edge at 2.
  expect(over(3, ['IfcSlab', 'IfcSlab', 'IfcSlab', 'IfcSlab'])).toBeNull();
});
