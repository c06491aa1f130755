import { expect, test } from 'vitest';
import { checkGas, gasAfter, type GasPiece } from './gas';

const INCH = 0.24908891; // kPa of water
const ONE = 1.049 * 0.0254; // m, the bore of 1" steel pipe

test('losses agree with the tables of the fuel gas code', () => {
  // International Fuel Gas Code, table 402.4(2): 1" schedule 40 carries 195 cubic feet an hour over 100 feet, and 678 over 10, for a loss of 0.5 inches of water
  const loss = (cubicFeet: number, feet: number) => (2 - gasAfter(2, { metres: feet * 0.3048, bore: ONE, kw: (cubicFeet / 35.3147) * 10.35 })) / INCH;
  expect(loss(195, 100)).toBeCloseTo(0.5, 1);
  expect(loss(678, 10)).toBeCloseTo(0.5, 1);
  // 2 psi at the start: the same flow loses about as much, since the gas is hardly denser
  const high = (13.79 - gasAfter(13.79, { metres: 30.48, bore: ONE, kw: (195 / 35.3147) * 10.35 })) / INCH;
  expect(high).toBeGreaterThan(0.4);
  expect(high).toBeLessThan(0.5);
});

test('a regulator begins a zone of its own, whichever way its pipe was drawn', () => {
  const piece = (id: string, a: string, b: string, x0: number, x1: number, more: Partial<GasPiece> = {}): GasPiece => ({ id, a, b, verts: [[x0, 0, 0], [x1, 0, 0]], dz: 0, bends: [], bore: ONE, regulators: [], ...more });
  const pieces = [piece('main', 'meter', 'tee', 0, 10_000), piece('branch', 'stove', 'tee', 20_000, 10_000, { regulators: [{ at: 2000, kpa: 2 }] }), piece('boiler', 'tee', 'boiler', 10_000, 12_000)];
  const loads = [{ key: 's', label: 'Stove', node: 'stove', kw: 10, minKpa: 1.8 }, { key: 'b', label: 'Boiler', node: 'boiler', kw: 30, minKpa: 1.8 }, { key: 'x', label: 'Lost', node: 'nowhere', kw: 5, minKpa: 1 }];
  const { segs, loads: ends, zones } = checkGas(pieces, { root: 'meter', loads, supplyKpa: 14 });
  expect(segs.map(({ id, kw }) => [id, kw])).toEqual([['main', 40], ['branch', 10], ['boiler', 30]]);
  expect(zones.map(({ kpa, kw }) => [kpa, kw])).toEqual([[14, 30], [2, 10]]);
  expect(segs[1].stretches).toEqual([{ from: 2000, to: 10_000, zone: 0 }, { from: 0, to: 2000, zone: 1 }]);
  // only the last 2 m lie behind the regulator
  expect(ends[0].leftKpa).toBeCloseTo(gasAfter(2, { metres: 2, bore: ONE, kw: 10 }), 9);
  expect(ends.map(({ short, reached }) => [short, reached])).toEqual([[false, true], [false, true], [true, false]]);
});
