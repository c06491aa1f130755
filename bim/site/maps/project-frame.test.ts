/*
 * Checks the frames that `frameOf` builds from both kinds of reference. Site references are
 * compared with `siteLonLat`, which works out the same points separately; map references are
 * compared with distances worked out by hand, across differing units of file, map and system. The
 * last test covers the cases that yield no frame.
 */
import { beforeAll, expect, test } from 'vitest';
import { conversionMatrix, siteLonLat, type MapReference, type SiteReference } from '../georef/ifc-geo';
import { loadCatalog } from '../systems/crs';
import { frameOf } from './project-frame';

// The EPSG codes below are looked up in the catalogue, so it must be loaded before any test runs.
beforeAll(() => loadCatalog());

test('a building that only knows its longitude and latitude lies round them, with north where the file has it', () => {
  const turn = 0.7;
  // The file's unit is the millimetre, so the points below lie up to about 120 m from the origin.
  // North is turned by 0.7 rad, about 40°.
  const site: SiteReference = { kind: 'site', lat: 51.5, lon: -0.126, elev: 0, origin: [2000, 3000, 0], north: [Math.sin(turn), Math.cos(turn)], fileUnitM: 0.001 };
  const toEarth = frameOf(site)!.to(null);
  for (const [x, y] of [[2000, 3000], [90_000, -40_000], [-50_000, 120_000]]) {
    const [lon, lat] = siteLonLat(site, [x, y]);
    const [a, b] = toEarth(x, y);
    // Rough metres in a degree of longitude and of latitude at 51.5° north.
    expect(Math.hypot((a - lon) * 69_000, (b - lat) * 111_000)).toBeLessThan(0.01); // m
  }
});

test.each([
  ['a model in feet on a metric grid', 0.3048, 1, 'EPSG:25832'],
  ['a model in millimetres on a grid in US survey feet', 0.001, 1200 / 3937, 'EPSG:2263'],
  ['a map that is stated in metres, though its system counts in feet', 0.001, 1, 'EPSG:2263'],
])('%s', (_, fileUnitM, mapUnitM, name) => {
  // The axis (0.6, 0.8) has length 1, so ten metres along x become 6 m east and 8 m north.
  const conv = { Eastings: 300_000, Northings: 60_000, OrthogonalHeight: 0, XAxisAbscissa: 0.6, XAxisOrdinate: 0.8, Scale: fileUnitM / mapUnitM };
  const georef: MapReference = { kind: 'map', crs: { name, code: Number(name.slice(5)), record: null }, matrix: conversionMatrix(conv, fileUnitM / mapUnitM), mapUnitM, fileUnitM };
  const frame = frameOf(georef)!;
  const per = name === 'EPSG:2263' ? 1200 / 3937 : 1; // m in a unit of the system
  const [e, n] = frame.toGrid(10 / fileUnitM, 0); // ten metres along the model's x axis
  expect(e * per).toBeCloseTo(300_000 * mapUnitM + 6, 6);
  expect(n * per).toBeCloseTo(60_000 * mapUnitM + 8, 6);
  expect(frame.fromGrid(e, n)[0] * fileUnitM).toBeCloseTo(10, 6);
});

test('a building without a place, or on a grid that nobody knows, has none', () => {
  expect(frameOf(null)).toBeNull();
  const crs = { name: 'Our own grid', code: null, record: null };
  expect(frameOf({ kind: 'map', crs, matrix: conversionMatrix({ Eastings: 0, Northings: 0, OrthogonalHeight: 0, XAxisAbscissa: 1, XAxisOrdinate: 0, Scale: 1 }, 1), mapUnitM: 1, fileUnitM: 1 })).toBeNull();
});
