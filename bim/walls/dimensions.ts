/// Wall reference dimensions: they measure between two points that are tied to walls (a line of the wall and a
/// station along it), so they follow when walls move. Each is an annotation on its storey.

import { cross, distance, dot, sub, unit, type Point } from '../../base/plane';
import { BULGE_MAX } from '../../base/arcs';
import { addElement } from '../write/elements';
import { ownSet } from '../write/own-sets';
import { worded } from '../model/project/material';
import { op, type Operation, type OpResult } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { locationOffset } from './location-line';
import type { Piece } from './pieces';
import { facesAt } from './taper';
import type { LocationLine, Wall } from './wall';
import { wallGeom } from './wall-geometry';
import { wallType } from './wall-types';

/**
 * Serves both as the name of the property set and as the annotation's ObjectType, so a dimension
 * that has lost its set is still recognised and reported as corrupt.
 */
export const DIMENSION_PSET = 'Orvane_WallDimension';
export const WALL_REFERENCES: readonly LocationLine[] = ['center', 'left', 'right', 'exterior', 'interior', 'coreCenter', 'coreExterior', 'coreInterior'];
const VERSION = 1;
const SAME = 0.001; // mm

export interface WallReference {
  wall: string; // GlobalId
  reference: LocationLine;
  /**
   * A share of the wall's length, not millimetres: 0.25 stands at 1000 on a wall of 4000 and at
   * 1500 once the wall is 6000 long.
   */
  station: number; // 0 to 1
}

export interface DimensionRecord {
  guid: string;
  refs: [WallReference, WallReference];
  axis: 'x' | 'y' | 'aligned';
  offset: number; // of the dimension line, to the left of the measured one
  view: string;
  level: string; // GlobalId of the storey
  units?: unknown;
  kind?: string;
  side?: string;
  version?: number;
}

export interface ReadDimension extends DimensionRecord {
  id: number;
  storey: number | null;
  geometry: string;
  raw: string;
  /**
   * Can't hold a text here, so a test of `issue === undefined` tells the compiler which of the two
   * read types it has.
   */
  issue?: undefined;
}
export interface BadDimension {
  id: number;
  guid: string;
  storey: number | null;
  view: string | null;
  issue: string;
}

/**
 * `a` and `b` are the ends of the measured line, `witnesses` the two points on the walls. They
 * differ at `b` when only x or y is measured.
 */
export interface Resolution {
  status: string; // "ok", or why it can't be measured
  a?: Point;
  b?: Point;
  witnesses?: [Point, Point];
  value?: number;
  off?: number;
}

/// The plan point that a reference stands for, or null.
export function referencePoint({ wall: guid, reference, station }: WallReference, walls: readonly Wall[], storey?: number | null): Point | null {
  // Every match is gathered, not just the first: a GlobalId that two walls share gives no point,
  // since either could be meant.
  const found = walls.filter((wall) => wall.guid === guid);
  const [wall] = found;
  if (!WALL_REFERENCES.includes(reference) || !(station >= 0 && station <= 1) || found.length !== 1) return null;
  if (wall.referenceIssue || (storey !== undefined && storey !== null && wall.storey !== storey)) return null;
  const finite = [...wall.a, ...wall.b, wall.t, wall.bulge].every(Number.isFinite);
  if (!finite || Math.abs(wall.bulge) > BULGE_MAX || !(wall.t > 0) || distance(wall.a, wall.b) < SAME) return null;
  const g = wallGeom(wall);
  // With a radius of at most half the thickness, 100 for a wall of 200, the inner face would
  // shrink to the centre or pass it.
  if (g.arc && g.arc.R <= wall.t / 2) return null;
  const off = offsetOf(wall, reference, station * g.L);
  return off === null ? null : g.at(station * g.L, off);
}

/// The offset of a reference line, which follows the slanted face of a tapered wall.
function offsetOf(wall: Wall, reference: LocationLine, s: number): number | null {
  const { yl, yr } = facesAt(wall, s);
  const outer = wall.extSide === 'right' ? yr : yl;
  if (reference === 'left') return yl;
  if (reference === 'right') return yr;
  if (reference === 'exterior') return outer;
  // The sum less the outer face leaves the other one. With yl 100, yr -100 and the exterior on the
  // right, outer is -100 and the interior comes to 100.
  if (reference === 'interior') return yl + yr - outer;
  return locationOffset(reference, wall.t, wall.extSide, wall.assembly ?? wallType(wall.typeKey));
}

/// Two picked references brought square to each other where they lie on parallel walls.
export function squareDimension(
  refs: [WallReference, WallReference],
  axis: DimensionRecord['axis'],
  walls: readonly Wall[],
): Pick<DimensionRecord, 'refs' | 'axis'> {
  const [v, w] = refs.map(({ wall }) => walls.find(({ guid }) => guid === wall));
  const same = { refs, axis };
  // One wall measured against itself, a curved wall or one that isn't found has no common
  // direction to square to, so the picks stay as they are.
  if (!v || !w || v === w || v.bulge || w.bulge) return same;
  const [u, d] = [unit(sub(v.b, v.a)), unit(sub(w.b, w.a))];
  // The cross product of two unit vectors is the sine of their angle, so walls up to about 1.1
  // degrees apart still count as parallel.
  if (!u || !d || Math.abs(cross(u, d)) > 0.02) return same;
  // Walls that run along x lie apart in y. Measuring x would give a distance along them, so the
  // axis is swapped; the next line does the reverse.
  if (axis === 'x' && Math.abs(u[1]) < 0.05) return { refs, axis: 'y' };
  if (axis === 'y' && Math.abs(u[0]) < 0.05) return { refs, axis: 'x' };
  const from = axis === 'aligned' ? referencePoint(refs[0], walls) : null;
  if (!from) return same;
  // Drops the first point square onto the second wall. From [1000, 0] to a wall from [0, 3000] to
  // [4000, 3000] the station is 1000 / 4000 = 0.25. Beyond the wall's ends the picked station is
  // kept.
  const station = dot(sub(from, w.a), d) / distance(w.a, w.b);
  return station >= 0 && station <= 1 ? { refs: [refs[0], { ...refs[1], station }], axis } : same;
}

/// Fails, with the text that is shown for it, when a record can't be measured.
export function validateReferences({ refs, axis, offset }: Pick<DimensionRecord, 'refs' | 'axis' | 'offset'>): void {
  if (!['x', 'y', 'aligned'].includes(axis) || !Number.isFinite(offset) || Math.abs(offset) > 1e7) worded('wall.err.invalid_dimension_settings');
  // The record may come straight from parsed JSON, so its shape is tested too: null entries fail
  // here without an error of their own, and a NaN station fails both comparisons.
  const good = Array.isArray(refs) && refs.length === 2 && refs.every((ref) => ref?.wall && typeof ref.wall === 'string' && WALL_REFERENCES.includes(ref.reference) && ref.station >= 0 && ref.station <= 1);
  if (!good) worded('wall.err.pick_two_valid_wall_references');
}

export function resolveDimension<D extends DimensionRecord | BadDimension>(record: D & { storey?: number | null }, walls: readonly Wall[]): D & Resolution {
  // Results of an earlier resolution are taken off first. Otherwise a dimension that can no longer
  // be measured would keep its old points and value beside the new status.
  const { a: _a, b: _b, witnesses: _w, value: _v, off: _o, ...rest } = record as D & Resolution;
  const answer = (status: string, more: Partial<Resolution> = {}) => ({ ...rest, status, ...more }) as unknown as D & Resolution;
  if ('issue' in record && record.issue) return answer(record.issue);
  const dimension = record as DimensionRecord & { storey?: number | null };
  try {
    if ((dimension.version ?? VERSION) !== VERSION) return answer('invalid');
    validateReferences(dimension);
  } catch {
    return answer('invalid');
  }
  if (dimension.storey === null || dimension.storey === undefined) return answer('missing');
  // A wall's own issue is reported before the points are sought, because referencePoint answers
  // such a wall with a bare null, which would show as missing.
  for (const { wall } of dimension.refs) {
    const issue = walls.find(({ guid }) => guid === wall)?.referenceIssue;
    if (issue) return answer(issue);
  }
  const [p, q] = dimension.refs.map((ref) => referencePoint(ref, walls, dimension.storey));
  if (!p || !q) return answer('missing');
  // From p [0, 0] to q [3000, 400], x gives b [3000, 0] and 3000, y gives b [0, 400] and 400, and
  // aligned keeps q and gives about 3026.5.
  const b: Point = dimension.axis === 'x' ? [q[0], p[1]] : dimension.axis === 'y' ? [p[0], q[1]] : q;
  const value = distance(p, b);
  if (!Number.isFinite(value)) return answer('invalid');
  return value < SAME ? answer('coincident') : answer('ok', { a: p, b, witnesses: [p, q], value, off: dimension.offset });
}

// In the model

export function readWallDimensions(w: ModelWriter): (ReadDimension | BadDimension)[] {
  const found = w.index.ofType('IFCANNOTATION').flatMap((id): (ReadDimension | BadDimension)[] => {
    const guid = w.guidOf(id) ?? '';
    const set = ownSet(w, id, DIMENSION_PSET);
    const own = w.read.str(w.read.a(id, 'ObjectType')) === DIMENSION_PSET;
    if (!set && !own) return [];
    const storey = w.storeyOf().get(id) ?? null;
    // Only the ObjectType marks it as a dimension here. It is returned with an issue instead of
    // being left out, so that it can still be listed and removed.
    if (!set) return [{ id, guid, storey, view: null, issue: 'corrupt' }];
    const raw = set.text('Spec');
    const record = parseRecord(raw);
    try {
      // parseRecord only casts what it read, so references, axis and offset are checked here. A
      // text that gave no record skips this and becomes invalid below.
      if (record) validateReferences(record);
    } catch {
      return [{ id, guid, storey, view: typeof record?.view === 'string' ? record.view : null, issue: 'invalid' }];
    }
    // The id, GlobalId and storey come after the spread, so what the model says wins over fields
    // of the same name in the stored text.
    return [record ? { ...record, id, guid, storey, geometry: set.text('Geometry'), raw } : { id, guid, storey, view: null, issue: 'invalid' }];
  });
  // Annotations are saved and removed by GlobalId, so each one that shares its GlobalId becomes
  // ambiguous, the first included. Those without one all count under the empty text.
  const count = new Map<string, number>();
  for (const { guid } of found) count.set(guid, (count.get(guid) ?? 0) + 1);
  return found.map((each) => (count.get(each.guid)! > 1 ? { id: each.id, guid: each.guid, storey: each.storey, view: each.view, issue: 'ambiguous' } : each));
}

function parseRecord(text: string): DimensionRecord | null {
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as DimensionRecord) : null;
  } catch {
    return null;
  }
}

/// Writes a dimension: a new one when it has no GlobalId.
export function saveWallDimensionIn(w: ModelWriter, record: DimensionRecord): { id: number; guid: string } {
  // Comes before anything is written, so a bad record leaves no annotation without a spec behind.
  validateReferences(record);
  const { guid, refs, axis, offset, view, level, units, kind, side } = record;
  const known = guid ? w.byGuid(guid) : null;
  const storey = w.byGuid(level);
  // The storey is needed only to make a new annotation; one that exists is updated even when its
  // level isn't found.
  if (known === null && storey === null) return worded('model.err.nolevel');
  const made = known === null ? addElement(w, { className: 'IFCANNOTATION', storey: storey!, objectType: DIMENSION_PSET, ...(guid && { guid }) }) : { id: known, guid };
  // Picks the stored fields by name, so callers may pass a read dimension with its id, geometry
  // and raw text. Fields that are undefined drop out of the JSON.
  const spec = { version: VERSION, refs, axis, offset, view, level, units, kind, side };
  w.upsertPset(made.id, DIMENSION_PSET, [['Spec', 'IFCTEXT', JSON.stringify(spec)]]);
  return made;
}

type Made = Operation<OpResult & { made: Map<string, number> }>;
export const saveWallDimension = (record: DimensionRecord): Made => saveWallDimensions([record]);

export function saveWallDimensions(records: readonly DimensionRecord[]): Made {
  // Copies hold the fields as they were at the call, though the operation runs later. They are
  // shallow: the `refs` arrays are still the caller's.
  const given = records.map((record) => ({ ...record }));
  return op((w) => {
    const ids = given.map((record) => saveWallDimensionIn(w, record).id);
    return { id: ids[0] ?? null, ids };
  });
}

export function removeWallDimensions(guids: readonly string[]): Operation {
  return op((w) => {
    // Works on the read list, so broken dimensions can be removed as well. GlobalIds that belong
    // to no dimension are passed over.
    const gone = readWallDimensions(w).filter(({ guid }) => guids.includes(guid));
    if (gone.length) w.dropProduct(gone.map(({ id }) => id));
    return { id: null, ids: [] };
  });
}

/// Gives a reference to a wall its place on the wall's pieces.
export type Retie = (ref: WallReference) => WallReference;
/// Others that hold on to walls: they are told when one was cut or joined.
export const wallHolders: ((w: ModelWriter, wall: string, retie: Retie) => void)[] = [];

/// Ties the dimensions of a wall to its pieces, after it was cut.
export function moveDims(w: ModelWriter, wall: Pick<Wall, 'guid' | 'len'>, pieces: readonly Piece[]): void {
  const retie: Retie = (ref) => {
    if (ref.wall !== wall.guid) return ref;
    // `wall.len` must be the length before the cut, since the stations still count along the whole
    // wall.
    const s = ref.station * wall.len;
    const away = ({ s0, s1 }: Piece) => Math.max(0, s0 - s, s - s1);
    // The first piece within half a millimetre is taken, otherwise the nearest, as for a point in
    // the gap between two. There must be at least one piece.
    const piece = pieces.find((each) => away(each) <= 0.5) ?? pieces.reduce((best, each) => (away(each) < away(best) ? each : best));
    // With pieces 0 to 2990 and 3010 to 6000, station 0.75 of 6000 is 4500 and becomes 1490 /
    // 2990, about 0.498, on the second. A point at 3002 would come out below 0, which saving
    // refuses, so it is held at 0.
    return { ...ref, wall: piece.guid, station: Math.min(1, Math.max(0, (s - piece.s0) / (piece.s1 - piece.s0))) };
  };
  for (const dimension of readWallDimensions(w)) {
    if (dimension.issue !== undefined || !dimension.refs.some((ref) => ref.wall === wall.guid)) continue;
    saveWallDimensionIn(w, { ...dimension, refs: dimension.refs.map(retie) as [WallReference, WallReference] });
  }
  // Told even when no dimension hangs on the wall, and after the dimensions are saved.
  for (const follow of wallHolders) follow(w, wall.guid, retie);
}
