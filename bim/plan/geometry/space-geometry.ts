/// Plain plan geometry that rooms, areas, tags, shafts and groups share. Points are millimetres in the
/// storey's plan. An outline is a ring of points, or a ring with holes; rings may run either way round.

import {
  add, boxOf, cross, distance, dot, left, mul, polygonArea, segmentsCross, sub, turned, unit, type Point, type Polygon,
} from '../../../base/plane';

export type Outline = Polygon | { poly: Polygon; holes?: readonly Polygon[] };
export type Line = readonly [Point, Point];
export type Side = 'left' | 'right'; // seen along a line
export type Face = Side | 'centre';

/// The wall's axis and thickness, as far as its faces follow from them.
export interface FacedWall {
  a: Point;
  b: Point;
  t?: number;
  bulge?: number;
}

export interface RoomSize {
  w: number; // along the room's own axis that lies nearer to the plan's x
  d: number;
  angle: number; // radians, above -π/4 up to π/4
}

const LEAST_AREA = 100; // mm²
const EPS = 1e-6; // mm

/// What is wrong with a drawn outline: too few corners, edges that cross, or hardly any area.
export function polyProblem(points: Polygon | null | undefined): 'few' | 'cross' | 'small' | null {
  if (!points || points.length < 3) return 'few';
  if (crossesItself(points)) return 'cross';
  return Math.abs(polygonArea(points)) < LEAST_AREA ? 'small' : null;
}

/// Whether two edges that are not neighbours cross. Touching is not crossing.
export function crossesItself(points: Polygon): boolean {
  const n = points.length;
  for (let i = 0; i < n; i++) {
    for (let j = i + 2; j < n; j++) {
      if (i === 0 && j === n - 1) continue;
      if (segmentsCross(points[i], points[i + 1], points[j], points[(j + 1) % n])) return true;
    }
  }
  return false;
}

export function edgesOf(outline: Outline): Line[] {
  const rings = 'poly' in outline ? [outline.poly, ...(outline.holes ?? [])] : [outline];
  return rings.flatMap((ring) => ring.map((p, i): Line => [p, ring[(i + 1) % ring.length]]));
}

/// The stretches of a horizontal line that lie inside the edges. An edge that only ends on the line counts for
/// nothing, so ask between corners.
export function spans(edges: readonly Line[], y: number): [number, number][] {
  const xs: number[] = [];
  for (const [p, q] of edges) {
    if (Math.min(p[1], q[1]) >= y || Math.max(p[1], q[1]) <= y) continue;
    xs.push(p[0] + ((q[0] - p[0]) * (y - p[1])) / (q[1] - p[1]));
  }
  xs.sort((a, b) => a - b);
  const found: [number, number][] = [];
  for (let i = 0; i + 1 < xs.length; i += 2) found.push([xs[i], xs[i + 1]]);
  return found;
}

/// The area that two outlines share, in mm². Between two heights at which edges end or cross, the common width
/// changes evenly, so its middle value times the strip's height is exact.
export function overlapArea(first: Outline, second: Outline): number {
  const [a, b] = [edgesOf(first), edgesOf(second)];
  if (!a.length || !b.length) return 0;
  const edges = [...a, ...b];
  const heights = new Set(edges.flat().map(([, y]) => y));
  for (let i = 0; i < edges.length; i++) {
    for (let j = i + 1; j < edges.length; j++) {
      const y = crossingHeight(edges[i], edges[j]);
      if (y !== null) heights.add(y);
    }
  }
  const sorted = [...heights].sort((p, q) => p - q);
  let area = 0;
  for (let i = 0; i + 1 < sorted.length; i++) {
    const gap = sorted[i + 1] - sorted[i];
    if (gap <= EPS) continue;
    const middle = (sorted[i] + sorted[i + 1]) / 2;
    area += commonLength(spans(a, middle), spans(b, middle)) * gap;
  }
  return area;
}

function crossingHeight([p, q]: Line, [r, s]: Line): number | null {
  const [d, e] = [sub(q, p), sub(s, r)];
  const turn = cross(d, e);
  if (Math.abs(turn) < 1e-12) return null;
  const between = sub(r, p);
  const [t, u] = [cross(between, e) / turn, cross(between, d) / turn];
  const inside = (k: number) => k > EPS && k < 1 - EPS;
  return inside(t) && inside(u) ? p[1] + d[1] * t : null;
}

function commonLength(a: readonly [number, number][], b: readonly [number, number][]): number {
  let length = 0;
  for (const [a0, a1] of a) for (const [b0, b1] of b) length += Math.max(0, Math.min(a1, b1) - Math.max(a0, b0));
  return length;
}

/// A wall's face as a line beside its axis, or the axis itself.
export function lineOnFace({ a, b, t = 0 }: FacedWall, face: Face = 'centre'): [Point, Point] {
  const d = unit(sub(b, a));
  if (face === 'centre' || !d) return [a, b];
  const shift = mul(left(d), face === 'left' ? t / 2 : -t / 2);
  return [add(a, shift), add(b, shift)];
}

/// A wall's face as far as its joins made it, from the wall's joined plan outline.
export function faceFromOutline(wall: FacedWall, outline: Polygon | null | undefined, face: Face): [Point, Point] {
  const line = lineOnFace(wall, face);
  const u = unit(sub(wall.b, wall.a));
  if (face === 'centre' || !u || wall.bulge || !outline || outline.length < 3) return line;
  const n = left(u);
  const offset = (face === 'left' ? 1 : -1) * ((wall.t ?? 0) / 2);
  const stations = outline
    .map((corner) => sub(corner, wall.a))
    .filter((corner) => Math.abs(dot(corner, n) - offset) <= 0.5)
    .map((corner) => dot(corner, u));
  const [from, to] = [Math.min(...stations), Math.max(...stations)];
  if (!(to - from > 1)) return line;
  const at = (station: number) => add(wall.a, add(mul(u, station), mul(n, offset)));
  return [at(from), at(to)];
}

/// How large a room is along its own axes, which follow its longest edge.
export function roomSize(ring: readonly unknown[]): RoomSize | null {
  const points = ring.filter((p): p is Point => Array.isArray(p) && p.length === 2 && p.every((each) => Number.isFinite(each)));
  if (points.length < 3) return null;
  let [longest, length]: [Point, number] = [[0, 0], 0];
  points.forEach((p, i) => {
    const q = points[(i + 1) % points.length];
    if (distance(p, q) > length + 1e-9) [longest, length] = [sub(q, p), distance(p, q)];
  });
  if (!length) return null;
  const quarter = Math.PI / 2;
  let angle = Math.atan2(longest[1], longest[0]) % quarter;
  if (angle < 0) angle += quarter;
  if (angle > quarter / 2 + 1e-12) angle -= quarter;
  const box = boxOf(points.map((p) => turned(p, -angle)));
  return { w: box.x1 - box.x0, d: box.y1 - box.y0, angle };
}

