/*
 * Checks reading, searching, converting and storing coordinate systems against the real catalogue
 * and real projections, with no mocks. The catalogue is module state that nothing unloads, so the
 * order matters: one test runs while it is still absent, then the block below loads it once for
 * the rest. Typed text goes through `parse`, conversions through `gridOf`, `lonLatOf`,
 * `transformer` and `frame`. Own systems go into a store backed by a map, so no browser storage is
 * needed.
 */
import { beforeAll, describe, expect, it, test } from 'vitest';
import { byCode, crsFromEntry, crsProblem, frame, gridOf, loadCatalog, lonLatOf, METRES_PER, search, suggest, systemsIn, transformer } from './crs';
import { addMine, fromRecord, modelSystem, parse, readMine, removeMine, sameCoordinates, systemFor, utmCode, type KeyValues } from './crs-pick';
import { crsFromPrj } from './crs-prj';
import type { SystemRecord } from './system';

/**
 * Call it inside a test, after loading: before that `byCode` gives undefined and `crsFromEntry`
 * fails on it.
 */
const system = (code: number): SystemRecord => crsFromEntry(byCode(code)!);
/**
 * The map is exposed as `kept` so that a test can plant damaged text behind the back of `addMine`.
 */
const store = (): KeyValues & { kept: Map<string, string> } => {
  const kept = new Map<string, string>();
  return { kept, getItem: (key) => kept.get(key) ?? null, setItem: (key, value) => void kept.set(key, value) };
};

// Has to stay ahead of the block that loads the catalogue; after that these expectations can't
// hold.
test('before the catalogue is loaded, reading says so instead of finding nothing', () => {
  expect(parse('25832')).toMatchObject({ kind: 'none', error: expect.stringContaining('loaded') });
  expect(systemFor('25832', store())).toBeNull();
  expect(() => search('utm')).toThrow();
});

describe('with the catalogue', () => {
  beforeAll(loadCatalog);

  // points that the survey offices publish for their systems
  test.each([
    [2056, [7.438632495, 46.951082877], [2600000, 1200000], 0.05], // the old observatory of Bern
    [27700, [1.716073973, 52.658007833], [651409.9, 313177.27], 5], // the worked example of the Ordnance Survey
    [2154, [3, 46.5], [700000, 6600000], 0.001],
    [28992, [5.387206, 52.155174], [155000, 463000], 0.5], // the tower in Amersfoort
    [32633, [15, 0], [500000, 0], 0.001],
    [2263, [-74, 40.1666666666667], [984250, 0], 0.01], // in US survey feet
    [2056, [8.7304972222, 46.0441305556], [2700000, 1100000], 0.1], // the worked example of swisstopo
    [28992, [4.88352559, 52.37453253], [120700.72, 487525.5], 0.5], // a church tower in Amsterdam
    [28992, [6.56820053, 53.21938317], [233883.13, 582065.17], 0.5], // and one in Groningen
  ] as const)('EPSG:%i has its own coordinates for a place', (code, lonlat, grid, near) => {
    // Distances are in the grid's own unit, so the 0.01 allowed for 2263 is a hundredth of a foot,
    // not of a metre.
    const there = gridOf(system(code), lonlat);
    expect(Math.hypot(there[0] - grid[0], there[1] - grid[1])).toBeLessThan(near);
    // Starts from the computed point, not the published one, so the error of the first step
    // doesn't count here. 1e-6 degrees is about 0.1 m on the ground.
    const back = lonLatOf(system(code), there);
    expect(Math.hypot(back[0] - lonlat[0], back[1] - lonlat[1])).toBeLessThan(1e-6);
  });

  // worked examples that the keepers of the systems publish, with places in the system's own datum
  const dms = (degrees: number, minutes: number, seconds: number) => degrees + minutes / 60 + seconds / 3600;
  // The minus stands before `dms`, not inside it: dms(-37, 57, 3.7203) would add the minutes and
  // give about -36.05 instead of -37.95.
  test.each([
    ['a UTM zone', 28355, [dms(144, 25, 29.5244), -dms(37, 57, 3.7203)], [273741.297, 5796489.777]],
    ['a transverse Mercator grid', 27700, [0.5, 50.5], [577274.99, 69740.5]],
    ['an oblique stereographic grid', 28992, [6, 53], [196105.283, 557057.739]],
    ['an oblique Mercator grid', 29873, [dms(115, 48, 19.8196), dms(5, 23, 14.1129)], [679245.73, 596562.78]],
    ['an oblique conic grid', 5514, [dms(16, 50, 59.179), dms(50, 12, 32.442)], [-568990.995, -1050538.63]],
    ['a conic grid', 24200, [-dms(76, 56, 37.26), dms(17, 55, 55.8)], [255966.58, 142493.51]],
    ['a conic grid in feet', 32040, [-96, 28.5], [2963503.91, 254759.8]],
    ['an equal-area grid', 3035, [5, 50], [3962799.45, 2999718.85]],
  ] as const)('%s is right to the centimetre', (_, code, lonlat, grid) => {
    // The examples give places in the grid's own datum. Longitude and latitude therefore take over
    // its ellipsoid and shift parameters; going through WGS 84 would add a datum shift to the
    // result.
    const { proj4, unit } = system(code);
    const datum = proj4.split(' ').filter((part) => /^\+(ellps|towgs84)=/.test(part)).join(' ');
    const there = transformer({ proj4: `+proj=longlat ${datum}` }, { proj4 })(lonlat[0], lonlat[1]);
    expect(Math.hypot(there[0] - grid[0], there[1] - grid[1]) * METRES_PER[unit as keyof typeof METRES_PER]).toBeLessThan(0.01);
  });

  // A zone without a datum is read as WGS 84 and one without a hemisphere as north: “utm 33” gives
  // 32600 + 33, with “south” 32700 + 33.
  test.each([
    ['EPSG:32633', 32633], ['epsg 32633', 32633], ['EPSG/32633', 32633], [' 32633 ', 32633],
    ['utm 33', 32633], ['UTM zone 33 south', 32733], ['NAD83 UTM 10N', 26910], ['ETRS89 / UTM zone 32N', 25832],
    ['GDA2020 UTM 56S', 7856], ['WGS-84 utm 1', 32601],
  ])('“%s” is the system %i', (typed, code) => expect(parse(typed).crs?.code).toBe(code));

  // In turn: NAD83 ends at zone 23, GDA94 has southern zones only and no letter means north, WGS
  // 84 ends at 60, and ETRS89 has no southern zones.
  test.each(['nad-83 utm 24', 'GDA94 UTM 56', 'UTM 61', 'ETRS89 UTM 32S'])('“%s” is no zone', (typed) => expect(utmCode(typed)).toBeNull());

  it('finds by digits, by words in any order, and near a place first', () => {
    // The exact code comes first, then longer codes that begin with the same digits, in ascending
    // order.
    expect(search('3263').slice(0, 3).map(({ code }) => code)).toEqual([3263, 32630, 32631]);
    expect(search('zone 33N WGS')[0].code).toBe(32633);
    expect(search('gauss-kruger zone 4', { near: [11.6, 48.1] })[0].name).toContain('DHDN');
    expect(parse('no such system')).toMatchObject({ kind: 'words', hits: [], error: expect.stringContaining('no such system') });
  });

  // For a town, systems whose `where` names its country go ahead of better ranked foreign ones.
  // Accents are folded on both sides of the lookup.
  it.each([['Zurich', 2056], ['München', 25832], ['London', 27700], ['Switzerland', 2056], ['Paris', 2154]])('%s has its official grid first', async (town, code) => {
    expect((await systemsIn(town))?.systems[0].code).toBe(code);
  });

  it('suggests the unit that is asked for', () => {
    // `ft` lets through whatever isn't in metres, which is how 2263 in US survey feet is found.
    expect(new Set(suggest([-74, 40.7], { unit: 'm' }).map(({ unit }) => unit))).toEqual(new Set(['m']));
    expect(suggest([-74, 40.7], { unit: 'ft' })[0].code).toBe(2263);
  });

  it('matches a projection file by its numbers and names', () => {
    const wkt = (name: string, datum: string, lon: number) =>
      `PROJCS["${name}",GEOGCS["GCS",DATUM["${datum}",SPHEROID["GRS_1980",6378137.0,298.257222101]],PRIMEM["Greenwich",0.0],UNIT["Degree",0.0174532925199433]],` +
      `PROJECTION["Transverse_Mercator"],PARAMETER["False_Easting",500000.0],PARAMETER["False_Northing",0.0],PARAMETER["Central_Meridian",${lon}],` +
      'PARAMETER["Scale_Factor",0.9996],PARAMETER["Latitude_Of_Origin",0.0],UNIT["Meter",1.0]]';
    // The meridian narrows the candidates, 6 * 32 - 183 = 9 here and 6 * 10 - 183 = -123 below.
    // Among systems with equal numbers the names decide.
    expect(crsFromPrj(wkt('ETRS_1989_UTM_Zone_32N', 'D_ETRS_1989', 9)).matched?.code).toBe(25832);
    expect(crsFromPrj(wkt('NAD_1983_UTM_Zone_10N', 'D_North_American_1983', -123)).matched?.code).toBe(26910);
    // No catalogue system has this meridian to within 1e-6 degrees, so the text itself becomes the
    // definition, with a note saying so.
    const own = crsFromPrj(wkt('Site grid', 'D_ETRS_1989', 9.1234));
    expect(own).toMatchObject({ matched: null, crs: { code: null, name: 'Site grid', unit: 'm' }, notes: [expect.any(String)] });
    expect(gridOf(own.crs, [9.1234, 0])[0]).toBeCloseTo(500000, 3);
    expect(parse('PROJCS["x"]').error).toBeTruthy();
    expect(() => crsFromPrj('three plain words')).toThrow();
  });

  it('tells why a system can’t serve a model', () => {
    // Wrong unit both ways, degrees, and an unreadable definition; the set below proves that the
    // four messages differ.
    const texts = [crsProblem(system(2263), 'm'), crsProblem(system(25832), 'ft'), crsProblem(system(4326), 'm'), crsProblem({ ...system(25832), proj4: '+proj=nothing' }, 'm')];
    expect(new Set(texts).size).toBe(4);
    expect(texts).not.toContain(null);
    expect(crsProblem(system(25832), 'm')).toBeNull();
  });

  it('keeps own systems once for each definition, however it is spaced', () => {
    const kept = store();
    const own = parse('Works grid = +proj=tmerc +lon_0=9  +units=m').crs!;
    const first = addMine(kept, own);
    // The id is a hash of the definition with its runs of spaces collapsed, so this replaces the
    // first entry and its name.
    addMine(kept, { ...own, proj4: '+proj=tmerc +lon_0=9 +units=m' }, 'Works');
    expect(readMine(kept)).toMatchObject([{ id: first.id, name: 'Works' }]);
    expect(systemFor(`my:${first.id}`, kept)).toMatchObject({ name: 'Works', code: null });
    removeMine(kept, first.id);
    expect(systemFor(`my:${first.id}`, kept)).toBeNull();
    // Valid JSON with unusable entries: a numeric id and a null are dropped one by one instead of
    // causing an error.
    kept.kept.set('halvyn.crs.mine', '[{"id":1},null]');
    expect(readMine(kept)).toEqual([]);
  });

  it('takes from a model only what can be used', () => {
    expect(fromRecord({ Code: '25832', Name: 'ETRS89 / UTM zone 32N', Proj4: '+proj=utm +zone=32 +ellps=GRS80', Unit: 'm' })).toMatchObject({ code: 25832, local: null });
    expect(fromRecord({ Code: 1, Name: '', Proj4: '+proj=nothing', Unit: 'm' })).toBeNull();
    expect(fromRecord({ Proj4: '+proj=utm +zone=32', Unit: 'furlong' })).toBeNull();
    expect(modelSystem({ name: 'EPSG:2056', code: 2056 })?.crs.name).toBe('CH1903+ / LV95');
    // Compares projected numbers to 0.001 and ignores the datum, so ETRS89 and WGS 84 count as the
    // same in one zone.
    expect(sameCoordinates(system(25832), system(32632))).toBe(true);
    expect(sameCoordinates(system(25832), system(25833))).toBe(false);
  });

  it('carries a drawing’s own coordinates through its local placement', () => {
    const local = { scale: 0.5, rotation: 90, from: [10, 20] as [number, number], to: [500000, 5000000] as [number, number] };
    const works = frame({ ...system(25832), local });
    // Worked through: (12 - 10) * 0.5 = 1 along x, which the quarter turn makes 1 along north.
    expect(works.toGrid(12, 20)).toEqual([500000, 5000001]);
    expect(works.fromGrid(500000, 5000001).map(Math.round)).toEqual([12, 20]);
    // The `from` point lands on easting 500000, the central meridian of zone 32, hence 9 degrees.
    const [lon] = works.to(null)(10, 20);
    expect(lon).toBeCloseTo(9, 9);
  });
});
