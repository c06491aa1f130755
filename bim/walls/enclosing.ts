/// The outlines of a building, from the walls that close round something.

import { BoxGrid } from '../../base/box-grid';
import { planLoops, type PlanLoop } from '../../base/loops';
import { cross, distance, dot, sub, unit, type Point } from '../../base/plane';
import { prepare } from './faces';
import { bodyGrid, endPoint, onBody } from './meetings';
import { outlinesOf } from './outlines';
import type { Wall, WallPlan } from './wall';
import { wallType } from './wall-types';

/// Whether a wall closes rooms; half-height walls may be set not to.
export const closesRooms = (wall: Pick<Wall, 'half'>): boolean => wall.half?.bounds !== false;

/// The walls that are left when those with an end in the open are taken away, again and again.
export function enclosingWalls<W extends WallPlan>(walls: readonly W[], { tol = 1 }: { tol?: number } = {}): W[] {
  const list = prepare(walls.map((wall, at) => ({ ...wall, at })));
  const grid: BoxGrid = bodyGrid(list);
  const ends = Array.from({ length: list.length * 2 }, (_, end) => endPoint(list, end));
  const isCorner = (end: number): boolean => {
    const [x, y] = ends[end];
    let found = false;
    grid.near(x - tol, y - tol, x + tol, y + tol, (i) => void (found ||= i !== end >> 1 && [2 * i, 2 * i + 1].some((other) => distance(ends[end], ends[other]) <= tol)));
    return found;
  };
  /// Bodies go on past their own ends where they form a corner.
  const inCorner = (i: number, p: Point): boolean => [2 * i, 2 * i + 1].some((end) => distance(p, ends[end]) <= list[i].h * Math.SQRT2 + tol && isCorner(end));
  // what holds each end, and the ends that each wall holds
  const holders: Set<number>[] = [];
  const held: number[][] = list.map(() => []);
  for (let end = 0; end < list.length * 2; end++) {
    const p = ends[end];
    const near = new Set<number>();
    grid.near(p[0] - tol, p[1] - tol, p[0] + tol, p[1] + tol, (i) => {
      if (i === end >> 1) return;
      const meets = onBody(list[i], p, tol) || distance(p, list[i].a) <= tol || distance(p, list[i].b) <= tol || inCorner(i, p);
      if (!meets) return;
      near.add(i);
      held[i].push(end);
    });
    holders.push(near);
  }
  const gone = new Set<number>();
  const free = holders.flatMap((near, end) => (near.size ? [] : [end >> 1]));
  for (let wall = free.pop(); wall !== undefined; wall = free.pop()) {
    if (gone.has(wall)) continue;
    gone.add(wall);
    for (const end of held[wall]) {
      holders[end].delete(wall);
      if (!holders[end].size) free.push(end >> 1);
    }
  }
  return list.flatMap(({ at }, i) => (gone.has(i) ? [] : [walls[at]]));
}

/// The building's outer outlines: round its exterior walls where these close, else round all that do.
export function buildingOutlines(walls: readonly Wall[]): PlanLoop[] {
  const bounding = walls.filter(closesRooms);
  const exterior = bounding.filter(({ assembly, typeKey }) => (assembly ?? wallType(typeKey))?.exterior);
  for (const list of [() => exterior, () => bounding, () => [...bounding, ...acrossGaps(bounding)]]) {
    const closed = enclosingWalls(list());
    const outlines = closed.length ? outlinesRound(closed) : [];
    if (outlines.length) return outlines;
  }
  return outlinesRound(bounding);
}

/// The widest way in between two walls that still belong to one side of a building.
const WIDEST = 6000; // mm

/// Walls that would close the gaps between the ends of walls in line, as at a carport or a shop front.
function acrossGaps(walls: readonly Wall[]): Wall[] {
  const straight = walls.filter(({ bulge }) => !bulge);
  const ends = straight.flatMap((wall) => (['a', 'b'] as const).map((end) => ({ wall, p: wall[end], out: unit(sub(wall[end], wall[end === 'a' ? 'b' : 'a'])) ?? ([1, 0] as Point) })));
  return ends.flatMap(({ wall, p, out }, i) => {
    const facing = ends.slice(i + 1).filter((other) => {
      const way = sub(other.p, p);
      const gap = dot(way, out);
      return other.wall !== wall && gap > 1 && gap <= WIDEST && dot(out, other.out) < -0.9999 && Math.abs(cross(out, way)) < 1;
    });
    const [next] = facing.sort((v, w) => distance(v.p, p) - distance(w.p, p));
    return next ? [{ ...wall, guid: `${wall.guid}-${i}`, a: p, b: next.p, len: distance(p, next.p), joins: undefined, joinOff: undefined }] : [];
  });
}

const outlinesRound = (walls: readonly Wall[]): PlanLoop[] =>
  planLoops([...outlinesOf(walls).values()].flatMap((outline) => outline.pieces ?? [outline])).outlines.filter(({ area }) => area > 1);
