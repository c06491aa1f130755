/// The operations that draw and change walls, each one undo step. Redone, they make the same GlobalIds again.

import type { Segment } from '../../base/arcs';
import type { MovePlan } from './square';
import { refuse } from '../../base/refusal';
import { isPinned, pinGuard } from '../model/pins';
import { storeyId } from '../write/elements';
import { op, type Operation, type OpResult } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { followHolds, holdPlan } from './wall-holds';
import { joinName, JOIN_STYLES, readJoinRecords, type JoinRecord } from './join-records';
import { regenWalls } from './regen';
import { keepRows } from './dimension-rows';
import { afterWallMove } from './openings/keep-place';
import { reachWalls } from './reach';
import { settleFor } from './settle';
import type { JoinStyle, LocationLine, Side, Wall, WallType } from './wall';
import { deleteWalls, movesHeld, updateWall, updateWalls, type UpdateOptions, type WallChanges } from './wall-edit';
import { addWall, readWalls, setGeom } from './wall-model';
import { wallType, writeAssembly } from './wall-types';
import { validateAssembly } from './assemblies';
import { rejoinCorners, rejoinFaces } from './rejoin';

type Made = Operation<OpResult & Required<Pick<OpResult, 'made'>>>;

export interface DrawSegment extends Pick<Segment, 'a' | 'b'> {
  bulge?: number;
  typeKey?: string;
  extSide?: Side;
  guid?: string;
  justification?: LocationLine;
}

export interface DrawSpec {
  storey: string; // GlobalId
  segs: readonly DrawSegment[];
  typeKey: string;
  baseOffset?: number;
  topLevel?: string;
  topOffset?: number;
  height?: number;
  extSide?: Side;
}

export function drawWalls({ storey, segs, typeKey, extSide = 'left', ...common }: DrawSpec): Made {
  const drawn = segs.map((seg) => ({ ...seg }));
  return op((w) => {
    const level = storeyId(w, storey);
    const made = drawn.map((seg) => addWall(w, { typeKey, extSide, ...common, ...seg, storey: level }));
    reachWalls(w, level, made.map((each) => each.guid));
    settleFor(w, [level]);
    const ids = made.map(({ id }) => id);
    return { id: ids.at(-1) ?? null, ids };
  });
}

/// Changes a wall. What was joined to it follows, and what stands in it stays in place.
export function changeWall(guid: string, changes: WallChanges, options: UpdateOptions = {}): Operation {
  return op((w) => {
    const { wall, walls } = wallWithStorey(w, guid);
    change(w, walls, [guid], () => updateWall(w, guid, changes, options).guids, remakes(changes));
    return { id: wall.id, ids: [wall.id] };
  });
}

const remakes = (changes: WallChanges): boolean => changes.typeKey !== undefined || changes.taper !== undefined || changes.refreshType === true;

/// Runs a change of walls, which gives those that changed, and brings everything up to date that follows them: the
/// walls held to them, what stands in them, joins, bodies and rooms.
function change(w: ModelWriter, before: readonly Wall[], driven: readonly string[], work: () => string[], rethick = false): void {
  const old = new Map(before.map((wall) => [wall.guid, wall]));
  if (rethick) w.partMaterials([...new Set(driven)].flatMap((guid) => old.get(guid)?.id ?? []));
  const changed = new Set(work());
  for (const storey of new Set(driven.flatMap((guid) => old.get(guid)?.storey ?? []))) reachWalls(w, storey, driven, old);
  for (const guid of followHolds(w, before, [...changed], driven)) changed.add(guid);
  const rejoined = rejoinFaces(w, before, changed);
  for (const { guid } of rejoined) changed.add(guid);
  afterWallMove(w, [...before, ...rejoined], null, changed, rethick);
  keepRows(w, before, changed);
  settleFor(w, new Set(before.filter(({ guid }) => changed.has(guid)).map(({ storey }) => storey)), changed);
}

/// A wall by GlobalId with all of its storey.
function wallWithStorey(w: ModelWriter, guid: string): { wall: Wall; walls: Wall[] } {
  const id = w.byGuid(guid);
  const storey = id === null ? null : w.storeyOf(id);
  const walls = storey === null ? [] : readWalls(w, storey);
  return { wall: walls.find((each) => each.guid === guid) ?? refuse('model.err.nowall'), walls };
}

/// How many walls the last `changeWalls` left out because they are pinned.
export const pinnedLeftOut = { n: 0 };

export function changeWalls(guids: readonly string[], changes: WallChanges): Operation {
  return op((w) => {
    const wanted = new Set(guids);
    const all = readWalls(w);
    const walls = all.filter(({ guid }) => wanted.has(guid));
    const free = movesHeld(changes) ? walls.filter(({ id }) => !isPinned(w, id)) : walls;
    pinnedLeftOut.n = walls.length - free.length;
    if (walls.length && !free.length) pinGuard(w, walls[0].id);
    if (changes.typeKey === undefined) {
      const work = () => {
        updateWalls(w, free, changes);
        return free.map(({ guid }) => guid);
      };
      change(w, walls, guids, work, remakes(changes));
    } else giveType(w, all, free, changes);
    return { id: walls[0]?.id ?? null, ids: walls.map(({ id }) => id) };
  });
}

/// Gives some of all walls a type. Walls of another thickness meet elsewhere, and what stands in them is remade.
function giveType(w: ModelWriter, all: readonly Wall[], walls: readonly Wall[], changes: WallChanges, previousType?: WallType | null): void {
  const guids = walls.map(({ guid }) => guid);
  const work = () => {
    updateWalls(w, walls, changes, previousType);
    return [...new Set([...guids, ...rejoinCorners(w, all, guids)])];
  };
  change(w, all, guids, work, true);
}

/// Gives walls a type inside another operation's run.
export function retypeWallsIn(w: ModelWriter, guids: readonly string[], typeKey: string): { id: number | null; ids: number[] } {
  const wanted = new Set(guids);
  const all = readWalls(w);
  const given = all.filter(({ guid }) => wanted.has(guid));
  giveType(w, all, given, { typeKey });
  return { id: given[0]?.id ?? null, ids: given.map(({ id }) => id) };
}

/// Saves an assembly as the wall type of its key. Walls that have it, and those assigned to it, follow.
export function saveWallAssembly(input: unknown, assign: readonly string[] = []): Operation<OpResult & { made: Map<string, number>; typeId: number }> {
  const recipe = validateAssembly(input);
  return op((w) => {
    const previousType = wallType(recipe.key, w);
    const assigned = new Set(assign);
    const walls = readWalls(w);
    const affected = walls.filter(({ guid, typeKey }) => typeKey === recipe.key || assigned.has(guid));
    const { id: typeId } = writeAssembly(w, recipe);
    giveType(w, walls, affected, { typeKey: recipe.key, refreshType: true }, previousType);
    return { typeId, id: affected[0]?.id ?? null, ids: affected.map(({ id }) => id) };
  });
}

/// Moves walls as a plan says, from one wall on.
export function changeWallsBy(guid: string, plan: (walls: readonly Wall[]) => MovePlan): Operation {
  return op((w) => {
    // of its own storey only: in files of other programs walls above each other meet nowhere but in the plan
    const { wall, walls } = wallWithStorey(w, guid);
    const moves = holdPlan(w, walls, plan(walls), [guid]);
    const moved = walls.filter((each) => moves.has(each.guid));
    change(w, moved, moved.map((each) => each.guid), () => {
      for (const each of moved) setGeom(w, each, moves.get(each.guid)!.a, moves.get(each.guid)!.b);
      return moved.map((each) => each.guid);
    });
    return { id: wall.id, ids: [wall.id] };
  });
}

export function removeWalls(guids: readonly string[]): Operation {
  return op((w) => {
    settleFor(w, deleteWalls(w, guids).storeys);
    return { id: null, ids: [] };
  });
}

/// Chooses how a corner is formed, or which of two crossing walls runs through.
export function setJoinStyle(key: string, { style = 'mitre', through = null }: { style?: JoinStyle; through?: string | null }): Operation {
  return op((w) => {
    const [first, second] = key.split('|').map((half) => half.slice(0, half.lastIndexOf(':')));
    const id = w.byGuid(first) ?? refuse('model.err.nojoin');
    const storey = w.storeyOf(id) ?? refuse('model.err.nojoin');
    const find = (): JoinRecord | undefined => readJoinRecords(w).find((join) => join.key === key);
    if (!find()) regenWalls(w, storey); // a model from before there were records
    const join = find() ?? refuse('model.err.nojoin');
    const known = JOIN_STYLES.includes(style) ? style : 'mitre';
    if (join.kind === 'T' && known !== 'mitre') refuse('walls.err.tjoin');
    w.write({ ...w.touch(join.relId), Name: w.L(joinName(join.kind, known, through === join.b.guid ? 2 : 1)) });
    settleFor(w, [storey], [first, second]);
    return { id, ids: [id, w.byGuid(second)].filter((each) => each !== null) };
  });
}
