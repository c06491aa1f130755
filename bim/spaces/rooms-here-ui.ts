/// What the room tools read of the storey shown, and the room under the pointer, whoever made it.

import { loopAt, type PlanLoop } from '../../base/loops';
import { perimeterOf, polygonArea, type Point } from '../../base/plane';
import type { DrawKit } from '../plan/draw/kit';
import { reading } from '../plan/tools/reading-ui';
import { quantity } from '../write/quantities';
import { readAreas, type Area } from './areas';
import { readBounds, type Bound } from '../walls/loops/bounds';
import { roomAt } from './room-tools';
import { readRooms, type Room } from './spaces';
import { readTags, type Tag, type TagTarget } from './tags';

export interface SpacesHere {
  rooms: Room[];
  bounds: Bound[];
  areas: Area[];
  tags: Tag[];
}

export type Spaces = () => SpacesHere;

export const spacesHere = (kit: () => DrawKit): Spaces =>
  reading(kit, (w, level) => ({ rooms: readRooms(w, level), bounds: readBounds(w, level), areas: readAreas(w, level), tags: readTags(w, level) }), {
    rooms: [], bounds: [], areas: [], tags: [],
  });

export interface RoomHere extends TagTarget {
  guid: string;
  loop: Pick<PlanLoop, 'poly' | 'holes' | 'area' | 'perimeter'>;
  height: number; // up to its ceiling, mm
  imported: boolean; // made by another program: keeps its shape
}

/// All rooms of the storey shown. Those of other programs are taken as the plan draws them.
export function roomsHere(kit: DrawKit, { rooms, areas }: SpacesHere): RoomHere[] {
  const { S, kb, pv, level } = kit;
  const w = kit.writer();
  const own = new Set([...rooms, ...areas].map(({ id }) => id));
  const loops = S.loops?.rooms ?? [];
  // asked for one room, while the pointer moves over them all
  const heightOf = (id: number) => quantity(w, id, 'Qto_SpaceBaseQuantities', 'Height', 'length') || (level?.height ?? 0);
  const found = rooms.flatMap((room): RoomHere[] => {
    const loop = loopAt(loops, room.seed);
    return loop ? [{ ...room, kind: 'room', loop, area: loop.area, get height() { return heightOf(room.id); } }] : [];
  });
  for (const { key, poly, holes = [], at } of pv.scene.rooms) {
    const id = Number(key) - kb;
    if (own.has(id) || w.file.type(id) !== 'IFCSPACE') continue;
    const text = (attribute: string) => w.read.str(w.read.a(id, attribute)) ?? '';
    const drawn = holes.reduce((sum, hole) => sum - Math.abs(polygonArea(hole)), Math.abs(polygonArea(poly)));
    const area = quantity(w, id, 'Qto_SpaceBaseQuantities', 'NetFloorArea', 'area') ?? drawn;
    const perimeter = [poly, ...holes].reduce((sum, ring) => sum + perimeterOf(ring), 0);
    found.push({ kind: 'room', id, guid: text('GlobalId'), storey: S.level, seed: at, number: text('Name'), name: text('LongName'), area, get height() { return heightOf(id); }, imported: true, loop: { poly, holes, area, perimeter } });
  }
  return found;
}

/// The room at a point, or the closed loop there that has no room yet.
export function roomUnder(kit: DrawKit, here: SpacesHere, p: Point): { room: RoomHere | null; loop: PlanLoop | null } {
  const room = roomsHere(kit, here).find(({ loop }) => loopAt([loop], p)) ?? null;
  return { room, loop: room ? null : ((kit.S.loops && roomAt(kit.S.loops, here.rooms, p)?.loop) ?? null) };
}
