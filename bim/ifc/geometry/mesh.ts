/// The triangle mesh that every builder of the geometry kernel yields, in flat growing arrays. Triangles
/// run counter-clockwise seen from the side they face. Positions are 64-bit, since models lie far from the
/// origin; nothing here makes an object per vertex except the calls that take points.

import { doubles, floats, integers, wholes } from './arrays';
import { planeTriangulate } from './faces/triangulate';
import { newell, norm, normalMatrix, type Matrix, type Vec, type Vec3 } from './math';

export interface Bounds {
  min: Vec3;
  max: Vec3;
}

export class Mesh {
  vertexCount = 0;
  indexCount = 0;
  private p: Float64Array;
  private n: Float32Array;
  private i: Uint32Array;
  private views: { pos: Float64Array; nrm: Float32Array; idx: Uint32Array } | undefined;

  /// `vertices` and `triangles` are only how much to set aside; the mesh grows as needed.
  constructor(vertices = 0, triangles = 0) {
    this.p = doubles(vertices * 3);
    this.n = floats(vertices * 3);
    this.i = wholes(triangles * 3);
  }

  private get view(): { pos: Float64Array; nrm: Float32Array; idx: Uint32Array } {
    this.views ??= {
      pos: this.p.subarray(0, this.vertexCount * 3),
      nrm: this.n.subarray(0, this.vertexCount * 3),
      idx: this.i.subarray(0, this.indexCount),
    };
    return this.views;
  }

  /// x, y, z per vertex. Like `nrm` and `idx` this is a window on the mesh: writing into it changes the
  /// mesh, and it is out of date once something is added.
  get pos(): Float64Array {
    return this.view.pos;
  }

  get nrm(): Float32Array {
    return this.view.nrm;
  }

  get idx(): Uint32Array {
    return this.view.idx;
  }

  get isEmpty(): boolean {
    return this.indexCount === 0;
  }

  /// Makes room for so many more vertices and triangles at once.
  reserve(vertices: number, triangles: number): void {
    const v = (this.vertexCount + vertices) * 3;
    if (v > this.p.length) {
      const size = Math.max(v, this.p.length * 2, 48);
      const p = doubles(size);
      const n = floats(size);
      p.set(this.p);
      n.set(this.n);
      this.p = p;
      this.n = n;
    }
    const t = this.indexCount + triangles * 3;
    if (t > this.i.length) {
      const i = wholes(Math.max(t, this.i.length * 2, 48));
      i.set(this.i);
      this.i = i;
    }
    this.views = undefined;
  }

  /// Adds a vertex and gives its index.
  vertex(p: Vec, n: Vec): number {
    return this.put(p[0], p[1], p[2], n[0], n[1], n[2]);
  }

  /// `vertex` for callers that have bare numbers.
  put(x: number, y: number, z: number, nx: number, ny: number, nz: number): number {
    const at = this.vertexCount * 3;
    if (at + 3 > this.p.length) this.reserve(1, 0);
    this.p[at] = x;
    this.p[at + 1] = y;
    this.p[at + 2] = z;
    this.n[at] = nx;
    this.n[at + 1] = ny;
    this.n[at + 2] = nz;
    this.views = undefined;
    return this.vertexCount++;
  }

  triangle(a: number, b: number, c: number): void {
    const at = this.indexCount;
    if (at + 3 > this.i.length) this.reserve(0, 1);
    this.i[at] = a;
    this.i[at + 1] = b;
    this.i[at + 2] = c;
    this.indexCount = at + 3;
    this.views = undefined;
  }

  /// Adds a planar polygon, the outer ring first and its holes after it, facing the side from which the
  /// outer ring runs counter-clockwise.
  polygon(rings: readonly (readonly Vec[])[]): void {
    const triangles = planeTriangulate(rings);
    if (!triangles.length) return;
    const [nx, ny, nz] = norm(newell(rings[0]));
    const base = this.vertexCount;
    for (const ring of rings) for (const p of ring) this.put(p[0], p[1], p[2], nx, ny, nz);
    this.reserve(0, triangles.length / 3);
    for (let k = 0; k < triangles.length; k++) this.i[this.indexCount++] = base + triangles[k];
  }

  /// Gives the vertices from `firstVertex` on the one normal of the plane that the triangles from index
  /// `firstIndex` on lie in.
  faceFlat(firstVertex: number, firstIndex: number): void {
    const { p, n, i } = this;
    let [x, y, z] = [0, 0, 0];
    for (let k = firstIndex; k < this.indexCount; k += 3) {
      const [a, b, c] = [i[k] * 3, i[k + 1] * 3, i[k + 2] * 3];
      const [ux, uy, uz] = [p[b] - p[a], p[b + 1] - p[a + 1], p[b + 2] - p[a + 2]];
      const [vx, vy, vz] = [p[c] - p[a], p[c + 1] - p[a + 1], p[c + 2] - p[a + 2]];
      x += uy * vz - uz * vy;
      y += uz * vx - ux * vz;
      z += ux * vy - uy * vx;
    }
    const l = Math.sqrt(x * x + y * y + z * z) || 1;
    for (let k = firstVertex * 3; k < this.vertexCount * 3; k += 3) {
      n[k] = x / l;
      n[k + 1] = y / l;
      n[k + 2] = z / l;
    }
  }

  /// Adds another mesh, carried through `m` when it is given. A mirroring matrix turns the triangles over,
  /// so that they face the way they did.
  append(mesh: Mesh, m?: Matrix): this {
    this.reserve(mesh.vertexCount, mesh.indexCount / 3);
    const from = this.vertexCount;
    this.p.set(mesh.pos, from * 3);
    this.n.set(mesh.nrm, from * 3);
    const idx = mesh.idx;
    const at = this.indexCount;
    for (let k = 0; k < idx.length; k++) this.i[at + k] = idx[k] + from;
    this.vertexCount += mesh.vertexCount;
    this.indexCount += idx.length;
    if (m) this.carry(m, from, at);
    return this;
  }

  /// Carries the whole mesh through `m`; as with `append`, mirrored triangles are turned over.
  transform(m: Matrix): this {
    this.carry(m, 0, 0);
    return this;
  }

  private carry(m: Matrix, firstVertex: number, firstIndex: number): void {
    const { p, n } = this;
    const [a, b, c, , d, e, f, , g, h, j, , ox, oy, oz] = m;
    const [na, nb, nc, nd, ne, nf, ng, nh, nj] = normalMatrix(m);
    const end = this.vertexCount * 3;
    for (let k = firstVertex * 3; k < end; k += 3) {
      const x = p[k];
      const y = p[k + 1];
      const z = p[k + 2];
      p[k] = a * x + d * y + g * z + ox;
      p[k + 1] = b * x + e * y + h * z + oy;
      p[k + 2] = c * x + f * y + j * z + oz;
      const u = n[k];
      const v = n[k + 1];
      const w = n[k + 2];
      const nx = na * u + nd * v + ng * w;
      const ny = nb * u + ne * v + nh * w;
      const nz = nc * u + nf * v + nj * w;
      const l = Math.sqrt(nx * nx + ny * ny + nz * nz) || 1;
      n[k] = nx / l;
      n[k + 1] = ny / l;
      n[k + 2] = nz / l;
    }
    const mirrors = a * (e * j - f * h) - d * (b * j - c * h) + g * (b * f - c * e) < 0;
    if (mirrors) this.reverse(firstIndex);
  }

  private reverse(firstIndex: number): void {
    const { i } = this;
    for (let k = firstIndex; k < this.indexCount; k += 3) {
      const b = i[k + 1];
      i[k + 1] = i[k + 2];
      i[k + 2] = b;
    }
  }

  /// Turns every triangle and normal to face the other way.
  flip(): this {
    this.reverse(0);
    const { n } = this;
    for (let k = 0; k < this.vertexCount * 3; k++) n[k] = -n[k];
    return this;
  }

  copy(): Mesh {
    return new Mesh(this.vertexCount, this.indexCount / 3).append(this);
  }

  /// The corners of all positions, or undefined without any.
  get bounds(): Bounds | undefined {
    if (!this.vertexCount) return undefined;
    const { p } = this;
    let x0 = p[0];
    let y0 = p[1];
    let z0 = p[2];
    let x1 = x0;
    let y1 = y0;
    let z1 = z0;
    for (let k = 3; k < this.vertexCount * 3; k += 3) {
      const x = p[k];
      const y = p[k + 1];
      const z = p[k + 2];
      if (x < x0) x0 = x;
      if (x > x1) x1 = x;
      if (y < y0) y0 = y;
      if (y > y1) y1 = y;
      if (z < z0) z0 = z;
      if (z > z1) z1 = z;
    }
    return { min: [x0, y0, z0], max: [x1, y1, z1] };
  }

  /// The signed volume, positive when the triangles of a closed mesh face outward.
  get volume(): number {
    const { p, i } = this;
    if (!this.indexCount) return 0;
    // measured from the first corner, so that a solid far from the origin keeps its digits
    const o = i[0] * 3;
    const ox = p[o];
    const oy = p[o + 1];
    const oz = p[o + 2];
    let sum = 0;
    for (let k = 0; k < this.indexCount; k += 3) {
      const a = i[k] * 3;
      const b = i[k + 1] * 3;
      const c = i[k + 2] * 3;
      const ax = p[a] - ox;
      const ay = p[a + 1] - oy;
      const az = p[a + 2] - oz;
      const bx = p[b] - ox;
      const by = p[b + 1] - oy;
      const bz = p[b + 2] - oz;
      const cx = p[c] - ox;
      const cy = p[c + 1] - oy;
      const cz = p[c + 2] - oz;
      sum += ax * (by * cz - bz * cy) + ay * (bz * cx - bx * cz) + az * (bx * cy - by * cx);
    }
    return sum / 6;
  }

  /// Positions and triangles with vertices closer than `tol` made one; triangles that lose a corner by it
  /// are left out.
  welded(tol: number): { pos: Float64Array; idx: Uint32Array } {
    const { pos, idx } = this;
    const places = weld(pos, tol);
    const kept = integers(this.vertexCount).fill(-1);
    const out = doubles(pos.length);
    let count = 0;
    for (let v = 0; v < this.vertexCount; v++) {
      const to = places[v];
      if (kept[to] < 0) {
        out[count * 3] = pos[to * 3];
        out[count * 3 + 1] = pos[to * 3 + 1];
        out[count * 3 + 2] = pos[to * 3 + 2];
        kept[to] = count++;
      }
    }
    const triangles = wholes(idx.length);
    let at = 0;
    for (let k = 0; k < idx.length; k += 3) {
      const a = kept[places[idx[k]]];
      const b = kept[places[idx[k + 1]]];
      const c = kept[places[idx[k + 2]]];
      if (a === b || b === c || c === a) continue;
      triangles[at++] = a;
      triangles[at++] = b;
      triangles[at++] = c;
    }
    return { pos: out.subarray(0, count * 3), idx: triangles.subarray(0, at) };
  }

  /// x, y, z, nx, ny, nz per vertex as 32-bit floats, the form in which vertices leave the kernel; written into
  /// an array of that length where one is given.
  vertices(vertices = new Float32Array(this.vertexCount * 6)): Float32Array {
    const { p, n } = this;
    for (let k = 0, o = 0; o < vertices.length; k += 3, o += 6) {
      vertices[o] = p[k];
      vertices[o + 1] = p[k + 1];
      vertices[o + 2] = p[k + 2];
      vertices[o + 3] = n[k];
      vertices[o + 4] = n[k + 1];
      vertices[o + 5] = n[k + 2];
    }
    return vertices;
  }

  interleaved(): { vertices: Float32Array; indices: Uint32Array } {
    return { vertices: this.vertices(), indices: this.i.slice(0, this.indexCount) };
  }
}

/// For each vertex the first one in (about) its place. Vertices are sorted into cells at least four times
/// as wide as the tolerance; only those near a cell's border look into its neighbours.
function weld(pos: Float64Array, tol: number): Int32Array {
  const count = pos.length / 3;
  const places = integers(count);
  if (!count) return places;
  const low = [Infinity, Infinity, Infinity];
  let extent = 0;
  for (let k = 0; k < pos.length; k++) if (pos[k] < low[k % 3]) low[k % 3] = pos[k];
  for (let k = 0; k < pos.length; k++) if (pos[k] - low[k % 3] > extent) extent = pos[k] - low[k % 3];
  // never so narrow that a cell's number leaves 32 bits
  const cell = Math.max(tol * 4, extent / 1e9, Number.MIN_VALUE);
  let size = 16;
  while (size < count * 2) size *= 2;
  const heads = integers(size).fill(-1);
  const later = integers(count);
  const slot = (x: number, y: number, z: number): number => {
    const h = Math.imul(x, 73856093) ^ Math.imul(y, 19349663) ^ Math.imul(z, 83492791);
    return (h ^ (h >>> 15)) & (size - 1);
  };
  for (let v = 0; v < count; v++) {
    const x = pos[v * 3] - low[0];
    const y = pos[v * 3 + 1] - low[1];
    const z = pos[v * 3 + 2] - low[2];
    const x1 = Math.floor((x + tol) / cell);
    const y1 = Math.floor((y + tol) / cell);
    const z1 = Math.floor((z + tol) / cell);
    let found = -1;
    for (let cx = Math.floor((x - tol) / cell); cx <= x1 && found < 0; cx++) {
      for (let cy = Math.floor((y - tol) / cell); cy <= y1 && found < 0; cy++) {
        for (let cz = Math.floor((z - tol) / cell); cz <= z1 && found < 0; cz++) {
          for (let w = heads[slot(cx, cy, cz)]; w >= 0; w = later[w]) {
            const dx = pos[w * 3] - pos[v * 3];
            const dy = pos[w * 3 + 1] - pos[v * 3 + 1];
            const dz = pos[w * 3 + 2] - pos[v * 3 + 2];
            if (dx * dx + dy * dy + dz * dz <= tol * tol) {
              found = w;
              break;
            }
          }
        }
      }
    }
    if (found >= 0) {
      places[v] = found;
      continue;
    }
    places[v] = v;
    const s = slot(Math.floor(x / cell), Math.floor(y / cell), Math.floor(z / cell));
    later[v] = heads[s];
    heads[s] = v;
  }
  return places;
}

/// A box between two corners: the simplest closed mesh.
export function boxMesh(min: Vec, max: Vec): Mesh {
  const at = (k: number): Vec3 => [k & 1 ? max[0] : min[0], k & 2 ? max[1] : min[1], k & 4 ? max[2] : min[2]];
  const mesh = new Mesh(24, 12);
  for (const face of [[0, 2, 3, 1], [4, 5, 7, 6], [0, 1, 5, 4], [2, 6, 7, 3], [0, 4, 6, 2], [1, 3, 7, 5]]) {
    mesh.polygon([face.map(at)]);
  }
  return mesh;
}
