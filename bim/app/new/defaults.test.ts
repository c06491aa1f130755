/*
 * Checks how office policies, the person's preference and the page's unit combine into the start
 * of a new building. `office` puts policies in force for a test, and the hook after it withdraws
 * them.
 */
import { afterEach, expect, test } from 'vitest';
import { defaults } from '../../core/policies';
import { startFor, startForUnits, startSystem } from './defaults';

let withdraw = () => {};
afterEach(() => withdraw());
const office = (policies: Record<string, unknown>) => (withdraw = defaults.provide({ get: (id) => policies[id] }));

// `metricOwn` is false for each row, so `metric: true` can only come from a policy. A known unit
// beats the system, as 'cm' beats 'imperial'; 'furlong' is not known and leaves the person's
// preference in force.
test.each([
  [{}, 'ftdec', { metric: false, from: false }],
  [{ 'all.system': 'imperial' }, 'ftdec', { metric: false, from: true }],
  [{ 'all.system': 'imperial' }, 'mm', { metric: false, units: 'ftin', from: true }],
  [{ 'all.system': 'metric' }, 'ftin', { metric: true, units: 'mm', from: true }],
  [{ 'halvyn.units': 'cm', 'all.system': 'imperial' }, 'mm', { metric: true, units: 'cm', from: true }],
  [{ 'halvyn.units': 'furlong' }, 'mm', { metric: false, from: false }],
] as const)('the office’s choices %j on a page in %s', (policies, unitsNow, start) => {
  office(policies);
  expect(startSystem({ metricOwn: false, unitsNow })).toEqual(start);
});

test('another unit system brings its own level height, unless the office decided on one', () => {
  const metric = startFor({ metricOwn: true, unitsNow: 'mm' });
  expect([metric.height, metric.heightText]).toEqual([3000, '3000 mm']);
  expect(startForUnits(metric, 'm')).toMatchObject({ height: 3000, units: 'm' });
  expect(startForUnits(metric, 'ftin')).toMatchObject({ height: 3048, heightText: '10\'-0"', system: 'imperial' });
  // Policies are read inside `startFor`, so they must be in force before the second start is made.
  office({ 'halvyn.level.height': 2750, 'halvyn.wall.type': 'brick-cavity' });
  expect(startForUnits(startFor({ metricOwn: true, unitsNow: 'mm' }), 'ftin')).toMatchObject({ height: 2750, wallType: 'brick-cavity', sheet: { paper: 'tabloid' } });
});
