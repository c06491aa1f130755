/// Feature edges of elements: where two faces meet at more than a crease angle, or a face ends. They are
/// the thin lines over the shaded model. Triangles of one element are joined by where their corners lie,
/// since every face has corners of its own for its normals.

import { Grow } from './batches';
import type { ModelBatch } from './types';

export interface BatchEdges {
  positions: Float32Array; // six numbers per segment: its two ends
  ids: Uint32Array; // element key of each run
  s0: Uint32Array; // its first segment
  sn: Uint32Array; // its segment count, never 0
}

const CREASE = 30; // degrees

/// For all elements, or for each by its key.
type Crease = number | ((key: number) => number);

export function batchEdges(batch: ModelBatch, angle: Crease = CREASE): BatchEdges {
  const finder = new EdgeFinder(batch, angle);
  for (let run = 0; run < batch.elems.ids.length; run++) for (const _ of finder.add(run));
  return finder.done();
}

export interface SliceOptions {
  sliceMs?: number;
  yieldFn?: () => unknown; // a pause; without it nothing ever waits
  alive?: () => boolean; // asked after each pause
}

/// The same in slices, so that the page never waits longer than one of them. Gives nothing once `alive`
/// answers false.
export async function batchEdgesAsync(
  batch: ModelBatch,
  angle: Crease = CREASE,
  { sliceMs = 12, yieldFn, alive = () => true }: SliceOptions = {},
): Promise<BatchEdges | undefined> {
  const finder = new EdgeFinder(batch, angle);
  let start = performance.now();
  for (let run = 0; run < batch.elems.ids.length; run++) {
    for (const _ of finder.add(run)) {
      if (!yieldFn || performance.now() - start < sliceMs) continue;
      await yieldFn();
      if (!alive()) return undefined;
      start = performance.now();
    }
  }
  return finder.done();
}

/// The edges of several batches as one record. An element may then have several runs.
export function joinEdges(list: readonly BatchEdges[]): BatchEdges {
  if (list.length === 1) return list[0];
  const sum = (length: (edges: BatchEdges) => number) => list.reduce((total, edges) => total + length(edges), 0);
  const runs = sum((edges) => edges.ids.length);
  const all = { positions: new Float32Array(sum((edges) => edges.positions.length)), ids: new Uint32Array(runs), s0: new Uint32Array(runs), sn: new Uint32Array(runs) };
  let at = 0;
  let run = 0;
  for (const { positions, ids, s0, sn } of list) {
    all.positions.set(positions, at);
    all.ids.set(ids, run);
    all.sn.set(sn, run);
    for (let i = 0; i < s0.length; i++) all.s0[run + i] = s0[i] + at / 6;
    at += positions.length;
    run += ids.length;
  }
  return all;
}

const CELL = 1 / 8192; // m: corners this close are one
const THIN = 5e-5; // m: the normal of a lower triangle is rounding noise
const REST = 4096; // triangles or edges between two rests
const LARGE = 20_000; // triangles of an element that is remembered
const NONE = 0xffffffff;

// an edge is open until a second face meets it, and once creased it stays so
const OPEN = 0;
const FLAT = 1;
const CREASED = 2;

/// The large element that was looked at last.
interface Remembered {
  key: number;
  flat: number;
  prints: Uint32Array; // of each triangle: others have others
  positions: Float32Array; // of its edges
  faces: number[]; // the first triangle of each edge
}
let last: Remembered | undefined;

class EdgeFinder {
  private readonly out = new Grow<Float32Array>((length) => new Float32Array(length));
  private readonly ids: number[] = [];
  private readonly s0: number[] = [];
  private readonly sn: number[] = [];
  private flat = 1; // cosine between faces from which they are one surface

  constructor(
    private readonly batch: ModelBatch,
    private readonly angle: Crease,
  ) {}

  /// It can rest now and then, as the ground of a large site has millions of triangles.
  *add(run: number): Generator<void> {
    const { ids, t0, tn } = this.batch.elems;
    const degrees = typeof this.angle === 'number' ? this.angle : this.angle(ids[run]);
    // rounding must not turn the sides of a twelve-sided column into edges
    this.flat = Math.cos((degrees * Math.PI) / 180) - 1e-4;
    const before = this.out.n;
    if (tn[run] < LARGE) yield* this.find(t0[run], tn[run]);
    else yield* this.findLarge(ids[run], t0[run], tn[run]);
    yield;
    if (this.out.n === before) return;
    this.ids.push(ids[run]);
    this.s0.push(before / 6);
    this.sn.push((this.out.n - before) / 6);
  }

  /// Puts out the edges of triangles that follow each other, or of those that are listed. `here` leaves out those of
  /// which an end lies elsewhere. `faces` takes the first triangle of each.
  private *find(first: number, count: number, list?: readonly number[], here?: (vertex: number) => boolean, faces?: number[]): Generator<void> {
    const { positions, indices } = this.batch;
    const work = room(count * 3);
    for (let i = 0; i < count; i++) {
      if (i % REST === 0 && i) yield;
      const at = (list ? list[i] : first + i) * 3;
      const a = corner(work, positions, indices[at]);
      const b = corner(work, positions, indices[at + 1]);
      const c = corner(work, positions, indices[at + 2]);
      if (a === b || b === c || c === a) continue;
      const area = faceNormal(positions, indices[at] * 3, indices[at + 1] * 3, indices[at + 2] * 3);
      if (!area) continue;
      // a thin one lies in the surface that the geometry made it for
      const thin = area < THIN * longestSide(positions, indices[at] * 3, indices[at + 1] * 3, indices[at + 2] * 3);
      if (thin) for (let axis = 0; axis < 3; axis++) normal[axis] = this.batch.normals[indices[at] * 3 + axis];
      this.meet(work, a, b, thin, at / 3);
      this.meet(work, b, c, thin, at / 3);
      this.meet(work, c, a, thin, at / 3);
    }
    for (let edge = 0; edge < work.edges; edge++) {
      if (edge % REST === 0 && edge) yield;
      if (work.state[edge] === FLAT) continue;
      const [from, to] = [work.vertex[work.from[edge]], work.vertex[work.to[edge]]];
      if (here && !(here(from) && here(to))) continue;
      faces?.push(work.face[edge]);
      const data = this.out.room(6);
      for (let axis = 0; axis < 3; axis++) {
        data[this.out.n + axis] = positions[from * 3 + axis];
        data[this.out.n + 3 + axis] = positions[to * 3 + axis];
      }
      this.out.n += 6;
    }
    shared = work;
  }

  /// Where an element is as it was but for some triangles, only the edges round those are looked for.
  private *findLarge(key: number, first: number, count: number): Generator<void> {
    const { positions, indices } = this.batch;
    const prints = new Uint32Array(count);
    const bits = new Uint32Array(positions.buffer, positions.byteOffset, positions.length);
    for (let t = 0; t < count; t++) {
      if (t % REST === 0 && t) yield;
      for (let i = 0, at = (first + t) * 3; i < 3; i++, at++) {
        const v = indices[at] * 3;
        prints[t] = Math.imul(prints[t] ^ hash(bits[v], bits[v + 1], bits[v + 2]), 0x9e3779b1);
      }
    }
    const before = this.out.n;
    const faces: number[] = [];
    const known = last?.key === key && last.flat === this.flat ? last : null;
    let [head, tail] = [0, 0];
    if (known) {
      const was = known.prints.length;
      const most = Math.min(count, was);
      while (head < most && known.prints[head] === prints[head]) head++;
      while (tail < most - head && known.prints[was - 1 - tail] === prints[count - 1 - tail]) tail++;
    }
    if (!known || count - head - tail > count / 4) yield* this.find(first, count, undefined, undefined, faces);
    else {
      // in plan, as the ground changes its height. CELL is a power of two: ends of one corner lie on the same side
      let [x0, z0, x1, z1] = [Infinity, Infinity, -Infinity, -Infinity];
      for (let at = (first + head) * 3; at < (first + count - tail) * 3; at++) {
        const [x, z] = [positions[indices[at] * 3], positions[indices[at] * 3 + 2]].map((value) => Math.round(value / CELL));
        [x0, z0, x1, z1] = [Math.min(x0, x), Math.min(z0, z), Math.max(x1, x), Math.max(z1, z)];
      }
      [x0, z0, x1, z1] = [(x0 - 0.5) * CELL, (z0 - 0.5) * CELL, (x1 + 0.5) * CELL, (z1 + 0.5) * CELL];
      const within = (list: Float32Array, at: number) => list[at] >= x0 && list[at] < x1 && list[at + 2] >= z0 && list[at + 2] < z1;
      const here = (vertex: number) => within(positions, vertex * 3);
      const near: number[] = [];
      for (let t = 0; t < count; t++) {
        if (t % REST === 0 && t) yield;
        const at = (first + t) * 3;
        if (Number(here(indices[at])) + Number(here(indices[at + 1])) + Number(here(indices[at + 2])) > 1) near.push(first + t);
      }
      const [end, by] = [known.prints.length - tail, count - known.prints.length];
      for (let edge = 0; edge < known.faces.length; edge++) {
        const [face, at] = [known.faces[edge], edge * 6];
        if ((face >= head && face < end) || (within(known.positions, at) && within(known.positions, at + 3))) continue;
        this.out.append(known.positions.subarray(at, at + 6));
        faces.push(first + (face < head ? face : face + by));
      }
      yield* this.find(first, near.length, near, here, faces);
    }
    last = { key, flat: this.flat, prints, positions: this.out.room(0).slice(before, this.out.n), faces: faces.map((face) => face - first) };
  }

  done(): BatchEdges {
    return {
      positions: this.out.done(),
      ids: Uint32Array.from(this.ids),
      s0: Uint32Array.from(this.s0),
      sn: Uint32Array.from(this.sn),
    };
  }

  /// Notes that the face whose normal was just taken has an edge from corner `a` to corner `b`.
  private meet(work: Work, a: number, b: number, thin: boolean, face: number): void {
    let slot = hash(Math.min(a, b), Math.max(a, b), 0) & work.mask;
    for (; work.edgeAt[slot] !== NONE; slot = (slot + 1) & work.mask) {
      const edge = work.edgeAt[slot];
      const sameWay = work.from[edge] === a && work.to[edge] === b;
      if (!sameWay && !(work.from[edge] === b && work.to[edge] === a)) continue;
      const at = edge * 3;
      const cosine = work.normal[at] * normal[0] + work.normal[at + 1] * normal[1] + work.normal[at + 2] * normal[2];
      // faces that run along their edge the same way are turned inside out to one another
      // and the normals of thin ones may point to the other side
      const flat = (thin || work.thin[edge] ? Math.abs(cosine) : sameWay ? -cosine : cosine) >= this.flat;
      work.state[edge] = flat && work.state[edge] !== CREASED ? FLAT : CREASED;
      return;
    }
    const edge = work.edges++;
    work.edgeAt[slot] = edge;
    work.from[edge] = a;
    work.to[edge] = b;
    work.state[edge] = OPEN;
    work.thin[edge] = Number(thin);
    work.face[edge] = face;
    work.normal.set(normal, edge * 3);
  }
}

/// Tables that runs use one after the other. They only grow, and belong to a run until it is done.
interface Work {
  mask: number;
  cornerAt: Uint32Array; // hash slot → corner
  edgeAt: Uint32Array; // hash slot → edge
  corners: number;
  edges: number;
  vertex: Uint32Array; // corner → one vertex that lies there
  cell: Int32Array; // corner → its cell, three numbers
  from: Uint32Array; // edge → corners
  to: Uint32Array;
  state: Uint8Array;
  thin: Uint8Array; // edge → whether its first face is thin
  face: Uint32Array; // edge → its first face
  normal: Float32Array; // edge → normal of the first face
}

let shared: Work | undefined;
const normal = new Float32Array(3);

function room(corners: number): Work {
  let size = 256;
  while (size < corners * 2) size *= 2;
  if (!shared || shared.cornerAt.length < size) {
    const half = size / 2;
    shared = {
      mask: 0,
      cornerAt: new Uint32Array(size),
      edgeAt: new Uint32Array(size),
      corners: 0,
      edges: 0,
      vertex: new Uint32Array(half),
      cell: new Int32Array(half * 3),
      from: new Uint32Array(half),
      to: new Uint32Array(half),
      state: new Uint8Array(half),
      thin: new Uint8Array(half),
      face: new Uint32Array(half),
      normal: new Float32Array(half * 3),
    };
  }
  const work = shared;
  shared = undefined;
  // a small element clears and uses only the beginning of the tables
  work.mask = size - 1;
  work.corners = 0;
  work.edges = 0;
  work.cornerAt.fill(NONE, 0, size);
  work.edgeAt.fill(NONE, 0, size);
  return work;
}

function corner(work: Work, positions: Float32Array, vertex: number): number {
  const x = Math.round(positions[vertex * 3] / CELL) | 0;
  const y = Math.round(positions[vertex * 3 + 1] / CELL) | 0;
  const z = Math.round(positions[vertex * 3 + 2] / CELL) | 0;
  let slot = hash(x, y, z) & work.mask;
  for (; work.cornerAt[slot] !== NONE; slot = (slot + 1) & work.mask) {
    const found = work.cornerAt[slot];
    if (work.cell[found * 3] === x && work.cell[found * 3 + 1] === y && work.cell[found * 3 + 2] === z) return found;
  }
  const made = work.corners++;
  work.cornerAt[slot] = made;
  work.vertex[made] = vertex;
  work.cell[made * 3] = x;
  work.cell[made * 3 + 1] = y;
  work.cell[made * 3 + 2] = z;
  return made;
}

function hash(a: number, b: number, c: number): number {
  let mixed = Math.imul(a, 0x9e3779b1) ^ Math.imul(b, 0x85ebca6b) ^ Math.imul(c, 0xc2b2ae35);
  mixed = Math.imul(mixed ^ (mixed >>> 15), 0x2c1b3c6d);
  return (mixed ^ (mixed >>> 13)) >>> 0;
}

/// Puts the unit normal of a triangle into `normal` and gives twice its area; 0 when it has none.
function faceNormal(p: Float32Array, a: number, b: number, c: number): number {
  const ux = p[b] - p[a];
  const uy = p[b + 1] - p[a + 1];
  const uz = p[b + 2] - p[a + 2];
  const vx = p[c] - p[a];
  const vy = p[c + 1] - p[a + 1];
  const vz = p[c + 2] - p[a + 2];
  const x = uy * vz - uz * vy;
  const y = uz * vx - ux * vz;
  const z = ux * vy - uy * vx;
  const length = Math.hypot(x, y, z);
  if (length < 1e-12) return 0;
  normal[0] = x / length;
  normal[1] = y / length;
  normal[2] = z / length;
  return length;
}

function longestSide(p: Float32Array, a: number, b: number, c: number): number {
  const side = (from: number, to: number) => (p[to] - p[from]) ** 2 + (p[to + 1] - p[from + 1]) ** 2 + (p[to + 2] - p[from + 2]) ** 2;
  return Math.sqrt(Math.max(side(a, b), side(b, c), side(c, a)));
}
