/// Writes what was found in a plan into a level: walls as thick as they are drawn, their doors and windows, and the
/// names of the rooms that they close. All of it is one step.

import { Refusal } from '../../base/refusal';
import type { FoundPlan, RoomLabel } from '../../engines/tracing';
import { renameRoom, syncTags } from '../spaces/derive';
import { readRooms } from '../spaces/spaces';
import { loopIn } from '../walls/loops/nearby-loops';
import { storeyLoops } from '../walls/loops/storey-loops';
import { DOOR_TYPES, openingType, WINDOW_TYPES } from '../walls/openings/opening-types';
import { addOpening } from '../walls/openings/opening-writer';
import { reachWalls } from '../walls/reach';
import { settleFor } from '../walls/settle';
import { addWall } from '../walls/wall-model';
import { typeAt, typeThickness, WALL_TYPES } from '../walls/wall-types';
import { levelIn, type LevelSpec } from '../building/level-changes';
import { levelAbove, readLevels } from '../model/levels';
import { storeyId } from '../write/elements';
import { op } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { addPictureIn, movePictureIn, type Picture } from './pictures';

export interface TracedPlan {
  storey: string; // GlobalId
  topLevel?: string; // GlobalId of the level that the walls go up to
  height: number; // mm, without one
  walls: FoundPlan['walls'];
  labels: readonly RoomLabel[];
  turn?: { picture: string; by: number }; // a scan is set straight, degrees
}

const STEP = 5; // mm to which a drawn thickness is rounded

/// A plain wall of a thickness.
export function plainWall(mm: number): string {
  const t = Math.max(STEP * 4, Math.round(mm / STEP) * STEP);
  const plain = WALL_TYPES.filter(({ key }) => key.startsWith('generic-'));
  return plain.find((type) => typeThickness(type) === t)?.key ?? typeAt(plain[0].key, t) ?? plain[0].key;
}

export interface Traced {
  ids: number[];
  skipped: number; // openings
  rooms: number;
  named: number;
}

export const tracePlan = (plan: TracedPlan) =>
  op((w) => {
    const traced = traceIn(w, plan);
    return { id: traced.ids[0] ?? null, ...traced };
  });

/// A page of a set, and the level that it shows: one of the model by its GlobalId, or a new one.
export interface TracedPage {
  level: string | LevelSpec;
  walls: FoundPlan['walls'];
  labels: readonly RoomLabel[];
  picture?: { given: Partial<Picture>; base64: string };
}

/// All pages are one step, with their new levels.
export const tracePages = (pages: readonly TracedPage[]) =>
  op((w) => {
    const storeys = pages.map(({ level }) => (typeof level === 'string' ? level : (w.guidOf(levelIn(w, level)) ?? '')));
    const levels = readLevels(w);
    const sum: Traced = { ids: [], skipped: 0, rooms: 0, named: 0 };
    pages.forEach(({ walls, labels, picture }, i) => {
      const own = levels.find(({ guid }) => guid === storeys[i])!;
      const above = levelAbove(levels, own.id);
      if (picture) addPictureIn(w, picture.given, picture.base64, own.guid);
      const { ids, skipped, rooms, named } = traceIn(w, { storey: own.guid, height: own.height, ...(above && { topLevel: above.guid }), walls, labels });
      sum.ids.push(...ids);
      sum.skipped += skipped;
      sum.rooms += rooms;
      sum.named += named;
    });
    return { id: sum.ids[0] ?? null, ...sum };
  });

function traceIn(w: ModelWriter, { storey, topLevel, height, walls, labels, turn }: TracedPlan): Traced {
  const level = storeyId(w, storey);
  if (turn) movePictureIn(w, turn.picture, { pt: (p) => p, ang: (degrees) => degrees + turn.by, k: 1 });
  const made = walls.map(({ a, b, t, bulge }) => addWall(w, { storey: level, a, b, ...(bulge && { bulge }), typeKey: plainWall(t), height, ...(topLevel && { topLevel }) }));
  reachWalls(w, level, made.map(({ guid }) => guid));
  const ids = made.map(({ id }) => id);
  let skipped = 0;
  walls.forEach(({ openings }, i) => {
    for (const { kind, offset, width, leaves, slides, hinge, side } of openings) {
      const type = kind === 'window' ? WINDOW_TYPES[0] : openingType(slides ? 'door-sliding' : leaves > 1 ? 'door-double' : '') ?? DOOR_TYPES[0];
      try {
        ids.push(w.attempt(() => addOpening(w, { wall: made[i].guid, typeKey: type.key, offset, width, height: type.height, sill: type.sill, hand: hinge, face: side })).id);
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        skipped++; // it doesn't fit into its wall
      }
    }
  });
  settleFor(w, [level]);
  const { rooms: loops } = storeyLoops(w, level);
  const rooms = new Map(readRooms(w, level).flatMap((room) => (room.name ? [] : [[loopIn(loops, room.seed), room]])));
  rooms.delete(undefined);
  const count = rooms.size;
  // the largest text in a room is its name
  for (const { name, at } of labels) {
    const loop = loopIn(loops, at);
    const room = rooms.get(loop);
    if (!room) continue;
    renameRoom(w, room.id, { name });
    rooms.delete(loop);
  }
  syncTags(w, level);
  return { ids, skipped, rooms: count, named: count - rooms.size };
}
