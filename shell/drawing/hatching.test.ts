/*
 * Checks that patternLines cuts lines to a square and returns null when strokes are too many or
 * too far from the base.
 */
import { expect, test } from 'vitest';
import { patternLines } from './hatching';

const square = [[0, 0, 100, 0, 100, 100, 0, 100]];
const line = (offset: number, base = 0, dashes: number[] = []) => ({ angle: 0, base: { x: base, y: base }, offset: { x: 0, y: offset }, dashes });

// Ten strokes, not eleven: crossings are half open, so the line at y = 100 is dropped.
test.each([
  ['lines ten apart', line(10), 10],
  ['lines too fine to be counted', line(1e-8), null],
  ['a base so far away that steps get lost', line(1e-3, 1e20), null],
])('%s', (_, pattern, strokes) => {
  expect(patternLines({ lines: [pattern] }, square)?.length ?? null).toBe(strokes);
});

test('dashes too fine to be counted end', () => {
  // The dash period is 2e-18, so a width of 100 would take 5e19 repeats.
  expect(patternLines({ lines: [line(50, 0, [1e-18, -1e-18])] }, square)).toBe(null);
  expect(patternLines({ lines: [line(50, 1e15, [0.1, -0.1])] }, square)).toBe(null);
});
