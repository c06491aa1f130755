/// What a group's members are made of, as records that can be compared between instances: only what the person sets,
/// not what follows from the surroundings.

import { boxOf, distance, type Box, type Point } from '../../../base/plane';
import { readCeilings } from '../../floors/ceilings/ceilings';
import { readDrawnFloors } from '../../floors/drawn-floors';
import { readLoopFloors } from '../../floors/loop-floors';
import { alike, type Content } from '../../spaces/group-content';
import { readRooms } from '../../spaces/spaces';
import { readBeams } from '../../structure/beams';
import { readColumns } from '../../structure/columns';
import { readWalls } from '../../walls/wall-model';
import { turnOf } from '../../write/placer';
import type { ModelWriter } from '../../write/writer';
import { hostedIn, standOf, type Hosted } from '../transform/hosted';

/**
 * Only `content` is meant for comparing. The id, the GlobalId and the storey stay outside it,
 * since they differ between instances that are otherwise alike.
 */
export interface Member {
  id: number;
  guid: string;
  kind: string;
  storey: number | null;
  content: Content;
}

/**
 * The box encloses the points found in the contents, so a wall counts by its ends and not by its
 * thickness. It is null when no member has a point, as in a group of rooms alone.
 */
export interface Members {
  members: Member[];
  box: Box | null; // in plan
}

/**
 * A name that the record lacks gives undefined instead of an error, and the cast hides it from the
 * type check, so a misspelt name would drop out of the comparison unnoticed.
 */
const pick = (record: object, ...names: string[]): Content => Object.fromEntries(names.map((name) => [name, (record as Content)[name]]));

/**
 * One list for everything that can stand in a wall; what a kind doesn't have stays undefined.
 */
const SIZES = ['offset', 'width', 'height', 'sill', 'depth', 'typeKey', 'face', 'hand', 'style', 'detail', 'family', 'values', 'instance', 'sizeName', 'shade', 'project', 'head', 'reveal'];
const SECTION = ['shape', 'width', 'depth', 'section', 'profileId', 'material', 'topLevel', 'topOffset', 'height'];

const inWall = ({ kind, record }: Hosted): Content => ({ kind, ...pick(record, ...SIZES) });

/**
 * Reads the model kind by kind and keeps what is asked for. The result follows the order of `ids`,
 * not that of the readers, and ids that are no longer in the file drop out.
 */
export function describeMembers(w: ModelWriter, ids: readonly number[]): Members {
  const wanted = new Set(ids);
  const found = new Map<number, Member>();
  // `content` is spread after `kind` and may replace it: an opening is a member of kind 'opening',
  // while its content names what really stands in the wall.
  const add = <T extends { id: number; guid: string; storey: number | null }>(kind: string, list: readonly T[], content: (one: T) => Content) => {
    for (const one of list) if (wanted.has(one.id)) found.set(one.id, { id: one.id, guid: one.guid, kind, storey: one.storey, content: { kind, ...content(one) } });
  };
  const all = readWalls(w);
  // What stands in a wall is part of the wall's content, so a wider door shows as a change of the
  // wall, without the door being a member.
  add('wall', all, (wall) => ({
    ...pick(wall, 'a', 'b', 'bulge', 'typeKey', 'extSide', 'justification', 'baseOffset', 'topLevel', 'topOffset', 'fixedHeight', 'ts', 'te', 'fix', 'shape', 'half'),
    openings: [...hostedIn(w, [wall]).values()].map(inWall),
  }));
  // doors and windows of walls outside the group
  const { voidHost, filledBy } = w.hostIndex();
  // Goes from a door to its opening and on to the wall. If door 7 fills opening 5 in wall 3,
  // filledBy gives 5 and voidHost gives 3. Walls that are members themselves are left out, as
  // their openings are described with them.
  const hosts = new Set([...wanted].flatMap((id) => voidHost.get(filledBy.get(id) ?? id) ?? []).filter((id) => !wanted.has(id)));
  for (const wall of all.filter(({ id }) => hosts.has(id))) {
    const inside = [...hostedIn(w, [wall]).values()];
    // The record is looked up again by identity to get its kind back, so both lists must come from
    // the same call of hostedIn. `at` is added because the wall that gives the offset its meaning
    // is not in the group.
    add('opening', inside.map(({ record }) => record), (record) => ({ at: standOf(wall, record).at, ...inWall(inside.find((each) => each.record === record)!) }));
  }
  add('column', readColumns(w), (column) => pick(column, 'at', 'angle', 'baseOffset', ...SECTION));
  add('beam', readBeams(w), (beam) => pick(beam, 'a', 'b', 'bulge', ...SECTION));
  add('floor', readDrawnFloors(w), (floor) => pick(floor, 'points', 'kind', 'use', 'thickness', 'offset', 'typeKey', 'frame'));
  add('roomfloor', readLoopFloors(w), (floor) => ({ at: floor.seed, ...pick(floor, 'mode', 'thickness', 'offset', 'typeKey', 'frame') }));
  add('ceiling', readCeilings(w), (ceiling) => ({ at: ceiling.seed, ...pick(ceiling, 'mode', 'points', 'height', 'thickness', 'typeKey') }));
  add('room', readRooms(w), (room) => pick(room, 'name')); // its walls say where it is
  // Takes what no reader above has found, such as a door that was picked together with its own
  // wall.
  for (const id of ids) if (!found.has(id) && w.file.has(id)) found.set(id, placed(w, id));

  const members = ids.flatMap((id) => found.get(id) ?? []);
  const points = members.flatMap(({ content }) => pointsOf(content));
  return { members, box: points.length ? boxOf(points) : null };
}

/// Any other element counts by its place, its type and its name.
function placed(w: ModelWriter, id: number): Member {
  const storey = w.storeyOfId(id);
  // The place is taken relative to the storey, so that the height of the storey doesn't enter the
  // comparison. Without a storey or a placement the matrix is null, and the content has no place
  // at all.
  const [own, ground] = [w.read.r(id, 'ObjectPlacement'), storey === null ? undefined : w.read.r(storey, 'ObjectPlacement')];
  const m = own === undefined || ground === undefined ? null : w.relMatrix(ground, own);
  const type = w.typeOf(id);
  const kind = w.file.type(id) ?? '';
  const at = m && { at: [m[12], m[13]], z: m[14], angle: turnOf(m) };
  return { id, guid: w.guidOf(id) ?? '', kind, storey, content: { kind, ...at, type: type === null ? '' : w.guidOf(type), name: w.read.str(w.read.a(id, 'Name')) ?? '' } };
}

const isPoint = (value: unknown): value is Point => Array.isArray(value) && value.length === 2 && value.every((each) => typeof each === 'number');

/**
 * Gives the points in a fixed order, which onlyTurned relies on when it compares two lists place
 * by place. Openings nested in a wall add none.
 */
export function pointsOf({ a, b, at, points }: Content): Point[] {
  return [a, b, at, ...(Array.isArray(points) ? points : [])].filter(isPoint);
}

/// What a turn or a mirror changes of a member.
const TURNED = new Set(['a', 'b', 'at', 'points', 'angle', 'bulge', 'extSide', 'justification', 'face', 'hand', 'fix']);
/**
 * Goes into the openings too, since a mirror changes their face and hand just as it does the
 * wall's.
 */
const plain = (content: Content): Content =>
  Object.fromEntries(Object.entries(content).flatMap(([name, value]) => (TURNED.has(name) ? [] : [[name, name === 'openings' && Array.isArray(value) ? value.map(plain) : value]])));

/// Whether an instance was turned or mirrored as a whole: its members are as they were, and as far from each other.
export function onlyTurned(before: readonly Content[], after: readonly Content[], tolerance: number): boolean {
  if (before.length !== after.length) return false;
  const [old, now] = [before, after].map((list) => list.flatMap(pointsOf));
  // Fewer than two points have no distance to compare. Points that are still where they were mean
  // that something else changed, which is an edit and not a turn.
  if (old.length !== now.length || old.length < 2 || alike(old, now, tolerance)) return false;
  // Distances don't change in a turn or a mirror. The points (0, 0), (4000, 0), (4000, 3000) give
  // 0, 4000, 5000 from the first and 5000, 3000, 0 from the last, and after a quarter turn the
  // same numbers.
  const apart = (points: readonly Point[]) => points.map((p) => distance(p, points[0]));
  const ends = (points: readonly Point[]) => points.map((p) => distance(p, points[points.length - 1]));
  return before.every((content, i) => alike(plain(content), plain(after[i]), tolerance)) && alike(apart(old), apart(now), tolerance) && alike(ends(old), ends(now), tolerance);
}
