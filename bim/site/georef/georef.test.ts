/*
 * Checks the whole way of a model's place: coordinates become a conversion, an operation writes it
 * into a small IFC model, and the readers turn it back into a matrix or into the longitude and
 * latitude of a site. The models come from a sample house whose text is cut, replaced or added to,
 * so its line numbers and exact wording matter here. One group writes a place and reads it back,
 * the next reads places stated in raw lines or property sets, and the last checks mainly the
 * arithmetic and the error codes. The lookups of systems by code need the catalogue that is loaded
 * before the tests.
 */
import { beforeAll, describe, expect, it, test } from 'vitest';
import { undoJournal } from '../../write/journal';
import { op } from '../../write/operation';
import { guid, HOUSE, openIfc, savedText, type Opened } from '../../write/sample-model';
import { ModelWriter } from '../../write/writer';
import { byCode, crsFromEntry, loadCatalog } from '../systems/crs';
import { georefSystem } from '../systems/crs-pick';
import { areaProblems, datumKey, isFailed, makeConversion, originFromLonLat, projectedCrsFields, shiftProblems, trueNorth, turnBetween } from './crs-georef';
import { readConversion, readSurveyPoint } from './georef-model';
import { dms, fileToMap, gridPoint, readGeoref, siteLonLat, type MapReference } from './ifc-geo';
import { compound, placeOnMapOp } from './place-op';

/**
 * The `!` holds only once the catalogue is loaded, so call this inside a test and not in a
 * `describe` body or a `test.each` table, which run earlier.
 */
const system = (code: number) => crsFromEntry(byCode(code)!);
beforeAll(loadCatalog);

const lv95 = { eastings: 2683141, northings: 1247500, height: 408 };
/**
 * `input` is spread last and so replaces the Swiss defaults; what a test leaves out, such as the
 * height of 408, stays. A refused conversion throws its code, so the test fails with the reason.
 */
const converted = (code: number, input: object) => {
  const made = makeConversion({ crs: system(code), ...lv95, ...input });
  if (isFailed(made)) throw new Error(made.error.code);
  return made;
};
/**
 * The file unit comes from the model itself, so the scale fits it unless `input` says otherwise.
 * The result carries the journal that undo needs.
 */
const place = (model: Opened, code: number, input: object = {}) => {
  const w = new ModelWriter(null, model.api, model.mid);
  const { conv } = converted(code, { fileUnitM: w.unitMm / 1000, ...input });
  return placeOnMapOp({ crs: system(code), conv, survey: [0, 0, 0] })({ W: w.W, api: model.api, mid: model.mid });
};
/**
 * It hangs on placement #11, so a shortened house must keep #10 and #11. The five empty values at
 * the end begin with latitude, longitude and elevation; a later test replaces exactly that tail.
 */
const SITE = `#60=IFCSITE('${guid('site')}',$,'Site',$,$,#11,$,$,.ELEMENT.,$,$,$,$,$);`;

describe('a model is put on the map', () => {
  test.each(['IFC4', 'IFC4X3_ADD2', 'IFC2X3'])('%s: it is read back as written, and undo leaves no trace', async (schema) => {
    const model = await openIfc(schema === 'IFC2X3' ? HOUSE.split('\n').slice(0, 10).join('\n') + '\n' + HOUSE.match(/^#1[01]=.*$/gm)!.join('\n') + SITE : HOUSE + SITE, schema);
    const before = savedText(model);
    const done = place(model, 2056, { rotationDeg: 90 });
    const georef = readGeoref(model.api, model.mid) as MapReference;
    expect(georef).toMatchObject({ kind: 'map', crs: { code: 2056, name: 'EPSG:2056' }, mapUnitM: 1, fileUnitM: 1 });
    expect(georefSystem(georef)?.name).toBe('CH1903+ / LV95');
    // After a quarter turn the model's x axis points to grid north: 10 along x goes to the
    // northing, 1247500 + 10, and the height is 408 + 2.
    expect(fileToMap(georef, [10, 0, 2]).map((each) => Math.round(each * 1e6) / 1e6)).toEqual([2683141, 1247510, 410]);
    // nothing but the project's context and the site is touched
    const after = new Set(savedText(model).split('\n'));
    // A changed line counts as gone, since its old text is no longer there. Lines that were only
    // added don't show up here.
    const gone = before.split('\n').filter((line) => !after.has(line));
    expect(gone.map((line) => line.slice(0, 4))).toEqual(['#2=I', '#60=']);
    // IFC2X3 has no class for the conversion, so there it must have gone into property sets, and
    // the reading above has already found it.
    expect([...after].some((line) => line.includes('IFCMAPCONVERSION('))).toBe(schema !== 'IFC2X3');
    undoJournal(model.api, model.mid, done.journal);
    expect(savedText(model)).toBe(before);
  });

  it('moves without making a second conversion, and forgets what the new system lacks', async () => {
    const model = await openIfc(HOUSE);
    place(model, 32632, { eastings: 465000, northings: 5247000 });
    const first = readConversion(model.api, model.mid)!;
    expect(first.fields).toMatchObject({ Name: 'EPSG:32632', GeodeticDatum: 'WGS84', MapProjection: 'UTM', MapZone: '32N' });
    place(model, 2056);
    // The pattern counts both classes together: one conversion and one projected system make 2,
    // and a second pair would make 4.
    expect(savedText(model).match(/IFCMAPCONVERSION\(|IFCPROJECTEDCRS\(/g)).toHaveLength(2);
    expect(readConversion(model.api, model.mid)!.fields).toMatchObject({ Name: 'EPSG:2056', MapProjection: 'Swiss Oblique Mercator', MapZone: 'LV95' });
  });

  it('states the US survey foot once', async () => {
    const model = await openIfc(HOUSE);
    // In US survey feet, 984250 × 1200 / 3937 is exactly 300000 m, which gives the round easting
    // expected below.
    const feet = { eastings: 984250, northings: 200000 };
    place(model, 2263, feet);
    place(model, 2263, feet);
    const text = savedText(model);
    expect(text.match(/IFCCONVERSIONBASEDUNIT\(.*'US survey foot'/g)).toHaveLength(1);
    expect(text).toContain('IFCLENGTHMEASURE(0.3048006096012192)');
    const georef = readGeoref(model.api, model.mid) as MapReference;
    expect(georef.mapUnitM).toBe(1200 / 3937);
    // The file is in metres and the map in feet, so the scale to feet and the way back to metres
    // cancel out: 100 along x stays 100 m.
    expect(fileToMap(georef, [100, 0, 0])[0]).toBeCloseTo(300000 + 100, 6);
  });
});

describe('a model of another program', () => {
  // `values` are easting, northing, height, the two parts of the x axis direction, and the scale.
  // The unit is the file's own #5 by default; `$` names none.
  const conversion = (values: string, unit = '#5') => `${HOUSE}#70=IFCPROJECTEDCRS('EPSG:25832',$,$,$,$,$,${unit});\n#71=IFCMAPCONVERSION(#2,#70,${values});`;
  // If the house words its line #5 differently, the replacement does nothing and the model
  // silently stays in metres. #72 is a plain metre for the map to name.
  const millimetres = (text: string) => text.replace('#5=IFCSIUNIT(*,.LENGTHUNIT.,$,', '#5=IFCSIUNIT(*,.LENGTHUNIT.,.MILLI.,').concat('\n#72=IFCSIUNIT(*,.LENGTHUNIT.,$,.METRE.);');

  // scale as the standard has it, left out, bare, and upside down
  test.each(['0.001', '$', '1.', '1000.'])('in millimetres with the scale %s stands at its true size', async (scale) => {
    // One file unit is 0.001 map units, and the reading closest to that wins: 0.001 as it stands,
    // 1 × 0.001 for a scale of 1 or none, and 1 / 1000 for the last. So 5000 mm are 5 m each time.
    const { api, mid } = await openIfc(millimetres(conversion(`465000.,5247000.,400.,$,$,${scale}`, '#72')));
    expect(fileToMap(readGeoref(api, mid) as MapReference, [5000, 0, 0]).map(Math.round)).toEqual([465005, 5247000, 400]);
  });

  // The file's unit #5 becomes a foot of 0.3048 m that is itself defined by the metre #72, so #72
  // can also serve as a map unit.
  const inFeet = (text: string) =>
    `${text.replace('#5=IFCSIUNIT(*,.LENGTHUNIT.,$,.METRE.)', "#5=IFCCONVERSIONBASEDUNIT(#73,.LENGTHUNIT.,'FOOT',#74)")}#72=IFCSIUNIT(*,.LENGTHUNIT.,$,.METRE.);
#73=IFCDIMENSIONALEXPONENTS(1,0,0,0,0,0,0);\n#74=IFCMEASUREWITHUNIT(IFCLENGTHMEASURE(0.3048),#72);`;

  // the same point of a system in US survey feet: stated in feet, by no unit, and in metres
  test.each([['#5', '984250.,200000.,10.,$,$,1.'], ['$', '984250.,200000.,10.,$,$,$'], ['#72', '300000.,60960.12192,3.048,$,$,0.3048']])('in feet with the map unit %s keeps its place', async (unit, values) => {
    const { api, mid } = await openIfc(inFeet(conversion(values, unit).replace('25832', '2263')));
    const georef = readGeoref(api, mid) as MapReference;
    // The international foot differs from the system's by 2 in a million, which `gridUnits` takes
    // as equal; otherwise 984250 would be off by about 2 feet. In the metre row, 300000 + 30.48 m
    // is divided by the survey foot and gives 984350 again.
    const at = gridPoint(georef, georefSystem(georef)!, [100, 0, 0]);
    expect(at.map((each) => Math.round(each * 100) / 100)).toEqual([984350, 200000, 10]);
  });

  it('in feet on a metric grid stands there', async () => {
    const { api, mid } = await openIfc(inFeet(conversion('583960.,4507523.,10.,$,$,$', '$').replace('25832', '26918')));
    // The code 26918 marks a metric grid, so the unnamed map unit is the metre although the file
    // is in feet. The missing scale becomes 0.3048, and 100 feet add 30.48 m.
    expect(fileToMap(readGeoref(api, mid) as MapReference, [100, 0, 0]).map(Math.round)).toEqual([583990, 4507523, 10]);
  });

  it('without a map has the place of its site', async () => {
    const { api, mid } = await openIfc(HOUSE.replace('#10=IFCAXIS2PLACEMENT3D(#7', '#10=IFCAXIS2PLACEMENT3D(#80') + `#80=IFCCARTESIANPOINT((100.,0.,0.));\n${SITE.replace('$,$,$,$,$);', '(47,22,7,0),(8,32,30,0),408.,$,$);')}`);
    const georef = readGeoref(api, mid);
    if (georef?.kind !== 'site') throw new Error('no site');
    expect(georef).toMatchObject({ origin: [100, 0, 0], north: [0, 1], elev: 408 });
    // x equals that of the site's origin, so the longitude must not change at all. The height is
    // the site's 408 plus 3.
    const [lon, lat, height] = siteLonLat(georef, [100, 1111.95, 3]);
    expect([lon - georef.lon, (lat - georef.lat) * 100, height]).toEqual([0, expect.closeTo(1, 2), 411]); // a hundredth of a degree is 1.11 km
  });

  it('moved by a rigid operation stands there, and has one place only after it is moved', async () => {
    const model = await openIfc(`${HOUSE}#70=IFCPROJECTEDCRS('EPSG:25832',$,$,$,$,$,#5);\n#71=IFCRIGIDOPERATION(#2,#70,IFCLENGTHMEASURE(465000.),IFCLENGTHMEASURE(5247000.),400.);`, 'IFC4X3_ADD2');
    expect(fileToMap(readGeoref(model.api, model.mid) as MapReference, [5, 0, 0])).toEqual([465005, 5247000, 400]);
    place(model, 2056);
    // The three classes are counted together: a conversion and its system make 2, and a rigid
    // operation left behind would make 3.
    expect(savedText(model).match(/IFCRIGIDOPERATION|IFCMAPCONVERSION\(|IFCPROJECTEDCRS/g)).toHaveLength(2);
  });

  // The survey foot is tried before the plain one, and case doesn't matter: “US-FT” gives 1200 /
  // 3937, while “FOOT” has no such mark and gives 0.3048.
  test.each([['US survey foot', 1200 / 3937], ['US-FT', 1200 / 3937], ['FOOT', 0.3048], ['feet', 0.3048], ['METRE', 1], ['', 1]])('in IFC2X3 has its map in “%s”', async (MapUnit, metres) => {
    const model = await openIfc(`${HOUSE.split('\n').slice(0, 10).join('\n')}\n${HOUSE.match(/^#1[01]=.*$/gm)!.join('\n')}`, 'IFC2X3');
    op((w) => {
      w.upsertPset(1, 'ePSet_MapConversion', [['Eastings', 'IFCREAL', 984250], ['Northings', 'IFCREAL', 200000]]);
      w.upsertPset(1, 'ePSet_ProjectedCRS', [['Name', 'IFCLABEL', 'EPSG:2263'], ['MapUnit', 'IFCLABEL', MapUnit]]);
      return { id: 1, ids: [] };
    })({ W: null, ...model });
    expect(readGeoref(model.api, model.mid)).toMatchObject({ mapUnitM: metres });
  });

  it('in IFC2X3 may leave out what goes without saying', async () => {
    // The set hangs on the site #60 and not on the project, and the northing is a label, so its
    // text has to be read as a number. Height, direction and scale are left out and become 0, the
    // x axis and 1.
    const sets = `#70=IFCPROPERTYSET('${guid('conversion')}',$,'ePSet_MapConversion',$,(#71,#72));
#71=IFCPROPERTYSINGLEVALUE('Eastings',$,IFCLENGTHMEASURE(465000.),$);\n#72=IFCPROPERTYSINGLEVALUE('Northings',$,IFCLABEL('5247000'),$);
#73=IFCRELDEFINESBYPROPERTIES('${guid('defines')}',$,$,$,(#60),#70);`;
    const lines = `${HOUSE.split('\n').slice(0, 10).join('\n')}\n${HOUSE.match(/^#1[01]=.*$/gm)!.join('\n')}`;
    const { api, mid } = await openIfc(`${lines}\n${SITE}\n${sets}`, 'IFC2X3');
    expect(fileToMap(readGeoref(api, mid) as MapReference, [5, 0, 2])).toEqual([465005, 5247000, 2]);
  });

  it('says null when it says nothing', async () => {
    const { api, mid } = await openIfc(HOUSE);
    expect(readGeoref(api, mid)).toBeNull();
  });
});

describe('values and checks', () => {
  it('takes the scale from the units and refuses one that can’t be', () => {
    expect(converted(2056, { fileUnitM: 0.001 }).conv.Scale).toBe(0.001);
    const code = (input: object) => {
      const made = makeConversion({ crs: system(2056), ...lv95, fileUnitM: 0.001, ...input });
      return isFailed(made) ? made.error.code : 'ok';
    };
    // This `scale` is not the conversion's `Scale`: 1 is accepted for a file in millimetres, whose
    // `Scale` is 0.001.
    expect([1, 1.5, 0, -1].map((scale) => code({ scale }))).toEqual(['ok', 'scale', 'scale', 'scale']);
    // The first case has two faults and reports the numbers, so these are checked before the
    // scale. 4326 is in degrees and thus no projected system.
    expect([code({ height: NaN, scale: 0 }), code({ crs: system(4326) }), code({ eastings: 1.1e9 })]).toEqual(['numbers', 'projected', 'numbers']);
    // The 0 is compared exactly, while `Math.cos(Math.PI / 2)` gives about 6e-17, so the
    // conversion has to round such remainders away.
    expect(converted(2056, { rotationDeg: 90 }).conv).toMatchObject({ XAxisAbscissa: 0, XAxisOrdinate: 1 });
  });

  it('turns true north from grid north by the convergence', () => {
    // in UTM it grows with the sine of the latitude: 3 degrees off the meridian at 48 degrees north it is 2.23
    const origin = originFromLonLat(system(32632), 12, 48);
    if (isFailed(origin)) throw new Error(origin.error.code);
    const [x, y] = trueNorth(converted(32632, origin).conv, system(32632))!;
    // With x before y, the angle runs clockwise from the model's y axis, here grid north. East of
    // the meridian true north lies to the left of it, hence the minus.
    expect((Math.atan2(x, y) * 180) / Math.PI).toBeCloseTo(-2.23, 2);
    expect(originFromLonLat(system(32632), 12, 91)).toMatchObject({ error: { code: 'latlon' } });
  });

  it('knows how far apart the norths of two grids are', () => {
    // London: 1.87 and 2.87 degrees off their meridians, times the sine of 51.5
    expect(turnBetween(system(27700), system(32630), [-0.13, 51.5])).toBeCloseTo(0.783, 2);
    // The meridians lie 1 degree apart, so the turn is about 1 × 0.783 degrees, and swapping the
    // grids only changes its sign.
    expect(turnBetween(system(32630), system(27700), [-0.13, 51.5])).toBeCloseTo(-0.783, 2);
  });

  // Shift values are compared as numbers, so 2.0 becomes 2 in the key, and a GRS80 shift of
  // nothing but zeros counts as WGS 84. Without a datum, shift or grid only the ellipsoid is left,
  // if one is named.
  test.each([
    ['+datum=WGS84', 'wgs'], ['+ellps=GRS80 +towgs84=0,0,0', 'wgs'], ['+datum=NAD83', 'nad83'], ['+ellps=bessel +towgs84=1,2.0,3', 'tw:1,2,3'],
    ['+datum=potsdam', 'datum:potsdam'], ['+ellps=bessel', 'none:bessel'], ['+nadgrids=@conus', 'grid:@conus'], ['+proj=utm', 'none:'],
  ])('%s is of the datum class %s', (definition, key) => expect(datumKey(definition)).toBe(key));

  it('says how well two datums fit together', () => {
    const wgs = { name: 'WGS 84', proj4: '+datum=WGS84' };
    // Each problem is cut down to its code and its accuracy, or else the grid it needs;
    // `undefined` means that it states neither.
    const codes = (proj4: string) => shiftProblems({ name: 'x', proj4 }, wgs).map(({ code, values }) => [code, values.acc ?? values.grid]);
    expect(codes('+ellps=GRS80')).toEqual([]);
    expect(codes('+datum=NAD83')).toEqual([['approx', 4]]);
    expect(codes('+nadgrids=@conus')).toEqual([['grid', '@conus']]);
    expect(codes('+ellps=bessel')).toEqual([['noshift', undefined]]);
    expect(codes('+datum=potsdam')).toEqual([['approx.unknown', undefined]]);
  });

  it('warns of places that a system isn’t for', () => {
    expect(areaProblems(system(2056), 8.5, 47.4)).toEqual([]);
    // Longitude comes before latitude: 2.3 lies west of the area's edge at 5.96.
    expect(areaProblems(system(2056), 2.3, 48.8)).toMatchObject([{ code: 'area', values: { name: 'CH1903+ / LV95', w: 5.96 } }]);
  });

  it('names the map system as others write it', () => {
    expect(projectedCrsFields(system(32633))).toEqual({ Name: 'EPSG:32633', Description: 'WGS 84 / UTM zone 33N', GeodeticDatum: 'WGS84', MapProjection: 'UTM', MapZone: '33N', unit: 'm' });
    // Without a code the system's own name stands in for it, and `+south` turns the zone's letter
    // to S.
    expect(projectedCrsFields({ code: null, name: 'Mine', proj4: '+proj=utm +zone=33 +south', unit: 'm', local: null })).toMatchObject({ Name: 'Mine', MapZone: '33S' });
  });

  // 12.999999° is 12° 59′ 59.9964″, which would print as 60.00 seconds; the carry runs through
  // minutes to degrees and gives 13°. Negative zero is not below 0 and stays east.
  test.each([
    [51.5, 'lat', '51° 30′ 00.00″ N'], [-0.1275, 'lon', '0° 07′ 39.00″ W'], [12.999999, 'lat', '13° 00′ 00.00″ N'], [-0, 'lon', '0° 00′ 00.00″ E'],
  ] as const)('%d° %s reads %s', (angle, axis, text) => expect(dms(angle, axis)).toBe(text));

  // The last part is in millionths of a second: 33.8688° is 33° 52′ 7.68″, so the rest is 680000.
  it('writes angles with one sign in all their parts', () => expect([compound(-33.8688), compound(8.5)]).toEqual([[-33, -52, -7, -680000], [8, 30, 0, 0]]));

  it('knows whose coordinates were given', async () => {
    const model = await openIfc(HOUSE);
    const w = new ModelWriter(null, model.api, model.mid);
    // The survey point goes in as millimetres and comes back in file units, here metres. `w` was
    // made before the operation, so it must also see sets written after that.
    placeOnMapOp({ crs: system(2056), conv: converted(2056, {}).conv, survey: [1500, -2000, 0] })({ W: w.W, ...model });
    expect(readSurveyPoint(w)).toEqual([1.5, -2, 0]);
  });
});
