/// Moving, turning, mirroring, scaling and arraying elements: one undo step each, whoever made the elements.

import type { Point } from '../../../base/plane';
import { refuse } from '../../../base/refusal';
import { planMap } from '../../model/storey-frames';
import { pinGuard } from '../../model/pins';
import { settleFor } from '../../walls/settle';
import { noteStorey, readWalls } from '../../walls/wall-model';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { carryLoops, laidAmong, loopsOfMoved } from './carried-rooms';
import { putRooms, type TakenRoom } from './copied-rooms';
import { putCopy, takeCopy } from './copies';
import { byKind, moveOthers, type MotionContext } from './kinds';
import { worldOf } from '../../model/moving/matrices';
import { followMovedWalls } from './moved-walls';
import { inPlanOf, shift, type Motion } from '../../model/moving/motions';

/// In whose plan a motion is meant. Without one it is that of each element's own storey.
export interface InPlan {
  plan?: string; // GlobalId
}

function contextOf(w: ModelWriter, motion: Motion, plan: number | null): MotionContext {
  const known = new Map<number, Motion>();
  const on = (storey: number) => {
    if (plan === null || storey === plan || w.file.type(storey) !== 'IFCBUILDINGSTOREY') return motion;
    let own = known.get(storey);
    if (!own) known.set(storey, (own = inPlanOf(motion, planMap(w, storey, plan), planMap(w, plan, storey))));
    return own;
  };
  const frame = plan ?? w.index.ofType('IFCBUILDINGSTOREY')[0];
  return { on, world: worldOf(motion, frame === undefined ? w.storeyWorld(0) : w.storeyWorld(frame)) };
}

/// What parts stand for: the pipe run, stair or the like that was drawn, and is written anew with all its parts.
function drawnWholes(w: ModelWriter, ids: Iterable<number>): Set<number> {
  const drawn = new Map<number, boolean>();
  const isDrawn = (whole: number): boolean => {
    const known = drawn.get(whole) ?? (w.read.is(whole, 'IFCELEMENT') && byKind(w, [whole]).kinds.some(({ kind: { kind } }) => kind !== 'framing' && kind !== 'item'));
    drawn.set(whole, known);
    return known;
  };
  const up = (id: number): number => {
    const whole = w.read.r(w.relationsOf(id, 'IFCRELAGGREGATES', 'RelatedObjects')[0], 'RelatingObject');
    return whole !== undefined && isDrawn(whole) ? up(whole) : id;
  };
  return new Set([...ids].map(up));
}

/// Elements without those that stand in, or belong to, another one of them.
export function outermost(w: ModelWriter, ids: Iterable<number>): number[] {
  const all = drawnWholes(w, ids);
  const { filledBy, voidHost } = w.hostIndex();
  const above = (id: number): number | undefined => {
    const up = filledBy.get(id) ?? voidHost.get(id);
    if (up !== undefined) return up;
    const [relation] = w.relationsOf(id, 'IFCRELAGGREGATES', 'RelatedObjects');
    const whole = w.read.r(relation, 'RelatingObject');
    return whole !== undefined && w.read.is(whole, 'IFCELEMENT') ? whole : undefined;
  };
  return [...all].filter((id) => {
    for (let at = above(id), steps = 0; at !== undefined && steps < 50; at = above(at), steps++) if (all.has(at)) return false;
    return true;
  });
}

interface Step {
  ids: readonly number[];
  motion: Motion;
}

/// Elements that bound rooms or are laid by them: their storey is settled with them.
const BOUNDS = /^IFC(WALL|CURTAINWALL|SLAB|ROOF|COVERING|VIRTUALELEMENT|DOOR|WINDOW)/;

/// Moves elements inside a run, each group by its own motion, and brings in step what follows them. Copies take
/// nothing along that belongs to their sources.
export function transformIn(w: ModelWriter, steps: readonly Step[], { plan = null, fresh = false }: { plan?: number | null; fresh?: boolean } = {}): void {
  const all = new Set(steps.flatMap(({ ids }) => ids));
  const walls = readWalls(w).filter(({ id }) => all.has(id));
  const moved = new Set(walls.map(({ guid }) => guid));
  const storeys = [...new Set(walls.map(({ storey }) => storey))];
  for (const storey of storeys) noteStorey(w, storey); // a wall of another program keeps its body, and only its placement is written
  const before = fresh ? [] : storeys.map((storey) => readWalls(w, storey));
  const rooms = fresh || steps.length > 1 ? [] : storeys.map((storey) => ({ storey, followers: loopsOfMoved(w, storey, moved) }));
  for (const { ids, motion } of steps) {
    const context = contextOf(w, motion, plan);
    const { kinds, rest } = byKind(w, ids);
    const laid = fresh ? laidAmong(w, new Set(ids)) : [];
    if (rest.size) moveOthers(w, rest, context);
    for (const { storey, followers } of rooms) carryLoops(w, followers, context.on(storey));
    for (const one of laid) carryLoops(w, [one], context.on(w.storeyOfId(one.id) ?? 0));
    for (const { kind, ids: own } of kinds) kind.move(w, own, context);
  }
  for (const list of before) followMovedWalls(w, list, list.filter(({ guid }) => moved.has(guid)).map(({ guid }) => guid));
  const touched = [...all].filter((id) => BOUNDS.test(w.file.type(id) ?? '')).flatMap((id) => w.storeyOfId(id) ?? []);
  settleFor(w, new Set([...storeys, ...touched]));
}

const idsOf = (w: ModelWriter, guids: readonly string[]): number[] => [...new Set(guids)].flatMap((guid) => w.productByGuid(guid) ?? w.byGuid(guid) ?? []);

function movable(w: ModelWriter, guids: readonly string[]): number[] {
  const ids = outermost(w, idsOf(w, guids)).filter((id) => !SPATIAL.test(w.file.type(id) ?? ''));
  if (!ids.length) refuse('model.move.nothing');
  const laid = byKind(w, ids).kinds.find(({ kind, ids: own }) => kind.kind === 'laid' && own.size === ids.length);
  if (laid) refuse(laid.kind.stays ?? 'model.move.laid');
  return ids;
}
const SPATIAL = /^IFC(PROJECT|SITE|BUILDING|BUILDINGSTOREY)$/;

const planOf = (w: ModelWriter, { plan }: InPlan): number | null => (plan === undefined ? null : w.byGuid(plan));

function named(w: ModelWriter, ids: readonly number[]): Map<string, number> {
  return new Map(ids.map((id) => [w.guidOf(id) ?? '', id]));
}

/// Turns, mirrors, scales or shifts elements, or copies of them.
export const xformElements = (guids: readonly string[], motion: Motion, { copy = false, ...where }: { copy?: boolean } & InPlan = {}) =>
  op((w) => {
    const ids = movable(w, guids);
    if (copy) return copies(w, ids, [motion], planOf(w, where));
    for (const id of ids) pinGuard(w, id);
    transformIn(w, [{ ids, motion }], { plan: planOf(w, where) });
    return { id: ids[0], ids, made: new Map<string, number>() };
  });

/// Copies of elements through each motion of a list.
export const arrayElements = (guids: readonly string[], motions: readonly Motion[], where: InPlan = {}) =>
  op((w) => {
    const ids = movable(w, guids);
    if (!motions.length) refuse('model.array.err.count');
    return copies(w, ids, motions, planOf(w, where));
  });

interface CopyStep extends Step {
  rooms: readonly TakenRoom[];
}

function copied(w: ModelWriter, ids: readonly number[], motion: Motion): CopyStep {
  const taken = takeCopy(w, ids);
  const made = putCopy(w, taken);
  return { ids: ids.flatMap((id) => made.get(id) ?? []), motion, rooms: taken.rooms };
}

/// Takes copies to their places, and gives them with the rooms that they enclose.
function placeCopies(w: ModelWriter, steps: readonly CopyStep[], plan: number | null): number[] {
  transformIn(w, steps, { plan, fresh: true });
  const all = steps.flatMap(({ ids, motion, rooms }) => {
    if (!rooms.length) return ids;
    const { on } = contextOf(w, motion, plan);
    return [...ids, ...putRooms(w, rooms, ({ storey, seed }) => ({ storey, at: on(storey).pt(seed) })).values()];
  });
  if (!all.length) refuse('model.move.nothing'); // shafts and other cuts can't be copied alone
  return all;
}

function copies(w: ModelWriter, ids: readonly number[], motions: readonly Motion[], plan: number | null) {
  const all = placeCopies(w, motions.map((motion) => copied(w, ids, motion)), plan);
  return { id: all[0], ids: all, made: named(w, all) };
}

export interface ElementMove {
  guid: string;
  dx: number;
  dy: number;
}

/// Shifts elements, or copies of them, each by its own way.
export const moveElements = (moves: readonly ElementMove[], { copy = false, ...where }: { copy?: boolean } & InPlan = {}) =>
  op((w) => {
    const ways = new Map<string, { by: Point; guids: string[] }>();
    for (const { guid, dx, dy } of moves) {
      const way = ways.get(`${dx} ${dy}`) ?? { by: [dx, dy], guids: [] };
      way.guids.push(guid);
      ways.set(`${dx} ${dy}`, way);
    }
    const inside = new Set(movable(w, moves.map(({ guid }) => guid)));
    const steps = [...ways.values()].map(({ by, guids }): Step => ({ ids: outermost(w, idsOf(w, guids)).filter((id) => inside.has(id)), motion: shift(...by) })).filter(({ ids }) => ids.length);
    if (!copy) for (const id of inside) pinGuard(w, id);
    const plan = planOf(w, where);
    if (!copy) transformIn(w, steps, { plan });
    const ids = copy ? placeCopies(w, steps.map((step) => copied(w, step.ids, step.motion)), plan) : steps.flatMap((step) => step.ids);
    return { id: ids[0] ?? null, ids, made: copy ? named(w, ids) : new Map<string, number>() };
  });
