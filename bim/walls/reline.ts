/// Dragging and stretching walls: what moves when an end goes somewhere else, a box is moved or a length is typed.

import { along, cross, distance, dot, meetLines, sub, unit, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { NODE_TOL } from './cut';
import { buttingInto as butting, hostOf as host, joinedAt as joined, setLengthGrow, type MovePlan } from './square';
import type { End, Wall } from './wall';

const other = (end: End): End => (end === 'a' ? 'b' : 'a');

export const joinedAt = (walls: readonly Wall[], wall: Wall, end: End) => joined(walls, wall[end], wall.guid);
export const hostOf = (walls: readonly Wall[], wall: Wall, end: End) => host(walls, wall[end], wall.guid);
export const buttingInto = (walls: readonly Wall[], wall: Wall) => butting(walls, wall).map(({ w, end }) => ({ x: w, end }));

/// What moves when the end of a wall is dragged: along its own line it gets longer or shorter, anywhere else it
/// turns, and the walls that met it follow.
export function endDrag(walls: readonly Wall[], guid: string, end: End, to: Point): MovePlan {
  const wall = walls.find((each) => each.guid === guid);
  if (!wall || !Array.isArray(to) || to.length !== 2 || !to.every(Number.isFinite)) return new Map();
  const fixed = wall[other(end)];
  const chord = distance(wall.a, wall.b);
  const u = unit(sub(wall[end], fixed)) ?? [1, 0];
  const off = Math.abs(cross(u, sub(to, fixed)));
  if (!wall.bulge && off <= 1e-7 * Math.max(1, chord)) {
    const length = dot(sub(to, fixed), u);
    if (length < NODE_TOL) refuse('model.err.short');
    return setLengthGrow(walls, guid, length, 'center', end === 'b' ? 'start' : 'end');
  }
  if (distance(fixed, to) < NODE_TOL) refuse('model.err.short');
  const plan: MovePlan = new Map([[guid, { a: wall.a, b: wall.b, [end]: to }]]);
  const move = (each: Wall, at: End, p: Point) => {
    const known = plan.get(each.guid) ?? { a: each.a, b: each.b };
    plan.set(each.guid, { ...known, [at]: p });
  };
  for (const { w, end: at } of joinedAt(walls, wall, end)) move(w, at, to);
  const d = unit(sub(to, fixed)) ?? u;
  for (const { x, end: at } of wall.bulge ? [] : buttingInto(walls, wall)) {
    const p = meetLines(x[at], sub(x.b, x.a), fixed, d);
    const s = p ? dot(sub(p, fixed), d) : -1;
    if (p && s > 0 && s < distance(fixed, to) && distance(p, x[other(at)]) > NODE_TOL) move(x, at, p);
  }
  return plan;
}

/// Stretches walls by a box: the ends in it move, and walls that stand on the side of one that moved whole follow
/// it along their own lines.
export function boxStretch(walls: readonly Wall[], box: { minX: number; minY: number; maxX: number; maxY: number }, d: Point): MovePlan {
  const plan: MovePlan = new Map();
  if (!d[0] && !d[1]) return plan;
  const inside = ([x, y]: Point) => x >= box.minX && x <= box.maxX && y >= box.minY && y <= box.maxY;
  const whole: Wall[] = [];
  for (const wall of walls) {
    const [a, b] = [inside(wall.a), inside(wall.b)];
    if (!a && !b) continue;
    plan.set(wall.guid, { a: a ? along(wall.a, d, 1) : wall.a, b: b ? along(wall.b, d, 1) : wall.b });
    if (a && b && !wall.bulge) whole.push(wall);
  }
  const followed = new Set<string>(); // ends that go with a wall already
  for (const moved of whole) {
    for (const { w: wall, end } of butting(walls, moved)) {
      const name = `${wall.guid} ${end}`;
      if (wall === moved || wall.bulge || followed.has(name) || inside(wall[end])) continue;
      const [u, v] = [unit(sub(wall.b, wall.a)), unit(sub(moved.b, moved.a))];
      const p = u && v && Math.abs(cross(u, v)) > 0.05 ? meetLines(wall[end], u, along(moved.a, d, 1), v) : null;
      if (!p) continue;
      followed.add(name);
      const known = plan.get(wall.guid) ?? { a: wall.a, b: wall.b };
      plan.set(wall.guid, { ...known, [end]: p });
    }
  }
  for (const { a, b } of plan.values()) if (distance(a, b) < 10) refuse('model.err.short');
  return plan;
}

/// New ends for a length, and the points that hold.
export function growFrom({ a, b }: Pick<Wall, 'a' | 'b'>, length: number, from: 'start' | 'end' | 'centre' = 'start'): { a: Point; b: Point; fixed: Point[] } {
  if (!(length > 0)) refuse('model.err.length');
  const d = length - distance(a, b);
  const u = unit(sub(b, a)) ?? [1, 0];
  if (from === 'end') return { a: along(a, u, -d), b, fixed: [b] };
  if (from === 'centre') return { a: along(a, u, -d / 2), b: along(b, u, d / 2), fixed: [[(a[0] + b[0]) / 2, (a[1] + b[1]) / 2]] };
  return { a, b: along(b, u, d), fixed: [a] };
}

