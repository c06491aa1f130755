/// Circles, polygons and arcs are rows of straight edges that carry one curve's id: "circle:12".

import { type Def, drawEdge, edgeBetween, eRemove, eAdd, nid, pointOf, splitEdge, vAdd, frame } from './def';
import { add, cross, distance, dot, EPS, length, mix, scale, sub, unit, type Vec3 } from './vec';

/**
 * The number comes from the counter that also numbers vertices, edges and faces, so each call uses
 * up an id even if no edge takes the name.
 */
export const newCurve = (def: Def, kind: string): string => `${kind}:${nid(def)}`;

/**
 * The edges come in the order in which the definition holds them, which need not be the order
 * along the curve.
 */
export const curveEdges = (def: Def, curve: string): number[] => [...def.edges].filter(([, edge]) => edge.curve === curve).map(([id]) => id);

/// The corners of a regular polygon about a centre, the first in a direction.
export function ringPoints(centre: Vec3, n: Vec3, toFirst: Vec3, sides: number): Vec3[] {
  // The length of `toFirst` is the radius. The ring is round only if `n` has unit length and
  // stands square to it; seen from the tip of `n`, the corners then run counter-clockwise.
  const side = cross(n, toFirst);
  return Array.from({ length: sides }, (_, i) => {
    const angle = (i / sides) * 2 * Math.PI;
    return add(add(centre, toFirst, Math.cos(angle)), side, Math.sin(angle));
  });
}

/// Points of the arc over a chord that rises by a height towards a direction.
export function arcPoints(a: Vec3, b: Vec3, out: Vec3, height: number, segments: number): Vec3[] {
  const half = distance(a, b) / 2;
  // A flat arc, or a chord without length, gives just its two ends, whatever number of segments
  // was asked for.
  if (Math.abs(height) < EPS || half < EPS) return [a, b];
  // Half the chord, the radius and the rest of the radius below the chord form a right triangle. A
  // chord of 8 that rises by 2 gives (16 + 4) / 4 = 5, with the centre 3 below the chord.
  const radius = (half * half + height * height) / (2 * Math.abs(height));
  const up = scale(out, Math.sign(height));
  const centre = add(mix(a, b, 0.5), up, Math.abs(height) - radius);
  const u = scale(unit(sub(b, a)), -1);
  // Half the angle that the arc spans; it passes 90 degrees when the height exceeds the radius.
  // The clamp keeps rounding from pushing the cosine out of range, which would give NaN.
  const reach = Math.acos(Math.max(-1, Math.min(1, (radius - Math.abs(height)) / radius)));
  return Array.from({ length: segments + 1 }, (_, i) => {
    // The ends are handed back as they came, so rounding can't move them off the points they share
    // with other edges.
    if (i === 0) return a;
    if (i === segments) return b;
    const angle = reach - (2 * reach * i) / segments;
    return add(add(centre, up, radius * Math.cos(angle)), u, radius * Math.sin(angle));
  });
}

/// Draws a row of edges as one curve.
export function drawCurve(def: Def, pts: readonly Vec3[], kind: string, fresh?: Set<number>): number[] {
  const curve = newCurve(def, kind);
  const ids = pts.slice(1).flatMap((q, i) => drawEdge(def, pts[i], q, fresh));
  // Edges that were already there change over to this curve too. An id can be gone by now, because
  // a later side that crosses an earlier one splits it.
  for (const id of ids) if (def.edges.has(id)) def.edges.get(id)!.curve = curve;
  return ids.filter((id) => def.edges.has(id));
}

export interface CurveInfo {
  round: boolean;
  center: Vec3;
  radius: number;
  n: Vec3;
}

/// The centre and radius of a circle, a polygon or an arc, or null for other curves.
export function curveInfo(def: Def, curve: string): CurveInfo | null {
  if (!/^(circle|polygon|arc):/.test(curve)) return null;
  const verts = [...new Set(curveEdges(def, curve).flatMap((id) => [def.edges.get(id)!.a, def.edges.get(id)!.b]))].map((v) => pointOf(def, v));
  if (verts.length < 3) return null;
  // Three corners far apart in the list fix the circle, such as places 0, 8 and 16 of 24; close
  // neighbours would make it inexact.
  const [a, b, c] = [verts[0], verts[Math.floor(verts.length / 3)], verts[Math.floor((2 * verts.length) / 3)]];
  const [u, w] = [sub(b, a), sub(c, a)];
  const n = cross(u, w);
  const nn = dot(n, n);
  if (nn < 1e-24) return null;
  // The point equally far from all three corners. With u = [2, 0, 0] and w = [0, 2, 0] it lies at
  // [1, 1, 0] from `a`.
  const center = add(a, add(scale(cross(n, u), dot(w, w)), cross(w, n), dot(u, u)), 1 / (2 * nn));
  const radius = distance(center, a);
  // One corner that was moved off the circle is enough to give null.
  return verts.every((p) => Math.abs(distance(center, p) - radius) < 1e-4 * radius + EPS) ? { round: true, center, radius, n: unit(n) } : null;
}

/// Cuts an edge into equal parts. Gives the new edges.
export function divideEdge(def: Def, id: number, n: number): number[] {
  const edge = def.edges.get(id);
  if (!edge || n < 2) return edge ? [id] : [];
  const { a, b, soft, hidden, curve } = edge;
  const row = [a, ...Array.from({ length: n - 1 }, (_, i) => vAdd(def, mix(pointOf(def, a), pointOf(def, b), (i + 1) / n))), b];
  for (const { loops } of def.faces.values()) {
    for (const loop of loops) {
      // A loop can run along the edge either way. With a row of 2, 8, 9, 1 the loop 1, 2, 3
      // becomes 1, 9, 8, 2, 3.
      const at = loop.findIndex((v, i) => (v === a && loop[(i + 1) % loop.length] === b) || (v === b && loop[(i + 1) % loop.length] === a));
      if (at >= 0) loop.splice(at + 1, 0, ...(loop[at] === a ? row.slice(1, -1) : row.slice(1, -1).reverse()));
    }
  }
  eRemove(def, id);
  return row.slice(1).flatMap((v, i) => eAdd(def, row[i], v, soft, curve, hidden) ?? []);
}

/// Cuts a curve into parts of equal length, which are curves of their own. Gives the edges of all of them.
export function divideCurve(def: Def, curve: string, n: number): number[] {
  const left = new Set(curveEdges(def, curve));
  const at = new Map<number, number[]>();
  for (const id of left) for (const v of [def.edges.get(id)!.a, def.edges.get(id)!.b]) at.set(v, [...(at.get(v) ?? []), id]);
  // An open curve starts at a vertex with one edge of its own. A closed one has no such end and
  // starts at the first vertex found.
  const start = [...at].find(([, ids]) => ids.length === 1)?.[0] ?? [...at.keys()][0];
  const row: { id: number; from: number; to: number; size: number }[] = [];
  for (let v = start, id = at.get(v)?.find((each) => left.has(each)); id !== undefined; id = at.get(v)?.find((each) => left.has(each))) {
    left.delete(id);
    const { a, b } = def.edges.get(id)!;
    row.push({ id, from: v, to: a === v ? b : a, size: distance(pointOf(def, a), pointOf(def, b)) });
    v = row.at(-1)!.to;
  }
  const part = row.reduce((sum, { size }) => sum + size, 0) / n;
  const made: number[] = [];
  const kind = /^(circle|polygon):/.test(curve) ? 'arc' : curve.split(':')[0];
  let [gone, count, own] = [0, 1, newCurve(def, kind)];
  const take = (a: number, b: number) => {
    // Splitting gives the pieces new ids, so the edge is looked up by its ends.
    const id = edgeBetween(def, a, b)!;
    def.edges.get(id)!.curve = own;
    made.push(id);
  };
  for (const { id, from, to, size } of row) {
    let v = from;
    let edge = id;
    // Only n - 1 cuts are made; the last part takes what remains. Two edges of length 3 in three
    // parts are cut at 2 and at 4, which is a third of the way along the second.
    while (count < n && count * part <= gone + size + EPS) {
      const s = (count * part - gone) / size;
      // A cut that falls on an end of the edge uses the vertex there, so no edge of almost no
      // length arises.
      if (s < 1 - EPS / size) {
        const cut = s * size > EPS ? vAdd(def, mix(pointOf(def, from), pointOf(def, to), s)) : v;
        if (cut !== v) {
          splitEdge(def, edge, cut);
          take(v, cut);
          edge = edgeBetween(def, cut, to)!;
          v = cut;
        }
      } else {
        take(v, to);
        v = to;
      }
      own = newCurve(def, kind);
      count++;
    }
    if (v !== to) take(v, to);
    gone += size;
  }
  def.splines.delete(curve);
  return made;
}

export { frame, length };
