/*
 * Checks snapping, axis locking and the model-axis delta against a pinhole projection simple
 * enough to work out pixel distances by hand.
 */
import { expect, test } from 'vitest';
import { axisSnap, ifcDelta, orthoPoint, type Point3, snapTo } from './measure';

/// An eye at the origin looking along -z, 100 px per unit at a depth of one.
const project = ([x, y, z]: Point3) => (z < 0 ? { x: (x / -z) * 100, y: (-y / -z) * 100 } : null);

test('a corner wins over the edge under the cursor', () => {
  const edge = [0, 0, -2, 2, 0, -2];
  // The corner shows at (0, 0), 6 px off and within its 10 px, so the edge right under the cursor
  // is never tried.
  expect(snapTo([[0, 0, -2]], edge, { x: 6, y: 0 }, project)).toEqual({ kind: 'vertex', point: [0, 0, -2] });
  expect(snapTo([[0, 0, -2]], edge, { x: 30, y: 7 }, project)?.kind).toBe('edge');
  expect(snapTo([[0, 0, -2]], edge, { x: 30, y: 9 }, project)).toBeNull();
});

test('the point on an edge that runs away from the eye is the one under the cursor', () => {
  // The ends show at x = -50 and 8.3; x = -20 is 51% along the picture but only 15% along the
  // edge.
  const found = snapTo([], [-1, 0, -2, 1, 0, -12], { x: -20, y: 0 }, project);
  expect(project(found!.point)!.x).toBeCloseTo(-20, 2);
});

test('the second point keeps to an axis when that shows close to the cursor', () => {
  const a: Point3 = [0, 0, -4];
  const near: Point3 = [1, 0.1, -4];
  expect(axisSnap(a, near, project(near)!, project)).toEqual([1, 0, -4]);
  const far: Point3 = [1, 1, -4];
  // Both candidates show 25 px away, beyond the 12 px tolerance, so the very same array comes
  // back.
  expect(axisSnap(a, far, project(far)!, project)).toBe(far);
  expect(orthoPoint(a, [1, 5, -4.5])).toEqual([0, 5, -4]);
  expect(orthoPoint(a, [1, 5, -4.5], true)).toEqual([1, 0, -4]);
  expect(ifcDelta([0, 0, 0], [1, 2, 3])).toEqual([1, -3, 2]);
});
