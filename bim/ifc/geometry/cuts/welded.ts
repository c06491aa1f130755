/// Triangles over vertices that are shared by place, one vertex for each: the form in which solids are cut.

import type { Vec3 } from '../math';

export interface Welded {
  pos: Float64Array; // x, y, z
  idx: Uint32Array;
}

/// Across the triangle whose corners start at `k`, as long as twice its area.
export function normalOf({ pos, idx }: Welded, k: number): Vec3 {
  const a = idx[k] * 3;
  const b = idx[k + 1] * 3;
  const c = idx[k + 2] * 3;
  const ux = pos[b] - pos[a];
  const uy = pos[b + 1] - pos[a + 1];
  const uz = pos[b + 2] - pos[a + 2];
  const vx = pos[c] - pos[a];
  const vy = pos[c + 1] - pos[a + 1];
  const vz = pos[c + 2] - pos[a + 2];
  return [uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx];
}

/// The signed volume of a closed solid that lies near the origin.
export function volumeOf(solid: Welded): number {
  const { pos, idx } = solid;
  let sum = 0;
  for (let k = 0; k < idx.length; k += 3) {
    const a = idx[k] * 3;
    const n = normalOf(solid, k);
    sum += pos[a] * n[0] + pos[a + 1] * n[1] + pos[a + 2] * n[2];
  }
  return sum / 6;
}
