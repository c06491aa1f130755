/// Gathers placed pieces into display batches: one per storey, colour, and whether it holds spaces. An
/// element's triangles stay together, so a batch can tell for every triangle whose it is and for every
/// element where its triangles are. Data lives in growing typed arrays; nothing is made per vertex.

import { runThrough, type Steps } from '../../base/slices';
import { OTHER, type ModelBatch } from './types';
import type { Piece, Rgba } from '../ifc/meshes';

/// No batch takes a new element past this many triangles, so none outgrows one draw and one picking tree.
export const BATCH_TRIS = 250_000;

type Numbers = Float32Array | Uint32Array;

/// A typed array that grows. `done` cuts it to what was used.
export class Grow<T extends Numbers> {
  n = 0;
  private data: T;
  constructor(private readonly make: (length: number) => T) {
    this.data = make(1024);
  }
  room(more: number): T {
    const need = this.n + more;
    if (need > this.data.length) {
      const wider = this.make(Math.max(this.data.length * 2, need));
      wider.set(this.data.subarray(0, this.n));
      this.data = wider;
    }
    return this.data;
  }
  append(values: ArrayLike<number>): void {
    this.room(values.length).set(values, this.n);
    this.n += values.length;
  }
  /// Appends the values raised by an offset: indices into a longer vertex list.
  appendRaised(values: ArrayLike<number>, by: number): void {
    const data = this.room(values.length);
    for (let i = 0, at = this.n; i < values.length; i++, at++) data[at] = values[i] + by;
    this.n += values.length;
  }
  repeat(value: number, times: number): void {
    this.room(times).fill(value, this.n, this.n + times);
    this.n += times;
  }
  done(): T {
    return this.data.slice(0, this.n) as T;
  }
}

const floats = () => new Grow<Float32Array>((length) => new Float32Array(length));
const wholes = () => new Grow<Uint32Array>((length) => new Uint32Array(length));

class Filling {
  readonly pos = floats();
  readonly nrm = floats();
  readonly idx = wholes();
  readonly ids = wholes();
  private readonly min: [number, number, number] = [Infinity, Infinity, Infinity];
  private readonly max: [number, number, number] = [-Infinity, -Infinity, -Infinity];
  readonly runs = { ids: [] as number[], t0: [] as number[], tn: [] as number[], v0: [] as number[], vn: [] as number[] };
  constructor(
    readonly storey: number,
    readonly space: boolean,
    readonly color: Rgba,
  ) {}

  get vertices(): number {
    return this.pos.n / 3;
  }
  get triangles(): number {
    return this.ids.n;
  }
  get lastKey(): number | undefined {
    return this.runs.ids[this.runs.ids.length - 1];
  }

  append(piece: Piece, key: number): void {
    const first = this.vertices;
    const vertices = piece.pos.length / 3;
    const triangles = piece.idx.length / 3;
    const { runs } = this;
    if (this.lastKey === key) {
      const last = runs.ids.length - 1;
      runs.tn[last] += triangles;
      runs.vn[last] += vertices;
    } else {
      runs.ids.push(key);
      runs.t0.push(this.triangles);
      runs.tn.push(triangles);
      runs.v0.push(first);
      runs.vn.push(vertices);
    }
    this.surround(piece.pos);
    this.pos.append(piece.pos);
    this.nrm.append(piece.nrm);
    this.idx.appendRaised(piece.idx, first);
    this.ids.repeat(key, triangles);
  }

  private surround(positions: Float32Array): void {
    const { min, max } = this;
    for (let i = 0; i < positions.length; i += 3) {
      for (let axis = 0; axis < 3; axis++) {
        const value = positions[i + axis];
        if (value < min[axis]) min[axis] = value;
        if (value > max[axis]) max[axis] = value;
      }
    }
  }

  *finishing(): Generator<void, ModelBatch> {
    const { runs, storey, space, color } = this;
    const positions = this.pos.done();
    yield;
    const normals = this.nrm.done();
    yield;
    const indices = this.idx.done();
    yield;
    return {
      storey,
      space,
      color,
      positions,
      normals,
      indices,
      triIds: this.ids.done(),
      box: { min: this.min, max: this.max },
      elems: {
        ids: Uint32Array.from(runs.ids),
        t0: Uint32Array.from(runs.t0),
        tn: Uint32Array.from(runs.tn),
        v0: Uint32Array.from(runs.v0),
        vn: Uint32Array.from(runs.vn),
      },
    };
  }
}

export class BatchBuilder {
  private readonly open = new Map<string, Filling>();
  private readonly started: Filling[] = [];

  /// `storeyOf` maps an element's line number to its storey's.
  constructor(
    private readonly keyBase: number,
    private readonly storeyOf: ReadonlyMap<number, number>,
  ) {}

  add(piece: Piece): void {
    const key = this.keyBase + piece.id;
    this.batchFor(this.storeyOf.get(piece.id) ?? OTHER, piece.pass === 1, piece.color, key, piece.idx.length / 3).append(piece, key);
  }

  finish(): ModelBatch[] {
    return runThrough(this.finishing());
  }

  /// The same in steps, for models of many batches.
  *finishing(): Steps<ModelBatch[]> {
    const batches: ModelBatch[] = [];
    for (const filling of this.started) {
      batches.push(yield* filling.finishing());
      yield;
    }
    return batches;
  }

  private batchFor(storey: number, space: boolean, color: Rgba, key: number, triangles: number): Filling {
    const name = `${storey}|${space ? 's' : 'e'}|${color[0].toFixed(3)},${color[1].toFixed(3)},${color[2].toFixed(3)},${color[3].toFixed(3)}`;
    const found = this.open.get(name);
    // a full batch takes no new element, but the one that is filling it stays whole
    if (found && (found.triangles + triangles <= BATCH_TRIS || found.lastKey === key)) return found;
    const batch = new Filling(storey, space, color);
    this.open.set(name, batch);
    this.started.push(batch);
    return batch;
  }
}
