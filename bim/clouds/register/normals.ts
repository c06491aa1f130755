/// What the refinement asks of a cloud: fewer points, and in which direction its surfaces face.

import { eigenSym } from './linear';
import type { PointGrid } from './point-grid';

/// At most `max` points, three numbers each, evenly out of their order.
export function decimate(points: Float64Array, max: number): Float64Array {
  const count = points.length / 3;
  if (count <= max) return points;
  const stride = count / max;
  const out = new Float64Array(max * 3);
  for (let k = 0; k < max; k++) {
    const from = Math.floor(stride * k) * 3;
    out.set(points.subarray(from, from + 3), k * 3);
  }
  return out;
}

/// One point of every cube with this edge. Near a scanner points are thousands of times denser than far from it,
/// and would else outweigh the rest.
export function thin(points: Float64Array, edge: number): Float64Array {
  const taken = new Map<number, Set<number>>(); // cells of a layer, by the layer's height
  const out = new Float64Array(points.length);
  const [x, y] = points; // cells are counted from there, so that their numbers stay small wherever the cloud lies
  let n = 0;
  for (let at = 0; at < points.length; at += 3) {
    const layer = Math.floor(points[at + 2] / edge);
    let cells = taken.get(layer);
    if (!cells) taken.set(layer, (cells = new Set()));
    const cell = Math.floor((points[at] - x) / edge) * 2 ** 26 + Math.floor((points[at + 1] - y) / edge);
    if (cells.has(cell)) continue;
    cells.add(cell);
    out[n++] = points[at];
    out[n++] = points[at + 1];
    out[n++] = points[at + 2];
  }
  return out.slice(0, n);
}

export interface Normals {
  vectors: Float64Array; // three numbers a point, of unit length; which side they point to is open
  known: Uint8Array; // 1 where the point has one
}

export const noNormals = (count: number): Normals => ({ vectors: new Float64Array(count * 3), known: new Uint8Array(count) });

/// The direction in which the `k` nearest points of each point spread least. Where they lie in a line or are too
/// few, there is none.
export function estimateNormals(grid: PointGrid, k = 10, into = noNormals(grid.size), from = 0, to = grid.size): Normals {
  const { points } = grid;
  const near: number[] = [];
  for (let n = from; n < to; n++) {
    into.known[n] = 0;
    grid.nearestOf(points[n * 3], points[n * 3 + 1], points[n * 3 + 2], k, near);
    if (near.length < 5) continue;
    let [mx, my, mz] = [0, 0, 0];
    for (const other of near) {
      mx += points[other * 3] / near.length;
      my += points[other * 3 + 1] / near.length;
      mz += points[other * 3 + 2] / near.length;
    }
    let [xx, xy, xz, yy, yz, zz] = [0, 0, 0, 0, 0, 0];
    for (const other of near) {
      const x = points[other * 3] - mx;
      const y = points[other * 3 + 1] - my;
      const z = points[other * 3 + 2] - mz;
      xx += x * x;
      xy += x * y;
      xz += x * z;
      yy += y * y;
      yz += y * z;
      zz += z * z;
    }
    const { values, vectors } = eigenSym([
      [xx, xy, xz],
      [xy, yy, yz],
      [xz, yz, zz],
    ]);
    if (values[0] <= 0 || values[1] < values[0] * 1e-6) continue;
    into.vectors.set(vectors[2], n * 3);
    into.known[n] = 1;
  }
  return into;
}
