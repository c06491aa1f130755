/// Schedules that a person arranged and named. The project keeps them in its file; each lays out one of the schedules
/// that every model has.

import { refuse } from '../../../base/refusal';
import type { PropertyIndex } from '../../model/index/property-index';
import { op } from '../../write/operation';
import type { ModelWriter } from '../../write/writer';
import { cleanFormulas, type FormulaRecord } from './formulas';
import { cleanLayout, isRecord, type Layout, LIMITS, tidy } from './layout';
import { slug, type Table } from './table';

export interface Setup {
  id: string;
  name: string;
  source: string; // key of the schedule that it arranges
  props: { name: string }[]; // added property columns
  layout: Layout;
  formulas: FormulaRecord[];
}

/**
 * Saved schedules are found by this name, so changing it would make those already in a project
 * read as none.
 */
export const SETUPS_PSET = 'Orvane_Schedules';
const SETUPS_FORMAT = 'orvane-schedules 1';
export const MAX_SETUPS = 100;
export const MAX_PROPS = 12;

/**
 * Used for reading as well as saving, so both keep the same rules.
 */
export function cleanSetups(given: unknown): Setup[] {
  const clean: Setup[] = [];
  for (const each of Array.isArray(given) ? given.filter(isRecord) : []) {
    const [id, name, source] = [tidy(each.id, LIMITS.id), tidy(each.name, LIMITS.title), tidy(each.source, LIMITS.id)];
    // A setup without id, name or source can't be used and is dropped; of two with the same id the
    // first stays.
    if (!id || !name || !source || clean.some((known) => known.id === id)) continue;
    const props = Array.isArray(each.props) ? each.props.flatMap((prop) => (isRecord(prop) && tidy(prop.name, 200) ? [{ name: tidy(prop.name, 200) }] : [])) : [];
    clean.push({ id, name, source, props: props.slice(0, MAX_PROPS), layout: cleanLayout(each.layout), formulas: cleanFormulas(each.formulas) });
  }
  // Capped at the end, so that dropped entries take up no places.
  return clean.slice(0, MAX_SETUPS);
}

/// The stored text, or null when it can't be read: then nothing may replace it.
function stored(w: ModelWriter): unknown {
  const [project] = w.index.ofType('IFCPROJECT');
  const text = project === undefined ? undefined : w.readPset(project, SETUPS_PSET)?.Setups;
  // No project, no property set and an empty text all mean that nothing is saved yet, which is
  // different from a text that fails to parse.
  if (typeof text !== 'string' || !text) return { setups: [] };
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

export function readSetups(w: ModelWriter): Setup[] {
  const found = stored(w);
  // Damaged text reads as an empty list here; it is saving that tells the two apart.
  return isRecord(found) ? cleanSetups(found.setups) : [];
}

export function saveSetupsOp(list: readonly unknown[]) {
  // The list replaces everything stored, with no merging, so it must hold each setup that is to
  // remain. The result returns the cleaned setups, which may be fewer than were given.
  const setups = cleanSetups(list);
  return op((w) => {
    const [project] = w.index.ofType('IFCPROJECT');
    if (project === undefined) refuse('sched.err.noproject');
    if (stored(w) === null) refuse('sched.err.damaged');
    const text = JSON.stringify({ format: 'orvane-schedules', version: 1, setups });
    w.upsertPset(project, SETUPS_PSET, [['Setups', 'IFCTEXT', text], ['Format', 'IFCLABEL', SETUPS_FORMAT]]);
    return { id: project, ids: [project], made: new Map<string, number>(), setups };
  });
}

export function setupId(name: string, taken: ReadonlySet<string>): string {
  // A name without letters or digits has an empty slug. With "doors" taken, the next id is
  // "doors-2", then "doors-3".
  const base = slug(name) || 'schedule';
  let id = base;
  for (let n = 2; taken.has(id); n++) id = `${base}-${n}`;
  return id;
}

/// The table with a column for each property. Rows of several elements tell when these differ.
export function withProps(given: Table, names: readonly string[], index: PropertyIndex, words: { yes: string; no: string; varies: string }): Table {
  let table = given;
  for (const name of names) {
    const wanted = name.toLowerCase();
    // A property is named by its label alone or as "group.label", in upper or lower case. Several
    // fields may match; for each element the first one with a value counts.
    const fields = index.fields.filter(({ group, label }) => group && (label.toLowerCase() === wanted || `${group}.${label}`.toLowerCase() === wanted));
    const columns = fields.map(({ id }) => index.values(id));
    const read = (id: number) => columns.map((column) => column.get(id)).find((value) => value !== undefined);
    // The length is tested because `every` is true for an empty list, which would make an unknown
    // property a number column.
    const numeric = fields.length > 0 && fields.every(({ kind }) => kind && kind !== 'text');
    const cells = table.ids.map((ids): [string, number | null] => {
      // An element without the property adds undefined to the set, so a row where one has 5 and
      // another has nothing also varies. A row without elements gets an empty cell.
      const values = new Set(ids.map(read));
      if (values.size > 1) return [words.varies, null];
      const [value] = values;
      // Only the cell is rounded, 1.23456 to "1.235"; the exact value goes to `vals`, where sums
      // are made from it.
      if (typeof value === 'number') return [String(Math.round(value * 1000) / 1000), value];
      return [value === undefined ? '' : /^(true|\.T\.)$/i.test(value) ? words.yes : /^(false|\.F\.)$/i.test(value) ? words.no : value, null];
    });
    const base = `prop-${slug(name)}`;
    // Collected anew for each name, so that columns added in earlier rounds count as taken too.
    const taken = new Set(table.cols.map(({ id }) => id));
    let id = base;
    for (let n = 2; taken.has(id); n++) id = `${base}-${n}`;
    // Builds new row arrays and leaves the given table untouched. Cells are matched by position,
    // so `ids` needs an entry for each row.
    table = {
      ...table,
      cols: [...table.cols, { id, title: name, kind: numeric ? 'number' : 'text', prop: name }],
      rows: table.rows.map((row, at) => [...row, cells[at][0]]),
      vals: table.vals.map((row, at) => [...row, cells[at][1]]),
    };
  }
  return table;
}
