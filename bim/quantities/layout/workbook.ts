/// A laid schedule as a workbook: the schedule with real numbers, and which elements stand behind each of its lines.

import type { Cell } from '../../../base/csv';
import type { Sheet } from '../../../formats/xlsx/write';
import { FACTOR, isMetric } from '../../../shell/units/display';
import type { Laid, LaidLine } from './layout';
import type { ColumnKind } from './table';

/// A number in the unit that people read; nothing for kinds that stay text.
export function convertOf(unit: string): (value: number, kind: ColumnKind) => number | null {
  const rounded = (value: number, digits: number) => Math.round(value * 10 ** digits) / 10 ** digits;
  return (value, kind) => {
    if (kind === 'text') return null;
    if (kind === 'length') return Object.hasOwn(FACTOR, unit) ? rounded(value / FACTOR[unit], 6) : null;
    if (kind === 'area') return rounded(value / (isMetric(unit) ? 1e6 : 92_903.04), 4);
    if (kind === 'volume') return rounded(value / (isMetric(unit) ? 1e9 : 28_316_846.592), 4);
    return value;
  };
}

const isStrong = ({ kind }: LaidLine) => kind !== 'row';

export function toSheet({ title, head, kinds, lines, note }: Laid, unit: string): Sheet {
  const convert = convertOf(unit);
  const cells = ({ kind, cells: texts, vals }: LaidLine): Cell[] =>
    kind === 'group' ? [texts[0]] : head.map((_, at) => (typeof vals[at] === 'number' ? (convert(vals[at], kinds[at]) ?? texts[at]) : texts[at]));
  const width = (at: number) => Math.min(60, Math.max(10, head[at].length + 2, ...lines.map(({ kind, cells: texts }) => (kind === 'group' ? 0 : (texts[at]?.length ?? 0) + 2))));
  return {
    name: title || 'Schedule',
    rows: [head, ...lines.map(cells), ...(note ? [[], [note]] : [])],
    columns: head.map((_, at) => ({ width: width(at) })),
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
