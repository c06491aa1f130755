/// Headroom cuts: where a ramp or a stair rises through a storey, the floors above are cut open over it. Each
/// kind of owner marks its cuts with a set of its own that names the owner.

import { overlay } from '../../base/overlay';
import { anticlockwise, type Point, type Polygon } from '../../base/plane';
import type { ModelWriter } from '../write/writer';
import { setBody, voidElement } from '../write/elements';
import type { Level } from '../model/levels';
import { inUse, ownSet, pointsText, shapeKey } from '../write/own-sets';
import { overlapArea } from '../plan/geometry/space-geometry';
import { loopReader } from '../walls/loops/storey-loops';
import { planMap } from '../model/storey-frames';
import { readDrawnFloors, type DrawnFloor } from './drawn-floors';
import { floorLoop, readLoopFloors, type LoopFloor } from './loop-floors';

export interface HeadroomCut {
  id: number;
  set: string; // the set that marks it
  owner: string; // GlobalId
  host: number | null;
  key: string;
  points: Point[];
}

export interface CutFloor {
  id: number;
  guid: string;
  z0: number; // underside above its storey, mm
  z1: number;
  outline: Polygon | null; // null when its loop is gone
  lp: number | null;
}

export type FloorsAbove = (level: Pick<Level, 'id'>) => CutFloor[];

const PROUD = 10; // mm

/// The floors of a level that cuts can be made in; read on the first call and kept.
export function floorsAbove(w: ModelWriter): FloorsAbove {
  let read: { floors: LoopFloor[]; drawn: DrawnFloor[] } | null = null;
  const loopsOf = loopReader(w);
  const known = new Map<number, CutFloor[]>();
  return ({ id: level }) => {
    const kept = known.get(level);
    if (kept) return kept;
    read ??= { floors: readLoopFloors(w), drawn: readDrawnFloors(w) };
    const floor = (each: LoopFloor | DrawnFloor, outline: Polygon | null): CutFloor => ({
      id: each.id,
      guid: each.guid,
      z0: each.offset - each.thickness,
      z1: each.offset,
      outline,
      lp: w.read.r(each.id, 'ObjectPlacement') ?? null,
    });
    const found = [
      ...read.floors.filter(({ storey }) => storey === level).map((each) => floor(each, floorLoop(each, loopsOf(level))?.poly ?? null)),
      ...read.drawn.filter(({ storey, use }) => storey === level && use !== 'roof').map((each) => floor(each, each.points)),
    ];
    known.set(level, found);
    return found;
  };
}

/// The cuts of several kinds, each given by its set's name and the property that names the owner.
export function scanCuts(w: ModelWriter, kinds: readonly (readonly [set: string, owner: string])[]): HeadroomCut[] {
  const used = kinds.filter(([set]) => inUse(w, set));
  if (!used.length) return [];
  const { voidHost, fills } = w.hostIndex();
  return w.index.ofType('IFCOPENINGELEMENT').flatMap((id) => {
    if (fills.get(id)?.length) return [];
    for (const [name, owner] of used) {
      const set = ownSet(w, id, name);
      if (set) return [{ id, set: name, owner: set.text(owner), host: voidHost.get(id) ?? null, key: set.text('ShapeKey'), points: set.points('Points') }];
    }
    return [];
  });
}

export const cutsOfOwner = (w: ModelWriter, set: string, prop: string, guid: string | null): HeadroomCut[] =>
  scanCuts(w, [[set, prop]]).filter(({ owner }) => guid === null || owner === guid);

/// Drops the cuts whose owner is not wanted any more or whose floor is gone.
export function dropCuts(w: ModelWriter, cuts: readonly HeadroomCut[], keep: ReadonlySet<string>): number {
  const gone = cuts.filter(({ owner, host }) => !keep.has(owner) || host === null || w.guidOf(host) === null);
  if (gone.length) w.dropProduct(gone.map(({ id }) => id));
  return gone.length;
}

export interface CutRequest {
  owner: string; // GlobalId
  set: string;
  prop: string;
  name: string; // of the openings
  storey: number; // the owner's
  levels: readonly Level[];
  targets: readonly Pick<Level, 'id' | 'elevation'>[]; // whose floors may be cut
  headroom: number; // mm
  /// The outlines of the walking surface above a height, both in the owner's storey.
  surface: (above: number) => readonly Polygon[];
  floors?: FloorsAbove;
  known?: readonly HeadroomCut[];
}

/// Keeps one owner's cuts in step: an opening wherever its surface comes within the headroom of a floor. It
/// gives how many openings were made or dropped.
export function syncCut(w: ModelWriter, request: CutRequest): number {
  const { owner, set, prop, storey, levels, targets, headroom, floors = floorsAbove(w) } = request;
  const base = levels.find(({ id }) => id === storey)?.elevation ?? 0;
  const left = new Map((request.known ?? cutsOfOwner(w, set, prop, owner)).filter((cut) => cut.owner === owner).map((cut) => [`${cut.host}:${cut.key}`, cut]));
  let changed = 0;
  for (const level of targets) {
    const map = planMap(w, storey, level.id);
    for (const floor of floors(level)) {
      if (!floor.outline) continue;
      const under = level.elevation + floor.z0 - base;
      const near = request.surface(under - headroom).map((ring) => ring.map(map));
      for (const outline of joined(near)) {
        if (overlapArea(outline, floor.outline) <= 1) continue;
        const key = shapeKey(outline, floor.z0, floor.z1);
        if (left.delete(`${floor.id}:${key}`)) continue;
        const id = voidElement(w, floor.id, { name: request.name });
        setBody(w, id, [w.extrude(w.profile(outline), floor.z0 - PROUD, floor.z1 - floor.z0 + 2 * PROUD)]);
        w.upsertPset(id, set, [
          [prop, 'IFCIDENTIFIER', owner],
          ['Points', 'IFCTEXT', pointsText(w, outline)],
          ['ShapeKey', 'IFCIDENTIFIER', key],
        ]);
        changed++;
      }
    }
  }
  if (left.size) w.dropProduct([...left.values()].map(({ id }) => id));
  return changed + left.size;
}

/// Steps that lie side by side are one opening.
function joined(polygons: readonly Polygon[]): Point[][] {
  if (polygons.length < 2) return polygons.map(anticlockwise);
  return overlay({ layers: [polygons], snap: 0.05 }, (covered) => (covered ? 1 : 0)).flatMap(({ kind, poly }) => (kind === 1 ? [poly] : []));
}

/// A kind of element that needs headroom. Ramps and stairs put theirs here.
export interface HeadroomKind {
  set: string;
  prop: string;
  /// Brings the cuts of its elements in step, and gives the GlobalIds of those that stand.
  sync: (w: ModelWriter, floors: FloorsAbove, known: readonly HeadroomCut[]) => Iterable<string>;
}
export const headroomKinds: HeadroomKind[] = [];

export function syncHeadroomCuts(w: ModelWriter): number {
  if (!headroomKinds.length) return 0;
  const known = scanCuts(w, headroomKinds.map(({ set, prop }) => [set, prop]));
  const floors = floorsAbove(w);
  const keep = new Set(headroomKinds.flatMap((kind) => [...kind.sync(w, floors, known)]));
  return dropCuts(w, known.filter(({ id }) => w.file.has(id)), keep);
}
