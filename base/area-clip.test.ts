/*
 * Feeds cleanAreaClip with hand-made clips, each spoiled in one field, and then with one whose
 * faults are mended instead of refused. The picture is only a PNG header, since the size is read
 * from there and no pixels are decoded. The last test checks the arithmetic of sizes and fits.
 */
import { expect, test } from 'vitest';
import { AREA_FORMAT, AREA_MAX_PX, cleanAreaClip, fitTwoPoints, pixelsFor, pngSize, turnedSize } from './area-clip';

/// A picture address with nothing but the first bytes of a PNG file.
function png(width: number, height: number, first = 0x89): string {
  // 33 bytes are a multiple of three, so the base64 text ends without padding.
  const bytes = new Uint8Array(33);
  bytes.set([first, 0x50, 0x4e, 0x47, 13, 10, 26, 10, 0, 0, 0, 13, 0x49, 0x48, 0x44, 0x52]);
  new DataView(bytes.buffer).setUint32(16, width);
  new DataView(bytes.buffer).setUint32(20, height);
  return `data:image/png;base64,${btoa(String.fromCharCode(...bytes))}`;
}

/**
 * px is wrong on purpose: the cleaned clip must show the picture's own 200 by 100.
 */
const clip = (more: object = {}) => ({ format: AREA_FORMAT, v: 1, src: png(200, 100), ptPerPx: 0.5, px: [1, 1], ...more });

test.each([
  ['another version', { v: 2 }],
  ['a picture of another kind', { src: png(9, 9).replace('png', 'jpeg') }],
  ['markup behind the address', { src: `${png(9, 9)}" onload="x` }],
  ['other bytes', { src: png(9, 9, 0xff) }],
  ['no width', { src: png(0, 10) }],
  ['too wide a picture', { src: png(AREA_MAX_PX + 1, 10) }],
  ['no scale', { ptPerPx: 0 }],
  ['too large a scale', { ptPerPx: 1001 }],
])('a clip with %s is refused', (_, more) => expect(cleanAreaClip(clip(more))).toBeNull());

test('a clip is cleaned, and its size read from the picture', () => {
  // The point with 'x' is dropped and its line survives with two; the line of one point goes.
  const given = clip({ ptPerPx: 1000, label: 'x'.repeat(200), real: { mmPerPx: 5, unit: 'parsec' }, overlay: [[[0, 0], [1, 'x'], [2, 2]], [[1, 1]]], shape: 'star' });
  expect(cleanAreaClip(JSON.stringify(given))).toMatchObject({ px: [200, 100], ptPerPx: 1000, label: 'x'.repeat(120), real: { mmPerPx: 5, unit: 'mm' }, overlay: [[[0, 0], [2, 2]]], shape: 'rect' });
  expect(cleanAreaClip(clip({ real: { mmPerPx: 0 } }))?.real).toBeNull();
  expect(cleanAreaClip('{')).toBeNull();
  expect(pngSize(png(AREA_MAX_PX, 1))).toEqual([AREA_MAX_PX, 1]);
});

test('sizes and fits', () => {
  // At 300 dpi the width would be 3508 pixels, so the resolution falls to 300 · 2000 / 3508 ≈ 171.
  const [width, height, dpi] = pixelsFor(842, 595, 300, 2000);
  expect([width, height, Math.round(dpi)]).toEqual([2000, 1413, 171]);
  expect(pixelsFor(72, 0, 0)).toEqual([1, 1, 1]);
  const fit = fitTwoPoints([0, 0], [10, 0], [5, 5], [5, 25])!;
  expect([fit.scale, fit.angle]).toEqual([2, Math.PI / 2]);
  // [0, 10] turns to [-10, 0], doubles to [-20, 0] and moves by [5, 5].
  fit.map([0, 10]).forEach((value, at) => expect(value).toBeCloseTo([-15, 5][at]));
  expect(fitTwoPoints([1, 1], [1, 1], [0, 0], [1, 1])).toBeNull();
  turnedSize(4, 3, Math.PI / 2).forEach((value, at) => expect(value).toBeCloseTo([3, 4][at]));
});
