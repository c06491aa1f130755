/// Falls of drawn floors: one covering for each floor that has some, with its drains and settings. The falls
/// follow their floor; drains that no longer lie on it go.

import { add, angleOf, distance, sub, turned, type Point, type Polygon } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { pinGuard } from '../../model/pins';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { addElement, elementsOf } from '../../write/elements';
import { fieldRows, identifier, inUse, length, ownSet, parsePoints, pointsText, readFields, real, shapeKey, text } from '../../write/own-sets';
import { overlapArea } from '../../plan/geometry/space-geometry';
import { findFloor, readDrawnFloors, type DrawnFloor } from '../drawn-floors';
import { liesInside } from '../../plan/geometry/floor-outline';
import { SLABOPEN_PSET } from '../shafts';
import { fallsMesh, onFloor, type Drain, type Falls, type FallsMesh } from './falls-mesh';

export const FALLS_PSET = 'Orvane_FloorFalls';
/**
 * The same table serves readFields and fieldRows, so a name changed here would leave falls that
 * are already stored unread.
 */
const FIELDS = {
  host: identifier('Host'),
  shape: identifier('HostShape'),
  rings: text('HostRings'), // the floor's outline and openings when the falls were written, joined by "|"
  fall: real('Fall', 0, 6),
  least: length('Least', 0),
  limit: length('Limit', 0),
  grid: length('Grid', 0),
  drains: text('Drains'),
};

/**
 * The fall is a gradient, 12.5 mm per metre; the others are in mm.
 */
export const FALLS_DEFAULTS = { fall: 0.0125, least: 20, limit: 150, grid: 250 };
export const FALL_RANGE = [0.002, 0.1] as const;
export const LEAST_RANGE = [1, 500] as const;
export const MAX_DRAINS = 40;

export interface FallsRecord {
  id: number;
  guid: string;
  storey: number | null;
  host: string; // GlobalId of the drawn floor
  falls: Falls;
  shape: string; // the floor's key when the falls were written
  /**
   * In mm, the outline first and then the openings. rigidMap relies on that order.
   */
  rings: Point[][];
}

export function readFalls(w: ModelWriter, onStorey: number | null = null): FallsRecord[] {
  if (!inUse(w, FALLS_PSET)) return [];
  return elementsOf(w, 'IFCCOVERING', onStorey).flatMap((id) => {
    const set = ownSet(w, id, FALLS_PSET);
    if (!set) return [];
    const { host, shape, rings, drains, ...settings } = readFields(set, FIELDS);
    const found = drainsOf(w, drains);
    if (!host || !found.length) return [];
    // A setting stored as zero or less counts as not given and takes its default, so a limit of 0
    // reads as 150.
    const known = Object.entries(settings).filter(([, value]) => value > 0);
    return [{
      id,
      guid: w.guidOf(id) ?? '',
      storey: onStorey ?? w.storeyOf(id),
      host,
      shape,
      falls: { ...FALLS_DEFAULTS, ...Object.fromEntries(known), drains: found },
      rings: rings.split('|').map((ring) => parsePoints(ring, w.unitMm)),
    }];
  });
}

/// The drains of a text such as "p:1.5,2;c:0,0,3,0", in mm. Entries that do not read are left out.
export function drainsOf(w: ModelWriter, drains: string): Drain[] {
  return drains.split(';').flatMap((entry): Drain[] => {
    const [kind, rest = ''] = entry.trim().split(':');
    // An empty part has to become NaN by hand, since Number('') is 0: "p:1," would otherwise read
    // as a drain at y = 0.
    const n = rest.split(',').map((part) => (part.trim() ? Number(part) * w.unitMm : NaN));
    if (!n.every(Number.isFinite)) return [];
    if (kind === 'p' && n.length === 2) return [{ kind: 'point', at: [n[0], n[1]] }];
    return kind === 'c' && n.length === 4 ? [{ kind: 'channel', a: [n[0], n[1]], b: [n[2], n[3]] }] : [];
  });
}

function drainsText(w: ModelWriter, drains: readonly Drain[]): string {
  const numbers = (...points: Point[]) => points.flat().map((value) => w.round(w.u(value))).join(',');
  return drains.map((drain) => (drain.kind === 'point' ? `p:${numbers(drain.at)}` : `c:${numbers(drain.a, drain.b)}`)).join(';');
}

// Checks

export function drainOnFloor(drain: Drain, outline: Polygon, openings: readonly Polygon[] = []): boolean {
  if (drain.kind === 'point') return onFloor(drain.at, outline, openings);
  const { a, b } = drain;
  // Steps are at most 25 mm long and there are at least two, so both ends and the middle are
  // always tested. A channel of 2000 mm has 80 steps and 81 points.
  const n = Math.max(2, Math.ceil(distance(a, b) / 25));
  return Array.from({ length: n + 1 }, (_, i) => i / n).every((k) => onFloor([a[0] + (b[0] - a[0]) * k, a[1] + (b[1] - a[1]) * k], outline, openings));
}

/**
 * Anything that converts to NaN fails both comparisons and is out of range. The slack lets a bound
 * pass that was rounded slightly, such as a gradient worked out from a percentage.
 */
const between = (value: unknown, [from, to]: readonly [number, number], slack = 0) => Number(value) >= from - slack && Number(value) <= to + slack;

/// Usable settings, or null.
export function cleanFalls(raw: Partial<Falls> | null | undefined, outline?: Polygon, openings: readonly Polygon[] = []): Falls | null {
  const { drains } = raw ?? {};
  if (!Array.isArray(drains) || !drains.length || drains.length > MAX_DRAINS) return null;
  // A setting that is present but undefined overrides its default here and then fails its range,
  // so the result is null.
  const { fall, least, limit, grid } = { ...FALLS_DEFAULTS, ...raw };
  const good = between(fall, FALL_RANGE, 1e-12) && between(least, LEAST_RANGE) && between(limit, [1, 2000]) && between(grid, [25, 1000]);
  const clean = drains.flatMap(cleanDrain);
  // One bad drain spoils the whole set rather than being left out quietly. Without an outline,
  // only the form of the drains is checked, not where they lie.
  if (!good || clean.length !== drains.length || (outline && !clean.every((drain) => drainOnFloor(drain, outline, openings)))) return null;
  return { fall, least, limit, grid, drains: clean };
}

/**
 * Gives a list of one or none for flatMap, with the points copied so that the result shares no
 * arrays with the input.
 */
function cleanDrain(drain: Drain): Drain[] {
  const good = (p: unknown): p is Point => Array.isArray(p) && p.length === 2 && p.every(Number.isFinite);
  if (drain.kind === 'point') return good(drain.at) ? [{ kind: 'point', at: [...drain.at] }] : [];
  return good(drain.a) && good(drain.b) && distance(drain.a, drain.b) >= 1 ? [{ kind: 'channel', a: [...drain.a], b: [...drain.b] }] : [];
}

// Writing

/// A floor as its falls see it: what shafts and hatches cut out of it is open as well. One that reaches over the
/// floor's edge or into another opening is left to the cut alone.
export function openFloor(w: ModelWriter, floor: DrawnFloor): DrawnFloor {
  // A copy, since the cuts are pushed onto it and the floor passed in must keep its own list.
  const openings = [...floor.openings];
  for (const relation of w.relationsOf(floor.id, 'IFCRELVOIDSELEMENT', 'RelatingBuildingElement')) {
    const id = w.read.r(relation, 'RelatedOpeningElement');
    const cut = id === undefined ? [] : (ownSet(w, id, SLABOPEN_PSET)?.points('Points') ?? []);
    // The list tested for overlap grows with each cut taken, so of two cuts that overlap the first
    // one counts. Cuts that merely touch have no common area and are both taken.
    if (cut.length < 3 || !liesInside(cut, floor.points) || openings.some(({ points }) => overlapArea(points, cut) > 0)) continue;
    openings.push({ id: id!, guid: w.guidOf(id!) ?? '', points: cut });
  }
  return { ...floor, openings };
}

const ringsOf = (floor: Pick<DrawnFloor, 'points' | 'openings'>): Point[][] => [floor.points, ...floor.openings.map(({ points }) => points)];
/**
 * The offset is part of the key, so raising a floor also has its falls written again. Callers pass
 * a floor from openFloor; with a plain one, shafts would be missing and the keys would not match.
 */
const shapeOf = (floor: DrawnFloor): string => shapeKey(ringsOf(floor), floor.offset);

/// Sets a floor's falls; nothing, or no drains, takes them away.
export const setFalls = (floorGuid: string, falls: Partial<Falls> | null) =>
  op((w) => {
    // The floor is opened up first, so that drains are also checked against shafts and the stored
    // key includes them.
    const floor = openFloor(w, findFloor(w, floorGuid));
    pinGuard(w, floor.id);
    const present = readFalls(w, floor.storey).filter(({ host }) => host === floorGuid);
    const result = { id: floor.id, ids: [floor.id] };
    if (!falls?.drains?.length) {
      if (present.length) w.dropProduct(present.map(({ id }) => id));
      return result;
    }
    // Settings that are not given go back to the defaults, not to those the floor has now. Whoever
    // wants to keep them must pass them in, as the drain tool does.
    const wanted = { ...FALLS_DEFAULTS, ...falls };
    if (falls.drains.length > MAX_DRAINS) refuse('model.err.falls.many');
    if (!between(wanted.fall, FALL_RANGE, 1e-12)) refuse('model.err.falls.fall');
    if (!between(wanted.least, LEAST_RANGE)) refuse('model.err.falls.least');
    const [outline, ...openings] = ringsOf(floor);
    const clean = cleanFalls(wanted, outline, openings);
    // Number of drains, fall and least have passed by now, so they need no reason here. A limit of
    // 2500 is named as the cause even if a drain is off the floor as well.
    if (!clean) refuse(between(wanted.limit, [1, 2000]) ? 'model.err.falls.drain' : 'model.err.falls.limit');
    // Handing on the id of the present covering rewrites it in place instead of adding a second
    // one for the same floor.
    writeFalls(w, floor, clean, present[0]?.id);
    return result;
  });

/// A closed mesh as one shape item, with the type of its representation.
export function bodyItem(w: ModelWriter, { points, tris }: FallsMesh['closed']): { item: number; type: string } {
  const { type, items } = w.bodyItems({ type: 'mesh', positions: points.flat(), indices: tris });
  return { item: items[0], type };
}

function writeFalls(w: ModelWriter, floor: DrawnFloor, falls: Falls, known?: number): void {
  // Refused before addElement, so that no covering is made without a storey.
  if (floor.storey === null) refuse('model.err.nolevel');
  const name = t('model.falls');
  const id = known ?? addElement(w, { className: 'IFCCOVERING', storey: floor.storey, name, predefined: 'FLOORING' }).id;
  const { closed, stats } = fallsOf(floor, falls);
  // The mesh stands on z = 0 and is shared through the store in fallsOf, whose key has no offset.
  // The points are therefore lifted in a copy; changing them in place would shift the next floor
  // that gets this mesh.
  const { item, type } = bodyItem(w, { ...closed, points: closed.points.map(([x, y, z]) => [x, y, z + floor.offset]) });
  w.setShape(id, [w.rep('body', 'Body', type, [item])]);
  w.upsertQto(id, 'Qto_CoveringBaseQuantities', [
    ['Width', 'length', stats.thickest],
    ['GrossArea', 'area', stats.area],
    ['NetArea', 'area', stats.area],
  ]);
  const { drains, ...settings } = falls;
  // The rings and the key record the floor as it is now. syncFloorFalls later compares the key to
  // see a change and uses the rings to find the motion.
  const rings = ringsOf(floor).map((ring) => pointsText(w, ring)).join('|');
  w.upsertPset(id, FALLS_PSET, fieldRows(w, FIELDS, { ...settings, host: floor.guid, shape: shapeOf(floor), rings, drains: drainsText(w, drains) }));
}

/// Meshes of the floors looked at last.
const meshes = new Map<string, FallsMesh>();
const KEPT = 25;

export function fallsOf(floor: Pick<DrawnFloor, 'points' | 'openings'>, falls: Falls): FallsMesh {
  const [outline, ...openings] = ringsOf(floor);
  // The limit is left out because the mesh does not depend on it, so a new limit finds the old
  // mesh. Whatever else fallsMesh reads must be in the key, or a stale mesh would come back.
  const key = JSON.stringify([outline, openings, falls.fall, falls.least, falls.grid, falls.drains]);
  let mesh = meshes.get(key);
  if (!mesh) {
    // A Map gives its keys in order of insertion, so the mesh stored first goes. Looking one up
    // does not renew its place.
    if (meshes.size >= KEPT) meshes.delete(meshes.keys().next().value!);
    meshes.set(key, (mesh = fallsMesh(outline, openings, falls)));
  }
  return mesh;
}

// Following the floor

/// Brings the falls in step with their floors, and gives how many changed. Drains go along with a floor that was
/// only moved, turned or mirrored.
export function syncFloorFalls(w: ModelWriter): number {
  const all = readFalls(w);
  if (!all.length) return 0;
  const hosts = new Set(all.map(({ host }) => host));
  // Opening up a floor reads its relations, so it is done only for floors that falls refer to.
  const floors = new Map(readDrawnFloors(w).flatMap((floor) => (hosts.has(floor.guid) ? [[floor.guid, openFloor(w, floor)] as const] : [])));
  let changed = 0;
  for (const { id, host, falls, shape, rings } of all) {
    const floor = floors.get(host);
    if (floor && shapeOf(floor) === shape) continue;
    changed++;
    const now = floor ? ringsOf(floor) : [];
    // A reshaped floor has no motion, and its drains stay where they are in the plan. For a floor
    // that is gone, the rings are empty, no drain is left, and the covering is dropped below.
    const map = rigidMap(rings, now) ?? ((p: Point) => p);
    const carried = falls.drains.map((drain): Drain => (drain.kind === 'point' ? { ...drain, at: map(drain.at) } : { ...drain, a: map(drain.a), b: map(drain.b) }));
    const drains = floor ? carried.filter((drain) => drainOnFloor(drain, now[0], now.slice(1))) : [];
    // Writing under the same id keeps the covering and stores the new key, so the next pass can
    // skip it.
    if (floor && drains.length) writeFalls(w, floor, { ...falls, drains }, id);
    else w.dropProduct([id]);
  }
  return changed;
}

/// The motion that carries the floor's rings from before onto those after, or null when it was reshaped.
export function rigidMap(before: readonly Polygon[], after: readonly Polygon[]): ((p: Point) => Point) | null {
  const [old, now] = [before[0], after[0]];
  if (!old?.length || old.length !== now?.length || before.length !== after.length) return null;
  // Two corners still in place mean an edit, such as one side of a rectangle pulled outwards, or
  // an outline that did not move at all. Drains must stay put then. A single fixed corner is
  // allowed, as it may be the centre of a turn.
  if (old.filter((p, i) => distance(p, now[i]) <= 0.5).length >= 2) return null;
  for (const mirrored of [false, true]) {
    // a mirrored ring is wound again, so it runs the other way
    const flip = ([x, y]: Point): Point => (mirrored ? [x, -y] : [x, y]);
    const from = old.map(flip);
    const target = mirrored ? now.toReversed() : now;
    // Without mirroring, corner i is expected to remain corner i. A ring wound again may begin
    // elsewhere: corners 0, 3, 2, 1 reversed give 1, 2, 3, 0, which fits from start 3.
    for (let start = 0; start < (mirrored ? target.length : 1); start++) {
      const to = target.map((_, i) => target[(i + start) % target.length]);
      const [d, e] = [sub(from[1], from[0]), sub(to[1], to[0])];
      const long = Math.hypot(...d);
      if (!long || Math.abs(long - Math.hypot(...e)) > 0.5) continue;
      // The first edge alone fixes the turn, and its start fixes the shift; the remaining corners
      // then serve as the test. An edge of no length has no direction, which is why it was skipped
      // above.
      const turn = angleOf(e) - angleOf(d);
      const map = (p: Point) => add(to[0], turned(sub(flip(p), from[0]), turn));
      const lands = (ring: Polygon, corners: Polygon) => ring.length === corners.length && ring.every((p) => corners.some((q) => distance(map(p), q) <= 1));
      if (!old.every((p, i) => distance(map(p), to[i]) <= 1)) continue;
      // Openings may come in another order or begin at another corner, so each old one only has to
      // land on some new one, within 1 mm. An opening moved on its own makes this fail.
      if (before.slice(1).every((hole) => after.slice(1).some((other) => lands(hole, other)))) return map;
    }
  }
  return null;
}
