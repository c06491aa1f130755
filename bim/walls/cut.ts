/// Cutting walls in plan: where along a wall a point lies, the pieces that a cut or a removed segment leaves, and
/// what becomes of the openings. Stations and offsets are those of `wall-geometry.ts`.

import { cross, sub, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { TOUCHING } from './meetings';
import type { End, Opening, Wall, WallPlan } from './wall';
import { wallGeom } from './wall-geometry';

/// The shortest piece that a cut may leave next to an end.
export const MIN_PART = 20; // mm
/// Ends closer than this are one place.
export const NODE_TOL = TOUCHING;

type Free = Record<End, boolean>;

export interface WallPart {
  a: Point;
  b: Point;
  bulge: number;
  s0: number; // its span along the wall that was cut
  s1: number;
  keep: boolean; // the one part that stays the wall
  joinOff: Free; // ends left without joins
}

export interface CutPlan {
  parts: WallPart[];
  cut: [from: number, to: number]; // the stations taken out
}

type Cuttable = WallPlan & Pick<Wall, 'joinOff'>;

export const wallLength = (wall: WallPlan): number => wallGeom(wall).L;

export function along(wall: WallPlan): { L: number; at: (s: number) => Point; part: (s0: number, s1: number) => Pick<WallPart, 'a' | 'b' | 'bulge'> } {
  const { L, at, arc } = wallGeom(wall);
  const bulge = (s0: number, s1: number) => (arc ? Math.tan((arc.sg * (s1 - s0)) / arc.R / 4) : 0);
  return { L, at: (s) => at(s), part: (s0, s1) => ({ a: at(s0), b: at(s1), bulge: bulge(s0, s1) }) };
}

export const station = (wall: WallPlan, p: Point): { s: number; off: number } => wallGeom(wall).param(p);

export function splitAt(wall: Cuttable, s: number, { gap = 0, free = false }: { gap?: number; free?: boolean } = {}): CutPlan {
  const { L, part } = along(wall);
  const half = Math.max(0, gap) / 2;
  const [s0, s1] = [s - half, s + half];
  if (!(s > MIN_PART && s < L - MIN_PART)) refuse('walls.err.cutend');
  if (s0 < MIN_PART || s1 > L - MIN_PART) refuse('walls.err.cutgap');
  const off = free && !half;
  return {
    parts: [
      { ...part(0, s0), s0: 0, s1: s0, keep: true, joinOff: { a: !!wall.joinOff?.a, b: off } },
      { ...part(s1, L), s0: s1, s1: L, keep: false, joinOff: { a: off, b: !!wall.joinOff?.b } },
    ],
    cut: [s0, s1],
  };
}

export function deleteSegment(wall: Cuttable, from: number, to: number): CutPlan {
  const { L, part } = along(wall);
  let [lo, hi] = [Math.max(0, Math.min(from, to)), Math.min(L, Math.max(from, to))];
  if (lo < MIN_PART) lo = 0;
  if (hi > L - MIN_PART) hi = L;
  if (hi - lo < 1) refuse('walls.err.small');
  if (lo === 0 && hi === L) refuse('walls.err.all');
  const parts: WallPart[] = [];
  if (lo > 0) parts.push({ ...part(0, lo), s0: 0, s1: lo, keep: true, joinOff: { a: !!wall.joinOff?.a, b: false } });
  if (hi < L) parts.push({ ...part(hi, L), s0: hi, s1: L, keep: !parts.length, joinOff: { a: false, b: !!wall.joinOff?.b } });
  return { parts, cut: [lo, hi] };
}

/// Where another straight wall crosses or touches a straight one, or null.
export function crossingAt(wall: WallPlan, other: WallPlan): number | null {
  if (wall.bulge || other.bulge) return null;
  const [r, q] = [sub(wall.b, wall.a), sub(other.b, other.a)];
  const [lr, lq] = [Math.hypot(...r), Math.hypot(...q)];
  const turn = cross(r, q);
  if (Math.abs(turn) < 1e-9 * lr * lq) return null;
  const d = sub(other.a, wall.a);
  const [t, u] = [cross(d, q) / turn, cross(d, r) / turn];
  const slack = other.t / 2 / lq;
  return u >= -slack && u <= 1 + slack && t > 0 && t < 1 ? t * lr : null;
}

export interface AfterCut {
  stay: string[];
  move: { guid: string; offset: number }[]; // with their offsets in the part after the cut
  cut: string[];
}

export function openingsAfter(openings: readonly Pick<Opening, 'guid' | 'offset' | 'width'>[], [s0, s1]: readonly [number, number]): AfterCut {
  const found: AfterCut = { stay: [], move: [], cut: [] };
  for (const { guid, offset, width } of openings) {
    if (offset + width <= s0 + 0.5) found.stay.push(guid);
    else if (offset >= s1 - 0.5) found.move.push({ guid, offset: offset - s1 });
    else found.cut.push(guid);
  }
  return found;
}
