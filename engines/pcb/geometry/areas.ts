/// Areas made from overlapping polygons: their union, what is left after cutting others out, and the same grown
/// or shrunk. All edges are laid on a fine lattice and cut where they meet; an edge stays when the area lies on
/// one side of it only. Being on the lattice makes the sums below exact, so edges never cross unnoticed.

import { Grid } from './grid';
import { anticlockwise, areaOf, boxOf, clockwise, cross, distance, edgesOf, inPolygon, segmentDistance, sub, type Point, type Polygon } from './plane';

/// One connected piece. Holes and outline may touch in single points.
export interface Area {
  outer: Point[]; // counter-clockwise
  holes: Point[][]; // clockwise
}

export function union(polygons: readonly Polygon[]): Area[] {
  return combine(polygons.map(anticlockwise), [], (first) => first > 0);
}

/// What is left outside the loops, which may overlap and run counter-clockwise round what they cut out.
export function subtract(areas: readonly Area[], loops: readonly Polygon[]): Area[] {
  return combine(areas.flatMap(loopsOf), loops, (first, second) => first > 0 && second <= 0);
}

export function intersect(areas: readonly Area[], others: readonly Area[]): Area[] {
  return combine(areas.flatMap(loopsOf), others.flatMap(loopsOf), (first, second) => first > 0 && second > 0);
}

/// Moves the rim outwards by a distance, or inwards when it is negative. Corners become round, with their points
/// on the true arc; with `around`, the arcs hold the true ones.
export function grow(areas: readonly Area[], by: number, around = false): Area[] {
  if (!by) return [...areas];
  return combine(areas.flatMap(loopsOf).map((loop) => shifted(loop, by, around)), [], (first) => first > 0);
}

export const loopsOf = ({ outer, holes }: Area): Point[][] => [outer, ...holes];
export const sizeOf = (area: Area): number => loopsOf(area).reduce((sum, loop) => sum + areaOf(loop), 0);
export const inArea = ({ outer, holes }: Area, p: Point): boolean => inPolygon(outer, p) && !holes.some((hole) => inPolygon(hole, p));

/// The distance from a point to an area; 0 inside.
export function toArea(area: Area, p: Point): number {
  if (inArea(area, p)) return 0;
  return Math.min(...loopsOf(area).flatMap((loop) => edgesOf(loop).map(([a, b]) => segmentDistance(p, a, b))));
}

const ARC = Math.PI / 6;

/// A loop with every edge moved to its right. It may cross itself; the functions above drop what lies wrongly round.
export function shifted(loop: Polygon, by: number, around = false): Point[] {
  const out: Point[] = [];
  const corners = loop.filter((p, i) => distance(p, loop[(i + 1) % loop.length]) > 1e-9);
  corners.forEach((p, i) => {
    const [before, after] = [sub(p, corners[(i + corners.length - 1) % corners.length]), sub(corners[(i + 1) % corners.length], p)];
    const [from, to] = [before, after].map(([x, y]) => Math.atan2(-x, y)); // the directions to the right
    let sweep = (to - from) % (2 * Math.PI);
    if (sweep > Math.PI) sweep -= 2 * Math.PI;
    if (sweep < -Math.PI) sweep += 2 * Math.PI;
    const at = (angle: number, r: number): Point => [p[0] + r * Math.cos(angle), p[1] + r * Math.sin(angle)];
    if (sweep * by > 0 && Math.abs(sweep) <= ARC) {
      out.push(at(from + sweep / 2, by / Math.cos(sweep / 2))); // a corner of an arc stays one
      return;
    }
    out.push(at(from, by));
    if (sweep * by > 0) {
      const steps = Math.ceil(Math.abs(sweep) / ARC);
      const step = sweep / steps;
      if (around) for (let k = 0; k < steps; k++) out.push(at(from + (k + 0.5) * step, by / Math.cos(step / 2)));
      else for (let k = 1; k < steps; k++) out.push(at(from + k * step, by));
    } else if (sweep) out.push([...p]);
    out.push(at(to, by));
  });
  return out;
}

/// The area where `keep` holds, given how often the loops of each group run round a place counter-clockwise.
function combine(first: readonly Polygon[], second: readonly Polygon[], keep: (first: number, second: number) => boolean): Area[] {
  const box = boxOf([...first, ...second].flat());
  if (!(box[2] > box[0] && box[3] > box[1])) return [];
  const unit = Math.max(1e-5, Math.max(box[2] - box[0], box[3] - box[1]) / 2 ** 25);
  const [ox, oy] = [Math.floor(box[0] / unit), Math.floor(box[1] / unit)];
  const net = new Net();
  for (const loop of first) net.addLoop(loop.map(([x, y]) => [Math.round(x / unit) - ox, Math.round(y / unit) - oy]), 1, 0);
  for (const loop of second) net.addLoop(loop.map(([x, y]) => [Math.round(x / unit) - ox, Math.round(y / unit) - oy]), 0, 1);
  net.split();
  const loops = trace(net, rim(net, keep)).map((loop) => loop.map(([x, y]): Point => [(x + ox) * unit, (y + oy) * unit]));
  return nested(loops);
}

/// Lattice points and the edges between them. An edge has, for each group, how many more loops run round the
/// place to its left than round the one to its right.
class Net {
  readonly points: Point[] = [];
  from: number[] = [];
  to: number[] = [];
  first: number[] = [];
  second: number[] = [];
  private fresh: boolean[] = []; // not yet compared with the others
  private readonly known = new Map<number, number>();

  point(x: number, y: number): number {
    const key = (x + 1) * 2 ** 26 + y + 1;
    const found = this.known.get(key);
    if (found !== undefined) return found;
    this.known.set(key, this.points.length);
    return this.points.push([x, y]) - 1;
  }

  addLoop(loop: Polygon, first: number, second: number): void {
    const corners = loop.map(([x, y]) => this.point(x, y));
    corners.forEach((corner, i) => this.addEdge(corner, corners[(i + 1) % corners.length], first, second, true));
  }

  private addEdge(from: number, to: number, first: number, second: number, fresh: boolean): void {
    if (from === to) return;
    this.from.push(from);
    this.to.push(to);
    this.first.push(first);
    this.second.push(second);
    this.fresh.push(fresh);
  }

  /// Cuts edges where they cross or touch. A cut lies on the lattice, so its edge bends a little and may meet
  /// another one: the bent ones are compared again.
  split(): void {
    for (let round = 0; round < 20; round++) {
      this.merge();
      if (!this.fresh.includes(true)) break;
      const cuts = this.cuts();
      const { from, to, first, second } = this;
      this.clear();
      for (let e = 0; e < from.length; e++) {
        const at = cuts.get(e);
        const corners = at ? [from[e], ...this.inOrder(from[e], to[e], at), to[e]] : [from[e], to[e]];
        for (let i = 1; i < corners.length; i++) this.addEdge(corners[i - 1], corners[i], first[e], second[e], corners.length > 2);
      }
    }
  }

  private clear(): void {
    [this.from, this.to, this.first, this.second, this.fresh] = [[], [], [], [], []];
  }

  private inOrder(from: number, to: number, corners: number[]): number[] {
    const [a, b] = [this.points[from], this.points[to]];
    const far = (v: number) => (this.points[v][0] - a[0]) * (b[0] - a[0]) + (this.points[v][1] - a[1]) * (b[1] - a[1]);
    return [...new Set(corners)].sort((v, w) => far(v) - far(w));
  }

  private cuts(): Map<number, number[]> {
    const { points, from, to } = this;
    const boxes = from.map((a, e) => {
      const [p, q] = [points[a], points[to[e]]];
      return [Math.min(p[0], q[0]) - 1, Math.min(p[1], q[1]) - 1, Math.max(p[0], q[0]) + 1, Math.max(p[1], q[1]) + 1] as const;
    });
    const mean = boxes.reduce((sum, [x0, y0, x1, y1]) => sum + Math.max(x1 - x0, y1 - y0), 0) / boxes.length;
    const grid = Grid.of(boxes.map((box) => [...box]), Math.max(mean, 4));
    const cuts = new Map<number, number[]>();
    const cut = (e: number, v: number) => {
      const list = cuts.get(e);
      if (list) list.push(v);
      else cuts.set(e, [v]);
    };
    /// Cuts an edge at a corner that lies less than a lattice step from it.
    const touch = (v: number, e: number): boolean => {
      const [a, b] = [from[e], to[e]];
      if (v === a || v === b) return false;
      const [p, d] = [sub(points[v], points[a]), sub(points[b], points[a])];
      const [square, far] = [d[0] * d[0] + d[1] * d[1], p[0] * d[0] + p[1] * d[1]];
      if (far <= 0 || far >= square || cross(d, p) ** 2 > 0.5 * square) return false;
      cut(e, v);
      return true;
    };
    for (let e = 0; e < from.length; e++) {
      if (!this.fresh[e]) continue;
      grid.near(grid.boxes[e], (f) => {
        if (f === e || (this.fresh[f] && f < e)) return; // a pair of fresh ones is met once
        const [a, b, c, d] = [from[e], to[e], from[f], to[f]];
        const touching = [touch(c, e), touch(d, e), touch(a, f), touch(b, f)].includes(true);
        if (touching || a === c || a === d || b === c || b === d) return;
        const [p, q, r] = [sub(points[b], points[a]), sub(points[d], points[c]), sub(points[c], points[a])];
        const turn = cross(p, q);
        const [t, s] = [cross(r, q) / turn, cross(r, p) / turn];
        if (!turn || t <= 0 || t >= 1 || s <= 0 || s >= 1) return;
        const v = this.point(Math.round(points[a][0] + p[0] * t), Math.round(points[a][1] + p[1] * t));
        if (v !== a && v !== b) cut(e, v);
        if (v !== c && v !== d) cut(f, v);
      });
    }
    return cuts;
  }

  /// Makes edges between the same two points one. Those without effect go once all cuts are made.
  private merge(): void {
    const { from, to, first, second, fresh } = this;
    const pending = fresh.includes(true);
    this.clear();
    const at = new Map<number, number>();
    for (let e = 0; e < from.length; e++) {
      const [a, b, sense] = from[e] < to[e] ? [from[e], to[e], 1] : [to[e], from[e], -1];
      const key = a * 2 ** 26 + b;
      const known = at.get(key);
      if (known === undefined) {
        at.set(key, this.from.length);
        this.addEdge(a, b, first[e] * sense, second[e] * sense, fresh[e]);
      } else {
        this.first[known] += first[e] * sense;
        this.second[known] += second[e] * sense;
        this.fresh[known] ||= fresh[e];
      }
    }
    if (pending) return;
    const all = { from: this.from, to: this.to, first: this.first, second: this.second };
    this.clear();
    all.from.forEach((a, e) => {
      if (all.first[e] || all.second[e]) this.addEdge(a, all.to[e], all.first[e], all.second[e], false);
    });
  }
}

/// The edges with the area on one side only, each with the area to its left.
function rim(net: Net, keep: (first: number, second: number) => boolean): [from: number, to: number][] {
  const { points, from, to, first, second } = net;
  const [below, beside] = [new Strips(net, 0), new Strips(net, 1)];
  const kept: [number, number][] = [];
  for (let e = 0; e < from.length; e++) {
    const [a, b] = [points[from[e]], points[to[e]]];
    const steep = Math.abs(b[1] - a[1]) > Math.abs(b[0] - a[0]);
    // what runs round the place just below the edge, or just to the left of a steep one, and what on the other side
    const [u, v] = (steep ? beside : below).around((a[0] + b[0]) / 2, (a[1] + b[1]) / 2, e);
    const sense = steep ? Math.sign(a[1] - b[1]) : Math.sign(b[0] - a[0]);
    const [near, far] = [keep(u, v), keep(u + sense * first[e], v + sense * second[e])];
    if (near !== far) kept.push(far === sense > 0 ? [from[e], to[e]] : [to[e], from[e]]);
  }
  return kept;
}

/// Edges by strips along an axis, to count what lies between a place and the far end of the other axis.
class Strips {
  private readonly strips: number[][];
  private readonly width: number;
  private readonly ends: Float64Array; // of each edge: along the axis and across it, from and to

  constructor(
    private readonly net: Net,
    private readonly axis: 0 | 1,
  ) {
    const { points, from, to } = net;
    this.ends = Float64Array.from(from.flatMap((a, e) => [points[a][axis], points[a][1 - axis], points[to[e]][axis], points[to[e]][1 - axis]]));
    const most = points.reduce((high, p) => Math.max(high, p[axis]), 1);
    this.width = most / Math.ceil(from.length / 4);
    this.strips = Array.from({ length: Math.floor(most / this.width) + 2 }, () => []);
    from.forEach((_, e) => {
      const [p, q] = [this.ends[4 * e], this.ends[4 * e + 2]];
      for (let i = Math.floor(Math.min(p, q) / this.width); i <= Math.floor(Math.max(p, q) / this.width); i++) this.strips[i].push(e);
    });
  }

  /// How often each group runs round the side of an edge that looks to lower values.
  around(x: number, y: number, except: number): [first: number, second: number] {
    const { ends, net, axis } = this;
    const [at, height] = axis ? [y, x] : [x, y];
    const upwards = axis ? -1 : 1; // an edge that runs up the axis has its left side above it, or to its left
    let [u, v] = [0, 0];
    for (const e of this.strips[Math.floor(at / this.width)]) {
      const p = ends[4 * e];
      const q = ends[4 * e + 2];
      if (p > at === q > at || e === except) continue;
      const start = ends[4 * e + 1];
      if (start + ((ends[4 * e + 3] - start) * (at - p)) / (q - p) >= height) continue;
      const sense = q > p ? upwards : -upwards;
      u += sense * net.first[e];
      v += sense * net.second[e];
    }
    return [u, v];
  }
}

/// Joins edges to loops. Where several meet, a loop keeps to its own piece of the area.
function trace({ points }: Net, edges: readonly [number, number][]): Point[][] {
  const leaving = new Map<number, number[]>();
  edges.forEach(([from], e) => leaving.set(from, [...(leaving.get(from) ?? []), e]));
  const angle = (from: number, to: number) => Math.atan2(points[to][1] - points[from][1], points[to][0] - points[from][0]);
  const used = new Uint8Array(edges.length);
  const next = (e: number): number => {
    const [from, to] = edges[e];
    const choice = leaving.get(to) ?? [];
    if (choice.length < 2) return choice[0];
    const back = angle(to, from);
    // the first one clockwise from the way back
    const turnTo = (f: number) => (back - angle(to, edges[f][1]) + 4 * Math.PI) % (2 * Math.PI) || 2 * Math.PI;
    return choice.reduce((best, f) => (turnTo(f) < turnTo(best) ? f : best));
  };
  const loops: Point[][] = [];
  for (let start = 0; start < edges.length; start++) {
    const loop: Point[] = [];
    for (let e = start; e !== undefined && !used[e]; e = next(e)) {
      used[e] = 1;
      loop.push(points[edges[e][0]]);
    }
    const corners = loop.filter((p, i) => cross(sub(p, loop.at(i - 1)!), sub(loop[(i + 1) % loop.length], p)) !== 0);
    if (corners.length > 2) loops.push(corners);
  }
  return loops;
}

/// Gives every hole to the smallest outline around it.
function nested(loops: readonly Point[][]): Area[] {
  const sized = loops.map((loop) => ({ loop, size: areaOf(loop), box: boxOf(loop) }));
  const outlines = sized.filter(({ size }) => size > 0).sort((a, b) => a.size - b.size);
  const areas = outlines.map(({ loop }): Area => ({ outer: loop, holes: [] }));
  for (const { loop, size } of sized) {
    if (size >= 0) continue;
    const [a, b] = loop; // a corner may touch the outline of another piece, the middle of an edge can't
    const p: Point = [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2];
    const home = outlines.findIndex(({ loop: outer, box }) => p[0] >= box[0] && p[0] <= box[2] && p[1] >= box[1] && p[1] <= box[3] && inPolygon(outer, p));
    if (home >= 0) areas[home].holes.push(clockwise(loop));
  }
  return areas;
}
