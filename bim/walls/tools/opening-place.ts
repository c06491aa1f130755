/// Where a door or window goes when the pointer is somewhere: into the nearest wall, opening to the pointer's side,
/// in the middle of the free stretch when it is near it, else at a round distance from the nearer end.

import type { Point } from '../../../base/plane';
import type { Opening, Side, Wall } from '../wall';
import { wallGeom } from '../wall-geometry';

export interface OpeningSize {
  width: number;
  height: number;
  sill: number;
}

export interface OpeningPlace {
  wall: Wall;
  offset: number;
  face: Side;
  ok: boolean; // it fits there
  span: [from: number, to: number]; // the free stretch of the wall, by stations
  middle: boolean;
}

export interface PlaceOptions {
  reach: number; // mm beside a wall from which it is still meant
  round: number; // mm
  openings(wall: Wall): readonly Opening[]; // without the one being moved
  ends(wall: Wall): [from: number, to: number]; // of the wall between the walls that it meets
}

export function placeOpeningAt(p: Point, size: OpeningSize, walls: readonly Wall[], options: PlaceOptions): OpeningPlace | null {
  const found = wallAt(p, walls, options.reach);
  if (!found) return null;
  const { wall, s, off } = found;
  const span = spanAt(s, options.openings(wall), options.ends(wall));
  const free = span[1] - span[0] - size.width;
  const wanted = s - size.width / 2;
  const middle = span[0] + free / 2;
  const caught = free > 0 && Math.abs(wanted - middle) < Math.max(options.round * 4, options.reach / 3);
  const ok = free >= -0.5 && size.sill - wall.baseOffset + size.height <= wall.height + 0.5;
  return { wall, offset: caught ? middle : within(rounded(wanted, span, size.width, options.round), span, size.width), face: off >= 0 ? 'left' : 'right', ok, span, middle: caught };
}

/// The same opening at a typed distance from the end of the stretch that it is nearer to.
export function atDistance({ span, offset }: OpeningPlace, width: number, distance: number): number {
  const fromStart = offset - span[0] <= span[1] - offset - width;
  return fromStart ? span[0] + distance : span[1] - distance - width;
}

/// The wall whose body a point is in or nearest to, with the point's station and its offset to the left. A wall that
/// ends on another reaches into its body, so of two that hold the point it is the one that goes on there.
export function wallAt(p: Point, walls: readonly Wall[], reach: number): { wall: Wall; s: number; off: number } | null {
  let best: { wall: Wall; s: number; off: number } | null = null;
  let least = reach;
  let goesOn = -Infinity;
  for (const wall of walls) {
    const near = reach + wall.t;
    const bow = Math.abs(wall.bulge) * wall.len;
    if (p[0] < Math.min(wall.a[0], wall.b[0]) - near - bow || p[0] > Math.max(wall.a[0], wall.b[0]) + near + bow) continue;
    if (p[1] < Math.min(wall.a[1], wall.b[1]) - near - bow || p[1] > Math.max(wall.a[1], wall.b[1]) + near + bow) continue;
    const { s, off } = wallGeom(wall).param(p);
    if (s < -reach || s > wall.len + reach) continue;
    const away = Math.max(0, Math.abs(off) - wall.t / 2);
    const further = Math.min(s, wall.len - s);
    if (away > least || (best && away === least && further <= goesOn)) continue;
    least = away;
    goesOn = further;
    best = { wall, s, off };
  }
  return best;
}

/// The stretch of a wall round a station that no other opening takes.
export function spanAt(s: number, openings: readonly Pick<Opening, 'offset' | 'width'>[], [start, end]: [from: number, to: number]): [from: number, to: number] {
  let [from, to] = [start, end];
  for (const { offset, width } of openings) {
    if (offset + width / 2 < s) from = Math.max(from, offset + width);
    else to = Math.min(to, offset);
  }
  return [from, to];
}

const within = (offset: number, [from, to]: [number, number], width: number) => Math.max(from, Math.min(offset, to - width));

function rounded(offset: number, [from, to]: [number, number], width: number, step: number): number {
  if (!step) return offset;
  const before = offset - from;
  const after = to - offset - width;
  return before <= after ? from + Math.round(before / step) * step : to - width - Math.round(after / step) * step;
}
