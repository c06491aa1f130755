/// How floors, ceilings and rooms find their loop again after walls moved. Each keeps a point inside its loop;
/// when a wall has moved across that point, what the element covered before tells which loop is its own.

import { loopAt, type PlanLoop } from '../../base/loops';
import { boxOf, type Point, type Polygon } from '../../base/plane';
import { overlapArea } from './rooms/space-geometry';

/// A loop must share this much more with the old outline than the one at the seed to be taken instead.
const CLEARLY = 1.05;

export function loopOf(loops: readonly PlanLoop[], seed: Point, before: () => Polygon): PlanLoop | undefined {
  const at = loopAt(loops, seed);
  const old = before();
  if (old.length < 3) return at;
  const box = boxOf(old);
  let [best, most] = [at, at ? overlapArea(at, old) * CLEARLY : 0];
  for (const loop of loops) {
    const other = boxOf(loop.poly);
    if (loop === at || other.x0 >= box.x1 || other.x1 <= box.x0 || other.y0 >= box.y1 || other.y1 <= box.y0) continue;
    const shared = overlapArea(loop, old);
    if (shared > most) [best, most] = [loop, shared];
  }
  return best;
}
