/// Linings in the model. They are ordinary walls with a mark: they join only one another, leave open what the walls
/// behind them leave open, and go where these go.

import { loopAt } from '../../base/loops';
import { along, cross, distance, dot, left, sub, unit, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { readDevices, changeDeviceIn } from '../electrical/devices';
import { ofStorey, steps } from '../model/following';
import { storeyLoops } from '../walls/loops/storey-loops';
import { readOpenings } from '../walls/openings/opening-records';
import { checkOpening, putOpening, readWallOpenings, writeHole, type HoleSpec } from '../walls/openings/holes';
import { regenWalls } from '../walls/regen';
import { settleFor } from '../walls/settle';
import type { Wall, WallOpening } from '../walls/wall';
import { deleteWalls } from '../walls/wall-edit';
import { addWall, readWalls, setGeom, writeSettings } from '../walls/wall-model';
import { typeThickness, wallType } from '../walls/wall-types';
import { storeyId } from '../write/elements';
import { op, type OpResult, type Operation } from '../write/operation';
import { fieldRows, identifier, inUse, label, ownSet, readFields, text } from '../write/own-sets';
import type { ModelWriter } from '../write/writer';
import { carriedOpenings, finishPlan, LEAST_LINING, sideHosts, type CarriedOpening } from './finish-plan';

export const FINISH_WALL_PSET = 'Orvane_FinishWall';
const HOLE_PSET = 'Orvane_FinishOpening';
/// The wall type that is offered first.
export const LINING = 'generic-100@25';

const FIELDS = {
  room: identifier('Room'), // GlobalId of its space
  roomName: label('RoomName'),
  hosts: text('Hosts'), // GlobalIds of the walls behind it
  startAt: text('StartAt'), // and of those that its ends go up to
  endAt: text('EndAt'),
};

export interface FinishMark {
  room: string;
  roomName: string;
  hosts: string[];
  startAt: string[];
  endAt: string[];
}

const listed = (guids: string): string[] => guids.split(',').filter(Boolean);

export function readFinish(w: ModelWriter, id: number): FinishMark | null {
  const set = ownSet(w, id, FINISH_WALL_PSET);
  if (!set) return null;
  const { hosts, startAt, endAt, ...fields } = readFields(set, FIELDS);
  return { ...fields, hosts: listed(hosts), startAt: listed(startAt), endAt: listed(endAt) };
}

export interface FinishWall extends FinishMark, Pick<Wall, 'guid' | 'id' | 'storey' | 'a' | 'b' | 't'> {}

/// The linings of a room, or of all rooms.
export function finishWallsOf(w: ModelWriter, room: string | null = null, walls?: readonly Wall[]): FinishWall[] {
  if (!inUse(w, FINISH_WALL_PSET)) return [];
  return (walls ?? readWalls(w)).flatMap((wall) => {
    const mark = wall.lining && (room === null || wall.lining === room) ? readFinish(w, wall.id) : null;
    return mark ? [{ ...mark, guid: wall.guid, id: wall.id, storey: wall.storey, a: wall.a, b: wall.b, t: wall.t }] : [];
  });
}

// Making

export interface LineSpec {
  storey: string; // GlobalId
  room: string; // GlobalId of the space
  roomName?: string;
  seed: Point; // inside the room
  sides?: readonly number[] | null; // of its outline; all of them when there is no list
  typeKey?: string;
}

export const addFinishWalls = ({ storey, room, roomName = '', seed, sides = null, typeKey = LINING }: LineSpec): Operation<OpResult> =>
  op((w) => {
    const level = storeyId(w, storey);
    const type = wallType(typeKey, w) ?? refuse('model.err.walltype');
    const loops = storeyLoops(w, level);
    const loop = loopAt([...loops.rooms], seed) ?? refuse('roomdraw.err.noroom');
    const walls = readWalls(w, level);
    const own = finishWallsOf(w, room, walls);
    const lined = new Set(own.flatMap(({ guid, hosts }) => [guid, ...hosts]));
    const plan = finishPlan(loop.poly, walls, typeThickness(type), sides, lined);
    if (!plan.length) refuse(own.length ? 'roomdraw.err.lined' : 'roomdraw.err.nosides');
    const hostsOf = sideHosts(loop.poly, walls);
    const count = loop.poly.length;
    const made = plan.map(({ side, a, b, hosts, host }) => {
      const behind = walls.find(({ guid }) => guid === host)!;
      const { baseOffset, topLevel, topOffset, fixedHeight, height } = behind;
      const { id, guid } = addWall(w, { storey: level, a, b, typeKey, baseOffset, topLevel, topOffset, height: fixedHeight || (topLevel ? 0 : height), lining: room });
      // a lining in the way stands for the wall behind it
      const real = (guids: readonly string[]) => guids.flatMap((each) => own.find((lining) => lining.guid === each)?.hosts ?? each).join(',');
      w.upsertPset(id, FINISH_WALL_PSET, fieldRows(w, FIELDS, { room, roomName, hosts: hosts.join(','), startAt: real(hostsOf[(side + count - 1) % count]), endAt: real(hostsOf[(side + 1) % count]) }));
      return { id, guid };
    });
    settleFor(w, [level]);
    syncOpenings(w);
    bringForward(w, level, new Set(made.map(({ guid }) => guid)));
    return { id: made[0].id, ids: made.map(({ id }) => id) };
  });

/// What is mounted on a wall comes to the front of its new lining.
function bringForward(w: ModelWriter, storey: number, linings: ReadonlySet<string>): void {
  const all = finishWallsOf(w, null, readWalls(w, storey)).filter(({ guid }) => linings.has(guid));
  for (const device of readDevices(w, storey)) {
    const facing: Point = [Math.cos(device.angle), Math.sin(device.angle)];
    const over = all.find(({ hosts, a, b, t }) => {
      const u = unit(sub(b, a));
      const s = u ? dot(sub(device.at, a), u) : -1;
      return !!u && hosts.includes(device.wall) && dot(left(u), facing) > 0.9 && s >= 0 && s <= distance(a, b) && Math.abs(cross(u, sub(device.at, a))) <= t;
    });
    if (over) changeDeviceIn(w, device.guid, { at: along(device.at, facing, over.t) });
  }
}

/// Turns a lining over, so that its other side faces the room.
export const flipFinishWall = (guid: string): Operation<OpResult> =>
  op((w) => {
    const wall = readWalls(w).find((each) => each.guid === guid && each.lining) ?? refuse('model.err.nowall');
    writeSettings(w, wall, { extSide: wall.extSide === 'left' ? 'right' : 'left' });
    settleFor(w, [wall.storey]);
    return { id: wall.id, ids: [wall.id] };
  });

// Following

const ROUNDS = 8;

interface Line {
  at: Point;
  u: Point;
}

/// The face of a wall that looks at a point.
function faceTowards(wall: Wall, p: Point): Line & { n: Point } {
  const u = unit(sub(wall.b, wall.a)) ?? ([1, 0] as Point);
  const side = cross(u, sub(p, wall.a)) >= 0 ? 1 : -1;
  const n: Point = [left(u)[0] * side, left(u)[1] * side];
  return { at: along(wall.a, n, wall.t / 2), u, n };
}

/// Brings the linings of a storey back to the walls behind them. Without any, a lining goes.
function syncLinings(w: ModelWriter, storey: number): void {
  if (!inUse(w, FINISH_WALL_PSET)) return;
  const walls = readWalls(w, storey);
  const stored = finishWallsOf(w, null, walls);
  if (!stored.length) return;
  const byGuid = new Map(walls.map((wall) => [wall.guid, wall]));
  const there = (guids: readonly string[]) => guids.map((guid) => byGuid.get(guid)).find((wall) => wall && !wall.bulge);
  const middle = ({ a, b }: FinishWall): Point => [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2];
  /// The inside of a room lies to the left of its linings.
  const inside = (lining: FinishWall): Point => along(middle(lining), left(unit(sub(lining.b, lining.a)) ?? [1, 0]), lining.t);
  const own = (lining: FinishWall, host: Wall): Line => {
    // the face that it stood against, wherever the wall has gone
    const u = unit(sub(lining.b, lining.a)) ?? ([1, 0] as Point);
    const v = unit(sub(host.b, host.a)) ?? u;
    const towards = along(middle({ ...lining, a: host.a, b: host.b }), left(v), (dot(u, v) >= 0 ? 1 : -1) * host.t);
    const face = faceTowards(host, towards);
    return { at: along(face.at, face.n, lining.t / 2), u: face.u };
  };
  const meets = (lining: FinishWall, guids: readonly string[], end: Point): Line | null => {
    const host = there(guids);
    if (!host) return null;
    const beside = linings.find((other) => other.guid !== lining.guid && other.room === lining.room && other.hosts.some((guid) => guids.includes(guid)) && distance(other.a, end) + distance(other.b, end) < distance(other.a, other.b) + 2 * (lining.t + other.t));
    return beside ? own(beside, host) : faceTowards(host, inside(lining));
  };
  const crossing = ({ at, u }: Line, other: Line | null, old: Point): Point => {
    const turn = other ? cross(u, other.u) : 0;
    return other && Math.abs(turn) > 1e-6 ? along(at, u, cross(sub(other.at, at), other.u) / turn) : along(at, u, dot(sub(old, at), u));
  };
  const laid = (lining: FinishWall): FinishWall => {
    const line = own(lining, there(lining.hosts)!);
    const [a, b] = [crossing(line, meets(lining, lining.startAt, lining.a), lining.a), crossing(line, meets(lining, lining.endAt, lining.b), lining.b)];
    const still = distance(a, lining.a) < 0.05 && distance(b, lining.b) < 0.05;
    return still || distance(a, b) < LEAST_LINING || dot(sub(b, a), sub(lining.b, lining.a)) <= 0 ? lining : { ...lining, a, b };
  };
  let linings = stored.filter(({ hosts }) => there(hosts));
  // each goes by where the others are, so that a turned corner takes more than one round
  for (let round = 0; round < ROUNDS; round++) {
    const next = linings.map(laid);
    if (next.every((lining, i) => lining === linings[i])) break;
    linings = next;
  }
  const moved = linings.filter((lining) => !stored.includes(lining));
  for (const { guid, a, b } of moved) setGeom(w, byGuid.get(guid)!, a, b);
  const gone = stored.filter(({ hosts }) => !there(hosts)).map(({ guid }) => guid);
  if (gone.length) deleteWalls(w, gone);
  if (moved.length || gone.length) regenWalls(w, storey);
}

/// The linings' openings are those of the walls behind them, now.
function syncOpenings(w: ModelWriter): void {
  if (!inUse(w, FINISH_WALL_PSET)) return;
  const all = readWalls(w);
  const linings = finishWallsOf(w, null, all);
  if (!linings.length) return;
  const behind = new Set(linings.flatMap(({ hosts }) => hosts));
  const hosts = all.filter(({ guid }) => behind.has(guid));
  const openings = [...readOpenings(w, null, hosts), ...readWallOpenings(w, hosts)];
  const byId = new Map(all.map((wall) => [wall.id, wall]));
  for (const lining of linings) {
    const wall = byId.get(lining.id)!;
    const wanted = new Map(carriedOpenings(lining, hosts, openings, wall.baseOffset + wall.height).map((each) => [each.of, each]));
    for (const hole of readWallOpenings(w, [wall])) {
      const of = ownSet(w, hole.id, HOLE_PSET)?.text('Of');
      if (!of) continue; // somebody's own
      const next = wanted.get(of);
      wanted.delete(of);
      if (!next) w.dropProduct([hole.id]);
      else if (differs(hole, next)) writeHole(w, hole.id, wall, specOf(next, wall));
    }
    for (const next of wanted.values()) {
      const spec = specOf(next, wall);
      try {
        checkOpening(wall, spec);
      } catch {
        continue; // it reaches beyond the lining's own shape
      }
      w.upsertPset(putOpening(w, wall, spec), HOLE_PSET, [['Of', 'IFCIDENTIFIER', next.of]]);
    }
  }
}

const specOf = ({ offset, width, sill, height, head }: CarriedOpening, { baseOffset }: Wall): HoleSpec => {
  const foot = Math.max(sill, baseOffset);
  return { offset, width, sill: foot, height: sill + height - foot, head: head ?? null };
};

const differs = (hole: WallOpening, next: CarriedOpening): boolean =>
  (['offset', 'width', 'height', 'sill'] as const).some((key) => Math.abs(hole[key] - next[key]) > 0.5) || (hole.head?.kind ?? 'flat') !== (next.head?.kind ?? 'flat');

// before the rooms, which they make smaller
ofStorey.unshift((w, storey) => syncLinings(w, storey));
steps.linings = syncOpenings;
