/// Surfaces that faces lie on, as functions of two parameters, and the way back from a point to its
/// parameters. Directions in which a surface closes on itself have a period; parameters may run on past it.
/// Splines are evaluated from flat arrays of control points, in the file's length unit.

import type { GeoCtx } from '../context';
import { curvePoints, fullKnots, knotSpan, readOnSurfaces } from '../curves/curves';
import { apply, applyDir, dot, frame, invert, len, norm, perp, cross, scale, sub, to3, type Matrix, type Vec, type Vec3 } from '../math';

export type Pair = [u: number, v: number];

export interface Surface {
  at(u: number, v: number): Vec3;
  /// The parameters of the surface point nearest to `p`, looked for from the hint when there is one.
  inv(p: Vec, hint?: Pair): Pair;
  period: Readonly<Pair>; // 0 for a direction that does not close
  domain?: readonly [u0: number, u1: number, v0: number, v1: number];
  scaleUV?: Readonly<Pair>; // surface length per unit of u and of v, where it is the same everywhere
}

const TURN = 2 * Math.PI;

/// The surface of a face, or undefined for planes and for kinds that are drawn flat.
export function surfaceOf(g: GeoCtx, id: number | undefined): Surface | undefined {
  const placed = (): Matrix => g.axis2(g.r(id, 'Position'));
  switch (g.t(id)) {
    case 'IFCBSPLINESURFACEWITHKNOTS':
    case 'IFCRATIONALBSPLINESURFACEWITHKNOTS':
    case 'IFCBEZIERSURFACE':
    case 'IFCRATIONALBEZIERSURFACE':
      return splineSurface(g, id);
    case 'IFCCYLINDRICALSURFACE':
      return cylinder(placed(), g.n(id, 'Radius', 0));
    case 'IFCSPHERICALSURFACE':
      return torus(placed(), 0, g.n(id, 'Radius', 0));
    case 'IFCTOROIDALSURFACE':
      return torus(placed(), g.n(id, 'MajorRadius', 0), g.n(id, 'MinorRadius', 0));
    case 'IFCSURFACEOFLINEAREXTRUSION': {
      const m = placed();
      const along = applyDir(m, g.dir(g.r(id, 'ExtrudedDirection'), [0, 0, 1]));
      return ruled(sweptCurve(g, id, m), along, g.n(id, 'Depth', 0));
    }
    case 'IFCSURFACEOFREVOLUTION': {
      const m = placed();
      const axis = g.axis2(g.r(id, 'AxisPosition'));
      const z = applyDir(m, [axis[8], axis[9], axis[10]]);
      return revolved(sweptCurve(g, id, m), apply(m, axis[12], axis[13], axis[14]), z);
    }
    case 'IFCCURVEBOUNDEDSURFACE':
      return surfaceOf(g, g.r(id, 'BasisSurface'));
    case 'IFCRECTANGULARTRIMMEDSURFACE': {
      const basis = surfaceOf(g, g.r(id, 'BasisSurface'));
      if (!basis) return undefined;
      const end = (name: string, k: 0 | 1): number => g.n(id, name, 0) * parameterUnit(g, basis, k);
      return { ...basis, domain: [end('U1', 0), end('U2', 0), end('V1', 1), end('V2', 1)] };
    }
    default:
      return undefined;
  }
}

/// What a stated parameter is multiplied with: angles stand in the file's unit.
const parameterUnit = (g: GeoCtx, { period }: Surface, k: 0 | 1): number => (Math.abs(period[k] - TURN) < 1e-9 ? g.angleUnit : 1);

/// The points of a curve stated in the parameters of a surface; undefined on swept surfaces, whose parameters
/// are those of the curve that was swept.
readOnSurfaces((g, id, depth) => {
  const basis = g.r(id, 'BasisSurface');
  const flat = g.t(basis) === 'IFCPLANE';
  const surface = flat || g.t(basis)?.startsWith('IFCSURFACEOF') ? undefined : surfaceOf(g, basis);
  if (!flat && !surface) return undefined;
  const run = curvePoints(g, g.r(id, 'ReferenceCurve'), depth + 1);
  if (!surface) {
    const m = g.axis2(g.r(basis, 'Position'));
    return run.map((p) => apply(m, p[0], p[1], 0));
  }
  // a straight line there is seldom straight in space
  const steps = Math.ceil(96 / Math.max(1, run.length - 1));
  const [ku, kv] = [parameterUnit(g, surface, 0), parameterUnit(g, surface, 1)];
  return run.flatMap(([u, v], i) => {
    const [nu, nv] = run[i + 1] ?? [u, v];
    const count = i + 1 < run.length ? steps : 1;
    return Array.from({ length: count }, (_, k) => surface.at((u + ((nu - u) * k) / count) * ku, (v + ((nv - v) * k) / count) * kv));
  });
});

function sweptCurve(g: GeoCtx, id: number | undefined, m: Matrix): Vec3[] {
  const profile = g.r(id, 'SweptCurve');
  const curve = g.r(profile, 'Curve') ?? g.r(profile, 'OuterCurve');
  return curvePoints(g, curve).map((p) => apply(m, p[0], p[1], p[2] ?? 0));
}

function cylinder(m: Matrix, r: number): Surface {
  const back = invert(m) ?? m;
  return {
    period: [TURN, 0],
    scaleUV: [r || 1, 1],
    at: (u, v) => apply(m, r * Math.cos(u), r * Math.sin(u), v),
    inv(p) {
      const q = apply(back, p[0], p[1], p[2]);
      return [Math.atan2(q[1], q[0]), q[2]];
    },
  };
}

/// A ring torus, or a sphere when the major radius is 0: then v only runs from pole to pole.
function torus(m: Matrix, major: number, minor: number): Surface {
  const back = invert(m) ?? m;
  const sphere = major === 0;
  return {
    period: [TURN, sphere ? 0 : TURN],
    domain: sphere ? [0, TURN, -Math.PI / 2, Math.PI / 2] : [0, TURN, 0, TURN],
    scaleUV: [major + minor || 1, minor || 1],
    at(u, v) {
      const w = sphere ? Math.min(Math.PI / 2, Math.max(-Math.PI / 2, v)) : v;
      const r = major + minor * Math.cos(w);
      return apply(m, r * Math.cos(u), r * Math.sin(u), minor * Math.sin(w));
    },
    inv(p) {
      const q = apply(back, p[0], p[1], p[2]);
      return [Math.atan2(q[1], q[0]), Math.atan2(q[2], Math.hypot(q[0], q[1]) - major)];
    },
  };
}

/// A polyline by its length.
interface Line {
  points: readonly Vec[];
  dist: number[];
  closed: boolean;
}

function lineOf(points: readonly Vec[]): Line {
  const dist: number[] = [];
  points.forEach((p, i) => dist.push(i ? dist[i - 1] + len(sub(to3(p), to3(points[i - 1]))) : 0));
  const length = dist[dist.length - 1] ?? 0;
  const ends = len(sub(to3(points[0] ?? []), to3(points[points.length - 1] ?? [])));
  return { points, dist, closed: points.length > 3 && ends <= length * 1e-9 };
}

function pointOn({ points, dist, closed }: Line, s: number): Vec3 {
  const length = dist[dist.length - 1];
  const at = closed ? s - Math.floor(s / length) * length : Math.min(length, Math.max(0, s));
  let i = 1;
  while (i < dist.length - 1 && dist[i] < at) i++;
  const [a, b] = [points[i - 1], points[i]];
  const t = (at - dist[i - 1]) / (dist[i] - dist[i - 1] || 1);
  return [a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t, (a[2] ?? 0) + ((b[2] ?? 0) - (a[2] ?? 0)) * t];
}

function nearestOn({ points, dist }: Line, p: Vec): number {
  let best = 0;
  let least = Infinity;
  for (let i = 1; i < points.length; i++) {
    const a = to3(points[i - 1]);
    const ab = sub(to3(points[i]), a);
    const t = Math.min(1, Math.max(0, dot(sub(p, a), ab) / (dot(ab, ab) || 1)));
    const off = sub(p, [a[0] + ab[0] * t, a[1] + ab[1] * t, a[2] + ab[2] * t]);
    const d = dot(off, off);
    if (d < least) {
      least = d;
      best = dist[i - 1] + t * (dist[i] - dist[i - 1]);
    }
  }
  return best;
}

/// A curve carried along a direction: u runs along the curve, v along the direction.
function ruled(curve: Vec3[], along: Vec3, depth: number): Surface | undefined {
  if (curve.length < 2) return undefined;
  const axis = norm(along);
  const across = (p: Vec): Vec3 => sub(p, scale(axis, dot(p, axis)));
  // seen along the direction the surface is a plain line; its own lengths are measured there
  const line = lineOf(curve.map(across));
  const heights = lineOf(curve.map((p, i) => [line.dist[i], dot(p, axis), 0]));
  const height = (u: number): number => {
    const length = line.dist[line.dist.length - 1];
    const at = line.closed ? u - Math.floor(u / length) * length : u;
    let i = 1;
    while (i < line.dist.length - 1 && line.dist[i] < at) i++;
    const [a, b] = [heights.points[i - 1], heights.points[i]];
    return a[1] + ((b[1] - a[1]) * (at - a[0])) / (b[0] - a[0] || 1);
  };
  const length = line.dist[line.dist.length - 1];
  return {
    period: [line.closed ? length : 0, 0],
    domain: [0, length, 0, depth],
    scaleUV: [1, 1],
    at(u, v) {
      const p = pointOn(line, u);
      const h = height(u) + v;
      return [p[0] + axis[0] * h, p[1] + axis[1] * h, p[2] + axis[2] * h];
    },
    inv(p) {
      const u = nearestOn(line, across(p));
      return [u, dot(p, axis) - height(u)];
    },
  };
}

/// A curve turned about an axis: u is the angle, v runs along the curve.
function revolved(curve: Vec3[], o: Vec3, z: Vec3): Surface | undefined {
  if (curve.length < 2) return undefined;
  const x = perp(z);
  const m = frame(o, x, cross(z, x), z);
  const back = invert(m) ?? m;
  // radius, height and angle of each point of the curve
  const section = curve.map((p) => apply(back, p[0], p[1], p[2]));
  const flat = lineOf(section.map((p) => [Math.hypot(p[0], p[1]), p[2], 0]));
  const widest = section.reduce((best, p) => (Math.hypot(p[0], p[1]) > Math.hypot(best[0], best[1]) ? p : best));
  const start = Math.atan2(widest[1], widest[0]);
  const length = flat.dist[flat.dist.length - 1];
  return {
    period: [TURN, flat.closed ? length : 0],
    domain: [0, TURN, 0, length],
    at(u, v) {
      const [r, h] = pointOn(flat, v);
      return apply(m, r * Math.cos(u + start), r * Math.sin(u + start), h);
    },
    inv(p) {
      const q = apply(back, p[0], p[1], p[2]);
      return [Math.atan2(q[1], q[0]) - start, nearestOn(flat, [Math.hypot(q[0], q[1]), q[2], 0])];
    },
  };
}

/// One direction of a spline surface.
interface Knots {
  degree: number;
  count: number; // of control points
  knots: readonly number[];
}

function splineSurface(g: GeoCtx, id: number | undefined): Surface | undefined {
  const rows = g.a(id, 'ControlPointsList');
  const net = Array.isArray(rows) ? rows.map((row) => g.refs(row).map((p) => to3(g.point(p)))) : [];
  const along = (degree: number, count: number, name: string): Knots => {
    const knots = fullKnots(g, g.a(id, `${name}Knots`), g.a(id, `${name}Multiplicities`));
    // Bézier surfaces state no knots: one patch from 0 to 1
    const plain = Array.from({ length: count + degree + 1 }, (_, i) => (i <= degree ? 0 : 1));
    return { degree, count, knots: knots.length === count + degree + 1 ? knots : plain };
  };
  const u = along(g.n(id, 'UDegree', 1), net.length, 'U');
  const v = along(g.n(id, 'VDegree', 1), net[0]?.length ?? 0, 'V');
  if (u.count <= u.degree || v.count <= v.degree || net.some((row) => row.length !== v.count)) return undefined;
  const stated = g.a(id, 'WeightsData') ?? g.a(id, 'Weights');
  const control = new Float64Array(u.count * v.count * 4);
  net.forEach((row, i) => {
    const weights = Array.isArray(stated) ? stated[i] : null;
    row.forEach((p, j) => {
      const w = g.num(Array.isArray(weights) ? weights[j] : null, 1);
      control.set([p[0] * w, p[1] * w, p[2] * w, w], (i * v.count + j) * 4);
    });
  });
  return numeric(splineAt(control, u, v), [u.knots[u.degree], u.knots[u.count], v.knots[v.degree], v.knots[v.count]], [
    u.count - u.degree,
    v.count - v.degree,
  ]);
}

/// The values of the degree + 1 basis functions that are not 0 in a knot span (Cox and de Boor's recursion).
function basis({ degree, knots }: Knots, span: number, t: number, out: Float64Array): void {
  out[0] = 1;
  for (let j = 1; j <= degree; j++) {
    let saved = 0;
    for (let r = 0; r < j; r++) {
      const right = knots[span + r + 1];
      const left = knots[span + 1 - j + r];
      const part = right > left ? out[r] / (right - left) : 0;
      out[r] = saved + (right - t) * part;
      saved = (t - left) * part;
    }
    out[j] = saved;
  }
}

function splineAt(control: Float64Array, u: Knots, v: Knots): (s: number, t: number) => Vec3 {
  const nu = new Float64Array(u.degree + 1);
  const nv = new Float64Array(v.degree + 1);
  return (s, t) => {
    const i0 = knotSpan(u.knots, u.degree, u.count, s);
    const j0 = knotSpan(v.knots, v.degree, v.count, t);
    basis(u, i0, s, nu);
    basis(v, j0, t, nv);
    let x = 0;
    let y = 0;
    let z = 0;
    let w = 0;
    for (let i = 0; i <= u.degree; i++) {
      let at = ((i0 - u.degree + i) * v.count + j0 - v.degree) * 4;
      for (let j = 0; j <= v.degree; j++, at += 4) {
        const b = nu[i] * nv[j];
        x += control[at] * b;
        y += control[at + 1] * b;
        z += control[at + 2] * b;
        w += control[at + 3] * b;
      }
    }
    return [x / w, y / w, z / w];
  };
}

/// A surface known only by its points: the way back is found by Newton's steps from the nearest of a grid of
/// samples.
function numeric(
  inside: (u: number, v: number) => Vec3,
  domain: readonly [number, number, number, number],
  spans: Readonly<Pair>,
): Surface {
  const [u0, u1, v0, v1] = domain;
  const width: Pair = [u1 - u0, v1 - v0];
  const middle = inside((u0 + u1) / 2, (v0 + v1) / 2);
  const closes = (a: (t: number) => Vec3, b: (t: number) => Vec3): boolean =>
    [0.1, 0.37, 0.5, 0.81].every((t) => len(sub(a(t), b(t))) <= 1e-7 * (len(sub(a(t), middle)) || 1));
  const period: Pair = [
    closes((t) => inside(u0, v0 + t * width[1]), (t) => inside(u1, v0 + t * width[1])) ? width[0] : 0,
    closes((t) => inside(u0 + t * width[0], v0), (t) => inside(u0 + t * width[0], v1)) ? width[1] : 0,
  ];
  const fit = (t: number, k: 0 | 1): number => {
    const low = k ? v0 : u0;
    return period[k] ? t - Math.floor((t - low) / period[k]) * period[k] : Math.min(low + width[k], Math.max(low, t));
  };
  const at = (u: number, v: number): Vec3 => inside(fit(u, 0), fit(v, 1));

  let samples: { at: Pair; p: Vec3 }[] | undefined;
  const nearestSample = (p: Vec): Pair => {
    if (!samples) {
      const [nu, nv] = spans.map((n) => Math.min(32, Math.max(8, n * 3)));
      samples = [];
      for (let i = 0; i <= nu; i++) {
        for (let j = 0; j <= nv; j++) {
          const uv: Pair = [u0 + (width[0] * i) / nu, v0 + (width[1] * j) / nv];
          samples.push({ at: uv, p: inside(uv[0], uv[1]) });
        }
      }
    }
    let best = samples[0];
    let least = Infinity;
    for (const sample of samples) {
      const d = (sample.p[0] - p[0]) ** 2 + (sample.p[1] - p[1]) ** 2 + (sample.p[2] - p[2]) ** 2;
      if (d < least) {
        least = d;
        best = sample;
      }
    }
    return best.at;
  };

  /// Gauss and Newton's steps toward the foot of the perpendicular; a step that leads away is halved.
  const descend = (p: Vec, from: Pair): { uv: Pair; off: number } => {
    let [u, v] = from;
    let s = at(u, v);
    let off = len(sub(s, p));
    for (let step = 0; step < 30; step++) {
      const hu = width[0] * 1e-6 * (u + width[0] * 1e-6 > u1 ? -1 : 1);
      const hv = width[1] * 1e-6 * (v + width[1] * 1e-6 > v1 ? -1 : 1);
      const du = scale(sub(at(u + hu, v), s), 1 / hu);
      const dv = scale(sub(at(u, v + hv), s), 1 / hv);
      const r = sub(p, s);
      const [a, b, c] = [dot(du, du), dot(du, dv), dot(dv, dv)];
      const [e, f] = [dot(du, r), dot(dv, r)];
      const det = a * c - b * b;
      const singular = det <= 1e-14 * a * c;
      let su = singular ? (a ? e / a : 0) : (e * c - f * b) / det;
      let sv = singular ? (c ? f / c : 0) : (f * a - e * b) / det;
      let moved = false;
      for (let half = 0; half < 8 && !moved; half++, su /= 2, sv /= 2) {
        const next: Pair = [period[0] ? u + su : fit(u + su, 0), period[1] ? v + sv : fit(v + sv, 1)];
        const q = at(next[0], next[1]);
        const d = len(sub(q, p));
        if (d < off) {
          moved = Math.abs(next[0] - u) > width[0] * 1e-12 || Math.abs(next[1] - v) > width[1] * 1e-12;
          [u, v] = next;
          s = q;
          off = d;
          if (!moved) break;
        }
      }
      if (!moved) break;
    }
    return { uv: [u, v], off };
  };

  const size = len(sub(inside(u0, v0), middle)) + len(sub(inside(u1, v1), middle));
  return {
    at,
    period,
    domain,
    inv(p, hint) {
      const near = hint && descend(p, hint);
      if (near && near.off <= size * 1e-5) return near.uv;
      const far = descend(p, nearestSample(p));
      return near && near.off <= far.off ? near.uv : far.uv;
    },
  };
}
