/// What hangs over a place in the drawn model, whoever wrote it: lamps go under it.

import type { Vec3 } from '../ifc/geometry/math';
import type { LoadedModel } from '../model/types';

const OVERHEAD = /^Ifc(Slab|Roof|Covering)/;
export const SLABS = /^Ifc(Slab|Roof)/; // what pipes go under, above a hung ceiling
const LEAST = 1.8; // m above the floor: what is lower is no ceiling

/// The lowest underside over a point on the floor, in metres above it, or null under the sky.
export function undersideOver({ batches, classOf, keyBase }: Pick<LoadedModel, 'batches' | 'classOf' | 'keyBase'>, [x, y, z]: Vec3, classes = OVERHEAD): number | null {
  let lowest = Infinity;
  for (const { space, positions: p, indices, elems } of batches) {
    if (space) continue;
    elems.ids.forEach((key, run) => {
      if (!classes.test(classOf.get(key - keyBase) ?? '')) return;
      for (let i = 3 * elems.t0[run]; i < 3 * (elems.t0[run] + elems.tn[run]); i += 3) {
        const [a, b, c] = [3 * indices[i], 3 * indices[i + 1], 3 * indices[i + 2]];
        const side = (s: number, t: number) => (p[s] - x) * (p[t + 2] - z) - (p[t] - x) * (p[s + 2] - z);
        const [u, v, w] = [side(b, c), side(c, a), side(a, b)];
        const whole = u + v + w;
        if (Math.abs(whole) < 1e-9 || Math.min(u / whole, v / whole, w / whole) < 0) continue;
        const height = (u * p[a + 1] + v * p[b + 1] + w * p[c + 1]) / whole - y;
        if (height > LEAST && height < lowest) lowest = height;
      }
    });
  }
  return lowest < Infinity ? lowest : null;
}
