/*
 * Runs the massing operations on a small building and checks what the model then holds: which
 * option of a set is current, how many floor spaces each has and what area they add up to. Options
 * are looked up by name before each operation, because a record read earlier does not follow later
 * changes. Limits of a mass, undo and the step from a study to real walls and floors are covered
 * too.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../../base/plane';
import { readWalls } from '../../walls/wall-model';
import { quantity } from '../../write/quantities';
import { readRooms } from '../../spaces/spaces';
import type { ModelWriter } from '../../write/writer';
import { openBuilding } from '../sample-building';
import { moveFace, type MassFace } from './mass-faces';
import {
  addMassOption, addMassOptions, cleanMass, developOption, floorSpaces, readOptionSets, removeMassOption, renameOption, reshapeOption, setCurrentOption, solidOf, type MassOption, type MassSpec,
} from './mass-options';

/// The gross areas that count, in m²: what floor spaces say.
const countedArea = (w: ModelWriter) =>
  [...floorSpaces(w).values()].flat().reduce((sum, id) => sum + (quantity(w, id, 'Qto_SpaceBaseQuantities', 'GrossFloorArea', 'area') ?? 0) / 1e6, 0);
/**
 * Moves a face of the main body and hands over all bodies, as a reshape replaces the whole solid.
 */
const pulled = (option: MassOption, face: MassFace, d: number) => reshapeOption(option.guid, { bodies: solidOf(option).map((body, i) => (i ? body : moveFace(body, face, d))) });
const rect = (w: number, d: number): Point[] => [[0, 0], [w, 0], [w, d], [0, d]];

async function site(elevations = [0, 3000, 6000]) {
  const { editor, w, levels } = await openBuilding(elevations);
  const commit = (operation: Parameters<typeof editor.modelChange>[0]) => editor.modelChange(operation);
  // Prints each option as its name, a star when it is current, and its number of floor spaces:
  // "Tower* 5".
  const sets = () => readOptionSets(w()).map(({ set, options }) => [set, options.map(({ option, current, spaces }) => `${option}${current ? '*' : ''} ${spaces}`)]);
  const find = (name: string) => readOptionSets(w()).flatMap(({ options }) => options).find(({ option }) => option === name)!;
  return { editor, w, levels, commit, sets, find };
}

// Both options come to 1000 m², 5 × 200 and 2 × 500, so a total of 2000 would show that both are
// counted.
test('of two options only the current one counts its floors', async () => {
  const { commit, sets, find, w, editor } = await site();
  commit(addMassOptions([{ name: 'Tower', pts: rect(20_000, 10_000), floors: 5, floorHeight: 3000 }, { name: 'Slab', pts: rect(50_000, 10_000), floors: 2 }]));
  expect([sets(), countedArea(w())]).toEqual([[['Options', ['Tower* 5', 'Slab 0']]], 1000]);
  commit(setCurrentOption(find('Slab').guid));
  expect([sets(), countedArea(w())]).toEqual([[['Options', ['Tower 0', 'Slab* 2']]], 1000]);
  expect(readRooms(w())).toEqual([]); // floors of a study are no rooms

  // floors above the last level hang under it at their own heights
  commit(setCurrentOption(find('Tower').guid));
  // Element 14 of the placement matrix is the height. With levels up to 6000, the fourth and fifth
  // floors both belong to the top level and sit 3000 and 6000 above it.
  const tops = w().index.ofType('IFCSPACE').map((id) => w().read.placement(w().read.r(id, 'ObjectPlacement'))[14]);
  expect(tops.toSorted((a, b) => a - b)).toEqual([0, 3000, 6000, 9000, 12_000]);
  editor.undo();
  expect(sets()).toEqual([['Options', ['Tower 0', 'Slab* 2']]]);
});

test('an option that moves leaves its place to the first of the others', async () => {
  const { commit, sets, find, w } = await site();
  commit(addMassOptions(['A', 'B', 'C'].map((name) => ({ name, pts: rect(10_000, 10_000) }))));
  commit(renameOption(find('A').guid, { name: 'Alone', set: 'Second' }));
  // A was current, so B takes over in the old set, while A becomes current in the new one as its
  // sole member.
  expect(sets()).toEqual([['Second', ['Alone* 1']], ['Options', ['B* 1', 'C 0']]]);
  commit(removeMassOption(find('Alone').guid));
  expect([sets(), countedArea(w())]).toEqual([[['Options', ['B* 1', 'C 0']]], 100]);
  expect(() => commit(renameOption(find('B').guid, { name: '  ' }))).toThrow('model.err.massopt.name');
});

// The bounds themselves are allowed: exactly 10,000 mm² and floors of exactly 20 m pass. Zero
// floors is refused and not taken for a missing number.
test.each<[string, MassSpec, boolean]>([
  ['9,000 mm²', { pts: rect(90, 100) }, false],
  ['10,000 mm²', { pts: rect(100, 100) }, true],
  ['floors of 999 mm', { pts: rect(9000, 9000), floorHeight: 999 }, false],
  ['floors of 20 m', { pts: rect(9000, 9000), floorHeight: 20_000 }, true],
  ['no floors', { pts: rect(9000, 9000), floors: 0 }, false],
])('a mass with %s', (_, spec, good) => {
  const add = () => cleanMass(spec);
  if (good) expect(add).not.toThrow();
  else expect(add).toThrow('model.err.mass.shape');
});

// Pulling side 1 by 2 m makes 12 × 10 = 120 m² on two floors. Raising the top by 3 m gives 9 m,
// thus three floors and 360 m². Back at two floors, the option develops into four walls a floor
// and two slabs; the level at 6000 is just the top of the upper walls.
test('a pulled face changes what is counted, and a developed option has walls and floors', async () => {
  const { commit, find, w, levels } = await site([0]);
  commit(addMassOption({ name: 'A', pts: rect(10_000, 10_000), floors: 2, floorHeight: 3000 }));
  commit(pulled(find('A'), 1, 2000));
  expect([find('A').footprint_m2, countedArea(w())]).toEqual([120, 240]);
  commit(pulled(find('A'), 'top', 3000));
  expect([find('A').floors, countedArea(w())]).toEqual([3, 360]);
  commit(reshapeOption(find('A').guid, { floors: 2 }));
  commit(developOption(find('A').guid));
  expect(levels().map(({ elevation }) => elevation)).toEqual([0, 3000, 6000]);
  expect(readWalls(w())).toHaveLength(8);
  expect(countedArea(w())).toBe(0); // the building counts now
  expect(w().index.ofType('IFCSLAB').map((id) => quantity(w(), id, 'Qto_SlabBaseQuantities', 'GrossArea', 'area'))).toEqual([120e6, 120e6]);
});
