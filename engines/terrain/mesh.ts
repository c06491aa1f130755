/// A half-edge mesh over plan positions. Triangle t owns the half-edges 3t to 3t + 2; `tri` says where each starts,
/// `he` which one runs against it in the neighbouring triangle, -1 on the border. Triangles run anticlockwise.
/// Breaklines are forced in as constrained edges, which no flip and no peeling crosses.

import Delaunator from 'delaunator';
import { incircle } from 'robust-predicates';
import { segHit, turn } from './plan';

const ROUNDS = 100_000; // pieces of one breakline
const POPS = 50; // for each half-edge, until the Delaunay pass gives up

export const next = (e: number): number => (e % 3 === 2 ? e - 2 : e + 1);
export const prev = (e: number): number => (e % 3 === 0 ? e + 2 : e - 1);

interface Trace {
  edge?: number; // lies along the piece already
  crossed: [number, number][];
  to: number; // the first vertex on the piece
}

export class Mesh {
  readonly con: Uint8Array;
  readonly vmap: Int32Array; // a half-edge that leaves each vertex; -1 for one in no triangle

  constructor(
    readonly X: Float64Array,
    readonly Y: Float64Array,
    readonly tri: Uint32Array,
    readonly he: Int32Array,
  ) {
    this.con = new Uint8Array(tri.length);
    this.vmap = new Int32Array(X.length).fill(-1);
    for (let e = 0; e < tri.length; e++) this.vmap[tri[e]] = e;
  }

  /// The Delaunay triangles of some positions. One that repeats another's is in none of them.
  static over(X: Float64Array, Y: Float64Array): Mesh {
    const flat = new Float64Array(X.length * 2);
    for (let i = 0; i < X.length; i++) {
      flat[2 * i] = X[i];
      flat[2 * i + 1] = Y[i];
    }
    const { triangles, halfedges } = new Delaunator(flat);
    // they come clockwise: (a, b, c) becomes (a, c, b), which turns the order of its edges round
    const turned = (e: number) => e + 2 - 2 * (e % 3);
    const tri = new Uint32Array(triangles.length);
    const he = new Int32Array(triangles.length);
    for (let t = 0; t < tri.length; t += 3) {
      tri[t] = triangles[t];
      tri[t + 1] = triangles[t + 2];
      tri[t + 2] = triangles[t + 1];
    }
    for (let e = 0; e < he.length; e++) he[turned(e)] = halfedges[e] < 0 ? -1 : turned(halfedges[e]);
    return new Mesh(X, Y, tri, he);
  }

  /// The half-edges that leave a vertex.
  around(v: number): number[] {
    const start = this.vmap[v];
    if (start < 0) return [];
    const found = [start];
    for (let e = this.he[prev(start)]; e !== start; e = this.he[prev(e)]) {
      if (e >= 0) {
        found.push(e);
        continue;
      }
      // the border: on from the start, the other way round
      for (let o = this.he[start]; o >= 0; o = this.he[next(o)]) {
        if (next(o) === start) break;
        found.push(next(o));
      }
      break;
    }
    return found;
  }

  findEdge(u: number, v: number): number {
    return this.around(u).find((e) => this.tri[next(e)] === v) ?? -1;
  }

  mark(e: number): void {
    this.con[e] = 1;
    if (this.he[e] >= 0) this.con[this.he[e]] = 1;
  }

  /// Makes the straight line between two vertices an edge, or a row of edges. False when it can't be one.
  constrain(a: number, b: number): boolean {
    const open: [number, number][] = [[a, b]];
    for (let round = 0; open.length; round++) {
      if (round > ROUNDS) return false;
      const [p, q] = open.pop()!;
      if (p === q) continue;
      if (this.vmap[p] < 0 || this.vmap[q] < 0) return false;
      const trace = this.walk(p, q);
      if (!trace) return false;
      if (trace.edge !== undefined) this.mark(trace.edge);
      else if (!this.flipOut(p, trace.to, trace.crossed)) return false;
      if (trace.to !== q) open.push([trace.to, q]);
    }
    return true;
  }

  private side(p: number, q: number, v: number): number {
    const { X, Y } = this;
    return turn(X[p], Y[p], X[q], Y[q], X[v], Y[v]);
  }

  /// What lies on the way from one vertex to another, up to the first vertex on it.
  private walk(p: number, q: number): Trace | null {
    const { X, Y, tri, he, con } = this;
    const ahead = (v: number) => (X[v] - X[p]) * (X[q] - X[p]) + (Y[v] - Y[p]) * (Y[q] - Y[p]) > 0;
    for (const e of this.around(p)) {
      const [b, c] = [tri[next(e)], tri[prev(e)]];
      if (b === q) return { edge: e, crossed: [], to: q };
      if (c === q) return { edge: prev(e), crossed: [], to: q };
      const [sb, sc] = [this.side(p, q, b), this.side(p, q, c)];
      if (sb === 0 && ahead(b)) return { edge: e, crossed: [], to: b };
      if (sc === 0 && ahead(c)) return { edge: prev(e), crossed: [], to: c };
      if (!(sb < 0 && sc > 0)) continue;
      const crossed: [number, number][] = [];
      for (let at = next(e); ; ) {
        const o = he[at];
        if (con[at] || o < 0) return null;
        crossed.push([tri[at], tri[next(at)]]);
        const v = tri[prev(o)];
        const s = v === q ? 0 : this.side(p, q, v);
        if (s === 0) return { crossed, to: v };
        at = s > 0 ? next(o) : prev(o);
      }
    }
    return null;
  }

  private flipOut(p: number, q: number, crossed: readonly [number, number][]): boolean {
    const { X, Y, tri, he } = this;
    const open = [...crossed];
    const across = (u: number, v: number) => u !== p && u !== q && v !== p && v !== q && this.side(p, q, u) * this.side(p, q, v) < 0;
    let most = 100 + 50 * open.length * Math.max(10, open.length);
    for (let at = 0; at < open.length; at++) {
      if (!most--) return false;
      const [u, v] = open[at];
      const e = this.findEdge(u, v);
      const o = e < 0 ? -1 : he[e];
      if (o < 0) return false;
      const [c, d] = [tri[prev(e)], tri[prev(o)]];
      if (this.side(c, d, u) * this.side(c, d, v) >= 0 || !segHit(X[u], Y[u], X[v], Y[v], X[c], Y[c], X[d], Y[d])) {
        open.push([u, v]); // not convex yet: the others first
        continue;
      }
      this.flip(e);
      if (across(c, d)) open.push([c, d]);
    }
    const [there, back] = [this.findEdge(p, q), this.findEdge(q, p)];
    if (there < 0 && back < 0) return false;
    this.mark(there < 0 ? back : there);
    return true;
  }

  /// Whether the far corner across an edge lies within the circle through its own triangle.
  illegal(e: number): boolean {
    const { X, Y, tri } = this;
    const [a, b, c, d] = [tri[e], tri[next(e)], tri[prev(e)], tri[prev(this.he[e])]];
    return incircle(X[a], Y[a], X[b], Y[b], X[c], Y[c], X[d], Y[d]) > 0;
  }

  /// Brings the mesh back to the Delaunay condition round its constrained edges.
  legalizeAll(): void {
    const { tri, he, con } = this;
    const open: number[] = [];
    // only edges that break the rule now, or lie beside one that was flipped, ever need a flip
    for (let e = 0; e < tri.length; e++) if (he[e] > e && !con[e] && this.illegal(e)) open.push(tri[e], tri[next(e)]);
    for (let left = POPS * tri.length; open.length && left > 0; left--) {
      const v = open.pop()!;
      const u = open.pop()!;
      const e = this.findEdge(u, v);
      if (e < 0 || con[e] || he[e] < 0 || !this.illegal(e)) continue;
      const made = this.flip(e);
      const o = he[made];
      for (const each of [next(made), prev(made), next(o), prev(o)]) open.push(tri[each], tri[next(each)]);
    }
  }

  /// Turns the diagonal of the two triangles at an edge, and gives the new one.
  flip(e: number): number {
    const { tri, he, con, vmap } = this;
    const o = he[e];
    const [lft, bot, rgt, top] = [next(e), prev(e), next(o), prev(o)];
    const [a, b, c, d] = [tri[e], tri[o], tri[bot], tri[top]];
    tri[e] = d;
    tri[o] = c;
    const take = (to: number, from: number) => {
      const far = he[from];
      he[to] = far;
      if (far >= 0) he[far] = to;
      con[to] = con[from];
    };
    take(e, top);
    take(o, bot);
    he[bot] = top;
    he[top] = bot;
    con[bot] = con[top] = 0;
    vmap[d] = e;
    vmap[b] = lft;
    vmap[c] = o;
    vmap[a] = rgt;
    return bot;
  }

  /// Takes triangles off from the outside whose outer edge is longer than `maxEdge`.
  peel(keep: Uint8Array, maxEdge: number): void {
    const { X, Y, tri, he, con } = this;
    const outer = (e: number) => he[e] < 0 || !keep[Math.floor(he[e] / 3)];
    const open: number[] = [];
    for (let e = 0; e < tri.length; e++) if (keep[Math.floor(e / 3)] && outer(e)) open.push(e);
    while (open.length) {
      const e = open.pop()!;
      const t = Math.floor(e / 3);
      const [a, b] = [tri[e], tri[next(e)]];
      if (!keep[t] || con[e] || !outer(e) || !(Math.hypot(X[b] - X[a], Y[b] - Y[a]) > maxEdge)) continue;
      keep[t] = 0;
      for (let each = 3 * t; each < 3 * t + 3; each++) if (he[each] >= 0 && keep[Math.floor(he[each] / 3)]) open.push(he[each]);
    }
  }
}
