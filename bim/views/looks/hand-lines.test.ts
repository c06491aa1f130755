/*
 * Checks that lines drawn by hand repeat exactly, fall back to their two bare ends where a ruler
 * is meant, and stay within the figures of their hand on paper. The lines lie along the x axis, so
 * x tells how far a line is too long and the size of y how far it wavers. The last test goes
 * through the stroke functions, which add the pass number and bend a line into an arc.
 */
import { expect, test } from 'vitest';
import { distance, type Point } from '../../../base/plane';
import { HANDS, HAND_KEYS, handArcStrokes, handPath, handSegStrokes, SHORT } from './hand-lines';

/**
 * At 1 : 100 this is 40 mm on paper, well above `SHORT`, so it is not ruled.
 */
const wall = [0, 0, 4000, 0] as const; // mm
const paper = 0.01; // 1 : 100
const aside = (points: readonly Point[]) => Math.max(...points.map(([, y]) => Math.abs(y)));

test('a line is drawn the same each time; under another key, or the other way round, it is another line', () => {
  const once = handPath(wall, 'pencil', 0.6, { paper });
  expect(handPath(wall, 'pencil', 0.6, { paper })).toEqual(once);
  expect(handPath(wall, 'pencil', 0.6, { paper, key: 'plan:x' })).not.toEqual(once);
  // The ends enter the seed in their order. The points are turned round first, or the running
  // direction alone would make the two differ.
  expect(handPath([4000, 0, 0, 0], 'pencil', 0.6, { paper })[0].toReversed()).not.toEqual(once[0]);
});

test.each([
  ['another hand', 'quill', 1, wall],
  ['a ruler', 'ruled', 1, wall],
  ['no strength', 'ink', 0, wall],
  ['a short line', 'ink', 1, [0, 0, (SHORT - 0.1) / paper, 0]],
  ['a point', 'ink', 1, [5, 5, 5, 5]],
] as const)('%s leaves the line as it is', (_, hand, strength, line) => {
  const [x0, y0, x1, y1] = line;
  expect(handPath(line, hand, strength, { paper })).toEqual([[[x0, y0], [x1, y1]]]);
});

test.each(HAND_KEYS)('the %s is too long at both ends and wavers, on paper as much at every scale', (hand) => {
  const { over, cap, second } = HANDS[hand];
  for (const scale of [20, 100]) {
    const paths = handPath([0, 0, 100 * scale, 0], hand, 1, { paper: 1 / scale });
    expect(paths).toHaveLength(second ? 2 : 1);
    for (const path of paths) {
      // Each line is 100 mm on paper at either scale. It starts at a negative x and ends beyond
      // 100, by 0.4 to 1 times `over`: 0.6 to 1.5 mm for the pencil.
      const [from, to] = [path[0][0] / scale, path.at(-1)![0] / scale - 100];
      expect(-from).toBeGreaterThanOrEqual(over * 0.4);
      expect(to).toBeGreaterThanOrEqual(over * 0.4);
      expect(Math.max(-from, to)).toBeLessThanOrEqual(over);
      expect(aside(path) / scale).toBeLessThanOrEqual(cap);
      expect(aside(path)).toBeGreaterThan(0);
    }
    if (second) {
      // Both passes share the two overshoots, drawn once, so they meet at the ends and differ
      // between them.
      expect([paths[0][0][0], paths[0].at(-1)![0]]).toEqual([paths[1][0][0], paths[1].at(-1)![0]]);
      expect(paths[0]).not.toEqual(paths[1]);
    }
  }
});

test('strokes carry their pass, and an arc keeps near its circle', () => {
  expect(handSegStrokes([...wall, ...wall], { hand: 'pencil', strength: 1 }, { paper }).map(({ pass }) => pass)).toEqual([0, 1, 0, 1]);
  const door = { c: [100, 200] as Point, r: 900, a0: 0, a1: Math.PI / 2 };
  for (const strength of [0, 1]) {
    const strokes = handArcStrokes([door], { hand: 'ink', strength }, { paper });
    expect(strokes).toHaveLength(1);
    // At full strength the ink may leave the circle by 0.4 / 0.01 = 40 mm of the model, at
    // strength 0 just by rounding.
    for (const p of strokes[0].pts) expect(Math.abs(distance(p, door.c) - door.r)).toBeLessThanOrEqual((HANDS.ink.cap * strength) / paper + 1e-6);
    // A ruled quarter circle is cut into 16 steps, ceil(1.571 / 0.1), which makes 17 points.
    expect(strokes[0].pts.length).toBeGreaterThan(4);
  }
});
