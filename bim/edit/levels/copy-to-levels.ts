/// Copying walls, doors and windows, columns, beams, floors and ceilings onto other levels as one undo step. What
/// stands there already stays and takes the doors and windows of its twin.

import { loopAt } from '../../../base/loops';
import { distance, type Point } from '../../../base/plane';
import { Refusal, refuse } from '../../../base/refusal';
import { ceilingLoop, readCeilings } from '../../floors/ceilings/ceilings';
import { storeyId } from '../../write/elements';
import { readDrawnFloors } from '../../floors/drawn-floors';
import { readLoopFloors } from '../../floors/loop-floors';
import { readLevels } from '../../model/levels';
import { storeyLoops } from '../../walls/loops/storey-loops';
import { readBeams } from '../../structure/beams';
import { readColumns } from '../../structure/columns';
import type { Wall } from '../../walls/wall';
import { wallGeom } from '../../walls/wall-geometry';
import { readWalls } from '../../walls/wall-model';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { takeCopy } from '../transform/copies';
import { hostedIn, placeIn, setInWall, standOf, wallAt, type Hosted } from '../transform/hosted';
import type { Motion } from '../../model/moving/motions';
import { inPlace, putOnStorey } from '../transform/put-on-storey';

/**
 * Niches are counted in the result but cannot be asked for in a `CopySpec`: they come along with
 * their wall.
 */
export const KINDS = ['walls', 'openings', 'niches', 'columns', 'beams', 'floors', 'ceilings'] as const;
export type CopyKind = (typeof KINDS)[number];

/// GlobalIds of what is copied.
export type CopySpec = Record<Exclude<CopyKind, 'niches'>, string[]>;

/**
 * A kind is present only when at least one element of it was copied.
 */
export type LevelCounts = { name: string } & Partial<Record<CopyKind, number>>;

export interface Skipped {
  level: string; // its name
  kind: string;
  typeKey: string;
  width: number;
  height: number;
  why: 'tall' | 'fit';
}

const TALL = 'model.err.tootall';
/// Why an opening finds no place in a wall.
const FITS = new Set([TALL, 'model.err.nofit', 'wshape.err.nofit', 'clip.err.nowall']);
/**
 * How far two points may lie apart and still count as the same place.
 */
const SAME = 1; // mm

/**
 * Works through the levels one after the other on the same writer, reading the model again for
 * each, so that a later level sees what was put on an earlier one. `kept` adds up over the levels:
 * a wall that already stands on two of them counts twice.
 */
export const copyToLevels = (spec: CopySpec, levels: readonly string[]) =>
  op((w) => {
    const perLevel: LevelCounts[] = [];
    const skipped: Skipped[] = [];
    const made: number[] = [];
    let kept = 0;
    for (const guid of levels) {
      const to = storeyId(w, guid);
      // An unknown level refuses the whole operation, not only this level.
      const { name } = readLevels(w).find(({ id }) => id === to) ?? refuse('model.err.nolevel');
      const counts: LevelCounts = { name };
      perLevel.push(counts);
      // Only the refusals in `FITS` become an entry in the report. Anything else is thrown on and
      // ends the operation, so that an unexpected error is not passed off as a door without room.
      const leaveOut = ({ kind, record }: Hosted, error: unknown) => {
        if (!(error instanceof Refusal) || !FITS.has(error.key)) throw error;
        skipped.push({ level: name, kind: kind === 'fill' ? record.kind : kind, typeKey: kind === 'fill' ? record.typeKey : '', width: record.width, height: record.height, why: error.key === TALL ? 'tall' : 'fit' });
      };

      // Doubled GlobalIds count once, unknown ones drop out, and what already stands on the target
      // level is not copied onto itself.
      const wanted = [...new Set(Object.values(spec).flat())].flatMap((each) => w.productByGuid(each) ?? []).filter((id) => w.storeyOfId(id) !== to);
      const there = standing(w, to);
      const stays = new Set(wanted.filter((id) => there(id)));
      kept += stays.size;
      // doors and windows go with their wall; those of a wall that stays go into it
      const { filledBy, voidHost, voids, fills } = w.hostIndex();
      // Leads from a door or window through its opening to the wall. An opening or niche given
      // directly is looked up as it is; what stands in no wall gives undefined.
      const hostOf = (id: number) => voidHost.get(filledBy.get(id) ?? id);
      // Leaves out an element with a twin, a repeated id, and an opening whose wall is itself
      // about to be copied, as that wall brings it along. If a wall and its door are both picked,
      // the door is therefore listed only when the wall stays; otherwise it would be copied twice.
      const ids = [...wanted, ...[...stays].flatMap((id) => (voids.get(id) ?? []).map((opening) => fills.get(opening)?.[0] ?? opening))].filter(
        (id, at, all) => !stays.has(id) && all.indexOf(id) === at && (hostOf(id) === undefined || !wanted.includes(hostOf(id)!) || stays.has(hostOf(id)!)),
      );
      // Asked before anything is put on the level, so the copies of this round do not count as
      // being in the way.
      const full = occupied(w, to);
      const free = ids.filter((id) => !full(id));
      kept += ids.length - free.length;
      if (!free.length) continue;

      const copies = putOnStorey(w, takeCopy(w, free), { to, leaveOut: ({ hosted }, why) => leaveOut(hosted!, why) });
      const own = new Set(copies.values());
      // Read after the copies are in, or the new walls would be missing.
      const walls = readWalls(w, to);
      // Goes only through walls made in this round, since what they brought along has not been
      // checked against their new height.
      for (const [opening, hosted] of hostedIn(w, walls.filter(({ id }) => own.has(id)))) {
        const wall = walls.find(({ id }) => id === hosted.record.wall)!;
        try {
          fitAgain(w, hosted, wall);
        } catch (error) {
          leaveOut(hosted, error);
          // The opening goes together with what fills it, so that no empty hole stays in the wall.
          w.dropProduct(hosted.kind === 'fill' ? [hosted.record.id, opening] : [opening]);
        }
      }
      // Lists the copies of what was asked for, in that order. Doors that came with a wall show up
      // in the counts but not here.
      for (const id of free) if (copies.has(id)) made.push(copies.get(id)!);
      // Ids that were dropped above are no longer in the file and must not be counted.
      count(w, new Set([...own].filter((id) => w.file.has(id))), counts);
    }
    return { id: made[0] ?? null, ids: made, perLevel, skipped, kept };
  });

/// An opening that came along with its wall may be too high for the one that it is in now.
function fitAgain(w: ModelWriter, hosted: Hosted, wall: Wall): void {
  // A foreign niche stays as it was copied.
  if (hosted.kind === 'niche' && hosted.record.foreign) return;
  // Puts the opening at the offset it already has. The point of it is the refusal when the wall
  // has no room, which the caller catches.
  setInWall(w, hosted, { wall, offset: hosted.record.offset, turned: false, across: false });
}

function count(w: ModelWriter, ids: ReadonlySet<number>, counts: LevelCounts): void {
  const walls = readWalls(w).filter(({ id }) => ids.has(id));
  // Zero writes nothing, which keeps empty kinds out of the counts.
  const add = (kind: CopyKind, n = 1) => n && (counts[kind] = (counts[kind] ?? 0) + n);
  add('walls', walls.length);
  const { voidHost } = w.hostIndex();
  // The walls that hold new openings, whether those walls are new themselves or stood there
  // before. Looking only at new walls would miss a door that went into a standing one.
  const hosts = new Set([...ids].flatMap((id) => voidHost.get(id) ?? []));
  for (const [opening, { kind }] of hostedIn(w, readWalls(w).filter(({ id }) => hosts.has(id)))) if (ids.has(opening)) add(kind === 'niche' ? 'niches' : 'openings');
  for (const [kind, className] of [['columns', 'IFCCOLUMN'], ['beams', 'IFCBEAM'], ['floors', 'IFCSLAB'], ['ceilings', 'IFCCOVERING']] as const) {
    add(kind, [...ids].filter((id) => w.file.type(id)?.startsWith(className)).length);
  }
}

/// Tells whether an element has its twin on a storey.
function standing(w: ModelWriter, to: number): (id: number) => boolean {
  // One motion for each source storey, worked out when first needed.
  const ways = new Map<number, Motion['pt']>();
  // Takes a point from the plan of its own storey to that of the target, as the two plans may lie
  // differently. Without a storey the point is used as it is.
  const onto = (storey: number | null, p: Point): Point => {
    if (storey === null) return p;
    if (!ways.has(storey)) ways.set(storey, inPlace(w, storey, to).pt);
    return ways.get(storey)!(p);
  };
  const near = (p: Point, q: Point) => distance(p, q) <= SAME;
  // The direction does not matter: a line from 0 to 6000 is the same as one from 6000 to 0.
  const line = (storey: number | null, { a, b }: { a: Point; b: Point }, other: { a: Point; b: Point }) => {
    const [p, q] = [onto(storey, a), onto(storey, b)];
    return (near(p, other.a) && near(q, other.b)) || (near(p, other.b) && near(q, other.a));
  };
  // Gives the ids of elements on other storeys that match at least one on the target. With nothing
  // of the kind there the comparison is spared.
  const twin = <T extends { id: number; storey: number | null }>(all: readonly T[], same: (one: T, other: T) => boolean) => {
    const here = all.filter(({ storey }) => storey === to);
    return new Set(here.length ? all.filter((one) => one.storey !== to && here.some((other) => same(one, other))).map(({ id }) => id) : []);
  };
  const floors = readLoopFloors(w);
  const ceilings = readCeilings(w);
  // Room loops are only worked out when the target has a floor or ceiling that could be a twin.
  // Otherwise `room` gives undefined and nothing matches.
  const laid = floors.some(({ storey }) => storey === to) || ceilings.some(({ storey }) => storey === to) ? storeyLoops(w, to) : null;
  const room = (storey: number | null, seed: Point) => (laid ? loopAt(laid.rooms, onto(storey, seed)) : undefined);
  // Walls must also agree at their middle. Drawn floors need equally many corners, each near some
  // corner of the other, so the corner they start from is of no account. Floors and ceilings that
  // follow a room are twins when both belong to the same loop.
  const found = [
    twin(readWalls(w), (one, other) => line(one.storey, one, other) && middle(one, other, onto)),
    twin(readColumns(w), (one, other) => near(onto(one.storey, one.at), other.at)),
    twin(readBeams(w), (one, other) => line(one.storey, one, other)),
    twin(readDrawnFloors(w), (one, other) => one.points.length === other.points.length && one.points.every((p) => other.points.some((q) => near(onto(one.storey, p), q)))),
    twin(floors, (one, other) => !!room(one.storey, one.seed) && room(one.storey, one.seed) === loopAt(laid!.rooms, other.seed)),
    twin(ceilings, (one, other) => !!room(one.storey, one.seed) && room(one.storey, one.seed) === ceilingLoop(other, laid!)),
  ];
  return (id) => found.some((set) => set.has(id));
}

/**
 * Two walls can share their ends and still run differently between them; the point at half length
 * tells them apart.
 */
const middle = (one: Wall, other: Wall, onto: (storey: number, p: Point) => Point) =>
  distance(onto(one.storey, wallGeom(one).at(one.len / 2)), wallGeom(other).at(other.len / 2)) <= SAME;

/// Tells whether another opening is where one would go.
function occupied(w: ModelWriter, to: number): (id: number) => boolean {
  const { filledBy, voidHost } = w.hostIndex();
  const all = readWalls(w);
  const here = all.filter(({ storey }) => storey === to);
  // The openings of each wall on the target, gathered once when the check is set up.
  const standing = new Map(here.map((wall) => [wall.id, [...hostedIn(w, [wall]).values()].map(({ record }) => record)]));
  return (id) => {
    const opening = filledBy.get(id) ?? id;
    const from = all.find((wall) => wall.id === voidHost.get(opening));
    const record = from && hostedIn(w, [from]).get(opening)?.record;
    // What stands in no wall is never in the way of an opening.
    if (!from || !record) return false;
    const stand = standOf(from, record);
    const at = inPlace(w, from.storey, to).pt(stand.at);
    const wall = wallAt(here, at);
    // No wall there, or one that is too short, is not "occupied": the element goes on to be
    // copied, and the attempt decides whether it is left out.
    if (!wall || wall.len < record.width) return false;
    const { offset } = placeIn(wall, { at, u: stand.u }, record.width);
    // Tells whether two stretches overlap by more than `SAME`. Openings at 500 to 1400 and at 1400
    // to 2300 only touch: 1400 is not below 1399, so they do not meet.
    const meets = (low: number, size: number, other: number, otherSize: number) => other < low + size - SAME && other + otherSize > low + SAME;
    // They must overlap along the wall and in height. A window high above a low one at the same
    // offset is not in its way.
    return standing.get(wall.id)!.some((other) => meets(offset, record.width, other.offset, other.width) && meets(record.sill, record.height, other.sill, other.height));
  };
}
