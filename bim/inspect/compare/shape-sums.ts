/// A shape in a few numbers, from which its place and its form can be told without keeping its mesh: how many
/// vertices and triangles it has, the box round it, and how far its vertices lie from their middle.

import type { LoadedModel } from '../../model/types';

export interface ShapeSums {
  vertices: number;
  triangles: number;
  origin: readonly number[]; // its first vertex; the sums are taken from there, so that far coordinates stay exact
  sum: number[]; // x, y, z
  squares: number; // of the distances from the origin
  min: number[];
  max: number[];
}

/// The shapes of all elements by key, in metres. `matrix` places the model in the view, column-major.
export function* shapeSums({ batches }: Pick<LoadedModel, 'batches'>, matrix: ArrayLike<number> | null | undefined): Generator<void, Map<number, ShapeSums>> {
  const found = new Map<number, ShapeSums>();
  const m = matrix ?? [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];
  for (const { positions, elems } of batches) {
    const { ids, tn, v0, vn } = elems;
    for (let run = 0; run < ids.length; run++) {
      yield;
      let sums = found.get(ids[run]);
      for (let vertex = v0[run], end = v0[run] + vn[run]; vertex < end; vertex++) {
        const [x, y, z] = [positions[vertex * 3], positions[vertex * 3 + 1], positions[vertex * 3 + 2]];
        const p = [m[0] * x + m[4] * y + m[8] * z + m[12], m[1] * x + m[5] * y + m[9] * z + m[13], m[2] * x + m[6] * y + m[10] * z + m[14]];
        if (!sums) found.set(ids[run], (sums = { vertices: 0, triangles: 0, origin: p, sum: [0, 0, 0], squares: 0, min: [...p], max: [...p] }));
        for (let axis = 0; axis < 3; axis++) {
          const from = p[axis] - sums.origin[axis];
          sums.sum[axis] += from;
          sums.squares += from * from;
          if (p[axis] < sums.min[axis]) sums.min[axis] = p[axis];
          if (p[axis] > sums.max[axis]) sums.max[axis] = p[axis];
        }
      }
      if (!sums) continue;
      sums.vertices += vn[run];
      sums.triangles += tn[run];
    }
  }
  return found;
}

const SAME = 0.001; // m

export interface ShapeChange {
  moved?: number; // m
  reshaped: boolean;
}

/// What happened between two states of one element's shape.
export function shapeChange(old: ShapeSums | undefined, now: ShapeSums | undefined): ShapeChange {
  if (!old || !now) return { reshaped: old !== now };
  const reshaped = old.vertices !== now.vertices || old.triangles !== now.triangles || Math.abs(spread(old) - spread(now)) > SAME / 2;
  const axes = [0, 1, 2];
  const ends = axes.map((axis) => [now.min[axis] - old.min[axis], now.max[axis] - old.max[axis]]);
  // a shape that grew at one end has not moved: its other end stands where it stood
  const along = reshaped ? ends.map(([a, b]) => (a * b > 0 ? Math.min(Math.abs(a), Math.abs(b)) : 0)) : axes.map((axis) => middle(now, axis) - middle(old, axis));
  const distance = Math.hypot(...along);
  // what turned on the spot shows in the box round it
  const turned = reshaped ? 0 : Math.max(...ends.flat().map(Math.abs));
  const moved = distance > SAME ? distance : turned > SAME ? turned : 0;
  return moved ? { moved, reshaped } : { reshaped };
}

const middle = ({ origin, sum, vertices }: ShapeSums, axis: number) => origin[axis] + sum[axis] / vertices;

const spread = ({ sum, squares, vertices }: ShapeSums) => Math.sqrt(Math.max(0, squares / vertices - sum.reduce((total, each) => total + (each / vertices) ** 2, 0)));
