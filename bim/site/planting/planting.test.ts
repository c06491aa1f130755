/*
 * Exercises the planting code from bare tree meshes up to a whole building with a house, sloping
 * ground and a planted area. The mesh tests need no model: they measure signed volumes and compare
 * figures worked out by hand. The long planting test is one story told in commits, in which a step
 * relies on what the steps before it left in the model, so their order matters. It reads the model
 * afresh after a change instead of trusting what an operation returns. The last test turns library
 * items into species.
 */
import { expect, test } from 'vitest';
import { speciesOfItem } from './species';
import { inPolygon, type Point } from '../../../base/plane';
import { openBuilding } from '../../building/sample-building';
import { drawWalls } from '../../walls/wall-ops';
import { op } from '../../write/operation';
import { placeTerrain } from '../terrain/terrain';
import { make, specOfPlant } from './layout';
import { changePlanting, changeTree, moveTreeIn, placePlanting, placeTree, plantList, readPlantings, readTrees, releasePlanting, removePlantings, removeTrees } from './planting-model';
import { crownRings, prism, revolve, SHAPES, treeKey, treeMesh, treeOutline, treeSpec } from './tree-mesh';

/// The volume of a closed mesh that faces outwards; every edge must run once each way.
function volume({ positions: p, indices }: { positions: number[]; indices: number[] }): number {
  // Directed edges, written as "a b". Two neighbouring triangles wound alike run their common edge
  // in opposite directions, so the same direction twice means a flipped or doubled triangle.
  const edges = new Set<string>();
  let six = 0;
  for (let i = 0; i < indices.length; i += 3) {
    const [a, b, c] = indices.slice(i, i + 3);
    for (const edge of [`${a} ${b}`, `${b} ${c}`, `${c} ${a}`]) {
      expect(edges.has(edge)).toBe(false);
      edges.add(edge);
    }
    const [ax, ay, az, bx, by, bz, cx, cy, cz] = [a, b, c].flatMap((v) => p.slice(3 * v, 3 * v + 3));
    // Six times the signed volume of the tetrahedron from the origin to this triangle. Over a
    // closed surface the parts outside cancel, and the sum is positive when the triangles face
    // outwards.
    six += ax * (by * cz - bz * cy) - ay * (bx * cz - bz * cx) + az * (bx * cy - by * cx);
  }
  // An edge without its reverse borders a hole.
  for (const edge of edges) expect(edges.has(edge.split(' ').reverse().join(' '))).toBe(true);
  return six / 6;
}

test('trees of every shape are closed and face outwards', () => {
  for (const shape of SHAPES) {
    const { wood, leaves } = treeMesh(treeSpec({ height: 10, crown: 6, shape }), 1);
    expect(volume(wood)).toBeGreaterThan(0);
    expect(volume(leaves!)).toBeGreaterThan(20);
  }
  const tube = { positions: [], indices: [] };
  revolve([[1, 0], [1, 2]], tube.positions, tube.indices);
  // With 16 sides the tube holds about 6.12 and the true cylinder 6.28, so the check allows half a
  // unit.
  expect(volume(tube)).toBeCloseTo(2 * Math.PI, 0);
  const stick = { positions: [], indices: [] };
  prism([0, 0, 0], [0, 0, 3], 0.5, stick.positions, stick.indices);
  expect([stick.positions.length / 3, stick.indices.length / 3, volume(stick)]).toEqual([8, 12, expect.closeTo(0.75)]);
  // A weeping crown starts no lower than 0.15 of the height, here 1.5, even where no clear trunk
  // is asked for.
  expect(crownRings(treeSpec({ height: 10, shape: 'weeping', trunkClear: 0 }))[0][1]).toBe(1.5);
  // A crown keeps at least the top tenth: 9.9 is brought down to 9.
  expect(crownRings(treeSpec({ height: 10, trunkClear: 9.9 }))[0][1]).toBe(9);
  expect(treeOutline({ leaf: false }).crown).toEqual([]);
  expect([treeKey({}, 1) === treeKey({}, 7), treeKey({ leaf: false }, 1) === treeKey({ leaf: false }, 7)]).toEqual([true, false]);
});

test('sizes of planted plants', () => {
  expect(specOfPlant({ key: '', kind: 'tree', width: 3.9, height: 6.1 })).toMatchObject({ crown: 3.75, height: 6 });
  expect(specOfPlant({ key: '', kind: 'shrub', width: 0.05, height: 0.3 }).crown).toBe(0.1);
  let drawn = 0;
  // The draw of 0.9 leaves the width midway between 2 and 4, and the counter shows that one number
  // was drawn.
  expect(make({ key: 'a', minWidth: 2, maxWidth: 4 }, () => (drawn++, 0.9), 0)).toMatchObject({ width: 3, height: expect.closeTo(4.8) });
  expect(drawn).toBe(1);
});

test('a planting keeps off the house and stands on the ground; what was moved stays', async () => {
  const { editor, w, levels } = await openBuilding([0]);
  const commit = (operation: Parameters<typeof editor.modelChange>[0]) => editor.modelChange(operation);
  const ring: Point[] = [[0, 0], [0, 8000], [10_000, 8000], [10_000, 0]];
  commit(drawWalls({ storey: levels()[0].guid, typeKey: 'ext-300', segs: ring.map((a, i) => ({ a, b: ring[(i + 1) % 4] })), height: 2800 }));
  commit(placeTree({ x: -5000, y: 0 }));
  expect(readTrees(w())[0]).toMatchObject({ z: 0, kind: 'tree', planting: '' });
  // A plane that rises northwards by one in ten, so the ground lies at y / 10. The lone tree at y
  // = 0 therefore stays at height 0.
  commit(placeTerrain({ points: [-40_000, -40_000, -4000, 40_000, -40_000, -4000, 40_000, 40_000, 4000, -40_000, 40_000, 4000] }));
  expect(readTrees(w())[0].z).toBeCloseTo(0, 1);

  const points: Point[] = [[-20_000, -20_000], [30_000, -20_000], [30_000, 28_000], [-20_000, 28_000]];
  commit(placePlanting({ points, spacing: 5000, mix: [{ key: 'birch', minWidth: 3, maxWidth: 5 }] }));
  const [planting] = readPlantings(w());
  // Reads the model at each call, so it shows the state after the latest commit.
  const own = () => readTrees(w()).filter((tree) => tree.planting === planting.guid);
  expect(planting.count).toBe(own().length);
  // The area is 2400 m² less 80 m² of house; a square grid of 5 m would give about 93 plants.
  expect(own().length).toBeGreaterThan(60);
  for (const { x, y, z } of own()) {
    expect([inPolygon(ring, [x, y]), inPolygon(points, [x, y])]).toEqual([false, true]);
    expect(z).toBeCloseTo(y / 10, 0);
  }
  // There are more than 60 trees but fewer types, so trees must share them.
  expect(w().index.ofType('IFCGEOGRAPHICELEMENTTYPE').length).toBeLessThan(40);

  const first = own()[0];
  // `first` still holds the place read before this move, and the check below counts from there.
  commit(op((run) => ({ id: moveTreeIn(run, first.guid, 500, 500) })));
  // The wider spacing lays the planting out anew. The moved tree must survive with its guid and
  // its new place, at the ground height there.
  commit(changePlanting(planting.guid, { spacing: 8000 }));
  expect(own().find(({ guid }) => guid === first.guid)).toMatchObject({ pinned: true, x: expect.closeTo(first.x + 500, 1), z: expect.closeTo((first.y + 500) / 10, 0) });
  expect([readPlantings(w())[0].count, own().length < 45]).toEqual([own().length, true]);
  commit(removeTrees([own()[3].guid]));
  expect(readPlantings(w())[0].count).toBe(own().length);
  commit(changeTree(first.guid, { spec: { height: 3 } }));
  expect(readTrees(w()).find(({ guid }) => guid === first.guid)!.spec.height).toBe(3);
  expect(plantList(w())).toMatchObject({ total: own().length + 1, rows: [{ key: 'birch' }, { key: 'tree', single: 1 }] });
  commit(releasePlanting(planting.guid));
  expect([readPlantings(w()), readTrees(w()).every(({ planting: of }) => !of)]).toEqual([[], true]);
  // Brings the planting back, so that the next step has one to remove along with its trees.
  editor.undo();
  commit(removePlantings([planting.guid]));
  expect(readTrees(w()).length).toBe(1);
  // The ring is the outline of the house itself, which leaves no room for a plant.
  expect(() => commit(placePlanting({ points: ring, mix: [{ key: 'a' }] }))).toThrow('trp.err.empty');
});

test('plants of an office’s library are offered like the others', () => {
  const attrs = { 'WJ-PLANT-KEY': 'ginkgo-office', 'WJ-PLANT-BOTANICAL': 'Ginkgo biloba', 'WJ-PLANT-TYPE': 'tree', 'WJ-PLANT-HEIGHT-M': '14.5', 'WJ-PLANT-SPREAD-M': '6' };
  const item = { name: 'Maidenhair tree (Ginkgo biloba)', kind: 'symbol', source_attrs: attrs };
  // The bracketed botanical name is cut from the name, metres become millimetres, and the shape is
  // round because the item states no form.
  expect(speciesOfItem(item)).toEqual({ key: 'ginkgo-office', name: 'Maidenhair tree', botanical: 'Ginkgo biloba', kind: 'tree', width: 6000, height: 14_500, shape: 'round' });
  for (const bad of [{ name: 'Chair', source_attrs: {} }, { ...item, source_attrs: { ...attrs, 'WJ-PLANT-TYPE': 'grass' } }, null]) expect(speciesOfItem(bad)).toBeNull();
});
