/// Strips between parallel lines, and runs of them, of which walls are made.

import { cross, dot, left, sub, type Point } from './plane';
import type { Direction, Line } from './straight-lines';

export interface FoundOpening {
  kind: 'door' | 'window';
  offset: number; // of its start from the wall's, mm
  width: number;
  leaves: number; // of a door
  slides?: boolean;
  hinge: 'a' | 'b'; // the end of the wall that it hangs towards
  side: 'left' | 'right'; // that a door opens to, seen from the wall's start
}

export interface Strip {
  at: Direction;
  lo: Line;
  hi: Line;
  s0: number;
  s1: number;
  t: number;
}

export interface Gap {
  s0: number;
  s1: number;
  opening: Omit<FoundOpening, 'offset' | 'width'>;
}

export interface Run {
  at: Direction;
  d: number; // of its middle line
  t: number;
  s0: number;
  s1: number;
  gaps: Gap[];
  unclear: number; // gaps behind it that nothing explains
  meets: Set<Run>;
  free?: boolean; // it ends somewhere by itself
  scrap?: boolean; // it is no wall
  hatched?: boolean; // where most walls are
}

export const WIDEST_GAP = 6000; // mm
export const WIDEST_DOOR = 2500;
export const SLIT = 50; // mm that no opening is as narrow as
export const SPARSE = 600; // mm between two lines of a hatch
export const NARROWEST = 300; // mm of a window
export const HINGE = 120; // mm that a hinge may stand off the wall's face

export const place = ({ u }: Direction, s: number, d: number): Point => {
  const n = left(u);
  return [u[0] * s + n[0] * d, u[1] * s + n[1] * d];
};

/// Where the middle lines of two walls cross, along each of them.
export function crossingOf(run: Run, other: Run): { own: number; other: number } | null {
  const [u, v] = [run.at.u, other.at.u];
  const sine = cross(u, v);
  if (Math.abs(sine) < 0.1) return null;
  const [p, q] = [place(run.at, 0, run.d), place(other.at, 0, other.d)];
  const own = cross(sub(q, p), v) / sine;
  const at: Point = [p[0] + u[0] * own, p[1] + u[1] * own];
  return { own, other: dot(at, v) };
}
