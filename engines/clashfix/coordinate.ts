/// Every discipline is asked for ways to settle each clash by changing its own element; the proposals of a clash stand
/// best first. Those of an assistant are filed like the built-in ones.

import { boxOf, boxOverlap, contact } from './geometry';
import { COSTS, type Costs, DISCIPLINES, type Limits, mergeLimits, ownerOf } from './disciplines';
import { type FixClash, type FixElement, type FixModel, type Judged, pairKey, type Proposal } from './model';
import { type Proposer, ruleProposer } from './proposers';
import { evaluate } from './sandbox';

/**
 * `refused` holds only what wasn't filed quietly, so built-in ideas that were turned down don't
 * show up here.
 */
export interface Item {
  clash: FixClash;
  proposals: Judged[];
  refused: Judged[];
}

/**
 * Stays open after coordinate returns: addProposal goes on changing `items` and `considered`, and
 * reads limits, costs and baseline from here so that later proposals are judged by the same
 * measures. `considered` counts refused and repeated proposals too.
 */
export interface Coordination {
  limits: Limits;
  costs: Costs;
  baseline: FixClash[];
  items: Item[];
  considered: number;
}

export interface CoordinateOptions {
  /**
   * Given clashes replace the search, so neither the tolerance nor `allowed` filters them; a
   * missing id is made from the pair.
   */
  clashes?: readonly (Omit<FixClash, 'id'> & { id?: string })[];
  disciplines?: readonly string[];
  /**
   * null switches a discipline's built-in proposer off; a discipline left out keeps it.
   */
  proposers?: Readonly<Record<string, Proposer | null>>;
  extra?: readonly Proposal[];
  limits?: Parameters<typeof mergeLimits>[0];
  costs?: Partial<Costs>;
}

/// The clashes between elements, the deepest first: a sweep along x.
export function findClashes(elements: readonly FixElement[], { tolerance = 10, among, allowed }: { tolerance?: number; among?: ReadonlySet<string>; allowed?: ReadonlySet<string> } = {}): FixClash[] {
  const boxed = elements.flatMap((element) => {
    const box = boxOf(element);
    return box ? [{ element, box }] : [];
  });
  // The sweep relies on this order: once a body ends before the current one starts in x, no later
  // one can reach it, so it is dropped from `active` for good.
  boxed.sort((a, b) => a.box[0] - b.box[0]);
  const found: FixClash[] = [];
  let active: typeof boxed = [];
  for (const one of boxed) {
    active = active.filter(({ box }) => box[3] >= one.box[0]);
    for (const other of active) {
      const [{ id, group }, { id: with_ }] = [one.element, other.element];
      // With `among`, it is enough that one of the two is in it.
      if (id === with_ || (among && !among.has(id) && !among.has(with_)) || (group && group === other.element.group)) continue;
      const key = pairKey(id, with_);
      // Boxes are compared first because that is cheap. A slanted body can still miss a neighbour
      // that stands inside its box, so contact has the last word.
      if (boxOverlap(one.box, other.box) <= tolerance || allowed?.has(key)) continue;
      const met = contact(one.element, other.element);
      const [a, b] = id < with_ ? [id, with_] : [with_, id];
      if (met && met.depth > tolerance) found.push({ id: key, a, b, ...met });
    }
    active.push(one);
  }
  return found.sort((a, b) => b.depth - a.depth || (a.id < b.id ? -1 : 1));
}

/**
 * The map is built once per model object, so a changed element list needs a new model to be seen.
 * Of elements with the same id the last one counts.
 */
const maps = new WeakMap<FixModel, ReadonlyMap<string, FixElement>>();
function byIdOf(model: FixModel): ReadonlyMap<string, FixElement> {
  let map = maps.get(model);
  if (!map) maps.set(model, (map = new Map(model.elements.map((element) => [element.id, element]))));
  return map;
}

export function coordinate(model: FixModel, { clashes, disciplines = DISCIPLINES.map(({ id }) => id), proposers = {}, extra = [], limits: given, costs }: CoordinateOptions = {}): Coordination {
  const limits = mergeLimits(given);
  const baseline = (clashes ?? findClashes(model.elements, { tolerance: limits.tolerance, allowed: model.allowed })).map((clash): FixClash => ({ ...clash, id: clash.id ?? pairKey(clash.a, clash.b) }));
  const result: Coordination = { limits, costs: { ...COSTS, ...costs }, baseline, items: baseline.map((clash) => ({ clash, proposals: [], refused: [] })), considered: 0 };
  for (const { clash } of result.items) {
    for (const discipline of disciplines) {
      // hasOwn tells a null entry, which proposes nothing, from a missing one, which falls back to
      // the rules.
      const proposer = Object.hasOwn(proposers, discipline) ? proposers[discipline] : ruleProposer(discipline);
      let ideas: Proposal[] = [];
      try {
        ideas = proposer?.(clash, byIdOf(model), limits) ?? [];
      } catch {
        // one that fails proposes nothing
      }
      // The clash id is set last, so a proposer can't file under another clash, while a discipline
      // it names itself is kept.
      for (const idea of ideas) addProposal(result, model, { ...idea, discipline: idea.discipline ?? discipline, clash: clash.id }, { quiet: idea.by !== 'assistant' });
    }
  }
  // Filed without `quiet`, so refusals of these are kept in their item.
  for (const each of extra) addProposal(result, model, each);
  return result;
}

/**
 * Counts on through all calls in the process, so the same model gets other ids the second time.
 */
let made = 0;

/// Files one proposal, and gives it as it was judged.
export function addProposal(result: Coordination, model: FixModel, proposal: Proposal, { quiet = false } = {}): Judged {
  const by = proposal.by ?? 'rules';
  const title = proposal.title ?? { key: 'clashfix.p.assistant', vars: {} };
  const item = result.items.find(({ clash }) => clash.id === proposal.clash);
  if (!item) {
    // Nothing is stored or counted in this case; the caller learns of it only from the returned
    // verdict, whose infinite score ranks behind any finite one.
    const refused = [{ code: 'unknown_clash', element: null, vars: {} }];
    return { ...proposal, id: proposal.id ?? '', by, title, ok: false, score: Infinity, resolved: false, newClashes: 0, breaks: 0, added: 0, moved: 0, fittings: 0, cost: 0, alsoResolved: [], refused };
  }
  result.considered++;
  const id = proposal.id ?? `${proposal.clash}#${++made}`;
  const { limits, costs, baseline } = result;
  // The verdict is spread last, so a score or `ok` that came along with the proposal is
  // overwritten.
  const judged: Judged = { ...proposal, id, by, title, ...evaluate({ model, byId: byIdOf(model), limits, costs, baseline }, proposal) };
  if (!judged.ok) {
    if (!quiet) item.refused.push(judged);
    return judged;
  }
  // Actions are compared as text, so the order of their fields matters. Only proposals with the
  // same `by` count as repeats, and the earlier one is returned with its own id and title.
  const text = JSON.stringify(judged.actions);
  const same = item.proposals.find((each) => each.by === by && JSON.stringify(each.actions) === text);
  if (same) return same;
  item.proposals.push(judged);
  // On equal scores the assistant's proposal stands before the built-in one.
  item.proposals.sort((a, b) => a.score - b.score || Number(b.by === 'assistant') - Number(a.by === 'assistant'));
  return judged;
}

// ---- assistants

const shown = ({ id, name, kind, box, path, section, slope, fixedEnds, loadBearing }: FixElement) => ({
  id, name: name ?? id, kind, discipline: ownerOf({ kind }), box: box ?? null, path: path ?? null, section: section ?? null, slope: slope ?? 0, fixedEnds: fixedEnds ?? null, loadBearing: loadBearing ?? null,
});

/// What the assistant of one discipline is told.
export function brief(model: FixModel, { items, limits }: Coordination, discipline: string) {
  const { tools, checks } = DISCIPLINES.find(({ id }) => id === discipline) ?? { tools: [], checks: [] };
  const byId = byIdOf(model);
  const clashes = items.flatMap(({ clash }) => {
    const both = [byId.get(clash.a), byId.get(clash.b)].filter((element) => element !== undefined);
    // A discipline may own both elements; then both are in `mine` and `other` is empty. A clash in
    // which it owns neither is left out.
    const mine = both.filter((element) => ownerOf(element) === discipline);
    return mine.length ? [{ clash: clash.id, depth: Math.round(clash.depth), mine: mine.map(shown), other: both.filter((element) => !mine.includes(element)).map(shown) }] : [];
  });
  return { discipline, units: 'mm, z up', tools, limits: Object.fromEntries(tools.map((tool) => [tool, limits.tools[tool]])), gap: limits.gap, checks, clashes };
}

export type Brief = ReturnType<typeof brief>;

/**
 * The cut comes before the entries are looked at, so unusable ones take up places among the 50
 * too.
 */
const MOST_ANSWERS = 50;
const MOST_ACTIONS = 6;
const MOST_WORDS = 400;

/// Asks one assistant after the other and cleans what they answer; the sandbox judges it afterwards.
export async function askAssistants(model: FixModel, result: Coordination, ask: (brief: Brief) => unknown, { disciplines = DISCIPLINES.map(({ id }) => id) }: { disciplines?: readonly string[] } = {}): Promise<Proposal[]> {
  // Nothing is filed here: the caller has to hand each proposal to addProposal, which has it
  // judged.
  const found: Proposal[] = [];
  for (const discipline of disciplines) {
    const told = brief(model, result, discipline);
    if (!told.clashes.length) continue;
    let answer: unknown;
    try {
      answer = await ask(told);
    } catch {
      continue;
    }
    for (const each of Array.isArray(answer) ? answer.slice(0, MOST_ANSWERS) : []) {
      if (typeof each !== 'object' || !each) continue;
      // Only these fields are read. The discipline is that of the one asked and `by` is fixed, so
      // an answer can't speak for another. The actions are merely cast; what is in them is not
      // checked at this point.
      const { clash, client, why, title, actions } = each as Record<string, unknown>;
      const { key, vars } = (typeof title === 'object' && title ? title : {}) as Record<string, unknown>;
      found.push({
        clash: typeof clash === 'string' || typeof clash === 'number' ? String(clash) : '',
        discipline,
        by: 'assistant',
        client: typeof client === 'string' ? client : null,
        why: typeof why === 'string' ? why.slice(0, MOST_WORDS) : '',
        title: typeof key === 'string' ? { key, vars: typeof vars === 'object' && vars ? (vars as Record<string, unknown>) : {} } : { key: 'clashfix.p.assistant', vars: {} },
        actions: Array.isArray(actions) ? (actions.slice(0, MOST_ACTIONS) as Proposal['actions']) : [],
      });
    }
  }
  return found;
}
