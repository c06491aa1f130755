/// Shapes that travel between the applications as triangle meshes, in millimetres of the element's own frame; how two
/// of them are told apart, and by how much they differ.

import { refuse } from '../../base/refusal';

export interface Mesh {
  positions: Float64Array; // x, y, z for each vertex
  indices: Uint32Array; // three for each triangle
}

/// As it stands in a record: little-endian numbers in base64.
export interface EncodedMesh {
  nv: number;
  nt: number;
  f: 32 | 64; // bits of a coordinate
  v: string;
  i: string;
}

export type Box = [number, number, number, number, number, number]; // least, then greatest

export interface MeshStats {
  triangles: number;
  volume: number; // mm³
  closed: boolean;
  box: Box;
}

export const MOST_TRIANGLES = 400_000;
const QUANTUM = 0.01; // mm: what differs by less is the same shape
const WELD = 0.001; // mm

// ---- in records

export function encodeMesh({ positions, indices }: Mesh, { f32 = false } = {}): EncodedMesh {
  const v = f32 ? Float32Array.from(positions) : positions;
  return { nv: positions.length / 3, nt: indices.length / 3, f: f32 ? 32 : 64, v: base64(v), i: base64(indices) };
}

export function decodeMesh(raw: unknown, { maxTriangles = MOST_TRIANGLES } = {}): Mesh {
  const { nv, nt, f, v, i } = (raw ?? {}) as Record<string, unknown>;
  const count = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 0;
  if (!count(nv) || !count(nt) || (f !== 32 && f !== 64)) bad();
  if (nt > maxTriangles) refuse('partlink.err.toobig', { n: nt, max: maxTriangles });
  const [corners, indices] = [bytesOf(v), bytesOf(i)];
  if (corners.length !== (nv * 3 * f) / 8 || indices.length !== nt * 12) bad();
  const positions = f === 64 ? new Float64Array(corners.buffer) : Float64Array.from(new Float32Array(corners.buffer));
  const mesh = { positions, indices: new Uint32Array(indices.buffer) };
  if (!positions.every(Number.isFinite) || !mesh.indices.every((index) => index < nv)) bad();
  return mesh;
}

function bad(): never {
  return refuse('partlink.err.mesh');
}

function base64(numbers: Float64Array | Float32Array | Uint32Array): string {
  const bytes = new Uint8Array(numbers.buffer, numbers.byteOffset, numbers.byteLength);
  let text = '';
  for (let at = 0; at < bytes.length; at += 0x8000) text += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  return btoa(text);
}

function bytesOf(text: unknown): Uint8Array<ArrayBuffer> {
  if (typeof text !== 'string' || text.length % 4 || !/^[A-Za-z0-9+/]*={0,2}$/.test(text)) bad();
  return Uint8Array.from(atob(text as string), (letter) => letter.charCodeAt(0));
}

// ---- what a shape is

/// Joins the corners of loose triangles, nine numbers each. Those that lie closer together than `tol` become one.
export function localMesh(triangles: ArrayLike<number>, map: (x: number, y: number, z: number) => readonly number[] = (...p) => p, tol = WELD): Mesh {
  if (triangles.length % 9) bad();
  if (triangles.length / 9 > MOST_TRIANGLES) refuse('partlink.err.toobig', { n: triangles.length / 9, max: MOST_TRIANGLES });
  const positions: number[] = [];
  const cells = new Map<string, number[]>(); // vertices by the cell of a grid as fine as the tolerance
  const vertex = (p: readonly number[]): number => {
    if (!p.every(Number.isFinite)) bad();
    const [x, y, z] = p.map((value) => Math.floor(value / tol));
    for (let dx = -1; dx <= 1; dx++) {
      for (let dy = -1; dy <= 1; dy++) {
        for (let dz = -1; dz <= 1; dz++) {
          for (const known of cells.get(`${x + dx},${y + dy},${z + dz}`) ?? []) {
            if (Math.hypot(...[0, 1, 2].map((axis) => positions[known * 3 + axis] - p[axis])) <= tol * 1.001) return known;
          }
        }
      }
    }
    const made = positions.length / 3;
    positions.push(p[0], p[1], p[2]);
    const cell = `${x},${y},${z}`;
    cells.set(cell, [...(cells.get(cell) ?? []), made]);
    return made;
  };
  const indices: number[] = [];
  for (let at = 0; at < triangles.length; at += 9) {
    const corners = [0, 3, 6].map((corner) => vertex(map(triangles[at + corner], triangles[at + corner + 1], triangles[at + corner + 2])));
    if (new Set(corners).size === 3) indices.push(...corners);
  }
  return { positions: Float64Array.from(positions), indices: Uint32Array.from(indices) };
}

/// The same for meshes whose vertices and triangles come in another order. Both applications must agree on it to the
/// last bit, so all of it is 32-bit arithmetic.
export function meshHash({ positions, indices }: Mesh, { q = QUANTUM } = {}): string {
  const START = 0x811c9dc5;
  const fold = (h: number, half: number) => Math.imul(h ^ half, 16777619);
  const folded = (h: number, word: number) => fold(fold(h, word & 0xffff), word >>> 16);
  const vertices = Uint32Array.from({ length: positions.length / 3 }, (_, i) => {
    let h = START;
    for (let axis = 0; axis < 3; axis++) h = folded(h, Math.floor(positions[i * 3 + axis] / q + 0.5) | 0);
    return h;
  });
  let [s1, s2, x1] = [0, 0, 0];
  for (let at = 0; at < indices.length; at += 3) {
    const corners = Uint32Array.of(vertices[indices[at]], vertices[indices[at + 1]], vertices[indices[at + 2]]).sort();
    const h = corners.reduce(folded, START);
    s1 = (s1 + h) | 0;
    s2 = (s2 + Math.imul(h, 0x9e3779b1)) | 0;
    x1 ^= h;
  }
  return [s1, s2 ^ x1].map((word) => (word >>> 0).toString(16).padStart(8, '0')).join('');
}

export function meshStats({ positions, indices }: Mesh): MeshStats {
  const box: Box = [Infinity, Infinity, Infinity, -Infinity, -Infinity, -Infinity];
  for (let i = 0; i < positions.length; i++) {
    box[i % 3] = Math.min(box[i % 3], positions[i]);
    box[(i % 3) + 3] = Math.max(box[(i % 3) + 3], positions[i]);
  }
  let volume = 0;
  const edges = new Map<string, number>();
  for (let at = 0; at < indices.length; at += 3) {
    const [a, b, c] = indices.subarray(at, at + 3);
    const [ax, ay, az, bx, by, bz, cx, cy, cz] = [a, b, c].flatMap((v) => [...positions.subarray(v * 3, v * 3 + 3)]);
    volume += (ax * (by * cz - bz * cy) + ay * (bz * cx - bx * cz) + az * (bx * cy - by * cx)) / 6;
    for (const [from, to] of [[a, b], [b, c], [c, a]]) {
      const name = from < to ? `${from} ${to}` : `${to} ${from}`;
      edges.set(name, (edges.get(name) ?? 0) + (from < to ? 1 : -1));
    }
  }
  return { triangles: indices.length / 3, volume: Math.abs(volume), closed: edges.size > 0 && [...edges.values()].every((sum) => sum === 0), box: positions.length ? box : [0, 0, 0, 0, 0, 0] };
}

export interface Comparison {
  same: boolean;
  before: MeshStats;
  after: MeshStats;
  percent: number | null; // by which the volume grew; null from nothing
}

export function compareMeshes(before: Mesh, after: Mesh, { tol = QUANTUM } = {}): Comparison {
  const [a, b] = [meshStats(before), meshStats(after)];
  return {
    same: meshHash(before) === meshHash(after) && a.box.every((value, i) => Math.abs(value - b.box[i]) <= tol),
    before: a,
    after: b,
    percent: a.volume ? ((b.volume - a.volume) / a.volume) * 100 : null,
  };
}

export const sizeOf = ({ box }: MeshStats): number[] => [0, 1, 2].map((axis) => box[axis + 3] - box[axis]);
