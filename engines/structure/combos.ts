/// Load combinations that the design codes ask for. Those made here carry `limit`: "uls" for strength, "sls" for
/// deflections. Cases of one kind act together, but winds and earthquakes from different sides don't.

import type { Combination, LoadCase } from './model';
import type { ComboNA, DesignCode, VariableKind } from './steel/settings';
import { EN_NA } from './steel/settings';

type Case = Pick<LoadCase, 'id' | 'name' | 'kind'>;
type Terms = Map<string, number>;

export interface MadeCombos {
  combos: Combination[];
  warnings: ('other-skipped' | 'no-sds')[];
}

/**
 * Cases of another kind don't enter any combination and only cause the warning 'other-skipped'.
 */
const KNOWN = new Set(['dead', 'live', 'roof', 'snow', 'wind', 'seismic']);

/// What acts at one time: all live loads, all snow, and one wind.
interface Action {
  kind: VariableKind;
  cases: string[];
}

function actionsOf(cases: readonly Case[]) {
  const of = (kind: string) => cases.filter((each) => each.kind === kind).map(({ id }) => id);
  const together = (['live', 'roof', 'snow'] as const).flatMap((kind): Action[] => (of(kind).length ? [{ kind, cases: of(kind) }] : []));
  const winds = of('wind').map((id): Action => ({ kind: 'wind', cases: [id] }));
  // Without wind the list holds one null, so loops over the winds still run once and make the
  // combinations of the other loads.
  return { dead: of('dead'), together, winds: winds.length ? winds : [null], quakes: of('seismic') };
}

/// Collects combinations and leaves out those that are there already.
function collector(prefix: string) {
  const combos: Combination[] = [];
  const seen = new Set<string>();
  // Each part gives a factor to a list of cases. A case that comes up in several parts gets the
  // sum, and a factor of 0 leaves its cases out.
  const add = (limit: string, ...parts: readonly (readonly [cases: readonly string[], f: number])[]) => {
    const terms: Terms = new Map();
    for (const [cases, f] of parts) for (const id of cases) if (f) terms.set(id, (terms.get(id) ?? 0) + f);
    // Four decimals keep rounding noise out of the names, on which the search for doubles rests. A
    // sum that rounds to 0 drops out here.
    const factors = [...terms].map(([id, f]) => ({ case: id, f: Math.round(f * 1e4) / 1e4 })).filter(({ f }) => f);
    // Factors of 1.35, 1.5 and −1 on D, L and Q read "1.35 D + 1.5 L − Q".
    const name = factors.map(({ case: id, f }, at) => `${f < 0 ? '− ' : at ? '+ ' : ''}${Math.abs(f) === 1 ? '' : `${Math.abs(f)} `}${id}`).join(' ');
    // The limit is part of the key, so equal factors may stand once under "uls" and once under
    // "sls". Skipped ones use up no number, and the ids stay consecutive.
    if (!factors.length || seen.has(`${limit} ${name}`)) return;
    seen.add(`${limit} ${name}`);
    combos.push({ id: `${prefix}${combos.length + 1}`, name, factors, limit });
  };
  return { combos, add };
}

export interface ComboOptions {
  na?: ComboNA;
  eq?: '6.10' | '6.10ab';
  SDS?: number; // ASCE 7, for the upward and downward part of an earthquake
}

export function generateCombos(code: DesignCode, cases: readonly Case[], { na = EN_NA, eq = '6.10', SDS = 0 }: ComboOptions = {}): MadeCombos {
  const warnings: MadeCombos['warnings'] = cases.some(({ kind }) => !KNOWN.has(kind)) ? ['other-skipped'] : [];
  if (code === 'none') return { combos: [], warnings };
  if (code === 'asce-aisc') {
    const made = asce7Combos(cases, { method: 'lrfd', SDS });
    // Numbered anew, so the ids start with G whichever code is chosen.
    return { combos: made.combos.map((each, at) => ({ ...each, id: `G${at + 1}` })), warnings };
  }
  const { dead, together, winds, quakes } = actionsOf(cases);
  const { combos, add } = collector('G');
  const { gammaG, gammaGinf, gammaQ, xi, psi0, psi2 } = na;
  const all = winds.map((wind) => [...together, ...(wind ? [wind] : [])]);
  // The lead is recognised by identity, not by its kind, so it has to be one of the objects in
  // `actions`. The others get `by` times their own psi0.
  const others = (actions: readonly Action[], lead: Action, by: number) => actions.flatMap((each) => (each === lead ? [] : [[each.cases, by * psi0[each.kind]] as const]));
  add('uls', [dead, gammaG]);
  for (const actions of all) {
    if (eq === '6.10ab') add('uls', [dead, gammaG], ...actions.map((each) => [each.cases, gammaQ * psi0[each.kind]] as const));
    for (const lead of actions) {
      // Under 6.10ab the permanent load is reduced beside a full lead: a gammaG of 1.35 and a xi
      // of 0.85 give 1.1475. The line before the loop covers the full gammaG with reduced variable
      // loads.
      const permanent = eq === '6.10ab' ? xi * gammaG : gammaG;
      add('uls', [dead, permanent], [lead.cases, gammaQ], ...others(actions, lead, gammaQ));
      // The lead without its companions. If it has none, this equals the one before and `add`
      // drops it.
      add('uls', [dead, permanent], [lead.cases, gammaQ]);
      // wind that lifts is worst where little weighs against it
      if (lead.kind === 'wind') add('uls', [dead, gammaGinf], [lead.cases, gammaQ]);
    }
  }
  // Both directions of each earthquake, with psi2 on the other loads and no wind.
  for (const quake of quakes) for (const sign of [1, -1]) add('uls', [dead, 1], [[quake], sign], ...together.map((each) => [each.cases, psi2[each.kind]] as const));
  for (const actions of all) for (const lead of actions) add('sls', [dead, 1], [lead.cases, 1], ...others(actions, lead, 1));
  // With no variable load the loop above makes nothing, so the permanent load alone is left for
  // deflections.
  if (!combos.some(({ limit }) => limit === 'sls')) add('sls', [dead, 1]);
  return { combos, warnings };
}

export interface Asce7Options {
  method: 'lrfd' | 'asd';
  SDS?: number;
  rho?: number;
  Omega0?: number | null;
}

/// ASCE 7, 2.3 and 2.4, with the seismic load effects of 12.4.
export function asce7Combos(cases: readonly Case[], { method, SDS = 0, rho = 1, Omega0 = null }: Asce7Options): MadeCombos {
  const { dead, together, winds, quakes } = actionsOf(cases);
  const { combos, add } = collector('A7-');
  const of = (kind: VariableKind) => together.find((each) => each.kind === kind)?.cases ?? [];
  const [L, roofs] = [of('live'), [of('roof'), of('snow')].filter((each) => each.length)];
  // Roof load and snow are alternatives and take turns as `top`. If there is neither, one empty
  // list keeps the loops running for live load and wind.
  const tops = roofs.length ? roofs : [[]];
  const W = winds.map((wind) => wind?.cases ?? []);
  const Ev = 0.2 * SDS;
  const quake = (effect: number, vertical: number, live: number, snow: number, weight: number) => {
    // Omega0 adds a second set beside rho; null leaves only rho. The vertical part goes into the
    // factor of the dead load: with SDS = 1, Ev is 0.2, which makes 1.4 downwards and 0.7 upwards
    // in LRFD.
    for (const id of quakes) for (const sign of [1, -1]) for (const by of Omega0 ? [rho, Omega0] : [rho]) add('uls', [dead, weight + vertical], [[id], sign * effect * by], [L, live], [of('snow'), snow]);
  };
  if (method === 'lrfd') {
    add('uls', [dead, 1.4]);
    for (const top of tops) {
      add('uls', [dead, 1.2], [L, 1.6], [top, 0.5]);
      add('uls', [dead, 1.2], [top, 1.6], [L, 1]);
      for (const wind of W) {
        add('uls', [dead, 1.2], [top, 1.6], [wind, 0.5]);
        add('uls', [dead, 1.2], [wind, 1], [L, 1], [top, 0.5]);
      }
    }
    // Without wind this would be 0.9 of the dead load alone, so it is left out.
    for (const wind of W) if (wind.length) add('uls', [dead, 0.9], [wind, 1]);
    quake(1, Ev, 1, 0.2, 1.2);
    quake(1, -Ev, 0, 0, 0.9);
  } else {
    add('uls', [dead, 1]);
    add('uls', [dead, 1], [L, 1]);
    for (const top of tops) {
      add('uls', [dead, 1], [top, 1]);
      add('uls', [dead, 1], [L, 0.75], [top, 0.75]);
      for (const wind of W) add('uls', [dead, 1], [L, 0.75], [wind, 0.45], [top, 0.75]);
    }
    for (const wind of W) {
      // Needs no such guard, because without wind it repeats the dead load alone and `add` drops
      // it.
      add('uls', [dead, 1], [wind, 0.6]);
      if (wind.length) add('uls', [dead, 0.6], [wind, 0.6]);
    }
    quake(0.7, 0.7 * Ev, 0, 0, 1);
    // 0.525 is 0.75 · 0.7, as the earthquake is reduced together with live load and snow.
    quake(0.525, 0.525 * Ev, 0.75, 0.75, 1);
    quake(0.7, -0.7 * Ev, 0, 0, 0.6);
  }
  add('sls', [dead, 1], [L, 1]);
  for (const top of tops) if (top.length) add('sls', [dead, 1], [top, 1]);
  // Without SDS the vertical part of the earthquake is 0, which the caller should hear about.
  return { combos, warnings: quakes.length && !SDS ? ['no-sds'] : [] };
}

/// The same frame under one combination, times a factor.
export function comboScaled<M extends { combos: readonly Combination[] }>(model: M, comboId: string, factor: number): M {
  // Copies what it changes and leaves the model as it was. The combination keeps its id, so
  // results are found under the same key, and an unknown id leaves no combinations.
  const combos = model.combos.filter(({ id }) => id === comboId).map((each) => ({ ...each, factors: each.factors.map(({ case: of, f }) => ({ case: of, f: f * factor })) }));
  return { ...model, combos };
}
