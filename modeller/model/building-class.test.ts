/*
 * Checks how placements are given a class and a status, and how far down `localBox` looks for
 * faces.
 */
import { expect, test } from 'vitest';
import { vAdd } from '../geometry/def';
import { addPolygon } from '../geometry/regions';
import { ident, translation } from '../geometry/vec';
import { localBox, setBuildingClass } from './building-class';
import { Model } from './model';
import { defFrom, defToJSON } from './stored';

test('groups take a class and a status together, and lose them again', () => {
  const { root } = new Model();
  for (const id of [1, 2]) root.insts.set(id, { def: 'd1', m: ident() });
  // There is no placement 3, so it is passed over and the count is 2.
  expect(setBuildingClass(root, [1, 2, 3], { cls: 'IfcWall', status: 'NEW' })).toBe(2);
  setBuildingClass(root, [1], { cls: '' });
  // A status that isn't in the list is taken away, just as an empty one is.
  setBuildingClass(root, [2], { status: "x');#1=" });
  expect([...root.insts.values()].map(({ ifcClass, ifcStatus }) => [ifcClass, ifcStatus])).toEqual([[undefined, 'NEW'], ['IfcWall', undefined]]);
  // a class is written into IFC files as it stands
  root.insts.get(1)!.ifcClass = "IfcWall('x');#1=IfcSlab";
  expect(defFrom(defToJSON(root)).insts.get(1)!.ifcClass).toBeUndefined();
});

test('the box of a definition is that of its faces, as deep as twelve groups', () => {
  const model = new Model();
  const defs = Array.from({ length: 14 }, () => model.newDef('group'));
  addPolygon(defs[13], [[0, 0, 0], [1, 0, 0], [1, 2, 0]]);
  vAdd(defs[13], [9, 9, 9]);
  defs.slice(0, 13).forEach((def, i) => def.insts.set(1, { def: defs[i + 1].id, m: translation([1, 0, 0]) }));
  // The faces lie in the last of 14 definitions, 13 levels below the first, which is beyond the
  // limit of 12. From the second they are 12 levels down, each adding 1 along x. The loose corner
  // at 9 belongs to no face and doesn't widen the box.
  expect([localBox(model, defs[0]), localBox(model, defs[1])]).toEqual([null, { min: [12, 0, 0], max: [13, 2, 0] }]);
});
