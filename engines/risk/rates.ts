/// Failure rates of whole assemblies, from tables of their parts.

import { msg } from './messages';
import { methodOf, type Method } from './methods';
import { problem, type Problem } from './problem';

/// Failures per hour in one of each unit; "mtbf-h" is the mean time between failures in hours.
const UNITS = { fit: 1e-9, 'per-hour': 1, 'per-1e6h': 1e-6, 'mtbf-h': 1 } as const;
export type RateUnit = keyof typeof UNITS;

/// A number, or a decimal text with a point or a comma; else NaN.
function decimal(value: unknown): number {
  if (typeof value === 'number') return value;
  const text = String(value ?? '').trim().replace(',', '.');
  return /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i.test(text) ? Number(text) : NaN;
}

/// A rate as failures per hour, or NaN.
export function perHour(rate: number | string, unit: RateUnit = 'fit'): number {
  const value = decimal(rate);
  if (!Number.isFinite(value) || value < 0 || !Object.hasOwn(UNITS, unit)) return NaN;
  if (unit === 'mtbf-h') return value > 0 ? 1 / value : NaN;
  return value * UNITS[unit];
}

/// The cells of one line of a table; a quoted cell may hold the separator.
export function splitLine(line: string, sep: string): string[] {
  const cells: string[] = [];
  let cell = '';
  let quoted = false;
  for (let i = 0; i < line.length; i++) {
    const sign = line[i];
    if (quoted && sign === '"' && line[i + 1] === '"') cell += line[++i];
    else if (sign === '"' && (quoted || cell === '')) quoted = !quoted;
    else if (sign === sep && !quoted) {
      cells.push(cell);
      cell = '';
    } else cell += sign;
  }
  return [...cells, cell].map((text) => text.trim());
}

// ------------------------------------------------------------------------------------------------
// Quality factors, entered from general knowledge of MIL-HDBK-217F, Notice 2. `methodOf('quality')` says so to the reader.

const QUALITY = {
  microcircuit: { s: 0.25, b: 1, 'b-1': 2, commercial: 10 },
  semiconductor: { jantxv: 0.7, jantx: 1, jan: 2.4, lower: 5.5, plastic: 8 },
  resistor: { s: 0.03, r: 0.1, p: 0.3, m: 1, 'mil-spec': 3, commercial: 10 },
  capacitor: { d: 0.001, c: 0.01, s: 0.03, b: 0.03, r: 0.1, p: 0.3, m: 1, l: 1.5, 'mil-spec': 3, commercial: 10 },
  coil: { s: 0.03, r: 0.1, p: 0.3, m: 1, 'mil-spec': 1, lower: 3 },
  transformer: { 'mil-spec': 1, lower: 3 },
  relay: { r: 0.1, p: 0.3, x: 0.45, u: 0.6, m: 1, l: 1.5, 'mil-spec': 3 },
  contact: { 'mil-spec': 1, lower: 2 }, // switches and connectors
  crystal: { 'mil-spec': 1, lower: 2.1 },
  none: {},
} as const satisfies Record<string, Record<string, number>>;

/// Part classes, by which table their quality counts.
export const PART_CLASSES: Readonly<Record<string, keyof typeof QUALITY>> = {
  microcircuit: 'microcircuit', diode: 'semiconductor', transistor: 'semiconductor', optoelectronic: 'semiconductor', resistor: 'resistor',
  capacitor: 'capacitor', coil: 'coil', transformer: 'transformer', relay: 'relay', switch: 'contact', connector: 'contact', crystal: 'crystal',
  fuse: 'none', lamp: 'none', motor: 'none', 'printed-board': 'none',
};

export const qualityMethod = (): Method => methodOf('quality');

/// The quality factor of a part class; 1 for one without quality levels, null for an unknown class or level.
export function piQ(classId: string, quality: string): number | null {
  const kind = Object.hasOwn(PART_CLASSES, classId) ? PART_CLASSES[classId] : null;
  if (!kind || kind === 'none') return kind && 1;
  const levels: Readonly<Record<string, number>> = QUALITY[kind];
  const level = String(quality ?? '').trim().toLowerCase();
  return Object.hasOwn(levels, level) ? levels[level] : null;
}

// ------------------------------------------------------------------------------------------------

export interface RatedPart {
  line: number;
  part: string;
  quantity: number;
  rate: number; // of one part, per hour, before its quality
  piQ: number;
  total: number; // per hour
}

export interface RateTable {
  ok: boolean;
  rate: number; // of all, per hour
  mtbf: number; // hours; Infinity when nothing fails
  parts: RatedPart[];
  problems: Problem[];
  method: Method;
}

/// Which column holds what, by its title in lower case.
const COLUMNS = {
  part: ['part', 'reference', 'ref', 'designator', 'name', 'item'],
  quantity: ['quantity', 'qty', 'count', 'n'],
  rate: ['rate', 'lambda', 'failure rate', 'fit', 'mtbf'],
  unit: ['unit'],
  class: ['class', 'type'],
  quality: ['quality'],
} as const;

/// Adds up a table of parts. Its separator is the one that divides the title line best; the columns may come in any
/// order. Rates without a unit are in `unit`, or as the title says ("fit", "mtbf").
export function rollUpRates(text: string, unit: RateUnit = 'fit'): RateTable {
  const result: RateTable = { ok: false, rate: NaN, mtbf: NaN, parts: [], problems: [], method: methodOf('rates') };
  const report = (code: string, line: number | null, fills: Record<string, unknown> = {}) =>
    void result.problems.push(problem(`rates-${code}`, 'error', msg(`wjrisk.rates.${code}`, { line, ...fills }), line === null ? [] : [{ id: line, kind: 'line' }]));

  const lines = text.replace(/^\ufeff/, '').split(/\r\n?|\n/);
  const first = lines.findIndex((line) => line.trim());
  const sep = [',', ';', '\t'].reduce((best, each) => (splitLine(lines[first] ?? '', each).length > splitLine(lines[first] ?? '', best).length ? each : best));
  const titles = splitLine(lines[first] ?? '', sep).map((title) => title.toLowerCase());
  const place = (column: keyof typeof COLUMNS) => titles.findIndex((title) => (COLUMNS[column] as readonly string[]).includes(title));
  const at = { part: place('part'), quantity: place('quantity'), rate: place('rate'), unit: place('unit'), class: place('class'), quality: place('quality') };
  if (at.rate < 0) report(first < 0 ? 'empty' : 'norate', null);
  const usual = titles[at.rate] === 'mtbf' ? 'mtbf-h' : titles[at.rate] === 'fit' ? 'fit' : unit;

  for (let i = first + 1; i < lines.length && at.rate >= 0; i++) {
    if (!lines[i].trim()) continue;
    const cells = splitLine(lines[i], sep);
    const line = i + 1;
    const quantity = cells[at.quantity] ? decimal(cells[at.quantity]) : 1;
    const unitHere = (cells[at.unit]?.toLowerCase() || usual) as RateUnit;
    const rate = perHour(cells[at.rate] ?? '', unitHere);
    const [kind, quality] = [cells[at.class]?.toLowerCase() ?? '', cells[at.quality] ?? ''];
    const factor = quality ? piQ(kind, quality) : 1;
    if (Number.isNaN(rate)) report('rate', line, { value: cells[at.rate] ?? '', unit: unitHere });
    else if (!(quantity >= 0)) report('quantity', line, { value: cells[at.quantity] });
    else if (factor === null) report('quality', line, { quality, class: kind });
    else result.parts.push({ line, part: cells[at.part] ?? '', quantity, rate, piQ: factor, total: quantity * rate * factor });
  }
  if (!result.problems.length && !result.parts.length) report('empty', null);
  if (result.problems.length) return result; // a sum that leaves parts out would look better than it is
  const rate = result.parts.reduce((sum, { total }) => sum + total, 0);
  return { ...result, ok: true, rate, mtbf: 1 / rate };
}
