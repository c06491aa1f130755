/*
 * Tests railings on two levels. The first tests call railingParts directly and check its spacing
 * and its handling of repeated points, with no model involved. The others run operations through
 * the editor of a sample building, opened anew for each test, and read the outcome back with
 * readRailings or from the bodies. They cover refusals, partial changes, moving, undoing, and how
 * a railing depends on the drawn profile of its rail.
 */
import { beforeEach, expect, test } from 'vitest';
import { openBuilding, type SampleBuilding } from '../../building/sample-building';
import { saveProfilesOp } from '../../building/sweeps/sweeps';
import { allProfiles, cleanProfile } from '../../walls/profiles';
import { savedText } from '../../write/sample-model';
import { railingParts } from './railing-parts';
import { changeRailing, placeRailing, readRailings, removeRailings, xformRailingIn } from './railings';
import { op } from '../../write/operation';

test('balusters leave equal gaps that are no wider than allowed', () => {
  // 1040 between the middles of two posts of 40: 1000 clear
  const { balusters } = railingParts([[0, 0, 0], [1040, 0, 0]], { baluster: 40, gap: 100, post: 40 });
  // (1000 - 100) / (100 + 40) is 6.43, so 7 balusters. They leave (1000 - 7 * 40) / 8 = 90 for
  // each gap, and the middles are 90 + 40 = 130 apart.
  expect(balusters.map(([x]) => Math.round(x))).toEqual([0, 1, 2, 3, 4, 5, 6].map((k) => 20 + 90 + 20 + k * 130));
  // Between the posts 100 stay clear, exactly the allowed gap, so no baluster is needed.
  expect(railingParts([[0, 0, 0], [140, 0, 0]], { gap: 100, post: 40 }).balusters).toEqual([]);
});

test('a point that is set twice counts once, and one alone makes nothing', () => {
  // The second point is 0.5 mm from the first, under the 1 mm that counts as a step.
  const twice = railingParts([[0, 0, 0], [0, 0.5, 0], [3000, 0, 0], [3000, 0, 0], [3000, 2000, 0]]);
  expect(twice).toEqual(railingParts([[0, 0, 0], [3000, 0, 0], [3000, 2000, 0]]));
  expect(railingParts([[0, 0, 0], [0, 0, 0]])).toMatchObject({ length: 0, posts: [], rails: [] });
});

let house: SampleBuilding;
/**
 * Looks up `house` at each call, because beforeEach replaces it.
 */
const commit: typeof house.editor.modelChange = (operation) => house.editor.modelChange(operation);
beforeEach(async () => {
  house = await openBuilding([0, 2800]);
});

test('a railing is changed, moved and taken away, and nothing of it stays', () => {
  const [ground] = house.levels();
  // Sorted, so that the comparison at the end doesn't depend on the order of lines in the saved
  // text.
  const lines = () => savedText(house.w()).split('\n').sort();
  const before = lines();
  commit(placeRailing({ level: ground.guid, points: [[0, 0], [3000, 0], [3000, 2000]] }));
  const [{ guid, id }] = readRailings(house.w());
  const type = () => house.w().read.enm(house.w().read.a(id, 'PredefinedType'));
  expect(type()).toBe('GUARDRAIL');
  // One below LEAST_HEIGHT, the lowest value that passes.
  expect(() => commit(changeRailing(guid, { height: 299 }))).toThrow('model.err.length');
  expect(() => commit(changeRailing(guid, { profileId: 'nothing' }))).toThrow('struct.err.profile');
  // A line of one point is ignored while the other changes apply, so the three corners remain.
  commit(changeRailing(guid, { kind: 'handrail', base: 150, points: [[0, 0]] }));
  expect([type(), readRailings(house.w())[0]]).toEqual(['HANDRAIL', expect.objectContaining({ base: 150, height: 1000, points: [[0, 0], [3000, 0], [3000, 2000]] })]);
  commit(op((w) => xformRailingIn(w, guid, { pt: ([x, y]) => [x + 100, y] })));
  expect(readRailings(house.w())[0].points[0]).toEqual([100, 0]);
  commit(removeRailings([guid]));
  // Takes back every step, the placing included, to compare with the untouched model.
  while (house.editor.changes.length) house.editor.undo();
  expect(lines()).toEqual(before);
});

test('a rail follows the profile that it has, which is then not deleted', () => {
  const [ground] = house.levels();
  // Same id at another width, so saving it again redraws the profile and doesn't add one.
  const mine = (width: number) => cleanProfile({ id: 'oval', name: 'Oval', loops: [[[0, 0], [width, 0], [width, 30], [0, 30]]] })!;
  commit(saveProfilesOp([...allProfiles(house.w()), mine(60)]));
  const place = (more = {}) => commit(placeRailing({ level: ground.guid, points: [[0, 0], [3000, 0]], ...more }));
  place({ profileId: 'oval' });
  place();
  const bodies = () => readRailings(house.w()).map(({ id }) => house.w().bodyItemsOf(id)[0]);
  const [own, square] = bodies();
  commit(saveProfilesOp([...allProfiles(house.w()).filter(({ id }) => id !== 'oval'), mine(80)]));
  // The railing with the profile gets a new body; the square one must keep the very same item.
  expect(bodies()[0]).not.toBe(own);
  expect(bodies()[1]).toBe(square);
  expect(() => commit(saveProfilesOp(allProfiles(house.w()).filter(({ id }) => id !== 'oval')))).toThrow();
});
