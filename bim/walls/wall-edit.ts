/// Changing and deleting walls inside a run. Bodies, joins and rooms follow when the storey is settled.

import { distance, meetLines, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { isPinned, pinGuard } from '../model/pins';
import type { ModelWriter } from '../write/writer';
import { prepare } from './faces';
import { locationOffset, typeThickness } from './location-line';
import { onBody, TOUCHING } from './meetings';
import { retypeAll } from '../write/retype';
import { cleanTaper, taperOf, type Taper } from './taper';
import type { End, LocationLine, Side, Wall, WallType } from './wall';
import { undress } from './wall-body';
import { wallGeom } from './wall-geometry';
import { noteStorey, readWalls, setGeom, wallNow, writeSettings } from './wall-model';
import { setUsage, wallType, wallTypeLine } from './wall-types';

export interface WallChanges {
  a?: Point;
  b?: Point;
  bulge?: number;
  typeKey?: string;
  refreshType?: boolean; // the recipe of its type changed
  previousType?: WallType | null; // as it was before
  extSide?: Side;
  justification?: LocationLine;
  taper?: { ts?: unknown; te?: unknown; fix?: unknown } | null;
  joinAllowed?: Partial<Record<End, boolean>>;
  height?: number;
  baseOffset?: number;
  topLevel?: string;
  topOffset?: number;
}

export interface UpdateOptions {
  carryJoined?: boolean; // moves the ends of joined walls along, unless false
  previousType?: WallType | null;
}

/// Fails, with the text that is shown for it, when a change holds a value that can't be used.
export function validWallChanges(changes: Partial<Record<keyof WallChanges, unknown>>): void {
  const finite = (value: unknown) => typeof value === 'number' && Number.isFinite(value);
  const point = (value: unknown) => Array.isArray(value) && value.length === 2 && value.every(finite);
  const tests: [keyof WallChanges, (value: unknown) => boolean][] = [
    ['a', point], ['b', point], ['bulge', finite], ['height', finite], ['baseOffset', finite], ['topOffset', finite],
  ];
  if (tests.some(([name, test]) => changes[name] !== undefined && !test(changes[name]))) throw new Error(t('contract.wallinvalid'));
}

/// What a pinned wall keeps.
const HELD: (keyof WallChanges)[] = ['a', 'b', 'bulge', 'taper', 'height', 'baseOffset', 'topLevel', 'topOffset'];
export const movesHeld = (changes: WallChanges): boolean => HELD.some((name) => changes[name] !== undefined);

/// Changes a wall and gives the GlobalIds of all walls that changed with it.
export function updateWall(w: ModelWriter, guid: string, changes: WallChanges, options: UpdateOptions = {}): { guids: string[] } {
  validWallChanges(changes);
  const id = w.byGuid(guid);
  const storey = id === null ? null : w.storeyOf(id);
  const walls = storey === null ? [] : readWalls(w, storey);
  const wall = walls.find((each) => each.guid === guid) ?? refuse('model.err.nowall');
  const [{ next, moved }] = updateWalls(w, [wall], changes);
  return { guids: [guid, ...(moved && options.carryJoined !== false ? carryJoined(w, walls, wall, next) : [])] };
}

interface Updated {
  next: Wall; // as it stands in the plan now
  moved: boolean;
}

/// Changes walls and nothing that is joined to them. They are given as they were before the step, also before the
/// recipe of their type changed; `previousType` is that recipe.
export function updateWalls(w: ModelWriter, walls: readonly Wall[], changes: WallChanges, previousType: WallType | null = null): Updated[] {
  validWallChanges(changes);
  if (movesHeld(changes)) for (const { id } of walls) pinGuard(w, id);
  for (const storey of new Set(walls.map((wall) => wall.storey))) noteStorey(w, storey);

  // each type is looked up once, and given to all at once
  const typeOf = perKey((key) => wallType(key, w));
  const lineOf = perKey((key) => wallTypeLine(w, key));
  const retyped = walls.filter((wall) => (changes.typeKey !== undefined && changes.typeKey !== wall.typeKey) || changes.refreshType === true);
  const types = new Map(retyped.map((wall) => [wall, lineOf(changes.typeKey ?? wall.typeKey)]));
  const before = new Map(walls.map((wall) => [wall, wall.assembly ?? (previousType?.key === wall.typeKey ? previousType : typeOf(wall.typeKey))]));
  for (const type of new Set(types.values())) retypeAll(w, retyped.flatMap((wall) => (types.get(wall) === type ? wall.id : [])), type.id);
  return walls.map((wall) => write(w, wall, changes, types.get(wall) ?? null, before.get(wall) ?? null));
}

function perKey<T>(find: (key: string) => T): (key: string) => T {
  const known = new Map<string, T>();
  return (key) => {
    if (!known.has(key)) known.set(key, find(key));
    return known.get(key)!;
  };
}

/// `type` is the one that the wall has just been given, `before` what it was made of.
function write(w: ModelWriter, wall: Wall, changes: WallChanges, type: ReturnType<typeof wallTypeLine> | null, before: WallType | null): Updated {
  const next = { ...wall, ...pick(changes, ['a', 'b', 'bulge', 'extSide', 'justification']) };
  const layers = (type?.type ?? before)?.layers;
  const taper = newTaper(wall, changes, layers, (type?.type ?? wall.assembly)?.mayVary !== false, next.bulge);
  const even = type ? typeThickness(type.type) : taperOf(wall) ? evenThickness(layers, wall) : wall.t;
  next.t = taper ? (taper.ts + taper.te) / 2 : even;

  const shift = axisShift(wall, next, { type: type?.type ?? null, previous: before, taper, tapering: changes.taper !== undefined });
  if (Math.abs(shift) > 1e-6 && !isPinned(w, wall.id)) {
    const g = wallGeom(next);
    [next.a, next.b] = [g.at(0, shift), g.at(g.L, shift)];
  }

  if (type) undress(w, wall.id);
  // the layers of another program's wall stay as they are until it gets a type
  const set = type?.set ?? (changes.extSide !== undefined && wallType(wall.typeKey, w) ? wallTypeLine(w, wall.typeKey).set : null);
  if (set !== null) setUsage(w, wall.id, set, next.t, next.extSide);
  const moved = distance(next.a, wall.a) > 1e-6 || distance(next.b, wall.b) > 1e-6 || next.bulge !== wall.bulge;
  const lifted = changes.baseOffset !== undefined && Math.abs(changes.baseOffset - wall.baseOffset) > 1e-6;
  if (moved || lifted) setGeom(w, { ...wall, baseOffset: changes.baseOffset ?? wall.baseOffset }, next.a, next.b, next.bulge, lifted);
  writeSettings(w, wall, {
    // a wall of another program that gets a type is built as that type says from now on
    extSide: changes.extSide ?? (type && wall.foreign ? next.extSide : undefined),
    justification: changes.justification,
    topLevel: changes.topLevel,
    topOffset: changes.topOffset,
    fixedHeight: changes.height,
    free: changes.joinAllowed && { a: free(changes.joinAllowed.a), b: free(changes.joinAllowed.b) },
    taper: changes.taper !== undefined || (taperOf(wall) && !taper) ? taper : undefined,
  });
  if (RAISED.some((name) => changes[name] !== undefined)) raiseTop(w, wall);
  return { next, moved };
}

const RAISED: (keyof WallChanges)[] = ['height', 'baseOffset', 'topLevel', 'topOffset'];

/// A top line of its own goes up and down with the height that the wall is given.
function raiseTop(w: ModelWriter, before: Wall): void {
  if (!before.shape?.profile?.top) return;
  const wall = wallNow(w, before);
  const profile = wall?.shape?.profile;
  const by = (wall?.height ?? 0) - before.height;
  if (!wall || !profile?.top || Math.abs(by) < 0.01) return;
  writeSettings(w, wall, { shape: { ...wall.shape!, profile: { ...profile, top: profile.top.map(([s, z]) => [s, z + by]) } } });
}

const free = (allowed: boolean | undefined): boolean | undefined => (allowed === undefined ? undefined : !allowed);

function pick<T extends object, K extends keyof T>(from: T, names: readonly K[]): { [N in K]?: NonNullable<T[N]> } {
  return Object.fromEntries(names.filter((name) => from[name] !== undefined).map((name) => [name, from[name]])) as { [N in K]?: NonNullable<T[N]> };
}

const evenThickness = (layers: WallType['layers'] | undefined, wall: Wall): number => (layers?.length ? typeThickness({ layers }) : wall.t);

/// The taper after a change: the one given, else the wall's as far as it still can have it.
function newTaper(wall: Wall, changes: WallChanges, layers: WallType['layers'] | undefined, mayVary: boolean, bulge: number): Taper | null {
  if (changes.taper === undefined) {
    const kept = bulge ? null : cleanTaper(taperOf(wall), layers);
    return kept && !('error' in kept) ? kept : null;
  }
  const taper = cleanTaper(changes.taper, layers);
  if (taper && 'error' in taper) refuse(taper.error);
  if (taper && !mayVary) refuse('wall.taper.err.fixed');
  return bulge ? null : taper;
}

interface ShiftInput {
  type: WallType | null; // the new one
  previous: WallType | null;
  taper: Taper | null;
  tapering: boolean;
}

/// How far the axis moves to the left, so that the wall's location line, or its fixed face, stays.
function axisShift(wall: Wall, next: Wall, { type, previous, taper, tapering }: ShiftInput): number {
  if (tapering) {
    const fix = taper?.fix ?? wall.fix ?? 'left';
    return ((fix === 'left' ? 1 : -1) * (wall.t - next.t)) / 2;
  }
  if (!type) return 0;
  const before = locationOffset(next.justification, wall.t, wall.extSide, previous);
  const after = locationOffset(next.justification, next.t, next.extSide, type);
  return before === null || after === null ? 0 : before - after;
}

/// Moves the ends of the walls that met a wall to where it is now: those at its ends with them, and those on
/// its body along their own lines.
function carryJoined(w: ModelWriter, walls: readonly Wall[], before: Wall, after: Wall): string[] {
  const [old, now] = prepare([before, after]);
  if (!old || !now) return [];
  const carried: string[] = [];
  for (const other of walls) {
    if (other.guid === before.guid || other.foreign) continue;
    const ends = { a: other.a, b: other.b };
    for (const end of ['a', 'b'] as const) {
      if (other.joinOff?.[end]) continue;
      const met = (['a', 'b'] as const).find((own) => !before.joinOff?.[own] && distance(other[end], before[own]) <= TOUCHING);
      if (met) ends[end] = after[met];
      else {
        const place = onBody(old, other[end]);
        if (place) ends[end] = follow(other, end, now, place.s / old.L);
      }
    }
    const still = distance(ends.a, other.a) < 1e-6 && distance(ends.b, other.b) < 1e-6;
    if (still || distance(ends.a, ends.b) < 1 || isPinned(w, other.id)) continue;
    setGeom(w, other, ends.a, ends.b);
    carried.push(other.guid);
  }
  return carried;
}

/// Where the end of a wall that stops on another one goes after that one moved.
function follow(other: Wall, end: End, now: ReturnType<typeof prepare<Wall>>[number], share: number): Point {
  const at = now.g.at(now.L * share);
  if (other.bulge || now.g.arc) return at;
  const g = wallGeom(other);
  const meeting = meetLines(other[end], g.tan(0), now.a, now.u);
  if (!meeting) return other[end];
  const { s } = now.g.param(meeting);
  return s >= -now.h && s <= now.L + now.h ? meeting : other[end];
}

/// Deletes walls with what stands in them, lintels too. It gives the storeys that lost walls.
export function deleteWalls(w: ModelWriter, guids: Iterable<string>): { storeys: number[] } {
  const { voids, fills } = w.hostIndex();
  const gone: number[] = [];
  const storeys = new Set<number>();
  for (const guid of new Set(guids)) {
    const id = w.byGuid(guid);
    if (id === null || !/^IFCWALL(STANDARDCASE|ELEMENTEDCASE)?$/.test(w.file.type(id) ?? '')) continue;
    pinGuard(w, id);
    const storey = w.storeyOf(id);
    if (storey !== null && !storeys.has(storey)) noteStorey(w, storey);
    if (storey !== null) storeys.add(storey);
    const openings = voids.get(id) ?? [];
    gone.push(id, ...openings, ...openings.flatMap((opening) => fills.get(opening) ?? []), ...openings.flatMap((opening) => lintelOf(w, opening) ?? []));
  }
  if (gone.length) w.dropProduct(gone);
  return { storeys: [...storeys] };
}

/// The lintel element that an opening names, or null.
export function lintelOf(w: ModelWriter, opening: number): number | null {
  const guid = w.readPset(opening, 'Orvane_OpeningShape')?.Lintel;
  return typeof guid === 'string' && guid ? w.productByGuid(guid) : null;
}
