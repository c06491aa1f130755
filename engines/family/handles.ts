/// Grips by which a family is sized: dragging one looks for the parameter value that puts its face, or its hotspot, where
/// the pointer is.

import { boundsOf } from './bounds';
import { evaluateFamily, exprAt, type EvalContext } from './evaluate';
import { no, type Said } from './expression';
import { AXES, fullValues, inputParams, isWordKind, type FamilyRecipe, type Param, type Value, type Values } from './recipe';
import type { Vec3 } from './solids';

/**
 * The target is what dragging needs later: a size grip names its parameter and the box axis to
 * watch, a hotspot grip only its id.
 */
export interface Handle {
  p: Vec3;
  axis: Vec3; // along which it moves
  label: string;
  target: { kind: 'size'; key: string; axis: 0 | 1 | 2 } | { kind: 'hotspot'; id: string };
}
/**
 * On success values holds the full set with the change made, and key tells which one moved.
 */
export type DragResult = { ok: true; values: Record<string, Value>; key: string } | { ok: false; error: Said };

const along = (axis: number): Vec3 => [0, 1, 2].map((i) => Number(i === axis)) as Vec3;
/// These are tried first for the size handles.
const USUAL = ['Width', 'Height', 'Depth', 'Length', 'Diameter', 'Radius'];

/**
 * Finds out by trial what each length does: it is made 10 larger, the family is evaluated again,
 * and the upper face that moved farthest gets the grip. There is at most one grip per axis.
 */
export function sizeHandles(family: FamilyRecipe, given: Values, ctx: EvalContext = {}): Handle[] {
  const values = fullValues(family, given);
  const box = boundsOf(evaluateFamily(family, values, ctx));
  if (!box) return [];
  // The remainder sends unlisted names to the end: Width gives 7 % 7 = 0, while an index of -1
  // gives 6. Equal ranks keep the recipe's order, as the sort is stable.
  const rank = ({ key }: Param) => (USUAL.indexOf(key) + USUAL.length + 1) % (USUAL.length + 1);
  const handles: Handle[] = [];
  const taken = new Set<number>();
  for (const { key, label } of inputParams(family).filter(({ kind }) => kind === 'length').sort((a, b) => rank(a) - rank(b))) {
    if (taken.size === 3) break;
    const larger = boundsOf(evaluateFamily(family, { ...values, [key]: Number(values[key]) + 10 }, ctx));
    // A value that leaves nothing to measure gives no grip, but the next parameter is still tried.
    if (!larger) continue;
    // Index axis + 3 is the upper face. With a centred width going from 1000 to 1010 it moves from
    // 500 to 505, a move of 5. Axes already taken count as 0 so that they can't win again.
    const moves = [0, 1, 2].map((axis) => (taken.has(axis) ? 0 : larger[axis + 3] - box[axis + 3]));
    const axis = moves.indexOf(Math.max(...moves)) as 0 | 1 | 2;
    // This also drops parameters that move no upper face or pull it back.
    if (moves[axis] <= 0.5) continue;
    taken.add(axis);
    const p = [0, 1, 2].map((i) => (i === axis ? box[i + 3] : (box[i] + box[i + 3]) / 2)) as Vec3;
    handles.push({ p, axis: along(axis), label: label || key, target: { kind: 'size', key, axis } });
  }
  return handles;
}

/**
 * The grip of an edge sits halfway between its two ends, that of a point on the point itself.
 */
export function hotspotHandles(family: FamilyRecipe, values: Values, ctx: EvalContext = {}): Handle[] {
  return evaluateFamily(family, values, ctx).hotspots.map(({ id, name, axis, p, q }) => ({
    p: q ? (p.map((value, i) => (value + q[i]) / 2) as Vec3) : p,
    axis: along(AXES.indexOf(axis)),
    label: name,
    target: { kind: 'hotspot', id },
  }));
}

/// The values with which a face or a hotspot lies at a place along its axis.
export function dragHandle(family: FamilyRecipe, values: Values, { target }: Pick<Handle, 'target'>, wanted: number, ctx: EvalContext = {}): DragResult {
  // The place is repeated for all three axes because dragHotspot picks out the one the hotspot
  // moves along.
  if (target.kind === 'hotspot') return dragHotspot(family, values, target.id, [wanted, wanted, wanted], ctx);
  const param = inputParams(family).find(({ key }) => key === target.key);
  if (!param) return no('fam.err.handle');
  // Each guess of the solver evaluates the whole family, and a guess without bounds counts as
  // having no value.
  return solved(family, values, param, wanted, (all) => boundsOf(evaluateFamily(family, all, ctx))?.[target.axis + 3] ?? null);
}

export function dragHotspot(family: FamilyRecipe, values: Values, id: string, to: readonly number[], ctx: EvalContext = {}): DragResult {
  const hotspot = family.hotspots?.find((each) => each.id === id);
  // Parameters holding words are left out, since the solver can only vary a number.
  const param = hotspot && inputParams(family).find(({ key, kind }) => key === hotspot.drives && !isWordKind(kind));
  if (!param) return no('fam.err.hotspot', { id });
  const axis = AXES.indexOf(hotspot.axis);
  // Just the one expression is evaluated for each guess, not the solids.
  return solved(family, values, param, to[axis], (all) => exprAt(family, hotspot.at[axis], all, ctx));
}

/**
 * The search starts from the current value, so where several values would fit, it tends to settle
 * near the present size.
 */
function solved(family: FamilyRecipe, given: Values, { key, kind }: Param, wanted: number, at: (values: Values) => number | null): DragResult {
  if (!Number.isFinite(wanted)) return no('fam.err.handle');
  const values = fullValues(family, given);
  const solution = solve1((value) => at({ ...values, [key]: value }), Number(values[key]), wanted);
  if (solution === null) return no('fam.err.handle');
  const whole = kind === 'integer' ? Math.round(solution) : kind === 'pen' ? Math.min(16, Math.max(1, Math.round(solution))) : solution;
  // Rounding to a thousandth comes before the check on lengths, so 0.0004 becomes 0 and is
  // refused. The final || 0 turns a negative zero into a plain one.
  const value = Math.round(whole * 1000) / 1000 || 0;
  if (kind === 'length' && !(value > 0)) return no('fam.err.handle');
  return { ok: true, values: { ...values, [key]: value }, key };
}

/// The number at which a function gives the wanted value, or null. The function gives null where it has none.
export function solve1(g: (x: number) => number | null, x0: number, wanted: number): number | null {
  // The signed distance from the goal, which both stages drive to zero.
  const off = (x: number): number | null => {
    const value = g(x);
    return value === null || !Number.isFinite(value) ? null : value - wanted;
  };
  const close = (difference: number) => Math.abs(difference) < 1e-7;
  const first = off(x0);
  if (first !== null && close(first)) return x0;

  let [a, fa] = [x0, first];
  // The second guess lies 1 away, or one percent for larger values: 1000 is paired with 1010.
  let b = x0 + Math.max(1, Math.abs(x0) * 0.01);
  let fb = off(b);
  // The secant method, quick on smooth functions. For 3x + 1 = 31 from 0, the distances at 0 and 1
  // are -30 and -27, and the next guess is 1 + 27 / 3 = 10. Equal distances end it, as they would
  // divide by zero.
  for (let i = 0; i < 40 && fa !== null && fb !== null && fa !== fb; i++) {
    const next = b - (fb * (b - a)) / (fb - fa);
    [a, fa, b, fb] = [b, fb, next, off(next)];
    if (fb !== null && close(fb)) return b;
  }
  // The second stage compares signs with the starting point, so it needs a value there.
  if (first === null) return null;
  // Looks ever farther out on both sides, at 1, 2, 4 and so on, for a place where the distance has
  // the other sign, and then halves the stretch between.
  for (let step = 1; step < 1e7; step *= 2) {
    for (const end of [x0 + step, x0 - step]) {
      const there = off(end);
      if (there === null || there * first > 0) continue;
      const found = between(off, [x0, first], end);
      if (found !== null) return found;
    }
  }
  return null;

  function between(f: typeof off, [from, start]: [number, number], to: number): number | null {
    let [low, high] = [from, to];
    for (let i = 0; i < 200; i++) {
      const middle = (low + high) / 2;
      const value = f(middle);
      if (value === null) return null;
      // to may lie below from, hence the absolute width. A stretch narrower than 1e-9 also ends
      // the search, so at a jump across the wanted value the answer is the place of the jump.
      if (close(value) || Math.abs(high - low) < 1e-9) return middle;
      // low keeps the sign of the start and high the other, so the crossing stays between them.
      if (value * start > 0) low = middle;
      else high = middle;
    }
    return null;
  }
}

/**
 * With a step of 50, 1240 goes to 1250. The || 0 also covers a step of 0, which would otherwise
 * give NaN.
 */
export const snap = (value: number, step: number): number => Math.round(value / step) * step || 0;
