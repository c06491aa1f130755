/// Recognises a triangle mesh that is a straight prism, so that it can be written as the extrusion of a profile
/// instead of a mesh: smaller, and with parameters that can be changed.

import { polygonArea, type Point } from './plane';

export type Point3 = [number, number, number];

export interface Prism {
  outer: Point[]; // anticlockwise, in the plane of the profile
  holes: Point[][]; // clockwise
  origin: Point3;
  n: Point3; // extrusion direction, normal to the plane
  x: Point3; // the plane's first axis
  depth: number;
}

/// Closed loops from directed edges, or null when they form none or touch one another.
export function loops(edges: Iterable<readonly [from: number, to: number]>): number[][] | null {
  const next = new Map<number, number>();
  for (const [from, to] of edges) {
    if (next.has(from)) return null;
    next.set(from, to);
  }
  const seen = new Set<number>();
  const found: number[][] = [];
  for (const start of next.keys()) {
    if (seen.has(start)) continue;
    const loop: number[] = [];
    let at: number | undefined = start;
    do {
      if (at === undefined || seen.has(at)) return null;
      seen.add(at);
      loop.push(at);
      at = next.get(at);
    } while (at !== start);
    found.push(loop);
  }
  return found;
}

/// A closed outline without the points that lie on a straight run.
export function simplify(points: readonly Point[], tolerance: number): Point[] {
  const left = [...points];
  for (let removed = true; removed && left.length > 3; ) {
    removed = false;
    for (let at = 0; at < left.length && left.length > 3; ) {
      const a = left[(at + left.length - 1) % left.length];
      const b = left[at];
      const c = left[(at + 1) % left.length];
      const cross = (b[0] - a[0]) * (c[1] - b[1]) - (b[1] - a[1]) * (c[0] - b[0]);
      if (Math.abs(cross) <= tolerance * Math.max(1, Math.hypot(c[0] - a[0], c[1] - a[1]))) {
        left.splice(at, 1);
        removed = true;
      } else at++;
    }
  }
  return left;
}

/// The volume of a closed mesh; positive when its triangles turn anticlockwise as seen from outside.
export function meshVolume(positions: ArrayLike<number>, indices: ArrayLike<number>): number {
  let six = 0;
  for (let i = 0; i < indices.length; i += 3) {
    const [a, b, c] = [indices[i] * 3, indices[i + 1] * 3, indices[i + 2] * 3];
    six +=
      positions[a] * (positions[b + 1] * positions[c + 2] - positions[b + 2] * positions[c + 1]) +
      positions[a + 1] * (positions[b + 2] * positions[c] - positions[b] * positions[c + 2]) +
      positions[a + 2] * (positions[b] * positions[c + 1] - positions[b + 1] * positions[c]);
  }
  return six / 6;
}

const SIZE = 10_000; // the mesh is judged at this size, whatever its unit: as if millimetres of a room
const NEAR = 0.01; // at that size: what is closer is the same
const STRAIGHT = 1e-4; // sine below which a side face stands upright
const SAME_VOLUME = 1e-4; // share

export function meshToPrism(positions: ArrayLike<number>, indices: ArrayLike<number>): Prism | null {
  const mesh = weld(positions, indices);
  if (!mesh) return null;
  const { points, triangles, scale, from } = mesh;
  const normals = triangles.map(([a, b, c]) => cross(sub(points[b], points[a]), sub(points[c], points[a])));
  const volume = triangles.reduce((sum, [a, b, c]) => sum + dot(points[a], cross(points[b], points[c])), 0) / 6;
  if (!(volume > NEAR)) return null;
  const tried: Point3[] = [];
  let best: (Prism & { rank: number }) | null = null;
  for (const normal of normals) {
    const n = unit(normal);
    if (tried.some((other) => Math.abs(dot(other, n)) > 1 - STRAIGHT)) continue;
    tried.push(n);
    // more than this many directions of side faces and caps only a round shape has, and its caps come early
    if (tried.length > 200) break;
    const found = prismAlong(upright(n), points, triangles, normals, volume);
    // a box is a prism along each of its edges: the profile with the most corners counts, then the upright one
    if (!found) continue;
    const rank = found.outer.length + found.holes.length * 100 + Math.abs(found.n[2]) / 2;
    if (!best || rank > best.rank) best = { ...found, rank };
  }
  if (!best) return null;
  const { rank: _, ...prism } = best;
  const back = (value: number) => value / scale;
  const flat = (loop: Point[]) => loop.map(([x, y]): Point => [back(x), back(y)]);
  return { ...prism, outer: flat(prism.outer), holes: prism.holes.map(flat), origin: prism.origin.map((value, axis) => back(value) + from[axis]) as Point3, depth: back(prism.depth) };
}

interface Welded {
  points: Point3[];
  triangles: [number, number, number][];
  scale: number;
  from: Point3;
}

/// The mesh at the size it is judged at, with one vertex for each place. Null unless it is closed.
function weld(positions: ArrayLike<number>, indices: ArrayLike<number>): Welded | null {
  const min: Point3 = [Infinity, Infinity, Infinity];
  const max: Point3 = [-Infinity, -Infinity, -Infinity];
  for (let i = 0; i < positions.length; i++) {
    min[i % 3] = Math.min(min[i % 3], positions[i]);
    max[i % 3] = Math.max(max[i % 3], positions[i]);
  }
  const scale = SIZE / Math.hypot(...sub(max, min));
  if (!Number.isFinite(scale) || indices.length < 12) return null;
  const points: Point3[] = [];
  const at = new Map<string, number>();
  const place = (index: number) => {
    const point = [0, 1, 2].map((axis) => (positions[index * 3 + axis] - min[axis]) * scale) as Point3;
    const key = point.map((value) => Math.round(value / NEAR)).join();
    let known = at.get(key);
    if (known === undefined) {
      at.set(key, (known = points.length));
      points.push(point);
    }
    return known;
  };
  const triangles: Welded['triangles'] = [];
  const edges = new Set<string>();
  for (let i = 0; i < indices.length; i += 3) {
    const [a, b, c] = [place(indices[i]), place(indices[i + 1]), place(indices[i + 2])];
    if (a === b || b === c || c === a) continue; // without an area
    for (const edge of [`${a},${b}`, `${b},${c}`, `${c},${a}`]) {
      if (edges.has(edge)) return null;
      edges.add(edge);
    }
    triangles.push([a, b, c]);
  }
  for (const edge of edges) if (!edges.has(edge.split(',').reverse().join())) return null;
  return triangles.length ? { points, triangles, scale, from: min } : null;
}

function prismAlong(n: Point3, points: readonly Point3[], triangles: Welded['triangles'], normals: readonly Point3[], volume: number): Prism | null {
  let [low, high] = [Infinity, -Infinity];
  for (const point of points) {
    low = Math.min(low, dot(point, n));
    high = Math.max(high, dot(point, n));
  }
  const depth = high - low;
  const cap: [number, number][] = [];
  for (const [at, corners] of triangles.entries()) {
    const size = Math.hypot(...normals[at]);
    const along = dot(normals[at], n) / (size || 1);
    if (Math.abs(along) < STRAIGHT || size < NEAR) continue;
    const height = along > 0 ? high : low;
    if (corners.some((corner) => Math.abs(dot(points[corner], n) - height) > NEAR)) return null;
    const [a, b, c] = corners;
    if (along > 0) cap.push([a, b], [b, c], [c, a]);
  }
  const inner = new Set(cap.map(([a, b]) => `${b},${a}`));
  const rim = loops(cap.filter(([a, b]) => !inner.has(`${a},${b}`)));
  if (!rim?.length) return null;
  const first = points[rim[0][0]];
  const x = unit(sub(points[rim[0][1]], first));
  const y = cross(n, x);
  const flat = rim.map((loop) => simplify(loop.map((corner): Point => [dot(sub(points[corner], first), x), dot(sub(points[corner], first), y)]), NEAR));
  const areas = flat.map(polygonArea);
  const outers = flat.filter((_, at) => areas[at] > 0);
  const total = areas.reduce((sum, each) => sum + each, 0);
  if (outers.length !== 1 || Math.abs(total * depth - volume) > volume * SAME_VOLUME) return null;
  const down = n.map((each) => -each * depth) as Point3;
  return { outer: outers[0], holes: flat.filter((_, at) => areas[at] < 0), origin: add(first, down), n, x, depth };
}

/// Of two opposite directions the one that points up, or ahead.
function upright(n: Point3): Point3 {
  const lead = Math.abs(n[2]) > STRAIGHT ? n[2] : Math.abs(n[1]) > STRAIGHT ? n[1] : n[0];
  return (lead < 0 ? n.map((value) => -value) : n).map((value) => Number(value.toFixed(12)) || 0) as Point3;
}

const add = (a: Point3, b: Point3): Point3 => [a[0] + b[0], a[1] + b[1], a[2] + b[2]];
const sub = (a: Point3, b: Point3): Point3 => [a[0] - b[0], a[1] - b[1], a[2] - b[2]];
const dot = (a: Point3, b: Point3) => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
const cross = (a: Point3, b: Point3): Point3 => [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]];
const unit = (a: Point3): Point3 => {
  const length = Math.hypot(...a) || 1;
  return [a[0] / length, a[1] / length, a[2] / length];
};
