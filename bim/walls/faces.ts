/// The faces of walls as lines and circles, and where they meet.

import { along, cross, distance, lengthOf, dot, left, meetLines, sub, unit, type Point } from '../../base/plane';
import { taperFaces, taperOf, type Faces } from './taper';
import type { WallPlan } from './wall';
import { wallGeom, type WallGeom } from './wall-geometry';

export interface LineFace {
  p: Point;
  d: Point; // unit direction
}
export interface CircleFace {
  c: Point;
  r: number;
}
export type Face = LineFace | CircleFace;

/// A wall with the geometry that its outline is made from.
export interface Prepared {
  L: number;
  u: Point; // unit tangent at a
  n: Point; // its left normal
  g: WallGeom;
  t: number;
  tp: { start: Faces; end: Faces } | null; // a tapered wall's faces at its ends
  h: number; // the farthest that a face lies off the axis
  dirL: Point; // directions of the faces of a straight wall
  dirR: Point;
}

/// Walls with their working geometry. Those without length or thickness are left out.
export function prepare<W extends WallPlan>(walls: readonly W[]): (W & Prepared)[] {
  return walls.flatMap((wall) => {
    const g = wallGeom(wall);
    const u = g.tan(0);
    const n = left(u);
    let [h, dirL, dirR] = [wall.t / 2, u, u];
    let tp: Prepared['tp'] = null;
    if (taperOf(wall)) {
      const [start, end] = taperFaces(wall);
      tp = { start, end };
      h = Math.max(start.yl, end.yl, -start.yr, -end.yr);
      dirL = unit(along([u[0] * g.L, u[1] * g.L], n, end.yl - start.yl)) ?? u;
      dirR = unit(along([u[0] * g.L, u[1] * g.L], n, end.yr - start.yr)) ?? u;
    }
    return g.L > 1e-9 && h > 0 ? [{ ...wall, L: g.L, u, n, g, tp, h, dirL, dirR }] : [];
  });
}

/// The left (1) or right (-1) face of a wall, running from its start to its end.
export function faceOf(wall: WallPlan & Prepared, side: 1 | -1): Face {
  const { arc } = wall.g;
  if (arc) return { c: arc.C, r: Math.max(0, arc.R - side * arc.sg * (wall.t / 2)) };
  const y = wall.tp ? (side > 0 ? wall.tp.start.yl : wall.tp.start.yr) : (side * wall.t) / 2;
  return { p: along(wall.a, wall.n, y), d: side > 0 ? wall.dirL : wall.dirR };
}

/// Where two faces meet nearest to a point, or null.
export function meetFaces(f: Face, g: Face, near: Point): Point | null {
  if ('p' in f && 'p' in g) return meetLines(f.p, f.d, g.p, g.d);
  const nearest = (p: Point, q: Point) => (distance(p, near) <= distance(q, near) ? p : q);
  if ('c' in f && 'c' in g) {
    const between = sub(g.c, f.c);
    const dd = lengthOf(between);
    if (dd < 1e-6 || dd > f.r + g.r || dd < Math.abs(f.r - g.r)) return null;
    const x = (dd * dd + f.r * f.r - g.r * g.r) / (2 * dd);
    const y = Math.sqrt(Math.max(0, f.r * f.r - x * x));
    const u: Point = [between[0] / dd, between[1] / dd];
    const m = along(f.c, u, x);
    return nearest(along(m, left(u), y), along(m, left(u), -y));
  }
  const [line, circle] = 'p' in f ? [f, g as CircleFace] : [g as LineFace, f as CircleFace];
  const m = sub(line.p, circle.c);
  const b = dot(line.d, m);
  const root = b * b - (dot(m, m) - circle.r * circle.r);
  if (root < 0) return null;
  return nearest(along(line.p, line.d, -b + Math.sqrt(root)), along(line.p, line.d, -b - Math.sqrt(root)));
}

/// A polygon without repeated corners and without corners that it runs straight through. Where it doubles back,
/// the corner stays.
export function clean(polygon: readonly Point[]): Point[] {
  const kept: Point[] = [];
  for (const p of polygon) if (!kept.length || distance(p, kept[kept.length - 1]) > 1e-6) kept.push(p);
  if (kept.length > 1 && distance(kept[0], kept[kept.length - 1]) <= 1e-6) kept.pop();
  for (let i = 0; i < kept.length && kept.length > 3; ) {
    const [p, q, r] = [kept.at(i - 1) ?? kept[0], kept[i], kept[(i + 1) % kept.length]];
    const [u, v] = [sub(q, p), sub(r, q)];
    if (Math.abs(cross(u, v)) <= 1e-6 * (lengthOf(u) * lengthOf(v) + 1e-12) && dot(u, v) >= 0) {
      kept.splice(i, 1);
      i = 0;
    } else i++;
  }
  return kept;
}

