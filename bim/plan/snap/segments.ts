/// The lines that the pointer snaps to: the axes and faces of walls, grid lines, and what is drawn.

import { arcPoints } from '../../../base/arcs';
import { along, cross, distance, left, sub, unit, type Point } from '../../../base/plane';

/// A wall, a grid line or a plain line, as the snap sees it.
export interface SnapLine {
  a: Point;
  b: Point;
  t?: number; // thickness; a line without one has no faces
  bulge?: number;
  grid?: boolean;
  guid?: string;
}

export interface SnapSegment {
  a: Point;
  b: Point;
  w: SnapLine; // what it belongs to
  inner?: boolean; // a piece of a curve: its ends are no ends of the wall
}

const known = new WeakMap<SnapLine, SnapSegment[]>();

export const segsOf = (list: readonly SnapLine[]): SnapSegment[] => list.flatMap(segmentsOf);

function segmentsOf(line: SnapLine): SnapSegment[] {
  let segments = known.get(line);
  if (!segments) known.set(line, (segments = makeSegments(line)));
  return segments;
}

function makeSegments(line: SnapLine): SnapSegment[] {
  const { a, b, t = 0, bulge = 0, grid } = line;
  const direction = unit(sub(b, a));
  if (!direction) return [];
  const offsets = t > 0 && !grid ? [0, t / 2, -t / 2] : [0];
  if (!bulge) return offsets.map((by) => ({ a: along(a, left(direction), by), b: along(b, left(direction), by), w: line }));
  const points = [a, ...arcPoints(a, b, bulge), b];
  return offsets.flatMap((by) => {
    const shifted = points.map((p, i) => along(p, left(unit(sub(points[Math.min(i + 1, points.length - 1)], points[Math.max(i - 1, 0)])) ?? direction), by));
    return shifted.slice(1).map((q, i) => ({ a: shifted[i], b: q, w: line, inner: true }));
  });
}

/// Where two segments cross or touch; null when they are parallel or miss each other.
export function segCross(a: Point, b: Point, c: Point, d: Point): Point | null {
  const [r, s] = [sub(b, a), sub(d, c)];
  const turn = cross(r, s);
  if (Math.abs(turn) < 1e-9 * Math.max(1, Math.hypot(...r) * Math.hypot(...s))) return null;
  const t = cross(sub(c, a), s) / turn;
  const u = cross(sub(c, a), r) / turn;
  const within = (value: number) => value >= -1e-9 && value <= 1 + 1e-9;
  return within(t) && within(u) ? along(a, r, t) : null;
}

/// The foot of q on the ray that leaves p at an angle (radians): how far along it lies, and how far q is off.
export function onRay(p: Point, angle: number, q: Point): { p: Point; t: number; off: number } | null {
  const direction: Point = [Math.cos(angle), Math.sin(angle)];
  const d = sub(q, p);
  const t = d[0] * direction[0] + d[1] * direction[1];
  if (t <= 0) return null;
  const foot = along(p, direction, t);
  return { p: foot, t, off: distance(foot, q) };
}
