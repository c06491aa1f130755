/// Makes the triangles of closed solids face outward. Files have shells inside out, and shells whose faces do
/// not agree among themselves. A sound solid is told by sums over its triangles alone; only others are
/// walked from neighbour to neighbour.

import { integers, marks } from '../arrays';
import type { Bounds, Mesh } from '../mesh';

/// Turns what faces inward. An open mesh gets neighbours that agree, and keeps the way most of it faces.
export function outward(mesh: Mesh): Mesh {
  const sound = soundVolume(mesh);
  if (sound !== undefined) return sound < 0 ? mesh.flip() : mesh;
  const { pos, nrm, idx } = mesh;
  const count = idx.length / 3;
  const twin = twinsOf(idx, placesOf(pos, mesh.bounds));
  const order = integers(count); // triangles, each piece of the surface in one run
  const seen = marks(count);
  const against = marks(count); // runs against the first triangle of its piece
  const turned = marks(mesh.vertexCount);
  let end = 0;
  for (let first = 0; first < count; first++) {
    if (seen[first]) continue;
    const start = end;
    order[end++] = first;
    seen[first] = 1;
    for (let at = start; at < end; at++) {
      const t = order[at];
      for (let h = t * 3; h < t * 3 + 3; h++) {
        const other = twin[h];
        if (other === NONE) continue;
        const edge = other < 0 ? -other - 1 : other;
        const n = (edge - (edge % 3)) / 3;
        if (seen[n]) continue;
        seen[n] = 1;
        against[n] = other < 0 ? 1 - against[t] : against[t];
        order[end++] = n;
      }
    }
    const flip = facesInward(pos, idx, order, start, end, against) ? 1 : 0;
    for (let at = start; at < end; at++) {
      const k = order[at] * 3;
      if (against[order[at]] === flip) continue;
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

const NONE = 2 ** 31 - 1;

/// For each edge of each triangle the same edge of its only neighbour there: h when the two run opposite
/// ways, as neighbours should, and -h - 1 when they run alike. `NONE` at borders and where more meet.
function twinsOf(idx: Uint32Array, place: Int32Array): Int32Array {
  const count = idx.length;
  let slots = 16;
  while (slots < count * 2) slots *= 2;
  const table = integers(slots).fill(-1);
  const twin = integers(count).fill(NONE);
  const more = marks(count);
  for (let h = 0; h < count; h++) {
    const a = place[idx[h]];
    const b = place[idx[h % 3 === 2 ? h - 2 : h + 1]];
    const hash = Math.imul(Math.min(a, b), 73856093) ^ Math.imul(Math.max(a, b), 19349663);
    for (let slot = (hash ^ (hash >>> 15)) & (slots - 1); ; slot = (slot + 1) & (slots - 1)) {
      const other = table[slot];
      if (other < 0) {
        table[slot] = h;
        break;
      }
      const c = place[idx[other]];
      const d = place[idx[other % 3 === 2 ? other - 2 : other + 1]];
      const alike = a === c && b === d;
      if (!alike && !(a === d && b === c)) continue;
      if (more[other]) {
        if (twin[other] !== NONE) twin[twin[other] < 0 ? -twin[other] - 1 : twin[other]] = NONE;
        twin[other] = NONE;
      } else {
        more[other] = 1;
        twin[other] = alike ? -h - 1 : h;
        twin[h] = alike ? -other - 1 : other;
      }
      break;
    }
  }
  return twin;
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
  const table = integers(slots).fill(-1);
  const cells = integers(pos.length);
  for (let k = 0; k < pos.length; k++) cells[k] = Math.round((pos[k] - low[k % 3]) * grid);
  const out = integers(count);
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
function facesInward(pos: Float64Array, idx: Uint32Array, order: Int32Array, start: number, end: number, against: Uint8Array): boolean {
  const o = idx[order[start] * 3] * 3;
  const [ox, oy, oz] = [pos[o], pos[o + 1], pos[o + 2]];
  let [sx, sy, sz] = [0, 0, 0];
  let [volume, area, left] = [0, 0, 0];
  for (let at = start; at < end; at++) {
    const k = order[at] * 3;
    const [a, b, c] = [idx[k] * 3, idx[k + 1] * 3, idx[k + 2] * 3];
    const ux = pos[b] - pos[a];
    const uy = pos[b + 1] - pos[a + 1];
    const uz = pos[b + 2] - pos[a + 2];
    const vx = pos[c] - pos[a];
    const vy = pos[c + 1] - pos[a + 1];
    const vz = pos[c + 2] - pos[a + 2];
    const sign = against[order[at]] ? -1 : 1;
    const nx = (uy * vz - uz * vy) * sign;
    const ny = (uz * vx - ux * vz) * sign;
    const nz = (ux * vy - uy * vx) * sign;
    const size = Math.sqrt(nx * nx + ny * ny + nz * nz);
    area += size;
    left += size * sign;
    sx += nx;
    sy += ny;
    sz += nz;
    volume += nx * (pos[a] - ox) + ny * (pos[a + 1] - oy) + nz * (pos[a + 2] - oz);
  }
  return Math.hypot(sx, sy, sz) <= area * 1e-3 ? volume < 0 : left < 0;
}
