/// Planes in space: a frame of an origin and three unit vectors at right angles, points carried into a plane
/// and back, and the cut of a triangle mesh by a plane. Lengths are whatever the caller uses.

import { along, cross as cross2, distance, inPolygon as inside2, sub as sub2, TAU, wholeTurn, type Point, type Polygon } from './plane';

export type Vector = readonly [x: number, y: number, z: number];

export interface Frame {
  o: Vector;
  x: Vector; // x and y span the plane, n is its normal
  y: Vector;
  n: Vector;
}

export const add = (p: Vector, q: Vector): Vector => [p[0] + q[0], p[1] + q[1], p[2] + q[2]];
export const sub = (p: Vector, q: Vector): Vector => [p[0] - q[0], p[1] - q[1], p[2] - q[2]];
export const mul = (p: Vector, k: number): Vector => [p[0] * k, p[1] * k, p[2] * k];
export const dot = (p: Vector, q: Vector): number => p[0] * q[0] + p[1] * q[1] + p[2] * q[2];
export const cross = (p: Vector, q: Vector): Vector => [p[1] * q[2] - p[2] * q[1], p[2] * q[0] - p[0] * q[2], p[0] * q[1] - p[1] * q[0]];

/// The unit vector, or null for a vector without length.
export function unit(p: Vector): Vector | null {
  const length = Math.hypot(...p);
  return length > 0 && Number.isFinite(length) ? mul(p, 1 / length) : null;
}

const LEVEL = 1e-6;

/// The plane through `o` with the unit normal `n`. On an upright or sloping plane x runs level and y rises;
/// on a level one they follow the model's own axes.
export function frame(o: Vector, n: Vector): Frame {
  const level = unit([-n[1], n[0], 0]);
  const x: Vector = level && Math.hypot(n[0], n[1]) > LEVEL ? level : [1, 0, 0];
  return makeFrame(o, n, x);
}

/// The plane through `o` with the normal `n` whose x axis is the part of `x` that lies in it.
export function makeFrame(o: Vector, n: Vector, x: Vector): Frame {
  const flat = unit(sub(x, mul(n, dot(x, n)))) ?? [1, 0, 0];
  return { o, x: flat, y: cross(n, flat), n };
}

/// A point as its place in the plane and its signed distance from it.
export function toPlane(F: Frame, q: Vector): Vector {
  const d = sub(q, F.o);
  return [dot(d, F.x), dot(d, F.y), dot(d, F.n)];
}

export function fromPlane(F: Frame, u: number, v: number, w = 0): Vector {
  return add(F.o, add(mul(F.x, u), add(mul(F.y, v), mul(F.n, w))));
}

/// The plane that stands across F through two of its points: x runs from the first to the second, y along F's
/// normal. Null when the points are one.
export function acrossPlane(F: Frame, p: Point, q: Point): Frame | null {
  const o = fromPlane(F, ...p);
  const x = distance(p, q) < 1e-9 ? null : unit(sub(fromPlane(F, ...q), o));
  return x && { o, x, y: F.n, n: cross(x, F.n) };
}

export const isLevel = (F: Frame): boolean => Math.hypot(F.n[0], F.n[1]) < LEVEL;
export const isUpright = (F: Frame): boolean => Math.abs(F.n[2]) < LEVEL;

export const inPolygon = (polygon: Polygon, p: Point): boolean => inside2(polygon, p);

/// The cut of triangles (nine numbers each) by a plane, as segments u, v to u, v. An edge that lies in the
/// plane is given by both triangles that share it; a triangle in the plane gives nothing.
export function planeSection(F: Frame, triangles: ArrayLike<number>, eps = 1e-6): number[][] {
  const segments: number[][] = [];
  for (let i = 0; i + 8 < triangles.length; i += 9) {
    const corners = [0, 3, 6].map((k) => toPlane(F, [triangles[i + k], triangles[i + k + 1], triangles[i + k + 2]]));
    const points: Point[] = [];
    for (let k = 0; k < 3; k++) {
      const [a, b] = [corners[k], corners[(k + 1) % 3]];
      if (Math.abs(a[2]) <= eps) points.push([a[0], a[1]]);
      else if ((a[2] > eps && b[2] < -eps) || (a[2] < -eps && b[2] > eps)) {
        const t = a[2] / (a[2] - b[2]);
        points.push([a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t]);
      }
    }
    if (points.length < 2 || corners.every(([, , w]) => Math.abs(w) <= eps)) continue;
    if (distance(points[0], points[1]) > eps) segments.push([...points[0], ...points[1]]);
  }
  return segments;
}

/// An arc by its centre and angles. It runs from `a0` to `a1`, which lie `sweep` apart.
export interface CentreArc {
  c: Point;
  r: number;
  a0: number; // radians
  a1: number;
  ccw: boolean;
  sweep: number; // radians, always positive
}

/// The arc from `a` through `m` to `b`, or null when the points lie on one line.
export function arcThrough(a: Point, m: Point, b: Point): CentreArc | null {
  const [p, q] = [sub2(m, a), sub2(b, a)];
  const d = 2 * cross2(p, q);
  const scale = Math.max(distance(a, m), distance(m, b), distance(a, b));
  if (scale < 1e-9 || Math.abs(d) < 1e-9 * scale * scale) return null;
  const [pp, qq] = [p[0] ** 2 + p[1] ** 2, q[0] ** 2 + q[1] ** 2];
  const c: Point = [a[0] + (q[1] * pp - p[1] * qq) / d, a[1] + (p[0] * qq - q[0] * pp) / d];
  const angle = (to: Point) => Math.atan2(to[1] - c[1], to[0] - c[0]);
  const a0 = angle(a);
  const whole = wholeTurn(angle(b) - a0);
  const ccw = wholeTurn(angle(m) - a0) < whole;
  const sweep = ccw ? whole : TAU - whole;
  return { c, r: distance(a, c), a0, a1: ccw ? a0 + sweep : a0 - sweep, ccw, sweep };
}

/// `n` + 1 points along an arc, its ends among them.
export function arcPoints({ c, r, a0, a1 }: CentreArc, n: number): Point[] {
  return Array.from({ length: n + 1 }, (_, i) => {
    const at = a0 + ((a1 - a0) * i) / n;
    return along(c, [Math.cos(at), Math.sin(at)], r);
  });
}

/// A face as the camera sees it: its plane looks towards the eye. `tris` are its triangles.
export function planeOfFace(tris: readonly number[], at: Vector, eye: Vector): Frame | null {
  if (tris.length < 9) return null;
  const [a, b, c] = [0, 3, 6].map((i): Vector => [tris[i], tris[i + 1], tris[i + 2]]);
  const n = unit(cross(sub(b, a), sub(c, a)));
  return n && frame(at, dot(sub(eye, a), n) < 0 ? mul(n, -1) : n);
}
