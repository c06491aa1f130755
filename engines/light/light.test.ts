/*
 * Tests the light engine from file text through to the finished grid. Small files built in memory
 * go through parsePhotometry, and the resulting photos are asked for candela by angle or hung as
 * lamps over points and polygons. The expected numbers can be worked out by hand, so a failure
 * shows which factor, angle or distance went astray. Lengths are in millimetres, intensities in
 * candela.
 */
import { expect, test } from 'vitest';
import { candela, checkTargets, computeGrid, evenPhoto, frame, illuminanceAt, lightingReportCsv, parsePhotometry, type Photo } from './index';

/**
 * Throws the error key, so that a refused file names its reason in the test's output.
 */
const read = (text: string, name = ''): Photo => {
  const found = parsePhotometry(text, name);
  if (!found.ok) throw new Error(found.key);
  return found.photo;
};

/**
 * The line "1 1 20" holds the ballast factor, the second factor and the watts, so every photo made
 * here has 20 W and is called Spot.
 */
const ies = (head: string, angles: string, values: string) => `IESNA:LM-63-2002\n[MANUFAC] Lamp works\n[LUMINAIRE] Spot\nTILT=NONE\n${head}\n1 1 20\n${angles}\n${values}`;

test('an IES file: its factors, its feet and the three quarters that it leaves out', () => {
  // The multiplier 1.5 turns 100 into 150 and 200 into 300 cd; half a foot of width becomes 152.4
  // mm.
  const photo = read(ies('2 500 1.5 3 2 1 1 0.5 1 0', '0 45 90\n0 90', '100 50 0\n200 80 0'));
  expect(photo).toMatchObject({ name: 'Spot', lumens: 1000, watts: 20, width: 152.4, length: 304.8, hAngles: [0, 90, 180, 270, 360], maxCd: 300, keywords: { MANUFAC: 'Lamp works' } });
  // C 45 lies midway between 150 and 300, hence 225; C −90 wraps to 270, which mirrors plane 90.
  expect([0, 45, 90, 180, -90, 360].map((c) => candela(photo, 0, c))).toEqual([150, 225, 300, 150, 300, 150]);
  expect(candela(photo, 22.5, 0)).toBe(112.5);
  expect(candela(photo, 91, 0)).toBe(0);
});

test('a EULUMDAT file gives its candela for 1000 lumens of its lamp', () => {
  // Symmetry 2 with 4 planes stores three rows, for C 0, 90 and 180; "200,5" tests the decimal
  // comma.
  const lines = ['Maker', '1', '2', '4', '90', '3', '45', 'r', 'Panel', 'n', 'f', 'd', '600', '600', '80', '590', '590', '0', '0', '0', '0', '100', '100', '1', '0', '1', '1', 'LED', '3000', '4000', '80', '30', ...Array<string>(10).fill('0'), '0', '90', '180', '270', '0', '45', '90', '100', '70', '0', '200,5', '70', '0', '100', '70', '0'];
  const photo = read(lines.join('\r\n'));
  expect(photo).toMatchObject({ name: 'Panel', lumens: 3000, watts: 30, ra: 80, length: 590, hAngles: [0, 90, 180, 270, 360] });
  // 3000 lumens make the factor 3: 200.5 becomes 601.5, and 270 shows the same as the mirror of
  // 90.
  expect([0, 90, 270].map((c) => candela(photo, 0, c))).toEqual([300, 601.5, 601.5]);
});

// The third case fails on its type before its angles are read; the fourth reads well but has no
// light in it.
test.each([['', 'photo.unknown'], ['TILT=NONE\n1 100 1 2 1 1 2 0 0 0', 'photo.short'], [ies('1 100 1 2 1 3 2 0 0 0', '0 90\n0', '10 0'), 'photo.type'], [ies('1 100 1 2 1 1 2 0 0 0', '0 90\n0', '0 0'), 'photo.empty']])('%j is refused', (text, key) => {
  expect(parsePhotometry(text)).toMatchObject({ ok: false, key });
});

test('light falls with the square of the distance and the cosine', () => {
  const photo = read(ies('1 100 1 2 1 1 2 0 0 0', '0 90\n0', '1000 1000'));
  // 1000 cd, 2 m down: 250 lux; 2 m aside as well: 1000 / 8 · cos 45°
  const lamp = [{ p: [0, 0, 2000] as const, photo }];
  expect(illuminanceAt(lamp, [0, 0, 0], [0, 0, 1], 1)).toBeCloseTo(250, 9);
  expect(illuminanceAt(lamp, [2000, 0, 0], [0, 0, 1], 1)).toBeCloseTo(1000 / 8 / Math.SQRT2, 9);
  expect(illuminanceAt(lamp, [0, 0, 3000])).toBe(0);
  expect(illuminanceAt([{ ...lamp[0], scale: 0 }, { p: [0, 0, 0.5], photo }], [0, 0, 0])).toBe(0);
  expect(frame().s.map(Math.round)).toEqual([0, -1, 0]);
});

test('a whole ceiling of even light lights the floor as brightly as it shines', () => {
  // the flux of a luminaire over its share of the ceiling: 100 lm for each 0.25 m², 400 lux
  const lamps = Array.from({ length: 6400 }, (_, i) => ({ p: [(i % 80) * 500 - 19_750, Math.floor(i / 80) * 500 - 19_750, 1000] as const, photo: evenPhoto(100, 1) }));
  const polygon = [[-500, -500], [500, -500], [500, 500], [-500, 500]] as const;
  const grid = computeGrid({ luminaires: lamps, polygon, height: 0, llf: 1 });
  // The ceiling ends about 20 m out at a height of 1 m, so the average stays slightly below 400.
  expect(grid.stats.avg).toBeGreaterThan(396);
  expect(grid.stats.avg).toBeLessThan(401);
  expect(grid).toMatchObject({ nx: 2, ny: 2, areaM2: 1 });
  // All 6400 lamps of 1 W stand against an area of 1 m², so the lpd limit of 10 is far exceeded.
  expect(checkTargets(grid, { avgLux: 300, minLux: 500, lpd: 10 }).map(({ key, ok }) => [key, ok])).toEqual([['avg', true], ['min', false], ['lpd', false]]);
  expect(lightingReportCsv([{ name: '=A', luminaires: 1, res: grid }]).split('\n')).toHaveLength(9);
  // At a spacing of 500 the sides hold 401 and 100 steps, 40,100 together.
  expect(computeGrid({ luminaires: [], polygon: [[0, 0], [200_500, 0], [200_500, 50_000], [0, 50_000]], spacing: 500 }).tooMany).toBe(true);
});
