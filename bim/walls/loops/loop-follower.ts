/// How rooms, floors and ceilings find their loop again after walls moved. Each keeps a point inside its loop; when
/// a wall has moved across that point, what they covered before tells which loop is theirs.

import { loopAt, type PlanLoop } from '../../../base/loops';
import { boxOf, distance, type Box, type Point, type Polygon } from '../../../base/plane';
import { loopFinder } from './nearby-loops';
import { overlapArea } from '../../plan/geometry/space-geometry';

export interface Follower {
  seed: Point;
  before: Polygon; // the outline it had; empty for one without
  name?: string; // of those that somebody named
}

const SAME = 0.1; // mm

/// Gives each follower a loop of its own, as far as there are enough: first to those whose outline stands
/// unchanged, then by how much they share. Of two that became one, the one with a name stays.
export function matchLoops<T extends Follower>(loops: readonly PlanLoop[], followers: readonly T[]): Map<T, PlanLoop> {
  const found = new Map<T, PlanLoop>();
  const free = new Set(loops);
  const give = (follower: T, loop: PlanLoop) => {
    found.set(follower, loop);
    free.delete(loop);
  };
  const find = loopFinder(loops);
  for (const each of followers) {
    const loop = each.before.length ? find(each.seed) : undefined;
    if (loop && free.has(loop) && sameRing(loop.poly, each.before)) give(each, loop);
  }
  const left = followers.filter((each) => !found.has(each));
  if (!left.length || !free.size) return found;

  const open = [...free].map((loop) => ({ loop, box: boxOf(loop.poly) }));
  const pairs = left.flatMap((each) => {
    const box = boxOf(each.before);
    return open
      .filter((other) => each.before.length && meets(box, other.box))
      .map(({ loop }) => ({ each, loop, shared: overlapArea(loop, each.before) }))
      .filter(({ shared }) => shared > 1);
  });
  pairs.sort((p, q) => q.shared - p.shared);
  for (const { each, loop } of pairs) if (free.has(loop) && !found.has(each)) give(each, loop);
  for (const each of left) {
    if (found.has(each)) continue;
    const at = each.before.length ? undefined : loopAt([...free], each.seed);
    if (at) give(each, at);
    if (at || !each.name) continue;
    const taken = pairs.find((pair) => pair.each === each && [...found].some(([other, loop]) => loop === pair.loop && !other.name));
    if (!taken) continue;
    for (const [other, loop] of found) if (loop === taken.loop) found.delete(other);
    found.set(each, taken.loop);
  }
  return found;
}

/// The loop that shares most with an outline, else the one at the seed.
export function loopOf(loops: readonly PlanLoop[], seed: Point, before: Polygon): PlanLoop | undefined {
  const at = loopAt(loops, seed);
  if (before.length < 3) return at;
  const box = boxOf(before);
  let [best, most] = [at, at ? overlapArea(at, before) : 0];
  for (const loop of loops) {
    if (loop === at || !meets(box, boxOf(loop.poly))) continue;
    const shared = overlapArea(loop, before);
    if (shared > most * 1.001) [best, most] = [loop, shared];
  }
  return best;
}

const meets = (a: Box, b: Box) => a.x0 < b.x1 && b.x0 < a.x1 && a.y0 < b.y1 && b.y0 < a.y1;

export const sameRing = (a: Polygon, b: Polygon): boolean => a.length === b.length && a.every((p, i) => distance(p, b[i]) < SAME);
