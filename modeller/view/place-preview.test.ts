/*
 * Checks how many triangles and lines ownCount finds in a definition, and where previewOf goes
 * from whole to lines to box, with expected numbers worked out by hand from small shapes.
 */
import { expect, test } from 'vitest';
import { FL_SHARP, Mesh } from '../geometry/mesh';
import { MeshDef } from '../geometry/mesh-def';
import { C_HFL } from '../geometry/mesh-journal';
import { addPolygon } from '../geometry/regions';
import { ident, type Vec3 } from '../geometry/vec';
import { Model } from '../model/model';
import { ownCount, previewOf } from './place-preview';

/**
 * The bits of the index are the coordinates: 5 is binary 101, so corner 5 is [1, 0, 1].
 */
const CORNERS: Vec3[] = Array.from({ length: 8 }, (_, i) => [i & 1, (i >> 1) & 1, i >> 2]);
const BOX = [[0, 2, 3, 1], [4, 5, 7, 6], [0, 1, 5, 4], [2, 6, 7, 3], [0, 4, 6, 2], [1, 3, 7, 5]];

// A closed cube has no open borders, so its lines count only once they are sharp; the lone square
// has four borders and needs no flag.
test('the triangles and lines of meshes and of drawn faces', () => {
  const cube = Mesh.fromLists(CORNERS, BOX);
  expect(ownCount(new MeshDef('d1', '', cube))).toEqual({ tri: 12, seg: 0 });
  for (let h = 0; h < cube.nh; h++) cube._w(C_HFL, h, FL_SHARP);
  expect(ownCount(new MeshDef('d1', '', cube))).toEqual({ tri: 12, seg: 12 });
  expect(ownCount(new MeshDef('d1', '', Mesh.fromLists(CORNERS.slice(0, 4), [[0, 1, 3, 2]])))).toEqual({ tri: 2, seg: 4 });
  const { root } = new Model();
  addPolygon(root, [[0, 0, 0], [3, 0, 0], [3, 3, 0], [0, 3, 0]]);
  addPolygon(root, [[1, 1, 0], [2, 1, 0], [2, 2, 0], [1, 2, 0]]);
  expect(ownCount(root)).toEqual({ tri: 10, seg: 8 }); // 8 around the hole and 2 in it
});

test('a component is drawn whole, as lines or as its box by what stands in it', () => {
  const model = new Model();
  const tile = model.newDef('component');
  addPolygon(tile, [[0, 0, 0], [1, 0, 0], [1, 1, 0], [0, 1, 0]]);
  const many = (count: number) => {
    const def = model.newDef('component');
    for (let i = 0; i < count; i++) def.insts.set(def.next++, { def: tile.id, m: ident() });
    return previewOf(model, def);
  };
  // Each tile gives 2 triangles and 4 lines: 10,000 tiles just meet the 20,000 triangles, 15,000
  // just meet the 60,000 lines.
  expect([many(10_000), many(10_001), many(15_000), many(15_001)]).toEqual(['whole', 'lines', 'lines', 'box']);
});
