/// Span tables of I-joists. A maker's table comes from a file of comma-separated text with its load cases in comment
/// lines; one table at a time is in use. Without one there is an example, which says that it is one.

import { parseCsv } from '../../base/csv';

export interface LoadCase {
  id: string;
  live: number; // kPa in a metric table, else psf
  dead: number;
  deflection: string; // "L/480"
  bearing: number; // mm in a table in use; in the file's unit before
}

/// A table as its file has it.
export interface RawTable {
  format: 'orvane-tji-table';
  version: 1;
  cases: LoadCase[];
  example: boolean;
  rows: { series: string; depth: string; spans: Record<string, Record<string, string>> }[];
  [setting: string]: unknown; // id, source, manufacturer, product, edition, units
}

/**
 * Lengths are in mm whatever the file's unit. `metric` still decides how loads, bearings and size
 * names are written. The spans of a case are sorted by rising spacing, which the search for a span
 * relies on.
 */
export interface JoistTable {
  id: string;
  metric: boolean;
  source: string;
  manufacturer: string;
  product: string;
  edition: string;
  example: boolean;
  cases: LoadCase[];
  rows: { series: string; depth: number; label?: string; spans: Record<string, { spacing: number; max: number }[]> }[]; // mm
  raw?: string; // the file's text
}

const FOOT = 304.8;
const INCH = 25.4;

/**
 * Only sorts the text into cases, settings and rows. Cells stay as they were written; units,
 * numbers and unknown cases are looked at when the table is parsed.
 */
export function csvToObject(text: string): RawTable {
  const table: RawTable = { format: 'orvane-tji-table', version: 1, cases: [], example: false, rows: [] };
  let head: string[] | null = null;
  // A byte order mark would hide the first `#` or spoil the first column's name, so it goes first.
  // Since the text is split before the cells are parsed, a quoted cell can't run over two lines.
  for (const line of text.replace(/^\ufeff/, '').split(/\r?\n/).map((each) => each.trim()).filter(Boolean)) {
    if (line.startsWith('#')) {
      // A comment line without a word and an equals sign gives no word and is passed over.
      const [, word, value = ''] = /^#\s*([A-Za-z]+)\s*=(.*)$/.exec(line) ?? [];
      if (word) setting(table, word.toLowerCase(), value.trim());
      continue;
    }
    const cells = (parseCsv(line)[0] ?? []).map((cell) => cell.trim());
    // The first line that is no comment names the columns. They may stand in any order and in any
    // case.
    if (!head) {
      head = cells.map((cell) => cell.toLowerCase());
      continue;
    }
    // A column that the head doesn't have, or a cell missing at a line's end, reads as empty text.
    const cell = (name: string) => cells[head!.indexOf(name)] ?? '';
    const [series, depth] = [cell('series'), cell('depth')];
    // Series and depth are compared as text, so depths written 9.5 and 9.50 make two rows.
    let row = table.rows.find((each) => each.series === series && each.depth === depth);
    if (!row) table.rows.push((row = { series, depth, spans: {} }));
    // Spans are kept under the spacing as written, so a later line with the same case and spacing
    // replaces the earlier one.
    (row.spans[cell('case')] ??= {})[cell('spacing')] = cell('span');
  }
  return table;
}

/**
 * Settings with these names are dropped, since they would overwrite the parts that the reader
 * itself builds up.
 */
const OWN = new Set(['format', 'version', 'cases', 'rows']);

function setting(table: RawTable, word: string, value: string): void {
  if (word === 'case') {
    // The parts go by their order: "L40; 40; 10; L/480; 1.75" is a live load of 40, a dead load of
    // 10 and a bearing of 1.75. Parts left out at the end become empty.
    const [id = '', live = '', dead = '', deflection = '', bearing = ''] = value.split(';').map((part) => part.trim());
    table.cases.push({ id, live: numberOf(live), dead: numberOf(dead), deflection, bearing: numberOf(bearing) });
  } else if (word === 'example') table.example = /^(1|true|yes)$/i.test(value);
  else if (!OWN.has(word)) table[word] = value;
}

/**
 * Number('') would be 0, and a load that isn't stated would then look like no load.
 */
const numberOf = (text: string): number => (text ? Number(text) : NaN);

/// A span in mm; not a number where the cell holds none.
export function spanMm(cell: string | number, metric = false): number {
  if (metric) {
    const metres = Number(cell);
    return String(cell).trim() && metres > 0 ? metres * 1000 : NaN;
  }
  if (typeof cell === 'number') return cell > 0 ? cell * FOOT : NaN;
  // "14-3 1/2" is 14 feet and 3.5 inches: 4267.2 + 88.9 = 4356.1 mm. A fraction over zero comes
  // out as not finite, which the parser refuses.
  const [, feet, inches, top, bottom] = /^(\d+)\s*-\s*(\d+(?:\.\d+)?)(?:\s+(\d+)\/(\d+))?$/.exec(cell.trim()) ?? [];
  if (feet) return Number(feet) * FOOT + (Number(inches) + (top ? Number(top) / Number(bottom) : 0)) * INCH;
  // Text without inches counts as feet with decimals: "15.5" gives 4724.4 mm.
  const plain = Number(cell);
  return cell.trim() && plain > 0 ? plain * FOOT : NaN;
}

export interface TableError {
  key: string;
  vars?: Record<string, string | number>;
}

/**
 * Goes through the whole file and gathers its errors, so that a person sees them together. A
 * single one is enough for no table to come back.
 */
export function parseTjiTable(text: string): { ok: true; table: JoistTable; errors: [] } | { ok: false; table: null; errors: TableError[] } {
  const raw = csvToObject(text);
  const word = (name: string) => (typeof raw[name] === 'string' ? (raw[name] as string) : '');
  const metric = /^(metric|mm|si)$/i.test(word('units'));
  const errors: TableError[] = [];
  if (!raw.rows.length) errors.push({ key: 'tji.err.rows' });
  if (!raw.cases.length) errors.push({ key: 'tji.err.case' });
  const known = new Set(raw.cases.map(({ id }) => id));
  // Empty text becomes 0 and other words not a number. Both fail the checks for being above zero.
  const length = (value: string) => Number(value) * (metric ? 1 : INCH);
  const rows = raw.rows.map(({ series, depth, spans }) => {
    if (!(length(depth) > 0)) errors.push({ key: 'tji.err.depth', vars: { series, depth } });
    return {
      series,
      depth: length(depth),
      spans: Object.fromEntries(Object.entries(spans).map(([id, list]) => {
        // With no cases at all the one error above says enough, so the rows don't each repeat it.
        if (known.size && !known.has(id)) errors.push({ key: 'tji.err.nocase', vars: { case: id } });
        const found = Object.entries(list).flatMap(([spacing, span]) => {
          const max = spanMm(span, metric);
          if (Number.isFinite(max) && length(spacing) > 0) return [{ spacing: length(spacing), max }];
          errors.push({ key: 'tji.err.span', vars: { series, span } });
          return [];
        });
        // The search takes the first spacing that is wide enough, so this order makes it the
        // nearest one.
        return [id, found.sort((a, b) => a.spacing - b.spacing)];
      })),
    };
  });
  if (errors.length) return { ok: false, table: null, errors };
  const cases = raw.cases.map((each) => ({ ...each, bearing: each.bearing * (metric ? 1 : INCH) }));
  return { ok: true, errors: [], table: { id: word('id') || word('product') || '—', metric, source: word('source'), manufacturer: word('manufacturer'), product: word('product'), edition: word('edition'), example: raw.example, cases, rows } };
}

// ---- the table in use

const FLANGE = { wide: 58, deep: 38 }; // mm
const WEB = 10;

/// Made by rule of thumb: a load of 2.4 kPa and a bending of a 480th of the span.
function exampleTable(): JoistTable {
  // Solves the bending of an evenly loaded beam for the span at which it is a 480th, then rounds
  // down to 50 mm. A depth of 300 at a spacing of 400 gives about 5381, so 5350.
  const max = (depth: number, spacing: number): number => {
    const arm = (depth - FLANGE.deep) / 2;
    // Two flanges at their distance from the middle, plus the web between them. The flanges' own
    // small share is left out, which makes the spans slightly shorter.
    const inertia = 2 * (FLANGE.wide * FLANGE.deep * arm ** 2) + (WEB * (depth - 2 * FLANGE.deep) ** 3) / 12;
    return Math.floor(Math.cbrt((384 * 11_000 * inertia) / (5 * 480 * 0.0024 * spacing)) / 50) * 50;
  };
  return {
    id: 'example', metric: true, source: '', manufacturer: '', product: '', edition: '', example: true,
    cases: [{ id: 'floor', live: 1.9, dead: 0.5, deflection: 'L/480', bearing: 45 }],
    rows: [240, 300, 360, 400].map((depth) => ({ series: 'I-joist', depth, spans: { floor: [300, 400, 500, 600].map((spacing) => ({ spacing, max: max(depth, spacing) })) } })),
  };
}

const STORED = 'halvyn.tji'; // in this browser
let active: JoistTable | null = null;

/**
 * The stored text is parsed at the first call and the result kept. Text that no longer parses
 * gives the example. Callers get the same object until another table is set.
 */
export function activeTji(): JoistTable {
  if (active) return active;
  const text = typeof localStorage === 'undefined' ? null : localStorage.getItem(STORED);
  const read = text ? parseTjiTable(text) : null;
  return (active = read?.ok ? { ...read.table, raw: text! } : exampleTable());
}

/// Null brings the example back.
export function setActiveTji(table: JoistTable | null): void {
  active = table;
  if (typeof localStorage === 'undefined') return;
  // Only a file's text is stored. A table without it is in use until the page is loaded again, and
  // removes what was stored before.
  if (table?.raw) localStorage.setItem(STORED, table.raw);
  else localStorage.removeItem(STORED);
}

/**
 * This name is also what a size is found by, so it must differ between the rows of a table.
 */
export const sizeName = ({ metric }: Pick<JoistTable, 'metric'>, { series, depth, label }: JoistTable['rows'][number]): string => label ?? `${series} ${depthWord(depth, metric)}`;

/// "11-7/8" or "302".
function depthWord(depth: number, metric: boolean): string {
  if (metric) return String(Math.round(depth));
  // Works in whole eighths of an inch: 301.625 mm are 95 of them, so 11 and a rest of 7, "11-7/8".
  // A rest of 4 is shortened to 1/2.
  const eighths = Math.round((depth / INCH) * 8);
  const [whole, rest] = [Math.floor(eighths / 8), eighths % 8];
  const by = rest % 4 === 0 ? 4 : rest % 2 === 0 ? 2 : 1;
  return rest ? `${whole}-${rest / by}/${8 / by}` : String(whole);
}

/// Joists that stand closer than a table's reach at least as far.
const spacingFits = (table: number, asked: number): boolean => table >= asked - 3;

/**
 * An unknown or absent case falls back to the first. Null means that the size isn't in the table
 * or that its widest spacing is still too close.
 */
export function tjiMaxSpan(table: JoistTable | null, size: string, spacing: number, caseId?: string): { span: number; case: string } | null {
  const found = table?.cases.find(({ id }) => id === caseId) ?? table?.cases[0];
  const row = table?.rows.find((each) => sizeName(table, each) === size);
  const entry = found && row?.spans[found.id]?.find((each) => spacingFits(each.spacing, spacing));
  return entry ? { span: entry.max, case: found.id } : null;
}

export interface Assumptions extends Omit<LoadCase, 'id'> {
  caseId: string;
  table: string;
  metric: boolean;
  source: string;
  manufacturer: string;
  product: string;
  edition: string;
  example: boolean;
}

export function tjiAssumptions({ id, cases, rows: _, raw: __, ...table }: JoistTable, caseId?: string): Assumptions {
  // Table and case both have an `id`, so the case's is taken out here and given back under another
  // name. At least one case is needed, which a parsed table has.
  const { id: own, ...found } = cases.find((each) => each.id === caseId) ?? cases[0];
  return { ...table, ...found, caseId: own, table: id };
}

/// What a schedule says of the table, in the person's language.
export function tjiStatement(table: JoistTable, caseId: string | undefined, t: (key: string, vars?: Record<string, unknown>) => string): string[] {
  const { live, dead, deflection, bearing, metric, example, source, table: id } = tjiAssumptions(table, caseId);
  const load = (value: number) => (Number.isFinite(value) ? `${value} ${metric ? 'kPa' : 'psf'}` : t('tji.unstated'));
  // The bearing is kept in mm and turned back for a table in inches. Rounding to thousandths
  // removes what the conversion leaves: 44.45 mm reads 1.75 in.
  const bears = !Number.isFinite(bearing) ? t('tji.unstated') : metric ? `${Math.round(bearing)} mm` : `${Math.round((bearing / INCH) * 1000) / 1000} in`;
  return [
    ...(example ? [t('tji.example')] : []),
    t('tji.line.loads', { live: load(live), dead: load(dead), defl: deflection || t('tji.unstated'), bearing: bears }),
    t('tji.line.source', { table: id, source }),
    t('tji.statement'),
  ];
}

export interface IJoist {
  name: string;
  t: number; // over its flanges
  d: number;
  web: number;
  flange: number;
  over: boolean;
}

/// The shallowest joist that reaches over a span, or the deepest, which then doesn't.
export function joistFor(table: JoistTable, span: number, spacing: number): IJoist {
  const sized = table.rows.map((row) => ({ name: sizeName(table, row), depth: row.depth })).sort((a, b) => a.depth - b.depth);
  // A joist without an entry for this spacing counts as reaching 0 and is passed over. As the
  // depths rise, the first that reaches is the shallowest.
  const found = sized.find(({ name }) => (tjiMaxSpan(table, name, spacing)?.span ?? 0) >= span);
  // There must be at least one row, or there is no deepest joist to fall back on. Parsed tables
  // and the example have one.
  const { name, depth } = found ?? sized[sized.length - 1];
  // The tables hold no widths, so flanges and web have the same measures for joists of every
  // table.
  return { name, t: FLANGE.wide, d: depth, web: WEB, flange: FLANGE.deep, over: !found };
}
