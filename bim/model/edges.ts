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
const REST = 3 * 4096; // corners or edges between two rests
const NONE = 0xffffffff;

// an edge is open until a second face meets it, and once creased it stays so
const OPEN = 0;
const FLAT = 1;
const CREASED = 2;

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
    const { positions, indices, elems } = this.batch;
    const degrees = typeof this.angle === 'number' ? this.angle : this.angle(elems.ids[run]);
    // rounding must not turn the sides of a twelve-sided column into edges
    this.flat = Math.cos((degrees * Math.PI) / 180) - 1e-4;
    const first = elems.t0[run] * 3;
    const end = first + elems.tn[run] * 3;
    const before = this.out.n;
    const work = room(elems.tn[run] * 3);
    for (let at = first; at < end; at += 3) {
      if ((at - first) % REST === 0 && at > first) yield;
      const a = corner(work, positions, indices[at]);
      const b = corner(work, positions, indices[at + 1]);
      const c = corner(work, positions, indices[at + 2]);
      if (a === b || b === c || c === a) continue;
      const area = faceNormal(positions, indices[at] * 3, indices[at + 1] * 3, indices[at + 2] * 3);
      if (!area) continue;
      // a thin one lies in the surface that the geometry made it for
      const thin = area < THIN * longestSide(positions, indices[at] * 3, indices[at + 1] * 3, indices[at + 2] * 3);
      if (thin) for (let axis = 0; axis < 3; axis++) normal[axis] = this.batch.normals[indices[at] * 3 + axis];
      this.meet(work, a, b, thin);
      this.meet(work, b, c, thin);
      this.meet(work, c, a, thin);
    }
    for (let edge = 0; edge < work.edges; edge++) {
      if (edge % REST === 0 && edge) yield;
      if (work.state[edge] === FLAT) continue;
      const data = this.out.room(6);
      const from = work.vertex[work.from[edge]] * 3;
      const to = work.vertex[work.to[edge]] * 3;
      for (let axis = 0; axis < 3; axis++) {
        data[this.out.n + axis] = positions[from + axis];
        data[this.out.n + 3 + axis] = positions[to + axis];
      }
      this.out.n += 6;
    }
    shared = work;
    yield;
    if (this.out.n === before) return;
    this.ids.push(elems.ids[run]);
    this.s0.push(before / 6);
    this.sn.push((this.out.n - before) / 6);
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
  private meet(work: Work, a: number, b: number, thin: boolean): void {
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
