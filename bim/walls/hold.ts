/// Keeping locks between walls while walls move: the solver. A hold that a move breaks is put right by moving the
/// wall that is held, or the move is refused. Nothing here reads the model.

import { cross, distance, dot, left, sub, unit, type Point } from '../../base/plane';
import { refuse } from '../../base/refusal';
import { applyPlan, type MovePlan } from './square';
import type { End, Wall } from './wall';

export type HoldRef = 'center' | 'left' | 'right';
export type HoldTarget = { grid: string } | { wall: string; ref: HoldRef };

export interface Hold {
  id: string;
  kind: 'line' | 'end' | 'dim' | 'eq';
  wall?: string; // GlobalId
  ref?: HoldRef;
  end?: End;
  at?: Point; // where a held end stays
  to?: HoldTarget;
  off?: number; // mm; for a dimension the value that it keeps
  dim?: string;
  dims?: string[];
  walls?: string[]; // the chain between equal dimensions
}

export interface Line {
  p: Point;
  u: Point;
}

export interface MeasuredDimension {
  value: number;
  a: Point;
  b: Point;
  walls: [string, string];
}

export interface HoldContext {
  lineOf: (wall: Wall, ref: HoldRef) => Line;
  grid: (tag: string) => Line | null;
  dim: (guid: string, walls: readonly Wall[]) => MeasuredDimension | null;
  move: (walls: readonly Wall[], guid: string, by: number) => MovePlan;
}

export const PASSES = 12;
/// A follower that runs nearly along the held distance cannot put it right.
const LEVER = 0.05;
const HELD = 0.01; // mm
const PARALLEL = Math.sin(Math.PI / 360); // half a degree

/// How a broken hold can be put right.
interface Broken {
  follower: string | null;
  err: number;
  target?: Line; // a line hold's target
  dim?: MeasuredDimension;
  first?: boolean; // the follower holds the dimension's first point
}

function check(hold: Hold, walls: readonly Wall[], ctx: HoldContext, driven: ReadonlySet<string>): Broken | null {
  const wallOf = (guid: string | undefined) => walls.find((wall) => wall.guid === guid);
  const free = (...guids: (string | undefined)[]) => guids.find((guid) => guid && wallOf(guid) && !driven.has(guid)) ?? null;
  const wall = wallOf(hold.wall);

  if (hold.kind === 'end') {
    return wall && hold.end && hold.at && distance(wall[hold.end], hold.at) > HELD ? { follower: null, err: 0 } : null;
  }
  if (hold.kind === 'line') {
    if (!wall || !hold.to) return null;
    const other = 'wall' in hold.to ? wallOf(hold.to.wall) : undefined;
    const target = 'grid' in hold.to ? ctx.grid(hold.to.grid) : other && ctx.lineOf(other, hold.to.ref);
    if (!target) return null;
    const line = ctx.lineOf(wall, hold.ref ?? 'center');
    const n = left(target.u);
    const err = dot(sub(line.p, target.p), n) - (hold.off ?? 0);
    if (Math.abs(cross(line.u, target.u)) > PARALLEL) return { follower: null, err };
    if (Math.abs(err) <= HELD) return null;
    const follower = free(wall.guid, other?.guid);
    // the target's own wall moves the other way
    return { follower, err: follower === wall.guid ? err : -err, target };
  }
  if (hold.kind === 'dim') {
    const dim = hold.dim ? ctx.dim(hold.dim, walls) : null;
    const err = dim ? dim.value - (hold.off ?? dim.value) : 0;
    if (!dim || Math.abs(err) <= HELD) return null;
    const follower = free(dim.walls[1], dim.walls[0]);
    return { follower, err, dim, first: follower === dim.walls[0] };
  }

  // equal dimensions: the outer walls stay and the ones between share the room evenly
  const dims = (hold.dims ?? []).map((guid) => ctx.dim(guid, walls));
  const chain = hold.walls ?? [];
  if (dims.some((dim) => !dim) || chain.length !== dims.length + 1) return null;
  const found = dims as MeasuredDimension[];
  const even = found.reduce((sum, { value }) => sum + value, 0) / found.length;
  for (const [i, dim] of found.entries()) {
    const err = dim.value - even;
    if (Math.abs(err) <= HELD) continue;
    const follower = free(i < found.length - 1 ? chain[i + 1] : undefined, i > 0 ? chain[i] : undefined);
    return { follower, err, dim, first: follower === dim.walls[0] };
  }
  return null;
}

/// How far the follower of a broken hold must move to its left, or null when it can't put it right.
export function followMove({ follower, err, target, dim, first }: Broken, walls: readonly Wall[]): number | null {
  const wall = walls.find(({ guid }) => guid === follower);
  const u = wall && !wall.bulge ? unit(sub(wall.b, wall.a)) : null;
  if (!u) return null;
  const n = left(u);
  const e = dim ? unit(sub(dim.b, dim.a)) : target ? left(target.u) : null;
  const k = e ? dot(n, e) : 0;
  if (Math.abs(k) < LEVER) return null;
  const by = dim && first ? err / k : -err / k;
  return Number.isFinite(by) ? by : null;
}

/// A move plan with the walls that follow it, so that every hold stays true; or a refusal that names the hold.
export function keep(
  walls: readonly Wall[],
  holds: readonly Hold[],
  plan: MovePlan,
  ctx: HoldContext,
  { driven = [], passes = PASSES }: { driven?: Iterable<string>; passes?: number } = {},
): MovePlan {
  const result: MovePlan = new Map(plan);
  const fixed = new Set(driven);
  if (!holds.length) return result;
  for (let pass = 0; pass < passes; pass++) {
    const now = applyPlan(walls, result);
    let broken: Broken | null = null;
    const hold = holds.find((each) => (broken = check(each, now, ctx, fixed)));
    if (!hold || !broken) return result;
    const { follower } = broken as Broken;
    const by = follower === null ? null : followMove(broken, now);
    if (follower === null || by === null) refuse('walls.err.hold', { hold: hold.id, name: describe(hold, walls) });
    for (const [guid, ends] of ctx.move(now, follower, by)) result.set(guid, ends);
    fixed.add(follower);
  }
  return refuse('walls.err.holds');
}

/// The wall of a hold in words, for its refusal.
function describe({ wall, walls }: Hold, all: readonly Wall[]): string {
  const found = all.find(({ guid }) => guid === (wall ?? walls?.[0]));
  return found?.mark || found?.name || found?.typeName || '';
}

/// How far a line must move to its left to lie on another, or null when they are not parallel.
export function alignDistance(line: Line, target: Line): number | null {
  const [u, v] = [unit(line.u), unit(target.u)];
  if (!u || !v || Math.abs(cross(u, v)) > PARALLEL) return null;
  return -dot(sub(line.p, target.p), left(v)) / dot(left(u), left(v)) || 0;
}

/// Dimensions between walls in a row, in their order, with the walls; null when they are no such chain.
export function chainOf(dimensions: readonly { id: string; r: MeasuredDimension | null }[]): { dims: string[]; walls: string[] } | null {
  const found = dimensions.flatMap(({ id, r }) => (r && r.walls[0] !== r.walls[1] ? [{ id, ...r }] : []));
  if (found.length < 2 || found.length < dimensions.length) return null;
  const [first] = found;
  const u = unit(sub(first.b, first.a));
  if (!u || found.some(({ a, b }) => Math.abs(cross(u, unit(sub(b, a)) ?? left(u))) > PARALLEL)) return null;
  const at = new Map<string, typeof found>();
  for (const dim of found) for (const wall of dim.walls) at.set(wall, [...(at.get(wall) ?? []), dim]);
  const start = [...at].find(([, list]) => list.length === 1)?.[0];
  if (!start || at.size !== found.length + 1 || [...at.values()].some((list) => list.length > 2)) return null;
  const [dims, walls] = [[] as string[], [start]];
  for (let wall = start; ; ) {
    const next = at.get(wall)!.find(({ id }) => !dims.includes(id));
    if (!next) break;
    wall = next.walls[0] === wall ? next.walls[1] : next.walls[0];
    if (walls.includes(wall)) return null;
    dims.push(next.id);
    walls.push(wall);
  }
  return dims.length === found.length ? { dims, walls } : null;
}

