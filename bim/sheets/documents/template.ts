/// Document templates: Markdown with fields in double braces, filled from the open model.
///
///   # Rooms of {{project.name}}
///   | Room | Area |
///   | --- | --: |
///   {{#IfcSpace where Area over 5 sort name}}
///   | {{name}} | {{Area}} |
///   {{/}}
///   {{schedule doors}}
///
/// A section repeats what it holds for each element that it selects. Inside of it fields are the element's; a field that
/// begins with "=" is worked out: {{= [Area] * 1.1}}. Values can't add Markdown of their own.

import { mdEscape } from '../../../formats/documents/markdown';
import type { Field as IndexField, IndexValue, PropertyIndex } from '../../model/index/property-index';
import { findByRules, type FindOp, type FindRule } from '../../inspect/find/find';
import { naturally } from '../../write/rows';

export interface DocSource {
  ixs: readonly PropertyIndex[];
  facts: Readonly<Record<string, string>>; // "project.name", "file", "date"
  /// A value in words, with its unit.
  shown(field: IndexField, value: IndexValue): string;
  /// Sizes count in these in expressions and rules: a unit of the file in the person's own.
  factor?(field: IndexField): number;
  /// What a size counts: the power of the length, and how many mm, mm² or mm³ a unit of the file is.
  sizeOf?(field: IndexField): { power: number; mm: number };
  /// A calculation in Markdown, for what stands in a section "calc".
  calc?(text: string): string;
  /// Fields that give Markdown, by their first word; what stands behind it is the argument.
  /// What an element says of itself beside the index, by the attribute's name in small letters.
  attribute?(ix: PropertyIndex, id: number, name: string): string | undefined;
  fields: ReadonlyMap<string, (argument: string) => Promise<string | null> | string | null>;
}

export interface Filled {
  markdown: string;
  warnings: Warning[];
}
export interface Warning {
  key: 'docs.warn.field' | 'docs.warn.where' | 'docs.warn.open' | 'docs.warn.sum';
  name: string;
}

interface Element {
  ix: PropertyIndex;
  id: number;
}
interface Word {
  w: string;
  q: boolean; // in quotes: never an operator
}
type Part = string | { field: string } | { head: string; body: Part[] };

const OPERATORS: Readonly<Record<string, FindOp>> = { is: 'is', '=': 'is', not: 'not', '!=': 'not', contains: 'contains', over: 'over', '>': 'over', under: 'under', '<': 'under' };
const MOST = 2_000_000; // characters of a filled template

export async function fillTemplate(text: string, source: DocSource): Promise<Filled> {
  const warnings = new Map<string, Warning>();
  const warn = (key: Warning['key'], name: string) => void warnings.set(`${key} ${name}`, { key, name });
  const all = source.ixs.flatMap((ix) => ix.ids.map((id): Element => ({ ix, id })));
  let length = 0;
  const written = async (parts: readonly Part[], element: Element | null, pool: readonly Element[]): Promise<string> => {
    let out = '';
    for (const part of parts) {
      if (length > MOST) break;
      if (typeof part === 'string') out += part;
      else if ('field' in part) out += await valueOf(part.field, element, pool);
      else if (part.head.toLowerCase() === 'calc') out += source.calc?.(await written(part.body, element, pool)) ?? '';
      else {
        const selected = select(part.head, pool, all, source, warn);
        for (const each of selected) out += await written(part.body, each, selected);
      }
      length += typeof part === 'string' ? part.length : 0;
    }
    return out;
  };
  const valueOf = async (name: string, element: Element | null, pool: readonly Element[]): Promise<string> => {
    if (name.startsWith('=')) {
      const sum = workOut(name.slice(1), (field) => numberOf(field, element, pool, source));
      if (sum === null) warn('docs.warn.sum', name);
      return sum === null ? '' : String(Math.round(sum * 1000) / 1000);
    }
    const [word] = name.split(/\s/, 1);
    const registered = source.fields.get(word.toLowerCase());
    if (registered) return (await registered(name.slice(word.length).trim())) ?? '';
    if (name === 'count') return String(pool.length);
    if (Object.hasOwn(source.facts, name.toLowerCase())) return mdEscape(source.facts[name.toLowerCase()]);
    const own = element && source.attribute?.(element.ix, element.id, name.toLowerCase());
    if (own !== null && own !== undefined) return mdEscape(own);
    const found = resolveField(name, pool.length ? pool : all);
    if (!found) {
      warn('docs.warn.field', name);
      return '';
    }
    const value = element && read(element, found);
    return value === null || value === undefined ? '' : mdEscape(source.shown(found[0], value));
  };
  const parts = parse(text, (name) => warn('docs.warn.open', name));
  return { markdown: await written(parts, null, all), warnings: [...warnings.values()] };
}

/// A tag of a section that stands alone on its line takes the line with it, so that rows of a table stay together.
function parse(text: string, open: (name: string) => void): Part[] {
  const clean = text.replace(/\r\n?/g, '\n').replace(/^[ \t]*(\{\{[#/][^{}]*\}\})[ \t]*(?:\n|$)/gm, '$1');
  const root: Part[] = [];
  const stack: { head: string; body: Part[] }[] = [];
  const into = () => stack.at(-1)?.body ?? root;
  let end = 0;
  for (const found of clean.matchAll(/\{\{([^{}]*)\}\}/g)) {
    into().push(clean.slice(end, found.index));
    end = found.index + found[0].length;
    const inner = found[1].trim();
    if (inner.startsWith('#')) stack.push({ head: inner.slice(1).trim(), body: [] });
    else if (inner.startsWith('/')) {
      const section = stack.pop();
      if (section) into().push(section);
    } else if (inner) into().push({ field: inner });
  }
  into().push(clean.slice(end));
  for (let section = stack.pop(); section; section = stack.pop()) {
    open(section.head);
    into().push(section);
  }
  return root;
}

// Selecting

const wordsOf = (text: string): Word[] => [...text.matchAll(/"([^"]*)"|(\S+)/g)].map(([, quoted, plain]) => ({ w: quoted ?? plain, q: quoted !== undefined }));
const joined = (words: readonly Word[]): string => words.map(({ w }) => w).join(' ');

function select(head: string, pool: readonly Element[], all: readonly Element[], source: DocSource, warn: (key: Warning['key'], name: string) => void): Element[] {
  const words = wordsOf(head);
  const place = (word: string) => {
    const at = words.findIndex(({ w, q }) => !q && w.toLowerCase() === word);
    return at < 0 ? words.length : at;
  };
  const [where, sort] = [place('where'), place('sort')];
  const first = words[0];
  let list = [...pool];
  if (first && where > 0 && sort > 0) {
    const classes = first.w.split('|').map((cls) => new RegExp(`^${cls.replace(/[^\w]/g, '')}(StandardCase|ElementedCase)?$`, 'i'));
    list = first.w === '*' ? [...all] : all.filter(({ ix, id }) => classes.some((cls) => cls.test(String(ix.value('cls', id)))));
  }
  if (where < words.length) {
    const rules = rulesOf(words.slice(where + 1, sort > where ? sort : undefined), list, source);
    if ('error' in rules) {
      warn(rules.error, rules.name);
      return [];
    }
    const hits = new Map(source.ixs.map((ix) => [ix, new Set(findByRules(ix, rules.rules))]));
    list = list.filter(({ ix, id }) => hits.get(ix)!.has(ix.keyBase + id));
  }
  const by = sort < words.length ? joined(words.slice(sort + 1, where > sort ? where : undefined)) : '';
  const field = by ? resolveField(by, list) : null;
  if (by && !field && list.length) warn('docs.warn.field', by);
  const key = (element: Element) => (field ? [said(read(element, field))] : [said(element.ix.value('storey', element.id)), said(element.ix.value('name', element.id))]);
  return list
    .map((element) => ({ element, keys: key(element) }))
    .sort((a, b) => a.keys.reduce((order, each, i) => order || naturally(each, b.keys[i]), 0) || a.element.ix.keyBase + a.element.id - (b.element.ix.keyBase + b.element.id))
    .map(({ element }) => element);
}

/// What the numbers of a field come to over the elements that a section selects: "Net floor area of IfcSpace where …". Null for
/// what nothing has.
export function numbersOf(text: string, source: DocSource): { numbers: number[]; power: number } | null {
  const [, name = '', head = ''] = /^(?:(.+?)\s+of\s+)(\S.*)$/i.exec(text.trim()) ?? [];
  const all = source.ixs.flatMap((ix) => ix.ids.map((id): Element => ({ ix, id })));
  let lost = false;
  const pool = select(head, all, all, source, () => (lost = true));
  const fields = lost || !head ? null : resolveField(name, pool);
  if (!fields) return null;
  const { power, mm } = source.sizeOf?.(fields[0]) ?? { power: 0, mm: 1 };
  const numbers = pool.flatMap((element) => {
    const value = read(element, fields);
    return value !== undefined && value !== '' && Number.isFinite(Number(value)) ? [Number(value) * mm] : [];
  });
  return { numbers, power };
}

/// How many elements a section selects; null when it says something that isn't known.
export function countOf(head: string, source: DocSource): number | null {
  const all = source.ixs.flatMap((ix) => ix.ids.map((id): Element => ({ ix, id })));
  let lost = false;
  const { length } = select(head, all, all, source, () => (lost = true));
  return lost ? null : length;
}

const said = (value: IndexValue | undefined): string => (value === undefined ? '' : String(value));

function rulesOf(words: readonly Word[], pool: readonly Element[], source: DocSource): { rules: FindRule[] } | { error: Warning['key']; name: string } {
  const parts: Word[][] = [[]];
  for (const word of words) {
    if (!word.q && word.w.toLowerCase() === 'and') parts.push([]);
    else parts[parts.length - 1].push(word);
  }
  const rules: FindRule[] = [];
  for (const part of parts) {
    const at = part.findIndex(({ w, q }) => !q && Object.hasOwn(OPERATORS, w.toLowerCase()));
    if (at < 1) return { error: 'docs.warn.where', name: joined(part) };
    const name = joined(part.slice(0, at));
    const field = resolveField(name, pool);
    if (!field) return { error: 'docs.warn.field', name };
    const value = joined(part.slice(at + 1));
    const number = Number(value.replace(',', '.'));
    const factor = source.factor?.(field[0]) ?? 1;
    rules.push({ field: field[0].id, op: OPERATORS[part[at].w.toLowerCase()], value: factor !== 1 && value && Number.isFinite(number) ? String(number / factor) : value });
  }
  return { rules };
}

// Fields

const NAMES: Readonly<Record<string, string>> = { class: 'cls', id: 'guid', globalid: 'guid' };

const resolved = new WeakMap<readonly Element[], Map<string, IndexField[] | null>>();

/// The field of a name with those that say the same in other sets: the one that most elements have comes first.
function resolveField(name: string, pool: readonly Element[]): IndexField[] | null {
  const known = resolved.get(pool) ?? new Map<string, IndexField[] | null>();
  resolved.set(pool, known);
  if (!known.has(name)) known.set(name, fieldNamed(name, pool));
  return known.get(name)!;
}

/// Files write "NetFloorArea" where people read "Net floor area".
const plain = (name: string) => name.toLowerCase().replace(/\s/g, '');

function fieldNamed(name: string, pool: readonly Element[]): IndexField[] | null {
  const wanted = name.trim().toLowerCase();
  const own = NAMES[wanted] ?? wanted;
  const indexes = [...new Set(pool.map(({ ix }) => ix))];
  const fits = indexes.flatMap((ix) => ix.fields).filter(({ id, label, group }) => (group ? [label, `${group}.${label}`, `${group}: ${label}`].some((each) => plain(each) === plain(wanted)) : id === own));
  const found = [...new Map(fits.map((field) => [field.id, field])).values()];
  if (found.length < 2) return found.length ? found : null;
  const uses = new Map(found.map(({ id }) => [id, pool.slice(0, 200).filter(({ ix, id: element }) => ix.value(id, element) !== undefined).length]));
  return found.sort((a, b) => uses.get(b.id)! - uses.get(a.id)!);
}

function read({ ix, id }: Element, fields: readonly IndexField[]): IndexValue | undefined {
  for (const field of fields) {
    const value = ix.value(field.id, id);
    if (value !== undefined && value !== null && value !== '') return value;
  }
  return undefined;
}

function numberOf(name: string, element: Element | null, pool: readonly Element[], source: DocSource): number | null {
  const fields = element && resolveField(name, pool);
  const value = fields && read(element, fields);
  const number = Number(value);
  return fields && value !== undefined && value !== null && value !== '' && Number.isFinite(number) ? number * (source.factor?.(fields[0]) ?? 1) : null;
}

/// A sum of numbers and fields in brackets, with + - * / and parentheses. Null when it isn't one.
export function workOut(text: string, field: (name: string) => number | null): number | null {
  const tokens = [...text.matchAll(/\s*(?:(\d+(?:\.\d+)?)|\[([^\]]+)\]|([-+*/()])|(\S))/g)];
  let at = 0;
  let bad = tokens.some(([, , , , other]) => other !== undefined);
  const sign = (...signs: string[]) => (signs.includes(tokens[at]?.[3] ?? '') ? tokens[at++][3] : null);
  const primary = (): number => {
    if (sign('-')) return -primary();
    if (sign('(')) {
      const inner = sum();
      bad ||= !sign(')');
      return inner;
    }
    const [, number, name] = tokens[at++] ?? [];
    const value = number !== undefined ? Number(number) : name !== undefined ? field(name) : null;
    bad ||= value === null;
    return value ?? 0;
  };
  const product = (): number => {
    let value = primary();
    for (let op = sign('*', '/'); op; op = sign('*', '/')) value = op === '*' ? value * primary() : value / primary();
    return value;
  };
  const sum = (): number => {
    let value = product();
    for (let op = sign('+', '-'); op; op = sign('+', '-')) value = op === '+' ? value + product() : value - product();
    return value;
  };
  const result = sum();
  return bad || at < tokens.length || !Number.isFinite(result) ? null : result;
}
