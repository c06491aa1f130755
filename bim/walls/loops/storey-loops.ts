/// The closed loops of one storey's plan: its rooms, and the outlines of its buildings. They are found from the
/// walls as these stand and stored nowhere; what derives from them keeps a point inside its loop.

import { loopAt, type PlanLoop, type PlanLoops } from '../../../base/loops';
import type { Point, Polygon } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { hiddenFor } from '../../model/design-options';
import { inLine, joinedScreens, readScreens } from '../curtain/screens';
import { buildingOutlines, closesRooms } from '../enclosing';
import { outlinesOf, type Outline } from '../outlines';
import { perFile } from '../../write/readings';
import type { Wall } from '../wall';
import { readWalls, wallsThrough } from '../wall-model';
import type { ModelWriter } from '../../write/writer';
import { levelsBeside, readLevels, type Level } from '../../model/levels';
import { readBounds } from './bounds';
import { findLoops, type Drawing } from './nearby-loops';

export interface StoreyLoops extends PlanLoops {
  /// The outlines round all walls that close rooms, towards the open land; `outlines` are those of the buildings.
  shells: readonly PlanLoop[];
  walls: Wall[]; // the storey's own, then those of other storeys that pass through its plan
  wallPolys: Map<string, Outline>; // by the wall's GlobalId
}

/// The height above a storey at which its plan is cut.
export const PLAN_CUT = 1200; // mm

/// How each storey was found last.
const drawings = perFile(() => new Map<number, Drawing>());
/// An edit asks for them once for each kind of thing that is laid by them.
const latest = perFile(() => new Map<number, { given: readonly unknown[]; loops: StoreyLoops }>());

export function storeyLoops(w: ModelWriter, storey: number, levels: readonly Level[] = readLevels(w)): StoreyLoops {
  // walls of the building's other storeys may pass through this one's plan
  const beside = levelsBeside(levels, storey);
  const hidden = hiddenFor(w);
  // storey by storey, since an edit leaves the lists of the other storeys as they are
  const others = beside.filter(({ id }) => id !== storey).flatMap(({ id }) => readWalls(w, id));
  const every = [...readWalls(w, storey), ...wallsThrough(others, beside, storey, PLAN_CUT)];
  // of alternatives, those in force make the rooms
  const walls = hidden.size ? every.filter(({ guid }) => !hidden.has(guid)) : every;
  const screens = readScreens(w, storey).filter(({ guid }) => !hidden.has(guid));
  const lines = readBounds(w, storey).filter(({ kind }) => kind === 'room');
  const given = [...walls, JSON.stringify([screens, lines])];
  const last = latest(w.file).get(storey);
  if (last && last.given.length === given.length && given.every((each, i) => each === last.given[i])) return last.loops;
  const wallPolys = outlinesOf(walls);
  const bounding = [...walls.filter(closesRooms), ...joinedScreens(screens, walls)];
  // joined among themselves, so that a half wall leaves no notch in the rooms beside it
  const joined = screens.length || bounding.length < walls.length ? outlinesOf(bounding) : wallPolys;
  const polygons = [...joined.values()].flatMap((outline): Polygon[] => outline.pieces ?? [outline]);
  const known = drawings(w.file);
  const drawing = findLoops(polygons, lines.map(({ a, b }) => [a, b] as const), known.get(storey));
  known.set(storey, drawing);
  let outlines: PlanLoop[] | null = null;
  const loops: StoreyLoops = {
    rooms: [...drawing.rooms],
    shells: drawing.shells,
    walls,
    wallPolys,
    // few ask for them, and they take as long as the rooms
    get outlines() {
      return (outlines ??= buildingOutlines(screens.length ? [...walls, ...joinedScreens(inLine(screens, walls), walls)] : walls));
    },
  };
  latest(w.file).set(storey, { given, loops });
  return loops;
}

/// Finds a storey's loops once for several callers.
export function loopReader(w: ModelWriter, levels: readonly Level[] = readLevels(w)): (storey: number) => StoreyLoops {
  const known = new Map<number, StoreyLoops>();
  return (storey) => {
    let loops = known.get(storey);
    if (!loops) known.set(storey, (loops = storeyLoops(w, storey, levels)));
    return loops;
  };
}

/// The loop at a picked point: a room's, or a building's outline.
export function pickLoop(w: ModelWriter, storey: number, seed: Point, mode: 'room' | 'building' = 'room'): PlanLoop {
  const loops = storeyLoops(w, storey);
  if (mode === 'building') return loopAt(loops.outlines, seed) ?? refuse('model.err.nobuilding2');
  return loopAt(loops.rooms, seed) ?? refuse('model.err.noroom');
}

export type { PlanLoop };
