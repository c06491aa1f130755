/// Sweeps in the model: coverings whose body is a profile moved along their hosts. They follow their hosts; one whose
/// hosts are gone keeps its last shape and says so.

import { refuse, Refusal } from '../../../base/refusal';
import { t } from '../../../shell/texts/i18n';
import { cleanProfile, flattenLoop, allProfiles, validateProfile, writeProfiles, type SweepProfile } from '../../walls/profiles';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { addElement, elementsOf, storeyId } from '../../write/elements';
import { choice, fieldRows, flag, identifier, inUse, label, length, ownSet, readFields, shapeKey, text } from '../../write/own-sets';
import { BEAM_PSET, readBeams, syncBeamCuts, syncBeams } from '../../structure/beams';
import { COLUMN_PSET, readColumns, syncColumns } from '../../structure/columns';
import { readLevels } from '../../model/levels';
import { readRailings, syncRailings } from '../../stairs/railings/railings';
import { drawnProfiles } from '../../structure/sections';
import { sweepMesh, type Point3 } from './sweep-geometry';
import { sweepContext, sweepRuns, type SweepContext, type SweepRuns } from './sweep-runs';

/**
 * The order here is the order of the choices in the tool.
 */
export const MODES = ['walls', 'room', 'roof', 'floor', 'path'] as const;
export type SweepMode = (typeof MODES)[number];
/// Where a sweep runs unless it says otherwise.
export const WHERE: Record<SweepMode, string> = { walls: 'foot', room: 'foot', roof: 'eave', floor: 'top', path: 'foot' };

/**
 * One face of a wall: L is its left and R its right.
 */
export interface HostWall {
  guid: string;
  side: 'L' | 'R';
}

/**
 * Which fields count depends on the mode: hosts for walls, host for a room, roof or floor, points
 * and closed for a path. The others are carried along without effect on the runs.
 */
export interface SweepSpec {
  mode: SweepMode;
  where: string; // "foot", "head", "eave", "top" or "bottom"
  hosts: HostWall[];
  host: string; // GlobalId of a room, roof or floor
  points: Point3[]; // of a path
  closed: boolean;
  stop: boolean; // at doors and windows
  up: number; // mm
  out: number;
  flip: boolean;
  material: string;
  profile: SweepProfile;
  storey: string | null; // GlobalId, of a path
}

/**
 * A sweep as read from the model. Unlike in a spec, storey is an id in the file and no GlobalId,
 * and the profile is null when its stored copy can't be read; specOf turns one into the other.
 */
export interface Sweep extends Omit<SweepSpec, 'profile' | 'storey'> {
  id: number;
  guid: string;
  storey: number | null;
  profile: SweepProfile | null; // its own copy
  profileId: string;
  state: 'ok' | 'lost';
  key: string;
  length: number; // mm
}

/**
 * The property set that marks a covering as a sweep. Coverings without it are left alone
 * throughout.
 */
export const SWEEP_PSET = 'Orvane_Sweep';
const PAINT = [0.9, 0.88, 0.84];
const QTO = 'Orvane_SweepQuantities';
/**
 * One table for reading and writing, so both agree on names and types. Changing a stored name
 * would cut off the sweeps already in a model.
 */
const FIELDS = {
  mode: choice('Mode', 'path', 'walls', 'room', 'roof', 'floor'),
  where: label('Where'),
  host: text('Hosts'), // "GlobalId:L;GlobalId:R" of walls
  points: text('Points'), // "x,y,z;x,y,z"
  closed: flag('Closed'),
  stop: flag('Stop'),
  up: length('Up', 0),
  out: length('Out', 0),
  flip: flag('Flip'),
  material: label('Material'),
  profile: text('Profile'),
  profileId: identifier('ProfileId'),
  state: choice('State', 'ok', 'lost'),
  key: identifier('ShapeKey'),
  length: length('Length', 0),
};

/**
 * Gives nothing at once when no element uses the set, which spares models without sweeps a walk
 * through all their coverings.
 */
export function readSweeps(w: ModelWriter, storey: number | null = null): Sweep[] {
  if (!inUse(w, SWEEP_PSET)) return [];
  return elementsOf(w, 'IFCCOVERING', storey).flatMap((id) => {
    const set = ownSet(w, id, SWEEP_PSET);
    if (!set) return [];
    const fields = readFields(set, FIELDS);
    const profile = profileOf(fields.profile);
    // The field host holds the list of walls in the walls mode and a single GlobalId otherwise.
    // Only in the first case is it split into hosts.
    return [{
      ...fields,
      id,
      guid: w.guidOf(id) ?? '',
      storey: storey ?? w.storeyOf(id),
      hosts: fields.mode === 'walls' ? hostsOf(fields.host) : [],
      points: pointsOf(fields.points, w.unitMm),
      profile,
      profileId: fields.profileId || (profile?.id ?? ''),
    }];
  });
}

/**
 * Text that isn't JSON gives null rather than an error, so one damaged sweep doesn't stop the
 * others from being read.
 */
function profileOf(json: string): SweepProfile | null {
  try {
    return cleanProfile(JSON.parse(json));
  } catch {
    return null;
  }
}

/**
 * A GlobalId has 22 characters, so the slice cuts off the side. An entry without ':R' counts as
 * the left face.
 */
const hostsOf = (words: string): HostWall[] =>
  words.split(';').filter(Boolean).map((each) => ({ guid: each.slice(0, 22), side: each.endsWith(':R') ? 'R' : 'L' }));

const pointsOf = (words: string, unitMm: number): Point3[] =>
  words.split(';').flatMap((entry) => {
    // Stored in units of the file: in a file in metres "1,2,0.5" becomes 1000, 2000, 500. A blank
    // part is made NaN because Number('') would give 0 and pass for a coordinate; the entry is
    // dropped instead.
    const numbers = entry.split(',').map((part) => (part.trim() ? Number(part) * unitMm : NaN));
    return numbers.length === 3 && numbers.every(Number.isFinite) ? [numbers as Point3] : [];
  });

/// A usable spec, or a refusal.
export function cleanSpec(raw: Partial<SweepSpec>): SweepSpec {
  // The mode and profile are refused when they can't be used, while the other values fall back to
  // a default. Only the first fault of a profile is reported.
  const mode = MODES.find((each) => each === raw.mode) ?? refuse('sweep.err.mode');
  const profile = cleanProfile(raw.profile) ?? refuse('sweep.err.few', { name: '' });
  const [problem] = validateProfile(profile).errors;
  if (problem) refuse(`sweep.err.${problem}`, { name: profile.name });
  // Anything that isn't a finite number becomes 0, so no NaN gets into the geometry.
  const number = (value: unknown) => (Number.isFinite(Number(value)) ? Number(value) : 0);
  const where = raw.where || WHERE[mode];
  // Unless told otherwise, a sweep stops at openings only when it runs at the foot. The lists are
  // built anew, so the spec doesn't share them with the caller.
  return {
    mode,
    where,
    hosts: (raw.hosts ?? []).map(({ guid, side }) => ({ guid, side: side === 'R' ? 'R' : 'L' })),
    host: raw.host ?? '',
    points: (raw.points ?? []).map(([x, y, z]) => [number(x), number(y), number(z)]),
    closed: !!raw.closed,
    stop: raw.stop ?? where === 'foot',
    up: number(raw.up),
    out: number(raw.out),
    flip: !!raw.flip,
    material: (raw.material ?? '').trim(),
    profile,
    storey: raw.storey ?? null,
  };
}

/**
 * Says whether a sweep has to be rebuilt and whether one is there already. Mode and host aren't
 * part of it, so a path drawn exactly like the skirting of a room, with the same profile and
 * settings, has the same key. The pieces are, so a door that moves changes it.
 */
const keyOf = ({ profile, up, out, flip, material }: SweepSpec, { pieces }: SweepRuns): string =>
  shapeKey(profile.loops.map((loop) => loop.map(({ x, y, bulge = 0 }) => [x, y, bulge * 1000])), profile.insert, profile.name, up, out, flip, material, pieces);

/// Writes a sweep's covering, or nothing where its profile and runs make no solid.
function write(w: ModelWriter, spec: SweepSpec, runs: SweepRuns, known?: number): number | null {
  const { profile } = spec;
  const mesh = sweepMesh(profile, runs.pieces, spec);
  // Comes before anything is written, so a null result leaves the model untouched.
  if (!mesh.tris.length) return null;
  const predefined = spec.where === 'foot' && spec.mode !== 'path' ? 'SKIRTINGBOARD' : 'MOLDING';
  // With a known id the covering is written over and keeps its GlobalId; only a new one is added,
  // on the storey that the runs gave.
  const id = known ?? addElement(w, { className: 'IFCCOVERING', storey: runs.level, name: profile.name, objectType: profile.name, predefined }).id;
  const material = spec.material || t('sweep.matname');
  w.associateMaterial(id, w.material(material));
  const { type, items } = w.bodyItems({ type: 'mesh', positions: mesh.points.flat(), indices: mesh.tris });
  w.setShape(id, [w.rep('body', 'Body', type, items)]);
  const style = w.surfaceStyle(material, PAINT);
  // Items that already have a style keep it.
  for (const item of items) if (!w.styledOf(item).length) w.styleItem(item, style);
  // The way back from pointsOf: millimetres into units of the file, then rounded.
  const file = (mm: number) => w.round(w.u(mm));
  // The profile is stored whole as JSON, so the sweep can be rebuilt even when the project's list
  // no longer offers it. The state goes back to ok here, which is how a lost sweep recovers.
  w.upsertPset(id, SWEEP_PSET, fieldRows(w, FIELDS, {
    ...spec,
    host: spec.mode === 'walls' ? spec.hosts.map(({ guid, side }) => `${guid}:${side}`).join(';') : spec.host,
    points: spec.mode === 'path' ? spec.points.map((p) => p.map(file).join(',')).join(';') : '',
    profile: JSON.stringify(profile),
    profileId: profile.id,
    state: 'ok',
    key: keyOf(spec, runs),
    length: mesh.length,
  }));
  w.upsertQto(id, QTO, [
    ['Length', 'length', mesh.length],
    ['Volume', 'volume', mesh.volume],
  ]);
  return id;
}

export const addSweep = (raw: Partial<SweepSpec>) => {
  // Cleaned when the operation is made and not when it runs, so an unusable spec is refused before
  // any commit begins.
  const spec = cleanSpec(raw);
  return op((w) => {
    if (spec.mode === 'walls' && !spec.hosts.length) refuse('sweep.err.nohost');
    if (spec.mode === 'path' && spec.points.length < 2) refuse('sweep.err.path');
    if (spec.storey !== null) storeyId(w, spec.storey);
    // A path without a storey goes to the first level, so there must be one.
    if (spec.mode === 'path' && !readLevels(w).length) refuse('model.err.nolevel');
    const runs = sweepRuns(w, spec);
    // Both are checked, since openings can take away all of a run whose host is still there.
    if (runs.lost || !runs.pieces.length) refuse('sweep.err.nohost');
    const key = keyOf(spec, runs);
    // The same shape in the same place would lie unseen inside the first.
    if (readSweeps(w).some((sweep) => sweep.key === key)) refuse('model.err.twice');
    const id = write(w, spec, runs) ?? refuse('sweep.err.nohost');
    return { id, ids: [id], guid: w.guidOf(id) ?? '' };
  });
};

/**
 * Turns a stored sweep back into a spec, with another profile if one is given. Without a profile
 * there is no spec and the answer is null.
 */
const specOf = (w: ModelWriter, { storey, profile, ...sweep }: Sweep, own = profile): SweepSpec | null =>
  own && { ...sweep, profile: own, storey: storey === null ? null : w.guidOf(storey) };

export const changeSweep = (guid: string, changes: Partial<SweepSpec>) =>
  op((w) => {
    const sweep = readSweeps(w).find((each) => each.guid === guid) ?? refuse('sweep.err.none');
    const old = specOf(w, sweep) ?? refuse('sweep.err.few', { name: '' });
    // the room, roof or floor that it belongs to does not change
    const spec = cleanSpec({ ...old, ...changes, host: old.host, storey: old.storey });
    const runs = sweepRuns(w, spec);
    // If the changed sweep has no host or makes no solid, the change is refused; unlike in
    // syncSweeps, it is not marked as lost.
    if (runs.lost || !runs.pieces.length || write(w, spec, runs, sweep.id) === null) refuse('sweep.err.nohost');
    return { id: sweep.id, ids: [sweep.id] };
  });

export const removeSweeps = (guids: readonly string[]) =>
  op((w) => {
    // GlobalIds that belong to no sweep are passed over without a refusal.
    const gone = readSweeps(w).filter((each) => guids.includes(each.guid));
    if (gone.length) w.dropProduct(gone.map(({ id }) => id));
    return { id: null, ids: [] };
  });

/// Brings all sweeps in step with their hosts and profiles, and gives how many changed.
export function syncSweeps(w: ModelWriter): number {
  const sweeps = readSweeps(w);
  if (!sweeps.length) return 0;
  // The project's present version of a profile goes before the sweep's own copy, which is how a
  // changed profile reaches the sweeps made from it.
  const offered = new Map(allProfiles(w).map((profile) => [profile.id, profile]));
  // One context serves all sweeps, so walls and rooms are read once. That holds because the loop
  // writes only to the coverings of sweeps.
  const context: SweepContext = sweepContext(w);
  let changed = 0;
  for (const sweep of sweeps) {
    const spec = specOf(w, sweep, sweep.profile && (offered.get(sweep.profileId) ?? sweep.profile));
    // A sweep whose stored profile can't be read is left as it is, even if the list offers one
    // with its id.
    if (!spec) continue;
    const runs = runsOrNone(w, spec, context);
    if (!runs) {
      // Already marked, so it is neither written again nor counted.
      if (sweep.state === 'lost') continue;
      // Only the state is handed on; the body is not touched, so the sweep keeps its last shape.
      w.upsertPset(sweep.id, SWEEP_PSET, fieldRows(w, FIELDS, { state: 'lost' }));
      changed++;
    } else if (sweep.state === 'lost' || keyOf(spec, runs) !== sweep.key) {
      // A lost sweep is written even when its key is unchanged, as after its host comes back in
      // the same place, because the stored state has to return to ok.
      write(w, spec, runs, sweep.id);
      changed++;
    }
  }
  return changed;
}

/**
 * Gives null for a lost sweep, for one with no pieces left and for one that fails, and syncSweeps
 * treats all three as lost. A refusal is an expected outcome and stays silent; other errors go to
 * the console.
 */
function runsOrNone(w: ModelWriter, spec: SweepSpec, context: SweepContext): SweepRuns | null {
  try {
    const runs = sweepRuns(w, spec, context);
    return runs.lost || !runs.pieces.length ? null : runs;
  } catch (error) {
    // one sweep that can't be found must not stop the edit that it follows
    if (!(error instanceof Refusal)) console.warn('[trims] A trim could not follow.', error);
    return null;
  }
}

// The profiles of the project

export interface MemberUser {
  kind: 'beam' | 'column';
  guid: string;
  profileId: string;
  name: string;
}

/// The beams and columns that have a drawn profile as their section.
export function memberUsers(w: ModelWriter): MemberUser[] {
  // Beams and columns are read only when their set is in use. A member with another shape may
  // still carry a profile id, so the shape is checked too.
  const of = (kind: MemberUser['kind'], pset: string, read: () => readonly { id: number; guid: string; shape: string; profileId: string }[]) =>
    (inUse(w, pset) ? read() : [])
      .filter(({ shape, profileId }) => shape === 'profile' && profileId)
      .map(({ id, guid, profileId }) => ({ kind, guid, profileId, name: w.read.str(w.read.a(id, 'Name')) ?? '' }));
  return [...of('beam', BEAM_PSET, () => readBeams(w)), ...of('column', COLUMN_PSET, () => readColumns(w))];
}

/**
 * Names for the message that a profile is in use: a sweep by its profile, a member by its own name
 * or else its kind, a railing by its kind.
 */
export function usersOf(w: ModelWriter, profileId: string): string[] {
  const sweeps = readSweeps(w).filter((sweep) => sweep.profileId === profileId);
  const members = memberUsers(w).filter((member) => member.profileId === profileId);
  const railings = readRailings(w).filter((railing) => railing.profileId === profileId);
  return [...sweeps.map(({ profile }) => t('sweep.used.sweep', { name: profile?.name || profileId })), ...members.map(({ kind, name }) => name || t(`sweep.used.${kind}`)), ...railings.map(({ kind }) => t(`res.rail.${kind}`))];
}

/// Saves the project's own list of profiles. What was built from a changed one follows it.
export const saveProfilesOp = (profiles: readonly SweepProfile[]) =>
  op((w) => {
    // All profiles are checked before the list is written.
    for (const profile of profiles) {
      const [problem] = validateProfile(profile).errors;
      if (problem) refuse(`sweep.err.${problem}`, { name: profile.name });
    }
    const [project] = w.index.ofType('IFCPROJECT');
    if (project === undefined) refuse('sweep.err.noproject');
    const before = allProfiles(w);
    writeProfiles(w, profiles);
    // Compared after writing, because allProfiles decides what is on offer, and only ids that
    // disappeared are looked into. With the list emptied, 'mine' is gone, the sweep made from it
    // is found, and the operation is refused.
    const offered = new Set(allProfiles(w).map(({ id }) => id));
    const users = before.filter(({ id }) => !offered.has(id)).flatMap(({ id }) => usersOf(w, id));
    if (users.length) refuse('sweep.err.usedby', { names: users.join(', ') });
    // Each kind of element built from a profile has its own sync here. A new kind needs one too,
    // and a place in usersOf, or its profile could be removed while in use.
    syncSweeps(w);
    syncColumns(w);
    syncBeams(w);
    syncBeamCuts(w);
    syncRailings(w);
    return { id: project, ids: [project] };
  });

// Members with a drawn section find it in the same list
drawnProfiles.find = (w, id) => {
  // Set when this module loads, so drawn sections are found through here only once it has been
  // imported.
  const profile = allProfiles(w).find((each) => each.id === id);
  if (!profile?.loops.length) return null;
  // The first loop is the outline and the others are holes. The key is made from the loops alone,
  // so a new name or insert point doesn't change it.
  const [poly, ...holes] = profile.loops.map((loop) => flattenLoop(loop));
  return { poly, holes, key: shapeKey(profile.loops.map((loop) => loop.map(({ x, y, bulge = 0 }) => [x, y, bulge * 1000]))) };
};

/**
 * One row of the schedule. The lost sweeps are also in count and length, since they keep their
 * last shape.
 */
export interface SweepRow {
  profile: string;
  material: string;
  length: number; // mm
  count: number;
  ids: number[];
  lost: number;
}

/// The schedule of sweeps: one row for each profile and material.
export function sweepRows(w: ModelWriter): SweepRow[] {
  const rows = new Map<string, SweepRow>();
  for (const { id, profile, profileId, material, length: long, state } of readSweeps(w)) {
    const name = profile?.name || profileId;
    // Made as JSON so that a separator inside a name can't make two different pairs look alike.
    const key = JSON.stringify([name, material]);
    const row = rows.get(key) ?? { profile: name, material, length: 0, count: 0, ids: [], lost: 0 };
    rows.set(key, { ...row, length: row.length + long, count: row.count + 1, ids: [...row.ids, id], lost: row.lost + Number(state === 'lost') });
  }
  // Numbers in names are compared by value, so "Profile 2" comes before "Profile 10". The material
  // decides between rows of the same profile.
  const order = new Intl.Collator(undefined, { numeric: true }).compare;
  return [...rows.values()].sort((a, b) => order(a.profile, b.profile) || order(a.material, b.material));
}
