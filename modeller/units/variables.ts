/// Named lengths and numbers of a model: "wall" for 240 mm, "storey" for "3 * wall + 2 m". Typed values may use them.
/// Each edit takes the list and gives a new one, or says why not.

import { calculate, CalcError, isFunction, type NameLookup, namesAt, WORD } from './lencalc';
import { clean } from './unit-table';
import { METRES } from './units';

export interface Variable {
  name: string;
  text: string;
}

export type Edited = { ok: true; vars: Variable[] } | { ok: false; code: string; text: string };

export const MAX_VARIABLES = 500;
export const MAX_TEXT = 200;
const LONGEST_NAME = 40;
const WHOLE = new RegExp(`^${WORD.source}$`, 'u');

const cleanName = (name: string): string => clean(name).normalize('NFC').replace(/\s+/g, ' ');
/// Two names that are one have the same key.
export const nameKey = (name: string): string => cleanName(name).toLowerCase();

const no = (code: string, text: string): Edited => ({ ok: false, code, text });
const find = (vars: readonly Variable[], name: string): number => vars.findIndex((each) => nameKey(each.name) === nameKey(name));

/// Why a name can't be used, or nothing.
function nameProblem(name: string): string {
  if (!name) return 'empty';
  if (name.length > LONGEST_NAME) return 'long';
  if (!WHOLE.test(name)) return 'form';
  return name.toLowerCase() in METRES || isFunction(name) ? 'taken' : '';
}

/// A list from a file, without what is none.
export function cleanVariables(raw: unknown): Variable[] {
  const seen = new Set<string>();
  return (Array.isArray(raw) ? (raw.slice(0, MAX_VARIABLES) as unknown[]) : []).flatMap((each) => {
    const { name, text } = (typeof each === 'object' && each !== null ? each : {}) as Partial<Record<keyof Variable, unknown>>;
    if (typeof name !== 'string' || typeof text !== 'string') return [];
    const kept = { name: cleanName(name), text: clean(text).slice(0, MAX_TEXT) };
    if (nameProblem(kept.name) || seen.has(nameKey(name))) return [];
    seen.add(nameKey(name));
    return [kept];
  });
}

/// What names stand for. A variable that can't be worked out, or needs itself, is broken wherever it is used.
export function lookupOf(vars: readonly Variable[], unit: string): NameLookup {
  const known = new Map<string, ReturnType<NameLookup>>();
  const open = new Set<string>();
  const look: NameLookup = (name) => {
    const key = nameKey(name);
    if (known.has(key)) return known.get(key)!;
    const variable = vars[find(vars, name)];
    if (!variable) return null;
    if (open.has(key)) throw new CalcError('broken', 0, variable.name);
    open.add(key);
    const result = calculate(variable.text, unit, look);
    open.delete(key);
    if (!result.ok) throw new CalcError('broken', 0, variable.name);
    known.set(key, result);
    return result;
  };
  return Object.assign(look, { names: vars.map(({ name }) => name) });
}

/// The list when the named variable can be worked out, and all that could be before still can.
function check(vars: Variable[], before: readonly Variable[], name: string, unit: string): Edited {
  const look = lookupOf(vars, unit);
  const result = calculate(vars[find(vars, name)].text, unit, look);
  if (!result.ok) return no(result.code, result.text);
  const old = lookupOf(before, unit);
  const works = (each: Variable, names: NameLookup) => calculate(each.text, unit, names).ok;
  const lost = before.find((each) => find(vars, each.name) >= 0 && works(each, old) && !works(vars[find(vars, each.name)], look));
  return lost ? no('broken', lost.name) : { ok: true, vars };
}

export function addVariable(vars: readonly Variable[], name: string, text: string, unit: string): Edited {
  const wanted = cleanName(name);
  const problem = nameProblem(wanted);
  if (problem) return no(`badname_${problem}`, wanted);
  if (find(vars, wanted) >= 0) return no('exists', wanted);
  if (vars.length >= MAX_VARIABLES) return no('full', wanted);
  const value = clean(text);
  if (!value) return no('novalue', wanted);
  if (value.length > MAX_TEXT) return no('long', wanted);
  return check([...vars, { name: wanted, text: value }], vars, wanted, unit);
}

export function setText(vars: readonly Variable[], name: string, text: string, unit: string): Edited {
  const at = find(vars, name);
  if (at < 0) return no('name', name);
  const value = clean(text);
  if (!value) return no('novalue', vars[at].name);
  if (value.length > MAX_TEXT) return no('long', vars[at].name);
  return check(vars.with(at, { name: vars[at].name, text: value }), vars, name, unit);
}

/// Renames a variable wherever it is used. A text that would become too long keeps the old name for all.
export function renameVariable(vars: readonly Variable[], name: string, to: string): Edited {
  const at = find(vars, name);
  if (at < 0) return no('name', name);
  const wanted = cleanName(to);
  const problem = nameProblem(wanted);
  if (problem) return no(`badname_${problem}`, wanted);
  const other = find(vars, wanted);
  if (other >= 0 && other !== at) return no('exists', wanted);
  const next = vars.map((each, i) => ({ name: i === at ? wanted : each.name, text: rewrite(each.text, nameKey(name), wanted) }));
  const long = next.find(({ text }) => text.length > MAX_TEXT);
  return long ? no('long', long.name) : { ok: true, vars: next };
}

/// Takes a variable away that no other one needs.
export function removeVariable(vars: readonly Variable[], name: string): Edited {
  const user = vars.find((each) => nameKey(each.name) !== nameKey(name) && namesAt(each.text).some(({ text }) => nameKey(text) === nameKey(name)));
  return user ? no('used', user.name) : { ok: true, vars: vars.filter((each) => nameKey(each.name) !== nameKey(name)) };
}

function rewrite(text: string, key: string, to: string): string {
  return namesAt(text).reduceRight((all, { pos, text: name }) => (nameKey(name) === key ? all.slice(0, pos) + to + all.slice(pos + name.length) : all), text);
}

/// The rows of a table of names and values, as other programs write it.
export function parseCsv(text: string): Variable[] {
  const rows: Variable[] = [];
  const plain = (part: string): string => {
    const trimmed = part.trim();
    return trimmed.length > 1 && trimmed.startsWith('"') && trimmed.endsWith('"') ? trimmed.slice(1, -1).replaceAll('""', '"') : trimmed;
  };
  let first = true;
  for (const line of text.replace(/^\ufeff/, '').split(/\r\n|\r|\n/)) {
    if (!line.trim() || rows.length >= MAX_VARIABLES) continue;
    const [, name = line, value = ''] = /^\s*("(?:[^"]|"")*"|[^,;\t]*)\s*(?:[,;\t](.*))?$/s.exec(line) ?? [];
    const row = { name: plain(name), text: plain(value) };
    if (!first || nameKey(row.name) !== 'name' || nameKey(row.text) !== 'value') rows.push(row);
    first = false;
  }
  return rows;
}

/// How many letters two names differ by: one more, less or other, or two neighbours exchanged.
export function distance(a: string, b: string): number {
  const [from, to] = [[...a], [...b]];
  const rows = [to.map((_, j) => j + 1)];
  rows[0].unshift(0);
  for (let i = 1; i <= from.length; i++) {
    const row = [i];
    for (let j = 1; j <= to.length; j++) {
      const same = from[i - 1] === to[j - 1] ? 0 : 1;
      row[j] = Math.min(rows[i - 1][j] + 1, row[j - 1] + 1, rows[i - 1][j - 1] + same);
      if (i > 1 && j > 1 && from[i - 1] === to[j - 2] && from[i - 2] === to[j - 1]) row[j] = Math.min(row[j], rows[i - 2][j - 2] + 1);
    }
    rows.push(row);
  }
  return rows[from.length][to.length];
}
