/// Where a surface ends: the edges that only one triangle has, and the flat underside that closes a body below them.

import { Mesh } from './mesh';
import type { Surface } from './surface';

export type Edge = [from: number, to: number];

/// The outer edges, each as its triangle runs.
export function borderOf(surface: Surface): Edge[] {
  const { X, tris } = surface;
  // round an inner vertex the far edges of its triangles close, so these differences add up to nothing
  const open = new Float64Array(X.length);
  for (let i = 0; i < tris.length; i += 3) {
    const [a, b, c] = [tris[i], tris[i + 1], tris[i + 2]];
    open[a] += b - c;
    open[b] += c - a;
    open[c] += a - b;
  }
  const found = new Map<number, Edge>();
  surface.eachEdge((a, b) => {
    if (open[a] && open[b] && !found.delete(b * X.length + a)) found.set(a * X.length + b, [a, b]);
  });
  return [...found.values()];
}

/// Triangles between the vertices of the border, seen from below, that cover what the surface covers.
export function undersideOf(surface: Surface, border: readonly Edge[]): number[][] {
  const { X, Y, ox, oy } = surface;
  const numbers = [...new Set(border.flat())];
  const local = new Map(numbers.map((v, i) => [v, i]));
  const mesh = Mesh.over(Float64Array.from(numbers, (v) => X[v]), Float64Array.from(numbers, (v) => Y[v]));
  for (const [a, b] of border) mesh.constrain(local.get(a)!, local.get(b)!);
  const found: number[][] = [];
  for (let t = 0; t < mesh.tri.length; t += 3) {
    const [a, b, c] = [numbers[mesh.tri[t]], numbers[mesh.tri[t + 1]], numbers[mesh.tri[t + 2]]];
    if (surface.triangleAt((X[a] + X[b] + X[c]) / 3 + ox, (Y[a] + Y[b] + Y[c]) / 3 + oy) >= 0) found.push([a, c, b]);
  }
  return found;
}
