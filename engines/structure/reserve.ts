/// How many times its loads a combination bears until the first member fails.

import { comboScaled } from './combos';
import type { FrameModel } from './model';
import { combine, type Solution } from './solve';
import { checking, type CheckRow } from './steel/check';
import type { Design } from './steel/settings';

/**
 * `evals` limits how often the utilisation is worked out, which for `reserves` is a full check of
 * the members.
 */
const LIMITS = { factorMax: 1000, evals: 40 };

/**
 * A finite factor comes with `bounded` true. Infinity means that the search passed its maximum,
 * and `atLeast` is then the highest factor that held.
 */
export interface Reserve {
  factor: number | null; // null: it was stopped before it knew
  bounded: boolean;
  evals: number;
  utilAsLoaded?: number;
  atLeast?: number;
}

/// The load factor at which a utilisation reaches 1. `util` is asked for one factor after the other.
export function* reserve(util: (factor: number) => Generator<number, number>, { max = LIMITS.factorMax, tol = 1e-4, maxEvals = LIMITS.evals } = {}): Generator<number, Reserve> {
  let evals = 0;
  const at = function* (factor: number): Generator<number, number> {
    evals++;
    const value = yield* util(factor);
    if (!Number.isFinite(value)) throw new Error('The check did not give a number.');
    return value;
  };
  const utilAsLoaded = yield* at(1);
  // From here on `pass` is a factor that holds and `fail` one that doesn't, or is still to be
  // tried. Zero is taken to hold without being tried.
  let [pass, fail] = utilAsLoaded >= 1 ? [0, 1] : [1, 2];
  while (pass) {
    if (fail > max) return { factor: Infinity, bounded: false, evals, atLeast: pass };
    if (evals >= maxEvals) return { factor: null, bounded: false, evals };
    if ((yield* at(fail)) >= 1) break;
    [pass, fail] = [fail, 2 * fail];
  }
  while (fail - pass > tol * fail && evals < maxEvals) {
    // The geometric mean suits bounds that are a ratio apart, but with `pass` at 0 it would stay
    // 0, so `fail` is halved until something holds.
    const trial = pass ? Math.sqrt(pass * fail) : fail / 2;
    if ((yield* at(trial)) >= 1) fail = trial;
    else pass = trial;
  }
  // Gives the lower bound, where the utilisation was still below 1. If nothing held within the
  // allowed evaluations, that is 0.
  return { factor: pass, bounded: true, evals, utilAsLoaded };
}

export interface ComboReserve extends Reserve {
  combo: string;
  member: number; // the first to fail
  row: CheckRow | null;
}

/// Of each strength combination of a first-order result, the least reserve first.
export function* reserves(model: FrameModel, sol: Extract<Solution, { ok: true }>, design: Design): Generator<number, ComboReserve[]> {
  const strength = model.combos.filter(({ limit }) => limit === undefined || limit === 'uls');
  const found: ComboReserve[] = [];
  for (const [k, { id }] of strength.entries()) {
    const key = `combo:${id}`;
    const whole = sol.results[key];
    if (!whole || design.code === 'none') continue;
    let [member, row]: [number, CheckRow | null] = [-1, null];
    // Results are scaled rather than solved again, which holds because a first-order result grows
    // in line with its loads. The combination's factors are scaled along with them, so that the
    // check sees both at the same level.
    const util = function* (factor: number): Generator<number, number> {
      const scaled = comboScaled({ ...model, combos: model.combos.filter((each) => each.id === id) }, id, factor);
      const steps = checking({ ...model, combos: scaled.combos }, { ...sol, results: { ...sol.results, [key]: combine(sol.prep, [{ R: whole, f: factor }], whole) } }, design);
      let step = steps.next();
      while (!step.done) {
        yield k / strength.length;
        step = steps.next();
      }
      if (!step.value.ok) return 0;
      // deflection is no matter of strength
      const own = step.value.members.map(({ rows }) => rows.find(({ check }) => check !== 'deflection') ?? null);
      // Ties go to the earlier member, and a member without a row counts as 0. `member` and `row`
      // are overwritten at each factor tried, so they end up with those of the last trial.
      const worst = own.reduce((best, each, at) => ((each?.ratio ?? 0) > (own[best]?.ratio ?? 0) ? at : best), 0);
      [member, row] = [worst, own[worst]];
      return own[worst]?.ratio ?? 0;
    };
    found.push({ combo: id, ...(yield* reserve(util, { tol: 1e-3, max: 100 })), member, row });
    yield (k + 1) / strength.length;
  }
  // A search that was stopped sorts with the unbounded ones at the end; Infinity less Infinity is
  // NaN, which sorting treats as equal.
  return found.sort((a, b) => (a.factor ?? Infinity) - (b.factor ?? Infinity));
}
