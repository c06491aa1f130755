/// The sizes of a family as a table for spreadsheets, and back. A table may come from anywhere: what can't be read is
/// said, and nothing is taken from a table with errors.

import { csvText, parseCsv, readCsvCell, type Cell } from '../../base/csv';
import { cleanText, cleanValue, inputParams, isWordKind, LIMITS, literal, sizeParams, sizeValues, type FamilyRecipe, type FamilySize, type Param, type Said, type Value, type Values } from '../../engines/family';

export const CSV_LIMITS = { rows: LIMITS.sizes, bytes: 1048576, cell: 200 } as const;

/**
 * The first list reads as 1, the second as 0. The empty string in the second makes a blank yes/no
 * cell a No, whatever the default of the parameter is.
 */
const YES = ['yes', 'y', 'true', 't', '1', 'ja', 'si', 'sí', 'oui', 'on'];
const NO = ['no', 'n', 'false', 'f', '0', 'nein', 'non', 'off', ''];

const folded = (text: string) => text.trim().toLowerCase().replace(/\s+/g, ' ');

/// What heads a parameter's column. A label that two of them have says nothing, a key is one's own.
function heads(family: Pick<FamilyRecipe, 'params'>): Map<Param, string> {
  // Labels are compared folded, so "Size" and "size " clash. The title "name" counts as taken too,
  // because the first column uses it. Two parameters labelled Size are headed Width and Height, by
  // their keys. The order of the map is the order of the columns.
  const all = inputParams(family);
  const names = all.map(({ label, key }) => folded(label || key));
  return new Map(all.map((param, i) => [param, param.label && (names[i] === 'name' || names.some((name, other) => other !== i && name === names[i])) ? param.key : param.label || param.key]));
}

/**
 * Values that a size lacks are filled in by `sizeValues` before writing. The mark at the start
 * lets spreadsheets recognise UTF-8.
 */
export function sizesToCsv(family: FamilyRecipe, sizes: readonly FamilySize[]): string {
  const columns = heads(family);
  const rows = sizes.map(({ name, values }) => {
    const own = sizeValues(family, values);
    return [name, ...[...columns.keys()].map(({ key, kind }): Cell => (kind === 'yesno' ? (own[key] ? 'Yes' : 'No') : own[key]))];
  });
  return `\ufeff${csvText([['Name', ...columns.values()], ...rows])}`;
}

export type CellValue = { value: Value } | { bad: string };

/**
 * A bare number without a unit, with a comma or a point for the decimals. Reading a column also
 * uses it to decide whether the unit of the heading applies.
 */
const PLAIN = /^[+-]?(?:\d+[.,]?\d*|[.,]\d+)(?:e[+-]?\d+)?$/i;
const BAD = { bad: 'fam.err.csvvalue' };

/**
 * Turns one cell into a value of the parameter's kind. Blank cells give the default, except for
 * yes/no, which is decided before the blank check.
 */
export function cellValue({ kind, value }: Pick<Param, 'kind' | 'value'>, raw: string): CellValue {
  const text = raw.trim();
  if (isWordKind(kind)) return { value: text ? cleanValue(kind, text) : value };
  if (kind === 'yesno') return YES.includes(folded(text)) ? { value: 1 } : NO.includes(folded(text)) ? { value: 0 } : BAD;
  if (!text) return { value };
  const pointed = text.replace(',', '.');
  // Text with a unit goes to `literal` after the space before the unit is taken out: "900 mm" is
  // read as "900mm", and "0,9m" as "0.9m". Null, infinite and too large numbers are all refused in
  // the next line.
  const number = PLAIN.test(text) ? Number(pointed) : literal(pointed.replace(/(\d)\s+([a-z°'"]+)$/i, '$1$2'));
  return number !== null && Number.isFinite(number) && Math.abs(number) <= LIMITS.value ? { value: cleanValue(kind, number) } : BAD;
}

/// What the type catalogues of other programs write behind a column's name, as in "Width##length##millimeters".
const CATALOGUE_UNITS: Record<string, string | undefined> = { millimeters: 'mm', centimeters: 'cm', meters: 'm', inches: 'in', decimal_inches: 'in', feet: 'ft', decimal_feet: 'ft' };
/**
 * Takes the parts of a heading split at ##. "Width##length##Decimal Inches" gives "in"; another
 * kind or an unknown unit gives an empty string, and the number is then read without a unit.
 */
const unitOf = ([, kind = '', unit = '']: readonly string[]): string => (folded(kind) === 'length' ? (CATALOGUE_UNITS[folded(unit).replaceAll(' ', '_')] ?? '') : '');

export interface SizeTable {
  sizes: FamilySize[];
  errors: Said[];
  notes: Said[];
}

/// `check` says what keeps a row's values from being a size.
export function sizesFromCsv(family: FamilyRecipe, text: string, { check }: { check?: (values: Values) => Said | null } = {}): SizeTable {
  // Errors are gathered over the whole table, so that all of them can be shown at once. Good rows
  // still land in `sizes` beside them, so a caller must look at `errors` before using the sizes.
  const table: SizeTable = { sizes: [], errors: [], notes: [] };
  const wrong = (key: string, fill: Record<string, unknown>) => void table.errors.push({ key, fill });
  // UTF-8 never needs fewer bytes than the string has units, so the cheap length check comes first
  // and spares encoding a huge text.
  if (text.length > CSV_LIMITS.bytes || new TextEncoder().encode(text).length > CSV_LIMITS.bytes) return wrong('fam.err.csvbytes', { n: CSV_LIMITS.bytes / 1048576 }), table;
  // Quoted parts are taken out of the first line, so a comma within a title does not count. The
  // most frequent separator wins, and a tie leaves the comma in front.
  const first = text.split(/\r|\n/, 1)[0].replace(/"[^"]*"/g, '');
  const [separator] = [',', ';', '\t'].sort((a, b) => first.split(b).length - first.split(a).length);
  const [head = [], ...rows] = parseCsv(text, separator, true);
  if (rows.length > CSV_LIMITS.rows) return wrong('fam.err.csvrows', { n: CSV_LIMITS.rows }), table;

  // Parameters that no column has claimed yet. With two columns titled Size, the first gets Width
  // and the second Height; a further one finds nothing and becomes a note.
  const left = new Set(heads(family).keys());
  const titles = head.map((cell) => readCsvCell(cell).split('##'));
  const catalogue = titles.slice(1).some(({ length }) => length > 1);
  const columns = titles.map(([own], i): Param | 'name' | null => {
    // In a catalogue the first column holds the names even when its heading is blank.
    if (catalogue && !i) return 'name';
    const title = own.trim();
    const name = folded(title);
    const param = [...left].find(({ key }) => key === title) ?? [...left].find(({ label, key }) => folded(label || key) === name) ?? [...left].find(({ key }) => folded(key) === name);
    if (param && left.delete(param)) return param;
    if (name === 'name') return 'name';
    if (name) table.notes.push({ key: 'fam.csv.column', fill: { name: title.slice(0, 60) } });
    return null;
  });
  // Columns of instance parameters are recognised, so they cause no note, but their values are not
  // taken into a size.
  const own = new Set(sizeParams(family));
  for (const [at, row] of rows.entries()) {
    if (row.every((cell) => !cell.trim())) continue;
    const values: Record<string, Value> = {};
    let name = '';
    const before = table.errors.length;
    for (const [i, column] of columns.entries()) {
      const cell = readCsvCell(row[i] ?? '');
      if (!column) continue;
      // The heading is row 1 and `at` starts at 0, so the second row of data is reported as row 3.
      const where = { row: at + 2, column: column === 'name' ? 'Name' : column.label || column.key, value: cell.slice(0, 40) };
      if (cell.length > CSV_LIMITS.cell) wrong('fam.err.csvcell', { ...where, n: CSV_LIMITS.cell });
      else if (column === 'name') name = cleanText(cell, LIMITS.name);
      else if (own.has(column)) {
        // The column's unit is added to bare numbers alone: 30 under inches is read as "30in",
        // while "1.2 m" keeps its own unit.
        const unit = PLAIN.test(cell.trim()) ? unitOf(titles[i]) : '';
        const read = cellValue(column, `${cell.trim()}${unit}`);
        if ('bad' in read) wrong(read.bad, where);
        else values[column.key] = read.value;
      }
    }
    // A row with a bad cell is dropped before `check`, which would otherwise judge it by defaults.
    if (table.errors.length > before) continue;
    const size = { name, values: sizeValues(family, values) };
    const refused = check?.(size.values);
    if (refused) wrong('fam.err.csvrow', { row: at + 2, why: refused });
    else table.sizes.push(size);
  }
  return table;
}
