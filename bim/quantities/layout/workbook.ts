/// A laid schedule as a workbook: the schedule with real numbers, and which elements stand behind each of its lines.

import type { Cell } from '../../../base/csv';
import type { NumberFormat, Sheet } from '../../../formats/xlsx/write';
import { FACTOR, isMetric, unitMark } from '../../../shell/units/display';
import type { Laid, LaidLine } from './layout';
import type { ColumnKind } from './table';

/// A number in the unit that people read; nothing for kinds that stay text. Lengths are as exact as anyone builds.
export function convertOf(unit: string): (value: number, kind: ColumnKind) => number | null {
  const rounded = (value: number, digits: number) => Math.round(value * 10 ** digits) / 10 ** digits;
  return (value, kind) => {
    if (kind === 'text') return null;
    if (kind === 'length') return Object.hasOwn(FACTOR, unit) ? rounded(value / FACTOR[unit], LENGTH_DIGITS[unit] ?? 4) : null;
    if (kind === 'area') return rounded(value / (isMetric(unit) ? 1e6 : 92_903.04), 4);
    if (kind === 'volume') return rounded(value / (isMetric(unit) ? 1e9 : 28_316_846.592), 4);
    return value;
  };
}
const LENGTH_DIGITS: Record<string, number> = { mm: 1, cm: 2 };
const SHOWN_DECIMALS: Record<string, NumberFormat> = { mm: 0, cm: 1 };

const isStrong = ({ kind }: LaidLine) => kind !== 'row';

/// The laid schedule with the total row that its source shows, where the layout adds none up.
export function withTotal(laid: Laid, total: readonly string[] = []): Laid {
  if (!total.some(Boolean) || !laid.lines.length || laid.lines.some(({ kind }) => kind === 'total')) return laid;
  const rows = laid.lines.filter(({ kind }) => kind === 'row');
  const sum = (at: number) => rows.reduce<number | null>((all, { vals }) => (vals[at] === null ? all : (all ?? 0) + vals[at]), null);
  const cells = laid.head.map((_, at) => total[at] ?? '');
  return { ...laid, lines: [...laid.lines, { kind: 'total', cells, vals: cells.map((text, at) => (text && laid.kinds[at] !== 'text' ? sum(at) : null)), ids: [] }] };
}

export function toSheet({ title, head, kinds, lines, note }: Laid, unit: string): Sheet {
  const convert = convertOf(unit);
  const marks: Partial<Record<ColumnKind, string>> = { length: Object.hasOwn(FACTOR, unit) ? unitMark(unit) : '', area: isMetric(unit) ? 'm²' : 'ft²', volume: isMetric(unit) ? 'm³' : 'ft³' };
  // the cells are plain numbers, so the heading says what they count
  const headings = head.map((text, at) => (marks[kinds[at]] ? `${text} (${marks[kinds[at]]})` : text));
  const cells = ({ kind, cells: texts, vals }: LaidLine): Cell[] =>
    kind === 'group' ? [texts[0]] : head.map((_, at) => (typeof vals[at] === 'number' ? (convert(vals[at], kinds[at]) ?? texts[at]) : texts[at]));
  const width = (at: number) => Math.min(60, Math.max(10, headings[at].length + 2, ...lines.map(({ kind, cells: texts }) => (kind === 'group' ? 0 : (texts[at]?.length ?? 0) + 2))));
  const numbers = (kind: ColumnKind): NumberFormat | undefined => (kind === 'area' || kind === 'volume' ? 2 : kind === 'length' ? (SHOWN_DECIMALS[unit] ?? 3) : undefined);
  return {
    name: title || 'Schedule',
    rows: [headings, ...lines.map(cells), ...(note ? [[], [note]] : [])],
    columns: head.map((_, at) => ({ width: width(at), numbers: numbers(kinds[at]) })),
    headings: 1,
    strong: new Set(lines.flatMap((line, at) => (isStrong(line) ? [at + 1] : []))),
    frozen: 1,
  };
}

export function elementsSheet({ lines }: Laid, { name, head, nameOf }: { name: string; head: [line: string, first: string, elements: string]; nameOf: (id: number) => string }): Sheet {
  return {
    name,
    rows: [head, ...lines.flatMap(({ kind, cells, ids }, at): Cell[][] => (kind === 'row' && ids.length ? [[at + 2, cells[0], ids.map(nameOf).filter(Boolean).join(', ')]] : []))],
    columns: [{ width: 8 }, { width: 30 }, { width: 80 }],
    headings: 1,
    frozen: 1,
  };
}

/// For pasting into a spreadsheet.
export const toTsv = ({ head, lines }: Laid): string => [head, ...lines.map(({ cells }) => head.map((_, at) => cells[at] ?? ''))].map((row) => row.map((cell) => cell.replace(/[\t\r\n]+/g, ' ')).join('\t')).join('\n');
