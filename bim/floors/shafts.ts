/// Shafts cut everything that they pass through between two levels; a vertical opening cuts one chosen element.
/// Each becomes an opening element in every element it cuts, made again whenever either changes, and the cut
/// elements carry their net quantities. Raised areas and hatches own vertical openings of their own.

import { subtractPolygons } from '../../base/overlay';
import { anticlockwise, polygonArea, type Point, type Polygon } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { t } from '../../shell/texts/i18n';
import { outlineArea } from '../model/measuring/methods';
import { ruleOf } from '../model/measuring/setting';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { setBody, storeyId, voidElement } from '../write/elements';
import { levelAbove, levelsBeside, readLevels, type Level } from '../model/levels';
import { choice, fieldRows, identifier, inUse, length, ownSet, points, readFields, real, shapeKey, type ValuesOf } from '../write/own-sets';
import { quantity } from '../write/quantities';
import { overlapArea, polyProblem } from '../plan/geometry/space-geometry';
import { planMap } from '../model/storey-frames';
import { hostsOf, type Host, type HostTarget } from './hosts';

export const SHAFT_PSET = 'Orvane_Shaft';
const FIELDS = {
  kind: choice('Kind', 'shaft', 'vertical'),
  storey: identifier('Storey'), // GlobalId of the level it is sketched on
  points: points('Points'),
  host: identifier('Host'), // vertical openings: the element they cut
  owner: identifier('Owner'), // of those that another element made
  base: identifier('BaseLevel'),
  top: identifier('TopLevel'),
  baseOffset: length('BaseOffset', 0),
  topOffset: length('TopOffset', 0),
};

export interface SlabOpening {
  id: number;
  host: number; // the element that it voids
  key: string;
}

export interface Shaft extends ValuesOf<typeof FIELDS> {
  id: number;
  guid: string;
  name: string;
  openings: SlabOpening[];
}

export const SLABOPEN_PSET = 'Orvane_SlabOpening';
const OPENING_FIELDS = {
  shaft: identifier('Shaft'),
  points: points('Points'),
  area: { ...real('Area', 0, 6), type: 'IFCAREAMEASURE' }, // square metres in every file
  key: identifier('ShapeKey'),
};
export const SHAFT_TYPE = 'SHAFT';
export const VERTICAL_TYPE = 'VERTICALOPENING';

/// The openings stand out of both faces of what they cut.
const PROUD = 10; // mm

export function readShafts(w: ModelWriter): Shaft[] {
  if (!inUse(w, SHAFT_PSET)) return [];
  const found: Shaft[] = [];
  for (const id of w.index.ofType('IFCGROUP')) {
    const set = ownSet(w, id, SHAFT_PSET);
    if (!set) continue;
    const name = w.read.str(w.read.a(id, 'Name')) ?? '';
    found.push({ ...readFields(set, FIELDS), id, guid: w.guidOf(id) ?? '', name, openings: openingsOf(w, id) });
  }
  return found;
}

function openingsOf(w: ModelWriter, shaft: number): SlabOpening[] {
  const members = w.relationsOf(shaft, 'IFCRELASSIGNSTOGROUP', 'RelatingGroup').flatMap((relation) => w.read.refs(w.read.a(relation, 'RelatedObjects')));
  return members.flatMap((id) => {
    const [relation] = w.relationsOf(id, 'IFCRELVOIDSELEMENT', 'RelatedOpeningElement');
    const host = w.read.r(relation, 'RelatingBuildingElement') ?? 0;
    return [{ id, host, key: ownSet(w, id, SLABOPEN_PSET)?.text('ShapeKey') ?? '' }];
  });
}

export interface NewShaft extends Partial<ValuesOf<typeof FIELDS>> {
  storey: string;
  points: Point[];
  name?: string;
  guid?: string;
}

/// Makes a shaft or a vertical opening; the next `syncOpenings` cuts it.
export function addShaft(w: ModelWriter, { name, guid, ...spec }: NewShaft): { id: number; guid: string } {
  checkPoints(spec.points);
  const storey = storeyId(w, spec.storey);
  const kind = spec.kind ?? 'shaft';
  const levels = readLevels(w);
  const above = levelAbove(levels, storey);
  const range = kind === 'vertical' ? {} : { base: spec.base || spec.storey, top: spec.top || above?.guid || spec.storey };
  for (const level of Object.values(range)) storeyId(w, level);
  const globalId = w.gid(guid);
  const id = w.makeNamed('IFCGROUP', {
    GlobalId: globalId,
    OwnerHistory: w.ownerHistory(),
    Name: w.L(name?.trim() || t(kind === 'shaft' ? 'spaces.shaft' : 'spaces.vopening')),
  });
  w.noteGuid(globalId, id);
  w.upsertPset(id, SHAFT_PSET, fieldRows(w, FIELDS, { baseOffset: 0, topOffset: 0, ...spec, kind, ...range }));
  return { id, guid: w.guidOf(id) ?? '' };
}

function checkPoints(outline: Polygon): void {
  if (!outline.every((p) => p.every(Number.isFinite)) || polyProblem(outline)) refuse('spaces.err.outline');
}

// What a shaft cuts

export interface CutPart {
  id: number; // of the target
  area: number; // mm² in plan
  cos: number;
}

export interface Cut {
  host: Host;
  points: Point[]; // the sketch in the plan of the host's storey
  parts: CutPart[];
}

export function cutsOf(w: ModelWriter, shaft: Shaft, hosts: readonly Host[] = hostsOf(w), levels: readonly Level[] = readLevels(w)): Cut[] {
  const sketch = levels.find(({ guid }) => guid === shaft.storey);
  if (!sketch || shaft.points.length < 3) return [];
  const [from, to] = rangeOf(shaft, levelsBeside(levels, sketch.id));
  return hosts.flatMap((host) => {
    if (shaft.kind === 'vertical' ? host.guid !== shaft.host : !(host.z0 < to && from < host.z1)) return [];
    const outline = shaft.points.map(planMap(w, sketch.id, host.storey));
    const parts = host.targets.flatMap(({ id, poly, cos }: HostTarget) => {
      const area = overlapArea(poly ?? host.outline, outline);
      return area > 1 ? [{ id, area, cos }] : [];
    });
    return parts.length ? [{ host, points: outline, parts }] : [];
  });
}

/// The heights between which a shaft runs. Without its top level it runs through the whole building.
function rangeOf({ base, top, baseOffset, topOffset }: Shaft, levels: readonly Level[]): [number, number] {
  const from = levels.find(({ guid }) => guid === base) ?? levels[0];
  const to = levels.find(({ guid }) => guid === top);
  const roof = levels[levels.length - 1];
  const ends = [from.elevation + baseOffset, (to ? to.elevation : roof.elevation + roof.height) + topOffset];
  return [Math.min(...ends), Math.max(...ends)]; // whichever of the two levels was chosen first
}

export function makeOpening(w: ModelWriter, shaft: Shaft, { host, points: sketch }: Cut, part: CutPart, key: string): number {
  const shaftLike = shaft.kind === 'shaft';
  const name = shaft.name || t(shaftLike ? 'spaces.shaft' : 'spaces.vopening');
  const id = voidElement(w, part.id, { name, objectType: shaftLike ? SHAFT_TYPE : VERTICAL_TYPE });
  const outline = anticlockwise(sketch.map(planMap(w, host.storey, host.frame)));
  const [underside, top] = host.zRel;
  setBody(w, id, [w.extrude(w.profile(outline), underside - PROUD, top - underside + 2 * PROUD)]);
  w.upsertPset(id, SLABOPEN_PSET, fieldRows(w, OPENING_FIELDS, { shaft: shaft.guid, points: sketch, area: part.area / 1e6, key }));
  w.joinRelation('IFCRELASSIGNSTOGROUP', 'RelatedObjects', id, 'RelatingGroup', shaft.id);
  return id;
}

export interface SyncedOpenings {
  made: number;
  dropped: number;
}

/// Makes the openings of all shafts again where they differ, and the net quantities of what they cut. Hosts in
/// `freed` have lost openings and get their quantities back.
export function syncOpenings(w: ModelWriter, { hosts, freed = new Set() }: { hosts?: readonly Host[]; freed?: ReadonlySet<string> } = {}): SyncedOpenings {
  const shafts = readShafts(w);
  if (!shafts.length && !freed.size) return { made: 0, dropped: 0 };
  const levels = readLevels(w);
  const all = hosts ?? hostsOf(w, levels);
  const sketches = new Map<Host, { outline: Point[]; cos: number }[]>();
  const stale: number[] = [];
  const lost = new Set<number>(); // elements that lost an opening
  let made = 0;
  for (const shaft of shafts) {
    const old = new Map(shaft.openings.map((opening) => [`${opening.host}:${opening.key}`, opening]));
    for (const cut of cutsOf(w, shaft, all, levels)) {
      const key = shapeKey(cut.points, cut.host.zRel, shaft.name);
      sketches.set(cut.host, [...(sketches.get(cut.host) ?? []), { outline: cut.points, cos: cut.parts[0].cos }]);
      for (const part of cut.parts) {
        if (old.delete(`${part.id}:${key}`)) continue;
        makeOpening(w, shaft, cut, part, key);
        made++;
      }
    }
    for (const { id, host } of old.values()) {
      stale.push(id);
      lost.add(host);
    }
  }
  if (stale.length) w.dropProduct(stale);
  for (const host of all) {
    const own = sketches.get(host);
    if (own || freed.has(host.guid) || host.targets.some(({ id }) => lost.has(id))) writeNet(w, host, own ? [takenOut(host, own)] : []);
  }
  return { made, dropped: stale.length };
}

/// What sketches take out of a host beyond its own holes. Where they overlap they count once.
function takenOut({ outline: { poly, holes } }: Host, sketches: readonly { outline: Polygon; cos: number }[]): number {
  const rest = subtractPolygons(poly, [...holes, ...sketches.map(({ outline }) => outline)], 0.05);
  const left = rest.reduce((sum, region) => region.holes.reduce((area, hole) => area + polygonArea(hole), sum + polygonArea(region.poly)), 0);
  const whole = holes.reduce((sum, hole) => sum - Math.abs(polygonArea(hole)), Math.abs(polygonArea(poly)));
  return Math.max(0, whole - left) / (sketches[0].cos || 1);
}

/// Writes the net quantities of an element, less the areas that sketches take out of it.
export function writeNet(w: ModelWriter, host: Host, deducted: readonly number[]): void {
  const lost = deducted.reduce((sum, area) => sum + area, 0);
  if (host.kind === 'roof') {
    const gross = quantity(w, host.id, 'Qto_RoofBaseQuantities', 'GrossArea', 'area');
    if (gross !== undefined) w.upsertQto(host.id, 'Qto_RoofBaseQuantities', [['NetArea', 'area', Math.max(0, gross - lost)]]);
    return;
  }
  const { poly, holes } = host.outline;
  const cut = [...holes.map((hole) => Math.abs(polygonArea(hole))), ...deducted];
  const { net } = outlineArea(Math.abs(polygonArea(poly)), cut, host.kind === 'ceiling' ? ruleOf(w, 'finish.ceiling') : null);
  if (host.kind === 'ceiling') w.upsertQto(host.id, 'Qto_CoveringBaseQuantities', [['NetArea', 'area', net]]);
  else {
    w.upsertQto(host.id, 'Qto_SlabBaseQuantities', [
      ['NetArea', 'area', net],
      ['NetVolume', 'volume', net * host.thickness],
    ]);
  }
}

/// The areas in mm² that shafts and vertical openings take out of an element.
export function deductionsOf(w: ModelWriter, element: number): number[] {
  return w.relationsOf(element, 'IFCRELVOIDSELEMENT', 'RelatingBuildingElement').flatMap((relation) => {
    const id = w.read.r(relation, 'RelatedOpeningElement');
    const area = id === undefined ? undefined : ownSet(w, id, SLABOPEN_PSET)?.number('Area');
    return area === undefined ? [] : [area * 1e6];
  });
}

// Changes

export type ShaftChanges = Partial<Pick<Shaft, 'points' | 'base' | 'top' | 'baseOffset' | 'topOffset' | 'name' | 'host'>>;

/// Changes a shaft and gives it as it was. The next `syncOpenings` makes its openings again.
export function changeShaft(w: ModelWriter, guid: string, { name, ...changes }: ShaftChanges): Shaft {
  const shaft = readShafts(w).find((each) => each.guid === guid) ?? refuse('model.err.gone');
  if (changes.points) checkPoints(changes.points);
  for (const level of [changes.base, changes.top]) if (level !== undefined) storeyId(w, level);
  const usable = Object.fromEntries(Object.entries(changes).filter(([, value]) => typeof value !== 'number' || Number.isFinite(value)));
  w.upsertPset(shaft.id, SHAFT_PSET, fieldRows(w, FIELDS, usable));
  if (name?.trim()) w.write({ ...w.touch(shaft.id), Name: w.L(name.trim()) });
  return shaft;
}

/// Removes shafts with their openings, and gives how many there were.
export function removeShafts(w: ModelWriter, guids: Iterable<string>): number {
  const wanted = new Set(guids);
  const gone = readShafts(w).filter(({ guid }) => wanted.has(guid));
  if (!gone.length) return 0;
  const hosts = hostsOf(w);
  const cut = new Set(gone.flatMap(({ openings }) => openings.map(({ host }) => host)));
  const freed = new Set(hosts.filter(({ targets }) => targets.some(({ id }) => cut.has(id))).map(({ guid }) => guid));
  w.dropProduct(gone.flatMap(({ id, openings }) => [id, ...openings.map((opening) => opening.id)]));
  syncOpenings(w, { hosts, freed });
  return gone.length;
}

export const placeShaft = (spec: NewShaft) =>
  op((w) => {
    const { id } = addShaft(w, spec);
    syncOpenings(w);
    return { id, ids: [id] };
  });

export const changeShaftOp = (guid: string, changes: ShaftChanges) =>
  op((w) => {
    const { id } = changeShaft(w, guid, changes);
    syncOpenings(w);
    return { id, ids: [id] };
  });

export const removeShaftsOp = (guids: readonly string[]) =>
  op((w) => {
    removeShafts(w, guids);
    return { id: null, ids: [] };
  });
