/*
 * Checks controlOfFit against a curve worked out by hand, and by evaluating its knots and control
 * points independently.
 */
import { expect, test } from 'vitest';
import { controlOfFit } from './splines';

const P = (x: number, y: number) => ({ x, y, z: 0 });

test('two points with their tangents make one cubic arc', () => {
  // Parameter 2 has no entry in STEPS, so the step is 1 and a third of each tangent gives the
  // inner points: (3, 0) / 3 = (1, 0).
  const { knots, control } = controlOfFit([P(0, 0), P(3, 3)], P(3, 0), P(0, 6), 2);
  expect(knots).toEqual([0, 0, 0, 0, 1, 1, 1, 1]);
  expect(control).toEqual([P(0, 0), P(1, 0), P(3, 1), P(3, 3)]);
});

test('the spline runs through all its points', () => {
  const fit = [P(0, 0), P(1, 2), P(3, 1), P(4, 4)];
  const { knots, control } = controlOfFit(fit);
  /// Cox and de Boor's recursion
  const basis = (i: number, degree: number, u: number): number => {
    // Half-open spans make everything 0 at the last knot, so the last point is compared
    // separately.
    if (!degree) return knots[i] <= u && u < knots[i + 1] ? 1 : 0;
    const part = (from: number, to: number, value: number) => (to > from ? value / (to - from) : 0);
    return (
      part(knots[i], knots[i + degree], u - knots[i]) * basis(i, degree - 1, u) +
      part(knots[i + 1], knots[i + degree + 1], knots[i + degree + 1] - u) * basis(i + 1, degree - 1, u)
    );
  };
  fit.slice(0, -1).forEach((point, i) => {
    for (const axis of ['x', 'y'] as const) {
      expect(control.reduce((sum, own, j) => sum + own[axis] * basis(j, 3, knots[i + 3]), 0)).toBeCloseTo(point[axis], 9);
    }
  });
  expect(control.at(-1)).toEqual(fit.at(-1));
});
