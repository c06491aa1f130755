/// Moving and adding parts of the building from an elevation or section. Each change is one undo step, made by the
/// operation that every other tool makes it with; what the view says in its own axes is put into the element's words here.

import { add, along, dot, mul, sub, unit, type Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { changeLevel, newLevel } from '../../building/level-changes';
import { changeDrawnFloor } from '../../floors/floor-ops';
import { readDrawnFloors } from '../../floors/drawn-floors';
import { changeFloors, readLoopFloors } from '../../floors/loop-floors';
import { readLevels, type Level } from '../../model/levels';
import { changeRoofs, readRoofs } from '../../roofs/roofs';
import { changeStair, readStairs, stairHeight } from '../../stairs/stairs';
import { changeBeam, readBeams } from '../../structure/beams';
import { changeColumn } from '../../structure/column-ops';
import { readColumns } from '../../structure/columns';
import { openingType } from '../../walls/openings/opening-types';
import { changeOpening, placeOpening } from '../../walls/openings/opening-ops';
import { squareMove } from '../../walls/square';
import type { Opening, Wall } from '../../walls/wall';
import { changeWallsBy, drawWalls } from '../../walls/wall-ops';
import { op, type Operation } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import type { ViewFrame } from '../drawings/view-frame';
import { inPlane, type ViewItem } from './view-items';

/// A change that depends on how the model stands when it is made.
const planned = (plan: (w: ModelWriter) => Operation): Operation =>
  op((w) => {
    const { id, ids } = plan(w)({ W: w.W, api: w.api, mid: w.mid });
    return { id, ids };
  });

const finite = (value: number) => (Number.isFinite(value) ? value : refuse('model.err.length'));
const levelOf = (levels: readonly Level[], storey: number | null): Level => levels.find(({ id }) => id === storey) ?? refuse('model.err.nolevel');
const SAME = 1; // mm

/// Raises a floor, or brings its top to a level.
export const moveSlabInView = (guid: string, dz: number, { level }: { level?: string } = {}): Operation =>
  planned((w) => {
    const drawn = readDrawnFloors(w).find((each) => each.guid === guid);
    const floor = drawn ?? readLoopFloors(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    finite(dz);
    const levels = readLevels(w);
    const own = levelOf(levels, floor.storey);
    const to = levels.find((each) => each.guid === level);
    const offset = to ? to.elevation - own.elevation : floor.offset + dz;
    return drawn ? changeDrawnFloor(guid, { offset }) : changeFloors(guid, { offset });
  });

const LOW = 100; // mm

/// Puts a roof's eave line at an elevation.
export const roofInView = (guid: string, { eave }: { eave: number }): Operation =>
  planned((w) => {
    const roof = readRoofs(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    const carrier = readLevels(w).find((level) => level.guid === roof.walls) ?? refuse('model.err.nolevel');
    if (!(eave >= carrier.elevation + LOW)) refuse('model.err.ev.eave');
    return changeRoofs(guid, { plate: Math.round(eave - carrier.elevation) });
  });

export const moveBeamInView = (frame: ViewFrame, guid: string, dx: number, dz: number, end?: 'a' | 'b'): Operation =>
  planned((w) => {
    const beam = readBeams(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    finite(dx);
    finite(dz);
    if (dx && (beam.bulge || !inPlane(frame, beam.a, beam.b))) refuse('model.err.ev.beamplane');
    if (!dx && !dz) refuse('model.err.length');
    const by = mul(frame.right, dx);
    return changeBeam(guid, {
      ...(dx && end !== 'b' && { a: add(beam.a, by) }),
      ...(dx && end !== 'a' && { b: add(beam.b, by) }),
      ...(dz && { topOffset: beam.topOffset + dz }),
    });
  });

/// Puts a column's foot and top at elevations. A top on a level is tied to it, and follows it from then on.
export const columnEndsInView = (guid: string, { base, top }: { base?: number; top?: number }): Operation =>
  planned((w) => {
    const column = readColumns(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    const levels = readLevels(w);
    const own = levelOf(levels, column.storey);
    const [foot, head] = [base ?? own.elevation + column.baseOffset, top ?? own.elevation + column.h];
    if (!(finite(head) - finite(foot) > SAME)) refuse('model.err.length');
    const change: Parameters<typeof changeColumn>[1] = base === undefined ? {} : { baseOffset: base - own.elevation };
    if (top !== undefined) {
      const above = (level: Level | undefined) => (level && level.elevation > own.elevation ? level : undefined);
      const met = above(levels.find(({ elevation }) => Math.abs(elevation - top) < SAME));
      const tied = above(levels.find((level) => level.guid === column.topLevel));
      if (met) Object.assign(change, { topLevel: met.guid, topOffset: 0 });
      else if (tied) change.topOffset = top - tied.elevation;
      else Object.assign(change, { topLevel: '', topOffset: 0, height: top - own.elevation });
    }
    return changeColumn(guid, change);
  });

export const stairTopInView = (guid: string, dz: number, { level }: { level?: string } = {}): Operation =>
  planned((w) => {
    const stair = readStairs(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
    finite(dz);
    const levels = readLevels(w);
    const own = levelOf(levels, stair.storey);
    const to = levels.find((each) => each.guid === level);
    const height = to ? to.elevation - own.elevation : stairHeight(stair, stair.storey, levels).height + dz;
    if (!(height > LOW)) refuse('model.err.ev.stairtop');
    return changeStair(guid, to ? { top: 'level', topLevel: to.guid } : { top: 'rise', rise: height });
  });

// What stands in walls, worked out from the records that the view has

const OBLIQUE = 0.1; // a wall that the view sees almost end on

/// How far something goes along its wall when it goes `dx` in the view.
const alongWall = (frame: ViewFrame, wall: Wall, dx: number): number => {
  const way = dot(unit(sub(wall.b, wall.a)) ?? [1, 0], frame.right);
  return Math.abs(way) < OBLIQUE ? (way < 0 ? -dx : dx) : dx / way;
};

const clamp = (offset: number, wall: Wall, width: number) => Math.min(Math.max(0, wall.len - width), Math.max(0, offset));

interface Records {
  walls: readonly Wall[];
  openings: readonly Opening[];
}

/// Refuses a place where something else in the wall is already.
function clear(openings: readonly Opening[], place: Pick<Opening, 'wallGuid' | 'offset' | 'width' | 'sill' | 'height'>, own = ''): void {
  const { wallGuid, offset, width, sill, height } = place;
  const apart = (a: number, size: number, b: number, other: number) => a >= b + other - SAME || b >= a + size - SAME;
  if (openings.some((other) => other.wallGuid === wallGuid && other.guid !== own && !apart(offset, width, other.offset, other.width) && !apart(sill, height, other.sill, other.height))) refuse('model.err.nofit');
}

export function moveOpeningInView(frame: ViewFrame, { walls, openings }: Records, guid: string, dx: number, dy: number): Operation {
  const opening = openings.find((each) => each.guid === guid) ?? refuse('model.err.gone');
  const wall = walls.find((each) => each.guid === opening.wallGuid) ?? refuse('model.err.gone');
  const change = {
    ...(dx && { offset: clamp(opening.offset + alongWall(frame, wall, dx), wall, opening.width) }),
    ...(dy && opening.kind === 'window' && { sill: Math.max(0, opening.sill + dy) }),
  };
  clear(openings, { ...opening, ...change }, guid);
  return changeOpening(guid, change);
}

export interface OpeningInView {
  typeKey: string;
  width: number;
  height: number;
  sill?: number; // as typed; else where the click was
}

/// Places a door or window with its middle at a point of a wall.
export function openingInView(frame: ViewFrame, { walls, openings }: Records, item: ViewItem | undefined, level: Pick<Level, 'elevation'> | undefined, [x, y]: Point, { typeKey, width, height, sill }: OpeningInView): Operation {
  const wall = walls.find(({ guid }) => guid === item?.guid);
  if (!item || !wall || wall.bulge) return refuse('model.err.ev.wall');
  const offset = clamp(alongWall(frame, wall, x - dot(wall.a, frame.right)) - width / 2, wall, width);
  const window = openingType(typeKey)?.key.startsWith('win');
  const place = { offset, width, height, sill: window ? (sill ?? Math.max(0, y + frame.base - (level?.elevation ?? 0))) : 0 };
  clear(openings, { ...place, wallGuid: wall.guid });
  return placeOpening({ ...place, wall: wall.guid, typeKey, face: 'left' });
}

/// Moves a wall across the view; those that meet it follow.
export function moveWallInView(frame: ViewFrame, walls: readonly Wall[], guid: string, dx: number): Operation {
  const wall = walls.find((each) => each.guid === guid) ?? refuse('model.err.gone');
  const d = unit(sub(wall.b, wall.a)) ?? [1, 0];
  // seen end on, it goes square to itself; seen at its length, there is nothing to see of that
  const across = dot([-d[1], d[0]], frame.right);
  if (wall.bulge || Math.abs(across) < OBLIQUE) refuse('model.err.ev.along');
  return changeWallsBy(guid, (all) => squareMove(all, guid, dx / across));
}

// Levels and walls

const STEP = 10; // mm
const APART = 50; // mm between two levels

/// Those above keep their distance, as they do when a height is typed.
export const moveLevelInView = (level: Pick<Level, 'guid' | 'elevation'>, dy: number, levels: readonly Pick<Level, 'guid' | 'elevation'>[]): Operation => {
  const elevation = finite(level.elevation + dy);
  if (levels.some((other) => other.elevation < level.elevation && elevation - other.elevation < APART)) refuse('model.err.ev.levelnear');
  return changeLevel(level.guid, { elevation });
};

export function levelInView({ base }: Pick<ViewFrame, 'base'>, levels: readonly Level[], { y, name = '' }: { y: number; name?: string }): Operation {
  const elevation = Math.round((finite(y) + base) / STEP) * STEP;
  if (levels.some((level) => Math.abs(level.elevation - elevation) < APART)) refuse('model.err.ev.levelnear');
  const next = levels.filter((level) => level.elevation > elevation).sort((a, b) => a.elevation - b.elevation)[0];
  return newLevel({ name: name.trim() || t('model.level.name', { n: levels.length + 1 }), elevation, height: next ? next.elevation - elevation : 3000 });
}

/// Draws a wall in the plane of a section.
export function wallInView(frame: ViewFrame, levels: readonly Level[], { x0, x1, y, typeKey }: { x0: number; x1: number; y: number; typeKey: string }): Operation {
  if (!frame.line) refuse('model.err.ev.wall');
  if (!(Math.abs(x1 - x0) >= LOW)) refuse('model.err.length');
  const level = levels.filter(({ elevation }) => elevation <= y + frame.base + STEP).sort((a, b) => b.elevation - a.elevation)[0] ?? refuse('model.err.ev.level');
  const at = (x: number): Point => along(frame.o, frame.right, x - dot(frame.o, frame.right));
  return drawWalls({ storey: level.guid, segs: [{ a: at(x0), b: at(x1) }], typeKey });
}
