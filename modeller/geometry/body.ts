/// Closed surfaces as bodies: which side of a face is inside, and where two faces cross. A push that runs into other
/// parts of its solid asks both, so that what comes out is one closed surface again.

import { inPolygon, nearestOn, type Point } from '../../base/plane';
import { boxesOf, BoxTree } from '../view/box-tree';
import { type Def, edgeFaces, faceTris, frame, key, type Plane, pointOf, to2 } from './def';
import { add, cross, dot, EPS, length, scale, sub, unit, type Vec3 } from './vec';

export type Corners = readonly [Vec3, Vec3, Vec3];

/// Directions that run along nothing that people draw.
const TILTS = [[0.137, 0.311], [-0.273, 0.119], [0.223, -0.357], [-0.181, -0.239], [0.417, 0.083], [-0.061, 0.457], [0.317, 0.293]] as const;

export class Body {
  private readonly tree: BoxTree;

  constructor(private readonly tris: readonly Corners[]) {
    this.tree = new BoxTree(boxesOf(tris.length, (i) => tris[i], 1e-9));
  }

  /// Whether the place just beside a point is inside, on the side to which a direction points. The point may lie on the
  /// surface itself.
  holds(p: Vec3, side: Vec3): boolean {
    const { u, v } = frame(side);
    let odd = false;
    for (const [a, b] of TILTS) {
      const way = unit(add(add(side, u, a), v, b));
      let clear = true;
      let count = 0;
      this.tree.ray(p, way, (i) => {
        const hit = strike(p, way, this.tris[i]);
        if (hit === 'edge') return !(clear = false);
        if (hit === 'through') count++;
        return false;
      });
      odd = count % 2 === 1;
      if (clear) return odd;
    }
    return odd;
  }
}

function strike(o: Vec3, d: Vec3, [a, b, c]: Corners): 'through' | 'edge' | null {
  const [e1, e2] = [sub(b, a), sub(c, a)];
  const p = cross(d, e2);
  const det = dot(e1, p);
  const size = length(cross(e1, e2));
  if (size < 1e-14 || Math.abs(det) < 1e-9 * size) return null;
  const s = sub(o, a);
  const u = dot(s, p) / det;
  const q = cross(s, e1);
  const v = dot(d, q) / det;
  const t = dot(e2, q) / det;
  const inner = Math.min(u, v, 1 - u - v);
  if (inner < -1e-9 || t <= 2 * EPS) return null;
  return inner < 1e-9 ? 'edge' : 'through';
}

/// The faces of the closed surfaces of a definition: those that hang together over their edges and leave none open.
export function closedFaces(def: Def): Set<number> {
  const sides = edgeFaces(def);
  const closed = new Set<number>();
  const seen = new Set<number>();
  for (const start of def.faces.keys()) {
    if (seen.has(start)) continue;
    seen.add(start);
    const part = [start];
    let whole = true;
    for (const id of part) {
      for (const loop of def.faces.get(id)!.loops) {
        for (let i = 0; i < loop.length; i++) {
          const beside = sides.get(key(loop[i], loop[(i + 1) % loop.length]))!;
          if (beside.length % 2) whole = false;
          for (const other of beside) {
            if (seen.has(other)) continue;
            seen.add(other);
            part.push(other);
          }
        }
      }
    }
    if (whole) for (const id of part) closed.add(id);
  }
  return closed;
}

export function trisOf(def: Def, faces: Iterable<number>): Corners[] {
  const found: Corners[] = [];
  for (const id of faces) for (const tri of faceTris(def, def.faces.get(id)!)) found.push(tri.map((v) => pointOf(def, v)) as unknown as Corners);
  return found;
}

export interface Flat {
  plane: Plane;
  loops: readonly (readonly Vec3[])[];
}

export const NONE = 1e-10; // m, what rounding makes of no distance

/// The lines in which two flat faces cross or touch.
export function crossings(a: Flat, b: Flat): [Vec3, Vec3][] {
  const way = cross(a.plane.n, b.plane.n);
  const size = length(way);
  if (size < 1e-7) return [];
  const u = scale(way, 1 / size);
  // a point of both planes
  const o = scale(add(scale(cross(b.plane.n, way), a.plane.d), cross(way, a.plane.n), b.plane.d), 1 / (size * size));
  const cuts: number[] = [];
  const flat = [a, b].map(({ plane, loops }) => {
    const axes = frame(plane.n);
    const side = cross(plane.n, u);
    for (const loop of loops) {
      loop.forEach((p, i) => {
        const q = loop[(i + 1) % loop.length];
        const [dp, dq] = [dot(sub(p, o), side), dot(sub(q, o), side)];
        const [tp, tq] = [dot(sub(p, o), u), dot(sub(q, o), u)];
        if (Math.abs(dp) <= NONE) cuts.push(tp);
        if (Math.abs(dq) <= NONE) cuts.push(tq);
        if (Math.abs(dp) > NONE && Math.abs(dq) > NONE && dp * dq < 0) cuts.push(tp + ((tq - tp) * dp) / (dp - dq));
      });
    }
    return { axes, polys: loops.map((loop) => loop.map((p) => to2(axes, p))) };
  });
  cuts.sort((s, t) => s - t);
  const found: [Vec3, Vec3][] = [];
  for (let i = 1; i < cuts.length; i++) {
    if (cuts[i] - cuts[i - 1] <= EPS) continue;
    const middle = add(o, u, (cuts[i] + cuts[i - 1]) / 2);
    if (flat.every(({ axes, polys }) => inArea(polys, to2(axes, middle)) !== 'outside')) found.push([add(o, u, cuts[i - 1]), add(o, u, cuts[i])]);
  }
  return found;
}

/// Where a point lies of an area with holes.
export function inArea(polys: readonly Point[][], p: Point): 'inside' | 'border' | 'outside' {
  const border = polys.some((poly) =>
    poly.some((a, i) => {
      const b = poly[(i + 1) % poly.length];
      const s = nearestOn(p, a, b);
      return Math.hypot(p[0] - a[0] - (b[0] - a[0]) * s, p[1] - a[1] - (b[1] - a[1]) * s) <= EPS;
    }),
  );
  return border ? 'border' : polys.filter((poly) => inPolygon(poly, p)).length % 2 === 1 ? 'inside' : 'outside';
}
