/// The price table: which parts of the model cost what. A row speaks of all parts whose material or name has one of its
/// keywords; of several the longest keyword wins, so "brick wall 240" can cost more than "brick".

import { csvText, readCsvCell } from '../../base/csv';
import { csvRecords } from '../../base/csv-records';
import { norm } from '../quantities/measured/match';
import { cleanCurrency } from './money';

/// What a unit measures of a part, and how much of it one unit is.
export const UNITS = {
  m3: { of: 'volume', size: 1 },
  m2: { of: 'area', size: 1 },
  m: { of: 'length', size: 1 },
  kg: { of: 'mass', size: 1 },
  item: { of: 'count', size: 1 },
  cy: { of: 'volume', size: 0.764554857984 },
  cf: { of: 'volume', size: 0.028316846592 },
  sf: { of: 'area', size: 0.09290304 },
  lf: { of: 'length', size: 0.3048 },
} as const;
export type Unit = keyof typeof UNITS;
/**
 * Own keys only, so that inherited names such as "toString" do not pass as units.
 */
export const isUnit = (text: string): text is Unit => Object.hasOwn(UNITS, text);

export interface PriceRow {
  id: string;
  match: string[]; // keywords as names are compared
  classes: string[]; // "IFCWALL"; any when empty
  unit: Unit;
  density: number | null; // kg/m³
  mat: number; // per unit
  lab: number;
  waste: number; // a fraction, on the material only
  source: string;
  note: string;
  name: string;
  chapter: string; // "03.20 Formwork"
}

export const TABLE_FORMAT = 'orvane-prices';
/**
 * Text is counted in characters, and keywords is the most per row, which also bounds the classes.
 */
export const LIMIT = { text: 5_000_000, rows: 5000, price: 1e9, keywords: 40 };

/**
 * Null and undefined give an empty list. Only a text is split at "|"; the entries of an array stay
 * whole.
 */
const list = (value: unknown): string[] => (Array.isArray(value) ? value.map(String) : String(value ?? '').split('|')).map((each) => each.trim()).filter(Boolean);
const tidy = (value: unknown, most: number): string => String(value ?? '').replace(/\s+/g, ' ').trim().slice(0, most);

export const idOf = (name: string, taken: ReadonlySet<string> = new Set()): string => {
  // Sixty characters leave room for a number at the end within the 64 that cleanPriceRow keeps. A
  // name without letters or digits becomes "price", so the id is never empty.
  const base = norm(name).replace(/[^\p{L}\p{N}]+/gu, '-').replace(/^-|-$/g, '').slice(0, 60) || 'price';
  let id = base;
  // Counting starts at 2: with "brick" taken the next is "brick-2", then "brick-3".
  for (let n = 2; taken.has(id); n++) id = `${base}-${n}`;
  return id;
};

export type PriceError = 'row' | 'id' | 'match' | 'unit' | 'density' | 'mat' | 'lab' | 'waste';

/// Takes records of files and of forms: lists may be texts joined by "|", numbers may be texts.
export function cleanPriceRow(raw: unknown): { row: PriceRow | null; errors: PriceError[] } {
  if (typeof raw !== 'object' || raw === null || Array.isArray(raw)) return { row: null, errors: ['row'] };
  const given = raw as Record<string, unknown>;
  // Errors are gathered in the order of the checks, and callers mostly show just the first, so
  // moving a check changes which reason the user sees.
  const errors: PriceError[] = [];
  const id = tidy(given.id, 64).toLowerCase();
  if (!/^[\p{L}\p{N}][\p{L}\p{N}._-]*$/u.test(id)) errors.push('id');
  // Duplicates are dropped after norm, so spellings it makes equal count once. The limit then
  // applies to distinct keywords.
  const match = [...new Set(list(given.match).map(norm).filter(Boolean))].slice(0, LIMIT.keywords);
  if (!match.length) errors.push('match');
  const unit = tidy(given.unit, 10).toLowerCase();
  if (!isUnit(unit)) errors.push('unit');
  const number = (name: 'density' | 'mat' | 'lab' | 'waste', most: number) => {
    const text = String(given[name] ?? '').trim();
    // A blank is 0, so costs, waste and density may be left out. Number wants a decimal point:
    // "12,5" becomes NaN here, so local notation must be parsed before the call.
    const value = text ? Number(text) : 0;
    // Written as a negation because NaN fails both comparisons and must count as an error, which a
    // test for values outside the range would let through.
    if (!(value >= 0 && value <= most)) errors.push(name);
    return value;
  };
  const [density, mat, lab, waste] = [number('density', 30_000), number('mat', LIMIT.price), number('lab', LIMIT.price), number('waste', 10)];
  // An unknown unit is already among the errors; asking again tells the type checker that unit is
  // a Unit below. One error is enough to refuse the whole row.
  if (errors.length || !isUnit(unit)) return { row: null, errors };
  const classes = [...new Set(list(given.classes).map((each) => each.toUpperCase()))].slice(0, LIMIT.keywords);
  // A density of 0 is stored as null, so "none given" has a single form.
  return { row: { id, match, classes, unit, density: density || null, mat, lab, waste, source: tidy(given.source, 200), note: tidy(given.note, 500), name: tidy(given.name, 200), chapter: tidy(given.chapter, 200) }, errors };
}

export interface ReadPrices {
  rows: PriceRow[];
  errors: { line: number; code: string }[]; // line 0 for the file as a whole, -1 in JSON
  currency: string;
}

/// Cleans raw rows one by one; the first of equal ids wins.
function collect(raw: Iterable<{ at: number; given: unknown }>): Pick<ReadPrices, 'rows' | 'errors'> {
  // The map finds repeated ids and keeps the order of the file. An id is compared after cleaning,
  // so "A1" and "a1" are duplicates.
  const rows = new Map<string, PriceRow>();
  const errors: ReadPrices['errors'] = [];
  for (const { at, given } of raw) {
    const { row, errors: [code] } = cleanPriceRow(given);
    if (!row) errors.push({ line: at, code });
    else if (rows.has(row.id)) errors.push({ line: at, code: 'duplicate' });
    else rows.set(row.id, row);
  }
  return { rows: [...rows.values()], errors };
}

export function readPriceJson(text: string): ReadPrices {
  // The line -1 marks a table that could not be read at all, while bad rows carry their index from
  // 0. writeCostSettings relies on this difference and refuses to overwrite a table with a
  // negative line.
  const failed = (code: string) => ({ rows: [], errors: [{ line: -1, code }], currency: '' });
  if (text.length > LIMIT.text) return failed('big');
  let found: unknown;
  try {
    found = JSON.parse(text.replace(/^\ufeff/, ''));
  } catch {
    return failed('json');
  }
  const table = typeof found === 'object' && found !== null ? (found as Record<string, unknown>) : {};
  // Takes a bare array of rows or the wrapped form that priceJson writes. Any other format name or
  // version is refused as a whole instead of being read in part.
  const rows = Array.isArray(found) ? found : table.format === TABLE_FORMAT && table.version === 1 && Array.isArray(table.rows) ? table.rows : null;
  if (!rows) return failed('format');
  return { ...collect(rows.slice(0, LIMIT.rows).map((given: unknown, at) => ({ at, given }))), currency: Array.isArray(found) ? '' : cleanCurrency(table.currency) };
}

/**
 * An empty currency is left out, and readers then get whatever cleanCurrency makes of undefined.
 */
export const priceJson = (rows: readonly PriceRow[], currency = ''): string => JSON.stringify({ format: TABLE_FORMAT, version: 1, rows, ...(currency && { currency }) });

/**
 * Both the order in which priceCsv writes and the names readPriceCsv looks for. A field of
 * PriceRow that is missing here would be lost on the way through a CSV file.
 */
const COLUMNS = ['id', 'match', 'classes', 'unit', 'density', 'mat', 'lab', 'waste', 'source', 'note', 'name', 'chapter'] as const;

export const priceCsv = (rows: readonly PriceRow[]): string =>
  csvText([COLUMNS, ...rows.map((row) => COLUMNS.map((name) => { const value = row[name]; return Array.isArray(value) ? value.join('|') : value; }))]);

/// Whether a text is a price table of ours, not some supplier's list.
export const isPriceCsv = (text: string): boolean => {
  // Only the heading is needed, so a large file is cut before it is parsed.
  const head = csvRecords(text.slice(0, 65_536), ',', 1)[0]?.cells.map((cell) => cell.trim().toLowerCase()) ?? [];
  return ['id', 'match', 'unit'].every((name) => head.includes(name));
};

export function readPriceCsv(text: string): ReadPrices {
  const failed = (line: number, code: string) => ({ rows: [], errors: [{ line, code }], currency: '' });
  if (text.length > LIMIT.text) return failed(0, 'big');
  // One record more than the row limit, since the first is the heading.
  const [head, ...records] = csvRecords(text, ',', LIMIT.rows + 1);
  if (!head) return failed(0, 'empty');
  const titles = head.cells.map((cell) => cell.trim().toLowerCase());
  if (!['id', 'match', 'unit'].every((name) => titles.includes(name))) return failed(head.line, 'header');
  // Columns are found by title, so their order is free. A missing one has index -1, which yields
  // an empty text, and cleanPriceRow decides whether that is an error.
  const raw = records.map(({ cells, line }) => ({ at: line, given: Object.fromEntries(COLUMNS.map((name) => [name, readCsvCell(cells[titles.indexOf(name)] ?? '')])) }));
  return { ...collect(raw), currency: '' };
}

const TAKEOFF: Record<string, Unit | undefined> = { linear: 'lf', area: 'sf', count: 'item', fixed: 'item' };

/// The rates of a take-off: money and waste in ten-thousandths, by item.
export function fromTakeoff(text: string): { rows: PriceRow[]; skipped: { name: string; code: string }[] } {
  let found: unknown;
  try {
    found = JSON.parse(text);
  } catch {
    found = null;
  }
  const document = typeof found === 'object' && found !== null && !Array.isArray(found) ? (found as Record<string, unknown>) : null;
  // The items may stand under "items" or be the document itself, keyed by item.
  const items = document && 'items' in document ? document.items : document;
  if (typeof items !== 'object' || items === null || Array.isArray(items)) return { rows: [], skipped: [{ name: '', code: 'format' }] };
  const rows: PriceRow[] = [];
  const skipped: { name: string; code: string }[] = [];
  for (const [key, raw] of Object.entries(items).slice(0, LIMIT.rows)) {
    const item = (typeof raw === 'object' && raw !== null ? raw : {}) as Record<string, unknown>;
    const name = typeof item.name === 'string' && item.name.trim() ? item.name : key;
    const unit = TAKEOFF[String(item.type)];
    // 12500 becomes 1.25, and a waste of 500 becomes the fraction 0.05. Missing or unreadable
    // values count as 0.
    const [mat, lab, waste] = [item.mat, item.lab, item.waste].map((value) => (Number(value) || 0) / 10_000);
    // An item of unknown type, or with neither a material nor a labour rate above zero, is
    // reported as skipped, so it does not enter the table as free of charge.
    if (!unit || !(mat > 0 || lab > 0)) {
      skipped.push({ name, code: 'norate' });
      continue;
    }
    // Items may share a name, so each id is checked against the rows made so far, and the second
    // "Door" is kept under an id of its own.
    const { row, errors } = cleanPriceRow({ id: idOf(name, new Set(rows.map(({ id }) => id))), match: [name], unit, mat, lab, waste, source: 'Numbral rates', name });
    if (row) rows.push(row);
    else skipped.push({ name, code: errors[0] });
  }
  return { rows, skipped };
}
