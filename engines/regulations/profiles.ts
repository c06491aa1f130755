/// Which packs apply. The person has a usual choice; a project may have its own. Each active pack becomes a profile: its
/// rules with those of the packs it builds on, less those switched off for the project.

import { cleanPack, PACK_ID, type Pack, type Rule } from './pack';

/// "each" tests every active pack, "chain" only the most specific of those that build on each other, "strict" one
/// profile with the strictest limit of all.
export const MODES = ['each', 'chain', 'strict'] as const;
export type Mode = (typeof MODES)[number];

/**
 * The rules can only be reached through `rule` and `list`, which read a map already completed by
 * `resolve` or `strictest`.
 */
export interface Profile extends Omit<Pack, 'rules'> {
  rule(id: string): Rule | null;
  list(): Rule[];
  chain: Pack[]; // from the first base to the pack itself
  parts: Pack[]; // of a profile made of several packs
}

/**
 * What a project sets for itself. Its `packs` replace the person's list altogether, while a `mode`
 * of null leaves the person's mode in force.
 */
export interface DrawingChoice {
  packs: string[];
  rulesOff: string[]; // "pack:rule"
  mode: Mode | null;
}

export interface ListedPack extends Pack {
  from: 'bundled' | 'library' | 'own';
}

const profile = (pack: Omit<Pack, 'rules'>, rules: ReadonlyMap<string, Rule>, chain: Pack[], parts: Pack[] = []): Profile => ({ ...pack, chain, parts, rule: (id) => rules.get(id) ?? null, list: () => [...rules.values()] });

/**
 * Brings the three forms of a rule to one pair of limits, null meaning open on that side, so that
 * rules with different `op` can be compared.
 */
export const ruleBounds = ({ op, value, min, max }: Rule): { low: number | null; high: number | null } => ({
  low: op === 'between' ? (min ?? null) : op === '>=' ? (value ?? null) : null,
  high: op === 'between' ? (max ?? null) : op === '<=' ? (value ?? null) : null,
});

/// One profile from several: of each rule the tightest bounds, with the clause of the pack that sets them.
export function strictest(profiles: readonly Profile[]): Profile {
  // The joined profile keeps the id and the other plain fields of the first one, so the order of
  // the packs matters. There must be at least one profile.
  const [first] = profiles;
  const rules = new Map<string, Rule>();
  for (const each of profiles) {
    for (const rule of each.list()) {
      const known = rules.get(rule.id);
      // A pack's own rules carry no `from`. It is filled in here, since the id of the joined
      // profile would name the first pack for all of them.
      if (!known) rules.set(rule.id, { ...rule, from: rule.from ?? each.id });
      else if (known.unit === rule.unit) rules.set(rule.id, tighter(known, { ...rule, from: rule.from ?? each.id }));
    }
  }
  const joined = (texts: readonly string[]) => [...new Set(texts)].filter(Boolean).join(' + ');
  // One draft among the packs makes the whole a draft. The last of each chain is the pack itself,
  // so `parts` names the chosen packs without their bases.
  return profile(
    { ...first, name: joined(profiles.map(({ name }) => name)), edition: '', version: null, covers: [...new Set(profiles.flatMap(({ covers }) => covers))], tables: profiles.flatMap(({ tables }) => tables), review: { state: profiles.every(({ review }) => review.state === 'reviewed') ? 'reviewed' : 'draft' } },
    rules,
    [...new Set(profiles.flatMap(({ chain }) => chain))],
    profiles.flatMap(({ parts, chain }) => (parts.length ? parts : chain.slice(-1))),
  );
}

/**
 * A rule that already has both tightest limits is returned whole, with its own clause, and `a`
 * wins a tie. Otherwise the limits are mixed: "<= 190" with "between 150 and 200" gives 150 to 190
 * under both clauses, with the label, note and `from` of `a`.
 */
function tighter(a: Rule, b: Rule): Rule {
  const [one, other] = [ruleBounds(a), ruleBounds(b)];
  // An open side gives way to the other rule's limit; only two real limits are compared.
  const pick = (p: number | null, q: number | null, how: (...values: number[]) => number) => (p === null ? q : q === null ? p : how(p, q));
  const [low, high] = [pick(one.low, other.low, Math.max), pick(one.high, other.high, Math.min)];
  const same = (rule: Rule) => ruleBounds(rule).low === low && ruleBounds(rule).high === high;
  if (same(a)) return a;
  if (same(b)) return b;
  const { value: _, min: __, max: ___, ...words } = a;
  const clause = [a.clause, b.clause].filter(Boolean).join('; ');
  if (low !== null && high !== null) return { ...words, clause, op: 'between', min: low, max: high };
  return low !== null ? { ...words, clause, op: '>=', value: low } : { ...words, clause, op: '<=', value: high! };
}

/**
 * Repeats go before the cut, so they don't use up places.
 */
const unique = (texts: readonly unknown[], form: RegExp, most: number): string[] => [...new Set(texts.filter((each): each is string => typeof each === 'string' && form.test(each)))].slice(0, most);

/**
 * Null means that the project has no choice of its own and the usual packs apply. An empty object
 * is a choice, with no packs, so that nothing applies.
 */
export function cleanChoice(raw: unknown): DrawingChoice | null {
  if (typeof raw !== 'object' || raw === null || Array.isArray(raw)) return null;
  const { packs, rulesOff, mode } = raw as Record<string, unknown>;
  const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
  return { packs: unique(list(packs), PACK_ID, 50), rulesOff: unique(list(rulesOff), /^[a-z0-9-]{2,48}:[a-z0-9.]{3,60}$/, 500), mode: MODES.find((each) => each === mode) ?? null };
}

export type PackStore = ReturnType<typeof packStore>;

/**
 * Holds the packs from three places together with the choices, and works out the active profiles
 * anew through `apply` after each change. Setters must call it, because `profiles` only hands out
 * the last result.
 */
export function packStore({ bundled = [], fallback = null }: { bundled?: readonly unknown[]; fallback?: string | null } = {}) {
  const cleaned = (list: readonly unknown[]) => new Map(list.flatMap((each): [string, Pack][] => {
    const { pack } = cleanPack(each);
    return pack ? [[pack.id, pack]] : [];
  }));
  const builtIn = cleaned(bundled);
  let library = new Map<string, Pack>();
  let own = new Map<string, Pack>();
  let usual: string[] | null = null; // the person's list, null while nothing is stored
  let mode: Mode = 'each';
  let drawing: DrawingChoice | null = null;
  let active: Profile[] = [];
  let on = true;
  const listeners = new Set<(profiles: readonly Profile[]) => void>();

  // A pack from the library takes the place of a bundled one with the same id. Own packs come
  // last, and `cleanOwn` keeps them off ids that are taken.
  const find = (id: string): Pack | undefined => library.get(id) ?? builtIn.get(id) ?? own.get(id);
  const listPacks = (): ListedPack[] => {
    const all = new Map<string, ListedPack>();
    // Bundled ids keep their place in the list even when the library supplies the content.
    for (const id of builtIn.keys()) all.set(id, { ...find(id)!, from: library.has(id) ? 'library' : 'bundled' });
    for (const [id, pack] of library) if (!all.has(id)) all.set(id, { ...pack, from: 'library' });
    for (const [id, pack] of own) if (!all.has(id)) all.set(id, { ...pack, from: 'own' });
    return [...all.values()];
  };
  // Null, an empty list and a list of unknown ids differ. Null gives the fallback and an empty
  // list stays empty, as the person wants none; ids that are all unknown give the fallback, and
  // otherwise the known ones remain.
  const listedIds = (): string[] => {
    const standard = fallback && find(fallback) ? [fallback] : [];
    if (!usual) return standard;
    // Without a single pack there is nothing to judge the ids by, so the list is returned as it
    // stands.
    if (!listPacks().length) return usual;
    const known = usual.filter(find);
    return known.length || !usual.length ? known : standard;
  };
  const resolve = (id: string): Profile | null => {
    const chain: Pack[] = [];
    // Walks from the pack to its bases, putting each in front. A base that isn't there ends the
    // chain, and so does one already in it: if a builds on b and b on a, the chain of a is b, a.
    for (let at = find(id); at && !chain.includes(at); at = at.base ? find(at.base) : undefined) chain.unshift(at);
    const pack = chain.at(-1);
    if (!pack) return null;
    const rules = new Map<string, Rule>();
    // Bases come first, so a later pack overwrites the rule of an earlier one with the same id.
    for (const each of chain) {
      for (const rule of Object.values(each.rules)) {
        const before = rules.get(rule.id);
        // `from` is set only on inherited rules; a rule without it belongs to the pack itself, as
        // `ruleSource` assumes. `overrides` names just the nearest rule that was replaced, not the
        // whole line of them.
        rules.set(rule.id, { ...rule, ...(each !== pack && { from: each.id }), overrides: before ? { from: before.from ?? each.id, clause: before.clause } : null });
      }
    }
    // Done after the chain is merged, so switching off a rule doesn't bring back the one it
    // replaced. The entry must name the chosen pack, even for a rule inherited from a base.
    for (const entry of drawing?.rulesOff ?? []) if (entry.startsWith(`${id}:`)) rules.delete(entry.slice(id.length + 1));
    const { rules: _, ...plain } = pack;
    // Tables of all packs in the chain are kept, bases first, whereas `covers` comes from the
    // nearest pack that names something.
    return profile({ ...plain, tables: chain.flatMap(({ tables }) => tables), covers: chain.findLast(({ covers }) => covers.length)?.covers ?? [] }, rules, chain);
  };
  const apply = (): readonly Profile[] => {
    const found = (!on ? [] : drawing ? drawing.packs : listedIds()).flatMap((id) => resolve(id) ?? []);
    const how = drawing?.mode ?? mode;
    // Drops the packs that another active one builds on: with a national pack and a city pack
    // based on it, only the city's remains. Packs that don't build on each other all stay.
    const most = found.filter(({ id }) => !found.some(({ chain }) => chain.slice(0, -1).some((each) => each.id === id)));
    active = how === 'chain' ? most : how === 'strict' && found.length > 1 ? [strictest(found)] : found;
    // `active` is already set, so a listener may call `profiles`. The copy lets listeners come and
    // go during the round, and the catch keeps one that throws from stopping the rest.
    for (const listener of [...listeners]) {
      try {
        listener(active);
      } catch (error) {
        console.error('A listener of the regulations failed.', error);
      }
    }
    return active;
  };
  /// Only the library service can say that a pack is reviewed.
  const cleanOwn = (raw: unknown): ReturnType<typeof cleanPack> => {
    const found = cleanPack(raw);
    if (!found.ok) return found;
    if (builtIn.has(found.pack.id) || library.has(found.pack.id)) return { ok: false, pack: null, errors: [`a built-in pack already has the id ${found.pack.id}`] };
    return { ...found, pack: { ...found.pack, review: { ...found.pack.review, state: 'draft' } } };
  };
  // Gives `profiles` a result before any setter is called.
  apply();
  return {
    setOwnPacks(list: readonly unknown[]) {
      // Packs with faults are left out without a message here; `addOwnPack` returns the errors
      // instead.
      own = new Map(list.flatMap((each): [string, Pack][] => {
        const { pack } = cleanOwn(each);
        return pack ? [[pack.id, pack]] : [];
      }));
      apply();
    },
    addOwnPack(raw: unknown) {
      const found = cleanOwn(raw);
      // A pack with the id of another own pack replaces it.
      if (found.ok) {
        own.set(found.pack.id, found.pack);
        apply();
      }
      return found;
    },
    removeOwnPack(id: string) {
      if (own.delete(id)) apply();
    },
    /// As documents that `setOwnPacks` takes again.
    ownPacks: (): unknown[] => [...own.values()].map(({ inForce, ...pack }) => ({ ...pack, in_force: inForce })),
    setLibraryPacks(list: unknown) {
      // Each row is a wrapper with the document under `pack`. A row without one yields undefined,
      // which `cleanPack` refuses.
      library = cleaned((Array.isArray(list) ? (list as unknown[]) : []).map((each) => (each as { pack?: unknown } | null)?.pack));
      // The library wins over an own pack with the same id, and the own one is gone for good, not
      // merely hidden.
      for (const id of library.keys()) own.delete(id);
      apply();
    },
    setMode(next: unknown) {
      mode = MODES.find((each) => each === next) ?? 'each';
      apply();
    },
    // Null goes back to the fallback, while an empty list is kept as the wish for no packs.
    setActivePacks(list: readonly string[] | null) {
      usual = list && unique(list, PACK_ID, 50);
      apply();
    },
    setDrawing(raw: unknown): readonly Profile[] {
      drawing = cleanChoice(raw);
      return apply();
    },
    /// Switched off, no pack applies, whatever is chosen.
    setOn(next: boolean) {
      on = next;
      apply();
    },
    get on() {
      return on;
    },
    get drawing() {
      return drawing;
    },
    get mode() {
      return mode;
    },
    listPacks, listedIds,
    profiles: (): readonly Profile[] => active,
    // The listener isn't called on being added, so the present state has to be read from
    // `profiles`. The function returned takes it off again.
    onChange(listener: (profiles: readonly Profile[]) => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

// ---- versions that a project was set up with

type Pins = Record<string, number>;
const pinsOf = (raw: unknown): Pins => (typeof raw === 'object' && raw !== null && !Array.isArray(raw) ? Object.fromEntries(Object.entries(raw).filter((each): each is [string, number] => typeof each[1] === 'number')) : {});

/**
 * Pins for ids not in `ids` are dropped. With a pin of 2 and a pack now at 3 the pin stays 2,
 * unless `repin` names the pack, and then it becomes 3.
 */
export function keepPins(stored: unknown, ids: readonly string[], packs: readonly Pick<Pack, 'id' | 'version'>[], repin: readonly string[] = []): Pins {
  const old = pinsOf(stored);
  return Object.fromEntries(ids.flatMap((id): [string, number][] => {
    const version = packs.find((pack) => pack.id === id)?.version ?? null;
    // Only own keys count, as an id such as "constructor" would otherwise find something on every
    // object.
    const kept = Object.hasOwn(old, id) ? old[id] : null;
    // A pack that is absent or has no version keeps its old pin, even when it is to be pinned
    // again.
    const pin = version === null || (kept !== null && !repin.includes(id)) ? kept : version;
    return pin === null ? [] : [[id, pin]];
  }));
}

export const pinStatus = (stored: unknown, packs: readonly Pick<Pack, 'id' | 'version'>[]) => {
  const pins = pinsOf(stored);
  return packs.map(({ id, version: current }) => {
    const pinned = Object.hasOwn(pins, id) ? pins[id] : null;
    // Told from the side of the pack at hand: pinned at 2 and now at 3 is "newer". The tests for
    // null come first because the comparisons need two numbers.
    const state = current === null ? 'unversioned' : pinned === null ? 'unpinned' : current > pinned ? 'newer' : current < pinned ? 'older' : 'same';
    return { id, pinned, current, state } as const;
  });
};

/// Which pack and clause a rule comes from, and what it stands in place of.
export function ruleSource(own: Profile, id: string, nameOf: (pack: string) => string = (pack) => pack): { from: string; clause: string; text: string; overrides: Rule['overrides'] } {
  const rule = own.rule(id);
  if (!rule) return { from: '', clause: '', text: '', overrides: null };
  // An empty name or clause leaves no stray space.
  const named = (pack: string, clause: string) => [nameOf(pack), clause].filter(Boolean).join(' ');
  const from = rule.from ?? own.id;
  const overrides = rule.overrides ?? null;
  // With both clauses known the text reads like "city 4.2, overrides national 3.1".
  return { from, clause: rule.clause, text: named(from, rule.clause) + (overrides ? `, overrides ${named(overrides.from, overrides.clause)}` : ''), overrides };
}
