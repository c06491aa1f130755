/// The cut of triangle meshes by a level plane, and the small plan functions that go with it. Lengths are
/// millimetres in the plan of a storey. A segment list is flat, four numbers a segment; a loop is flat too,
/// and its last point repeats the first.

import { inPolygon, type Box, type Point, type Polygon } from '../../../base/plane';
import { invert, mul, type Matrix } from '../../ifc/geometry/math';

/// Adds the segment in which the triangle a, b, c crosses the height h. Both triangles at an edge get the very
/// same crossing point, so that their segments meet end to end.
export function triCut(X: ArrayLike<number>, Y: ArrayLike<number>, Z: ArrayLike<number>, a: number, b: number, c: number, h: number, out: number[]): void {
  const above = (Z[a] > h ? 1 : 0) + (Z[b] > h ? 1 : 0) + (Z[c] > h ? 1 : 0);
  if (above === 0 || above === 3) return;
  const at = out.length;
  crossing(X, Y, Z, a, b, h, out);
  crossing(X, Y, Z, b, c, h, out);
  crossing(X, Y, Z, c, a, h, out);
  if (out.length !== at + 4 || (out[at] === out[at + 2] && out[at + 1] === out[at + 3])) out.length = at;
}

function crossing(X: ArrayLike<number>, Y: ArrayLike<number>, Z: ArrayLike<number>, p: number, q: number, h: number, out: number[]): void {
  if (Z[p] > h === Z[q] > h) return;
  // an end that lies in the plane is the crossing itself; a formula would miss it by its rounding
  if (Z[p] === h) return void out.push(X[p], Y[p]);
  if (Z[q] === h) return void out.push(X[q], Y[q]);
  const first = X[p] - X[q] || Y[p] - Y[q] || Z[p] - Z[q];
  const [from, to] = first <= 0 ? [p, q] : [q, p];
  const t = (h - Z[from]) / (Z[to] - Z[from]);
  out.push(X[from] + (X[to] - X[from]) * t, Y[from] + (Y[to] - Y[from]) * t);
}

/// Chains segments into closed loops; what does not close is dropped. Ends within a hundredth of a
/// millimetre are one.
export function chainLoops(segments: ArrayLike<number>): number[][] {
  const count = segments.length >> 2;
  const endsAt = new Map<string, number[]>();
  const keys: string[] = [];
  for (let end = 0; end < count * 2; end++) {
    const key = `${Math.round(segments[end * 2] * 100)},${Math.round(segments[end * 2 + 1] * 100)}`;
    keys.push(key);
    const there = endsAt.get(key);
    if (there) there.push(end);
    else endsAt.set(key, [end]);
  }
  const used = new Uint8Array(count);
  const loops: number[][] = [];
  for (let start = 0; start < count; start++) {
    if (used[start]) continue;
    const loop = [segments[start * 4], segments[start * 4 + 1]];
    let end = start * 2 + 1;
    for (let steps = 0; steps < count + 2; steps++) {
      used[end >> 1] = 1;
      loop.push(segments[end * 2], segments[end * 2 + 1]);
      if (keys[end] === keys[start * 2]) break;
      const next = endsAt.get(keys[end])!.find((each) => !used[each >> 1]);
      if (next === undefined) break;
      end = next ^ 1;
    }
    if (loop.length >= 8 && keys[end] === keys[start * 2]) loops.push(loop);
  }
  return loops;
}

/// The part of a polygon with x ≤ k (side -1) or x ≥ k (side 1).
export const clipX = (polygon: Polygon, k: number, side: 1 | -1): Point[] => clipAxis(polygon, 0, k, side);
export const clipY = (polygon: Polygon, k: number, side: 1 | -1): Point[] => clipAxis(polygon, 1, k, side);

function clipAxis(polygon: Polygon, axis: 0 | 1, k: number, side: 1 | -1): Point[] {
  const inside = (p: Point) => (p[axis] - k) * side >= -1e-9;
  return polygon.flatMap((p, i) => {
    const q = polygon[(i + 1) % polygon.length];
    const kept = inside(p) ? [p] : [];
    if (inside(p) === inside(q)) return kept;
    const t = (k - p[axis]) / (q[axis] - p[axis]);
    const other = p[1 - axis] + (q[1 - axis] - p[1 - axis]) * t;
    return [...kept, (axis ? [other, k] : [k, other]) as Point];
  });
}

type Bounded = Box | readonly (Point | readonly Point[])[] | null | undefined;

/// The box round boxes, points and lists of points; null when there is nothing in them.
export function planBounds(...lists: Bounded[]): Box | null {
  const box: Box = { x0: Infinity, y0: Infinity, x1: -Infinity, y1: -Infinity };
  const add = (x: number, y: number) => {
    box.x0 = Math.min(box.x0, x);
    box.y0 = Math.min(box.y0, y);
    box.x1 = Math.max(box.x1, x);
    box.y1 = Math.max(box.y1, y);
  };
  const isPoint = (item: Point | readonly Point[]): item is Point => typeof item[0] === 'number';
  for (const list of lists) {
    if (!list) continue;
    if ('x0' in list) {
      if (!Number.isFinite(list.x0)) continue;
      add(list.x0, list.y0);
      add(list.x1, list.y1);
    } else for (const item of list) for (const [x, y] of isPoint(item) ? [item] : item) add(x, y);
  }
  return box.x0 === Infinity ? null : box;
}

export const inPoly = (x: number, y: number, polygon: Polygon): boolean => inPolygon(polygon, [x, y]);

/// Takes viewer coordinates (metres, Y up) into the plan of a storey: `conversion` leads from the viewer to
/// the model in millimetres, `storey` is the storey's place there.
export function viewerToPlan(conversion: Matrix, storey: Matrix): number[] {
  const inverse = invert(storey);
  return inverse ? mul(inverse, conversion) : [...conversion];
}
