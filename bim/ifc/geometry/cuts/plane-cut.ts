/// Cuts a mesh with a plane and closes it with a cap. The cut works on triangles over shared vertices and
/// makes one crossing point for each edge, so a closed mesh stays closed without a boolean kernel. Vertices
/// nearly on the plane count as on it, which leaves no slivers beside it.

import { doubles, integers, wholes } from '../arrays';
import { cross, dot, len, norm, perp, type Vec } from '../math';
import { Mesh } from '../mesh';
import { creased } from './crease';
import { ringsOf, trianglesOf } from './outline';
import { normalOf, type Welded } from './welded';

/// The longest side of a mesh's bounds: what its tolerances are measured by.
export function scaleOf(mesh: Mesh): number {
  const b = mesh.bounds;
  return b ? Math.max(b.max[0] - b.min[0], b.max[1] - b.min[1], b.max[2] - b.min[2]) : 0;
}

/// Vertices closer than this part of the mesh's size are one.
export const WELD = 1e-6;

/// The part of a mesh on the side the unit normal `n` points to: where n · p ≥ d. A mesh that lies wholly on
/// that side comes back itself.
export function cutByPlane(mesh: Mesh, n: Vec, d: number): Mesh {
  const size = scaleOf(mesh);
  const tol = size * WELD;
  const [nx, ny, nz] = n;
  const side = sidesOf(mesh.pos, nx, ny, nz, d, tol);
  if (side.behind === 0) return mesh;
  if (side.ahead === 0) return new Mesh(0, 0);

  const faces = mesh.welded(tol);
  const { pos, idx } = faces;
  const known = pos.length / 3;
  const dist = doubles(known);
  for (let v = 0; v < known; v++) {
    const h = nx * pos[v * 3] + ny * pos[v * 3 + 1] + nz * pos[v * 3 + 2] - d;
    dist[v] = Math.abs(h) <= tol ? 0 : h;
  }

  const points: number[] = []; // the crossing points, numbered after the known vertices
  const crossings = new Map<number, Crossing>();
  const groups = new Groups();
  // Flat faces come as triangles. Where their inner edges cross the plane no corner is made: the triangles
  // are taken as one face again.
  const crossing = (a: number, b: number, triangle: number): number => {
    const [low, high] = a < b ? [a, b] : [b, a];
    const key = low * known + high;
    const met = crossings.get(key);
    if (met) {
      if (coplanar(faces, met.triangle, triangle)) {
        met.inner = true;
        groups.join(met.triangle, triangle);
      }
      return met.at;
    }
    const t = dist[low] / (dist[low] - dist[high]);
    for (let k = 0; k < 3; k++) points.push(pos[low * 3 + k] + (pos[high * 3 + k] - pos[low * 3 + k]) * t);
    const at = known + crossings.size;
    crossings.set(key, { at, triangle, inner: false });
    return at;
  };
  const out: number[] = [];
  const cut: { triangle: number; ring: number[] }[] = [];
  for (let k = 0; k < idx.length; k += 3) {
    // turned below until `a` is the only corner on its side
    let [a, b, c] = [idx[k], idx[k + 1], idx[k + 2]];
    const ahead = (dist[a] > 0 ? 1 : 0) + (dist[b] > 0 ? 1 : 0) + (dist[c] > 0 ? 1 : 0);
    const behind = (dist[a] < 0 ? 1 : 0) + (dist[b] < 0 ? 1 : 0) + (dist[c] < 0 ? 1 : 0);
    if (ahead === 0) {
      // a face lying in the plane stays when what it closes lies on the kept side
      if (behind === 0 && dot(normalOf(faces, k), n) < 0) out.push(a, b, c);
      continue;
    }
    if (behind === 0) {
      out.push(a, b, c);
      continue;
    }
    while (ahead === 1 ? dist[a] <= 0 : dist[a] >= 0) [a, b, c] = [b, c, a];
    const ab = dist[b] === 0 ? b : crossing(a, b, k);
    const ac = dist[c] === 0 ? c : crossing(a, c, k);
    cut.push({ triangle: k, ring: ahead === 1 ? [a, ab, ac] : [ab, b, c, ac] });
  }
  if (!out.length && !cut.length) return new Mesh(0, 0);

  const all = doubles(pos.length + points.length);
  all.set(pos);
  all.set(points, pos.length);
  const plan = { x: doubles(all.length / 3), y: doubles(all.length / 3) };
  const inner = new Set<number>();
  for (const met of crossings.values()) if (met.inner) inner.add(met.at);
  const edges = new Map<number, number[]>();
  for (const { triangle, ring } of cut) {
    const group = groups.of(triangle);
    let run = edges.get(group);
    if (!run) edges.set(group, (run = []));
    for (let i = 0; i < ring.length; i++) run.push(ring[i], ring[(i + 1) % ring.length]);
  }
  for (const [triangle, run] of edges) fill(all, run, norm(normalOf(faces, triangle)), plan, inner, out);

  // the cap runs against the edges of the kept faces that lie on the plane
  const border: number[] = [];
  const onPlane = (v: number): boolean => v >= known || dist[v] === 0;
  for (let k = 0; k < out.length; k++) {
    const a = out[k];
    const b = out[k % 3 === 2 ? k - 2 : k + 1];
    if (onPlane(a) && onPlane(b)) border.push(b, a);
  }
  fill(all, border, [-nx, -ny, -nz], plan, undefined, out);
  return creased(compact(all, out));
}

/// Where the plane crosses an edge: the point's number, the first triangle that has the edge, and whether the
/// edge lies inside a flat face.
interface Crossing {
  at: number;
  triangle: number;
  inner: boolean;
}

/// Triangles that belong to one flat face, each named by its first corner's place.
class Groups {
  private readonly parent = new Map<number, number>();

  of(t: number): number {
    let top = t;
    for (let up = this.parent.get(top); up !== undefined; up = this.parent.get(top)) top = up;
    return top;
  }

  join(a: number, b: number): void {
    const [p, q] = [this.of(a), this.of(b)];
    if (p !== q) this.parent.set(q, p);
  }
}

/// Fills the rings that edges make with triangles whose normal is `n`, without the corners in `skip`.
function fill(pos: Float64Array, edges: readonly number[], n: Vec, plan: Flat, skip: ReadonlySet<number> | undefined, out: number[]): void {
  if (!edges.length) return;
  const u = perp(n);
  const v = norm(cross(n, u));
  const { x, y } = plan;
  for (const i of edges) {
    const k = i * 3;
    x[i] = pos[k] * u[0] + pos[k + 1] * u[1] + pos[k + 2] * u[2];
    y[i] = pos[k] * v[0] + pos[k + 1] * v[1] + pos[k + 2] * v[2];
  }
  let rings = ringsOf(edges, plan);
  if (skip?.size) rings = rings.map((ring) => ring.filter((i) => !skip.has(i))).filter((ring) => ring.length > 2);
  for (const corner of trianglesOf(rings, plan)) out.push(corner);
}

interface Flat {
  x: Float64Array;
  y: Float64Array;
}

/// How many vertices lie clearly ahead of a plane and behind it.
export function sidesOf(
  pos: Float64Array,
  nx: number,
  ny: number,
  nz: number,
  d: number,
  tol: number,
): { ahead: number; behind: number } {
  let ahead = 0;
  let behind = 0;
  for (let k = 0; k < pos.length; k += 3) {
    const h = nx * pos[k] + ny * pos[k + 1] + nz * pos[k + 2] - d;
    if (h > tol) ahead++;
    else if (h < -tol) behind++;
  }
  return { ahead, behind };
}

function coplanar(faces: Welded, a: number, b: number): boolean {
  const p = normalOf(faces, a);
  const q = normalOf(faces, b);
  return dot(p, q) >= (1 - 1e-10) * len(p) * len(q);
}

/// Only the vertices that triangles use.
function compact(pos: Float64Array, idx: readonly number[]): Welded {
  const place = integers(pos.length / 3).fill(-1);
  const kept = doubles(pos.length);
  const out = wholes(idx.length);
  let count = 0;
  for (let k = 0; k < idx.length; k++) {
    const v = idx[k];
    if (place[v] < 0) {
      kept[count * 3] = pos[v * 3];
      kept[count * 3 + 1] = pos[v * 3 + 1];
      kept[count * 3 + 2] = pos[v * 3 + 2];
      place[v] = count++;
    }
    out[k] = place[v];
  }
  return { pos: kept.subarray(0, count * 3), idx: out };
}
