/// Rooms that are drawn with their walls, and two rooms that become one.

import { labelPoint, loopAt, type PlanLoop } from '../../base/loops';
import type { Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { within } from '../edit/transform/kinds';
import type { NewLoopFloor } from '../floors/loop-floors';
import { placeFloor } from '../floors/place-floor';
import type { DerivedElements } from '../spaces/derive';
import type { Room } from '../spaces/spaces';
import { readRooms } from '../spaces/spaces';
import { deleteSegmentIn } from '../walls/cut-ops';
import { storeyLoops, type StoreyLoops } from '../walls/loops/storey-loops';
import { settleFor } from '../walls/settle';
import { deleteWalls } from '../walls/wall-edit';
import { readWalls } from '../walls/wall-model';
import { drawWalls, type DrawSpec } from '../walls/wall-ops';
import { typeThickness, wallType } from '../walls/wall-types';
import { storeyId } from '../write/elements';
import { op, type OpResult, type Operation } from '../write/operation';
import { joinPlan, planRoom, type RoomMode } from './room-plan';

/**
 * The wall settings of DrawSpec without its segments, which are worked out from the points. The
 * floor leaves out storey, seed and mode for the same reason: drawRoom fills them in.
 */
export interface DrawRoomSpec extends Omit<DrawSpec, 'segs'> {
  points: readonly Point[];
  mode: RoomMode;
  floor?: Omit<NewLoopFloor, 'storey' | 'seed' | 'mode'> | null;
}

/**
 * With mode 'inside' and 200 mm walls, an outline from 0 to 4000 gives centre lines from -100 to
 * 4100, and the clear outline comes back to 0 to 4000.
 */
export const drawRoom = ({ points, mode, floor, ...walls }: DrawRoomSpec): Operation<OpResult> =>
  op((w) => {
    const storey = storeyId(w, walls.storey);
    const type = wallType(walls.typeKey, w) ?? refuse('model.err.walltype');
    // Only the walls of this storey are compared, so a wall above or below does not count as
    // standing there already.
    const { segs, inside } = planRoom(points, { mode, t: typeThickness(type), walls: readWalls(w, storey) });
    const made = within(w, drawWalls({ ...walls, segs }));
    // The floor follows the walls because it is placed as a room. Its seed comes from the clear
    // outline, not the drawn one, which may run along the outer faces.
    if (floor) within(w, placeFloor({ ...floor, storey: walls.storey, seed: labelPoint(inside), mode: 'room' }));
    return { id: made.id, ids: made.ids };
  });

export interface PickedRoom {
  space: Room;
  loop: PlanLoop;
}

/// Two rooms of a storey with their loops.
export function loopsFor({ rooms }: Pick<StoreyLoops, 'rooms'>, { spaces }: Pick<DerivedElements, 'spaces'>, storey: number, one: string, other: string): [PickedRoom, PickedRoom] {
  const pick = (guid: string): PickedRoom => {
    const space = spaces.find((each) => each.guid === guid && each.storey === storey);
    const loop = space && loopAt([...rooms], space.seed);
    return space && loop ? { space, loop } : refuse('roomdraw.err.noroom');
  };
  const both: [PickedRoom, PickedRoom] = [pick(one), pick(other)];
  // Loops are compared rather than guids, so two spaces whose seeds lie in one loop are refused as
  // well.
  if (both[0].loop === both[1].loop) refuse('roomdraw.err.same');
  return both;
}

/// Takes out what stands between two rooms.
export const joinRooms = (level: string, one: string, other: string): Operation<OpResult> =>
  op((w) => {
    const storey = storeyId(w, level);
    const loops = storeyLoops(w, storey);
    // Rooms and loops are read before anything is deleted, while both still have their own
    // outline.
    const [a, b] = loopsFor(loops, { spaces: readRooms(w, storey) }, storey, one, other);
    const plan = joinPlan(a.loop, b.loop, readWalls(w, storey));
    if (!plan.length) refuse('roomdraw.err.apart');
    // A wall that goes altogether is kept out of the cuts below, even if it has another stretch in
    // the plan.
    const whole = plan.filter((each) => each.whole).map(({ guid }) => guid);
    deleteWalls(w, whole);
    // from a wall's end to its start, since the part before a cut keeps the wall's name
    for (const { guid, s0, s1 } of plan.filter((each) => !whole.includes(each.guid)).sort((p, q) => q.s0 - p.s0)) deleteSegmentIn(w, guid, s0, s1);
    // Settled once, after the last cut.
    settleFor(w, [storey]);
    return { id: a.space.id, ids: [a.space.id] };
  });
