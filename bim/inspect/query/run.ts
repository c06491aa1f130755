/// Runs queries over the property index of a model. Lengths, areas and volumes come out in metres, square and
/// cubic metres, whatever the file's units.

import { csvText } from '../../../base/csv';
import type { IndexValue, PropertyIndex } from '../../model/index/property-index';
import { failed, parse, QErr, type Condition, type Failed, type Item, type Query, type Ref } from './parse';
import { BUILTIN, isOfKind, kindOf, nearest, QUANT, type Join, type Kind } from './words';

/**
 * Factors that a stored number is multiplied by: in a file of millimetres, length is 0.001 and
 * 2400 comes out as 2.4.
 */
export interface Scales {
  length: number; // metres in one of the file's units
  area: number;
  volume: number;
}

export interface Links {
  host: ReadonlyMap<number, number>; // door or window to the element it fills
  contains: ReadonlyMap<number, readonly number[]>; // and back
  room: ReadonlyMap<number, readonly number[]>; // element to the spaces that it bounds
}

/// What the runner needs of a model.
export interface QueryContext {
  ix: Pick<PropertyIndex, 'ids' | 'fields' | 'values'>;
  unitMm: number;
  scales: Scales;
  links: Links;
  extra: Readonly<Record<string, ReadonlyMap<number, number>>>; // "x:width" and "x:height" of doors and windows
  spaces: Pick<PropertyIndex, 'values'> | null; // spaces by "name", "longname" and "guid"
}

export type QueryCell = string | number;

export interface QueryColumn {
  label: string;
  unit: '' | 'm' | 'm²' | 'm³';
}

export interface QueryResult {
  ok: true;
  columns: QueryColumn[];
  rows: QueryCell[][];
  ids: number[][]; // the elements behind each row
  /**
   * Counted after the query's and the caller's limits but before maxRows, so it can be larger than
   * the number of rows.
   */
  total: number;
  gaps: { label: string; n: number }[]; // rows that a sum or mean left out, since they have no number
  ms: number;
}

/// A question that asks for lengths as if they were millimetres, put right; nothing when it doesn't.
export function inMillimetres(query: string): string | null {
  // "width > 900" becomes "width > 900 mm", while "width > 90" and "width > 900 mm" stay as they
  // are. The [\d.] in the lookahead stops the number from giving digits back: without it, "1200
  // mm" would match as "120".
  const asked = query.replace(/\b(width|height|length|perimeter)(\s*(?:[<>]=?|=)\s*)(\d{3,}(?:\.\d+)?)(?!\s*(?:[\d.]|mm|cm|m\b))/gi, '$1$2$3 mm');
  return asked === query ? null : asked;
}

export const MAX_ROWS = 50_000;
const MOST_JOINED = 1_000_000; // rows on the way

/**
 * Takes a query as text or already parsed. A parse failure is returned as it is and a QErr thrown
 * while running becomes a Failed; other errors go on to the caller.
 */
export function run(query: string | Query, context: QueryContext, { limit, maxRows = MAX_ROWS }: { limit?: number; maxRows?: number } = {}): QueryResult | Failed {
  const start = performance.now();
  const parsed = typeof query === 'string' ? parse(query) : { ok: true as const, ast: query };
  if (!parsed.ok) return parsed;
  try {
    const { columns, rows, gaps } = execute(parsed.ast, context);
    // With 80,000 rows and no limit, total is 80,000 while 50,000 are shown; with a limit of 10,
    // both are 10.
    const total = Math.min(rows.length, parsed.ast.limit ?? Infinity, limit ?? Infinity);
    const shown = rows.slice(0, Math.min(total, maxRows));
    return { ok: true, columns, rows: shown.map(({ cells }) => cells()), ids: shown.map(({ ids }) => ids()), total, gaps, ms: performance.now() - start };
  } catch (error) {
    if (error instanceof QErr) return failed(parsed.ast.text, error);
    throw error;
  }
}

// ---- values

export const num = (value: IndexValue | undefined): number | null => {
  // Text counts as a number only when all of it is one: "12.5" and "1e3" do, "12 mm", "1,5" and ""
  // give null.
  if (typeof value === 'number') return value;
  return value !== undefined && /^\s*[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?\s*$/i.test(value) ? Number(value) : null;
};

/**
 * Takes off floating point noise: 0.1 + 0.2 comes out as 0.3.
 */
const round9 = (value: number) => Math.round(value * 1e9) / 1e9;

const isEmpty = (value: IndexValue | undefined) => value === undefined || value === '';

/**
 * Puts "Level 2" before "Level 10" and treats letters that differ only in case or accent as equal.
 */
const collator = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

/// Empty values stand last, also in falling order.
export function compareCells(a: IndexValue | undefined, b: IndexValue | undefined, desc: boolean): number {
  // This returns before desc is looked at, which is what keeps empty values last in both
  // directions.
  if (isEmpty(a) || isEmpty(b)) return Number(isEmpty(a)) - Number(isEmpty(b));
  const order = typeof a === 'number' && typeof b === 'number' ? a - b : collator.compare(String(a), String(b));
  return desc ? -order : order;
}

// ---- running

/// One row on the way: an element for each side.
type Tuple = readonly number[];

interface Side {
  kind: Kind;
  /**
   * Lower-case qualifiers are compared with these; the first entry also tells whether this is the
   * first side of its kind.
   */
  names: string[]; // by which columns name it
  on?: Join;
  ids: number[];
}

interface Column extends QueryColumn {
  /**
   * Position in the tuple of the element that read is to be given.
   */
  side: number;
  read(id: number): IndexValue | undefined;
}

/// A row of the result. Its cells are only worked out when it is shown.
interface Row {
  /**
   * One value for each orderBy entry, worked out for all rows because sorting needs them.
   */
  order: (IndexValue | undefined)[];
  cells(): QueryCell[];
  ids(): number[];
}

/**
 * Columns are resolved before the sides are joined, so a wrong name fails before the costly part.
 * Then come the rows or groups, the sorting and the gaps.
 */
function execute(query: Query, context: QueryContext): { columns: QueryColumn[]; rows: Row[]; gaps: QueryResult['gaps'] } {
  const sides = sidesOf(query, context);
  // Keeps each name's column, since resolving searches all fields and the same name is asked for
  // again for every row.
  const resolved = new Map<string, Column>();
  const column = (ref: Ref): Column => {
    let found = resolved.get(ref.name);
    if (!found) resolved.set(ref.name, (found = resolve(ref, sides, context)));
    return found;
  };
  const items = query.select.length ? query.select : usual(sides, query.groupBy);
  // A count has no unit, even when it counts a column of lengths.
  const columns = items.map(({ agg, ref, label }): QueryColumn => ({ label, unit: ref && agg !== 'count' ? column(ref).unit : '' }));
  // Resolved here for the error alone: an unknown name must also fail when there are no rows to
  // sort.
  for (const { ref } of query.orderBy) if (ref) column(ref);
  const groups = query.groupBy.map(column);
  const grouped = groups.length > 0 || items.some(({ agg }) => agg);
  const summed = query.orderBy.find(({ agg }) => agg);
  // Without groups, each row is a single element or joined set, so there is nothing to sum up for
  // the order.
  if (summed && !grouped) throw new QErr('group', summed.at, summed.label);

  const tuples = joined(sides, conditionsBySide(query.where, sides.length, column), context);
  const rows = grouped
    ? groupsOf(tuples, groups).map(({ values, members }): Row => {
        // An aggregate is worked out over the group's members; a plain item takes the value of the
        // group column with the same label, in any letter case.
        const read = ({ agg, ref, label }: Item) =>
          agg ? aggregate(agg, ref && column(ref), members) : values[groups.findIndex((group) => group.label.toLowerCase() === label.toLowerCase())];
        // A join repeats elements, so they are made unique: members [1, 5] and [1, 6] give 1, 5,
        // 6.
        return { order: query.orderBy.map(read), cells: () => items.map((item) => read(item) ?? ''), ids: () => [...new Set(members.flat())] };
      })
    : tuples.map((tuple): Row => {
        const read = ({ ref }: Item) => {
          const { side, read: value } = column(ref!);
          return value(tuple[side]);
        };
        return { order: query.orderBy.map(read), cells: () => items.map((item) => read(item) ?? ''), ids: () => [...tuple] };
      });
  // The sort is stable, so rows that compare equal keep the order in which they were joined or
  // grouped.
  if (query.orderBy.length) rows.sort((a, b) => firstDifference(query.orderBy, a.order, b.order));
  const gaps = items.flatMap(({ agg, ref, label }) => {
    if (!ref || (agg !== 'sum' && agg !== 'avg')) return [];
    const { side, read } = column(ref);
    // Counts over all tuples that met the conditions, before any limit. Text such as "n/a" counts
    // as well, since aggregate can't add it either.
    const n = tuples.reduce((sum, tuple) => sum + Number(num(read(tuple[side])) === null), 0);
    return n ? [{ label, n }] : [];
  });
  return { columns, rows, gaps };
}

function firstDifference(orders: Query['orderBy'], a: Row['order'], b: Row['order']): number {
  // A later entry only decides between rows that are equal in all earlier ones.
  for (const [at, { desc }] of orders.entries()) {
    const order = compareCells(a[at], b[at], desc);
    if (order) return order;
  }
  return 0;
}

/// What a list shows that doesn't say what it should.
function usual(sides: Side[], groupBy: Ref[]): Item[] {
  // Grouping by level shows the level and a count. Otherwise the first side gives name, type and
  // level, and each joined side its name.
  if (groupBy.length) return [...groupBy.map((ref) => ({ ref, label: ref.name, at: ref.at })), { agg: 'count', label: 'count', at: 0 }];
  const names = ['name', 'type', 'level', ...sides.slice(1).map(({ names: [side] }) => `${side}.name`)];
  return names.map((name) => ({ ref: { name, at: 0 }, label: name, at: 0 }));
}

function sidesOf({ from, joins }: Query, { ix }: QueryContext): Side[] {
  const classes = ix.values('cls');
  const sides: Side[] = [];
  for (const { kind, on } of [{ kind: from, on: undefined }, ...joins]) {
    // A kind that was used before gets a number: joining "wall" to "wall" gives the sides "wall"
    // and "wall2".
    const same = sides.filter((side) => side.kind.word === kind.word).length;
    const ids = ix.ids.filter((id) => isOfKind(kind, String(classes.get(id) ?? '')));
    sides.push({ kind, on, ids, names: [same ? `${kind.word}${same + 1}` : kind.word] });
  }
  return sides;
}

/// The rows of all sides together. Each condition is tested as soon as its sides are there.
function joined(sides: Side[], conditions: ((tuple: Tuple) => boolean)[][], context: QueryContext): Tuple[] {
  // Conditions for a side may read that side and those before it, so a tuple must have grown to
  // that length before they are tested.
  const holds = (at: number) => (tuple: Tuple) => conditions[at].every((condition) => condition(tuple));
  let tuples: Tuple[] = sides[0].ids.map((id) => [id]).filter(holds(0));
  for (const [at, side] of sides.entries()) {
    if (!at) continue;
    const partners = partnersOf(side, context);
    const next: Tuple[] = [];
    for (const tuple of tuples) {
      // Each side is joined to the one just before it, not to the first.
      for (const partner of partners(tuple[at - 1])) {
        const longer = [...tuple, partner];
        if (holds(at)(longer)) next.push(longer);
      }
      // Only tuples that passed their conditions count here, so a narrow condition can keep a
      // large join below the bound. It is checked after each tuple to stop the list from growing
      // on.
      if (next.length > MOST_JOINED) throw new QErr('many', 0, side.kind.word);
    }
    tuples = next;
  }
  return tuples;
}

function partnersOf({ on, ids }: Side, { ix, links }: QueryContext): (id: number) => readonly number[] {
  // The partners here are spaces, so they aren't checked against the side's ids as the other links
  // are.
  if (on === 'room') return (id) => links.room.get(id) ?? [];
  if (on === 'level' || on === 'type') {
    const values = ix.values(on === 'level' ? 'storey' : 'type');
    // Built once for each side, so that finding partners is a lookup rather than a comparison of
    // every pair.
    const byValue = new Map<IndexValue, number[]>();
    for (const id of ids) {
      const value = values.get(id);
      if (value === undefined) continue;
      const same = byValue.get(value);
      if (same) same.push(id);
      else byValue.set(value, [id]);
    }
    // An element is never its own partner: of doors 4, 5 and 6 on one storey, 4 gets 5 and 6.
    return (id) => byValue.get(values.get(id) ?? '')?.filter((other) => other !== id) ?? [];
  }
  // Links can lead to elements of other kinds. When the side asks for doors, a wall's windows are
  // dropped by this set.
  const known = new Set(ids);
  if (on === 'contains') return (id) => (links.contains.get(id) ?? []).filter((each) => known.has(each));
  return (id) => {
    const host = links.host.get(id);
    return host !== undefined && known.has(host) ? [host] : [];
  };
}

// ---- columns

function resolve({ name, at }: Ref, sides: Side[], context: QueryContext): Column {
  const point = name.indexOf('.');
  const [before, after] = [name.slice(0, point).toLowerCase(), name.slice(point + 1)];
  // A qualifier is the side's own name, such as "wall2", or another word for the same kind. The
  // other word only finds the first side of that kind, because later ones have a numbered name.
  const named = point > 0 ? sides.findIndex(({ names, kind }) => names.includes(before) || (names[0] === kind.word && kindOf(before)?.word === kind.word)) : -1;
  // A name without a qualifier belongs to the first side.
  const side = Math.max(0, named);
  // What stands before the point may be a property set instead of a side, so then the whole name
  // is searched.
  const field = named < 0 ? name : after;
  if (sides[side].on === 'room') return roomColumn(field, side, at, context);
  const found = fieldOf(field, context);
  if (found) return { ...found, label: name, side };
  // Reached only when no field matched, so a property set that is called like a kind still works.
  // The word is a kind, but no side of the query has it.
  if (named < 0 && point > 0 && /^[a-z]+$/.test(before) && kindOf(before)) throw new QErr('qualifier', at, name.slice(0, point));
  const known = [...Object.keys(BUILTIN), ...Object.keys(QUANT), ...context.ix.fields.flatMap(({ group, label }) => (group ? [label, `${group}.${label}`] : []))];
  throw new QErr('column', at, field, nearest(field, known));
}

function roomColumn(field: string, side: number, at: number, { spaces }: QueryContext): Column {
  // Spaces answer to these three names only, and "id" reads their guid.
  const of = ({ name: 'name', longname: 'longname', id: 'guid' } as Record<string, string | undefined>)[field.toLowerCase()];
  if (!of || !spaces) throw new QErr('column', at, field, ['name', 'longname']);
  const values = spaces.values(of);
  return { label: field, unit: '', side, read: (id) => values.get(id) };
}

type Field = Pick<Column, 'unit' | 'read'>;

/**
 * Makes "Fire Rating" and "fire_rating" both "firerating". The point stays, since it parts the set
 * from the property.
 */
const plain = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}.]/gu, '');

/// The field of a name: of every element, a quantity, or a property with or without its set's name.
function fieldOf(name: string, { ix, scales, extra, spaces }: QueryContext): Field | null {
  const word = name.toLowerCase();
  const all = ix.fields.filter(({ group }) => group);
  const column = (maps: { values: ReadonlyMap<number, IndexValue>; scale: number }[], unit: QueryColumn['unit']): Field => ({
    unit,
    read(id) {
      // The order of the maps is their rank: the first one with a value for the element wins, and
      // later ones only fill what is missing.
      for (const { values, scale } of maps) {
        const value = values.get(id);
        if (value !== undefined) return typeof value === 'number' && scale !== 1 ? round9(value * scale) : value;
      }
      return undefined;
    },
  });
  // Built-in names win over properties of the same name. hasOwn keeps words such as "constructor"
  // from finding something inherited.
  if (Object.hasOwn(BUILTIN, word)) return column([{ values: ix.values(BUILTIN[word]), scale: 1 }], '');
  if (word === 'longname' && spaces) return column([{ values: spaces.values('longname'), scale: 1 }], '');
  const units = { length: 'm', area: 'm²', volume: 'm³', number: '', text: '' } as const;
  const scaleOf = (kind = 'text') => (kind === 'length' || kind === 'area' || kind === 'volume' ? scales[kind] : 1);

  const quantity = Object.hasOwn(QUANT, word) ? QUANT[word] : null;
  const own = extra[`x:${word}`];
  // Quantity sets are known by a name that starts with "Qto_" or contains "quantit", in any case;
  // the label must match exactly.
  const inSets = quantity?.labels.flatMap((label) => all.filter((field) => field.label === label && /^qto_|quantit/i.test(field.group!))) ?? [];
  if (quantity && (own || inSets.length)) {
    // many programs state sizes in sets of their own
    const elsewhere = all.filter((field) => plain(field.label) === word && field.kind === quantity.kind && !inSets.includes(field));
    // Sizes from extra come first, then quantity sets, then other sets, so each element takes its
    // value from the best source that has one.
    const maps = [...(own ? [own] : []), ...[...inSets, ...elsewhere].map(({ id }) => ix.values(id))];
    return column(maps.map((values) => ({ values, scale: scaleOf(quantity.kind) })), units[quantity.kind]);
  }
  const wanted = plain(name);
  const whole = all.filter(({ group, label }) => plain(`${group}.${label}`) === wanted);
  // A match on set and property together beats one on the property alone; the latter may gather
  // fields from several sets.
  const named = whole.length ? whole : all.filter(({ label }) => plain(label) === wanted);
  // an area is asked for in square metres, so plain numbers of that name only serve where nothing better does
  const measured = named.filter(({ kind }) => kind === quantity?.kind);
  const fields = measured.length ? measured : named;
  // A known quantity that the model doesn't state gives a column of empty values with its unit,
  // not an unknown name. Anything else gives null, and resolve throws.
  if (!fields.length) return quantity && column([], units[quantity.kind]);
  const kinds = new Set(fields.map(({ kind = 'text' }) => kind));
  // Fields of different kinds have no common unit. The column then has none, and its numbers stay
  // unscaled.
  const unit = kinds.size === 1 ? units[[...kinds][0]] : '';
  return column(fields.map(({ id, kind }) => ({ values: ix.values(id), scale: unit ? scaleOf(kind) : 1 })), unit);
}

// ---- conditions

/// The parts of a condition that must all hold, each with the last side it speaks of.
function conditionsBySide(where: Condition | undefined, sides: number, column: (ref: Ref) => Column): ((tuple: Tuple) => boolean)[][] {
  const bySide: ((tuple: Tuple) => boolean)[][] = Array.from({ length: sides }, () => []);
  // Only an outer "all" is taken apart, because its parts must each hold. An "any" or "not" stays
  // whole and waits for the last side that it mentions.
  for (const part of where ? ('all' in where ? where.all : [where]) : []) {
    // A condition on the first side alone thins out the elements before any join; one on sides 0
    // and 2 is tested when side 2 is added.
    bySide[Math.max(...refsOf(part).map((ref) => columnOrNone(ref, column).side))].push(tester(part, column));
  }
  return bySide;
}

/// Whether something has a property can also be asked when nothing has it; but not by a name that is one letter off.
function columnOrNone(ref: Ref, column: (ref: Ref) => Column): Column {
  try {
    return column(ref);
  } catch (error) {
    // Only a plain name without near matches passes. Its column reads undefined for every element,
    // so "empty" holds for all of them.
    if (error instanceof QErr && error.code === 'column' && !error.candidates?.length && !ref.name.includes('.')) return { label: ref.name, unit: '', side: 0, read: () => undefined };
    throw error;
  }
}

function refsOf(condition: Condition): Ref[] {
  if ('ref' in condition) return [condition.ref];
  return 'not' in condition ? refsOf(condition.not) : ('all' in condition ? condition.all : condition.any).flatMap(refsOf);
}

function tester(condition: Condition, column: (ref: Ref) => Column): (tuple: Tuple) => boolean {
  if ('all' in condition) {
    const parts = condition.all.map((part) => tester(part, column));
    return (tuple) => parts.every((part) => part(tuple));
  }
  if ('any' in condition) {
    const parts = condition.any.map((part) => tester(part, column));
    return (tuple) => parts.some((part) => part(tuple));
  }
  if ('not' in condition) {
    const inner = tester(condition.not, column);
    // This also turns round the answer for a missing value: without a width, "width <= 1" fails
    // but "not width > 1" holds.
    return (tuple) => !inner(tuple);
  }
  const { ref, how, value } = condition;
  // Only the test for empty accepts an unknown name; with any other test, column throws.
  const { side, read, unit } = how === 'empty' ? columnOrNone(ref, column) : column(ref);
  const test = comparer(how, inUnit(value, unit));
  return (tuple) => test(read(tuple[side]));
}

/// "900 mm" is 0.9 in a column of metres.
function inUnit(value: string, unit: QueryColumn['unit']): string {
  // A value without a mark is left alone and so counts as metres; in a column without a unit,
  // nothing is converted.
  const [, number, mark] = /^([+-]?[\d.]+)\s*(mm|cm|m)[²³23]?$/i.exec(unit ? value.trim() : '') ?? [];
  // The factor is raised to the unit's power: "250 cm²" is 250 × 0.01², or 0.025 m².
  const power = { '': 0, m: 1, 'm²': 2, 'm³': 3 }[unit];
  return number ? String(Number(number) * { mm: 0.001, cm: 0.01, m: 1 }[mark.toLowerCase() as 'mm' | 'cm' | 'm'] ** power) : value;
}

function comparer(how: string, wanted: string): (value: IndexValue | undefined) => boolean {
  const word = wanted.trim().toLowerCase();
  // Lets "= true" also match a stored "Yes", and "= false" a stored "No".
  const text = word === 'true' ? 'yes' : word === 'false' ? 'no' : word;
  const number = num(wanted);
  const low = (value: IndexValue) => String(value).trim().toLowerCase();
  const order = (value: IndexValue) => {
    const own = num(value);
    // Numbers closer than 1e-9 are equal, so noise from scaling doesn't break "=" or "<=".
    if (own !== null && number !== null) return Math.abs(own - number) < 1e-9 ? 0 : own - number;
    // A number against text gives NaN, which makes every order test false; two texts go by the
    // collator.
    return own === null && number === null ? collator.compare(String(value), wanted) : NaN;
  };
  const equal = (value: IndexValue) => order(value) === 0 || low(value) === text;
  const test: Record<string, (value: IndexValue) => boolean> = {
    '=': equal,
    '!=': (value) => !equal(value),
    '<': (value) => order(value) < 0,
    '<=': (value) => order(value) <= 0,
    '>': (value) => order(value) > 0,
    '>=': (value) => order(value) >= 0,
    contains: (value) => low(value).includes(word),
    starts: (value) => low(value).startsWith(word),
    empty: () => false,
  };
  const none = how === 'empty' || how === '!=';
  // A missing or blank value meets only "empty" and "!="; the tests above never see one, which is
  // why their "empty" is simply false.
  return (value) => (value === undefined || value === '' ? none : test[how](value));
}

// ---- groups

interface Group {
  values: (IndexValue | undefined)[];
  members: Tuple[];
}

function groupsOf(tuples: readonly Tuple[], columns: Column[]): Group[] {
  // without groups, all rows are one, also when there are none
  if (!columns.length) return [{ values: [], members: [...tuples] }];
  const groups = new Map<string, Group>();
  for (const tuple of tuples) {
    const values = columns.map(({ side, read }) => read(tuple[side]));
    // JSON keeps the number 1 and the text "1" in separate groups, and the bounds between several
    // values clear.
    const key = JSON.stringify(values);
    const group = groups.get(key);
    if (group) group.members.push(tuple);
    else groups.set(key, { values, members: [tuple] });
  }
  // Groups come in the order in which their first tuple appeared.
  return [...groups.values()];
}

/**
 * Values 2, "3", "n/a" and "" give count 3, sum 5, avg 2.5, min 2 and max 3. Members are rows, so
 * a wall joined to three doors adds its length three times.
 */
export function aggregate(agg: string, column: Pick<Column, 'side' | 'read'> | undefined, members: readonly Tuple[]): QueryCell {
  // Without a column it counts rows; with one, only values that aren't empty.
  if (!column) return members.length;
  let count = 0;
  let numbers = 0;
  let sum = 0;
  let [least, most] = [Infinity, -Infinity];
  let [first, last] = ['', ''];
  for (const tuple of members) {
    const value = column.read(tuple[column.side]);
    if (value === undefined || value === '') continue;
    count++;
    const number = num(value);
    if (number === null) {
      const text = String(value);
      if (!first || text < first) first = text;
      if (!last || text > last) last = text;
      continue;
    }
    numbers++;
    sum += number;
    least = Math.min(least, number);
    most = Math.max(most, number);
  }
  if (agg === 'count') return count;
  // Without any numbers, a sum is 0 but a mean is blank.
  if (agg === 'sum') return round9(sum);
  if (agg === 'avg') return numbers ? round9(sum / numbers) : '';
  // Text decides the least and most only when there isn't a single number.
  if (agg === 'min') return numbers ? round9(least) : first;
  return numbers ? round9(most) : last;
}

/// A result as a table for spreadsheets, with the units in its heading.
export function resultCsv({ columns, rows }: Pick<QueryResult, 'columns' | 'rows'>): string {
  return csvText([columns.map(headingOf), ...rows]);
}

export const headingOf = ({ label, unit }: QueryColumn): string => (unit ? `${label} (${unit})` : label);
