/// The parts list: like parts in one line, with the facts for buying them that a person keeps.

import { isRecord, text } from '../board/read';
import type { Board, Part } from '../board/board';
import type { Severity } from '../problem';
import { csv, uncell } from '../shared/csv';

export const LIFECYCLES = ['active', 'not-for-new', 'last-buy', 'obsolete', 'unknown'] as const;

export interface PartFields {
  maker: string;
  mpn: string; // the maker's part number
  lifecycle: (typeof LIFECYCLES)[number];
  checked: string; // the day on which the state was looked up, YYYY-MM-DD
  source: string; // and where
  second: string; // a second source
  note: string;
}

export interface PartsRow extends PartFields {
  key: string;
  refs: string[];
  qty: number;
  value: string;
  footprint: string;
  part: string;
  top: number;
  bottom: number;
}

const LENGTHS = { maker: 80, mpn: 80, source: 160, second: 80, note: 200 } as const;
export const FIELD_KEYS = ['maker', 'mpn', 'lifecycle', 'checked', 'source', 'second', 'note'] as const satisfies readonly (keyof PartFields)[];

export function cleanFields(input: unknown): PartFields {
  const raw = isRecord(input) ? input : {};
  const short = (key: keyof typeof LENGTHS) => text(raw[key]).slice(0, LENGTHS[key]);
  return {
    maker: short('maker'), mpn: short('mpn'),
    lifecycle: LIFECYCLES.find((known) => known === raw.lifecycle) ?? 'unknown',
    checked: dayOf(text(raw.checked)) === null ? '' : text(raw.checked),
    source: short('source'), second: short('second'), note: short('note'),
  };
}

const DAY = 86_400_000; // ms

/// The number of a calendar day; null when there is no such date.
function dayOf(date: string): number | null {
  if (!/^\d{4}-\d\d-\d\d$/.test(date)) return null;
  const time = Date.parse(`${date}T00:00:00Z`);
  return Number.isFinite(time) && new Date(time).toISOString().startsWith(date) ? time / DAY : null;
}

/// Days from one date to another; null when either is none.
export function daysBetween(from: string, to: string): number | null {
  const [start, end] = [dayOf(from), dayOf(to)];
  return start === null || end === null ? null : Math.round(end - start);
}

export const isLineKey = (key: unknown): key is string => typeof key === 'string' && /^(?:pn|vf):./s.test(key);

/// Parts of one name or number are one line; those without, of one value and footprint.
export const lineKey = ({ part, value, footprint }: Pick<Part, 'part' | 'value' | 'footprint'>): string => (part ? `pn:${part}` : `vf:${value}|${footprint}`);

export function partsList(board: Board, fields: Readonly<Record<string, unknown>> = {}): PartsRow[] {
  const rows = new Map<string, PartsRow>();
  for (const part of board.parts) {
    const key = lineKey(part);
    const { value, footprint } = part;
    const row = rows.get(key) ?? { key, refs: [], qty: 0, value, footprint, part: part.part, top: 0, bottom: 0, ...cleanFields(Object.hasOwn(fields, key) ? fields[key] : null) };
    rows.set(key, row);
    row.refs.push(part.ref);
    row.qty++;
    row[part.side]++;
  }
  for (const { refs } of rows.values()) refs.sort(natural);
  return [...rows.values()].sort((a, b) => natural(a.refs[0], b.refs[0]));
}

const natural = (a: string, b: string): number => a.localeCompare(b, 'en', { numeric: true });

export interface BomFinding {
  code: string;
  severity: Severity;
  key: string;
  refs: string[]; // the first 12
  qty: number;
  days?: number;
}

/// What a buyer should know before ordering.
export function bomChecks(rows: readonly PartsRow[], { today = '', staleDays = 365 }: { today?: string; staleDays?: number } = {}): BomFinding[] {
  return rows.flatMap(({ key, refs, qty, lifecycle, mpn, second, checked }) => {
    const found: BomFinding[] = [];
    const add = (code: string, severity: Severity, more: { days?: number } = {}) => found.push({ code: `bom.${code}`, severity, key, refs: refs.slice(0, 12), qty, ...more });
    if (lifecycle !== 'active') add(lifecycle, lifecycle === 'obsolete' ? 'error' : lifecycle === 'unknown' ? 'info' : 'warning');
    if (!mpn) add('no-mpn', 'info');
    if (lifecycle === 'unknown') return found;
    if (lifecycle !== 'active' && !second) add('no-second', 'warning');
    const days = daysBetween(checked, today);
    if (!checked) add('no-date', 'warning');
    else if (days !== null && days > staleDays) add('stale', 'warning', { days });
    return found;
  });
}

export const CSV_COLUMNS = ['key', 'refs', 'qty', 'value', 'footprint', 'part', ...FIELD_KEYS] as const;

export function bomCsv(rows: readonly PartsRow[], head: readonly string[] = CSV_COLUMNS): string {
  return csv([head, ...rows.map((row) => CSV_COLUMNS.map((column) => (column === 'refs' ? row.refs.join(' ') : row[column])))]);
}

/// Reads the facts back by their columns' places; titles may be in any language.
export function readBomCsv(input: string): { fields: Record<string, PartFields>; read: number; skipped: number } {
  const fields = new Map<string, PartFields>();
  let [read, skipped] = [0, 0];
  for (const record of records(input).slice(1)) {
    const key = uncell(record[0]);
    if (record.length < CSV_COLUMNS.length || !isLineKey(key)) {
      skipped++;
      continue;
    }
    fields.set(key, cleanFields(Object.fromEntries(FIELD_KEYS.map((field) => [field, uncell(record[CSV_COLUMNS.indexOf(field)])]))));
    read++;
  }
  return { fields: Object.fromEntries(fields), read, skipped };
}

/// The cells of comma-separated text, without records whose cells are all empty.
function records(input: string): string[][] {
  const out: string[][] = [[]];
  for (const [, quoted, plain, end] of input.replace(/^\uFEFF/, '').matchAll(/(?:"((?:[^"]|"")*)"|([^",\r\n]*))(,|\r\n|\r|\n|$)/g)) {
    out[out.length - 1].push(quoted === undefined ? plain : quoted.replaceAll('""', '"'));
    if (end === '') break;
    if (end !== ',') out.push([]);
  }
  return out.filter((record) => record.some(Boolean));
}
