/// Where elements lie in the display batches: their runs, and the boxes round them. Looking up a few
/// elements costs no more in a large batch than in a small one.

import type { ModelBatch } from './types';

export interface Box {
  min: [number, number, number];
  max: [number, number, number];
}

/// Calls `visit` for every run of the wanted keys; `ids` holds the element key of each run. A key has one
/// run in a batch, or several when its pieces did not arrive one after another.
export function eachRun(ids: Uint32Array, keys: ReadonlySet<number>, visit: (run: number, key: number) => void): void {
  if (!ids.length) return;
  // below this share of wanted keys, finding each one is cheaper than asking every run
  if (keys.size * 32 > ids.length) {
    for (let run = 0; run < ids.length; run++) if (keys.has(ids[run])) visit(run, ids[run]);
    return;
  }
  const order = byKey(ids);
  const run = (at: number) => (order ? order[at] : at);
  const first = ids[run(0)];
  const last = ids[run(ids.length - 1)];
  for (const key of keys) {
    // most batches lie on another storey than the element, and so do their keys
    if (key < first || key > last) continue;
    let low = 0;
    let high = ids.length;
    while (low < high) {
      const middle = (low + high) >>> 1;
      if (ids[run(middle)] < key) low = middle + 1;
      else high = middle;
    }
    for (; low < ids.length && ids[run(low)] === key; low++) visit(run(low), key);
  }
}

const orders = new WeakMap<Uint32Array, Uint32Array | null>();

/// The runs in the order of their keys, or null when that is how they stand already. Asked for ahead, it
/// spares the first look-up the sorting.
export function byKey(ids: Uint32Array): Uint32Array | null {
  let order = orders.get(ids);
  if (order === undefined) {
    order = null;
    if (!ids.every((key, run) => !run || ids[run - 1] <= key)) {
      // key and run in one number, since only plain numbers sort fast
      const packed = Float64Array.from(ids, (key, at) => key * RUNS + at).sort();
      order = Uint32Array.from(packed, (value) => value % RUNS);
    }
    orders.set(ids, order);
  }
  return order;
}
const RUNS = 2 ** 21; // a 32-bit key and this many runs fit a double exactly

/// One box round all the wanted elements, or nothing when none of them has triangles.
export function boundsOf(batches: Iterable<ModelBatch>, keys: Iterable<number>): Box | undefined {
  const wanted = asSet(keys);
  let box: Box | undefined;
  for (const batch of batches) eachRun(batch.elems.ids, wanted, (run) => grow((box ??= emptyBox()), batch, run));
  return box;
}

/// The box of each wanted element, over all its runs. Elements without triangles are left out.
export function boundsMapOf(batches: Iterable<ModelBatch>, keys: Iterable<number>): Map<number, Box> {
  const wanted = asSet(keys);
  const boxes = new Map<number, Box>();
  for (const batch of batches) {
    eachRun(batch.elems.ids, wanted, (run, key) => {
      let box = boxes.get(key);
      if (!box) boxes.set(key, (box = emptyBox()));
      grow(box, batch, run);
    });
  }
  return boxes;
}

function asSet(keys: Iterable<number>): ReadonlySet<number> {
  return keys instanceof Set ? keys : new Set(keys);
}

function emptyBox(): Box {
  return { min: [Infinity, Infinity, Infinity], max: [-Infinity, -Infinity, -Infinity] };
}

function grow({ min, max }: Box, batch: ModelBatch, run: number): void {
  const { positions, elems } = batch;
  const end = (elems.v0[run] + elems.vn[run]) * 3;
  for (let i = elems.v0[run] * 3; i < end; i += 3) {
    for (let axis = 0; axis < 3; axis++) {
      const value = positions[i + axis];
      if (value < min[axis]) min[axis] = value;
      if (value > max[axis]) max[axis] = value;
    }
  }
}
