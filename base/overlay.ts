/// Laying polygons and lines over each other: the plane is divided along all their edges, and the pieces are
/// gathered into regions by which of the polygons cover them. Corners and edges that lie within a tolerance of
/// each other become one, so polygons that only touch join without slivers. Corners keep the coordinates of
/// the first polygon that has them.

import { BoxGrid } from './box-grid';
import { cross, distance, lengthOf, polygonArea, sub, type Point, type Polygon } from './plane';

export interface OverlayInput {
  /// Two layers of polygons, which may overlap within their layer; either may run either way round.
  layers: readonly (readonly Polygon[])[];
  lines?: readonly (readonly [Point, Point])[]; // divide the regions of kind 0
  snap: number; // corners and edges closer than this are one
}

export interface Region {
  kind: number;
  poly: Point[]; // anticlockwise, from its leftmost corner
  holes: Point[][]; // clockwise
}

/// The regions of the plane by their kind, which is told from whether each layer covers them. Touching pieces
/// of one kind are one region. The unbounded region is left out.
export function overlay(input: OverlayInput, kindOf: (first: boolean, second: boolean) => number): Region[] {
  const net = new Net(input.snap);
  // in an order of their own, so that what is merged with what does not hang on the caller's
  input.layers.forEach((layer, i) => {
    for (const polygon of layer.toSorted(byCorners)) net.addPolygon(polygon, i);
  });
  for (const [a, b] of input.lines ?? []) net.addEdge(net.vertex(a[0], a[1]), net.vertex(b[0], b[1]), 0, 0, true);
  net.split();
  net.merge();

  // first all pieces, for what covers them; then only the edges that divide kinds
  const pieces = new Faces(net, null);
  const cover = pieces.spread();
  const kinds = cover.map(([first, second]) => kindOf(first > 0, second > 0));
  const kept: number[] = [];
  const sides = new Int32Array(net.count * 2); // the kind to the left of each half-edge
  for (let e = 0; e < net.count; e++) {
    const [left, right] = [pieces.faceOf(2 * e), pieces.faceOf(2 * e + 1)];
    sides[2 * e] = kinds[left];
    sides[2 * e + 1] = kinds[right];
    // a line with the same region on both sides ends in the open or leads to an island: it divides nothing
    const divides = net.line[e] && left !== right && kinds[left] === 0 && kinds[right] === 0;
    if (kinds[left] !== kinds[right] || divides) kept.push(e);
  }
  return new Faces(net, kept).regions(sides).sort((a, b) => before(a.poly[0], b.poly[0]) || polygonArea(b.poly) - polygonArea(a.poly));
}

/// What is left of a polygon outside others, as regions that may have holes.
export function subtractPolygons(subject: Polygon, others: readonly Polygon[], snap: number): Region[] {
  return overlay({ layers: [[subject], others], snap }, (first, second) => (first && !second ? 1 : 0)).filter(({ kind }) => kind === 1);
}

function byCorners(a: Polygon, b: Polygon): number {
  for (let i = 0; i < a.length && i < b.length; i++) {
    const order = a[i][0] - b[i][0] || a[i][1] - b[i][1];
    if (order) return order;
  }
  return a.length - b.length;
}

/// The order of corners from left to right, then upwards. Differences of rounding do not count.
function before(p: Point, q: Point): number {
  return Math.abs(p[0] - q[0]) > 1e-3 ? p[0] - q[0] : Math.abs(p[1] - q[1]) > 1e-3 ? p[1] - q[1] : 0;
}

/// Corners and the edges between them. `delta` of a layer is how many more of its polygons lie to the left
/// of an edge than to its right.
class Net {
  readonly x: number[] = [];
  readonly y: number[] = [];
  from: number[] = [];
  to: number[] = [];
  delta: [number[], number[]] = [[], []];
  line: boolean[] = [];
  private fresh: boolean[] = []; // not yet compared with the others
  private readonly heads = new Map<number, number>(); // the last corner in a cell of the tolerance's size
  private readonly chain: number[] = []; // the corner before it in the same cell

  constructor(private readonly snap: number) {}

  get count(): number {
    return this.from.length;
  }

  private cellKey(column: number, row: number): number {
    return (Math.imul(column, 73856093) ^ Math.imul(row, 19349663)) | 0;
  }

  /// The corner at a place: the nearest known one within the tolerance, or a new one.
  vertex(x: number, y: number): number {
    const { snap } = this;
    const [column, row] = [Math.floor(x / snap), Math.floor(y / snap)];
    let [found, nearest] = [-1, Infinity];
    for (let i = -1; i <= 1; i++) {
      for (let j = -1; j <= 1; j++) {
        for (let v = this.heads.get(this.cellKey(column + i, row + j)) ?? -1; v >= 0; v = this.chain[v]) {
          const [dx, dy] = [Math.abs(this.x[v] - x), Math.abs(this.y[v] - y)];
          if (dx > snap || dy > snap || dx + dy >= nearest) continue;
          [found, nearest] = [v, dx + dy];
        }
      }
    }
    if (found >= 0) return found;
    const key = this.cellKey(column, row);
    this.x.push(x);
    this.y.push(y);
    this.chain.push(this.heads.get(key) ?? -1);
    this.heads.set(key, this.x.length - 1);
    return this.x.length - 1;
  }

  addPolygon(polygon: Polygon, layer: number): void {
    if (polygon.length < 3) return;
    const sense = polygonArea(polygon) < 0 ? -1 : 1;
    const corners = polygon.map(([x, y]) => this.vertex(x, y));
    corners.forEach((corner, i) => {
      const next = corners[(i + 1) % corners.length];
      this.addEdge(corner, next, layer ? 0 : sense, layer ? sense : 0, false);
    });
  }

  addEdge(from: number, to: number, first: number, second: number, line: boolean, fresh = true): void {
    if (from === to) return;
    this.from.push(from);
    this.to.push(to);
    this.delta[0].push(first);
    this.delta[1].push(second);
    this.line.push(line);
    this.fresh.push(fresh);
  }

  /// Cuts the edges where they cross or touch, until none do. Moving an edge to a corner nearby can make it
  /// cross another one, so the moved ones are looked at again.
  split(): void {
    for (let round = 0; round < 8 && this.fresh.includes(true); round++) {
      this.merge();
      const cuts = this.findCuts();
      const { from, to, delta, line } = this;
      this.clear();
      for (let e = 0; e < from.length; e++) {
        const at = cuts.get(e);
        if (!at) {
          this.addEdge(from[e], to[e], delta[0][e], delta[1][e], line[e], false);
          continue;
        }
        const corners = [from[e], ...this.inOrder(from[e], to[e], at), to[e]];
        const moved = at.some((v) => this.offLine(v, from[e], to[e]) > 1e-9);
        for (let i = 1; i < corners.length; i++) this.addEdge(corners[i - 1], corners[i], delta[0][e], delta[1][e], line[e], moved);
      }
    }
  }

  private clear(): void {
    [this.from, this.to, this.delta, this.line, this.fresh] = [[], [], [[], []], [], []];
  }

  private inOrder(from: number, to: number, corners: Iterable<number>): number[] {
    const [dx, dy] = [this.x[to] - this.x[from], this.y[to] - this.y[from]];
    return [...new Set(corners)].sort((v, w) => (this.x[v] - this.x[w]) * dx + (this.y[v] - this.y[w]) * dy);
  }

  private offLine(v: number, a: number, b: number): number {
    const [dx, dy] = [this.x[b] - this.x[a], this.y[b] - this.y[a]];
    return Math.abs(dx * (this.y[v] - this.y[a]) - dy * (this.x[v] - this.x[a])) / Math.sqrt(dx * dx + dy * dy);
  }

  private findCuts(): Map<number, number[]> {
    const { x, y, from, to, snap } = this;
    const boxes = new Float64Array(from.length * 4);
    for (let e = 0; e < from.length; e++) {
      const [a, b] = [from[e], to[e]];
      boxes.set([Math.min(x[a], x[b]) - snap, Math.min(y[a], y[b]) - snap, Math.max(x[a], x[b]) + snap, Math.max(y[a], y[b]) + snap], e * 4);
    }
    const grid = new BoxGrid(boxes);
    const cuts = new Map<number, number[]>();
    const cut = (e: number, v: number) => {
      if (v === from[e] || v === to[e]) return;
      const known = cuts.get(e);
      if (known) known.push(v);
      else cuts.set(e, [v]);
    };
    /// Whether a corner lies on an edge, between its ends.
    const touches = (v: number, e: number): boolean => {
      const [a, b] = [from[e], to[e]];
      if (v === a || v === b) return false;
      const [dx, dy] = [x[b] - x[a], y[b] - y[a]];
      const square = dx * dx + dy * dy;
      const t = ((x[v] - x[a]) * dx + (y[v] - y[a]) * dy) / square;
      return t > 0 && t < 1 && Math.abs(dx * (y[v] - y[a]) - dy * (x[v] - x[a])) <= snap * Math.sqrt(square);
    };
    for (let e = 0; e < from.length; e++) {
      if (!this.fresh[e]) continue;
      grid.near(boxes[e * 4], boxes[e * 4 + 1], boxes[e * 4 + 2], boxes[e * 4 + 3], (f) => {
        if (f === e || (this.fresh[f] && f < e)) return; // a pair of fresh ones is met once
        const [a, b, c, d] = [from[e], to[e], from[f], to[f]];
        const onE = [c, d].filter((v) => touches(v, e));
        const onF = [a, b].filter((v) => touches(v, f));
        for (const v of onE) cut(e, v);
        for (const v of onF) cut(f, v);
        if (onE.length || onF.length || a === c || a === d || b === c || b === d) return;
        const [dx, dy, ex, ey] = [x[b] - x[a], y[b] - y[a], x[d] - x[c], y[d] - y[c]];
        const turn = dx * ey - dy * ex;
        if (!turn) return;
        const t = ((x[c] - x[a]) * ey - (y[c] - y[a]) * ex) / turn;
        const s = ((x[c] - x[a]) * dy - (y[c] - y[a]) * dx) / turn;
        if (t <= 0 || t >= 1 || s <= 0 || s >= 1) return;
        const v = this.vertex(x[a] + dx * t, y[a] + dy * t);
        cut(e, v);
        cut(f, v);
      });
    }
    return cuts;
  }

  /// Makes edges between the same corners one, and drops those that nothing distinguishes the sides of.
  merge(): void {
    const { from, to, delta, line, fresh } = this;
    this.clear();
    // the edges that start at each corner, as chains
    const heads = new Int32Array(this.x.length).fill(-1);
    const next: number[] = [];
    for (let e = 0; e < from.length; e++) {
      const [a, b, sense] = from[e] < to[e] ? [from[e], to[e], 1] : [to[e], from[e], -1];
      let at = heads[a];
      while (at >= 0 && this.to[at] !== b) at = next[at];
      if (at < 0) {
        next.push(heads[a]);
        heads[a] = this.count;
        this.addEdge(a, b, delta[0][e] * sense, delta[1][e] * sense, line[e], fresh[e]);
        continue;
      }
      this.delta[0][at] += delta[0][e] * sense;
      this.delta[1][at] += delta[1][e] * sense;
      this.line[at] ||= line[e];
      this.fresh[at] ||= fresh[e];
    }
    if (fresh.includes(true)) return; // an edge without effect may still have to cut others
    const all = { from: this.from, to: this.to, delta: this.delta, line: this.line };
    this.clear();
    for (let e = 0; e < all.from.length; e++) {
      const [first, second] = [all.delta[0][e], all.delta[1][e]];
      if (first || second || all.line[e]) this.addEdge(all.from[e], all.to[e], first, second, all.line[e], false);
    }
  }
}

/// The faces that a choice of edges leaves. Edge e has the half-edges 2e, from its lower corner to the higher
/// one, and 2e + 1 back; each has its face on its left. Half-edges that follow each other make a loop.
class Faces {
  private readonly next: Int32Array;
  private readonly loopOf: Int32Array;
  private readonly loops: { start: number; area: number; leftmost: number }[] = [];
  private readonly edges: readonly number[];
  private faces: number[] = []; // the face of each loop: its outer loop's number, or -1 for the unbounded one

  constructor(
    private readonly net: Net,
    edges: readonly number[] | null,
  ) {
    this.edges = edges ?? Array.from({ length: net.count }, (_, e) => e);
    this.next = new Int32Array(net.count * 2).fill(-1);
    this.loopOf = new Int32Array(net.count * 2).fill(-1);
    this.link();
    this.trace();
    this.nest();
  }

  private origin(h: number): number {
    return h & 1 ? this.net.to[h >> 1] : this.net.from[h >> 1];
  }

  private link(): void {
    const { x, y } = this.net;
    const around = new Map<number, number[]>();
    for (const e of this.edges) {
      for (const h of [2 * e, 2 * e + 1]) {
        const list = around.get(this.origin(h));
        if (list) list.push(h);
        else around.set(this.origin(h), [h]);
      }
    }
    const angle = (h: number) => Math.atan2(y[this.origin(h ^ 1)] - y[this.origin(h)], x[this.origin(h ^ 1)] - x[this.origin(h)]);
    for (const list of around.values()) {
      const sorted = list.length < 2 ? list : list.map((h) => ({ h, at: angle(h) })).sort((p, q) => p.at - q.at).map(({ h }) => h);
      // arriving at a corner, the loop goes on with the next edge clockwise
      sorted.forEach((h, i) => (this.next[h ^ 1] = sorted[(i + sorted.length - 1) % sorted.length]));
    }
  }

  private trace(): void {
    const { x, y } = this.net;
    for (const e of this.edges) {
      for (const start of [2 * e, 2 * e + 1]) {
        if (this.loopOf[start] >= 0) continue;
        let leftmost = this.origin(start);
        const [ox, oy] = [x[leftmost], y[leftmost]];
        let twice = 0;
        let h = start;
        do {
          this.loopOf[h] = this.loops.length;
          const [p, q] = [this.origin(h), this.origin(h ^ 1)];
          twice += (x[p] - ox) * (y[q] - oy) - (x[q] - ox) * (y[p] - oy);
          if (x[p] < x[leftmost] || (x[p] === x[leftmost] && y[p] < y[leftmost])) leftmost = p;
          h = this.next[h];
        } while (h !== start);
        this.loops.push({ start, area: twice / 2, leftmost });
      }
    }
  }

  /// Finds for every loop that runs clockwise the face it lies in: the one beside the nearest edge to the
  /// left of its leftmost corner.
  private nest(): void {
    const { x, y, from, to } = this.net;
    this.faces = this.loops.map(({ area }, i) => (area > 0 ? i : -2));
    const rims = this.loops.flatMap(({ area }, i) => (area > 0 ? [] : [i]));
    if (rims.length === 1) {
      this.faces[rims[0]] = -1;
      return;
    }
    // edges by rows, so that only those at the corner's height are looked at
    let [low, high] = [Infinity, -Infinity];
    for (const e of this.edges) {
      low = Math.min(low, y[from[e]], y[to[e]]);
      high = Math.max(high, y[from[e]], y[to[e]]);
    }
    const rows: number[][] = Array.from({ length: Math.ceil(2 * Math.sqrt(this.edges.length)) + 1 }, () => []);
    const rowOf = (value: number) => Math.min(rows.length - 1, Math.floor(((value - low) / (high - low || 1)) * rows.length));
    for (const e of this.edges) {
      const [a, b] = [rowOf(y[from[e]]), rowOf(y[to[e]])];
      for (let row = Math.min(a, b); row <= Math.max(a, b); row++) rows[row].push(e);
    }
    // from the left, so that what a loop lies in is known before it
    rims.sort((i, j) => x[this.loops[i].leftmost] - x[this.loops[j].leftmost] || y[this.loops[i].leftmost] - y[this.loops[j].leftmost]);
    for (const rim of rims) {
      const corner = this.loops[rim].leftmost;
      const [px, py] = [x[corner], y[corner]];
      let [best, bestX, bestSlope] = [-1, -Infinity, 0];
      for (const e of rows[rowOf(py)]) {
        const up = y[to[e]] > y[from[e]];
        const [lower, upper] = up ? [from[e], to[e]] : [to[e], from[e]];
        if (y[lower] > py || y[upper] <= py) continue; // just above the corner, so that corners are met by one edge
        const slope = (x[upper] - x[lower]) / (y[upper] - y[lower]);
        const at = x[lower] + (py - y[lower]) * slope;
        if (lower === corner || at >= px || at < bestX || (at === bestX && slope <= bestSlope)) continue;
        [best, bestX, bestSlope] = [up ? 2 * e + 1 : 2 * e, at, slope]; // the half-edge that runs down has its face to the right
      }
      this.faces[rim] = best < 0 ? -1 : this.faces[this.loopOf[best]];
      if (this.faces[rim] === -2) this.faces[rim] = -1;
    }
  }

  /// The face to the left of a half-edge, numbered from 0; the unbounded one comes last.
  faceOf(h: number): number {
    const face = this.faces[this.loopOf[h]];
    return face < 0 ? this.loops.length : face;
  }

  /// How many polygons of each layer cover each face.
  spread(): [number, number][] {
    const { net, loops } = this;
    const cover: [number, number][] = Array.from({ length: loops.length + 1 }, () => [0, 0]);
    const byFace = new Map<number, number[]>();
    for (const { start } of loops) {
      const face = this.faceOf(start);
      const list = byFace.get(face);
      if (list) list.push(start);
      else byFace.set(face, [start]);
    }
    const known = new Set([loops.length]);
    const open = [loops.length];
    for (let face = open.pop(); face !== undefined; face = open.pop()) {
      for (const start of byFace.get(face) ?? []) {
        let h = start;
        do {
          const other = this.faceOf(h ^ 1);
          if (!known.has(other)) {
            known.add(other);
            open.push(other);
            const sense = h & 1 ? 1 : -1; // from this face to the one on the other side
            cover[other] = [cover[face][0] + sense * net.delta[0][h >> 1], cover[face][1] + sense * net.delta[1][h >> 1]];
          }
          h = this.next[h];
        } while (h !== start);
      }
    }
    return cover;
  }

  regions(kinds: Int32Array): Region[] {
    const found = new Map<number, Region>();
    this.loops.forEach(({ start, area }, i) => {
      if (area > 0) found.set(i, { kind: kinds[start], poly: this.corners(i), holes: [] });
    });
    this.loops.forEach(({ area }, i) => {
      if (area <= 0) found.get(this.faces[i])?.holes.push(this.corners(i));
    });
    const whole = (loop: Point[]) => loop.length >= 3;
    return [...found.values()].filter(({ poly }) => whole(poly)).map((region) => ({ ...region, holes: region.holes.filter(whole) }));
  }

  private corners(loop: number): Point[] {
    const { x, y } = this.net;
    const points: Point[] = [];
    const { start } = this.loops[loop];
    let h = start;
    do {
      const v = this.origin(h);
      points.push([x[v], y[v]]);
      h = this.next[h];
    } while (h !== start);
    return cleanLoop(points);
  }
}

/// A loop without repeated corners, without corners that its edges run straight through and without spurs,
/// which go out and come back on one line. It starts at its leftmost corner.
export function cleanLoop(loop: Polygon): Point[] {
  const kept: Point[] = [];
  /// Whether the last corner can go, with `next` after it.
  const idle = (next: Point): boolean => {
    const [p, q] = [kept[kept.length - 2], kept[kept.length - 1]];
    if (distance(q, next) < 1e-6) return true;
    if (!p) return false;
    const [d, e] = [sub(q, p), sub(next, q)];
    return Math.abs(cross(d, e)) <= 1e-7 * lengthOf(d) * lengthOf(e);
  };
  for (const point of loop) {
    while (kept.length && idle(point)) kept.pop();
    kept.push(point);
  }
  // the seam, where the end meets the start
  for (let count = 0; count !== kept.length && kept.length > 2; ) {
    count = kept.length;
    while (kept.length > 2 && idle(kept[0])) kept.pop();
    const [p, q, r] = [kept[kept.length - 1], kept[0], kept[1]];
    const [d, e] = [sub(q, p), sub(r, q)];
    if (kept.length > 2 && Math.abs(cross(d, e)) <= 1e-7 * lengthOf(d) * lengthOf(e)) kept.shift();
  }
  if (kept.length < 3) return [];
  const first = kept.reduce((best, point, i) => (before(point, kept[best]) < 0 ? i : best), 0);
  return [...kept.slice(first), ...kept.slice(0, first)];
}
