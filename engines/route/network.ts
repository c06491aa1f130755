/// A network from one connection to many: the farthest is reached first, the others branch off from what is there. All
/// points are millimetres.

import { BLOCKED, directionOf, findWay, OPEN, opposite, PLAIN, reaches, SOFT, Space, tidy, type Point3 } from './search';

export interface Box3 {
  min: Point3;
  max: Point3;
}

export interface RouteEnd {
  p: Point3;
  axis: Point3; // out of the piece
  lead: number; // how far it goes straight out before it turns
}

export interface RouteAsk {
  source: RouteEnd;
  ends: readonly RouteEnd[];
  trunk?: readonly Point3[]; // a line that is there already, from which all ends branch off
  obstacles: readonly Box3[];
  crossable?: readonly Box3[]; // walls, which openings can be made in
  open?: readonly Box3[]; // where it is in the way, and goes only if it must
  others?: readonly Box3[]; // runs that were laid just before, which it may lie close to
  half: number; // of its own width
  clear: number; // from its centre line to anything else
  leg: readonly [level: number, upright: number]; // the shortest legs between two turns
  low: number; // heights between which it stays
  high: number;
  prefer?: number; // the height that it runs at, where nothing speaks against it
  falls?: boolean; // from its ends to where it leads, as drains do
  whole?: boolean; // its last leg is as long as all others; flexible pieces do without
  apart?: number; // mm at least between two branches of one line
  beside?: number; // index of another ask of the same call, whose lines it keeps to
}

export interface RouteLine {
  end: number; // index of the connection that it leads to
  points: Point3[]; // from the source, or from the line that it leaves
  from: { line: number; at: Point3 } | null; // line −1: the one that was there
}

export interface Routed {
  lines: RouteLine[];
  missed: number[]; // connections that no way leads to
}

const TIGHT = 5; // mm between runs laid together

/// Several networks one after the other, each keeping clear of those before it.
export function routeAll(asks: readonly RouteAsk[]): Routed[] {
  const others: Box3[] = [];
  const done: Routed[] = [];
  return asks.map((ask) => {
    const along = ask.beside === undefined ? [] : done[ask.beside].lines.flatMap(({ points }) => points.slice(1).map((b, i) => around(points[i], b, 3 * ask.clear)));
    const found = routeNetwork({ ...ask, along, others: [...(ask.others ?? []), ...others] });
    done.push(found);
    for (const { points } of found.lines) others.push(...points.slice(1).map((b, i) => around(points[i], b, ask.half)));
    return found;
  });
}

const around = (a: Point3, b: Point3, by: number): Box3 => ({ min: a.map((value, k) => Math.min(value, b[k]) - by) as Point3, max: a.map((value, k) => Math.max(value, b[k]) + by) as Point3 });

const AROUND = [4000, 15_000]; // mm beside the connections in which a way is looked for, then farther
const MOST = 4e6; // places

const out = ({ p, axis, lead }: RouteEnd): Point3 => [p[0] + axis[0] * lead, p[1] + axis[1] * lead, p[2] + axis[2] * lead];

/// What `routeAll` adds: the room beside the lines that it keeps to.
type Ask = RouteAsk & { along?: readonly Box3[] };

export function routeNetwork(ask: Ask): Routed {
  let found: Routed = { lines: [], missed: ask.ends.map((_, i) => i) };
  for (const beside of AROUND) {
    // a last leg that is too short is better than no way
    for (const strict of ask.whole ? [true, false] : [false]) {
      const next = attempt(ask, beside, strict);
      if (!found.lines.length || next.missed.length < found.missed.length) found = next;
      if (!found.missed.length) return found;
    }
  }
  return found;
}

function attempt({ source, ends, trunk, obstacles, crossable = [], open = [], others = [], along = [], half, clear, leg, low, high, prefer, whole = false, falls = false, apart = 0 }: Ask, beside: number, strict: boolean): Routed {
  const leads = ends.map((end) => out(end));
  const start = out(source);
  const places = [...(trunk ?? [start]), ...leads];
  const range = (axis: 0 | 1) => [Math.min(...places.map((p) => p[axis])) - beside, Math.max(...places.map((p) => p[axis])) + beside];
  const [[x0, x1], [y0, y1]] = [range(0), range(1)];
  const [z0, z1] = [Math.min(low, ...places.map((p) => p[2])), Math.max(high, ...places.map((p) => p[2]))];
  const volume = (x1 - x0) * (y1 - y0) * (z1 - z0 + 200);
  const step = Math.max(Math.min(250, Math.max(60, 1.8 * clear)), Math.cbrt(volume / MOST));
  const exact = prefer === undefined ? places : [...places, [start[0], start[1], prefer] as Point3];
  const space = new Space([x0, y0, z0], [x1, y1, z1], step, exact);
  const mark = ({ min, max }: Box3, by: number, kind: number) => space.fill([min[0] - by, min[1] - by, min[2] - by], [max[0] + by, max[1] + by, max[2] + by], kind);
  if (along.length) space.only(along, SOFT);
  for (const box of open) mark(box, 0, OPEN);
  for (const box of crossable) mark(box, clear, SOFT);
  for (const box of obstacles) mark(box, clear - 1, BLOCKED);
  for (const box of others) mark(box, half + TIGHT, BLOCKED);
  // outside the heights it only goes up to and down from connections
  for (const [from, to] of [[z0, low - 1], [high + 1, z1]]) if (to > from) space.fill([x0, y0, from], [x1, y1, to], SOFT);
  if (prefer !== undefined) for (const [from, to] of [[z0, prefer - 1], [prefer + 1, z1]]) space.fill([x0, y0, from], [x1, y1, to], whole ? PLAIN : SOFT);
  // a connection lies on its piece: the way out of it is free
  for (const end of trunk ? ends : [source, ...ends]) {
    const tip = out(end);
    space.kind[space.nodeAt(tip)] = 0;
  }

  const lines: RouteLine[] = [];
  const missed: number[] = [];
  const taken = new Map<number, { line: number; axis: number }>(); // places that a branch can leave from
  const there = trunk ? [{ end: -1, from: null, points: [...trunk] }] : [];
  if (trunk) take(space, taken, there[0], -1, leg[0] / 2, clear);
  const far = (p: Point3) => Math.abs(p[0] - start[0]) + Math.abs(p[1] - start[1]) + Math.abs(p[2] - start[2]);
  // drains come the widest first, as they are given, so that the others join these
  const order = ends.map((_, i) => i).sort((a, b) => (falls ? 0 : far(leads[b]) - far(leads[a])));
  const target = space.nodeAt(start);
  const away = directionOf(source.axis);
  const gap = (value: number, from: number, to: number) => Math.max(0, from - value, value - to);
  for (const i of order) {
    const all = [...there, ...lines];
    const box = all.length ? boundsOf(all) : { min: start, max: start };
    const from = space.nodeAt(leads[i]);
    const points = reaches(space, from, (node) => taken.has(node) || (!all.length && node === target)) && findWay(space, {
      from, heading: directionOf(ends[i].axis), leg, falls,
      goal(node, heading) {
        const on = taken.get(node);
        // a branch leaves its line square
        return on ? heading >> 1 !== on.axis : !all.length && node === target && heading !== away;
      },
      straight: (node, heading) => !strict || (!all.length && node === target && heading === opposite(away)),
      nearness: (p) => gap(p[0], box.min[0], box.max[0]) + gap(p[1], box.min[1], box.max[1]) + gap(p[2], box.min[2], box.max[2]),
    });
    if (!points) {
      missed.push(i);
      continue;
    }
    const way = points.toReversed();
    const on = all.length ? taken.get(space.nodeAt(way[0])) : undefined;
    const line: RouteLine = { end: i, from: on ? { line: on.line, at: way[0] } : null, points: tidy([...(on ? [] : [source.p]), ...way, ends[i].p]) };
    lines.push(line);
    if (on && apart) for (const [node, place] of taken) if (place.line === on.line && Math.hypot(...space.pointAt(node).map((value, k) => value - way[0][k])) < apart) taken.delete(node);
    take(space, taken, line, lines.length - 1, leg[0], clear);
  }
  return { lines, missed };
}

/// The places of a line that are far enough from its turns for a branch, and the room beside it, which others keep out of.
function take(space: Space, taken: Map<number, { line: number; axis: number }>, { points }: RouteLine, line: number, leg: number, clear: number): void {
  for (let i = 1; i < points.length; i++) {
    const [a, b] = [points[i - 1], points[i]];
    const direction = directionOf([b[0] - a[0], b[1] - a[1], b[2] - a[2]]);
    const axis = direction >> 1;
    if ([0, 1, 2].some((k) => k !== axis && Math.abs(b[k] - a[k]) > 1)) continue; // slanting lines have no places
    const end = space.nodeAt(b);
    for (let node = space.nodeAt(a), n = 0; node >= 0 && n < 1e5; node = space.next(node, direction), n++) {
      const p = space.pointAt(node);
      const [from, to] = [Math.abs(p[axis] - a[axis]), Math.abs(b[axis] - p[axis])];
      if (from >= leg && to >= leg) taken.set(node, { line, axis });
      if (node === end) break;
    }
    const [min, max] = [0, 1].map((side) => [0, 1, 2].map((k) => (side ? Math.max(a[k], b[k]) + 2 * clear : Math.min(a[k], b[k]) - 2 * clear)) as Point3);
    space.fill(min, max, SOFT);
  }
}

function boundsOf(lines: readonly RouteLine[]): Box3 {
  const all = lines.flatMap(({ points }) => points);
  const side = (pick: (...values: number[]) => number) => [0, 1, 2].map((axis) => pick(...all.map((p) => p[axis]))) as Point3;
  return { min: side(Math.min), max: side(Math.max) };
}

