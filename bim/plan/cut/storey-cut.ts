/// What one storey's plan shows of the elements' display meshes: where the plan cuts them, and what of them is
/// seen below. It is worked out element by element; after a change only the elements that changed are cut
/// again, and only what lies round them is looked through for hidden lines.

import type { Box } from '../../../base/plane';
import { eachRun } from '../../model/bounds';
import type { LoadedModel, ModelBatch } from '../../model/types';
import type { Matrix } from '../../ifc/geometry/math';
import { DepthMap } from './depth';
import { chainLoops, triCut } from './plane-cut';
import { TopEdges } from './top-edges';

/// One element as the plan shows it. `cut` and `below` are segment lists in plan millimetres.
export interface ElementCut {
  key: number;
  box: Box;
  low: number; // of the mesh, mm above the storey
  high: number;
  cut: number[];
  loops: number[][]; // the closed ones: outer ones anticlockwise, holes clockwise
  glass: boolean; // it lets more than half of the light through
  below: number[];
}

/// Heights are millimetres above the storey.
export interface CutRange {
  cut: number;
  bottom: number; // what ends below is not seen
  /// Takes the viewer's coordinates into the storey's plan.
  toPlan: Matrix;
}

interface Entry extends ElementCut {
  edges: Float64Array;
}

interface Run {
  batch: ModelBatch;
  run: number;
}

const CELL = 20; // mm
const SLICE = 8; // ms

export class StoreyCut {
  readonly elements = new Map<number, ElementCut>();
  private readonly depth = new DepthMap(CELL);
  private readonly finder = new TopEdges();
  private alive = true;

  constructor(
    private readonly model: LoadedModel,
    readonly range: CutRange,
    /// Elements that the plan draws from their own records, or does not show.
    private readonly leaveOut: (key: number) => boolean,
  ) {}

  /// Cuts the whole storey. `pause` gives the page its turn. Gives false when the work was dropped.
  async build(pause: () => Promise<unknown>): Promise<boolean> {
    const runs = this.runsInReach();
    let start = performance.now();
    const turn = async () => {
      if (performance.now() - start < SLICE) return;
      await pause();
      start = performance.now();
    };
    for (const [key, own] of runs) {
      const mesh = this.meshOf(own);
      const entry = this.cutMesh(key, own, mesh);
      if (entry) {
        this.elements.set(key, entry);
        this.lay(entry, mesh, entry.box);
      }
      await turn();
      if (!this.alive) return false;
    }
    for (const entry of this.elements.values()) {
      entry.below = this.depth.seen((entry as Entry).edges);
      await turn();
      if (!this.alive) return false;
    }
    return true;
  }

  /// Cuts changed elements again, and gives the keys whose lines are other ones now.
  update(changed: ReadonlySet<number>): Set<number> {
    const touched = new Set<number>();
    const boxes: Box[] = [];
    for (const key of changed) {
      const before = this.elements.get(key);
      if (before) boxes.push(before.box);
      if (this.elements.delete(key)) touched.add(key);
    }
    for (const [key, own] of this.runsOf(changed)) {
      const entry = this.cutMesh(key, own, this.meshOf(own));
      if (!entry) continue;
      boxes.push(entry.box);
      this.elements.set(key, entry);
      touched.add(key);
    }
    if (!boxes.length) return touched;

    // tiles are renewed whole, so everything that reaches into one is laid in again
    const renewed = boxes.map((box) => this.depth.clear(box));
    const near = new Set<number>();
    for (const [key, { box }] of this.elements) if (renewed.some((each) => overlap(each, box))) near.add(key);
    const all = renewed.reduce(around);
    for (const [key, own] of this.runsOf(near)) this.lay(this.elements.get(key) as Entry, this.meshOf(own), all);
    for (const key of near) {
      const entry = this.elements.get(key) as Entry;
      const below = this.depth.seen(entry.edges);
      if (!touched.has(key) && same(below, entry.below)) continue;
      this.elements.set(key, { ...entry, below } as Entry);
      touched.add(key);
    }
    return touched;
  }

  drop(): void {
    this.alive = false;
  }

  private wanted(key: number): boolean {
    return this.model.classOf.has(key - this.model.keyBase) && !this.leaveOut(key);
  }

  /// The runs of every element that reaches into the plan's range.
  private runsInReach(): Map<number, Run[]> {
    const found = new Map<number, Run[]>();
    const { toPlan: m, cut, bottom } = this.range;
    for (const batch of this.model.batches) {
      if (batch.space) continue;
      const { ids } = batch.elems;
      const heights = heightsOf(batch);
      for (let run = 0; run < ids.length; run++) {
        // storeys stand upright, so the viewer's height is the plan's up to a shift
        const [low, high] = [heights[run * 2] * m[6] + m[14], heights[run * 2 + 1] * m[6] + m[14]];
        if (high < bottom || low > cut || !this.wanted(ids[run])) continue;
        const own = found.get(ids[run]);
        if (own) own.push({ batch, run });
        else found.set(ids[run], [{ batch, run }]);
      }
    }
    return found;
  }

  private runsOf(keys: ReadonlySet<number>): Map<number, Run[]> {
    const found = new Map<number, Run[]>();
    if (!keys.size) return found;
    for (const batch of this.model.batches) {
      if (batch.space) continue;
      eachRun(batch.elems.ids, keys, (run, key) => {
        if (!this.wanted(key)) return;
        const own = found.get(key);
        if (own) own.push({ batch, run });
        else found.set(key, [{ batch, run }]);
      });
    }
    return found;
  }

  /// The triangles of some runs in the plan's coordinates.
  private meshOf(runs: readonly Run[]): Mesh {
    const { toPlan: m } = this.range;
    const vertices = runs.reduce((sum, { batch, run }) => sum + batch.elems.vn[run], 0);
    const corners = runs.reduce((sum, { batch, run }) => sum + batch.elems.tn[run], 0) * 3;
    const mesh: Mesh = { X: new Float64Array(vertices), Y: new Float64Array(vertices), Z: new Float64Array(vertices), triangles: new Uint32Array(corners), parts: [] };
    let [v, t] = [0, 0];
    for (const { batch, run } of runs) {
      const { positions: p, indices, elems } = batch;
      const [first, count] = [elems.v0[run], elems.vn[run]];
      for (let i = 0; i < count; i++) {
        const at = (first + i) * 3;
        mesh.X[v + i] = m[0] * p[at] + m[4] * p[at + 1] + m[8] * p[at + 2] + m[12];
        mesh.Y[v + i] = m[1] * p[at] + m[5] * p[at + 1] + m[9] * p[at + 2] + m[13];
        mesh.Z[v + i] = m[2] * p[at] + m[6] * p[at + 1] + m[10] * p[at + 2] + m[14];
      }
      const [from, to] = [elems.t0[run] * 3, (elems.t0[run] + elems.tn[run]) * 3];
      const start = t;
      for (let i = from; i < to; i++) mesh.triangles[t++] = indices[i] - first + v;
      mesh.parts.push([start, t]);
      v += count;
    }
    return mesh;
  }

  private cutMesh(key: number, runs: readonly Run[], { X, Y, Z, triangles, parts }: Mesh): Entry | null {
    const { cut: height, bottom } = this.range;
    const box: Box = { x0: Infinity, y0: Infinity, x1: -Infinity, y1: -Infinity };
    let [low, high] = [Infinity, -Infinity];
    for (let i = 0; i < X.length; i++) {
      if (X[i] < box.x0) box.x0 = X[i];
      if (X[i] > box.x1) box.x1 = X[i];
      if (Y[i] < box.y0) box.y0 = Y[i];
      if (Y[i] > box.y1) box.y1 = Y[i];
      if (Z[i] < low) low = Z[i];
      if (Z[i] > high) high = Z[i];
    }
    if (high < bottom || low > height || !(box.x0 <= box.x1)) return null;
    const cut: number[] = [];
    const loops: number[][] = [];
    // colours are cut apart, so that the layers of a wall stay visible
    for (const [from, to] of high > height ? parts : []) {
      const own: number[] = [];
      for (let at = from; at < to; at += 3) triCut(X, Y, Z, triangles[at], triangles[at + 1], triangles[at + 2], height, own);
      if (!own.length) continue;
      for (const segment of own) cut.push(segment);
      loops.push(...oriented(chainLoops(own)));
    }
    const glass = runs.every(({ batch }) => batch.color[3] < 0.5);
    return { key, box, low, high, cut, loops, glass, below: [], edges: this.finder.find(X, Y, Z, triangles, height) };
  }

  private lay(entry: Entry, { X, Y, Z, triangles }: Mesh, within: Box): void {
    this.depth.cover(X, Y, Z, triangles, this.range.cut, within);
    if (entry.loops.length) this.depth.coverLoops(entry.loops, this.range.cut, within);
  }
}

interface Mesh {
  X: Float64Array;
  Y: Float64Array;
  Z: Float64Array;
  triangles: Uint32Array;
  parts: [from: number, to: number][]; // the triangles of each colour, as places in the list
}

/// Lowest and highest point of each run of a batch, in the viewer's metres.
function heightsOf(batch: ModelBatch): Float32Array {
  let known = heights.get(batch.elems);
  if (known) return known;
  const { positions, elems } = batch;
  known = new Float32Array(elems.ids.length * 2);
  for (let run = 0; run < elems.ids.length; run++) {
    let [low, high] = [Infinity, -Infinity];
    const end = (elems.v0[run] + elems.vn[run]) * 3;
    for (let at = elems.v0[run] * 3 + 1; at < end; at += 3) {
      const y = positions[at];
      if (y < low) low = y;
      if (y > high) high = y;
    }
    known[run * 2] = low;
    known[run * 2 + 1] = high;
  }
  heights.set(batch.elems, known);
  return known;
}
const heights = new WeakMap<ModelBatch['elems'], Float32Array>();

/// Loops turned so that a loop inside another one runs the other way round: filled together, holes stay open.
function oriented(loops: number[][]): number[][] {
  return loops.map((loop) => {
    const depth = loops.reduce((sum, other) => sum + (other !== loop && holds(other, loop[0], loop[1]) ? 1 : 0), 0);
    return areaOf(loop) > 0 === (depth % 2 === 0) ? loop : reversed(loop);
  });
}

function areaOf(loop: readonly number[]): number {
  let twice = 0;
  for (let i = 0; i + 3 < loop.length; i += 2) twice += (loop[i] - loop[0]) * (loop[i + 3] - loop[1]) - (loop[i + 2] - loop[0]) * (loop[i + 1] - loop[1]);
  return twice / 2;
}

/// Whether a flat loop holds a point.
export function holds(loop: ArrayLike<number>, x: number, y: number): boolean {
  let inside = false;
  for (let i = 0; i + 3 < loop.length; i += 2) {
    if (loop[i + 1] > y !== loop[i + 3] > y && x < loop[i] + ((loop[i + 2] - loop[i]) * (y - loop[i + 1])) / (loop[i + 3] - loop[i + 1])) inside = !inside;
  }
  return inside;
}

function reversed(loop: readonly number[]): number[] {
  const out: number[] = [];
  for (let i = loop.length - 2; i >= 0; i -= 2) out.push(loop[i], loop[i + 1]);
  return out;
}

const overlap = (a: Box, b: Box) => a.x0 <= b.x1 && b.x0 <= a.x1 && a.y0 <= b.y1 && b.y0 <= a.y1;
const around = (a: Box, b: Box): Box => ({ x0: Math.min(a.x0, b.x0), y0: Math.min(a.y0, b.y0), x1: Math.max(a.x1, b.x1), y1: Math.max(a.y1, b.y1) });
const same = (a: readonly number[], b: readonly number[]) => a.length === b.length && a.every((value, i) => value === b[i]);
