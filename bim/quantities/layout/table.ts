/// A schedule as a table whose columns know what they hold: the form that layouts, formulas and spreadsheets work on.

import type { ColumnAbout, Schedule } from '../../plan/schedules/schedules';

export type ColumnKind = ColumnAbout['kind'];

export interface Column {
  id: string;
  title: string;
  kind: ColumnKind;
  role?: string; // what rows may be grouped by: "level", "type", "room"
  sum?: boolean; // false for numbers that mean nothing added up
  edit?: ColumnAbout['edit'];
  prop?: string; // the property that an added column shows
  formula?: string; // the label of a formula column
  bad?: boolean; // a formula that was refused
}

export interface Table {
  title: string;
  cols: Column[];
  rows: string[][];
  vals: (number | null)[][]; // behind the cells: plain, mm, mm² or mm³
  ids: number[][];
  note?: string;
}

export interface Formatters {
  length(mm: number): string;
  area(mm2: number): string;
  volume(mm3: number): string;
}

export function showNumber(value: number, kind: ColumnKind, fmt: Formatters): string {
  if (kind === 'length' || kind === 'area' || kind === 'volume') return fmt[kind](value);
  return String(kind === 'count' ? Math.round(value) : Math.round(value * 100) / 100);
}

const MEASURED = /^(-?\d+(?:\.\d+)?) (m²|ft²|m³|ft³)$/;
const SIZE: Record<string, number> = { 'm²': 1e6, 'ft²': 304.8 ** 2, 'm³': 1e9, 'ft³': 304.8 ** 3 };

/// An id that stays when the schedule is made again.
export const slug = (text: string): string => text.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '-').replace(/^-|-$/g, '').slice(0, 40);

/// The numbers of a row that is handed out again stay the same list, so that nobody works on them twice.
const known = new WeakMap<readonly string[], (number | null)[]>();

/// What the schedule doesn't say of its columns is told from its cells.
export function describeSchedule({ title, head, rows, ids, note, about = [] }: Schedule): Table {
  const taken = new Set<string>();
  const places = head.map((heading) => about.findIndex((each) => each?.title === heading));
  const cols = head.map((heading, at): Column => {
    const known = places[at] < 0 ? null : about[places[at]];
    const base = known?.id ?? (slug(heading) || `column-${at + 1}`);
    let id = base;
    for (let n = 2; taken.has(id); n++) id = `${base}-${n}`;
    taken.add(id);
    if (known) return { id, title: heading, kind: known.kind, ...(known.role && { role: known.role }), ...(known.sum === false && { sum: false }), ...(known.edit && { edit: known.edit }) };
    const units = new Set(rows.flatMap((row) => (row[at] ? [MEASURED.exec(row[at])?.[2] ?? ''] : [])));
    const [unit = ''] = units;
    const kind = units.size !== 1 || !unit ? 'text' : unit.endsWith('²') ? 'area' : 'volume';
    return { id, title: heading, kind };
  });
  const valueAt = (row: readonly string[], line: number, at: number): number | null => {
    const stated = places[at] < 0 ? undefined : about[places[at]].values?.[line];
    if (stated !== undefined) return stated;
    if (cols[at].kind === 'text') return null;
    const [, number, unit] = MEASURED.exec(row[at] ?? '') ?? [];
    return number === undefined ? null : Number(number) * SIZE[unit];
  };
  const vals = rows.map((row, line) => {
    const before = known.get(row);
    if (before?.length === cols.length && before.every((value, at) => value === valueAt(row, line, at))) return before;
    const made = cols.map((_, at) => valueAt(row, line, at));
    known.set(row, made);
    return made;
  });
  return { title, cols, rows: rows.map((row) => (row.length === head.length ? row : head.map((_, at) => row[at] ?? ''))), vals, ids, ...(note && { note }) };
}
