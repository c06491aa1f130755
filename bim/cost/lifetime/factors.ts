/// The carbon table: how much greenhouse gas goes into the making of a material. Rough rows come with the application;
/// a project lays its own over them, from the declarations of its products.

import { csvText, readCsvCell } from '../../../base/csv';
import { csvRecords } from '../../../base/csv-records';
import { type Matching, norm } from '../../quantities/measured/match';

/**
 * `Basis` is derived from this list and `cleanRow` looks the typed basis up in it, so an entry
 * added here is accepted by both readers at once. `calcCarbon` passes it on to `quantityFor` as
 * the unit, which therefore has to cope with it too.
 */
export const BASES = ['kg', 'm3', 'm2', 'm', 'item'] as const;
export type Basis = (typeof BASES)[number];

/**
 * The factors count per one unit of `basis`, so the three can be added up and multiplied by a
 * single amount. Rows out of `cleanRow` have at least one normalised keyword and a lower-case id;
 * the starter rows get their keywords normalised in `mergeTable`.
 */
export interface FactorRow extends Matching {
  id: string;
  match: string[];
  classes: string[];
  basis: Basis;
  density: number | null; // kg/m³
  a1a3: number; // kg CO₂e per unit: making it,
  a4: number; // bringing it,
  a5: number; // building it in
  source: string;
  checked: boolean;
  note: string;
  /**
   * Set by `mergeTable` alone. `cleanRow` doesn't carry it over and `COLUMNS` leaves it out, so a
   * table that is read in can't bring its own.
   */
  origin?: 'edited' | 'yours';
}

export const TABLE_FORMAT = 'orvane-carbon';
/**
 * `text` is compared with the length of the string, so it counts UTF-16 units and not bytes.
 * `keywords` caps the classes of a row as well as its match words.
 */
export const LIMIT = { text: 5_000_000, rows: 5000, keywords: 40 };

/**
 * By the kilogram, so a part measured by volume needs the density: 2 m³ of concrete are 2 × 2400 ×
 * 0.13 = 624 kg CO₂e.
 */
const rough = (id: string, match: string, density: number, a1a3: number): FactorRow => ({ id, match: match.split('|'), classes: [], basis: 'kg', density, a1a3, a4: 0, a5: 0, source: '', checked: false, note: '' });
/**
 * The density of 0 is only passed to satisfy `rough` and is replaced by null. Nothing is weighed
 * here: a window of 1.08 m² comes to 1.08 × 90 = 97.2 kg.
 */
const byArea = (id: string, match: string, a1a3: number, classes: string[] = []): FactorRow => ({ ...rough(id, match, 0, a1a3), classes, basis: 'm2', density: null });

/// Round figures that tell which materials weigh most. Nobody has checked them for any product.
export const STARTER: readonly FactorRow[] = [
  rough('concrete', 'concrete|beton|reinforced concrete|stahlbeton', 2400, 0.13),
  rough('aerated-concrete', 'aerated concrete|porenbeton|aac', 500, 0.35),
  rough('concrete-block', 'concrete block|concrete masonry unit|cmu', 1900, 0.1),
  rough('screed', 'screed|estrich|mortar', 2000, 0.16),
  rough('brick', 'brick|masonry|ziegel|klinker|clay', 1700, 0.21),
  rough('sand-lime', 'sand lime|calcium silicate|kalksandstein', 1800, 0.13),
  rough('stone', 'stone|granite|marble|naturstein', 2600, 0.1),
  rough('gravel', 'gravel|sand|kies|earth', 1700, 0.007),
  rough('steel', 'steel|stahl|metal|iron', 7850, 1.6),
  rough('aluminium', 'aluminium|aluminum', 2700, 6.7),
  rough('zinc', 'zinc|zink', 7200, 4),
  rough('copper', 'copper|kupfer', 8900, 2.7),
  rough('timber', 'timber|wood|holz|pine|spruce|oak|larch|softwood|hardwood', 500, 0.3),
  rough('glued-timber', 'glulam|clt|cross laminated timber|brettsperrholz|brettschichtholz', 480, 0.3),
  rough('plywood', 'plywood|osb|mdf|chipboard|particle board|spanplatte', 620, 0.55),
  rough('glass', 'glass|glazing|glas', 2500, 1.45),
  rough('plasterboard', 'plasterboard|gypsum board|gypsum wall board|drywall|gipskarton', 800, 0.35),
  rough('plaster', 'plaster|gypsum|render|stucco|putz', 1300, 0.15),
  rough('mineral-wool', 'insulation|mineral wool|rock wool|glass wool|stone wool|dämmung|mineralwolle', 60, 1.3),
  rough('foam', 'eps|xps|polystyrene|polyurethane|pir|pur|rigid insulation|foam', 30, 3.6),
  rough('wood-fibre', 'wood fibre|wood fiber|holzfaser|cellulose', 140, 0.5),
  rough('bitumen', 'bitumen|roofing felt|roofing|membrane|damp proofing', 1100, 1.2),
  rough('asphalt', 'asphalt', 2300, 0.06),
  rough('ceramic', 'tile|ceramic|porcelain|fliese', 2000, 0.8),
  // the layer between the boards is mostly air
  { ...rough('steel-studs', 'stud|stud layer|metal stud|steel stud|metallständer', 30, 2.5), classes: ['IFCWALL', 'IFCCOVERING', 'IFCSLAB'] },
  { ...rough('timber-studs', 'wood stud|timber stud|wood framing|timber framing|holzständer', 70, 0.3), classes: ['IFCWALL', 'IFCCOVERING', 'IFCSLAB', 'IFCROOF'] },
  byArea('carpet', 'carpet|teppich', 10),
  byArea('sheet-floor', 'linoleum|vinyl|pvc|rubber', 6),
  byArea('window', 'window', 90, ['IFCWINDOW']),
  byArea('door', 'door', 40, ['IFCDOOR']),
];

/**
 * An array is taken entry by entry, anything else as text split at "|". Blank entries drop out, so
 * " a | |b" gives a and b, and a missing value gives an empty list.
 */
const list = (value: unknown): string[] => (Array.isArray(value) ? value.map(String) : String(value ?? '').split('|')).map((each) => each.trim()).filter(Boolean);
/**
 * Line breaks and tabs become single blanks before the cut, so a text that spans lines in its cell
 * ends up on one.
 */
const tidy = (value: unknown, most: number): string => String(value ?? '').replace(/\s+/g, ' ').trim().slice(0, most);

export type FactorError = 'row' | 'id' | 'match' | 'basis' | 'density' | 'a1a3' | 'a4' | 'a5';

/// Takes records of files: lists may be texts joined by "|", numbers may be texts.
export function cleanRow(raw: unknown): { row: FactorRow | null; errors: FactorError[] } {
  if (typeof raw !== 'object' || raw === null || Array.isArray(raw)) return { row: null, errors: ['row'] };
  const given = raw as Record<string, unknown>;
  const errors: FactorError[] = [];
  // Lower case matters because `mergeTable` and `collect` compare ids exactly: "Concrete" from a
  // file has to replace the starter row "concrete".
  const id = tidy(given.id, 64).toLowerCase();
  if (!/^[\p{L}\p{N}][\p{L}\p{N}._-]*$/u.test(id)) errors.push('id');
  // Duplicates and blanks are removed after `norm`, since two different spellings may become the
  // same keyword there.
  const match = [...new Set(list(given.match).map(norm).filter(Boolean))].slice(0, LIMIT.keywords);
  if (!match.length) errors.push('match');
  const basis = BASES.find((each) => each === tidy(given.basis, 10).toLowerCase());
  if (!basis) errors.push('basis');
  // A blank counts as 0, except for `a1a3`, which has to be given. The range test is written as a
  // negation so that NaN fails it too: "0,13" with a comma becomes NaN, and every comparison with
  // NaN is false.
  const number = (name: 'density' | 'a1a3' | 'a4' | 'a5', least = -1e6) => {
    const text = String(given[name] ?? '').trim();
    const value = text ? Number(text) : 0;
    // growing wood takes carbon in, so less than nothing is possible
    if (!(value >= least && value <= 1e6) || (name === 'a1a3' && !text)) errors.push(name);
    return value;
  };
  // Evaluated from left to right, so errors come in the order id, match, basis, density, a1a3, a4,
  // a5. `collect` reports only the first of them.
  const [density, a1a3, a4, a5] = [number('density', 0), number('a1a3'), number('a4'), number('a5')];
  if (errors.length || !basis) return { row: null, errors };
  const classes = [...new Set(list(given.classes).map((each) => each.toUpperCase()))].slice(0, LIMIT.keywords);
  // A density of 0 or a blank one becomes null, meaning not given. `checked` takes the word "true"
  // in any case or the boolean; "yes" and "1" count as unchecked.
  return { row: { id, match, classes, basis, density: density || null, a1a3, a4, a5, source: tidy(given.source, 200), checked: String(given.checked).trim().toLowerCase() === 'true', note: tidy(given.note, 500) }, errors };
}

/// The rows in use: a project's own row takes the place of the one with its id.
export function mergeTable(own: readonly unknown[] = []): FactorRow[] {
  // Each starter row is copied, so `STARTER` keeps its own spelling. Setting an id that a Map
  // already holds keeps its place, so an edited row stays where the starter row was and new ones
  // follow at the end.
  const table = new Map(STARTER.map((row): [string, FactorRow] => [row.id, { ...row, match: row.match.map(norm) }]));
  for (const raw of own) {
    const { row } = cleanRow(raw);
    if (row) table.set(row.id, { ...row, origin: table.has(row.id) ? 'edited' : 'yours' });
  }
  return [...table.values()];
}

export interface ReadFactors {
  rows: FactorRow[];
  errors: { line: number; code: string }[]; // 0 for the file as a whole
}

/**
 * Good rows are kept even when others fail. Of two rows with one id the first wins and the later
 * one is reported, whereas in `mergeTable` the later one replaces the earlier.
 */
function collect(raw: Iterable<{ at: number; given: unknown }>): ReadFactors {
  const rows = new Map<string, FactorRow>();
  const errors: ReadFactors['errors'] = [];
  for (const { at, given } of raw) {
    const { row, errors: [code] } = cleanRow(given);
    if (!row) errors.push({ line: at, code });
    else if (rows.has(row.id)) errors.push({ line: at, code: 'duplicate' });
    else rows.set(row.id, row);
  }
  return { rows: [...rows.values()], errors };
}

const failed = (line: number, code: string): ReadFactors => ({ rows: [], errors: [{ line, code }] });

/// Lines of JSON are places in its list, -1 for the whole.
export function readTableJson(text: string): ReadFactors {
  if (text.length > LIMIT.text) return failed(-1, 'big');
  let found: unknown;
  try {
    // `JSON.parse` throws on a leading byte order mark, so it's taken off first.
    found = JSON.parse(text.replace(/^\ufeff/, ''));
  } catch {
    return failed(-1, 'json');
  }
  const table = typeof found === 'object' && found !== null ? (found as Record<string, unknown>) : {};
  // Either a bare list of rows or an object with the right format name, version 1 and a list in
  // `rows`.
  const rows = Array.isArray(found) ? found : table.format === TABLE_FORMAT && table.version === 1 && Array.isArray(table.rows) ? table.rows : null;
  return rows ? collect(rows.slice(0, LIMIT.rows).map((given: unknown, at) => ({ at, given }))) : failed(-1, 'format');
}

/**
 * The order in which columns are written. Reading goes by title, so a file may have them in
 * another order.
 */
const COLUMNS = ['id', 'match', 'classes', 'basis', 'density', 'a1a3', 'a4', 'a5', 'source', 'checked', 'note'] as const;

export const tableCsv = (rows: readonly FactorRow[]): string =>
  csvText([COLUMNS, ...rows.map((row) => COLUMNS.map((name) => { const value = row[name]; return Array.isArray(value) ? value.join('|') : typeof value === 'boolean' ? String(value) : value; }))]);

export function readTableCsv(text: string): ReadFactors {
  if (text.length > LIMIT.text) return failed(0, 'big');
  // One record more than the row limit, because the first is the header.
  const [head, ...records] = csvRecords(text, ',', LIMIT.rows + 1);
  if (!head) return failed(0, 'empty');
  const titles = head.cells.map((cell) => cell.trim().toLowerCase());
  if (!['id', 'match', 'basis', 'a1a3'].every((name) => titles.includes(name))) return failed(head.line, 'header');
  // A column that the header lacks has index -1, so its cell is undefined and reads as blank. A
  // file without density, a4 and checked thus gives null, 0 and false for them.
  return collect(records.map(({ cells, line }) => ({ at: line, given: Object.fromEntries(COLUMNS.map((name) => [name, readCsvCell(cells[titles.indexOf(name)] ?? '')])) })));
}
