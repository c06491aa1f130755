/// Makes the triangles of closed solids face outward. Files have shells inside out, and shells whose faces do
/// not agree among themselves. A sound solid is told by sums over its triangles alone; only others are
/// walked from neighbour to neighbour.

import type { Bounds, Mesh } from './mesh';

/// Turns what faces inward. An open mesh gets neighbours that agree, and keeps the way most of it faces.
export function outward(mesh: Mesh): Mesh {
  const sound = soundVolume(mesh);
  if (sound !== undefined) return sound < 0 ? mesh.flip() : mesh;
  const { pos, nrm, idx } = mesh;
  const turned = new Uint8Array(mesh.vertexCount);
  for (const { triangles, against } of pieces(mesh)) {
    const flip = faceInward(pos, idx, triangles, against);
    for (const t of triangles) {
      if (against.has(t) === flip) continue;
      const k = t * 3;
      const b = idx[k + 1];
      idx[k + 1] = idx[k + 2];
      idx[k + 2] = b;
      for (let i = 0; i < 3; i++) turned[idx[k + i]] = 1;
    }
  }
  for (let v = 0; v < turned.length; v++) if (turned[v]) for (let k = v * 3; k < v * 3 + 3; k++) nrm[k] = -nrm[k];
  return mesh;
}

/// The signed volume of a mesh that is closed and whose faces agree, else undefined. Over such a surface the
/// normals sum to nothing, and x, y and z times their part of the normal each sum to the volume.
function soundVolume({ pos, idx }: Mesh): number | undefined {
  if (!idx.length) return 0;
  const [ox, oy, oz] = [pos[idx[0] * 3], pos[idx[0] * 3 + 1], pos[idx[0] * 3 + 2]];
  let area = 0;
  let [sx, sy, sz] = [0, 0, 0];
  let [vx, vy, vz] = [0, 0, 0];
  for (let k = 0; k < idx.length; k += 3) {
    const a = idx[k] * 3;
    const b = idx[k + 1] * 3;
    const c = idx[k + 2] * 3;
    const ax = pos[a] - ox;
    const ay = pos[a + 1] - oy;
    const az = pos[a + 2] - oz;
    const bx = pos[b] - ox;
    const by = pos[b + 1] - oy;
    const bz = pos[b + 2] - oz;
    const cx = pos[c] - ox;
    const cy = pos[c + 1] - oy;
    const cz = pos[c + 2] - oz;
    const nx = (by - ay) * (cz - az) - (bz - az) * (cy - ay);
    const ny = (bz - az) * (cx - ax) - (bx - ax) * (cz - az);
    const nz = (bx - ax) * (cy - ay) - (by - ay) * (cx - ax);
    area += Math.abs(nx) + Math.abs(ny) + Math.abs(nz);
    sx += nx;
    sy += ny;
    sz += nz;
    vx += nx * (ax + bx + cx);
    vy += ny * (ay + by + cy);
    vz += nz * (az + bz + cz);
  }
  if (Math.abs(sx) + Math.abs(sy) + Math.abs(sz) > area * 1e-5) return undefined;
  const most = Math.max(Math.abs(vx), Math.abs(vy), Math.abs(vz));
  return Math.abs(vx - vy) + Math.abs(vy - vz) > most * 1e-3 ? undefined : vx / 6;
}

/// Triangles that hang together, and those of them that run against the first.
interface Piece {
  triangles: number[];
  against: Set<number>;
}

function pieces({ pos, idx, bounds }: Mesh): Piece[] {
  const place = placesOf(pos, bounds);
  const corner = idx.map((v) => place[v]);
  const span = pos.length / 3;
  // every edge with the triangles along it, a triangle counted from -1 down where it runs backward
  const edges = new Map<number, number[]>();
  const edgeOf = (t: number, i: number): { key: number; forward: boolean } => {
    const a = corner[t * 3 + i];
    const b = corner[t * 3 + ((i + 1) % 3)];
    return a < b ? { key: a * span + b, forward: true } : { key: b * span + a, forward: false };
  };
  const count = idx.length / 3;
  for (let t = 0; t < count; t++) {
    for (let i = 0; i < 3; i++) {
      const { key, forward } = edgeOf(t, i);
      const along = edges.get(key);
      if (along) along.push(forward ? t : -t - 1);
      else edges.set(key, [forward ? t : -t - 1]);
    }
  }
  const out: Piece[] = [];
  const seen = new Uint8Array(count);
  for (let start = 0; start < count; start++) {
    if (seen[start]) continue;
    seen[start] = 1;
    const piece: Piece = { triangles: [start], against: new Set() };
    for (let at = 0; at < piece.triangles.length; at++) {
      const t = piece.triangles[at];
      for (let i = 0; i < 3; i++) {
        const { key, forward } = edgeOf(t, i);
        const along = edges.get(key) ?? [];
        if (along.length !== 2) continue;
        for (const other of along) {
          const n = other < 0 ? -other - 1 : other;
          if (seen[n]) continue;
          seen[n] = 1;
          piece.triangles.push(n);
          // neighbours agree when they run along their edge in opposite ways
          if (other >= 0 === forward !== piece.against.has(t)) piece.against.add(n);
        }
      }
    }
    out.push(piece);
  }
  return out;
}

/// For each vertex the first one in its place, to a millionth of the size. Points that faces share are the
/// same to the last digit nearly always, so neighbouring cells are not looked into.
function placesOf(pos: Float64Array, bounds: Bounds | undefined): Int32Array {
  const low = bounds?.min ?? [0, 0, 0];
  const size = bounds ? Math.max(...bounds.max.map((high, k) => high - low[k])) : 1;
  const grid = 1e6 / (size || 1);
  const count = pos.length / 3;
  let slots = 16;
  while (slots < count * 2) slots *= 2;
  const table = new Int32Array(slots).fill(-1);
  const cells = new Int32Array(pos.length);
  for (let k = 0; k < pos.length; k++) cells[k] = Math.round((pos[k] - low[k % 3]) * grid);
  const out = new Int32Array(count);
  for (let v = 0; v < count; v++) {
    const [x, y, z] = [cells[v * 3], cells[v * 3 + 1], cells[v * 3 + 2]];
    let slot = (Math.imul(x, 73856093) ^ Math.imul(y, 19349663) ^ Math.imul(z, 83492791)) >>> 0;
    for (slot = (slot ^ (slot >>> 15)) & (slots - 1); ; slot = (slot + 1) & (slots - 1)) {
      const w = table[slot];
      if (w < 0) table[slot] = v;
      if (w < 0 || (cells[w * 3] === x && cells[w * 3 + 1] === y && cells[w * 3 + 2] === z)) {
        out[v] = w < 0 ? v : w;
        break;
      }
    }
  }
  return out;
}

/// Whether a piece, once its triangles agree, looks inward; for an open one, whether most of it is turned.
function faceInward(pos: Float64Array, idx: Uint32Array, triangles: readonly number[], against: ReadonlySet<number>): boolean {
  const o = idx[triangles[0] * 3] * 3;
  const sum = [0, 0, 0];
  let [volume, area, left] = [0, 0, 0];
  for (const t of triangles) {
    const [a, b, c] = [0, 1, 2].map((i) => [0, 1, 2].map((k) => pos[idx[t * 3 + i] * 3 + k] - pos[o + k]));
    const u = b.map((v, k) => v - a[k]);
    const w = c.map((v, k) => v - a[k]);
    const n = [u[1] * w[2] - u[2] * w[1], u[2] * w[0] - u[0] * w[2], u[0] * w[1] - u[1] * w[0]];
    const sign = against.has(t) ? -1 : 1;
    const size = Math.hypot(n[0], n[1], n[2]);
    area += size;
    left += size * sign;
    for (let k = 0; k < 3; k++) {
      sum[k] += n[k] * sign;
      volume += n[k] * sign * a[k];
    }
  }
  return Math.hypot(sum[0], sum[1], sum[2]) <= area * 1e-3 ? volume < 0 : left < 0;
}
