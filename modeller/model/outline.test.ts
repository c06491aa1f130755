/*
 * Builds a small model afresh for each test, then moves, reorders and retags its placements and
 * compares the ids, order and matrices that result. Placement ids come from a counter in each
 * holder, so a group that changes holder gets a new id, while reordering keeps the ids and changes
 * only the order of the map.
 */
import { beforeEach, expect, test } from 'vitest';
import { rotation, translation } from '../geometry/vec';
import { Model } from './model';
import { moveTo, reorder } from './outline';
import { addTag, deleteTag, renameTag } from './tags';
import { captureVis } from './visibility';

let model: Model;
const place = (holder: string, def: string, m = translation([1, 0, 0])) => {
  const into = model.def(holder)!;
  into.insts.set(into.next++, { def, m });
  return into.next - 1;
};
/// a holds b, and stands in the model beside c.
beforeEach(() => {
  // The three definitions get the ids d1, d2 and d3 in this order, and the tests name them by
  // those ids.
  model = new Model();
  for (const name of ['a', 'b', 'c']) model.newDef('group', name);
  place('d1', 'd2');
  // The quarter turn makes the matrices matter: a move into d1 that kept the old matrix would land
  // the group elsewhere in the world.
  place('root', 'd1', rotation([0, 0, 1], Math.PI / 2));
  place('root', 'd3', translation([0, 5, 0]));
});
const order = (id = 'root') => [...model.def(id)!.insts].map(([at, { def }]) => [at, def]);

test('a group moves into another one and stays where it is in the world, and hidden in scenes that hide it', () => {
  // The scene hides d3 by its path, [2], which has to follow the move.
  model.scenes = [{ name: 'S', cam: { eye: [1, 1, 1], target: [0, 0, 0], fov: 35, persp: true }, vis: { ...captureVis(model), hidden: [[2]] } }];
  const id = moveTo(model, [], 2, [1], 1, 'after');
  expect(model.scenes[0].vis.hidden).toEqual([[1, id]]);
  expect([order(), order('d1')]).toEqual([[[1, 'd1']], [[1, 'd2'], [id, 'd3']]]);
  // Rounding takes off the float noise of the turn, and adding 0 makes -0 into 0, which toEqual
  // tells apart.
  expect(model.context([1, id])!.m.map((value) => Math.round(value * 1e9) / 1e9 + 0)).toEqual(translation([0, 5, 0]));
  // Back in the root it gets id 3, since 1 and 2 were given out before and the counter doesn't go
  // back.
  moveTo(model, [1], id, [], 1, 'before');
  expect(order()).toEqual([[3, 'd3'], [1, 'd1']]);
});

test('no group moves into itself, or after one that is gone', () => {
  const before = JSON.stringify(model.toJSON());
  place('d3', 'd1');
  const inside = JSON.stringify(model.toJSON());
  expect(() => moveTo(model, [], 1, [1, 1])).toThrow('move_inside');
  expect(() => moveTo(model, [], 1, [1])).toThrow('move_inside');
  expect(() => moveTo(model, [], 1, [], 9)).toThrow('move_gone');
  expect(() => moveTo(model, [], 9, [2])).toThrow('move_gone');
  // The second half proves that the JSON does show placements, so the first would notice a refused
  // move that had changed something.
  expect([JSON.stringify(model.toJSON()) === inside, before === inside]).toEqual([true, false]);
});

// Without 1 the order is [2, 3]; after 2 means index 1, which gives [2, 1, 3]. No reference means
// last.
test.each<[number, number | undefined, 'before' | 'after', number[], boolean]>([
  [1, 1, 'before', [1, 2, 3], false],
  [1, 2, 'before', [1, 2, 3], false],
  [1, 2, 'after', [2, 1, 3], true],
  [3, 1, 'before', [3, 1, 2], true],
  [1, undefined, 'before', [2, 3, 1], true],
])('%i goes to %s, %s it', (id, ref, where, expected, moved) => {
  place('root', 'd3');
  expect([reorder(model.root, id, ref, where), [...model.root.insts.keys()]]).toEqual([moved, expected]);
});

test('a tag’s new name holds for all that wear it, and no two are alike', () => {
  model.root.insts.get(1)!.tag = addTag(model, 'Walls');
  addTag(model, 'Roof');
  // Names clash whatever their case, so ROOF meets Roof, yet below Walls may become walls, as it
  // only meets itself.
  for (const [old, name, key] of [['Walls', 'ROOF', 'taken'], ['Walls', ' ', 'empty'], ['Doors', 'X', 'gone']] as const) expect(() => renameTag(model, old, name)).toThrow(`m3d.tag.${key}`);
  expect([renameTag(model, 'Walls', 'walls'), model.root.insts.get(1)!.tag]).toEqual(['walls', 'walls']);
  deleteTag(model, 'walls');
  expect([model.tags, model.root.insts.get(1)!.tag]).toEqual([[{ name: 'Roof' }], undefined]);
});
