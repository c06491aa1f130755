/// Curves made of segments, as alignments are: each segment is a stretch of a parent curve (a line, a
/// circle, a spiral) laid where the segment says. Distances along them, and the frames of elements placed
/// by such a distance. Horizontal, gradient and cant curves build on one another; distances always count
/// along the horizontal one.

import type { GeoCtx, Value } from '../context';
import {
  add,
  apply,
  cross,
  frame,
  invert,
  isZero,
  len,
  mul,
  norm,
  scale,
  sub,
  dot,
  to3,
  type Vec,
  type Vec3,
} from '../math';

/// Points of a curve with their distances along it from its first point.
export interface Stationed {
  pts: Vec3[];
  dist: number[];
}

const UP: Vec3 = [0, 0, 1];
const JOINT = 1e-9; // points this close in every coordinate are one

/// An unbounded curve by the length along it from its parameter 0.
interface Parent {
  at(s: number): Vec3;
  lengthOf(parameter: number): number;
}

/// The number of a curve measure, plain or typed.
export const measure = (g: GeoCtx, v: Value): number => g.num(v, 0);

/// A measure as a length along the parent: IFC allows the parent's own parameter instead.
function asLength(g: GeoCtx, v: Value, parent: Parent | undefined): number {
  const isParameter = v !== null && typeof v === 'object' && 'typed' in v && v.typed === 'IFCPARAMETERVALUE';
  return isParameter && parent ? parent.lengthOf(measure(g, v)) : measure(g, v);
}

/// The function of a parent curve, or undefined for kinds that have none and are drawn straight. `length`
/// is the segment's: sine and cosine spirals run through one wave over it.
export function parentCurve(g: GeoCtx, id: number | undefined, length: number): Parent | undefined {
  const type = g.t(id);
  if (type === 'IFCLINE') {
    const start = to3(g.point(g.r(id, 'Pnt')));
    const vector = g.vector(g.r(id, 'Dir'));
    const along = norm(vector);
    if (isZero(along)) return undefined;
    return { at: (s) => add(start, scale(along, s)), lengthOf: (u) => u * len(vector) };
  }
  const position = g.axis2(g.r(id, 'Position'));
  const placed = (plane: (s: number) => [number, number]) => (s: number): Vec3 => {
    const [x, y] = plane(s);
    return apply(position, x, y, 0);
  };
  if (type === 'IFCCIRCLE') {
    const r = g.n(id, 'Radius', 0);
    if (!(r > 0)) return undefined;
    return { at: placed((s) => [r * Math.cos(s / r), r * Math.sin(s / r)]), lengthOf: (u) => u * g.angleUnit * r };
  }
  if (type === 'IFCPOLYNOMIALCURVE') {
    const terms = ['CoefficientsX', 'CoefficientsY', 'CoefficientsZ'].map((name) => {
      const list = g.a(id, name);
      return Array.isArray(list) ? list.map((v) => g.num(v, 0)) : [];
    });
    return polynomial(terms, (p) => apply(position, p[0], p[1], p[2]));
  }
  const heading = spiralHeading(g, id, length);
  if (!heading) return undefined;
  const a = Math.abs(g.n(id, 'ClothoidConstant', 0));
  return { at: placed(integrated(heading)), lengthOf: (u) => (a ? a * Math.sqrt(Math.PI) * u : u) };
}

/// The direction of a spiral at a length along it, in radians; its derivative is the curvature. Each term
/// is a length: the larger it is, the flatter the curve.
function spiralHeading(g: GeoCtx, id: number | undefined, length: number): ((s: number) => number) | undefined {
  const term = (name: string): number => g.n(id, name, 0);
  const over = (numerator: number, denominator: number): number => (denominator ? numerator / denominator : 0);
  // The term a of degree i curves by sign(a) · sⁱ / |a|ⁱ⁺¹.
  const power = (a: number, i: number) => (s: number): number => over(Math.sign(a) * s ** (i + 1), (i + 1) * Math.abs(a) ** (i + 1));
  switch (g.t(id)) {
    case 'IFCCLOTHOID':
      return term('ClothoidConstant') ? power(term('ClothoidConstant'), 1) : undefined;
    case 'IFCSECONDORDERPOLYNOMIALSPIRAL':
    case 'IFCTHIRDORDERPOLYNOMIALSPIRAL':
    case 'IFCSEVENTHORDERPOLYNOMIALSPIRAL': {
      const names = ['ConstantTerm', 'LinearTerm', 'QuadraticTerm', 'CubicTerm', 'QuarticTerm', 'QuinticTerm', 'SexticTerm', 'SepticTerm'];
      const terms = names.map((name, i) => ({ a: term(name), i })).filter(({ a }) => a !== 0);
      return (s) => terms.reduce((sum, { a, i }) => sum + power(a, i)(s), 0);
    }
    case 'IFCCOSINESPIRAL': {
      const [a0, a1, w] = [term('ConstantTerm'), term('CosineTerm'), Math.PI / Math.abs(length)];
      return (s) => over(s, a0) + over(Math.sin(w * s), w * a1);
    }
    case 'IFCSINESPIRAL': {
      const [a0, a1, a2, w] = [term('ConstantTerm'), term('LinearTerm'), term('SineTerm'), (2 * Math.PI) / Math.abs(length)];
      return (s) => over(s, a0) + power(a1, 1)(s) + over(1 - Math.cos(w * s), w * a2);
    }
    default:
      return undefined;
  }
}

// Five-point Gauss quadrature on -1 to 1.
const NODES = [0, 0.5384693101056831, -0.5384693101056831, 0.906179845938664, -0.906179845938664];
const WEIGHTS = [0.5688888888888889, 0.47862867049936647, 0.47862867049936647, 0.23692688505618908, 0.23692688505618908];

/// The plane curve of a heading. Points are asked for one after another, so each goes on from the last.
export function integrated(heading: (s: number) => number): (s: number) => [number, number] {
  let from = 0;
  let x = 0;
  let y = 0;
  return (s) => {
    const panels = 4 + Math.min(1000, Math.ceil(Math.abs(heading(s) - heading(from)) * 4));
    const half = (s - from) / panels / 2;
    for (let k = 0; k < panels; k++) {
      const middle = from + half * (2 * k + 1);
      for (let i = 0; i < 5; i++) {
        const angle = heading(middle + half * NODES[i]);
        x += half * WEIGHTS[i] * Math.cos(angle);
        y += half * WEIGHTS[i] * Math.sin(angle);
      }
    }
    from = s;
    return [x, y];
  };
}

/// A polynomial curve by length. Its coefficients count from the constant one.
function polynomial(terms: number[][], place: (p: Vec3) => Vec3): Parent {
  const value = (c: number[], u: number): number => c.reduceRight((sum, k) => sum * u + k, 0);
  const slope = (c: number[], u: number): number => c.reduceRight((sum, k, i) => (i ? sum * u + k * i : sum), 0);
  const speed = (u: number): number => Math.hypot(...terms.map((c) => slope(c, u))) || 1;
  let from = 0;
  let parameter = 0;
  return {
    at(s) {
      // du/ds = 1 / speed, by Runge and Kutta's steps
      const steps = 8;
      const h = (s - from) / steps;
      for (let k = 0; k < steps; k++) {
        const k1 = 1 / speed(parameter);
        const k2 = 1 / speed(parameter + (h * k1) / 2);
        const k3 = 1 / speed(parameter + (h * k2) / 2);
        const k4 = 1 / speed(parameter + h * k3);
        parameter += (h * (k1 + 2 * k2 + 2 * k3 + k4)) / 6;
      }
      from = s;
      return place([value(terms[0], parameter), value(terms[1], parameter), value(terms[2], parameter)]);
    },
    lengthOf(u) {
      const panels = 64;
      const half = u / panels / 2;
      let sum = 0;
      for (let k = 0; k < panels; k++) {
        for (let i = 0; i < 5; i++) sum += half * WEIGHTS[i] * speed(half * (2 * k + 1 + NODES[i]));
      }
      return sum;
    },
  };
}

/// The points of one curve segment where its placement puts it; none for a segment without length.
export function segmentPoints(g: GeoCtx, seg: number): Vec3[] {
  return segmentRun(g, seg).pts;
}

/// The same with the segment's length.
function segmentRun(g: GeoCtx, seg: number): { pts: Vec3[]; length: number } {
  const parentId = g.r(seg, 'ParentCurve');
  const stated = g.a(seg, 'SegmentLength');
  const parent = parentCurve(g, parentId, measure(g, stated));
  const length = asLength(g, stated, parent);
  if (!length || !Number.isFinite(length)) return { pts: [], length: 0 };
  const placement = g.axis2(g.r(seg, 'Placement'));
  if (!parent) return { pts: [apply(placement, 0, 0, 0), apply(placement, Math.abs(length), 0, 0)], length: Math.abs(length) };

  const start = asLength(g, g.a(seg, 'SegmentStart'), parent);
  // a point every 2 file units
  const n = Math.min(400, Math.max(2, Math.ceil(Math.abs(length) / 2)));
  const p0 = parent.at(start);
  const ahead = norm(sub(parent.at(start + Math.sign(length) * Math.max(1e-6, Math.abs(length) * 1e-6)), p0));
  const x: Vec3 = isZero(ahead) ? [1, 0, 0] : ahead;
  const left = norm(cross(UP, x));
  const y: Vec3 = isZero(left) ? [0, 1, 0] : left;
  const own = frame(p0, x, y, cross(x, y));
  const m = mul(placement, invert(own) ?? own);
  const pts: Vec3[] = [];
  for (let i = 0; i <= n; i++) {
    const p = parent.at(start + (length * i) / n);
    pts.push(apply(m, p[0], p[1], p[2]));
  }
  return { pts, length: Math.abs(length) };
}

const SEGMENTED = new Set(['IFCCOMPOSITECURVE', 'IFCGRADIENTCURVE', 'IFCSEGMENTEDREFERENCECURVE']);

/// Whether a curve is made of curve segments.
export function isSegmented(g: GeoCtx, id: number | undefined): boolean {
  return SEGMENTED.has(g.t(id) ?? '') && g.refs(g.a(id, 'Segments')).some((seg) => g.t(seg) === 'IFCCURVESEGMENT');
}

const meets = (a: Vec, b: Vec): boolean =>
  Math.abs(a[0] - b[0]) <= JOINT && Math.abs(a[1] - b[1]) <= JOINT && Math.abs(a[2] - b[2]) <= JOINT;

/// The points of an alignment's horizontal curve, joined.
export function horizontalOf(g: GeoCtx, id: number): Vec3[] {
  return joined(g, id, 0).pts;
}

/// The segments of a curve end to end. Distances count the segments' true lengths, not their chords.
function joined(g: GeoCtx, id: number, depth: number): Stationed {
  const out: Stationed = { pts: [], dist: [] };
  let run = 0;
  for (const seg of g.refs(g.a(id, 'Segments'))) {
    const part = g.t(seg) === 'IFCCURVESEGMENT' ? evenly(segmentRun(g, seg)) : stations(g.curve(seg, depth + 1));
    part.pts.forEach((p, i) => {
      if (out.pts.length && meets(p, out.pts[out.pts.length - 1])) return;
      out.pts.push(p);
      out.dist.push(run + part.dist[i]);
    });
    run += part.dist.at(-1) ?? 0;
  }
  return out;
}

function evenly({ pts, length }: { pts: Vec3[]; length: number }): Stationed {
  return { pts, dist: pts.map((_, i) => (length * i) / (pts.length - 1)) };
}

/// Points with their running distances from the first.
export function stations(points: readonly Vec[]): Stationed {
  const pts = points.map(to3);
  const dist: number[] = [];
  pts.forEach((p, i) => dist.push(i ? dist[i - 1] + len(sub(p, pts[i - 1])) : 0));
  return { pts, dist };
}

/// The points and distances of a curve made of segments. A gradient curve lifts its base curve to its own
/// heights, a segmented reference curve lifts that by the cant of the middle line.
export function segmentedCurve(g: GeoCtx, id: number, depth = 0): Stationed {
  const type = g.t(id);
  if (type !== 'IFCGRADIENTCURVE' && type !== 'IFCSEGMENTEDREFERENCECURVE') return joined(g, id, depth);
  const base = curveStations(g, g.r(id, 'BaseCurve'), depth + 1);
  const segments = g.refs(g.a(id, 'Segments')).filter((seg) => g.t(seg) === 'IFCCURVESEGMENT');
  const heights: Vec[] = [];
  const breaks: number[] = [];
  for (const seg of segments) {
    const start = apply(g.axis2(g.r(seg, 'Placement')), 0, 0, 0);
    const run = type === 'IFCGRADIENTCURVE' ? segmentPoints(g, seg) : [];
    heights.push(start, ...run);
    breaks.push(start[0]);
  }
  const end = g.r(id, 'EndPoint');
  if (end !== undefined) heights.push(apply(g.axis2(end), 0, 0, 0));
  return lifted(base, heights, breaks);
}

/// Lifts a curve by heights over distance (points of distance and height), with a point at every break.
function lifted(base: Stationed, heights: Vec[], breaks: number[]): Stationed {
  if (base.pts.length < 2 || !heights.length) return base;
  const line = [...heights].sort((a, b) => a[0] - b[0]);
  const end = base.dist[base.dist.length - 1];
  const all = [...base.dist, ...breaks.filter((d) => d > 0 && d < end)].sort((a, b) => a - b);
  const dist = all.filter((d, i) => i === 0 || d - all[i - 1] > JOINT);
  let k = 0;
  const pts = dist.map((d): Vec3 => {
    while (k + 2 < line.length && line[k + 1][0] < d) k++;
    const a = line[k];
    const b = line[Math.min(k + 1, line.length - 1)];
    const t = b[0] > a[0] ? Math.min(1, Math.max(0, (d - a[0]) / (b[0] - a[0]))) : 0;
    return add(along(base, d).p, [0, 0, a[1] + (b[1] - a[1]) * t]);
  });
  return { pts, dist };
}

// Curves are walked again for every element placed along them, so their points are kept.
const known = new WeakMap<GeoCtx, { version: number; curves: Map<number, Stationed> }>();

/// The points and distances of any curve.
export function curveStations(g: GeoCtx, id: number | undefined, depth = 0): Stationed {
  if (id === undefined || depth > 8) return { pts: [], dist: [] };
  let kept = known.get(g);
  if (!kept || kept.version !== g.f.version) known.set(g, (kept = { version: g.f.version, curves: new Map() }));
  let curve = kept.curves.get(id);
  if (!curve) {
    curve = isSegmented(g, id) ? segmentedCurve(g, id, depth) : stations(g.curve(id, depth));
    kept.curves.set(id, curve);
  }
  return curve;
}

/// The point and unit direction at a distance along a curve; beyond its ends, on the end chords extended.
export function pointAlong(g: GeoCtx, id: number | undefined, d: number): { p: Vec3; t: Vec3 } {
  return along(curveStations(g, id), d);
}

function along({ pts, dist }: Stationed, d: number): { p: Vec3; t: Vec3 } {
  if (pts.length < 2) return { p: pts[0] ?? [0, 0, 0], t: [1, 0, 0] };
  // the first chord that ends at d or later, else the last
  let low = 1;
  let high = pts.length - 1;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (dist[middle] >= d) high = middle;
    else low = middle + 1;
  }
  const chord = sub(pts[low], pts[low - 1]);
  const t = (d - dist[low - 1]) / (dist[low] - dist[low - 1] || 1);
  return { p: add(pts[low - 1], scale(chord, t)), t: norm(chord) };
}

/// The frame of an IfcAxis2PlacementLinear: at its distance along the curve, moved by its offsets, a
/// positive lateral one to the left of the direction of travel. Undefined where its location is no such
/// distance.
export function linearPlacement(g: GeoCtx, id: number | undefined): number[] | undefined {
  const location = g.r(id, 'Location');
  if (g.t(location) !== 'IFCPOINTBYDISTANCEEXPRESSION') return undefined;
  const { p, t } = pointAlong(g, g.r(location, 'BasisCurve'), measure(g, g.a(location, 'DistanceAlong')));
  const h = norm([t[0], t[1], 0]);
  const left: Vec3 = [-h[1], h[0], 0];
  const offset = (name: string): number => g.n(location, name, 0);
  const o = add(
    add(p, scale(left, offset('OffsetLateral'))),
    add(scale(h, offset('OffsetLongitudinal')), [0, 0, offset('OffsetVertical')]),
  );
  const z = g.dir(g.r(id, 'Axis'), UP);
  const ref = g.dir(g.r(id, 'RefDirection'), h);
  const flat = norm(sub(ref, scale(z, dot(ref, z))));
  const x = isZero(flat) ? h : flat;
  return frame(o, x, cross(z, x), z);
}

/// An IfcOffsetCurveByDistances: its basis curve moved sideways and up by offsets that change evenly from
/// one stated distance to the next; a single one holds for the whole curve.
export function offsetByDistances(g: GeoCtx, id: number, depth: number): Vec3[] {
  const base = curveStations(g, g.r(id, 'BasisCurve'), depth + 1);
  const rows = g
    .refs(g.a(id, 'OffsetValues'))
    .map((p) => [measure(g, g.a(p, 'DistanceAlong')), g.n(p, 'OffsetLateral', 0), g.n(p, 'OffsetVertical', 0)])
    .sort((a, b) => a[0] - b[0]);
  if (!rows.length || base.pts.length < 2) return base.pts;
  const [from, to] = rows.length > 1 ? [rows[0][0], rows[rows.length - 1][0]] : [-Infinity, Infinity];
  const dist = [...base.dist.filter((d) => d > from && d < to), ...(rows.length > 1 ? rows.map((row) => row[0]) : [])];
  dist.sort((a, b) => a - b);
  return dist.map((d) => {
    const next = rows.findIndex((row) => row[0] >= d);
    const b = rows[next < 0 ? rows.length - 1 : next];
    const a = rows[Math.max(0, next - 1)];
    const k = rows.length > 1 && b[0] > a[0] ? (d - a[0]) / (b[0] - a[0]) : 0;
    const { p, t } = along(base, d);
    const h = norm([t[0], t[1], 0]);
    const side = a[1] + (b[1] - a[1]) * k;
    return add(p, [-h[1] * side, h[0] * side, a[2] + (b[2] - a[2]) * k]);
  });
}
