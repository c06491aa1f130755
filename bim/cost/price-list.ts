/// Price lists of suppliers and cost books, whatever their layout: which column says what is told from the headings and
/// the cells, can be corrected, and is remembered for the next list with the same headings.

import { csvRecords } from '../../base/csv-records';
import { norm } from '../quantities/measured/match';
import { cleanPriceRow, idOf, LIMIT, type PriceRow, type Unit } from './prices';

export const ROLES = ['code', 'name', 'unit', 'price', 'labour', 'chapter', 'note'] as const;
export type Role = (typeof ROLES)[number];

export interface Columns {
  width: number;
  roles: (Role | '')[]; // of each column
  first: number; // row at which the prices begin
}

/**
 * Cells past the sixtieth are cut off by parseDelimited, and guessColumns never reports a greater
 * width.
 */
const MOST_COLUMNS = 60;

export const UNIT_WORDS: Record<Unit, readonly string[]> = {
  m3: ['m3', 'cbm', 'cum', 'mc', 'm3.', 'kubikmeter', 'metre cube', 'metro cubico'],
  m2: ['m2', 'sqm', 'qm', 'mq', 'm2.', 'quadratmeter', 'metre carre', 'metro cuadrado', 'metro quadrato'],
  m: ['m', 'lm', 'lfm', 'ml', 'mtr', 'meter', 'metre', 'metro', 'laufmeter'],
  kg: ['kg', 'kilo', 'kilogramm', 'kilogram'],
  item: ['ea', 'each', 'pc', 'pcs', 'piece', 'pieces', 'st', 'stk', 'stck', 'stuck', 'stuk', 'stuks', 'u', 'ud', 'unit', 'units', 'nr', 'no', 'pz', 'pza', 'un', 'item', 'items', 'pce'],
  cy: ['cy', 'yd3', 'cuyd'],
  cf: ['cf', 'ft3', 'cuft'],
  sf: ['sf', 'ft2', 'sqft', 'sqf'],
  lf: ['lf', 'ft', 'lft', 'linft'],
};
/**
 * The words lose blanks and full stops here just as a cell does in unitOf, so "metro cubico" is
 * kept as "metrocubico". A word added to the lists must stay lower case and without accents, or no
 * cell will match it.
 */
const units = new Map(Object.entries(UNIT_WORDS).flatMap(([unit, words]) => words.map((word) => [word.replace(/[\s.]/g, ''), unit as Unit] as const)));
/**
 * NFKD turns "m²" into "m2" and parts accents from their letters, so "Stück" is looked up as
 * "stuck". An empty or unknown text gives undefined.
 */
export const unitOf = (text: string): Unit | undefined => units.get(text.normalize('NFKD').replace(/\p{M}+/gu, '').toLowerCase().replace(/[\s./]/g, ''));

// Text

export function sniffDelimiter(text: string): string {
  const lines = text.slice(0, 200_000).split(/\r\n?|\n/).filter((line) => line.trim()).slice(0, 12);
  // Pieces at odd places between quotation marks are quoted text, and marks in them do not count:
  // a;"b;c";d holds two semicolons, not three.
  const count = (line: string, mark: string) => line.split('"').reduce((sum, piece, at) => (at % 2 ? sum : sum + piece.split(mark).length - 1), 0);
  let best = { mark: ',', score: 0 };
  for (const mark of [';', '\t', ',']) {
    const own = lines.length ? count(lines[0], mark) : 0;
    // Lines that agree with the first one weigh most, and the number of marks settles the rest:
    // twelve lines with three semicolons each score 1203. A mark that the first line lacks scores
    // 0, and a tie stays with the mark tried earlier.
    const score = own && 100 * lines.filter((line) => count(line, mark) === own).length + own;
    if (score > best.score) best = { mark, score };
  }
  return best.mark;
}

/**
 * The limit is above the LIMIT.rows that buildRows takes, so titles and headings over the prices
 * do not use up room for prices.
 */
export const parseDelimited = (text: string, delimiter = sniffDelimiter(text)): string[][] => csvRecords(text, delimiter, LIMIT.rows + 51).map(({ cells }) => cells.slice(0, MOST_COLUMNS));

// Numbers

/// Without currencies, blanks and what else stands round a number.
const bareNumber = (cell: string): string => cell.replace(/\p{L}+[.,]?/gu, '').replace(/[^\d.,-]/g, '').replace(/^[.,]+|[.,-]+$/g, '');

/// The decimal mark of a column. One cell like "1,250" proves nothing, and neither do eleven.
export function decimalOf(cells: readonly string[]): ',' | '.' {
  const score = { ',': 0, '.': 0 };
  let sure = false; // some cell can be read in one way only
  for (const cell of cells.map(bareNumber)) {
    const [comma, point] = [cell.lastIndexOf(','), cell.lastIndexOf('.')];
    if (comma < 0 && point < 0) continue;
    const mark = comma > point ? ',' : '.';
    const both = comma >= 0 && point >= 0;
    const parts = cell.split(mark);
    // Three digits after the only kind of mark may be a group of thousands, so "1,250" adds just
    // 0.1, while "12,5" or "1.250,50" adds 2.
    const thousands = !both && parts[parts.length - 1].length === 3;
    if (thousands && parts.length > 2) continue;
    score[mark] += thousands ? 0.1 : 2;
    if (mark === ',' && !thousands) sure = true;
  }
  // A comma needs one cell that cannot be grouping. Eleven cells like "1,250" add up to 1.1 but
  // leave sure false, so they are read as 1250.
  return sure && score[','] > score['.'] ? ',' : '.';
}

export function parseNumber(cell: string, decimal: ',' | '.'): number {
  // The grouping mark must go before the comma becomes a point: "1.250,50" turns into "1250,50"
  // and then "1250.50".
  const text = bareNumber(cell).replaceAll(decimal === ',' ? '.' : ',', '').replace(',', '.');
  // Number('') would be 0, so a text without digits is turned into NaN first. Callers can then
  // tell an unreadable cell from a price of zero.
  return /\d/.test(text) && text.split('.').length < 3 ? Number(text) : NaN;
}

// Columns

const HEADINGS: [role: Role, pattern: RegExp][] = [
  ['labour', /\b(labou?r|lohn|arbeit|main d.?oeuvre|mano de obra|manodopera|arbeid)/],
  ['price', /\b(price|preis|unit price|rate|cost|ep|einheitspreis|prix|precio|prezzo|prijs|amount|net|material)/],
  ['unit', /\b(unit|uom|einheit|eh|me|unite|unidad|um|u m|eenheid)\b/],
  ['code', /\b(code|no|nr|item no|article|artikel|art|position|pos|ref|sku|id|codigo|codice)\b/],
  ['chapter', /\b(chapter|section|group|gruppe|kapitel|category|trade|gewerk|chapitre|capitulo|capitolo)\b/],
  ['name', /\b(name|description|text|bezeichnung|beschreibung|leistung|designation|descripcion|descrizione|omschrijving|item|product|produkt|material)\b/],
  ['note', /\b(note|remark|bemerkung|comment|nota)/],
];

/**
 * Up to three letters in a row may stand beside the digits, so "12.50 EUR" counts as a number and
 * "Wall 240" does not.
 */
const isNumber = (cell: string) => /\d/.test(cell) && !/[\p{L}]{4,}/u.test(cell) && Number.isFinite(parseNumber(cell, decimalOf([cell])));

export function guessColumns(rows: readonly (readonly string[])[]): Columns {
  const width = Math.min(MOST_COLUMNS, rows.slice(0, 200).reduce((most, row) => Math.max(most, row.length), 0));
  const blank = (): (Role | '')[] => Array.from({ length: width }, () => '');
  let [best, first, found] = [blank(), 0, 0];
  // the heading is the row among the first that names the most columns
  rows.slice(0, 30).forEach((row, at) => {
    const roles = blank();
    // The order of HEADINGS decides who gets a column. "Labour cost" fits labour and price and
    // goes to labour, and "Unit price" is taken by price before unit looks for its own.
    for (const [role, pattern] of HEADINGS) {
      // A cell with three digits in a row is taken for data, not for a heading, and a column that
      // already has a role is passed over.
      const column = row.findIndex((cell, i) => i < width && !roles[i] && !/\d{3}/.test(cell) && pattern.test(norm(cell)));
      if (column >= 0) roles[column] = role;
    }
    const named = roles.filter(Boolean).length;
    // One match alone could be chance, so a heading needs two. Among equals the upper row stays,
    // and when no row qualifies, first remains 0 and the cells alone decide.
    if (named > found && named > 1) [best, first, found] = [roles, at + 1, named];
  });
  const body = rows.slice(first, first + 100);
  const share = (column: number, test: (cell: string) => boolean) => body.filter((row) => test(row[column] ?? '')).length / Math.max(1, body.length);
  // Of the columns without a role, the one with the largest share of fitting cells wins, and the
  // rightmost among equals. The share must exceed 0.4, so 40 fitting rows of 100 are not enough.
  const free = (test: (cell: string) => boolean) => Array.from({ length: width }, (_, i) => i).filter((i) => !best[i]).map((i) => ({ i, share: share(i, test) })).sort((a, b) => b.share - a.share || b.i - a.i).find(({ share: part }) => part > 0.4)?.i;
  const give = (role: Role, test: (cell: string) => boolean) => {
    const column = best.includes(role) ? undefined : free(test);
    if (column !== undefined) best[column] = role;
  };
  // The order of these three calls matters: "m2" also passes isNumber, and "Stk" has the three
  // letters a name needs, so units must be claimed before prices, and both before names.
  give('unit', (cell) => unitOf(cell) !== undefined);
  give('price', isNumber);
  give('name', (cell) => /\p{L}{3}/u.test(cell));
  return { width, roles: best, first };
}

/// By which a list of the same layout is known again.
export const headingKey = (rows: readonly (readonly string[])[], first: number): string => (rows[Math.max(0, first - 1)] ?? []).map(norm).join('|').slice(0, 500);

/**
 * The default unit stands in only where the unit cell is empty. A unit that is filled in but
 * unknown makes the row invalid, so it is not priced by the wrong measure.
 */
export function buildRows(rows: readonly (readonly string[])[], roles: readonly (Role | '')[], first: number, { source = '', unit = 'item' as Unit } = {}): { rows: PriceRow[]; skipped: number; invalid: number } {
  const at = Object.fromEntries(ROLES.map((role) => [role, roles.indexOf(role)])) as Record<Role, number>;
  const body = rows.slice(first, first + LIMIT.rows);
  // Price and labour are judged together, so a clear cell in one column also settles doubtful
  // cells in the other.
  const decimal = decimalOf([at.price, at.labour].filter((i) => i >= 0).flatMap((i) => body.map((row) => row[i] ?? '')));
  const made: PriceRow[] = [];
  const taken = new Set<string>();
  let [skipped, invalid, chapter] = [0, 0, ''];
  for (const row of body) {
    const cell = (role: Role) => (at[role] < 0 ? '' : (row[at[role]] ?? '').trim());
    // An empty cell is 0, so a row may have only one of the two prices. An unreadable one is NaN,
    // which fails the range check in cleanPriceRow and counts the row as invalid.
    const money = (role: Role) => (cell(role) ? parseNumber(cell(role), decimal) : 0);
    const [name, mat, lab] = [cell('name') || cell('code'), money('price'), money('labour')];
    if (!cell('price') && !cell('labour')) {
      // a line with a name alone heads those below it
      if (name && at.chapter < 0) chapter = [cell('code'), cell('name')].filter(Boolean).join(' ');
      // Chapter lines are counted here too, along with blank lines and any other line without a
      // price.
      skipped++;
      continue;
    }
    // Only rows that are kept enter taken, so an invalid row uses up no id. A repeated code gets a
    // number at its end instead of being dropped.
    const id = idOf(cell('code') || name, taken);
    const { row: clean } = cleanPriceRow({ id, match: [name], unit: cell('unit') ? unitOf(cell('unit')) : unit, mat, lab, name, source, note: cell('note'), chapter: cell('chapter') || chapter });
    if (!clean || !Number.isFinite(mat + lab)) {
      invalid++;
      continue;
    }
    taken.add(id);
    made.push(clean);
  }
  return { rows: made, skipped, invalid };
}

// Memory

const KEY = 'halvyn.pricelist.maps';
const MOST_KEPT = 50;
type Store = Pick<Storage, 'getItem' | 'setItem'>;

function stored(store: Store): Record<string, { roles?: unknown; first?: unknown } | undefined> {
  try {
    // Nothing kept yet reads as an empty object. Damaged text or another kind of value gives the
    // same, so the next rememberMapping starts afresh.
    const found: unknown = JSON.parse(store.getItem(KEY) ?? '{}');
    return typeof found === 'object' && found !== null && !Array.isArray(found) ? (found as ReturnType<typeof stored>) : {};
  } catch {
    return {};
  }
}

export function rememberMapping(store: Store, key: string, roles: readonly (Role | '')[], first: number): void {
  // A known key is rewritten in its old place and new ones normally go to the end, so the slice
  // below drops those first stored, not those least used.
  const entries = Object.entries({ ...stored(store), [key]: { roles, first } });
  try {
    store.setItem(KEY, JSON.stringify(Object.fromEntries(entries.slice(-MOST_KEPT))));
  } catch {
    // a browser that keeps nothing asks again
  }
}

export function recallMapping(store: Store, key: string, width: number): Pick<Columns, 'roles' | 'first'> | null {
  const all = stored(store);
  // Keys come from headings of files. A heading such as "constructor" must not find what every
  // object inherits.
  const found = Object.hasOwn(all, key) ? all[key] : undefined;
  // An empty role is valid and means a column without use. A different width, an unknown role or a
  // missing entry leaves an undefined in the list, and then the whole mapping is refused.
  const roles = Array.isArray(found?.roles) && found.roles.length === width ? found.roles.map((role: unknown) => (role === '' ? '' : ROLES.find((each) => each === role))) : [undefined];
  if (!roles.every((role) => role !== undefined)) return null;
  // Whatever was stored becomes a whole number from 0 to 1000: 12.7 gives 12, while -3 and
  // unreadable values give 0.
  return { roles, first: Math.min(1000, Math.max(0, Math.floor(Number(found?.first)) || 0)) };
}
