/// Where sweeps run: along the faces of walls, round a room, along a roof's eaves, round a floor's edge or along a
/// free path. Runs are in the plan of the storey that the sweep stands on, their heights above it.

import { loopAt } from '../../../base/loops';
import { distance, type Point } from '../../../base/plane';
import { outlinesOf } from '../../walls/outlines';
import { readBounds } from '../../walls/loops/bounds';
import { readWallOpenings } from '../../walls/openings/holes';
import { readOpenings } from '../../walls/openings/opening-records';
import { flattenLoop } from '../../walls/profiles';
import { readWalls } from '../../walls/wall-model';
import type { Opening, Wall } from '../../walls/wall';
import type { ModelWriter } from '../../write/writer';
import { readDrawnFloors } from '../../floors/drawn-floors';
import { readCeilings, type Ceiling } from '../../floors/ceilings/ceilings';
import { readLevels, type Level } from '../../model/levels';
import { levelPair } from '../../spaces/derive';
import { faceFromOutline } from '../../plan/geometry/space-geometry';
import { readRooms, spaceHeight, type Room } from '../../spaces/spaces';
import { loopReader, type StoreyLoops } from '../../walls/loops/storey-loops';
import { faceHeight } from '../../roofs/roof-geometry';
import { placedRoof, readRoofs } from '../../roofs/roofs';
import { planMap } from '../../model/storey-frames';
import { gapsFor, withoutGaps, type Gap, type Point3, type SweepRun } from './sweep-geometry';
import type { SweepSpec } from './sweeps';

/**
 * Pieces can be empty while lost is false, when gaps take away the whole run, so callers check
 * both. The band is the height that the profile covers above the storey.
 */
export interface SweepRuns {
  level: number; // the storey that the sweep belongs to
  pieces: SweepRun[];
  band: [z0: number, z1: number];
  lost: boolean; // what it ran along is gone
}

/// Reads the model once for many sweeps, each part when a sweep first asks for it.
export interface SweepContext {
  levels: Level[];
  walls: Wall[];
  rooms: () => Map<string, Room>;
  roofs: () => ReturnType<typeof readRoofs>;
  floors: () => ReturnType<typeof readDrawnFloors>;
  ceilings: (storey: number) => Ceiling[];
  separators: (storey: number) => Gap[];
  holesOn: (storey: number) => { walls: Wall[]; holes: Hole[] };
  loopsOf: (storey: number) => StoreyLoops;
}

/// A door, a window or an opening with neither.
type Hole = Pick<Opening, 'kind' | 'wallGuid' | 'offset' | 'width' | 'sill' | 'height'>;

/**
 * Levels and walls are read at once, everything else on first use. What was read is kept, so a
 * context is good only as long as the model stays as it was; after an edit a new one is needed.
 */
export function sweepContext(w: ModelWriter): SweepContext {
  const levels = readLevels(w);
  const walls = readWalls(w);
  // Openings without a door or window get the kind 'door', so that both lists fit the one Hole
  // type and make gaps in the same way.
  const holes = once((): Hole[] => [...readOpenings(w, null, walls), ...readWallOpenings(w, walls).map((each) => ({ ...each, kind: 'door' as const }))]);
  return {
    levels,
    walls,
    rooms: once(() => new Map(readRooms(w).map((room) => [room.guid, room]))),
    roofs: once(() => readRoofs(w)),
    floors: once(() => readDrawnFloors(w)),
    ceilings: perStorey((storey) => readCeilings(w, storey)),
    separators: perStorey((storey) => readBounds(w, storey).flatMap(({ kind, a, b }): Gap[] => (kind === 'room' ? [[a, b]] : []))),
    holesOn: perStorey((storey) => {
      const here = walls.filter((wall) => wall.storey === storey);
      // sills count from the wall's foot
      const base = new Map(here.map(({ guid, baseOffset }) => [guid, baseOffset]));
      // Holes in walls of other storeys fall out here, as their wall isn't in the map. With a wall
      // foot at 200 and a sill at 900, the hole starts 1100 above the storey.
      return { walls: here, holes: holes().flatMap((hole) => (base.has(hole.wallGuid) ? [{ ...hole, sill: hole.sill + base.get(hole.wallGuid)! }] : [])) };
    }),
    loopsOf: loopReader(w, levels),
  };
}

/**
 * The value sits in an object so that even a null result counts as known. A read that throws
 * leaves nothing behind, and the next call tries again.
 */
function once<T>(read: () => T): () => T {
  let known: { value: T } | null = null;
  return () => (known ??= { value: read() }).value;
}

function perStorey<T>(read: (storey: number) => T): (storey: number) => T {
  const known = new Map<number, T>();
  return (storey) => {
    // Asks has() and not the value, so that a storey whose reading came out empty isn't read
    // again.
    if (!known.has(storey)) known.set(storey, read(storey));
    return known.get(storey)!;
  };
}

/**
 * One shared object for every failure. Its level 0 stands for no storey, so callers must look at
 * lost before they use the level, and must not change the object.
 */
const LOST: SweepRuns = { level: 0, pieces: [], band: [0, 0], lost: true };

/**
 * Finds the full runs by mode, works out the band that the profile fills, and then cuts the gaps
 * out. A finder that gives null and one that gives no runs both count as lost. Without a context
 * the model is read afresh, which is dear when done for many sweeps.
 */
export function sweepRuns(w: ModelWriter, spec: SweepSpec, context: SweepContext = sweepContext(w)): SweepRuns {
  const found = RUNS[spec.mode](w, spec, context);
  if (!found || !found.runs.length) return LOST;
  // Profile heights count from its insert point. Loops are flattened first so that the crown of an
  // arc counts as well as the corners.
  const ys = spec.profile.loops.flatMap((loop) => flattenLoop(loop)).map(([, y]) => y - spec.profile.insert[1] + spec.up);
  // The lowest point of all runs stands for the whole sweep. A path at 500 with a profile from 0
  // to 100 gives the band 500 to 600; a path that climbs still takes its band from its foot.
  const z = Math.min(...found.runs.flatMap(({ pts }) => pts.map((p) => p[2])));
  const band: [number, number] = [z + Math.min(...ys), z + Math.max(...ys)];
  const gaps = spec.stop ? gapsOn(found.level, band, context) : [];
  return { level: found.level, pieces: found.runs.flatMap((run) => withoutGaps(run, gaps)), band, lost: false };
}

/// What opens the walls of a storey within the band, on both of their faces.
function gapsOn(storey: number, band: [number, number], { holesOn }: SweepContext): Gap[] {
  const { walls, holes } = holesOn(storey);
  // Both faces are asked for, since a run may lie on either side of a wall.
  return (['L', 'R'] as const).flatMap((side) => gapsFor(walls, holes, { z0: band[0], z1: band[1], faceOf: () => side }));
}

/**
 * What a finder gives before openings are cut out; null means that the host can't be found.
 */
interface Found {
  level: number;
  runs: SweepRun[];
}
type Finder = (w: ModelWriter, spec: SweepSpec, context: SweepContext) => Found | null;

const raised = (points: readonly Point[], z: number): Point3[] => points.map(([x, y]) => [x, y, z]);

const RUNS: Record<SweepSpec['mode'], Finder> = {
  // Hosts that no longer exist are passed over, so the sweep goes on along the walls that are left
  // and is lost only when none is.
  walls(_, { hosts, where }, { walls }) {
    const sides = hosts.flatMap(({ guid, side }) => {
      const wall = walls.find((each) => each.guid === guid);
      return wall ? [{ wall, side }] : [];
    });
    if (!sides.length) return null;
    // The first wall still found sets the storey; hosts on another storey are left out, since one
    // sweep belongs to one storey.
    const level = sides[0].wall.storey;
    const outlines = outlinesOf(walls.filter(({ storey }) => storey === level));
    const runs = sides.filter(({ wall }) => wall.storey === level).map(({ wall, side }): SweepRun => {
      const [a, b] = faceFromOutline(wall, outlines.get(wall.guid), side === 'R' ? 'right' : 'left');
      // Anything but 'foot' means the top of the wall: a base offset of 0 and a height of 2800
      // give 2800.
      const z = wall.baseOffset + (where === 'foot' ? 0 : wall.height);
      // the run's left leads away from the wall
      return { closed: false, pts: raised(side === 'R' ? [b, a] : [a, b], z) };
    });
    return { level, runs: joined(runs) };
  },
  room(_, { host, where }, { levels, loopsOf, rooms, ceilings, separators }) {
    const room = rooms().get(host);
    const loops = room?.storey ? loopsOf(room.storey) : null;
    // The room is found by its seed point in the present loops, so the run follows walls that have
    // moved. When no loop holds the seed any more, the sweep is lost.
    const loop = loops && loopAt(loops.rooms, room!.seed);
    if (!loop) return null;
    const level = room!.storey!;
    const z = where === 'foot' ? 0 : spaceHeight(levelPair(levels, level), loop, loops!, ceilings(level)).h;
    // where a separator closes the room, no wall stands
    const open = separators(level);
    // The outer ring and the ring round each hole become runs of their own. Separators are cut out
    // here whatever the spec's stop says, because that flag concerns openings in walls only.
    return { level, runs: [loop.poly, ...loop.holes].flatMap((ring) => withoutGaps({ closed: true, pts: raised(ring, z) }, open)) };
  },
  roof(w, { host }, { levels, loopsOf, roofs }) {
    const roof = roofs().find(({ guid }) => guid === host);
    const placed = roof && placedRoof(roof, levels, loopsOf);
    const level = levels.find(({ id }) => id === roof?.storey);
    if (!placed || !level) return null;
    const { plan, wallsLv, plate } = placed;
    // The roof is worked out in the plan of the storey whose walls carry it, while the sweep
    // stands on the roof's own storey, so points are mapped from one to the other.
    const map = planMap(w, wallsLv.id, level.id);
    const runs = plan.eave.flatMap((a, i): SweepRun[] => {
      const b = plan.eave[(i + 1) % plan.eave.length];
      const face = plan.faces.find(({ edge }) => edge === i);
      if (!face) return []; // a gable
      // Heights go through the elevations of both storeys. Eaves at 2477 over a storey at 0, for a
      // roof that stands on 3000, give -523: the run lies below its own storey.
      const z = wallsLv.elevation + plate + faceHeight(plan, face, a) - level.elevation;
      return [{ closed: false, pts: raised([map(b), map(a)], z) }]; // its left leads outwards
    });
    // Eaves that meet at a corner become one run; a gable between two eaves keeps them apart.
    return { level: level.id, runs: joined(runs) };
  },
  floor(_, { host, where }, { floors }) {
    const floor = floors().find(({ guid }) => guid === host);
    if (!floor || floor.storey === null) return null;
    const z = where === 'top' ? floor.offset : floor.offset - floor.thickness;
    // Reversed so that the left of a floor drawn counter-clockwise leads outwards. The copy
    // matters, because the context keeps the floors for other sweeps and reverse() changes an
    // array in place.
    return { level: floor.storey, runs: [{ closed: true, pts: raised([...floor.points].reverse(), z) }] };
  },
  path(w, { points, closed, storey }, { levels }) {
    // A path without a storey goes to the first level in the list.
    const level = storey === null ? levels[0]?.id : levels.find(({ guid }) => guid === storey)?.id;
    return level === undefined || points.length < 2 || !w.file.has(level) ? null : { level, runs: [{ closed, pts: points }] };
  },
};

const TOUCH = 1; // mm

/// Runs that go on from each other as one, so that the profile is mitred between them.
function joined(runs: readonly SweepRun[]): SweepRun[] {
  // The point lists are copied, since they are taken apart and grown below.
  const open = runs.map(({ pts }) => [...pts]);
  // Ends must meet in height as well as in plan, so walls of different heights keep separate runs.
  const near = (a: Point3, b: Point3) => distance([a[0], a[1]], [b[0], b[1]]) < TOUCH && Math.abs(a[2] - b[2]) < TOUCH;
  const found: SweepRun[] = [];
  while (open.length) {
    const run = open.shift()!;
    for (let grew = true; grew; ) {
      grew = false;
      // Only an end and a start can meet. Two runs that touch start to start stay apart, since
      // turning one round would put its profile on the wrong side. After each join the search
      // begins again with the new ends.
      const next = open.findIndex((each) => near(each[0], run[run.length - 1]) || near(each[each.length - 1], run[0]));
      if (next < 0) continue;
      const [other] = open.splice(next, 1);
      // The shared point is kept once, as a doubled one would leave a segment without length.
      if (near(other[0], run[run.length - 1])) run.push(...other.slice(1));
      else run.unshift(...other.slice(0, -1));
      grew = true;
    }
    // A ring needs three different points and the first again, hence more than three. Four walls
    // round a house give five points, and the repeated last one is dropped because closed implies
    // it.
    const closed = run.length > 3 && near(run[0], run[run.length - 1]);
    found.push({ closed, pts: closed ? run.slice(0, -1) : run });
  }
  return found;
}
