/// Curves cut into straight chords. Points are flat lists: x0, y0, x1, y1 and so on; angles are in radians.

import type { Point2 } from '../../formats/dwg/model';
import type { SplineFields } from '../../formats/dwg/entities';

const TAU = Math.PI * 2;
const CHORD = Math.PI / 60; // a chord then leaves a circle of 1000 px by a third of a pixel

/// How many chords a swept angle is cut into.
export const segCount = (angle: number): number => Math.max(1, Math.min(720, Math.ceil(Math.abs(angle) / CHORD - 1e-9)));

/// A sweep of nothing or less is a whole turn, or what is left of it.
function raised(sweep: number): number {
  if (!Number.isFinite(sweep)) return TAU;
  return sweep > 0 ? Math.min(sweep, TAU) : sweep + TAU * (Math.floor(-sweep / TAU) + 1);
}

export function arcPoints(cx: number, cy: number, r: number, start: number, end: number, ccw = true): number[] {
  const sweep = raised(ccw ? end - start : start - end) * (ccw ? 1 : -1);
  const n = segCount(sweep);
  const points: number[] = [];
  for (let i = 0; i <= n; i++) {
    const angle = start + (sweep * i) / n;
    points.push(cx + r * Math.cos(angle), cy + r * Math.sin(angle));
  }
  return points;
}

/// Between two parameters of the ellipse, always counter-clockwise in them.
export function ellipsePoints(center: Point2, majorAxis: Point2, ratio: number, start: number, end: number): number[] {
  const sweep = raised(end - start);
  const n = segCount(sweep);
  const points: number[] = [];
  for (let i = 0; i <= n; i++) {
    const t = start + (sweep * i) / n;
    const [u, v] = [Math.cos(t), ratio * Math.sin(t)];
    points.push(center.x + u * majorAxis.x - v * majorAxis.y, center.y + u * majorAxis.y + v * majorAxis.x);
  }
  return points;
}

/// Through the vertices, with an arc behind each that has a bulge. A closed polyline ends on its first point.
export function bulgePolyline(vertices: readonly { x: number; y: number; bulge?: number }[], closed: boolean): number[] {
  const points: number[] = [];
  vertices.forEach((from, i) => {
    points.push(from.x, from.y);
    const to = vertices[i + 1] ?? (closed ? vertices[0] : undefined);
    if (to) points.push(...bulgePoints(from, to, from.bulge ?? 0));
  });
  if (closed && vertices.length) points.push(vertices[0].x, vertices[0].y);
  return points;
}

/// The inner points of the arc over a chord; none when it is straight.
export function bulgePoints(from: Point2, to: Point2, bulge: number): number[] {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const chord = Math.hypot(dx, dy);
  if (Math.abs(bulge) <= 1e-9 || !chord) return [];
  const angle = 4 * Math.atan(bulge);
  const radius = chord / (2 * Math.sin(angle / 2));
  const away = (radius * Math.cos(angle / 2)) / chord; // along the chord's left normal
  const [cx, cy] = [(from.x + to.x) / 2 - dy * away, (from.y + to.y) / 2 + dx * away];
  const start = Math.atan2(from.y - cy, from.x - cx);
  const n = segCount(angle);
  const points: number[] = [];
  for (let k = 1; k < n; k++) {
    const at = start + (angle * k) / n;
    points.push(cx + Math.abs(radius) * Math.cos(at), cy + Math.abs(radius) * Math.sin(at));
  }
  return points;
}

/// Both sides of a path of one width, with its corners mitred. A closed path ends on its first point.
export function sidesOf(path: readonly number[], width: number): [left: number[], right: number[]] {
  const count = path.length / 2;
  const closed = count > 3 && path[0] === path[path.length - 2] && path[1] === path[path.length - 1];
  const [left, right]: [number[], number[]] = [[], []];
  const normal = (from: number, to: number): [number, number] | null => {
    const [dx, dy] = [path[to * 2] - path[from * 2], path[to * 2 + 1] - path[from * 2 + 1]];
    const length = Math.hypot(dx, dy);
    return length ? [-dy / length, dx / length] : null;
  };
  for (let i = 0; i < count; i++) {
    const before = i > 0 ? normal(i - 1, i) : closed ? normal(count - 2, count - 1) : null;
    const after = i + 1 < count ? normal(i, i + 1) : closed ? normal(0, 1) : null;
    const [a, b] = [before ?? after ?? [0, 0], after ?? before ?? [0, 0]];
    // the corner lies where the sides meet; a very sharp one is cut
    const reach = width / 2 / Math.max(0.25, 1 + a[0] * b[0] + a[1] * b[1]);
    const [x, y] = [(a[0] + b[0]) * reach, (a[1] + b[1]) * reach];
    left.push(path[i * 2] + x, path[i * 2 + 1] + y);
    right.push(path[i * 2] - x, path[i * 2 + 1] - y);
  }
  return [left, right];
}

/// The one width that all segments have, or 0 when they differ.
export function evenWidth(vertices: readonly { startWidth?: number; endWidth?: number }[], constant: number): number {
  const widths = new Set(vertices.flatMap(({ startWidth, endWidth }) => [startWidth || constant, endWidth || constant]));
  return widths.size === 1 ? [...widths][0] : 0;
}

type Curve<P> = Partial<Omit<SplineFields, 'control' | 'fit'>> & { control: readonly P[]; fit: readonly P[] };

/// A spline's points in as many dimensions as its own have: the straight line through its fit points, else the
/// curve of its control points, evaluated from knot to knot.
export function splineCurve<P extends Point2 & { z?: number }>(spline: Curve<P>): { x: number; y: number; z: number }[] {
  const flat = (points: readonly P[]) => points.map(({ x, y, z = 0 }) => ({ x, y, z }));
  const { fit, control, degree = 3, knots = [], weights } = spline;
  if (fit.length > 1 && control.length < 2) return smooth(flat(fit));
  if (control.length < 2) return [];
  if (degree < 1 || knots.length !== control.length + degree + 1) return flat(control);
  const points = flat(control);
  const weighted = weights?.length === control.length ? weights : null;
  const [first, last] = [knots[degree], knots[knots.length - degree - 1]];
  const n = Math.min(5000, Math.max(16, 8 * control.length));
  const made: { x: number; y: number; z: number }[] = [];
  let span = degree;
  for (let i = 0; i <= n; i++) {
    const t = i < n ? first + ((last - first) * i) / n : last - (last - first) * 1e-9;
    while (span < control.length - 1 && knots[span + 1] <= t) span++;
    made.push(deBoor(points, weighted, knots, degree, span, t));
  }
  return made;
}

function deBoor(points: readonly { x: number; y: number; z: number }[], weights: readonly number[] | null, knots: readonly number[], degree: number, span: number, t: number) {
  const d = Array.from({ length: degree + 1 }, (_, j) => {
    const { x, y, z } = points[span - degree + j];
    const w = weights ? weights[span - degree + j] : 1;
    return [x * w, y * w, z * w, w];
  });
  for (let r = 1; r <= degree; r++) {
    for (let j = degree; j >= r; j--) {
      const low = knots[span - degree + j];
      const width = knots[span + 1 + j - r] - low;
      const blend = width ? (t - low) / width : 0;
      for (let k = 0; k < 4; k++) d[j][k] = d[j - 1][k] * (1 - blend) + d[j][k] * blend;
    }
  }
  const [x, y, z, w] = d[degree];
  return { x: x / (w || 1), y: y / (w || 1), z: z / (w || 1) };
}

/// A curve that passes through every point, for splines that are given only by them.
function smooth(points: { x: number; y: number; z: number }[]): { x: number; y: number; z: number }[] {
  if (points.length < 3) return points;
  const made = [points[0]];
  for (let i = 0; i + 1 < points.length; i++) {
    const [p0, p1, p2, p3] = [points[i - 1] ?? points[i], points[i], points[i + 1], points[i + 2] ?? points[i + 1]];
    for (let k = 1; k <= 8; k++) {
      const t = k / 8;
      const along = (axis: 'x' | 'y' | 'z') =>
        0.5 * (2 * p1[axis] + (p2[axis] - p0[axis]) * t + (2 * p0[axis] - 5 * p1[axis] + 4 * p2[axis] - p3[axis]) * t * t + (3 * p1[axis] - p0[axis] - 3 * p2[axis] + p3[axis]) * t * t * t);
      made.push({ x: along('x'), y: along('y'), z: along('z') });
    }
  }
  return made;
}

export const splinePoints = (spline: Parameters<typeof splineCurve<Point2>>[0]): number[] => splineCurve(spline).flatMap(({ x, y }) => [x, y]);
