/*
 * Checks the light calculations by calling them directly, without a viewer: where the sun stands
 * at an hour, what light follows from it, how a site record becomes a place, and how a look is
 * saved as text and read back. Unusable input is tried too, and has to end in null or a default.
 */
import { expect, test } from 'vitest';
import { decodeLook, encodeLook, moodLight, placeOf, sunAt } from './looks3d';

test.each([
  [12, 41.6, 180],
  [6, -0.3, 90.3],
  [18, -0.3, 269.7],
])('the sun of the equinox at %s h, 48 degrees north', (hour, elevation, azimuth) => {
  const sun = sunAt(hour);
  expect(sun.elevation).toBeCloseTo(elevation, 1);
  expect(sun.azimuth).toBeCloseTo(azimuth, 1);
});

test('a low sun is warm, and after sunset the moon shines from the other side', () => {
  const morning = moodLight(7);
  expect(morning).toMatchObject({ night: false });
  // At 7 h the sun is about 9.7 degrees high, so `low` is (35 - 9.7) / 30, about 0.84.
  expect(morning.color[2]).toBeCloseTo(1 - 0.66 * 0.84, 1);
  const evening = moodLight(20);
  expect(evening).toMatchObject({ night: true, intensity: 0.35, background: [0.03, 0.045, 0.1] });
  expect(evening.moon!.azimuth).toBeCloseTo((evening.azimuth + 180) % 360);
  expect(moodLight(12, 48, 80, 90).azimuth).toBeCloseTo(270);
});

test('a site gives a place only with a usable latitude', () => {
  expect(placeOf({ lat: 52, north: [1, 0] })).toEqual({ lat: 52, turn: 90 });
  expect(placeOf({ lat: -33, north: [0, 0] })).toEqual({ lat: -33, turn: 0 });
  expect([placeOf(null), placeOf({}), placeOf({ lat: NaN }), placeOf({ lat: 91 })]).toEqual([null, null, null, null]);
});

test('a saved look reads back, and the plain view is kept as nothing', () => {
  expect(encodeLook({ look: 'shaded' })).toBe('');
  // The last text falls back to shaded at 14 h, which is the plain view again.
  expect(['', 'clay', 'clay 9 9', 'shaded 14', 'no-such-look none'].map(decodeLook)).toEqual([null, null, null, null, null]);
  expect(decodeLook(encodeLook({ look: 'clay', time: 7.3 }))).toMatchObject({ look: 'clay', time: 7.25 });
});
