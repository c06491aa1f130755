/*
 * Checks how a rate becomes a priced component, and then how a whole model becomes a take-off. The
 * first test hands rates straight to typeDataComponent; the second draws two walls, puts a door in
 * one, frames both and reads what buildTakeoff returns in metres and in feet. The steps build on
 * one another: the door needs a drawn wall, and the framing is made after the door is in place.
 */
import { expect, test } from 'vitest';
import { openBuilding } from '../building/sample-building';
import { frameHosts } from '../framing/framings';
import { placeOpening } from '../walls/openings/opening-ops';
import { readWalls } from '../walls/wall-model';
import { drawWalls } from '../walls/wall-ops';
import { quantity } from '../write/quantities';
import { guid } from '../write/sample-model';
import { cleanPriceRow } from './prices';
import { buildTakeoff, typeDataComponent, type Rate } from './takeoff';

// Money is kept in ten-thousandths, so 12.5 becomes 125,000. The last two rows have no rate: the
// item's own unit then picks m² or SF, and the price is 0.
test.each<[Rate | undefined, 'm' | 'ft', string, string, number]>([
  [{ basis: 'ft2', amount: 12.5 }, 'm', 'SF', 'A / 0.09290304', 125_000],
  [{ basis: 'm', amount: 1 }, 'ft', 'm', 'L * 0.3048', 10_000],
  [{ basis: 'item', amount: 3 }, 'm', 'EA', 'N', 30_000],
  [undefined, 'm', 'm²', 'A', 0],
  [undefined, 'ft', 'SF', 'A', 0],
])('%j in an item measured in %s', (rate, unit, shown, formula, mat) => {
  expect(typeDataComponent({ name: 'x'.repeat(250), rate }, unit, 'c')).toEqual({ id: 'c', name: 'x'.repeat(200), unit: shown, formula, waste: 0, mat, lab: 0 });
});

test('the take-off lists what the elements state, and every piece of a frame once', async () => {
  const { editor, w, levels } = await openBuilding([0, 2800]);
  editor.modelChange(drawWalls({ storey: guid('level0'), typeKey: 'int-2x6', topLevel: levels()[1].guid, segs: [{ a: [0, 0], b: [4000, 0] }, { a: [4000, 0], b: [4000, 3000] }] }));
  // A function, because the edits change the model and the walls have to be read afresh after
  // them.
  const walls = () => readWalls(w());
  editor.modelChange(placeOpening({ wall: walls()[0].guid, typeKey: 'door-single', offset: 1500, width: 900, height: 2100, sill: 0 }));
  editor.modelChange(frameHosts({ hosts: walls().map((wall) => wall.guid) }));
  const { row } = cleanPriceRow({ id: 'stud', match: '2x6', unit: 'm2', mat: 80, waste: 0.05 });
  const takeoff = (metric: boolean) => buildTakeoff(w(), { project: 'P', metric, made: new Date(0), method: '', currency: 'EUR', prices: [row!] });
  const area = walls().reduce((sum, { id }) => sum + quantity(w(), id, 'Qto_WallBaseQuantities', 'NetSideArea', 'area')!, 0);
  const [first, ...items] = takeoff(true).items;
  // The stated areas are in mm², so 1e6 of them make one m², here rounded to three decimals.
  expect(first).toMatchObject({ category: 'walls', measures: { A: Math.round(area / 1000) / 1000, N: 2 } });
  expect(takeoff(false).items[0].measures.A).toBeCloseTo(area / 92_903.04, 2);
  expect(items.find(({ category }) => category === 'doors')).toMatchObject({ measures: { N: 1 }, components: [{ unit: 'EA', formula: 'N' }] });
  const lumber = items.filter(({ category }) => category === 'lumber');
  expect(lumber.length).toBeGreaterThan(1);
  // Framing members stand in the lumber list, so none may be counted again as a beam.
  expect(items.some(({ category }) => category === 'beams')).toBe(false);
});
