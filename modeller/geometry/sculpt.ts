/// What a brush does to a mesh: one dab moves the points within a ball, most in its middle.

import { FL_SHARP, type Mesh } from './mesh';
import { C_HFL, C_P } from './mesh-journal';
import type { MeshDef } from './mesh-def';
import { add, cross, dot, length, scale, sub, type Vec3 } from './vec';

export const BRUSHES = ['pull', 'inflate', 'smooth', 'flatten', 'pinch', 'grab'] as const;
export type BrushKind = (typeof BRUSHES)[number];

export interface Dab {
  kind: BrushKind;
  p: Vec3;
  radius: number;
  strength: number; // up to 1
  inward?: boolean;
}

export interface Held {
  v: number;
  weight: number;
  from: Vec3;
}

/// The points within a ball, but none of a side that looks the other way.
export function within(mesh: Mesh, p: Vec3, radius: number, n?: Vec3): Held[] {
  const { P } = mesh;
  const found: Held[] = [];
  const rr = radius * radius;
  for (let v = 0; v < mesh.nv; v++) {
    const [x, y, z] = [P[v * 3] - p[0], P[v * 3 + 1] - p[1], P[v * 3 + 2] - p[2]];
    const away = (x * x + y * y + z * z) / rr;
    if (away >= 1 || mesh.vertDead(v) || mesh.vHe[v] < 0 || (n && dot(normalAt(mesh, v), n) < -0.2)) continue;
    found.push({ v, weight: (1 - away) ** 2, from: mesh.pos(v) });
  }
  return found;
}

function normalAt(mesh: Mesh, v: number): Vec3 {
  const count = mesh._walk(v);
  let sum: Vec3 = [0, 0, 0];
  for (const h of mesh.ring(count)) {
    const [x, y, z] = mesh.faceNormalRaw(mesh.hF[h]);
    sum = add(sum, [x, y, z]);
  }
  const size = Math.hypot(...sum);
  return size ? scale(sum, 1 / size) : sum;
}

/// The mean of a point's neighbours. On an open border only those along it count, or the border would shrink.
function around(mesh: Mesh, v: number): Vec3 {
  const ring = mesh.outgoing(v);
  const open = mesh.hTw[mesh.hPv[ring[0]]] < 0;
  const beside = open ? [mesh.hV[mesh.hPv[ring[0]]], mesh.head(ring.at(-1)!)] : ring.map(mesh.head);
  return scale(beside.reduce<Vec3>((sum, each) => add(sum, mesh.pos(each)), [0, 0, 0]), 1 / beside.length);
}

const put = (mesh: Mesh, v: number, p: Vec3): void => p.forEach((value, k) => mesh._w(C_P, v * 3 + k, value));

/// False when the mesh has no point there.
export function dab(mesh: Mesh, n: Vec3, { kind, p, radius, strength, inward }: Dab): boolean {
  const held = within(mesh, p, radius, n);
  const total = held.reduce((sum, { weight }) => sum + weight, 0);
  if (!total) return false;
  const mean = (of: (each: Held) => Vec3): Vec3 => scale(held.reduce<Vec3>((sum, each) => add(sum, of(each), each.weight), [0, 0, 0]), 1 / total);
  const step = radius * 0.12 * strength * (inward ? -1 : 1);
  let to: (each: Held) => Vec3;
  if (kind === 'pull') {
    const way = mean(({ v }) => normalAt(mesh, v));
    to = ({ from, weight }) => add(from, way, step * weight);
  } else if (kind === 'inflate') {
    const ways = new Map(held.map(({ v }) => [v, normalAt(mesh, v)]));
    to = ({ v, from, weight }) => add(from, ways.get(v)!, step * weight);
  } else if (kind === 'smooth') {
    const means = new Map(held.map(({ v }) => [v, around(mesh, v)]));
    to = ({ v, from, weight }) => add(from, sub(means.get(v)!, from), Math.min(1, strength * 1.4) * weight);
    // what is smooth has no hard edges
    for (const { v, weight } of held) if (weight > 0.2) for (const h of mesh.outgoing(v)) for (const each of [h, mesh.hTw[h]]) if (each >= 0 && mesh.hFl[each] & FL_SHARP) mesh._w(C_HFL, each, mesh.hFl[each] & ~FL_SHARP);
  } else if (kind === 'flatten') {
    const [middle, way] = [mean(({ from }) => from), mean(({ v }) => normalAt(mesh, v))];
    to = ({ from, weight }) => add(from, way, (-dot(sub(from, middle), way) / (dot(way, way) || 1)) * strength * weight);
  } else to = ({ from, weight }) => add(from, sub(p, from), 0.25 * strength * weight * (inward ? -1 : 1));
  const moved = held.map((each) => to(each));
  held.forEach(({ v }, i) => put(mesh, v, moved[i]));
  return true;
}

/// Takes what was held along with the pointer.
export const drag = (mesh: Mesh, held: readonly Held[], way: Vec3): void => {
  for (const { v, from, weight } of held) put(mesh, v, add(from, way, weight));
};

/// A place on the shown shape as one on the mesh below it, and how movements are taken down there.
export interface Below {
  p: Vec3;
  n: Vec3; // that the mesh looks along there
  way(v: Vec3): Vec3;
}

export function below(def: MeshDef, face: number, p: Vec3, n: Vec3): Below {
  const { shown, mesh } = def;
  if (shown === mesh) return { p, n, way: (v) => v };
  const corners = shown.faceCorners(face);
  const rest = def.rests();
  let [least, found]: [number, Below] = [-Infinity, { p, n, way: (v) => v }];
  for (let i = 1; i + 1 < corners.length; i++) {
    const three = [corners[0], corners[i], corners[i + 1]];
    const [a, b, c] = three.map((h) => shown.pos(shown.hV[h]));
    const [A, B, C] = three.map(rest);
    const [u, v, U, V] = [sub(b, a), sub(c, a), sub(B, A), sub(C, A)];
    const [out, OUT] = [cross(u, v), cross(U, V)];
    const [size, SIZE] = [dot(out, out), length(OUT)];
    if (!size || !SIZE) continue;
    const parts = (w: Vec3) => [dot(cross(w, v), out) / size, dot(cross(u, w), out) / size, dot(w, out) / Math.sqrt(size)];
    const [s, t] = parts(sub(p, a));
    if (Math.min(s, t, 1 - s - t) <= least) continue;
    least = Math.min(s, t, 1 - s - t);
    const at = add(add(A, U, s), V, t);
    // a mirrored copy has its faces the other way round
    const side = Math.sign(dot(normalAt(mesh, nearest(mesh, at)), OUT)) || 1;
    const up = scale(OUT, side / SIZE);
    found = {
      p: at,
      n: up,
      way(w) {
        const [x, y, z] = parts(w);
        return add(add(scale(U, x), V, y), up, z);
      },
    };
  }
  return found;
}

function nearest(mesh: Mesh, p: Vec3): number {
  let [best, away] = [0, Infinity];
  for (let v = 0; v < mesh.nv; v++) {
    if (mesh.vHe[v] < 0) continue;
    const far = (mesh.P[v * 3] - p[0]) ** 2 + (mesh.P[v * 3 + 1] - p[1]) ** 2 + (mesh.P[v * 3 + 2] - p[2]) ** 2;
    if (far < away) [best, away] = [v, far];
  }
  return best;
}

/// Where a ray first meets the front of a mesh, in the mesh's own axes.
export function hitMesh(mesh: Mesh, { n, tri }: { n: number; tri: Int32Array }, o: Vec3, d: Vec3): { p: Vec3; n: Vec3; face: number } | null {
  const { P, hV } = mesh;
  let [best, face] = [Infinity, -1];
  for (let i = 0; i < n * 3; i += 3) {
    const [a, b, c] = [hV[tri[i]] * 3, hV[tri[i + 1]] * 3, hV[tri[i + 2]] * 3];
    const [ux, uy, uz, wx, wy, wz] = [P[b] - P[a], P[b + 1] - P[a + 1], P[b + 2] - P[a + 2], P[c] - P[a], P[c + 1] - P[a + 1], P[c + 2] - P[a + 2]];
    // Möller and Trumbore, without triangles seen from behind
    const [px, py, pz] = [d[1] * wz - d[2] * wy, d[2] * wx - d[0] * wz, d[0] * wy - d[1] * wx];
    const det = ux * px + uy * py + uz * pz;
    if (det < 1e-14) continue;
    const [sx, sy, sz] = [o[0] - P[a], o[1] - P[a + 1], o[2] - P[a + 2]];
    const u = sx * px + sy * py + sz * pz;
    if (u < 0 || u > det) continue;
    const [qx, qy, qz] = [sy * uz - sz * uy, sz * ux - sx * uz, sx * uy - sy * ux];
    const v = d[0] * qx + d[1] * qy + d[2] * qz;
    if (v < 0 || u + v > det) continue;
    const t = (wx * qx + wy * qy + wz * qz) / det;
    if (t > 0 && t < best) [best, face] = [t, mesh.hF[tri[i]]];
  }
  return face < 0 ? null : { p: add(o, d, best), n: mesh.faceNormal(face), face };
}

