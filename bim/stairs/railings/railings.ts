/// Guards and handrails that are drawn along a line: an IfcRailing each, with posts, balusters and a rail that is square
/// or has a drawn profile as its section. It follows that profile.

import type { Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { pinGuard } from '../../model/pins';
import { drawnProfiles } from '../../structure/sections';
import { addElement, elementsOf, predefinedType, rename, setBody, storeyId } from '../../write/elements';
import { op } from '../../write/operation';
import { choice, fieldRows, identifier, inUse, length, ownSet, points, readFields, size } from '../../write/own-sets';
import type { ModelWriter, Point3 } from '../../write/writer';
import { railingSolids } from './railing-body';
import { LEAST_HEIGHT, RAIL_DEFAULTS, railingParts } from './railing-parts';

/**
 * Railings are recognised by this set when a model is read, so under another name those already
 * saved would no longer be found.
 */
export const RAILING_PSET = 'Orvane_Railing';
/**
 * Maps each field to its stored property and default. `level` and `profileKey` are written with
 * the rest but left out of what readRailings returns.
 */
const FIELDS = {
  level: identifier('Level'),
  points: points('Points'),
  height: size('Height', RAIL_DEFAULTS.height),
  base: length('Base', 0),
  kind: choice('Kind', 'guard', 'handrail'),
  profileId: identifier('ProfileId'),
  profileKey: identifier('ProfileKey'),
};

export interface RailingSpec {
  points: Point[];
  height: number; // mm above the walking line
  base: number; // of that line above the level, mm
  kind: 'guard' | 'handrail';
  profileId: string; // of the rail's section; empty for a square one
}
export interface Railing extends RailingSpec {
  id: number;
  guid: string;
  storey: number | null;
}

/**
 * Points have no default: a new railing has to bring its own.
 */
export const RAILING_DEFAULTS: Omit<RailingSpec, 'points'> = { height: RAIL_DEFAULTS.height, base: 0, kind: 'guard', profileId: '' };
const PREDEFINED = { guard: 'GUARDRAIL', handrail: 'HANDRAIL' } as const;
const LABELS = { guard: 'res.rail.guard', handrail: 'res.rail.handrail' } as const;

export function readRailings(w: ModelWriter, storey: number | null = null): Railing[] {
  if (!inUse(w, RAILING_PSET)) return [];
  return elementsOf(w, 'IFCRAILING', storey).flatMap((id) => {
    const set = ownSet(w, id, RAILING_PSET);
    // An IfcRailing without this set is passed over, so only railings that carry their drawing
    // data can be edited here.
    if (!set) return [];
    const { profileKey: _, level: __, ...fields } = readFields(set, FIELDS);
    // When no storey is asked for, each railing's own is looked up.
    return [{ ...fields, id, guid: w.guidOf(id) ?? '', storey: storey ?? w.storeyOf(id) }];
  });
}

// Writing

/// A handrail is carried by a wall or by the posts at its corners; only a guard has balusters.
const partsOf = ({ points: line, base, height, kind }: RailingSpec) =>
  railingParts(line.map(([x, y]): Point3 => [x, y, base]), { height, ...(kind === 'handrail' && { gap: Infinity }) });

/**
 * Builds everything from the spec: body, own set, common set and quantities. Placing, changing,
 * moving and syncing all end here, so these can't drift apart.
 */
function writeRailing(w: ModelWriter, id: number, spec: RailingSpec): void {
  const parts = partsOf(spec);
  // Counting points isn't enough: two points within 1 mm of each other in plan merge into one and
  // leave no rail.
  if (!parts.rails.length) refuse('res.err.rail');
  const section = spec.profileId ? drawnProfiles.find(w, spec.profileId) : null;
  setBody(w, id, railingSolids(w, [parts], { section }));
  // The level comes from the storey that holds the element. The profile's key is kept so that
  // syncRailings can tell whether the section has been redrawn since.
  w.upsertPset(id, RAILING_PSET, fieldRows(w, FIELDS, { ...spec, level: w.guidOf(w.storeyOf(id) ?? 0) ?? '', profileKey: section?.key ?? '' }));
  w.upsertPset(id, 'Pset_RailingCommon', [['Height', 'IFCPOSITIVELENGTHMEASURE', w.round(w.u(spec.height))]]);
  w.upsertQto(id, 'Qto_RailingBaseQuantities', [['Length', 'length', parts.length]]);
}

/**
 * Takes a partial spec and looks only at what is given. The negated comparison also refuses NaN,
 * which `height < LEAST_HEIGHT` would let through. An empty profileId passes as the square rail.
 */
const check = (w: ModelWriter, { height, profileId }: Partial<RailingSpec>): void => {
  if (height !== undefined && !(height >= LEAST_HEIGHT && height < Infinity)) refuse('model.err.length');
  if (profileId && !drawnProfiles.find(w, profileId)) refuse('struct.err.profile');
};

export interface NewRailing extends Partial<RailingSpec> {
  level: string; // GlobalId
  points: Point[];
  guid?: string;
}

export function placeRailingIn(w: ModelWriter, { level, guid, ...given }: NewRailing): { id: number; guid: string } {
  const spec: RailingSpec = { ...RAILING_DEFAULTS, ...given };
  if (spec.points.length < 2) refuse('res.err.rail');
  // Comes before addElement, so a bad height or an unknown profile is refused before an element is
  // made.
  check(w, spec);
  const label = t(LABELS[spec.kind]);
  const made = addElement(w, { className: 'IFCRAILING', storey: storeyId(w, level), guid, name: label, objectType: label, predefined: PREDEFINED[spec.kind] });
  writeRailing(w, made.id, spec);
  w.associateMaterial(made.id, w.material('steel'));
  return made;
}

export const placeRailing = (spec: NewRailing) =>
  op((w) => {
    const { id } = placeRailingIn(w, spec);
    return { id, ids: [id] };
  });

const findRailing = (w: ModelWriter, guid: string): Railing => readRailings(w).find((railing) => railing.guid === guid) ?? refuse('model.err.gone');

/**
 * Lays the changes over the stored railing and writes it again as a whole. Refuses when no railing
 * has this GlobalId.
 */
export function changeRailingIn(w: ModelWriter, guid: string, changes: Partial<RailingSpec>): number {
  const railing = findRailing(w, guid);
  check(w, changes);
  const { points: line, base, ...rest } = changes;
  // Unusable values keep the old ones: a line of fewer than two points is dropped, and so is a
  // base that isn't finite. The base is tested as a number because 0 is a valid one.
  const next = { ...railing, ...rest, ...(line && line.length > 1 && { points: line }), ...(Number.isFinite(base) && { base }) };
  if (next.kind !== railing.kind) {
    const named = w.read.str(w.read.a(railing.id, 'Name'));
    const label = t(LABELS[next.kind]);
    if (w.v4) w.write({ ...w.touch(railing.id), PredefinedType: predefinedType(w, 'IFCRAILING', PREDEFINED[next.kind]) });
    // a name that somebody gave it stays
    rename(w, railing.id, named === t(LABELS[railing.kind]) ? label : (named ?? label), label);
  }
  writeRailing(w, railing.id, next);
  return railing.id;
}

export const changeRailing = (guid: string, changes: Partial<RailingSpec>) =>
  op((w) => {
    const known = w.byGuid(guid);
    // The pin is consulted before anything is written. An unknown GlobalId skips this and is
    // refused by changeRailingIn.
    if (known !== null) pinGuard(w, known);
    const id = changeRailingIn(w, guid, changes);
    return { id, ids: [id] };
  });

export const removeRailings = (guids: readonly string[]) =>
  op((w) => {
    // GlobalIds that belong to no railing are passed over, and with none left the operation does
    // nothing.
    const gone = readRailings(w).filter(({ guid }) => guids.includes(guid));
    if (gone.length) w.dropProduct(gone.map(({ id }) => id));
    return { id: null, ids: [] };
  });

/// Moves a railing, or makes a moved copy under a new GlobalId.
export function xformRailingIn(w: ModelWriter, guid: string, { pt }: { pt(p: Point): Point }, copy?: string): { id: number; guid: string } {
  const { id, guid: _, storey, ...railing } = findRailing(w, guid);
  // Only the plan points go through `pt`; height, base, kind and profile stay as they are.
  const moved = { ...railing, points: railing.points.map(pt) };
  // The copy goes through placeRailingIn on the same level, so it gets the standard name of its
  // kind, not one given to the original.
  if (copy !== undefined) return placeRailingIn(w, { ...moved, level: w.guidOf(storey!) ?? '', guid: copy });
  writeRailing(w, id, moved);
  return { id, guid };
}

/// Writes the railings again whose section has been drawn otherwise since, and gives how many.
export function syncRailings(w: ModelWriter): number {
  let count = 0;
  for (const railing of readRailings(w)) {
    const profile = railing.profileId ? drawnProfiles.find(w, railing.profileId) : null;
    // Square rails, missing profiles and unchanged keys are skipped. Writing stores the new key,
    // so a second run straight after counts 0.
    if (!profile || ownSet(w, railing.id, RAILING_PSET)?.text('ProfileKey') === profile.key) continue;
    writeRailing(w, railing.id, railing);
    count++;
  }
  return count;
}
