/*
 * Checks how the clicked points of a curve stay tied to the edges drawn from them: sampling,
 * bending again after a copy and a move, the refusal while a face holds the curve, and a new
 * radius for a circle. Each case but the first builds its own model and reads the result from its
 * edges, vertices and spline records. A refusal is recognised by a part of its message.
 */
import { expect, test } from 'vitest';
import { curveEdges, newCurve, ringPoints } from './curves';
import { Def } from './def';
import { addPolygon } from './regions';
import { copySel, transformSel } from './selection';
import { addSpline, editSpline, setCurveRadius, smoothPts } from './splines';
import { pushPull, solidInfo } from './surface';
import { distance, translation, type Vec3 } from './vec';

const POINTS: Vec3[] = [[0, 0, 0], [2, 1, 0], [4, 0, 0], [5, 3, 0]];

// Each span gives four samples and an open curve adds its last point: 2 × 4 + 1 = 9, with the
// given points at 0, 4 and 8. A closed one has 4 × 4 = 16 and does not repeat its start.
test('a smooth curve goes through every point', () => {
  const open = smoothPts(POINTS.slice(0, 3), false, 4);
  expect([open.length, open[0], open[4], open[8]]).toEqual([9, ...POINTS.slice(0, 3)]);
  const closed = smoothPts(POINTS, true, 4);
  expect(closed).toHaveLength(16);
  POINTS.forEach((p, i) => expect(distance(closed[i * 4], p)).toBeLessThan(1e-9));
  // evenly spaced points on a circle give nearly that circle
  const ring = smoothPts(ringPoints([0, 0, 0], [0, 0, 1], [1, 0, 0], 12), true);
  for (const p of ring) expect(Math.hypot(...p)).toBeCloseTo(1, 2);
  expect(smoothPts([POINTS[0], POINTS[0], POINTS[1]]).flat().every(Number.isFinite)).toBe(true);
});

// Four points make three spans of eight edges, so the curve and its copy have 48 together. The
// refused edit must leave that count alone.
test('a curve is bent again by its points, also after it was moved or copied', () => {
  const def = new Def('root');
  const curve = addSpline(def, POINTS);
  const [copy] = copySel(def, curveEdges(def, curve).map((id) => ({ t: 'e', id })));
  const other = def.edges.get(copy.id)!.curve!;
  transformSel(def, curveEdges(def, other).map((id) => ({ t: 'e', id })), translation([0, 0, 2]));
  expect(def.splines.get(other)!.pts[1]).toEqual([2, 1, 2]);
  expect(def.splines.get(curve)!.pts[1]).toEqual([2, 1, 0]);
  editSpline(def, curve, [...POINTS.slice(0, 3), [9, 9, 0]]);
  expect([...def.verts.values()].some((p) => distance(p, [9, 9, 0]) < 1e-9)).toBe(true);
  expect(def.edges.size).toBe(48);
  expect(() => editSpline(def, curve, [])).toThrow('a_curve_needs_two_points');
  expect(def.edges.size).toBe(48);
});

test('a closed curve forms a face, which holds it', () => {
  const def = new Def('root');
  const curve = addSpline(def, POINTS, { closed: true });
  expect(def.faces.size).toBe(1);
  expect(() => editSpline(def, curve, POINTS)).toThrow('bounds_a_face');
});

test('a cylinder becomes a cone by the radius of its top', () => {
  const def = new Def('root');
  addPolygon(def, ringPoints([0, 0, 0], [0, 0, 1], [1, 0, 0], 24), [0, 0, 1], newCurve(def, 'circle'));
  pushPull(def, [...def.faces.keys()][0], 2);
  const top = [...def.edges.values()].find(({ a, b, curve }) => curve && [a, b].every((v) => def.verts.get(v)![2] === 2))!.curve!;
  // Both top corners of a side move in by the same ratio, so it stays a flat trapezium and the
  // change is allowed.
  expect(setCurveRadius(def, top, 0.5).radius).toBeCloseTo(0.5);
  expect(solidInfo(def).closed).toBe(true);
  expect(() => setCurveRadius(def, top, 0)).toThrow('above_zero');
});
