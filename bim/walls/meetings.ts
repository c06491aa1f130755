/// Where walls meet, told from their geometry alone: ends that come together, ends that stop on another wall's
/// body, and bodies that cross. Outlines and join records both follow from it, so they always agree.

import { arcPoints } from '../../base/arcs';
import { BoxGrid } from '../../base/box-grid';
import { boxOf, cross, distance, dot, mul, segmentsCross, type Point } from '../../base/plane';
import { facesAt } from './taper';
import type { Prepared } from './faces';
import type { End, WallPlan } from './wall';

export interface MeetingWall extends WallPlan, Prepared {
  off?: { a?: boolean; b?: boolean } | null; // ends kept free of joins
  fixed?: boolean; // the wall's body stays as it is, so it forms no corners
  lining?: string; // the room that it lines: such walls only meet each other
}

/// An end of a wall, numbered: twice the wall's place in the list, plus 1 for its end b.
export type EndId = number;
export const wallOfEnd = (end: EndId): number => end >> 1;
export const endName = (end: EndId): End => (end & 1 ? 'b' : 'a');

export interface Meetings {
  corners: EndId[][]; // two or more ends each
  tees: Map<EndId, number>; // the wall on whose body an end stops
}

/// Ends this close together are one place, and so are an end and a face. It is a little more than 1 mm, so that
/// drawings in whole millimetres never hang on rounding.
export const TOUCHING = 1.03;

export const endPoint = (walls: readonly MeetingWall[], end: EndId): Point => walls[end >> 1][endName(end)];

/// The direction in which a wall leaves its end.
export function outward(walls: readonly MeetingWall[], end: EndId): Point {
  const { g, L } = walls[end >> 1];
  return end & 1 ? mul(g.tan(L), -1) : g.tan(0);
}

export const isFree = (walls: readonly MeetingWall[], end: EndId): boolean => !!walls[end >> 1].fixed || !!walls[end >> 1].off?.[endName(end)];

/// Where a point lies on a wall's body, or null when it lies beside it.
export function onBody(wall: MeetingWall, p: Point, tolerance = TOUCHING): { s: number; off: number } | null {
  const place = wall.g.param(p);
  if (!(place.s >= -tolerance && place.s <= wall.L + tolerance)) return null;
  const { yl, yr } = facesAt(wall, place.s, wall.L);
  return place.off <= yl + tolerance && place.off >= yr - tolerance ? place : null;
}

export function bodyGrid(walls: readonly MeetingWall[]): BoxGrid {
  const boxes = new Float64Array(walls.length * 4);
  walls.forEach((wall, i) => {
    const { x0, y0, x1, y1 } = boxOf([wall.a, wall.b, ...arcPoints(wall.a, wall.b, wall.bulge, Math.PI / 12)]);
    // an arc stands off the chords between its points by less than a hundredth of its radius
    const reach = wall.h + TOUCHING + (wall.g.arc ? wall.g.arc.R / 100 : 0);
    boxes.set([x0 - reach, y0 - reach, x1 + reach, y1 + reach], i * 4);
  });
  return new BoxGrid(boxes);
}

export function findMeetings(walls: readonly MeetingWall[], grid = bodyGrid(walls)): Meetings {
  const corners = groupEnds(walls);
  const cornerOf = new Map<EndId, EndId[]>();
  for (const corner of corners) for (const end of corner) cornerOf.set(end, corner);

  interface Stop {
    end: EndId;
    host: number;
    off: number; // how far from the host's axis
    sine: number; // of the angle between them
  }
  const stops = new Map<EndId, Stop[]>();
  for (let end = 0; end < walls.length * 2; end++) {
    if (isFree(walls, end)) continue;
    const p = endPoint(walls, end);
    const found: Stop[] = [];
    grid.near(p[0], p[1], p[0], p[1], (host) => {
      if (host === wallOfEnd(end) || walls[host].lining !== walls[wallOfEnd(end)].lining || cornerOf.get(end)?.some((other) => wallOfEnd(other) === host)) return;
      const place = onBody(walls[host], p);
      // where two ends lie together, the other one being free leaves no join with its wall at all
      const atFree = [2 * host, 2 * host + 1].some((other) => isFree(walls, other) && distance(p, endPoint(walls, other)) <= TOUCHING);
      if (place && !atFree) found.push({ end, host, off: Math.abs(place.off), sine: Math.abs(cross(outward(walls, end), walls[host].g.tan(place.s))) });
    });
    if (found.length) stops.set(end, found);
  }

  // two ends that each lie in the other's wall make a corner too, however they were drawn
  const pairs: { ends: [EndId, EndId]; apart: number }[] = [];
  for (const [end, list] of stops) {
    if (cornerOf.has(end)) continue;
    for (const { host } of list) {
      for (const other of [2 * host, 2 * host + 1]) {
        if (other < end || cornerOf.has(other) || !stops.get(other)?.some((stop) => stop.host === wallOfEnd(end))) continue;
        const apart = distance(endPoint(walls, end), endPoint(walls, other));
        const sameWay = dot(outward(walls, end), outward(walls, other)) > 0.98;
        if (!sameWay && apart <= 1.5 * (walls[host].h + walls[wallOfEnd(end)].h)) pairs.push({ ends: [end, other], apart });
      }
    }
  }
  pairs.sort((p, q) => p.apart - q.apart);
  for (const { ends } of pairs) {
    if (ends.some((end) => cornerOf.has(end))) continue;
    corners.push(ends);
    for (const end of ends) cornerOf.set(end, ends);
  }

  const tees = new Map<EndId, number>();
  for (const [end, list] of stops) {
    const hosts = list.filter(({ host, sine }) => sine > 0.035 && !cornerOf.get(end)?.some((other) => wallOfEnd(other) === host));
    // the wall that it meets most squarely, then the one whose axis is nearest, then the thickest
    hosts.sort((p, q) => {
      if (Math.abs(p.sine - q.sine) > 1e-3) return q.sine - p.sine;
      return Math.abs(p.off - q.off) > 1e-2 ? p.off - q.off : firstOf(walls, p.host, q.host) === p.host ? -1 : 1;
    });
    if (hosts.length) tees.set(end, hosts[0].host);
  }
  // of two walls that would stop on each other, the one whose end lies deeper does
  for (const [end, host] of tees) {
    for (const other of [2 * host, 2 * host + 1]) {
      if (tees.get(other) !== wallOfEnd(end)) continue;
      const depth = (e: EndId, on: number) => stops.get(e)?.find((stop) => stop.host === on)?.off ?? 0;
      const [mine, theirs] = [depth(end, host), depth(other, wallOfEnd(end))];
      const stays = Math.abs(mine - theirs) > 1e-2 ? mine < theirs : firstOf(walls, wallOfEnd(end), host) === host;
      tees.delete(stays ? other : end);
    }
  }
  return { corners, tees };
}

function groupEnds(walls: readonly MeetingWall[]): EndId[][] {
  const boxes = new Float64Array(walls.length * 8);
  for (let end = 0; end < walls.length * 2; end++) {
    const [x, y] = endPoint(walls, end);
    boxes.set([x, y, x, y], end * 4);
  }
  const grid = new BoxGrid(boxes);
  const group = Int32Array.from({ length: walls.length * 2 }, (_, end) => end);
  const top = (end: EndId): EndId => {
    while (group[end] !== end) end = group[end] = group[group[end]];
    return end;
  };
  for (let end = 0; end < group.length; end++) {
    if (isFree(walls, end)) continue;
    const p = endPoint(walls, end);
    grid.near(p[0] - TOUCHING, p[1] - TOUCHING, p[0] + TOUCHING, p[1] + TOUCHING, (other) => {
      if (other <= end || wallOfEnd(other) === wallOfEnd(end) || walls[wallOfEnd(other)].lining !== walls[wallOfEnd(end)].lining || isFree(walls, other)) return;
      if (distance(p, endPoint(walls, other)) <= TOUCHING) group[top(other)] = top(end);
    });
  }
  const groups = new Map<EndId, EndId[]>();
  for (let end = 0; end < group.length; end++) {
    const list = groups.get(top(end));
    if (list) list.push(end);
    else groups.set(top(end), [end]);
  }
  return [...groups.values()].filter((ends) => ends.length > 1);
}

/// Of two walls, the one that runs through when nobody chose: the thicker, then the longer, then by their
/// places in plan, so that the answer never hangs on the order of a list.
export function firstOf(walls: readonly MeetingWall[], i: number, j: number): number {
  const [v, w] = [walls[i], walls[j]];
  if (Math.abs(v.t - w.t) > 0.05) return v.t > w.t ? i : j;
  if (Math.abs(v.L - w.L) > 1) return v.L > w.L ? i : j;
  const marks = ({ a, b, bulge }: MeetingWall) => [a[0] + b[0], a[1] + b[1], Math.abs(a[0] - b[0]), (a[0] - b[0]) * (a[1] - b[1]), bulge ?? 0];
  const [p, q] = [marks(v), marks(w)];
  for (let k = 0; k < p.length; k++) if (Math.abs(p[k] - q[k]) > 0.1) return p[k] < q[k] ? i : j;
  return Math.min(i, j);
}

/// The pairs of walls whose axes cross away from their joined ends.
export function findCrossings(walls: readonly MeetingWall[], { corners, tees }: Meetings, grid = bodyGrid(walls)): [number, number][] {
  const joined = new Set<string>();
  const pair = (i: number, j: number) => (i < j ? `${i}:${j}` : `${j}:${i}`);
  for (const ends of corners) for (const end of ends) for (const other of ends) joined.add(pair(wallOfEnd(end), wallOfEnd(other)));
  for (const [end, host] of tees) joined.add(pair(wallOfEnd(end), host));
  const lines = walls.map(({ a, b, bulge }) => [a, ...arcPoints(a, b, bulge), b]);
  const found: [number, number][] = [];
  for (let i = 0; i < walls.length; i++) {
    const at = i * 4;
    grid.near(grid.boxes[at], grid.boxes[at + 1], grid.boxes[at + 2], grid.boxes[at + 3], (j) => {
      if (j <= i || walls[i].lining !== walls[j].lining || joined.has(pair(i, j))) return;
      const crosses = lines[i].some((p, k) => k > 0 && lines[j].some((q, l) => l > 0 && segmentsCross(lines[i][k - 1], p, lines[j][l - 1], q)));
      if (crosses) found.push([i, j]);
    });
  }
  return found;
}
