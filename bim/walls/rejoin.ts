/// Bringing the axes of corners together again after walls moved square to themselves: a wall that got thicker
/// beside its location line leaves its old corners by half of what it gained.

import { BoxGrid } from '../../base/box-grid';
import { along, boxOf, cross, distance, dot, left, meetLines, sub, unit, type Point } from '../../base/plane';
import { isPinned } from '../model/pins';
import type { ModelWriter } from '../write/writer';
import { TOUCHING } from './meetings';
import { readOpenings } from './openings/opening-records';
import type { End, Wall } from './wall';
import { wallGeom } from './wall-geometry';
import { readWalls, setGeom, wallNow } from './wall-model';

/// `before` are the walls as they were, `moved` those that changed since. It gives the walls whose ends it moved.
export function rejoinCorners(w: ModelWriter, before: readonly Wall[], moved: Iterable<string>): string[] {
  const guids = new Set(moved);
  const storeys = new Set(before.filter(({ guid }) => guids.has(guid)).map(({ storey }) => storey));
  const ends = new Map<Wall, { a: Point; b: Point }>(); // by the wall as it is now
  const tangent = (wall: Wall, end: End) => wallGeom(wall).tan(end === 'a' ? 0 : wall.len);
  for (const storey of storeys) {
    const now = new Map(readWalls(w, storey).map((wall) => [wall.guid, wall]));
    const old = before.filter((wall) => wall.storey === storey && now.has(wall.guid));
    const near = wallsNear(old);
    for (const wall of old) {
      if (!guids.has(wall.guid)) continue;
      for (const end of ['a', 'b'] as const) {
        for (const other of near([wall[end]], TOUCHING)) {
          if (other === wall) continue;
          const met = (['a', 'b'] as const).find((each) => distance(other[each], wall[end]) <= TOUCHING);
          const [one, two] = [now.get(wall.guid)!, now.get(other.guid)!];
          if (!met || distance(one[end], two[met]) <= TOUCHING) continue;
          const [d, e] = [tangent(one, end), tangent(two, met)];
          // walls in line have no corner to meet at: the other one comes along
          const corner = Math.abs(cross(d, e)) > 0.05 ? meetLines(one[end], d, two[met], e) : one[end];
          if (!corner) continue;
          for (const [each, at] of [[one, end], [two, met]] as const) {
            const known = ends.get(each) ?? { a: each.a, b: each.b };
            known[at] = corner;
            ends.set(each, known);
          }
        }
      }
    }
  }
  const changed: string[] = [];
  for (const [wall, { a, b }] of ends) {
    if (distance(a, b) < 1 || isPinned(w, wall.id)) continue;
    setGeom(w, wall, a, b);
    changed.push(wall.guid);
  }
  return changed;
}

/// The walls whose lines pass within a reach of some points, in their order.
function wallsNear(walls: readonly Wall[]): (points: readonly Point[], reach: number) => Wall[] {
  const boxes = new Float64Array(walls.length * 4);
  walls.forEach(({ a, b }, i) => {
    const { x0, y0, x1, y1 } = boxOf([a, b]); // only their ends matter, so a bend may lie outside
    boxes.set([x0, y0, x1, y1], i * 4);
  });
  const grid = new BoxGrid(boxes);
  return (points, reach) => {
    const { x0, y0, x1, y1 } = boxOf(points);
    const found: number[] = [];
    grid.near(x0 - reach, y0 - reach, x1 + reach, y1 + reach, (i) => found.push(i));
    return found.sort((i, j) => i - j).map((i) => walls[i]);
  };
}

/// Ends that lay on a face of a wall which got thicker or thinner are brought to that face again: other programs end
/// their walls there, where own walls reach the axis. It gives the walls that it moved as they were.
export function rejoinFaces(w: ModelWriter, before: readonly Wall[], changed: ReadonlySet<string>): Wall[] {
  const moved: Wall[] = [];
  const old = new Map(before.map((wall) => [wall.guid, wall]));
  for (const storey of new Set(before.flatMap((wall) => (changed.has(wall.guid) ? wall.storey : [])))) {
    const now = new Map(readWalls(w, storey).map((wall) => [wall.guid, wall]));
    const rethick = before.filter((wall) => {
      const next = now.get(wall.guid);
      return next && changed.has(wall.guid) && !wall.bulge && !next.bulge && Math.abs(next.t - wall.t) >= 0.01;
    });
    if (!rethick.length) continue;
    const then = [...now.values()].map((wall) => old.get(wall.guid) ?? wall);
    const near = wallsNear(then);
    const thickest = then.reduce((most, { t }) => Math.max(most, t), 0);
    for (const wall of rethick) {
      const u = unit(sub(wall.b, wall.a));
      const next = now.get(wall.guid)!;
      if (!u) continue;
      for (const was of near([wall.a, wall.b], Math.max(wall.t, thickest) / 2 + 2 * TOUCHING)) {
        const other = now.get(was.guid)!;
        const d = unit(sub(other.b, other.a));
        if (other.guid === wall.guid || other.bulge || !d || Math.abs(cross(u, d)) < 0.05) continue;
        const ends = { a: other.a, b: other.b };
        for (const end of ['a', 'b'] as const) {
          const from = sub(was[end], wall.a);
          const [s, off] = [dot(from, u), cross(u, from)];
          const beside = s < -other.t / 2 - TOUCHING || s > wall.len + other.t / 2 + TOUCHING;
          if (other.joinOff?.[end] || beside || Math.abs(Math.abs(off) - wall.t / 2) > TOUCHING) continue;
          ends[end] = meetLines(other[end], d, along(next.a, left(u), (Math.sign(off) * next.t) / 2), u) ?? other[end];
        }
        if ((distance(ends.a, other.a) < 1e-3 && distance(ends.b, other.b) < 1e-3) || dot(sub(ends.b, ends.a), d) < 1) continue;
        if (isPinned(w, other.id) || !holdsAll(w, other, dot(sub(ends.a, other.a), d), distance(ends.a, ends.b))) continue;
        setGeom(w, other, ends.a, ends.b);
        now.set(other.guid, wallNow(w, other) ?? other);
        if (!old.has(other.guid)) moved.push(other);
      }
    }
  }
  return moved;
}

/// Whether everything in a wall still has room in it when it begins so much later and is so long. Where it hasn't,
/// the wall stays as it is and reaches into its neighbour.
function holdsAll(w: ModelWriter, wall: Wall, start: number, length: number): boolean {
  if (!w.hostIndex().voids.has(wall.id)) return true;
  return readOpenings(w, null, [wall]).every(({ offset, width }) => offset >= start && offset + width <= start + length);
}
