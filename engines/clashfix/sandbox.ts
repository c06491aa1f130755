/// Tries a proposal on copies: what it settles, what it would run into, what it breaks and what it costs. The model
/// itself stays as it is. Proposals may come from outside, so everything about them is checked first.

import { add, boxGap, boxOf, boxOverlap, contact, holesFor, length, sub } from './geometry';
import { type Check, type Costs, DISCIPLINES, isColumn, isWall, type Limits, ownerOf, takesOpening } from './disciplines';
import { type Action, type FixClash, type FixElement, type FixModel, OPS, pairKey, type Proposal, type Refused, type Vec3, type Verdict } from './model';

/**
 * A longer list is refused whole, with the same code as an empty one.
 */
const MOST_ACTIONS = 6;
const LEAST_SIDE = 100; // mm of a duct
/**
 * With 4, a duct of 400 by 100 passes and one of 401 by 100 is refused.
 */
const FLATTEST = 4; // width to height

/**
 * Carries the reason as data through the throw, so that evaluate can tell a proposal that can't be
 * done from an error in the program.
 */
class Refusal extends Error {
  constructor(readonly reason: Refused) {
    super(reason.code);
  }
}
/**
 * Returning never lets it end a `??` chain. The compiler doesn't narrow types after a bare call,
 * though, so callers write `return refuse(...)` where later lines need the narrowed value.
 */
const refuse = (code: string, element: string | null, vars: Record<string, unknown> = {}): never => {
  throw new Refusal({ code, element, vars });
};

const isVector = (value: unknown): value is Vec3 => Array.isArray(value) && value.length === 3 && finite(...(value as unknown[]));
const finite = (...values: unknown[]): boolean => values.every((value) => typeof value === 'number' && Number.isFinite(value));

export interface Applied {
  changed: Map<string, FixElement>;
  opened: Set<string>; // pair keys that an opening lets through
  fittings: number;
}

/// The elements as they are after the actions. Throws when one can't be done.
export function applyActions(byId: ReadonlyMap<string, FixElement>, actions: readonly Action[], limits: Limits, discipline?: string): Applied {
  // The actions build on each other through this record: a second action on an element starts from
  // what the first one left, so two shifts by 100 along x put it 200 away.
  const done: Applied = { changed: new Map(), opened: new Set(), fittings: 0 };
  if (!Array.isArray(actions) || !actions.length || actions.length > MOST_ACTIONS) refuse('no_actions', null);
  for (const action of actions) {
    // Must come before APPLY is looked up by the op below, since the op is outside data and may
    // name nothing there.
    if (typeof action !== 'object' || !action || !OPS.includes(action.op)) refuse('unknown_op', null);
    const element = done.changed.get(action.element) ?? byId.get(action.element) ?? refuse('unknown_element', String(action.element));
    const owner = ownerOf(element);
    if (discipline && owner !== discipline) refuse('other_discipline', element.id, { owner });
    // An owner that isn't among the disciplines has no tools, so `includes` is never reached and
    // the action is refused.
    if (!DISCIPLINES.find(({ id }) => id === owner)?.tools.includes(action.op)) refuse('wrong_tool', element.id, { op: action.op });
    // An opening hands back the same object, and it is entered all the same: evaluate finds the
    // clashes to look at again by the ids in `changed`.
    done.changed.set(element.id, APPLY[action.op](element, action as never, { limits, byId, done }));
  }
  return done;
}

interface Around {
  limits: Limits;
  byId: ReadonlyMap<string, FixElement>;
  done: Applied;
}
type Of<O> = Extract<Action, { op: O }>;

/**
 * Serves all three moving ops and tells them apart by `op`, which also picks the limit. Each kind
 * of element has one op that fits: columns and walls can't go by a plain shift.
 */
function moved(element: FixElement, { op, by }: Of<'shift'>, { limits }: Around): FixElement {
  if (!isVector(by)) return refuse('out_of_range', element.id);
  const far = length(by);
  // A move of no length is refused too, so an accepted one does change the place.
  if (!(far > 0) || far > limits.tools[op]) refuse('out_of_range', element.id, { most: limits.tools[op] });
  if (op === 'move_column' && !isColumn(element)) refuse('wrong_tool', element.id, { op });
  if (op === 'move_wall' && !isWall(element)) refuse('wrong_tool', element.id, { op });
  if (op === 'shift' && (isColumn(element) || isWall(element))) refuse('wrong_tool', element.id, { op });
  // Columns and walls may only move in plan; anything in z is refused, which is what `most: 0`
  // tells.
  if (op !== 'shift' && by[2]) refuse('out_of_range', element.id, { most: 0 });
  // Only runs with a path are stopped here. An element without a path but with fixed ends may
  // move, and the `joined` check then counts it as a break.
  if (element.path && element.fixedEnds?.some(Boolean)) refuse('fixed_end', element.id);
  const { path, box, turn } = element;
  // A new object, as the model's own must not change. Path, box and the turn's `at` have to move
  // by the same vector or the shapes would part; the box holds two corners, so each component of
  // the vector is added twice.
  return {
    ...element,
    ...(path && { path: path.map((p) => add(p, by)) }),
    ...(box && { box: [box[0] + by[0], box[1] + by[1], box[2] + by[2], box[3] + by[0], box[4] + by[1], box[5] + by[2]] as const }),
    ...(turn && { turn: { ...turn, at: add(turn.at, by) } }),
  };
}

/**
 * Keyed by every op of Action, so a new op doesn't compile until it has an entry here.
 */
const APPLY: { [O in Action['op']]: (element: FixElement, action: Of<O>, around: Around) => FixElement } = {
  shift: moved,
  move_column: moved,
  move_wall: moved,
  crossover(element, { leg, from, to, dz }, { limits, done }) {
    const [a, b] = [element.path?.[leg], element.path?.[leg + 1]];
    if (!a || !b || !Number.isInteger(leg)) return refuse('no_leg', element.id);
    // The sign of `dz` gives up or down, so the limit is held against its absolute value; 0 would
    // be no detour.
    if (!finite(from, to, dz) || !dz || Math.abs(dz) > limits.tools.crossover) return refuse('out_of_range', element.id, { most: limits.tools.crossover });
    if (element.slope) return refuse('slope', element.id);
    const long = length(sub(b, a));
    // The leg has to be nearly level: over 3000 mm its ends may differ by 30 mm in height at most.
    if (Math.abs(b[2] - a[2]) > 0.01 * long) return refuse('no_leg', element.id);
    // One fitting for each of the four points that crossedPath puts in. If there is no room, the
    // throw on the next line discards `done` along with this count.
    done.fittings += 4;
    return { ...element, path: crossedPath(element.path!, leg, from, to, dz) ?? refuse('no_room', element.id) };
  },
  resize(element, { w, h }, { limits }) {
    const { section } = element;
    if (!element.path || !section || section.round) return refuse('wrong_tool', element.id, { op: 'resize' });
    // Finiteness is tested first because NaN would slip through the comparisons after it. 600 by
    // 150 is just flat enough.
    if (!finite(w, h) || Math.min(w, h) < LEAST_SIDE || Math.max(w, h) > FLATTEST * Math.min(w, h)) return refuse('out_of_range', element.id, { least: LEAST_SIDE });
    if (Math.max(Math.abs(w - section.w), Math.abs(h - section.h)) > limits.tools.resize) return refuse('out_of_range', element.id, { most: limits.tools.resize });
    // no less air than before
    if (w * h < section.w * section.h * 0.98) return refuse('too_small', element.id);
    // The path stays, so a resize adds no length in evaluate.
    return { ...element, section: { ...section, w, h } };
  },
  opening(element, { around, gap }, { limits, byId, done }) {
    // Takes the crossing element as earlier actions left it, so a duct that is shifted first gets
    // its hole at the new place.
    const through = done.changed.get(around) ?? byId.get(around) ?? refuse('unknown_element', String(around));
    if (!takesOpening(element)) refuse('wrong_tool', element.id, { op: 'opening' });
    if (!finite(gap) || gap < 0 || gap > 200) refuse('out_of_range', element.id, { most: 200 });
    const holes = holesFor(element, through, gap);
    if (!holes.length) refuse('no_room', element.id);
    // `half` holds half sizes, hence the doubling: a half of 300 is an opening of 600.
    if (holes.some(({ half }) => 2 * Math.max(...half) > limits.tools.opening)) refuse('out_of_range', element.id, { most: limits.tools.opening });
    // The opening lives on only as this pair key. No geometry is cut, and evaluate takes the pair
    // as settled however deep the two still meet.
    done.opened.add(pairKey(element.id, around));
    return element;
  },
};

/// A run that leaves a leg's line between two places, at 45 degrees each way; nothing when the leg is too short.
export function crossedPath(path: readonly Vec3[], leg: number, from: number, to: number, dz: number): Vec3[] | null {
  // On a leg of 3000 with `from` 1000, `to` 2000 and `dz` 200, the new points lie at 800, 1000,
  // 2000 and 2200 along it, the middle two 200 higher.
  const [a, b] = [path[leg], path[leg + 1]];
  const long = length(sub(b, a));
  const rise = Math.abs(dz);
  // Each slanted piece takes as much length as it rises, and 1 mm must remain at both ends. This
  // also turns away a leg of no length, by which `at` would divide.
  if (!(from < to) || from - rise < 1 || to + rise > long - 1) return null;
  const at = (s: number, up: number): Vec3 => [a[0] + ((b[0] - a[0]) * s) / long, a[1] + ((b[1] - a[1]) * s) / long, a[2] + ((b[2] - a[2]) * s) / long + up];
  return [...path.slice(0, leg + 1), at(from - rise, 0), at(from, dz), at(to, dz), at(to + rise, 0), ...path.slice(leg + 1)];
}

/// What a change breaks that has nothing to do with room.
export const checks: Record<Check, (before: FixElement, after: FixElement, opened: boolean) => boolean> = {
  slope: (before, after) => !!before.slope && before.path?.length !== after.path?.length,
  joined: (before, after) => !before.path && before !== after && !!before.fixedEnds?.some(Boolean),
  bearing: (before, after, opened) => before.loadBearing === true && (before !== after || opened),
};

/**
 * After `slice(1)` the index lags by one, so `path[i]` is the point before `p`. An element without
 * a path has length 0.
 */
const lengthOf = ({ path = [] }: FixElement): number => path.slice(1).reduce((sum, p, i) => sum + length(sub(p, path[i])), 0);

/**
 * `byId` must hold every element of `model.elements`, as evaluate looks them up there without a
 * test. `baseline` is the clashes before the change.
 */
export interface Sandbox {
  model: FixModel;
  byId: ReadonlyMap<string, FixElement>;
  limits: Limits;
  costs: Costs;
  baseline: readonly FixClash[];
}

/**
 * The score is better the lower it is, so Infinity puts a refused proposal behind every one that
 * could be tried.
 */
const NONE: Verdict = { ok: false, score: Infinity, resolved: false, newClashes: 0, breaks: 0, added: 0, moved: 0, fittings: 0, cost: 0, alsoResolved: [] };
/**
 * Leaving the wanted clash weighs as much as ten new ones, and a new one as much as two and a half
 * breaks.
 */
const UNSETTLED = 10_000;
const NEW = 1000;
const BROKEN = 400;

/**
 * Applies the actions, compares the elements before and after, and turns the outcome into one
 * score. A refusal comes back as a verdict; other errors go on to the caller.
 */
export function evaluate({ model, byId, limits, costs, baseline }: Sandbox, { clash: wanted, actions, discipline }: Proposal): Verdict {
  let done: Applied;
  try {
    done = applyActions(byId, actions, limits, discipline);
  } catch (error) {
    if (error instanceof Refusal) return { ...NONE, refused: [error.reason] };
    throw error;
  }
  const { changed, opened, fittings } = done;
  const now = (id: string) => changed.get(id) ?? byId.get(id);
  // Two elements that don't touch have depth 0 and are settled. If either is unknown, the clash
  // stays open.
  const settled = ({ a, b }: FixClash): boolean => {
    const [one, other] = [now(a), now(b)];
    if (!one || !other) return false;
    return opened.has(pairKey(a, b)) || (contact(one, other)?.depth ?? 0) <= limits.tolerance;
  };
  // Only a clash with a changed element can have been settled, so the others needn't be measured
  // again.
  const touched = baseline.filter(({ a, b }) => changed.has(a) || changed.has(b));
  const known = new Set(touched.map(({ a, b }) => pairKey(a, b)));
  let newClashes = 0;
  for (const [id, after] of changed) {
    const before = byId.get(id)!;
    const box = boxOf(after);
    // An element that only got an opening is still the same object and can't run into anything
    // new.
    if (after === before || !box) continue;
    for (const other of model.elements) {
      const there = boxOf(changed.get(other.id) ?? other);
      // The boxes are compared first, so that the exact contact is worked out only for pairs whose
      // boxes overlap by more than the tolerance.
      if (!there || boxOverlap(box, there) <= limits.tolerance) continue;
      const key = pairKey(id, other.id);
      if (other.id === id || known.has(key) || model.allowed?.has(key) || (other.group && other.group === after.group)) continue;
      if (changed.has(other.id) && other.id < id) continue;
      // what met before is no new clash
      if ((contact(after, now(other.id)!)?.depth ?? 0) > limits.tolerance && (contact(before, other)?.depth ?? 0) <= limits.tolerance) newClashes++;
    }
  }
  let [breaks, added, way] = [0, 0, 0];
  for (const [id, after] of changed) {
    const before = byId.get(id)!;
    // An opening counts for both elements of its pair, the one cut and the one that passes.
    const through = [...opened].some((key) => key.split('|').includes(id));
    for (const { id: owner, checks: own } of DISCIPLINES) if (owner === ownerOf(before)) breaks += own.filter((name) => checks[name](before, after, through)).length;
    // A run that gets shorter earns nothing back. A crossover rising 200 adds 2 · (282.8 - 200),
    // about 166 mm.
    added += Math.max(0, lengthOf(after) - lengthOf(before));
  }
  // Sums the moves as they are made, not the net way: 300 there and 300 back are 600.
  for (const action of actions) if ('by' in action) way += length(action.by);
  // A plain shift of a structural element that is neither column nor wall is charged at the price
  // of moving a column.
  const cost = Math.round(costs.added * added + costs.moved * way + costs.fitting * fittings + actions.reduce((sum, { op, element }) => sum + costs[op === 'shift' && ownerOf(byId.get(element)!) === 'structure' ? 'move_column' : op], 0));
  const clash = baseline.find(({ id }) => id === wanted);
  const resolved = !!clash && settled(clash);
  // The wanted clash is left out, as it already counts through `resolved`.
  const alsoResolved = touched.filter((each) => each !== clash && settled(each)).map(({ id }) => id);
  // Cost 150, one new clash, one break, the wanted clash settled and two others with it: 150 +
  // 1000 + 400 - 40 = 1510.
  const score = cost + NEW * newClashes + BROKEN * breaks + (resolved ? 0 : UNSETTLED) - 20 * alsoResolved.length;
  return { ok: true, score, resolved, newClashes, breaks, added, moved: way, fittings, cost, alsoResolved };
}

/// The other elements by how near they are.
export function nearest(element: FixElement, elements: readonly FixElement[], { skip, within = Infinity }: { skip?: ReadonlySet<string>; within?: number } = {}): { element: FixElement; gap: number }[] {
  // Without a box there is nothing to measure from, so the list is empty. Others that lack a box
  // are left out, even with no limit on the distance.
  const box = boxOf(element);
  if (!box) return [];
  return elements
    .flatMap((other) => {
      const there = other.id === element.id || skip?.has(other.id) ? null : boxOf(other);
      const gap = there ? boxGap(box, there) : Infinity;
      return there && gap <= within ? [{ element: other, gap }] : [];
    })
    .sort((a, b) => a.gap - b.gap);
}
