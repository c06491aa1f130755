/// The screed that gives a floor its falls: its top rises from the drains at an even gradient, its underside is
/// flat. Points are close together only where the top bends, along the ridges between drains and near them.

import Constrainautor from '@kninnug/constrainautor';
import Delaunator from 'delaunator';
import {
  boxOf, centroidOf, distance, inPolygon, mix, nearestOn, polygonArea, segmentDistance, type Point, type Polygon,
} from '../../../base/plane';

export type Drain = { kind: 'point'; at: Point } | { kind: 'channel'; a: Point; b: Point };

export interface Falls {
  fall: number; // gradient
  least: number; // mm, thickness at the drains
  limit: number; // mm, the thickness that should not be passed
  grid: number; // mm, the closest spacing of the mesh points
  drains: Drain[];
}

export interface FallsMesh {
  points: Point[];
  tris: number[]; // of the top, three points each
  closed: { points: [x: number, y: number, z: number][]; tris: number[] }; // over the floor's surface
  ridges: [Point, Point][];
  stats: { atDrain: number; thickest: number; area: number; volume: number };
}

/// Corners closer than this are one.
export const SAME = 0.5; // mm
/// How far the mesh may lie off the true surface where it is not at its closest spacing.
const TRUE = 0.25; // mm

export const drainDistance = (drain: Drain, p: Point): number =>
  drain.kind === 'point' ? distance(p, drain.at) : segmentDistance(p, drain.a, drain.b);

export function nearestDrain(drains: readonly Drain[], p: Point): { drain: number; far: number } {
  let [drain, far] = [0, Infinity];
  drains.forEach((each, i) => {
    const own = drainDistance(each, p);
    if (own < far) [drain, far] = [i, own];
  });
  return { drain, far };
}

export const onFloor = (p: Point, outline: Polygon, openings: readonly Polygon[]): boolean =>
  (inPolygon(outline, p) || edgeDistance(p, outline) < 0.001) && !openings.some((hole) => inPolygon(hole, p) && edgeDistance(p, hole) > 0.001);

const edgeDistance = (p: Point, ring: Polygon): number => Math.min(...ring.map((a, i) => segmentDistance(p, a, ring[(i + 1) % ring.length])));

/// A ring without repeated corners and without those that its neighbours' line passes.
export function corners(ring: Polygon): Point[] {
  const kept = ring.filter((p, i) => distance(p, ring[(i + 1) % ring.length]) > SAME);
  for (let i = 0; i < kept.length && kept.length > 3; ) {
    const [a, b] = [kept.at(i - 1)!, kept[(i + 1) % kept.length]];
    if (segmentDistance(kept[i], a, b) < 0.01) {
      kept.splice(i, 1);
      i = 0;
    } else i++;
  }
  return kept;
}

export function fallsMesh(outline: Polygon, openings: readonly Polygon[], falls: Pick<Falls, 'fall' | 'least' | 'grid' | 'drains'>): FallsMesh {
  const { fall, least, drains, grid } = falls;
  const rings = [outline, ...openings].map(corners).filter((ring) => ring.length >= 3);
  const height = (p: Point) => least + fall * nearestDrain(drains, p).far;
  const floor = (p: Point) => onFloor(p, rings[0], rings.slice(1));

  const mesh = new PointSet(grid);
  const edges: [number, number][] = [];
  for (const ring of rings) {
    const border = ring.flatMap((a, i) => divide(a, ring[(i + 1) % ring.length], height, grid));
    const ids = border.map((p) => mesh.add(p));
    ids.forEach((id, i) => edges.push([id, ids[(i + 1) % ids.length]]));
  }
  const inside = (p: Point) => inPolygon(rings[0], p) && !rings.slice(1).some((hole) => inPolygon(hole, p));
  const seeds = drains.flatMap((drain) => (drain.kind === 'point' ? [drain.at] : divide(drain.a, drain.b, height, grid).concat([drain.b])));
  const field = gridPoints(rings[0], height, grid).filter(inside);
  const far = farthest([...field, ...rings[0]], drains, floor);
  for (const p of [...seeds, ...(far ? [far.p] : []), ...field]) {
    if (inside(p) && rings.every((ring) => edgeDistance(p, ring) > Math.min(grid / 3, 20))) mesh.addApart(p);
  }

  const { points } = mesh;
  const tris = triangles(points, edges, inside);
  const z = points.map(height);
  return { points, tris, closed: closedSolid(points, tris, z), ridges: ridgesOf(points, tris, drains), stats: measure(points, tris, z, least) };
}

/// Points without two closer than a part of the spacing.
class PointSet {
  readonly points: Point[] = [];
  private readonly cells = new Map<string, number[]>();
  private readonly apart: number;

  constructor(grid: number) {
    this.apart = grid / 3;
  }

  add(p: Point): number {
    const key = this.key(p);
    this.cells.set(key, [...(this.cells.get(key) ?? []), this.points.length]);
    return this.points.push(p) - 1;
  }

  addApart(p: Point): void {
    const { apart } = this;
    for (const dx of [-apart, 0, apart]) {
      for (const dy of [-apart, 0, apart]) {
        if (this.cells.get(this.key([p[0] + dx, p[1] + dy]))?.some((id) => distance(this.points[id], p) < apart)) return;
      }
    }
    this.add(p);
  }

  private key([x, y]: Point): string {
    return `${Math.floor(x / this.apart)},${Math.floor(y / this.apart)}`;
  }
}

/// The points from a up to b, without b, close enough that the surface along them is true.
function divide(a: Point, b: Point, height: (p: Point) => number, grid: number): Point[] {
  const long = distance(a, b);
  const [za, zb] = [height(a), height(b)];
  const off = [0.25, 0.5, 0.75].some((t) => Math.abs(height(mix(a, b, t)) - za - (zb - za) * t) > TRUE);
  if (long <= grid || (!off && long <= 16 * grid)) return [a];
  const middle = mix(a, b, 0.5);
  return [...divide(a, middle, height, grid), ...divide(middle, b, height, grid)];
}

/// The corners of squares that are halved until the surface over them is true or they are as small as may be.
function gridPoints(outline: Polygon, height: (p: Point) => number, grid: number): Point[] {
  const { x0, y0, x1, y1 } = boxOf(outline);
  const levels = 4;
  const size = grid * 2 ** levels;
  const found = new Map<string, Point>();
  const keep = (p: Point) => found.set(`${Math.round((p[0] - x0) / grid)},${Math.round((p[1] - y0) / grid)}`, p);
  const square = (x: number, y: number, side: number): void => {
    const ring: Point[] = [[x, y], [x + side, y], [x + side, y + side], [x, y + side]];
    const z = ring.map(height);
    const bent =
      Math.abs(height([x + side / 2, y + side / 2]) - (z[0] + z[1] + z[2] + z[3]) / 4) > TRUE ||
      ring.some((p, i) => Math.abs(height(mix(p, ring[(i + 1) % 4], 0.5)) - (z[i] + z[(i + 1) % 4]) / 2) > TRUE);
    if (bent && side > grid * 1.5) {
      const half = side / 2;
      for (const dx of [0, half]) for (const dy of [0, half]) square(x + dx, y + dy, half);
    } else ring.forEach(keep);
  };
  for (let x = x0; x < x1; x += size) for (let y = y0; y < y1; y += size) square(x, y, size);
  return [...found.values()];
}

/// Triangles over the floor, with its edges among them.
function triangles(points: readonly Point[], edges: [number, number][], inside: (p: Point) => boolean): number[] {
  const mesh = new Delaunator(Float64Array.from(points.flat()));
  new Constrainautor(mesh, edges);
  const found: number[] = [];
  for (let i = 0; i < mesh.triangles.length; i += 3) {
    const corner = [0, 1, 2].map((k) => mesh.triangles[i + k]);
    const ring = corner.map((id) => points[id]);
    const area = polygonArea(ring);
    if (Math.abs(area) < 1e-6 || !inside(centroidOf(ring))) continue;
    found.push(...(area > 0 ? corner : [corner[0], corner[2], corner[1]]));
  }
  return found;
}

/// The sloped top over a flat underside, with sides where a triangle has no neighbour: round the floor and round
/// its openings.
function closedSolid(points: readonly Point[], tris: readonly number[], z: readonly number[]): FallsMesh['closed'] {
  const n = points.length;
  const solid: FallsMesh['closed'] = {
    points: [...points.map(([x, y], i): [number, number, number] => [x, y, z[i]]), ...points.map(([x, y]): [number, number, number] => [x, y, 0])],
    tris: [...tris],
  };
  const open = new Map<string, [number, number]>();
  for (let i = 0; i < tris.length; i += 3) {
    const [a, b, c] = [tris[i], tris[i + 1], tris[i + 2]];
    solid.tris.push(n + a, n + c, n + b);
    for (const [p, q] of [[a, b], [b, c], [c, a]]) {
      if (!open.delete(`${q},${p}`)) open.set(`${p},${q}`, [p, q]);
    }
  }
  for (const [p, q] of open.values()) solid.tris.push(p, n + p, n + q, p, n + q, q);
  return solid;
}

function measure(points: readonly Point[], tris: readonly number[], z: readonly number[], least: number): FallsMesh['stats'] {
  let [area, volume, thickest] = [0, 0, least];
  for (let i = 0; i < tris.length; i += 3) {
    const corner = [tris[i], tris[i + 1], tris[i + 2]];
    const own = polygonArea(corner.map((id) => points[id]));
    area += own;
    volume += (own * (z[corner[0]] + z[corner[1]] + z[corner[2]])) / 3;
    thickest = Math.max(thickest, ...corner.map((id) => z[id]));
  }
  return { atDrain: least, thickest, area, volume };
}

/// The point of the floor that is farthest from every drain. Several climbs start from the farthest mesh points.
export function farthest(points: readonly Point[], drains: readonly Drain[], floor: (p: Point) => boolean): { p: Point; far: number } | null {
  const far = (p: Point) => nearestDrain(drains, p).far;
  const starts = points.map((p) => ({ p, far: far(p) })).sort((a, b) => b.far - a.far).slice(0, 12);
  let best: { p: Point; far: number } | null = null;
  for (const start of starts) {
    let at = start;
    for (let step = 500, round = 0; step > 0.005 && round < 400; round++) {
      let next: typeof at | null = null;
      for (let i = 0; i < 16 && !next; i++) {
        const p: Point = [at.p[0] + step * Math.cos((i * Math.PI) / 8), at.p[1] + step * Math.sin((i * Math.PI) / 8)];
        const value = far(p);
        if (value > at.far + 1e-9 && floor(p)) next = { p, far: value };
      }
      if (next) at = next;
      else step /= 2;
    }
    if (!best || at.far > best.far) best = at;
  }
  return best;
}

/// The lines on which two drains are equally far.
export function ridgesOf(points: readonly Point[], tris: readonly number[], drains: readonly Drain[]): [Point, Point][] {
  if (drains.length < 2) return [];
  const owner = points.map((p) => nearestDrain(drains, p).drain);
  const known = new Map<string, Point>();
  const between = (i: number, j: number): Point => {
    const [low, high] = i < j ? [i, j] : [j, i];
    const key = `${low},${high}`;
    let found = known.get(key);
    if (!found) {
      let [a, b] = [points[low], points[high]];
      for (let step = 0; step < 40; step++) {
        const middle = mix(a, b, 0.5);
        if (drainDistance(drains[owner[low]], middle) <= drainDistance(drains[owner[high]], middle)) a = middle;
        else b = middle;
      }
      known.set(key, (found = a));
    }
    return found;
  };
  const pieces: [Point, Point][] = [];
  for (let i = 0; i < tris.length; i += 3) {
    const corner = [tris[i], tris[i + 1], tris[i + 2]];
    const met = [0, 1, 2].flatMap((k) => (owner[corner[k]] !== owner[corner[(k + 1) % 3]] ? [between(corner[k], corner[(k + 1) % 3])] : []));
    if (met.length === 2) pieces.push([met[0], met[1]]);
    if (met.length === 3) for (const p of met) pieces.push([p, centroidOf(met)]);
  }
  return joinStraight(pieces.filter(([a, b]) => distance(a, b) > 0.01));
}

/// Joins pieces that go on in one direction. A piece ends where others branch off.
export function joinStraight(pieces: readonly (readonly [Point, Point])[]): [Point, Point][] {
  const key = ([x, y]: Point) => `${Math.round(x / 0.05)},${Math.round(y / 0.05)}`;
  const at = new Map<string, number[]>();
  pieces.forEach((piece, i) => {
    for (const end of piece) at.set(key(end), [...(at.get(key(end)) ?? []), i]);
  });
  const used = new Set<number>();
  const walk = (from: Point, to: Point): Point => {
    const passed: Point[] = [];
    for (let end = to; ; ) {
      const here = at.get(key(end)) ?? [];
      const next = here.length === 2 ? here.find((i) => !used.has(i)) : undefined;
      if (next === undefined) return end;
      const far = key(pieces[next][0]) === key(end) ? pieces[next][1] : pieces[next][0];
      passed.push(end);
      if (passed.some((p) => distance(p, mix(from, far, nearestOn(p, from, far))) > 0.6)) return end;
      used.add(next);
      end = far;
    }
  };
  return pieces.flatMap(([a, b], i): [Point, Point][] => {
    if (used.has(i)) return [];
    used.add(i);
    const end = walk(a, b);
    return [[walk(end, a), end]];
  });
}

