/// Building a floor's outline in the plan: from drawn corners and from picked walls, whose faces become edges.
/// Problems name the edges by their number, so that the plan can mark them.

import {
  add, along, cross, distance, dot, left, meetLines, mix, mul, segmentDistance, segmentsCross, sub, unit, type Point, type Polygon,
} from '../../base/plane';
import type { Wall } from '../walls/wall';
import { joint, overlapOf, type Edge } from '../plan/geometry/floor-outline';

/// Which line of a picked wall the floor runs to; inner and outer as seen from the picked walls together.
export type PickFace = 'inner' | 'outer' | 'centre';

export type OutlineItem = Point | { wall: string; face: PickFace };

export interface OutlineProblem {
  kind: 'parallel' | 'far' | 'short' | 'cross' | 'overlap' | 'wall';
  edges?: [number, number]; // counted from 1
  at?: Point;
  key?: string; // of a wall that can't be used
}

export interface BuiltOutline {
  points: Point[];
  errors: OutlineProblem[];
  open: boolean; // a run of picked walls that does not close yet
}

/// What a problem is called, with {a} and {b} for the edges.
export const PROBLEM_KEYS: Record<OutlineProblem['kind'], string> = {
  parallel: 'model.fl.chk.parallel',
  far: 'model.fl.chk.far',
  short: 'model.fl.chk.short',
  cross: 'model.fl.chk.cross',
  overlap: 'model.fl.chk.overlap',
  wall: 'model.fl.pick.nowall',
};

const isPoint = (item: OutlineItem): item is Point => Array.isArray(item);

export function outlineOf(items: readonly OutlineItem[], walls: readonly Pick<Wall, 'guid' | 'a' | 'b' | 't' | 'bulge'>[]): BuiltOutline {
  const errors: OutlineProblem[] = [];
  const byGuid = new Map(walls.map((wall) => [wall.guid, wall]));
  const middles = items.flatMap((item) => {
    const wall = isPoint(item) ? undefined : byGuid.get(item.wall);
    return isPoint(item) ? [item] : wall ? [mix(wall.a, wall.b, 0.5)] : [];
  });
  const middle: Point = middles.length ? mul(middles.reduce(add), 1 / middles.length) : [0, 0];
  const usable = items.flatMap((item): (Point | Edge)[] => {
    if (isPoint(item)) return [item];
    const wall = byGuid.get(item.wall);
    if (wall && !wall.bulge) return [faceEdge(wall, item.face, middle)];
    errors.push({ kind: 'wall', key: wall ? 'model.fl.pick.curved' : 'model.fl.pick.nowall' });
    return [];
  });
  const picked = usable.every((item) => !Array.isArray(item));
  if (picked && usable.length === 1) {
    const [only] = usable as Edge[];
    return { points: [only.a, only.b], errors, open: true };
  }

  const points: Point[] = [];
  let open = false;
  usable.forEach((item, i) => {
    const last = i === usable.length - 1;
    const next = usable[(i + 1) % usable.length];
    if (Array.isArray(item)) {
      points.push(item);
      if (!Array.isArray(next) && usable.length > 1) meet(points, foot(item, next));
      return;
    }
    if (Array.isArray(next)) {
      meet(points, foot(next, item));
      return;
    }
    const met = joint(item, next, i + 1, ((i + 1) % usable.length) + 1);
    if (last && picked && (usable.length === 2 || !('x' in met))) open = true;
    else if ('x' in met) points.push(met.x);
    else errors.push(met.error);
  });
  // a run of walls shows from its first free end to its last
  if (open) points.splice(0, points.length, ...openRun(usable as Edge[], points));
  return { points, errors, open };
}

const foot = (p: Point, { a, b }: Edge): Point => {
  const u = unit(sub(b, a)) ?? [1, 0];
  return along(a, u, dot(sub(p, a), u));
};

function meet(points: Point[], p: Point): void {
  const last = points.at(-1);
  if (!last || distance(last, p) > 1) points.push(p);
}

function openRun(edges: Edge[], corners: readonly Point[]): Point[] {
  const [first, last] = [edges[0], edges[edges.length - 1]];
  const away = (edge: Edge, from: Point | undefined) => (from && distance(edge.a, from) < distance(edge.b, from) ? edge.b : edge.a);
  return [away(first, corners[0]), ...corners, away(last, corners.at(-1))];
}

function faceEdge({ a, b, t }: Pick<Wall, 'a' | 'b' | 't'>, face: PickFace, middle: Point): Edge {
  const u = unit(sub(b, a));
  if (face === 'centre' || !u) return { a, b, t };
  const n = left(u);
  const inwards = dot(sub(middle, a), n) >= 0 ? 1 : -1;
  const shift = mul(n, (face === 'inner' ? inwards : -inwards) * (t / 2));
  return { a: add(a, shift), b: add(b, shift), t };
}

/// What is wrong with a finished outline, edge by edge.
export function checkOutline(points: Polygon, closed: boolean): OutlineProblem[] {
  const found: OutlineProblem[] = [];
  const count = closed ? points.length : points.length - 1;
  const edge = (i: number): [Point, Point] => [points[i], points[(i + 1) % points.length]];
  for (let i = 0; i < count; i++) {
    const [a, b] = edge(i);
    if (distance(a, b) < 1) found.push({ kind: 'short', edges: [i + 1, i + 1], at: a });
    for (let j = i + 1; j < count; j++) {
      const [c, d] = edge(j);
      const overlap = overlapOf(a, b, c, d);
      if (overlap) found.push({ kind: 'overlap', edges: [i + 1, j + 1], at: mix(...overlap, 0.5) });
      else if (segmentsCross(a, b, c, d)) found.push({ kind: 'cross', edges: [i + 1, j + 1], at: meetLines(a, sub(b, a), c, sub(d, c)) ?? a });
    }
  }
  return found;
}

/// The wall that a click picks for a floor's outline, or why there is none.
export function pickWall(
  walls: readonly Pick<Wall, 'guid' | 'a' | 'b' | 't' | 'bulge'>[],
  items: readonly OutlineItem[],
  p: Point,
  reach: number, // mm beyond the wall's faces
): { wall: string } | { error: string } {
  const near = walls
    .map((wall) => ({ wall, off: segmentDistance(p, wall.a, wall.b) }))
    .filter(({ wall, off }) => off <= wall.t / 2 + reach)
    .sort((x, y) => x.off - y.off)[0]?.wall;
  if (!near) return { error: 'model.fl.pick.nowall' };
  if (near.bulge) return { error: 'model.fl.pick.curved' };
  return items.some((item) => !isPoint(item) && item.wall === near.guid) ? { error: 'model.fl.pick.have' } : { wall: near.guid };
}

// Grips of a finished floor

export type Grip = { kind: 'corner' | 'edge'; index: number; at: Point };

/// A grip on every corner, and on the middle of every edge that is long enough to be taken by it.
export function gripsOf(points: Polygon, longEnough: number): Grip[] {
  const corners = points.map((at, index): Grip => ({ kind: 'corner', index, at }));
  const edges = points.flatMap((a, index): Grip[] => {
    const b = points[(index + 1) % points.length];
    return distance(a, b) >= longEnough ? [{ kind: 'edge', index, at: mix(a, b, 0.5) }] : [];
  });
  return [...corners, ...edges];
}

/// The outline with a grip dragged to a point. A typed distance counts along the drag. An edge moves square to
/// itself, and its neighbours grow or shrink along their own lines.
export function dragGrip(points: Polygon, grip: Grip, to: Point, typed?: number): Point[] {
  const way = sub(to, grip.at);
  if (grip.kind === 'corner') {
    const u = unit(way);
    return points.with(grip.index, typed === undefined || !u ? to : along(grip.at, u, typed)) as Point[];
  }
  const [i, j] = [grip.index, (grip.index + 1) % points.length];
  const [a, b] = [points[i], points[j]];
  const u = unit(sub(b, a)) ?? [1, 0];
  const n = left(u);
  const off = dot(way, n);
  const shift = mul(n, typed === undefined ? off : (off < 0 ? -1 : 1) * typed);
  const corner = (own: Point, neighbour: Point): Point => {
    const d = sub(own, neighbour);
    // a neighbour that runs on in the same line can't follow
    return Math.abs(cross(unit(d) ?? u, u)) < 0.01 ? add(own, shift) : (meetLines(add(a, shift), u, neighbour, d) ?? add(own, shift));
  };
  const next = [...points];
  next[i] = corner(a, points[(i + points.length - 1) % points.length]);
  next[j] = corner(b, points[(j + 1) % points.length]);
  return next;
}

/// The outline without a corner, or null when it can't lose one.
export const removeCorner = (points: Polygon, index: number): Point[] | null => (points.length > 3 ? points.toSpliced(index, 1) : null);

