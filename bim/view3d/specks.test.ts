/*
 * Lays eight boxes out in a row, fits `Specks` to them, and checks through the point positions and
 * the `visible` flag when dots show.
 */
import { Box3, Group } from 'three';
import { expect, test } from 'vitest';
import { boxes, modelOf } from '../../tests/page/view3d/house';
import { Visibility } from '../model/visibility';
import { batchMesh, type ModelLayer } from './layers';
import { Specks } from './specks';

/// Eight boxes of 0.7 m, each so many metres from the next.
const spread = (apart: number, change = (_pos: Float32Array) => {}) => {
  const made = boxes(8);
  made.pieces.forEach(({ pos }, i) => {
    for (let k = 0; k < pos.length; k += 3) pos[k] += i * apart;
    if (!i) change(pos);
  });
  const layer = { group: new Group(), meshes: modelOf(made).batches.map((batch) => batchMesh(batch, [])) } as unknown as ModelLayer;
  const whole = new Box3();
  for (const { geometry } of layer.meshes) whole.union(geometry.boundingBox!);
  return { layer, whole };
};

test('small things far apart show as dots in a wide view, a hidden one does not, and anything large ends it', () => {
  const specks = new Specks();
  const vis = new Visibility();
  const { layer, whole } = spread(100);
  specks.fit([layer], whole, vis);
  const dots = () => {
    const { position } = specks.points.geometry.attributes;
    // A hidden element keeps its slot in the buffer and is only moved to y = -1e9, so `count`
    // stays 8 and the height tells which dots show.
    return Array.from({ length: position.count }, (_, i) => position.getY(i)).filter((y) => y > -1e6).length;
  };
  expect(dots()).toBe(8);
  specks.follow(500);
  expect(specks.points.visible).toBe(true);
  specks.follow(5);
  expect(specks.points.visible).toBe(false);
  vis.hide([100]);
  specks.change([100], vis);
  expect(dots()).toBe(7);

  // Both cases exceed the limit of 1/150 of the whole: 1 m apart it is about 0.05 m, and here
  // about 4.7 m against one corner pulled out 50 m.
  const large = spread(100, (pos) => void (pos[0] += 50));
  for (const other of [spread(1), large]) {
    specks.fit([other.layer], other.whole, vis);
    specks.follow(1e6);
    expect(specks.points.visible).toBe(false);
  }
});
