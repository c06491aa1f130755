/*
 * Checks the steel stair in two settings. The first tests work on plain numbers: a partial record
 * goes through defaults, clean and solve, and the layout, cut list and tread detail that come out
 * are compared with sums that can be done by hand. The last group opens a sample building anew for
 * each test and commits changes to it, so there the stair is read back from the model after each
 * commit. Later steps of that test build on the earlier ones.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { openBuilding, type SampleBuilding } from '../../building/sample-building';
import { changeLevel } from '../../building/level-changes';
import { changeStair, layoutOf, placeStair, readStairs } from '../stairs';
import { partFrame, profileOf, readSteelStairs, sectionBox, steelPreview } from './steel-model';
import { clean, cutList, cutListCsv, defaults, solve, treadDetail, type SteelRecord } from './steel-stair';

const solved = (more: Partial<SteelRecord> = {}) => solve(clean({ ...defaults(more.rule), ...more })!, sectionBox);

describe('layout', () => {
  test('a flight that would climb too far is parted by a landing, and all risers are alike', () => {
    // 4500 / 180 gives 25 risers. A flight may climb 3600, which is 20 of them, so two flights are
    // needed and the odd riser goes to the lower one.
    const { n, riser, flights, landings, problems } = solved({ rise: 4500 });
    expect([n, riser, flights.map(({ risers }) => risers), landings.map(({ up, depth }) => [up, depth])]).toEqual([25, 180, [13, 12], [[13 * 180, 1000]]]);
    expect([flights[1].end.up, problems]).toEqual([4500, []]);
  });
  test('what the rule does not allow is told', () => {
    expect(solved({ width: 700, landings: 0, rise: 4500, railTop: 1100 }).problems).toEqual(['width', 'flight', 'rail']);
    // A rise of 3000 takes 17 risers and so 16 treads; 2000 / 16 leaves a going of 125, far under
    // the least of 280.
    expect(solved({ run: 2000 }).problems).toEqual(['going']);
  });
  test('strings stand on the floor, beside the treads', () => {
    const { parts } = solved({ rise: 2700 });
    for (const { start, end, profileName } of parts.filter(({ role }) => role === 'Stringer')) {
      const { v, x } = partFrame(start, end, 0);
      const half = profileOf(profileName)!.depth / 2;
      // The end of a string is cut square, so its lowest corner lies half the depth, times the
      // upright part of v, below the axis.
      expect(start[2] - half * v[2]).toBeGreaterThanOrEqual(-0.5);
      expect(Math.abs(start[1]) - profileOf(profileName)!.width / 2).toBeCloseTo(500, 3);
      expect(x[2]).toBeGreaterThan(0);
    }
  });
  test('a record that makes no stair is none', () => {
    expect([clean(null), clean({ ...defaults(), rise: 'high' }), clean({ ...defaults(), width: 10 }), steelPreview({ width: 20_000 }, 3000)]).toEqual([null, null, null, { error: 'steel.err.size' }]);
    // An unknown rule or tread type falls back to the usual one, while a number that can't be used
    // gives null.
    expect(clean({ rule: 'nobody', treadType: 'marble' })).toEqual(defaults());
  });
});

test('sections are found by name, plates by their sizes', () => {
  expect(profileOf('PL25x25')).toMatchObject({ width: 25, depth: 25, mass: 4.90625 });
  expect(profileOf(' c10X15.3 ')).toBe(profileOf('C10x15.3'));
  expect([profileOf('PL0x50'), profileOf('PL6x6000'), profileOf('nothing'), profileOf(4)]).toEqual([null, null, null, null]);
});

test('the cut list puts alike pieces of all flights and both sides together', () => {
  const stair = solved({ rise: 4320, landings: 1 }); // two flights of 12 risers of 180
  const { rows, count, totalKg } = cutList(stair, { profileOf });
  expect(rows.filter(({ role }) => role === 'Stringer').map(({ group, qty }) => [group, qty])).toEqual([['Flight', 4]]);
  expect(count).toBe(stair.parts.length);
  expect(totalKg).toBeCloseTo(rows.reduce((sum, { qty, unitKg }) => sum + qty * unitKg, 0), 0);
  const lines = cutListCsv({ rows, count, totalKg }).split('\n');
  expect([lines[0], lines.at(-2), lines.at(-1)]).toEqual(['Item,Assembly,Part,Section,Length mm,Qty,Each kg,Total kg,Note', `,,,,,,Total,${totalKg},`, '']);
  // The grating counts as a plate of 25 x 5 / 30 = 4.17 mm.
  expect([treadDetail(stair).bolted, treadDetail(solved({ treadType: 'chequer' })).bolted, treadDetail(solved({ treadType: 'grating' })).t]).toEqual([true, false, 4.17]);
});

describe('in the model', () => {
  let house: SampleBuilding;
  const commit: typeof house.editor.modelChange = (operation) => house.editor.modelChange(operation);
  beforeEach(async () => {
    house = await openBuilding([0, 4500]);
  });

  test('a stair made of steel is one like any other: it follows its level, and can be cast again', () => {
    const [ground, first] = house.levels();
    commit(placeStair({ storey: ground.guid, start: [1000, 500], angle: 90, built: 'steel' }));
    const count = (name: string) => house.w().index.ofType(name).length;
    // A rise of 4500 parts the stair into two flights, and the landing between them is the one
    // slab.
    expect([count('IFCSTAIRFLIGHT'), count('IFCSLAB'), count('IFCRAILING')]).toEqual([2, 1, 2]);
    const [steel] = readSteelStairs(house.w());
    expect(steel).toMatchObject({ rule: 'public', unverified: '', rec: { rise: 4500, dir: 90 } });
    expect(steel.mass).toBeGreaterThan(300);
    commit(changeLevel(first.guid, { elevation: 4600 }));
    const [stair] = readStairs(house.w());
    // Raised by 100, the stair needs 4600 / 180 = 25.6, so 26 risers.
    expect([readSteelStairs(house.w())[0].rec.rise, layoutOf(stair, house.levels())!.risers]).toEqual([4600, 26]);
    commit(changeStair(stair.guid, { built: 'solid', topLevel: '', top: 'rise', rise: 2700 }));
    expect([readSteelStairs(house.w()), count('IFCSLAB')]).toEqual([[], 0]);
  });
});
