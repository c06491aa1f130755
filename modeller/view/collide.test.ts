/*
 * Pushes one box about among walls, a floor, a sheet and a bar, and checks how far Collider lets
 * it go. `box` adds groups to the shared model, which is made afresh before each test, and `go`
 * builds a new scene and collider for each push.
 */
import { beforeEach, expect, test } from 'vitest';
import { addPolygon } from '../geometry/regions';
import { pushPull } from '../geometry/surface';
import type { Vec3 } from '../geometry/vec';
import { Model } from '../model/model';
import { Collider } from './collide';
import { PickScene } from './scene';

let model: Model;
/// A box as a group of its own; gives its placement.
function box([x, y, z]: Vec3, [w, d, h]: Vec3): number {
  const def = model.newDef('group');
  addPolygon(def, [[x, y, z], [x + w, y, z], [x + w, y + d, z], [x, y + d, z]], [0, 0, 1]);
  pushPull(def, [...def.faces.keys()][0], h);
  const id = model.root.next++;
  model.root.insts.set(id, { def: def.id, m: [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1] });
  return id;
}
const go = (id: number, way: Vec3) => {
  const { delta, hit } = new Collider(new PickScene(model), ({ path }) => path[0] === id).clamp(way);
  // Rounding hides the tolerances, and `|| 0` turns -0 into 0, since toEqual tells the two apart.
  return [delta.map((value) => Math.round(value * 1e4) / 1e4 || 0), hit];
};
beforeEach(() => {
  model = new Model();
});

test('a box stops at a wall, at an equal box, and at a thin sheet', () => {
  const mover = box([0, 0, 0], [1, 1, 1]);
  box([1.5, -2, 0], [0.2, 5, 3]);
  expect(go(mover, [2, 0, 0])).toEqual([[0.5, 0, 0], true]);
  expect(go(mover, [0.4, 0, 0])).toEqual([[0.4, 0, 0], false]);
  expect(go(mover, [-5, 0, 0])).toEqual([[-5, 0, 0], false]);
  box([0, 3, 0], [1, 1, 1]);
  // The corners run exactly onto the other box's rim, which is no touch; the middles of the faces
  // stop it, at 3 - 1 = 2.
  expect(go(mover, [0, 9, 0])).toEqual([[0, 2, 0], true]);
  addPolygon(model.root, [[-1, -1, 4], [3, -1, 4], [3, 3, 4], [-1, 3, 4]]);
  model.root.rev++;
  expect(go(mover, [0, 0, 1000])).toEqual([[0, 0, 3], true]);
});

test('what stands on a floor or beside a wall slides along it, and leaves it', () => {
  box([-5, -5, -1], [20, 20, 1]);
  box([0, 1, 0], [3, 1, 1]);
  const mover = box([0, 0, 0], [1, 1, 1]);
  expect(go(mover, [2, 0, 0])).toEqual([[2, 0, 0], false]);
  expect(go(mover, [0, 0, 2])).toEqual([[0, 0, 2], false]);
  expect(go(mover, [0, -2, 0])).toEqual([[0, -2, 0], false]);
  // With no gap below, nothing of the way is left, yet it counts as a hit.
  expect(go(mover, [0, 0, -1])).toEqual([[0, 0, 0], true]);
  expect(go(mover, [0, 1, 0])).toEqual([[0, 0, 0], true]);
});

test('two bars that cross touch with their edges', () => {
  const mover = box([-2, -0.1, 2], [4, 0.2, 0.2]);
  box([-0.1, -2, 0], [0.2, 4, 0.2]);
  // No corner or face middle of one bar meets the other; only the edges do, after 2 - 0.2 = 1.8.
  expect(go(mover, [0, 0, -5])).toEqual([[0, 0, -1.8], true]);
});
