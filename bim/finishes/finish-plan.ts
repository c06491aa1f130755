/// Where the linings of a room run: thin walls that stand with their back against the room's walls. Points are those of
/// the storey's plan; a room's outline runs anticlockwise.

import { along, cross, distance, dot, left, sub, unit, type Point, type Polygon } from '../../base/plane';
import type { Head, WallPlan } from '../walls/wall';
import { wallGeom } from '../walls/wall-geometry';

/// The sine below which two directions count as parallel.
export const PARALLEL = 0.01;
const ON_FACE = 1; // mm
const LEAST_SHARED = 10; // mm of a wall along a side
export const LEAST_LINING = 20; // mm
const LEAST_OPENING = 50; // mm

export interface HostPlan extends WallPlan {
  guid: string;
}

/// For each side of an outline the walls that it lies on, the one that it shares most with first.
export function sideHosts(outline: Polygon, walls: readonly HostPlan[]): string[][] {
  return outline.map((a, i) => {
    const b = outline[(i + 1) % outline.length];
    const [u, L] = [unit(sub(b, a)), distance(a, b)];
    if (!u) return [];
    const found = walls.flatMap((wall) => {
      const v = wall.bulge ? null : unit(sub(wall.b, wall.a));
      if (!v || Math.abs(cross(u, v)) > PARALLEL) return [];
      if (Math.abs(Math.abs(cross(u, sub(wall.a, a))) - wall.t / 2) > ON_FACE) return [];
      const [from, to] = [wall.a, wall.b].map((p) => dot(sub(p, a), u)).sort((p, q) => p - q);
      const shared = Math.min(L, to) - Math.max(0, from);
      return shared > LEAST_SHARED ? [{ guid: wall.guid, shared }] : [];
    });
    return found.sort((p, q) => q.shared - p.shared).map(({ guid }) => guid);
  });
}

/// An outline with each side moved to its left by its own way, and each corner where the moved sides meet.
export function offsetSides(outline: Polygon, by: readonly number[]): Point[] {
  const sides = outline.map((a, i) => {
    const u = unit(sub(outline[(i + 1) % outline.length], a)) ?? ([1, 0] as Point);
    return { at: along(a, left(u), by[i]), u };
  });
  return sides.map(({ at, u }, i) => {
    const before = sides.at(i - 1)!;
    const turn = cross(before.u, u);
    return Math.abs(turn) < 1e-9 ? at : along(before.at, before.u, cross(sub(at, before.at), u) / turn);
  });
}

export interface FinishEntry {
  side: number; // of the outline, from that corner to the next
  a: Point;
  b: Point;
  host: string;
  hosts: string[];
}

/// The linings of some sides of a room, or of all. Sides whose wall is lined already are left out.
export function finishPlan(outline: Polygon, walls: readonly HostPlan[], t: number, sides: readonly number[] | null = null, lined: ReadonlySet<string> = new Set()): FinishEntry[] {
  const hosts = sideHosts(outline, walls);
  const taken = hosts.map((own, i) => own.length > 0 && (!sides || sides.includes(i)) && !own.some((guid) => lined.has(guid)));
  const moved = offsetSides(outline, taken.map((one) => (one ? t / 2 : 0)));
  return outline.flatMap((p, i): FinishEntry[] => {
    const next = (i + 1) % outline.length;
    const [a, b] = [moved[i], moved[next]];
    // a jog that is shorter than its neighbours are thick needs no lining
    if (!taken[i] || distance(a, b) < LEAST_LINING || dot(sub(b, a), sub(outline[next], p)) <= 0) return [];
    return [{ side: i, a, b, host: hosts[i][0], hosts: hosts[i] }];
  });
}

// Openings

export interface HostOpening {
  guid: string;
  wallGuid: string;
  offset: number;
  width: number;
  sill: number; // above the storey
  height: number;
  head?: Head | null;
}

export interface CarriedOpening {
  offset: number; // along the lining
  width: number;
  sill: number;
  height: number;
  of: string; // GlobalId of the opening behind it
  head?: Head;
}

/// The openings of the walls behind a lining, as far as they reach into it.
export function carriedOpenings({ a, b, hosts }: Pick<FinishEntry, 'a' | 'b' | 'hosts'>, walls: readonly HostPlan[], openings: readonly HostOpening[], height: number): CarriedOpening[] {
  const [u, L] = [unit(sub(b, a)) ?? ([1, 0] as Point), distance(a, b)];
  const behind = new Map(walls.filter(({ guid }) => hosts.includes(guid)).map((wall) => [wall.guid, wallGeom(wall)]));
  return openings.flatMap((opening): CarriedOpening[] => {
    const g = behind.get(opening.wallGuid);
    if (!g) return [];
    const [from, to] = [opening.offset, opening.offset + opening.width].map((s) => Math.min(L, Math.max(0, dot(sub(g.at(s), a), u)))).sort((p, q) => p - q);
    const sill = Math.max(0, opening.sill);
    const own = { offset: from, width: to - from, sill, height: Math.min(height, opening.sill + opening.height) - sill };
    if (own.width < LEAST_OPENING || own.height < LEAST_OPENING) return [];
    const whole = Math.abs(own.width - opening.width) <= 1 && Math.abs(own.height - opening.height) <= 1;
    return [{ ...own, of: opening.guid, ...(whole && opening.head && { head: opening.head }) }];
  });
}

/// The side of an outline that passes nearest to a point.
export function nearestSide(outline: Polygon, p: Point): number {
  let [best, least] = [0, Infinity];
  outline.forEach((a, i) => {
    const way = sub(outline[(i + 1) % outline.length], a);
    const k = Math.min(1, Math.max(0, dot(sub(p, a), way) / (dot(way, way) || 1)));
    const off = distance(p, [a[0] + way[0] * k, a[1] + way[1] * k]);
    if (off < least - 1e-9) [best, least] = [i, off];
  });
  return best;
}

