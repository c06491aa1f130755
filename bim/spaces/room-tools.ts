/// What the room and area tools work out before they commit anything: what lies under the pointer, what can be
/// tagged, the next number, and the area schedule. The tools themselves show it and choose the words.

import { loopAt, type PlanLoop } from '../../base/loops';
import { cross, segmentDistance, sub, type Point } from '../../base/plane';
import type { Face } from '../plan/geometry/space-geometry';
import type { Wall } from '../walls/wall';
import type { Level } from '../model/levels';
import { areaLoops, type Area } from './areas';
import { SCHEMES, type AreaScheme, type Bound } from '../walls/loops/bounds';
import type { Room } from './spaces';
import type { StoreyLoops } from '../walls/loops/storey-loops';
import { TAG_PAPER, tagSize, type TagSize } from './tag-text';
import type { Tag } from './tags';

/// The closed room at a point, with the space that stands for it.
export function roomAt<R extends Pick<Room, 'seed'>>(loops: Pick<StoreyLoops, 'rooms'>, rooms: readonly R[], p: Point): { loop: PlanLoop; room: R | null } | null {
  const loop = loopAt(loops.rooms, p);
  return loop ? { loop, room: rooms.find(({ seed }) => loopAt([loop], seed)) ?? null } : null;
}

export interface RoomMeasure {
  area: number; // mm²
  perimeter: number;
  volume: number;
}

export const measureRoom = ({ area, perimeter }: Pick<PlanLoop, 'area' | 'perimeter'>, height: number): RoomMeasure => ({ area, perimeter, volume: area * height });

/// The number after a room's number: its last digits count up and keep their width.
export function nextRoomNumber(number: string): string {
  const text = number.trim();
  const digits = /\d+$/.exec(text)?.[0];
  if (!digits) return text ? `${text}1` : '';
  return text.slice(0, -digits.length) + String(Number(digits) + 1).padStart(digits.length, '0');
}

/// The smallest area, of whatever scheme, round a point.
export function areaTargetAt(bounds: readonly Bound[], areas: readonly Area[], p: Point): Area | null {
  let [found, least]: [Area | null, number] = [null, Infinity];
  for (const scheme of SCHEMES) {
    const loop = loopAt(areaLoops(bounds, scheme), p);
    const area = loop && areas.find((each) => each.scheme === scheme && loopAt([loop], each.seed));
    if (area && loop.area < least) [found, least] = [area, loop.area];
  }
  return found;
}

/// The wall that a click picks to lay an area boundary on, and which of its lines.
export function boundaryWallAt(
  walls: readonly Wall[],
  p: Point,
  { reach, onFace }: { reach: number; onFace: boolean }, // mm beyond the wall; on the face clicked, or in the middle
): { wall: Wall; face: Face } | null {
  const wall = walls
    .map((each) => ({ each, off: segmentDistance(p, each.a, each.b) }))
    .filter(({ each, off }) => off <= each.t / 2 + reach)
    .sort((a, b) => a.off - b.off)[0]?.each;
  if (!wall) return null;
  return { wall, face: onFace ? (cross(sub(wall.b, wall.a), sub(p, wall.a)) >= 0 ? 'left' : 'right') : 'centre' };
}

/// Whether a boundary of the same scheme lies on this face already.
export const hasBoundary = (bounds: readonly Bound[], scheme: AreaScheme, wall: string, face: Face): boolean =>
  bounds.some((bound) => bound.kind === 'area' && bound.scheme === scheme && bound.wall === wall && bound.face === face);

/// Those of some rooms or areas that have no tag yet.
export function untagged<T extends { guid: string }>(targets: readonly T[], tags: readonly Pick<Tag, 'target'>[]): T[] {
  const tagged = new Set(tags.map(({ target }) => target));
  return targets.filter(({ guid }) => !tagged.has(guid));
}

export interface TagBox extends TagSize {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

/// The room that a tag takes in plan at a scale; its text stands about its place.
export function tagBox({ at, text, paper }: Pick<Tag, 'at' | 'text' | 'paper'>, scale: number): TagBox {
  const size = tagSize(text.split('\n'), paper || TAG_PAPER, scale);
  return { ...size, x0: at[0] - size.w / 2, y0: at[1] - size.h / 2, x1: at[0] + size.w / 2, y1: at[1] + size.h / 2 };
}

/// The first tag whose drawn box holds a point.
export const tagAt = <T extends Pick<Tag, 'at' | 'text' | 'paper'>>(tags: readonly T[], [x, y]: Point, scale: number): T | null =>
  tags.find((tag) => {
    const { x0, y0, x1, y1 } = tagBox(tag, scale);
    return x >= x0 && x <= x1 && y >= y0 && y <= y1;
  }) ?? null;

export interface AreaRow {
  area: Area;
  level: string;
}

/// The areas in the order of their schedule: by scheme, level and number, numbers inside texts by their value.
export function areaRows(areas: readonly Area[], levels: readonly Pick<Level, 'id' | 'name'>[]): { rows: AreaRow[]; total: number } {
  const rows = areas.map((area) => ({ area, level: levels.find(({ id }) => id === area.storey)?.name ?? '' }));
  const order = (a: string, b: string) => a.localeCompare(b, undefined, { numeric: true });
  rows.sort((p, q) => order(p.area.scheme, q.area.scheme) || order(p.level, q.level) || order(p.area.number, q.area.number));
  return { rows, total: areas.reduce((sum, { area }) => sum + area, 0) };
}

