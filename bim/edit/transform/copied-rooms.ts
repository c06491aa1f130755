/// Rooms among copied elements. A room is found from the walls round it, so what a copy takes along is what the person
/// says of it: its name and its property sets, which go to the room that stands in the copied walls.

import { inPolygon, type Point } from '../../../base/plane';
import { nameSpace } from '../../write/space-line';
import { readRooms, roomOutline } from '../../spaces/spaces';
import type { ModelWriter } from '../../write/writer';

export interface TakenRoom {
  id: number;
  storey: number;
  seed: Point; // in the plan of its storey
  name: string;
  sets: { name: string; def: number }[];
}

export function takeRooms(w: ModelWriter, ids: readonly number[]): TakenRoom[] {
  if (!ids.some((id) => w.file.type(id) === 'IFCSPACE')) return [];
  const wanted = new Set(ids);
  return readRooms(w).flatMap(({ id, storey, seed, name, key }) =>
    wanted.has(id) && storey !== null && key ? [{ id, storey, seed, name, sets: w.defs(id).map(({ def }) => ({ name: w.psetName(def), def })) }] : [],
  );
}

/// Gives each room's copy what it has, once the copied walls are settled. `place` tells where a room's point went.
/// A room that has a name of its own keeps it. It gives the copy of each room.
export function putRooms(w: ModelWriter, rooms: readonly TakenRoom[], place: (room: TakenRoom) => { storey: number; at: Point }): Map<number, number> {
  const made = new Map<number, number>();
  for (const room of rooms) {
    const { storey, at } = place(room);
    const copy = readRooms(w, storey).find(({ id, name, key }) => id !== room.id && !name && key && inPolygon(roomOutline(w, id), at));
    if (!copy) continue;
    made.set(room.id, copy.id);
    nameSpace(w, copy.id, { name: room.name });
    const own = new Set(w.defs(copy.id).map(({ def }) => w.psetName(def)));
    // shared until one of the two is changed
    for (const { name, def } of room.sets) if (!own.has(name) && w.file.has(def)) w.relateDef(copy.id, def);
  }
  return made;
}
