/// Furnishing one room of a level for callers without a panel: assistants and scripts. It only plans; the caller places.

import { inPolygon, type Point } from '../../../base/plane';
import { runThrough } from '../../../base/slices';
import type { ModelEntry } from '../../core/state';
import { writerOf } from '../../core/writer-of';
import { apply } from '../../ifc/geometry/math';
import { heldOf } from '../../library/furniture';
import type { placeItems } from '../../library/placed';
import { type LevelRoom, levelRooms, roomOpenings } from '../../spaces/level-rooms';
import { turnOf } from '../../write/placer';
import { edgeDistance } from './fit-check';
import { furnish, ROOM_KINDS, roomKind, type RoomKind } from './furnish';
import { furnitureOn } from './furniture';

const BY_ROOM = 700; // mm from a room's edge to the middle of an opening in the walls round it

export interface FurnishingPlan {
  room: number; // index on its level
  kind: RoomKind;
  guessed: boolean;
  area: number; // mm²
  placed: { name: string; x: number; y: number; rot: number }[]; // the middle of each back, in the level's plan
  skipped: string[];
  items: Parameters<typeof placeItems>[0];
}

/// The room with an index, else the smallest that a point lies in.
export function roomFor(rooms: readonly LevelRoom[], { room, at }: { room?: number; at?: Point }): LevelRoom | undefined {
  if (Number.isInteger(room)) return rooms[room!];
  return at && rooms.filter(({ poly, holes }) => inPolygon(poly, at) && !holes.some((hole) => inPolygon(hole, at))).sort((a, b) => a.area - b.area)[0];
}

export function furnishPlan(entry: ModelEntry, storey: string, which: { room?: number; at?: Point; kind?: string }): FurnishingPlan | { rooms: number } {
  const rooms = levelRooms(entry.editor, storey);
  const room = roomFor(rooms, which);
  const w = writerOf(entry);
  const level = w.byGuid(storey);
  if (!room || level === null) return { rooms: rooms.length };
  const known = ROOM_KINDS.find((kind) => kind === which.kind);
  const kind = known ?? roomKind('', room.area);
  const near = ({ x, y }: { x: number; y: number }) => edgeDistance(room.poly, [x, y]) <= BY_ROOM;
  const { doors, windows } = roomOpenings(entry.editor, storey);
  const standing = furnitureOn(entry, level).filter(({ x, y }) => inPolygon(room.poly, [x, y]));
  const { placed, skipped } = runThrough(
    furnish(
      room,
      doors.filter(near).map(({ x, y, w: width, h }) => ({ label: '', p: [x, y], w: width, h })),
      windows.filter(near).map(({ x, y, w: width, sill }) => ({ p: [x, y], w: width, sill })),
      standing,
      kind,
    ),
  );
  const matrix = w.storeyWorld(level);
  return {
    room: room.index, kind, guessed: !known, area: room.area, skipped,
    placed: placed.map(({ model, x, y, rot }) => ({ name: model.key, x, y, rot })),
    items: placed.map(({ model, size, x, y, rot }) => {
      const [mx, my] = apply(matrix, x, y, 0);
      return { held: heldOf(model, size), at: { storey, x: mx, y: my, z: 0, rot: rot + turnOf(matrix) } };
    }),
  };
}
