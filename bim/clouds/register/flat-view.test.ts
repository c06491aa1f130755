/*
 * Checks the camera and picking arithmetic without a DOM, on a view of 200 by 100 pixels. The
 * picking cases share a camera where world units equal pixels, so their coordinates read as
 * distances from the pointer. The fitting and zooming tests work out their expected numbers by
 * hand.
 */
import { describe, expect, test } from 'vitest';
import { fit, pickAt, toScreen, zoom } from './flat-view';

const size = { width: 200, height: 100 };
const camera = { cx: 0, cy: 0, s: 1 }; // a unit is a pixel, the origin at (100, 50)
const pick = (points: number[], x: number, y: number, view: 'top' | 'front' = 'top') => pickAt(new Map([[3, Float64Array.from(points)]]), view, camera, size, x, y);

describe('which point a click means', () => {
  // In the last case the nearest point is 0 away, so only points up to 1.5 pixels compete: index 1
  // at 1.4 wins, though 2 and 3 lie higher.
  test.each([
    ['9 pixels away', [0, 0, 0], 109, 50, 0],
    ['11 pixels away', [0, 0, 0], 111, 50, null],
    ['3 and 4 pixels away, the farther one before it', [3, 0, 0, -4, 0, 1], 100, 50, 1],
    ['3 and 4 pixels away, the farther one behind it', [3, 0, 1, -4, 0, 0], 100, 50, 0],
    ['3 and 5 pixels away', [3, 0, 0, -5, 0, 1], 100, 50, 0],
    ['a row of points that rise away from the pointer', [0, 0, 0, 1.4, 0, 1, 2.8, 0, 2, 4.2, 0, 3], 100, 50, 1],
  ])('%s', (_, points, x, y, point) => expect(pick(points, x, y)?.point ?? null).toBe(point));

  test('from the front, small depths are near', () => expect(pick([0, 5, 0, 0, -5, 0], 100, 50, 'front')?.point).toBe(1));
});

test('fitting leaves a margin, and shows nothing at its own size', () => {
  // Width allows 200 / 10 = 20 pixels per unit, height 100 / 2 = 50; the smaller one counts.
  expect(fit([Float64Array.from([0, 0, 0, 10, 2, 5])], 'top', size)).toEqual({ cx: 5, cy: 1, s: 0.92 * 20 });
  expect(fit([], 'top', size)).toEqual({ cx: 0, cy: 0, s: 1 });
});

test('what is under the pointer stays there while zooming', () => {
  const before = { cx: 4, cy: -2, s: 3 };
  const after = zoom(before, 2.5, 20, 30, size);
  const [x, y] = [before.cx + (20 - 100) / 3, before.cy + (50 - 30) / 3];
  const [sx, sy] = toScreen(x, y, after, size);
  expect([Math.round(sx * 1e6) / 1e6, Math.round(sy * 1e6) / 1e6, after.s]).toEqual([20, 30, 7.5]);
});
