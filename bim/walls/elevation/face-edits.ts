/// Editing a wall as it is seen from its side. Points are stations along the wall and heights above its base, in mm.

import type { Point } from '../../../base/plane';
import type { ProfilePoint, Wall } from '../wall';

const STEP = 10; // mm to which drags are rounded
const LEAST = 50; // mm, the smallest opening
export const rounded = (mm: number): number => Math.round(mm / STEP) * STEP || 0;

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

export interface Box {
  offset: number;
  width: number;
  sill: number; // above the wall's base
  height: number;
}

/// An opening dragged by a side or a corner ("n", "se"), or as a whole ("move"). It stays on the wall.
export function dragBox({ offset, width, sill, height }: Box, handle: string, [dx, dy]: Point, length: number): Box {
  if (handle === 'move') return { width, height, offset: within(rounded(offset + dx), 0, length - width), sill: Math.max(0, rounded(sill + dy)) };
  let [x0, x1, y0, y1] = [offset, offset + width, sill, sill + height];
  if (handle.includes('e')) x1 = within(rounded(x1 + dx), x0 + LEAST, length);
  if (handle.includes('w')) x0 = within(rounded(x0 + dx), 0, x1 - LEAST);
  if (handle.includes('n')) y1 = Math.max(rounded(y1 + dy), y0 + LEAST);
  if (handle.includes('s')) y0 = within(rounded(y0 + dy), 0, y1 - LEAST);
  return { offset: x0, width: x1 - x0, sill: y0, height: y1 - y0 };
}
