/// The outlines of a storey's rooms, cut from the bodies of its spaces. Every program writes those, so every
/// file's rooms show their names.

import { polygonArea, type Point } from '../../../base/plane';
import type { LoadedModel } from '../../model/types';
import type { Matrix } from '../../ifc/geometry/math';
import { meshOf, runsOf, type Run } from './element-mesh';
import { chainLoops, triCut } from './plane-cut';
import { oriented } from './storey-cut';

export interface RoomOutline {
  poly: Point[]; // anticlockwise
  holes: Point[][];
  area: number; // mm²
}

/// The largest outline of each space, by its key.
export function cutSpaces(model: LoadedModel, keys: ReadonlySet<number>, toPlan: Matrix, height: number): Map<number, RoomOutline> {
  const found = new Map<number, RoomOutline>();
  for (const [key, runs] of runsOf(model, keys, true)) {
    const outline = cutSpace(runs, toPlan, height);
    if (outline) found.set(key, outline);
  }
  return found;
}

function cutSpace(runs: readonly Run[], toPlan: Matrix, height: number): RoomOutline | null {
  const { X, Y, Z, triangles } = meshOf(runs, toPlan);
  let [low, high] = [Infinity, -Infinity];
  for (const z of Z) {
    low = Math.min(low, z);
    high = Math.max(high, z);
  }
  // a room that ends below the cut, such as a crawl space, still shows its name
  const at = height > low && height < high ? height : (low + high) / 2;
  const segments: number[] = [];
  for (let i = 0; i < triangles.length; i += 3) triCut(X, Y, Z, triangles[i], triangles[i + 1], triangles[i + 2], at, segments);
  const rings = oriented(chainLoops(segments)).map((loop) => Array.from({ length: loop.length / 2 - 1 }, (_, i): Point => [loop[2 * i], loop[2 * i + 1]]));
  const outer = rings.filter((ring) => polygonArea(ring) > 0).sort((a, b) => polygonArea(b) - polygonArea(a));
  if (!outer.length) return null;
  const holes = outer.length === 1 ? rings.filter((ring) => polygonArea(ring) < 0) : [];
  return { poly: outer[0], holes, area: rings.reduce((sum, ring) => sum + polygonArea(ring), 0) };
}
