/// Found elements as a table: one row for each, one column for each field, under the titles by which the
/// properties sheets know them. Edits become small sheets of that form, so that the same planner that reads
/// spreadsheets back checks and writes them.

import { pastedRows, type Cell } from '../../../base/csv';
import { runThrough } from '../../../base/slices';
import type { IfcEditor } from '../../model/editor';
import { applyChanges, planChanges, type ChangePlan, type PlannedChange, type SkipReason } from '../spreadsheets/changes';
import { cellText, elementsTableSteps, READ_ONLY_KIND, type PropsTable } from '../spreadsheets/table';

export type LockReason = 'linked' | 'model'; // the row's model is a read-only link, or isn't the active one
export type OwnReason = LockReason | 'readonly' | 'material';

export interface Column {
  id: string; // title in the sheets
  kind: string; // "text", "number (mm)", "yes/no"
  ro: boolean;
  why?: 'readonly' | 'material';
}

export interface Row {
  guid: string; // identity: of another open model's element "m:", the model's name, ":" and the GlobalId
  v: Readonly<Record<string, Cell>>;
  lock?: LockReason;
}

export interface Table {
  columns: Column[];
  rows: Row[];
  count: number;
}

export interface Foreign {
  editor: IfcEditor;
  guids: readonly string[];
  name: string;
  link?: boolean;
}

export interface Edit {
  guid: string;
  colId: string;
  value: string;
}

export const MAX_COLS = 80;
const NAME_LENGTH = 80;

export const emptyTable = (): Table => ({ columns: [], rows: [], count: 0 });

// ---- building

export const buildTable = (editor: IfcEditor, guids: readonly string[], options: { foreign?: readonly Foreign[] } = {}): Table => runThrough(tableSteps(editor, guids, options));

export function* tableSteps(editor: IfcEditor, guids: readonly string[], { foreign = [] }: { foreign?: readonly Foreign[] } = {}): Generator<void, Table> {
  const columns = new Map<string, Column>();
  const rows: Row[] = [];
  const take = (sheet: PropsTable, identity: (guid: string) => string, lock?: LockReason) => {
    const titles = sheet.head.slice(1);
    titles.forEach((id, at) => {
      const ro = sheet.kinds[at + 1] === READ_ONLY_KIND;
      // what the active model can't change, another model's values don't make writable
      if (!columns.has(id)) columns.set(id, { id, kind: ro ? 'text' : sheet.kinds[at + 1], ro, ...(ro && { why: id === 'Material' ? 'material' : 'readonly' }) });
    });
    for (const [guid, ...values] of sheet.rows) {
      rows.push({ guid: identity(cellText(guid)), v: Object.fromEntries(titles.map((id, at) => [id, values[at]])), ...(lock && { lock }) });
    }
  };
  take(yield* elementsTableSteps(editor, guids), (guid) => guid);
  for (const { editor: other, guids: theirs, name, link } of foreign) {
    take(yield* elementsTableSteps(other, theirs), (guid) => `m:${name}:${guid}`, link ? 'linked' : 'model');
  }
  return { columns: [...columns.values()], rows, count: rows.length };
}

const FIRST = ['Name', 'Tag', 'Class', 'Type', 'Storey'];
const MORE = 4; // of the standard's common properties

/// The wanted columns that the table has, or a choice that suits most searches.
export function pickColumns({ columns, rows }: Table, wanted?: readonly string[] | null): string[] {
  const has = new Set(columns.map(({ id }) => id));
  const kept = wanted?.filter((id) => has.has(id)).slice(0, MAX_COLS) ?? [];
  if (kept.length) return kept;
  const filled = (id: string) => rows.reduce((sum, { v }) => sum + (cellText(v[id]) ? 1 : 0), 0);
  const common = columns.filter(({ id, ro }) => !ro && /^Pset_\w*Common\./.test(id)).map(({ id }) => ({ id, n: filled(id) }));
  return [...FIRST.filter((id) => has.has(id)), ...common.sort((a, b) => b.n - a.n).slice(0, MORE).map(({ id }) => id)];
}

export function cellState({ columns }: Table, colId: string, row: Row | undefined): { ok: boolean; why?: OwnReason } {
  const column = columns.find(({ id }) => id === colId);
  if (!row || !column) return { ok: false };
  if (row.lock) return { ok: false, why: row.lock };
  return column.ro ? { ok: false, why: column.why ?? 'readonly' } : { ok: true };
}

// ---- looking through

const numberIn = (text: string): number => (/^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i.test(text) ? Number(text) : NaN);

/// Whether a value passes a query: a part of its text, or a comparison such as "<= 900" or "!oak".
export function matches(value: Cell, query: string): boolean {
  const wanted = query.trim().toLowerCase();
  const text = cellText(value).trim().toLowerCase();
  const [, sign, after] = /^(<=|>=|<|>|=|!)(.*)$/s.exec(wanted) ?? [];
  if (!sign) return text.includes(wanted);
  const rest = after.trim();
  const [a, b] = [numberIn(text), numberIn(rest.replace(/^([+-]?\d*),(\d+)$/, '$1.$2'))]; // a decimal comma, too
  const both = !Number.isNaN(a) && !Number.isNaN(b);
  const equal = both ? a === b : text === rest;
  if (sign === '=' || sign === '!') return equal === (sign === '=');
  if (!both) return false;
  return sign === '<' ? a < b : sign === '>' ? a > b : sign === '<=' ? a <= b : a >= b;
}

export function filterRows(rows: readonly Row[], filters: Readonly<Record<string, string>>): Row[] {
  const set = Object.entries(filters).filter(([, query]) => query.trim());
  return rows.filter(({ v }) => set.every(([id, query]) => matches(v[id], query)));
}

export interface Sort {
  id: string;
  down: boolean;
}

const collator = new Intl.Collator(undefined, { numeric: true });

/// Rows without a value stand last either way.
export function sortRows(rows: readonly Row[], sort: Sort | null): Row[] {
  if (!sort) return [...rows];
  const keyed = rows.map((row) => ({ row, value: row.v[sort.id], text: cellText(row.v[sort.id]) }));
  const compare = (a: (typeof keyed)[0], b: (typeof keyed)[0]) => {
    if (!a.text || !b.text) return Number(!a.text) - Number(!b.text);
    const order = typeof a.value === 'number' && typeof b.value === 'number' ? a.value - b.value : collator.compare(a.text, b.text);
    return sort.down ? -order : order;
  };
  return keyed.sort(compare).map(({ row }) => row);
}

// ---- edits

/// Copies the first row's value into the rows below it.
export function fillDown(rows: readonly Row[], colId: string, first: number, last: number): Edit[] {
  const value = cellText(rows[first]?.v[colId]);
  return rows.slice(first + 1, last + 1).map(({ guid }) => ({ guid, colId, value }));
}

export const pasteEdits = (rows: readonly Row[], colIds: readonly string[], [row, col]: readonly [row: number, col: number], block: string): Edit[] =>
  pastedRows(block).flatMap((cells, i) =>
    cells.flatMap((value, k) => {
      const [target, colId] = [rows[row + i], colIds[col + k]];
      return target && colId !== undefined ? [{ guid: target.guid, colId, value }] : [];
    }),
  );

/// The edits as sheets for the planner, one for each column. They hold the edited cells and nothing else: the
/// table may be older than the model, and an old value must not be written back over a newer one.
export function filesOf({ columns, rows }: Table, edits: readonly Edit[]): PropsTable[] {
  const byColumn = new Map<string, Map<string, string>>();
  for (const { guid, colId, value } of edits) {
    const cells = byColumn.get(colId) ?? new Map<string, string>();
    byColumn.set(colId, cells.set(guid, value.trim())); // the last edit of a cell counts
  }
  const place = new Map(rows.map(({ guid }, at) => [guid, at]));
  return [...byColumn].map(([colId, cells]) => ({
    head: ['GlobalId', colId],
    kinds: [READ_ONLY_KIND, columns.find(({ id }) => id === colId)?.kind ?? 'text'],
    rows: [...cells].sort(([a], [b]) => (place.get(a) ?? 0) - (place.get(b) ?? 0)),
    guidCol: 0,
    delimiter: '',
  }));
}

export interface Skip {
  guid: string;
  column: string;
  reason: OwnReason | SkipReason;
}

export interface EditResult {
  changed: number;
  same: number;
  skipped: Skip[];
  guids: string[];
  ids: number[];
  changes: PlannedChange[];
}

/// Writes edits as one undo step. Cells that can't be written are left out and named with the reason.
export function applyEdits(editor: IfcEditor, table: Table, edits: readonly Edit[], meta: { label: string; verb: string }): EditResult {
  const rows = new Map(table.rows.map((row) => [row.guid, row]));
  const skipped: Skip[] = [];
  const open = edits.filter(({ guid, colId }) => {
    const { ok, why = 'readonly' } = cellState(table, colId, rows.get(guid));
    if (!ok) skipped.push({ guid, column: colId, reason: why });
    return ok;
  });
  const plans = filesOf(table, open).map((file): ChangePlan => planChanges(editor, file));
  const changes = plans.flatMap((plan) => plan.changes);
  const { ids, guids } = applyChanges(editor, { changes }, meta);
  for (const plan of plans) skipped.push(...plan.skipped.map(({ guid, column, reason }) => ({ guid, column, reason })));
  return { changed: changes.length, same: plans.reduce((sum, { same }) => sum + same, 0), skipped, guids, ids, changes };
}

// ---- out

/// In the form of the properties sheets, so that it can be edited elsewhere and read back.
export function exportTable({ columns }: Table, rows: readonly Row[], colIds: readonly string[]): Pick<PropsTable, 'head' | 'kinds' | 'rows'> {
  const shown = colIds.flatMap((wanted) => columns.find(({ id }) => id === wanted) ?? []);
  return {
    head: ['GlobalId', ...shown.map(({ id }) => id)],
    kinds: [READ_ONLY_KIND, ...shown.map(({ ro, kind }) => (ro ? READ_ONLY_KIND : kind))],
    // without its GlobalId, a row of another model is never taken for one of this
    rows: rows.map(({ guid, v, lock }) => [lock ? '' : guid, ...shown.map(({ id }) => v[id] ?? '')]),
  };
}

// ---- columns of saved searches

export type ColumnMemory = Record<string, string[]>;

export function readColumns(stored: unknown): ColumnMemory {
  let map = stored;
  if (typeof map === 'string') {
    try {
      map = JSON.parse(map);
    } catch {
      return {};
    }
  }
  if (typeof map !== 'object' || map === null || Array.isArray(map)) return {};
  const entries = Object.entries(map).flatMap(([name, ids]: [string, unknown]) => {
    const clean = Array.isArray(ids) ? ids.filter((id): id is string => typeof id === 'string' && id !== '').slice(0, MAX_COLS) : [];
    return name && clean.length ? [[name.slice(0, NAME_LENGTH), clean] as const] : [];
  });
  return Object.fromEntries(entries);
}

export const withColumns = (memory: unknown, name: string, colIds: readonly string[]): ColumnMemory => ({ ...readColumns(memory), [name.slice(0, NAME_LENGTH)]: colIds.slice(0, MAX_COLS) });
