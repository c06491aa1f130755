/// Splines that a file gives only by the points they run through: the control points and knots that draw them.

import type { Point3, SplineFields } from './model';

/// How far the parameter runs from one point to the next, by the file's choice.
const STEPS: Readonly<Record<number, (chord: number) => number>> = { 0: (chord) => chord, 1: Math.sqrt };

/// The cubic spline through the points. Its curvature has no jumps; its end tangents are the given ones, and
/// where there is none (or a zero one) it runs out straight.
export function controlOfFit(fit: readonly Point3[], start?: Point3, end?: Point3, knotParameter = 0): Pick<SplineFields, 'knots' | 'control'> {
  const points = fit.filter((point, i) => !i || distance(point, fit[i - 1]) > 0);
  const last = points.length - 1;
  if (last < 1) return { knots: [], control: [] };
  const step = STEPS[knotParameter] ?? (() => 1);
  const places = [0];
  for (let i = 1; i <= last; i++) places.push(places[i - 1] + step(distance(points[i], points[i - 1])));

  const axes = (['x', 'y', 'z'] as const).map((axis) => {
    const values = points.map((point) => point[axis]);
    return { values, slopes: slopes(places, values, given(start)?.[axis], given(end)?.[axis]) };
  });
  const knots = [0, 0, 0, ...places, places[last], places[last], places[last]];
  const control = knots.slice(0, last + 3).map((_, i) => {
    // a control point is the curve's polar form at the three knots behind it, taken on a span they touch
    const span = Math.min(Math.max(i - 1, 0), last - 1);
    const [x, y, z] = axes.map(({ values, slopes }) => polar(places, values, slopes, span, [knots[i + 1], knots[i + 2], knots[i + 3]]));
    return { x, y, z };
  });
  return { knots, control };
}

const distance = (a: Point3, b: Point3) => Math.hypot(a.x - b.x, a.y - b.y, a.z - b.z);
const given = (tangent: Point3 | undefined) => (tangent && (tangent.x || tangent.y || tangent.z) ? tangent : undefined);

/// The derivatives at the points that make the second derivative steady: a system of three diagonals.
function slopes(places: readonly number[], values: readonly number[], first?: number, final?: number): number[] {
  const last = places.length - 1;
  const width = (i: number) => places[i + 1] - places[i];
  const rise = (i: number) => (values[i + 1] - values[i]) / width(i);
  const rows: [before: number, own: number, after: number, sum: number][] = [first === undefined ? [0, 2, 1, 3 * rise(0)] : [0, 1, 0, first]];
  for (let i = 1; i < last; i++) rows.push([width(i), 2 * (width(i - 1) + width(i)), width(i - 1), 3 * (width(i) * rise(i - 1) + width(i - 1) * rise(i))]);
  rows.push(final === undefined ? [1, 2, 0, 3 * rise(last - 1)] : [0, 1, 0, final]);
  for (let i = 1; i <= last; i++) {
    const factor = rows[i][0] / rows[i - 1][1];
    rows[i][1] -= factor * rows[i - 1][2];
    rows[i][3] -= factor * rows[i - 1][3];
  }
  const found = new Array<number>(last + 1);
  for (let i = last; i >= 0; i--) found[i] = (rows[i][3] - (i < last ? rows[i][2] * found[i + 1] : 0)) / rows[i][1];
  return found;
}

/// De Casteljau's scheme on one span, with a parameter of its own in each step.
function polar(places: readonly number[], values: readonly number[], slopes: readonly number[], span: number, at: readonly number[]): number {
  const [from, width] = [places[span], places[span + 1] - places[span]];
  let row = [values[span], values[span] + (slopes[span] * width) / 3, values[span + 1] - (slopes[span + 1] * width) / 3, values[span + 1]];
  for (const place of at) {
    const t = (place - from) / width;
    row = row.slice(1).map((value, i) => row[i] * (1 - t) + value * t);
  }
  return row[0];
}
