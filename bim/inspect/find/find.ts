/// Finds elements in the property index: by rules on their fields, or by words that may stand anywhere in
/// what the model says of them.

import type { ElementRow, Layout } from '../../model/index/element-table';
import type { IndexValue, PropertyIndex } from '../../model/index/property-index';
import { fold, searchWords } from './fold';

export const FIND_OPS = ['is', 'not', 'contains', 'over', 'under', 'has', 'hasnot'] as const;
export type FindOp = (typeof FIND_OPS)[number];
export type FindMode = 'all' | 'any';

export interface FindRule {
  field: string; // of the property index
  op: FindOp;
  value: string;
}

/// Tests that ask whether there is any value need none to compare with.
export const needsValue = (op: FindOp): boolean => op !== 'has' && op !== 'hasnot';

/// The element keys that fit all rules, or any of them.
export function findByRules(index: PropertyIndex, rules: readonly FindRule[], mode: FindMode = 'all'): number[] {
  if (!rules.length) return [];
  const tests = rules.map((rule) => {
    const column = index.values(rule.field);
    const known = new Map<IndexValue | undefined, boolean>(); // many elements share a value
    return (id: number) => {
      const value = column.get(id);
      let fits = known.get(value);
      if (fits === undefined) known.set(value, (fits = fitsRule(rule, value)));
      return fits;
    };
  });
  const ids = index.ids.filter((id) => (mode === 'any' ? tests.some((test) => test(id)) : tests.every((test) => test(id))));
  return ids.map((id) => index.keyBase + id);
}

function fitsRule({ field, op, value: typed }: FindRule, value: IndexValue | undefined): boolean {
  if (op === 'has') return value !== undefined;
  if (op === 'hasnot') return value === undefined;
  if (value === undefined) return op === 'not';
  const number = Number(typed.trim().replace(',', '.'));
  if (op === 'over' || op === 'under') {
    const own = typeof value === 'number' ? value : Number.parseFloat(value);
    return op === 'over' ? own > number : own < number;
  }
  // a class is known with and without its prefix
  const text = (each: string) => fold(field === 'cls' ? each.trim().replace(/^ifc/i, '') : each.trim());
  if (op === 'contains') return text(String(value)).includes(text(typed));
  const same = (typeof value === 'number' && value === number) || text(String(value)) === text(typed);
  return op === 'is' ? same : !same;
}

export interface FindWordsOptions {
  classNames?: (cls: string) => readonly string[]; // what one and several of a class are called in the person's language
  most?: number;
}

/// What a search says of class and storey, and the words beside: "windows on Level 2".
function asked(typed: string, classNames: ReadonlyMap<string, readonly string[]>, storeys: ReadonlySet<string>) {
  let rest = ` ${searchWords(typed).filter((word) => word !== 'the').join(' ')} `;
  const phrase = (name: string) => ` ${searchWords(name).join(' ')} `;
  const byLength = (a: string, b: string) => b.length - a.length;
  const storey = [...storeys].sort(byLength).find((name) => {
    const said = phrase(name);
    if (!said.trim() || !rest.includes(said)) return false;
    // a short name may mean something else: "roof" is a storey only where it says so
    const stated = /[\d ]/.test(said.trim()) || [' on', ' in', ' at'].some((word) => rest.includes(word + said));
    if (stated) rest = rest.replace(said, ' ').replace(/ (?:on|in|at) $/, ' ');
    return stated;
  });
  const names = new Map<string, Set<string>>();
  for (const [cls, all] of classNames) {
    for (const name of [...all, cls, `${cls}StandardCase`, `${cls}ElementedCase`]) names.set(phrase(name), (names.get(phrase(name)) ?? new Set()).add(cls));
  }
  const name = [...names.keys()].sort(byLength).find((each) => each.trim() && rest.includes(each));
  if (name) rest = rest.replace(name, ' ');
  return { storey, classes: name ? names.get(name)! : null, words: rest.trim() };
}

/// The element keys for which every word stands in their class, name, type, storey, material, or in the name
/// or value of some property. "fire-rated doors" finds doors with a value for "FireRating".
export function findByWords(index: PropertyIndex, typed: string, { classNames = (cls) => [cls.replace(/^Ifc/, '')] }: FindWordsOptions = {}): number[] {
  if (!searchWords(typed).length) return [];
  const storeys = index.values('storey');
  const rows = index.table.current();
  const named = new Map([...new Set(index.ids.map((id) => rows.get(id)!.cls))].map((cls) => [cls, classNames(cls)]));
  const wanted = asked(typed, named, new Set([...storeys.values()].map(String)));
  const words = searchWords(wanted.words).map(wordTest);
  const classes = new Map<string, string>();
  const found = index.ids.filter((id) => {
    const row = rows.get(id)!;
    if (wanted.classes && !wanted.classes.has(row.cls)) return false;
    if (wanted.storey !== undefined && storeys.get(id) !== wanted.storey) return false;
    let cls = classes.get(row.cls);
    if (cls === undefined) classes.set(row.cls, (cls = fold(`${named.get(row.cls)!.join(' ')} ${apart(row.cls.replace(/^Ifc/, ''))}`)));
    return words.every(
      ({ text, value, names }) =>
        text(cls) ||
        [row.name, row.type, storeys.get(id), row.material, row.objtype, row.tag, row.guid].some((each) => each !== undefined && value(each)) ||
        // a property that says no doesn't stand for its name
        row.sets.some(({ layout, values }, set) => names(layout).some((at) => values[at] !== 'No' && isSaid(row, set, at)) || values.some((each, at) => value(each) && isSaid(row, set, at))),
    );
  });
  return found.map((id) => index.keyBase + id);
}

/// Whether a value of one of an element's sets holds, and no set before it says otherwise.
function isSaid({ sets }: ElementRow, set: number, at: number): boolean {
  const { id } = sets[set].layout.fields[at];
  return sets.slice(0, set).every(({ layout, empty }) => !layout.places.has(id) && !empty?.has(id));
}

/// "FireRating" as "Fire Rating".
const apart = (name: string): string => name.replace(/(?<=[\p{Ll}\p{N}])(?=\p{Lu})/gu, ' ');

/// How one word is looked for. What was answered for a value or a set's layout is remembered: they repeat.
function wordTest(word: string) {
  const stem = word.length > 4 ? word.replace(/(ing|ed|s)$/, '') : word;
  const begins = stem === word ? null : new RegExp(`(?<![\\p{L}\\p{N}])${stem.replace(/\./g, '\\.')}`, 'u');
  const text = (folded: string) => folded.includes(word) || begins?.test(folded) === true;
  const values = new Map<IndexValue, boolean>();
  const layouts = new Map<Layout, number[]>();
  return {
    text,
    value(value: IndexValue): boolean {
      let fits = values.get(value);
      if (fits === undefined) values.set(value, (fits = text(fold(String(value)))));
      return fits;
    },
    /// The places of a layout whose property is named so.
    names(layout: Layout): number[] {
      let places = layouts.get(layout);
      if (!places) layouts.set(layout, (places = layout.fields.flatMap(({ label }, at) => (text(fold(apart(label))) ? [at] : []))));
      return places;
    },
  };
}
