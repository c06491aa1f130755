/*
 * Checks `textStrokes` by the extent of its lines, its width and its count of missing characters.
 */
import { expect, test } from 'vitest';
import { textStrokes } from './strokefont';

/**
 * Gives [least x, greatest x, least y, greatest y], rounded to hundredths because arcs leave tiny
 * remainders.
 */
const reach = (text: string, form = {}) => {
  const points = textStrokes(text, { h: 9, ...form }).lines.flat();
  return [0, 1].flatMap((i) => [Math.min(...points.map((p) => p[i])), Math.max(...points.map((p) => p[i]))].map((value) => Math.round(value * 100) / 100));
};

test('capitals are as high as asked, and texts run, stretch and lean', () => {
  expect(reach('S')).toEqual([0, 6, 0, 9]);
  expect(reach('H', { h: 18, wf: 0.5 })).toEqual([0, 6, 0, 18]);
  // The upright from (0,0) to (0,9) leans by 9 · tan 45° = 9.
  expect(reach('I', { oblique: Math.PI / 4 })).toEqual([0, 9, 0, 9]);
  expect(textStrokes('')).toEqual({ lines: [], width: 0, missing: 0 });
  // 6 + 2 + 6: no gap follows the last glyph.
  expect(textStrokes('HH', { h: 9 }).width).toBe(14);
});

test('the letters of nearly all European languages and the signs of plans are there, others are counted', () => {
  // Runs from U+0020 to U+017E, as the length leaves out U+017F itself.
  const letters = Array.from({ length: 0x17f - 0x20 }, (_, i) => String.fromCodePoint(0x20 + i)).filter((each) => /\p{L}|[!-~]/u.test(each));
  const without = letters.filter((each) => textStrokes(each).missing);
  expect(without.join('')).toBe('ªºĦħĲĳĸĿŀŉŊŋŦŧ');
  expect(textStrokes('Ø 12 m² ±0.00 µ 90° ⌀ “Süd” – 3 × 4').missing).toBe(0);
  expect(textStrokes('門A')).toMatchObject({ missing: 1 });
});
