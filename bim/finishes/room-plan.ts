/// Drawing a room with its walls at once, and what stands between two rooms that are to become one.

import { anticlockwise, cross, distance, dot, mix, polygonArea, sub, unit, type Point, type Polygon } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { polyProblem } from '../plan/geometry/space-geometry';
import type { Wall } from '../walls/wall';
import { offsetSides, PARALLEL, type HostPlan } from './finish-plan';

const SAME = 1; // mm

/// An outline as it was meant: without repeated points and those in the middle of a side, anticlockwise.
export function tidyOutline(points: Polygon): Point[] {
  const kept: Point[] = [];
  for (const [x, y] of points) {
    const p: Point = [Number(x), Number(y)];
    if (!kept.length || distance(kept[kept.length - 1], p) > SAME) kept.push(p);
  }
  if (kept.length > 1 && distance(kept[0], kept[kept.length - 1]) <= SAME) kept.pop();
  for (let i = 0; i < kept.length && kept.length > 3; i++) {
    const [before, p, next] = [kept.at(i - 1)!, kept[i], kept[(i + 1) % kept.length]];
    const [u, v] = [unit(sub(before, p)), unit(sub(next, p))];
    if (!u || !v || Math.abs(cross(u, v)) >= 1e-9) continue;
    kept.splice(i, 1);
    i = -1;
  }
  return kept.length > 2 && polygonArea(kept) < 0 ? anticlockwise(kept) : kept;
}

export interface WallFaceSpan {
  lo: number; // mm along the wall
  hi: number;
  side: 1 | -1; // 1: the room lies to the wall's left
}

/// Where a room lies along a wall.
export function facesAlong({ poly }: { poly: Polygon }, { a, b, t }: HostPlan): WallFaceSpan[] {
  const [u, L] = [unit(sub(b, a)), distance(a, b)];
  if (!u) return [];
  return poly.flatMap((p, i): WallFaceSpan[] => {
    const q = poly[(i + 1) % poly.length];
    const v = unit(sub(q, p));
    if (!v || Math.abs(cross(u, v)) > PARALLEL) return [];
    const off = cross(u, sub(p, a));
    if (Math.abs(Math.abs(off) - t / 2) > SAME) return [];
    const [lo, hi] = [p, q].map((each) => Math.min(L, Math.max(0, dot(sub(each, a), u)))).sort((x, y) => x - y);
    return hi - lo > 1 ? [{ lo, hi, side: off > 0 ? 1 : -1 }] : [];
  });
}

/// Where other walls meet a wall's line, with how thick they are; its own ends count too.
export function junctions(wall: HostPlan, walls: readonly HostPlan[]): { s: number; t: number }[] {
  const [u, L] = [unit(sub(wall.b, wall.a)), distance(wall.a, wall.b)];
  if (!u) return [];
  const found = [{ s: 0, t: wall.t }, { s: L, t: wall.t }];
  for (const other of walls) {
    const v = other.guid === wall.guid || other.bulge ? null : unit(sub(other.b, other.a));
    const turn = v ? cross(u, v) : 0;
    if (!v || Math.abs(turn) < PARALLEL) continue;
    const way = sub(other.a, wall.a);
    const [s, r] = [cross(way, v) / turn, cross(way, u) / turn];
    const reach = wall.t / 2 + 1;
    if (r >= -reach && r <= distance(other.a, other.b) + reach && s >= -other.t && s <= L + other.t) found.push({ s: Math.min(L, Math.max(0, s)), t: other.t });
  }
  return found;
}

export interface JoinEntry {
  guid: string;
  s0: number;
  s1: number;
  whole: boolean; // nothing worth keeping is left of the wall
}

const REST = 50; // mm

/// The stretches of wall that stand between two rooms.
export function joinPlan(one: { poly: Polygon }, other: { poly: Polygon }, walls: readonly HostPlan[]): JoinEntry[] {
  return walls.filter(({ bulge }) => !bulge).flatMap((wall) => {
    const L = distance(wall.a, wall.b);
    const [A, B] = [facesAlong(one, wall), facesAlong(other, wall)];
    if (!A.length || !B.length) return [];
    const crossings = junctions(wall, walls);
    const reach = (s: number) => {
      const near = crossings.filter((each) => Math.abs(each.s - s) <= each.t / 2 + 2).sort((p, q) => Math.abs(p.s - s) - Math.abs(q.s - s));
      return near[0]?.s ?? s;
    };
    return A.flatMap((a) => B.flatMap((b): JoinEntry[] => {
      const [lo, hi] = [Math.max(a.lo, b.lo), Math.min(a.hi, b.hi)];
      if (a.side === b.side || hi - lo <= wall.t) return [];
      const [s0, s1] = [reach(lo), reach(hi)];
      return [{ guid: wall.guid, s0, s1, whole: s0 < REST && L - s1 < REST }];
    }));
  });
}

// Drawing

/// What the drawn outline is: the inner faces of the walls, their middle, or their outer faces.
export const ROOM_MODES = ['inside', 'center', 'outside'] as const;
export type RoomMode = (typeof ROOM_MODES)[number];

/// The centre lines of the walls round a room, without those that stand there already.
export function planRoom(points: Polygon, { mode, t, walls }: { mode: RoomMode; t: number; walls: readonly Pick<Wall, 'guid' | 'a' | 'b' | 't' | 'bulge'>[] }): { segs: { a: Point; b: Point }[]; inside: Point[] } {
  const outline = tidyOutline(points);
  if (polyProblem(outline)) refuse('roomdraw.err.small');
  const out = mode === 'inside' ? t / 2 : mode === 'outside' ? -t / 2 : 0;
  const ring = offsetSides(outline, outline.map(() => -out));
  const inside = offsetSides(ring, ring.map(() => t / 2));
  if (polyProblem(inside) || polygonArea(inside) <= 0) refuse('roomdraw.err.small');
  const segs = ring.flatMap((a, i) => free(a, ring[(i + 1) % ring.length], t, walls));
  if (!segs.length) refuse('roomdraw.err.there');
  return { segs, inside };
}

/// The parts of a line on which no wall stands yet.
function free(a: Point, b: Point, t: number, walls: readonly Pick<Wall, 'a' | 'b' | 't' | 'bulge'>[]): { a: Point; b: Point }[] {
  const [u, L] = [unit(sub(b, a)), distance(a, b)];
  if (!u) return [];
  let open: [number, number][] = [[0, L]];
  for (const wall of walls) {
    const v = wall.bulge ? null : unit(sub(wall.b, wall.a));
    if (!v || Math.abs(cross(u, v)) > PARALLEL || Math.abs(cross(u, sub(wall.a, a))) >= (t + wall.t) / 2 - 1) continue;
    const [from, to] = [wall.a, wall.b].map((p) => dot(sub(p, a), u)).sort((p, q) => p - q);
    open = open.flatMap(([s0, s1]): [number, number][] => [[s0, Math.min(s1, from)], [Math.max(s0, to), s1]]);
  }
  return open.filter(([s0, s1]) => s1 - s0 > t).map(([s0, s1]) => ({ a: mix(a, b, s0 / L), b: mix(a, b, s1 / L) }));
}

