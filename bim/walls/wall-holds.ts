/// Locks of walls in the model: they are stored with the project, travel with every move of a wall, and follow
/// their grid lines.

import { along, dot, left, mix, sub, unit, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { gridFollowers, readGrids, toPlan } from '../model/grids';
import { mergeJournals, type Journal } from '../write/journal';
import { op, type ModelHandle, type Operation, type OpResult } from '../write/operation';
import type { ModelWriter } from '../write/writer';
import { readWallDimensions, resolveDimension } from './dimensions';
import { alignDistance, chainOf, keep, PASSES, type Hold, type HoldContext, type HoldRef, type Line, type MeasuredDimension } from './hold';
import { afterWallMove } from './openings/keep-place';
import { settleFor } from './settle';
import { applyPlan, joinedAt, squareMove, type MovePlan } from './square';
import { facesAt } from './taper';
import type { Wall } from './wall';
import { readWalls, setGeom } from './wall-model';

const HOLDS_PSET = 'Orvane_WallHolds';

export function readHolds(w: ModelWriter): Hold[] {
  const [project] = w.index.ofType('IFCPROJECT');
  const text = project === undefined ? null : w.readPset(project, HOLDS_PSET)?.Holds;
  try {
    const list: unknown = JSON.parse(typeof text === 'string' && text ? text : '[]');
    return Array.isArray(list) ? list.filter((hold): hold is Hold => ['line', 'end', 'dim', 'eq'].includes(hold?.kind) && typeof hold.id === 'string') : [];
  } catch {
    return [];
  }
}

export function writeHoldsIn(w: ModelWriter, holds: readonly Hold[]): void {
  const [project] = w.index.ofType('IFCPROJECT');
  if (project === undefined || (!holds.length && !w.defNamed(project, HOLDS_PSET))) return;
  w.upsertPset(project, HOLDS_PSET, [['Holds', 'IFCTEXT', JSON.stringify(holds)]]);
}

/// The holds whose walls, dimensions and grid lines still exist.
export function liveHolds(w: ModelWriter, holds: readonly Hold[] = readHolds(w)): Hold[] {
  if (!holds.length) return [];
  const there = (guid: string | undefined) => guid !== undefined && w.productByGuid(guid) !== null;
  const tags = new Set(readGrids(w).flatMap(({ axes }) => axes.map(({ tag }) => tag)));
  return holds.filter(({ kind, wall, dim, dims = [], walls = [], to }) => {
    const subject = kind === 'eq' ? dims.length > 0 && [...dims, ...walls].every(there) : kind === 'dim' ? there(dim) : there(wall);
    return subject && (!to || ('grid' in to ? tags.has(to.grid) : there(to.wall)));
  });
}

const subjectOf = ({ kind, dims, wall, dim, end, to }: Omit<Hold, 'id'>): string => JSON.stringify([kind, dims, wall, dim, end, to]);

/// The axis of a wall, or one of its faces.
export function wallLine(wall: Wall, ref: HoldRef): Line {
  const u = unit(sub(wall.b, wall.a)) ?? [1, 0];
  const { yl, yr } = facesAt(wall, 0);
  return { p: along(wall.a, left(u), ref === 'left' ? yl : ref === 'right' ? yr : 0), u };
}

/// What the solver asks about a storey.
export function holdCtx(w: ModelWriter, storey: number): HoldContext {
  let grids: ReturnType<typeof readGrids> | null = null;
  let dimensions: ReturnType<typeof readWallDimensions> | null = null;
  return {
    lineOf: wallLine,
    grid: (tag) => {
      grids ??= toPlan(w, storey, readGrids(w));
      const axis = grids.flatMap(({ axes }) => axes).find((each) => each.tag === tag);
      const u = axis && unit(sub(axis.b, axis.a));
      return axis && u ? { p: axis.a, u } : null;
    },
    dim: (guid, walls) => measured((dimensions ??= readWallDimensions(w)).find((each) => each.guid === guid), walls),
    move: squareMove,
  };
}

function measured(dimension: ReturnType<typeof readWallDimensions>[number] | undefined, walls: readonly Wall[]): MeasuredDimension | null {
  if (!dimension || dimension.issue !== undefined) return null;
  const { status, value, a, b } = resolveDimension(dimension, walls);
  const [one, two] = dimension.refs;
  return status === 'ok' && a && b && value !== undefined ? { value, a, b, walls: [one.wall, two.wall] } : null;
}

/// A move plan extended by the walls that are held to the moved ones. The driven walls stay where the plan puts them.
export function holdPlan(w: ModelWriter, walls: readonly Wall[], plan: MovePlan, driven: Iterable<string> = []): MovePlan {
  const first = walls.find(({ guid }) => plan.has(guid));
  const holds = first ? liveHolds(w) : [];
  if (!first || !holds.length) return plan;
  return keep(walls.filter(({ storey }) => storey === first.storey), holds, plan, holdCtx(w, first.storey), { driven });
}

/// Moves the walls that are held to changed ones, inside the change's run, and gives their GlobalIds.
export function followHolds(w: ModelWriter, before: readonly Wall[], changed: readonly string[], driven: Iterable<string>): string[] {
  if (!changed.length || !readHolds(w).length) return [];
  const storeys = new Set(before.filter(({ guid }) => changed.includes(guid)).map(({ storey }) => storey));
  return [...storeys].flatMap((storey) => {
    const now = readWalls(w, storey);
    const plan: MovePlan = new Map(now.filter(({ guid }) => changed.includes(guid)).map(({ guid, a, b }) => [guid, { a, b }]));
    return writePlan(w, now, holdPlan(w, now, plan, driven));
  });
}

/// Gives walls the ends of a plan and tells which moved.
function writePlan(w: ModelWriter, walls: readonly Wall[], plan: MovePlan): string[] {
  const moved = applyPlan(walls, plan);
  return walls.flatMap((wall, i) => {
    const { a, b } = moved[i];
    const still = [a[0] - wall.a[0], a[1] - wall.a[1], b[0] - wall.b[0], b[1] - wall.b[1]].every((d) => Math.abs(d) < 1e-6);
    if (still) return [];
    setGeom(w, wall, a, b);
    return [wall.guid];
  });
}

// Operations

type HoldSpec = Omit<Hold, 'id'>;

/// The middles of the dimensions that are locked, or kept equal.
export function heldDimensions(w: ModelWriter, holds: readonly Hold[], walls: readonly Wall[]): Point[] {
  const guids = new Set(holds.flatMap(({ dim, dims = [] }) => (dim ? [dim, ...dims] : dims)));
  if (!guids.size) return [];
  return readWallDimensions(w).flatMap((dimension) => {
    const found = guids.has(dimension.guid) ? measured(dimension, walls) : null;
    return found ? [mix(found.a, found.b, 0.5)] : [];
  });
}

export function addHold(spec: HoldSpec): Operation<OpResult & { made: Map<string, number>; hold: Hold }> {
  const given = { ...spec };
  return op((w) => {
    const hold: Hold = { ...given, id: `h-${String(w.guid().value)}` };
    if (hold.kind === 'end' && !hold.at) {
      const wall = readWalls(w).find(({ guid }) => guid === hold.wall) ?? refuse('model.err.nowall');
      hold.at = wall[hold.end ?? 'a'];
    }
    if (hold.kind === 'dim' && hold.off === undefined) hold.off = dimensionIn(w, hold.dim ?? '')?.value;
    writeHoldsIn(w, [...liveHolds(w).filter((each) => subjectOf(each) !== subjectOf(hold)), hold]);
    return { hold, id: null, ids: [] };
  });
}

function dimensionIn(w: ModelWriter, guid: string): MeasuredDimension | null {
  return measured(readWallDimensions(w).find((each) => each.guid === guid), readWalls(w));
}

export function removeHolds(ids: readonly string[]): Operation {
  return op((w) => {
    writeHoldsIn(w, liveHolds(w).filter(({ id }) => !ids.includes(id)));
    return { id: null, ids: [] };
  });
}

/// Moves walls so that dimensions between them become equal, and keeps them so.
export function makeEqual(dims: readonly string[]): Operation<OpResult & { made: Map<string, number>; hold: Hold }> {
  return op((w) => {
    const chain = chainOf(dims.map((id) => ({ id, r: dimensionIn(w, id) }))) ?? refuse('walls.err.nochain');
    const hold: Hold = { id: `h-${String(w.guid().value)}`, kind: 'eq', ...chain };
    const others = liveHolds(w).filter((each) => subjectOf(each) !== subjectOf(hold));
    const ids = moveToHolds(w, [...others, hold], [chain.walls[0], chain.walls[chain.walls.length - 1]]);
    writeHoldsIn(w, [...others, hold]);
    return { hold, id: ids[0] ?? null, ids };
  });
}

/// Moves walls so that holds come true, and gives the lines of those moved. The driven ones stay.
function moveToHolds(w: ModelWriter, holds: readonly Hold[], driven: readonly string[]): number[] {
  const all = readWalls(w);
  const first = all.find(({ guid }) => guid === driven[0]) ?? refuse('model.err.nowall');
  const walls = all.filter(({ storey }) => storey === first.storey);
  const moved = writePlan(w, walls, keep(walls, holds, new Map(), holdCtx(w, first.storey), { driven }));
  afterWallMove(w, walls, null, moved);
  settleFor(w, [first.storey], moved);
  return moved.flatMap((guid) => w.byGuid(guid) ?? []);
}

/// Moves the second wall of a dimension so that it reads a value. A lock on the dimension keeps the new value.
export function setDimension(dim: string, value: number): Operation {
  return op((w) => {
    if (!(value >= 1)) refuse('model.err.length');
    const { walls } = dimensionIn(w, dim) ?? refuse('walls.err.dimension');
    if (walls[0] === walls[1]) refuse('walls.err.onewall');
    const holds = liveHolds(w);
    const isOwn = (hold: Hold) => hold.kind === 'dim' && hold.dim === dim;
    const wanted: Hold = { ...(holds.find(isOwn) ?? { id: '', kind: 'dim', dim }), off: value };
    const others = holds.filter((hold) => !isOwn(hold));
    const ids = moveToHolds(w, [wanted, ...others], [walls[0]]);
    if (wanted.id) writeHoldsIn(w, [...others, wanted]);
    return { id: ids[0] ?? null, ids };
  });
}

/// Moves a wall onto a line and locks it there, as one step; null when there is neither to do.
export function alignRun(
  guid: string,
  distance: number,
  spec: HoldSpec | null,
  change: (guid: string, plan: (walls: readonly Wall[]) => MovePlan) => Operation,
  merge: (a: Journal, b: Journal) => Journal = mergeJournals,
): Operation | null {
  const move = Math.abs(distance) > 0.01 ? change(guid, (walls) => squareMove(walls, guid, distance)) : null;
  const lock = spec && addHold(spec);
  if (!move || !lock) return move ?? lock;
  return (editor: ModelHandle) => {
    const moved = move(editor);
    const locked = lock(editor);
    return { ...locked, id: moved.id, ids: moved.ids, journal: merge(moved.journal, locked.journal) };
  };
}

// Grid lines

/// Lets the walls held to a grid line follow it, inside the operation that moved or renamed the line.
export function afterGridMove(w: ModelWriter, oldTag: string, newTag = oldTag): string[] {
  const holds = readHolds(w);
  if (!holds.length) return [];
  const named = holds.map((hold): Hold => (hold.to && 'grid' in hold.to && hold.to.grid === oldTag ? { ...hold, to: { grid: newTag } } : hold));
  if (oldTag !== newTag) writeHoldsIn(w, named);
  const isHeld = ({ to }: Hold) => !!to && 'grid' in to && to.grid === newTag;
  const held = liveHolds(w, named).filter(isHeld);
  const guids = new Set(held.map(({ wall }) => wall));
  const walls = readWalls(w);
  const moved: string[] = [];
  for (const storey of new Set(walls.filter(({ guid }) => guids.has(guid)).map((wall) => wall.storey))) {
    const here = walls.filter((wall) => wall.storey === storey);
    const ctx = holdCtx(w, storey);
    const plan = followGrid(here, held, ctx);
    const others = liveHolds(w, named).filter(({ to }) => !to || !('grid' in to));
    const whole = keep(here, others, plan, ctx, { driven: here.filter(({ guid }) => guids.has(guid)).map(({ guid }) => guid) });
    const changed = writePlan(w, here, whole);
    if (!changed.length) continue;
    afterWallMove(w, here, null, changed);
    settleFor(w, [storey], changed);
    moved.push(...changed);
  }
  return moved;
}

/// The walls held to grid lines lie on them again: moved aside, or turned with a line that was turned. What met their
/// ends goes along.
function followGrid(walls: readonly Wall[], held: readonly Hold[], ctx: HoldContext): MovePlan {
  const turned: MovePlan = new Map();
  const rest = held.filter(({ wall: guid, to, ref = 'center', off = 0 }) => {
    const wall = walls.find((each) => each.guid === guid);
    const target = wall && to && 'grid' in to ? ctx.grid(to.grid) : null;
    const line = wall && ctx.lineOf(wall, ref);
    if (!wall || !target || !line || wall.bulge || alignDistance(line, target) !== null) return true;
    const way = Math.sign(dot(line.u, target.u)) || 1;
    const aside = off - way * dot(sub(line.p, wall.a), left(line.u));
    for (const end of ['a', 'b'] as const) {
      const p = along(along(target.p, target.u, dot(sub(wall[end], target.p), target.u)), left(target.u), aside);
      for (const each of [{ w: wall, end }, ...joinedAt(walls, wall[end], wall.guid)]) {
        const known = turned.get(each.w.guid) ?? { a: each.w.a, b: each.w.b };
        turned.set(each.w.guid, { ...known, [each.end]: p });
      }
    }
    return false;
  });
  // each wall may take a pass of its own
  return keep(walls, rest, turned, ctx, { driven: turned.keys(), passes: rest.length + PASSES });
}

/// The locks to grid lines go with the lines.
export function afterGridRemove(w: ModelWriter, tags: readonly string[]): void {
  const holds = readHolds(w);
  const left = holds.filter(({ to }) => !to || !('grid' in to) || !tags.includes(to.grid));
  if (left.length < holds.length) writeHoldsIn(w, left);
}

gridFollowers.moved = (w, oldTag, newTag) => void afterGridMove(w, oldTag, newTag);
gridFollowers.removed = afterGridRemove;

