/// Bringing the axes of corners together again after walls moved square to themselves: a wall that got thicker
/// beside its location line leaves its old corners by half of what it gained.

import { cross, distance, meetLines, type Point } from '../../base/plane';
import { isPinned } from '../model/pins';
import type { ModelWriter } from '../write/writer';
import { TOUCHING } from './meetings';
import type { End, Wall } from './wall';
import { wallGeom } from './wall-geometry';
import { readWalls, setGeom } from './wall-model';

/// `before` are the walls as they were, `moved` those that changed since. It gives the walls whose ends it moved.
export function rejoinCorners(w: ModelWriter, before: readonly Wall[], moved: Iterable<string>): string[] {
  const guids = new Set(moved);
  const storeys = new Set(before.filter(({ guid }) => guids.has(guid)).map(({ storey }) => storey));
  const now = new Map([...storeys].flatMap((storey) => readWalls(w, storey)).map((wall) => [wall.guid, wall]));
  const ends = new Map<string, { a: Point; b: Point }>();
  const old = before.filter(({ storey, guid }) => storeys.has(storey) && now.has(guid));
  const tangent = (wall: Wall, end: End) => wallGeom(wall).tan(end === 'a' ? 0 : wall.len);
  for (const wall of old) {
    if (!guids.has(wall.guid)) continue;
    for (const end of ['a', 'b'] as const) {
      for (const other of old) {
        if (other === wall) continue;
        const met = (['a', 'b'] as const).find((each) => distance(other[each], wall[end]) <= TOUCHING);
        const [one, two] = [now.get(wall.guid)!, now.get(other.guid)!];
        if (!met || distance(one[end], two[met]) <= TOUCHING) continue;
        const [d, e] = [tangent(one, end), tangent(two, met)];
        // walls in line have no corner to meet at: the other one comes along
        const corner = Math.abs(cross(d, e)) > 0.05 ? meetLines(one[end], d, two[met], e) : one[end];
        if (!corner) continue;
        for (const [each, at] of [[one, end], [two, met]] as const) {
          const known = ends.get(each.guid) ?? { a: each.a, b: each.b };
          known[at] = corner;
          ends.set(each.guid, known);
        }
      }
    }
  }
  const changed: string[] = [];
  for (const [guid, { a, b }] of ends) {
    const wall = now.get(guid)!;
    if (distance(a, b) < 1 || isPinned(w, wall.id)) continue;
    setGeom(w, wall, a, b);
    changed.push(guid);
  }
  return changed;
}
