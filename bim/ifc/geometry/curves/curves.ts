/// IFC curves as runs of points, in the file's length unit and the coordinates the curve is stated in.
/// Points keep the two or three coordinates that the curve's own points have.

import type { GeoCtx, Value } from '../context';
import { add, apply, cross, dot, frame, invert, isZero, len, norm, scale, sub, to3, type Vec, type Vec3 } from '../math';
import { offsetByDistances, segmentedCurve, segmentPoints } from './alignment';

const DEEPEST = 12; // levels of curves inside curves
const CIRCLE = 2 * Math.PI;

type Reader = (g: GeoCtx, id: number, depth: number) => number[][] | undefined;
let onSurface: Reader | undefined;

/// Curves stated in a surface's parameters: surfaces are made of curves, so they plug this in.
export function readOnSurfaces(reader: Reader): void {
  onSurface = reader;
}

/// The points of a curve; none, with a note, for a kind that is not drawn.
export function curvePoints(g: GeoCtx, id: number | undefined, depth = 0): number[][] {
  if (id === undefined || depth > DEEPEST) return [];
  const type = g.t(id) ?? '';
  switch (type) {
    case 'IFCPOLYLINE':
      return g.refs(g.a(id, 'Points')).map((p) => g.point(p));
    case 'IFCINDEXEDPOLYCURVE':
      return indexedPolyCurve(g, id);
    case 'IFCCOMPOSITECURVE':
    case 'IFC2DCOMPOSITECURVE':
    case 'IFCCOMPOSITECURVEONSURFACE':
    case 'IFCBOUNDARYCURVE':
    case 'IFCOUTERBOUNDARYCURVE':
      return compositeCurve(g, id, depth);
    case 'IFCGRADIENTCURVE':
    case 'IFCSEGMENTEDREFERENCECURVE':
      return segmentedCurve(g, id, depth).pts;
    case 'IFCCURVESEGMENT':
      return segmentPoints(g, id);
    case 'IFCTRIMMEDCURVE':
      return trimmed(g, id, depth);
    case 'IFCCIRCLE':
    case 'IFCELLIPSE':
      return conic(g, id, 0, CIRCLE, true);
    case 'IFCLINE': {
      const start = g.point(g.r(id, 'Pnt'));
      return [start, add(to3(start), g.vector(g.r(id, 'Dir'))).slice(0, start.length)];
    }
    case 'IFCBSPLINECURVEWITHKNOTS':
    case 'IFCRATIONALBSPLINECURVEWITHKNOTS':
    case 'IFCBEZIERCURVE':
    case 'IFCRATIONALBEZIERCURVE':
      return bspline(g, id);
    case 'IFCOFFSETCURVE2D':
      return offsetPolyline(curvePoints(g, g.r(id, 'BasisCurve'), depth + 1), g.n(id, 'Distance', 0));
    case 'IFCOFFSETCURVE3D':
      return offset3D(g, id, depth);
    case 'IFCOFFSETCURVEBYDISTANCES':
      return offsetByDistances(g, id, depth);
    case 'IFCSURFACECURVE':
    case 'IFCSEAMCURVE':
    case 'IFCINTERSECTIONCURVE':
      return curvePoints(g, g.r(id, 'Curve3D'), depth + 1);
    case 'IFCPCURVE': {
      const points = onSurface?.(g, id, depth);
      if (points) return points;
    }
  }
  g.note(`Curves of the kind ${type || 'unknown'} are not drawn`);
  return [];
}

/// The number of segments for an arc of `sweep` radians. Given the context, `radius` (in file units) counts:
/// chords stay within 2 mm of the arc, at 28 to 180 to the circle. `least` lowers the 28 for small fillets.
export function arcSegments(sweep: number, radius: number, g?: GeoCtx, least = 28): number {
  const r = Math.abs(radius) * (g?.lengthUnit ?? 0);
  const fine = r > 0.002 ? Math.PI / Math.acos(1 - 0.002 / r) : 0;
  // a multiple of 4, so that the circle reaches its full width on both axes
  const circle = g?.circleSegments ?? (g ? 4 * Math.ceil(Math.min(180, Math.max(least, fine)) / 4) : 32);
  return Math.max(1, Math.ceil((Math.abs(sweep) / CIRCLE) * circle - 1e-6));
}

/// The points of an IfcCartesianPointList2D or 3D.
export function pointList(g: GeoCtx, id: number | undefined): number[][] {
  const rows = g.a(id, 'CoordList');
  if (!Array.isArray(rows)) return [];
  return rows.map((row) => (Array.isArray(row) && row.length > 1 ? row.map((v) => g.num(v, 0)) : [0, 0, 0]));
}

export function indexedPolyCurve(g: GeoCtx, id: number): number[][] {
  const table = pointList(g, g.r(id, 'Points'));
  const segments = g.a(id, 'Segments');
  if (!Array.isArray(segments) || !segments.length) return table;
  const out: number[][] = [];
  const push = (p: number[] | undefined): void => {
    const last = out[out.length - 1];
    if (p && !(last && p.every((v, i) => v === last[i]))) out.push(p);
  };
  for (const segment of segments) {
    if (segment === null || typeof segment !== 'object' || !('typed' in segment) || !Array.isArray(segment.value)) continue;
    const points = segment.value.map((v) => table[g.num(v, 1) - 1]);
    const [a, b, c] = points;
    if (segment.typed === 'IFCARCINDEX' && points.length === 3 && a && b && c) arc3(a, b, c, g).forEach(push);
    else points.forEach(push);
  }
  return out;
}

/// The arc from a through b to c, both ends included; the three points themselves when they lie on a line.
export function arc3(a: Vec, b: Vec, c: Vec, g?: GeoCtx): number[][] {
  const dim = Math.min(a.length, b.length, c.length);
  const u = sub(to3(b), to3(a));
  const v = sub(to3(c), to3(a));
  const n = cross(u, v);
  const n2 = dot(n, n);
  if (!(n2 > 1e-20 * dot(u, u) * dot(v, v))) return [[...a], [...b], [...c]];
  // the centre seen from a: (|u|² v − |v|² u) × n / 2|n|²
  const centre = scale(cross(sub(scale(v, dot(u, u)), scale(u, dot(v, v))), n), 1 / (2 * n2));
  const r = len(centre);
  const x = scale(centre, -1 / r);
  const y = cross(scale(n, 1 / Math.sqrt(n2)), x);
  const end = sub(v, centre);
  // n points to the side from which the arc runs counter-clockwise
  let sweep = Math.atan2(dot(end, y), dot(end, x));
  if (sweep <= 0) sweep += CIRCLE;
  const count = arcSegments(sweep, r, g);
  const out: number[][] = [[...a]];
  for (let i = 1; i < count; i++) {
    const angle = (sweep * i) / count;
    const cos = r * Math.cos(angle);
    const sin = r * Math.sin(angle);
    const p = [0, 1, 2].map((k) => (a[k] ?? 0) + centre[k] + x[k] * cos + y[k] * sin);
    out.push(dim < 3 ? [p[0], p[1]] : p);
  }
  out.push([...c]);
  return out;
}

export function compositeCurve(g: GeoCtx, id: number, depth: number): number[][] {
  const out: number[][] = [];
  for (const segment of g.refs(g.a(id, 'Segments'))) {
    const type = g.t(segment);
    let run: number[][];
    if (type === 'IFCCOMPOSITECURVESEGMENT' || type === 'IFCREPARAMETRISEDCOMPOSITECURVESEGMENT') {
      run = curvePoints(g, g.r(segment, 'ParentCurve'), depth + 1);
      if (!g.bool(g.a(segment, 'SameSense'), true)) run.reverse();
    } else {
      run = curvePoints(g, segment, depth + 1);
    }
    for (const p of run) {
      const last = out[out.length - 1];
      if (!(last && p.every((v, i) => Math.abs(v - (last[i] ?? 0)) <= 1e-9))) out.push(p);
    }
  }
  return out;
}

function radii(g: GeoCtx, id: number): [number, number] {
  if (g.t(id) === 'IFCELLIPSE') return [g.n(id, 'SemiAxis1', 0), g.n(id, 'SemiAxis2', 0)];
  const r = g.n(id, 'Radius', 0);
  return [r, r];
}

/// A circle or ellipse from angle a0 to a1 (radians). `full` leaves out the last point, which repeats the
/// first.
export function conic(g: GeoCtx, id: number, a0: number, a1: number, full = false): number[][] {
  const position = g.r(id, 'Position');
  const m = g.axis2(position);
  const flat = g.t(position) === 'IFCAXIS2PLACEMENT2D';
  const [r1, r2] = radii(g, id);
  const sweep = a1 - a0;
  const n = arcSegments(sweep, Math.max(r1, r2), g);
  const out: number[][] = [];
  for (let i = 0; i < (full ? n : n + 1); i++) {
    const angle = a0 + (sweep * i) / n;
    const p = apply(m, r1 * Math.cos(angle), r2 * Math.sin(angle), 0);
    out.push(flat ? [p[0], p[1]] : p);
  }
  return out;
}

/// The parameter of a point on a circle, an ellipse (radians) or a line (multiples of its vector).
export function paramOf(g: GeoCtx, curve: number, p: Vec): number | undefined {
  const type = g.t(curve);
  if (type === 'IFCCIRCLE' || type === 'IFCELLIPSE') {
    const m = g.axis2(g.r(curve, 'Position'));
    const d = sub(to3(p), [m[12], m[13], m[14]]);
    const [r1, r2] = radii(g, curve);
    return Math.atan2(dot(d, [m[4], m[5], m[6]]) / (r2 || 1), dot(d, [m[0], m[1], m[2]]) / (r1 || 1));
  }
  if (type === 'IFCLINE') {
    const v = g.vector(g.r(curve, 'Dir'));
    return dot(sub(to3(p), to3(g.point(g.r(curve, 'Pnt')))), v) / (dot(v, v) || 1);
  }
  return undefined;
}

/// Where a trimmed curve begins or ends: a point, a parameter, or both.
interface Trim {
  point?: number[];
  parameter?: number;
}

function trim(g: GeoCtx, v: Value): Trim {
  const out: Trim = {};
  for (const member of Array.isArray(v) ? v : []) {
    const ref = g.ref(member);
    if (ref !== undefined) out.point = g.point(ref);
    else out.parameter = g.num(member);
  }
  return out;
}

function trimmed(g: GeoCtx, id: number, depth: number): number[][] {
  const basis = g.r(id, 'BasisCurve');
  if (basis === undefined) return [];
  const ends: [Trim, Trim] = [trim(g, g.a(id, 'Trim1')), trim(g, g.a(id, 'Trim2'))];
  const byPoint = g.enm(g.a(id, 'MasterRepresentation')) === 'CARTESIAN';
  return stretch(g, basis, ends, g.bool(g.a(id, 'SenseAgreement'), true), byPoint, depth);
}

/// The part of a curve between two of its own parameters, each its end where it is not stated.
export function curveStretch(g: GeoCtx, curve: number, from: number | undefined, to: number | undefined): number[][] {
  if (from === undefined && to === undefined) return curvePoints(g, curve);
  return stretch(g, curve, [{ parameter: from }, { parameter: to }], true, false, 0);
}

function stretch(g: GeoCtx, basis: number, ends: [Trim, Trim], forward: boolean, byPoint: boolean, depth: number): number[][] {
  const type = g.t(basis) ?? '';
  if (type === 'IFCCIRCLE' || type === 'IFCELLIPSE') {
    const [a0, a1] = ends.map(({ point, parameter }) => {
      const stated = parameter === undefined ? undefined : parameter * g.angleUnit;
      const found = point && paramOf(g, basis, point);
      return (byPoint ? (found ?? stated) : (stated ?? found)) ?? 0;
    });
    return conic(g, basis, a0, a0 + (forward ? turn(a1 - a0) : -turn(a0 - a1)));
  }
  if (type === 'IFCLINE') {
    const start = g.point(g.r(basis, 'Pnt'));
    const v = g.vector(g.r(basis, 'Dir'));
    return ends.map(({ point, parameter }, i) => {
      if (point && (byPoint || parameter === undefined)) return point;
      return add(to3(start), scale(v, parameter ?? i)).slice(0, start.length);
    });
  }
  const spline = type.includes('BSPLINE') || type.includes('BEZIER') ? splineOf(g, basis) : undefined;
  const run = spline ? sampleBSpline(spline) : curvePoints(g, basis, depth + 1);
  if (run.length < 2) return run;
  // The parameter of a polyline is a point's place in it, that of a spline its knots'; on other curves only
  // points say where to cut.
  const places = spline ? sampleParameters(spline) : type === 'IFCPOLYLINE' ? run.map((_, i) => i) : undefined;
  const [from, to] = ends.map(({ point, parameter }, i) => {
    if (point && (byPoint || parameter === undefined || !places)) return placeNear(run, point);
    return parameter === undefined || !places ? (forward ? i : 1 - i) * (run.length - 1) : placeOf(places, parameter);
  });
  return forward ? between(run, from, to) : between(run, to, from).reverse();
}

/// An angle as a turn forward: above 0 and at most once round.
function turn(angle: number): number {
  const rest = angle % CIRCLE;
  return rest <= 1e-9 ? rest + CIRCLE : rest;
}

/// The place (index and fraction) of a value in a rising list.
function placeOf(list: number[], value: number): number {
  const next = list.findIndex((v) => v >= value);
  if (next === 0) return 0;
  if (next < 0) return list.length - 1;
  return next - 1 + (value - list[next - 1]) / (list[next] - list[next - 1]);
}

/// The place on a run of points nearest to a point.
function placeNear(run: number[][], point: Vec): number {
  const p = to3(point);
  let best = 0;
  let nearest = Infinity;
  for (let i = 0; i + 1 < run.length; i++) {
    const a = to3(run[i]);
    const ab = sub(to3(run[i + 1]), a);
    const t = Math.min(1, Math.max(0, dot(sub(p, a), ab) / (dot(ab, ab) || 1)));
    const d = len(sub(p, add(a, scale(ab, t))));
    if (d < nearest) {
      nearest = d;
      best = i + t;
    }
  }
  return best;
}

/// The part of a run between two places; a closed run is followed past its end.
function between(run: number[][], from: number, to: number): number[][] {
  const at = (place: number): number[] => {
    const i = Math.min(Math.floor(place), run.length - 2);
    const t = place - i;
    return run[i].map((v, k) => v + ((run[i + 1][k] ?? 0) - v) * t);
  };
  if (from > to) {
    const closed = len(sub(to3(run[0]), to3(run[run.length - 1]))) < 1e-9;
    return closed ? [...between(run, from, run.length - 1), ...between(run, 0, to).slice(1)] : between(run, to, from).reverse();
  }
  const inner = run.slice(Math.floor(from) + 1, Math.ceil(to));
  return [at(from), ...inner, at(to)];
}

/// A B-spline or Bézier curve. Without weights it is not rational.
export interface Spline {
  degree: number;
  points: number[][];
  knots: number[]; // each as often as it counts
  weights?: number[];
}

/// The full knot vector of a curve's or a surface's knots and their multiplicities.
export function fullKnots(g: GeoCtx, knots: Value, multiplicities: Value): number[] {
  const times = Array.isArray(multiplicities) ? multiplicities : [];
  if (!Array.isArray(knots)) return [];
  return knots.flatMap((knot, i) => new Array<number>(g.num(times[i], 0) || 1).fill(g.num(knot, 0)));
}

export function splineOf(g: GeoCtx, id: number): Spline {
  const degree = Math.max(1, g.n(id, 'Degree', 1));
  const points = g.refs(g.a(id, 'ControlPointsList')).map((p) => g.point(p));
  const type = g.t(id) ?? '';
  const stated = g.a(id, 'WeightsData');
  const weights = type.includes('RATIONAL') ? points.map((_, i) => g.num(Array.isArray(stated) ? stated[i] : null, 1)) : undefined;
  const knots = fullKnots(g, g.a(id, 'Knots'), g.a(id, 'KnotMultiplicities'));
  // Bézier curves state no knots: their pieces meet at every degree-th point
  const bezier = points.map((_, i) => Math.floor((i + degree - 1) / degree));
  return { degree, points, weights, knots: knots.length ? knots : [0, ...bezier, bezier[bezier.length - 1]] };
}

/// The points of a B-spline curve.
export function bspline(g: GeoCtx, id: number): number[][] {
  return sampleBSpline(splineOf(g, id));
}

/// The span of a knot vector that a parameter lies in: the last knot not above it, within the domain.
export function knotSpan(knots: readonly number[], degree: number, count: number, u: number): number {
  let low = degree;
  let high = count;
  while (high - low > 1) {
    const middle = (low + high) >> 1;
    if (knots[middle] <= u) low = middle;
    else high = middle;
  }
  return low;
}

/// The point of a spline at a parameter, by de Boor's algorithm.
export function splinePoint({ degree, points, knots, weights }: Spline, u: number): number[] {
  const dim = points[0].length;
  const span = knotSpan(knots, degree, points.length, u);
  const d = new Float64Array((degree + 1) * (dim + 1));
  for (let j = 0; j <= degree; j++) {
    const i = span - degree + j;
    const w = weights?.[i] ?? 1;
    for (let k = 0; k < dim; k++) d[j * (dim + 1) + k] = (points[i][k] ?? 0) * w;
    d[j * (dim + 1) + dim] = w;
  }
  for (let r = 1; r <= degree; r++) {
    for (let j = degree; j >= r; j--) {
      const low = knots[span - degree + j];
      const high = knots[span + 1 + j - r];
      const t = high > low ? (u - low) / (high - low) : 0;
      for (let k = 0; k <= dim; k++) {
        const at = j * (dim + 1) + k;
        d[at] = (1 - t) * d[at - dim - 1] + t * d[at];
      }
    }
  }
  const last = degree * (dim + 1);
  const w = d[last + dim] || 1;
  return Array.from({ length: dim }, (_, k) => d[last + k] / w);
}

/// Even steps within each knot span: enough for about 24 on a short curve, fewer each on a long one.
function sampleParameters({ degree, points, knots }: Spline): number[] {
  const out: number[] = [];
  if (points.length <= degree || knots.length < points.length + degree + 1) return out;
  const spans: [number, number][] = [];
  for (let i = degree; i < points.length; i++) if (knots[i + 1] > knots[i]) spans.push([knots[i], knots[i + 1]]);
  const steps = degree === 1 ? 1 : Math.max(4, Math.ceil(24 / spans.length));
  for (const [a, b] of spans) for (let k = 0; k < steps; k++) out.push(a + ((b - a) * k) / steps);
  if (spans.length) out.push(spans[spans.length - 1][1]);
  return out;
}

/// A spline's points; its control points when its knots do not fit them.
export function sampleBSpline(spline: Spline): number[][] {
  const parameters = sampleParameters(spline);
  return parameters.length ? parameters.map((u) => splinePoint(spline, u)) : spline.points;
}

/// A polyline moved sideways in its XY plane, to the left of its direction of travel for a positive `d`.
/// Sharp corners move at most five times as far.
export function offsetPolyline(pts: readonly Vec[], d: number): number[][] {
  if (pts.length < 2 || d === 0) return pts.map((p) => [...p]);
  const normal = (a: Vec, b: Vec): [number, number] => {
    const l = Math.hypot(b[0] - a[0], b[1] - a[1]) || 1;
    return [-(b[1] - a[1]) / l, (b[0] - a[0]) / l];
  };
  return pts.map((p, i) => {
    const before = i > 0 ? normal(pts[i - 1], p) : undefined;
    const after = i + 1 < pts.length ? normal(p, pts[i + 1]) : undefined;
    let [x, y] = [(before?.[0] ?? 0) + (after?.[0] ?? 0), (before?.[1] ?? 0) + (after?.[1] ?? 0)];
    const l = Math.hypot(x, y) || 1;
    x /= l;
    y /= l;
    const far = before && after ? d / Math.max(0.2, x * after[0] + y * after[1]) : d;
    return [p[0] + x * far, p[1] + y * far, p[2] ?? 0];
  });
}

/// Offset in the plane across the curve's reference direction, which takes the place of up.
function offset3D(g: GeoCtx, id: number, depth: number): number[][] {
  const up = g.dir(g.r(id, 'RefDirection'), [0, 0, 1]);
  const x: Vec3 = Math.abs(up[0]) < 0.9 ? norm(sub([1, 0, 0], scale(up, up[0]))) : norm(sub([0, 1, 0], scale(up, up[1])));
  const plane = frame([0, 0, 0], isZero(x) ? [1, 0, 0] : x, cross(up, x), up);
  const back = invert(plane);
  const pts = curvePoints(g, g.r(id, 'BasisCurve'), depth + 1).map(to3);
  if (!back) return pts;
  const flat = pts.map((p) => apply(back, p[0], p[1], p[2]));
  return offsetPolyline(flat, g.n(id, 'Distance', 0)).map((p) => apply(plane, p[0], p[1], p[2]));
}
