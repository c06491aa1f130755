/*
 * Checks the placing of pictures with plain numbers and two small made-up conversions, so no real
 * coordinate system is needed. World files are read, refused and looked up by name; then a curved
 * conversion with gaps tests the cutting of pictures and the following of a view's edges.
 */
import { expect, test } from 'vitest';
import { Refusal } from '../../../base/refusal';
import { parseWorldFile, pixelToSystem, planWarp, viewSourceBox, worldFileFor, type Convert } from './placing';

test('a world file places the centre of the first pixel', () => {
  // The corner lies half a pixel from the stated centre: 1000.25 - 0.25 = 1000 and 1999.75 + 0.25
  // = 2000.
  const place = parseWorldFile('0.5\n0\n0\n-0.5\n1000.25\n1999.75\n');
  expect(pixelToSystem(place, 0, 0)).toEqual([1000, 2000]);
  expect(pixelToSystem(place, 10, 4)).toEqual([1005, 1998]);
});

test.each([
  ['1 2 3 4 5', 'basemap.world.six'],
  ['1 0 0 x 5 6', 'basemap.world.six'],
  ['0 0 0 0 5 6', 'basemap.world.zero'],
  [' '.repeat(10_001), 'basemap.world.long'],
])('a world file that says nothing is refused (%#)', (text, key) => {
  expect(() => parseWorldFile(text)).toThrow(new Refusal(key));
});

test('the names under which a world file may stand', () => {
  expect(worldFileFor('Site.TIFF')).toEqual(['site.tfw', 'site.tiffw', 'site.wld', 'site.tiff.wld', 'site.tiff.aux.wld']);
  expect(worldFileFor('plan')).toEqual([]);
});

test('a bent picture is cut into pieces that lie where they belong', () => {
  const bent: Convert = (u, v) => (u > 90 && v > 90 ? null : [u + (v * v) / 200, 100 - v]); // with a corner that has no place
  // A piece of height h misses the curve by h² / 800 in its middle, so 12.5 (0.195) is cut again
  // and 6.25 (0.049) passes.
  const tol = 0.05;
  const pieces = planWarp(bent, 100, 100, { tol, maxDepth: 7 });
  expect(pieces.length).toBeGreaterThan(20);
  for (const { u, v, w, h, m: [a, b, c, d, e, f] } of pieces) {
    // This point is none of the seven that `planWarp` tests itself.
    const [x, y] = [u + w / 3, v + h / 2];
    const [px, py] = bent(x, y)!;
    expect(Math.hypot(a * x + c * y + e - px, b * x + d * y + f - py)).toBeLessThanOrEqual(tol);
  }
  // The missing corner takes 10 × 10 from 10,000. Pieces that touch it are dropped even at the
  // last depth, which leaves about 9897.
  const area = pieces.reduce((sum, { w, h }) => sum + w * h, 0);
  expect(area).toBeGreaterThan(9850);
  expect(area).toBeLessThanOrEqual(9900 + 20);
  expect(planWarp((u, v) => [u, -v], 100, 100, { tol, maxDepth: 0 })).toEqual([{ u: 0, v: 0, w: 100, h: 100, m: [1, 0, 0, -1, 0, 0] }]);
});

test('a view is followed along its edges into another system, as far as it has a place there', () => {
  const dome: Convert = (x, y) => {
    if (x > 5) throw new RangeError('outside');
    return [x, y + 3 - (x * x) / 10];
  };
  // The top, 4, is reached at x = 0 in the middle of an edge; the corners alone would give 2.4.
  expect(viewSourceBox({ minX: -4, minY: 0, maxX: 4, maxY: 1 }, dome)).toEqual([-4, 1.4, 4, 4]);
  expect(viewSourceBox({ minX: 6, minY: 0, maxX: 8, maxY: 1 }, dome)).toBeNull();
});
