/// Moving and inserting levels. What stands on a level moves with it, also where another program placed it
/// against something else; what reaches up to a level is made again by `regenAll`.

import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { rehangDetails } from './rehang';
import { applyDir, invert } from '../ifc/geometry/math';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { addLevel, buildingOf, DEFAULT_HEIGHT, LEVEL_PSET, levelAbove, levelsBeside, readLevels, topLevelChoices, type Level } from '../model/levels';
import { regenAll } from './regen-all';
import { readRooms } from '../spaces/spaces';
import { keepArrivals } from '../stairs/stairs';

export { topLevelChoices };

export interface LevelChanges {
  elevation?: number; // mm
  height?: number; // mm
  shiftAbove?: boolean; // the levels above keep their distance; so by default
}

/// Sets a level's elevation and height. It does not derive anything again.
export function setLevel(w: ModelWriter, guid: string, { elevation, height, shiftAbove = true }: LevelChanges): void {
  const levels = readLevels(w);
  const level = levels.find((each) => each.guid === guid) ?? refuse('model.err.nolevel');
  const to = elevation ?? level.elevation;
  const high = height ?? level.height;
  if (!Number.isFinite(to) || !(high > 0) || !Number.isFinite(high)) refuse('model.err.length');
  const rise = to + high - (level.elevation + level.height);
  // the list tells who is above before anything moves
  if (shiftAbove && rise) for (const above of topLevelChoices(levels, level.id)) lift(w, above, rise);
  if (to !== level.elevation) lift(w, level, to - level.elevation);
  if (height !== undefined) writeHeight(w, level.id, height);
  keepStacked(w, levels, height === undefined ? [] : [level.id]);
}

const writeHeight = (w: ModelWriter, id: number, height: number) =>
  w.upsertPset(id, LEVEL_PSET, [['Height', 'IFCPOSITIVELENGTHMEASURE', w.round(w.u(height))]]);

/// A level whose stated height reached exactly to the next level still does so after levels moved or came between.
function keepStacked(w: ModelWriter, before: readonly Level[], given: readonly number[]): void {
  const now = readLevels(w);
  for (const level of now) {
    const old = before.find(({ id }) => id === level.id);
    const next = old && levelAbove(before, old.id);
    if (!old?.own || !next || given.includes(level.id) || Math.abs(next.elevation - old.elevation - old.height) > 0.5) continue;
    const gap = (levelAbove(now, level.id)?.elevation ?? 0) - level.elevation;
    if (gap > 1 && Math.abs(gap - level.height) > 0.5) writeHeight(w, level.id, gap);
  }
}

/// Moves a storey up with everything that it contains.
function lift(w: ModelWriter, { id, elevation }: Level, by: number): void {
  const placement = w.read.r(id, 'ObjectPlacement');
  const loose = elementsBeside(w, id, placement);
  const line = w.touch(id);
  if ('Elevation' in line) line.Elevation = w.round(w.u(elevation + by));
  if (placement === undefined) line.ObjectPlacement = w.H(w.placeAt(null, 0, 0, by));
  w.write(line);
  if (placement !== undefined) liftPlacement(w, placement, by);
  for (const each of loose) liftElements(w, each.placement, each.elements, by);
}

/// What a storey contains and what it is divided into.
function partsOf(w: ModelWriter, storey: number): number[] {
  const related = (type: string, one: string, many: string) =>
    w.relationsOf(storey, type, one).flatMap((relation) => w.read.refs(w.read.a(relation, many)));
  return [
    ...related('IFCRELCONTAINEDINSPATIALSTRUCTURE', 'RelatingStructure', 'RelatedElements'),
    ...related('IFCRELAGGREGATES', 'RelatingObject', 'RelatedObjects'),
  ];
}

/// The elements of a storey whose placement does not hang on the storey's, by their topmost own placement.
function elementsBeside(w: ModelWriter, storey: number, placement: number | undefined): { placement: number; elements: number[] }[] {
  const { read } = w;
  const elements = partsOf(w, storey);
  const placed = new Map<number, number[]>();
  for (const element of elements) {
    const own = read.r(element, 'ObjectPlacement');
    if (own !== undefined) placed.set(own, [...(placed.get(own) ?? []), element]);
  }
  const carried = (from: number) => {
    for (let at = read.r(from, 'PlacementRelTo'); at !== undefined; at = read.r(at, 'PlacementRelTo')) {
      if (at === placement || placed.has(at)) return true;
    }
    return from === placement;
  };
  return [...placed].filter(([own]) => !carried(own)).map(([own, each]) => ({ placement: own, elements: each }));
}

function liftElements(w: ModelWriter, placement: number, elements: readonly number[], by: number): void {
  const others = w.index.users(placement).some((user) => w.read.r(user, 'ObjectPlacement') === placement && !elements.includes(user));
  if (!others) return liftPlacement(w, placement, by);
  // other storeys use it too
  const own = w.copyLine(placement);
  liftPlacement(w, own, by);
  for (const element of elements) w.write({ ...w.touch(element), ObjectPlacement: w.H(own) });
}

/// Moves a placement along the world's vertical; its turn stays.
function liftPlacement(w: ModelWriter, placement: number, by: number): void {
  const { read } = w;
  const axis = read.r(placement, 'RelativePlacement');
  if (axis === undefined || w.file.type(axis) !== 'IFCAXIS2PLACEMENT3D') return;
  const toParent = invert(read.placement(read.r(placement, 'PlacementRelTo')));
  const [dx, dy, dz] = toParent ? applyDir(toParent, [0, 0, w.u(by)]) : [0, 0, w.u(by)];
  const [x, y, z = 0] = read.point(read.r(axis, 'Location'));
  // points and axes are often shared, so the placement gets its own
  const moved = w.copyLine(axis, { Location: w.H(w.point3(x + dx, y + dy, z + dz)) });
  w.write({ ...w.touch(placement), RelativePlacement: w.H(moved) });
  w.dropTree(axis);
}

// Operations

export interface LevelSpec {
  name: string;
  elevation: number;
  height?: number; // up to the next level when left out
  building?: string; // GlobalId; the first one when left out
}

/// The building that new levels go under.
const under = (w: ModelWriter, guid?: string) => buildingOf(w, guid === undefined ? undefined : (w.byGuid(guid) ?? refuse('model.err.nobuilding')))?.id;

export const newLevel = (spec: LevelSpec) =>
  op((w) => {
    const id = levelIn(w, spec);
    return { id, ids: [id] };
  });

/// Inside another operation.
export function levelIn(w: ModelWriter, spec: LevelSpec): number {
  const before = readLevels(w);
  const building = under(w, spec.building);
  const next = before.find((level) => level.building === building && level.elevation > spec.elevation);
  // between two others, it reaches no further than the next
  const height = Math.min(spec.height ?? Infinity, next ? next.elevation - spec.elevation : Infinity);
  const { id } = addLevel(w, { ...spec, building, height: Number.isFinite(height) ? height : undefined });
  keepStacked(w, before, [id]);
  keepArrivals(w, before);
  regenAll(w);
  return id;
}

export const newLevelBelow = ({ name, height, building: wanted }: { name?: string; height?: number; building?: string } = {}) =>
  op((w) => {
    const all = readLevels(w);
    const building = under(w, wanted);
    const levels = all.filter((level) => level.building === building);
    const high = height && height > 0 ? height : (levels[0]?.height ?? DEFAULT_HEIGHT);
    const used = new Set(all.map((level) => level.name));
    let n = 1 + levels.filter(({ elevation }) => elevation < -0.5).length;
    while (!name && used.has(t('new.level.below', { n }))) n++;
    const { id } = addLevel(w, { name: name || t('new.level.below', { n }), elevation: (levels[0]?.elevation ?? 0) - high, height: high, building });
    regenAll(w);
    return { id, ids: [id] };
  });

/// Changes a level's name, elevation or height, with everything that stands on it or reaches up to it.
export const changeLevel = (guid: string, { name, ...changes }: LevelChanges & { name?: string }) =>
  op((w) => {
    const id = w.byGuid(guid) ?? refuse('model.err.nolevel');
    if (name?.trim()) w.write({ ...w.touch(id), Name: w.L(name.trim()) });
    if (changes.elevation !== undefined || changes.height !== undefined) {
      setLevel(w, guid, changes);
      regenAll(w);
    }
    return { id, ids: [id] };
  });

/// The level that many places above another in its building, or null.
export function levelUp(levels: readonly Level[], id: number, count: number): Level | null {
  const stack = levelsBeside(levels, id);
  const at = stack.findIndex((level) => level.id === id);
  return at < 0 ? null : (stack[at + count] ?? null);
}

/// A name for the n-th level from the ground that no level has yet.
export function levelName(levels: readonly Level[], n: number): string {
  const used = new Set(levels.map(({ name }) => name));
  for (let at = n; ; at++) {
    const name = t('model.level.name', { n: at });
    if (!used.has(name)) return name;
  }
}

/// What stands on a level, without rooms that were only found in it.
function standsOn(w: ModelWriter, storey: number): { count: number; found: ReadonlySet<number> } {
  const found = new Set(readRooms(w, storey).flatMap(({ id, name }) => (name ? [] : [id])));
  return { count: partsOf(w, storey).filter((id) => !found.has(id)).length, found };
}

/// Whether a level can go to a height by itself: nothing stands on it yet, and it stays between its neighbours. Any other
/// takes the levels above along.
export function movesAlone(w: ModelWriter, { id }: Pick<Level, 'id'>, elevation: number): boolean {
  const stack = levelsBeside(readLevels(w), id);
  const at = stack.findIndex((level) => level.id === id);
  const [below, above] = [stack[at - 1], stack[at + 1]];
  return !!above && elevation < above.elevation && elevation > (below?.elevation ?? -Infinity) && !standsOn(w, id).count;
}

/// Removes a level that nothing stands on any more. Rooms that were only found in it go with it; what drafting views
/// keep there stays in them.
export const removeLevel = (guid: string) =>
  op((w) => {
    const levels = readLevels(w);
    const level = levels.find((each) => each.guid === guid) ?? refuse('model.err.nolevel');
    const [other] = levelsBeside(levels, level.id).filter(({ id }) => id !== level.id);
    if (!other) refuse('model.err.level.last');
    rehangDetails(w, level.id, other.id);
    const { count: n, found } = standsOn(w, level.id);
    if (n) refuse('model.err.level.full', { name: level.name, n });
    w.dropProduct([...found, level.id]);
    keepStacked(w, levels, []);
    regenAll(w);
    return { id: null, ids: [] };
  });
