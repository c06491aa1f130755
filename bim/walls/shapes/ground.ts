/// Walls whose base follows the ground: their bottom profile is laid over the terrain in steps, and laid again
/// when the ground changes.

import type { Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { ownSet } from '../../write/own-sets';
import { pinGuard } from '../../model/pins';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { perFile, readingOf, Readings } from '../../write/readings';
import { regenWalls } from '../regen';
import type { ProfilePoint, Wall } from '../wall';
import { wallGeom } from '../wall-geometry';
import { readWalls, WALL_PSET, writeSettings } from '../wall-model';
import { applyShape } from './shape-ops';
import { groundsIn, siteGround } from './site-ground';

/// The ground's height above a storey's floor at a plan point, or null where it is not known.
export type Ground = (p: Point) => number | null;

/// Where the ground comes from: the model's own site, until a feature that reads other terrains takes this place.
export const terrain: { groundOf: (w: ModelWriter, storey: number) => Ground | null } = { groundOf: siteGround };

export const GROUND_STEP = 500; // mm
const LEAST_STEP = 20;
const MOST_STEP = 5000;

/// The line that the ground gives the base of a straight wall, in the wall's own heights. The lower of the two
/// faces counts, so that no gap shows under the wall.
export function groundBottom(wall: Wall, step: number, ground: Ground): ProfilePoint[] | null {
  const { at, L } = wallGeom(wall);
  const count = Math.max(1, Math.ceil(L / step - 1e-6));
  const line: ProfilePoint[] = [];
  for (let i = 0; i <= count; i++) {
    const s = Math.min(L, i * step);
    const heights = [at(s, wall.t / 2), at(s), at(s, -wall.t / 2)].map(ground).filter((z) => z !== null && Number.isFinite(z)) as number[];
    if (heights.length) line.push([s, Math.min(...heights) - wall.baseOffset]);
  }
  return line.length >= 2 ? line : null;
}

export function applyOnGround(w: ModelWriter, wall: Wall, step: number, ground: Ground | null): boolean {
  const bottom = ground && groundBottom(wall, step, ground);
  if (!bottom) return false;
  applyShape(w, wall, { profile: { top: wall.shape?.profile?.top ?? null, bottom } });
  return true;
}

export const setWallBaseOnGround = (guid: string, { onGround = true, step = GROUND_STEP }: { onGround?: boolean; step?: number } = {}) =>
  op((w) => {
    const wall = readWalls(w).find((each) => each.guid === guid) ?? refuse('model.err.nowall');
    if (wall.bulge) refuse('wshape.err.curved');
    if (!(step >= LEAST_STEP && step <= MOST_STEP)) refuse('wshape.err.step');
    pinGuard(w, wall.id);
    if (onGround && !applyOnGround(w, wall, step, terrain.groundOf(w, wall.storey))) refuse('wshape.err.noground');
    writeSettings(w, wall, { ground: { on: onGround, step } });
    regenWalls(w, wall.storey);
    return { id: wall.id };
  });

/// Whether a wall's base follows the ground, and in which steps.
export function onGround(w: ModelWriter, wall: number): { on: boolean; step: number } {
  const set = ownSet(w, wall, WALL_PSET);
  return { on: !!set?.yes('GroundBase'), step: set?.length('GroundStep', GROUND_STEP) ?? GROUND_STEP };
}

/// Lays the walls that follow the ground again, after it changed or they were moved. It gives their number.
export function rebuildWallBasesOnGround(w: ModelWriter, those: (wall: Wall) => boolean = () => true): number {
  const grounds = new Map<number, Ground | null>();
  const laid = readWalls(w).filter((wall) => {
    const set = wall.bulge || !those(wall) ? null : ownSet(w, wall.id, WALL_PSET);
    if (!set?.yes('GroundBase')) return false;
    if (!grounds.has(wall.storey)) grounds.set(wall.storey, terrain.groundOf(w, wall.storey));
    return applyOnGround(w, wall, set.length('GroundStep', GROUND_STEP), grounds.get(wall.storey)!);
  });
  for (const storey of new Set(laid.map((wall) => wall.storey))) regenWalls(w, storey);
  return laid.length;
}

const seen = perFile((file) => ({ grounds: new Readings<true>(file), walls: new Map<string, string>() }));
const DEEP = 10; // lines from a site to its points

/// The same after any edit that moved the model's own ground or a wall on it.
export function followGround(w: ModelWriter): number {
  if (!w.index.withText('IFCPROPERTYSINGLEVALUE', 'Name', 'GroundBase').length) return 0;
  const { grounds, walls } = seen(w.file);
  const changed = groundsIn(w).filter((id) => {
    if (grounds.get(id)) return false;
    const reading = readingOf(w, [id], DEEP);
    grounds.set(id, true, reading);
    // one that is looked at for the first time may be as the file has it
    return reading.lines.some((line) => w.file.edits.has(line));
  });
  const moved = new Set(readWalls(w).flatMap(({ guid, storey, a, b, t, baseOffset }) => {
    const [before, now] = [walls.get(guid), [storey, ...a, ...b, t, baseOffset].join()];
    walls.set(guid, now);
    return before === undefined || before === now ? [] : guid;
  }));
  return changed.length || moved.size ? rebuildWallBasesOnGround(w, ({ guid }) => changed.length > 0 || moved.has(guid)) : 0;
}
