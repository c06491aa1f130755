/*
 * Checks the limits on picture size and the geometry of the stereo eyes by numbers alone, with no
 * canvas or renderer.
 */
import { expect, test } from 'vitest';
import { Camera } from '../../shell/view/camera';
import { stereoEyes } from './stereo-view';
import { pictureRatio } from './viewimage';

test('a picture’s longer side has 8192 pixels at most', () => {
  // 3000 × 4 would pass 8192, so the cap decides; 800 × 4 fits; a scale of -3 counts as 1.
  expect([pictureRatio(1, 4, 3000, 1000), pictureRatio(2, 2, 800, 600), pictureRatio(1, -3, 800, 600)]).toEqual([8192 / 3000, 4, 1]);
});

test('both eyes see what lies at the focus at one place, and nearer things apart', () => {
  const cam = new Camera();
  cam.set({ eye: [0, -10, 0], target: [0, 0, 0], fov: 40, persp: true });
  const { left, right, focus } = stereoEyes(cam, { eye: 0.3 });
  expect(focus).toBe(10);
  const x = ({ view, proj }: typeof left, p: [number, number, number]) => {
    // Matrices are column by column, hence k * 4 + row.
    const m = (a: readonly number[], v: readonly number[]) => [0, 1, 2, 3].map((row) => [0, 1, 2, 3].reduce((sum, k) => sum + a[k * 4 + row] * v[k], 0));
    const [at, , , w] = m(proj, m(view, [...p, 1]));
    return at / w;
  };
  // This point is off the axis but in the plane y = 0, at the focus distance of 10.
  expect(x(left, [1, 0, 2])).toBeCloseTo(x(right, [1, 0, 2]), 12);
  expect(x(left, [0, -5, 0])).toBeGreaterThan(0);
  expect(x(right, [0, -5, 0])).toBeCloseTo(-x(left, [0, -5, 0]), 12);
  // An unusable eye distance gives two equal views, an unusable focus the distance to the target.
  const one = stereoEyes(cam, { eye: NaN, focus: -1 });
  expect([one.left, one.focus]).toEqual([one.right, 10]);
});
