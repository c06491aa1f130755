/*
 * Checks how a walking line becomes a stair's form, for exact corners and for shaky strokes that
 * are first reduced to corners.
 */
import { expect, test } from 'vitest';
import type { Point } from '../../base/plane';
import { stairAlong, strokeCorners } from './stair-sketch';

const along = (...line: Point[]) => stairAlong(line, { width: 1000, tread: 270 });

test('the legs of the walking line give the form of the stair', () => {
  expect(along([0, 0], [0, 2000], [50, 4000])).toMatchObject({ kind: 'straight', start: [0, 0] });
  // The first leg reaches the middle of the landing, so half the width comes off: (2120 - 500) /
  // 270 gives 6 steps.
  expect(along([0, 0], [2120, 0], [2120, -3000])).toEqual({ kind: 'l', turn: 'right', start: [0, 0], angle: 0, split: 6, gap: 0 });
  // The middle leg of 1200 less the width of 1000 leaves a gap of 200.
  expect(along([0, 0], [2120, 0], [2120, 1200], [0, 1250])).toMatchObject({ kind: 'u', turn: 'left', split: 6, gap: 200 });
  // Two legs that nearly reverse count as a half turn.
  expect(along([0, 0], [3000, 0], [200, 300])).toMatchObject({ kind: 'u', gap: 0 });
  expect([along([0, 0], [0, 0]), along([0, 0], [2000, 0], [2000, 2000], [4000, 2000])]).toEqual([{ error: 'stair.sketch.short' }, { error: 'stair.sketch.turns' }]);
});

test('a stroke by hand has the corners that were meant', () => {
  const shaky = (a: Point, b: Point) => Array.from({ length: 20 }, (_, i): Point => [a[0] + ((b[0] - a[0]) * i) / 20 + 40 * Math.sin(i), a[1] + ((b[1] - a[1]) * i) / 20 + 40 * Math.cos(i)]);
  const stroke = [...shaky([0, 0], [3000, 0]), ...shaky([3000, 0], [3000, 1500]), ...shaky([3000, 1500], [0, 1500])];
  expect(stairAlong(strokeCorners(stroke), { width: 1000, tread: 270 })).toMatchObject({ kind: 'u', turn: 'left' });
  expect(strokeCorners(shaky([0, 0], [4000, 0]))).toHaveLength(2);
  // A wave has more bends than a stair can have, so the cap of four points decides.
  const wave = Array.from({ length: 200 }, (_, i): Point => [i * 50, 2000 * Math.sin(i / 10)]);
  expect(strokeCorners(wave)).toHaveLength(4);
});
