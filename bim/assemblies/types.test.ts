/*
 * Checks what giving and changing layered types does to the elements and to the IFC entities
 * behind them. Each test starts from a fresh building with two drawn floors, changes it through
 * committed operations, and reads the floors back from the model. The expected values cover
 * thickness and type key as well as the material relations, which elements may share.
 */
import { beforeEach, expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { readDrawnFloors } from '../floors/drawn-floors';
import { placeDrawnFloor } from '../floors/floor-ops';
import { openBuilding, type SampleBuilding } from '../building/sample-building';
import { elementType, elementTypes } from './element-types';
import { saveElementType, swapElementType } from './type-ops';

let house: SampleBuilding;
const commit = (operation: Parameters<SampleBuilding['editor']['modelChange']>[0]) => house.editor.modelChange(operation);
/**
 * Read anew at each call, so it shows the state after the last commit.
 */
const floors = () => readDrawnFloors(house.w());
const square: Point[] = [[0, 0], [1000, 0], [1000, 1000], [0, 1000]];

// Both floors are 150 thick and have no layered type yet.
beforeEach(async () => {
  house = await openBuilding([0]);
  for (let i = 0; i < 2; i++) commit(placeDrawnFloor({ storey: house.levels()[0].guid, points: square, thickness: 150 }));
});

test('a starter is written once, and gives its layers and its thickness', () => {
  const { w } = house;
  // Two commits on purpose: the second has to find the type that the first one wrote.
  for (const { guid } of floors()) commit(swapElementType([guid], 'floor-screed'));
  expect(floors().map(({ thickness, typeKey }) => [thickness, typeKey])).toEqual([[304, 'floor-screed'], [304, 'floor-screed']]);
  expect(w().index.ofType('IFCSLABTYPE')).toHaveLength(1);
  // Both floors have to point to the same layer set, so the set of their ids has one member.
  const sets = floors().map(({ id }) => w().materialRel(id)?.def);
  expect(new Set(sets).size).toBe(1);
  expect(w().read.refs(w().read.a(sets[0], 'MaterialLayers'))).toHaveLength(4);
  // Once written, the type is listed from the model and no longer as a starter.
  expect(elementTypes(w(), 'floor')[0]).not.toHaveProperty('starter');
  // The kind is read from the key, and a ceiling type is refused for a floor.
  expect(() => commit(swapElementType([floors()[0].guid], 'ceiling-board'))).toThrow('model.err.eltype');
});

test('an element with a shared material leaves the others theirs', () => {
  const { w } = house;
  const [first, second] = floors();
  // Puts both floors on one material relation, so that a change made on the relation itself would
  // reach the second floor too.
  w().run((run) => {
    run.associateMaterial(first.id, run.material('Stone'));
    run.append(run.materialRel(first.id)!.rel, 'RelatedObjects', second.id);
  });
  commit(swapElementType([first.guid], 'floor-concrete'));
  expect(w().read.str(w().read.a(w().materialRel(second.id)!.def, 'Name'))).toBe('Stone');
  expect(w().file.type(w().materialRel(first.id)!.def)).toBe('IFCMATERIALLAYERSET');
});

test('a changed type changes its elements; without a type they keep their size', () => {
  const [first, second] = floors();
  commit(swapElementType([first.guid], 'floor-concrete'));
  const type = elementType('floor', 'floor-concrete', house.w())!;
  // Saved under the same key with one layer of 300. Only the first floor has the type, so the
  // second stays at 150.
  commit(saveElementType({ ...type, name: 'Thick', layers: [{ ...type.layers[0], t: 300 }] }));
  expect(floors().map(({ thickness }) => thickness)).toEqual([300, 150]);
  // Without a type no thickness is passed on, so the floors keep 300 and 150.
  commit(swapElementType([first.guid, second.guid], ''));
  expect(floors().map(({ thickness, typeKey }) => [thickness, typeKey])).toEqual([[300, ''], [150, '']]);
  expect(house.w().typeOf(first.id)).toBeNull();
  // A type without layers is refused.
  expect(() => commit(saveElementType({ ...type, layers: [] }))).toThrow();
});

test('a roof type is written in every schema', async () => {
  const old = await openBuilding([0], { schema: 'IFC2X3' });
  expect(elementTypes(old.w(), 'roof').map(({ key }) => key)).toContain('roof-tiled');
  // The starter is saved as it is, with no elements to take it, and has to come back with its five
  // layers from an IFC2X3 model.
  old.editor.modelChange(saveElementType(elementType('roof', 'roof-tiled', old.w())!));
  expect(elementTypes(old.w(), 'roof')[0]).toMatchObject({ key: 'roof-tiled', layers: { length: 5 } });
});
