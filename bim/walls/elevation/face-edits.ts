/// Editing a wall as it is seen from its side. Points are stations along the wall and heights above its base, in mm.

import type { Point } from '../../../base/plane';
import type { ProfilePoint, Wall } from '../wall';
import { rounded } from './wall-view';

const STEP = 10; // mm between two points

export type Edge = 'top' | 'bottom';
const within = (value: number, lo: number, hi: number): number => Math.min(Math.max(value, lo), Math.max(lo, hi));

/// The top or bottom line of a wall, also of one that has no line of its own.
export function edgeOf({ shape, len, height }: Pick<Wall, 'shape' | 'len' | 'height'>, edge: Edge): ProfilePoint[] {
  const z = edge === 'top' ? height : 0;
  return shape?.profile?.[edge] ?? [[0, z], [len, z]];
}

/// A line with one point moved. The first and the last stay at the wall's ends, the others between their neighbours.
export function movePoint(line: readonly ProfilePoint[], i: number, [s, z]: Point): ProfilePoint[] {
  const [before, after] = [line[i - 1], line[i + 1]];
  const at = before && after ? within(rounded(s), before[0] + STEP, after[0] - STEP) : line[i][0];
  return line.with(i, [at, rounded(z)]);
}

/// A line with a point more, or the same line where there is no room for one.
export function addPoint(line: readonly ProfilePoint[], [s, z]: Point): ProfilePoint[] {
  const at = rounded(s);
  const next = line.findIndex(([each]) => each > at);
  if (next < 1 || at - line[next - 1][0] < STEP || line[next][0] - at < STEP) return [...line];
  return line.toSpliced(next, 0, [at, rounded(z)]);
}

/// A line without a point, or null when only its ends are left.
export const removePoint = (line: readonly ProfilePoint[], i: number): ProfilePoint[] | null =>
  line.length > 2 && i > 0 && i < line.length - 1 ? line.toSpliced(i, 1) : null;
