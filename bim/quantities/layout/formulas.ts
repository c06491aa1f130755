/// Formula columns of schedules: an expression over the other columns, worked out row by row.

import { compileFormula, fail, FORMULA_LENGTH, FormulaError, plainText, type Formula, type FormulaProblem, type FormulaValue } from '../../../base/formula';
import { isRecord, tidy } from './layout';
import { type Column, type ColumnKind, type Formatters, showNumber, slug, type Table } from './table';

export interface FormulaRecord {
  id: string;
  label: string;
  expr: string;
  unit: string; // in which plain numbers beside sizes count
}

export const UNIT_MM: Readonly<Record<string, number>> = { mm: 1, cm: 10, m: 1000, in: 25.4, ft: 304.8 };
export const MAX_FORMULAS = 20;

/**
 * The names units, zero and value are also codes of formula problems, and a cell looks its word up
 * by the code, so they must stay the same.
 */
export interface FormulaCells {
  units: string;
  zero: string;
  value: string;
  error: string;
  yes: string;
  no: string;
}

/**
 * Takes stored data of any shape. Entries without id, label or expression are dropped, of equal
 * ids the first stays, and an unknown unit becomes metres. The expression itself is not tried
 * here; withFormulas reports a bad one.
 */
export function cleanFormulas(given: unknown): FormulaRecord[] {
  const clean: FormulaRecord[] = [];
  for (const each of Array.isArray(given) ? given.filter(isRecord) : []) {
    const { expr, unit } = each;
    const [id, label] = [tidy(each.id, 40), tidy(each.label, 80)];
    if (!id || !label || typeof expr !== 'string' || clean.some((known) => known.id === id)) continue;
    clean.push({ id, label, expr: expr.slice(0, FORMULA_LENGTH), unit: typeof unit === 'string' && Object.hasOwn(UNIT_MM, unit) ? unit : 'm' });
  }
  return clean.slice(0, MAX_FORMULAS);
}

/// An id from the label that no other formula has.
export function formulaId(label: string, taken: readonly FormulaRecord[]): string {
  const base = slug(label) || 'formula';
  let id = base;
  // Counting starts at 2: with width and width-2 taken, the next is width-3.
  for (let n = 2; taken.some((each) => each.id === id); n++) id = `${base}-${n}`;
  return id;
}

/// How a column is written in a formula: names with blanks or signs stand in brackets.
export const writtenName = (name: string): string => (/^[\p{L}_][\p{L}\p{N}_.]*$/u.test(name) ? name : `[${name}]`);

const POWER: Partial<Record<ColumnKind, number>> = { length: 1, area: 2, volume: 3 };
/**
 * The place in this list is the power of length, the reverse of POWER, so the order must not
 * change.
 */
const KINDS: ColumnKind[] = ['number', 'length', 'area', 'volume'];
const fold = (name: string) => name.toLowerCase().replace(/\s+/g, ' ').trim();

/// Where a column stands, by any of its names.
function finder(cols: readonly Column[]): (name: string) => number | null {
  // The first column to claim a name keeps it; later ones with the same folded name can be reached
  // by their other names.
  const names = new Map<string, number>();
  const put = (name: string | undefined, at: number) => {
    if (name && !names.has(fold(name))) names.set(fold(name), at);
  };
  // Labels of formulas go in first, so a formula called Width wins over a plain column with that
  // title.
  cols.forEach(({ formula }, at) => put(formula, at));
  cols.forEach(({ id, title, prop }, at) => [id, title, prop].forEach((name) => put(name, at)));
  return (name) => names.get(fold(name)) ?? null;
}

interface Compiled {
  run: Formula;
  kind: ColumnKind;
}

/// Tries the formula on made-up values, which shows what it gives before any row is worked out.
function compiled(cols: readonly Column[], { expr, unit }: Pick<FormulaRecord, 'expr' | 'unit'>): Compiled {
  const run = compileFormula(expr, UNIT_MM[unit] ?? UNIT_MM.m);
  const find = finder(cols);
  // Numbers count as 2 and carry the power of their column. For width * height the powers 1 and 1
  // give 2, which makes the result an area.
  const sample = (name: string): FormulaValue => {
    const { kind } = cols[find(name) ?? fail('name')];
    return kind === 'text' ? { text: '1' } : { number: 2, power: POWER[kind] ?? 0 };
  };
  try {
    const value = run(sample);
    // Yes or no has no number either, so such a column counts as text.
    const kind = !('number' in value) ? 'text' : value.power ? KINDS[value.power] : 'number';
    return { run, kind };
  } catch (error) {
    // these two hang on the rows' own values
    if (error instanceof FormulaError && /^(zero|value)$/.test(error.problem.code)) return { run, kind: 'number' };
    throw error;
  }
}

/**
 * Null means that the formula is accepted. A division by zero or an unreadable value passes,
 * because the rows may do better than the samples.
 */
export function checkFormula({ cols }: Pick<Table, 'cols'>, formula: Pick<FormulaRecord, 'expr' | 'unit'>): FormulaProblem | null {
  try {
    compiled(cols, formula);
    return null;
  } catch (error) {
    if (error instanceof FormulaError) return error.problem;
    throw error;
  }
}

/// What a row came to, kept for as long as the schedule hands out the same row again.
interface Worked {
  by: string; // formulas, columns and units
  given: readonly (number | null)[];
  row: string[];
  vals: (number | null)[];
}
/**
 * Keyed by the row array itself, so an entry can go when its row does. A row holds one result at a
 * time; other formulas replace it.
 */
const worked = new WeakMap<readonly string[], Worked>();

/// The table with a column for each formula. Each sees the columns before it; a refused one keeps its place.
export function withFormulas(given: Table, formulas: readonly FormulaRecord[], { fmt, words }: { fmt: Formatters; words: FormulaCells }): { table: Table; errors: { id: string; label: string; error: FormulaProblem }[] } {
  if (!formulas.length) return { table: given, errors: [] };
  const errors: ReturnType<typeof withFormulas>['errors'] = [];
  const cols = [...given.cols];
  // Shared by all scopes and set anew before each row. Steps must run in column order, since a
  // formula reads what earlier ones have just pushed.
  let [row, vals]: [string[], (number | null)[]] = [[], []]; // that is being worked out
  const steps = formulas.map((formula) => {
    const column: Column = { id: `fx-${formula.id}`, title: formula.label, formula: formula.label, kind: 'text' };
    // Copied before the formula's own column is added, so it cannot read itself.
    const before = [...cols];
    // Added before the formula is tried: a refused one then still takes up its place, and later
    // places match the cells of the rows.
    cols.push(column);
    let work: Compiled;
    try {
      work = compiled(before, formula);
      column.kind = work.kind;
    } catch (error) {
      if (!(error instanceof FormulaError)) throw error;
      column.bad = true;
      errors.push({ id: formula.id, label: formula.label, error: error.problem });
      return null;
    }
    const find = finder(before);
    // Columns are the same for all rows, so a name is looked up once and its place kept.
    const places = new Map<string, number>();
    const scope = (name: string): FormulaValue => {
      let at = places.get(name);
      if (at === undefined) places.set(name, (at = find(name) ?? fail('name')));
      const { kind, bad } = before[at];
      if (bad) return fail('value');
      if (kind === 'text') return { text: row[at] };
      const number = vals[at];
      // A missing number is passed on as empty text, not as 0, which would falsify sums.
      return number === null ? { text: '' } : { number, power: POWER[kind] ?? 0 };
    };
    return { run: work.run, scope };
  });
  const cell = (step: (typeof steps)[number]): [text: string, value: number | null] => {
    if (!step) return [words.error, null];
    try {
      const value = step.run(step.scope);
      // The number kept beside the word is 1 or 0, although the column counts as text.
      if ('yes' in value) return [value.yes ? words.yes : words.no, Number(value.yes)];
      if (!('number' in value)) return [plainText(value), null];
      // The format follows the power that this row's value has, not the kind found with the
      // samples.
      return [showNumber(value.number, value.power ? KINDS[value.power] : 'number', fmt), value.number];
    } catch (error) {
      if (!(error instanceof FormulaError)) throw error;
      const { code } = error.problem;
      // A formula that comes to nothing leaves the cell blank; problems without a word of their
      // own share the general one.
      return [code === 'nothing' ? '' : code === 'units' || code === 'zero' || code === 'value' ? words[code] : words.error, null];
    }
  };
  // Functions cannot be written as JSON, so three formatted samples stand for the formatters; a
  // change of unit shows in them.
  const by = JSON.stringify([formulas, cols.map(({ id, kind, title }) => [id, kind, title]), words, fmt.length(1234.5), fmt.area(1e7), fmt.volume(1e10)]);
  const all = given.rows.map((source, line): Worked => {
    const known = worked.get(source);
    const own = given.vals[line];
    // Numbers are compared one by one, because a new array may hold the same ones. With equal
    // numbers and key the kept row is handed out again.
    if (known && known.by === by && (known.given === own || (known.given.length === own.length && own.every((value, at) => value === known.given[at])))) return known;
    // Copies, because the steps push onto them and the given table must keep its own cells.
    [row, vals] = [[...source], [...own]];
    for (const step of steps) {
      const [text, value] = cell(step);
      row.push(text);
      vals.push(value);
    }
    const made = { by, given: own, row, vals };
    worked.set(source, made);
    return made;
  });
  return { table: { ...given, cols, rows: all.map((each) => each.row), vals: all.map((each) => each.vals) }, errors };
}
