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

export interface FormulaCells {
  units: string;
  zero: string;
  value: string;
  error: string;
  yes: string;
  no: string;
}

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
  for (let n = 2; taken.some((each) => each.id === id); n++) id = `${base}-${n}`;
  return id;
}

/// How a column is written in a formula: names with blanks or signs stand in brackets.
export const writtenName = (name: string): string => (/^[\p{L}_][\p{L}\p{N}_.]*$/u.test(name) ? name : `[${name}]`);

const POWER: Partial<Record<ColumnKind, number>> = { length: 1, area: 2, volume: 3 };
const KINDS: ColumnKind[] = ['number', 'length', 'area', 'volume'];
const fold = (name: string) => name.toLowerCase().replace(/\s+/g, ' ').trim();

type Cell = (row: number) => FormulaValue;

/// How the cells of a column are read, by any of its names.
function finder(table: Table): (name: string) => { column: Column; cell: Cell } | null {
  const names = new Map<string, number>();
  const put = (name: string | undefined, at: number) => {
    if (name && !names.has(fold(name))) names.set(fold(name), at);
  };
  table.cols.forEach(({ formula }, at) => put(formula, at));
  table.cols.forEach(({ id, title, prop }, at) => [id, title, prop].forEach((name) => put(name, at)));
  return (name) => {
    const at = names.get(fold(name));
    if (at === undefined) return null;
    const column = table.cols[at];
    const power = POWER[column.kind] ?? 0;
    return {
      column,
      cell(row) {
        if (column.bad) return fail('value');
        const number = table.vals[row][at];
        if (column.kind === 'text') return { text: table.rows[row][at] };
        return number === null ? { text: '' } : { number, power };
      },
    };
  };
}

interface Compiled {
  run: Formula;
  kind: ColumnKind;
}

/// Tries the formula on made-up values, which shows what it gives before any row is worked out.
function compiled(table: Table, { expr, unit }: Pick<FormulaRecord, 'expr' | 'unit'>): Compiled {
  const run = compileFormula(expr, UNIT_MM[unit] ?? UNIT_MM.m);
  const find = finder(table);
  const sample = (name: string): FormulaValue => {
    const found = find(name) ?? fail('name');
    const power = POWER[found.column.kind];
    return found.column.kind === 'text' ? { text: '1' } : { number: 2, power: power ?? 0 };
  };
  try {
    const value = run(sample);
    const kind = !('number' in value) ? 'text' : value.power ? KINDS[value.power] : 'number';
    return { run, kind };
  } catch (error) {
    // these two hang on the rows' own values
    if (error instanceof FormulaError && /^(zero|value)$/.test(error.problem.code)) return { run, kind: 'number' };
    throw error;
  }
}

export function checkFormula(table: Table, formula: Pick<FormulaRecord, 'expr' | 'unit'>): FormulaProblem | null {
  try {
    compiled(table, formula);
    return null;
  } catch (error) {
    if (error instanceof FormulaError) return error.problem;
    throw error;
  }
}

/// The table with a column for each formula. Each sees the columns before it; a refused one keeps its place.
export function withFormulas(given: Table, formulas: readonly FormulaRecord[], { fmt, words }: { fmt: Formatters; words: FormulaCells }): { table: Table; errors: { id: string; label: string; error: FormulaProblem }[] } {
  const errors: ReturnType<typeof withFormulas>['errors'] = [];
  let table = given;
  for (const formula of formulas) {
    const column: Column = { id: `fx-${formula.id}`, title: formula.label, formula: formula.label, kind: 'text' };
    let work: Compiled | null = null;
    try {
      work = compiled(table, formula);
      column.kind = work.kind;
    } catch (error) {
      if (!(error instanceof FormulaError)) throw error;
      column.bad = true;
      errors.push({ id: formula.id, label: formula.label, error: error.problem });
    }
    const find = finder(table);
    const columns = new Map<string, ReturnType<typeof find>>();
    let row = 0;
    const scope = (name: string): FormulaValue => {
      let found = columns.get(name);
      if (found === undefined) columns.set(name, (found = find(name)));
      return found ? found.cell(row) : fail('name');
    };
    const cells = table.rows.map((_, at): [text: string, value: number | null] => {
      if (!work) return [words.error, null];
      row = at;
      try {
        const value = work.run(scope);
        if ('yes' in value) return [value.yes ? words.yes : words.no, Number(value.yes)];
        if (!('number' in value)) return [plainText(value), null];
        return [showNumber(value.number, value.power ? KINDS[value.power] : 'number', fmt), value.number];
      } catch (error) {
        if (!(error instanceof FormulaError)) throw error;
        const { code } = error.problem;
        return [code === 'nothing' ? '' : code === 'units' || code === 'zero' || code === 'value' ? words[code] : words.error, null];
      }
    });
    table = { ...table, cols: [...table.cols, column], rows: table.rows.map((each, at) => [...each, cells[at][0]]), vals: table.vals.map((each, at) => [...each, cells[at][1]]) };
  }
  return { table, errors };
}
