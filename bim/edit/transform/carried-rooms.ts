/// Rooms, and the floors, ceilings and roofs that are laid by room or by building, find their loop by a point inside
/// it. When all walls round a loop move together, that point goes with them, and so do names and settings.

import { loopAt } from '../../../base/loops';
import { anticlockwise, type Point } from '../../../base/plane';
import { readCeilings, CEILING_PSET } from '../../floors/ceilings/ceilings';
import { bodyOutline, setBody } from '../../write/elements';
import { FLOOR_PSET, readLoopFloors } from '../../floors/loop-floors';
import { readLevels } from '../../model/levels';
import { carryOnRoof } from '../../roofs/carried';
import { readRoofs, ROOF_PSET, roofsOver } from '../../roofs/roofs';
import { wallsAround } from '../../spaces/space-boundaries';
import { readRooms, ROOM_PSET } from '../../spaces/spaces';
import { FOUNDATION_PSET, readFoundations } from '../../structure/foundations';
import { storeyLoops } from '../../walls/loops/storey-loops';
import type { ModelWriter } from '../../write/writer';
import type { Motion } from '../../model/moving/motions';

interface Follower {
  id: number;
  pset: string;
  seed: Point;
  outline: Point[]; // that it covers now; empty where it is found by its point alone
}

/// What is laid by loops, by class and set. Without the walls round it, it stays where it is.
export const LAID = [['IFCSPACE', ROOM_PSET], ['IFCSLAB', FLOOR_PSET], ['IFCROOF', ROOF_PSET], ['IFCELEMENTASSEMBLY', FOUNDATION_PSET]] as const;

/// Those among some elements, such as copies, which go wherever their copied walls go.
export function laidAmong(w: ModelWriter, ids: ReadonlySet<number>): Follower[] {
  const chosen = <T extends { id: number; seed: Point }>(all: readonly T[], pset: string, shaped = true) =>
    all.filter(({ id }) => ids.has(id)).map(({ id, seed }): Follower => ({ id, pset, seed, outline: shaped ? bodyOutline(w, id) : [] }));
  return [
    ...chosen(readLoopFloors(w), FLOOR_PSET),
    ...chosen(readCeilings(w).filter(({ mode }) => mode === 'room'), CEILING_PSET),
    ...chosen(readRoofs(w), ROOF_PSET, false),
    ...chosen(readFoundations(w), FOUNDATION_PSET, false),
  ];
}

/// What is laid in loops whose walls all move. It is asked for before they do.
export function loopsOfMoved(w: ModelWriter, storey: number, moved: ReadonlySet<string>): Follower[] {
  const rooms = readRooms(w, storey).filter(({ key }) => key);
  const floors = readLoopFloors(w, storey);
  const ceilings = readCeilings(w, storey).filter(({ mode }) => mode === 'room');
  const roofs = roofsOver(w, storey, readLevels(w));
  const foundations = readFoundations(w).filter((each) => each.storey === storey);
  if (!rooms.length && !floors.length && !ceilings.length && !roofs.length && !foundations.length) return [];
  const loops = storeyLoops(w, storey);
  const goes = (seed: Point, of: 'rooms' | 'outlines') => {
    const loop = loopAt(loops[of], seed);
    return !!loop && wallsAround(loops, loop).every(({ guid }) => moved.has(guid));
  };
  const shaped = (pset: string) => ({ id, seed }: { id: number; seed: Point }): Follower => ({ id, pset, seed, outline: bodyOutline(w, id) });
  return [
    ...rooms.filter(({ seed }) => goes(seed, 'rooms')).map(shaped(ROOM_PSET)),
    ...floors.filter(({ seed, mode }) => goes(seed, mode === 'room' ? 'rooms' : 'outlines')).map(shaped(FLOOR_PSET)),
    ...ceilings.filter(({ seed }) => goes(seed, 'rooms')).map(shaped(CEILING_PSET)),
    ...roofs.filter(({ seed }) => goes(seed, 'outlines')).map(({ id, seed }) => ({ id, pset: ROOF_PSET, seed, outline: [] })),
    ...foundations.filter(({ seed }) => goes(seed, 'outlines')).map(({ id, seed }) => ({ id, pset: FOUNDATION_PSET, seed, outline: [] })),
  ];
}

/// Takes them along. Their shapes are only drawn roughly: deriving the storey makes them anew.
export function carryLoops(w: ModelWriter, followers: readonly Follower[], { pt }: Motion): void {
  const length = (mm: number) => w.round(w.u(mm));
  for (const { id, pset, seed, outline } of followers) {
    const [x, y] = pt(seed);
    if (pset === ROOF_PSET) carryOnRoof(w, id, pt);
    if (outline.length > 2) setBody(w, id, [w.extrude(w.profile(anticlockwise(outline.map(pt))), 0, 1000)]);
    w.upsertPset(id, pset, [
      ['SeedX', 'IFCLENGTHMEASURE', length(x)],
      ['SeedY', 'IFCLENGTHMEASURE', length(y)],
      ['ShapeKey', 'IFCIDENTIFIER', ''],
    ]);
  }
}
