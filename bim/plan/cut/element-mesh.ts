/// The triangles of elements, read out of the display batches into the plan of a storey.

import { determinant, type Matrix } from '../../ifc/geometry/math';
import { eachRun } from '../../model/bounds';
import type { LoadedModel, ModelBatch } from '../../model/types';

/// One element's triangles of one colour.
export interface Run {
  batch: ModelBatch;
  run: number;
}

/// Plan millimetres, z above the storey. Triangles are three vertex numbers each.
export interface PlanMesh {
  X: Float64Array;
  Y: Float64Array;
  Z: Float64Array;
  triangles: Uint32Array;
  parts: [from: number, to: number][]; // the triangles of each colour, as places in the list
}

export function addRun(found: Map<number, Run[]>, key: number, run: Run): void {
  const own = found.get(key);
  if (own) own.push(run);
  else found.set(key, [run]);
}

export function runsOf(model: LoadedModel, keys: ReadonlySet<number>, spaces = false): Map<number, Run[]> {
  const found = new Map<number, Run[]>();
  if (!keys.size) return found;
  for (const batch of model.batches) if (batch.space === spaces) eachRun(batch.elems.ids, keys, (run, key) => addRun(found, key, { batch, run }));
  return found;
}

/// `toPlan` takes the viewer's coordinates, in which the batches are, into the storey's plan. One that mirrors, for
/// a look upwards, turns the triangles over, so that their faces still look outwards.
export function meshOf(runs: readonly Run[], m: Matrix): PlanMesh {
  const vertices = runs.reduce((sum, { batch, run }) => sum + batch.elems.vn[run], 0);
  const corners = runs.reduce((sum, { batch, run }) => sum + batch.elems.tn[run], 0) * 3;
  const mesh: PlanMesh = { X: new Float64Array(vertices), Y: new Float64Array(vertices), Z: new Float64Array(vertices), triangles: new Uint32Array(corners), parts: [] };
  const mirrored = determinant(m) < 0;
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
    for (let i = from; i < to; i += 3, t += 3) {
      mesh.triangles[t] = indices[i] - first + v;
      mesh.triangles[t + 1] = indices[i + (mirrored ? 2 : 1)] - first + v;
      mesh.triangles[t + 2] = indices[i + (mirrored ? 1 : 2)] - first + v;
    }
    mesh.parts.push([start, t]);
    v += count;
  }
  return mesh;
}

/// Lowest and highest point of each run of a batch, in the viewer's metres.
export function heightsOf(batch: ModelBatch): Float32Array {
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
