/// Plane geometry: points, segments and polygons as pairs of numbers, in whatever length the caller uses
/// (millimetres in the applications). Polygons are lists of points without the first one repeated at the
/// end; their area is positive when they run anticlockwise. Arcs are in `arcs.ts`, planes in space in
/// `plane-frame.ts`.

export type Point = [x: number, y: number];
export type Polygon = readonly Point[];

export interface Box {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

export const add = (p: Point, q: Point): Point => [p[0] + q[0], p[1] + q[1]];
export const sub = (p: Point, q: Point): Point => [p[0] - q[0], p[1] - q[1]];
export const mul = (p: Point, k: number): Point => [p[0] * k, p[1] * k];
export const dot = (p: Point, q: Point): number => p[0] * q[0] + p[1] * q[1];
/// Positive when `q` lies to the left of `p`.
export const cross = (p: Point, q: Point): number => p[0] * q[1] - p[1] * q[0];
/// The point `p + d·k`.
export const along = (p: Point, d: Point, k: number): Point => [p[0] + d[0] * k, p[1] + d[1] * k];
export const mix = (p: Point, q: Point, t: number): Point => [p[0] + (q[0] - p[0]) * t, p[1] + (q[1] - p[1]) * t];
/// A quarter turn anticlockwise.
export const left = (d: Point): Point => [-d[1], d[0]];
export const lengthOf = (p: Point): number => Math.sqrt(p[0] * p[0] + p[1] * p[1]); // many times faster than hypot
export const distance = (p: Point, q: Point): number => Math.sqrt((p[0] - q[0]) * (p[0] - q[0]) + (p[1] - q[1]) * (p[1] - q[1]));
export const angleOf = (d: Point): number => Math.atan2(d[1], d[0]);
export const direction = (angle: number): Point => [Math.cos(angle), Math.sin(angle)];

export function turned([x, y]: Point, angle: number): Point {
  const [c, s] = [Math.cos(angle), Math.sin(angle)];
  return [x * c - y * s, x * s + y * c];
}

/// The unit vector, or null for a vector without length.
export function unit(d: Point): Point | null {
  const length = lengthOf(d);
  return length > 0 && Number.isFinite(length) ? [d[0] / length, d[1] / length] : null;
}

/// An angle brought into [0, 2π).
export function wholeTurn(angle: number): number {
  const rest = angle % TAU;
  return rest < 0 ? (rest + TAU) % TAU : rest;
}
export const TAU = 2 * Math.PI;

// Lines and segments

/// Where two lines meet, each given by a point and a direction; null when they are parallel.
export function meetLines(p: Point, d: Point, q: Point, e: Point): Point | null {
  const turn = cross(d, e);
  if (Math.abs(turn) <= 1e-12 * lengthOf(d) * lengthOf(e)) return null;
  return along(p, d, cross(sub(q, p), e) / turn);
}

/// How far along a→b the point of the segment nearest to `p` lies, from 0 to 1.
export function nearestOn(p: Point, a: Point, b: Point): number {
  const d = sub(b, a);
  const square = dot(d, d);
  return square > 0 ? Math.min(1, Math.max(0, dot(sub(p, a), d) / square)) : 0;
}

export const segmentDistance = (p: Point, a: Point, b: Point): number => distance(p, mix(a, b, nearestOn(p, a, b)));

/// Whether two segments cross with their ends strictly on opposite sides of each other. Touching is not crossing.
export function segmentsCross(a: Point, b: Point, c: Point, d: Point): boolean {
  const side = (p: Point, q: Point, r: Point) => Math.sign(cross(sub(q, p), sub(r, p)));
  return side(a, b, c) * side(a, b, d) < 0 && side(c, d, a) * side(c, d, b) < 0;
}

// Polygons

export function polygonArea(polygon: Polygon): number {
  if (!polygon.length) return 0;
  // measured from its first point, so that the area keeps its digits far from the origin
  const [ox, oy] = polygon[0];
  let twice = 0;
  for (let i = 1; i + 1 < polygon.length; i++) {
    const [p, q] = [polygon[i], polygon[i + 1]];
    twice += (p[0] - ox) * (q[1] - oy) - (q[0] - ox) * (p[1] - oy);
  }
  return twice / 2;
}

/// The sides of an outline as lines: x and y of one end, then of the other.
export const ringOf = (polygon: Polygon): number[] => polygon.flatMap((p, i) => [...p, ...polygon[(i + 1) % polygon.length]]);

export function perimeterOf(polygon: Polygon): number {
  return polygon.reduce((sum, p, i) => sum + distance(p, polygon[(i + 1) % polygon.length]), 0);
}

export function anticlockwise(polygon: Polygon): Point[] {
  return polygonArea(polygon) < 0 ? polygon.toReversed() : [...polygon];
}

/// The centre of gravity; the mean of the points when the polygon has no area.
export function centroidOf(polygon: Polygon): Point {
  const [o] = polygon;
  let [x, y, twice] = [0, 0, 0];
  for (let i = 1; i + 1 < polygon.length; i++) {
    const [p, q] = [sub(polygon[i], o), sub(polygon[i + 1], o)];
    const part = cross(p, q);
    twice += part;
    x += (p[0] + q[0]) * part;
    y += (p[1] + q[1]) * part;
  }
  if (Math.abs(twice) > 1e-9) return [o[0] + x / (3 * twice), o[1] + y / (3 * twice)];
  return mul(polygon.reduce(add, [0, 0]), 1 / Math.max(1, polygon.length));
}

export function boxOf(points: readonly Point[]): Box {
  const box = { x0: Infinity, y0: Infinity, x1: -Infinity, y1: -Infinity };
  for (const [x, y] of points) {
    if (x < box.x0) box.x0 = x;
    if (x > box.x1) box.x1 = x;
    if (y < box.y0) box.y0 = y;
    if (y > box.y1) box.y1 = y;
  }
  return box;
}

/// Whether a point lies inside. A point on an edge counts as inside on the left and lower edges only, so
/// that of two polygons side by side exactly one holds it.
export function inPolygon(polygon: Polygon, [x, y]: Point): boolean {
  let inside = false;
  for (let i = 0, j = polygon.length - 1; i < polygon.length; j = i++) {
    const [p, q] = [polygon[i], polygon[j]];
    if (p[1] > y !== q[1] > y && x < ((q[0] - p[0]) * (y - p[1])) / (q[1] - p[1]) + p[0]) inside = !inside;
  }
  return inside;
}

/// Whether all corners turn the same way. A polygon whose points lie on one line counts as convex.
export function isConvex(polygon: Polygon): boolean {
  let sense = 0;
  for (let i = 0; i < polygon.length; i++) {
    const [p, q, r] = [polygon[i], polygon[(i + 1) % polygon.length], polygon[(i + 2) % polygon.length]];
    const turn = cross(sub(q, p), sub(r, q));
    if (Math.abs(turn) < 1e-9) continue;
    if (sense && Math.sign(turn) !== sense) return false;
    sense = Math.sign(turn);
  }
  return true;
}

/// The loop without the points that lie within half the tolerance of the line between their neighbours.
export function simplify(loop: Polygon, tolerance: number): Point[] {
  const kept = [...loop];
  for (let i = 0; i < kept.length && kept.length > 3; ) {
    const [a, b, c] = [kept.at(i - 1) ?? kept[0], kept[i], kept[(i + 1) % kept.length]];
    const span = distance(a, c);
    const off = span < 1e-9 ? distance(a, b) : Math.abs(cross(sub(c, a), sub(b, a))) / span;
    if (off <= tolerance * 0.5) {
      kept.splice(i, 1);
      i = 0;
    } else i++;
  }
  return kept;
}

// Clipping

/// The part of a polygon to the left (keep 1) or to the right (keep -1) of the line from a to b.
export function clipHalf(polygon: Polygon, a: Point, b: Point, keep: 1 | -1 = 1): Point[] {
  const d = sub(b, a);
  const out: Point[] = [];
  const sides = polygon.map((p) => keep * cross(d, sub(p, a)));
  for (let i = 0; i < polygon.length; i++) {
    const next = (i + 1) % polygon.length;
    const [p, q, sp, sq] = [polygon[i], polygon[next], sides[i], sides[next]];
    if (sp >= -1e-9) out.push(p);
    if ((sp > 1e-9 && sq < -1e-9) || (sp < -1e-9 && sq > 1e-9)) out.push(mix(p, q, sp / (sp - sq)));
  }
  return withoutRepeats(out);
}

/// The polygon without points within 1e-7 of the one kept before them.
export function withoutRepeats(polygon: Polygon, within = 1e-7): Point[] {
  const out: Point[] = [];
  for (const p of polygon) if (!out.length || distance(p, out[out.length - 1]) > within) out.push(p);
  while (out.length > 1 && distance(out[0], out[out.length - 1]) <= within) out.pop();
  return out;
}

/// The part of a polygon inside a convex one, or an empty list.
export function clipConvex(subject: Polygon, clip: Polygon): Point[] {
  const edges = anticlockwise(clip);
  let kept: Point[] = [...subject];
  for (let i = 0; i < edges.length && kept.length; i++) kept = clipHalf(kept, edges[i], edges[(i + 1) % edges.length]);
  return kept.length >= 3 ? kept : [];
}

/// A convex polygon moved in on every side, or null when nothing is left of it.
export function insetConvex(polygon: Polygon, by: number): Point[] | null {
  const edges = anticlockwise(polygon);
  let kept = edges;
  for (let i = 0; i < edges.length && kept.length; i++) {
    const [a, b] = [edges[i], edges[(i + 1) % edges.length]];
    const d = distance(a, b) < 1e-9 ? null : unit(sub(b, a));
    if (!d) continue;
    const on = along(a, left(d), by);
    kept = clipHalf(kept, on, add(on, d));
  }
  return kept.length >= 3 && Math.abs(polygonArea(kept)) > 1e-6 ? kept : null;
}

/// The pieces of the segment a→b inside any simple polygon, each as its start and end.
export function clipSegment(polygon: Polygon, a: Point, b: Point): [Point, Point][] {
  const d = sub(b, a);
  const cuts = [0, 1];
  for (let i = 0; i < polygon.length; i++) {
    const p = polygon[i];
    const e = sub(polygon[(i + 1) % polygon.length], p);
    const turn = cross(d, e);
    if (Math.abs(turn) < 1e-12) continue;
    const t = cross(sub(p, a), e) / turn;
    const s = cross(sub(p, a), d) / turn;
    if (t > 1e-9 && t < 1 - 1e-9 && s >= -1e-9 && s <= 1 + 1e-9) cuts.push(t);
  }
  cuts.sort((s, t) => s - t);
  const pieces: [Point, Point][] = [];
  for (let i = 1; i < cuts.length; i++) {
    const [from, to] = [cuts[i - 1], cuts[i]];
    if (to - from < 1e-9 || !inPolygon(polygon, mix(a, b, (from + to) / 2))) continue;
    const last = pieces.at(-1);
    const start = mix(a, b, from);
    if (last && distance(last[1], start) < 1e-7) last[1] = mix(a, b, to);
    else pieces.push([start, mix(a, b, to)]);
  }
  return pieces;
}

/// The pieces of a polygon outside a convex one, cut along the lines of its edges.
export function subtractConvex(polygon: Polygon, convex: Polygon): Point[][] {
  const edges = anticlockwise(convex);
  const pieces: Point[][] = [];
  let rest: Point[] = [...polygon];
  for (let i = 0; i < edges.length && rest.length >= 3; i++) {
    const [a, b] = [edges[i], edges[(i + 1) % edges.length]];
    const outside = clipHalf(rest, a, b, -1);
    if (outside.length >= 3 && Math.abs(polygonArea(outside)) > 1e-6) pieces.push(outside);
    rest = clipHalf(rest, a, b, 1);
    if (Math.abs(polygonArea(rest)) <= 1e-6) rest = [];
  }
  return pieces;
}

/// The pieces of a segment outside a convex polygon; the whole segment when it misses it. Points within 1e-6
/// outside an edge count as inside.
export function segmentOutside([p, q]: readonly [Point, Point], convex: Polygon): [Point, Point][] {
  const edges = anticlockwise(convex);
  let [start, end] = [0, 1];
  for (let i = 0; i < edges.length; i++) {
    const a = edges[i];
    const e = sub(edges[(i + 1) % edges.length], a);
    const length = lengthOf(e) || 1;
    const sp = cross(e, sub(p, a)) / length;
    const sd = cross(e, sub(q, p)) / length;
    if (Math.abs(sd) < 1e-12) {
      if (sp < -1e-6) return [[p, q]];
      continue;
    }
    const t = (-1e-6 - sp) / sd;
    if (sd > 0) start = Math.max(start, t);
    else end = Math.min(end, t);
    if (start >= end) return [[p, q]];
  }
  const pieces: [Point, Point][] = [[p, mix(p, q, start)], [mix(p, q, end), q]];
  return pieces.filter(([from, to]) => distance(from, to) > 1e-6);
}
