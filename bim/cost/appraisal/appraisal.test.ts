/*
 * Checks the way from typed text and floor areas to a finished appraisal, and the rates into a CSV
 * and back. Areas, rates and deals are small literals, so no model has to be opened. The appraisal
 * runs twice on the same areas, the second time with the first run's residual as the price of the
 * land.
 */
import { expect, test } from 'vitest';
import { appraise, mergeAreas, modelAreas, parseFigure, ratesFromCsv, ratesToCsv } from './appraisal';

test('figures are read as people type them', () => {
  expect(['1,250,000.50', '3,5', '1 250', "1'250", '', '.5'].map(parseFigure)).toEqual([1250000.5, 3.5, 1250, 1250, null, 0.5]);
  expect(['-5', '1.2.3', '12abc', '9e99'].map(parseFigure)).toEqual([NaN, NaN, NaN, NaN]);
});

test('a model with a rentable area alone has its gross area worked out', () => {
  const options = { share: 0.8, fallback: 'Building' };
  expect(modelAreas({ areas: [{ scheme: 'rentable', type: 'Office', name: '', area: 500 }], rooms: [] }, options)).toEqual([{ use: 'Office', gross: 625, net: 500, derived: true }]);
  // With a share of 0 the gross area stays 0, since nothing can be divided by it.
  expect(modelAreas({ areas: [], rooms: [{ area: 80 }, { area: 20 }] }, { ...options, share: 0 })).toEqual([{ use: 'Building', gross: 0, net: 100, derived: true }]);
  expect(mergeAreas([{ use: 'A', gross: 10, net: -5, derived: false }, { use: 'a', gross: 5, net: 4, derived: true }])).toEqual([{ use: 'A', gross: 15, net: 4, derived: true }]);
});

test('the land may cost what leaves the wanted profit', () => {
  const areas = [{ use: 'Flats', gross: 1000, net: 800, derived: false }, { use: 'Shop', gross: 100, net: 90, derived: false }];
  const rates = { flats: { build: 2000, sale: 5000 }, shop: { build: 1500, rent: 200, yield: 5 } };
  const deal = { land: 500_000, fees: 15, spare: 5, interest: 6, months: 24, profit: 15 };
  const found = appraise(areas, rates, deal);
  // Flats at 800 × 5000 and the shop at 90 × 200 / 0.05 make 4,000,000 + 360,000.
  expect(found).toMatchObject({ value: 4_360_000, building: 2_150_000, fees: 322_500, spare: 107_500, land: 500_000 });
  // Two years at 6 per cent are 0.12 for the land, and half of that for the works.
  expect(found.interest).toBeCloseTo(500_000 * 0.12 + 2_580_000 * 0.06);
  const best = appraise(areas, rates, { ...deal, land: found.residual });
  expect(best.margin).toBeCloseTo(15);
});

test('rates come back from their file, and figures that cannot be read are counted', () => {
  const rates = { flats: { build: 2000, sale: 5000, rent: null, yield: null } };
  expect(ratesFromCsv(ratesToCsv(rates, { flats: 'Flats' }))).toEqual({ rates: new Map(Object.entries(rates)), bad: 0 });
  // The row without a use is skipped and not counted; "1,5" is one figure, as the semicolon parts
  // the cells.
  expect(ratesFromCsv('Use;Build\n;5\nShop;1,5\nBar;many')).toEqual({ rates: new Map([['shop', { build: 1.5, sale: null, rent: null, yield: null }], ['bar', { build: null, sale: null, rent: null, yield: null }]]), bad: 1 });
  expect(ratesFromCsv('name,price\n')).toBeNull();
});
