/// Squaring walls and giving them lengths: which walls meet where, how far a wall's face runs, the plan of moves
/// that gives a wall a length or a room a size. Only straight walls are squared or measured.

import { along, angleOf as directionOf, cross, distance, dot, left, meetLines, sub, unit, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { NODE_TOL } from './cut';
import type { End, Place, Side, Wall } from './wall';

export { NODE_TOL } from './cut';
/// Directions with a smaller cross product are parallel.
export const PARALLEL = 0.035;
const DEGREE = Math.PI / 180;

export type MeasureLine = 'center' | 'inside' | 'outside';
export type FixedEnd = 'start' | 'end' | 'centre';
export type MovePlan = Map<string, { a: Point; b: Point }>;

const endOf = (place: Place): End | null => (place === 'start' ? 'a' : place === 'end' ? 'b' : null);
const placeOf = (end: End): Place => (end === 'a' ? 'start' : 'end');
const other = (end: End): End => (end === 'a' ? 'b' : 'a');
const dir = (wall: Wall): Point => unit(sub(wall.b, wall.a)) ?? [1, 0];

// Which walls meet where. The join records answer where the walls carry them; between walls of other programs there
// are none, so those are asked where they stand.

const recorded = (wall: Wall | undefined) => (wall?.foreign ? undefined : wall?.joins);

export function joinedAt(walls: readonly Wall[], p: Point, asking: string): { w: Wall; end: End }[] {
  const own = walls.find(({ guid }) => guid === asking);
  const joins = recorded(own);
  if (own && joins) {
    const end = (['a', 'b'] as const).find((each) => distance(own[each], p) <= NODE_TOL);
    return joins.flatMap((join) => {
      const at = endOf(join.otherPos);
      const w = walls.find(({ guid }) => guid === join.other);
      return end && join.pos === placeOf(end) && at && w ? [{ w, end: at }] : [];
    });
  }
  return walls.flatMap((w) => {
    const end = w.guid === asking ? undefined : (['a', 'b'] as const).find((each) => distance(w[each], p) <= NODE_TOL);
    return end ? [{ w, end }] : [];
  });
}

/// The straight wall on whose body a point lies, or null.
export function hostOf(walls: readonly Wall[], p: Point, leaveOut: string): Wall | null {
  const own = walls.find(({ guid }) => guid === leaveOut);
  const end = own && (['a', 'b'] as const).find((each) => distance(own[each], p) <= NODE_TOL);
  const joins = recorded(own);
  if (joins && end) {
    const join = joins.find(({ pos, otherPos }) => pos === placeOf(end) && otherPos === 'mid');
    const host = join && walls.find(({ guid }) => guid === join.other);
    return host && !host.bulge ? host : null;
  }
  return walls.find((wall) => wall.guid !== leaveOut && !wall.bulge && liesOn(wall, p)) ?? null;
}

function liesOn(wall: Wall, p: Point): boolean {
  const u = dir(wall);
  const [s, off] = [dot(sub(p, wall.a), u), cross(u, sub(p, wall.a))];
  return s > NODE_TOL && s < distance(wall.a, wall.b) - NODE_TOL && Math.abs(off) <= wall.t / 2 + NODE_TOL;
}

export function buttingInto(walls: readonly Wall[], wall: Wall): { w: Wall; end: End; p: Point }[] {
  const joins = recorded(wall);
  if (joins) {
    return joins.flatMap(({ pos, otherPos, other: guid }) => {
      const end = endOf(otherPos);
      const w = walls.find((each) => each.guid === guid);
      return pos === 'mid' && end && w && !w.bulge ? [{ w, end, p: w[end] }] : [];
    });
  }
  return walls.flatMap((w) => (w.guid === wall.guid || w.bulge ? [] : (['a', 'b'] as const).filter((end) => liesOn(wall, w[end])).map((end) => ({ w, end, p: w[end] }))));
}

/// The straight walls reached from a wall through ends and T joints.
export function connected(walls: readonly Wall[], start: Wall): Wall[] {
  const found = new Set([start.guid]);
  const open = [start];
  for (let wall = open.pop(); wall; wall = open.pop()) {
    const ends = [wall.a, wall.b];
    const next = [...ends.flatMap((p) => joinedAt(walls, p, wall!.guid).map(({ w }) => w)), ...ends.flatMap((p) => hostOf(walls, p, wall!.guid) ?? []), ...buttingInto(walls, wall).map(({ w }) => w)];
    for (const each of next) {
      if (each.bulge || found.has(each.guid)) continue;
      found.add(each.guid);
      open.push(each);
    }
  }
  return walls.filter(({ guid, bulge }) => found.has(guid) && !bulge);
}

/// The direction in degrees that most of the length of some walls follows, or stands square to.
export function mainDirection(walls: readonly Wall[], picked: Wall): number {
  const degrees = (wall: Wall) => directionOf(sub(wall.b, wall.a)) / DEGREE;
  const apart = (a: number, b: number) => {
    const rest = (((a - b) % 90) + 90) % 90;
    return Math.min(rest, 90 - rest);
  };
  let [best, score] = [picked, -Infinity];
  for (const wall of walls) {
    const agreeing = walls.filter((each) => apart(degrees(each), degrees(wall)) <= 1 + 1e-9);
    const sum = agreeing.reduce((total, each) => total + distance(each.a, each.b), wall.guid === picked.guid ? 1e-3 : 0);
    if (sum > score) [best, score] = [wall, sum];
  }
  return degrees(best);
}

const squareTo = (walls: readonly Wall[], wall: Wall, end: End) =>
  joinedAt(walls, wall[end], wall.guid).filter(({ w }) => !w.bulge && Math.abs(cross(dir(wall), dir(w))) >= PARALLEL);

/// A wall's angle to the wall joined to it, or its own direction when none is.
export function angleOf(walls: readonly Wall[], guid: string): { deg: number; to: string | null; end: End } {
  const wall = walls.find((each) => each.guid === guid);
  if (!wall) return { deg: 0, to: null, end: 'a' };
  for (const end of ['a', 'b'] as const) {
    const [joined] = squareTo(walls, wall, end);
    if (!joined) continue;
    const u = end === 'a' ? dir(wall) : left(left(dir(wall)));
    const v = joined.end === 'a' ? dir(joined.w) : left(left(dir(joined.w)));
    return { deg: Math.acos(Math.max(-1, Math.min(1, dot(u, v)))) / DEGREE, to: joined.w.guid, end };
  }
  return { deg: (directionOf(dir(wall)) / DEGREE + 360) % 360, to: null, end: 'a' };
}

/// The side of a wall that a measuring line lies on.
const faceSide = (wall: Wall, line: 'inside' | 'outside'): 1 | -1 => ((wall.extSide === 'left') === (line === 'outside') ? 1 : -1);

const mostSquare = (wall: Wall, joined: { w: Wall; end: End }[]) =>
  joined.toSorted((p, q) => Math.abs(cross(dir(wall), dir(q.w))) - Math.abs(cross(dir(wall), dir(p.w))))[0];

/// The station where a face of a wall stops at the wall joined at an end: at its nearer face when that wall
/// leaves on the side of the measured face, else at its further one.
export function faceStop(walls: readonly Wall[], wall: Wall, end: End, line: 'inside' | 'outside'): number {
  const length = distance(wall.a, wall.b);
  const joined = mostSquare(wall, squareTo(walls, wall, end));
  if (!joined) return end === 'a' ? 0 : length;
  const u = dir(wall);
  const side = faceSide(wall, line);
  const on = along(wall.a, left(u), (side * wall.t) / 2);
  const v = dir(joined.w);
  const stations = [1, -1].flatMap((face) => {
    const p = meetLines(on, u, along(joined.w.a, left(v), (face * joined.w.t) / 2), v);
    return p ? [dot(sub(p, wall.a), u)] : [];
  });
  const away = joined.end === 'a' ? v : left(left(v));
  const near = cross(u, away) * side > 0;
  return near === (end === 'b') ? Math.min(...stations) : Math.max(...stations);
}

/// A wall's length on its axis or on one of its faces.
export function lengthOn(walls: readonly Wall[], wall: Wall, line: MeasureLine): number {
  return line === 'center' ? distance(wall.a, wall.b) : faceStop(walls, wall, 'b', line) - faceStop(walls, wall, 'a', line);
}

// Moving

export function applyPlan(walls: readonly Wall[], plan: MovePlan): Wall[] {
  return walls.map((wall) => {
    const ends = plan.get(wall.guid);
    return ends ? { ...wall, ...ends, len: wall.bulge ? wall.len : distance(ends.a, ends.b) } : wall;
  });
}

/// The end of a wall that lies within the thickness of one that stops at it, or null.
function cornerEnd(host: Wall, wall: Wall): End | null {
  const off = (end: End) => Math.abs(cross(dir(wall), sub(host[end], wall.a)));
  return (['a', 'b'] as const).find((end) => off(end) <= wall.t / 2 + NODE_TOL) ?? null;
}

/// Moves a wall square to itself. Walls in line with it come along; the others that meet it get longer or shorter
/// along their own lines.
export function squareMove(walls: readonly Wall[], guid: string, by: number): MovePlan {
  const start = walls.find((wall) => wall.guid === guid);
  const plan: MovePlan = new Map();
  if (!start || start.bulge || !by) return plan;
  const n = left(dir(start));
  const moving = new Map([[guid, start]]);
  for (const wall of moving.values()) {
    for (const end of ['a', 'b'] as const) {
      for (const { w } of joinedAt(walls, wall[end], wall.guid)) {
        if (!w.bulge && Math.abs(cross(dir(w), dir(start))) < PARALLEL) moving.set(w.guid, w);
      }
    }
  }
  const set = (wall: Wall, end: End, p: Point) => {
    const known = plan.get(wall.guid) ?? { a: wall.a, b: wall.b };
    plan.set(wall.guid, { ...known, [end]: p });
  };
  for (const wall of moving.values()) {
    const line = along(wall.a, n, by);
    const meet = (w: Wall, from: Point): Point => (w.bulge ? null : meetLines(from, dir(w), line, dir(wall))) ?? along(from, n, by);
    for (const end of ['a', 'b'] as const) {
      const joined = joinedAt(walls, wall[end], wall.guid).filter(({ w }) => !moving.has(w.guid));
      const host = hostOf(walls, wall[end], wall.guid);
      const guide = mostSquare(wall, joined.filter(({ w }) => !w.bulge))?.w ?? (host && !moving.has(host.guid) ? host : null);
      const p = guide ? meet(guide, wall[end]) : along(wall[end], n, by);
      set(wall, end, p);
      for (const { w, end: at } of joined) set(w, at, p);
      // a corner where this wall stops at the face of the other one, which runs on to the outer face
      const through = host && !moving.has(host.guid) ? cornerEnd(host, wall) : null;
      if (host && through) set(host, through, along(host[through], dir(host), dot(sub(p, wall[end]), dir(host))));
    }
    for (const { w, end } of buttingInto(walls, wall)) if (!moving.has(w.guid)) set(w, end, meet(w, w[end]));
  }
  return plan;
}

/// The moves that give a wall a length while its start holds.
export function setLength(walls: readonly Wall[], guid: string, length: number, line: MeasureLine = 'center'): MovePlan {
  const wall = walls.find((each) => each.guid === guid);
  if (!wall || wall.bulge || !(length > 0)) return new Map();
  const delta = length - lengthOn(walls, wall, line);
  if (Math.abs(delta) < 1e-9) return new Map();
  if (distance(wall.a, wall.b) + delta < NODE_TOL) refuse('model.err.short');
  const u = dir(wall);
  const joined = mostSquare(wall, squareTo(walls, wall, 'b'));
  if (joined) return squareMove(walls, joined.w.guid, delta * dot(u, left(dir(joined.w))));
  const to = along(wall.b, u, delta);
  const plan: MovePlan = new Map([[guid, { a: wall.a, b: to }]]);
  for (const { w, end } of joinedAt(walls, wall.b, guid)) plan.set(w.guid, { a: w.a, b: w.b, [end]: to });
  return plan;
}

/// The same walls with one of them drawn the other way.
export function reversed(walls: readonly Wall[], guid: string): Wall[] {
  const turned = (place: Place): Place => (place === 'start' ? 'end' : place === 'end' ? 'start' : 'mid');
  const flip = (side: Side): Side => (side === 'left' ? 'right' : 'left');
  return walls.map((wall): Wall => {
    if (wall.guid !== guid) {
      const joins = wall.joins?.map((join) => (join.other === guid ? { ...join, otherPos: turned(join.otherPos) } : join));
      return joins ? { ...wall, joins } : wall;
    }
    const { a, b, joinOff, joins } = wall;
    return {
      ...wall,
      a: b,
      b: a,
      bulge: -wall.bulge || 0,
      extSide: flip(wall.extSide),
      ...(joinOff && { joinOff: { a: joinOff.b, b: joinOff.a } }),
      ...(joins && { joins: joins.map((join) => ({ ...join, pos: turned(join.pos) })) }),
    };
  });
}

/// Gives a wall a length while its start, its end or its centre holds.
export function setLengthGrow(walls: readonly Wall[], guid: string, length: number, line: MeasureLine = 'center', fixed: FixedEnd = 'start'): MovePlan {
  const back = (plan: MovePlan): MovePlan => {
    const own = plan.get(guid);
    return own ? new Map(plan).set(guid, { a: own.b, b: own.a }) : plan;
  };
  if (fixed === 'end') return back(setLength(reversed(walls, guid), guid, length, line));
  if (fixed !== 'centre') return setLength(walls, guid, length, line);
  const wall = walls.find((each) => each.guid === guid);
  if (!wall || wall.bulge || !(length > 0)) return new Map();
  const now = lengthOn(walls, wall, line);
  const first = setLength(walls, guid, now + (length - now) / 2, line);
  const second = back(setLength(reversed(applyPlan(walls, first), guid), guid, length, line));
  return new Map([...first, ...second]);
}

// Rooms

/// The wall across the room: through the corners where there are any, else the nearest on the interior side.
export function oppositeWall(walls: readonly Wall[], wall: Wall): Wall | null {
  if (wall.bulge) return null;
  const u = dir(wall);
  const gap = (each: Wall) => cross(u, sub(each.a, wall.a));
  const parallel = (each: Wall) => !each.bulge && each.guid !== wall.guid && Math.abs(cross(u, dir(each))) < Math.sin(DEGREE);
  let found = (['a', 'b'] as const).flatMap((end) =>
    squareTo(walls, wall, end).flatMap(({ w, end: at }) => joinedAt(walls, w[other(at)], w.guid).map((next) => next.w)),
  );
  found = found.filter((each) => parallel(each) && Math.abs(gap(each)) > NODE_TOL);
  if (!found.length) {
    const inside = faceSide(wall, 'inside');
    const length = distance(wall.a, wall.b);
    found = walls.filter((each) => {
      const [s, t] = [dot(sub(each.a, wall.a), u), dot(sub(each.b, wall.a), u)];
      return parallel(each) && gap(each) * inside > NODE_TOL && Math.max(s, t) > 0 && Math.min(s, t) < length;
    });
  }
  return found.toSorted((v, w) => Math.abs(gap(v)) - Math.abs(gap(w)))[0] ?? null;
}

export function roomSize(walls: readonly Wall[], wall: Wall, line: MeasureLine = 'center'): { value: number; opposite: string; sign: 1 | -1 } | null {
  const across = oppositeWall(walls, wall);
  if (!across) return null;
  const gap = cross(dir(wall), sub(across.a, wall.a));
  const half = (wall.t + across.t) / 2;
  const value = Math.abs(gap) + (line === 'inside' ? -half : line === 'outside' ? half : 0);
  return { value, opposite: across.guid, sign: gap > 0 ? 1 : -1 };
}

/// A dragged end brought square to the wall joined at the other end, or null when it is farther off.
export function squareSnap(
  walls: readonly Wall[],
  wall: Pick<Wall, 'guid' | 'storey'>,
  fixed: Point,
  dragged: Point,
  { maxDeg = 3, round = 0 }: { maxDeg?: number; round?: number } = {},
): { p: Point; kind: 'ortho' } | null {
  const joined = joinedAt(walls, fixed, wall.guid).find(({ w }) => !w.bulge && w.storey === wall.storey);
  const drag = sub(dragged, fixed);
  const d = distance(fixed, dragged) < 1 ? null : unit(drag);
  if (!joined || !d) return null;
  let g = dir(joined.w);
  for (let turn = 0; turn < 4; turn++, g = left(g)) {
    if (Math.acos(Math.max(-1, Math.min(1, dot(d, g)))) > maxDeg * DEGREE) continue;
    const length = dot(drag, g);
    return { p: along(fixed, g, round > 0 ? Math.max(round, Math.round(length / round) * round) : length), kind: 'ortho' };
  }
  return null;
}

// How a wall lies

/// Smaller deviations come from drawing and rounding.
const SKEW_MIN = 0.05; // degrees

export interface WallLie {
  kind: 'straight' | 'skew' | 'curved';
  degrees: number; // off square, in tenths
}

/// How far a wall is off the direction that most of the other walls of its storey follow or stand square to, in degrees.
export function offSquare(walls: readonly Wall[], wall: Wall): number {
  const quarter = ({ a, b }: Wall) => (((directionOf(sub(b, a)) / DEGREE) % 90) + 90) % 90;
  const lengths = new Map<number, number>(); // by hundredths of a degree
  for (const each of walls) {
    if (each.guid === wall.guid || each.bulge) continue;
    const step = Math.round(quarter(each) * 100) % 9000;
    lengths.set(step, (lengths.get(step) ?? 0) + each.len);
  }
  const [main] = [...lengths].reduce((best, each) => (each[1] > best[1] ? each : best), [quarter(wall) * 100, 0]);
  const off = Math.abs(quarter(wall) - main / 100);
  return Math.min(off, 90 - off);
}

export function wallShape(walls: readonly Wall[], wall: Wall | null | undefined): WallLie | null {
  if (!wall) return null;
  if (wall.bulge) return { kind: 'curved', degrees: 0 };
  const off = offSquare(walls, wall);
  return off >= SKEW_MIN ? { kind: 'skew', degrees: Math.max(0.1, Math.round(off * 10) / 10) } : { kind: 'straight', degrees: 0 };
}
