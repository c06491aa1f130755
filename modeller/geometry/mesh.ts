/// A polygon mesh of half-edges, for shapes that are kneaded instead of drawn. Elements are slots of columns: a removed
/// one is marked dead and keeps its slot, so slots are safe to remember.
///
/// Around a face, `hNx` runs counter-clockwise seen from the front. Twins run the same edge the other way. The half-edges
/// that leave a vertex form one fan, which begins at `vHe`: on an open border its counter-clockwise end.

import { frame, type PlaneAxes, to2, triangulate } from './def';
import { C_FFL, C_FHE, C_FP, C_HF, C_HFL, C_HNX, C_HPV, C_HTW, C_HV, C_P, C_VFL, C_VHE, LIMITS, MeshJournal } from './mesh-journal';
import { length, type Vec3 } from './vec';

export { LIMITS, MeshError } from './mesh-journal';

export const FL_DEAD = 1;
export const FL_HIDE = 2;
export const FL_SHARP = 4; // a hard edge, drawn as a line
export const FL_SEAM = 8;

const GUARD = 1_000_000; // steps around a vertex, so that a damaged mesh never hangs

export interface MeshInfo {
  verts: number;
  faces: number;
  edges: number;
  boundary: number; // open sides
  loose: number; // vertices without a face
  closed: boolean;
  area: number; // m²
  volume: number | null; // m³
  tris: number;
}

export class Mesh extends MeshJournal {
  private _ring = new Int32Array(64);

  // ---- reading

  faceDead = (f: number): boolean => (this.fFl[f] & FL_DEAD) > 0;
  heDead = (h: number): boolean => (this.hFl[h] & FL_DEAD) > 0;
  vertDead = (v: number): boolean => (this.vFl[v] & FL_DEAD) > 0;
  head = (h: number): number => this.hV[this.hNx[h]];
  pos = (v: number): Vec3 => [this.P[v * 3], this.P[v * 3 + 1], this.P[v * 3 + 2]];

  faceCorners(f: number, out: number[] = []): number[] {
    out.length = 0;
    const { hNx, fHe } = this;
    let h = fHe[f];
    do out.push(h);
    while ((h = hNx[h]) !== fHe[f] && out.length < LIMITS.faceCorners);
    return out;
  }
  faceVerts(f: number, out: number[] = []): number[] {
    this.faceCorners(f, out);
    for (let i = 0; i < out.length; i++) out[i] = this.hV[out[i]];
    return out;
  }
  faceSize = (f: number): number => this.faceCorners(f).length;

  /// Fills the ring with the half-edges that leave a vertex, clockwise, and gives their count.
  _walk(v: number): number {
    const { hTw, hNx } = this;
    const first = this.vHe[v];
    if (first < 0) return 0;
    let n = 0;
    let h = first;
    do {
      if (n === this._ring.length) {
        const longer = new Int32Array(n * 2);
        longer.set(this._ring);
        this._ring = longer;
      }
      this._ring[n++] = h;
      const t = hTw[h];
      if (t < 0) break;
      h = hNx[t];
    } while (h !== first && n < GUARD);
    return n;
  }
  outgoing = (v: number): number[] => [...this.ring(this._walk(v))];
  ring = (count: number): Int32Array => this._ring.subarray(0, count);

  /// A half-edge stands for its edge when it is the lower of both.
  isEdge = (h: number): boolean => !this.heDead(h) && (this.hTw[h] < 0 || this.hTw[h] > h);
  private count(n: number, test: (slot: number) => boolean): number {
    let count = 0;
    for (let i = 0; i < n; i++) if (test(i)) count++;
    return count;
  }
  get vertexCount(): number {
    return this.count(this.nv, (v) => !this.vertDead(v));
  }
  get faceCount(): number {
    return this.count(this.nf, (f) => !this.faceDead(f));
  }
  get edgeCount(): number {
    return this.count(this.nh, this.isEdge);
  }

  /// Twice the face's area along its normal (Newell).
  faceNormalRaw(f: number, out: number[] = [0, 0, 0]): number[] {
    const { P, hV, hNx, fHe } = this;
    let [x, y, z] = [0, 0, 0];
    let h = fHe[f];
    let steps = 0;
    do {
      const a = hV[h] * 3;
      h = hNx[h];
      const b = hV[h] * 3;
      x += (P[a + 1] - P[b + 1]) * (P[a + 2] + P[b + 2]);
      y += (P[a + 2] - P[b + 2]) * (P[a] + P[b]);
      z += (P[a] - P[b]) * (P[a + 1] + P[b + 1]);
    } while (h !== fHe[f] && ++steps < LIMITS.faceCorners);
    [out[0], out[1], out[2]] = [x, y, z];
    return out;
  }
  faceNormal(f: number): Vec3 {
    const [x, y, z] = this.faceNormalRaw(f);
    const size = Math.hypot(x, y, z);
    return size > 0 ? [x / size, y / size, z / size] : [0, 0, 0];
  }
  faceCenter(f: number, out: number[] = [0, 0, 0]): number[] {
    const corners = this.faceVerts(f);
    for (let k = 0; k < 3; k++) out[k] = corners.reduce((sum, v) => sum + this.P[v * 3 + k], 0) / corners.length;
    return out;
  }
  facePlanar(f: number, tol = 1e-6): boolean {
    const n = this.faceNormal(f);
    const c = this.faceCenter(f);
    return this.faceVerts(f).every((v) => Math.abs(n.reduce((sum, value, k) => sum + value * (this.P[v * 3 + k] - c[k]), 0)) <= tol);
  }

  bounds(): { min: Vec3; max: Vec3 } | null {
    const [min, max] = [[Infinity, Infinity, Infinity], [-Infinity, -Infinity, -Infinity]];
    for (let v = 0; v < this.nv; v++) {
      if (this.vertDead(v)) continue;
      for (let k = 0; k < 3; k++) {
        const value = this.P[v * 3 + k];
        if (value < min[k]) min[k] = value;
        if (value > max[k]) max[k] = value;
      }
    }
    return min[0] <= max[0] ? { min: min as unknown as Vec3, max: max as unknown as Vec3 } : null;
  }

  /// The faces as triangles of half-edges.
  triangulate({ hidden = false } = {}): { n: number; tri: Int32Array } {
    let tri = new Int32Array(Math.max(16, this.nh * 3));
    let n = 0;
    const put = (a: number, b: number, c: number) => {
      if (n * 3 + 3 > tri.length) {
        const longer = new Int32Array(tri.length * 2);
        longer.set(tri);
        tri = longer;
      }
      tri[n * 3] = a;
      tri[n * 3 + 1] = b;
      tri[n++ * 3 + 2] = c;
    };
    const corners: number[] = [];
    for (let f = 0; f < this.nf; f++) {
      if (this.faceDead(f) || (!hidden && this.fFl[f] & FL_HIDE)) continue;
      this.faceCorners(f, corners);
      if (corners.length === 3) put(corners[0], corners[1], corners[2]);
      else if (corners.length === 4) {
        const at = this.split(corners);
        put(corners[at], corners[at + 1], corners[at + 2]);
        put(corners[at], corners[at + 2], corners[(at + 3) % 4]);
      } else {
        const axes: PlaneAxes = frame(this.faceNormal(f));
        for (const [a, b, c] of triangulate([corners.map((h) => to2(axes, this.pos(this.hV[h])))])) put(corners[a], corners[b], corners[c]);
      }
    }
    return { n, tri: tri.slice(0, n * 3) };
  }

  /// The corner of a four-sided face from which it is halved: inside the face, and along the shorter way.
  private split(corners: readonly number[]): 0 | 1 {
    const [a, b, c, d] = corners.map((h) => this.pos(this.hV[h]));
    const normal = (p: Vec3, q: Vec3, r: Vec3): Vec3 => {
      const [x, y, z, s, t, u] = [q[0] - p[0], q[1] - p[1], q[2] - p[2], r[0] - p[0], r[1] - p[1], r[2] - p[2]];
      return [y * u - z * t, z * s - x * u, x * t - y * s];
    };
    const faces = (p: Vec3, q: Vec3) => p[0] * q[0] + p[1] * q[1] + p[2] * q[2];
    const [first, second] = [faces(normal(a, b, c), normal(a, c, d)), faces(normal(b, c, d), normal(b, d, a))];
    if (first <= 0 !== second <= 0) return first <= 0 ? 1 : 0;
    const far = (p: Vec3, q: Vec3) => Math.hypot(p[0] - q[0], p[1] - q[1], p[2] - q[2]);
    return far(b, d) < far(a, c) * (1 - 1e-9) ? 1 : 0;
  }

  /// The normal that each corner is shaded by: faces that meet in soft edges share it.
  cornerNormals(faces = this.faceNormals()): Float32Array {
    const out = new Float32Array(this.nh * 3);
    for (let v = 0; v < this.nv; v++) this.shade(v, faces, out);
    return out;
  }

  /// Of all faces, as `faceNormalRaw` gives them.
  faceNormals(): Float64Array {
    const faces = new Float64Array(this.nf * 3);
    const raw = [0, 0, 0];
    for (let f = 0; f < this.nf; f++) if (!this.faceDead(f)) faces.set(this.faceNormalRaw(f, raw), f * 3);
    return faces;
  }

  /// Writes the normals of the corners at a vertex.
  shade(v: number, faces: Float64Array, out: Float32Array): void {
    const { hFl, hF } = this;
    const n = this._walk(v);
    const ring = this._ring;
    const hard = (i: number) => this.hTw[ring[i]] < 0 || (hFl[ring[i]] & FL_SHARP) > 0;
    // begin behind a hard edge, so that every run is whole
    let first = 0;
    for (let i = 0; i < n; i++) if (hard(i)) first = (i + 1) % n;
    for (let from = 0; from < n; ) {
      let [x, y, z] = [0, 0, 0];
      let to = from;
      do {
        const f = hF[ring[(first + to) % n]] * 3;
        x += faces[f];
        y += faces[f + 1];
        z += faces[f + 2];
      } while (!hard((first + to++) % n) && to < n);
      const size = Math.hypot(x, y, z) || 1;
      for (; from < to; from++) {
        const h = ring[(first + from) % n] * 3;
        out[h] = x / size;
        out[h + 1] = y / size;
        out[h + 2] = z / size;
      }
    }
  }

  info(): MeshInfo {
    const { P, hV } = this;
    const { n, tri } = this.triangulate({ hidden: true });
    let [area, volume] = [0, 0];
    for (let i = 0; i < n * 3; i += 3) {
      const [a, b, c] = [tri[i], tri[i + 1], tri[i + 2]].map((h) => hV[h] * 3);
      const [ux, uy, uz, wx, wy, wz] = [P[b] - P[a], P[b + 1] - P[a + 1], P[b + 2] - P[a + 2], P[c] - P[a], P[c + 1] - P[a + 1], P[c + 2] - P[a + 2]];
      area += length([uy * wz - uz * wy, uz * wx - ux * wz, ux * wy - uy * wx]) / 2;
      volume += (P[a] * (P[b + 1] * P[c + 2] - P[b + 2] * P[c + 1]) + P[a + 1] * (P[b + 2] * P[c] - P[b] * P[c + 2]) + P[a + 2] * (P[b] * P[c + 1] - P[b + 1] * P[c])) / 6;
    }
    const boundary = this.count(this.nh, (h) => !this.heDead(h) && this.hTw[h] < 0);
    const faces = this.faceCount;
    const closed = faces > 0 && !boundary;
    return { verts: this.vertexCount, faces, edges: this.edgeCount, boundary, loose: this.count(this.nv, (v) => !this.vertDead(v) && this.vHe[v] < 0), closed, area, volume: closed ? volume : null, tris: n };
  }

  // ---- changing

  addVertex(x: number, y: number, z: number): number {
    const v = this.nv;
    this.room('v', v + 1);
    this.nv++;
    [x, y, z].forEach((value, k) => this._w(C_P, v * 3 + k, value));
    this._w(C_VHE, v, -1);
    this._w(C_VFL, v, 0);
    return v;
  }

  /// Puts the start of a vertex's fan back on its counter-clockwise end.
  _fixV(v: number, hs: number): void {
    const h = hs < 0 ? -1 : this.fanStart(hs);
    if (this.vHe[v] !== h) this._w(C_VHE, v, h);
  }
  private fanStart(hs: number): number {
    let h = hs;
    for (let i = 0; i <= GUARD; i++) {
      const p = this.hTw[this.hPv[h]];
      if (p < 0 || p === hs) break;
      h = p;
    }
    return h;
  }

  /// Gives every fan but the first of those that leave a vertex a vertex of its own, and gives these.
  _splitFans(v: number, hs: readonly number[]): number[] {
    const open = new Set(hs);
    const fresh: number[] = [];
    for (let first = true; open.size; first = false) {
      const [s] = open;
      const start = this.fanStart(s);
      const fan: number[] = [];
      let g = start;
      do {
        fan.push(g);
        open.delete(g);
        const t = this.hTw[g];
        if (t < 0) break;
        g = this.hNx[t];
      } while (g !== start && fan.length < GUARD);
      if (first) {
        if (this.vHe[v] !== start) this._w(C_VHE, v, start);
        continue;
      }
      const u = this.addVertex(...this.pos(v));
      for (const { domain, col } of this.attrs.values()) if (domain === 'vertex') for (let k = 0; k < col.per; k++) this._w(col.id, u * col.per + k, col.a[v * col.per + k]);
      for (const h of fan) this._w(C_HV, h, u);
      this._w(C_VHE, u, start);
      fresh.push(u);
    }
    return fresh;
  }

  /// Gives the vertices that were made where faces touch in a corner only.
  removeFaces(fs: Iterable<number>, { keepLoose = false } = {}): number[] {
    const faces = new Set([...fs].filter((f) => !this.faceDead(f)));
    const around = new Map<number, number[]>();
    for (const f of faces) for (const v of this.faceVerts(f)) if (!around.has(v)) around.set(v, this.outgoing(v));
    for (const f of faces) {
      for (const h of this.faceCorners(f)) {
        const t = this.hTw[h];
        if (t >= 0) {
          this._w(C_HTW, t, -1);
          this._w(C_HTW, h, -1);
        }
        this._w(C_HFL, h, this.hFl[h] | FL_DEAD);
      }
      this._w(C_FFL, f, this.fFl[f] | FL_DEAD);
    }
    const fresh: number[] = [];
    for (const [v, hs] of around) {
      const left = hs.filter((h) => !this.heDead(h));
      if (left.length) {
        fresh.push(...this._splitFans(v, left));
        continue;
      }
      this._w(C_VHE, v, -1);
      if (!keepLoose) this._w(C_VFL, v, this.vFl[v] | FL_DEAD);
    }
    return fresh;
  }

  /// Adds faces over vertices that are there: their sizes, and their corners one after the other. Sides that run the same
  /// edge in opposite directions become twins. `paint` and `sharp` go by face and by corner.
  addFaces(sizes: ArrayLike<number>, corners: ArrayLike<number>, paint?: (face: number) => number, sharp?: (corner: number) => boolean): void {
    const [h0, f0] = [this.nh, this.nf];
    this.room('h', h0 + corners.length);
    this.room('f', f0 + sizes.length);
    this.nh += corners.length;
    this.nf += sizes.length;
    const open = new Map<number, number>(); // sides without a twin, by their ends
    const side = (a: number, b: number) => a * 2 ** 26 + b;
    const touched = new Set<number>();
    for (let i = 0; i < corners.length; i++) touched.add(corners[i]);
    const leaving = new Map<number, number[]>();
    for (const v of touched) {
      const hs = this.outgoing(v);
      leaving.set(v, hs);
      for (const h of hs) {
        if (this.hTw[h] < 0) open.set(side(v, this.head(h)), h);
        const before = this.hPv[h];
        if (this.hTw[before] < 0) open.set(side(this.hV[before], v), before);
      }
    }
    let at = 0;
    for (let k = 0; k < sizes.length; k++) {
      const [size, f] = [sizes[k], f0 + k];
      this._w(C_FHE, f, h0 + at);
      this._w(C_FFL, f, 0);
      this._w(C_FP, f, paint?.(k) ?? -1);
      for (let i = 0; i < size; i++) {
        const h = h0 + at + i;
        this._w(C_HV, h, corners[at + i]);
        this._w(C_HNX, h, h0 + at + ((i + 1) % size));
        this._w(C_HPV, h, h0 + at + ((i + size - 1) % size));
        this._w(C_HTW, h, -1);
        this._w(C_HF, h, f);
        this._w(C_HFL, h, sharp?.(at + i) ? FL_SHARP : 0);
        leaving.get(corners[at + i])!.push(h);
      }
      for (let i = 0; i < size; i++) {
        const h = h0 + at + i;
        const [a, b] = [corners[at + i], corners[at + ((i + 1) % size)]];
        const twin = open.get(side(b, a));
        if (twin !== undefined) {
          this._w(C_HTW, h, twin);
          this._w(C_HTW, twin, h);
          open.delete(side(b, a));
        } else open.set(side(a, b), h);
      }
      at += size;
    }
    for (const [v, hs] of leaving) {
      this._fixV(v, hs[0] ?? -1);
      if (this._walk(v) < hs.length) this._splitFans(v, hs);
    }
  }

  // ---- making

  static fromLists(points: readonly Vec3[], faces: readonly (readonly number[])[]): Mesh {
    const mesh = new Mesh();
    mesh._bulk(Float64Array.from(points.flat()), points.length, Int32Array.from(faces, (face) => face.length), Int32Array.from(faces.flat()));
    return mesh;
  }

  _bulk(positions: Float64Array, count: number, sizes: Int32Array, indices: Int32Array, paint?: (face: number) => number, sharp?: (corner: number) => boolean): void {
    const first = this.nv;
    this.room('v', first + count);
    for (let v = 0; v < count; v++) this.addVertex(positions[v * 3], positions[v * 3 + 1], positions[v * 3 + 2]);
    this.addFaces(sizes, first ? indices.map((v) => v + first) : indices, paint, sharp);
  }

  /// The same shape with its layers and paints, and without its history.
  clone(): Mesh {
    const mesh = new Mesh();
    for (const dom of ['v', 'h', 'f'] as const) mesh.room(dom, this.cap[dom]);
    for (const { name, domain, size, type } of this.attrs.values()) mesh.addAttr(name, domain, size, type);
    mesh.cols.forEach((col, i) => col.a.set(this.cols[i].a.subarray(0, col.a.length)));
    mesh.paints.push(...this.paints);
    [mesh.nv, mesh.nh, mesh.nf] = [this.nv, this.nh, this.nf];
    return mesh;
  }
}
