/// How much of a wall's length the walls cover that it runs up to, for methods that measure each wall only where it is
/// free. Lengths are along the middle line, from end to end.

import { cross, distance, dot, sub, unit, type Point } from '../../base/plane';
import type { WallPlan } from './wall';

type Lying = Pick<WallPlan, 'a' | 'b' | 't' | 'bulge'>;

const LEAST_ANGLE = 0.1; // sine: two walls in one line cover nothing of each other

export function coveredLength(wall: Lying, others: readonly Lying[]): number {
  const long = distance(wall.a, wall.b);
  if (wall.bulge || long < 1) return 0;
  const ends: [Point, Point][] = [[wall.a, wall.b], [wall.b, wall.a]];
  return ends.reduce((sum, [end, far]) => sum + Math.min(long / 2, Math.max(0, ...others.map((other) => (other === wall ? 0 : reachInto(other, end, unit(sub(far, end))!))))), 0);
}

/// How far a line that begins in a wall runs on within it.
function reachInto({ a, b, t, bulge }: Lying, from: Point, way: Point): number {
  const along = bulge ? null : unit(sub(b, a));
  const across = along && cross(along, way);
  if (!along || !across || Math.abs(across) < LEAST_ANGLE) return 0;
  const off = cross(along, sub(from, a));
  const s = dot(sub(from, a), along);
  // an end counts as well that stops at the other wall's face, or goes round its corner
  if (Math.abs(off) > t / 2 + 1 || s < -t / 2 - 1 || s > distance(a, b) + t / 2 + 1) return 0;
  return (t / 2 - Math.sign(across) * off) / Math.abs(across);
}
