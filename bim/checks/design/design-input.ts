/// What the design checks look at, read from an open model: drawn here or by another program. It is read in steps,
/// since it is asked for after every edit.

import { arcPoints } from '../../../base/arcs';
import { BoxGrid } from '../../../base/box-grid';
import { loopAt } from '../../../base/loops';
import { runThrough } from '../../../base/slices';
import { distance, mix, segmentDistance, type Point, type Polygon } from '../../../base/plane';
import type { ModelEntry } from '../../core/state';
import { shortName } from '../../core/names';
import { writerOf } from '../../core/writer-of';
import { readDrawnFloors } from '../../floors/drawn-floors';
import { floorsAbove } from '../../floors/headroom';
import { apply } from '../../ifc/geometry/math';
import type { IfcFile } from '../../ifc/model';
import { boundsMapOf } from '../../model/bounds';
import { type Level, levelHigher, readLevels } from '../../model/levels';
import { planMap } from '../../model/storey-frames';
import { importedRooms, meshToPlan } from '../../quantities/imported-rooms';
import { readRooms, type Room } from '../../spaces/spaces';
import { rampLayout } from '../../stairs/ramps/ramp-layout';
import { rulesFor } from '../../stairs/ramps/ramp-rules';
import { readRamps, riseOf } from '../../stairs/ramps/ramps';
import { layoutOf, readStairs, stairHeight } from '../../stairs/stairs';
import { readColumns } from '../../structure/columns';
import { sectionSize } from '../../structure/sections';
import { readScreens } from '../../walls/curtain/screens';
import { loopsOf } from '../../walls/loops/kept-loops';
import { withHoles } from '../../walls/openings/holes';
import { readOpenings } from '../../walls/openings/opening-records';
import type { Opening, Wall } from '../../walls/wall';
import { readWalls } from '../../walls/wall-model';
import { wallType } from '../../walls/wall-types';
import { bodyOutline, partsOf } from '../../write/elements';
import type { ModelWriter } from '../../write/writer';
import type { DesignFlight, DesignInput, DesignRoom, DesignSlab, DesignWall } from './design-checks';

export interface DesignWords {
  room: string; // a closed space without a name
  floor: string;
  stair: string;
  ramp: string;
  /**
   * Optional: without it a nameless column has an empty name.
   */
  column?: string;
}

/**
 * The same reading in one go, for callers that can't wait; it shares the generator, so both ways
 * give the same input.
 */
export const readDesignInput = (entry: ModelEntry, words: DesignWords): DesignInput => runThrough(readingDesign(entry, words));

/**
 * Each bare yield is a place where the runner may pause. Nothing is handed out there; the finished
 * input is the return value. A caller that lets the model change at a pause has to drop the run,
 * as walls and levels are read once at the start.
 */
export function* readingDesign(entry: ModelEntry, words: DesignWords): Generator<void, DesignInput> {
  const w = writerOf(entry);
  const levels = readLevels(w);
  // The holes joined to the walls here are used again below, where each becomes an opening of kind
  // 'gap' without a name.
  const walls = withHoles(w, readWalls(w));
  yield;
  const openings: Opening[] = [];
  for (const { id } of levels) {
    openings.push(...readOpenings(w, id, walls));
    yield;
  }
  const spaces = readRooms(w);
  // Gives an empty text for an element without a name, which callers replace with a word of their
  // own through ||.
  const nameOf = (id: number) => shortName(w.read.str(w.read.a(id, 'Name')) ?? '');
  // 0 stands for a level that belongs to no building; its walls get an empty building name.
  const buildingOf = new Map(levels.map(({ id, building = 0 }) => [id, building]));
  // Doors that were read as openings in a wall. The remaining doors are known only by their boxes
  // and go to doorPoints, so no door is counted in both.
  const hosted = new Set(openings.map(({ id }) => id));
  // Heights of these walls are absolute. On a level at 3000, a wall with base offset -200 and
  // height 2800 runs from 2800 to 5600.
  const all: DesignWall[] = [];
  const rooms: DesignRoom[] = [];
  for (const { id, elevation } of levels) {
    const building = buildingOf.get(id) ?? 0;
    const buildingName = building ? nameOf(building) : '';
    const here = walls.filter(({ storey }) => storey === id);
    // a lining stands for no wall of its own: what it covers is a wall already
    for (const wall of here) if (!wall.lining) all.push({ ...wall, external: isExternal(w, wall), building, buildingName, shaped: !!wall.shape, z0: elevation + wall.baseOffset, z1: elevation + wall.baseOffset + wall.height });
    yield;
    // Linings and screens go along here, though linings are left out of the walls above: both can
    // stand at the edge of a room, and leaving them out would make that edge look open.
    rooms.push(...roomsOn(entry, w, id, spaces, [...here, ...readScreens(w, id)], words.room));
    yield;
  }
  // One function for doors, railings and stairs, so that the plan frame of a storey is worked out
  // once for all of them.
  const placed = placedBoxes(entry, w);
  // An opening's mark is put before its name unless the name already ends in a colon and that
  // mark. Whether it is fixed is read from the word 'fixed' in its type key, type name or name, in
  // any case.
  return {
    rooms,
    walls: all,
    openings: [
      ...openings.map(({ guid, name, mark, wallGuid, typeKey, typeName, kind, offset, width, height, sill }) => ({
        guid, name: [!name.endsWith(`:${mark}`) && mark, shortName(name)].filter(Boolean).join(' '), wall: wallGuid, kind, offset, width, height, sillAbs: sill, fixed: /fixed/i.test(`${typeKey} ${typeName} ${name}`),
      })),
      ...walls.filter(({ lining }) => !lining).flatMap((wall) => (wall.holes ?? []).map(({ guid, offset, width, height, sill }) => ({ guid, name: '', wall: wall.guid, kind: 'gap' as const, offset, width, height, sillAbs: sill }))),
    ],
    doorPoints: placed(w.index.ofType('IFCDOOR').concat(w.index.ofType('IFCDOORSTANDARDCASE')).filter((id) => !hosted.has(id))),
    guards: placed(w.index.ofType('IFCRAILING')),
    landings: landingsOf(w, levels, placed),
    stairs: stairsOf(w, levels, words.stair, nameOf),
    ramps: rampsOf(w, levels, words.ramp, nameOf),
    slabs: slabsOf(w, levels, words.floor, nameOf),
    levels: levels.map(({ id, elevation }) => ({ id, elevation })),
    columns: readColumns(w, null, levels).flatMap((column) => {
      // The smaller side counts as the size across: 300 by 500 gives 300, while a round column
      // gives its width. A column on no storey is left out.
      const { width, depth } = sectionSize(w, column);
      const { id, guid, storey, shape, h, baseOffset } = column;
      return storey === null ? [] : [{ guid, name: nameOf(id) || (words.column ?? ''), storey, across: shape === 'round' ? width : Math.min(width, depth), height: h - baseOffset }];
    }),
  };
}

function isExternal(w: ModelWriter, { id, assembly, typeKey }: Wall): boolean {
  // An assembly or known type decides alone. The property set is asked only for a wall with
  // neither, and anything but a plain true there, a missing set included, counts as internal.
  const type = assembly ?? wallType(typeKey);
  return type ? type.exterior : w.readPset(id, 'Pset_WallCommon')?.IsExternal === true;
}

// ---- rooms

const OPEN = 700; // mm of a room's edge without a wall that one can walk through

/// The rooms that other programs wrote, else what the walls close, named by the rooms that stand in it.
function roomsOn(entry: ModelEntry, w: ModelWriter, storey: number, spaces: readonly Room[], walls: readonly Wall[], word: string): DesignRoom[] {
  // Rooms made here are told apart from foreign ones by being in this list; importedRooms is told
  // to skip them, so that none of them comes back as another program's.
  const own = spaces.filter((space) => space.storey === storey);
  const { api, mid } = entry.ifc;
  const foreign = w.index.derive(`design rooms ${storey} ${own.length}`, ['IFCSPACE'], () =>
    importedRooms({ model: entry.model, api, mid, M: meshToPlan(api, mid, storey), storey, skip: new Set(own.map(({ id }) => id)) }),
  );
  // One foreign room is enough for the storey to be taken from foreign rooms alone; the closed
  // loops of walls serve only when there are none.
  const outlines: readonly object[] = foreign.length ? foreign : loopsOf(entry.editor, storey).rooms;
  // All that the result is kept for: outlines and walls as objects, and the texts of the own
  // rooms. They are compared by identity below, so a list that is new but holds the same objects
  // still matches, while a replaced wall object makes the storey be read again.
  const parts = [...outlines, ...walls, ...own.flatMap(({ guid, name, number }) => [guid, name, number])];
  const kept = known.get(w.file)?.get(storey);
  if (kept?.parts.length === parts.length && kept.parts.every((part, at) => part === parts[at])) return kept.rooms;
  // Built only after the kept rooms did not match, as the grid and the walk round the edges are
  // the costly part.
  const near = wallFinder(walls);
  const room = (outline: { poly: Polygon; holes: readonly Polygon[]; area: number }, named?: { guid: string; number: string; name: string }): DesignRoom => {
    const { round, open } = edgeOf(outline, near);
    // Empty labels drop out. Name 'Kitchen' and number '101' are kept in that order, and turned
    // round for display: '101 Kitchen'. With neither, the room gets the general word.
    const labels = named ? [named.name, named.number].filter(Boolean) : [];
    return { poly: outline.poly, holes: outline.holes, area: outline.area, guid: named?.guid ?? '', name: labels.toReversed().join(' ') || word, labels, storey, walls: round, separated: open >= OPEN };
  };
  const rooms = foreign.length
    ? foreign.filter(({ poly }) => poly.length > 2).map((each) => room({ ...each, area: each.shapeArea }, each))
    : loopsOf(entry.editor, storey).rooms.map((loop) => room(loop, own.find(({ seed }) => loopAt([loop], seed))));
  // Kept by file in a weak map, so the rooms can be freed together with the file.
  if (!known.has(w.file)) known.set(w.file, new Map());
  known.get(w.file)!.set(storey, { parts, rooms });
  return rooms;
}

/// The rooms of each storey with all that they were found from: an edit leaves those of the other storeys.
const known = new WeakMap<IfcFile, Map<number, { parts: readonly unknown[]; rooms: DesignRoom[] }>>();

type Near = (p: Point) => Wall[];

/// The walls whose body a point lies at.
function wallFinder(walls: readonly Wall[]): Near {
  // A curved wall is split into straight pieces, each with its wall and reach. The reach is half
  // the thickness and 150 mm more, so a wall 200 thick is found up to 250 from its line.
  const pieces = walls.flatMap((wall) => {
    const line = wall.bulge ? arcPoints(wall.a, wall.b, wall.bulge) : [wall.a, wall.b];
    return line.slice(1).map((b, i) => ({ wall, a: line[i], b, reach: wall.t / 2 + 150 }));
  });
  // Four numbers for each piece, smallest x and y, then largest, widened by the reach. Their order
  // has to stay that of pieces, since the grid answers with an index into it.
  const grid = new BoxGrid(Float64Array.from(pieces.flatMap(({ a, b, reach }) => [Math.min(a[0], b[0]) - reach, Math.min(a[1], b[1]) - reach, Math.max(a[0], b[0]) + reach, Math.max(a[1], b[1]) + reach])));
  return (p) => {
    const found: Wall[] = [];
    grid.near(p[0], p[1], p[0], p[1], (i) => {
      const { wall, a, b, reach } = pieces[i];
      // The box of a slanting piece also covers points far from its line, so the true distance
      // decides. A curved wall can be found by two of its pieces; edgeOf gathers guids in a set,
      // which takes care of that.
      if (segmentDistance(p, a, b) <= reach) found.push(wall);
    });
    return found;
  };
}

/// The walls round a room, and the longest stretch of its edge where none stands.
function edgeOf({ poly, holes }: { poly: Polygon; holes: readonly Polygon[] }, near: Near): { round: string[]; open: number } {
  const round = new Set<string>();
  let longest = 0;
  for (const ring of [poly, ...holes]) {
    // The open stretch carries on round corners within a ring, but starts afresh for the next one,
    // as an outline and a hole do not touch.
    let run = 0;
    ring.forEach((a, i) => {
      const b = ring[(i + 1) % ring.length];
      const length = distance(a, b);
      // Steps of at most 150 mm, and at least one for a very short edge. An edge of 1000 gets 7
      // steps of about 143; five of them in a row without a wall make 714, which passes the 700 of
      // OPEN.
      const count = Math.max(1, Math.ceil(length / 150));
      for (let k = 0; k < count; k++) {
        // Sampled in the middle of each step, not at its ends, so no sample falls right on a
        // corner where the wall of the neighbouring edge stands.
        const found = near(mix(a, b, (k + 0.5) / count));
        for (const { guid } of found) round.add(guid);
        run = found.length ? 0 : run + length / count;
        longest = Math.max(longest, run);
      }
    });
  }
  return { round: [...round], open: longest };
}

// ---- elements that only their shape places

function placedBoxes({ model, ifc }: ModelEntry, w: ModelWriter): (ids: readonly number[]) => { storey: number; points: Point[] }[] {
  // Plan frames by storey, filled when first needed and shared by all calls of the returned
  // function.
  const frames = new Map<number, ReturnType<typeof meshToPlan>>();
  return (ids) => {
    // Boxes are kept under keyBase plus the element's id, so keyBase is taken off again below to
    // find its storey.
    const boxes = boundsMapOf(model.batches, ids.map((id) => model.keyBase + id));
    return [...boxes].flatMap(([key, { min, max }]) => {
      // Without a storey there is no plan to place the element in, so it is left out.
      const storey = w.storeyOfId(key - model.keyBase);
      if (storey === null) return [];
      if (!frames.has(storey)) frames.set(storey, meshToPlan(ifc.api, ifc.mid, storey));
      // The mesh has its height in y, so x and z span the plan, and the bottom of the box serves
      // as height. Only the two plan coordinates of the result are kept.
      const at = (x: number, z: number) => apply(frames.get(storey)!, x, min[1], z).slice(0, 2) as Point;
      const [from, to] = [at(min[0], min[2]), at(max[0], max[2])];
      // Points lie on the diagonal of the box, at most 500 mm apart, both ends included. A box of
      // 1200 by 500 has a diagonal of 1300, so 3 steps and 4 points.
      const count = Math.max(1, Math.ceil(distance(from, to) / 500));
      return [{ storey, points: Array.from({ length: count + 1 }, (_, k) => mix(from, to, k / count)) }];
    });
  };
}

// ---- stairs, ramps and floors

/// Of other programs' stairs only the shape is known: they lead from their storey to the next one up.
function landingsOf(w: ModelWriter, levels: Levels, placed: ReturnType<typeof placedBoxes>): { storey: number; points: Point[] }[] {
  const own = new Set(readStairs(w).map(({ id }) => id));
  const foreign = w.index.ofType('IFCSTAIR').filter((id) => !own.has(id));
  // Railings among the parts are left out, as they are read as guards and are nothing to walk on.
  const parts = foreign.flatMap((id) => [id, ...partsOf(w, id)]).filter((id) => w.file.type(id) !== 'IFCRAILING');
  // Flights not among those parts are added, and the test keeps a flight from being placed twice.
  return placed([...parts, ...w.index.ofType('IFCSTAIRFLIGHT').filter((id) => !parts.includes(id))]).flatMap(({ storey, points }) => {
    const above = levelHigher(levels, storey);
    // Storeys may have plan frames of their own, so the points are carried over to the frame of
    // the level above. On the highest level only the first entry remains.
    return [{ storey, points }, ...(above ? [{ storey: above.id, points: points.map(planMap(w, storey, above.id)) }] : [])];
  });
}

type Levels = readonly Level[];

function stairsOf(w: ModelWriter, levels: Levels, word: string, nameOf: (id: number) => string): DesignFlight[] {
  return readStairs(w).flatMap((stair): DesignFlight[] => {
    const layout = layoutOf(stair, levels);
    const own = levels.find(({ id }) => id === stair.storey);
    // A stair that can't be laid out or whose storey is not among the levels gives no flight.
    if (!layout || !own) return [];
    const { top } = stairHeight(stair, stair.storey, levels);
    // These two ends of the walking line say where the stair meets its floors; walk below is a
    // separate list, with heights.
    const [foot, head] = [layout.walk[0], layout.walk[layout.walk.length - 1]];
    // The mean of the corners: a tread from 0,0 to 1000,300 gives 500,150.
    const middle = (poly: Polygon): Point => [poly.reduce((sum, [x]) => sum + x, 0) / poly.length, poly.reduce((sum, [, y]) => sum + y, 0) / poly.length];
    // A landing gives one point and any other piece one for each tread. Their heights count from
    // the stair's storey, so its elevation is added.
    const walk = layout.pieces.flatMap((piece): { poly: Polygon; z: number }[] => (piece.kind === 'landing' ? [piece] : piece.treads)).map(({ poly, z }) => ({ p: middle(poly), z: own.elevation + z }));
    // Without a level at the top only the foot is given as an end. The head is carried over to the
    // plan frame of the upper storey, since that is where it is looked for. Parts without a guid
    // drop out.
    return [{
      guid: stair.guid, name: nameOf(stair.id) || word, storey: own.id, walk, width: stair.width, riser: layout.riser, tread: layout.tread,
      ends: [{ storey: own.id, p: foot }, ...(top ? [{ storey: top.id, p: planMap(w, own.id, top.id)(head) }] : [])],
      parts: new Set(stair.parts.flatMap((id) => w.guidOf(id) ?? [])),
    }];
  });
}

function rampsOf(w: ModelWriter, levels: Levels, word: string, nameOf: (id: number) => string): DesignFlight[] {
  return readRamps(w).flatMap((ramp): DesignFlight[] => {
    const own = levels.find(({ id }) => id === ramp.storey);
    if (!own) return [];
    const layout = rampLayout(ramp, riseOf(levels, ramp, ramp.storey), rulesFor(w, ramp.ruleSet));
    // The layout answers with an error in place of a shape when the ramp can't be built by its
    // rules; such a ramp is left out.
    if ('error' in layout) return [];
    // The upper level is looked up by its guid, and a ramp whose level is not found keeps only its
    // lower end.
    const top = levels.find(({ guid }) => guid === ramp.topLevel);
    // Two points for each piece, at a quarter and three quarters of its length. A piece 4000 long
    // that climbs from 0 to 400 on a level at 3000 gives heights 3100 and 3300.
    const walk = layout.pieces.flatMap(({ s0, s1, z0, z1 }) => [0.25, 0.75].map((part) => ({ p: layout.at(s0 + (s1 - s0) * part, 0), z: own.elevation + z0 + (z1 - z0) * part })));
    // The slope is given only for ramps of kind 'access'; for the others it is absent, not zero.
    return [{
      guid: ramp.guid, name: nameOf(ramp.id) || word, storey: own.id, walk, width: ramp.width,
      ...(ramp.kind === 'access' ? { slope: layout.slope } : {}),
      ends: [{ storey: own.id, p: layout.at(0, 0) }, ...(top ? [{ storey: top.id, p: planMap(w, own.id, top.id)(layout.at(layout.run, 0)) }] : [])],
      parts: new Set(ramp.parts.flatMap((id) => w.guidOf(id) ?? [])),
    }];
  });
}

function slabsOf(w: ModelWriter, levels: Levels, word: string, nameOf: (id: number) => string): DesignSlab[] {
  const floors = floorsAbove(w);
  // Only drawn floors used as floor or landing get edge set; any other slab, such as one from
  // another program, has it false.
  const edges = new Set(readDrawnFloors(w).filter(({ use }) => use === 'floor' || use === 'landing').map(({ id }) => id));
  return levels.flatMap((level) =>
    floors(level).flatMap(({ id, guid, z0, z1, outline }): DesignSlab[] => {
      // A slab without an outline can't be placed in plan and is left out.
      if (!outline) return [];
      // Holes come from the openings that void the slab. A relation without an opening, or an
      // outline of fewer than three points, gives no hole.
      const holes = w.relationsOf(id, 'IFCRELVOIDSELEMENT', 'RelatingBuildingElement').flatMap((relation) => {
        const opening = w.read.r(relation, 'RelatedOpeningElement');
        const hole = opening === undefined ? [] : bodyOutline(w, opening);
        return hole.length > 2 ? [hole] : [];
      });
      // Top and bottom are relative to the level and made absolute here. A nameless slab is called
      // by the word and its level, as in 'Floor (Level 1)'.
      return [{ guid, name: nameOf(id) || `${word} (${level.name})`, storey: level.id, poly: outline, holes, z0: level.elevation + z0, z1: level.elevation + z1, edge: edges.has(id) }];
    }),
  );
}
