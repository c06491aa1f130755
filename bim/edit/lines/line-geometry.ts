/// Geometry that all elements drawn along a line share: finding one under a point, measuring along a path, and
/// moving a path sideways.

import { boxOf, cross, distance, dot, left, mul, sub, unit, type Point } from '../../../base/plane';
import { makeFrame } from '../../../base/plane-frame';
import type { CurtainSpec, GridLine } from '../../walls/curtain/layout';

export type PathPoint = [x: number, y: number] | [x: number, y: number, z: number];

/// Something drawn along a line, as far as it is found and measured.
export interface Lined {
  pts: readonly PathPoint[];
  t: number; // width, mm
}

export interface LineHit<E> {
  el: E;
  seg: { a: Point; b: Point };
  s: number; // along the element's path
  at: Point;
  sc: number; // how far the point lies outside the element's width
  d: number; // from its centre line
}

const SHORT = 1; // mm
const flat = (p: PathPoint): Point => [p[0], p[1]];

/// The element whose band is nearest to a point; inside several, the one with the nearest centre line.
export function hitLine<E extends Lined>(elements: readonly E[], p: Point, tol: number): LineHit<E> | null {
  let best: LineHit<E> | null = null;
  for (const el of elements) {
    let before = 0;
    for (let i = 0; i + 1 < el.pts.length; i++) {
      const [a, b] = [flat(el.pts[i]), flat(el.pts[i + 1])];
      const long = distance(a, b);
      const start = before;
      before += long;
      const u = long >= SHORT ? unit(sub(b, a)) : null;
      if (!u) continue;
      const s = dot(sub(p, a), u);
      if (s < -tol || s > long + tol) continue;
      const d = Math.abs(cross(u, sub(p, a)));
      const sc = Math.max(0, d - el.t / 2);
      if (sc > tol) continue;
      const better = !best || sc < best.sc - 1e-9 || (sc <= best.sc + 1e-9 && d < best.d);
      if (!better) continue;
      const held = Math.min(long, Math.max(0, s));
      best = { el, seg: { a, b }, s: start + held, at: [a[0] + u[0] * held, a[1] + u[1] * held], sc, d };
    }
  }
  return best;
}

export interface OnPath {
  off: number; // plan distance from the path
  s: number; // plan distance along it
  s3: number; // the same in space
  z: number;
}

/// Where a point falls along a path, which runs on beyond its two ends.
export function onPath(pts: readonly PathPoint[], p: Point): OnPath {
  const legs: { a: PathPoint; b: PathPoint; s: number; s3: number; long: number; long3: number }[] = [];
  let [s, s3] = [0, 0];
  for (let i = 0; i + 1 < pts.length; i++) {
    const [a, b] = [pts[i], pts[i + 1]];
    const long = distance(flat(a), flat(b));
    const long3 = Math.hypot(long, (b[2] ?? 0) - (a[2] ?? 0));
    if (long >= SHORT) legs.push({ a, b, s, s3, long, long3 });
    s += long;
    s3 += long3;
  }
  let found: OnPath | null = null;
  legs.forEach(({ a, b, long, long3, ...before }, i) => {
    const d = sub(flat(b), flat(a));
    let t = dot(sub(p, flat(a)), d) / (long * long);
    if (i > 0) t = Math.max(0, t);
    if (i < legs.length - 1) t = Math.min(1, t);
    const off = distance(p, [a[0] + d[0] * t, a[1] + d[1] * t]);
    if (found && off >= found.off) return;
    found = { off, s: before.s + t * long, s3: before.s3 + t * long3, z: (a[2] ?? 0) + ((b[2] ?? 0) - (a[2] ?? 0)) * t };
  });
  return found ?? { off: 0, s: 0, s3: 0, z: pts[0]?.[2] ?? 0 };
}

/// What stands along a pipe or duct, by its distance from the run's start.
export interface RunFittings<V, I> {
  valves: readonly V[];
  instruments: readonly I[];
}

const NEAR = 0.5; // mm

/// The things on a piece of a run, measured from the piece's start. One at a cut goes to the piece that ends there.
export function along<V extends { s: number }, I extends { s: number }>(run: RunFittings<V, I>, lo: number, hi: number): { valves: V[]; instruments: I[] } {
  const mine = ({ s }: { s: number }) => (lo <= NEAR ? s >= lo - NEAR : s > lo + NEAR) && s <= hi + NEAR;
  const things = <T extends { s: number }>(list: readonly T[]) => list.filter(mine).map((thing) => ({ ...thing, s: Math.max(0, thing.s - lo) }));
  return { valves: things(run.valves), instruments: things(run.instruments) };
}

/// A path moved to its left, its corners on the mitres.
export function offsetPoints(pts: readonly PathPoint[], d: number): PathPoint[] {
  const kept: Point[] = [];
  for (const p of pts) if (!kept.length || distance(flat(p), kept[kept.length - 1]) >= SHORT) kept.push(flat(p));
  if (kept.length < 2) return pts.map((p) => [...p] as PathPoint);
  const normals = kept.slice(1).map((q, i) => left(unit(sub(q, kept[i]))!));
  const last = kept.length - 1;
  const closed = last > 2 && distance(kept[0], kept[last]) < SHORT;
  const moved = kept.map((p, i): Point => {
    const [a, b] = closed && (i === 0 || i === last) ? [normals[last - 1], normals[0]] : [normals[Math.max(0, i - 1)], normals[Math.min(i, last - 1)]];
    const k = 1 + dot(a, b);
    const mitre = k < 1e-6 ? a : mul([a[0] + b[0], a[1] + b[1]], 1 / k);
    return [p[0] + mitre[0] * d, p[1] + mitre[1] * d];
  });
  return pts.map((p) => {
    const i = kept.findIndex((each) => distance(each, flat(p)) < SHORT);
    return (p.length > 2 ? [...moved[i], p[2]] : moved[i]) as PathPoint;
  });
}

// Upright curtain systems

export interface CurtainRange {
  u0: number;
  u1: number;
  v0: number;
  v1: number;
}

/// The extent of a curtain system that stands upright on a line, or null for any other.
export function uprightCurtain({ source, frame, outline }: Pick<CurtainSpec, 'source' | 'frame' | 'outline'>): CurtainRange | null {
  if (source !== 'line' || Math.abs(frame.y[2]) < 0.999 || outline.length !== 4) return null;
  const { x0: u0, x1: u1, y0: v0, y1: v1 } = boxOf(outline);
  const square = outline.every(([u, v]) => Math.min(Math.abs(u - u0), Math.abs(u - u1)) <= 0.5 && Math.min(Math.abs(v - v0), Math.abs(v - v1)) <= 0.5);
  return square ? { u0, u1, v0, v1 } : null;
}

/// The grid lines of a curtain system whose length changed: those inside stay, and new ones go on at the spacing.
export function gridOver(lines: readonly GridLine[], u0: number, u1: number, was0: number, was1: number, spacing: number): GridLine[] {
  const inside = (at: number) => at > u0 + 1 && at < u1 - 1;
  const found = lines.filter(({ at }) => inside(at));
  const m = lines[0]?.m ?? true;
  if (spacing > 1) {
    const places = lines.map(({ at }) => at);
    const goOn = (from: number, step: number, on: (at: number) => boolean) => {
      for (let at = from + step; on(at); at += step) if (inside(at)) found.push({ at, m });
    };
    if (u1 > was1 + 1) goOn(places.length ? Math.max(...places) : was0, spacing, (at) => at < u1 - 1);
    if (u0 < was0 - 1) goOn(places.length ? Math.min(...places) : was1, -spacing, (at) => at > u0 + 1);
  }
  return found.sort((a, b) => a.at - b.at);
}

/// What a system becomes between two other points of the model's plan. Made longer or shorter in its own line, it
/// keeps its uprights where they are.
export function curtainOn(curtain: Pick<CurtainSpec, 'frame' | 'linesU' | 'spacingU'>, { u0, u1, v0, v1 }: CurtainRange, a: Point, b: Point): Pick<CurtainSpec, 'frame' | 'outline' | 'linesU'> {
  const { frame, linesU, spacingU } = curtain;
  const long = distance(a, b);
  const x = mul(sub(b, a), 1 / long);
  const along = (p: Point) => dot(sub(p, [frame.o[0], frame.o[1]]), x);
  const isSameWay = dot(x, [frame.x[0], frame.x[1]]) > 1 - 1e-9;
  const from = isSameWay && Math.abs(long - (u1 - u0)) > 0.01 ? along(a) : u0;
  const to = from + long;
  const side = Math.sign(frame.y[2]);
  return {
    frame: makeFrame([a[0] - x[0] * from, a[1] - x[1] * from, frame.o[2]], [x[1] * side, -x[0] * side, 0], [...x, 0]),
    outline: [[from, v0], [to, v0], [to, v1], [from, v1]],
    linesU: gridOver(linesU, from, to, u0, u1, spacingU),
  };
}
