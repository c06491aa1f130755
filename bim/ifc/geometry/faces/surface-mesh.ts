/// Triangles over a part of a curved surface. They are made in its parameter plane, scaled so that lengths
/// there are roughly lengths on the surface: the outline is triangulated, edges are turned until the
/// triangles are well shaped (Delaunay), and points are added wherever the surface leaves the chords by more
/// than a tolerance. The outline itself is never divided, since the neighbouring face shares it.

import { incircle, orient2d } from 'robust-predicates';
import type { Vec3 } from '../math';
import type { Pair } from './surfaces';
import { triangulate } from './triangulate';

export interface Patch {
  at: Pair[]; // in the scaled parameter plane; the rings' points first
  p: Vec3[];
  idx: number[]; // counter-clockwise in the plane
}

const MOST_ADDED = 8000;

/// `rings` are the outline and its holes in the plane, `points` their places in space, ring after ring, and
/// `surface` gives the place of any other point of the plane.
export function patchOver(rings: readonly Pair[][], points: readonly Vec3[], surface: (at: Pair) => Vec3, tol: number): Patch {
  const at = rings.flat();
  const p = [...points];
  const idx = triangulate(rings[0], rings.slice(1));
  const twin = twinsOf(idx);

  const isLeft = (a: number, b: number, c: number): boolean => orient2d(at[a][0], at[a][1], at[b][0], at[b][1], at[c][0], at[c][1]) < 0;
  const next = (h: number): number => (h % 3 === 2 ? h - 2 : h + 1);
  const link = (h: number, to: number): void => {
    twin[h] = to;
    if (to >= 0) twin[to] = h;
  };

  const open: number[] = []; // triangles still to be held against the surface

  /// Turns an edge where that makes better triangles, and then the edges around it.
  const settle = (edges: number[]): void => {
    let budget = 64 * (edges.length + 16);
    while (edges.length && budget-- > 0) {
      const h = edges.pop() ?? 0;
      const t = twin[h];
      if (t < 0) continue;
      const [hn, tn] = [next(h), next(t)];
      const [hp, tp] = [next(hn), next(tn)];
      const [a, b, c, d] = [idx[h], idx[hn], idx[hp], idx[tp]];
      if (incircle(at[a][0], at[a][1], at[b][0], at[b][1], at[c][0], at[c][1], at[d][0], at[d][1]) <= 0) continue;
      if (!isLeft(c, d, b) || !isLeft(d, c, a)) continue;
      // a, b, c and b, a, d become c, d, b and d, c, a
      const [bc, ca, ad, db] = [twin[hn], twin[hp], twin[tn], twin[tp]];
      idx[h] = c;
      idx[hn] = d;
      idx[hp] = b;
      idx[t] = d;
      idx[tn] = c;
      idx[tp] = a;
      link(h, t);
      link(hn, db);
      link(hp, bc);
      link(tn, ca);
      link(tp, ad);
      edges.push(hn, hp, tn, tp);
      open.push(h - (h % 3), t - (t % 3));
    }
  };
  settle(Array.from({ length: idx.length }, (_, h) => h));

  const middle = (a: number, b: number): Pair => [(at[a][0] + at[b][0]) / 2, (at[a][1] + at[b][1]) / 2];
  /// How far a surface point is from the middle of a chord, or of a triangle.
  const offChord = (q: Vec3, a: number, b: number): number => {
    const [m, n] = [p[a], p[b]];
    return Math.hypot(q[0] - (m[0] + n[0]) / 2, q[1] - (m[1] + n[1]) / 2, q[2] - (m[2] + n[2]) / 2);
  };
  const offFace = (q: Vec3, a: number, b: number, c: number): number => {
    const [l, m, n] = [p[a], p[b], p[c]];
    return Math.hypot(q[0] - (l[0] + m[0] + n[0]) / 3, q[1] - (l[1] + m[1] + n[1]) / 3, q[2] - (l[2] + m[2] + n[2]) / 3);
  };
  const add = (uv: Pair, q: Vec3): number => {
    at.push(uv);
    p.push(q);
    return at.length - 1;
  };
  const triangle = (a: number, b: number, c: number): number => {
    idx.push(a, b, c);
    twin.push(-1, -1, -1);
    return idx.length - 3;
  };

  open.length = 0;
  for (let t = 0; t < idx.length; t += 3) open.push(t);
  const most = at.length + MOST_ADDED;
  while (open.length && at.length < most) {
    const t = open.pop() ?? 0;
    const corners = [idx[t], idx[t + 1], idx[t + 2]];
    let worst = tol;
    let edge = -1;
    let given = 0; // how far an edge of the outline is off: no point inside can mend that
    let found: { uv: Pair; q: Vec3 } | undefined;
    for (let i = 0; i < 3; i++) {
      const [a, b] = [corners[i], corners[(i + 1) % 3]];
      const uv = middle(a, b);
      const q = surface(uv);
      const off = offChord(q, a, b);
      if (twin[t + i] < 0) given = Math.max(given, off);
      else if (off > worst) {
        worst = off;
        edge = t + i;
        found = { uv, q };
      }
    }
    if (!found) {
      const [a, b, c] = corners;
      const uv: Pair = [(at[a][0] + at[b][0] + at[c][0]) / 3, (at[a][1] + at[b][1] + at[c][1]) / 3];
      const q = surface(uv);
      if (offFace(q, a, b, c) <= tol * 1.5 + given) continue;
      // three triangles about the new point
      const v = add(uv, q);
      const [bc, ca] = [twin[t + 1], twin[t + 2]];
      idx[t + 2] = v;
      const s = triangle(b, c, v);
      const r = triangle(c, a, v);
      link(s, bc);
      link(r, ca);
      link(t + 1, s + 2);
      link(s + 1, r + 2);
      link(r + 1, t + 2);
      settle([t, s, r]);
      open.push(t, s, r);
      continue;
    }
    // the edge a–b between c and d is cut in two, and so are both its triangles
    const v = add(found.uv, found.q);
    const h = edge;
    const g = twin[h];
    const [hn, gn] = [next(h), next(g)];
    const [hp, gp] = [next(hn), next(gn)];
    const [a, b, c, d] = [idx[h], idx[hn], idx[hp], idx[gp]];
    const [bc, ad] = [twin[hn], twin[gn]];
    // a, v, c and v, b, c on one side; b, v, d and v, a, d on the other
    idx[hn] = v;
    const s = triangle(v, b, c);
    idx[gn] = v;
    const r = triangle(v, a, d);
    link(s + 1, bc);
    link(hn, s + 2);
    link(r + 1, ad);
    link(gn, r + 2);
    link(h, r);
    link(g, s);
    settle([hp, s + 1, gp, r + 1]);
    open.push(h - (h % 3), s, g - (g % 3), r);
  }
  return { at, p, idx };
}

/// For each edge of each triangle the same edge of the neighbour, or -1 on the outline.
function twinsOf(idx: readonly number[]): number[] {
  const twin = new Array<number>(idx.length).fill(-1);
  const seen = new Map<number, number>();
  const span = idx.reduce((most, v) => Math.max(most, v), 0) + 1;
  for (let h = 0; h < idx.length; h++) {
    const from = idx[h];
    const to = idx[h % 3 === 2 ? h - 2 : h + 1];
    const other = seen.get(to * span + from);
    if (other !== undefined && twin[other] < 0) {
      twin[h] = other;
      twin[other] = h;
    } else seen.set(from * span + to, h);
  }
  return twin;
}
