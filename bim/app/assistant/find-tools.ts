/// Finding elements by filters, and what their fire ratings say in minutes.

import type { JsonSchema } from '../../../base/json-schema';
import type { Fields, ToolDefinition } from '../../../base/tool-dispatcher';
import { ToolError } from '../../../base/tool-dispatcher';
import type { ModelEntry } from '../../core/state';
import { FIND_OPS, findByRules, type FindRule } from '../../inspect/find/find';
import { readyIndex } from '../../inspect/index/entry-index';
import type { PropertyIndex } from '../../model/index/property-index';

/**
 * Each field given is one condition, and so is each entry of rules; mode says how they combine and
 * is no condition itself.
 */
export interface Filters {
  class?: string;
  storey?: string;
  name?: string;
  property?: { name: string; set?: string; equals?: string | number | boolean; contains?: string };
  rules?: { field: string; op: FindRule['op']; value?: string | number | boolean }[];
  mode?: 'all' | 'any';
}

/**
 * At least one character, because filterRules takes an empty class, storey or name as not given.
 */
const text = (maxLength = 200): JsonSchema => ({ type: 'string', minLength: 1, maxLength });
const value: JsonSchema = { anyOf: [{ type: 'string', maxLength: 500 }, { type: 'number' }, { type: 'boolean' }] };
/**
 * Closed to other keys, so a misspelt filter does not match the schema instead of quietly widening
 * the search.
 */
const record = (properties: Record<string, JsonSchema>, required: string[] = []): JsonSchema => ({ type: 'object', properties, required, additionalProperties: false });

export const FILTERS: Record<string, JsonSchema> = {
  class: { ...text(), description: 'Such as IfcWall or Door' },
  storey: { ...text(), description: 'Name of a level' },
  name: { ...text(), description: 'A part of its name' },
  property: { ...record({ name: text(), set: text(), equals: value, contains: text() }, ['name']), description: 'With name alone: elements that have it' },
  rules: { type: 'array', maxItems: 20, items: record({ field: text(), op: { type: 'string', enum: [...FIND_OPS] }, value }, ['field', 'op']), description: 'Fields are cls, name, guid, type, storey, objtype, tag, material, or p:Set.Property' },
  mode: { type: 'string', enum: ['all', 'any'], default: 'all', description: 'Whether all filters must fit, or one of them' },
};

const LIMIT = 500;
const DEFAULT = 50;
const PAGE: Record<string, JsonSchema> = {
  limit: { type: 'integer', minimum: 1, maximum: LIMIT, default: DEFAULT, description: `How many rows to return (default ${DEFAULT}, at most ${LIMIT}); the result says total and next.` },
  offset: { type: 'integer', minimum: 0, maximum: 10_000_000, default: 0, description: 'Skip this many rows (the next value of a previous call).' },
};

/**
 * A missing text equals nothing, not even an empty one.
 */
const same = (a: string | undefined, b: string) => a?.trim().toLowerCase() === b.trim().toLowerCase();

/// Each filter as rules of which any may fit, or null when there is no filter.
export function filterRules(index: PropertyIndex, { class: cls, storey, name, property, rules = [] }: Filters): FindRule[][] | null {
  const groups: FindRule[][] = [];
  if (cls) groups.push([{ field: 'cls', op: 'is', value: cls }]);
  if (storey) groups.push([{ field: 'storey', op: 'is', value: storey }]);
  if (name) groups.push([{ field: 'name', op: 'contains', value: name }]);
  if (property) {
    const { name: label, set, equals, contains } = property;
    // With both given, equals wins over contains. Comparing with undefined lets false, 0 and an
    // empty text count as values to look for.
    const op = equals !== undefined ? 'is' : contains !== undefined ? 'contains' : 'has';
    // The same label can occur in several sets, each a field of its own. Without a set all of them
    // are taken, and the element fits if one does. Fields without a group are not properties of a
    // set and stay out.
    const fields = index.fields.filter((field) => field.group !== undefined && same(field.label, label) && (!set || same(field.group, set))).map(({ id }) => id);
    // A property that the index does not know still becomes a rule, on a field that is not there,
    // and so finds nothing. Leaving the group out would drop the condition and find too much.
    groups.push((fields.length ? fields : [`p:${set ?? '?'}.${label}`]).map((field) => ({ field, op, value: String(equals ?? contains ?? '') })));
  }
  // A group for each rule, so that mode decides between them; in one shared group any of them
  // would do.
  for (const rule of rules) groups.push([{ ...rule, value: String(rule.value ?? '') }]);
  return groups.length ? groups : null;
}

/// The element keys that fit, in the index's order, or null when no filter was given.
export function findKeys(index: PropertyIndex, filters: Filters): number[] | null {
  // Within a group one fitting rule is enough, whatever the mode; the mode applies between the
  // groups below.
  const sets = filterRules(index, filters)?.map((group) => new Set(findByRules(index, group, 'any')));
  if (!sets) return null;
  // Walking the index's keys keeps their order and lists an element once, however many groups it
  // fits. Without a mode, all must fit.
  return index.keys.filter((key) => (filters.mode === 'any' ? sets.some((set) => set.has(key)) : sets.every((set) => set.has(key))));
}

function describe(index: PropertyIndex, key: number): Fields {
  // The index reads values by row, which is the key less keyBase. Null keeps the field in the
  // answer as JSON, where undefined would vanish.
  const of = (field: string) => index.value(field, key - index.keyBase) ?? null;
  return { guid: of('guid'), class: of('cls'), name: of('name'), storey: of('storey'), type: of('type') };
}

/**
 * The entry is asked for at each run, not once here, so the tools follow the model that is open at
 * the time.
 */
export function findTools(entry: () => ModelEntry): ToolDefinition[] {
  const index = () => readyIndex(entry(), { spaces: true });
  const page = (keys: readonly number[], { limit = DEFAULT, offset = 0 }: Fields) => {
    const [from, most] = [offset as number, limit as number];
    // Of 120 keys with a limit of 50, offset 50 gives next 100; offset 100 shows the last 20 and
    // has no next. An offset beyond the end shows nothing but still tells the total.
    return { shown: keys.slice(from, from + most), more: { total: keys.length, ...(from + most < keys.length && { next: from + most }) } };
  };
  return [
    {
      name: 'elements_find',
      title: 'Find elements',
      description: 'The elements that fit some filters, with their GlobalIds. For sums and joins use elements_query.',
      group: 'read',
      untrusted: true,
      inputSchema: record({ ...FILTERS, ...PAGE }),
      async run(args) {
        const found = await index();
        const keys = findKeys(found, args as Filters);
        // Only a search without filters is an error; one that finds nothing returns an empty list
        // with total 0.
        if (!keys) throw new ToolError('invalid_argument', 'Say what to look for: class, storey, name, property or rules.', { next: ['model_describe says what there is.'] });
        const { shown, more } = page(keys, args);
        return { untrusted: true, elements: shown.map((key) => describe(found, key)), ...more };
      },
    },
    {
      name: 'fire_ratings_list',
      title: 'List fire ratings',
      description: 'What elements say of their fire rating, read into minutes. "assumed" marks bare numbers; minutes is null where the text gives no rating.',
      group: 'read',
      kind: 'check',
      untrusted: true,
      inputSchema: record({ ...FILTERS, below: { type: 'integer', minimum: 1, maximum: 1000, description: 'Only those with fewer minutes than this, or none' }, ...PAGE }),
      async run(args) {
        const found = await index();
        const fields = found.fields.filter(({ label, group }) => group !== undefined && same(label, 'FireRating')).map(({ id }) => id);
        // Unlike elements_find, this goes through all elements when no filter is given.
        const rated = (findKeys(found, args as Filters) ?? found.keys).flatMap((key) => {
          // The first field with a value speaks for the element, in the order of the index's
          // fields. Elements with none are left out.
          const said = fields.map((field) => found.value(field, key - found.keyBase)).find((each) => each !== undefined);
          if (said === undefined) return [];
          const rating = parseFireRating(String(said));
          // With below at 60, “EI 60” goes and “EI 30” stays. A text that gives no rating stays
          // too, as it shows no sufficient minutes.
          return args.below !== undefined && rating && rating.minutes >= (args.below as number) ? [] : [{ key, said, rating }];
        });
        // page works on numbers, so it gets positions in rated rather than the rows, and only
        // those shown are described.
        const { shown, more } = page(rated.map((_, at) => at), args);
        return { untrusted: true, elements: shown.map((at) => ({ ...describe(found, rated[at].key), says: rated[at].said, minutes: rated[at].rating?.minutes ?? null, ...(rated[at].rating?.assumed && { assumed: true }) })), ...more };
      },
    },
  ];
}

// ---- fire ratings

export interface FireRating {
  minutes: number;
  how: string;
  /**
   * Set only for a number without unit or class, where the size of the number decided between
   * hours and minutes.
   */
  assumed?: true;
}

/**
 * Has exactly four capturing groups: whole, over, under and plain. amount takes them by position,
 * and the hours pattern counts on its own group being the fifth.
 */
const NUMBER = String.raw`(?:(\d+)\s+)?(\d+)\s*\/\s*(\d+)|(\d+(?:[.,]\d+)?)`; // "1 1/2", "3/4" or "1,5"

/// A rating as people write it: "1 1/2 hr", "1 h 30 min", "EI2 30", "REI 90", "60".
export function parseFireRating(given: string): FireRating | null {
  const words = given.trim().toLowerCase().replace(/[–—]/g, '-');
  // Taken before the bare numbers, which would mark it as assumed; zero is the same in hours and
  // in minutes.
  if (words === '0') return { minutes: 0, how: 'unit-less zero' };
  if (['', 'none', 'n/a', 'na', 'no', '-'].includes(words)) return null;
  // Hours come before minutes, or “1 h 30 min” would be read as 30. Here it is 1 * 60 plus the 30
  // of the fifth group, so 90.
  const hours = new RegExp(String.raw`(?:${NUMBER})[\s-]*(?:h|hrs?|hours?)\b(?:\s*(?:and\s+)?(\d+)\s*(?:m|mins?|minutes?)?\b)?`).exec(words);
  if (hours) return { minutes: Math.round(amount(hours) * 60) + Number(hours[5] ?? 0), how: 'hours' };
  const minutes = new RegExp(String.raw`(?:${NUMBER})[\s-]*(?:m|mins?|minutes?)\b`).exec(words);
  if (minutes) return { minutes: Math.round(amount(minutes)), how: 'minutes' };
  // after the letters, a 1 or 2 before another number is the index of the class
  const cls = /\b(?:rei|re|ei|r|e|i)(?:[12](?=[\s-]+\d))?[\s-]*(\d{1,3})(?!\d)/.exec(words);
  // In “ei2 30” the 2 is skipped as an index and 30 is read. In “rei120” no space or hyphen
  // follows the 1, so all of 120 counts.
  if (cls) return { minutes: Number(cls[1]), how: 'class (minutes)' };
  // Must span the whole text, so that “Brick 90” is not taken for a rating.
  const bare = new RegExp(`^(?:${NUMBER})$`).exec(words);
  if (!bare) return null;
  const number = amount(bare);
  // Up to and including 4 it is hours: “2” gives 120 and “1/2” gives 30, while “60” stays 60
  // minutes.
  return number <= 4 ? { minutes: Math.round(number * 60), how: 'bare number read as hours', assumed: true } : { minutes: Math.round(number), how: 'bare number read as minutes', assumed: true };
}

/**
 * “1 1/2” is 1 + 1 / 2 = 1.5, and “1,5” is the same by way of the point. A fraction over zero
 * counts as nothing, so the result stays finite.
 */
const amount = ([, whole = '0', over, under, plain]: RegExpExecArray): number => (plain ? Number(plain.replace(',', '.')) : Number(whole) + (Number(under) ? Number(over) / Number(under) : 0));
