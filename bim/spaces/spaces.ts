/// Rooms in the model: a space for every closed loop, as tall as its storey or its lowest ceiling. A room keeps
/// a point inside its loop and the key of what it was last written from, so only rooms that changed are written.

import { labelPoint, type PlanLoop } from '../../base/loops';
import { perimeterOf, polygonArea, type Point } from '../../base/plane';
import type { ModelWriter } from '../write/writer';
import { covers, type Ceiling } from '../floors/ceilings/ceilings';
import { bodyOutline, setBody } from '../write/elements';
import { floorOf, type LoopFloor } from '../floors/loop-floors';
import { kept, setLines, shapeLines } from '../write/kept';
import type { Level } from '../model/levels';
import { fieldRows, identifier, inUse, length, ownSet, readFields, shapeKey } from '../write/own-sets';
import { loopFinder } from '../walls/loops/nearby-loops';
import { writeBoundaries } from './space-boundaries';
import { addSpaceLine, spacesOf } from '../write/space-line';
import type { StoreyLoops } from '../walls/loops/storey-loops';

/// Marks a space as a room found from the walls.
export const ROOM_PSET = 'Orvane_Space';
const FIELDS = { x: length('SeedX', 0), y: length('SeedY', 0), key: identifier('ShapeKey') };

export interface Room {
  id: number;
  guid: string;
  storey: number | null;
  number: string;
  name: string;
  seed: Point;
  key: string; // empty while no walls close round it
  imported: boolean; // spaces of other programs are listed elsewhere; those here are all our own
  parts: number[];
}

/// A storey and the one above it that really lies higher.
export interface LevelPair {
  level: Pick<Level, 'elevation' | 'height'>;
  above: Pick<Level, 'elevation'> | null;
}

/// What may bound the rooms of one storey. Floors and ceilings laid by room are found by their loop.
export interface RoomContext {
  loops: StoreyLoops;
  floors: (room: PlanLoop) => LoopFloor[];
  ceilings: (room: PlanLoop) => Ceiling[];
}

export function roomContext(loops: StoreyLoops, floors: readonly LoopFloor[], ceilings: readonly Ceiling[]): RoomContext {
  const find = loopFinder(loops.rooms);
  const finder = <T extends { mode: string; seed: Point }>(all: readonly T[]) => {
    const byRoom = new Map<PlanLoop | undefined, T[]>();
    const others = all.filter(({ mode }) => mode !== 'room');
    for (const each of all) {
      if (each.mode !== 'room') continue;
      const room = find(each.seed);
      byRoom.set(room, [...(byRoom.get(room) ?? []), each]);
    }
    return (room: PlanLoop) => [...(byRoom.get(room) ?? []), ...others];
  };
  return { loops, floors: finder(floors), ceilings: finder(ceilings) };
}

export interface SpaceFacts {
  h: number; // mm
  full: number; // of the storey
  ceiling: Ceiling | null;
  floor: LoopFloor | null;
  key: string;
}

type Stored = Omit<Room, 'storey'>;

const readRoom = kept<Stored | null>(
  (w, id) => {
    const set = ownSet(w, id, ROOM_PSET);
    if (!set) return null;
    const { x, y, key } = readFields(set, FIELDS);
    const text = (attribute: string) => w.read.str(w.read.a(id, attribute)) ?? '';
    return { id, guid: text('GlobalId'), number: text('Name'), name: text('LongName'), seed: [x, y], key, imported: false, parts: [] };
  },
  (w, id) => setLines(w, id, ROOM_PSET),
);

export function readRooms(w: ModelWriter, onStorey: number | null = null): Room[] {
  if (!inUse(w, ROOM_PSET)) return [];
  return spacesOf(w, onStorey).flatMap(({ id, storey }) => {
    const room = readRoom(w, id);
    return room ? [{ ...room, storey }] : [];
  });
}

/// One room by its line, or null for another space.
export function roomOf(w: ModelWriter, id: number, storey: number | null): Room | null {
  const room = readRoom(w, id);
  return room && { ...room, storey };
}

/// A room's outline as its body has it.
export const roomOutline = kept(bodyOutline, shapeLines);

/// A room's height: that of its storey, or of the lowest ceiling that covers it.
export function spaceHeight(
  { level, above }: LevelPair,
  room: PlanLoop,
  loops: StoreyLoops,
  ceilings: readonly Ceiling[],
): { h: number; full: number; ceiling: Ceiling | null } {
  // two storeys may share an elevation
  const full = above && above.elevation > level.elevation ? above.elevation - level.elevation : level.height;
  let lowest: Ceiling | null = null;
  for (const ceiling of ceilings) {
    if (!(ceiling.height > 0) || ceiling.height >= (lowest?.height ?? full)) continue;
    if (covers(ceiling, loops, room)) lowest = ceiling;
  }
  return { h: lowest?.height ?? full, full, ceiling: lowest };
}

export function spaceFacts(room: PlanLoop, levels: LevelPair, context: RoomContext | null): SpaceFacts {
  if (!context) {
    const { h, full } = spaceHeight(levels, room, { rooms: [], outlines: [], shells: [], walls: [], wallPolys: new Map() }, []);
    return { h, full, ceiling: null, floor: null, key: shapeKey(room.poly, room.holes, h) };
  }
  const { h, full, ceiling } = spaceHeight(levels, room, context.loops, context.ceilings(room));
  const floor = floorOf(context.loops, room, context.floors(room));
  const rest = [h, floor?.guid ?? '', ceiling?.guid ?? ''];
  const known = keys.get(room);
  if (known?.rest.every((value, i) => value === rest[i])) return { h, full, ceiling, floor, key: known.key };
  const key = shapeKey(room.poly, room.holes, ...rest);
  keys.set(room, { rest, key });
  return { h, full, ceiling, floor, key };
}

/// Most loops are the same objects from one edit to the next.
const keys = new WeakMap<PlanLoop, { rest: readonly unknown[]; key: string }>();

export function addSpace(
  w: ModelWriter,
  storey: number,
  room: PlanLoop,
  levels: LevelPair,
  number: string,
  name: string,
  context: RoomContext | null,
): number {
  const id = addSpaceLine(w, storey, { number, name });
  w.upsertPset(id, 'Pset_SpaceCommon', [
    ['Reference', 'IFCIDENTIFIER', number],
    ['IsExternal', 'IFCBOOLEAN', false],
  ]);
  writeSpace(w, id, room, levels, context);
  return id;
}

export function writeSpace(w: ModelWriter, id: number, room: PlanLoop, levels: LevelPair, context: RoomContext | null): void {
  const { h, ceiling, floor, key } = spaceFacts(room, levels, context);
  setBody(w, id, [w.extrude(w.profileVoids(room.poly, room.holes), 0, h)]);
  const gross = Math.abs(polygonArea(room.poly));
  writeQuantities(w, id, h, [room.perimeter, perimeterOf(room.poly)], [room.area, gross], room.area * h);
  if (context) {
    const count = writeBoundaries(w, id, room, { loops: context.loops, floor: floor?.id ?? null, ceiling: ceiling?.id ?? null });
    w.upsertPset(id, ROOM_PSET, [['Boundaries', 'IFCINTEGER', count]]);
  }
  const [x, y] = labelPoint(room.poly, room.holes);
  w.upsertPset(id, ROOM_PSET, fieldRows(w, FIELDS, { x, y, key }));
}

/// Keeps a room whose walls do not close any more: it measures nothing, and stands again when they do.
export function openSpace(w: ModelWriter, id: number): void {
  const line = w.touch(id);
  const shape = w.read.r(id, 'Representation');
  line.Representation = null;
  w.write(line);
  if (shape !== undefined) w.dropTree(shape);
  writeQuantities(w, id, 0, [0, 0], [0, 0], 0);
  w.upsertPset(id, ROOM_PSET, fieldRows(w, FIELDS, { key: '' }));
}

export function writeQuantities(w: ModelWriter, id: number, h: number, perimeters: [number, number], areas: [number, number], volume: number): void {
  w.upsertQto(id, 'Qto_SpaceBaseQuantities', [
    ['Height', 'length', h],
    ['FinishCeilingHeight', 'length', h],
    ['NetPerimeter', 'length', perimeters[0]],
    ['GrossPerimeter', 'length', perimeters[1]],
    ['NetFloorArea', 'area', areas[0]],
    ['GrossFloorArea', 'area', areas[1]],
    ['NetVolume', 'volume', volume],
  ]);
}
