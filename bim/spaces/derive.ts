/// Keeps what follows the walls of a storey in step: its rooms, and the floors, ceilings and roofs laid by room
/// or by building. Each is written again only when what it was written from has changed.

import { loopAt, type PlanLoop } from '../../base/loops';
import { inPolygon, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { readWalls } from '../walls/wall-model';
import type { ModelWriter } from '../write/writer';
import { followCeiling, readCeilings, type Ceiling, type CeilingChanges } from '../floors/ceilings/ceilings';
import { overlapOf } from '../plan/geometry/floor-outline';
import { followFloor, readLoopFloors, type FloorChanges, type LoopFloor } from '../floors/loop-floors';
import { addLaid, updateLaid } from '../assemblies/laid';
import { ofStorey } from '../model/following';
import { levelHigher, readLevels, type Level } from '../model/levels';
import { followRoof, readRoofs, roofsOver, type Roof, type RoofChanges } from '../roofs/roofs';
import { matchLoops } from '../walls/loops/loop-follower';
import { areaLoops, readAreas, writeArea } from './areas';
import { followWalls, readBounds, SCHEMES, type Bound } from '../walls/loops/bounds';
import { noteDerived } from './derived-at';
import { followImported, roomsCutOff } from './follow-imported';
import { foreignRooms, importedRooms } from './foreign-rooms';
import { wallsAround } from './space-boundaries';
import { nameSpace } from '../write/space-line';
import { addSpace, openSpace, readRooms, roomContext, roomOutline, spaceFacts, writeSpace, type LevelPair, type Room, type RoomContext } from './spaces';
import { roomReaders } from '../walls/loops/named-rooms';
import { storeyLoops } from '../walls/loops/storey-loops';
import { syncTags } from './tags';

export { syncTags };

export interface DerivedElements {
  spaces: Room[];
  floors: LoopFloor[];
  ceilings: Ceiling[];
  roofs: Roof[];
}

export function readDerived(w: ModelWriter, storey: number | null = null): DerivedElements {
  return { spaces: readRooms(w, storey), floors: readLoopFloors(w, storey), ceilings: readCeilings(w, storey), roofs: readRoofs(w, storey) };
}

export const levelPair = (levels: readonly Level[], storey: number): LevelPair => ({
  level: levels.find(({ id }) => id === storey) ?? refuse('model.err.nolevel'),
  above: levelHigher(levels, storey),
});

/// Derives a storey again after something that its loops or its rooms hang on has changed: walls, separators,
/// floors, ceilings, levels.
export function syncDerived(w: ModelWriter, storey: number, levels = readLevels(w)): void {
  // first of all, since separators divide the rooms
  followWalls(w, readBounds(w, storey), () => readWalls(w, storey));
  const loops = storeyLoops(w, storey, levels);
  const rooms = readRooms(w, storey).map((room) => ({ ...room, before: roomOutline(w, room.id) }));
  const cutOff = followImported(w, storey, new Set(rooms.map(({ id }) => id)));
  if (cutOff.length) roomsCutOff(w, storey, cutOff, loops.rooms, () => String(highestNumber(w) + 1));
  const loopsOfRooms = matchLoops(loops.rooms, rooms);
  // what is laid by room goes where its room went
  const moved = (p: Point) => {
    const room = rooms.find(({ before }) => before.length && inPolygon(before, p));
    return room && loopsOfRooms.get(room);
  };
  for (const ceiling of readCeilings(w, storey)) followCeiling(w, ceiling, loops, moved);
  for (const floor of readLoopFloors(w, storey)) followFloor(w, floor, loops, moved);
  // read again, since their seeds moved with their loops
  const context = roomContext(loops, readLoopFloors(w, storey), readCeilings(w, storey));
  syncRooms(w, storey, levelPair(levels, storey), context, rooms, loopsOfRooms);
  for (const roof of roofsOver(w, storey, levels)) followRoof(w, roof, levels, () => loops);
  syncAreas(w, storey);
  noteDerived(w.file, storey);
}

/// Measures the areas of a storey again after its boundary lines changed.
export function syncAreas(w: ModelWriter, storey: number): void {
  measureAreas(w, storey);
  syncTags(w, storey);
}

function measureAreas(w: ModelWriter, storey: number): void {
  const areas = readAreas(w, storey);
  if (!areas.length) return;
  const bounds = readBounds(w, storey);
  for (const scheme of SCHEMES) {
    const own = areas.filter((area) => area.scheme === scheme);
    if (!own.length) continue;
    const loops = areaLoops(bounds, scheme);
    for (const { id, seed } of own) writeArea(w, id, loopAt(loops, seed) ?? null, seed);
  }
}

function syncRooms(
  w: ModelWriter,
  storey: number,
  levels: LevelPair,
  context: RoomContext,
  rooms: readonly Room[],
  loopsOfRooms: ReadonlyMap<Room, PlanLoop>,
): void {
  for (const [room, loop] of loopsOfRooms) if (spaceFacts(loop, levels, context).key !== room.key) writeSpace(w, room.id, loop, levels, context);
  // a room that somebody named is kept for when its walls close again; the others were only found
  const open = rooms.filter((room) => !loopsOfRooms.has(room));
  const gone = open.filter(({ name }) => !name);
  if (gone.length) w.dropProduct(gone.map(({ id }) => id));
  for (const room of open) if (room.name && room.key) openSpace(w, room.id);

  const taken = new Set(loopsOfRooms.values());
  const unclaimed = context.loops.rooms.filter((loop) => !taken.has(loop));
  if (!unclaimed.length) return;
  let next = highestNumber(w);
  const isForeign = foreignRooms(w, storey);
  const separators = readBounds(w, storey).filter(({ kind }) => kind === 'room');
  const divides = ({ a, b }: Bound, { poly }: PlanLoop) => poly.some((p, i) => overlapOf(p, poly[(i + 1) % poly.length], a, b));
  // a file of another program gets no rooms of its own between walls that nobody touched
  const isOurs = (loop: PlanLoop) => wallsAround(context.loops, loop).some((wall) => !wall.foreign) || separators.some((each) => divides(each, loop));
  for (const loop of unclaimed) if (isOurs(loop) && !isForeign(loop)) addSpace(w, storey, loop, levels, String(++next), '', context);
}

/// A room in the loop at a point, whoever drew the walls round it.
export function makeRoom(w: ModelWriter, storey: number, seed: Point, { number, name }: { number?: string; name: string }): number {
  const levels = readLevels(w);
  const loops = storeyLoops(w, storey, levels);
  const loop = loopAt(loops.rooms, seed) ?? refuse('model.err.noroom');
  const context = roomContext(loops, readLoopFloors(w, storey), readCeilings(w, storey));
  return addSpace(w, storey, loop, levelPair(levels, storey), number?.trim() || String(highestNumber(w) + 1), name.trim(), context);
}

function highestNumber(w: ModelWriter): number {
  const numbers = w.index.ofType('IFCSPACE').map((id) => w.read.str(w.read.a(id, 'Name')) ?? '');
  return Math.max(0, ...numbers.filter((number) => /^\d{1,6}$/.test(number)).map(Number));
}

/// Deletes rooms, floors, ceilings and roofs with their parts. It gives the storeys whose rooms are found again:
/// a room under a deleted ceiling grows back.
export function deleteDerived(w: ModelWriter, guids: Iterable<string>): Set<number> {
  const wanted = new Set(guids);
  const { spaces, floors, ceilings, roofs } = readDerived(w);
  const chosen = <T extends { guid: string }>(all: readonly T[]) => all.filter(({ guid }) => wanted.has(guid));
  const bounding = [...chosen(floors), ...chosen(ceilings)];
  const ids = [...chosen(spaces), ...bounding, ...chosen(roofs)].flatMap(({ id, parts }) => [id, ...parts]);
  if (ids.length) w.dropProduct(ids);
  return new Set(bounding.flatMap(({ storey }) => (storey === null ? [] : [storey])));
}

export type DerivedChanges = FloorChanges & CeilingChanges & RoofChanges & { number?: string; name?: string };

export const updateDerived = (w: ModelWriter, guid: string, changes: DerivedChanges): { id: number; storey: number | null } => updateLaid(w, guid, changes);

addLaid<Room, { number?: string; name?: string }>({ kind: 'room', read: readRooms, change: (w, { id }, changes) => renameRoom(w, id, changes) });
ofStorey.push(syncDerived);
roomReaders.push(readRooms, importedRooms);

export function renameRoom(w: ModelWriter, id: number, changes: { number?: string; name?: string }): void {
  nameSpace(w, id, changes);
  const number = changes.number?.trim();
  if (number) w.upsertPset(id, 'Pset_SpaceCommon', [['Reference', 'IFCIDENTIFIER', number]]);
}

