/// A product's requirements and what stands against them, as items joined by typed links. A link runs from the
/// item that does the relating to the one related to: a test "verifies" a requirement, an element "satisfies"
/// it, a requirement "derives" from another. Retired items stay for the record, but nothing asks for them any more.

import { grouped, isRecord, oneOf } from './lists';
import { msg, setTranslator } from './messages';
import { problem, type Problem } from './problem';

export { msg, problem, setTranslator };

export const KINDS = ['requirement', 'element', 'test', 'document', 'hazard', 'other', 'design', 'implementation'] as const;
export const LINK_TYPES = ['satisfies', 'verifies', 'derives', 'refines', 'mitigates', 'references'] as const;
export const STATUSES = ['draft', 'proposed', 'approved', 'implemented', 'verified', 'rejected'] as const;
export const OUTCOMES = ['pass', 'fail', 'blocked', 'not-run'] as const;

export type Kind = (typeof KINDS)[number];
export type LinkType = (typeof LINK_TYPES)[number];
export type Status = (typeof STATUSES)[number];
export type Outcome = (typeof OUTCOMES)[number];

/// Counts, and lengths in UTF-16 code units.
export const LIMITS = { items: 50_000, links: 200_000, text: 20_000, title: 300, id: 128, attrs: 64, attrValue: 2000 } as const;

export interface Item {
  readonly id: string;
  readonly kind: Kind;
  readonly title: string;
  readonly text: string;
  readonly status: Status | null; // of a requirement
  readonly parent: string | null; // the item it sits under
  readonly attrs: Readonly<Record<string, string>>; // documents use `section`, `version` and `approved`
  readonly retired: boolean;
}

export interface Link {
  readonly from: string;
  readonly to: string;
  readonly type: LinkType;
}

export interface TestResult {
  readonly outcome: Outcome;
  readonly at: string; // ISO 8601, UTC
}

/// A model as it is stored and exchanged. Its texts come from outside, so their form may be anything.
export interface TraceData {
  items: (Partial<Item> & { id: string })[];
  links: Link[];
  results: (TestResult & { test: string })[];
}

/// A text from outside without control characters and direction overrides, cut to `n` characters.
export function clean(value: unknown, n: number = LIMITS.text): string {
  if (value === undefined || value === null) return '';
  // oxlint-disable-next-line no-control-regex
  return String(value).replace(/[\x00-\x08\x0b\x0c\x0e-\x1f\x7f\u202a-\u202e\u2066-\u2069]/g, '').slice(0, n);
}

/// The instant in ISO 8601 UTC form with milliseconds; now, when the value is no time.
export function timeOf(value: unknown): string {
  const given = typeof value === 'string' || typeof value === 'number' || value instanceof Date ? new Date(value) : new Date(NaN);
  return (Number.isFinite(given.getTime()) ? given : new Date()).toISOString();
}

/// What the items and links say about each other, built when it is first asked for after a change.
interface Lookup {
  live: Item[];
  requirements: Item[];
  links: Link[];
  under: Map<string, Item[]>; // by parent
  ends: Record<'in' | 'out', Map<string, Link[]>>; // by the id a link points at, or starts from
}

export class Trace {
  readonly #items = new Map<string, Item>();
  readonly #links = new Map<string, Link>(); // by all it says, so that none stands twice
  readonly #results = new Map<string, TestResult[]>();
  #lookup: Lookup | null = null;

  /// Every item by id, retired ones too, in model order.
  get items(): ReadonlyMap<string, Item> {
    return this.#items;
  }

  get links(): readonly Link[] {
    return this.#asked().links;
  }

  /// By test, also for tests that the model lacks; oldest first.
  get results(): ReadonlyMap<string, readonly TestResult[]> {
    return this.#results;
  }

  get live(): readonly Item[] {
    return this.#asked().live;
  }

  get requirements(): readonly Item[] {
    return this.#asked().requirements;
  }

  /// The items with a link of this type that points at `id` ("in"), or that `id` points at ("out").
  related(id: string, type: LinkType, way: 'in' | 'out' = 'in'): Item[] {
    return (this.#asked().ends[way].get(id) ?? []).flatMap((link) => {
      const item = link.type === type ? this.#items.get(way === 'in' ? link.from : link.to) : undefined;
      return item && !item.retired ? [item] : [];
    });
  }

  children(id: string): readonly Item[] {
    return this.#asked().under.get(id) ?? [];
  }

  latest(test: string): TestResult | null {
    return this.#results.get(test)?.at(-1) ?? null;
  }

  /// Throws, in the user's words, when the item can't join the model.
  add(given: Partial<Item>): Item {
    const item = itemOf(given);
    if (!item.id) throw new Error(msg('wjtrace.model.id'));
    if (this.#items.has(item.id)) throw new Error(msg('wjtrace.model.twice', { id: item.id }));
    if (this.#items.size >= LIMITS.items) throw new Error(msg('wjtrace.model.items', { max: LIMITS.items }));
    return this.#put(item);
  }

  change(id: string, fields: Partial<Omit<Item, 'id'>>): Item {
    const item = this.#items.get(id);
    if (!item) throw new Error(msg('wjtrace.model.unknown', { id }));
    return this.#put(itemOf({ ...item, ...fields, id }));
  }

  /// Takes an item out with its links and results. What sat under it moves up to its parent.
  remove(id: string): void {
    const item = this.#items.get(id);
    if (!item) return;
    const parent = item.parent === id ? null : item.parent;
    for (const child of [...this.#items.values()]) if (child.parent === id) this.#items.set(child.id, { ...child, parent });
    for (const [key, { from, to }] of this.#links) if (from === id || to === id) this.#links.delete(key);
    this.#results.delete(id);
    this.#items.delete(id);
    this.#lookup = null;
  }

  link(from: string, to: string, type: LinkType): void {
    if (!LINK_TYPES.includes(type)) throw new Error(msg('wjtrace.model.link', { type }));
    const link = { from: clean(from, LIMITS.id), to: clean(to, LIMITS.id), type };
    const key = JSON.stringify(link);
    if (this.#links.has(key)) return;
    if (this.#links.size >= LIMITS.links) throw new Error(msg('wjtrace.model.links', { max: LIMITS.links }));
    this.#links.set(key, link);
    this.#lookup = null;
  }

  unlink(from: string, to: string, type: LinkType): void {
    if (this.#links.delete(JSON.stringify({ from, to, type }))) this.#lookup = null;
  }

  /// Notes how a test went. Without a time, it went so just now.
  record(test: string, outcome: Outcome, at?: string | number | Date | null): void {
    if (!OUTCOMES.includes(outcome)) throw new Error(msg('wjtrace.model.outcome', { outcome }));
    const result = { outcome, at: timeOf(at) };
    const id = clean(test, LIMITS.id);
    const list = this.#results.get(id) ?? [];
    let place = list.length; // results may come late, and one of the same time counts as the newer
    while (place > 0 && Date.parse(list[place - 1].at) > Date.parse(result.at)) place--;
    list.splice(place, 0, result);
    this.#results.set(id, list);
  }

  toJSON(): TraceData {
    const results = [...this.#results].flatMap(([test, list]) => list.map((result) => ({ test, ...result })));
    return { items: [...this.#items.values()], links: [...this.#links.values()], results };
  }

  #put(item: Item): Item {
    this.#items.set(item.id, item);
    this.#lookup = null;
    return item;
  }

  #asked(): Lookup {
    if (this.#lookup) return this.#lookup;
    const live = [...this.#items.values()].filter(({ retired }) => !retired);
    const links = [...this.#links.values()];
    return (this.#lookup = {
      live,
      requirements: live.filter(({ kind }) => kind === 'requirement'),
      links,
      under: grouped(live.filter(({ parent }) => parent !== null), ({ parent }) => parent!),
      ends: { in: grouped(links, ({ to }) => to), out: grouped(links, ({ from }) => from) },
    });
  }
}

/// A model from stored or exchanged data. What can't join it is left out and reported.
export function readTrace(raw: unknown): { trace: Trace; problems: Problem[] } {
  const trace = new Trace();
  const problems: Problem[] = [];
  const each = (name: keyof TraceData, take: (record: Record<string, unknown>) => void) => {
    const list = isRecord(raw) ? raw[name] : null;
    const reasons = new Map<string, number>();
    for (const entry of Array.isArray(list) ? list : []) {
      try {
        take(isRecord(entry) ? entry : {});
      } catch (error) {
        const reason = error instanceof Error ? error.message : String(error);
        reasons.set(reason, (reasons.get(reason) ?? 0) + 1);
      }
    }
    for (const [why, n] of reasons) problems.push(problem(`read-${name}`, 'warning', msg('wjtrace.read.left', { n, why }), [], { found: n }));
  };
  each('items', (record) => void trace.add(record));
  each('links', ({ from, to, type }) => trace.link(clean(from), clean(to), type as LinkType));
  each('results', ({ test, outcome, at }) => trace.record(clean(test), outcome as Outcome, clean(at)));
  return { trace, problems };
}

/// An item with every field, from fields of any form.
function itemOf(given: Record<string, unknown> | Partial<Item>): Item {
  const { id, kind, title, text, status, parent, attrs, retired } = given;
  const named = isRecord(attrs) ? Object.entries(attrs).slice(0, LIMITS.attrs) : [];
  return {
    id: clean(id, LIMITS.id).trim(),
    kind: oneOf(KINDS, kind) ?? 'other',
    title: clean(title, LIMITS.title),
    text: clean(text),
    status: oneOf(STATUSES, status),
    parent: clean(parent, LIMITS.id).trim() || null,
    attrs: Object.fromEntries(named.map(([name, value]) => [clean(name, LIMITS.id), clean(value, LIMITS.attrValue)])),
    retired: retired === true,
  };
}
